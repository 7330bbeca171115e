#include "engine/model/Song.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/playback/MidiSystem.h"
#include "engine/playback/devices/MidiDeviceConfigManager.h"
#include "engine/transcribe/ImportMidi.h"
#include "engine/transcribe/RhythmStyle.h"
#include "engine/transcribe/TrackSplits.h"
#include "platform/core/File.h"
#include "tests/TemporaryPath.h"
#include "tests/engine/MusicText.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <functional>
#include <map>

using namespace NE;

namespace {

// Ports that write down what is sent to them. They are gone after the test.
class CTestPorts
{
public:
    ~CTestPorts()
    {
        for (const auto& [name, text] : sent)
            RemoveMidiPort(name);
    }
    void Add(const std::string& name, bool synthesizer)
    {
        sent[name];
        AddMidiOutput({ name, synthesizer },
                      [this, name] { return std::make_unique<Output>(sent[name]); });
    }
    void Remove(const std::string& name)
    {
        RemoveMidiPort(name);
        sent.erase(name);
    }

    std::map<std::string, std::string> sent;

private:
    struct Output : CMidiOutput
    {
        explicit Output(std::string& text) : text(text) {}
        void Send(std::uint32_t message) override
        {
            char word[16];
            std::snprintf(word, sizeof word, "%X,%i,%i ", message & 0xFF, message >> 8 & 0xFF,
                          message >> 16);
            text += word;
        }
        void SendSysEx(const std::uint8_t*, std::size_t) override {}
        void Silence() override {}

        std::string& text;
    };
};

const std::string File = TemporaryPath("MidiDevicesTest.cfg");

}

TEST(MidiDevices, AreFoundAndPlayed)
{
    CTestPorts ports;
    ports.Add("Keyboard", false);
    ports.Add("Synth [A]", true);
    ports.Add("Tiny", true); // too short a name
    auto midi = CMidiDeviceConfigManager::Create();
    midi->SelectConfigAtStartUp("Default Configuration");
    CMidiDeviceConfig* config = midi->GetCurrentConfig();
    ASSERT_TRUE(config);
    EXPECT_EQ(midi->GetDevices().Size(), 2u);
    EXPECT_EQ(config->GetDefaultOutputDevice(), nullptr); // nothing is open yet

    config->OpenPorts();
    CMidiDevice* synth = config->GetDefaultOutputDevice();
    ASSERT_TRUE(synth);
    EXPECT_EQ(synth->GetName(), "Synth (A)");
    EXPECT_EQ(synth->FormatDrumChannels(), "10");
    ASSERT_TRUE(synth->FindProgram(0, 40));
    EXPECT_EQ(synth->FindProgram(0, 40)->GetName(), "Violin");
    EXPECT_EQ(synth->FindProgram(0, 0)->FindDrumNote(38)->name, "Acoustic Snare");
    EXPECT_EQ(synth->FindProgram(0, 0)->FindDrumNote(38, false), nullptr);
}

TEST(MidiDevices, SendBanksControllersAndNoteOffs)
{
    CTestPorts ports;
    ports.Add("Keyboard", false);
    CMidiDevice device(nullptr, "Piano", {});
    device.SetOutput(OpenMidiOutput("Keyboard"));
    auto sent = [&] { return std::exchange(ports.sent["Keyboard"], {}); };

    device.SendBankSelectAndProgram(2, 200, 5, device.GetOutput());
    EXPECT_EQ(sent(), "B2,0,1 B2,32,72 C2,5,0 ");
    device.SendBankSelectAndProgram(2, 200, 6, device.GetOutput());
    EXPECT_EQ(sent(), "C2,6,0 ");
    device.SendController(7, 100, 0);
    device.SendController(1, 8192, 0);
    EXPECT_EQ(sent(), "B0,7,100 B0,1,64 B0,33,0 ");

    device.SetControllerValue(64, 127, 3);
    device.SetControllerValue(0, 5, 3); // bank selection is no setting to take along
    device.CopyChannelControllers(3, 5);
    device.ResetControllers(3);
    device.ResendChannelControllers(5);
    device.ResendChannelControllers(3);
    EXPECT_EQ(sent(), "B5,10,64 B5,64,127 B3,10,64 ");

    device.NoteSounding(60, 1, true);
    device.NoteSounding(62, 1, true);
    device.NoteSounding(62, 1, false);
    device.SendNoteOffs();
    device.SendNoteOffs();
    EXPECT_EQ(sent(), "81,60,0 ");
    CloseMidiPort(device.GetOutput());
    device.SendController(7, 1, 0);
    EXPECT_EQ(sent(), "");
}

