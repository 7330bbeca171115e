#include "view/BankForm.h"

#include "engine/playback/MidiDevice.h"
#include "platform/ui/Form.h"

#include <deque>
#include <sstream>

// A bank as text, one sound a line: quick to type, and to paste from an instrument's manual.
struct CBankText
{
    std::string name, number, sounds, drums;

    bool operator==(const CBankText&) const = default;
};

// -- Writing ----------------------------------------------------------------------------------

static std::string WriteSounds(const NE::CMidiBank& bank)
{
    std::string text;
    for (const NE::CMidiProgram* program : bank.GetPrograms()) {
        if (program->GetNumber() != NE::CMidiProgram::DefaultPatch)
            text += std::to_string(program->GetNumber() + 1) + ' ' + program->GetName() + '\n';
    }
    return text;
}

// "38 Snare", and behind it only what is unusual: "38 Snare, diamond, recorded as 40".
static std::string WriteDrums(NE::CMidiBank& bank)
{
    std::string text;
    const NE::CMidiProgram* kit = bank.GetDefaultPatch(false);
    if (!kit)
        return text;
    for (const NE::CDrumNote* drum : kit->GetDrumNotes()) {
        text += std::to_string(drum->playbackPitch) + ' ' + drum->name;
        if (drum->notehead != NE::CDrumNote::DefaultNotehead)
            text += std::string(", ") + NE::GetNoteheadName(drum->notehead);
        if (drum->recordingPitch != drum->playbackPitch)
            text += ", recorded as " + std::to_string(drum->recordingPitch);
        text += '\n';
    }
    return text;
}

// -- Reading ----------------------------------------------------------------------------------

struct CNumberedLine
{
    int number;
    std::string text;
};

// Nothing when a line does not begin with a number in that range.
static std::optional<std::vector<CNumberedLine>> ReadLines(const std::string& text, int least,
                                                           int greatest)
{
    std::vector<CNumberedLine> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);) {
        if (line.find_first_not_of(" \t\r") == std::string::npos)
            continue;
        std::istringstream fields(line);
        CNumberedLine read{};
        if (!(fields >> read.number) || read.number < least || read.number > greatest)
            return std::nullopt;
        std::getline(fields >> std::ws, read.text);
        lines.push_back(read);
    }
    return lines;
}

static std::optional<std::vector<CNumberedLine>> ReadSounds(const std::string& text)
{
    return ReadLines(text, 1, NE::CMidiProgram::DefaultPatch);
}

static std::optional<std::vector<CNumberedLine>> ReadDrums(const std::string& text)
{
    constexpr int HighestPitch = 127;
    return ReadLines(text, 0, HighestPitch);
}

// "130", or "1,2" as instruments count that want two numbers.
static std::optional<int> ReadBankNumber(const std::string& text, int bankSelect)
{
    constexpr int Banks = 16384, Half = 128;
    std::istringstream fields(text);
    int first = 0, second = 0;
    char comma = 0;
    if (!(fields >> first))
        return std::nullopt;
    const bool two = bool(fields >> comma);
    if (two && (comma != ',' || !(fields >> second) || second < 0 || second >= Half))
        return std::nullopt;
    const int value = two || bankSelect == 0 ? first * Half + second : first;
    return first >= 0 && value < Banks ? std::optional(value) : std::nullopt;
}

static void TakeDrum(NE::CListDrumNote& drums, const CNumberedLine& line)
{
    constexpr char Recorded[] = "recorded as ";
    NE::CDrumNote& drum = *drums.InsertDrumNote();
    drum.playbackPitch = drum.recordingPitch = std::uint8_t(line.number);
    std::istringstream fields(line.text);
    std::getline(fields, drum.name, ',');
    for (std::string field; std::getline(fields >> std::ws, field, ',');) {
        if (field.starts_with(Recorded))
            drum.recordingPitch =
                std::uint8_t(std::atoi(field.c_str() + std::size(Recorded) - 1) & 0x7F);
        else
            drum.notehead = NE::ParseNoteheadName(field);
    }
}

