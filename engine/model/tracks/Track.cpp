#include "engine/model/tracks/Track.h"

#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventContinuous.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/StartControllers.h"
#include "engine/model/tracks/NoteOwners.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <utility>

namespace NE {
PERSISTENT_CLASS(CTrack, CUndoObj, 513)

// Stream and measures have no history of their own: they live and die with the track.
CTrack::CTrack(CUndoManager* undo, CTrackList* list, CTrackMeasureArray* measures)
    : CUndoObj(undo), m_stream(new CEventStream(nullptr, this)), m_measures(measures), m_list(list)
{
}

CTrack::CTrack(CUndoManager* undo, CTrackList* list, bool setUp)
    : CTrack(undo, list, new CTrackMeasureArray(this))
{
    if (const CConductor* conductor = GetConductor())
        EnsureMeasureCount(nullptr, conductor->GetMeasureCount());
    if (setUp) {
        EnsureStartPan(*this, undo);
        EnsureStartVolume(*this, undo, DefaultVolume);
    }
}

void CTrack::DeleteThis()
{
    if (m_stream)
        m_stream->DeleteUndoable(nullptr);
    if (m_measures)
        m_measures->DeleteUndoable(nullptr);
    delete this;
}

CConductor* CTrack::GetConductor() const
{
    if (IsConductor())
        return static_cast<CConductor*>(const_cast<CTrack*>(this));
    return m_list ? m_list->GetConductor() : nullptr;
}

CSong* CTrack::GetSong() const { return m_list ? m_list->GetSong() : nullptr; }

CUndoManager* CTrack::GetUndoManager() const
{
    const CSong* song = GetSong();
    return song ? song->GetUndoManager() : nullptr;
}

// ---- Settings -----------------------------------------------------------------------------------

void CTrack::SetName(CUndoManager* undo, std::string name)
{
    RecordChange(undo);
    m_name = std::move(name);
}

void CTrack::SetShortName(CUndoManager* undo, std::string name)
{
    RecordChange(undo);
    m_shortName = std::move(name);
}

void CTrack::SetThirdName(CUndoManager* undo, std::string name)
{
    RecordChange(undo);
    m_thirdName = std::move(name);
}

void CTrack::SetStaffKind(CUndoManager* undo, int kind)
{
    RecordChange(undo);
    m_staffKind = static_cast<std::int16_t>(kind);
}

void CTrack::SetTransposition(CUndoManager* undo, int semitones)
{
    if (m_transposition == semitones)
        return;
    RecordChange(undo);
    const bool changesKeys = (semitones - m_transposition) % 12 != 0;
    m_transposition = semitones;
    if (changesKeys)
        DeriveWrittenKeys(undo);
    MarkAllMeasuresForEngraving(undo);
    if (CSong* song = GetSong())
        song->NoteTrackSetupChanged();
}

void CTrack::DeriveWrittenKeys(CUndoManager* undo)
{
    const auto derive = [this](CMeasureStart& start) {
        CKeyDef written = start.GetConcertKey();
        written.Transpose(-m_transposition);
        start.SetKeys(start.GetConcertKey(), written);
    };
    m_measures->ChangeStarts(undo, 0, GetMeasureCount() - 1, derive);
}

void CTrack::SetPlaysHidden(CUndoManager* undo, bool plays)
{
    RecordChange(undo);
    m_playsHidden = plays;
}

void CTrack::SetMute(CUndoManager* undo, bool mute)
{
    if (m_mute == mute)
        return;
    RecordChange(undo);
    m_mute = mute;
    if (CSong* song = GetSong())
        song->NoteTrackSetupChanged();
}

void CTrack::SetDefaultSettingsFlag(CUndoManager* undo, bool defaults)
{
    RecordChange(undo);
    m_defaultSettings = defaults;
}

void CTrack::SetPercussionNotehead(CUndoManager* undo, int notehead)
{
    RecordChange(undo);
    m_drums.notehead = static_cast<std::uint16_t>(notehead);
}

void CTrack::SetNoteheadFromDrumMap(CUndoManager* undo, bool fromMap)
{
    RecordChange(undo);
    m_drums.noteheadFromDrumMap = fromMap;
    UpdatePercussionNotehead(undo);
}

void CTrack::InitPercussionFromChannel(CUndoManager* undo)
{
    constexpr int drumChannel = 9;
    RecordChange(undo);
    m_drums.percussion = m_instrument.channel == drumChannel && !IsConductor();
    m_drums.keepsPitches = false;
    m_drums.displayPitch = NoDisplayPitch;
}

void CTrack::SetMidiDeviceName(CUndoManager* undo, std::string name)
{
    RecordChange(undo);
    m_instrument.deviceName = std::move(name);
}

void CTrack::SetMidiChannel(CUndoManager* undo, int channel)
{
    RecordChange(undo);
    m_instrument.channel = channel;
}

void CTrack::SetMidiChannels(CUndoManager* undo, int channel, int second, int third)
{
    RecordChange(undo);
    m_instrument.channel = channel;
    m_instrument.secondChannel = second;
    m_instrument.thirdChannel = third;
}

void CTrack::CopyInstrumentSettingsFrom(CUndoManager* undo, const CTrack& track, bool resetChannels)
{
    RecordChange(undo);
    m_instrument = track.m_instrument;
    if (resetChannels)
        m_instrument.channel = m_instrument.secondChannel = m_instrument.thirdChannel =
            InstrumentSettings::AutomaticChannel;
    m_drums = track.m_drums;
}

void CTrack::CopyTrackSettingsFrom(CUndoManager* undo, const CTrack& track, bool resetChannels)
{
    CopyInstrumentSettingsFrom(undo, track, resetChannels);
    const std::string prefix = GetSong() == track.GetSong() ? "Copy of " : "";
    m_name = prefix + track.m_name;
    m_shortName = prefix + track.m_shortName;
    m_thirdName = track.m_thirdName;
    m_staffKind = track.m_staffKind;
    m_defaultSettings = track.m_defaultSettings;
    m_transposition = track.m_transposition;
    m_playsHidden = track.m_playsHidden;
    m_mute = track.m_mute;
}

// ---- Measures -----------------------------------------------------------------------------------

void CTrack::EnsureMeasureCount(CUndoManager* undo, int count)
{
    const int present = GetMeasureCount();
    if (present < count)
        m_measures->InsertBlank(undo, present, count - present,
                                m_measures->GetStartAfter(present - 1));
}

CTrackMeasure* CTrack::GetTrackMeasure(int index, CUndoManager* undo, bool create)
{
    if (index >= GetMeasureCount() && create) {
        if (CConductor* conductor = GetConductor())
            conductor->GetConductorMeasure(index, undo, true);
        EnsureMeasureCount(undo, index + 1);
    }
    return m_measures->GetAt(index);
}

void CTrack::SetMeasureStart(CUndoManager* undo, int index, const CMeasureStart& start)
{
    m_measures->ChangeStarts(undo, index, index, [&](CMeasureStart& own) { own = start; });
}

CLocation CTrack::GetEndLocation() const
{
    const int last = GetMeasureCount() - 1;
    return last < 0 ? CLocation()
                    : CLocation(last, GetConductor()->GetMeter(last).GetMeasureLength());
}

CLocation CTrack::GetLatestNotatedEnd() const
{
    const int last = GetMeasureCount() - 1;
    const CTrackMeasure* measure = FindTrackMeasure(last);
    return measure ? measure->GetLatestNotatedEnd() : CLocation(std::max(last, 0));
}

int CTrack::GetLastEventTick() const
{
    const CEvent* last = m_stream->GetLast();
    return last ? last->GetTick() : 0;
}

bool CTrack::HasSameMeters(const CTrack& other) const
{
    const CConductor* mine = GetConductor();
    const CConductor* others = other.GetConductor();
    const int count = std::min(GetMeasureCount(), other.GetMeasureCount());
    for (int i = 0; mine != others && i < count; ++i)
        if (!(mine->GetMeter(i) == others->GetMeter(i)))
            return false;
    return true;
}

// ---- Slices -------------------------------------------------------------------------------------

CTrackMeasureSlice* CTrack::GetSliceAtLocation(const CLocation& location) const
{
    const CTrackMeasure* found = FindTrackMeasure(location.measure);
    return found ? found->GetSliceAt(location.slice) : nullptr;
}

CTrackMeasureSlice* CTrack::MakeSlice(CUndoManager* undo, const CLocation& location,
                                      SoundingNotes sounding)
{
    CTrackMeasure* measure = GetTrackMeasure(location.measure, undo, true);
    return measure ? measure->MakeSlice(undo, location.slice, sounding) : nullptr;
}

CTrackMeasureSlice* CTrack::GetNextSlice(const CTrackMeasureSlice* slice) const
{
    if (slice->GetNext())
        return slice->GetNext();
    return GetSliceAtOrAfter(CLocation(slice->GetTrackMeasure()->GetMeasureIndex() + 1));
}

CTrackMeasureSlice* CTrack::GetPrevSlice(const CTrackMeasureSlice* slice) const
{
    if (slice->GetPrevious())
        return slice->GetPrevious();
    for (int i = slice->GetTrackMeasure()->GetMeasureIndex() - 1; i >= 0; --i)
        if (const CTrackMeasure* measure = FindTrackMeasure(i); measure && measure->GetLastSlice())
            return measure->GetLastSlice();
    return nullptr;
}

CTrackMeasureSlice* CTrack::GetSliceAtOrBefore(const CLocation& location) const
{
    if (const CTrackMeasure* measure = FindTrackMeasure(location.measure))
        if (CTrackMeasureSlice* slice = measure->FindLastSliceAtOrBefore(location.slice))
            return slice;
    for (int i = std::min(location.measure, GetMeasureCount()) - 1; i >= 0; --i)
        if (const CTrackMeasure* measure = FindTrackMeasure(i); measure && measure->GetLastSlice())
            return measure->GetLastSlice();
    return nullptr;
}

CTrackMeasureSlice* CTrack::GetSliceAtOrAfter(const CLocation& location) const
{
    if (const CTrackMeasure* measure = FindTrackMeasure(location.measure))
        if (CTrackMeasureSlice* slice = measure->FindFirstSliceAtOrAfter(location.slice))
            return slice;
    for (int i = location.measure + 1; i < GetMeasureCount(); ++i)
        if (const CTrackMeasure* measure = FindTrackMeasure(i); measure && measure->GetFirstSlice())
            return measure->GetFirstSlice();
    return nullptr;
}

CTrackMeasureSliceVoice* CTrack::GetSliceVoice(const CLocation& location, int voice) const
{
    const CTrackMeasureSlice* slice = GetSliceAtLocation(location);
    return slice ? slice->GetVoice(voice) : nullptr;
}

CTrackMeasureSliceVoice* CTrack::MakeSliceVoice(CUndoManager* undo, const CLocation& location,
                                                int voice)
{
    CTrackMeasureSlice* slice = MakeSlice(undo, location);
    return slice ? slice->MakeVoice(undo, voice) : nullptr;
}

CEngraveNote* CTrack::FindNoteAt(const CLocation& location, int pitch, int voice) const
{
    const CTrackMeasureSlice* slice = GetSliceAtLocation(location);
    return slice ? slice->FindNote(pitch, voice) : nullptr;
}

CEngraveNote* CTrack::FindNoteEndingAt(const CLocation& location, int pitch, int voice) const
{
    // At a measure's start the note may also say that it ends with the measure before.
    const CLocation same = GetConductor()->MoveMeasureStartToPreviousEnd(location);
    for (auto* slice = GetSliceAtOrBefore(same); slice; slice = slice->GetPrevious())
        for (auto* note = slice->FindNote(pitch, AnyVoice); note && note->GetPitch() == pitch;
             note = note->GetNextInSlice())
            if ((voice == AnyVoice || note->GetVoice() == voice) &&
                (note->GetNotatedEnd() == location || note->GetNotatedEnd() == same))
                return note;
    return nullptr;
}

bool CTrack::HasNoteInRange(const CLocation& from, const CLocation& to, int voice) const
{
    for (auto* slice = GetSliceAtOrAfter(from); slice && slice->GetLocation() < to;
         slice = GetNextSlice(slice))
        if (slice->HasNoteInVoice(voice, false))
            return true;
    return false;
}

CTrack::Range CTrack::GetSoundingRangeAt(const CLocation& location) const
{
    Range range{ location, location };
    if (const auto* slice = GetSliceAtOrBefore(location))
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->GetNotatedEnd() > location) {
                range.start = std::min(range.start, note->GetFirstPieceOfEvent()->GetLocation());
                range.end = std::max(range.end, note->GetNotatedEnd());
            }
    if (const auto* ornament = FindEngraveOrnamentAt(*this, location, false)) {
        const CLocation& start = ornament->GetStartLocation();
        range.start = std::min(
            range.start, start.measure < location.measure ? CLocation(location.measure) : start);
        range.end = std::max(range.end, ornament->GetEndLocation());
    }
    return range;
}