TEST(MidiDevices, LendTheirChannels)
{
    CTestPorts ports;
    ports.Add("Synthesizer", true);
    auto midi = CMidiDeviceConfigManager::Create();
    CMidiDeviceConfig* config = midi->CreateConfig("Home", true, true);
    CMidiDevice* device = midi->GetDevices().First();
    CMidiDevice::ChannelFlags two{};
    two[0] = two[9] = true;
    config->GetConnections().First()->SetChannels(two);

    EXPECT_EQ(device->FindFreeChannel(false), 0);
    device->SetChannelOwner(nullptr, 0, CMidiDevice::LentChannel);
    EXPECT_EQ(device->FindFreeChannel(false), std::nullopt);
    EXPECT_EQ(device->FindFreeChannel(true), 9);
    device->AddChannelNotes(0, 1);
    device->AddChannelNotes(0, -1);
    EXPECT_EQ(device->FindFreeChannel(false), std::nullopt);
    device->AddChannelNotes(0, -1);
    EXPECT_EQ(device->FindFreeChannel(false), 0);
    EXPECT_EQ(device->GetValidChannel(4), 0);
    EXPECT_EQ(device->GetDrumChannel(3), 9);
}

// The first of several on one port comes first in the set-up window.
TEST(MidiDevices, ChangePlacesOnTheirPort)
{
    CTestPorts ports;
    ports.Add("Keyboard", false);
    ports.Add("Synthesizer", true);
    auto midi = CMidiDeviceConfigManager::Create();
    CMidiDeviceConfig* config = midi->CreateConfig("Home", true, true);
    CWindowsMidiPort* port = midi->GetPorts().FindPortByName("Keyboard");
    for (const char* name : { "Organ", "Strings" }) {
        CMidiDevice* device = midi->AddDevice(name); // also known without a port
        config->AddConnection(port, device);
    }
    const auto order = [&] {
        std::string names;
        for (const CMidiDeviceConnection* connection : config->GetConnections()) {
            if (connection->GetPort() == port)
                names += connection->GetDevice()->GetName() + ' ';
        }
        return names;
    };
    CMidiDeviceConnection* organ = config->FindByDevice(midi->FindDevice("Organ"));
    EXPECT_EQ(order(), "Keyboard Organ Strings ");
    EXPECT_TRUE(config->MoveConnection(organ, true));
    EXPECT_EQ(order(), "Organ Keyboard Strings ");
    EXPECT_FALSE(config->MoveConnection(organ, true));
    EXPECT_TRUE(config->MoveConnection(organ, false));
    EXPECT_TRUE(config->MoveConnection(organ, false));
    EXPECT_EQ(order(), "Keyboard Strings Organ ");
    EXPECT_FALSE(config->MoveConnection(organ, false));
}

TEST(MidiDevices, StayChosenWhenOneMoreIsPluggedIn)
{
    CTestPorts ports;
    ports.Add("Keyboard", false);
    ports.Add("Synthesizer", true);
    auto midi = CMidiDeviceConfigManager::Create();
    midi->SelectConfigAtStartUp("Home");
    CMidiDevice* keyboard = midi->FindDevice("Keyboard");
    const CMidiDevice::ChannelFlags firstTwo = { true, true };
    midi->GetCurrentConfig()->SetDefaultOutputDevice(keyboard);
    midi->GetCurrentConfig()->FindByDevice(keyboard)->SetChannels(firstTwo);
    for (const char* more : { "Drum pads", "Organ" }) {
        ports.Add(more, false);
        midi->SelectConfigAtStartUp("Home");
        EXPECT_TRUE(midi->GetCurrentConfig()->FindDevice(more));
        EXPECT_EQ(midi->GetCurrentConfig()->GetDefaultOutputDevice(), keyboard) << more;
        EXPECT_EQ(midi->GetCurrentConfig()->FindByDevice(keyboard)->GetChannels(), firstTwo);
    }
}

