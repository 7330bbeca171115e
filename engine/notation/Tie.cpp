#include "engine/notation/Tie.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/layout/BlockRegion.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/Clef.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationPtr.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace NE {

TRANSIENT_CLASS(CTie, CNotation)

CTie::CTie(CNoteHead& from, CNoteHead& to) : m_from(&from), m_to(&to)
{
    ENGINE_ASSERT(!from.m_outgoing && !to.m_incoming, "Tie");
    from.m_outgoing = this;
    from.GetMeasure()->GetTies().Add(this);
    if (from.GetMeasure() == to.GetMeasure())
        to.m_incoming = this;
    else
        m_continuation = new CTie(*this);
}

CTie::CTie(CTie& main) : m_from(main.m_from), m_to(main.m_to), m_main(&main)
{
    curvature = 64;
    m_to->m_incoming = this;
    m_to->GetMeasure()->GetTies().Add(this);
}

// Both pieces go together.
CTie::~CTie()
{
    if (m_main) {
        m_to->m_incoming = nullptr;
        m_to->GetMeasure()->GetTies().Remove(this);
        if (std::exchange(m_main->m_continuation, nullptr))
            delete m_main;
        return;
    }
    m_from->m_outgoing = nullptr;
    m_from->GetMeasure()->GetTies().Remove(this);
    if (CTie* continuation = std::exchange(m_continuation, nullptr))
        delete continuation;
    else
        m_to->m_incoming = nullptr;
}

CNotation* CTie::GetParent() const { return m_main ? m_to->GetMeasure() : m_from->GetMeasure(); }

void CTie::SetCurvature(int value)
{
    curvature = static_cast<std::int16_t>(value);
    if (CTie* other = m_main ? m_main : m_continuation)
        other->curvature = curvature;
}

CTie* CTie::SplitAt(CNoteHead& head)
{
    CTie* main = GetMain();
    ENGINE_ASSERT(main->m_from->GetLocation() < head.GetLocation(), "Tie");
    ENGINE_ASSERT(head.GetLocation() < main->m_to->GetLocation(), "Tie");
    CNoteHead &from = *main->m_from, &to = *main->m_to;
    delete main;
    new CTie(head, to);
    return new CTie(from, head);
}

// Also where signatures stand between the notes.
bool CTie::IsSplitAcrossSystems() const
{
    CMeasure *first = m_from->GetMeasure(), *second = m_to->GetMeasure();
    return first != second &&
           (first->GetSystem() != second->GetSystem() || first->FindEndClefCell() ||
            second->FindKeySigCell() || second->FindMeterCell());
}

// ---- Shape --------------------------------------------------------------------------------------
namespace {

constexpr int StepHeight = 32;
constexpr int ShortestPiece = 48;
constexpr int EndMargin = 32; // before the end of a system
constexpr int Gap = 10;

// The arc's summit must not run along a staff line.
int ClearOfStaffLines(int y, int side, int staffBottom)
{
    constexpr int Space = 64, Clearance = 14;
    if (y < -Clearance || y > staffBottom + Clearance)
        return y;
    const int line = (y + Space / 2 + Space) / Space * Space - Space;
    return std::abs(y - line) < Clearance ? line + side * Clearance : y;
}
}

std::optional<CTie::Ends> CTie::GetEnds() const
{
    const CChordCell &from = m_from->GetChord().GetCell(), &to = m_to->GetChord().GetCell();
    const int left = from.GetXInMeasure() + startX, right = to.GetXInMeasure() + endX;
    const CVerticalMeasure &first = from.GetVerticalMeasure(), &second = to.GetVerticalMeasure();
    if (!IsSplitAcrossSystems()) {
        if (m_main)
            return {};
        return Ends{ left, right + second.left - first.left };
    }
    if (m_main)
        return Ends{ right - LengthIntoSystem, right };
    const CClef* clef = from.GetMeasure()->FindEndClefCell();
    const int end = clef ? clef->GetXInMeasure() : first.right - first.left;
    return Ends{ left, std::max(left + ShortestPiece, end - EndMargin) };
}

void CTie::ForgetShape()
{
    startX = endX = yOffset = 0;
    curvature = IsBelow() ? 1 : -1;
}

