#include "engine/layout/Vertslic.h"

#include "engine/notation/Chrdcell.h"
#include "engine/notation/Vertmeas.h"

namespace NE {

TRANSIENT_CLASS(CVerticalSlice, CNotation)

CVerticalSlice::CVerticalSlice(CVerticalMeasure& measure, const CSlice& position)
    : m_position(position), m_measure(measure)
{
}

CVerticalSlice::~CVerticalSlice()
{
    while (!m_objects.empty())
        delete m_objects.back(); // which takes itself out
}

CLocation CVerticalSlice::GetLocation() const
{
    return CLocation(m_measure.GetNumber(), m_position);
}

CChordCell* CVerticalSlice::FindChordCell(const CMeasure& measure) const
{
    for (CVerticalObject* object : m_objects)
        if (auto* cell = As<CChordCell>(object); cell && cell->GetMeasure() == &measure)
            return cell;
    return nullptr;
}

bool CVerticalSlice::HasSoundingChord(bool skipTied, bool single, bool upper, bool lower) const
{
    for (CVerticalObject* object : m_objects)
        if (auto* cell = As<CChordCell>(object);
            cell && cell->HasNoteInVoices(skipTied, single, upper, lower))
            return true;
    return false;
}

CNotation* CVerticalSlice::GetParent() const { return &m_measure; }
CScore* CVerticalSlice::GetScore() const { return m_measure.GetScore(); }

bool CVerticalSlice::ForEachChild(ChildVisitor visit, CListDescendentInfo& walk)
{
    for (CVerticalObject* object : m_objects)
        if (!visit(*object, walk))
            return false;
    return true;
}
}
