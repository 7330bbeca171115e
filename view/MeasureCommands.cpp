#include "engine/model/Conductor.h"
#include "engine/model/Error.h"
#include "engine/notation/Score.h"
#include "view/ScoreEdit.h"
#include "view/SongForm.h"

#include <QHeaderView>
#include <QPushButton>
#include <QTableWidget>
#include <QVBoxLayout>

#include <map>

// Commands for whole measures: taking them out, and in which order they are played.

namespace {

// -- Taking measures out ----------------------------------------------------------------------

void AskAndRemoveMeasures(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    NE::CConductor& conductor = *song.GetConductor();
    const auto region = view.GetRegion().Get();
    int first = region ? region.from.measure : view.GetCurrentMeasure();
    int last = region ? region.GetLastMeasure() : first;
    CSongForm form(song, "Delete Measures");
    form.Measures("Measures", first, last);
    form.Require([&] { return std::abs(last - first) + 1 < conductor.GetMeasureCount(); },
                 "A song needs at least one measure.");
    if (!form.Ask())
        return;
    view.GetRegion().Clear();
    view.ClearSelection();
    view.SetCurrentMeasure(first);
    view.Edit("Delete Measures",
              [&](CUndoManager* undo) { conductor.DeleteMeasures(undo, first, last - first + 1); });
}

// -- The order in which measures are played ---------------------------------------------------

// At the end of the measure, when it is played for that time, the music goes on elsewhere. Measures as
// the user counts them.
struct CJump
{
    int measure, time, target; // 0: the song ends
    std::string reason;
};

std::vector<CJump> GetJumps(NE::CConductor& conductor, int offset)
{
    std::vector<CJump> jumps;
    for (const auto& jump : conductor.ListPlayOrder(NE::BranchList::InEffect).jumps) {
        const bool ends = jump.target >= conductor.GetMeasureCount();
        jumps.push_back(
            { jump.from + offset, jump.pass, ends ? 0 : jump.target + offset, jump.text });
    }
    return jumps;
}

void SetJumps(CUndoManager* undo, NE::CConductor& conductor, int offset,
              const std::vector<CJump>& former, const std::vector<CJump>& jumps)
{
    constexpr auto InEffect = NE::BranchList::InEffect;
    for (auto jump = former.rbegin(); jump != former.rend(); ++jump) {
        const int measure = jump->measure - offset;
        conductor.SetBranchInstruction(undo, InEffect, measure, jump->time, measure + 1, {});
    }
    for (const CJump& jump : jumps)
        conductor.SetBranchInstruction(undo, InEffect, jump.measure - offset, jump.time,
                                       jump.target ? jump.target - offset
                                                   : int(NE::CBranchInstruction::EndOfSong),
                                       jump.reason);
}

// "1-8, 1-6, 9-12".
std::string DescribeOrder(const std::vector<CJump>& jumps, int first, int last)
{
    constexpr std::size_t Longest = 24; // stretches
    std::map<int, int> times;
    std::string order;
    int start = first;
    std::size_t stretches = 0;
    const auto add = [&](int end) {
        order += (order.empty() ? "" : ", ") + std::to_string(start) +
                 (end > start ? "-" + std::to_string(end) : "");
        ++stretches;
    };
    for (int measure = first; measure <= last && stretches < Longest; ++measure) {
        const int time = ++times[measure];
        const auto jump = std::find_if(jumps.begin(), jumps.end(), [&](const CJump& one) {
            return one.measure == measure && one.time == time;
        });
        if (jump == jumps.end()) {
            if (measure == last)
                add(last);
            continue;
        }
        add(measure);
        if (!jump->target)
            return order;
        start = jump->target;
        measure = start - 1;
    }
    return order + (stretches == Longest ? ", ..." : "");
}

class CJumpTable : public QWidget
{
public:
    CJumpTable(std::vector<CJump>& jumps, std::function<void()> changed)
        : m_jumps(jumps), m_changed(std::move(changed))
    {
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(0, 0, 0, 0);
        layout->addWidget(&m_table);
        m_table.setColumnCount(4);
        m_table.setHorizontalHeaderLabels({ "After measure", "Time", "Then go to", "Reason" });
        m_table.horizontalHeader()->setStretchLastSection(true);
        m_table.verticalHeader()->hide();
        m_table.setMinimumSize(460, 170);
        m_table.setAccessibleName("Jumps");
        connect(&m_table, &QTableWidget::cellChanged, this, [this] { Take(); });

        auto* buttons = new QHBoxLayout;
        const auto button = [&](const char* text, auto work) {
            auto* made = new QPushButton(text);
            made->setAutoDefault(false);
            connect(made, &QPushButton::clicked, this, work);
            buttons->addWidget(made);
        };
        button("Add", [this] {
            m_jumps.push_back(m_jumps.empty() ? CJump{ 1, 1, 1, "" } : m_jumps.back());
            Fill();
        });
        button("Remove", [this] {
            const int row = m_table.currentRow();
            if (row >= 0 && row < int(m_jumps.size()))
                m_jumps.erase(m_jumps.begin() + row);
            Fill();
        });
        buttons->addStretch();
        layout->addLayout(buttons);
        Fill();
    }

