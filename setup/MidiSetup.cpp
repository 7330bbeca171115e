#include "engine/model/EditSong.h"
#include "engine/model/tracks/TrackList.h"
#include "platform/ui/Command.h"
#include "setup/DeviceTest.h"
#include "setup/SoundFields.h"
#include "view/BVView.h"
#include "view/Program.h"
#include "view/player/Player.h"

#include <deque>

// The short ways to choose what plays and what is listened to. MidiDeviceWindow has all the rest.

static CPlayer& Player() { return GetProgram()->GetPlayer(); }

// -- Quick set-up -----------------------------------------------------------------------------

// Songs name the instruments that play them. Those of the former one go to the new one.
static void MoveSongs(const NE::CMidiDevice& from, const NE::CMidiDevice& to)
{
    NE::CMidiDeviceConfig& config = *Player().GetMidi().GetConfig();
    for (CBVView* view = nullptr; (view = GetProgram()->GetNextScoreView(view));) {
        view->Edit("Play on " + to.GetName(), [&](CUndoManager* undo) {
            for (NE::CTrack* track : view->GetSong()->GetTracks()) {
                if (track->IsConductor() || track->GetMidiDeviceName() != from.GetName())
                    continue;
                track->SetMidiDeviceName(undo, to.GetName());
                track->RepairMidiSettings(undo, config);
            }
        });
    }
}

static void SetUpQuickly()
{
    Player().FindInstruments();
    NE::CMidiDeviceConfig* config = Player().GetMidi().GetConfig();
    if (!config)
        return;
    NE::CMidiDevice* const before = config->GetDefaultOutputDevice();
    NE::CMidiDevice* output = before;
    const std::vector<NE::CMidiDevice*> outputs = GetOutputDevices(*config);
    struct CInput
    {
        NE::CMidiDeviceConnection* connection;
        bool enabled;
    };
    std::deque<CInput> inputs;
    for (NE::CMidiDeviceConnection* connection : config->GetConnections()) {
        const NE::CWindowsMidiPort* port = connection->GetPort();
        if (port && port->HasInput() && port->IsDetected())
            inputs.push_back({ connection, connection->IsInputEnabled() });
    }

    CForm form("Quick MIDI Device Setup");
    form.DropDown("Play on", PlaceIn(outputs, output), GetDeviceNames(outputs));
    form.Beside().Button("Test", [&] {
        if (output)
            TestMidiDevice(*output);
    });
    form.Gap();
    for (CInput& input : inputs)
        form.Check("Listen to " + input.connection->GetDevice()->GetName(), input.enabled);
    if (inputs.empty())
        form.Note([] {
            return "No MIDI keyboard is connected. Connect one, switch it on and open this "
                   "window again.";
        });
    const auto apply = [&] {
        const bool isNew = output != config->GetDefaultOutputDevice() ||
                           std::any_of(inputs.begin(), inputs.end(), [](const CInput& input) {
                               return input.enabled != input.connection->IsInputEnabled();
                           });
        if (!isNew)
            return;
        if (config->GetPlayAlongEcho().device == config->GetDefaultOutputDevice())
            config->SetPlayAlongEcho({ .device = output });
        config->SetDefaultOutputDevice(output);
        for (const CInput& input : inputs)
            input.connection->SetEnabledDirections(input.enabled,
                                                   input.connection->IsOutputEnabled());
        Player().ActivateConfig(*config);
    };
    form.OnChange(apply); // to be tried at once
    form.Ask();
    Player().Stop(); // a test that still plays
    apply();
    if (before && output && output != before)
        MoveSongs(*before, *output);
}

// -- Configurations ---------------------------------------------------------------------------

static void SelectConfiguration()
{
    NE::CMidiDeviceConfigManager& manager = Player().GetMidi().GetManager();
    const std::vector<NE::CMidiDeviceConfig*> configs(manager.GetConfigs().begin(),
                                                      manager.GetConfigs().end());
    CForm::Texts names;
    for (const NE::CMidiDeviceConfig* config : configs)
        names.push_back(config->GetName());
    NE::CMidiDeviceConfig* chosen = manager.GetCurrentConfig();
    CForm form("Select MIDI Device Configuration");
    if (Player().GetMidi().MustChooseConfig())
        form.Note(
            [] { return "Several configurations fit the instruments that are connected now."; });
    form.List("Configuration", PlaceIn(configs, chosen), names);
    if (form.Ask() && chosen && chosen != manager.GetCurrentConfig())
        Player().ActivateConfig(*chosen);
}

// -- Playing along ----------------------------------------------------------------------------

static void SelectPlayAlongSound()
{
    NE::CMidiDeviceConfig& config = *Player().GetMidi().GetConfig();
    const NE::CMidiDeviceConfig::Echo& echo = config.GetPlayAlongEcho();
    CSoundChoice sound{ echo.device ? echo.device : config.GetDefaultOutputDevice(), echo.bank,
                        echo.program, echo.channel, echo.drums };
    CForm form("Play-Along Sound");
    AddSoundFields(form, config, sound);
    form.Check("Drums", sound.drums);
    form.Note([] { return "This is heard when you play on a MIDI keyboard."; });
    form.OnChange([&] { ListenTo(config, sound); });
    if (form.Ask() && sound.device)
        Player().GetMidi().SetPlayAlongSound(
            { sound.device, sound.channel, sound.bank, sound.program, sound.drums });
}

static const CCommands commands = {
    { .name = "QuickMidiDeviceSetup",
      .text = "&Quick MIDI device setup...",
      .letters = "qqds",
      .status = "Choose the instrument that plays, and the keyboard to listen to",
      .run = SetUpQuickly,
      .enabled = NotWhilePlaying },
    { .name = "SelectMidiDeviceConfiguration",
      .text = "&Select MIDI Device Config",
      .status = "Choose one of the ways in which the instruments are connected",
      .run = SelectConfiguration,
      .enabled = NotWhilePlaying },
    { .name = "PlayAlongSound",
      .text = "Select pla&y-along sound...",
      .status = "Choose what is heard when you play on a MIDI keyboard",
      .run = SelectPlayAlongSound,
      .enabled = NotWhilePlaying },
    { .name = "TurnOffStuckNotes",
      .text = "Turn off stuck &notes",
      .keys = "Ctrl+Shift+S",
      .status = "Silence every instrument",
      .run = [] { Player().TurnOffStuckNotes(); } },
};
