#include "commands/copied_inputs.h"

#include <algorithm>
#include <vector>

#include "commands/history.h"
#include "construction/contacts/copied_contacts.h"
#include "scene/copies/copied_places.h"

namespace {

CommandThing onCopy(const CommandThing& input, const CopiedPlaces& copied) {
    if (input.contact) return MO_contact_on_copy(*input.contact, copied);
    return copied.onCopy(DagNodeInstance(input.node, input.path()));
}

bool drawsOnCopied(const MO_Command& command, const CopiedPlaces& copied) {
    for (const MO_CmdReference* its = command.targets; its; its = its->next)
        if (copied.copies.contains(its->curve ? its->curve->surfaceNode : its->node)) return true;
    return false;
}

}  // namespace

void MO_cmd_go_over_to_copies(const CopiedPlaces& copied) {
    const CommandsInUse inUse;
    for (MO_Command* command : MO_cmd_users(copied.group, NodeUse::Read)) {
        if (drawsOnCopied(*command, copied)) {
            MO_cmd_delete(command);
            continue;
        }
        std::vector<CommandThing> inputs;
        for (const MO_CmdReference* its = command->constructors; its; its = its->next)
            if (!its->isPart && copied.have(its->node, its->path())) inputs.push_back(*its);
        for (CommandThing& input : inputs) {
            CommandThing copy = onCopy(input, copied);
            input.isSameInput = copy.isSameInput = true;  // and no other part of its curve
            MO_cmd_replace(command, input, copy);
        }
    }
}
