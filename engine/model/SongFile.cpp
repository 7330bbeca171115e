#include "engine/model/SongFile.h"

#include "engine/engrave/marks/EngraveUpbeat.h"
#include "engine/model/Error.h"
#include "engine/model/EventComment.h"
#include "engine/model/EventStream.h"
#include "engine/model/NamedSysEx.h"
#include "engine/model/Track.h"
#include "engine/model/TrackList.h"
#include "platform/core/Archive.h"
#include "platform/core/File.h"

#include <utility>

namespace NE {

namespace {

constexpr int OldestVersion = 401;

// The texts of comments follow the song, where readers that do not know them never look.
constexpr char CommentsMark[] = "Comments";

bool HasComments(const CTrackList& tracks)
{
    for (const CTrack* track : tracks) {
        if (track->GetEventStream()->GetFirstOf<CEventComment>())
            return true;
    }
    return false;
}

void StoreComments(CArchive& ar, const CTrackList& tracks)
{
    if (!HasComments(tracks))
        return;
    std::string mark = CommentsMark;
    ar.Text(mark);
    for (CTrack* track : tracks)
        SerializeCommentTexts(ar, *track->GetEventStream());
}

// The song is complete without them: whatever else may follow it in a file does no harm.
void LoadComments(CArchive& ar, const CTrackList& tracks)
try {
    std::string mark;
    if (ar.BytesLeft())
        ar.Text(mark);
    if (mark != CommentsMark)
        return;
    for (CTrack* track : tracks)
        SerializeCommentTexts(ar, *track->GetEventStream());
} catch (const CArchiveException&) {
}

// Events may name messages that no list holds.
void AdoptSysEx(const CArchive& ar, CNamedSysExList& list)
{
    for (CObject* object : ar.LoadedObjects()) {
        if (object->IsExactly(CNamedSysEx::Class) && list.Find(object) == CNamedSysExList::NotFound)
            list.Add(nullptr, object);
    }
}

// Older files have upbeats that nothing uses any more.
void DeleteUpbeats(const CArchive& ar)
{
    for (CObject* object : ar.LoadedObjects()) {
        if (object->IsExactly(CEngraveUpbeat::Class))
            delete object;
    }
}

// Half a song: nobody knows what owns what, so each object goes by itself.
void DeleteLoadedObjects(const CArchive& ar)
{
    for (CObject* object : ar.LoadedObjects()) {
        if (auto* song = As<CSong>(object))
            song->ForgetOwned();
    }
    for (CObject* object : ar.LoadedObjects())
        delete object;
}

// What the file holds, all of it read and fitting together; null when it holds no song.
CSong* ReadObjects(CArchive& ar)
try {
    CSong* song = nullptr;
    ar.Ref(song);
    if (song && (ar.Version() > CSong::FileVersion || ar.Version() < OldestVersion))
        throw CArchiveException(CArchiveException::BadSchema,
                                "made by another version of the program");
    if (song)
        song->CheckLoaded();
    return song;
} catch (...) {
    DeleteLoadedObjects(ar);
    throw;
}

SongPtr ReadSong(CArchive& ar, std::string& error)
try {
    SongPtr song(ReadObjects(ar));
    if (song) {
        AdoptSysEx(ar, song->GetNamedSysExList());
        DeleteUpbeats(ar);
        song->FinishLoading();
        LoadComments(ar, song->GetTracks());
    } else {
        error = "The file holds no song.";
    }
    return song;
} catch (const CArchiveException& reason) {
    error = reason.cause == CArchiveException::BadSchema
                ? "The song file was made by a version of the program that is too old or too new."
                : std::string("The song file is damaged (") + reason.what() + ").";
    return nullptr;
} catch (const std::exception& reason) {
    error = std::string("The song file is damaged (") + reason.what() + ").";
    return nullptr;
}

}

SongPtr LoadSongFromMemory(const void* data, std::size_t size, CSongHost host, CUndoManager* undo,
                           std::string& error)
{
    CArchive ar(data, size);
    SongPtr song;
    if (size)
        song = ReadSong(ar, error);
    else
        error = "The file is empty.";
    if (song)
        song->SetHost(std::move(host), undo);
    return song;
}

SongPtr LoadSongFile(const std::string& path, CSongHost host, CUndoManager* undo,
                     std::string& error)
{
    std::vector<std::uint8_t> bytes;
    try {
        bytes = ReadFile(path);
    } catch (const CFileException& reason) {
        error = reason.what();
        return nullptr;
    }
    return LoadSongFromMemory(bytes.data(), bytes.size(), std::move(host), undo, error);
}

std::vector<std::uint8_t> SongToBytes(CSong& song, int version)
{
    CArchive ar;
    ar.SetVersion(version);
    CSong* object = &song;
    ar.Ref(object);
    StoreComments(ar, song.GetTracks());
    return ar.Take();
}

bool SaveSongFile(CSong& song, const std::string& path, std::string& error)
try {
    const std::vector<std::uint8_t> bytes = SongToBytes(song);
    WriteFile(path, bytes.data(), bytes.size());
    return true;
} catch (const std::exception& reason) {
    error = reason.what();
    return false;
}

}
