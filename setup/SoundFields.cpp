#include "setup/SoundFields.h"

#include "engine/playback/devices/MidiDeviceConfig.h"
#include "view/Program.h"
#include "view/player/Player.h"

#include <algorithm>
#include <set>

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

// Also the present one, which the instrument may not list: it is sent all the same.
static std::vector<int> GetBanks(const CSoundChoice& sound)
{
    std::vector<int> values;
    if (sound.device) {
        for (const NE::CMidiBank* bank : sound.device->GetBanks())
            values.push_back(bank->GetValue());
        if (!sound.device->FindBank(sound.bank))
            values.push_back(sound.bank);
    }
    return values;
}

// With their numbers only where names are not enough.
static CForm::Texts GetBankNames(const CSoundChoice& sound)
{
    CForm::Texts names, numbered;
    if (sound.device) {
        for (const NE::CMidiBank* bank : sound.device->GetBanks()) {
            names.push_back(bank->GetName());
            numbered.push_back(bank->FormatBankText(true, false));
        }
    }
    const std::set<std::string> different(names.begin(), names.end());
    CForm::Texts& shown =
        different.size() == names.size() && !different.count("") ? names : numbered;
    if (sound.device && !sound.device->FindBank(sound.bank))
        shown.push_back("Bank " +
                        NE::CMidiBank(&sound.device->GetBanks(), sound.bank, "").FormatNumber());
    return shown;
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
        else if (!bank || bank->GetPrograms().IsEmpty() || number == sound.program)
            patches.push_back({ number, "Patch " + shown });
    }
    return patches;
}

static int FindPlace(const std::vector<int>& values, int value)
{
    const auto found = std::find(values.begin(), values.end(), value);
    return found == values.end() ? -1 : int(found - values.begin());
}

static std::vector<int> GetPatchNumbers(const CSoundChoice& sound)
{
    std::vector<int> numbers;
    for (const CPatch& patch : GetPatches(sound))
        numbers.push_back(patch.number);
    return numbers;
}

static CForm::Texts GetPatchNames(const CSoundChoice& sound)
{
    CForm::Texts names;
    for (const CPatch& patch : GetPatches(sound))
        names.push_back(patch.name);
    return names;
}

// -- Choosing ---------------------------------------------------------------------------------

std::vector<CSoundPart> GetSoundParts(const NE::CMidiDeviceConfig& config)
{
    const std::vector<NE::CMidiDevice*> devices = GetOutputDevices(config);
    const auto findDevice = [devices](const CSoundChoice& sound) {
        const auto found = std::find(devices.begin(), devices.end(), sound.device);
        return found == devices.end() ? -1 : int(found - devices.begin());
    };
    const auto chooseDevice = [devices](CSoundChoice& sound, std::size_t place) {
        sound.device = devices[place];
        if (!sound.device->FindBank(sound.bank))
            sound.bank = sound.device->GetFirstBankValue();
    };
    CForm::Texts channels = GetChannelNames();
    channels.push_back("Automatic");
    return {
        { "Instrument", [names = GetDeviceNames(devices)](auto&) { return names; }, findDevice,
          chooseDevice },
        { "Bank", GetBankNames,
          [](const CSoundChoice& sound) { return FindPlace(GetBanks(sound), sound.bank); },
          [](CSoundChoice& sound, std::size_t place) { sound.bank = GetBanks(sound)[place]; } },
        { "Sound", GetPatchNames,
          [](const CSoundChoice& sound) {
              return FindPlace(GetPatchNumbers(sound), sound.program);
          },
          [](CSoundChoice& sound, std::size_t place) {
              sound.program = GetPatchNumbers(sound)[place];
          } },
        { "Channel", [channels](auto&) { return channels; },
          [](const CSoundChoice& sound) { return sound.channel; },
          [](CSoundChoice& sound, std::size_t place) { sound.channel = int(place); } },
    };
}

void AddSoundFields(CForm& form, const NE::CMidiDeviceConfig& config, CSoundChoice& sound)
{
    for (const CSoundPart& part : GetSoundParts(config)) {
        CFormVariable<int> place;
        place.get = [&sound, part] { return part.find(sound); };
        place.set = [&sound, part](int i) {
            if (i >= 0)
                part.choose(sound, std::size_t(i));
        };
        place.Remember(sound);
        form.DropDownOf(part.label, place, [&sound, part] { return part.names(sound); })
            .EnabledIf(
                [&sound, part] { return part.names(sound).size() > 1 || part.find(sound) < 0; });
    }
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
