#include "engine/notation/Chrdcell.h"

#include "engine/layout/Blockrgn.h"
#include "engine/layout/notatedc.h"
#include "engine/notation/Chord.h"
#include "engine/notation/Notehead.h"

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
    for (CChord* chord : m_chords)
        if (chord)
            for (CNoteHead* head : CChain(chord->GetFirstNoteHead()))
                if (!skipTied || !head->GetIncomingTie())
                    heads.push_back(head);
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

bool CChordCell::HasNoteInVoices(bool skipTied, bool single, bool upper, bool lower) const
{
    const bool wanted[] = { single, upper, lower };
    for (const CChord* chord : m_chords)
        if (chord && wanted[chord->GetVoice()] &&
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

void CChordCell::AddStackBlock(CNotateDC& dc, CBlockRegion& profile, int x) const
{
    constexpr int ShortestTie = 128; // from the middle of its first head to the next one's edge
    CCell::AddStackBlock(dc, profile, x);
    for (const CNoteHead* head : GetNoteHeads())
        if (head->GetOutgoingTie()) {
            const int y = GetSpacingBand() + head->step * 32;
            profile.MergeMax(CBlockRegion(y - 32, y + 32, x + head->GetChord().xOffset + ShortestTie));
        }
}

bool CChordCell::ForEachChild(ChildVisitor visit, CListDescendentInfo& walk)
{
    for (int i = 0; i < 3; ++i)
        if (CChord* chord = m_chords[walk.forward ? i : 2 - i]; chord && !visit(*chord, walk))
            return false;
    return true;
}
}
