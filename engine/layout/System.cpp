#include "engine/layout/System.h"

#include "engine/layout/Bracket.h"
#include "engine/layout/MostFrequentValue.h"
#include "engine/layout/Page.h"
#include "engine/layout/VerticalSlice.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/values/Error.h"
#include "engine/notation/NotationDrag.h"
#include "engine/notation/Score.h"

namespace NE {

TRANSIENT_CLASS(CSystem, CNotation)

CSystem::CSystem(CPage& page, int firstMeasure) : m_page(&page), m_firstMeasure(firstMeasure)
{
    for (auto& row : page.GetScore()->GetRows())
        m_staves.push_back(std::make_unique<CStaff>(*this, *row));
}

CSystem::~CSystem() { ConnectMeasures(false); }

// ---- Measures -----------------------------------------------------------------------------------

CVerticalMeasure& CSystem::AppendMeasure()
{
    CVerticalMeasure* column = GetScore()->GetVerticalMeasure(m_firstMeasure + m_measureCount);
    ENGINE_ASSERT(column, "System");
    GetScore()->DropPreviewOf(*column);
    ++m_measureCount;
    column->system = this;
    return *column;
}

void CSystem::RemoveLastMeasure()
{
    GetVerticalMeasure(GetLastMeasureNumber())->system = nullptr;
    --m_measureCount;
}

void CSystem::ConnectMeasures(bool connect)
{
    const CScore& score = *GetScore();
    for (int n = m_firstMeasure; n <= GetLastMeasureNumber(); ++n)
        if (CVerticalMeasure* column = score.FindColumn(n);
            column && (connect || column->system == this))
            column->system = connect ? this : nullptr;
}

CVerticalMeasure* CSystem::GetVerticalMeasure(int number) const
{
    return HasMeasure(number) ? GetScore()->GetVerticalMeasure(number) : nullptr;
}

CMeasure* CSystem::FindStaffMeasure(const CTrack* track, int number) const
{
    const CStaff* staff = FindStaff(track);
    return staff ? staff->FindMeasure(number) : nullptr;
}

// ---- Staves -------------------------------------------------------------------------------------

CStaff* CSystem::FindStaff(const CTrack* track) const
{
    const CStaffRow* row = GetScore()->FindRow(track);
    return row ? GetStaff(row->GetIndex()) : nullptr;
}

CStaff* CSystem::GetFirstVisibleStaff() const
{
    for (auto& staff : m_staves)
        if (staff->IsShown() && !staff->IsConductor())
            return staff.get();
    return nullptr;
}

CStaff* CSystem::GetNextVisibleStaff(const CStaff& staff) const
{
    for (std::size_t i = staff.GetRow().GetIndex() + 1; i < m_staves.size(); ++i)
        if (m_staves[i]->IsShown() && !m_staves[i]->IsConductor())
            return m_staves[i].get();
    return nullptr;
}

CStaff* CSystem::GetLastVisibleStaff() const
{
    for (std::size_t i = m_staves.size(); i-- > 0;)
        if (m_staves[i]->IsShown())
            return m_staves[i].get();
    return nullptr;
}

int CSystem::CountVisibleStaves() const
{
    int count = 0;
    for (auto& staff : m_staves)
        count += staff->IsShown() && !staff->IsConductor();
    return count;
}

// ---- Positions ----------------------------------------------------------------------------------

CSystem::Extent CSystem::GetMeasureHorzExtent(int number) const
{
    const CVerticalMeasure* column = GetVerticalMeasure(number);
    return column ? Extent{ column->left, column->right } : Extent{ measuresWidth, measuresWidth };
}

int CSystem::LocationToX(CNotateDC&, const CLocation& asked) const
{
    const CLocation location = asked.measure < m_firstMeasure ? CLocation(m_firstMeasure) : asked;
    const CVerticalMeasure* column = GetVerticalMeasure(location.measure);
    if (column && column->IsInMultiRest()) // its measures stand in one place
        column = GetVerticalMeasure(column->multiRest.Last());
    return column ? column->PositionToX(location.slice) - GetAbsolutePosition().x : measuresWidth;
}

int CSystem::TickToX(CNotateDC& dc, int tick) const
{
    return GetAbsolutePosition().x +
           LocationToX(dc, GetScore()->GetConductor()->TicksToLocation(tick));
}

// ---- Moved by the user --------------------------------------------------------------------------

template <class Function>
void CSystem::ForEachConductorMeasure(Function function) const
{
    CConductor& conductor = *GetScore()->GetConductor();
    for (int n = m_firstMeasure; n <= GetLastMeasureNumber(); ++n)
        function(*conductor.GetConductorMeasure(n));
}

int CSystem::GetStoredStaffSpan() const
{
    const CScore& score = *GetScore();
    return !score.pageView ? 0
                           : MostFrequentValue(m_firstMeasure, GetLastMeasureNumber(), [&](int n) {
                                 return score.GetConductor()->GetConductorMeasure(n)->GetStaffSpan(
                                     GetStaffArrangement());
                             });
}

int CSystem::GetStoredOffset() const
{
    const CScore& score = *GetScore();
    return !score.pageView
               ? 0
               : MostFrequentValue(m_firstMeasure, GetLastMeasureNumber(), [&](int n) {
                     return score.GetConductor()->GetConductorMeasure(n)->GetSystemOffset(
                         GetStaffArrangement());
                 });
}

void CSystem::SetStoredStaffSpan(CUndoManager* undo, int span)
{
    ForEachConductorMeasure(
        [&](CConductorMeasure& m) { m.SetStaffSpan(undo, GetStaffArrangement(), span); });
}

void CSystem::SetStoredOffset(CUndoManager* undo, int offset)
{
    ForEachConductorMeasure(
        [&](CConductorMeasure& m) { m.SetSystemOffset(undo, GetStaffArrangement(), offset); });
}

bool CSystem::HasDefaultLayout() const
{
    CStaffArrangement* part = GetStaffArrangement();
    bool isDefault = true;
    ForEachConductorMeasure([&](CConductorMeasure& m) {
        isDefault = isDefault && !m.GetStaffSpan(part) && !m.GetSystemOffset(part);
    });
    return isDefault;
}

void CSystem::ResetStoredLayout(CUndoManager* undo)
{
    if (HasDefaultLayout())
        return;
    SetStoredStaffSpan(undo, 0);
    SetStoredOffset(undo, 0);
}

// ---- As a notation object -----------------------------------------------------------------------

CNotation* CSystem::GetParent() const { return m_page; }
CScore* CSystem::GetScore() const { return m_page->GetScore(); }

CPoint CSystem::GetOffset() const
{
    return { rect.left, (referenceY == NotPlaced ? 0 : referenceY) + storedOffset };
}

CRect CSystem::GetRect(CNotateDC&, bool) const
{
    // Names, brackets and the notes that lean out at the right belong to it.
    constexpr int Overhang = 128;
    return { -namesIndent - Overhang, -topExtent, measuresWidth + announcementWidth + Overhang,
             rect.Height() - topExtent };
}

// Who looks at a page sees a rest in every blank measure.
void CSystem::MakeImpliedRests()
{
    if (m_restsMade)
        return;
    m_restsMade = true;
    for (auto& staff : m_staves)
        for (int n = m_firstMeasure; staff->IsShown() && n <= GetLastMeasureNumber(); ++n)
            if (GetVerticalMeasure(n)->IsDrawn())
                staff->GetRow().GetMeasure(n)->MakeImpliedRest();
}

bool CSystem::ForEachChild(ChildVisitor visit, CListDescendentInfo& walk)
{
    if (walk.kind == CListDescendentInfo::Draw || walk.kind == CListDescendentInfo::FindAtPoint ||
        walk.kind == CListDescendentInfo::Select)
        MakeImpliedRests();

    const auto all = [&](const auto& list) {
        for (CNotation* child : list.GetObjects())
            if (!visit(*child, walk))
                return false;
        return true;
    };
    const auto staves = [&] {
        for (std::size_t i = 0; i < m_staves.size(); ++i)
            if (!visit(*m_staves[walk.forward ? i : m_staves.size() - 1 - i], walk))
                return false;
        return true;
    };
    const auto columns = [&] {
        for (int i = 0; i < m_measureCount; ++i)
            if (!visit(*GetVerticalMeasure(walk.forward ? m_firstMeasure + i
                                                        : GetLastMeasureNumber() - i),
                       walk))
                return false;
        return true;
    };
    return walk.forward ? all(m_brackets) && staves() && columns() && all(m_spans)
                        : columns() && staves() && all(m_spans) && all(m_brackets);
}

// ---- Layout handles -----------------------------------------------------------------------------

static const CStaff* FindLastVisibleStaff(const CSystem& system)
{
    const CStaff* last = nullptr;
    for (auto* staff = system.GetFirstVisibleStaff(); staff;
         staff = system.GetNextVisibleStaff(*staff))
        last = staff;
    return last;
}

bool CSystem::IsMovable() const { return GetScore()->AreLayoutHandlesShown(); }

int CSystem::GetHandleCount() const { return !IsMovable() ? 0 : CountVisibleStaves() > 1 ? 2 : 1; }

CPoint CSystem::GetHandlePosition(CNotateDC& dc, int handle) const
{
    const CSize size = GetHandleSize(dc);
    if (handle == 0) {
        const CStaff* first = GetFirstVisibleStaff();
        return { measuresWidth / 2, (first ? first->GetTop() : 0) - size.cy / 2 };
    }
    const CStaff* last = FindLastVisibleStaff(*this);
    return { -3 * dc.NoteHeadWidth - size.cx / 2, last ? last->GetBottom(dc) : 0 };
}

// Coils of half a staff's height, from the bottom upwards, that hang between the outer staves.
void CSystem::DrawSpanSpring(CNotateDC& dc) const
{
    const CStaff *first = GetFirstVisibleStaff(), *last = FindLastVisibleStaff(*this);
    if (first == last)
        return;
    constexpr int Coil = 2 * 64;
    const int top = first->GetTop(), bottom = last->GetBottom(dc);
    const int span = GetStoredStaffSpan() ? GetStoredStaffSpan() : bottom - top;
    const int coils = (span - 2 * Coil) / Coil;
    if (coils <= 0)
        return;
    const CPoint origin = GetAbsolutePosition();
    const int x = origin.x - 3 * dc.NoteHeadWidth, bulge = 2 * dc.NoteHeadWidth;
    int y = origin.y + bottom - (span - coils * Coil) / 2;
    std::vector<CPoint> path;
    for (int i = 0; i < coils; ++i, y -= Coil) {
        const int end = y - 14 * Coil / 8;
        path.insert(path.end(), { { x, y }, { x - bulge, y }, { x - bulge, end }, { x, end } });
        if (i + 1 < coils)
            path.insert(path.end(), { { x + bulge, end }, { x + bulge, y - 7 * Coil / 8 } });
    }
    CDrawModeGuard guard(dc);
    dc.SetDrawMode(CNotateDC::Logical);
    dc.DC->SetViewportOrg({ dc.OriginX, dc.OriginY });
    dc.DC->SelectObject(CPen{ PS_SOLID, 1, IsSelected() ? RGB(0, 0, 255) : RGB(255, 0, 0) });
    dc.DC->PolyBezier(path);
    const CPoint hook{ x, origin.y + top };
    dc.DC->Line(hook, path.back());
    dc.DC->Line(hook, { origin.x, hook.y });
    dc.DC->Line({ x, origin.y + bottom }, path.front());
}

void CSystem::MoveBy(CUndoManager* undo, CNotateDC&, CSize distance, int handle)
{
    if (handle == 0) {
        SetStoredOffset(undo, GetStoredOffset() + distance.cy);
        storedOffset += distance.cy;
        return;
    }
    staffSpan += distance.cy;
    SetStoredStaffSpan(undo, staffSpan);
    const int gaps = CountVisibleStaves() - 1;
    int i = 0;
    for (CStaff* staff = GetFirstVisibleStaff(); staff; staff = GetNextVisibleStaff(*staff))
        staff->top += distance.cy * i++ / gaps;
}

bool CSystem::GetKey(CNotationKey& key) const
{
    key.notationClass = &Class;
    key.measure = m_firstMeasure;
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        return score.FindSystemOfMeasure(k.measure);
    };
    return true;
}
}
