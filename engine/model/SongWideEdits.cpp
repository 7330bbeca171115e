// The operations of CSong that concern all its tracks or parts, or two songs.

#include "engine/engrave/marks/EngravePageText.h"
#include "engine/model/ScratchEdit.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventContinuous.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventTempo.h"
#include "engine/model/events/StartControllers.h"
#include "engine/model/tracks/ChannelSettings.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackLyrics.h"
#include "engine/model/values/Error.h"
#include "engine/playback/devices/MidiDevice.h"

#include <algorithm>
#include <climits>
#include <map>
#include <utility>

namespace NE {

CBorrowedUndo::CBorrowedUndo(CSong& song)
    : m_song(song), m_former(song.m_undo), m_wasEnabled(song.m_undoEnabled)
{
    if (!song.GetUndoManager()) {
        song.m_undo = &m_own;
        song.m_undoEnabled = true;
    }
}

CBorrowedUndo::~CBorrowedUndo()
{
    m_song.m_undo = m_former;
    m_song.m_undoEnabled = m_wasEnabled;
}

// ---- Devices and channels -----------------------------------------------------------------------

void CSong::AttachMidiDevices(CMidiDeviceConfig* configuration, bool open)
{
    for (CTrack* track : *m_tracks) {
        if (track->IsConductor())
            continue;
        if (configuration)
            track->AttachMidiDevice(*configuration, open);
        else
            track->DetachMidiDevice();
    }
}

void CSong::ApplyDeviceNames(CUndoManager* undo, CMidiDeviceConfig& configuration)
{
    for (CTrack* track : *m_tracks) {
        if (!track->IsConductor())
            track->RepairMidiSettings(undo, configuration);
    }
}

void CSong::ApplyDeviceNamesIfUnset(CUndoManager* undo, CMidiDeviceConfig& configuration)
{
    for (CTrack* track : *m_tracks) {
        if (!track->IsConductor() && track->IsPercussion() && track->GetMidiDeviceName().empty())
            track->RepairMidiSettings(undo, configuration);
    }
}

void CSong::SetDeviceNameInAllTracks(CUndoManager* undo, const std::string& name)
{
    for (CTrack* track : *m_tracks)
        track->SetMidiDeviceName(undo, name);
}

// Tracks on one channel have one volume: a value that is made up for one of them must not replace the
// value that another one sets. So the track that sets the volume first speaks for the channel.
void CSong::ApplyStartVolumes(CUndoManager* undo)
{
    constexpr int DefaultVolume = 96;
    using Channel = std::pair<std::string, int>; // of a device
    const auto channelOf = [](const CTrack& track) {
        return Channel(track.GetMidiDeviceName(), track.GetMidiChannel());
    };
    std::map<Channel, std::pair<int, CTrack*>> firstToSet; // with the tick
    for (CTrack* track : *m_tracks) {
        const std::optional<int> tick = FindFirstVolumeTick(*track);
        if (!tick || track->GetMidiChannel() == InstrumentSettings::AutomaticChannel)
            continue;
        auto& first = firstToSet.try_emplace(channelOf(*track), *tick, track).first->second;
        if (*tick < first.first)
            first = { *tick, track };
    }
    for (CTrack* track : *m_tracks) {
        const auto first = firstToSet.find(channelOf(*track));
        if (!track->IsConductor() && (first == firstToSet.end() || first->second.second == track))
            EnsureStartVolume(*track, undo, DefaultVolume);
    }
}

int CSong::FindFreeMidiChannel(const std::string* deviceName, bool forDrums) const
{
    constexpr int Channels = 16;
    constexpr int DrumChannel = 9;
    bool taken[Channels] = {};
    taken[DrumChannel] = !forDrums;
    for (const CTrack* track : *m_tracks) {
        const int channel = track->GetMidiChannel();
        if (channel >= 0 && channel < Channels &&
            (!deviceName || track->GetMidiDeviceName() == *deviceName))
            taken[channel] = true;
    }
    const bool* free = std::find(taken, taken + Channels, false);
    return free == taken + Channels ? -1 : static_cast<int>(free - taken);
}

std::vector<CMidiDevice*> CSong::CollectOutputDevices() const
{
    std::vector<CMidiDevice*> devices;
    for (const CTrack* track : *m_tracks) {
        CMidiDevice* device = track->GetAttachedDevice();
        if (!track->IsConductor() && device &&
            std::find(devices.begin(), devices.end(), device) == devices.end())
            devices.push_back(device);
    }
    return devices;
}

void CSong::SilenceOutputDevices()
{
    for (CMidiDevice* device : CollectOutputDevices())
        device->ResetAllControllers();
}

void CSong::ResetOutputDevices(bool shortReset)
{
    for (CMidiDevice* device : CollectOutputDevices())
        device->ResetDevice(shortReset);
}

// ---- Parts --------------------------------------------------------------------------------------

void CSong::HideStavesOfEmptyTracks(CUndoManager* undo)
{
    for (CStaffDescription* staff : m_arrangement->GetStaves()) {
        const CTrack& track = *staff->GetTrack();
        if (!track.IsConductor() && !track.ContainsNotes() && !HasLyrics(track))
            staff->SetHidden(undo, true);
    }
}

void CSong::SetShowConcertPitchInAllArrangements(CUndoManager* undo, bool concert)
{
    for (CStaffArrangement* part : m_arrangements)
        part->SetShowTransposedPitches(undo, !concert);
    MarkAllMeasuresForEngraving(undo);
}

void CSong::SetSongStaffSizes(CUndoManager* undo, CStaffArrangement::StaffSizes sizes)
{
    for (CStaffArrangement* part : m_arrangements)
        part->SetStaffSizes(undo, sizes);
    MarkAllMeasuresForRelayout(undo);
}

// ---- Keys ---------------------------------------------------------------------------------------

static bool IsOnPercussionStaff(const CTrack& track)
{
    return track.IsPercussion() && track.GetStaffKind() == CTrack::OneLineStaff;
}

void CSong::SetKeySignatureInAllTracks(CUndoManager* undo, const CKeyDef& key, int first, int last,
                                       bool showsKey)
{
    for (CTrack* track : *m_tracks)
        track->SetKeySignatureForMeasures(undo, first, last, key, true,
                                          showsKey && !IsOnPercussionStaff(*track));
}

void CSong::ApplyKeySignature(CUndoManager* undo, const CKeyDef& key, int first, int last,
                              bool showsKey)
{
    for (CTrack* track : *m_tracks)
        if (!track->IsConductor() && !IsOnPercussionStaff(*track))
            track->SetKeySignatureForMeasures(undo, first, last, key, true, showsKey);
}

void CSong::TransposeAllTracks(CUndoManager* undo, int semitones, int firstMeasure, int lastMeasure)
{
    for (CTrack* track : *m_tracks) {
        if (!track->IsPercussion())
            track->Transpose(undo, semitones, firstMeasure, lastMeasure);
    }
    CKeyDef key(importedKey.accidentals, importedKey.kind);
    key.Transpose(semitones);
    importedKey.accidentals = key.accidentalCount;
    importedKey.kind = key.accidentalKind;
}

// ---- Between songs ------------------------------------------------------------------------------

namespace {

struct TrackPair
{
    CTrack* from;
    CTrack* to;
};

CEvent* FindLastUpTo(const CEventStream& stream, int tick)
{
    CEvent* const after = stream.FindAt(tick + 1);
    return after ? after->GetPrevious() : stream.GetLast();
}

using SoundChange = CEventInstrumentSoundChange;

// The last of each kind up to that tick.
std::vector<const CEvent*> ListSettingsAt(const CTrack& track, int tick)
{
    std::vector<const CEvent*> settings;
    for (const CEvent* event = FindLastUpTo(*track.GetEventStream(), tick); event;
         event = event->GetPrevious()) {
        if ((As<CEventContinuous>(event) || As<SoundChange>(event)) &&
            std::none_of(settings.begin(), settings.end(),
                         [event](auto* later) { return later->Supersedes(*event); }))
            settings.push_back(event);
    }
    return settings;
}

// What was played before a jump must not set what is played after it. Any track of the channel may have set
// what was heard there at first.
void SetAsAtFirst(const TrackPair& pair, int sourceTick, int tick)
{
    CEventStream& stream = *pair.to->GetEventStream();
    stream.DeleteEventsInRange(nullptr, tick, tick + 1, false); // from behind the jump
    if (pair.to->IsConductor())
        return;
    std::vector<const CEvent*> heard = ListSettingsAt(*pair.from, sourceTick);
    for (const CTrack* other : FindOthersOnChannel(*pair.from)) {
        for (const CEvent* setting : ListSettingsAt(*other, sourceTick))
            heard.push_back(setting);
    }
    for (const CEvent* setting : ListSettingsAt(*pair.to, tick)) {
        const CEvent* first = nullptr;
        for (const CEvent* event : heard) {
            if (event->Supersedes(*setting) && (!first || event->GetTick() > first->GetTick()))
                first = event;
        }
        if (first) {
            if (!first->IsDuplicateOf(*setting))
                first->CopyTo(nullptr, &stream, tick - first->GetTick());
        } else if (const auto* lane = As<CEventContinuous>(setting)) {
            const CRuntimeClass& kind = lane->GetRuntimeClass();
            const int usual = GetContinuousValueRange(kind, lane->GetSubtype()).defaultValue;
            if (lane->GetValue() != usual)
                CEventContinuous::CreateContinuousEvent(nullptr, kind, lane->GetSubtype(), &stream,
                                                        tick, usual, false);
        } else {
            const InstrumentSettings& sound = pair.from->GetInstrument();
            new SoundChange(nullptr, &stream, tick, SoundChange::BankProgram, sound.bank,
                            sound.program, nullptr);
        }
    }
}

}

void CSong::AppendMeasureLike(const CConductor& source, int index)
{
    CConductor& conductor = *GetConductor();
    const CMeterDef meter = source.GetMeter(index);
    const CMeterDef grouping = source.GetBeamGrouping(index);
    conductor.AppendMeasures(nullptr, 1, false, &meter, &grouping);
    const CMeasureStart start = source.GetMeasureStart(index);
    conductor.GetLastMeasure()->SetKeySignature(nullptr, start.GetConcertKey(), true);
    conductor.GetLastMeasure()->SetStartsKeySignature(nullptr, start.showsKey);
}

void CSong::PrepareForCopies()
{
    if (!m_arrangement)
        m_arrangement = new CStaffArrangement(nullptr, &m_arrangements);
    m_arrangement->RemoveAllStaves(nullptr);
    m_arrangement->AddStaff(nullptr, GetConductor());
}

CTrack* CSong::AddTrackLike(const CTrack& source)
{
    CTrack* const track = m_tracks->AddTrack(nullptr, true, nullptr, false);
    track->CopyInstrumentSettingsFrom(nullptr, source, false);
    track->SetStaffKind(nullptr, source.GetStaffKind());
    track->SetTransposition(nullptr, source.GetTransposition());
    track->SetName(nullptr, source.GetName());
    track->SetShortName(nullptr, source.GetShortName());
    m_arrangement->AddStaff(nullptr, track);
    return track;
}

bool CSong::CopyContentsFrom(CSong& source)
try {
    CScratchEdit scratch(source, "Preparation for Write Out Repeats");
    CConductor& conductor = *GetConductor();
    CConductor& played = *source.GetConductor();
    PrepareForCopies();
    m_texts = source.m_texts;
    importedTexts = source.importedTexts;
    importedKey = source.importedKey;
    importedUtf8 = source.importedUtf8;
    std::vector<TrackPair> pairs;
    for (CStaffDescription* staff : source.m_arrangement->GetStaves()) {
        CTrack* const track = staff->GetTrack();
        pairs.push_back({ track, track->IsConductor() ? &conductor : AddTrackLike(*track) });
    }
    conductor.SetName(nullptr, "Tempo Track");
    conductor.SetShortName(nullptr, "Tempo");

    CPlayOrder order = played.ListPlayOrder(BranchList::InEffect);
    order.jumps.push_back({ order.finalTarget, played.GetMeasureCount() - 1, 0, 0, {} });
    std::vector<int> passes(played.GetMeasureCount());
    conductor.DeleteMeasures(nullptr, 0, conductor.GetMeasureCount());
    for (const CPlayOrder::Jump& segment : order.jumps) {
        if (segment.segmentStart >= played.GetMeasureCount())
            break; // the end of the song
        const int written = conductor.GetMeasureCount();
        int pass = 0;
        for (int i = segment.segmentStart; i <= segment.from; ++i) {
            AppendMeasureLike(played, i);
            pass = std::max(pass, ++passes[i]);
        }
        const int startTick = played.LocationToTicks(CLocation(segment.segmentStart));
        const int writtenTick = conductor.LocationToTicks(CLocation(written));
        for (const TrackPair& pair : pairs)
            if (written > 0)
                SetAsAtFirst(pair, startTick, writtenTick);
        new CEventTempo(nullptr, conductor.GetEventStream(), writtenTick,
                        played.GetTempoAt(startTick).tempo);

        CTrack::RangeCopy range;
        range.events.kind = EventSelection::All;
        range.copyKeys = true;
        range.verse = pass - 1; // each time round its own words
        range.fallbackVerses = 1;
        range.from = CLocation(segment.segmentStart);
        range.to = CLocation(segment.from + 1);
        range.destination = CLocation(written);
        for (const TrackPair& pair : pairs) {
            pair.to->EnsureMeasureCount(nullptr, conductor.GetMeasureCount());
            pair.to->CopyRangeFrom(nullptr, *pair.from, range);
        }
    }
    // Behind the last barline a pedal may be let go.
    for (const TrackPair& pair : pairs)
        pair.to->GetEventStream()->CopyEventsInRange(nullptr, *pair.from->GetEventStream(), true,
                                                     played.GetEndTick() + 1, INT_MAX,
                                                     conductor.GetEndTick() + 1);
    conductor.MoveFinalBarlineToEnd(nullptr, false, true);
    return true;
} catch (const CNotationException&) {
    return false;
}

void CSong::CopyPageTextsFrom(CUndoManager* undo, const CSong& source)
{
    for (const CEngravePageText* text : source.GetPageTexts())
        new CEngravePageText(undo, this, *text);
    m_pageTextsChanged = true;
}

void CSong::CopyConductorMeasuresFrom(int first, int last, CSong& source)
{
    CUndoManager* const undo = GetUndoManager();
    CConductor& conductor = *GetConductor();
    const CConductor& other = *source.GetConductor();
    conductor.DeleteMeasures(undo, first, last - first + 1, false);
    const int count = other.GetMeasureCount();
    for (int run = 0, end; run < count; run = end) {
        const CKeyDef key = other.GetKeySignature(run);
        for (end = run + 1; end < count && other.IsSameMeterAsBefore(end) &&
                            other.IsSameGroupingAsBefore(end) && other.GetKeySignature(end) == key;
             ++end) {
        }
        CConductor::Insertion insertion;
        insertion.meter = other.GetMeter(run);
        insertion.grouping = other.GetBeamGrouping(run);
        insertion.index = first + run;
        insertion.count = end - run;
        insertion.shiftMusic = false;
        insertion.splitTies = false;
        conductor.InsertMeasures(undo, insertion);
        conductor.SetKeySignatureForMeasures(undo, first + run, first + end - 1, key, true, true);
    }
}

void CSong::ConvertToTemplate(CUndoManager* undo)
{
    constexpr int KeptMeasures = 16;
    CConductor& conductor = *GetConductor();
    if (conductor.GetMeasureCount() > KeptMeasures)
        conductor.DeleteMeasures(undo, KeptMeasures, conductor.GetMeasureCount() - KeptMeasures);
    if (m_tracks->Size() > 1)
        (*m_tracks)[1]->Reset(undo, true, true);
    while (m_tracks->Size() > 2) {
        if (!m_tracks->DeleteTrack(undo, m_tracks->Last()))
            ThrowNotationException();
    }
    SyncWithTracks(undo); // it is saved before any commit would do so
    SetTitle(undo, "Title");
}

}
