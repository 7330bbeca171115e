#include "engine/layout/Vertslic.h"

#include "engine/layout/Staff.h"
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

namespace {
// Cells of a staff that the system leaves out are not there for the eye.
bool IsShown(const CVerticalObject& object)
{
    const CStaff* staff =
        object.IsCell() ? static_cast<const CCell&>(object).GetShownStaff() : nullptr;
    return !staff || staff->IsShown();
}
}

bool CVerticalSlice::ForEachChild(ChildVisitor visit, CListDescendentInfo& walk)
{
    const bool all =
        walk.kind == CListDescendentInfo::Iterate || walk.kind == CListDescendentInfo::Highlight;
    for (CVerticalObject* object : m_objects)
        if ((all || IsShown(*object)) && !visit(*object, walk))
            return false;
    return true;
}
}
