#include "engine/model/Clipboard.h"

#include "engine/model/EditSong.h"
#include "engine/model/ScratchEdit.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Error.h"

#include <algorithm>
#include <vector>

namespace NE {

CClipboard::CClipboard() : m_song(std::make_unique<CSong>(CSongHost(), nullptr)) {}
CClipboard::~CClipboard() = default;

void CClipboard::Clear()
{
    m_song = std::make_unique<CSong>(CSongHost(), nullptr);
    m_length = 0;
}

bool CClipboard::IsConductorOnly() const
{
    const CTrack* last = m_song->GetTracks().Last();
    return !last || last->IsConductor();
}

namespace {

// The tracks whose staves the range covers, from top to bottom.
std::vector<CTrack*> TracksOf(const CStaffArrangement& arrangement, const CClipboard::Range& range)
{
    std::vector<CTrack*> tracks;
    bool begun = range.withConductor || !range.firstTrack;
    for (const CStaffDescription* staff : arrangement.GetStaves()) {
        CTrack* const track = staff->GetTrack();
        begun = begun || track == range.firstTrack;
        if (!begun || (track->IsConductor() && !range.withConductor))
            continue;
        tracks.push_back(track);
        if (track == range.lastTrack || (!range.lastTrack && !track->IsConductor()))
            break;
    }
    return tracks;
}

// A region may be older than the meter: what lies behind the end of its measure is that end.
CLocation WithinMeasure(const CConductor& conductor, const CLocation& place)
{
    const bool isBehind = place.measure < conductor.GetMeasureCount() &&
                          place.slice >= conductor.GetMeasureLengthSlice(place.measure);
    return isBehind ? CLocation(place.measure + 1) : place;
}

CClipboard::Range WithinMeasures(const CSong& song, CClipboard::Range range)
{
    range.start = WithinMeasure(*song.GetConductor(), range.start);
    range.end = WithinMeasure(*song.GetConductor(), range.end);
    return range;
}

}

void CClipboard::TakeMeasures(const CConductor& source, const CLocation& start,
                              const CLocation& end)
{
    CConductor& conductor = *m_song->GetConductor();
    const int last = end.slice.IsZero() ? end.measure - 1 : end.measure;
    conductor.DeleteMeasures(nullptr, 0, conductor.GetMeasureCount());
    for (int i = start.measure; i <= last; ++i)
        m_song->AppendMeasureLike(source, i);
    m_start = start;
    m_length = source.GetTicksBetween(start, end);
    m_conductorCopied = false;
}

void CClipboard::TakeTrack(CTrack& source, const CLocation& end)
{
    CTrack* target = m_song->GetConductor();
    if (source.IsConductor())
        m_conductorCopied = true;
    else
        target = m_song->AddTrackLike(source);
    target->EnsureMeasureCount(nullptr, m_song->GetConductor()->GetMeasureCount());

    CTrack::RangeCopy range;
    range.events.kind = EventSelection::All;
    range.copyKeys = true;
    range.copyKeysAnywhere = true;
    range.from = m_start;
    range.to = end;
    range.destination = CLocation(0, m_start.slice);
    target->CopyRangeFrom(nullptr, source, range);
}

bool CClipboard::CopyRange(CSong& song, CStaffArrangement& arrangement, const Range& asked)
{
    const Range range = WithinMeasures(song, asked);
    Clear();
    try {
        CScratchEdit scratch(song, "Copy to Clipboard");
        m_song->PrepareForCopies();
        TakeMeasures(*song.GetConductor(), range.start, range.end);
        for (CTrack* track : TracksOf(arrangement, range))
            TakeTrack(*track, range.end);
        return true;
    } catch (const CNotationException&) {
        Clear();
        return false;
    }
}

bool CClipboard::CutRange(CSong& song, CStaffArrangement& arrangement, const Range& asked)
{
    const Range range = WithinMeasures(song, asked);
    if (!CopyRange(song, arrangement, range))
        return false;
    return !EditSong(song, "Cut to Clipboard", [&](CUndoManager* undo) {
        const EventSelection all{ EventSelection::All };
        for (CTrack* track : TracksOf(arrangement, range))
            track->ClearRange(undo, all, range.start, range.end);
    });
}

bool CClipboard::Paste(CSong& song, CStaffArrangement& arrangement, const Range& range)
{
    if (IsEmpty())
        return false;
    const CLocation start = WithinMeasure(*song.GetConductor(), range.start);
    return !EditSong(song, "Paste from Clipboard", [&](CUndoManager* undo) {
        std::vector<CTrack*> sources(m_song->GetTracks().begin(), m_song->GetTracks().end());
        if (!m_conductorCopied)
            sources.erase(sources.begin());
        std::vector<CTrack*> targets = TracksOf(arrangement, range);
        // The conductor's music goes to the conductor or nowhere.
        const bool toConductor = !targets.empty() && targets.front()->IsConductor();
        if (toConductor && !m_conductorCopied)
            targets.erase(targets.begin());
        if (!toConductor && m_conductorCopied)
            sources.erase(sources.begin());
        for (std::size_t i = 0; i < std::min(sources.size(), targets.size()); ++i)
            PasteTrack(undo, *sources[i], *targets[i], start);
    });
}

void CClipboard::PasteTrack(CUndoManager* undo, CTrack& source, CTrack& target, const CLocation& at)
{
    CConductor& conductor = *target.GetConductor();
    const CLocation end = conductor.OffsetLocationByTicks(at, m_length);
    const EventSelection all{ EventSelection::All };
    target.ClearRange(undo, all, at, end);

    const CConductor& own = *m_song->GetConductor();
    CTrack::RangeCopy range;
    range.events = all;
    range.from = CLocation(0, m_start.slice);
    range.to = own.OffsetLocationByTicks(range.from, m_length);
    range.destination = at;
    target.CopyRangeFrom(undo, source, range);

    // The key may have to be told again behind what was pasted.
    const int next = end.slice.IsZero() ? end.measure : end.measure + 1;
    if (CTrackMeasure* after = target.GetTrackMeasure(next))
        after->SetStartsKeySignature(undo, true);
}

void CClipboard::CopyTracksInto(CSong& song)
{
    CUndoManager* const undo = song.GetUndoManager();
    CTrackList& tracks = song.GetTracks();
    tracks.DeleteAllTracks(undo, true);
    for (CTrack* source : m_song->GetTracks()) {
        CTrack* target = song.GetConductor();
        if (source->IsConductor()) {
            static_cast<CConductor*>(target)->CopyFrom(undo, *m_song->GetConductor());
            continue;
        }
        target = tracks.AddTrack(undo, true, nullptr, false);
        target->EnsureMeasureCount(undo, song.GetConductor()->GetMeasureCount());
        target->CopyTrackFrom(undo, *source);
    }
}

}
