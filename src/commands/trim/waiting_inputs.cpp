#include "commands/trim/waiting_inputs.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "commands/command.h"
#include "commands/commands.h"
#include "commands/trim/absent.h"
#include "scene/shapes/geometry.h"

namespace {

bool canDoWithout(const BaseCommand& object, const std::vector<CommandThing>& inputs) {
    const std::unique_ptr<BaseCommand> others = object.clone();
    const auto mayGo = [&](const CommandThing& input) { return others->takeOut(input); };
    return others && std::ranges::all_of(inputs, mayGo) && others->validate() == 0;
}

}  // namespace

bool MO_wait_with_inputs(const MO_Command& command) {
    std::vector<CommandThing> waiting;
    for (const MO_CmdReference* input = command.constructors; input; input = input->next)
        if (input->contact && MO_is_absent(input->node)) waiting.push_back(*input);
    if (waiting.empty()) return false;
    std::vector<Output<Dag_node*>> results;
    for (const MO_CmdReference* made = command.targets; made; made = made->next) {
        // Others end at what it draws, and get back what it has changed.
        if (made->curve || MO_cmd_is_constructor(&command, made->node)) return false;
        if (DAG_get_zq_surface(made->node) || DAG_get_zq_spline(made->node) || MO_is_absent(made->node))
            results.emplace_back(made->node);
    }
    if (results.empty() || canDoWithout(*command.object, waiting)) return false;
    MO_wait_together(results);
    return true;
}
