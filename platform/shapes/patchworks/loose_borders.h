// Where faces that hang together end, and none of the others goes on.
#pragma once
#include <span>
#include <vector>

#include "base/box_tree.h"
#include "nurbs/fwd.h"

struct LooseBorder {
    qxLinear::Point middle;
    qx::Box around;
};
/// Neighbours may lie so far apart; borders that are hardly longer than that don't count.
std::vector<LooseBorder> MS_loose_borders(std::span<const zq_face* const> faces, double together);
/// Within the box a face ends so far from all others that none of them can go on there. Takes next to no time, but sees nothing of borders
/// that others run beside.
bool MS_end_far_from_others(std::span<const zq_face* const> faces, const qx::Box& within, double together);
