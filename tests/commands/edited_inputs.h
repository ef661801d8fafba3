// Commands whose inputs are replaced, taken out, turned round and given back, in any order. Afterwards the scene is what a new command makes
// of the inputs that are left, and those that have left are as they were drawn. A kind is a line in a table: see edited_inputs.cpp.
#pragma once
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "commands/commands.h"

namespace commands_test {

struct EditedInputs {
    using Nodes = std::span<Dag_node* const>;

    const char* name;
    int number;
    /// Into the scene; each number is another shape. The command gets the first ones, others wait.
    std::function<Dag_node*(int)> draw;
    int count;   ///< that it reads
    int fewest;  ///< it can do with so many
    std::function<std::unique_ptr<BaseCommand>(Nodes)> make;
    bool isTurned = true;  ///< they are turned round as well
    bool isMoved = true;   ///< they are moved as well
    int kept = 0;          ///< so many of the first ones are what it is about: nothing takes their place
    std::function<CommandThing(Dag_node*)> thing =
        {};  ///< by which it knows an input; null for the node or the whole curve
};

void PrintTo(const EditedInputs& kind, std::ostream* out);  ///< for its failures
void testEditedInputs(const EditedInputs& kind, unsigned seed);

}  // namespace commands_test
