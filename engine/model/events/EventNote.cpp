#include "engine/model/events/EventNote.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventListFilter.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/events/PlaybackSchedule.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Error.h"
#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"

#include <algorithm>

namespace NE {

PERSISTENT_CLASS(CEventNoteOn, CEventOneToManyEngrave, 513)
PERSISTENT_CLASS(CEventNoteOff, CEvent, 513)

namespace {

constexpr char Source[] = "Evntnote";

// When notes of one pitch overlap, each is struck, but the pitch sounds until the last of them ends:
// there is one release, and the first of them schedules it. So it comes even when playback ends, or
// leaves notes out, in between.
void ScheduleNoteOff(CTrack* track, int offset, CPlaybackSchedule& schedule, int channel,
                     const CEventNoteOn& on)
{
    int& lastEnd = track->GetNoteEndTable()[on.GetPitch() & 127];
    if (lastEnd >= offset + on.GetEndTime())
        return;
    const CEventNoteOn* last = &on;
    int voice = on.GetVoice();
    for (const CEvent* event = on.GetNext(); event && event->GetTick() < last->GetEndTime();
         event = event->GetNext()) {
        const auto* other = event->IsNoteOn() ? static_cast<const CEventNoteOn*>(event) : nullptr;
        if (!other || other->GetPitch() != on.GetPitch() || !other->GetVelocity())
            continue;
        if (other->GetVoice() != voice)
            voice = AnyVoice; // it ends them all, whichever are heard
        if (other->GetEndTime() > last->GetEndTime())
            last = other;
    }
    lastEnd = offset + last->GetEndTime();
    schedule.ScheduleEvent(track, lastEnd, *last,
                           ShortMessage(0x80 | channel, on.GetPitch(), last->GetReleaseVelocity()),
                           voice);
}

}

// ---- The attack ---------------------------------------------------------------------------------
CEventNoteOn::CEventNoteOn(CUndoManager* undo, CEventStream* stream,
                           CEngraveManyToOneEvent* engrave, CTrack* track, int pitch, int tick,
                           int velocity, InsertHint hint)
    : CEventOneToManyEngrave(undo, tick, engrave), m_track(track),
      m_pitch(static_cast<std::uint8_t>(pitch)), m_velocity(static_cast<std::uint8_t>(velocity))
{
    ENGINE_ASSERT(pitch >= 0 && pitch <= 127, Source);
    Insert(undo, stream, hint);
}

void CEventNoteOn::Serialize(CArchive& ar)
{
    CEventOneToManyEngrave::Serialize(ar);
    ar.Ref(m_track);
    ar.Ref(m_noteOff);
    ar.UInt8(m_pitch);
    if (ar.Before(453))
        ar.Skip(1);
    ar.UInt8(m_velocity);
    if (ar.IsLoading()) {
        m_pitch &= 127;
        m_velocity &= 127;
    }
}

void CEventNoteOn::SetPitch(CUndoManager* undo, int pitch)
{
    ENGINE_ASSERT(pitch >= 0 && pitch <= 127, Source);
    RecordChange(undo);
    m_pitch = static_cast<std::uint8_t>(pitch);
}

void CEventNoteOn::SetVelocity(CUndoManager* undo, int velocity)
{
    RecordChange(undo);
    m_velocity = static_cast<std::uint8_t>(velocity);
}

int CEventNoteOn::GetReleaseVelocity() const
{
    return m_noteOff ? m_noteOff->GetReleaseVelocity() : DefaultReleaseVelocity;
}

void CEventNoteOn::SetReleaseVelocity(CUndoManager* undo, int velocity)
{
    ENGINE_ASSERT(m_noteOff, Source);
    m_noteOff->SetReleaseVelocity(undo, velocity);
}

void CEventNoteOn::SetStartTime(CUndoManager* undo, int tick, bool reorder)
{
    if (m_noteOff && tick >= m_noteOff->GetTick() && tick != GetTick())
        m_noteOff->SetTime(undo, tick + std::max(GetDuration(), 1), reorder);
    if (reorder)
        MoveTo(undo, tick);
    else
        SetTime(undo, tick, false);
}

int CEventNoteOn::GetEndTime() const { return m_noteOff ? m_noteOff->GetTick() : GetTick() + 1; }

int CEventNoteOn::GetNoteOffTime() const
{
    ENGINE_ASSERT(m_noteOff, Source);
    return m_noteOff->GetTick();
}

void CEventNoteOn::SetNoteOffTime(CUndoManager* undo, int tick, bool reorder)
{
    ENGINE_ASSERT(m_noteOff, Source);
    m_noteOff->SetTime(undo, std::max(tick, GetTick() + 1), reorder);
}

int CEventNoteOn::GetDuration() const { return GetNoteOffTime() - GetTick(); }

int CEventNoteOn::GetDurationOrZero() const { return m_noteOff ? GetDuration() : 0; }

void CEventNoteOn::LinkNoteOff(CEventNoteOff* noteOff)
{
    m_noteOff = noteOff;
    noteOff->SetNoteOn(this);
}

CEngraveNote* CEventNoteOn::GetEngraveNote() const
{
    CEngraveManyToOneEvent* engrave = GetFirstEngrave();
    ENGINE_ASSERT(!engrave || engrave->IsKindOf(CEngraveNote::Class), Source);
    return static_cast<CEngraveNote*>(engrave);
}

int CEventNoteOn::GetVoice() const
{
    const CEngraveNote* note = GetWrittenNote();
    return note ? note->GetVoice() : SingleVoice;
}

void CEventNoteOn::LeaveOwner(CUndoManager* undo)
{
    if (!m_owner)
        return;
    CEventNoteOn* before = m_owner;
    CEventNoteOn** link = &m_owner->m_firstUnwritten;
    for (; *link != this; link = &before->m_nextUnwritten)
        before = *link;
    before->RecordChange(undo);
    RecordChange(undo);
    *link = m_nextUnwritten;
    m_owner = m_nextUnwritten = nullptr;
}

void CEventNoteOn::SetOwner(CUndoManager* undo, CEventNoteOn* owner)
{
    LeaveOwner(undo);
    if (!owner)
        return;
    owner->LeaveOwner(undo);
    owner->Adopt(undo, GetUnwrittenNotes());
    RecordChange(undo);
    owner->RecordChange(undo);
    m_owner = owner;
    m_nextUnwritten = owner->m_firstUnwritten;
    owner->m_firstUnwritten = this;
}

std::vector<CEventNoteOn*> CEventNoteOn::GetUnwrittenNotes() const
{
    std::vector<CEventNoteOn*> notes;
    for (CEventNoteOn* note = m_firstUnwritten; note; note = note->m_nextUnwritten)
        notes.push_back(note);
    return notes;
}

std::vector<CEventNoteOn*> CEventNoteOn::CopyUnwrittenNotes(CUndoManager* undo,
                                                            CEventStream* stream, int offset) const
{
    std::vector<CEventNoteOn*> notes = GetUnwrittenNotes();
    for (CEventNoteOn*& note : notes)
        note = note->CopyWithRelease(undo, stream, offset);
    return notes;
}

void CEventNoteOn::Adopt(CUndoManager* undo, const std::vector<CEventNoteOn*>& unwritten)
{
    for (CEventNoteOn* note : unwritten)
        note->SetOwner(undo, this);
}

CWorkNote& CEventNoteOn::GetWorkNote()
{
    if (!m_workNote)
        m_workNote = std::make_unique<CWorkNote>();
    return *m_workNote;
}

CNotation* CEventNoteOn::GetNotation() const
{
    const CEngraveManyToOneEvent* engrave = GetFirstEngrave();
    return engrave ? engrave->GetNotation() : nullptr;
}

bool CEventNoteOn::StartsInMeasure(int measure) const
{
    const CEngraveNote* note = GetEngraveNote();
    return note && note->GetLocation().measure == measure;
}

bool CEventNoteOn::IsDuplicateOf(const CEvent& other) const
{
    return other.IsNoteOn() && static_cast<const CEventNoteOn&>(other).m_pitch == m_pitch;
}

CEvent* CEventNoteOn::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    CTrack* track = stream->GetTrack();
    // A note that is played a little before its place cannot be played before the song.
    const int tick = std::max(GetTick() + offset, 0);
    auto* copy = new CEventNoteOn(undo, stream, nullptr, track, m_pitch, tick, m_velocity);
    // A staff of one line shows, and keeps, all its sounds at one pitch.
    const bool onePitch = track && track->IsPercussion() &&
                          track->GetStaffKind() == CTrack::OneLineStaff &&
                          !track->KeepsPercussionPitches() &&
                          track->GetPercussionDisplayPitch() != CTrack::NoDisplayPitch;
    if (onePitch)
        copy->SetPitch(undo, track->GetPercussionDisplayPitch());
    return copy;
}

