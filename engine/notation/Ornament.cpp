#include "engine/notation/Ornament.h"

#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NotationPtr.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/Tie.h"

#include <algorithm>
#include <utility>

namespace NE {

TRANSIENT_CLASS(COrnament, CNotationLinkedToEngrave)

COrnament::COrnament(CChord& chord, CEngraveOrnament& engrave) : m_chord(chord)
{
    delete std::exchange(chord.m_ornament, this);
    LinkToEngrave(&engrave);
}

COrnament::~COrnament()
{
    if (m_chord.m_ornament == this)
        m_chord.m_ornament = nullptr;
}

CEngraveOrnament* COrnament::GetEngraveOrnament() const
{
    return static_cast<CEngraveOrnament*>(GetEngrave());
}

CNotation* COrnament::GetParent() const { return &m_chord; }

// Above the chord, its marks and its tie, and always above the staff.
int COrnament::GetBaseline(CNotateDC& dc) const
{
    constexpr int Gap = 32;
    int top = m_chord.GetVerticalExtent(dc, { .articulation = true }).top;
    const CNoteHead* head = m_chord.GetFirstNoteHead();
    if (const CTie* tie = head ? head->GetOutgoingTie() : nullptr; tie && !tie->IsBelow())
        top = std::min(top, tie->GetRect(dc).top);
    return std::min(top - Gap, dc.OrnamentLimit);
}

void COrnament::Draw(CNotateDC& dc)
{
    const CEngraveOrnament* engrave = GetEngraveOrnament();
    if (!engrave)
        return;
    const int x = m_chord.xOffset, y = GetBaseline(dc), type = engrave->GetOrnamentType();
    const auto accidentals = engrave->GetAccidentalOptions();
    const auto upper = static_cast<AccidentalCode>(accidentals ? accidentals->upper : 16);
    const auto lower = static_cast<AccidentalCode>(accidentals ? accidentals->lower : 16);
    if (type == CEngraveOrnament::Trill || type == CEngraveOrnament::TrillWithWavyLine)
        dc.DrawTrill(x, y, upper, 0, false, false, GetStateFlags());
    else
        dc.DrawOrnamentSign(x, y, type, upper, lower, GetStateFlags());
}

void COrnament::DeleteModelObject()
{
    CNotation::DeleteModelObject();
    if (CEngraveOrnament* engrave = GetEngraveOrnament())
        engrave->ConvertToNotes(GetUndoManager());
}

bool COrnament::GetKey(CNotationKey& key) const
{
    m_chord.GetKey(key);
    key.notationClass = &Class;
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        const CChord* chord = score.FindChord(k.track, k.measure, k.slice, k.voice);
        return chord ? chord->GetOrnament() : nullptr;
    };
    return true;
}
}
