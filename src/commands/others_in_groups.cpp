#include "commands/others_in_groups.h"

#include <unordered_set>

#include "commands/commands.h"
#include "geometry/edits/copied_parts.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/node.h"

std::vector<CommandThing> MO_things_made(const MO_Command& command) {
    std::vector<CommandThing> made;
    for (const MO_CmdReference* target = command.targets; target; target = target->next)
        if (!MO_cmd_is_constructor(&command, target->node) && !MO_cmd_is_constructor(&command, target->curve))
            made.push_back(*target);
    return made;
}

void MO_leave_others(const std::vector<CommandThing>& going) {
    std::unordered_set<const Dag_node*> results;
    for (const CommandThing& thing : going)
        if (thing.node && !thing.curve && !DAG_is_deleted(thing.node)) results.insert(thing.node);
    for (const CommandThing& thing : going) {
        if (!results.contains(thing.node) || !DAG_is_group_type(thing.node)) continue;
        std::vector<Dag_node*> others;
        bool holdsResults = false;
        for (Dag_node* child = DAG_get_first_child(thing.node); child; child = DAG_get_next(child)) {
            const Dag_node* const leaf = DAG_get_symmetric(child) ? DAG_get_first_child(child) : child;
            if (results.contains(leaf))
                holdsResults = true;
            else
                others.push_back(child);
        }
        if (!holdsResults) others = MO_others_in_copy(thing.node);
        Dag_node* outermost = thing.node;
        while (results.contains(DAG_get_parent(outermost))) outermost = DAG_get_parent(outermost);
        for (Dag_node* other : others) DAG_group_node_beside(outermost, other, true);
    }
}