CEventNoteOn* CEventNoteOn::CopyWithRelease(CUndoManager* undo, CEventStream* stream,
                                            int offset) const
{
    auto* copy = static_cast<CEventNoteOn*>(CopyTo(undo, stream, offset));
    if (m_noteOff)
        new CEventNoteOff(undo, copy, stream, GetEndTime() + offset, SearchFromLast,
                          GetReleaseVelocity());
    return copy;
}

void CEventNoteOn::Delete(CUndoManager* undo)
{
    LeaveOwner(undo);
    while (m_firstUnwritten)
        m_firstUnwritten->Delete(undo);
    if (CEventNoteOff* off = m_noteOff) {
        RecordChange(undo);
        m_noteOff = nullptr;
        off->Delete(undo);
    }
    CEventOneToManyEngrave::Delete(undo);
}

void CEventNoteOn::DeleteWithoutUnlink(CUndoManager* undo)
{
    RecordChange(undo);
    m_noteOff = nullptr;
    CEvent::DeleteWithoutUnlink(undo);
}

void CEventNoteOn::SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                                    int channel)
{
    if (m_velocity == 0)
        return;
    ENGINE_ASSERT(m_noteOff, Source);
    schedule.ScheduleEvent(track, offset + GetTick(), *this,
                           ShortMessage(0x90 | channel, m_pitch, m_velocity), GetVoice());
    ScheduleNoteOff(track, offset, schedule, channel, *this);
    if (schedule.HighlightsNotes())
        ScheduleHighlights(track, offset, schedule);
}

