#include "engine/notation/marks/SpanningObject.h"

#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveOctave.h"
#include "engine/engrave/marks/EngraveSpanningObject.h"
#include "engine/layout/FindLocationAtPoint.h"
#include "engine/layout/Page.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/notation/NotationDrag.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace NE {

TRANSIENT_CLASS(CSpanningObject, CNotationLinkedToEngrave)

namespace {
constexpr int Margin = 32; // to the ends of a line, at least

CSpanningObject::Locations FindShownLocations(const CEngraveSpanningObject& span,
                                              const CScore& score)
{
    const CLocation start = span.GetStartLocation(), end = span.GetEndLocation();
    if (!span.LeadsToItsEnd()) // to a note, that is
        return { start, end };
    const auto shown = [&](const CTrack* track, const CLocation& played) {
        const CLocation there = track ? GetShownLocation(*track, played) : played;
        return there.measure <= score.GetLastMeasureNumber() ? there : played;
    };
    return { shown(span.GetTrack(), start), shown(span.GetEndTrack(), end) };
}

// Does anything of the span show in a system that begins there? What ends on its first beat was
// over with the line before, but a slur leads to that note and an octave line still shifts it.
bool Reaches(const CEngraveSpanningObject& span, int firstMeasure)
{
    const bool includesEnd = span.LeadsToItsEnd() || span.IsKindOf(CEngraveOctave::Class);
    return span.GetEndLocation() > CLocation(firstMeasure) ||
           (includesEnd && span.GetEndLocation() == CLocation(firstMeasure));
}
}

CSpanningObject::CSpanningObject(CSystem& system, CEngraveSpanningObject& span) : m_system(system)
{
    LinkToEngrave(&span);
    system.GetSpanningObjects().Add(this);
    const CStaff* staff = GetStartStaff();
    CNotation::ModifyStateFlags(HiddenByLayout, !staff || !staff->IsShown());
}

CSpanningObject::~CSpanningObject() { m_system.GetSpanningObjects().Remove(this); }

CEngraveSpanningObject* CSpanningObject::GetSpan() const
{
    return static_cast<CEngraveSpanningObject*>(GetEngrave());
}

CNotation* CSpanningObject::GetParent() const { return &m_system; }
CTrack* CSpanningObject::GetTrack() const { return GetSpan() ? GetSpan()->GetTrack() : nullptr; }

int CSpanningObject::GetMeasureNumber() const
{
    return GetSpan() ? GetShownLocations().start.measure : m_system.GetFirstMeasureNumber();
}

int CSpanningObject::GetEndMeasureNumber() const
{
    return GetSpan() ? GetSpan()->GetEndMeasureNumber() : m_system.GetLastMeasureNumber();
}

CStaff* CSpanningObject::GetStartStaff() const
{
    return GetSpan() ? m_system.FindStaff(GetSpan()->GetTrack()) : nullptr;
}

CStaff* CSpanningObject::GetEndStaff() const
{
    CStaff* staff = GetSpan() ? m_system.FindStaff(GetSpan()->GetEndTrack()) : nullptr;
    return staff && staff->IsShown() ? staff : GetStartStaff();
}

CPoint CSpanningObject::GetOffset() const
{
    const CStaff* staff = GetStartStaff();
    if (!staff)
        return {};
    const int layer = GetLayer();
    // The marks of that layer hang in the middle between two staves.
    const int lowered = layer == CCell::DynamicsLowest ? staff->betweenStaffOffset : 0;
    return { 0, staff->GetTop() + staff->layerOffset[layer] + lowered };
}

int CSpanningObject::GetLayer() const { return CCell::StaffBody; }

// ---- Geometry -----------------------------------------------------------------------------------

CSpanningObject::Locations CSpanningObject::GetShownLocations() const
{
    return FindShownLocations(*GetSpan(), *GetScore());
}

CSpanningObject::Shares CSpanningObject::GetShares() const
{
    const CConductor& conductor = *GetScore()->GetConductor();
    const auto tickOf = [&](const CLocation& location) {
        return std::int64_t{ conductor.LocationToTicks(location) };
    };
    const std::int64_t start = tickOf(GetSpan()->GetStartLocation());
    const std::int64_t length =
        std::max<std::int64_t>(1, tickOf(GetSpan()->GetEndLocation()) - start);
    const auto share = [&](int measure) {
        return static_cast<int>(std::clamp<std::int64_t>(
            (tickOf(CLocation(measure)) - start) * WholeShare / length, 0, WholeShare));
    };
    return { share(m_system.GetFirstMeasureNumber()), share(m_system.GetLastMeasureNumber() + 1) };
}

