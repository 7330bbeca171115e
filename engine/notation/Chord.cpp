#include "engine/notation/Chord.h"

#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveTremelo.h"
#include "engine/layout/VerticalSlice.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/layout/drawing/PixelScope.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/notation/Beam.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationPtr.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/StaffRow.h"
#include "engine/notation/Tie.h"
#include "engine/notation/Tuplet.h"
#include "engine/notation/VerticalMeasure.h"
#include "engine/notation/marks/Articulation.h"
#include "engine/notation/marks/Fingering.h"
#include "engine/notation/marks/Ornament.h"

#include <algorithm>
#include <cstdlib>

namespace NE {

TRANSIENT_CLASS(CChord, CNotation)
TRANSIENT_CLASS(CRest, CChord)

CChord::CChord(CChordCell& cell, int voice)
    : m_voice(static_cast<std::uint8_t>(voice)), m_cell(cell)
{
    cell.m_chords[voice] = this;
}

CChord::~CChord()
{
    delete m_beamNode;
    while (m_firstHead)
        delete m_firstHead; // which takes itself out
    delete m_articulation;
    delete m_ornament;
    if (m_tuplet)
        std::erase(m_tuplet->m_chords, this);
    m_cell.m_chords[m_voice] = nullptr;
}

// ---- Note heads ---------------------------------------------------------------------------------

CNoteHead* CChord::GetLastNoteHead() const
{
    CNoteHead* last = nullptr;
    for (CNoteHead* head : CChain(m_firstHead))
        last = head;
    return last;
}

int CChord::GetNoteHeadCount() const
{
    int count = 0;
    for ([[maybe_unused]] CNoteHead* head : CChain(m_firstHead))
        ++count;
    return count;
}

CNoteHead* CChord::FindNoteHeadByPitch(int pitch) const
{
    for (CNoteHead* head : CChain(m_firstHead))
        if (head->GetPitch() == pitch)
            return head;
    return nullptr;
}

bool CChord::HasUntiedNote() const
{
    for (const CNoteHead* head : CChain(m_firstHead))
        if (!head->GetIncomingTie())
            return true;
    return false;
}

// ---- Value and stem -----------------------------------------------------------------------------

CBeam* CChord::GetBeam() const { return m_beamNode ? &m_beamNode->GetBeam() : nullptr; }

int CChord::GetBeamCount(bool ofBeam) const
{
    if (!m_beamNode)
        return durationClass;
    return ofBeam ? m_beamNode->GetBeam().GetMaxBeamCount()
                  : std::max(m_beamNode->left, m_beamNode->own);
}

int CChord::GetStemEnd() const { return m_beamNode ? m_beamNode->GetStemEnd() : stemEnd; }

// ---- Where and when -----------------------------------------------------------------------------

CNotation* CChord::GetParent() const { return &m_cell; }
const CSlice& CChord::GetSlice() const { return m_cell.GetSlicePosition(); }

// Grace notes may be played before the barline behind which they stand.
CLocation CChord::GetLocation() const
{
    const CLocation written = m_cell.GetLocation();
    return written.slice.offset
               ? GetScore()->GetConductor()->ApplyLocationTickOffset(written, false)
               : written;
}
CVerticalMeasure& CChord::GetVerticalMeasure() const { return m_cell.GetVerticalMeasure(); }

CLocation CChord::GetEndLocation() const
{
    const CConductor& conductor = *GetScore()->GetConductor();
    return conductor.TicksToLocation(conductor.LocationToTicks(GetLocation()) + duration);
}

CTrackMeasureSlice* CChord::GetTrackSlice() const
{
    const CLocation location = GetLocation();
    CTrackMeasure* measure = GetTrack()->FindTrackMeasure(location.measure);
    return measure ? measure->GetSliceAt(location.slice) : nullptr;
}

CChord* CChord::GetFollowingRest() const
{
    const CMeasure* measure = m_cell.GetMeasure();
    for (CCell* cell : measure->GetCells(CCell::StaffBody)) {
        auto* chords = cell->GetSlicePosition() > GetSlice() ? As<CChordCell>(cell) : nullptr;
        if (!chords)
            continue;
        CChord* next = chords->GetChords()[m_voice] ? chords->GetChords()[m_voice]
                                                    : chords->GetChords()[SingleVoice];
        if (next)
            return next->IsRest() ? next : nullptr;
    }
    return nullptr;
}

// ---- Geometry -----------------------------------------------------------------------------------

int CChord::GetStemX(CNotateDC& dc) const
{
    return m_cell.GetXInMeasure() + dc.GetNoteStemLogicalX(IsStemUp(), IsGrace(), xOffset);
}

// What it covers is the same wherever on a page the measure stands.
int CChord::GetDrawX(CNotateDC& dc) const
{
    const int measure = dc.DC->GetInk() ? 0 : m_cell.GetMeasure()->GetAbsolutePosition().x;
    return dc.ToPixelsX(measure + m_cell.GetXInMeasure()) - dc.ToPixelsX(measure);
}

int CChord::GetStemDrawX(CNotateDC& dc) const
{
    return GetDrawX(dc) + dc.GetNoteStemX(IsStemUp(), IsGrace(), dc.ToPixelsX(xOffset));
}

CChord::VerticalExtent CChord::GetVerticalExtent(CNotateDC& dc, ExtentOptions with) const
{
    if (!m_firstHead)
        return {};
    constexpr int StepHeight = 32;
    int top = (m_firstHead->step - 1) * StepHeight,
        bottom = (GetLastNoteHead()->step + 1) * StepHeight;
    if (HasStem())
        (IsStemUp() ? top : bottom) = with.slanted ? GetStemEnd() : stemEnd;
    return AddMarks(dc, { top, bottom, 0, 0 }, with);
}

CChord::VerticalExtent CChord::AddMarks(CNotateDC& dc, VerticalExtent extent,
                                        ExtentOptions with) const
{
    const int top = extent.top, bottom = extent.bottom;
    const auto add = [&](const CRect& rect) {
        if (rect.IsEmpty())
            return;
        extent.top = std::min(extent.top, rect.top);
        extent.bottom = std::max(extent.bottom, rect.bottom);
    };
    if (with.articulation && m_articulation)
        add(m_articulation->GetRect(dc));
    if (with.fingering)
        if (const auto* fingering =
                m_cell.GetMeasure()->FindCell<CFingering>(CCell::StaffBody, GetSlice()))
            add(fingering->GetRect(dc));
    if (with.staff)
        add({ 0, 0, 1, dc.StaffHeight });
    extent.extraAbove = top - extent.top;
    extent.extraBelow = extent.bottom - bottom;
    return extent;
}

// Lines from the staff out to the farthest head. Where heads of a second stand on both sides, each
// has its own line.
template <class Function>
void CChord::ForEachLedgerLine(Function function) const
{
    const int below = 2 * m_cell.GetMeasure()->GetRow().GetLineCount(); // the first one
    const auto draw = [&](int line, auto isBeyond) {
        bool normal = false, other = false;
        for (const CNoteHead* head : CChain(m_firstHead)) {
            normal |= !head->flipped && isBeyond(head->step);
            other |= head->flipped && head->step / 2 * 2 == line;
        }
        if (normal || !other)
            function(line, false);
        if (other)
            function(line, true);
    };
    for (int line = -2; line >= m_firstHead->step; line -= 2)
        draw(line, [&](int step) { return step <= line; });
    for (int line = below; line <= GetLastNoteHead()->step; line += 2)
        draw(line, [&](int step) { return step >= line; });
}

CRect CChord::GetInvalidateRect(CNotateDC& dc) const
{
    const CRect own = GetAbsoluteRect(dc);
    return m_beamNode ? own.Union(m_beamNode->GetBeam().GetAbsoluteRect(dc)) : own;
}

bool CChord::ForEachChild(ChildVisitor visit, CListDescendentInfo& walk)
{
    for (CNoteHead* head : CChain(m_firstHead))
        if (!visit(*head, walk))
            return false;
    if (m_ornament && !visit(*m_ornament, walk))
        return false;
    return !m_articulation || walk.skipArticulations || visit(*m_articulation, walk);
}

// ---- Drawing ------------------------------------------------------------------------------------

void CChord::Draw(CNotateDC& dc)
{
    if (!m_firstHead)
        return;
    const bool up = IsStemUp(), cue = IsGrace();
    const int x = dc.ToPixelsX(xOffset), state = CNoteHead::GetDrawState(dc, *this);
    ForEachLedgerLine(
        [&](int step, bool otherSide) { dc.DrawLedgerLine(step, cue, x, up, otherSide, state); });
    const int end = GetStemEnd();
    if (HasStem()) {
        // In a beam the stem ends inside it, so that no corner of it shows beyond the slanted edge.
        const int inside = m_beamNode ? dc.BeamThickness / 2 : 0;
        const CNoteHead* foot = up ? GetLastNoteHead() : m_firstHead;
        const bool slash = cue && !m_beamNode && graceGroup && graceGroup->HasSlash();
        dc.DrawStem(up, cue, slash, GetFlagCount(), x, foot->step, up ? end + inside : end - inside,
                    state);
        if (GetFlagCount() > 0)
            dc.DrawFlags(GetFlagCount(), up, cue, x, end, state);
    }
    if (ornamentType == CEngraveOrnament::SingleTremolo && tremoloStrokes) {
        // Across the stem, or over the middle of a head without one.
        const int head = up ? (m_firstHead->step - 2) * 32 : (GetLastNoteHead()->step + 2) * 32;
        const int middle =
            HasStem() ? xOffset : 2 * xOffset - dc.GetNoteStemLogicalX(up, cue, xOffset);
        dc.DrawTremoloStrokes(tremoloStrokes, up, cue, middle, (end + head) / 2, state);
    }
}

// ---- Deleting -----------------------------------------------------------------------------------

void CChord::DeleteModelObject()
{
    std::vector<CNoteHead*> heads;
    for (CNoteHead* head : CChain(m_firstHead))
        heads.push_back(head);
    for (CNoteHead* head : heads)
        head->DeleteModelObject();
    CNotation::DeleteModelObject();
}

CChord* CRest::GetChordBefore() const
{
    const CScore& score = *GetScore();
    const CStaffRow& row = GetCell().GetMeasure()->GetRow();
    for (int n = GetMeasureNumber(); n >= score.GetFirstMeasureNumber(); --n) {
        const CMeasure* measure = row.FindMeasure(n);
        if (!measure)
            return nullptr; // a blank one
        const auto cells = measure->GetCells(CCell::StaffBody);
        for (auto cell = cells.rbegin(); cell != cells.rend(); ++cell) {
            const auto* chords = As<CChordCell>(*cell);
            if (!chords || (n == GetMeasureNumber() && !(chords->GetSlicePosition() < GetSlice())))
                continue;
            CChord* chord = chords->GetChords()[GetVoice()] ? chords->GetChords()[GetVoice()]
                                                            : chords->GetChords()[SingleVoice];
            if (chord)
                return chord;
        }
    }
    return nullptr;
}

void CRest::DeleteModelObject()
{
    CNotation::DeleteModelObject();
    CUndoManager* undo = GetUndoManager();
    const CConductor& conductor = *GetScore()->GetConductor();
    const int end = conductor.LocationToTicks(GetEndLocation());
    const auto lengthen = [&](const CRest& rest) {
        const CChord* before = rest.GetChordBefore();
        if (!before || before->IsRest())
            return;
        for (const CNoteHead* head : CChain(before->GetFirstNoteHead())) {
            const CNoteHead* first = head->GetFirstTiedNoteHead();
            if (CEngraveNote* note = first->GetEngraveNote())
                note->SetNotatedDuration(undo,
                                         end - conductor.LocationToTicks(first->GetLocation()),
                                         CEngraveNote::Release::Follow);
        }
    };
    // One rest may stand for both voices: then the lower one is there, but hidden.
    const CChord* lower = GetVoice() == UpperVoice ? GetCell().GetChords()[LowerVoice] : nullptr;
    const bool ofBoth = lower && lower->IsRest() && lower->GetStateFlags() & HiddenByLayout &&
                        lower->duration == duration;
    const CChord* before = GetChordBefore();
    if (ofBoth && before && before->GetVoice() == SingleVoice) // what was one voice stays one
        SetVoiceOfRange(*GetTrack(), undo, GetLocation(), GetEndLocation(), SingleVoice, 0, false);
    lengthen(*this);
    if (ofBoth)
        lengthen(static_cast<const CRest&>(*lower));
}

// ---- Finding it again ---------------------------------------------------------------------------

CNotationKey CChord::MakeKey(CTrack* track, int measure, const CSlice& slice, int voice)
{
    CNotationKey key;
    key.notationClass = &Class;
    key.track = track;
    key.measure = measure;
    key.slice = slice;
    key.voice = static_cast<std::int16_t>(voice);
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        return score.FindChord(k.track, k.measure, k.slice, k.voice);
    };
    return key;
}

