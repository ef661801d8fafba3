// Edits that give a shape other knots while clusters displace it. The shape that it has without clusters gets the same knots, and
// stays what it is: worked back from where its vertices are shown, it would bend wherever clusters move neighbours differently.
#pragma once
#include <array>
#include <vector>

#include "nurbs/records.h"

struct Cl_Grid;
struct Cl_Shape;
struct Dag_node;

/// A curve or surface, shown and without clusters.
struct Cl_RestNet {
    std::array<zq_surface::Direction, 2> ways;  ///< a curve has one
    std::vector<double> points;                 ///< of each where it is shown, then where it would be
};

/// The node's geometry is about to be edited: the next evaluation knows then what it was.
void CL_note_rest_shape(const Dag_node* node);
/// Puts vertices where the edit would have taken them without clusters. Nothing happens where it did more to the shape than to give it
/// other knots, a higher degree or other ends.
void CL_take_over_rest_shape(const Cl_Shape& shape, const std::vector<Cl_RestNet>& before,
                             const std::vector<Cl_Grid>& grids);