TEST(MidiDevices, KeepTheirSetUpInAFile)
{
    CTestPorts ports;
    ports.Add("Keyboard", false);
    ports.Add("Synthesizer", true);
    auto midi = CMidiDeviceConfigManager::Create();
    midi->SelectConfigAtStartUp("Home");
    midi->FindDevice("Keyboard")->AddBank(130, "Strings");
    midi->SaveToFile(File);
    EXPECT_FALSE(midi->IsModified());

    std::string complaint;
    auto again = CMidiDeviceConfigManager::LoadOrCreate(File, true, complaint);
    EXPECT_EQ(complaint, "");
    again->SelectConfigAtStartUp("Other");
    EXPECT_EQ(again->GetCurrentConfig()->GetName(), "Home");
    EXPECT_EQ(again->Report(), midi->Report());
    EXPECT_EQ(again->FindDevice("Keyboard")->FindBank(130)->FormatBankText(true, true),
              "(001,002)  Strings");
    EXPECT_EQ(again->FindDevice("Keyboard")->GetDefaultBank()->GetName(), "General MIDI");
    EXPECT_EQ(again->FindDevice("Keyboard")->FormatDrumChannels(), "10");

    // Another machine: the instruments stay, the wiring is new, and found again at home.
    ports.Remove("Keyboard");
    ports.Add("Stage Piano", false);
    again->SelectConfigAtStartUp("Other");
    EXPECT_EQ(again->GetCurrentConfig()->GetName(), "Newly Detected Configuration");
    EXPECT_TRUE(again->FindDevice("Keyboard"));
    ports.Remove("Stage Piano");
    ports.Add("Keyboard", false);
    again->SelectConfigAtStartUp("Other");
    EXPECT_EQ(again->GetCurrentConfig()->GetName(), "Home");

    // Two that fit: the user has to say.
    again->CloneConfig(*again->GetCurrentConfig(), "Home, too");
    EXPECT_TRUE(again->SelectConfigAtStartUp("Other")) << "the one of last time fits, too";
    again->SetCurrentConfig(again->FindConfigByName("Newly Detected Configuration"));
    EXPECT_FALSE(again->SelectConfigAtStartUp("Other"));
    EXPECT_EQ(again->GetCurrentConfig()->GetName(), "Newly Detected Configuration");

    const std::vector<std::uint8_t> bytes = ReadFile(File);
    for (std::size_t i = 0; i < bytes.size(); i += i < 600 ? 7 : 997) {
        auto damaged = bytes;
        damaged[i] ^= 0x81;
        WriteFile(File, damaged.data(), damaged.size());
        complaint.clear();
        CMidiDeviceConfigManager::LoadOrCreate(File, true, complaint)
            ->SelectConfigAtStartUp("Home");
        if (complaint.empty())
            continue;
        const std::string kept = TemporaryPath("MidiDevicesTest (unreadable).cfg");
        EXPECT_EQ(ReadFile(kept), damaged) << complaint;
        std::filesystem::remove(kept);
    }
    midi->FindDevice("Keyboard")->SetSettings({ .bankSelect = 9 });
    midi->SaveToFile(File);
    EXPECT_FALSE(CMidiDeviceConfigManager::Load(File)) << "no song could be played with it";
    std::filesystem::remove(File);
}

TEST(MidiDevices, KeepAFileThatCannotBeReadNow)
{
    CTestPorts ports;
    const std::function<void()> unreadable[] = {
        [] { std::filesystem::create_directory(File); },
        [] { std::filesystem::create_symlink(File, File); }, // not even its date can be had
    };
    for (const auto& make : unreadable) {
        make();
        const auto kind = std::filesystem::symlink_status(File).type();
        std::string complaint;
        EXPECT_TRUE(CMidiDeviceConfigManager::LoadOrCreate(File, true, complaint));
        EXPECT_NE(complaint, "");
        CMidiSystem midi(File);
        midi.GetManager().MarkModified();
        EXPECT_NO_THROW(midi.SaveIfModified()) << "it writes to the file";
        EXPECT_EQ(std::filesystem::symlink_status(File).type(), kind);
        std::filesystem::remove(File);
    }
}

TEST(MidiDevices, DoNotGiveTheirFirstSoundsNameToTheTracksOfAFile)
{
    CTestPorts ports;
    ports.Add("Synthesizer", true);
    auto midi = CMidiDeviceConfigManager::Create();
    midi->SelectConfigAtStartUp("Home");
    midi->GetCurrentConfig()->OpenPorts();

    // One nameless track: a violin on channel 1 and a drum on channel 10.
    const char file[] = "MThd\0\0\0\6\0\0\0\1\0\x60MTrk\0\0\0\x17"
                        "\0\xc0\x28\0\x90\x45\x50\0\x99\x24\x50"
                        "\x60\x80\x45\0\0\x89\x24\0\0\xff\x2f\0";
    CSong song({}, nullptr);
    bool karaoke = false;
    ASSERT_TRUE(
        ImportMidiFile({ file, file + sizeof file - 1 }, song, midi->GetCurrentConfig(), karaoke));
    ASSERT_EQ(song.GetTracks().Size(), 3);
    EXPECT_EQ(song.GetTracks()[1]->GetName(), "Violin");
    EXPECT_EQ(song.GetTracks()[2]->GetName(), "Drums");
}

