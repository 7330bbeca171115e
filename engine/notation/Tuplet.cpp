#include "engine/notation/Tuplet.h"

#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/Measure.h"
#include "engine/notation/StaffRow.h"
#include "engine/notation/marks/Ornament.h"

#include <algorithm>
#include <cstdlib>

namespace NE {

TRANSIENT_CLASS(CTuplet, CNotation)

CTuplet::CTuplet(CMeasure& measure, const CSlice& start, int number)
    : m_number(static_cast<std::uint8_t>(number)), m_start(start), m_measure(measure)
{
    measure.GetTuplets().Add(this);
}

CTuplet::~CTuplet()
{
    for (CChord* chord : m_chords)
        chord->m_tuplet = nullptr;
    m_measure.GetTuplets().Remove(this);
}

CNotation* CTuplet::GetParent() const { return &m_measure; }

void CTuplet::AddChord(CChord& chord)
{
    const auto before = [](const CChord* a, const CChord* b) {
        return a->GetSlice() < b->GetSlice();
    };
    m_chords.insert(std::upper_bound(m_chords.begin(), m_chords.end(), &chord, before), &chord);
    chord.m_tuplet = this;
}

// A bracket where no beam holds the tuplet together; the number on the side of the stems.
void CTuplet::ComputeStyle()
{
    if (m_chords.empty())
        return;
    const CBeamNode *first = m_chords.front()->GetBeamNode(),
                    *last = m_chords.back()->GetBeamNode();
    m_bracket = std::any_of(m_chords.begin(), m_chords.end(),
                            [](const CChord* chord) { return !chord->GetBeamNode(); }) ||
                m_chords.front()->IsRest() || m_chords.back()->IsRest() ||
                std::max(first->joinedLeft, first->left) > 0 ||
                std::max(last->right, last->own) > 0;

    const auto down = std::count_if(m_chords.begin(), m_chords.end(), [](const CChord* chord) {
        return chord->stem == CChord::Down;
    });
    const int voice = m_chords.front()->GetVoice();
    m_above =
        voice != SingleVoice ? voice == UpperVoice : 2 * down <= static_cast<int>(m_chords.size());
}

void CTuplet::ComputeBracket(CNotateDC& dc)
{
    if (m_chords.empty())
        return;
    const CChord &first = *m_chords.front(), &last = *m_chords.back();
    const int side = m_above ? -1 : 1;
    const int staffEdge = m_above ? 0 : (m_measure.GetRow().GetLineCount() - 1) * 64;

    const auto xOf = [&](const CChord& chord, int side) {
        return m_bracket
                   ? chord.GetCell().GetXInMeasure() + chord.xOffset + side * dc.NoteHeadRightHalf
                   : chord.GetStemX(dc);
    };
    m_from.x = xOf(first, -1);
    m_to.x = xOf(last, 1);
    const int halfNumber = dc.GetMusicNumberRect(m_number).Width() / 2 + dc.NoteHeadThird;
    // A number without a bracket also stands beside the sign of an ornament.
    const auto isUnder = [&](const CChord& chord, const CRect& sign) {
        const int middle = (m_from.x + m_to.x) / 2 - chord.GetCell().GetXInMeasure();
        return m_bracket || (sign.left < middle + halfNumber && sign.right > middle - halfNumber);
    };
    // How far out a chord reaches; all stays outside the staff.
    const auto edgeOf = [&](const CChord& chord) {
        const auto extent =
            chord.GetVerticalExtent(dc, { .articulation = true, .fingering = true });
        int edge = m_above ? extent.top : extent.bottom;
        const CRect sign = chord.GetOrnament() ? chord.GetOrnament()->GetRect(dc) : CRect();
        if (!sign.IsEmpty() && isUnder(chord, sign))
            edge = m_above ? std::min(edge, sign.top) : std::max(edge, sign.bottom);
        return (edge - staffEdge) * side < 0 ? staffEdge : edge;
    };
    m_from.y = edgeOf(first);
    m_to.y = edgeOf(last);

    // As gentle as a beam.
    constexpr int Steepest = 15, Flattest = 6, HighestRise = 64;
    const int run = std::max(1, m_to.x - m_from.x);
    const int limit = std::min(HighestRise, run * Steepest / 100);
    int rise = m_to.y - m_from.y;
    rise = std::abs(rise) * 100 < Flattest * run ? 0 : std::clamp(rise, -limit, limit);

    int y = m_from.y;
    for (const CChord* chord : m_chords) {
        const int line = y + MulDiv(rise, chord->GetCell().GetXInMeasure() - m_from.x, run);
        y += side * std::max(0, (edgeOf(*chord) - line) * side);
    }
    constexpr int Gap = 16;
    y += side * (dc.GetMusicNumberRect(m_number).Height() / 2 + Gap);
    m_from.y = y;
    m_to.y = y + rise;
}

CNotateDC::Tuplet CTuplet::GetLook() const
{
    return {
        .from = m_from, .to = m_to, .number = m_number, .bracket = m_bracket, .hookDown = m_above
    };
}

void CTuplet::Draw(CNotateDC& dc) { dc.DrawTupletNumber(GetLook(), GetStateFlags()); }
}
