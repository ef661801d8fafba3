// Several commands may have one body meet others, as where there is one for each plate that a drill comes to. Each has to know what users
// have cut along the lines of the others.
#pragma once
#include <memory>
#include <utility>
#include <vector>

#include "commands/drawn_sources.h"
#include "commands/trim/body_cuts.h"

struct MetSurface;
struct TrimFaces;

/// What others have drawn on the body. None where users have cut it along nothing of that.
std::vector<BodyCuts::Other> MO_lines_of_other_meetings(const Dag_node* body);
/// What others have drawn on all that the body meets, where users have cut that along it.
std::vector<const MO_Curve_on_Surface*> MO_cuts_by_other_meetings(const Dag_node* body);
/// Users have united bodies, or cut them out of each other, and have put them into this group since. What they have left of the face then,
/// with the curves where they are now. Null is all of it.
std::shared_ptr<const TrimFaces> MO_left_below(const Dag_node* group, Dag_node* face);
/// Pieces that users have cut off for the group, though no line of that comes to them, are there again: it cuts them by where they lie.
void MO_give_back_for_group(const Dag_node* group, Dag_node* face);
/// That is nothing: they have cut off all of it, or hidden it, as it lay where the others were cut off.
bool MO_has_gone_below(const Dag_node* group, Dag_node* face);
/// Its command knows what users have cut off the body along it, and sees to that itself.
bool MO_is_cut_as_meant(const MO_Curve_on_Surface* line);
/// Those below the group note what users have cut off by then: from now on they cut the faces for the group, too.
void MO_let_meetings_learn(const Dag_node* group, const std::vector<MetSurface>& faces);
/// So many trims of the face count for the body: the next one is along what a group meets that holds the body. `INT_MAX` where there is none.
int MO_stages_before_groups(const Dag_node* body, const Dag_node* face);
/// Users have cut the face for such a group before they cut the body. From now on what the body loses is cut first, and both know all of it.
void MO_cut_before_groups(const Dag_node* body, Dag_node* face,
                          const std::vector<MO_Curve_on_Surface*>& lines);
/// Another command has the face meet something below the group.
bool MO_is_met_below(const Dag_node* group, const Dag_node* face);
/// Users have hidden the face, as it lies where they have cut off its body, or a group with that, along the lines of another command.
bool MO_is_hidden_by_other_meetings(const Dag_node* face);
/// What the same surfaces of a body have drawn on others, with their numbers among these.
std::vector<std::pair<MO_Curve_on_Surface*, size_t>> MO_lines_elsewhere(const Dag_node* body,
                                                                        const DrawnSources& among);
