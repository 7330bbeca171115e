#include "engine/notation/Notation.h"

#include "engine/engrave/marks/Engrave.h"
#include "engine/layout/Page.h"
#include "engine/layout/Staff.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/values/Error.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"

namespace NE {

TRANSIENT_CLASS(CNotation, CObject)
TRANSIENT_CLASS(CNotationLinkedToEngrave, CNotation)

// ---- Where it belongs ---------------------------------------------------------------------------

CScore* CNotation::GetScore() const
{
    const CNotation* parent = GetParent();
    return parent ? parent->GetScore() : nullptr;
}

CTrack* CNotation::GetTrack() const
{
    const CNotation* parent = GetParent();
    return parent ? parent->GetTrack() : nullptr;
}

CMeasure* CNotation::GetMeasure() const
{
    const CNotation* parent = GetParent();
    return parent ? parent->GetMeasure() : nullptr;
}

int CNotation::GetMeasureNumber() const
{
    const CNotation* parent = GetParent();
    return parent ? parent->GetMeasureNumber() : -1;
}

CStaff* CNotation::GetStaff() const
{
    const CMeasure* measure = GetMeasure();
    return measure ? static_cast<CStaff*>(measure->GetParent()) : GetAncestorOfClass<CStaff>();
}

CSystem* CNotation::GetSystem() const { return GetAncestorOfClass<CSystem>(); }
CPage* CNotation::GetPage() const { return GetAncestorOfClass<CPage>(); }

CSong* CNotation::GetSong() const
{
    const CScore* score = GetScore();
    return score ? score->GetSong() : nullptr;
}

CUndoManager* CNotation::GetUndoManager() const
{
    const CSong* song = GetSong();
    return song ? song->GetUndoManager() : nullptr;
}

CSongFontManager* CNotation::GetFontManager() const
{
    const CSong* song = GetSong();
    return song ? &song->GetFonts() : nullptr;
}

CStaffArrangement* CNotation::GetStaffArrangement() const
{
    const CSong* song = GetSong();
    return song ? song->GetCurrentStaffArrangement() : nullptr;
}

// ---- Geometry -----------------------------------------------------------------------------------

CRect CNotation::GetRect(CNotateDC& dc, bool) const { return GetSubtreeBounds(*this, dc); }

CPoint CNotation::GetAbsolutePosition() const
{
    CPoint position;
    for (const CNotation* object = this; object; object = object->GetParent())
        position += object->GetOffset();
    return position;
}

CPoint CNotation::GetParentAbsolutePosition() const
{
    const CNotation* parent = GetParent();
    return parent ? parent->GetAbsolutePosition() : CPoint{};
}

CPoint CNotation::GetOffsetFromAncestor(const CNotation& ancestor) const
{
    CPoint offset;
    for (const CNotation* object = this; object != &ancestor; object = object->GetParent()) {
        ENGINE_ASSERT(object, "Notation");
        offset += object->GetOffset();
    }
    return offset;
}

// Does any of what an object covers fulfil the condition? Curves are hit on their line only.
template <class Condition>
static bool AnyPart(const CNotation& object, CNotateDC& dc, bool hit, CPoint position,
                    Condition fulfils)
{
    if (object.IsRectangular()) {
        const CRect rect = object.GetRect(dc, hit);
        return !rect.IsEmpty() && fulfils(rect + position);
    }
    std::vector<CRect> pieces;
    MeasureDrawing(object, dc, &pieces);
    return std::any_of(pieces.begin(), pieces.end(),
                       [&](const CRect& piece) { return fulfils(piece + position); });
}

bool CNotation::HitTest(CNotateDC& dc, CPoint point, CSize tolerance, CPoint position) const
{
    return AnyPart(*this, dc, true, position, [&](CRect part) {
        part.Inflate(tolerance.cx, tolerance.cy);
        return part.Contains(point);
    });
}

bool CNotation::IntersectsRect(CNotateDC& dc, const CRect& rect, bool hit, CPoint position) const
{
    return AnyPart(*this, dc, hit, position,
                   [&](const CRect& part) { return part.Intersects(rect); });
}

void CNotation::AccumulateSide(CAccumulateSide& sides) const { sides.AddDrawing(*this); }

// ---- The song behind it -------------------------------------------------------------------------

void CNotation::DeleteModelObject()
{
    if (CScore* score = GetScore())
        score->GetSelection().Remove(*this);
}

void CNotationLinkedToEngrave::LinkToEngrave(CEngrave* engrave)
{
    UnlinkFromEngrave();
    if (!engrave)
        return;
    CNotation* head = engrave->GetNotation();
    m_nextShown = As<CNotationLinkedToEngrave>(head);
    ENGINE_ASSERT(!head || m_nextShown, "Notation");
    m_engrave = engrave;
    engrave->SetNotation(this);
}

// Only this object leaves the chain: the others still show the engraved one.
void CNotationLinkedToEngrave::UnlinkFromEngrave()
{
    if (!m_engrave)
        return;
    auto* shown = static_cast<CNotationLinkedToEngrave*>(m_engrave->GetNotation());
    if (shown == this) {
        m_engrave->SetNotation(m_nextShown);
    } else {
        while (shown && shown->m_nextShown != this)
            shown = shown->m_nextShown;
        if (shown)
            shown->m_nextShown = m_nextShown;
    }
    m_engrave = nullptr;
    m_nextShown = nullptr;
}

void CNotationLinkedToEngrave::DeleteModelObject()
{
    CNotation::DeleteModelObject();
    if (CEngrave* engrave = m_engrave)
        engrave->Delete(GetUndoManager()); // which unlinks all that show it
}

void UnlinkFromEngrave(CNotation& notation)
{
    for (auto* shown = As<CNotationLinkedToEngrave>(&notation); shown;) {
        CNotationLinkedToEngrave* next = shown->m_nextShown;
        shown->m_engrave = nullptr;
        shown->m_nextShown = nullptr;
        shown = next;
    }
}

// It will be made anew, perhaps elsewhere.
static bool IsDue(const CNotation& object)
{
    const CMeasure* measure = object.GetMeasure();
    return measure && measure->GetRow().due.IsSet(measure->GetNumber());
}

CNotation* FindNotationOf(const CEngrave& engrave, const CScore& score)
{
    for (auto* shown = As<CNotationLinkedToEngrave>(engrave.GetNotation()); shown;
         shown = shown->GetNextShown())
        if (shown->GetScore() == &score && !IsDue(*shown))
            return shown;
    return nullptr;
}

std::vector<CScore*> GetScoresShowing(const CEngrave& engrave)
{
    std::vector<CScore*> scores;
    for (auto* shown = As<CNotationLinkedToEngrave>(engrave.GetNotation()); shown;
         shown = shown->GetNextShown())
        scores.push_back(shown->GetScore());
    return scores;
}
}
