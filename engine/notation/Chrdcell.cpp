#include "engine/notation/Chrdcell.h"

#include "engine/notation/Chord.h"
#include "engine/notation/Notehead.h"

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

bool CChordCell::ForEachChild(ChildVisitor visit, CListDescendentInfo& walk)
{
    for (int i = 0; i < 3; ++i)
        if (CChord* chord = m_chords[walk.forward ? i : 2 - i]; chord && !visit(*chord, walk))
            return false;
    return true;
}
}
