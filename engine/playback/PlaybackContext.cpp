#include "engine/playback/PlaybackContext.h"

#include "engine/engrave/marks/EngraveChordName.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventControlChange.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventPitchBend.h"
#include "engine/model/events/EventProgramChange.h"
#include "engine/model/events/EventRPNorNRPN.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventSysEx.h"
#include "engine/model/parts/StaffArrangement.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/playback/devices/MidiDeviceConfig.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <utility>

namespace NE {
namespace {

constexpr int AutomaticChannel = InstrumentSettings::AutomaticChannel;
constexpr int CentredBend = 64;
constexpr CPlaybackPerformer::Time Ahead = 10'000'000; // microseconds of music
constexpr int EarliestAttack = 240; // ticks that a note may be played before its barline

// Settings of the same kind replace each other.
std::pair<const CRuntimeClass*, std::intptr_t> SettingOf(const CEvent& event)
{
    std::intptr_t number = 0;
    if (const auto* parameter = As<CEventRPNorNRPN>(&event))
        number = parameter->GetParameter() * 2 + parameter->IsRPN();
    else if (const auto* control = As<CEventControlChange>(&event))
        number = control->GetController();
    else if (const auto* change = As<CEventInstrumentSoundChange>(&event))
        number = change->GetKind();
    else if (event.IsExactly(CEventSysEx::Class))
        number = reinterpret_cast<std::intptr_t>(&event); // each says something else
    return { &event.GetRuntimeClass(), number };
}

bool IsSetting(const CEvent& event)
{
    return event.IsChasedEvent() || event.IsExactly(CEventPitchBend::Class);
}

bool IsSoundChange(const CEvent& event)
{
    const auto* change = As<CEventInstrumentSoundChange>(&event);
    return change ? change->GetKind() == CEventInstrumentSoundChange::BankProgram
                  : event.IsExactly(CEventProgramChange::Class);
}

// Returns the value that a controller has on an instrument before a song sets it; none for the
// controllers that are commands.
std::optional<int> UsualValueOf(int controller)
{
    // clang-format off
    static constexpr struct { int first, last, value; } rows[] = {
        { 1, 5, 0 },     // modulation, breath, foot, portamento time
        { 7, 7, 96 },    // volume
        { 8, 8, 64 },    // balance
        { 10, 10, 64 },  // pan
        { 11, 11, 127 }, // expression
        { 12, 31, 0 },
        { 64, 69, 0 },   // pedals
        { 70, 79, 64 },  // brightness, attack and the like, relative to the sound's own
        { 80, 83, 0 },
        { 91, 91, 40 },  // reverberation
        { 92, 95, 0 },   // other effects
    };
    // clang-format on
    for (const auto& row : rows) {
        if (controller >= row.first && controller <= row.last)
            return row.value;
    }
    return {};
}

// The same for the registered parameters: range of the pitch bend, fine tuning and coarse tuning.
constexpr int UsualParameters[] = { 2, 64, 64 };

// A loop that begins within a repeat and ends behind it is played as the last time, with the ending that
// leads on.
CBranchWalker FindPassesOfLoop(CConductor& conductor, int startTick, int endTick)
{
    const int first = conductor.TicksToLocation(startTick).measure;
    const int last = conductor.TicksToLocation(endTick - 1).measure;
    CBranchWalker walker, passes;
    bool isInLoop = false;
    for (int measure = 0; measure < conductor.GetMeasureCount();) {
        if (measure == first && !std::exchange(isInLoop, true))
            passes = walker;
        if (measure == last && isInLoop)
            return passes;
        const CBranchInstruction* taken = walker.NextBranchInstruction(conductor, measure);
        const int next =
            taken && taken->target != CBranchInstruction::GoOn ? taken->target : measure + 1;
        if (next <= measure && conductor.LocationToTicks(CLocation(next)) < startTick)
            isInLoop = false;
        measure = next;
    }
    return CBranchWalker(first); // the music never goes that way
}

}

CPlaybackContext::CPlaybackContext(CSong& song, CMidiDeviceConfig& config,
                                   const PlaybackOptions& options,
                                   CPlaybackPerformer::Notify notify)
    : m_song(song), m_config(config), m_options(options),
      m_performer(ReadTracks(song), std::move(notify))
{
    config.StartPlayAlong();
    if (CMidiDevice* device = config.GetMetronomeDevice()) {
        m_clickDevice = device;
        m_clickAnticipation = device->GetPlaybackAnticipation();
        m_clickChannel = config.GetMetronomeChannel();
    }
    SetSpeed(options.speed);
    m_performer.SetMetronome(options.metronome);

    CConductor& conductor = *song.GetConductor();
    m_options.endTick = std::min(options.endTick, conductor.GetEndTick());
    const int start = options.startTick - options.countInTicks;
    m_firstMeasure = conductor.TicksToLocation(options.firstTick).measure;
    m_from = std::max(start, options.firstTick);
    m_measure = conductor.TicksToLocation(m_from).measure;
    m_passStart = m_lastBeat = start;
    if (!m_options.passes)
        m_options.passes =
            options.loopStartTick
                ? FindPassesOfLoop(conductor, options.loopStartTick, m_options.endTick)
                : CBranchWalker(conductor.TicksToLocation(options.startTick).measure);
    m_walker = *m_options.passes;
    AddPlayers();
}

// ---- Tracks and their channels ------------------------------------------------------------------
// A track whose notes are not heard still sends all else: its pedal may be that of another track's notes.
std::vector<PlaybackTrack> CPlaybackContext::ReadTracks(const CSong& song)
{
    const CStaffArrangement* part = song.GetCurrentStaffArrangement();
    const auto visible = part ? part->GetVisibleTracks() : std::set<const CTrack*>();
    std::vector<PlaybackTrack> tracks;
    for (const CTrack* track : song.GetTracks()) {
        const bool plays = !part || visible.contains(track) || track->GetPlaysHidden();
        tracks.push_back({ track->IsMuted() || !plays, track->GetVolumePercent() });
    }
    return tracks;
}

void CPlaybackContext::UpdateTracks() { m_performer.SetTracks(ReadTracks(m_song)); }

void CPlaybackContext::SetSpeed(double speed)
{
    constexpr double Minute = 60e6;
    if (m_options.fixedTempo > 0)
        speed *= m_options.fixedTempo * (m_song.GetConductor()->GetTempoAt(0).tempo / Minute);
    m_options.speed = speed;
    m_performer.SetSpeed(speed);
}

void CPlaybackContext::AddPlayers()
{
    for (CTrack* track : m_song.GetTracks()) {
        m_playerOfTrack[track] = static_cast<int>(m_players.size());
        Player& player = m_players.emplace_back();
        player.track = track;
        player.hasNotes = track->ContainsNotes();
        if (!track->IsConductor() && track->PrepareForPlayback(m_config))
            player.device = track->GetAttachedDevice();
    }
    // Only now all channels are known that tracks have for themselves. Of the free ones, the tracks that
    // are heard have the first choice.
    const std::vector<PlaybackTrack> tracks = ReadTracks(m_song);
    for (const bool muted : { false, true }) {
        for (std::size_t i = 0; i < tracks.size(); ++i) {
            if (m_players[i].device && tracks[i].muted == muted)
                ChooseChannels(m_players[i]);
        }
    }
    const int tick = FindEndOfSetUp();
    for (const Player* player : ListPlayers()) {
        if (player->device)
            SendSound(*player, tick);
    }
}

// SysEx messages before the first note set the instruments up, and may give all channels a piano. Returns the
// tick of the run behind which they do no harm to the tracks' sounds.
int CPlaybackContext::FindEndOfSetUp()
{
    int firstNote = CConductor::SongEndTick, end = m_passStart;
    for (const Player& player : m_players) {
        if (const auto* note = player.track->GetEventStream()->GetFirstOf<CEventNoteOn>())
            firstNote = std::min(firstNote, note->GetTick());
    }
    for (Player& player : m_players) {
        if (!player.device || !player.device->GetSettings().sysEx.send)
            continue;
        for (const CEvent* event : FindSettings(player)) {
            if (event->IsExactly(CEventSysEx::Class) && event->GetTick() <= firstNote)
                end = std::max(end, event->GetTick());
        }
    }
    return end;
}

// Returns the players of the tracks that the song still has. Those without notes come first: where
// tracks share a channel, the sound and volume of the track with the notes hold.
std::vector<CPlaybackContext::Player*> CPlaybackContext::ListPlayers()
{
    std::vector<Player*> players;
    for (const CTrack* track : m_song.GetTracks()) {
        if (Player* player = FindPlayer(track))
            players.push_back(player);
    }
    std::stable_partition(players.begin(), players.end(),
                          [](const Player* player) { return !player->hasNotes; });
    return players;
}

// A track without a channel borrows one of its device. When none is left, it shares that of a track with
// the same sound.
void CPlaybackContext::ChooseChannels(Player& player)
{
    const InstrumentSettings& instrument = player.track->GetInstrument();
    int channel = instrument.channel;
    if (channel == AutomaticChannel) {
        if (!player.hasNotes)
            return;
        if (const auto lent =
                player.device->AllocateChannel(player.track, player.track->IsPercussion())) {
            channel = *lent;
        } else {
            channel = -1;
            for (const Player& other : m_players) {
                const InstrumentSettings& its = other.track->GetInstrument();
                if (other.device == player.device && other.channels[0] >= 0 &&
                    its.bank == instrument.bank && its.program == instrument.program &&
                    other.track->IsPercussion() == player.track->IsPercussion())
                    channel = other.channels[0];
            }
            if (channel < 0 && !std::exchange(m_toldNoChannel, true))
                AddObject(CPlaybackObject::Notice, nullptr, m_passStart).notice = { NoChannel, 0,
                                                                                    0 };
        }
    }
    player.channels = { channel, instrument.secondChannel, instrument.thirdChannel };
    for (int& each : player.channels) {
        if (each == AutomaticChannel)
            each = channel;
    }
}

void CPlaybackContext::SendSound(const Player& player, int tick)
{
    const InstrumentSettings& instrument = player.track->GetInstrument();
    const std::set<int> channels(player.channels.begin(), player.channels.end());
    for (const int channel : channels) {
        if (channel < 0 || channel >= CMidiDevice::Channels)
            continue;
        for (const auto message :
             player.device->MakeSoundMessages(channel, instrument.bank, instrument.program))
            AddObject(CPlaybackObject::Message, player.track, tick).message = message;
    }
}

CPlaybackContext::Player* CPlaybackContext::FindPlayer(const CTrack* track)
{
    const auto found = m_playerOfTrack.find(track);
    return found == m_playerOfTrack.end() ? nullptr : &m_players[found->second];
}

// ---- Preparing ----------------------------------------------------------------------------------
bool CPlaybackContext::PrepareAhead()
{
    if (std::none_of(m_players.begin(), m_players.end(), [](const Player& p) { return p.device; }))
        return false;
    const auto ahead = static_cast<CPlaybackPerformer::Time>(static_cast<double>(Ahead) *
                                                             std::max(m_options.speed, 1.0));
    // The next call comes with the next beat, however long the one before it lasts.
    while (!m_finished && m_performer.GetTimeUntil(m_lastBeat) < ahead)
        m_finished = !PrepareMeasure();
    return true;
}

void CPlaybackContext::PrepareAll()
{
    while (!m_finished)
        m_finished = !PrepareMeasure();
}

void CPlaybackContext::Hand(int preparedTo)
{
    m_performer.Add(std::exchange(m_objects, {}), std::exchange(m_tempos, {}), preparedTo);
}

bool CPlaybackContext::PrepareMeasure()
{
    CConductor& conductor = *m_song.GetConductor();
    if (std::exchange(m_first, false) && m_passStart < m_options.firstTick)
        PrepareCountIn();
    CConductorMeasure* measure = conductor.GetConductorMeasure(m_measure);
    const int start = conductor.LocationToTicks(CLocation(m_measure));
    const int measureEnd = start + conductor.GetMeter(m_measure).GetMeasureLength();
    const int end = std::min(measureEnd, m_options.endTick);
    if (!measure || m_from >= m_options.endTick)
        return Finish(m_from);

    // A range that ends here is over, whatever is to be repeated; the whole song is not.
    const bool rangeEnds =
        measureEnd >= m_options.endTick && m_options.endTick < conductor.GetEndTick();
    int next = rangeEnds ? m_measure + 1 : ChooseNextMeasure(measureEnd);
    PreparePass(m_from, end, next);
    const bool ends = next == CBranchInstruction::EndOfSong || rangeEnds;
    if (!ends && next != m_measure + 1)
        next = std::clamp(next, m_firstMeasure, conductor.GetMeasureCount() - 1);
    const bool goesOn = !ends && next < conductor.GetMeasureCount();
    AddBeats(m_measure, start, m_from, end, goesOn ? next : m_measure);
    Hand(end + m_offset);

    if (ends)
        return Finish(end);
    if (next != m_measure + 1) {
        m_from = conductor.LocationToTicks(CLocation(next));
        m_offset += measureEnd - m_from;
        m_passStart = m_from + m_offset;
        m_jumped = m_hasJumped = true;
    } else {
        m_from = measureEnd;
    }
    m_measure = next;
    return true;
}

// The measures that are counted in lead straight to the start, and a loop stays behind its beginning.
int CPlaybackContext::ChooseNextMeasure(int measureEnd)
{
    const int following = m_measure + 1;
    const bool countsIn = !m_hasJumped && measureEnd <= m_options.startTick;
    if (m_options.ignoreRepeats || countsIn)
        return following;
    CConductor& conductor = *m_song.GetConductor();
    const CBranchInstruction* instruction = m_walker.NextBranchInstruction(conductor, m_measure);
    if (!instruction)
        return following;
    m_branches.push_back({ measureEnd + m_offset, m_measure });
    const int target = instruction->target;
    const bool leavesLoop = target <= m_measure &&
                            conductor.LocationToTicks(CLocation(target)) < m_options.loopStartTick;
    return target == CBranchInstruction::GoOn || leavesLoop ? following : target;
}

CBranchWalker CPlaybackContext::GetPassesAt(int runTick) const
{
    CConductor& conductor = *m_song.GetConductor();
    CBranchWalker walker = *m_options.passes;
    for (const Branch& branch : m_branches) {
        if (branch.runTick <= runTick && branch.measure < conductor.GetMeasureCount())
            walker.NextBranchInstruction(conductor, branch.measure);
    }
    return walker;
}

// The last chord rings on behind the last barline if its pedal is let go there.
void CPlaybackContext::LetPedalsGo(int tick)
{
    for (Player* player : ListPlayers()) {
        const CEvent* last = player->device ? player->track->GetEventStream()->GetLast() : nullptr;
        for (; last && last->GetTick() >= tick; last = last->GetPrevious())
            if (const auto* pedal = As<CEventControlChange>(last);
                pedal && pedal->GetController() == CEventControlChange::Sustain) {
                PrepareTrack(*player, tick, last->GetTick() + 1, -1);
                break;
            }
    }
}

// The music ends at this tick of the song; only clicks may follow. Returns false.
bool CPlaybackContext::Finish(int tick)
{
    const CConductor& conductor = *m_song.GetConductor();
    if (tick == conductor.GetEndTick())
        LetPedalsGo(tick);
    const int end = tick + m_options.hangoverTicks;
    AddTempos(tick, tick + 1); // a song without measures has had none
    if (end > tick) {
        const int last = conductor.TicksToLocation(std::max(tick - 1, 0)).measure;
        const int length = std::max(conductor.GetMeter(last).GetMeasureLength(), 1);
        for (int start = conductor.LocationToTicks(CLocation(last)); start < end; start += length)
            AddBeats(last, start, tick, end, last);
    }
    Hand(end + m_offset);
    m_performer.SetEnd(end + m_offset);
    return false;
}

void CPlaybackContext::PreparePass(int from, int to, int nextMeasure)
{
    AddTempos(from, to);
    const int leftOut = nextMeasure == m_measure + 1 ? -1 : m_measure + 1;
    const std::vector<Player*> players = ListPlayers();
    if (m_jumped && m_hasJumped) {
        for (Player* player : players)
            ResetLaterSettings(*player);
        ResetLaterSounds(players);
    }
    if (m_jumped && from > 0)
        ChaseSettings(players);
    for (Player* player : players) {
        if (player->device)
            PrepareTrack(*player, from, to, leftOut);
        LightWritten(*player, m_measure, from, to);
    }
    m_jumped = false;
}

// Notes are often played a little before the barline behind which they are written: they go with their
// measure, wherever that is played.
void CPlaybackContext::PrepareTrack(Player& player, int from, int to, int leftOutMeasure)
{
    const CEventStream& stream = *player.track->GetEventStream();
    const int channel = std::max(player.channels[0], 0);
    const bool wholeMeasure = from == m_song.GetConductor()->LocationToTicks(CLocation(m_measure));
    if (m_jumped && wholeMeasure) {
        for (CEvent* event = stream.FindAt(std::max(from - EarliestAttack, 0));
             event && event->GetTick() < from; event = event->GetNext()) {
            if (event->IsNoteOn() && event->StartsInMeasure(m_measure))
                event->SchedulePlayback(player.track, m_offset, *this, channel);
        }
    }
    for (CEvent* event = stream.FindAt(from); event && event->GetTick() < to;
         event = event->GetNext()) {
        // Each attack brings its release along.
        if (!event->IsNoteOff() && (leftOutMeasure < 0 || !event->StartsInMeasure(leftOutMeasure)))
            event->SchedulePlayback(player.track, m_offset, *this, channel);
    }
}

// ---- What was set before ------------------------------------------------------------------------
const std::vector<CEvent*>& CPlaybackContext::FindSettings(Player& player)
{
    const CEventStream& stream = *player.track->GetEventStream();
    if (!player.settingsKnown || player.revision != stream.GetRevision()) {
        player.settings.clear();
        for (CEvent* event = stream.GetFirst(); event; event = event->GetNext()) {
            if (!event->IsNoteEvent() && IsSetting(*event))
                player.settings.push_back(event);
        }
        player.revision = stream.GetRevision();
        player.settingsKnown = true;
    }
    return player.settings;
}

// What is only set later in the song must not last from there, as an expression that has faded out at
// the end of a repeat. The pedal is lifted at every jump.
void CPlaybackContext::ResetLaterSettings(Player& player)
{
    std::set<std::pair<const CRuntimeClass*, std::intptr_t>> seen;
    for (const CEvent* event : FindSettings(player)) {
        const auto* control = As<CEventControlChange>(event);
        const bool isPedal = control && control->GetController() == CEventControlChange::Sustain;
        if (seen.insert(SettingOf(*event)).second && (isPedal || event->GetTick() > m_from))
            ResetSetting(player, *event);
    }
    player.channelChange = -1;
}

void CPlaybackContext::ResetSetting(const Player& player, const CEvent& later)
{
    const auto send = [&](int status, int data1, int data2) {
        ScheduleEvent(player.track, m_passStart, later, ShortMessage(status, data1, data2),
                      AnyVoice);
    };
    if (later.IsExactly(CEventPitchBend::Class)) {
        send(PitchBend, 0, CentredBend);
    } else if (const auto* parameter = As<CEventRPNorNRPN>(&later)) {
        const int number = parameter->GetParameter();
        if (!parameter->IsRPN() || number >= std::ssize(UsualParameters))
            return;
        send(ControlChange, CEventControlChange::Rpn, 0);
        send(ControlChange, CEventControlChange::RpnLow, number);
        send(ControlChange, CEventControlChange::DataEntry, UsualParameters[number]);
        send(ControlChange, CEventControlChange::DataEntryLow, 0);
    } else if (const auto* control = As<CEventControlChange>(&later)) {
        if (const auto usual = UsualValueOf(control->GetController()))
            send(ControlChange, control->GetController(), *usual);
    }
}

// The sound with which a track begins is no event. It is sent again on the channels where any track
// changes the sound later.
void CPlaybackContext::ResetLaterSounds(const std::vector<Player*>& players)
{
    std::set<std::pair<const CMidiDevice*, int>> changed;
    for (Player* player : players) {
        for (const CEvent* event : FindSettings(*player)) {
            if (event->GetTick() >= m_from && IsSoundChange(*event))
                changed.emplace(player->device, player->channels[0]);
        }
    }
    for (const Player* player : players) {
        const int channel = player->channels[0];
        if (player->device && channel >= 0 && changed.contains({ player->device, channel }))
            SendSound(*player, m_passStart);
    }
}

// The instruments are set as if the music before had been played: the last setting of each kind is
// sent, in the order of the song, since tracks may share a channel and one controller resets others.
void CPlaybackContext::ChaseSettings(const std::vector<Player*>& players)
{
    std::vector<std::pair<CEvent*, const Player*>> chased;
    for (Player* player : players) {
        const std::vector<CEvent*>& settings = FindSettings(*player);
        std::set<std::pair<const CRuntimeClass*, std::intptr_t>> seen;
        const auto first = std::ssize(chased);
        for (auto event = settings.rbegin(); event != settings.rend(); ++event) {
            const bool wasSent = m_hasJumped && (*event)->IsExactly(CEventSysEx::Class);
            if ((*event)->GetTick() < m_from && !wasSent && seen.insert(SettingOf(**event)).second)
                chased.emplace_back(*event, player);
        }
        std::reverse(chased.begin() + first, chased.end());
    }
    std::stable_sort(chased.begin(), chased.end(), [](const auto& a, const auto& b) {
        return a.first->GetTick() < b.first->GetTick();
    });
    // Their ticks lie before the pass, so they come at its start.
    for (const auto& [event, player] : chased)
        event->SchedulePlayback(player->track, m_offset, *this, std::max(player->channels[0], 0));
}

// ---- Tempo and metronome ------------------------------------------------------------------------
void CPlaybackContext::AddTempos(int from, int to)
{
    const CConductor& conductor = *m_song.GetConductor();
    for (int tick = from; tick < to;) {
        const CConductor::TempoAt tempo = conductor.GetTempoAt(tick);
        m_tempos.push_back({ tick + m_offset, std::max(tempo.tempo, 1), tick });
        if (tempo.nextTick <= tick)
            break;
        tick = tempo.nextTick;
    }
}

void CPlaybackContext::PrepareCountIn()
{
    const CConductor& conductor = *m_song.GetConductor();
    const int length = std::max(conductor.GetMeter(m_firstMeasure).GetMeasureLength(), 1);
    m_tempos.push_back(
        { m_passStart, std::max(conductor.GetTempoAt(m_options.firstTick).tempo, 1), m_passStart });
    const int first = m_options.firstTick;
    for (int measure = (m_passStart - first + 1) / length - 1; measure < 0; ++measure)
        AddBeats(measure, first + measure * length, m_passStart, first, measure + 1);
    Hand(first);
}

void CPlaybackContext::AddBeats(int measure, int measureStart, int from, int to, int next)
{
    const CMeterDef& meter =
        m_song.GetConductor()->GetMeter(measure < 0 ? m_firstMeasure : measure);
    for (const int position : meter.GetBeatPositions().positions) {
        const int tick = measureStart + std::abs(position);
        if (tick < from || tick >= to)
            continue;
        m_lastBeat = tick + m_offset;
        AddClick(tick + m_offset, position,
                 m_options.countInTicks && !m_hasJumped && tick <= m_options.startTick);
        AddObject(CPlaybackObject::Notice, nullptr, tick + m_offset).notice = {
            Beat, measure, std::int64_t{ next } << 32 | std::abs(position)
        };
    }
}

void CPlaybackContext::AddClick(int tick, int position, bool countIn)
{
    const CMidiDeviceConfig::Metronome& metronome = m_config.GetMetronome();
    const auto& beat = position == 0  ? metronome.down
                       : position > 0 ? metronome.primary
                                      : metronome.secondary;
    for (const bool on : { true, false }) {
        CPlaybackObject& click =
            AddObject(countIn ? CPlaybackObject::Message : CPlaybackObject::Click, nullptr,
                      on ? tick : tick + std::max(metronome.clickLength, 1));
        click.device = m_clickDevice;
        click.anticipation = m_clickAnticipation;
        click.message = ShortMessage((on ? NoteOn : NoteOff) | m_clickChannel, beat.pitch,
                                     on ? beat.velocity : 0);
    }
}

// ---- Lights -------------------------------------------------------------------------------------
void CPlaybackContext::LightWritten(Player& player, int measure, int from, int to)
{
    const CTrackMeasure* written = player.track->FindTrackMeasure(measure);
    if (!written)
        return;
    for (const CTrackMeasureSlice* slice = written->GetFirstSlice(); slice;
         slice = slice->GetNext()) {
        const int tick = m_song.GetConductor()->LocationToTicks(slice->GetLocation());
        if (tick < from || tick >= to)
            continue;
        if (const auto* lyric = slice->FindMark<CEngraveLyric>();
            lyric && m_options.highlightLyrics)
            LightText(player.track, player.lyric, lyric->GetNotation(), tick - m_options.lyricLead);
        if (const auto* name = slice->FindMark<CEngraveChordName>();
            name && m_options.highlightChordNames)
            LightText(player.track, player.chordName, name->GetNotation(), tick);
        if (m_options.highlightNotes)
            LightOrnaments(player.track, *slice, tick);
    }
}

// The sign and the note that it stands at, as long as what they play.
void CPlaybackContext::LightOrnaments(CTrack* track, const CTrackMeasureSlice& slice, int tick)
{
    for (const CEngraveOrnament* ornament = slice.GetFirstOrnament(); ornament;
         ornament = ornament->GetNext()) {
        const int type = ornament->GetOrnamentType();
        if (type < CEngraveOrnament::Trill || type > CEngraveOrnament::TremoloBetweenChords ||
            ornament->IsAwayFromStart())
            continue;
        const int end = m_song.GetConductor()->LocationToTicks(ornament->GetEndLocation());
        const auto light = [&](CNotation* object) {
            ScheduleHighlight(tick + m_offset, track, object, true);
            ScheduleHighlight(std::max(end, tick + 1) + m_offset, track, object, false);
        };
        light(ornament->GetNotation());
        for (const CEngraveNote* note = slice.GetFirstNote(); note; note = note->GetNextInSlice()) {
            if (ornament->OwnsNote(*note))
                light(note->GetFirstNoteHead());
        }
    }
}

// Until the next one.
void CPlaybackContext::LightText(CTrack* track, CNotationPtr& lit, CNotation* text, int tick)
{
    if (!text)
        return;
    if (!lit.IsEmpty())
        AddHighlight(tick + m_offset, track, lit, false);
    lit = CNotationPtr(*text);
    AddHighlight(tick + m_offset, track, lit, true);
}

void CPlaybackContext::AddHighlight(int tick, CTrack* track, CNotationPtr object, bool on)
{
    m_highlights.emplace(m_nextHighlight, Light{ std::move(object), track });
    AddObject(CPlaybackObject::Notice, track, tick).notice = { Highlight, m_nextHighlight++, on };
}

CNotationPtr CPlaybackContext::TakeHighlight(std::int64_t number, bool on)
{
    const auto light = m_highlights.extract(number);
    if (light.empty())
        return {};
    const bool muted = on && IsMuted(light.mapped().track);
    return muted ? CNotationPtr() : std::move(light.mapped().object);
}

// Of the tracks that the song still has.
bool CPlaybackContext::IsMuted(const CTrack* track) const
{
    for (const CTrack* each : m_song.GetTracks()) {
        if (each == track)
            return each->IsMuted();
    }
    return true;
}

// ---- What events queue --------------------------------------------------------------------------
CPlaybackObject& CPlaybackContext::AddObject(CPlaybackObject::Kind kind, CTrack* track, int tick)
{
    CPlaybackObject& object = m_objects.emplace_back();
    object.kind = kind;
    object.tick = std::max(tick, m_passStart);
    if (const Player* player = track ? FindPlayer(track) : nullptr) {
        object.track = static_cast<std::int16_t>(player - m_players.data());
        if (player->device && kind != CPlaybackObject::Notice) {
            object.device = player->device;
            object.anticipation = player->device->GetPlaybackAnticipation();
        }
    }
    return object;
}

void CPlaybackContext::ScheduleEvent(CTrack* track, int tick, const CEvent& event,
                                     std::uint32_t message, int voice)
{
    const Player* player = FindPlayer(track);
    if (!player || !player->device)
        return;
    const int channel = player->channelChange >= 0
                            ? player->channelChange
                            : player->channels[voice == AnyVoice ? SingleVoice : voice];
    if (channel < 0)
        return;
    const bool release = (message & 0xF0) == NoteOff;
    // A note that begins before the pass begins with it, and none ends before it has begun.
    if (release)
        tick = std::max(tick, std::max(event.GetTick() + m_offset, m_passStart) + 1);
    CPlaybackObject& object =
        AddObject(release ? CPlaybackObject::Release : CPlaybackObject::Message, track, tick);
    object.message = (message & ~0xFU) | static_cast<std::uint32_t>(channel);
}

void CPlaybackContext::ScheduleSysEx(CTrack* track, int tick, const CEventSysEx& event)
{
    const Player* player = FindPlayer(track);
    if (!player || !player->device || !player->device->GetSettings().sysEx.send)
        return;
    const CMidiDevice::Settings& settings = player->device->GetSettings();
    MidiSysEx message{ event.GetData() };
    if (settings.external) { // a synthesizer in this computer takes all at once
        message.pieceSize = settings.sysEx.bufferSize;
        message.pause = settings.sysEx.delay;
    }
    AddObject(CPlaybackObject::SysEx, track, tick).sysEx =
        std::make_shared<const MidiSysEx>(std::move(message));
}

void CPlaybackContext::ScheduleShortNote(CTrack* track, int tick, int pitch)
{
    constexpr int velocity = 64;
    const Player* player = FindPlayer(track);
    const int channel = !player                      ? -1
                        : player->channelChange >= 0 ? player->channelChange
                                                     : player->channels[0];
    if (channel >= 0 && player->device && pitch > 0) // 0: no key
        AddObject(CPlaybackObject::KeySwitch, track, tick).message =
            ShortMessage(NoteOn | channel, pitch, velocity);
}

// Preparing goes through a track in its order, so what follows finds the new channel.
void CPlaybackContext::ScheduleChannelChange(CTrack* track, int, int channel)
{
    if (Player* player = FindPlayer(track))
        player->channelChange = channel < CMidiDevice::Channels ? channel : -1;
}

void CPlaybackContext::ScheduleHighlight(int tick, CTrack* track, CNotation* notation, bool on)
{
    if (notation)
        AddHighlight(tick, track, CNotationPtr(*notation), on);
}

}
