// Surface nodes are cut along lines of their parameters, and all that lies on them with them. All of it can be undone.
#pragma once
#include <span>
#include <vector>

struct Dag_node;

/// Cuts a surface along lines of constant u and of constant v. The node keeps the piece with the lowest parameters; the others
/// become nodes right behind it, strip by strip of u, and by v within a strip. Pieces begin at parameter 0 in the directions that
/// were cut.
///
/// Trimmed regions and curves on the surface are cut too, and looks, vertices and curves in selection sets go with the pieces.
/// A piece that the trims have cut away altogether doesn't come into being. A periodic direction is only opened along its first
/// line. Commands that made the surface let go of it.
///
/// Lines on the sides or beyond them don't count, but for the seam of a periodic direction. False, and no change, when none is
/// left; `pieces` gets the new nodes.
bool MO_detach_surface_at_knots(Dag_node* surface, std::span<const double> u, std::span<const double> v,
                                std::vector<Dag_node*>* pieces = nullptr);

/// Does so wherever knots lie within the tolerance of each other, for there may be creases. The faces of a shell are
/// divided there, get surfaces of their own and stay in it. False, and no change, when there is no such place, and for
/// other nodes.
bool MO_detach_at_multi_knots(Dag_node* node, double tolerance);
