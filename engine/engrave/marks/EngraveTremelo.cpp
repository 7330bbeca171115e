#include "engine/engrave/marks/EngraveTremelo.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <bit>

namespace NE {
PERSISTENT_CLASS(CEngraveTremelo, CEngraveOrnament, 513)

CEngraveTremelo::CEngraveTremelo(CUndoManager* undo, CTrackMeasureSlice* slice,
                                 const CLocation& start, const CLocation& end, int type)
    : CEngraveOrnament(undo, start, end), m_type(type)
{
    JoinSlice(undo, slice);
}

void CEngraveTremelo::SetOrnamentType(CUndoManager* undo, int type)
{
    RecordChange(undo);
    m_type = type;
}

bool CEngraveTremelo::SplitAt(CUndoManager* undo, const CLocation& location)
{
    CTrack* track = GetTrack();
    const CLocation edges[] = { GetStartLocation(), location, GetEndLocation() };
    for (int part = 0; part < 2; ++part) {
        CTrackMeasureSlice* slice = track->MakeSlice(undo, edges[part]);
        auto* tremolo = new CEngraveTremelo(undo, slice, edges[part], edges[part + 1], m_type);
        tremolo->SetInLowerVoice(undo, IsInLowerVoice());
    }
    Delete(undo);
    return true;
}

bool CEngraveTremelo::IsOrnamentNoteAt(const CLocation& location, int pitch) const
{
    const CTrackMeasureSlice* chord = nullptr;
    if (location == GetStartLocation())
        chord = GetTrack()->GetSliceAtLocation(location);
    else if (m_type == TremoloBetweenChords && location == GetMidpointLocation())
        chord = FindSecondChordSlice();
    for (auto* note = chord ? chord->GetFirstNote() : nullptr; note; note = note->GetNextInSlice())
        if (note->GetPitch() == pitch && IsInVoiceOf(*note))
            return true;
    return false;
}

void CEngraveTremelo::TransposeNotes(CUndoManager* undo, int fromPitch, int toPitch)
{
    std::vector<CEngraveNote*> notes = GetSpanNotes();
    std::erase_if(notes, [=](const CEngraveNote* note) { return note->GetPitch() != fromPitch; });
    ChangePitches(undo, notes, toPitch - fromPitch);
}

// One chord for the whole span, or two that share it, as they are written.
void CEngraveTremelo::ConvertToNotes(CUndoManager* undo)
{
    const CTrackMeasureSlice* second =
        m_type == TremoloBetweenChords ? FindSecondChordSlice() : nullptr;
    const CLocation secondAt = second ? second->GetLocation() : GetStartLocation();
    const CLocation middle = second ? GetMidpointLocation() : GetEndLocation();
    const std::vector<CEngraveOrnament*> copies = CollectTwins();
    std::vector<PlainNote> chords;
    for (CEngraveNote* note : GetSpanNotes()) {
        const CLocation location = note->GetLocation();
        if (location == GetStartLocation())
            chords.push_back({ note, location, middle });
        else if (location == secondAt)
            chords.push_back({ note, middle, GetEndLocation() });
        else
            note->DeleteNote(undo);
    }
    RestoreNotes(undo, chords);
    for (CEngraveOrnament* copy : copies)
        copy->Delete(undo);
    Delete(undo);
}

void CEngraveTremelo::DeleteWrittenNote(CUndoManager* undo, CEngraveNote& note)
{
    // Of two chords that alternate, only the notes of this one.
    const CTrackMeasureSlice* second =
        m_type == TremoloBetweenChords ? FindSecondChordSlice() : nullptr;
    const bool ofSecond = note.GetSlice() == second;
    const int pitch = note.GetPitch(), voice = note.GetVoice();
    std::vector<CEngraveNote*> repeated;
    int chordSize = 0;
    bool isSecond = true;
    const CTrackMeasureSlice* slice = nullptr;
    for (CEngraveNote* other : GetSpanNotes()) {
        if (other->GetSlice() != slice)
            isSecond = second && !isSecond;
        slice = other->GetSlice();
        chordSize += slice == note.GetSlice();
        if (isSecond == ofSecond && other->GetPitch() == pitch)
            repeated.push_back(other);
    }
    if (chordSize > 1) {
        for (CEngraveNote* other : repeated)
            other->DeleteNote(undo);
        return;
    }
    // Without one of its chords it is none.
    CTrack* track = GetTrack();
    const CLocation plainAt = ofSecond ? GetMidpointLocation() : GetStartLocation();
    ConvertToNotes(undo);
    if (CEngraveNote* plain = track->FindNoteAt(plainAt, pitch, voice))
        plain->DeleteNote(undo);
}

// Three beams say thirty-seconds: the note value that is half as long again as the strokes sound,
// since repeated notes are rarely even.
int CEngraveTremelo::GetStrokeCount() const
{
    int strokes = 0; // in fifteenths
    for (const CTrackMeasureSlice* slice : GetSpanSlices()) {
        if (!HasNoteIn(*slice))
            continue;
        const CTrackMeasureZone* zone =
            FindZoneOfVoice(*GetTrack(), slice->GetLocation(), IsInLowerVoice());
        const int tuplet = zone ? zone->GetTupletKind() : 0;
        strokes += tuplet == 3 ? 10 : tuplet == 5 ? 12 : 15;
    }
    if (strokes == 0)
        return 1;
    const auto length = static_cast<int>(std::int64_t{ GetSpanTicks() } * 15 * 3 / 2 / strokes);
    return 5 - std::bit_width(unsigned(std::max(length / 15, 1))) + 1;
}

void CEngraveTremelo::Serialize(CArchive& ar)
{
    CEngraveOrnament::Serialize(ar);
    ar.UInt16(m_type);
    if (m_type != SingleTremolo && m_type != TremoloBetweenChords)
        m_type = SingleTremolo;
}
}
