#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace NE {

// Reads and writes the bytes of Standard MIDI Files; it knows nothing of songs. To get whole files
// as lists of events, use MidiTracks.h, which is built on this class.
//
// To read, derive from it, supply ReadByte and override the callbacks of what you want to hear of; to
// write, supply PutChar, PatchByte and WriteTrack. Times are in ticks, 480 to the quarter note,
// whatever the file has. Every failure is a CNotationException, and the last warning tells what is
// wrong.
class CMidiFile
{
public:
    using Data = std::vector<std::uint8_t>;

    virtual ~CMidiFile() = default;

    void ReadHeader();
    // Reads the next track; false when there is none. Chunks of other kinds are passed over.
    bool ReadTrack();

    void WriteFile(int format, int trackCount, int division);

    void WriteNoteOn(int tick, int channel, int key, int velocity);
    void WriteNoteOff(int tick, int channel, int key, int velocity);
    void WriteController(int tick, int channel, int controller, int value);
    void WriteControllerPair(int tick, int channel, int first, int second, int firstValue,
                             int secondValue);
    void WriteProgramChange(int tick, int channel, int program);
    void WritePitchBend(int tick, int channel, int low, int high);
    // How a device wants its banks chosen.
    enum BankSelect { BankByBoth, BankByController0, BankByController32, BankByPatch, BankNone };
    void WriteBankAndProgram(int tick, int channel, int method, int previousBank, int bank,
                             int program);
    // The status has the channel; programs and channel pressure have no second byte.
    void WriteChannelMessage(int tick, int status, int data1, int data2);
    void WriteMetaEvent(int tick, int type, const void* data, std::size_t length);
    void WriteText(int tick, int type, const std::string& text);
    // A text with the bytes that it had in the file it came from.
    void WriteKeptText(int tick, int type, const std::string& bytes);
    void WriteTempo(int tick, int microsecondsPerQuarter);
    void WriteKeySignature(int tick, int accidentalCount, int keyKind, bool minor = false);
    // The message begins with F0 and ends with F7.
    void WriteSysEx(int tick, const Data& message);

    // The channel and sound that the sound changes written so far have set for the events after
    // them. The exporter resets this for each track.
    struct ChannelState
    {
        int channel = -1; // -1: the track's own
        int bank = -1;
        int program = -1;
        int keySwitch = -1; // to be struck before the next note
    };
    ChannelState channelState;

protected:
    // The next byte, or -1 at the end of the data.
    virtual int ReadByte();

    virtual void OnHeader(int format, int trackCount, int ticksPerQuarter) {}
    virtual void OnHeaderSMPTE(int format, int trackCount, int framesPerSecond, int ticksPerFrame)
    {
    }
    virtual void OnTrackStart() {}
    virtual void OnTrackEnd() {}
    // Tells the seven kinds of channel messages apart and calls the one that fits.
    virtual void OnChannelMessage(int status, int data1, int data2);
    virtual void OnNoteOn(int channel, int key, int velocity) {}
    virtual void OnNoteOff(int channel, int key, int velocity) {}
    virtual void OnKeyPressure(int channel, int key, int pressure) {}
    virtual void OnController(int channel, int controller, int value) {}
    virtual void OnPitchBend(int channel, int low, int high) {}
    virtual void OnProgramChange(int channel, int program) {}
    virtual void OnChannelPressure(int channel, int pressure) {}
    virtual void OnSysEx(const Data& message) {} // begins with F0
    // Tells the kinds of meta events apart and calls the one that fits.
    virtual void OnMetaEvent(int type, const Data& data);
    // Set `handled` to have the event passed on to OnOtherMetaEvent, together with `conductor`.
    virtual void OnSequencerSpecific(const Data& data, bool& handled, bool& conductor) {}
    virtual void OnSequenceNumber(int number) {}
    virtual void OnText(int type, const std::string& bytes) {} // in the file's own encoding
    virtual void OnEndOfTrack() {}
    // The denominator is a power of two: 3 stands for eighths.
    virtual void OnTimeSignature(int numerator, int denominatorPower, int clocksPerClick,
                                 int notated32ndsPerQuarter)
    {
    }
    virtual void OnTempo(int microsecondsPerQuarter) {}
    virtual void OnKeySignature(int accidentals, bool minor) {} // flats are negative
    virtual void OnArbitrary(const Data& data) {}
    virtual void OnOtherMetaEvent(int type, const Data& data, bool conductor) {}

    virtual void WriteTrack(int index);
    virtual void PutChar(std::uint8_t byte);
    // Replaces a byte already written, counted from the first.
    virtual void PatchByte(std::size_t position, std::uint8_t byte) {}

    // The time of the event being reported.
    int GetCurrentTime() const { return m_currentTime; }

    int m_division = 480; // of the file being read; the header callback may replace it
    // A SysEx packet that does not end in F7 waits for the packets that complete it, and a file without
    // them is refused. Otherwise each packet is reported at once. No command uses this.
    bool m_joinsSysExPackets = false;
    // Otherwise texts are written in the code page of the user's language. The first one that it lacks
    // sets this, and the file has to be written once more.
    bool m_writesUtf8 = false;

private:
    std::uint8_t ReadCountedByte();
    int Read16();
    std::uint32_t Read32();
    std::uint32_t ReadVarLen();
    bool ReadChunkId(std::string& id);
    bool SkipChunk(bool inWrapper = false);
    void ReadData(std::uint32_t length);
    void Advance(std::uint32_t delta);
    void ReadTrackEvents();
    void ReadChannelMessage(int status, std::uint8_t first);

    void WriteByte(std::uint8_t byte);
    void WriteChunkId(const char* id);
    void Write16(int value);
    void Write32(std::uint32_t value);
    void WriteVarLen(std::uint32_t value);
    void WriteDelta(int tick);
    void WriteTrackChunk(int index);

    std::int64_t m_chunkLeft = 0;
    std::int64_t m_fileTime = 0; // in the file's own ticks
    int m_currentTime = 0;
    Data m_message;
    std::size_t m_written = 0;
    int m_lastTick = 0;
};

// Keeps the number and text as the last warning and throws.
[[noreturn]] void RaiseMidiFileError(int number, const std::string& text);

}
