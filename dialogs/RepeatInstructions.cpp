#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/conductor/ConductorMeasure.h"
#include "grid/DialogGrid.h"
#include "platform/ui/Command.h"
#include "view/ScoreEdit.h"
#include "view/SongForm.h"

#include <QLabel>

// Where playing goes on at the end of a measure, the first time it gets there, the second and so on.
struct CInstruction
{
    int measure = 0, pass = 1; // measures count from 0, passes from 1
    std::optional<int> target = {};
    std::string reason = {};

    bool operator==(const CInstruction&) const = default;
};
using CInstructions = std::vector<CInstruction>;

// ---- The song -----------------------------------------------------------------------------------

static CInstructions ReadInstructions(NE::CConductor& conductor, NE::BranchList which)
{
    CInstructions instructions;
    for (int i = 0; i < conductor.GetMeasureCount(); ++i) {
        NE::CConductorMeasure& measure = *conductor.GetConductorMeasure(i);
        for (int pass = 1; const auto* each = measure.GetBranchInstruction(which, pass); ++pass) {
            if (each->target != i + 1 && each->target != NE::CBranchInstruction::GoOn)
                instructions.push_back({ i, pass, each->target, each->text });
        }
    }
    return instructions;
}

static void WriteInstructions(CUndoManager* undo, NE::CConductor& conductor,
                              const CInstructions& instructions)
{
    using enum NE::BranchList;
    std::vector<int> changed;
    for (int i = 0; i < conductor.GetMeasureCount(); ++i) {
        const NE::CConductorMeasure& measure = *conductor.GetConductorMeasure(i);
        if (measure.GetBranchInstructionCount(InEffect) ||
            measure.GetBranchInstructionCount(Computed))
            changed.push_back(i);
    }
    conductor.ClearBranchInstructions(undo, InEffect);
    for (const int measure : changed) // it learns that its signs no longer count
        conductor.SetBranchInstruction(undo, InEffect, measure, 1, measure + 1, {});
    for (const CInstruction& each : instructions) {
        if (each.target)
            conductor.SetBranchInstruction(undo, InEffect, each.measure, each.pass, *each.target,
                                           each.reason);
    }
}

// "1-8, 1-6, 9-12", as far as anybody reads it.
static std::string DescribePlayOrder(const NE::CSong& song)
{
    NE::CConductor& conductor = *song.GetConductor();
    constexpr std::size_t MostStretches = 24;
    const int firstNumber = song.GetMeasureNumberRange().first;
    std::string text;
    const auto add = [&](int from, int to) {
        if (!text.empty())
            text += ", ";
        text += std::to_string(from + firstNumber);
        if (to != from)
            text += "\u2013" + std::to_string(to + firstNumber);
    };
    const NE::CPlayOrder order = conductor.ListPlayOrder(NE::BranchList::InEffect);
    for (std::size_t i = 0; i < std::min(order.jumps.size(), MostStretches); ++i)
        add(order.jumps[i].segmentStart, order.jumps[i].from);
    if (order.jumps.size() > MostStretches)
        return text + ", ...";
    if (order.finalTarget < conductor.GetMeasureCount())
        add(order.finalTarget, conductor.GetMeasureCount() - 1);
    return text;
}

// ---- The table ----------------------------------------------------------------------------------

namespace {

// The last row is empty: who types there adds an instruction.
class CInstructionGrid : public CDialogGrid
{
public:
    CInstructionGrid(CInstructions& instructions, const NE::CSong& song,
                     std::function<void()> onChange);

    void RemoveCurrentRow();
    void ShowAll() { SetRowCount(int(m_instructions.size()) + 1), Redraw(); }

private:
    enum Column { Measure = 1, Time, GoTo, Reason };
    static constexpr char End[] = "end";
    static constexpr int MostPasses = 99, UsualPasses = 8;

