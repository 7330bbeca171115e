#include "engine/layout/Announcement.h"

#include "engine/engrave/marks/EngraveBarline.h"
#include "engine/layout/FillSystem.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/notation/Measure.h"
#include "engine/notation/Meter.h"
#include "engine/notation/Score.h"

#include <algorithm>

namespace NE {

TRANSIENT_CLASS(CAnnouncement, CNotation)

CAnnouncement::CAnnouncement(CStaff& staff, int left, int right)
    : m_staff(staff), m_left(left), m_right(right)
{
    staff.GetAnnouncements().Add(this);
}

CAnnouncement::~CAnnouncement() { m_staff.GetAnnouncements().Remove(this); }

CNotation* CAnnouncement::GetParent() const { return &m_staff; }

CPoint CAnnouncement::GetOffset() const
{
    return { m_staff.GetParentSystem().measuresWidth + m_left + Gap, 0 };
}

void CAnnouncement::Draw(CNotateDC& dc)
{
    const int lines = m_staff.GetLineCount();
    // From the very pixel where the measure before ends.
    const int x = GetAbsolutePosition().x, start = dc.ToPixelsX(x);
    dc.DrawStaffLines(0, 0, lines, dc.ToPixelsX(x - Gap) - start,
                      dc.ToPixelsX(x - Gap + m_right - m_left) - start, GetStateFlags());
    if (key)
        dc.DrawKeySignature(key->key, key->cancelled, key->clef, GetStateFlags());
    if (meter)
        dc.DrawMeter(*meter, lines, GetStateFlags());
}

int AnnounceNextLine(CSystem& system, CNotateDC& dc)
{
    const CScore& score = *system.GetScore();
    const int last = system.GetLastMeasureNumber();
    for (const auto& staff : system.GetStaves())
        staff->GetAnnouncements().DeleteAll();
    CConductor& conductor = *score.GetConductor();
    const CConductorMeasure& end = *conductor.GetConductorMeasure(last);
    const bool endsPiece = end.GetBarline() && !end.IsRepeatEnd() &&
                           end.GetBarline()->GetBarlineStyle() == CEngraveBarline::End;
    if (last >= score.GetLastMeasureNumber() || endsPiece)
        return 0;

    struct Signs
    {
        CStaff* staff;
        std::optional<CAnnouncement::Key> key;
        std::optional<CMeterDef> meter;
    };
    std::vector<Signs> all;
    int keyWidth = 0, meterWidth = 0;
    const int next = FindDrawnMeasure(score, last + 1);
    for (const auto& staff : system.GetStaves()) {
        if (!staff->IsShown() || staff->IsConductor())
            continue;
        Signs signs{ staff.get(), {}, {} };
        const CMeasure& measure = *staff->GetRow().GetMeasure(next);
        if (const CMeasure::Keys keys = measure.GetKeys(); keys.change) {
            signs.key = { keys.key, keys.cancelled, measure.GetStartClef() };
            const CRect rect =
                dc.GetKeySignatureRect(keys.key, keys.cancelled, measure.GetStartClef());
            keyWidth = std::max(keyWidth, CAnnouncement::Gap + rect.right);
        }
        if (const CMeter* meter = measure.FindMeterCell();
            meter && !(meter->meter == conductor.GetMeter(last))) {
            signs.meter = meter->meter;
            const CRect rect = dc.Measure([&](CNotateDC& measuring) {
                measuring.DrawMeter(meter->meter, staff->GetLineCount());
            });
            meterWidth = std::max(meterWidth, CAnnouncement::Gap + rect.right);
        }
        all.push_back(signs);
    }
    if (!keyWidth && !meterWidth)
        return 0;
    const int width = keyWidth + meterWidth + CAnnouncement::Gap;
    for (const Signs& signs : all) {
        const int middle = meterWidth ? keyWidth : width;
        if (keyWidth)
            (new CAnnouncement(*signs.staff, 0, middle))->key = signs.key;
        if (meterWidth)
            (new CAnnouncement(*signs.staff, middle, width))->meter = signs.meter;
    }
    return width;
}
}
