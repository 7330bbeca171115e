#include "engine/layout/VerticalSlice.h"

#include "engine/layout/System.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"
#include "engine/notation/StaffRow.h"
#include "engine/notation/VerticalMeasure.h"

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

bool CVerticalSlice::HasSoundingChord(VoiceSet voices, bool skipTied) const
{
    for (CVerticalObject* object : m_objects)
        if (auto* cell = As<CChordCell>(object); cell && cell->HasNoteInVoices(voices, skipTied))
            return true;
    return false;
}

CNotation* CVerticalSlice::GetParent() const { return &m_measure; }
CScore* CVerticalSlice::GetScore() const { return m_measure.GetScore(); }

const CVerticalSlice::Extents& CVerticalSlice::GetExtents() const
{
    if (extents)
        return *extents;
    extents = Extents();
    for (const CVerticalObject* object : m_objects)
        if (object->IsCell()) {
            const CRect covered =
                AccumulateHorizontalSides(*object, GetScore()->GetMeasuringDC(), nullptr, nullptr);
            extents->left = std::max(extents->left, -covered.left);
            extents->right = std::max(extents->right, covered.right);
        }
    return *extents;
}

CRect CVerticalSlice::GetRect(CNotateDC&, bool) const
{
    const CSystem* system = m_measure.system;
    if (!system)
        return {};
    return { -GetExtents().left, -system->topExtent, GetExtents().right,
             system->GetHeight() - system->topExtent };
}

// Between two slices a point belongs to the nearer one.
bool CVerticalSlice::HitTest(CNotateDC& dc, CPoint point, CSize tolerance, CPoint position) const
{
    const int measureX = position.x - x;
    if (!m_measure.HitTest(dc, point, tolerance, { measureX, position.y }))
        return false;
    const auto [left, right] = GetExtents();
    const auto& slices = m_measure.GetSlices();
    const int index = slices.IndexOf(this);
    if (point.x < position.x - left) {
        if (index == 0)
            return point.x >= measureX - tolerance.cx;
        const CVerticalSlice& before = *slices[index - 1];
        const int gap = measureX + before.x + before.GetExtents().right + position.x - left;
        return point.x >= gap / 2 - tolerance.cx;
    }
    if (point.x <= position.x + right)
        return true;
    if (index + 1 == slices.Size())
        return point.x <= measureX + m_measure.right - m_measure.left + tolerance.cx;
    const CVerticalSlice& after = *slices[index + 1];
    const int gap = measureX + after.x - after.GetExtents().left + position.x + right;
    return point.x <= gap / 2 + tolerance.cx;
}

namespace {
// Cells of a staff that the system leaves out are not there for the eye.
bool IsShown(const CVerticalObject& object, const CListDescendentInfo& walk)
{
    if (!object.IsCell())
        return true;
    const auto& cell = static_cast<const CCell&>(object);
    const auto isWanted = [&](int row) { return row >= walk.firstStaff && row <= walk.lastStaff; };
    // What stands in another staff than its own stands above that.
    if (cell.GetLayer() >= CCell::StaffBody && !isWanted(cell.GetMeasure()->GetRow().GetIndex()))
        return false;
    const CStaff* staff = cell.GetShownStaff();
    return !staff || (staff->IsShown() && isWanted(staff->GetRow().GetIndex()));
}
}

bool CVerticalSlice::ForEachChild(ChildVisitor visit, CListDescendentInfo& walk)
{
    const bool all =
        walk.kind == CListDescendentInfo::Iterate || walk.kind == CListDescendentInfo::Highlight;
    for (CVerticalObject* object : m_objects)
        if ((all || IsShown(*object, walk)) && !visit(*object, walk))
            return false;
    return true;
}
}