    CGridStyle ReadCellStyle(int row, int col) const override;
    bool StoreCellStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode mode) override;
    std::optional<std::string> OnValidateCell(int row, int col, const std::string& text) override;
    bool OnCellEditFinished(int row, int col) override;

    std::string GetText(const CInstruction& instruction, int col) const;
    bool IsTaken(int measure, int pass) const;
    static bool IsEnd(const std::string& text);

    CInstructions& m_instructions;
    const int m_firstNumber, m_lastNumber; // of the measures
    std::function<void()> m_onChange;
};

CInstructionGrid::CInstructionGrid(CInstructions& instructions, const NE::CSong& song,
                                   std::function<void()> onChange)
    : m_instructions(instructions), m_firstNumber(song.GetMeasureNumberRange().first),
      m_lastNumber(song.GetMeasureNumberRange().last), m_onChange(std::move(onChange))
{
    constexpr int NumberWidth = 90, ReasonWidth = 260, Height = 260;
    SetColCount(Reason);
    GetParam().selectionFlags = 0;
    GetParam().colResizeFlags = 0;
    TintCurrentRow();
    const auto count = [](int first, int last) {
        std::vector<std::string> numbers;
        for (int number = first; number <= last; ++number)
            numbers.push_back(std::to_string(number));
        return numbers;
    };
    const auto measures = [this, count] { return count(m_firstNumber, m_lastNumber); };
    const auto offer = [this](int col, std::function<std::vector<std::string>()> choices,
                              const char* tip) {
        ApplyStyleToRange(CGridCellRange::Cols(col, col), { .control = CGridControlId::ComboEdit,
                                                            .choiceList = std::move(choices),
                                                            .toolTip = tip });
    };
    offer(Measure, measures, "The measure at whose end playing jumps elsewhere");
    offer(
        Time, [count] { return count(1, UsualPasses); },
        "1: the first time that playing gets there");
    offer(
        GoTo,
        [measures] {
            std::vector<std::string> targets = measures();
            targets.push_back(End);
            return targets;
        },
        "The number of a measure, or \"end\"");
    SetColWidth(Measure, GoTo, NumberWidth);
    SetColWidth(Reason, Reason, ReasonWidth);
    setMinimumHeight(Height);
    ShowAll();
    MoveCurrentCell(1, Measure);
}

std::string CInstructionGrid::GetText(const CInstruction& instruction, int col) const
{
    switch (col) {
    case Measure: return std::to_string(instruction.measure + m_firstNumber);
    case Time: return std::to_string(instruction.pass);
    case GoTo:
        if (!instruction.target)
            return {};
        return *instruction.target == NE::CBranchInstruction::EndOfSong
                   ? End
                   : std::to_string(*instruction.target + m_firstNumber);
    default: return instruction.reason;
    }
}

CGridStyle CInstructionGrid::ReadCellStyle(int row, int col) const
{
    static constexpr const char* Headings[] = { "", "Measure", "Time", "Then go to", "Reason" };
    if (row == 0)
        return { .value = Headings[col] };
    if (row > int(m_instructions.size()))
        return { .value = "", .readOnly = col != Measure };
    return { .value = GetText(m_instructions[std::size_t(row - 1)], col) };
}

bool CInstructionGrid::IsTaken(int measure, int pass) const
{
    return std::any_of(m_instructions.begin(), m_instructions.end(), [&](const auto& each) {
        return each.measure == measure && each.pass == pass;
    });
}

static std::optional<int> ReadNumber(const std::string& text, int first, int last)
{
    bool isNumber;
    const int number = QString::fromStdString(text).toInt(&isNumber);
    return isNumber && number >= first && number <= last ? std::optional(number) : std::nullopt;
}

bool CInstructionGrid::IsEnd(const std::string& text)
{
    return QString::fromStdString(text).compare(End, Qt::CaseInsensitive) == 0;
}