// The ends of a tie stand over the middle of the heads, or under it; where a stem or another note
// is in the way, between the heads. Each of two pieces knows its own end alone: the other system is laid
// out by itself.
void CTie::Layout(CNotateDC& dc, Room& room)
{
    const bool split = IsSplitAcrossSystems();
    if (m_main && !split)
        return; // the other piece is all of it
    const bool begins = !m_main, ends = m_main || !split;
    const int side = IsBelow() ? 1 : -1, head = GetStep() * StepHeight;
    const CChordCell &from = m_from->GetChord().GetCell(), &to = m_to->GetChord().GetCell();
    if (room.from != &from || room.to != &to) {
        room = { &from, &to, {}, {} };
        if (begins)
            AccumulateRightSide(from, dc, &room.right);
        if (ends)
            AccumulateLeftSide(to, dc, &room.left);
    }
    const auto widthAt = [&](const CBlockRegion& outline, int near, int far) {
        const int a = head + side * near, b = head + side * far;
        return outline.GetMaxHeightBetween(std::min(a, b), std::max(a, b));
    };

    constexpr int OutsideHead = 32 + Gap, Between = 14, Band = 40;
    const int fromX = m_from->GetChord().xOffset, toX = m_to->GetChord().xOffset;
    int tip = OutsideHead;
    startX = static_cast<std::int16_t>(fromX + Gap);
    endX = static_cast<std::int16_t>(toX - Gap);
    if ((begins && widthAt(room.right, tip + Gap, tip + Band) > startX) ||
        (ends && widthAt(room.left, tip + Gap, tip + Band) > -endX)) {
        tip = Between;
        startX = static_cast<std::int16_t>(widthAt(room.right, 0, tip + Band / 2) + Gap);
        endX = static_cast<std::int16_t>(-widthAt(room.left, 0, tip + Band / 2) - Gap);
    }

    const std::optional<Ends> reach = GetEnds();
    const int length = split ? LengthIntoSystem : reach->right - reach->left;
    const int height = std::clamp(length / 8 + 8, 14, 56);
    const int staffBottom = (m_from->GetMeasure()->GetRow().GetLineCount() - 1) * 2 * StepHeight;
    const int summit = ClearOfStaffLines(head + side * (tip + height), side, staffBottom);
    yOffset = static_cast<std::int16_t>(side * tip - StepHeight);
    curvature = static_cast<std::int16_t>(summit - head - side * tip);
}

// Under another clef the second piece stands elsewhere.
int CTie::GetStep() const { return (m_main ? m_to : m_from)->step; }

CRect CTie::GetRect(CNotateDC& dc, bool) const { return MeasureDrawing(*this, dc); }

void CTie::Draw(CNotateDC& dc)
{
    if (const std::optional<Ends> ends = GetEnds())
        dc.DrawTie(ends->left, ends->right, GetStep(), curvature, yOffset,
                   CNoteHead::GetDrawState(dc, m_main ? *m_main : *this));
}

// The rectangle has two empty corners: the arc is in its outer fifths at the ends' height, and
// between them at the summit's.
template <class Hits>
bool CTie::IsHit(CNotateDC& dc, CPoint position, Hits hits) const
{
    const CRect all = GetRect(dc, true) + position;
    if (all.IsEmpty() || !hits(all))
        return false;
    const int fifth = all.Width() / 5, middle = all.Center().y;
    const CRect upper{ all.left, all.top, all.right, middle },
        lower{ all.left, middle, all.right, all.bottom };
    const CRect &ends = IsBelow() ? upper : lower, &summit = IsBelow() ? lower : upper;
    return hits({ all.left, ends.top, all.left + fifth, ends.bottom }) ||
           hits({ all.right - fifth, ends.top, all.right, ends.bottom }) ||
           hits({ all.left + fifth, summit.top, all.right - fifth, summit.bottom });
}

bool CTie::HitTest(CNotateDC& dc, CPoint point, CSize tolerance, CPoint position) const
{
    return IsHit(dc, position, [&](CRect part) {
        part.Inflate(tolerance.cx, tolerance.cy);
        return part.Contains(point);
    });
}

bool CTie::IntersectsRect(CNotateDC& dc, const CRect& rect, bool hit, CPoint position) const
{
    return IsHit(dc, position, [&](const CRect& part) { return part.Intersects(rect); });
}

CRect CTie::GetInvalidateRect(CNotateDC& dc) const
{
    const CRect own = GetAbsoluteRect(dc);
    const CTie* other = m_main ? m_main : m_continuation;
    return other ? own.Union(other->GetAbsoluteRect(dc)) : own;
}

void CTie::ModifyStateFlags(std::uint32_t bits, bool on)
{
    CNotation::ModifyStateFlags(bits, on);
    if (CTie* other = m_main ? m_main : m_continuation)
        other->CNotation::ModifyStateFlags(bits, on);
}

void CTie::DeleteModelObject()
{
    CNotation::DeleteModelObject();
    CEngraveNote* note = m_to->GetEngraveNote();
    ENGINE_ASSERT(note, "Tie");
    const CLocation there = m_to->GetLocation();
    const int tick = GetScore()->GetConductor()->LocationToTicks(there);
    if (!note->SplitAtLocation(GetUndoManager(), there, tick, tick - 1))
        Refuse("These tied notes cannot be separated.");
}

// ---- Finding it again ---------------------------------------------------------------------------

bool CTie::GetKey(CNotationKey& key) const
{
    m_to->GetKey(key);
    key.notationClass = &Class;
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        return score.FindTie(k.track, k.measure, k.slice, k.voice, k.pitch);
    };
    return true;
}

CTie* CScore::FindTie(const CTrack* track, int measure, const CSlice& slice, int voice,
                      int pitch) const
{
    const CNoteHead* head = FindNoteHead(track, measure, slice, pitch, voice);
    return head ? head->GetIncomingTie() : nullptr;
}
}
