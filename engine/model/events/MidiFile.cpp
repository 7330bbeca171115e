#include "engine/model/events/MidiFile.h"

#include "engine/model/values/Error.h"
#include "platform/core/Encoding.h"

#include <algorithm>
#include <cstdio>

namespace NE {

namespace {

constexpr int Flats = 4; // the kind of a key signature with flats

// Later events than this would need a song of hundreds of thousands of measures.
constexpr std::int64_t LatestTick = 1 << 30;

constexpr std::size_t LongestData = 2147483646;

bool HasTwoDataBytes(int status)
{
    const int kind = status >> 4;
    return kind != 0xC && kind != 0xD;
}

}

void RaiseMidiFileError(int number, const std::string& text) { ThrowNotationWarning(number, text); }

int CMidiFile::ReadByte() { RaiseMidiFileError(914, "internal error reading MIDI file"); }

void CMidiFile::WriteTrack(int)
{
    RaiseMidiFileError(913, "Internal error: WriteTrack called without overriding WriteTrack()");
}

void CMidiFile::PutChar(std::uint8_t)
{
    RaiseMidiFileError(912, "Internal error: PutChar called without overriding WriteTrack()");
}

std::uint8_t CMidiFile::ReadCountedByte()
{
    const int byte = ReadByte();
    if (byte < 0)
        RaiseMidiFileError(902, "Normal end of MIDI file not found");
    if (--m_chunkLeft < 0)
        RaiseMidiFileError(903, "Bad track data in MIDI file");
    return static_cast<std::uint8_t>(byte);
}

int CMidiFile::Read16()
{
    const int high = ReadCountedByte();
    return high << 8 | ReadCountedByte();
}

std::uint32_t CMidiFile::Read32()
{
    const auto high = static_cast<std::uint32_t>(Read16());
    return high << 16 | static_cast<std::uint32_t>(Read16());
}

std::uint32_t CMidiFile::ReadVarLen()
{
    std::uint32_t value = 0;
    std::uint8_t byte;
    do {
        byte = ReadCountedByte();
        value = value << 7 | (byte & 0x7F);
    } while (byte & 0x80);
    return value;
}

bool CMidiFile::ReadChunkId(std::string& id)
{
    id.clear();
    while (id.size() < 4) {
        const int byte = ReadByte();
        if (byte < 0)
            return false;
        id += static_cast<char>(byte);
    }
    return true;
}

void CMidiFile::ReadHeader()
{
    std::string id;
    if (!ReadChunkId(id))
        RaiseMidiFileError(904, "Normal beginning of MIDI file not found");
    if (id == "RIFF") {
        // The sizes of the wrapper are not needed: the chunks inside have their own.
        m_chunkLeft = 4;
        Read32();
        if (!ReadChunkId(id) || id != "RMID")
            RaiseMidiFileError(905, "Normal beginning of MIDI file not found");
        // Titles and authors may stand before the music, in a chunk of their own.
        while (!ReadChunkId(id) || id != "data") {
            if (id.size() < 4 || !SkipChunk(true))
                RaiseMidiFileError(906, "Invalid RIFF-MIDI file header: missing 'data' chunk id");
        }
        m_chunkLeft = 4;
        Read32();
        if (!ReadChunkId(id) || id != "MThd")
            RaiseMidiFileError(907, "Invalid RIFF MIDI file header: missing MThd chunk id");
    }
    while (id != "MThd") {
        if (!ReadChunkId(id))
            RaiseMidiFileError(908, "Invalid MIDI file header: missing MThd chunk id");
    }

    m_chunkLeft = 4;
    m_chunkLeft = Read32();
    const int format = Read16();
    const int trackCount = Read16();
    const int division = Read16();
    if (division & 0x8000) {
        OnHeaderSMPTE(format, trackCount, 256 - (division >> 8), division & 0xFF);
    } else {
        // A file without a division cannot tell how long anything lasts: take the usual one.
        m_division = division ? division : 480;
        OnHeader(format, trackCount, m_division);
    }
    while (m_chunkLeft > 0)
        ReadCountedByte();
}

bool CMidiFile::ReadTrack()
{
    std::string id;
    while (ReadChunkId(id)) {
        if (id == "MTrk") {
            m_chunkLeft = 4;
            m_chunkLeft = Read32();
            m_fileTime = 0;
            m_currentTime = 0;
            OnTrackStart();
            ReadTrackEvents();
            OnTrackEnd();
            return true;
        }
        if (!SkipChunk())
            break;
    }
    return false;
}

// Passes over a chunk whose name has been read. What follows the last track may be no chunk at all:
// then the data simply ends. In a RIFF wrapper lengths are the other way round, and chunks begin at
// even places.
bool CMidiFile::SkipChunk(bool inWrapper)
{
    std::int64_t length = 0;
    for (int i = 0; i < 4; ++i) {
        const int byte = ReadByte();
        if (byte < 0)
            return false;
        length |= static_cast<std::int64_t>(byte) << (inWrapper ? 8 * i : 24 - 8 * i);
    }
    if (inWrapper)
        length += length % 2;
    for (; length > 0; --length) {
        if (ReadByte() < 0)
            return false;
    }
    return true;
}

void CMidiFile::Advance(std::uint32_t delta)
{
    m_fileTime += delta;
    const std::int64_t time = m_fileTime * 480 / std::max(m_division, 1);
    if (time > LatestTick)
        RaiseMidiFileError(903, "Bad track data in MIDI file");
    m_currentTime = static_cast<int>(time);
}

void CMidiFile::ReadTrackEvents()
{
    int running = 0;
    bool sysExPending = false;
    while (m_chunkLeft > 0) {
        std::uint32_t delta;
        try {
            delta = ReadVarLen();
        } catch (const CNotationException&) {
            // Some programs leave a few stray bytes behind the last event.
            if (m_chunkLeft <= 4)
                return;
            throw;
        }
        Advance(delta);

        const std::uint8_t first = ReadCountedByte();
        if (sysExPending && first != 0xF7)
            RaiseMidiFileError(909, "MIDI file missing continuation of SysEx data");
        if (first < 0x80 && running == 0)
            RaiseMidiFileError(910, "MIDI file contains unexpected running status");
        const int status = first < 0x80 ? running : first;
        if (status != 0xF0 && status != 0xFF)
            running = status;

        if (status < 0xF0) {
            ReadChannelMessage(status, first);
        } else if (status == 0xF0 || sysExPending) {
            if (!sysExPending)
                m_message.assign(1, 0xF0);
            ReadData(ReadVarLen());
            sysExPending = m_joinsSysExPackets && m_message.back() != 0xF7;
            if (!sysExPending)
                OnSysEx(m_message);
        } else if (status == 0xF7) {
            m_message.clear();
            ReadData(ReadVarLen());
            OnArbitrary(m_message);
        } else if (status == 0xFF) {
            const int type = ReadCountedByte();
            m_message.clear();
            ReadData(ReadVarLen());
            OnMetaEvent(type, m_message);
        } else {
            char text[64];
            std::snprintf(text, sizeof text, "MIDI file contains unexpected byte: 0x%02x", first);
            RaiseMidiFileError(911, text);
        }
    }
}

void CMidiFile::ReadData(std::uint32_t length)
{
    // The length comes from the file: memory is taken only for bytes that are there.
    for (; length > 0; --length)
        m_message.push_back(ReadCountedByte());
}

// The first byte is the status, or under running status already the first data byte.
void CMidiFile::ReadChannelMessage(int status, std::uint8_t first)
{
    const int data1 = first < 0x80 ? first : ReadCountedByte();
    const int data2 = HasTwoDataBytes(status) ? ReadCountedByte() : 0;
    OnChannelMessage(status, data1 & 0x7F, data2 & 0x7F);
}

void CMidiFile::OnChannelMessage(int status, int data1, int data2)
{
    const int channel = status & 0x0F;
    switch (status >> 4) {
    case 0x8: OnNoteOff(channel, data1, data2); break;
    case 0x9: OnNoteOn(channel, data1, data2); break;
    case 0xA: OnKeyPressure(channel, data1, data2); break;
    case 0xB: OnController(channel, data1, data2); break;
    case 0xC: OnProgramChange(channel, data1); break;
    case 0xD: OnChannelPressure(channel, data1); break;
    case 0xE: OnPitchBend(channel, data1, data2); break;
    }
}

void CMidiFile::OnMetaEvent(int type, const Data& data)
{
    // An event too short to say what it must is no event.
    const auto has = [&](std::size_t length) { return data.size() >= length; };
    switch (type) {
    case 0x00:
        if (has(2))
            OnSequenceNumber(data[0] << 8 | data[1]);
        break;
    case 0x01:
    case 0x02:
    case 0x03:
    case 0x04:
    case 0x05:
    case 0x06:
        OnText(type, std::string(data.begin(), std::find(data.begin(), data.end(), 0)));
        break;
    case 0x2F: OnEndOfTrack(); break;
    case 0x51:
        if (has(3))
            OnTempo(data[0] << 16 | data[1] << 8 | data[2]);
        break;
    case 0x58:
        if (has(4))
            OnTimeSignature(data[0], data[1], data[2], data[3]);
        break;
    case 0x59:
        if (has(2))
            OnKeySignature(static_cast<std::int8_t>(data[0]), data[1] != 0);
        break;
    case 0x7F: {
        bool handled = false;
        bool conductor = false;
        OnSequencerSpecific(data, handled, conductor);
        if (handled)
            OnOtherMetaEvent(type, data, conductor);
        break;
    }
    default: OnOtherMetaEvent(type, data, false); break;
    }
}

void CMidiFile::WriteByte(std::uint8_t byte)
{
    PutChar(byte);
    ++m_written;
}

void CMidiFile::WriteChunkId(const char* id)
{
    for (; *id; ++id)
        WriteByte(static_cast<std::uint8_t>(*id));
}

void CMidiFile::Write16(int value)
{
    WriteByte(static_cast<std::uint8_t>(value >> 8));
    WriteByte(static_cast<std::uint8_t>(value));
}

void CMidiFile::Write32(std::uint32_t value)
{
    Write16(static_cast<int>(value >> 16));
    Write16(static_cast<int>(value & 0xFFFF));
}

void CMidiFile::WriteVarLen(std::uint32_t value)
{
    for (int shift = 28; shift > 0; shift -= 7) {
        if (value >> shift)
            WriteByte(static_cast<std::uint8_t>((value >> shift & 0x7F) | 0x80));
    }
    WriteByte(value & 0x7F);
}

void CMidiFile::WriteFile(int format, int trackCount, int division)
{
    m_written = 0;
    WriteChunkId("MThd");
    Write32(6);
    Write16(format);
    Write16(trackCount);
    Write16(division);
    for (int i = 0; i < trackCount; ++i)
        WriteTrackChunk(i);
}

void CMidiFile::WriteTrackChunk(int index)
{
    WriteChunkId("MTrk");
    const std::size_t lengthPosition = m_written;
    Write32(0);
    m_lastTick = 0;
    WriteTrack(index);
    WriteMetaEvent(m_lastTick, 0x2F, nullptr, 0);

    const std::size_t length = m_written - lengthPosition - 4;
    for (std::size_t i = 0; i < 4; ++i)
        PatchByte(lengthPosition + i, static_cast<std::uint8_t>(length >> (24 - 8 * i)));
}

void CMidiFile::WriteDelta(int tick)
{
    // Time never runs back in a track: an event out of order sounds with the one before it.
    tick = std::max(tick, m_lastTick);
    WriteVarLen(static_cast<std::uint32_t>(tick - m_lastTick));
    m_lastTick = tick;
}

void CMidiFile::WriteChannelMessage(int tick, int status, int data1, int data2)
{
    WriteDelta(tick);
    WriteByte(static_cast<std::uint8_t>(status));
    WriteByte(data1 & 0x7F);
    if (HasTwoDataBytes(status))
        WriteByte(data2 & 0x7F);
}

void CMidiFile::WriteNoteOn(int tick, int channel, int key, int velocity)
{
    WriteChannelMessage(tick, 0x90 | (channel & 0x0F), key, velocity);
}

void CMidiFile::WriteNoteOff(int tick, int channel, int key, int velocity)
{
    WriteChannelMessage(tick, 0x80 | (channel & 0x0F), key, velocity);
}

void CMidiFile::WriteController(int tick, int channel, int controller, int value)
{
    WriteChannelMessage(tick, 0xB0 | (channel & 0x0F), controller, value);
}

void CMidiFile::WriteControllerPair(int tick, int channel, int first, int second, int firstValue,
                                    int secondValue)
{
    WriteController(tick, channel, first, firstValue);
    WriteController(tick, channel, second, secondValue);
}

void CMidiFile::WriteProgramChange(int tick, int channel, int program)
{
    WriteChannelMessage(tick, 0xC0 | (channel & 0x0F), program, 0);
}

void CMidiFile::WritePitchBend(int tick, int channel, int low, int high)
{
    WriteChannelMessage(tick, 0xE0 | (channel & 0x0F), low, high);
}

void CMidiFile::WriteBankAndProgram(int tick, int channel, int method, int previousBank, int bank,
                                    int program)
{
    if ((bank & 0xFFFF) != (previousBank & 0xFFFF)) {
        const int patch = bank & 0xFF;
        switch (method) {
        case BankByBoth:
            if (bank)
                WriteControllerPair(tick, channel, 0, 32, bank / 128, bank % 128);
            else
                WriteController(tick, channel, 0, 0);
            break;
        case BankByController0: WriteController(tick, channel, 0, bank % 128); break;
        case BankByController32: WriteController(tick, channel, 32, bank % 128); break;
        case BankByPatch:
            WriteProgramChange(tick, channel, patch >= 100 && patch <= 127 ? patch : 100);
            break;
        }
    }
    WriteProgramChange(tick, channel, program);
}

void CMidiFile::WriteMetaEvent(int tick, int type, const void* data, std::size_t length)
{
    if (length > LongestData)
        RaiseMidiFileError(918, "internal error reading MIDI file");
    WriteDelta(tick);
    WriteByte(0xFF);
    WriteByte(static_cast<std::uint8_t>(type));
    WriteVarLen(static_cast<std::uint32_t>(length));
    const auto* bytes = static_cast<const std::uint8_t*>(data);
    for (std::size_t i = 0; i < length; ++i)
        WriteByte(bytes[i]);
}

void CMidiFile::WriteText(int tick, int type, const std::string& text)
{
    const auto encoded = m_writesUtf8 ? std::nullopt : ToMidiBytes(text);
    m_writesUtf8 = !encoded;
    const std::string& bytes = encoded ? *encoded : text;
    WriteMetaEvent(tick, type, bytes.data(), bytes.size());
}

void CMidiFile::WriteKeptText(int tick, int type, const std::string& bytes)
{
    const std::string text = m_writesUtf8 ? FromMidiBytes(bytes, IsUtf8(bytes)) : bytes;
    WriteMetaEvent(tick, type, text.data(), text.size());
}

void CMidiFile::WriteTempo(int tick, int microsecondsPerQuarter)
{
    const int tempo = std::clamp(microsecondsPerQuarter, 1, 0xFFFFFF);
    const std::uint8_t data[] = { static_cast<std::uint8_t>(tempo >> 16),
                                  static_cast<std::uint8_t>(tempo >> 8),
                                  static_cast<std::uint8_t>(tempo) };
    WriteMetaEvent(tick, 0x51, data, sizeof data);
}

void CMidiFile::WriteKeySignature(int tick, int accidentalCount, int keyKind, bool minor)
{
    const int count = keyKind == Flats ? -accidentalCount : accidentalCount;
    const std::uint8_t data[] = { static_cast<std::uint8_t>(count), minor };
    WriteMetaEvent(tick, 0x59, data, sizeof data);
}

void CMidiFile::WriteSysEx(int tick, const Data& message)
{
    if (message.empty())
        return;
    if (message.size() > LongestData)
        RaiseMidiFileError(918, "internal error reading MIDI file");
    WriteDelta(tick);
    WriteByte(0xF0);
    WriteVarLen(static_cast<std::uint32_t>(message.size() - 1));
    for (std::size_t i = 1; i < message.size(); ++i)
        WriteByte(message[i]);
}

}
