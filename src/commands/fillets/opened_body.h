// Whether a command that cuts the faces of a body, and puts others in their place, closes it again.
#pragma once
#include <vector>

#include "base/box_tree.h"
#include "commands/command.h"

/// `drawn`: along what the command cuts the surfaces. `before`: the faces that it has read; `made`: all that it shows; `taken`: around the
/// edges that have gone for it. Where the body was open before, there is no telling, and the answer is false.
bool MO_leaves_body_open(const std::vector<Input<Dag_node*>>& surfaces,
                         const std::vector<Output<MO_Curve_on_Surface*>>& drawn,
                         const std::vector<const zq_face*>& before, const std::vector<ZqOwnedFaces>& made,
                         const qx::Box& taken, double together);
