#include "engine/notation/NoteHead.h"

#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/PixelScope.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/tracks/DrumPlaces.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/NotationPtr.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"
#include "engine/notation/Tie.h"
#include "engine/notation/VerticalMeasure.h"
#include "engine/notation/marks/Articulation.h"

#include <algorithm>

namespace NE {

TRANSIENT_CLASS(CNoteHead, CNotationLinkedToEngrave)

// Heads stand from the highest to the lowest; of equal pitches the newer is the later.
CNoteHead::CNoteHead(CChord& chord, int step, int pitch, CEngraveNote* note)
    : step(static_cast<std::int16_t>(step)), m_pitch(static_cast<std::uint8_t>(pitch)),
      m_chord(chord)
{
    // From the top of the staff down: drums do not stand in order of their keys.
    const bool drums = HasDrumPlaces(chord.GetCell().GetMeasure()->GetRow().GetTrack());
    const auto height = [&](int key) { return drums ? -GetDrumPlace(key).step : key; };
    CNoteHead** place = &chord.m_firstHead;
    while (*place && height((*place)->m_pitch) >= height(pitch))
        place = &(*place)->m_next;
    m_next = *place;
    *place = this;
    LinkToEngrave(note);
}

CNoteHead::~CNoteHead()
{
    delete m_outgoing;
    delete m_incoming;
    CNoteHead** place = &m_chord.m_firstHead;
    while (*place != this)
        place = &(*place)->m_next;
    *place = m_next;
}

CNotation* CNoteHead::GetParent() const { return &m_chord; }
int CNoteHead::GetVoice() const { return m_chord.GetVoice(); }
CLocation CNoteHead::GetLocation() const { return m_chord.GetLocation(); }
bool CNoteHead::IsLeftOfStem() const { return m_chord.IsStemUp() != flipped; }

// ---- Ties ---------------------------------------------------------------------------------------

CNoteHead* CNoteHead::GetPreviousTiedNoteHead() const
{
    return m_incoming ? &m_incoming->GetFrom() : nullptr;
}

CNoteHead* CNoteHead::GetNextTiedNoteHead() const
{
    return m_outgoing ? &m_outgoing->GetTo() : nullptr;
}

CNoteHead* CNoteHead::GetFirstTiedNoteHead() const
{
    auto* head = const_cast<CNoteHead*>(this);
    while (CNoteHead* previous = head->GetPreviousTiedNoteHead())
        head = previous;
    return head;
}

CNoteHead* CNoteHead::GetLastTiedNoteHead() const
{
    auto* head = const_cast<CNoteHead*>(this);
    while (CNoteHead* next = head->GetNextTiedNoteHead())
        head = next;
    return head;
}

// ---- The note of the song -----------------------------------------------------------------------

CEngrave* CNoteHead::GetEngrave() const
{
    for (const CNoteHead* head = this; head; head = head->GetPreviousTiedNoteHead())
        if (CEngrave* engrave = head->CNotationLinkedToEngrave::GetEngrave())
            return engrave;
    return nullptr;
}

CEngraveNote* CNoteHead::GetEngraveNote() const { return static_cast<CEngraveNote*>(GetEngrave()); }

CEvent* CNoteHead::GetEvent() const
{
    const CEngraveNote* note = GetEngraveNote();
    return note ? note->GetEventNoteOn() : nullptr;
}

int CNoteHead::GetHeadKind() const
{
    const CEngraveNote* note = GetEngraveNote();
    const int shape = note ? note->GetNoteHeadShape() : CEngraveNoteHead::NoShape;
    if (shape != CEngraveNoteHead::NoShape)
        return shape;
    const CTrack& track = m_chord.GetCell().GetMeasure()->GetRow().GetTrack();
    const bool ofKit =
        HasDrumPlaces(track) && track.GetPercussionNotehead() == CTrack::DefaultPercussionNotehead;
    if (!ofKit || m_chord.headKind >= 229) // large heads for beginners
        return m_chord.headKind;
    // Half notes and longer are open.
    const int value = m_chord.durationClass, head = GetDrumPlace(m_pitch).head;
    return value >= 0 ? head : head == 4 ? (value == -1 ? 3 : 2) : head - 1;
}

int CNoteHead::GetDisplayedPitch() const
{
    const int written = m_pitch + displayPitchOffset;
    const CTrack* track = GetScore()->ShowsTransposedPitches() ? GetTrack() : nullptr;
    return std::clamp(written - (track ? track->GetTransposition() : 0), 0, 127);
}

int CNoteHead::GetHeadGlyph() const
{
    constexpr int FirstHead = 68; // breve, whole, half, black: the kinds 1 to 4
    const int kind = GetHeadKind();
    return kind >= 1 && kind <= 4 ? FirstHead + kind - 1 : kind;
}

CNoteHead::Name CNoteHead::GetNoteName() const
{
    const ClefCode clef = m_chord.clef;
    if (clef == ClefNone || clef == ClefPercussion || GetTrack()->IsPercussion())
        return { ' ', AccidentalNone };
    const int fromC = DiatonicStepToStaffPosition(0, clef) - step;
    return { static_cast<char>('A' + (fromC % 7 + 7 + 2) % 7), GetAccidentalBaseCode(accidental) };
}

// ---- Geometry and drawing -----------------------------------------------------------------------

CRect CNoteHead::GetGlyphRect(CNotateDC& dc) const
{
    return dc.GetNoteHeadRect(GetHeadGlyph(), m_chord.IsGrace(), step, m_chord.xOffset,
                              m_chord.IsStemUp(), IsLeftOfStem());
}

CRect CNoteHead::GetRect(CNotateDC& dc, bool hit) const
{
    if (hit && !suppressed) // another head is drawn in its place, and found there
        return GetGlyphRect(dc);
    return MeasureDrawing(*this, dc);
}

void CNoteHead::Draw(CNotateDC& dc)
{
    if (suppressed)
        return;
    const auto box = dc.AttackDisplayMode ? GetPerformedRect(dc) : std::nullopt;
    const bool over = dc.AttackDisplayMode == OverGreyNotes;
    if (box && !over)
        DrawPerformedBox(dc, *box, true);

    const bool up = m_chord.IsStemUp(), cue = m_chord.IsGrace();
    const int state = GetDrawState(dc, *this);
    const char letter = m_incoming || cue ? 0 : GetNoteName().letter;
    dc.DrawNoteHead(GetHeadGlyph(), cue, step, dc.ToPixelsX(m_chord.xOffset), up, IsLeftOfStem(),
                    letter, state);
    if (IsAccidentalCode(accidental)) {
        if (cue)
            dc.BeginSmallFont();
        dc.DrawAccidental(accidental, cue, step, up, accidentalOffset, state);
        if (cue)
            dc.EndSmallFont();
    }
    if (m_chord.dots)
        dc.DrawDots(m_chord.dots, step, dotX, dotY, state);

    if (box)
        DrawPerformedBox(dc, *box, over);
    if (dc.ShowVelocity && !m_incoming)
        DrawVelocity(dc);
}

// ---- Played notes -------------------------------------------------------------------------------

int CNoteHead::GetDrawState(const CNotateDC& dc, const CNotation& object)
{
    const int state = object.GetStateFlags();
    return !state && dc.AttackDisplayMode == OverGreyNotes ? int{ CNotation::Greyed } : state;
}

namespace {

// Where a tick lies that may have been played before or after the measure it is written in.
int GetPerformedX(const CVerticalMeasure& written, int tick)
{
    constexpr int Farthest = 320;
    const auto at = written.TickToX(tick);
    const CVerticalMeasure* column = at.before  ? written.GetPreviousVerticalMeasure()
                                     : at.after ? written.GetNextVerticalMeasure()
                                                : &written;
    if (!column || column->system != written.system)
        column = &written;
    const auto exact = column->TickToX(tick);
    const int x = exact.before ? column->GetLeftX() : exact.after ? column->GetRightX() : exact.x;
    return std::clamp(x, written.GetLeftX() - Farthest, written.GetRightX() + Farthest);
}
}

std::optional<CRect> CNoteHead::GetPerformedRect(const CNotateDC&) const
{
    constexpr int HalfHeight = 16, BeyondSystem = 128;
    const CVerticalMeasure& column = m_chord.GetVerticalMeasure();
    const auto* note = static_cast<const CEventNoteOn*>(GetEvent());
    const CNoteHead *previous = GetPreviousTiedNoteHead(), *last = GetLastTiedNoteHead();
    const CSystem* system = column.system;
    if (!note || !system || (previous && previous->m_chord.GetVerticalMeasure().system == system))
        return {};
    const CVerticalMeasure& end = last->m_chord.GetVerticalMeasure();
    const CPoint origin = GetAbsolutePosition();
    const int edge = system->GetAbsolutePosition().x;
    const int left = previous ? edge : GetPerformedX(column, note->GetStartTime());
    const int right = end.system != system ? edge + system->measuresWidth + BeyondSystem
                                           : GetPerformedX(end, note->GetEndTime());
    const int y = step * 32;
    return CRect{ left - origin.x, y - HalfHeight, right - origin.x, y + HalfHeight };
}

void CNoteHead::DrawPerformedBox(CNotateDC& dc, const CRect& box, bool filled) const
{
    const CEngraveNote* note = GetEngraveNote();
    const bool white = dc.AttackDisplayMode == BehindNotesInWhite ||
                       (dc.AttackDisplayMode == ByNote && note && note->GetAsPerformedFlag());
    const int state = GetStateFlags();
    const COLORREF fill = state & PlayedNote ? RGB(128, 0, 129)
                          : state & Selected ? RGB(192, 192, 255)
                          : white            ? RGB(255, 255, 255)
                                             : RGB(255, 255, 0);
    const COLORREF line = state   ? dc.GetStateColor(state)
                          : white ? RGB(192, 128, 128)
                                  : RGB(255, 0, 0);
    const CRect px = dc.LogicalToDeviceRect(box);
    CPixelScope pixels(dc, line);
    if (filled)
        dc.DC->FillRect(px, fill);
    const CPoint corners[] = { px.TopLeft(),
                               { px.right, px.top },
                               { px.right, px.bottom },
                               { px.left, px.bottom },
                               px.TopLeft() };
    for (int i = 0; i < 4; ++i)
        dc.DC->Line(corners[i], corners[i + 1]);
}

// A stroke upwards from the head, the longer the louder.
void CNoteHead::DrawVelocity(CNotateDC& dc) const
{
    const auto* note = static_cast<const CEventNoteOn*>(GetEvent());
    if (!note)
        return;
    constexpr int Longest = 192;
    const CRect head = GetGlyphRect(dc);
    const int length = note->GetVelocity() * Longest / 128;
    CDrawModeGuard guard(dc);
    dc.SetDrawMode(CNotateDC::Logical);
    dc.DC->SelectObject(CPen{ PS_SOLID, dc.NoteHeadWidth / 5, RGB(255, 0, 0) });
    dc.DC->Line(head.Center(), head.Center() + CPoint{ length, -length });
}

// ---- Deleting -----------------------------------------------------------------------------------

void CNoteHead::DeleteModelObject()
{
    CNoteHead* first = GetFirstTiedNoteHead();
    for (CNoteHead* head = first; head; head = head->GetNextTiedNoteHead())
        head->CNotation::DeleteModelObject();
    CTrack& track = *GetTrack();
    const CLocation start = first->GetLocation();
    CEngraveNote* note = GetEngraveNote();
    if (!note) // an ornament has been made a plain note a moment ago
        note = track.FindNoteAt(start, m_pitch, GetVoice());
    if (!note)
        return;
    const int type = first->m_chord.ornamentType;
    CEngraveOrnament* ornament =
        type >= CEngraveOrnament::Trill
            ? FindEngraveOrnamentAt(track, start, false, &GetEngraveOrnamentClass(type),
                                    note->GetVoice())
            : CGraceNoteGroups(*note->GetTrackMeasure())
                  .Find(note->GetFirstPieceOfEvent()->GetLocation());
    if (ornament)
        ornament->DeleteWrittenNote(GetUndoManager(), *note);
    else
        note->DeleteNote(GetUndoManager());
    for (const CNoteHead* head = first; head; head = head->GetNextTiedNoteHead())
        RemoveAccentsOfRest(GetUndoManager(), track, head->GetLocation(), head->GetVoice());
}

// ---- Finding it again ---------------------------------------------------------------------------

CNotationKey CNoteHead::MakeKey(CTrack* track, int measure, const CSlice& slice, int voice,
                                int pitch)
{
    CNotationKey key = CChord::MakeKey(track, measure, slice, voice);
    key.notationClass = &Class;
    key.pitch = static_cast<std::int16_t>(pitch);
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        return score.FindNoteHead(k.track, k.measure, k.slice, k.pitch, k.voice);
    };
    return key;
}

