#include "setup/BankForm.h"

#include "engine/playback/devices/MidiDevice.h"
#include "grid/DialogGrid.h"
#include "platform/ui/Form.h"

#include <numeric>
#include <sstream>

// What the dialog edits of a bank. The sounds and drums of the instrument itself change when it ends.
struct CDrum
{
    std::string name;
    int notehead = NE::CDrumNote::DefaultNotehead;
    int plays, recorded;

    bool operator==(const CDrum&) const = default;
};

struct CSound
{
    int number; // from 0
    std::string name;
    std::vector<CDrum> drums = {}; // of a kit that has its own

    bool operator==(const CSound&) const = default;
};

struct CBankContent
{
    std::string name, number;
    std::vector<CSound> sounds = {};
    std::vector<CDrum> drums = {};

    bool operator==(const CBankContent&) const = default;
};

static constexpr int Sounds = 128, Pitches = 128;

// ---- The instrument -----------------------------------------------------------------------------

static std::vector<CDrum> ReadDrums(const NE::CMidiProgram& kit)
{
    std::vector<CDrum> drums;
    for (const NE::CDrumNote* drum : kit.GetDrumNotes())
        drums.push_back({ drum->name, drum->notehead, drum->playbackPitch, drum->recordingPitch });
    return drums;
}