// ---- Events -------------------------------------------------------------------------------------

bool CTrack::ContainsNotes() const { return m_stream->GetFirstOf<CEventNoteOn>() != nullptr; }

CTrack::Pitches CTrack::HasSeveralPitches() const
{
    const auto* first = m_stream->GetFirstOf<CEventNoteOn>();
    if (!first)
        return { false, 200 };
    for (auto* note = first; note; note = note->GetNextOf<CEventNoteOn>())
        if (note->GetPitch() != first->GetPitch())
            return { true, first->GetPitch() };
    return { false, first->GetPitch() };
}

CEventNoteOn* CTrack::AddNoteEvents(CUndoManager* undo, int pitch, int attackTick, int velocity,
                                    int releaseTick, int releaseVelocity)
{
    auto* noteOn = new CEventNoteOn(undo, m_stream, nullptr, this, pitch, attackTick, velocity);
    new CEventNoteOff(undo, noteOn, m_stream, releaseTick, SearchFromLast, releaseVelocity);
    return noteOn;
}

CTrack::ContinuousValue CTrack::FindContinuousValueAt(const CRuntimeClass& eventClass, int number,
                                                      const CLocation& location) const
{
    const int tick = GetConductor()->LocationToTicks(location);
    CEvent* event = m_stream->FindLastContinuousEventAtOrBefore(eventClass, number, tick);
    return { event, event ? static_cast<CEventContinuous*>(event)->GetValue()
                          : GetContinuousValueRange(eventClass, number, GetSong()).defaultValue };
}

