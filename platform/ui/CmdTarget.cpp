#include "platform/ui/CmdTarget.h"

const CCommandEntry* CCmdTarget::FindIn(const std::vector<CCommandEntry>& table, unsigned id,
                                        bool update)
{
    for (const CCommandEntry& entry : table) {
        if (entry.ids.Has(id) && (update ? bool(entry.update) : bool(entry.run)))
            return &entry;
    }
    return nullptr;
}

const CCommandEntry* CCmdTarget::FindCommand(unsigned, bool) const { return nullptr; }

bool CCmdTarget::OnCmdMsg(const CCommand& command)
{
    const CCommandEntry* entry = FindCommand(command.id, command.task == CCommand::Update);
    if (!entry)
        return false;
    if (command.task == CCommand::Update)
        entry->update(*this, *command.ui);
    else if (command.task == CCommand::Run)
        entry->run(*this, command.id);
    return true;
}

CCmdUI CCmdTarget::QueryCommand(unsigned id)
{
    CCmdUI ui(id);
    OnCmdMsg({ id, CCommand::Update, &ui });
    if (!ui.enabled)
        ui.enabled = OnCmdMsg({ id, CCommand::Find });
    return ui;
}

bool CCmdTarget::SendCommand(unsigned id) { return *QueryCommand(id).enabled && OnCmdMsg({ id }); }