CSpanningObject::Heights CSpanningObject::GetHeights() const
{
    return { GetSpan()->GetStartHeight() + m_movedOffNotes,
             GetSpan()->GetEndHeight() + m_movedOffNotes };
}

CSpanningObject::Offsets CSpanningObject::GetEndOffsets() const
{
    return { GetSpan()->GetStartOffset(), GetSpan()->GetEndOffset() };
}

int CSpanningObject::GetSideOfStaff(const CStaff& staff) const
{
    constexpr int Space = 64;
    const int start = GetSpan()->GetStartHeight(), end = GetSpan()->GetEndHeight();
    if (std::max(start, end) < 0)
        return -1;
    return std::min(start, end) > (staff.GetLineCount() - 1) * Space ? 1 : 0;
}

bool CSpanningObject::IsLevel() const
{
    constexpr int Nearly = 32;
    return std::abs(GetSpan()->GetStartHeight() - GetSpan()->GetEndHeight()) <= Nearly;
}

void CSpanningObject::KeepOffNotes(const CStaff& staff, CNotateDC& dc)
{
    constexpr int Gap = 24;
    m_movedOffNotes = 0;
    const int side = GetSideOfStaff(staff);
    if (!side)
        return;
    const CBlockRegion& notes = side < 0 ? staff.outline->layerTop[CCell::StaffBody]
                                         : staff.outline->layerBottom[CCell::StaffBody];
    std::vector<CRect> ink;
    MeasureDrawing(*this, dc, &ink);
    int missing = 0;
    for (const CRect& piece : ink)
        missing = std::max(missing, notes.GetMaxHeightBetween(piece.left, piece.right) + Gap -
                                        (side < 0 ? -piece.bottom : piece.top));
    m_movedOffNotes = side * missing;
}

void CSpanningObject::MoveTogetherWith(CSpanningObject& other)
{
    constexpr int Nearly = 32;
    if (GetTrack() != other.GetTrack() || !IsLevel() || !other.IsLevel() ||
        std::abs(GetSpan()->GetStartHeight() - other.GetSpan()->GetStartHeight()) > Nearly)
        return;
    const bool mine = std::abs(m_movedOffNotes) > std::abs(other.m_movedOffNotes);
    m_movedOffNotes = other.m_movedOffNotes = mine ? m_movedOffNotes : other.m_movedOffNotes;
}

bool CSpanningObject::EndAtMarks(const CStaff& staff)
{
    constexpr int Shortest = 96;
    m_cutAtStart = m_cutAtEnd = 0;
    const Ends ends = GetSegmentEnds();
    const int middle = (ends.start.x + ends.end.x) / 2;
    for (const auto* marks : { &staff.outline->layerTop, &staff.outline->layerBottom })
        for (const CBlock& mark : (*marks)[GetLayer()].Blocks()) {
            if (mark.end <= ends.start.x || mark.start >= ends.end.x)
                continue;
            if ((mark.start + mark.end) / 2 < middle)
                m_cutAtStart = std::max(m_cutAtStart, mark.end - ends.start.x);
            else
                m_cutAtEnd = std::max(m_cutAtEnd, ends.end.x - mark.start);
        }
    if (ends.end.x - ends.start.x - m_cutAtStart - m_cutAtEnd >= Shortest)
        return true;
    m_cutAtStart = m_cutAtEnd = 0;
    return false;
}

void CSpanningObject::StoreShownHeights(CUndoManager* undo)
{
    if (!m_movedOffNotes)
        return;
    const Heights shown = GetHeights();
    GetSpan()->SetStartHeight(undo, shown.start);
    GetSpan()->SetEndHeight(undo, shown.end);
    m_movedOffNotes = 0;
}

