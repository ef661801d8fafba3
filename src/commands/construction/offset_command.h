// Base of the tools that offset to one side or both: what lies on each side is in a group of its own.
#pragma once
#include <vector>

#include "commands/command.h"
#include "scene/edits.h"

/// The kind tells by `resultsOn` what lies on the first side (0) or the second.
template <class Kind>
struct OffsetCommand : CommandOf<Kind> {
    Output<Dag_node*> group, firstSide, secondSide;

 protected:
    /// What else it makes, in a group already or alone, lies beside the sides.
    void gatherSides(bool areBoth, std::vector<Dag_node*> others = {}) {
        const char *const alone = "Offset", *const first = "Offset_Side1";
        const std::vector<Dag_node*> sides[] = {this->self().resultsOn(0), this->self().resultsOn(1)};
        this->gather(firstSide, sides[0], areBoth ? first : alone, 1);
        // Where the name is taken, a number follows it. What users have named keeps its own.
        if (firstSide && firstSide->name.substr(0, firstSide->name.find('#')) == (areBoth ? alone : first))
            DAG_set_name(firstSide, areBoth ? first : alone);
        this->gather(secondSide, sides[1], "Offset_Side2", 1);
        std::vector<Dag_node*> all;
        for (const int side : {0, 1}) {
            if (Dag_node* const its = side ? secondSide : firstSide)
                all.push_back(its);
            else
                all.insert(all.end(), sides[side].begin(), sides[side].end());
        }
        all.insert(all.end(), others.begin(), others.end());
        this->gather(group, all, "Offset_Group", 1);
    }
};
