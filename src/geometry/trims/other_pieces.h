// One thing may enclose several pieces of a surface, as in both walls of a tube. Users cut them out at once or one by one, and mean the
// same: what is drawn with one thing is cut out by one stage, which knows it again as a whole.
#pragma once
#include <optional>
#include <vector>

#include "geometry/trims/stages.h"

/// Stages that picked points mean, mostly one, and which further curves they are cut along then.
struct MeantStages {
    int first, last;
    std::vector<MO_Curve_on_Surface*> further;

    bool isSameAs(const MeantStages& other) const { return first == other.first && last == other.last; }
};
/// Those that have cut out other pieces of what encloses the points. Nothing where there are none, or where the points lie beside what the
/// curves enclose. `free` are curves that no stage has taken.
std::optional<MeantStages> MO_stages_of_other_pieces(Dag_node* surface, UvPoints points,
                                                     const std::vector<MO_Curve_on_Surface*>& free);