static CBankContent Read(NE::CMidiBank& bank)
{
    CBankContent content{ bank.GetName(), bank.FormatNumber() };
    for (const NE::CMidiProgram* program : bank.GetPrograms()) {
        if (program->GetNumber() != NE::CMidiProgram::DefaultPatch)
            content.sounds.push_back(
                { program->GetNumber(), program->GetName(), ReadDrums(*program) });
    }
    if (const NE::CMidiProgram* kit = bank.GetDefaultPatch(false))
        content.drums = ReadDrums(*kit);
    return content;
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

static void TakeDrums(NE::CMidiProgram& kit, const std::vector<CDrum>& drums)
{
    NE::CListDrumNote& notes = kit.GetDrumNotes();
    notes.DeleteAll();
    for (const CDrum& drum : drums) {
        NE::CDrumNote& note = *notes.InsertDrumNote();
        note.name = drum.name;
        note.notehead = drum.notehead;
        note.playbackPitch = std::uint8_t(drum.plays);
        note.recordingPitch = std::uint8_t(drum.recorded);
    }
}

static void TakeSounds(NE::CMidiBank& bank, const std::vector<CSound>& sounds)
{
    const std::vector<NE::CMidiProgram*> old(bank.GetPrograms().begin(), bank.GetPrograms().end());
    for (const CSound& sound : sounds)
        TakeDrums(*bank.AddProgram(sound.number, sound.name), sound.drums);
    for (NE::CMidiProgram* program : old) {
        if (program->GetNumber() != NE::CMidiProgram::DefaultPatch)
            bank.GetPrograms().Delete(program);
    }
}

static void Take(NE::CMidiBank& bank, const CBankContent& before, const CBankContent& now)
{
    if (now.name != before.name)
        bank.SetName(now.name);
    if (now.number != before.number)
        bank.SetValue(*ReadBankNumber(now.number, bank.GetDevice()->GetBankSelectMethod()));
    if (now.sounds != before.sounds)
        TakeSounds(bank, now.sounds);
    if (now.drums != before.drums)
        TakeDrums(*bank.GetDefaultPatch(true), now.drums);
}

// ---- The tables ---------------------------------------------------------------------------------

namespace {

// Things in rows. The last row is empty: who types there adds one.
template <class Thing>
class CListGrid : public CDialogGrid
{
public:
    using CThings = std::vector<Thing>;

    CListGrid(std::function<CThings&()> things, std::function<void()> onChange, int cols)
        : m_things(std::move(things)), m_onChange(std::move(onChange))
    {
        constexpr int Height = 190;
        SetColCount(cols);
        GetParam().selectionFlags &= ~(CGridParam::SelectCols | CGridParam::SelectTable);
        TintCurrentRow();
        setSizeAdjustPolicy(AdjustIgnored);
        setMinimumHeight(Height);
    }

    void ShowAll()
    {
        SetRowCount(int(m_things().size()) + 1);
        Redraw();
    }

    // Those that are selected, else the current one.
    void Remove()
    {
        if (!TransferCurrentCell(false))
            return;
        const std::vector<int> rows = GetSelectedRowList();
        if (!ShowsRows(rows))
            return;
        for (auto row = rows.rbegin(); row != rows.rend(); ++row) {
            if (*row <= int(m_things().size()))
                m_things().erase(m_things().begin() + *row - 1);
        }
        selectionModel()->clear(); // else a second click would remove the next rows too
        ShowAll();
    }

    // The current thing, one row up or down.
    void Move(int step)
    {
        const auto current = GetCurrentCell();
        const int count = int(m_things().size());
        if (!current || !TransferCurrentCell() || current->row > count || current->row + step < 1 ||
            current->row + step > count)
            return;
        std::swap(m_things()[std::size_t(current->row - 1)],
                  m_things()[std::size_t(current->row - 1 + step)]);
        MoveCurrentCell(current->row + step, current->col);
        ShowAll();
    }

protected:
    virtual CGridStyle GetCell(const Thing& thing, int col) const = 0;
    virtual void SetCell(Thing& thing, int col, const std::string& text) = 0;
    virtual Thing MakeNew(const CThings& things) const = 0;
    const CThings& GetThings() const { return m_things(); }

private:
    CGridStyle ReadCellStyle(int row, int col) const override
    {
        if (row == 0)
            return CGridWnd::ReadCellStyle(row, col); // a heading
        if (row <= int(m_things().size()))
            return GetCell(m_things()[std::size_t(row - 1)], col);
        return { .value = "" };
    }
    bool StoreCellStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode mode) override
    {
        if (row == 0)
            return CGridWnd::StoreCellStyle(row, col, style, mode);
        if (row > int(m_things().size()))
            m_things().push_back(MakeNew(m_things()));
        SetCell(m_things()[std::size_t(row - 1)], col, style.value.value_or(""));
        return true;
    }
    bool OnCellEditFinished(int, int) override
    {
        ShowAll();
        m_onChange();
        return true;
    }

    std::function<CThings&()> m_things;
    std::function<void()> m_onChange;
};

void SetHeadings(CGridWnd& grid, const std::vector<const char*>& headings,
                 const std::vector<int>& widths)
{
    constexpr int ScrollBar = 24;
    grid.setMinimumWidth(std::accumulate(widths.begin(), widths.end(), ScrollBar));
    for (std::size_t i = 0; i < headings.size(); ++i) {
        grid.SetValueForRange(CGridCellRange::Cell(0, int(i) + 1), headings[i]);
        grid.SetColWidth(int(i) + 1, int(i) + 1, widths[i]);
    }
}

std::optional<int> ReadWholeNumber(const std::string& text, int first, int last)
{
    bool isNumber;
    const int number = QString::fromStdString(text).toInt(&isNumber);
    return isNumber && number >= first && number <= last ? std::optional(number) : std::nullopt;
}

bool HasSound(const std::vector<CSound>& sounds, int number)
{
    return std::any_of(sounds.begin(), sounds.end(),
                       [number](const CSound& sound) { return sound.number == number; });
}

// The first number after that of the last sound that no sound has.
std::optional<int> FindFreeNumber(const std::vector<CSound>& sounds)
{
    const int next = sounds.empty() ? 0 : sounds.back().number + 1;
    for (int i = next; i < next + Sounds; ++i) {
        if (!HasSound(sounds, i % Sounds))
            return i % Sounds;
    }
    return {};
}

class CSoundGrid : public CListGrid<CSound>
{
public:
    CSoundGrid(std::function<CThings&()> sounds, std::function<void()> onChange)
        : CListGrid(std::move(sounds), std::move(onChange), Name)
    {
        SetHeadings(*this, { "Number", "Name" }, { 80, 300 });
        ShowAll();
        MoveCurrentCell(1, Number);
    }

private:
    enum Column { Number = 1, Name };

    CGridStyle GetCell(const CSound& sound, int col) const override
    {
        return { .value = col == Number ? std::to_string(sound.number + 1) : sound.name };
    }
    void SetCell(CSound& sound, int col, const std::string& text) override
    {
        if (col == Name)
            sound.name = text;
        else
            sound.number = std::stoi(text) - 1;
    }
    CSound MakeNew(const CThings& sounds) const override
    {
        return { FindFreeNumber(sounds).value(), "" };
    }
    std::optional<std::string> OnValidateCell(int row, int col, const std::string& text) override
    {
        const CThings& sounds = GetThings();
        const bool isNew = row > int(sounds.size());
        if (isNew && !FindFreeNumber(sounds))
            return "A bank has no more than 128 sounds.";
        if (col == Name)
            return {};
        const auto number = ReadWholeNumber(text, 1, Sounds);
        if (!number)
            return "Type the number of the sound, from 1 to 128.";
        const bool isOwn = !isNew && sounds[std::size_t(row - 1)].number == *number - 1;
        if (!isOwn && HasSound(sounds, *number - 1))
            return "Another sound has this number.";
        return {};
    }
};

class CDrumGrid : public CListGrid<CDrum>
{
public:
    CDrumGrid(std::function<CThings&()> drums, std::function<void()> onChange)
        : CListGrid(std::move(drums), std::move(onChange), Recorded)
    {
        SetHeadings(*this, { "Name", "Head", "Plays", "Recorded as" }, { 180, 100, 70, 100 });
        ApplyStyleToRange(CGridCellRange::Cols(Head, Head),
                          { .control = CGridControlId::ComboBox, .choiceList = GetHeadNames });
        ShowAll();
        MoveCurrentCell(1, Name);
    }

private:
    enum Column { Name = 1, Head, Plays, Recorded };
    static constexpr int Heads[] = { 4, 220, 222, 224, 226, 228 };

    static std::vector<std::string> GetHeadNames()
    {
        std::vector<std::string> names;
        for (const int head : Heads)
            names.push_back(NE::GetNoteheadName(head));
        return names;
    }
    CGridStyle GetCell(const CDrum& drum, int col) const override
    {
        switch (col) {
        case Name: return { .value = drum.name };
        case Head: return { .value = NE::GetNoteheadName(drum.notehead) };
        default: return { .value = std::to_string(col == Plays ? drum.plays : drum.recorded) };
        }
    }
    // A key that plays one drum and is recorded as it stays so.
    void SetCell(CDrum& drum, int col, const std::string& text) override
    {
        if (col == Name) {
            drum.name = text;
        } else if (col == Head) {
            for (const int head : Heads)
                drum.notehead = text == NE::GetNoteheadName(head) ? head : drum.notehead;
        } else {
            const int key = std::stoi(text);
            if (col == Recorded || drum.recorded == drum.plays)
                drum.recorded = key;
            if (col == Plays)
                drum.plays = key;
        }
    }
    CDrum MakeNew(const CThings& drums) const override
    {
        constexpr int BassDrum = 36;
        const int next = drums.empty() ? BassDrum : std::min(drums.back().plays + 1, Pitches - 1);
        return { .name = "", .plays = next, .recorded = next };
    }
    std::optional<std::string> OnValidateCell(int, int col, const std::string& text) override
    {
        if (col >= Plays && !ReadWholeNumber(text, 0, Pitches - 1))
            return "Type the number of the key, from 0 to 127.";
        return {};
    }
};

}