// ---- What is to be done -------------------------------------------------------------------------

void CTrack::MarkMeasuresForEngraving(CUndoManager* undo, int first, int last)
{
    m_measures->MarkForEngraving(undo, first, last);
}

void CTrack::MarkAllMeasuresForEngraving(CUndoManager* undo)
{
    m_measures->MarkForEngraving(undo, 0, GetMeasureCount() - 1);
}

void CTrack::MarkMeasuresChanged(int first, int last)
{
    m_measures->Changed().SetRange(first, last);
}

void CTrack::PutChangesInOrder(CUndoManager* undo)
{
    const CMeasureMarks& changed = m_measures->Changed();
    for (int i = changed.FindFrom(0); i >= 0; i = changed.FindFrom(i + 1))
        if (CTrackMeasure* measure = FindTrackMeasure(i))
            measure->PutInOrder(undo);
}

void CTrack::ValidateChangedMeasures()
{
    const CMeasureMarks& changed = m_measures->Changed();
    for (int i = changed.FindFrom(0); i >= 0; i = changed.FindFrom(i + 1)) {
        // A blank measure is still to blame when a note should have gone on into it.
        if (FindTrackMeasure(i) || FindTrackMeasure(i - 1))
            m_measures->GetAt(i)->ValidateNotes();
        ValidatePlayedNotes(*this, i);
    }
}