TEST(MidiDevices, NameTheDrumsOfATrack)
{
    CTestPorts ports;
    ports.Add("Synthesizer", true);
    auto midi = CMidiDeviceConfigManager::Create();
    midi->SelectConfigAtStartUp("Home");
    midi->GetCurrentConfig()->OpenPorts();

    MusicText music("36@0+240 38@480+480 36@960+480 38@960+480");
    music.undo.BeginTransaction("Split Drums");
    music.track->AssignDefaultMidiDevice(midi->GetCurrentConfig(), true);
    const auto added = SplitDrumTrack(*music.track, &music.undo, midi->GetCurrentConfig(),
                                      CRhythmStyleOptions(), nullptr);
    music.undo.EndTransaction();
    ASSERT_TRUE(added && added->first && added->last);
    EXPECT_EQ(added->first->GetName(), "Bass Drum 1");
    EXPECT_EQ(added->last->GetName(), "Acoustic Snare");
    EXPECT_EQ(added->last->GetPercussionNotehead(), 4) << "a plain head, as in the kit";
    EXPECT_EQ(added->last->GetTrackMeasure(0)->GetClef(), ClefPercussion);
    EXPECT_EQ(MusicReader(added->first).Notes(), "36@0+480 36@960+480"); // each fills its beat

    // On one line, and at one pitch, no two notes begin together.
    music.track->SetPercussionStaff(nullptr, true, CTrack::OneLineStaff, false, 40);
    music.Measure().ValidateNotes();
    EXPECT_EQ(music.Notes(), "40@0+240 40@480+480 40@960+480");
}

TEST(MidiDevices, AreThoseOfTheSong)
{
    CTestPorts ports;
    ports.Add("Keyboard", false);
    ports.Add("Synthesizer", true);
    auto midi = CMidiDeviceConfigManager::Create();
    midi->SelectConfigAtStartUp("Home");
    CMidiDeviceConfig& config = *midi->GetCurrentConfig();
    config.OpenPorts();

    MusicText music;
    CSong& song = music.song;
    CTrack* drums = song.GetTracks().AddTrack(nullptr);
    CTrack* strings = song.GetTracks().AddTrack(nullptr);
    music.track->SetMidiDeviceName(nullptr, "Keyboard");
    strings->SetMidiDeviceName(nullptr, "Sold Long Ago");
    drums->SetPercussionStaff(nullptr, true, CTrack::NormalStaff, true, 60);
    const auto names = [&] {
        std::string text;
        for (const CTrack* track : { music.track, drums, strings })
            text += track->GetMidiDeviceName() + '|';
        return text;
    };
    song.ApplyDeviceNamesIfUnset(nullptr, config);
    EXPECT_EQ(names(), "Keyboard|Synthesizer|Sold Long Ago|");
    song.ApplyDeviceNames(nullptr, config);
    EXPECT_EQ(names(), "Keyboard|Synthesizer|Synthesizer|");
    drums->SetMidiDeviceName(nullptr, "Keyboard");
    song.ApplyDeviceNames(nullptr, config); // the user's new choice stays
    EXPECT_EQ(names(), "Keyboard|Keyboard|Synthesizer|");

    song.AttachMidiDevices(&config, true);
    EXPECT_EQ(song.CollectOutputDevices().size(), 2u); // each once
    midi->FindDevice("Keyboard")->NoteSounding(60, 2, true);
    for (auto& [name, text] : ports.sent)
        text.clear();
    song.SilenceOutputDevices();
    EXPECT_EQ(ports.sent["Keyboard"].substr(0, 17), "82,60,0 B0,121,0 ");
    EXPECT_EQ(ports.sent["Synthesizer"].substr(0, 9), "B0,121,0 ");

    midi->GetPorts().FindPortByName("Keyboard")->Close(); // switched off: the other one plays
    EXPECT_TRUE(music.track->AttachMidiDevice(config, true));
    EXPECT_EQ(music.track->GetAttachedDevice()->GetName(), "Synthesizer");
    song.AttachMidiDevices(nullptr, false);
    EXPECT_TRUE(song.CollectOutputDevices().empty());
}
