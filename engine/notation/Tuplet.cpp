#include "engine/notation/Tuplet.h"

#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"
#include "engine/notation/Measure.h"

#include <algorithm>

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
    const auto before = [](const CChord* a, const CChord* b) { return a->GetSlice() < b->GetSlice(); };
    m_chords.insert(std::upper_bound(m_chords.begin(), m_chords.end(), &chord, before), &chord);
    chord.m_tuplet = this;
}

// A bracket where no beam holds the tuplet together; the number on the side of the stems.
void CTuplet::ComputeStyle()
{
    if (m_chords.empty())
        return;
    const CBeamNode *first = m_chords.front()->GetBeamNode(), *last = m_chords.back()->GetBeamNode();
    bracket = std::any_of(m_chords.begin(), m_chords.end(),
                          [](const CChord* chord) { return !chord->GetBeamNode(); }) ||
              std::max(first->joinedLeft, first->left) > 0 || std::max(last->right, last->own) > 0;

    const auto down = std::count_if(m_chords.begin(), m_chords.end(),
                                    [](const CChord* chord) { return chord->stem == CChord::Down; });
    const int voice = m_chords.front()->GetVoice();
    above = voice ? voice == 1 : 2 * down <= static_cast<int>(m_chords.size());
}
}
