#include "engine/transcribe/SaveMidi.h"

#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/model/ScratchEdit.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventKeySig.h"
#include "engine/model/events/EventLyric.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/events/NamedSysEx.h"
#include "engine/model/parts/StaffArrangement.h"
#include "engine/model/parts/StaffDescription.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackLyrics.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/MidiTracks.h"

#include <algorithm>
#include <array>
#include <optional>

namespace NE {

namespace {

constexpr int DrumChannel = 9;
constexpr int NoProgram = 128;
constexpr int AbruptRelease = 127;

// The texts of one verse as MIDI files have them.
template <class Take>
void ForEachSyllable(const CTrack& track, int verse, Take take)
{
    for (const auto* slice = track.GetFirstSlice(); slice; slice = track.GetNextSlice(slice)) {
        const auto* lyric = slice->FindMark<CEngraveLyric>();
        if (!lyric)
            continue;
        const int tick = track.GetConductor()->LocationToTicks(slice->GetLocation());
        for (std::string& text : SplitLyricForMidi(lyric->GetVerseText(verse)))
            take(tick, std::move(text));
    }
}

// Where the key changes, and at the start also when it has no accidentals: a reader that is told
// nothing has to guess.
void AddKeyEvents(CUndoManager* undo, CTrack& track)
{
    std::optional<int> former;
    for (int i = 0; i < track.GetMeasureCount(); ++i) {
        const CKeyDef key = track.GetMeasureStart(i).GetConcertKey();
        if (key.GetFifths() != former)
            new CEventKeySig(undo, track.GetEventStream(),
                             track.GetConductor()->LocationToTicks(CLocation(i)), key);
        former = key.GetFifths();
    }
}

bool HasKeysOfItsOwn(const CTrack& track)
{
    const CConductor& conductor = *track.GetConductor();
    for (int i = 0; i < track.GetMeasureCount() && !track.IsPercussion(); ++i) {
        if (track.GetMeasureStart(i).concertFifths != conductor.GetMeasureStart(i).concertFifths)
            return true;
    }
    return false;
}

// The first verse goes with the notes.
void AddLyricEvents(CUndoManager* undo, CTrack& track)
{
    ForEachSyllable(track, 0, [&](int tick, std::string text) {
        new CEventLyric(undo, track.GetEventStream(), tick, std::move(text));
    });
}

class CSaveMidiFile : public CMidiFile
{
public:
    CSaveMidiFile(CSong& song, bool utf8);

    Data Save()
    {
        constexpr int severalTracks = 1;
        WriteFile(severalTracks, static_cast<int>(m_tracks.size() + m_verses.size()) + 1, 480);
        return std::move(m_bytes);
    }
    bool WritesUtf8() const { return m_writesUtf8; }
    bool HasRunOutOfChannels() const { return m_outOfChannels; }

protected:
    void PutChar(std::uint8_t byte) override { m_bytes.push_back(byte); }
    void PatchByte(std::size_t position, std::uint8_t byte) override { m_bytes[position] = byte; }
    void WriteTrack(int index) override;

private:
    void WriteConductor();
    void WriteTimeSignature(const CConductorMeasure& measure);
    void WriteEvents(const CTrack& track, int channel);
    int ChooseChannel(const CTrack& track);
    bool ChoosesSound(const CTrack& track) const;

