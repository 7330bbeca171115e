#include "engine/notation/Measure.h"

#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/EngraveOctave.h"
#include "engine/layout/Staff.h"
#include "engine/layout/System.h"
#include "engine/layout/VerticalSlice.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/StaffDescription.h"
#include "engine/model/tracks/DrumPlaces.h"
#include "engine/model/tracks/TrackMidMeasureClef.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/Clef.h"
#include "engine/notation/KeySig.h"
#include "engine/notation/Meter.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/Tie.h"
#include "engine/notation/Tuplet.h"

#include <algorithm>

namespace NE {

TRANSIENT_CLASS(CMeasure, CNotation)

CMeasure::CMeasure(CStaffRow& row, CVerticalMeasure& column) : m_row(row), m_column(column) {}

CMeasure::~CMeasure()
{
    // What hangs on the chords first.
    m_ties.DeleteAll();
    m_tuplets.DeleteAll();
    m_beams.DeleteAll();
    m_freeTexts.DeleteAll();
    while (!m_cells.empty())
        delete m_cells.back(); // which takes itself out
}

int CMeasure::GetNumber() const { return m_column.GetNumber(); }

CTrackMeasure* CMeasure::GetTrackMeasure() const
{
    return m_row.GetTrack().GetTrackMeasure(GetNumber());
}

CConductorMeasure* CMeasure::GetConductorMeasure() const
{
    return GetVerticalMeasure().GetConductorMeasure();
}

const CMeterDef& CMeasure::GetMeter() const { return GetVerticalMeasure().meter; }

int CMeasure::GetFirstNumber() const
{
    const CMultiMeasureRest& rest = GetVerticalMeasure().multiRest;
    return rest ? rest.first : GetNumber();
}

bool CMeasure::IsFirstOnStaff() const
{
    const CSystem* system = GetVerticalMeasure().system;
    if (!system)
        return false;
    return system->IsFirstMeasure(GetFirstNumber());
}

// ---- Cells --------------------------------------------------------------------------------------

namespace {
bool LayerBefore(const CCell* cell, int layer) { return cell->GetLayer() < layer; }
}

std::span<CCell* const> CMeasure::GetCells(int layer) const
{
    const auto body = m_cells.begin() + m_above, below = body + m_inBody;
    if (layer == CCell::StaffBody)
        return { body, below };
    const bool above = layer < CCell::StaffBody;
    const auto end = above ? body : m_cells.end();
    const auto first = std::lower_bound(above ? m_cells.begin() : below, end, layer, LayerBefore);
    return { first, std::lower_bound(first, end, layer + 1, LayerBefore) };
}

CCell* CMeasure::FindCell(int layer, const CSlice& slice, const CRuntimeClass* ofClass) const
{
    for (CCell* cell : GetCells(layer)) {
        const CSlice& position = cell->GetSlicePosition();
        if (position == slice && (!ofClass || cell->IsKindOf(*ofClass)))
            return cell;
        if (slice < position)
            break;
    }
    return nullptr;
}

void CMeasure::AddCell(CCell& cell)
{
    const auto after = std::upper_bound(
        m_cells.begin(), m_cells.end(), &cell, [](const CCell* added, const CCell* other) {
            return added->GetLayer() != other->GetLayer()
                       ? added->GetLayer() < other->GetLayer()
                       : added->GetSlicePosition() < other->GetSlicePosition();
        });
    m_cells.insert(after, &cell);
    CountCell(cell, 1);
}

void CMeasure::CountCell(const CCell& cell, int change)
{
    if (cell.GetLayer() < CCell::StaffBody)
        m_above += change;
    else if (cell.GetLayer() == CCell::StaffBody)
        m_inBody += change;
}

void CMeasure::RemoveCell(CCell& cell)
{
    m_cells.erase(std::next(std::find(m_cells.rbegin(), m_cells.rend(), &cell)).base());
    CountCell(cell, -1);
}

CNotation* CMeasure::FindFreeText(const CEngrave* engrave) const
{
    for (CNotation* text : m_freeTexts.GetObjects())
        if (text->GetEngrave() == engrave)
            return text;
    return nullptr;
}

// ---- Chords -------------------------------------------------------------------------------------

CChordCell* CMeasure::FindChordCell(const CSlice& slice) const
{
    return FindCell<CChordCell>(CCell::StaffBody, slice);
}

CChordCell& CMeasure::GetChordCell(const CSlice& slice)
{
    m_restImplied = false;
    CChordCell* cell = FindChordCell(slice);
    return cell ? *cell : *new CChordCell(*this, slice);
}

CChord& CMeasure::GetChord(const CSlice& slice, int voice)
{
    CChordCell& cell = GetChordCell(slice);
    CChord* chord = cell.GetChords()[voice];
    if (chord && !chord->IsRest())
        return *chord;
    delete chord; // the notes win
    return *new CChord(cell, voice);
}

CRest& CMeasure::GetRest(const CSlice& slice, int voice)
{
    CChordCell& cell = GetChordCell(slice);
    CChord* chord = cell.GetChords()[voice];
    ENGINE_ASSERT(!chord || chord->IsRest(), "Measure");
    return chord ? static_cast<CRest&>(*chord) : *new CRest(cell, voice);
}

bool CMeasure::HasNotes() const
{
    for (CCell* cell : GetCells(CCell::StaffBody))
        if (auto* chords = As<CChordCell>(cell))
            for (const CChord* chord : chords->GetChords())
                if (chord && chord->GetFirstNoteHead())
                    return true;
    return false;
}

bool CMeasure::HasLyrics() const { return !GetCells(CCell::Lyrics).empty(); }

bool CMeasure::TakesRoom(bool startsSystem) const
{
    return std::any_of(m_cells.begin(), m_cells.end(), [&](const CCell* cell) {
        if (const auto* chords = As<CChordCell>(cell)) {
            const auto* rest = As<CRest>(chords->GetChords()[SingleVoice]);
            return !rest || !rest->wholeMeasure;
        }
        const bool isRepeated =
            !startsSystem && (cell == FindStartClefCell() ||
                              (cell == FindKeySigCell() && GetPreviousShownKey() == GetShownKey()));
        return !isRepeated;
    });
}

bool CMeasure::IsEmptyForMultiRest() const
{
    if (!m_freeTexts.IsEmpty() || HasNotes())
        return false;
    return std::all_of(m_cells.begin(), m_cells.end(), [](CCell* cell) {
        if (cell->GetLayer() == CCell::ChordNames)
            return true; // they are left out over collapsed rests
        if (cell->GetLayer() != CCell::StaffBody)
            return false;
        if (const auto* rests = As<CChordCell>(cell)) // the player has to see a fermata
            return std::ranges::none_of(rests->GetChords(), [](const CChord* rest) {
                return rest && rest->GetArticulation();
            });
        const auto* clef = As<CClef>(cell);
        return clef ? clef->IsStartClef() || clef->IsEndClef()
                    : cell->IsKindOf(CKeySig::Class) || cell->IsKindOf(CMeter::Class);
    });
}

void CMeasure::MakeImpliedRest()
{
    if (!m_restImplied)
        return;
    m_restImplied = false;
    // A measure without a meter may stay without notes.
    if (m_row.IsConductor() ||
        GetConductorMeasure()->GetTimeSignatureMode() == CConductorMeasure::Hide)
        return;
    CRest& rest = GetRest(SliceZero, SingleVoice);
    rest.wholeMeasure = true;
    rest.durationClass = -2;
    rest.duration = GetMeter().GetMeasureLength();
    // An upbeat is no whole measure: its rest is as long as it looks.
    const NoteValue value = DecomposeDuration(rest.duration);
    if (GetConductorMeasure()->IsUpbeat() && value.plain) {
        rest.durationClass = static_cast<std::int8_t>(value.valueClass);
        rest.dots = static_cast<std::uint8_t>(value.dots);
    }
    if (const CTrackMeasure* source = m_row.GetTrack().FindTrackMeasure(GetNumber()))
        HideRests(*this, *source, m_row.GetScore().filter);
}

// ---- Clef and key -------------------------------------------------------------------------------

ClefCode CMeasure::GetStartClef() const
{
    return m_row.GetTrack().GetMeasureStart(GetNumber()).clef;
}

ClefCode CMeasure::GetClefAt(const CSlice& slice) const
{
    const CTrackMeasure* measure = m_row.GetTrack().FindTrackMeasure(GetNumber());
    return measure ? measure->GetClefAt(slice) : GetStartClef();
}

ClefCode CMeasure::GetClefAtEnd() const { return GetClefAt(SliceMeasureEnd); }

namespace {
CKeyDef ShownKey(const CStaffRow& row, int number)
{
    if (row.GetStaffDescription().GetSecondEasyNotesFlag())
        return {}; // a beginner reads every sharp and flat beside its note
    const CMeasureStart start = row.GetTrack().GetMeasureStart(number);
    return row.GetScore().ShowsTransposedPitches() ? start.GetWrittenKey() : start.GetConcertKey();
}

// All drums on one line, at one pitch.
bool HasFixedPitch(const CTrack& track)
{
    return track.IsPercussion() && track.GetStaffKind() == CTrack::OneLineStaff;
}
}

CKeyDef CMeasure::GetShownKey() const { return ShownKey(m_row, GetNumber()); }

CKeyDef CMeasure::GetPreviousShownKey() const
{
    return ShownKey(m_row, std::max(0, GetFirstNumber() - 1));
}

CClef* CMeasure::FindStartClefCell() const { return FindCell<CClef>(CCell::StaffBody, SliceClef); }
CClef* CMeasure::FindEndClefCell() const
{
    return FindCell<CClef>(CCell::StaffBody, SliceClefAtEnd);
}
CKeySig* CMeasure::FindKeySigCell() const
{
    return FindCell<CKeySig>(CCell::StaffBody, SliceKeySignature);
}
CMeter* CMeasure::FindMeterCell() const { return FindCell<CMeter>(CCell::StaffBody, SliceMeter); }

// A collapsed rest shows its clef and key in the one measure of it that is drawn, as its first
// would.
bool CMeasure::UpdateClefCell(bool startsSystem)
{
    const bool needed = startsSystem && GetVerticalMeasure().IsDrawn();
    const ClefCode clef = needed ? GetStartClef() : ClefNone;
    CClef* cell = FindStartClefCell();
    if (needed ? cell && cell->clef == clef : !cell)
        return false;
    delete cell;
    if (needed)
        new CClef(*this, clef);
    return true;
}

bool CMeasure::UpdateEndClefCell()
{
    const ClefCode next = GetNumber() < GetScore()->GetLastMeasureNumber()
                              ? m_row.GetTrack().GetMeasureStart(GetNumber() + 1).clef
                              : GetClefAtEnd();
    const bool needed = next != GetClefAtEnd();
    CClef* cell = FindEndClefCell();
    if (needed ? cell && cell->clef == next : !cell)
        return false;
    delete cell;
    if (needed)
        new CClef(*this, SliceClefAtEnd, next);
    return true;
}

CMeasure::Keys CMeasure::GetKeys() const { return GetKeysAt(m_row, GetFirstNumber()); }

CMeasure::Keys CMeasure::GetKeysAt(const CStaffRow& row, int number)
{
    const CTrack& track = row.GetTrack();
    const CKeyDef key = ShownKey(row, number), before = ShownKey(row, std::max(0, number - 1));
    // Naturals only where the change is to be seen, and never at the start of the piece.
    const CKeyDef cancelled = track.GetMeasureStart(number).showsKey ? before : key;
    return { key, cancelled,
             !(before == key) && (key.accidentalCount || cancelled.accidentalCount) &&
                 !track.IsPercussion() };
}

bool CMeasure::UpdateKeySigCell(bool startsSystem)
{
    const Keys keys = GetKeys();
    const CKeyDef key = keys.key;
    // A line begins with the key alone: what it cancels was told at the end of the one before.
    const CKeyDef cancelled = startsSystem ? key : keys.cancelled;
    const bool repeated = key.accidentalCount && !m_row.GetTrack().IsPercussion();
    const bool needed = GetVerticalMeasure().IsDrawn() && (startsSystem ? repeated : keys.change);

    CKeySig* cell = FindKeySigCell();
    if (needed ? cell && cell->key == key && cell->cancelledKey == cancelled : !cell)
        return false;
    delete cell;
    if (needed)
        new CKeySig(*this, key, cancelled);
    return true;
}

bool CMeasure::RemoveSignatures()
{
    CCell* const signatures[] = { FindStartClefCell(), FindKeySigCell() };
    for (CCell* cell : signatures)
        delete cell;
    return signatures[0] || signatures[1];
}

void CMeasure::RebuildMidMeasureClefCells()
{
    std::vector<CCell*> old;
    for (CCell* cell : GetCells(CCell::StaffBody))
        if (auto* clef = As<CClef>(cell); clef && !clef->IsStartClef() && !clef->IsEndClef())
            old.push_back(clef);
    for (CCell* clef : old)
        delete clef;
    const CTrackMeasure* measure = m_row.GetTrack().FindTrackMeasure(GetNumber());
    for (auto* clef = measure ? measure->GetFirstClef() : nullptr; clef; clef = clef->GetNext())
        new CClef(*this, clef->GetPosition(), clef->GetClef());
}

// ---- Positions ----------------------------------------------------------------------------------

int CMeasure::PositionToX(const CSlice& position) const
{
    return GetVerticalMeasure().PositionToX(position);
}

int CMeasure::TickToX(int tick) const
{
    const CVerticalMeasure& column = GetVerticalMeasure();
    const auto at = column.TickToX(tick);
    return at.before ? column.GetLeftX() : at.after ? column.GetRightX() : at.x;
}

int CMeasure::XToTick(int x) const
{
    const CConductorMeasure* conductor = GetConductorMeasure();
    const int start = conductor->GetStartTick();
    const int length = GetMeter().GetMeasureLength();
    const int step = std::max(1, conductor->GetBeamGrouping().GetDefaultGridUnit());
    x += GetVerticalMeasure().GetLeftX();
    int previousX = PositionToX(SliceZero);
    if (x <= previousX)
        return start;
    for (int tick = step; tick <= length; tick += step) {
        const int tickX = PositionToX(CSlice(tick));
        if (x <= tickX)
            return start + tick - step +
                   MulDiv(step, x - previousX, std::max(1, tickX - previousX));
        previousX = tickX;
    }
    return start + length;
}

// ---- Pitches ------------------------------------------------------------------------------------

CStaffPitch StaffPositionToPitch(ClefCode clef, const CKeyDef& key, int step)
{
    if (clef == ClefNone || clef == ClefPercussion)
        return { 60, AccidentalNone };
    const int diatonic = DiatonicStepToStaffPosition(0, clef) - step;
    const int octave = diatonic >= 0 ? diatonic / 7 : -((6 - diatonic) / 7);
    const int letter = diatonic - 7 * octave;
    static constexpr int Semitones[] = { 0, 2, 4, 5, 7, 9, 11 };
    static constexpr int SharpOrder[] = { 3, 0, 4, 1, 5, 2, 6 }; // F C G D A E B
    int pitch = 12 * octave + Semitones[letter];
    AccidentalCode accidental = AccidentalNone;
    for (int i = 0; i < key.accidentalCount; ++i) {
        const bool sharp = key.accidentalKind == AccidentalSharp;
        if (SharpOrder[sharp ? i : 6 - i] == letter) {
            accidental = key.accidentalKind;
            pitch += sharp ? 1 : -1;
        }
    }
    return { std::clamp(pitch, 0, 127), accidental };
}

int CMeasure::GetOctaveShiftAt(const CSlice& slice) const
{
    const CLocation location(GetNumber(), slice);
    auto covers = [&](const CEngraveSpanningObject* span) {
        return span->GetStartLocation() <= location && location <= span->GetEndLocation();
    };
    const CTrackMeasure* measure = m_row.GetTrack().FindTrackMeasure(GetNumber());
    for (auto* span = measure ? measure->GetFirstSpanningEngrave() : nullptr; span;
         span = span->GetNext())
        if (auto* line = As<CEngraveOctave>(span); line && covers(line))
            return line->GetWrittenPitchShift();
    auto* earlier = As<CEngraveOctave>(
        FindEarlierSpanningEngrave(m_row.GetTrack(), CEngraveOctave::Class, GetNumber()));
    return earlier && covers(earlier) ? earlier->GetWrittenPitchShift() : 0;
}

int CMeasure::GetPitchAtStaffPosition(const CSlice& slice, int step, bool searchOtherOctaves) const
{
    const CTrack& track = m_row.GetTrack();
    if (HasFixedPitch(track))
        return track.GetPercussionDisplayPitch();
    if (HasDrumPlaces(track))
        if (const auto drum = FindDrumAtStep(step))
            return *drum;
    const int transposition = GetScore()->ShowsTransposedPitches() ? track.GetTransposition() : 0;
    const ClefCode clef = GetClefAt(slice);
    const int shift = GetOctaveShiftAt(slice);
    int pitch = StaffPositionToPitch(clef, GetShownKey(), step).pitch - shift + transposition;

    // An accidental holds to the end of the measure, in its own octave first.
    struct Octave
    {
        int steps, semitones;
    };
    static constexpr Octave Octaves[] = {
        { 0, 0 }, { -7, -12 }, { 7, 12 }, { -14, -24 }, { 14, 24 }
    };
    for (CCell* cell : GetCells(CCell::StaffBody)) {
        if (!(cell->GetSlicePosition() < slice))
            break;
        const auto* chords = As<CChordCell>(cell);
        if (!chords || GetClefAt(cell->GetSlicePosition()) != clef ||
            GetOctaveShiftAt(cell->GetSlicePosition()) != shift)
            continue;
        for (const Octave& octave : std::span(Octaves).first(searchOtherOctaves ? 5 : 1)) {
            if (const CNoteHead* head = chords->FindNoteHeadAtStep(step + octave.steps)) {
                pitch = head->GetPitch() + octave.semitones;
                break;
            }
        }
    }
    return std::clamp(pitch, 0, 127);
}

// ---- As a notation object -----------------------------------------------------------------------

CNotation* CMeasure::GetParent() const
{
    const CSystem* system = GetVerticalMeasure().system;
    return system ? system->GetStaff(m_row.GetIndex()) : nullptr;
}

CScore* CMeasure::GetScore() const { return &m_row.GetScore(); }
CTrack* CMeasure::GetTrack() const { return &m_row.GetTrack(); }
CPoint CMeasure::GetOffset() const { return { GetVerticalMeasure().left, 0 }; }

CRect CMeasure::GetRect(CNotateDC& dc, bool hit) const
{
    const CStaff* staff = GetStaff();
    if (!staff)
        return {};
    const CVerticalMeasure& column = GetVerticalMeasure();
    CRect rect = { 0, -staff->topExtent, column.right - column.left, staff->bottomExtent };
    if (hit)
        for (const CNotation* text : m_freeTexts.GetObjects())
            rect = rect.Union(text->GetRect(dc, true) + text->GetOffset());
    return rect;
}

namespace {
template <class List>
bool VisitAll(const List& list, CNotation::ChildVisitor visit, CListDescendentInfo& walk)
{
    for (CNotation* child : list)
        if (!visit(*child, walk))
            return false;
    return true;
}
}

bool CMeasure::ForEachChild(ChildVisitor visit, CListDescendentInfo& walk)
{
    const bool cells = !walk.throughSlices && !walk.overhangOnly;
    const auto &beams = m_beams.GetObjects(), &ties = m_ties.GetObjects();
    const auto &tuplets = m_tuplets.GetObjects(), &texts = m_freeTexts.GetObjects();
    if (!walk.forward)
        return VisitAll(tuplets, visit, walk) && VisitAll(ties, visit, walk) &&
               VisitAll(beams, visit, walk) && VisitAll(texts, visit, walk) &&
               (!cells || VisitAll(m_cells, visit, walk));
    return (!cells || VisitAll(m_cells, visit, walk)) && VisitAll(beams, visit, walk) &&
           VisitAll(ties, visit, walk) && VisitAll(tuplets, visit, walk) &&
           VisitAll(texts, visit, walk);
}

void CMeasure::Draw(CNotateDC& dc)
{
    const CVerticalMeasure& column = GetVerticalMeasure();
    if (!column.IsDrawn())
        return; // all measures of the rest have the same place
    // Up to the very pixel where the next measure begins.
    const int x = GetAbsolutePosition().x;
    const int width = dc.ToPixelsX(x + column.right - column.left) - dc.ToPixelsX(x);
    dc.DrawStaffLines(0, 0, m_row.GetLineCount(), 0, width, GetStateFlags());
    if (dc.AttackDisplayMode && !dc.IsPrinting() && !m_row.IsConductor()) // by which one reads them
        DrawBeatRuler(dc);
}

void CMeasure::DrawBeatRuler(CNotateDC& dc) const
{
    CDrawModeGuard guard(dc);
    dc.SetDrawMode(CNotateDC::Logical);
    dc.DC->SelectObject(CPen{ PS_SOLID, 1, RGB(0, 0, 255) });
    const int step = GetMeter().GetBeatUnitLength();
    const int origin = GetVerticalMeasure().GetLeftX();
    const int bottom = m_row.GetLineCount() > 1 ? 4 * 64 : 0;
    static constexpr int Heights[] = { 3 * 64, 3 * 32, 3 * 16, 3 * 8 }; // by strength
    for (int tick = 0; tick < GetMeter().GetMeasureLength(); tick += step) {
        const int x = PositionToX(CSlice(tick)) - origin;
        const int strength = std::clamp(GetMeter().GetBeatStrength(tick), 1, 4);
        dc.DC->Line({ x, bottom }, { x, bottom - Heights[strength - 1] });
    }
}

bool CMeasure::GetKey(CNotationKey& key) const
{
    key.notationClass = &Class;
    key.track = &m_row.GetTrack();
    key.measure = GetNumber();
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        return score.FindMeasure(k.track, k.measure);
    };
    return true;
}
}
