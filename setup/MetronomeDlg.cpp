#include "engine/model/values/Utility.h"
#include "platform/ui/Command.h"
#include "platform/ui/ModelessForm.h"
#include "settings/Settings.h"
#include "setup/SoundFields.h"
#include "view/Program.h"
#include "view/player/Player.h"

namespace {

using CMetronome = NE::CMidiDeviceConfig::Metronome;

CPlayer& Player() { return GetProgram()->GetPlayer(); }
NE::CMidiDeviceConfig& Config() { return *Player().GetMidi().GetConfig(); }

CForm::Texts GetDrumNames()
{
    CForm::Texts names;
    for (int pitch = 0; pitch < 128; ++pitch) {
        const bool named = pitch >= NE::LowestGMDrum && pitch <= NE::HighestGMDrum;
        names.push_back(std::to_string(pitch) + "  " +
                        (named ? NE::GetGMDrumName(pitch) : NE::FormatPitchName(pitch)));
    }
    return names;
}

void ListenToBeat(const CMetronome::Beat& beat)
{
    constexpr int Milliseconds = 200;
    if (NE::CMidiDevice* device = Config().GetMetronomeDevice())
        Player().GetMidi().GetAudition().AuditionSound(
            *device, { device->GetFirstBankValue(), 0, Config().GetMetronomeChannel() }, beat.pitch,
            beat.velocity, Milliseconds);
}

// How the metronome sounds. The music can be started and stopped while this is open, and each change
// is heard at once.
class CMetronomeDlg : public CModelessForm
{
public:
    CMetronomeDlg();

private:
    void Apply();

    CMetronome m_metronome = Config().GetMetronome();
    bool m_hearsWhileRecording = Setting::HearMetronomeDuringRecording;
    // By its name: the device may be deleted while this is open.
    std::string m_device = m_metronome.device ? m_metronome.device->GetName() : "";
};

CMetronomeDlg::CMetronomeDlg() : CModelessForm("Metronome")
{
    CFormVariable<bool> hears; // the toolbar switches it too
    hears.get = [] { return Setting::HearMetronomeDuringPlayback.Get(); };
    hears.set = [](bool sounds) { Player().SetMetronome(sounds); };
    hears.restore = [] {};
    hears.isChanged = [] { return false; };
    form.Check("Hear the metronome while the song plays", hears);
    form.Check("Hear the metronome while recording", m_hearsWhileRecording);
    form.Check("Let the computer make the clicks", m_metronome.useBeep);
    const auto usesDevice = [this] { return !m_metronome.useBeep; };
    const CForm::Texts devices = GetDeviceNames(GetOutputDevices(Config()));
    form.DropDown("Instrument", PlaceIn(devices, m_device), devices).EnabledIf(usesDevice);
    form.DropDown("Channel", m_metronome.channel, GetChannelNames()).EnabledIf(usesDevice);
    form.Gap();
    const CForm::Texts drums = GetDrumNames();
    const auto beat = [&](const char* label, CMetronome::Beat& sound) {
        form.DropDown(label, sound.pitch, drums);
        form.Beside().Number("loudness", sound.velocity, { 0, 127 });
        form.Beside().Button("Listen", [&sound] { ListenToBeat(sound); });
    };
    beat("Down Beat", m_metronome.down);
    beat("Primary Beat", m_metronome.primary);
    beat("Secondary Beat", m_metronome.secondary);
    form.OnChange([this] { Apply(); });
}

void CMetronomeDlg::Apply()
{
    Setting::HearMetronomeDuringRecording.Set(m_hearsWhileRecording);
    m_metronome.device = Config().FindDevice(m_device);
    if (m_metronome == Config().GetMetronome())
        return;
    Config().SetMetronome(m_metronome);
    Player().UpdateSounds();
}

const CCommands commands = {
    { .name = "MetronomeSetup",
      .text = "Metronome set&up...",
      .status = "Choose how the metronome sounds",
      .run = [] { CModelessForm::Show<CMetronomeDlg>(CForm::InCorner); } },
};

}
