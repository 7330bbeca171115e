#include "engine/notation/marks/Ornament.h"

#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/layout/VerticalSlice.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Chord.h"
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

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <utility>

namespace NE {

TRANSIENT_CLASS(COrnament, CNotationLinkedToEngrave)

static constexpr int TrillSign = 179;

COrnament::COrnament(CChord& chord, CEngraveOrnament& engrave) : m_chord(chord)
{
    delete std::exchange(chord.m_ornament, this);
    LinkToEngrave(&engrave);
}

COrnament::~COrnament()
{
    if (m_chord.m_ornament == this)
        m_chord.m_ornament = nullptr;
}

CEngraveOrnament* COrnament::GetEngraveOrnament() const
{
    return static_cast<CEngraveOrnament*>(GetEngrave());
}

CNotation* COrnament::GetParent() const { return &m_chord; }

// The chord, its marks and its tie, and always the staff.
int COrnament::GetEdge(CNotateDC& dc) const
{
    constexpr int Gap = 32;
    const bool below = m_chord.GetVoice() == LowerVoice;
    const auto extent = m_chord.GetVerticalExtent(dc, { .articulation = true });
    const CNoteHead* head = below ? m_chord.GetLastNoteHead() : m_chord.GetFirstNoteHead();
    const CTie* tie = head ? head->GetOutgoingTie() : nullptr;
    const CRect arc = tie && tie->IsBelow() == below ? tie->GetRect(dc) : CRect();
    return below ? std::max({ extent.bottom + Gap, arc.bottom + Gap,
                              dc.StaffHeight - CNotateDC::OrnamentLimit })
                 : std::min({ extent.top - Gap, arc.top - Gap, int(CNotateDC::OrnamentLimit) });
}

// The line of a trill goes on, at half the height of the sign, over the notes behind its chord.
int COrnament::GetEdgeUnderLine(CNotateDC& dc) const
{
    constexpr int Gap = 44;
    const int lineHeight = dc.GetGlyphRect(0, 0, TrillSign).Height() / 2;
    const bool below = m_chord.GetVoice() == LowerVoice;
    const CStaffRow& row = m_chord.GetCell().GetMeasure()->GetRow();
    const CVerticalMeasure* column = &m_chord.GetVerticalMeasure();
    const CSystem* system = column->system;
    const CLocation start = m_chord.GetCell().GetLocation();
    const CLocation& end = GetEngraveOrnament()->GetEndLocation();
    int edge = GetEdge(dc);
    const auto passOver = [&](const CSlice& at, int top, int bottom) {
        const CLocation location(column->GetNumber(), at);
        if (start < location && location < end)
            edge = below ? std::max(edge, bottom + Gap - lineHeight)
                         : std::min(edge, top - Gap + lineHeight);
    };
    for (; column && column->system == system && CLocation(column->GetNumber()) < end;
         column = column->GetNextVerticalMeasure()) {
        const CMeasure* measure = row.FindMeasure(column->GetNumber());
        if (!measure)
            continue;
        ForEachChord(*measure, [&](const CChord& chord) {
            const auto extent = chord.GetVerticalExtent(dc, { .articulation = true });
            if (!chord.IsHidden())
                passOver(chord.GetSlice(), extent.top, extent.bottom);
        });
        for (const CTuplet* tuplet : measure->GetTuplets()) {
            const CRect rect = tuplet->GetRect(dc);
            passOver(tuplet->GetStart(), rect.top, rect.bottom);
        }
    }
    return edge;
}

std::string COrnament::GetTypeName() const
{
    switch (GetEngraveOrnament() ? GetEngraveOrnament()->GetOrnamentType() : 0) {
    case CEngraveOrnament::Trill: return "Trill";
    case CEngraveOrnament::TrillWithWavyLine: return "Trill (tr~~~)";
    case CEngraveOrnament::TurnAtNote:
    case CEngraveOrnament::TurnAfterNote: return "Turn";
    case CEngraveOrnament::MordentUp:
    case CEngraveOrnament::MordentDown: return "Mordent";
    case CEngraveOrnament::ArpeggioUp:
    case CEngraveOrnament::ArpeggioDown: return "Arpeggio";
    default: return "Ornament";
    }
}

int COrnament::GetLength(CNotateDC& dc) const
{
    constexpr int Gap = 32;
    const CVerticalMeasure& column = m_chord.GetVerticalMeasure();
    const CLocation& end = GetEngraveOrnament()->GetEndLocation();
    const int endMeasure = end.slice.IsZero() ? end.measure - 1 : end.measure; // not over a barline
    const CVerticalMeasure* last = &column;                                    // in this system
    while (last->GetNumber() < endMeasure && last->GetNextVerticalMeasure() &&
           last->GetNextVerticalMeasure()->system == column.system)
        last = last->GetNextVerticalMeasure();
    int right = last->right;
    if (end.measure == last->GetNumber() && endMeasure == end.measure)
        if (const CVerticalSlice* next = last->FindNeighbourSlices(end.slice).after)
            right = last->left + next->x - dc.NoteHeadWidth / 2;
    return right - column.left - m_chord.GetCell().GetXInMeasure() - m_chord.xOffset - Gap;
}

// ---- Accidentals of transposed parts ------------------------------------------------------------
namespace {

// The accidental of a letter (from A), so many fifths on. None is what the key has.
int MoveAccidental(int accidental, int letter, const CKeyDef& from, const CKeyDef& to, int fifths)
{
    static constexpr int InFifths[] = { 4, 6, 1, 3, 5, 0, 2 }; // from F
    static constexpr AccidentalCode Codes[] = { AccidentalDoubleFlat, AccidentalFlat,
                                                AccidentalNatural, AccidentalSharp,
                                                AccidentalDoubleSharp };
    const auto ofKey = [](const CKeyDef& key, int place) {
        return key.GetFifths() > place ? 1 : -key.GetFifths() > 6 - place ? -1 : 0;
    };
    const auto* code = std::find(std::begin(Codes), std::end(Codes), accidental);
    const bool written = code != std::end(Codes);
    const int alteration =
        written ? static_cast<int>(code - Codes) - 2 : ofKey(from, InFifths[letter]);
    constexpr int Octaves = 7 * 8; // keeps it positive
    const int moved = InFifths[letter] + 7 * alteration + fifths + Octaves;
    const int result = moved / 7 - Octaves / 7;
    if (std::abs(result) > 2 || (!written && result == ofKey(to, moved % 7)))
        return AccidentalNone;
    return Codes[result + 2];
}
}

int COrnament::MoveAccidental(int accidental, int direction, bool toShown) const
{
    const CMeasure& measure = *m_chord.GetCell().GetMeasure();
    const int fifths = GetShownFifths(measure);
    const CNoteHead* head = m_chord.GetFirstNoteHead();
    if (!fifths || !head || head->GetNoteName().letter == ' ')
        return accidental;
    const int shownLetter = head->GetNoteName().letter - 'A' + 7 * 16 + direction;
    const CKeyDef sounding = GetTrack()->GetMeasureStart(measure.GetNumber()).GetConcertKey();
    const CKeyDef shown = measure.GetShownKey();
    // A fifth is four letters.
    return toShown ? NE::MoveAccidental(accidental, (shownLetter - 4 * fifths) % 7, sounding, shown,
                                        fifths)
                   : NE::MoveAccidental(accidental, shownLetter % 7, shown, sounding, -fifths);
}

int COrnament::ToShownAccidental(int sounding, int direction) const
{
    return MoveAccidental(sounding, direction, true);
}

int COrnament::ToSoundingAccidental(int shown, int direction) const
{
    return MoveAccidental(shown, direction, false);
}

// A trill is written once, and its line once more in each later system.
bool COrnament::IsContinuation() const
{
    return m_chord.GetLocation() != GetEngraveOrnament()->GetStartLocation();
}

bool COrnament::IsShown() const
{
    const CVerticalMeasure& column = m_chord.GetVerticalMeasure();
    const CVerticalMeasure* before = column.GetPreviousVerticalMeasure();
    return !IsContinuation() || (column.system && (!before || before->system != column.system));
}

void COrnament::DrawTrill(CNotateDC& dc, int y, int length, AccidentalCode accidental) const
{
    const bool wave =
        GetEngraveOrnament()->GetOrnamentType() == CEngraveOrnament::TrillWithWavyLine;
    const int x = m_chord.xOffset - dc.NoteHeadWidth / 2;
    int shortest = dc.MinTrillWave;
    if (!IsContinuation())
        shortest += dc.GetGlyphRect(0, 0, TrillSign).right + dc.NoteHeadThird;
    if (accidental != AccidentalNone)
        shortest += dc.NoteHeadWidth;
    dc.DrawTrill(x, y, accidental, std::max(length + dc.NoteHeadWidth / 2, shortest), wave,
                 IsContinuation(), GetStateFlags());
}

// Along the heads and what stands left of them.
void COrnament::DrawArpeggio(CNotateDC& dc) const
{
    CRect heads;
    for (const CChord* chord : m_chord.GetCell().GetChords())
        for (const CNoteHead* head : CChain(chord ? chord->GetFirstNoteHead() : nullptr)) {
            CRect rect = head->GetRect(dc, true);
            rect.left = std::min(rect.left, head->GetRect(dc).left); // its accidental
            if (&head->GetChord() != &m_chord)
                rect.top = rect.bottom = head->step * 32; // the other voice only has to be passed
            heads = heads.IsEmpty() ? rect : heads.Union(rect);
        }
    const int left = heads.left - dc.ArpeggioWidth - dc.StaffSpace / 2;
    const int top = (m_chord.GetFirstNoteHead()->step - 1) * 32;
    const int bottom = (m_chord.GetLastNoteHead()->step + 1) * 32;
    dc.DrawArpeggio(left, top, bottom - top,
                    GetEngraveOrnament()->GetOrnamentType() == CEngraveOrnament::ArpeggioDown,
                    GetStateFlags());
}

void COrnament::DrawSign(CNotateDC& dc, int length) const
{
    const CEngraveOrnament* engrave = GetEngraveOrnament();
    if (!engrave || !m_chord.GetFirstNoteHead() || !IsShown())
        return;
    const int type = engrave->GetOrnamentType();
    const bool hasLine = type == CEngraveOrnament::TrillWithWavyLine && length > 0;
    const int edge = hasLine ? GetEdgeUnderLine(dc) : GetEdge(dc);
    if (type == CEngraveOrnament::ArpeggioUp || type == CEngraveOrnament::ArpeggioDown)
        DrawArpeggio(dc);
    else if (m_chord.GetVoice() == LowerVoice)
        DrawOver(dc, edge - dc.Measure([&](CNotateDC& d) { DrawOver(d, 0, length); }).top, length);
    else
        DrawOver(dc, edge, length);
}

void COrnament::DrawOver(CNotateDC& dc, int y, int length) const
{
    const CEngraveOrnament* engrave = GetEngraveOrnament();
    const int type = engrave->GetOrnamentType(), x = m_chord.xOffset, state = GetStateFlags();
    const auto accidentals = engrave->GetAccidentalOptions();
    const bool drums = GetTrack()->IsPercussion(); // these have no pitches
    const bool hasUpper = accidentals && !drums && accidentals->hasUpper;
    const bool hasLower = accidentals && !drums && accidentals->hasLower;
    const auto upper =
        static_cast<AccidentalCode>(hasUpper ? ToShownAccidental(upperAccidental, 1) : 16);
    const auto lower =
        static_cast<AccidentalCode>(hasLower ? ToShownAccidental(lowerAccidental, -1) : 16);
    if (type == CEngraveOrnament::Trill || type == CEngraveOrnament::TrillWithWavyLine)
        DrawTrill(dc, y, length, upper);
    else
        dc.DrawOrnamentSign(type == CEngraveOrnament::TurnAfterNote
                                ? x + std::clamp(length - dc.NoteHeadWidth, 0, 3 * dc.StaffSpace)
                                : x,
                            y, type, upper, lower, state);
}

void COrnament::Draw(CNotateDC& dc)
{
    if (GetEngraveOrnament())
        DrawSign(dc, GetLength(dc));
}

void COrnament::AccumulateSide(CAccumulateSide& sides) const
{
    if (sides.sides & CAccumulateSide::Vertical)
        sides.AddDrawing(*this);
    else
        sides.AddRect(sides.dc.Measure([&](CNotateDC& dc) { DrawSign(dc, 0); }));
}

void COrnament::DeleteModelObject()
{
    CNotation::DeleteModelObject();
    if (CEngraveOrnament* engrave = GetEngraveOrnament())
        engrave->ConvertToNotes(GetUndoManager());
}

bool COrnament::GetKey(CNotationKey& key) const
{
    m_chord.GetKey(key);
    key.notationClass = &Class;
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        const CChord* chord = score.FindChord(k.track, k.measure, k.slice, k.voice);
        return chord ? chord->GetOrnament() : nullptr;
    };
    return true;
}
}
