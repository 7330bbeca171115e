#include "engine/notation/marks/Articulation.h"

#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMeasureSliceVoice.h"
#include "engine/notation/Chord.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationPtr.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/Tie.h"

#include <algorithm>
#include <utility>

namespace NE {

TRANSIENT_CLASS(CArticulation, CNotationLinkedToEngrave)

namespace {
constexpr auto IsFermata = CEngraveArticulation::IsFermata;

constexpr int StaffDistance = 32; // of fermatas
}

CArticulation::CArticulation(CChord& chord, CEngraveArticulation& engrave) : m_chord(chord)
{
    delete std::exchange(chord.m_articulation, this);
    LinkToEngrave(&engrave);
}

CArticulation::~CArticulation()
{
    if (m_chord.m_articulation == this)
        m_chord.m_articulation = nullptr;
}

CEngraveArticulation* CArticulation::GetEngraveArticulation() const
{
    return static_cast<CEngraveArticulation*>(GetEngrave());
}

CNotation* CArticulation::GetParent() const { return &m_chord; }

// Older songs may have kept the accent of a deleted note under its fermata.
int CArticulation::GetSecondKind() const
{
    const CEngraveArticulation* engrave = GetEngraveArticulation();
    return engrave && !m_chord.IsRest() ? engrave->GetSecondKind() : CEngraveArticulation::None;
}

void RemoveAccentsOfRest(CUndoManager* undo, CTrack& track, const CLocation& location, int voice)
{
    const CTrackMeasureSliceVoice* record = track.GetSliceVoice(location, voice);
    CEngraveArticulation* marks = record ? record->GetArticulation() : nullptr;
    if (!marks)
        return;
    const CLocation justAfter(location.measure, location.slice.AddUnits(1));
    for (const CEngraveNote* note : CollectNotesInRange(track, location, justAfter))
        if (note->GetVoice() == voice)
            return;
    if (IsFermata(marks->GetFirstKind()))
        marks->SetKind(undo, marks->GetFirstKind(), marks->GetPlacement());
    else
        marks->Delete(undo);
}

// By the voice; in a single voice beside the heads or at the stem, as the user has it.
bool CArticulation::IsAbove() const
{
    const CEngraveArticulation* engrave = GetEngraveArticulation();
    if (m_chord.GetVoice() != SingleVoice || (engrave && IsFermata(engrave->GetFirstKind())))
        return m_chord.GetVoice() != LowerVoice;
    const bool atHead = engrave && engrave->GetPlacement();
    return m_chord.IsStemUp() != atHead;
}

namespace {

// Dots and strokes fit into a space of the staff; what is higher stands outside.
int KeepOffStaffLines(const CNotateDC& dc, int y, int height, bool above)
{
    constexpr int FitsInSpace = 32, Margin = 20;
    if (y + height <= -Margin || y >= dc.StaffHeight + Margin)
        return y;
    if (height > FitsInSpace)
        return above ? -Margin - height : dc.StaffHeight + Margin;
    return dc.SnapToSpaceMiddle(y + height / 2, true) - height / 2;
}
}

CPoint CArticulation::GetAnchor(CNotateDC& dc) const
{
    const CEngraveArticulation* engrave = GetEngraveArticulation();
    if (!engrave)
        return {};
    const bool above = IsAbove(), fermata = IsFermata(engrave->GetFirstKind());
    const int gap = fermata ? 64 : 32;
    const CChord::VerticalExtent chord = m_chord.GetVerticalExtent(dc, {});
    const int height =
        dc.GetArticulationRect(engrave->GetFirstKind(), GetSecondKind(), above, 0, 0).Height();
    int y = (above ? chord.top - height - gap : chord.bottom + gap) + engrave->GetYOffset();
    if (!engrave->GetYOffset())
        y = KeepOffStaffLines(dc, y, height, above);

    // Beyond a tie that leaves or reaches the outermost note on this side.
    const CNoteHead* head = above ? m_chord.GetFirstNoteHead() : m_chord.GetLastNoteHead();
    const CTie* tie = !head                    ? nullptr
                      : head->GetIncomingTie() ? head->GetIncomingTie()->GetMain()
                                               : head->GetOutgoingTie();
    if (tie && tie->IsBelow() != above) {
        const CRect arc = tie->GetRect(dc);
        y = above ? std::min(y, arc.top - gap / 2 - height) : std::max(y, arc.bottom + gap / 2);
    }
    if (fermata)
        y = above ? std::min(y, -StaffDistance - height)
                  : std::max(y, dc.StaffHeight + StaffDistance);
    const auto* rest = As<CRest>(&m_chord);
    return { (rest ? rest->GetMiddleX(dc) : m_chord.xOffset) + engrave->GetXOffset(), y };
}

// Over the rest of a whole measure it stands in the middle of what room there is.
void CArticulation::AccumulateSide(CAccumulateSide& sides) const
{
    const auto* rest = As<CRest>(&m_chord);
    if (sides.sides & CAccumulateSide::Vertical || !rest || !rest->wholeMeasure)
        sides.AddDrawing(*this);
}

void CArticulation::Draw(CNotateDC& dc)
{
    const CEngraveArticulation* engrave = GetEngraveArticulation();
    if (!engrave)
        return;
    const CPoint at = GetAnchor(dc);
    dc.DrawArticulation(engrave->GetFirstKind(), GetSecondKind(), IsAbove(), at.x, at.y,
                        GetStateFlags());
}

bool CArticulation::GetKey(CNotationKey& key) const
{
    m_chord.GetKey(key);
    key.notationClass = &Class;
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        const CChord* chord = score.FindChord(k.track, k.measure, k.slice, k.voice);
        return chord ? chord->GetArticulation() : nullptr;
    };
    return true;
}

// ---- Making it ----------------------------------------------------------------------------------

void CTrackMeasureSliceVoice::BuildArticulationNotation(CScore* score, CTrack* track, int measure,
                                                        const CSlice& position)
{
    CChord* chord = m_articulation ? score->FindChord(track, measure, position, m_voice) : nullptr;
    if (!chord || chord->GetArticulation())
        return;
    // A rest can bear a fermata and nothing else.
    if (chord->IsRest() && !IsFermata(m_articulation->GetFirstKind()))
        return;
    new CArticulation(*chord, *m_articulation);
}
}