// ---- The dialog ---------------------------------------------------------------------------------

static CBankContent MakeGeneralMidi()
{
    NE::CMidiDevice device(nullptr, "Piano", {});
    NE::CMidiBank* bank = device.AddBank(0, "");
    bank->FillGeneralMidi();
    return Read(*bank);
}

namespace {

struct CEdited
{
    NE::CMidiBank* bank; // null: a new one
    CBankContent before, now;
    bool deleted = false;
    bool isGeneralMidi = false; // it was filled so: that also says which channel is for drums
};

}

static void TakeBanks(NE::CMidiDevice& device, const std::vector<CEdited>& banks)
{
    // Each one goes to the front, so the last comes first.
    for (auto edited = banks.rbegin(); edited != banks.rend(); ++edited) {
        if (edited->deleted && edited->bank)
            device.GetBanks().Delete(edited->bank);
        if (edited->deleted)
            continue;
        NE::CMidiBank* bank = edited->bank ? edited->bank : device.AddBank(0, "");
        if (edited->isGeneralMidi)
            bank->FillGeneralMidi();
        Take(*bank, edited->bank && !edited->isGeneralMidi ? edited->before : Read(*bank),
             edited->now);
        device.MakeDefaultBank(bank);
    }
}

bool AskForBanks(NE::CMidiDevice& device)
{
    std::vector<CEdited> banks;
    const auto add = [&](NE::CMidiBank* bank, const CBankContent& content) {
        banks.push_back({ bank, content, content });
    };
    for (NE::CMidiBank* bank : device.GetBanks())
        add(bank, Read(*bank));
    if (banks.empty())
        add(nullptr, { "Bank 1", "0" });

    int place = 0;
    int kit = 0; // whose drums are shown: the default patch's, or those of a sound, from 1
    const auto current = [&]() -> CBankContent& { return banks[std::size_t(place)].now; };
    const auto currentDrums = [&]() -> std::vector<CDrum>& {
        kit = kit > int(current().sounds.size()) ? 0 : kit;
        return kit ? current().sounds[std::size_t(kit - 1)].drums : current().drums;
    };
    CForm form("Banks of " + device.GetName());
    auto* sounds = new CSoundGrid(
        [&]() -> auto& { return current().sounds; }, [&] { form.Changed(); });
    auto* drums = new CDrumGrid(currentDrums, [&] { form.Changed(); });
    const auto readNumber = [&](const CBankContent& bank) {
        return ReadBankNumber(bank.number, device.GetBankSelectMethod());
    };
    const auto isNumberTaken = [&](const CBankContent& content) {
        return std::any_of(banks.begin(), banks.end(), [&](const CEdited& bank) {
            return !bank.deleted && &bank.now != &content &&
                   readNumber(bank.now) == readNumber(content);
        });
    };
    const auto store = [=] {
        return sounds->TransferCurrentCell() && drums->TransferCurrentCell();
    };
    const auto field = [&](std::string CBankContent::*text) {
        CFormVariable<std::string> variable;
        variable.get = [&, text] { return current().*text; };
        variable.set = [&, text](const std::string& shown) { current().*text = shown; };
        variable.restore = [] {};
        variable.isChanged = [] { return false; };
        return variable;
    };
    const auto choice = [store](int& value) {
        CFormVariable<int> chosen(value);
        chosen.set = [&value, store](int shown) { value = store() ? shown : value; };
        return chosen;
    };
    const auto moveBank = [&, store](int to) {
        if (!store() || to < 0 || to >= int(banks.size()))
            return;
        const CEdited moved = banks[std::size_t(place)];
        banks.erase(banks.begin() + place);
        banks.insert(banks.begin() + to, moved);
        place = to;
    };
    form.DropDownOf("Bank", choice(place), [&] {
        CForm::Texts names;
        for (const CEdited& bank : banks)
            names.push_back(bank.now.name + (bank.deleted ? "  (is deleted)" : ""));
        return names;
    });
    form.Beside().Button("New", [&, store] {
        if (!store())
            return;
        CBankContent bank{ "Bank " + std::to_string(banks.size() + 1), {} };
        int number = int(banks.size());
        do
            bank.number = std::to_string(number++);
        while (isNumberTaken(bank));
        add(nullptr, bank);
        place = int(banks.size()) - 1;
    });
    form.Beside().Button("Delete", [&] { banks[std::size_t(place)].deleted ^= true; });
    form.Button("Make default", [&] { moveBank(0); })
        .Tip("New staves get the first bank")
        .EnabledIf([&] { return place > 0; });
    form.Beside().Button("Move bank up", [&] { moveBank(place - 1); });
    form.Beside().Button("Move bank down", [&] { moveBank(place + 1); });
    form.Text("Name", field(&CBankContent::name));
    form.Text("Number", field(&CBankContent::number)).Tip("As the instrument counts: 3, or 1,2");
    form.Widget("Sounds", sounds);
    form.Button("Remove sounds", [sounds] { sounds->Remove(); }).Tip("Those that are selected");
    form.DropDownOf("Drums of", choice(kit),
                    [&] {
                        CForm::Texts names{ "Default Patch" };
                        for (const CSound& sound : current().sounds)
                            names.push_back(std::to_string(sound.number + 1) + "  " + sound.name);
                        return names;
                    })
        .Tip("A sound without drums of its own has those of the default patch");
    form.Widget("Drums", drums);
    form.Button("Remove drums", [drums] { drums->Remove(); }).Tip("Those that are selected");
    form.Beside().Button("Move drum up", [drums] { drums->Move(-1); });
    form.Beside().Button("Move drum down", [drums] { drums->Move(1); });
    form.Beside()
        .Button("General MIDI",
                [&, store] {
                    if (!store())
                        return;
                    const CBankContent usual = MakeGeneralMidi();
                    current().sounds = usual.sounds;
                    current().drums = usual.drums;
                    banks[std::size_t(place)].isGeneralMidi = true;
                })
        .Tip("The sounds and drums that most instruments have");
    form.OnChange([=] {
        sounds->ShowAll();
        drums->ShowAll();
    });
    form.Require(store, ""); // the table says why
    form.Require(
        [&] {
            return std::all_of(banks.begin(), banks.end(), [&](const CEdited& bank) {
                return bank.deleted || readNumber(bank.now);
            });
        },
        "Type the number of the bank, for example 3, or 1,2.");
    form.Require(
        [&] {
            return std::none_of(banks.begin(), banks.end(), [&](const CEdited& bank) {
                return !bank.deleted && isNumberTaken(bank.now);
            });
        },
        "Two banks have the same number.");
    if (!form.Ask())
        return false;
    TakeBanks(device, banks);
    return true;
}