static void Take(NE::CMidiBank& bank, const CBankText& before, const CBankText& now)
{
    if (now.name != before.name)
        bank.SetName(now.name);
    if (now.number != before.number)
        bank.SetValue(*ReadBankNumber(now.number, bank.GetDevice()->GetBankSelectMethod()));
    if (now.sounds != before.sounds) {
        const std::vector<NE::CMidiProgram*> old(bank.GetPrograms().begin(),
                                                 bank.GetPrograms().end());
        for (NE::CMidiProgram* program : old) {
            if (program->GetNumber() != NE::CMidiProgram::DefaultPatch)
                bank.GetPrograms().Delete(program);
        }
        const std::vector<CNumberedLine> lines = ReadSounds(now.sounds).value();
        for (const CNumberedLine& line : lines)
            bank.AddProgram(line.number - 1, line.text);
    }
    if (now.drums != before.drums) {
        NE::CListDrumNote& drums = bank.GetDefaultPatch(true)->GetDrumNotes();
        drums.DeleteAll();
        const std::vector<CNumberedLine> lines = ReadDrums(now.drums).value();
        for (const CNumberedLine& line : lines)
            TakeDrum(drums, line);
    }
}

// -- The dialog -------------------------------------------------------------------------------

bool AskForBanks(NE::CMidiDevice& device)
{
    struct CEdited
    {
        NE::CMidiBank* bank; // null: a new one
        CBankText before, now;
        bool deleted = false;
    };
    std::vector<CEdited> banks;
    const auto add = [&](NE::CMidiBank* bank, const CBankText& text) {
        banks.push_back({ bank, text, text });
    };
    for (NE::CMidiBank* bank : device.GetBanks())
        add(bank, { bank->GetName(), bank->FormatNumber(), WriteSounds(*bank), WriteDrums(*bank) });
    if (banks.empty())
        add(nullptr, { "Bank 1", "0", "", "" });

    int place = 0;
    const auto field = [&](std::string CBankText::*text) {
        CFormVariable<std::string> variable;
        variable.get = [&, text] { return banks[std::size_t(place)].now.*text; };
        variable.set = [&, text](const std::string& shown) {
            banks[std::size_t(place)].now.*text = shown;
        };
        variable.restore = [] {};
        variable.isChanged = [] { return false; };
        return variable;
    };
    CForm form("Banks of " + device.GetName());
    form.DropDownOf("Bank", place, [&] {
        CForm::Texts names;
        for (const CEdited& bank : banks)
            names.push_back(bank.now.name + (bank.deleted ? "  (is deleted)" : ""));
        return names;
    });
    form.Beside().Button("New", [&] {
        add(nullptr,
            { "Bank " + std::to_string(banks.size() + 1), std::to_string(banks.size()), "", "" });
        place = int(banks.size()) - 1;
    });
    form.Beside().Button("Delete", [&] { banks[std::size_t(place)].deleted ^= true; });
    form.Text("Name", field(&CBankText::name));
    form.Text("Number", field(&CBankText::number)).Tip("As the instrument counts: 3, or 1,2");
    form.LongText("Sounds", field(&CBankText::sounds)).Tip("One a line: 1 Grand Piano");
    form.LongText("Drums", field(&CBankText::drums))
        .Tip("One a line: 38 Snare, or 38 Snare, diamond, recorded as 40");
    form.Note([] { return "One sound a line, with its number before it."; });
    const auto all = [&](const std::function<bool(const CBankText&)>& rule) {
        return [&banks, rule] {
            return std::all_of(banks.begin(), banks.end(),
                               [&](const CEdited& bank) { return bank.deleted || rule(bank.now); });
        };
    };
    form.Require(all([&](const CBankText& bank) {
                     return ReadBankNumber(bank.number, device.GetBankSelectMethod()).has_value();
                 }),
                 "Type the number of the bank, for example 3, or 1,2.");
    form.Require(all([](const CBankText& bank) { return ReadSounds(bank.sounds).has_value(); }),
                 "Begin each sound with its number, from 1 to 128.");
    form.Require(all([](const CBankText& bank) { return ReadDrums(bank.drums).has_value(); }),
                 "Begin each drum with the number of its key, from 0 to 127.");
    if (!form.Ask())
        return false;
    for (const CEdited& edited : banks) {
        if (edited.deleted && edited.bank)
            device.GetBanks().Delete(edited.bank);
        if (edited.deleted)
            continue;
        NE::CMidiBank* bank = edited.bank ? edited.bank : device.AddBank(0, "");
        Take(*bank, edited.bank ? edited.before : CBankText(), edited.now);
    }
    return true;
}