    CSong& m_song;
    std::vector<CTrack*> m_tracks;
    // Further verses follow in tracks of their own: one track can sing only one.
    struct Verse
    {
        const CTrack* track;
        int index;
    };
    std::vector<Verse> m_verses;
    std::array<bool, 16> m_usedChannels{};
    bool m_outOfChannels = false;
    Data m_bytes;
};

CSaveMidiFile::CSaveMidiFile(CSong& song, bool utf8) : m_song(song)
{
    m_writesUtf8 = utf8;
    for (const CStaffDescription* staff : song.GetCurrentStaffArrangement()->GetStaves()) {
        CTrack* track = staff->GetTrack();
        if (track && !track->IsConductor() &&
            std::find(m_tracks.begin(), m_tracks.end(), track) == m_tracks.end())
            m_tracks.push_back(track);
    }
    for (const CTrack* track : m_tracks) {
        const int last = GetMaxLyricVerseIndex(*track, CLocation(), track->GetEndLocation());
        for (int verse = 1; verse <= last; ++verse)
            m_verses.push_back({ track, verse });
    }
    for (const CTrack* track : song.GetTracks()) {
        if (!track->IsConductor() && track->GetMidiChannel() < 16)
            m_usedChannels[static_cast<std::size_t>(track->GetMidiChannel())] = true;
    }
    song.GetNamedSysExList().ClearWrittenFlags();
}

int CSaveMidiFile::ChooseChannel(const CTrack& track)
{
    if (track.GetMidiChannel() != InstrumentSettings::AutomaticChannel)
        return track.GetMidiChannel();
    if (track.IsPercussion())
        return DrumChannel;
    for (std::size_t channel = 0; channel < 16; ++channel) {
        if (channel != DrumChannel && !m_usedChannels[channel]) {
            m_usedChannels[channel] = true;
            return static_cast<int>(channel);
        }
    }
    m_outOfChannels = true;
    return 0;
}

// A track without notes, such as one with the pedal, leaves the sound to those that play on its channel.
bool CSaveMidiFile::ChoosesSound(const CTrack& track) const
{
    return track.GetProgram() != NoProgram &&
           (track.ContainsNotes() ||
            std::none_of(m_tracks.begin(), m_tracks.end(), [&](const CTrack* other) {
                return other->ContainsNotes() && other->GetMidiChannel() == track.GetMidiChannel();
            }));
}

void CSaveMidiFile::WriteTrack(int index)
{
    if (index == 0) {
        WriteConductor();
        return;
    }
    const std::size_t staff = static_cast<std::size_t>(index) - 1;
    if (staff >= m_tracks.size()) {
        const Verse& verse = m_verses[staff - m_tracks.size()];
        ForEachSyllable(*verse.track, verse.index,
                        [&](int tick, const std::string& text) { WriteText(tick, 5, text); });
        return;
    }
    CTrack& track = *m_tracks[staff];
    channelState = {};
    if (!track.GetName().empty())
        WriteText(0, 3, track.GetName());
    m_song.GetNamedSysExList().WriteBatchesForDevice(*this, track.GetMidiDeviceName());

    const int channel = ChooseChannel(track);
    if (ChoosesSound(track)) {
        WriteBankAndProgram(0, channel, track.GetBankSelectMethod().value_or(BankByBoth),
                            track.GetBank() + 1, track.GetBank(), track.GetProgram());
        channelState.bank = track.GetBank();
        channelState.program = track.GetProgram();
    }

    // What the file says in events.
    const CScratchEdit edit(m_song, "Internal WriteTrack");
    AddLyricEvents(edit.GetUndoManager(), track);
    if (HasKeysOfItsOwn(track))
        AddKeyEvents(edit.GetUndoManager(), track);
    PrepareSoundChangesForExport(track, edit.GetUndoManager());
    WriteEvents(track, channel);
}

void CSaveMidiFile::WriteEvents(const CTrack& track, int channel)
{
    // Where notes of one pitch overlap, a new attack cuts the earlier one, and only the last release
    // is written: instruments know one note a key.
    std::array<int, 128> ends;
    ends.fill(-1);
    for (CEvent* event = track.GetEventStream()->GetFirst(); event; event = event->GetNext()) {
        const int current = channelState.channel >= 0 ? channelState.channel : channel;
        const int out = current < 16 ? current : channel;
        if (const auto* off = As<CEventNoteOff>(event)) {
            if (off->GetNoteOn() &&
                off->GetTick() < ends[static_cast<std::size_t>(off->GetNoteOn()->GetPitch())])
                continue;
        } else if (const auto* on = As<CEventNoteOn>(event)) {
            int& end = ends[static_cast<std::size_t>(on->GetPitch())];
            if (end >= on->GetTick())
                WriteNoteOff(on->GetTick(), out, on->GetPitch(), AbruptRelease);
            end = std::max(end, on->GetEndTime());
        }
        event->WriteToMidiFile(*this, out);
    }
}

void CSaveMidiFile::WriteTimeSignature(const CConductorMeasure& measure)
{
    const CMeterDef& meter = measure.GetMeter();
    std::uint8_t power = 0;
    while (power < 7 && 1 << power < meter.denominator)
        ++power;
    const std::uint8_t data[] = { static_cast<std::uint8_t>(meter.GetNumeratorSum()), power, 24,
                                  8 };
    WriteMetaEvent(measure.GetStartTick(), 0x58, data, sizeof data);
}

void CSaveMidiFile::WriteConductor()
{
    CConductor& conductor = *m_song.GetConductor();
    const CScratchEdit edit(m_song, "Internal WriteTrack");
    AddKeyEvents(edit.GetUndoManager(), conductor);
    channelState = {};

    if (!m_song.GetText(SongText::Title).empty())
        WriteText(0, 3, m_song.GetText(SongText::Title));
    if (!m_song.GetText(SongText::Copyright).empty())
        WriteText(0, 2, m_song.GetText(SongText::Copyright));
    CEvent* event = conductor.GetEventStream()->GetFirst();
    const auto writeEventsBefore = [&](int tick) {
        for (; event && event->GetTick() < tick; event = event->GetNext())
            event->WriteToMidiFile(*this, 0);
    };
    const CMeterDef* last = nullptr;
    for (int i = 0; i < conductor.GetMeasureCount(); ++i) {
        const CConductorMeasure& measure = *conductor.GetConductorMeasure(i);
        if (!last || !(measure.GetMeter() == *last)) {
            writeEventsBefore(measure.GetStartTick());
            WriteTimeSignature(measure);
        }
        last = &measure.GetMeter();
    }
    writeEventsBefore(CConductor::SongEndTick);
}

}

std::vector<std::uint8_t> SaveSongAsMidiFile(CSong& song, bool& tooManyTracks)
{
    CSaveMidiFile file(song, song.importedUtf8);
    std::vector<std::uint8_t> bytes = file.Save();
    tooManyTracks = file.HasRunOutOfChannels();
    // Texts in the code page that all look like UTF-8 would be read as others.
    if (!song.importedUtf8 && (file.WritesUtf8() || HasUtf8Texts(ReadMidiTracks(bytes))))
        return CSaveMidiFile(song, true).Save();
    return bytes;
}

}