bool CChord::GetKey(CNotationKey& key) const
{
    key = MakeKey(GetTrack(), GetMeasureNumber(), GetSlice(), m_voice);
    return true;
}

CChord* CScore::FindChord(const CTrack* track, int number, const CSlice& slice, int voice) const
{
    const CMeasure* measure = FindMeasure(track, number);
    const CChordCell* cell = measure ? measure->FindChordCell(slice) : nullptr;
    return cell ? cell->FindChord(voice) : nullptr;
}

CChord* CScore::FindNoteChordAt(const CTrack* track, int measure, const CSlice& slice,
                                int voice) const
{
    CChord* found = nullptr;
    const int nearer = voice == LowerVoice ? LowerVoice : UpperVoice;
    for (int v : { int(SingleVoice), nearer, GetOppositeVoice(nearer) }) {
        found = FindChord(track, measure, slice, v);
        if (found && !found->IsRest())
            break;
    }
    return found;
}

// Of two that are equally near, the later.
CChord* CScore::FindNearestNoteChord(const CTrack* track, const CLocation& location, int voice,
                                     bool inMeasure) const
{
    CVerticalMeasure* column = GetVerticalMeasure(location.measure);
    if (!column)
        return nullptr;
    const auto notesAt = [&](const CLocation& where) {
        CChord* chord = FindNoteChordAt(track, where.measure, where.slice, voice);
        return chord && !chord->IsRest() ? chord : nullptr;
    };
    if (CChord* here = notesAt(location))
        return here;

    const auto search = [&](bool forward) -> CChord* {
        CLocation at = location;
        const CVerticalMeasure* in = column;
        for (;;) {
            const CVerticalSlice* next = forward ? in->FindSliceAfter(at.slice, true, true)
                                                 : in->FindSliceBefore(at.slice, true, true);
            if (!next || (inMeasure && &next->GetVerticalMeasure() != column))
                return nullptr;
            if (CChord* chord = notesAt(next->GetLocation()))
                return chord;
            at = next->GetLocation();
            in = &next->GetVerticalMeasure();
        }
    };
    CChord *before = search(false), *after = search(true);
    if (!before || !after)
        return before ? before : after;
    const auto distance = [&](const CChord* chord) {
        return std::abs(GetConductor()->LocationToTicks(chord->GetLocation()) -
                        GetConductor()->LocationToTicks(location));
    };
    return distance(before) < distance(after) ? before : after;
}