std::optional<std::string> CInstructionGrid::OnValidateCell(int row, int col,
                                                            const std::string& text)
{
    if (col == Reason || (col == GoTo && (text.empty() || IsEnd(text))))
        return {};
    if (col == Time) {
        const auto pass = ReadNumber(text, 1, MostPasses);
        if (!pass)
            return "Type 1 for the first time, 2 for the second and so on.";
        const CInstruction& edited = m_instructions[std::size_t(row - 1)];
        if (*pass != edited.pass && IsTaken(edited.measure, *pass))
            return "This measure already has an instruction for that time.";
        return {};
    }
    if (ReadNumber(text, m_firstNumber, m_lastNumber))
        return {};
    return "There is no such measure. The song has measures " + std::to_string(m_firstNumber) +
           " to " + std::to_string(m_lastNumber) + "." +
           (col == GoTo ? " Type \"end\" where playing ends." : "");
}

bool CInstructionGrid::StoreCellStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode)
{
    const std::string text = style.value.value_or("");
    if (row > int(m_instructions.size()))
        m_instructions.push_back({ .measure = -1 });
    CInstruction& edited = m_instructions[std::size_t(row - 1)];
    if (col == Measure) {
        const int measure = std::stoi(text) - m_firstNumber;
        if (measure == edited.measure)
            return true;
        int pass = 1;
        while (IsTaken(measure, pass))
            ++pass;
        edited.measure = measure;
        edited.pass = pass;
    } else if (col == Time) {
        edited.pass = std::stoi(text);
    } else if (col == GoTo) {
        edited.target.reset();
        if (!text.empty())
            edited.target = IsEnd(text) ? int(NE::CBranchInstruction::EndOfSong)
                                        : std::stoi(text) - m_firstNumber;
    } else {
        edited.reason = text;
    }
    return true;
}

bool CInstructionGrid::OnCellEditFinished(int, int)
{
    ShowAll();
    m_onChange();
    return true;
}

void CInstructionGrid::RemoveCurrentRow()
{
    const auto cell = GetCurrentCell();
    if (!TransferCurrentCell(false) || !cell || cell->row > int(m_instructions.size()) ||
        !ShowsRows({ cell->row }))
        return;
    const CInstruction removed = m_instructions[std::size_t(cell->row - 1)];
    m_instructions.erase(m_instructions.begin() + cell->row - 1);
    for (CInstruction& each : m_instructions) { // later times come sooner now
        if (each.measure == removed.measure && each.pass > removed.pass)
            --each.pass;
    }
    ShowAll();
}

}

// ---- The dialog ---------------------------------------------------------------------------------

static void AskForRepeatInstructions(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    NE::CConductor& conductor = *song.GetConductor();
    CInstructions instructions = ReadInstructions(conductor, NE::BranchList::InEffect);
    const CInstructions signs = ReadInstructions(conductor, NE::BranchList::Computed);

    CSongForm form(song, "Repeat Instructions");
    auto* grid = new CInstructionGrid(instructions, song, [&] { form.Changed(); });
    form.Widget("", grid, instructions);
    form.Require([grid] { return grid->TransferCurrentCell(); }, ""); // the table says why
    form.Button("Remove", [&] { grid->RemoveCurrentRow(); })
        .Tip("Remove the instruction in the current row");
    form.Beside().Button("As the signs say", [&] {
        grid->TransferCurrentCell(false);
        instructions = signs;
        grid->ShowAll();
    });
    auto* order = new QLabel(QString::fromStdString(DescribePlayOrder(song)));
    order->setWordWrap(true);
    order->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    form.Widget("Played", order);
    grid->setFocus();
    form.EditLive([&](CUndoManager* undo) { WriteInstructions(undo, conductor, instructions); },
                  [&] { order->setText(QString::fromStdString(DescribePlayOrder(song))); });
}

static const CCommands commands = {
    { .name = "RepeatInstructions",
      .text = "Repeat &instructions...",
      .letters = "qrin",
      .status = "Choose in which order the measures are played",
      .run = AskForRepeatInstructions },
};
