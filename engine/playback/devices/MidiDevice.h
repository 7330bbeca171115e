#pragma once
#include "engine/playback/devices/MidiBank.h"
#include "platform/core/PriorityMutex.h"
#include "platform/midi/MidiPorts.h"

#include <array>
#include <atomic>
#include <mutex>
#include <optional>
#include <vector>

namespace NE {
class CMidiDeviceConnection;
class CTrack;

// One instrument of the user: what it is called, how it wants banks chosen, which sounds it has, which
// channels are for drums. While music plays, it also remembers what was sent to it, and lends its
// channels to tracks that have none of their own.
//
// The description belongs to the user-interface thread. Channels may be lent, and sounding notes
// noted and ended, on any thread.
class CMidiDevice : public CMidiConfigNode
{
    OBJECT_CLASS(CMidiDevice)

public:
    static constexpr int Channels = 16;
    using ChannelFlags = std::array<bool, Channels>;

    struct SysExSettings
    {
        bool receive = false;
        bool send = false;
        std::uint16_t bufferCount = 32;
        std::uint16_t bufferSize = 1024;
        std::uint16_t delay = 60; // milliseconds between buffers
    };
    // What the user sets in the device's dialog.
    struct Settings
    {
        bool hasInput = false;
        bool hasOutput = false;
        bool external = true; // behind a MIDI port; else a synthesizer in this computer
        bool echo = true;     // what comes in sounds on the play-along output
        int bankSelect = 0;   // CMidiFile::BankSelect
        int anticipation = 0; // milliseconds that playback is ahead for it
        SysExSettings sysEx = {};
    };

    CMidiDevice(); // for the archive
    CMidiDevice(CMidiConfigNode* list, std::string name, const Settings& settings);
    ~CMidiDevice() override;
    void Serialize(CArchive& archive) override;

    const std::string& GetName() const { return m_name; }
    void SetName(std::string name);
    const Settings& GetSettings() const { return m_settings; }
    void SetSettings(const Settings& settings);
    int GetBankSelectMethod() const { return m_settings.bankSelect; }
    int GetPlaybackAnticipation() const { return m_settings.anticipation; }
    static const char* GetBankSelectName(int method);

    // ---- Sounds: the first bank is the default --------------------------------------------------
    CListMidiBank& GetBanks() const { return *m_banks; }
    CMidiBank* AddBank(int value, std::string name);
    CMidiBank* GetDefaultBank() const { return m_banks->First(); }
    void MakeDefaultBank(CMidiBank* bank);
    int GetFirstBankValue() const;
    CMidiBank* FindBank(int value) const;
    CMidiBank* FindBankByName(std::string_view beginning) const;
    const CMidiProgram* FindProgram(int bank, int program) const;
    CMidiBank* EnsureGeneralMidiBank();

    // ---- Drums ----------------------------------------------------------------------------------
    const ChannelFlags& GetDrumChannels() const { return m_drumChannels; }
    void SetDrumChannels(const ChannelFlags& channels);
    std::string FormatDrumChannels() const;        // "1,10"
    bool ParseDrumChannels(std::string_view text); // false: a number that is no channel
    // The preferred channel if it is one for drums (or not), else the first that is.
    int GetDrumChannel(int preferred) const { return FindChannel(preferred, true); }
    int GetNonDrumChannel(int preferred) const { return FindChannel(preferred, false); }

    // ---- Channels for tracks without one --------------------------------------------------------
    enum ChannelState : int { FreeChannel = 0, ReservedChannel = 2, LentChannel = 3 };
    CMidiDeviceConnection* GetConnection() const { return m_connection; }
    void SetChannelConnection(CMidiDeviceConnection* connection);
    void ResetChannelAllocation(bool keepReserved = false);
    // The lowest free channel that the connection allows, for drums or not; or the highest.
    std::optional<int> FindFreeChannel(bool drums, bool fromLast = false) const;
    // Lends the lowest free channel to the track, and returns the channel.
    std::optional<int> AllocateChannel(const CTrack* track, bool drums);
    void SetChannelOwner(const CTrack* track, int channel, ChannelState state);
    void ReleaseChannel(int channel) { SetChannelOwner(nullptr, channel, FreeChannel); }
    // No command uses this.
    const CTrack* GetChannelOwner(int channel) const; // only of lent ones
    // Counts the notes that sound for a track. A lent channel whose last note ends one time too often
    // is free again. No command uses this: a track keeps its channel while the song plays.
    void AddChannelNotes(int channel, int change);
    int GetValidChannel(int channel) const; // or the first that the connection allows

    // ---- What goes out to it --------------------------------------------------------------------
    MidiHandle GetOutput() const { return m_output; }
    void SetOutput(MidiHandle output) { m_output = output; }
    // Returns the messages that choose the sound on this instrument.
    std::vector<std::uint32_t> MakeSoundMessages(int channel, std::optional<int> bank,
                                                 int program) const;
    // The bank only when it is not the channel's present one.
    void SendBankSelectAndProgram(int channel, int bank, int program, MidiHandle output);
    void ResetLastBanks() { m_lastBanks.fill(-1); }
    // Records that a note of the song has begun or ended. Tracks that share a channel are told apart by their
    // numbers. Returns false when nothing changes: the note sounds already, or has been ended before.
    static constexpr int NoTrack = -1;
    bool NoteSounding(int pitch, int channel, bool on, int track = NoTrack);
    // Ends the sounding notes of one track, or of all.
    void SendNoteOffs(std::optional<int> track = {});
    void ResetAllControllers(); // ends notes, resets controllers
    void ResetDevice(bool keepVolume);
    void SendController(int controller, int value, int channel);
    // Controllers are remembered for each channel, so that a track can take them along to another.
    // No command uses this: a track keeps its channel while the song plays.
    void SetControllerValue(int controller, int value, int channel);
    void ResetControllers(std::optional<int> channel = {}, bool sendResets = false);
    // No command uses these two.
    void CopyChannelControllers(int from, int to);
    void ResendChannelControllers(int channel);

    void GetOwned(Nodes& owned) const override { owned.push_back(m_banks.get()); }
    void ForgetOwned() override { m_banks.release(); }

private:
    int FindChannel(int preferred, bool drums) const;
    void Send(int status, int channel, int data1, int data2 = 0);
    void CheckSysEx();
    int& Controller(std::size_t index, int channel)
    {
        return m_controllers[index * Channels + channel];
    }

    struct Lending
    {
        ChannelState state = FreeChannel;
        const CTrack* owner = nullptr;
        int notes = 0;
    };
    struct SoundingNote
    {
        int pitch, channel, track;

        bool operator==(const SoundingNote&) const = default;
    };

    std::string m_name;
    Settings m_settings;
    std::unique_ptr<CListMidiBank> m_banks;
    ChannelFlags m_drumChannels{};
    // Leads to the device in the current configuration.
    CMidiDeviceConnection* m_connection = nullptr;
    std::array<std::int32_t, Channels> m_lastBanks;
    std::atomic<MidiHandle> m_output = NoMidiHandle;
    CPriorityMutex m_soundingLock;
    std::vector<SoundingNote> m_sounding;
    std::vector<int> m_controllers;      // by row of the controller table, and channel
    mutable std::recursive_mutex m_lock; // of the lending table
    std::array<Lending, Channels> m_lending;
};

class CListMidiDevice : public CMidiNodeList<CMidiDevice>
{
    OBJECT_CLASS(CListMidiDevice)
    using CMidiNodeList::CMidiNodeList;
};
}
