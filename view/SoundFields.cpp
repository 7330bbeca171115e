#include "view/SoundFields.h"

#include "engine/playback/MidiDeviceConfig.h"
#include "view/Player.h"
#include "view/Program.h"

#include <algorithm>

// -- Devices and channels ---------------------------------------------------------------------

template <class IsActive>
static std::vector<NE::CMidiDevice*> Collect(const NE::CMidiDeviceConfig& config, IsActive isActive)
{
    std::vector<NE::CMidiDevice*> devices;
    for (const NE::CMidiDeviceConnection* connection : config.GetConnections()) {
        const bool known =
            std::find(devices.begin(), devices.end(), connection->GetDevice()) != devices.end();
        if (!known && isActive(*connection) && connection->GetPort()->IsDetected())
            devices.push_back(connection->GetDevice());
    }
    return devices;
}

std::vector<NE::CMidiDevice*> GetOutputDevices(const NE::CMidiDeviceConfig& config)
{
    return Collect(config, std::mem_fn(&NE::CMidiDeviceConnection::IsOutputActive));
}

std::vector<NE::CMidiDevice*> GetInputDevices(const NE::CMidiDeviceConfig& config)
{
    return Collect(config, [](const NE::CMidiDeviceConnection& connection) {
        return connection.GetPort() && connection.GetPort()->HasInput();
    });
}

CForm::Texts GetDeviceNames(const std::vector<NE::CMidiDevice*>& devices)
{
    CForm::Texts names;
    for (const NE::CMidiDevice* device : devices)
        names.push_back(device->GetName());
    return names;
}

CForm::Texts GetChannelNames()
{
    CForm::Texts names;
    for (int channel = 1; channel <= NE::CMidiDevice::Channels; ++channel)
        names.push_back(std::to_string(channel));
    return names;
}

// -- Banks and patches ------------------------------------------------------------------------

static std::vector<int> GetBanks(const CSoundChoice& sound)
{
    std::vector<int> values;
    if (sound.device) {
        for (const NE::CMidiBank* bank : sound.device->GetBanks())
            values.push_back(bank->GetValue());
    }
    return values;
}

static CForm::Texts GetBankNames(const CSoundChoice& sound)
{
    CForm::Texts names;
    if (sound.device) {
        for (const NE::CMidiBank* bank : sound.device->GetBanks())
            names.push_back(bank->FormatBankText(true, false));
    }
    return names;
}

struct CPatch
{
    int number;
    std::string name;
};

// An instrument without a list of sounds has them by number.
static std::vector<CPatch> GetPatches(const CSoundChoice& sound)
{
    std::vector<CPatch> patches;
    const NE::CMidiBank* bank = sound.device ? sound.device->FindBank(sound.bank) : nullptr;
    for (int number = 0; number < NE::CMidiProgram::DefaultPatch; ++number) {
        const NE::CMidiProgram* program = bank ? bank->FindProgram(number) : nullptr;
        const std::string shown = std::to_string(number + 1);
        if (sound.drums && !(program && program->HasDrumNotes()))
            patches.push_back({ number, "Drum kit " + shown });
        else if (program)
            patches.push_back({ number, shown + "  " + program->GetName() });
        else if (!bank || bank->GetPrograms().IsEmpty())
            patches.push_back({ number, "Patch " + shown });
    }
    return patches;
}

// A list that depends on what is chosen above it.
template <class Find, class Choose>
static CFormVariable<int> PlaceAmong(CSoundChoice& sound, Find find, Choose choose)
{
    CFormVariable<int> place;
    place.get = [&sound, find] { return find(sound); };
    place.set = [&sound, choose](int i) {
        if (i >= 0)
            choose(sound, std::size_t(i));
    };
    place.Remember(sound);
    return place;
}

static int FindBankPlace(const CSoundChoice& sound)
{
    const std::vector<int> banks = GetBanks(sound);
    const auto found = std::find(banks.begin(), banks.end(), sound.bank);
    return found == banks.end() ? -1 : int(found - banks.begin());
}

static int FindPatchPlace(const CSoundChoice& sound)
{
    const std::vector<CPatch> patches = GetPatches(sound);
    const auto found = std::find_if(patches.begin(), patches.end(), [&](const CPatch& patch) {
        return patch.number == sound.program;
    });
    return found == patches.end() ? -1 : int(found - patches.begin());
}

void AddSoundFields(CForm& form, const NE::CMidiDeviceConfig& config, CSoundChoice& sound)
{
    const std::vector<NE::CMidiDevice*> devices = GetOutputDevices(config);
    const auto findDevice = [devices](const CSoundChoice& now) {
        const auto found = std::find(devices.begin(), devices.end(), now.device);
        return found == devices.end() ? -1 : int(found - devices.begin());
    };
    const auto chooseDevice = [devices](CSoundChoice& now, std::size_t i) {
        now.device = devices[i];
        if (!now.device->FindBank(now.bank))
            now.bank = now.device->GetFirstBankValue();
    };
    form.DropDown("Instrument", PlaceAmong(sound, findDevice, chooseDevice),
                  GetDeviceNames(devices));
    form.DropDownOf(
            "Bank",
            PlaceAmong(sound, FindBankPlace,
                       [](CSoundChoice& now, std::size_t i) { now.bank = GetBanks(now)[i]; }),
            [&sound] { return GetBankNames(sound); })
        .EnabledIf([&sound] { return GetBanks(sound).size() > 1; });
    form.DropDownOf("Sound",
                    PlaceAmong(sound, FindPatchPlace,
                               [](CSoundChoice& now, std::size_t i) {
                                   now.program = GetPatches(now)[i].number;
                               }),
                    [&sound] {
                        CForm::Texts names;
                        for (const CPatch& patch : GetPatches(sound))
                            names.push_back(patch.name);
                        return names;
                    });
    CForm::Texts channels = GetChannelNames();
    channels.push_back("Automatic");
    form.DropDown("Channel", sound.channel, channels);
}

void ListenTo(NE::CMidiDeviceConfig& config, const CSoundChoice& sound)
{
    constexpr int MiddleC = 60, Snare = 38, Velocity = 90, Milliseconds = 600;
    if (!sound.device || GetProgram()->IsPlaying())
        return;
    int channel = sound.channel;
    if (channel == CSoundChoice::AutomaticChannel) {
        const int first = config.GetFirstConnectionChannel(sound.device);
        channel = sound.drums ? sound.device->GetDrumChannel(first)
                              : sound.device->GetNonDrumChannel(first);
    }
    GetProgram()->GetPlayer().GetMidi().GetAudition().AuditionSound(
        *sound.device, { sound.bank, sound.program, channel }, sound.drums ? Snare : MiddleC,
        Velocity, Milliseconds);
}