    void Fill()
    {
        const QSignalBlocker quiet(m_table);
        m_table.setRowCount(int(m_jumps.size()));
        for (int row = 0; row < int(m_jumps.size()); ++row) {
            const CJump& jump = m_jumps[row];
            const QString texts[] = { QString::number(jump.measure), QString::number(jump.time),
                                      jump.target ? QString::number(jump.target) : "end",
                                      QString::fromStdString(jump.reason) };
            for (int column = 0; column < 4; ++column)
                m_table.setItem(row, column, new QTableWidgetItem(texts[column]));
        }
        m_changed();
    }

private:
    void Take()
    {
        for (int row = 0; row < m_table.rowCount(); ++row) {
            const auto text = [&](int column) { return m_table.item(row, column)->text(); };
            m_jumps[row] = { text(0).toInt(), text(1).toInt(),
                             text(2) == "end"    ? 0
                             : text(2).isEmpty() ? -1
                                                 : text(2).toInt(),
                             text(3).toStdString() };
            if (text(2) != "end" && !m_jumps[row].target)
                m_jumps[row].target = -1; // no number
        }
        m_changed();
    }

    std::vector<CJump>& m_jumps;
    const std::function<void()> m_changed;
    QTableWidget m_table;
};

void AskForPlayOrder(CBVView& view)
{
    constexpr int MostTimes = 16;
    NE::CSong& song = *view.GetSong();
    NE::CConductor& conductor = *song.GetConductor();
    const int offset = song.GetFirstMeasureNumber();
    const int first = offset, last = offset + conductor.GetMeasureCount() - 1;
    const std::vector<CJump> former = GetJumps(conductor, offset);
    std::vector<CJump> jumps = former;
    bool asSigns = false;

    CForm form("Repeat Instructions");
    auto* table = new CJumpTable(jumps, [&] { form.Changed(); });
    form.Widget("", table);
    form.Note([&] { return "Played: " + DescribeOrder(jumps, first, last); });
    form.EndButton("As the signs say", asSigns);
    form.Require(
        [&] {
            return asSigns || std::all_of(jumps.begin(), jumps.end(), [&](const CJump& jump) {
                       return jump.measure >= first && jump.measure <= last && jump.time >= 1 &&
                              jump.time <= MostTimes &&
                              (!jump.target || (jump.target >= first && jump.target <= last));
                   });
        },
        "Measures must be in the song, from " + std::to_string(first) + " to " +
            std::to_string(last) + ", and times from 1 to " + std::to_string(MostTimes) + ".");
    if (!form.Ask())
        return;
    view.Edit("Repeat Instructions", [&](CUndoManager* undo) {
        asSigns ? conductor.ResetBranchInstructions(undo, false)
                : SetJumps(undo, conductor, offset, former, jumps);
    });
}

const CCommands commands = {
    { .name = "RemoveMeasures",
      .id = 35253,
      .text = "&Remove (delete) measures...",
      .letters = "qrm qdm",
      .status = "Take measures out of the song, with their music",
      .run = AskAndRemoveMeasures,
      .enabled = NeedsPages },
    { .name = "RepeatInstructions",
      .id = 42844,
      .text = "Repeat &instructions...",
      .letters = "qrin",
      .status = "Choose in which order measures are played",
      .run = AskForPlayOrder,
      .enabled = NeedsPages },
};

}
