// Several commands may have one body meet others, as where there is one for each plate that a drill comes to. Each has to know what users
// have cut along the lines of the others.
#pragma once
#include <utility>
#include <vector>

#include "commands/drawn_sources.h"
#include "commands/trim/body_cuts.h"

/// What others have drawn on the body. None where users have cut it along nothing of that.
std::vector<BodyCuts::Other> MO_lines_of_other_meetings(const Dag_node* body);
/// What others have drawn on all that the body meets, where users have cut that along it.
std::vector<const MO_Curve_on_Surface*> MO_cuts_by_other_meetings(const Dag_node* body);
/// What the same surfaces of a body have drawn on others, with their numbers among these.
std::vector<std::pair<MO_Curve_on_Surface*, size_t>> MO_lines_elsewhere(const Dag_node* body,
                                                                        const DrawnSources& among);
