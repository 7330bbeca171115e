#include "platform/ui/CmdTarget.h"

const CCommandTable& CCmdTarget::GetCommandTable() const
{
    static const CCommandTable empty{ nullptr, {} };
    return empty;
}

bool CCmdTarget::OnCmdMsg(const CCommand& command)
{
    for (auto* table = &GetCommandTable(); table; table = table->base) {
        for (const CCommandEntry& entry : table->entries) {
            if (!entry.ids.Has(command.id))
                continue;
            if (command.task == CCommand::Update && entry.update) {
                entry.update(*this, *command.ui);
                return true;
            }
            if (command.task != CCommand::Update && entry.run) {
                if (command.task == CCommand::Run)
                    entry.run(*this, command.id);
                return true;
            }
        }
    }
    return false;
}

CCmdUI CCmdTarget::QueryCommand(unsigned id)
{
    CCmdUI ui(id);
    OnCmdMsg({ id, CCommand::Update, &ui });
    if (!ui.enabled)
        ui.enabled = OnCmdMsg({ id, CCommand::Find });
    return ui;
}

bool CCmdTarget::SendCommand(unsigned id)
{
    return *QueryCommand(id).enabled && OnCmdMsg({ id });
}
