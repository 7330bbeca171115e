#include "engine/notation/Beam.h"

#include "engine/model/Error.h"
#include "engine/notation/Chord.h"
#include "engine/notation/Measure.h"

#include <algorithm>

namespace NE {

TRANSIENT_CLASS(CBeam, CNotation)

// ---- Nodes -------------------------------------------------------------------------------------

CBeamNode::CBeamNode(CBeam& beam, CChord& chord) : m_beam(&beam), m_chord(chord)
{
    ENGINE_ASSERT(!chord.m_beamNode, "Beamtie");
    chord.m_beamNode = this;
}

CBeamNode::~CBeamNode()
{
    m_chord.m_beamNode = nullptr;
    (m_previous ? m_previous->m_next : m_beam->m_first) = m_next;
    (m_next ? m_next->m_previous : m_beam->m_last) = m_previous;
}

int CBeamNode::GetStemEnd() const { return stemEnd == NotComputed ? m_chord.stemEnd : stemEnd; }

// ---- The beam ----------------------------------------------------------------------------------

CBeam::CBeam(CMeasure& measure) : m_measure(measure) { measure.GetBeams().Add(this); }

CBeam::~CBeam()
{
    while (m_first)
        delete m_first;
    m_measure.GetBeams().Remove(this);
}

CNotation* CBeam::GetParent() const { return &m_measure; }

int CBeam::GetNodeCount() const
{
    int count = 0;
    for ([[maybe_unused]] CBeamNode* node : CChain(m_first))
        ++count;
    return count;
}

int CBeam::GetMaxBeamCount() const
{
    int count = 0;
    for (const CBeamNode* node : CChain(m_first))
        count = std::max({ count, int{ node->left }, int{ node->own } });
    return count;
}

bool CBeam::HasTwoNoteChords() const
{
    int count = 0;
    for (const CBeamNode* node : CChain(m_first))
        count += !node->GetChord().IsRest();
    return count >= 2;
}

void CBeam::ApplyStemDirection()
{
    for (CBeamNode* node : CChain(m_first))
        node->GetChord().stem = stemsUp ? CChord::Up : CChord::Down;
}

void CBeam::AppendNode(CBeamNode& node)
{
    node.m_beam = this;
    node.m_previous = m_last;
    node.m_next = nullptr;
    (m_last ? m_last->m_next : m_first) = &node;
    m_last = &node;
}

CBeamNode& CBeam::AddNode(CChord& chord, int shared, int own)
{
    auto* node = new CBeamNode(*this, chord);
    if (!m_last)
        shared = 0;
    node->joinedLeft = node->left = static_cast<std::int8_t>(shared);
    node->right = node->own = static_cast<std::int8_t>(own);
    if (m_last) {
        m_last->right = std::min(m_last->right, node->left);
        node->joinedLeft = std::min(node->left, m_last->right);
    }
    AppendNode(*node);
    return *node;
}

CBeamNode& CBeam::PrependChord(CChord& chord)
{
    ENGINE_ASSERT(m_first && chord.durationClass > 0, "Beam");
    auto* node = new CBeamNode(*this, chord);
    node->joinedLeft = node->left = 0;
    node->own = chord.durationClass;
    node->right = std::min(node->own, m_first->right);
    m_first->joinedLeft = m_first->left = node->right;
    node->m_next = m_first;
    m_first->m_previous = node;
    return *(m_first = node);
}

void CBeam::Merge(CBeam& other)
{
    ENGINE_ASSERT(&other != this && m_last && other.m_first, "Beam");
    const std::int8_t shared = std::min(m_last->joinedLeft, other.m_first->right);
    m_last->right = m_last->own = shared;
    other.m_first->joinedLeft = other.m_first->left = shared;
    while (CBeamNode* node = other.m_first) {
        other.m_first = node->m_next;
        AppendNode(*node);
    }
    other.m_last = nullptr;
    delete &other;
}
}
