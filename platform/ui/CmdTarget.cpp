#include "platform/ui/CmdTarget.h"

#include "platform/ui/Command.h"
#include "platform/ui/WinApp.h"

#include <stdexcept>
#include <utility>

CCommandId::CCommandId(const char* name)
{
    const CCommandRow* row = FindCommand(std::string(name));
    if (!row)
        throw std::logic_error("No command is called " + std::string(name));
    m_number = row->id;
}

static bool Update(const CCommandRow& row, CCmdTarget& target, unsigned place, CCmdUI& ui)
{
    // Panes only show a text.
    const bool runs = row.run.call != nullptr;
    if (runs ? !row.run.Fits(target) : !row.label.Fits(target))
        return false;
    ui.enabled = runs && row.run.isEnabled(target) &&
                 (!row.enabled.Fits(target) || row.enabled.call(target, row, place));
    if (row.checked.Fits(target))
        ui.check = row.checked.call(target, row, place);
    if (row.label.Fits(target))
        ui.text = row.label.call(target, row, place);
    return true;
}

const CCommandRow* CCmdTarget::s_running = nullptr;

// Until the command has ended, also by an exception.
struct CRunning
{
    CRunning(const CCommandRow*& running, const CCommandRow& row)
        : m_running(running), m_outer(std::exchange(running, &row))
    {
    }
    ~CRunning() { m_running = m_outer; }

    const CCommandRow*& m_running;
    const CCommandRow* const m_outer;
};

bool CCmdTarget::OnCmdMsg(const CCommand& command)
{
    for (const CCommandRow* row : GetCommandRows(command.id)) {
        const unsigned place = command.id - row->id;
        if (command.task == CCommand::Update && Update(*row, *this, place, *command.ui))
            return true;
        if (command.task == CCommand::Update || !row->run.Fits(*this))
            continue;
        if (command.task == CCommand::Run) {
            const CRunning running(s_running, *row);
            row->run.call(*this, *row, place);
        }
        return true;
    }
    return false;
}

CCmdUI CCmdTarget::QueryCommand(CCommandId id)
{
    CCmdUI ui;
    OnCmdMsg({ id, CCommand::Update, &ui });
    return ui;
}

bool CCmdTarget::SendCommand(CCommandId id)
{
    const CCommandRow* row = FindCommand(id);
    CWinApp* app = CWinApp::Get();
    if (app && app->IsBusy())
        return false;
    if (app && !(row && row->interrupts))
        app->BeforeInput();
    return QueryCommand(id).enabled && OnCmdMsg({ id });
}