// ---- Rests --------------------------------------------------------------------------------------

CRest::~CRest() = default;

CRest::CRest(CChordCell& cell, int voice) : CChord(cell, voice)
{
    static constexpr int OfVoice[] = { 0, -3, 3 };
    // It hangs from the second line of a normal staff, and from the only one there may be.
    const int middle = std::max(cell.GetMeasure()->GetRow().GetLineCount() - 2, 1);
    step = static_cast<std::int16_t>(middle + OfVoice[voice]);
}

CRect CRest::GetGlyphRect(CNotateDC& dc) const { return dc.GetRestRect(durationClass, step, dots); }

int CRest::GetStemX(CNotateDC& dc) const
{
    return GetCell().GetXInMeasure() + GetGlyphRect(dc).Center().x;
}

int CRest::GetStemDrawX(CNotateDC& dc) const
{
    return GetDrawX(dc) + dc.ToPixelsX(GetGlyphRect(dc).Center().x);
}

CChord::VerticalExtent CRest::GetVerticalExtent(CNotateDC& dc, ExtentOptions with) const
{
    const CRect rest = GetGlyphRect(dc);
    with.articulation = with.fingering = false;
    return AddMarks(dc, { rest.top, rest.bottom, 0, 0 }, with);
}

CRect CRest::GetRect(CNotateDC& dc, bool) const { return MeasureDrawing(*this, dc); }

