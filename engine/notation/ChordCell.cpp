#include "engine/notation/ChordCell.h"

#include "engine/layout/BlockRegion.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Tie.h"

#include <algorithm>
#include <climits>

namespace NE {

TRANSIENT_CLASS(CChordCell, CCell)

CChordCell::CChordCell(CMeasure& measure, const CSlice& position)
    : CCell(measure, position, StaffBody)
{
}

CChordCell::~CChordCell()
{
    for (CChord* chord : m_chords)
        delete chord; // which takes itself out
}

CChord* CChordCell::FindChord(int voice) const
{
    if (voice != AnyVoice)
        return m_chords[voice];
    for (CChord* chord : m_chords)
        if (chord)
            return chord;
    return nullptr;
}

std::vector<CNoteHead*> CChordCell::GetNoteHeads(bool skipTied) const
{
    std::vector<CNoteHead*> heads;
    ForEachNoteHead(*this, [&](CNoteHead& head) {
        if (!skipTied || !head.GetIncomingTie())
            heads.push_back(&head);
    });
    return heads;
}

CNoteHead* CChordCell::FindNoteHeadAtStep(int step) const
{
    for (CChord* chord : m_chords)
        if (chord)
            for (CNoteHead* head : CChain(chord->GetFirstNoteHead()))
                if (head->step == step)
                    return head;
    return nullptr;
}

bool CChordCell::HasNoteInVoices(VoiceSet voices, bool skipTied) const
{
    for (const CChord* chord : m_chords)
        if (chord && voices.Contains(chord->GetVoice()) &&
            (skipTied ? chord->HasUntiedNote() : chord->GetFirstNoteHead() != nullptr))
            return true;
    return false;
}

CChordCell::Extent CChordCell::GetVoicesVerticalExtent(CNotateDC& dc, bool withStaff) const
{
    Extent extent{ withStaff ? 0 : INT_MAX, withStaff ? dc.StaffHeight : INT_MIN };
    for (const CChord* chord : m_chords)
        if (chord) {
            const CChord::VerticalExtent own = chord->GetVerticalExtent(dc, {});
            extent.top = std::min(extent.top, own.top);
            extent.bottom = std::max(extent.bottom, own.bottom);
        }
    const int middle = dc.StaffHeight / 2;
    return IsEmpty() && !withStaff ? Extent{ middle, middle } : extent;
}

// ---- Horizontal spacing -------------------------------------------------------------------------

CRect CChordCell::GetHeads(CNotateDC& dc) const
{
    CRect heads;
    ForEachNoteHead(*this, [&](const CNoteHead& head) {
        if (!head.suppressed)
            heads = heads.Union(head.GetRect(dc, true));
    });
    return heads;
}

static bool IsTiedFromOtherSystem(const CNoteHead& head)
{
    const CTie* tie = head.GetIncomingTie();
    return tie && tie->IsContinuation() && tie->IsSplitAcrossSystems();
}

bool CChordCell::HasTieFromOtherSystem() const
{
    bool found = false;
    ForEachNoteHead(*this,
                    [&](const CNoteHead& head) { found = found || IsTiedFromOtherSystem(head); });
    return found;
}

// Heads never stand over or under those of another time, however far apart they are: they are compared
// once more at a height where nothing else stands.
static constexpr int HeightOfHeads = 9000;

template <class Wanted>
void CChordCell::AddTieRoom(CBlockRegion& side, int length, Wanted wanted) const
{
    CBlockRegion ties;
    ForEachNoteHead(*this, [&](const CNoteHead& head) {
        if (!wanted(head))
            return;
        const int y = GetSpacingBand() + head.step * 32;
        const int reach = side.GetMaxHeightBetween(y - 32, y + 32);
        ties.MergeMax(CBlock{ y - 32, y + 32, reach + length });
    });
    side.MergeMax(ties);
}

bool CChordCell::BeginsTremoloBetweenHeads() const
{
    return std::any_of(std::begin(m_chords), std::end(m_chords), [](const CChord* chord) {
        const CBeam* beam = chord ? chord->GetBeam() : nullptr;
        return beam && beam->IsTremoloWithoutStems() && &beam->GetFirstNode()->GetChord() == chord;
    });
}

CChordCell::Sides CChordCell::GetSides(CNotateDC& dc) const
{
    constexpr int Gap = 20; // white that stays before what follows
    constexpr int ShortestTie = 80;
    Sides sides = CCell::GetSides(dc);
    AddTieRoom(sides.left, CTie::LengthIntoSystem, IsTiedFromOtherSystem);
    AddTieRoom(sides.right, ShortestTie - Gap,
               [](const CNoteHead& head) { return head.GetOutgoingTie() != nullptr; });
    const CRect heads = GetHeads(dc);
    if (BeginsTremoloBetweenHeads()) {
        // So far from the staff that even high accidentals leave room for the bars.
        constexpr int FarAway = 2000;
        constexpr int ShortestBars = 210;
        const int top = GetSpacingBand();
        sides.right.MergeMax(CBlock{ top - FarAway, top + FarAway, heads.right + ShortestBars });
    }
    const int y = GetSpacingBand() + HeightOfHeads;
    sides.left.MergeMax(CBlock{ y, y + 1, std::max(1, -heads.left) });
    sides.right.MergeMax(CBlock{ y, y + 1, std::max(1, heads.right - Gap / 2) });
    sides.right.OffsetHeights(Gap);
    return sides;
}

bool CChordCell::ForEachChild(ChildVisitor visit, CListDescendentInfo& walk)
{
    for (int i = 0; i < 3; ++i)
        if (CChord* chord = m_chords[walk.forward ? i : 2 - i]; chord && !visit(*chord, walk))
            return false;
    return true;
}
}
