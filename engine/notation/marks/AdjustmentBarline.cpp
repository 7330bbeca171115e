#include "engine/notation/marks/AdjustmentBarline.h"

#include "engine/engrave/marks/EngraveAdjustmentBarline.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/EngineHost.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/conductor/ConductorMeasure.h"
#include "engine/model/parts/SongFont.h"
#include "engine/notation/Barline.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"

#include <algorithm>

namespace NE {

TRANSIENT_CLASS(CAdjustmentBarline, CNotationLinkedToEngrave)

CAdjustmentBarline::CAdjustmentBarline(CVerticalMeasure& measure,
                                       CEngraveAdjustmentBarline& engrave, int number)
    : number(number), m_measure(measure), m_position(engrave.GetPosition())
{
    LinkToEngrave(&engrave);
    measure.InsertAdjustmentBarline(*this);
}

CAdjustmentBarline::~CAdjustmentBarline() { m_measure.RemoveAdjustmentBarline(*this); }

CEngraveAdjustmentBarline* CAdjustmentBarline::GetEngraveBarline() const
{
    return static_cast<CEngraveAdjustmentBarline*>(GetEngrave());
}

CLocation CAdjustmentBarline::GetLocation() const
{
    return CLocation(m_measure.GetNumber(), m_position);
}

CAdjustmentBarline* CAdjustmentBarline::GetNextAdjustment(bool acrossMeasures) const
{
    const auto& own = m_measure.GetAdjustmentBarlines();
    if (const int next = own.IndexOf(this) + 1; next < own.Size())
        return own[next];
    const CVerticalMeasure* column = acrossMeasures ? m_measure.GetNextVerticalMeasure() : nullptr;
    while (column && column->GetAdjustmentBarlines().IsEmpty())
        column = column->GetNextVerticalMeasure();
    return column ? column->GetAdjustmentBarlines().First() : nullptr;
}

CAdjustmentBarline* CAdjustmentBarline::GetPreviousAdjustment(bool acrossMeasures) const
{
    const auto& own = m_measure.GetAdjustmentBarlines();
    if (const int index = own.IndexOf(this); index > 0)
        return own[index - 1];
    const CVerticalMeasure* column =
        acrossMeasures ? m_measure.GetPreviousVerticalMeasure() : nullptr;
    while (column && column->GetAdjustmentBarlines().IsEmpty())
        column = column->GetPreviousVerticalMeasure();
    return column ? column->GetAdjustmentBarlines().Last() : nullptr;
}

void CAdjustmentBarline::MoveToLocation(CUndoManager* undo, const CLocation& location)
{
    CConductor& conductor = *GetScore()->GetConductor();
    CEngraveAdjustmentBarline& barline = *GetEngraveBarline();
    const int from = m_measure.GetNumber();
    // The neighbours show this barline's meter, so they are engraved too.
    conductor.MarkMeasuresForEngravingInAllTracks(
        undo, std::max(0, std::min(from, location.measure) - 1),
        std::min(std::max(from, location.measure) + 1, conductor.GetMeasureCount() - 1));
    barline.SetPosition(undo, location.slice);
    if (location.measure != from)
        barline.SetParent(undo, conductor.GetConductorMeasure(location.measure));
}

CNotation* CAdjustmentBarline::GetParent() const { return &m_measure; }

CRect CAdjustmentBarline::GetRect(CNotateDC& dc, bool) const
{
    if (!m_measure.system || !GetEngineHost().ShowsAdjustmentBarlines())
        return {};
    const std::vector<CBarlineGroup> groups = GetBarlineGroups(dc, *m_measure.system, true);
    if (groups.empty())
        return {};
    CRect rect = dc.GetBarlineRect({ .type = CNotateDC::AdjustmentBarline,
                                     .top = groups.front().topPx,
                                     .bottom = groups.back().bottomPx });
    rect.Inflate(dc.NoteHeadWidth, 0);
    return rect;
}

void CAdjustmentBarline::Draw(CNotateDC& dc)
{
    if (!m_measure.system || !GetEngrave() || !GetEngineHost().ShowsAdjustmentBarlines())
        return;
    const std::vector<CBarlineGroup> groups = GetBarlineGroups(dc, *m_measure.system, false);
    if (groups.empty())
        return;
    for (const CBarlineGroup& group : groups)
        dc.DrawBarline(
            { .type = CNotateDC::AdjustmentBarline, .top = group.topPx, .bottom = group.bottomPx },
            GetStateFlags());

    CDrawModeGuard guard(dc);
    dc.DC->SetTextColor(RGB(255, 0, 0));
    const CMeterDef& meter = GetEngraveBarline()->GetMeter();
    const CAdjustmentBarline* next = GetNextAdjustment(true);
    dc.DrawMeter(meter.denominator            ? meter
                 : next && next->GetEngrave() ? next->GetEngraveBarline()->GetMeter()
                                              : m_measure.meter,
                 5, CNotateDC::CurrentColor);

    const CStaffArrangement* part = GetStaffArrangement();
    if (!part)
        return;
    CSongFontManager& fonts = *GetFontManager();
    const CFontDescription font = fonts.GetDefaultFontDescription(*part);
    CFontDescription bold = font;
    bold.weight = 700;
    dc.SelectTextFont(fonts.GetGlobalFontIndexOf(*part, bold));
    dc.DC->SetBkMode(TRANSPARENT);
    dc.DC->SetTextAlign(TA_BASELINE);
    dc.DC->TextOut(0, groups.front().top - dc.HalfStaffSpace, std::to_string(number));

    CConductor& conductor = *GetScore()->GetConductor();
    const std::string place = conductor.FormatLocation(GetLocation(), "%i / %i / %i");
    dc.DrawAngledText(-8, groups.back().bottom, -8, groups.front().top, place, font,
                      CNotateDC::CurrentColor);
}

bool CAdjustmentBarline::GetKey(CNotationKey& key) const
{
    key.notationClass = &Class;
    key.measure = m_measure.GetNumber();
    key.slice = m_position;
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        const CVerticalMeasure* column = score.GetVerticalMeasure(k.measure);
        return column ? column->FindAdjustmentBarline(k.slice) : nullptr;
    };
    return true;
}
}