// A whole measure's rest takes no room: it stands in the middle of what there is.
void CRest::AccumulateSide(CAccumulateSide& sides) const
{
    if (!wholeMeasure)
        sides.AddDrawing(*this);
}

CRest::Span CRest::GetFreeSpan(CNotateDC& dc) const
{
    const CVerticalMeasure& column = GetVerticalMeasure();
    const CVerticalSlice* barline = column.FindSlice(SliceMeasureEnd);
    Span span{ 0, barline ? barline->x : column.right - column.left };
    for (const CCell* cell : GetCell().GetMeasure()->GetCells(CCell::StaffBody))
        if (cell->GetSlicePosition().IsBeforeAll())
            span.left = std::max(span.left, cell->GetXInMeasure() + GetRightExtent(*cell, dc));
        else if (cell->GetSlicePosition() == SliceClefAtEnd)
            span.right = cell->GetXInMeasure();
    return span;
}

int CRest::GetWholeMeasureX(CNotateDC& dc) const
{
    const Span span = GetFreeSpan(dc);
    return (span.left + span.right) / 2 - GetCell().GetXInMeasure();
}

int CRest::GetMiddleX(CNotateDC& dc) const
{
    return wholeMeasure ? GetWholeMeasureX(dc) : GetGlyphRect(dc).Center().x;
}