bool CNoteHead::GetKey(CNotationKey& key) const
{
    key = MakeKey(GetTrack(), GetMeasureNumber(), m_chord.GetSlice(), GetVoice(), m_pitch);
    return true;
}

CNoteHead* CScore::FindNoteHead(const CTrack* track, int number, const CSlice& slice, int pitch,
                                int voice) const
{
    const CMeasure* measure = FindMeasure(track, number);
    const CChordCell* cell = measure ? measure->FindChordCell(slice) : nullptr;
    if (cell)
        for (CNoteHead* head : cell->GetNoteHeads())
            if ((pitch == AnyPitch || head->GetPitch() == pitch) &&
                (voice == AnyVoice || head->GetVoice() == voice))
                return head;
    return nullptr;
}

// An end at a barline is the end of the measure before.
CNoteHead* CScore::FindNoteHeadEndingAt(const CTrack* track, const CLocation& location, int pitch,
                                        int voice) const
{
    const CMeasure* measure =
        FindMeasure(track, location.measure - (location.slice.IsZero() ? 1 : 0));
    if (!measure)
        return nullptr;
    for (const CCell* cell : measure->GetCells(CCell::StaffBody))
        if (const auto* chords = As<CChordCell>(cell))
            for (CNoteHead* head : chords->GetNoteHeads())
                if ((pitch == AnyPitch || head->GetPitch() == pitch) &&
                    (voice == AnyVoice || head->GetVoice() == voice) && !head->GetOutgoingTie() &&
                    head->GetChord().GetEndLocation() == location)
                    return head;
    return nullptr;
}
}
