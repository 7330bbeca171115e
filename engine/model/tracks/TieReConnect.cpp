#include "engine/model/tracks/TieReConnect.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackList.h"

#include <algorithm>

namespace NE {

void CListTieReConnect::AddEntry(int tick, CTrack* track, int voice, int pitch)
{
    const Entry entry{ tick, track, voice, pitch };
    // Equal entries come from one place: they follow each other closely.
    const auto sameTick = std::find_if(m_entries.rbegin(), m_entries.rend(),
                                       [&](const Entry& e) { return e.tick != tick; });
    if (std::find(m_entries.rbegin(), sameTick, entry) == sameTick)
        m_entries.push_back(entry);
}

void CListTieReConnect::AddTiedNotesOfSlice(CTrack* track, const CLocation& location)
{
    const CTrackMeasureSlice* slice = track->GetSliceAtLocation(location);
    if (!slice)
        return;
    const int tick = track->GetConductor()->LocationToTicks(location);
    for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
        if (!note->IsAttack())
            AddEntry(tick, track, note->GetVoice(), note->GetPitch());
}

void CListTieReConnect::AddTiedNotesAtLocation(const CTrackList& tracks, const CLocation& location)
{
    for (CTrack* track : tracks)
        if (!track->IsConductor())
            AddTiedNotesOfSlice(track, location);
}

void CListTieReConnect::ReplaceTrack(const CTrack* old, CTrack* replacement)
{
    for (Entry& entry : m_entries)
        if (entry.track == old)
            entry.track = replacement;
}

void CListTieReConnect::Reconnect(CUndoManager* undo)
{
    for (const Entry& entry : m_entries) {
        const CLocation location = entry.track->GetConductor()->TicksToLocation(entry.tick);
        CEngraveNote* later = entry.track->FindNoteAt(location, entry.pitch, entry.voice);
        if (!later || !later->IsAttack())
            continue;
        CEngraveNote* earlier = entry.track->FindNoteEndingAt(location, entry.pitch, entry.voice);
        if (!earlier)
            continue;
        // Inside a zone the two are one value again; elsewhere a tie joins them.
        if (location.slice.IsZero() || earlier->GetZone() != later->GetZone())
            later->TieToPreviousNote(undo, earlier->GetLastPieceOfEvent(), false);
        else
            earlier->AbsorbFollowingNote(undo, later);
    }
    m_entries.clear();
}
}
