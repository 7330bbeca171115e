#include "engine/transcribe/MidiTracks.h"

#include "engine/model/events/MidiFile.h"
#include "platform/core/Encoding.h"

#include <algorithm>
#include <utility>

namespace NE {

namespace {

std::size_t GetShortestData(int metaType)
{
    switch (metaType) {
    case MidiEvent::Tempo: return 3;
    case MidiEvent::TimeSignature: return 4;
    case MidiEvent::KeySignature: return 2;
    default: return 0;
    }
}

class CTrackReader : public CMidiFile
{
public:
    explicit CTrackReader(const Data& file) : m_file(file) {}

    MidiTracks Read()
    {
        ReadHeader();
        while (ReadTrack()) {
        }
        return std::move(m_result);
    }

protected:
    int ReadByte() override { return m_position < m_file.size() ? m_file[m_position++] : -1; }
    void OnHeader(int format, int, int) override { m_result.oneTrackForAll = format == 0; }
    // Time code tells real time, not beats: its ticks are taken as 480 to the quarter note.
    void OnHeaderSMPTE(int format, int, int, int) override { OnHeader(format, 0, 0); }
    void OnTrackStart() override { m_result.tracks.emplace_back(); }

    void OnChannelMessage(int status, int data1, int data2) override
    {
        Add(status, data1, data2, {});
    }
    void OnSysEx(const Data& message) override { Add(MidiEvent::SysEx, 0, 0, message); }
    void OnMetaEvent(int type, const Data& data) override
    {
        constexpr int endOfTrack = 0x2F;
        if (type != endOfTrack && data.size() >= GetShortestData(type))
            Add(MidiEvent::Meta, type, 0, data);
    }

private:
    void Add(int status, int data1, int data2, const Data& data)
    {
        const auto byte = [](int value) { return static_cast<std::uint8_t>(value); };
        m_result.tracks.back().push_back(
            { GetCurrentTime(), byte(status), byte(data1), byte(data2), data });
    }

    const Data& m_file;
    std::size_t m_position = 0;
    MidiTracks m_result;
};

class CTrackWriter : public CMidiFile
{
public:
    explicit CTrackWriter(const std::vector<MidiTrack>& tracks) : m_tracks(tracks) {}

    Data Write()
    {
        constexpr int severalTracks = 1;
        WriteFile(severalTracks, static_cast<int>(m_tracks.size()), 480);
        return std::move(m_bytes);
    }

protected:
    void PutChar(std::uint8_t byte) override { m_bytes.push_back(byte); }
    void PatchByte(std::size_t position, std::uint8_t byte) override { m_bytes[position] = byte; }
    void WriteTrack(int index) override
    {
        for (const MidiEvent& event : m_tracks[static_cast<std::size_t>(index)]) {
            if (event.IsChannelMessage())
                WriteChannelMessage(event.tick, event.status, event.data1, event.data2);
            else if (event.status == MidiEvent::SysEx)
                WriteSysEx(event.tick, event.data);
            else
                WriteMetaEvent(event.tick, event.data1, event.data.data(), event.data.size());
        }
    }

private:
    const std::vector<MidiTrack>& m_tracks;
    Data m_bytes;
};

MidiEvent ChannelMessage(int tick, int status, int channel, int data1, int data2)
{
    return { tick,
             static_cast<std::uint8_t>(status | (channel & 0x0F)),
             static_cast<std::uint8_t>(data1),
             static_cast<std::uint8_t>(data2),
             {} };
}

MidiEvent MetaEvent(int tick, int type, std::initializer_list<int> bytes)
{
    return { tick, MidiEvent::Meta, static_cast<std::uint8_t>(type), 0,
             MidiEvent::Data(bytes.begin(), bytes.end()) };
}

}

MidiTracks ReadMidiTracks(const std::vector<std::uint8_t>& file)
{
    return CTrackReader(file).Read();
}

bool HasUtf8Texts(const MidiTracks& file)
{
    std::string texts;
    for (const MidiTrack& track : file.tracks) {
        for (const MidiEvent& event : track) {
            if (event.status == MidiEvent::Meta && event.data1 >= MidiEvent::Text &&
                event.data1 <= MidiEvent::Marker)
                texts += event.GetText() + '\n';
        }
    }
    return IsUtf8(texts) && CharacterCount(texts) < texts.size();
}

std::vector<std::uint8_t> WriteMidiTracks(std::vector<MidiTrack> tracks)
{
    for (MidiTrack& track : tracks)
        std::stable_sort(track.begin(), track.end(),
                         [](const MidiEvent& a, const MidiEvent& b) { return a.tick < b.tick; });
    return CTrackWriter(tracks).Write();
}

MidiEvent MidiNoteOn(int tick, int channel, int key, int velocity)
{
    return ChannelMessage(tick, MidiEvent::NoteOn, channel, key, velocity);
}

MidiEvent MidiNoteOff(int tick, int channel, int key)
{
    return ChannelMessage(tick, MidiEvent::NoteOff, channel, key, 64);
}

MidiEvent MidiProgram(int tick, int channel, int program)
{
    return ChannelMessage(tick, MidiEvent::Program, channel, program, 0);
}

MidiEvent MidiText(int tick, int metaType, const std::string& bytes)
{
    MidiEvent event = MetaEvent(tick, metaType, {});
    event.data.assign(bytes.begin(), bytes.end());
    return event;
}

MidiEvent MidiTempo(int tick, int microsecondsPerQuarter)
{
    return MetaEvent(tick, MidiEvent::Tempo,
                     { microsecondsPerQuarter >> 16 & 0xFF, microsecondsPerQuarter >> 8 & 0xFF,
                       microsecondsPerQuarter & 0xFF });
}

MidiEvent MidiTimeSignature(int tick, int numerator, int denominator)
{
    int power = 0;
    while (1 << power < denominator)
        ++power;
    return MetaEvent(tick, MidiEvent::TimeSignature, { numerator, power, 24, 8 });
}

MidiEvent MidiKeySignature(int tick, int fifths)
{
    return MetaEvent(tick, MidiEvent::KeySignature, { fifths & 0xFF, 0 });
}

}