int CTrack::ReleaseEngravingInRange(CUndoManager* undo, int scope, const CLocation& from,
                                    const CLocation& to)
{
    const int last = std::min(to.measure, GetMeasureCount() - 1);
    for (int i = from.measure; i <= last; ++i) {
        CTrackMeasure* measure = FindTrackMeasure(i);
        if (!measure)
            continue;
        if (i > from.measure || from.slice == CSlice())
            measure->ReleaseEngraving(undo, scope);
        auto* slice = i == from.measure ? measure->FindFirstSliceAtOrAfter(from.slice)
                                        : measure->GetFirstSlice();
        for (; slice && (i < to.measure || slice->GetPosition() <= to.slice);
             slice = slice->GetNext()) {
            slice->ReleaseEngraving(undo, scope);
            for (const int voice : AllVoices)
                if (auto* record = slice->GetVoice(voice))
                    record->ReleaseEngraving(undo, scope);
        }
    }
    return last;
}

std::array<int, 128>& CTrack::GetNoteEndTable()
{
    if (!m_noteEnds)
        m_noteEnds = std::make_unique<std::array<int, 128>>();
    return *m_noteEnds;
}

// ---- The song file ------------------------------------------------------------------------------

void CTrack::Serialize(CArchive& ar)
{
    if (ar.From(209))
        ar.UInt8(m_mute);
    if (ar.From(431) && ar.Before(457))
        ar.UInt8(m_hiddenInOldFile);
    if (ar.From(402))
        ar.UInt8(m_defaultSettings);
    ar.Text(m_instrument.deviceName);
    ar.Int16(m_instrument.bank);
    ar.Int16(m_instrument.program);
    ar.Int16(m_transposition);
    ar.Text(m_name);
    ar.Text(m_shortName);
    if (ar.From(504))
        ar.Text(m_thirdName);
    ar.UInt8(m_playsHidden);
    ar.Int16(m_instrument.channel);
    if (ar.From(502)) {
        ar.UInt16(m_instrument.secondChannel);
        ar.UInt16(m_instrument.thirdChannel);
    }
    ar.Int16(m_staffKind);
    ar.Ref(m_stream);
    ar.Ref(m_list);
    ar.Ref(m_measures);

    if (ar.From(422))
        ar.UInt8(m_drums.percussion);
    else if (ar.IsLoading())
        m_drums.percussion = m_instrument.channel == 9;
    if (ar.From(503))
        ar.UInt8(m_drums.keepsPitches);
    if (ar.From(454))
        ar.UInt8(m_drums.displayPitch);
    if (ar.From(455)) {
        ar.UInt16(m_drums.notehead);
        ar.UInt8(m_drums.noteheadFromDrumMap);
    }
    if (ar.From(480) && ar.Before(485))
        ar.Skip(1);
    // 128 stands for "none"; anything else beyond the keyboard is damage.
    if (m_drums.displayPitch > NoDisplayPitch)
        m_drums.displayPitch = 60;
}

void CTrack::CheckLoaded(CLoadedParts& parts)
{
    const auto isChannel = [](int channel) {
        return channel >= 0 && channel <= InstrumentSettings::AutomaticChannel;
    };
    const bool fits =
        m_stream && m_measures && m_stream->GetTrack() == this && m_measures->GetTrack() == this &&
        m_measures->IsKindOf(CConductorMeasureArray::Class) == IsConductor() &&
        isChannel(m_instrument.channel) && isChannel(m_instrument.secondChannel) &&
        isChannel(m_instrument.thirdChannel) && m_staffKind >= 0 && m_staffKind <= MostStaffLines;
    if (!fits)
        throw CArchiveException(CArchiveException::BadData, "a track without its music");
    m_stream->FinishLoading();
    m_measures->CheckLoaded(parts);
}

void CTrack::FinishLoading(int version)
{
    m_measures->PackAfterLoad();
    if (version < 499)
        DeriveWrittenKeys(nullptr);
}
}