void CRest::Draw(CNotateDC& dc)
{
    const int state = GetStateFlags();
    if (!wholeMeasure)
        dc.DrawRest(durationClass, step, dots, 0, state);
    else if (GetVerticalMeasure().multiRest)
        DrawMultiRest(dc);
    else
        dc.DrawRest(durationClass, step, dots,
                    dc.ToPixelsX(GetWholeMeasureX(dc) - GetGlyphRect(dc).Center().x), state);
}

// A bar on the middle line between two strokes, with the number of measures over the staff.
void CRest::DrawMultiRest(CNotateDC& dc) const
{
    const CMultiMeasureRest& rest = GetVerticalMeasure().multiRest;
    // A click selects the rest of the first measure.
    const CChord* first = GetScore()->FindChord(GetTrack(), rest.first, GetSlice(), GetVoice());
    const int state = GetStateFlags() | (first ? first->GetStateFlags() & Selected : 0);
    const Span span = GetFreeSpan(dc);
    const int margin = (span.right - span.left) / 10;
    const int origin = GetCell().GetXInMeasure();
    const int left = dc.ToPixelsX(span.left + margin - origin);
    const int right = dc.ToPixelsX(span.right - margin - origin);
    const COLORREF color = dc.GetStateColor(state);
    const auto fill = [&](int x1, int y1, int x2, int y2) {
        CPixelScope pixels(dc, color);
        dc.DC->FillRect({ x1, dc.ToPixelsY(y1), x2, dc.ToPixelsY(y2) }, color);
    };
    const int middle = (GetCell().GetMeasure()->GetRow().GetLineCount() - 1) * 32;
    fill(left, middle - 24, right, middle + 24);
    fill(left, middle - 64, left + dc.StemWidthPx, middle + 64);
    fill(right - dc.StemWidthPx, middle - 64, right, middle + 64);
    dc.DrawTextAtStep((span.left + span.right) / 2 - origin, middle / 32 - 7,
                      std::to_string(rest.count), state);
}
}
