#include "engine/notation/Chord.h"

#include "engine/notation/Beam.h"
#include "engine/notation/Chrdcell.h"
#include "engine/notation/Measure.h"
#include "engine/notation/Notehead.h"
#include "engine/notation/Staffrow.h"
#include "engine/notation/Tie.h"
#include "engine/notation/Tuplet.h"
#include "engine/notation/Vertmeas.h"

#include <algorithm>

namespace NE {

TRANSIENT_CLASS(CChord, CNotation)
TRANSIENT_CLASS(CRest, CChord)

CChord::CChord(CChordCell& cell, int voice) : m_voice(static_cast<std::uint8_t>(voice)), m_cell(cell)
{
    cell.m_chords[voice] = this;
}

CChord::~CChord()
{
    delete m_beamNode;
    while (m_firstHead)
        delete m_firstHead; // which takes itself out
    if (m_articulation)
        SetArticulation(nullptr);
    if (m_ornament)
        SetOrnament(nullptr);
    if (m_tuplet)
        std::erase(m_tuplet->m_chords, this);
    m_cell.m_chords[m_voice] = nullptr;
}

// ---- Note heads --------------------------------------------------------------------------------

CNoteHead* CChord::GetLastNoteHead() const
{
    CNoteHead* last = nullptr;
    for (CNoteHead* head : CChain(m_firstHead))
        last = head;
    return last;
}

int CChord::GetNoteHeadCount() const
{
    int count = 0;
    for ([[maybe_unused]] CNoteHead* head : CChain(m_firstHead))
        ++count;
    return count;
}

CNoteHead* CChord::FindNoteHeadByPitch(int pitch) const
{
    for (CNoteHead* head : CChain(m_firstHead))
        if (head->GetPitch() == pitch)
            return head;
    return nullptr;
}

bool CChord::HasUntiedNote() const
{
    for (const CNoteHead* head : CChain(m_firstHead))
        if (!head->GetIncomingTie())
            return true;
    return false;
}

// ---- Value and stem ----------------------------------------------------------------------------

CBeam* CChord::GetBeam() const { return m_beamNode ? &m_beamNode->GetBeam() : nullptr; }

int CChord::GetBeamCount(bool ofBeam) const
{
    if (!m_beamNode)
        return durationClass;
    return ofBeam ? m_beamNode->GetBeam().GetMaxBeamCount()
                  : std::max(m_beamNode->left, m_beamNode->own);
}

int CChord::GetStemEnd() const { return m_beamNode ? m_beamNode->GetStemEnd() : stemEnd; }

// ---- Where and when ----------------------------------------------------------------------------

CNotation* CChord::GetParent() const { return &m_cell; }
const CSlice& CChord::GetSlice() const { return m_cell.GetSlicePosition(); }
CLocation CChord::GetLocation() const { return m_cell.GetLocation(); }
CVerticalMeasure& CChord::GetVerticalMeasure() const { return m_cell.GetVerticalMeasure(); }

// ---- Rests -------------------------------------------------------------------------------------

CRest::~CRest() = default;

CRest::CRest(CChordCell& cell, int voice) : CChord(cell, voice)
{
    static constexpr int OfVoice[] = { -2, -5, 1 };
    step = static_cast<std::int16_t>(cell.GetMeasure()->GetRow().GetLineCount() + OfVoice[voice]);
}
}