// Ornaments see to their own highlights.
void CEventNoteOn::ScheduleHighlights(CTrack* track, int offset, CPlaybackSchedule& schedule)
{
    const CEngraveNote* note = GetEngraveNote();
    CNotation* head = note ? note->GetFirstNoteHead() : nullptr;
    if (!head)
        return;
    const CTrackMeasureSlice* slice = note->GetSlice();
    for (const CEngraveOrnament* ornament = slice ? slice->GetFirstOrnament() : nullptr; ornament;
         ornament = ornament->GetNext()) {
        const int type = ornament->GetOrnamentType();
        if (type >= CEngraveOrnament::Trill && type <= CEngraveOrnament::TremoloBetweenChords &&
            ornament->OwnsNote(*note))
            return;
    }
    schedule.ScheduleHighlight(offset + GetTick(), track, head, true);
    schedule.ScheduleHighlight(offset + GetEndTime(), track, head, false);
}

void CEventNoteOn::WriteToMidiFile(CMidiFile& file, int channel)
{
    file.WriteNoteOn(GetTick(), channel, m_pitch, m_velocity);
}

bool CEventNoteOn::PassesFilter(const CEventListFilter& filter) const { return filter.notes; }

std::optional<std::uint32_t> CEventNoteOn::GetListRowColour(bool marked) const
{
    return marked ? 0xC4D9FF : 0xE0F8FF;
}

std::optional<std::string> CEventNoteOn::GetListCellText(int column, NumberMode mode) const
{
    const bool hex = mode == NumberMode::Hexadecimal;
    switch (column) {
    case 4: return "Note";
    case 5: return hex ? "Pitch (mid-C=3Ch)" : "Pitch (mid-C=60) ";
    case 6: return FormatNumber(m_pitch, hex) + " (" + FormatPitchName(m_pitch) + ')';
    case 7: return hex ? "Vel On,Off (0-7Fh) " : "Vel On,Off (0-127) ";
    case 8: return FormatNumber(m_velocity, hex) + ", " + FormatNumber(GetReleaseVelocity(), hex);
    case 9: return "Note Off ";
    case 10: return FormatLocation(GetEndTime());
    default: return CEvent::GetListCellText(column, mode);
    }
}