CSpanningObject::Ends CSpanningObject::GetSegmentEnds() const
{
    const CEngraveSpanningObject& span = *GetSpan();
    CNotateDC& dc = GetScore()->GetMeasuringDC();
    const int first = m_system.GetFirstMeasureNumber(), last = m_system.GetLastMeasureNumber();
    const CStaff *startStaff = GetStartStaff(), *endStaff = GetEndStaff();
    const Heights heights = GetHeights();
    const int startY = heights.start;
    const int endY =
        heights.end + (startStaff && endStaff ? endStaff->GetTop() - startStaff->GetTop() : 0);
    const Shares shares = GetShares();
    const auto heightAt = [&](int share) { return startY + (endY - startY) * share / WholeShare; };

    const Locations shown = GetShownLocations();
    const Offsets offsets = GetEndOffsets();
    Ends ends{ {}, {}, shown.start.measure >= first, !Reaches(span, last + 1) };
    ends.start = ends.starts
                     ? CPoint{ m_system.LocationToX(dc, shown.start) + offsets.start, startY }
                     : CPoint{ m_system.LocationToX(dc, CLocation(first)) - 2 * Margin,
                               heightAt(shares.from) };
    const int right = m_system.GetMeasureHorzExtent(last).right;
    ends.end = ends.ends ? CPoint{ m_system.LocationToX(dc, shown.end) + offsets.end, endY }
                         : CPoint{ right, heightAt(shares.to) };
    ends.start.x = std::max(ends.start.x, Margin);
    ends.end.x = std::min(ends.end.x, right - Margin);
    ends.start.x += m_cutAtStart;
    ends.end.x -= m_cutAtEnd;
    return ends;
}

CSpanningObject::Ticks CSpanningObject::GetSpanTicks() const
{
    const CEngraveSpanningObject& span = *GetSpan();
    const CScore& score = *GetScore();
    const auto tickAt = [&](const CTrack* track, const CLocation& location, int offset) {
        const CMeasure* measure = offset ? score.FindMeasure(track, location.measure) : nullptr;
        if (!measure || !measure->GetParent())
            return score.GetConductor()->LocationToTicks(location);
        const int left = measure->GetAbsolutePosition().x;
        return measure->XToTick(measure->PositionToX(location.slice) - left + offset);
    };
    return { tickAt(span.GetTrack(), span.GetStartLocation(), span.GetStartOffset()),
             tickAt(span.GetEndTrack(), span.GetEndLocation(), span.GetEndOffset()) };
}

bool CSpanningObject::IsMoreHorizontal() const
{
    const Ends ends = GetSegmentEnds();
    return std::abs(ends.end.y - ends.start.y) < std::abs(ends.end.x - ends.start.x);
}

// ---- All segments -------------------------------------------------------------------------------

CSpanningObject* CSpanningObject::FindSegmentIn(CSystem* system) const
{
    if (system && GetEngrave())
        for (CSpanningObject* segment : system->GetSpanningObjects())
            if (segment->GetEngrave() == GetEngrave())
                return segment;
    return nullptr;
}

CNotation* CSpanningObject::GetFirstSegment()
{
    const CScore& score = *GetScore();
    const int start = std::max(GetMeasureNumber(), score.GetFirstMeasureNumber());
    CSpanningObject* first = FindSegmentIn(score.FindSystemOfMeasure(start));
    return first ? first : this;
}

CNotation* CSpanningObject::GetNextSegment()
{
    return FindSegmentIn(GetScore()->FindSystemOfMeasure(m_system.GetLastMeasureNumber() + 1));
}

void CSpanningObject::ModifyStateFlags(std::uint32_t bits, bool on)
{
    CNotation::ModifyStateFlags(bits, on);
    if (const std::uint32_t shared = bits & ~(HiddenByLayout | Greyed))
        for (CNotation* part = GetFirstSegment(); part; part = part->GetNextSegment())
            static_cast<CSpanningObject*>(part)->CNotation::ModifyStateFlags(shared, on);
}

CRect CSpanningObject::GetInvalidateRect(CNotateDC& dc) const
{
    CRect all = GetMarkedRect(dc);
    const CPage* page = GetPage();
    for (CNotation* part = const_cast<CSpanningObject*>(this)->GetFirstSegment(); part;
         part = part->GetNextSegment())
        if (part->GetPage() == page)
            all = all.Union(static_cast<CSpanningObject*>(part)->GetMarkedRect(dc));
    return all;
}

// The engraved object alone names it: it stays the same wherever its ends are moved.
bool CSpanningObject::GetKey(CNotationKey& key) const
{
    key.notationClass = &GetRuntimeClass();
    key.engrave = GetEngrave();
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        for (int i = 0; i < score.GetPageCount(); ++i)
            for (const auto& system : score.GetPage(i)->GetSystems())
                for (CSpanningObject* segment : system->GetSpanningObjects())
                    if (segment->GetEngrave() == k.engrave)
                        return segment;
        return nullptr;
    };
    return GetEngrave() != nullptr;
}

// ---- Edits --------------------------------------------------------------------------------------

