#include "engine/engrave/marks/EngraveArpeggio.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "platform/core/Archive.h"

#include <algorithm>

namespace NE {
PERSISTENT_CLASS(CEngraveArpeggio, CEngraveOrnament, 513)

CEngraveArpeggio::CEngraveArpeggio(CUndoManager* undo, CTrackMeasureSlice* slice,
                                   const CLocation& start, const CLocation& end, int type)
    : CEngraveOrnament(undo, start, end), m_type(type)
{
    JoinSlice(undo, slice);
}

void CEngraveArpeggio::SetOrnamentType(CUndoManager* undo, int type)
{
    RecordChange(undo);
    m_type = type;
}

bool CEngraveArpeggio::IsOrnamentNoteAt(const CLocation& location, int pitch) const
{
    const std::vector<CEngraveNote*> notes = GetSpanNotes();
    return location == GetStartLocation() &&
           std::any_of(notes.begin(), notes.end(),
                       [=](auto* note) { return note->GetPitch() == pitch; });
}

void CEngraveArpeggio::TransposeNotes(CUndoManager* undo, int fromPitch, int toPitch)
{
    std::vector<CEngraveNote*> notes = GetSpanNotes();
    std::erase_if(notes, [=](const CEngraveNote* note) { return note->GetPitch() != fromPitch; });
    ChangePitches(undo, notes, toPitch - fromPitch);
}

// One chord that is left is no arpeggio.
bool CEngraveArpeggio::IsOrphaned() const
{
    const std::vector<CTrackMeasureSlice*> slices = GetSpanSlices();
    return std::count_if(slices.begin(), slices.end(),
                         [this](const CTrackMeasureSlice* slice) { return HasNoteIn(*slice); }) < 2;
}

void CEngraveArpeggio::Remove(CUndoManager* undo, Removal what)
{
    const CLocation start = GetStartLocation();
    const CLocation end = GetEndLocation();
    CTrack* track = GetTrack();
    const bool lower = IsInLowerVoice();
    CEngraveOrnament::Remove(undo, what);

    // What is left begins where the arpeggio did.
    auto* slice = track->GetSliceAtOrAfter(start);
    while (slice && !slice->HasNoteInVoices(GetLowerOrTopVoices(lower), true))
        slice = track->GetNextSlice(slice);
    if (!slice || slice->GetLocation() == start || slice->GetLocation() >= end)
        return;
    for (CEngraveNote* note : CollectAttacks(slice, GetLowerOrTopVoices(lower)))
        note->ReplaceAtNewStart(undo, start, {});
}

// All notes become one chord at the start.
void CEngraveArpeggio::ConvertToNotes(CUndoManager* undo)
{
    const std::vector<CEngraveOrnament*> copies = CollectTwins();
    std::vector<PlainNote> later;
    for (CEngraveNote* note : GetSpanNotes())
        if (note->GetLocation() == GetStartLocation())
            RestorePrincipal(undo, *note);
        else
            later.push_back({ note, GetStartLocation(), GetEndLocation() });
    RestoreNotes(undo, later);
    for (CEngraveOrnament* copy : copies)
        copy->Delete(undo);
    Delete(undo);
}

// Of two notes that are left, both still enter one after the other.
void CEngraveArpeggio::DeleteWrittenNote(CUndoManager* undo, CEngraveNote& note)
{
    note.DeleteNote(undo);
    Revalidate(undo, true);
}

void CEngraveArpeggio::Serialize(CArchive& ar)
{
    CEngraveOrnament::Serialize(ar);
    ar.UInt16(m_type);
    if (m_type != ArpeggioUp && m_type != ArpeggioDown)
        m_type = ArpeggioUp;
}
}