bool CEventNoteOn::EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                                const std::string& text, std::string& error)
{
    const bool hex = mode == NumberMode::Hexadecimal;
    switch (column) {
    case 4:
        if (!text.empty())
            error = "The event type of a note cannot be changed.  You can insert a new event at "
                    "the same "
                    "location as the note by clicking the Ins button.";
        return text.empty();
    case 6: {
        const std::optional<int> pitch = ParsePitchText(m_pitch, hex, text, error);
        if (!pitch)
            return false;
        return EditSong(song, "Set Pitch", error, [&] {
            if (CEngraveNote* note = GetEngraveNote())
                note->SetPitch(undo, *pitch);
            else
                SetPitch(undo, *pitch);
            return true;
        });
    }
    case 8: {
        const std::optional<IntegerPair> velocities = ParseIntegerPair(text, ',', hex);
        auto valid = [](int velocity) { return velocity >= 0 && velocity <= 127; };
        if (!velocities || !valid(velocities->first) || !valid(velocities->second)) {
            error =
                "Execting: 'velocity,velocity' for the note-on and note-off velocities (loudness), "
                "separate by a comma.  The velocity values must be between 0 and 127.";
            return false;
        }
        return EditSong(song, "Set Note Velocity", error, [&] {
            SetVelocity(undo, velocities->first);
            if (m_noteOff)
                SetReleaseVelocity(undo, velocities->second);
            return true;
        });
    }
    case 10: {
        const CConductor& conductor = *song.GetConductor();
        const std::optional<CLocation> end = conductor.ParseLocation(text);
        if (!end)
            error = CConductor::LocationFormatError;
        else if (*end > conductor.GetEndLocation())
            error = "Cannot move event past end of song.";
        else if (conductor.LocationToTicks(*end) <= GetTick())
            error = "Cannot move end of note before beginning of note.";
        else if (m_noteOff)
            return EditSong(song, "Move Note-Off", error, [&] {
                SetNoteOffTime(undo, conductor.LocationToTicks(*end));
                return true;
            });
        return false;
    }
    default: return CEvent::EditListCell(song, undo, column, mode, text, error);
    }
}

// ---- The release --------------------------------------------------------------------------------
CEventNoteOff::CEventNoteOff(CUndoManager* undo, CEventNoteOn* noteOn, CEventStream* stream,
                             int tick, InsertHint hint, int releaseVelocity)
    : CEvent(undo, noteOn && tick < noteOn->GetTick() ? noteOn->GetTick() + 1 : tick),
      m_noteOn(noteOn), m_velocity(static_cast<std::uint8_t>(releaseVelocity))
{
    if (noteOn) {
        noteOn->RecordChange(undo);
        noteOn->SetNoteOff(this);
    }
    Insert(undo, stream, hint);
}

void CEventNoteOff::Serialize(CArchive& ar)
{
    CEvent::Serialize(ar);
    ar.Ref(m_noteOn);
    ar.UInt8(m_velocity);
    if (ar.IsLoading())
        m_velocity &= 127;
}

void CEventNoteOff::SetReleaseVelocity(CUndoManager* undo, int velocity)
{
    RecordChange(undo);
    m_velocity = static_cast<std::uint8_t>(velocity);
}

bool CEventNoteOff::IsDuplicateOf(const CEvent& other) const
{
    if (!other.IsNoteOff())
        return false;
    const CEventNoteOn* on = static_cast<const CEventNoteOff&>(other).m_noteOn;
    return m_noteOn && on && m_noteOn->IsDuplicateOf(*on);
}

CEvent* CEventNoteOff::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    return new CEventNoteOff(undo, nullptr, stream, GetTick() + offset, SearchFromLast, m_velocity);
}

void CEventNoteOff::Delete(CUndoManager* undo)
{
    if (m_noteOn && m_noteOn->GetNoteOff() == this) {
        m_noteOn->RecordChange(undo);
        m_noteOn->SetNoteOff(nullptr);
    }
    CEvent::Delete(undo);
}

void CEventNoteOff::SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                                     int channel)
{
    if (m_noteOn && m_noteOn->GetVelocity() != 0)
        ScheduleNoteOff(track, offset, schedule, channel, *m_noteOn);
}

void CEventNoteOff::WriteToMidiFile(CMidiFile& file, int channel)
{
    if (m_noteOn)
        file.WriteNoteOff(GetTick(), channel, m_noteOn->GetPitch(), m_velocity);
}

bool CEventNoteOff::PassesFilter(const CEventListFilter& filter) const { return filter.notes; }

}