bool CSpanningObject::ExtendByMeasure(CUndoManager* undo, bool end, bool backwards)
{
    CEngraveSpanningObject& span = *GetSpan();
    const CConductor& conductor = *GetScore()->GetConductor();
    const CLocation from = span.GetStartLocation(), to = span.GetEndLocation();
    const int measure = end ? to.measure : from.measure;
    const auto beatOf = [&](int number, bool last) {
        const CMeterDef& meter = conductor.GetMeter(number);
        const int pulse = meter.GetPulseLength();
        return CLocation(number, last ? meter.GetMeasureLength() - pulse : pulse);
    };
    if (backwards ? measure < 1
                  : std::max(from.measure, to.measure) >= conductor.GetMeasureCount() - 1)
        return false;
    const CLocation moved = beatOf(measure + (backwards ? -1 : 1), backwards);
    if (end && from < moved) {
        span.SetEndOffset(undo, backwards ? -Margin : 0);
        span.SetEnd(undo, moved);
    } else if (!end && moved < to) {
        span.SetStartOffset(undo, backwards ? 0 : Margin);
        span.SetStart(undo, *span.GetTrack(), moved);
    }
    return true;
}

void CSpanningObject::AlignEnds(CUndoManager* undo, bool vertical)
{
    constexpr int Near = 65;
    CEngraveSpanningObject& span = *GetSpan();
    const bool nearInHeight = span.GetEndTrack() == span.GetTrack() &&
                              std::abs(span.GetEndHeight() - span.GetStartHeight()) < Near;
    const bool nearInTime = span.GetStartLocation() == span.GetEndLocation() &&
                            std::abs(span.GetStartOffset() - span.GetEndOffset()) < Near;
    if (vertical && !nearInHeight) {
        span.SetEnd(undo, span.GetStartLocation());
        span.SetEndOffset(undo, span.GetStartOffset());
    } else if (!vertical && !nearInTime) {
        span.SetEndTrack(undo, span.GetTrack());
        span.SetEndHeight(undo, span.GetStartHeight());
    }
}

// ---- Dragging -----------------------------------------------------------------------------------

std::optional<CSpanningObject::Handle> CSpanningObject::GetHandle(CNotateDC&, int handle) const
{
    const Ends ends = GetSegmentEnds();
    if (handle == 0 && ends.starts)
        return Handle{ ends.start, 2, 2 };
    if (handle == 1 && ends.ends)
        return Handle{ ends.end, 0, 0 };
    return {};
}

static CPoint FromCorner(const CNotateDC& dc, int left, int above)
{
    const CSize size = GetHandleSize(dc);
    return { size.cx * left / 2, size.cy * above / 2 };
}

CPoint CSpanningObject::GetHandlePosition(CNotateDC& dc, int index) const
{
    constexpr CPoint Nowhere{ -32767, -32767 }; // on another system
    const std::optional<Handle> handle = GetEngrave() ? GetHandle(dc, index) : std::nullopt;
    return handle ? handle->point - FromCorner(dc, handle->left, handle->above) : Nowhere;
}

std::optional<CSpanningObject::Place> CSpanningObject::FindPlace(CNotateDC& dc, CPoint point) const
{
    const CPoint absolute = point + GetAbsolutePosition();
    CFindLocationAtPoint under(*GetPage(), absolute, dc);
    under.preferredTrack = GetTrack();
    if (!under.Find())
        return {};
    const CPoint origin = under.system->GetAbsolutePosition();
    return Place{ under.track,
                  GetScore()->GetConductor()->ApplyLocationTickOffset(under.location, false),
                  absolute.x - origin.x - under.system->LocationToX(dc, under.location),
                  absolute.y - origin.y - under.staff->GetTop() };
}

int CSpanningObject::MoveHandle(CUndoManager* undo, CNotateDC& dc, int index, CPoint, CPoint to)
{
    if (!GetEngrave() || !GetPage())
        return index;
    // Drawn into another system, the end is no longer here.
    const Handle handle = GetHandle(dc, index).value_or(Handle{});
    const CPoint point = to + FromCorner(dc, handle.left, handle.above) - GetAbsolutePosition();
    const std::optional<Place> place = FindPlace(dc, point);
    if (place)
        index = OnHandleMoved(undo, index, *place, point);
    ShowOnPage();
    return index;
}

