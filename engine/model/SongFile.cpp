#include "engine/model/SongFile.h"

#include "engine/engrave/marks/AddedMarks.h"
#include "engine/engrave/marks/EngraveUpbeat.h"
#include "engine/model/events/EventComment.h"
#include "engine/model/events/EventPassThrough.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/NamedSysEx.h"
#include "engine/model/tracks/NoteOwners.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"
#include "platform/core/File.h"

#include <filesystem>
#include <utility>

namespace NE {

const char MadeByNewerProgram[] = "It was saved by a more recent version of the program.";
const char NotEnoughMemory[] = "There is not enough memory.";

namespace {

constexpr int OldestVersion = 401;

// ---- What stands behind the song ----------------------------------------------------------------

// Writes, or reads, plain values: no references to objects. It writes nothing for a song that has nothing
// of the kind, whose file then stays as it was:
//
//     std::string text = song.GetDedication();
//     if (ar.IsLoading() || !text.empty())
//         ar.Text(text);
//     song.SetDedication(nullptr, text);
struct SongAddition
{
    const char* name;
    void (*serialize)(CArchive& ar, CSong& song);
};

// To keep something new, add a row. Never change one that songs have: give its successor a new name.
constexpr SongAddition Additions[] = {
    // name          what is kept
    { "LongEvents", SerializeLongEvents },
    { "Marks", SerializeAddedMarks },
    { "NoteOwners", SerializeNoteOwners },
};

// The first addition, from when they had no length. Nothing else may take its form.
constexpr char CommentsMark[] = "Comments";

bool HasComments(const CTrackList& tracks)
{
    for (const CTrack* track : tracks) {
        if (track->GetEventStream()->GetFirstOf<CEventComment>())
            return true;
    }
    return false;
}

void SerializeComments(CArchive& ar, const CTrackList& tracks)
{
    for (CTrack* track : tracks)
        SerializeCommentTexts(ar, *track->GetEventStream());
}

void StoreAdditions(CArchive& ar, CSong& song)
{
    if (HasComments(song.GetTracks())) {
        std::string mark = CommentsMark;
        ar.Text(mark);
        SerializeComments(ar, song.GetTracks());
    }
    for (const SongAddition& addition : Additions) {
        CArchive own;
        own.RefuseObjects();
        addition.serialize(own, song);
        std::vector<std::uint8_t> bytes = own.Take();
        if (bytes.empty())
            continue;
        std::string name = addition.name;
        std::size_t size = bytes.size();
        ar.Text(name);
        ar.UInt32(size);
        ar.Bytes(bytes, size);
    }
}

void LoadAddition(const std::string& name, const std::vector<std::uint8_t>& bytes, CSong& song)
try {
    CArchive own(bytes.data(), bytes.size());
    own.RefuseObjects();
    for (const SongAddition& addition : Additions) {
        if (name == addition.name)
            addition.serialize(own, song);
    }
} catch (const CArchiveException&) {
}

// The song is complete without them: whatever else may follow it in a file does no harm. False when
// it could not be read to its end.
bool LoadAdditions(CArchive& ar, CSong& song)
try {
    while (ar.BytesLeft()) {
        std::string name;
        ar.Text(name);
        if (name == CommentsMark) {
            SerializeComments(ar, song.GetTracks());
            continue;
        }
        std::size_t size = 0;
        std::vector<std::uint8_t> bytes;
        ar.UInt32(size);
        ar.Bytes(bytes, size);
        LoadAddition(name, bytes, song);
    }
    return true;
} catch (const CArchiveException&) {
    return false;
}

// ---- Loading ------------------------------------------------------------------------------------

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

// After a failed load, ownership is unknown, so each object is deleted by itself.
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
        if (!LoadAdditions(ar, *song))
            error =
                "The end of the file is damaged. All notes are there, but comments may be lost.";
    } else {
        error = "The file holds no song.";
    }
    return song;
} catch (const CArchiveException& reason) {
    const bool isOld = ar.Version() < OldestVersion ||
                       (ar.ObjectSchema() > 0 && ar.ObjectSchema() < OldestVersion);
    error = reason.cause != CArchiveException::BadSchema
                ? std::string("The song file is damaged (") + reason.what() + ")."
            : isOld ? "It was saved by a version of the program that is too old."
                    : MadeByNewerProgram;
    return nullptr;
} catch (const std::bad_alloc&) {
    error = NotEnoughMemory;
    return nullptr;
} catch (const std::exception& reason) {
    error = std::string("The song file is damaged (") + reason.what() + ").";
    return nullptr;
}

}

SongPtr LoadFromMemory(const void* data, std::size_t size, CSongHost host, CUndoManager* undo,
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

SongPtr LoadFromFile(const std::string& path, CSongHost host, CUndoManager* undo,
                     std::string& error)
{
    std::vector<std::uint8_t> bytes;
    try {
        bytes = ReadFile(path);
    } catch (const CFileException& failure) {
        error = failure.reason;
        return nullptr;
    }
    return LoadFromMemory(bytes.data(), bytes.size(), std::move(host), undo, error);
}

std::vector<std::uint8_t> SongToBytes(CSong& song, int version)
{
    song.FinishEdit();
    CArchive ar;
    ar.SetVersion(version);
    CSong* object = &song;
    ar.Ref(object);
    StoreAdditions(ar, song);
    return ar.Take();
}

bool SaveSongFile(CSong& song, const std::string& path, std::string& error)
try {
    const std::vector<std::uint8_t> bytes = SongToBytes(song);
    if (std::string reason; !LoadFromMemory(bytes.data(), bytes.size(), {}, nullptr, reason)) {
        const std::string beside =
            NameForUnreadable(std::filesystem::path(path).replace_extension(".qsf").string());
        WriteFile(beside, bytes.data(), bytes.size());
        error = "The saved song would not open again. " + reason +
                "\nNo file has been replaced. The song as it is now has been kept in " + beside +
                ", which a later version of the program may open. Please undo the last changes and "
                "save again, or save the song as a MIDI file.";
        return false;
    }
    WriteFile(path, bytes.data(), bytes.size());
    return true;
} catch (const CFileException& failure) {
    error = failure.reason;
    return false;
} catch (const std::exception& failure) {
    error = failure.what();
    return false;
}

}
