#include "engine/notation/Score.h"

#include "engine/layout/Page.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/values/Error.h"
#include "engine/model/values/Utility.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/NoteHead.h"
#include "platform/core/Prefetch.h"

#include <utility>

namespace NE {

TRANSIENT_CLASS(CScore, CNotation)

CScore::CScore(CSong& song, CScoreHost* host)
    : CSongHandle(&song), m_host(host), m_self(std::make_shared<CScore*>(this))
{
}

CScore::~CScore()
{
    *m_self = nullptr; // for handles that live on
    Clear();
}

void CScore::DeletePages()
{
    DropLayout();
    m_preview.reset();
    // The newest first: objects of the song that are shown on each page know that one, and through it the others.
    for (auto* pages : { &m_formerPages, &m_pages })
        while (!pages->empty())
            pages->pop_back();
}

void CScore::Clear()
{
    DeletePages();
    m_rowOfTrack.clear();
    m_rows.clear();
    m_columns.clear();
    m_slots.clear();
    m_freeSlots.clear();
    m_slotCount = 0;
}

CConductor* CScore::GetConductor() const { return GetSong() ? GetSong()->GetConductor() : nullptr; }

const CScoreHost& CScore::GetHost() const
{
    static const CScoreHost withoutView;
    return m_host ? *m_host : withoutView;
}

// ---- Measures and staves ------------------------------------------------------------------------

void CScore::InsertColumns(int index, int count)
{
    std::vector<std::unique_ptr<CVerticalMeasure>> columns;
    std::vector<int> slots;
    for (int i = 0; i < count; ++i) {
        columns.push_back(std::make_unique<CVerticalMeasure>(*this, m_firstMeasure + index + i));
        if (m_freeSlots.empty())
            m_freeSlots.push_back(m_slotCount++);
        slots.push_back(m_freeSlots.back());
        m_freeSlots.pop_back();
    }
    m_columns.insert(m_columns.begin() + index, std::make_move_iterator(columns.begin()),
                     std::make_move_iterator(columns.end()));
    m_slots.insert(m_slots.begin() + index, slots.begin(), slots.end());
    for (auto& row : m_rows)
        row->m_measures.resize(m_slotCount);
}

void CScore::RemoveColumns(int index, int count)
{
    const auto from = m_slots.begin() + index;
    for (auto& row : m_rows)
        std::for_each(from, from + count, [&](int slot) { row->m_measures[slot].reset(); });
    m_freeSlots.insert(m_freeSlots.end(), from, from + count);
    m_slots.erase(from, from + count);
    m_columns.erase(m_columns.begin() + index, m_columns.begin() + index + count);
}

bool CScore::SetMeasureRange(int first, int last)
{
    m_preview.reset();
    const int count = std::max(0, last - first + 1);
    const bool moved = first != m_firstMeasure && !m_columns.empty();
    if (count < GetMeasureCount()) {
        DropLayout();
        m_formerPages.clear();
    }
    if (moved) {
        DeletePages();
        RemoveColumns(0, GetMeasureCount());
        for (auto& row : m_rows)
            row->due.ClearAll();
        due.ClearAll();
        dueNames.ClearAll();
    }
    due.ResizeTo(last + 1);
    dueNames.ResizeTo(last + 1);
    m_firstMeasure = first;
    while (!m_pages.empty() && m_pages.back()->GetLastMeasureNumber() > last)
        m_pages.pop_back();
    for (auto& row : m_rows)
        row->due.ResizeTo(last + 1);
    if (count < GetMeasureCount())
        RemoveColumns(count, GetMeasureCount() - count);
    if (count > GetMeasureCount())
        InsertColumns(GetMeasureCount(), count - GetMeasureCount());
    return moved;
}

void CScore::FollowMoves()
{
    const CTrackMeasureArray& measures = GetConductor()->GetMeasures();
    const std::vector<CMeasureMove>& moves = measures.GetMoves();
    const std::size_t added =
        measures.GetMoveCount() - std::exchange(m_movesSeen, measures.GetMoveCount());
    if (added)
        m_selection.FollowMusic(*GetConductor());
    if (moves.empty() || !moves.front().keepsMusic || m_columns.empty())
        return;
    int before = measures.Size();
    for (const CMeasureMove& move : moves)
        before -= move.count;
    if (added != moves.size() || m_firstMeasure != 0 || GetMeasureCount() != before ||
        collapsesRests) {
        if (added) // it shows only some of them, or has joined some
            SetMeasureRange(m_firstMeasure, m_firstMeasure - 1);
        return;
    }
    for (const CMeasureMove& move : moves)
        MoveMeasures(move.index, move.count);
}

// Pages behind the place are made anew, for the numbers on them, but find their measures spaced.
void CScore::MoveMeasures(int from, int count)
{
    m_preview.reset();
    DropLayout();
    const int end = from + std::max(-count, 0);
    std::erase_if(m_formerPages,
                  [&](const auto& page) { return page->GetLastMeasureNumber() >= from; });
    std::erase_if(m_pages, [&](const auto& page) {
        return page->GetLastMeasureNumber() >= from && page->GetFirstMeasureNumber() < end;
    });
    for (auto& page : m_pages)
        if (page->GetFirstMeasureNumber() >= end)
            page->MoveMeasures(count);

    const auto shift = [&](CMeasureMarks& marks) {
        count > 0 ? marks.Insert(from, count) : marks.Remove(from, -count);
    };
    shift(due);
    shift(dueNames);
    for (auto& row : m_rows)
        shift(row->due);
    count > 0 ? InsertColumns(from, count) : RemoveColumns(from, -count);
    for (int i = from + std::max(count, 0); i < GetMeasureCount(); ++i) {
        CVerticalMeasure& column = *m_columns[i];
        column.m_number = i;
        column.edited = column.changed = true;
    }
}

CEngravingGuard::CEngravingGuard(CScore& score)
    : m_score(score), m_before(std::exchange(score.m_isEngraving, true))
{
}

CEngravingGuard::~CEngravingGuard() { m_score.m_isEngraving = m_before; }

bool CScore::EngraveIfDue(int number) const
{
    if (!due.IsSet(number) || m_isEngraving)
        return false;
    const CUndoManager* undo = GetSong()->GetUndoManager();
    if (undo && undo->IsApplying())
        return false;
    const_cast<CScore*>(this)->EngraveDue(number);
    return true;
}

CVerticalMeasure* CScore::GetVerticalMeasure(int number) const
{
    EngraveIfDue(number);
    return FindColumn(number);
}

CVerticalMeasure* CScore::FindColumn(int number) const
{
    const auto index = static_cast<std::size_t>(number - m_firstMeasure);
    return index < m_columns.size() ? m_columns[index].get() : nullptr;
}

// The objects are scattered in memory. Prefetching those of all staves at once takes little longer
// than waiting for one.
void CScore::PrefetchMeasure(int number) const
{
    const int slot = GetSlot(number);
    if (slot < 0)
        return;
    for (const auto& row : m_rows)
        Prefetch(&row->m_measures[slot], sizeof(void*));
    std::vector<const CMeasure*> measures;
    for (const auto& row : m_rows)
        if (const CMeasure* measure = row->m_measures[slot].get()) {
            Prefetch(measure, sizeof *measure);
            measures.push_back(measure);
        }
    for (const CMeasure* measure : measures)
        Prefetch(measure->GetCells().data(), measure->GetCells().size_bytes());
    std::vector<const CCell*> cells;
    for (const CMeasure* measure : measures)
        for (const CCell* cell : measure->GetCells()) {
            Prefetch(cell, sizeof(CChordCell));
            cells.push_back(cell);
        }
    std::vector<const CChord*> chords;
    for (const CCell* cell : cells)
        if (const auto* notes = As<CChordCell>(cell))
            for (const CChord* chord : notes->GetChords())
                if (chord) {
                    Prefetch(chord, sizeof *chord);
                    chords.push_back(chord);
                }
    for (const CChord* chord : chords)
        if (const CNoteHead* head = chord->GetFirstNoteHead())
            Prefetch(head, sizeof *head);
}

CStaffRow* CScore::FindRow(const CTrack* track) const
{
    auto found = m_rowOfTrack.find(track);
    return found == m_rowOfTrack.end() ? nullptr : found->second;
}

std::vector<CTrack*> CScore::SyncRows(const CStaffArrangement& part)
{
    std::vector<CTrack*> added;
    std::vector<std::unique_ptr<CStaffRow>> rows;
    std::vector<CStaffDescription*> staves;
    for (auto* staff = part.GetFirstStaff(true); staff; staff = part.GetNextStaff(staff, true))
        staves.push_back(staff);

    bool same = staves.size() == m_rows.size();
    for (std::size_t i = 0; same && i < staves.size(); ++i)
        same = staves[i]->GetTrack() == &m_rows[i]->GetTrack();
    if (!same) {
        DeletePages(); // their staves show the rows
    }
    for (CStaffDescription* staff : staves) {
        const int index = static_cast<int>(rows.size());
        if (CStaffRow* row = FindRow(staff->GetTrack())) {
            rows.push_back(std::move(m_rows[row->m_index]));
        } else {
            rows.push_back(std::make_unique<CStaffRow>(*this, *staff, index));
            added.push_back(staff->GetTrack());
        }
        rows.back()->m_description = staff;
    }
    m_rows.swap(rows);
    rows.clear(); // with the measures of staves that are no longer shown
    m_rowOfTrack.clear();
    for (auto& row : m_rows) {
        row->m_index = static_cast<int>(m_rowOfTrack.size());
        m_rowOfTrack[&row->GetTrack()] = row.get();
    }
    return added;
}

CMeasure* CScore::FindMeasure(const CTrack* track, int number) const
{
    CStaffRow* row = FindRow(track);
    CMeasure* measure = row ? row->GetMeasure(number) : nullptr;
    if (measure)
        measure->MakeImpliedRest();
    return measure;
}

// ---- Pages --------------------------------------------------------------------------------------

CPage* CScore::GetPage(int index) const
{
    return static_cast<std::size_t>(index) < m_pages.size() ? m_pages[index].get() : nullptr;
}

CPage& CScore::AppendPage(std::unique_ptr<CPage> page)
{
    page->SetIndex(GetPageCount());
    m_pages.push_back(std::move(page));
    return *m_pages.back();
}

std::vector<std::unique_ptr<CPage>> CScore::TakePagesFrom(int index)
{
    const auto first = m_pages.begin() + std::min<std::ptrdiff_t>(index, m_pages.size());
    std::vector<std::unique_ptr<CPage>> taken(std::make_move_iterator(first),
                                              std::make_move_iterator(m_pages.end()));
    m_pages.erase(first, m_pages.end());
    return taken;
}

void CScore::DeletePagesFrom(int index) { TakePagesFrom(index); }

CSystem* CScore::FindSystemOfMeasure(int number) const
{
    const CVerticalMeasure* column = FindColumn(number);
    return column ? column->system : nullptr;
}

CPage* CScore::FindPageOfMeasure(int number) const
{
    const CSystem* system = FindSystemOfMeasure(number);
    return system ? &system->GetParentPage() : nullptr;
}

int CScore::GetLaidOutEnd() const
{
    return m_pages.empty() ? m_firstMeasure : m_pages.back()->GetLastMeasureNumber() + 1;
}

// ---- Layout values ------------------------------------------------------------------------------

CScore::PageMetrics CScore::GetPageMetrics(const CNotateDC& dc, bool ofPart) const
{
    // Both directions by the horizontal resolution.
    const int dpi = dc.DC->GetDeviceCaps(LOGPIXELSX);
    auto pixels = [dpi](int thousandths, bool inInches) {
        return ConvertMeasurementUnits(inInches ? MeasurementUnit::Inches
                                                : MeasurementUnit::Centimetres,
                                       thousandths, MeasurementUnit::Inches) *
               dpi / 1000;
    };
    const CStaffArrangement* part = GetStaffArrangement();
    if (ofPart && part) {
        const CPageSetup& page = part->GetPageSetup();
        auto px = [&](int value) { return pixels(value, page.inInches); };
        return { px(page.topOfFirstPage), px(page.top),    px(page.bottom),     px(page.left),
                 px(page.right),          px(page.gutter), page.gutterSide != 0 };
    }
    auto px = [&](int value) { return pixels(value, pageDefaults.inInches); };
    return { px(pageDefaults.top),
             px(pageDefaults.top),
             px(pageDefaults.bottom),
             px(pageDefaults.left),
             px(pageDefaults.right),
             0,
             false };
}

CRect CScore::GetPageMarginRect(const CNotateDC& dc, int pageIndex, bool ofPart) const
{
    const PageMetrics page = GetPageMetrics(dc, ofPart);
    const bool gutterLeft = (pageIndex % 2 == 0) != page.swapsGutter;
    const int left = dc.ToLogicalX(page.left + (gutterLeft ? page.gutter : 0));
    // Left and right pages are equally wide to the last unit: a system may go to the next page.
    const int width = extentX - dc.ToLogicalX(page.left + page.right + page.gutter);
    return { left, dc.ToLogicalY(pageIndex == 0 ? page.topOfFirstPage : page.top), left + width,
             extentY - dc.ToLogicalY(page.bottom) };
}

void CScore::DrawPageMarginFrame(CNotateDC& dc, int pageIndex, bool ofPart)
{
    CDrawModeGuard guard(dc);
    dc.SetDrawMode(CNotateDC::Logical);
    dc.DC->SetViewportOrg({ dc.OriginX, dc.OriginY });
    dc.DC->SelectObject(CPen{ PS_DOT, 1, RGB(255, 0, 0) });
    dc.DC->SelectObject(HOLLOW_BRUSH);
    dc.DC->Rectangle(GetPageMarginRect(GetMeasuringDC(), pageIndex, ofPart));
}

bool CScore::ShowsTransposedPitches() const
{
    const CStaffArrangement* part = GetStaffArrangement();
    return part && part->ShowsTransposedPitches();
}

CScore::Range CScore::GetPageNumberRange() const
{
    const CStaffArrangement* part = GetStaffArrangement();
    const int first = part ? part->GetFirstPageNumber() : 1;
    return { first, first + GetPageCount() - 1 };
}

CScore::Range CScore::GetMeasureNumberRange() const
{
    const int first = GetSong() ? GetSong()->GetFirstMeasureNumber() : 1;
    return { first + m_firstMeasure, first + GetLastMeasureNumber() };
}

int CScore::GetStartTick() const
{
    return GetConductor()->LocationToTicks(CLocation(m_firstMeasure));
}

int CScore::GetEndTick() const { return GetConductor()->LocationToTicks(GetEndLocation()); }

// ---- Edits --------------------------------------------------------------------------------------

void CScore::InterruptLayout()
{
    m_isInterrupted = m_isInterrupted || m_layout;
    DropLayout();
}

// When the song has changed, it begins after the next engraving.
void CScore::ResumeLayout()
{
    const CUndoManager* undo = GetSong()->GetUndoManager();
    if (m_isInterrupted && !(undo && undo->IsOpen()) && !GetSong()->AnyMeasureNeedsEngraving())
        StartLayout(m_layoutRequest);
}

void CScore::BeginTransaction(const std::string& name, std::uint64_t userValue)
{
    InterruptLayout();
    GetSong()->BeginTransaction(name, userValue);
}

void CScore::BeginOrReopenTransaction(const std::string& name, std::uint64_t userValue)
{
    InterruptLayout();
    GetSong()->BeginOrReopenTransaction(name, userValue);
}

void CScore::ReopenTransaction()
{
    InterruptLayout();
    GetSong()->ReopenTransaction();
}

bool CScore::CommitTransaction(int measure, bool setModified)
{
    InterruptLayout(); // a drag may lay out inside its transaction
    const bool done = GetSong()->CommitTransaction(measure, setModified);
    ResumeLayout();
    return done;
}

void CScore::AbortTransaction(int measure)
{
    InterruptLayout();
    GetSong()->AbortTransaction(measure);
    ResumeLayout();
}

// ---- As a notation object -----------------------------------------------------------------------

CRect CScore::GetRect(CNotateDC&, bool) const { return { 0, 0, INT_MAX, INT_MAX }; }

bool CScore::ForEachChild(ChildVisitor visit, CListDescendentInfo& walk)
{
    const int count = GetPageCount();
    for (int i = 0; i < count; ++i)
        if (!visit(*m_pages[walk.forward ? i : count - 1 - i], walk))
            return false;
    return true;
}
}