void CSpanningObject::ShowOnPage()
{
    CEngraveSpanningObject& span = *GetSpan();
    const bool selected = IsSelected();
    for (const auto& system : GetPage()->GetSystems()) {
        const bool shows = span.GetStartLocation().measure <= system->GetLastMeasureNumber() &&
                           Reaches(span, system->GetFirstMeasureNumber());
        CSpanningObject* segment = FindSegmentIn(system.get());
        if (!segment && shows) {
            span.CreateNotation(*system);
            segment = FindSegmentIn(system.get());
        }
        if (segment) {
            segment->CNotation::ModifyStateFlags(HiddenByLayout, !shows);
            segment->CNotation::ModifyStateFlags(Selected, selected);
        }
    }
}

// What one draws over the end of a line stays as high as it began.
void CSpanningObject::OnEndDrawing(CUndoManager* undo)
{
    CEngraveSpanningObject& span = *GetSpan();
    const CScore& score = *GetScore();
    if (score.FindSystemOfMeasure(span.GetStartLocation().measure) ==
        score.FindSystemOfMeasure(span.GetEndMeasureNumber()))
        return;
    span.SetEndTrack(undo, span.GetTrack());
    span.SetEndHeight(undo, span.GetStartHeight());
}

int CSpanningObject::OnHandleMoved(CUndoManager* undo, int handle, const Place& place, CPoint)
{
    StoreShownHeights(undo);
    return MoveEnd(undo, handle == 1, place) ? 1 - handle : handle;
}

bool CSpanningObject::MoveEnd(CUndoManager* undo, bool end, const Place& place)
{
    CEngraveSpanningObject& span = *GetSpan();
    Place from{ span.GetTrack(), span.GetStartLocation(), span.GetStartOffset(),
                span.GetStartHeight() };
    Place to{ span.GetEndTrack() ? span.GetEndTrack() : span.GetTrack(), span.GetEndLocation(),
              span.GetEndOffset(), span.GetEndHeight() };
    (end ? to : from) = place;
    if (GetLayer() != CCell::StaffBody)
        to.track = from.track; // it belongs to one staff
    const bool passed = to < from;
    if (passed)
        std::swap(from, to);
    span.SetStart(undo, *from.track, from.location);
    span.SetStartOffset(undo, from.offset);
    span.SetStartHeight(undo, from.height);
    span.SetEnd(undo, to.location);
    span.SetEndTrack(undo, to.track);
    span.SetEndOffset(undo, to.offset);
    span.SetEndHeight(undo, to.height);
    return passed;
}

// ---- Layout -------------------------------------------------------------------------------------

void ShowSpans(CSystem& system, CSystem* previous)
{
    const int first = system.GetFirstMeasureNumber(), last = system.GetLastMeasureNumber();
    std::vector<CEngraveSpanningObject*> spans;
    if (previous) {
        for (const CSpanningObject* segment : previous->GetSpanningObjects())
            if (segment->GetSpan())
                spans.push_back(segment->GetSpan());
    } else if (first > 0) {
        for (const auto& row : system.GetScore()->GetRows())
            CollectSpansCrossing(row->GetTrack(), spans, first - 1, nullptr);
    }
    std::erase_if(spans, [&](const CEngraveSpanningObject* span) {
        return !Reaches(*span, first) ||
               FindShownLocations(*span, *system.GetScore()).start.measure >= first;
    });
    for (const auto& row : system.GetScore()->GetRows())
        if (!row->IsConductor())
            for (auto* span : GetSpansStartingIn(row->GetTrack(), first - 1, last))
                if (system.HasMeasure(FindShownLocations(*span, *system.GetScore()).start.measure))
                    spans.push_back(span);
    for (CEngraveSpanningObject* span : spans)
        span->CreateNotation(system);
}

CSpanningObject* ShowSpan(const CScore& score, CEngraveSpanningObject& span)
{
    CSpanningObject* first = nullptr;
    const int start = FindShownLocations(span, score).start.measure;
    for (CSystem* system = score.FindSystemOfMeasure(start);
         system && Reaches(span, system->GetFirstMeasureNumber());
         system = score.FindSystemOfMeasure(system->GetLastMeasureNumber() + 1)) {
        const auto& segments = system->GetSpanningObjects();
        const auto shows = [&](CSpanningObject* segment) { return segment->GetSpan() == &span; };
        CSpanningObject* segment = nullptr;
        for (CSpanningObject* other : segments)
            if (shows(other))
                segment = other;
        if (!segment) {
            span.CreateNotation(*system);
            segment = segments.Last();
        }
        first = first ? first : segment;
    }
    return first;
}
}
