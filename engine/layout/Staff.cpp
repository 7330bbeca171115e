#include "engine/layout/Staff.h"

#include "engine/layout/Announcement.h"
#include "engine/layout/InstrumentLabels.h"
#include "engine/layout/MostFrequentValue.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/notation/NotationDrag.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/Ending.h"

#include <cmath>

namespace NE {

TRANSIENT_CLASS(CStaff, CNotation)

CStaff::CStaff(CSystem& system, CStaffRow& row) : m_system(system), m_row(row) {}
CStaff::~CStaff() = default;

CStaffDescription& CStaff::GetStaffDescription() const { return m_row.GetStaffDescription(); }
bool CStaff::IsConductor() const { return m_row.IsConductor(); }
int CStaff::GetLineCount() const { return m_row.GetLineCount(); }
int CStaff::GetFirstMeasureNumber() const { return m_system.GetFirstMeasureNumber(); }
int CStaff::GetLastMeasureNumber() const { return m_system.GetLastMeasureNumber(); }

CMeasure* CStaff::FindMeasure(int number) const
{
    return m_system.HasMeasure(number) ? m_row.FindMeasure(number) : nullptr;
}

CMeasure* CStaff::GetMeasure(int number) const
{
    return m_system.HasMeasure(number) ? m_row.GetMeasure(number) : nullptr;
}

bool CStaff::HasNotes() const
{
    for (int n = GetFirstMeasureNumber(); n <= GetLastMeasureNumber(); ++n)
        if (const CMeasure* measure = m_row.FindMeasure(n); measure && measure->HasNotes())
            return true;
    return false;
}

bool CStaff::HasLyrics() const
{
    for (int n = GetFirstMeasureNumber(); n <= GetLastMeasureNumber(); ++n)
        if (const CMeasure* measure = m_row.FindMeasure(n); measure && measure->HasLyrics())
            return true;
    return false;
}

// ---- Geometry -----------------------------------------------------------------------------------

int CStaff::GetBottom(CNotateDC& dc) const
{
    return top + std::max(0, GetLineCount() - 1) * dc.StaffSpace;
}

int CStaff::GetBarlineBottom(CNotateDC& dc) const
{
    return GetLineCount() == 1 ? top + CNotateDC::OneLineBarlineReach : GetBottom(dc);
}

// ---- Moved by the user --------------------------------------------------------------------------

int CStaff::GetStoredOffset() const
{
    CStaffArrangement* part = GetStaffArrangement();
    if (!part || !GetScore()->pageView)
        return 0;
    return MostFrequentValue(GetFirstMeasureNumber(), GetLastMeasureNumber(), [&](int n) {
        const CTrackMeasure* measure = m_row.GetTrack().FindTrackMeasure(n);
        return measure ? measure->GetLayoutValue(part) : 0;
    });
}

void CStaff::SetStoredOffset(CUndoManager* undo, int offset)
{
    for (int n = GetFirstMeasureNumber(); n <= GetLastMeasureNumber(); ++n)
        m_row.GetTrack().GetTrackMeasure(n, undo)->SetLayoutValue(undo, GetStaffArrangement(),
                                                                  offset);
}

bool CStaff::HasDefaultOffset() const
{
    for (int n = GetFirstMeasureNumber(); n <= GetLastMeasureNumber(); ++n)
        if (CTrackMeasure* measure = m_row.GetTrack().FindTrackMeasure(n);
            measure && measure->FindLayoutItem(GetStaffArrangement()))
            return false;
    return true;
}

void CStaff::ResetStoredOffset(CUndoManager* undo)
{
    for (int n = GetFirstMeasureNumber(); n <= GetLastMeasureNumber(); ++n)
        if (CTrackMeasure* measure = m_row.GetTrack().FindTrackMeasure(n))
            measure->RemoveLayoutItem(undo, GetStaffArrangement());
}

int CStaff::GetSpacingAdjustment() const
{
    std::optional<int> greatest;
    for (int n = GetFirstMeasureNumber(); n <= GetLastMeasureNumber(); ++n)
        if (const CTrackMeasure* measure = m_row.GetTrack().FindTrackMeasure(n)) {
            const int adjustment = measure->GetSpacingAdjustment();
            greatest = std::max(greatest.value_or(adjustment), adjustment);
        }
    return greatest.value_or(0);
}

void CStaff::AddSpacingAdjustment(CUndoManager* undo, int delta)
{
    for (int n = GetFirstMeasureNumber(); n <= GetLastMeasureNumber(); ++n) {
        CTrackMeasure* measure = m_row.GetTrack().GetTrackMeasure(n, undo);
        measure->SetSpacingAdjustment(undo, measure->GetSpacingAdjustment() + delta);
    }
}

// ---- As a notation object -----------------------------------------------------------------------

CNotation* CStaff::GetParent() const { return &m_system; }
CScore* CStaff::GetScore() const { return &m_row.GetScore(); }
CTrack* CStaff::GetTrack() const { return &m_row.GetTrack(); }

CRect CStaff::GetRect(CNotateDC&, bool) const
{
    return { -m_system.namesIndent, -topExtent, m_system.measuresWidth, bottomExtent };
}

bool CStaff::ForEachChild(ChildVisitor visit, CListDescendentInfo& walk)
{
    if (m_row.GetIndex() < walk.firstStaff || m_row.GetIndex() > walk.lastStaff)
        return true;
    const int first = GetFirstMeasureNumber(), last = GetLastMeasureNumber();
    const auto measures = [&] {
        for (int i = first; i <= last; ++i)
            if (CMeasure* measure = m_row.FindMeasure(walk.forward ? i : first + last - i);
                measure && !visit(*measure, walk))
                return false;
        return true;
    };
    const auto endings = [&] {
        for (CAnnouncement* announcement : m_announcements)
            if (!visit(*announcement, walk))
                return false;
        for (CEnding* ending : m_endings)
            if (!visit(*ending, walk))
                return false;
        return true;
    };
    return walk.forward ? measures() && endings() : endings() && measures();
}

// The name stands before its staves, in the middle of their height and of the room for names.
void CStaff::Draw(CNotateDC& dc)
{
    if (m_system.namesIndent == m_system.bracketIndent || m_system.names == CSystem::NoNames ||
        IsConductor() || !GetSong())
        return;
    const CStaffLabel label = GetStaffLabel(*this, m_system.names == CSystem::FullNames);
    if (label.text.empty())
        return;
    CDrawModeGuard guard(dc);
    dc.SelectTextFont(
        GetFontManager()->GetRoleGlobalFontIndex(*GetStaffArrangement(), FontInstrumentNames));
    dc.DC->SetBkMode(TRANSPARENT);
    dc.DC->SetTextColor(dc.GetStateColor(GetStateFlags()));
    const CSize size = dc.DC->GetTextExtent(label.text);
    const int room = m_system.namesIndent - m_system.bracketIndent;
    const int middle = (label.last->GetBottom(dc) - top) / 2;
    dc.DC->TextOut(-m_system.namesIndent + std::max(0, room - NameGap - size.cx) / 2,
                   middle - size.cy / 2, label.text);
}

bool CStaff::IsMovable() const
{
    return GetScore()->AreLayoutHandlesShown() && IsShown() && !IsConductor() &&
           m_system.GetFirstVisibleStaff() != this;
}

CPoint CStaff::GetHandlePosition(CNotateDC& dc, int) const
{
    const CSize size = GetHandleSize(dc);
    return { -size.cx / 2, -size.cy / 2 };
}

void CStaff::MoveBy(CUndoManager* undo, CNotateDC&, CSize distance, int)
{
    SetStoredOffset(undo, GetStoredOffset() + distance.cy);
    top += distance.cy;
}

bool CStaff::GetKey(CNotationKey& key) const
{
    key.notationClass = &Class;
    key.track = &m_row.GetTrack();
    key.measure = GetFirstMeasureNumber();
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        const CSystem* system = score.FindSystemOfMeasure(k.measure);
        return system ? system->FindStaff(k.track) : nullptr;
    };
    return true;
}
}
