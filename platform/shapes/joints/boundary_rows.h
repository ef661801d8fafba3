// The rows of control points along a surface's edges: taken from curves and other surfaces, and what a change of them does to
// the inside. Surfaces change in place.
//
// What comes for each edge is in the order v start, v end, u start, u end, unless something else is said.
#pragma once
#include <vector>

#include "shapes/joints/edge_parts.h"

/// Lays a part of an edge onto a part of a curve. First the whole surface may move so that their starts meet. With a direction,
/// everything moves only along that.
JointAlignment MS_align_edge_row_to_curve(zq_surface& surface, SurfaceEdge edge, double from, double to,
                                          const zq_spline& curve, double curveFrom, double curveTo,
                                          const JointDeviation& tolerances, bool translate = false,
                                          const double* direction = nullptr);
/// Moves a surface the way between two points, or as far as that goes along a direction.
void MS_translate_towards(zq_surface& surface, const double* from, const double* to, const double* direction);

/// Gives rows behind an edge the place beside it that they have in another surface, with the same control points: with the
/// order Tangent the first one, with Curvature two.
void MS_copy_edge_rows(zq_surface& surface, SurfaceEdge edge, const zq_surface& from, JointOrder order);

/// The same for several edges, in the order v start, u start, v end, u end: those of constant v have their rows from one surface,
/// the others from another. Position leaves an edge as it is.
void MS_restore_edge_rows(zq_surface& surface, const zq_surface& atV, const zq_surface& atU,
                          const JointOrder (&orders)[4]);

/// How the change of an edge reaches inwards.
struct BoundaryReach {
    int fixed = 1;  ///< rows that belong to the joint: 1 for its position, 2 for tangents, 3 for curvatures
    int rows = 0;   ///< how many behind them go along
    double exponent = 3;  ///< 1 lets the change fade evenly, larger ones sooner
};
/// Between its fixed rows the changed surface becomes the unchanged one again, but for what its edges take along. False, and no
/// change, for surfaces of different degrees or spans, or without rows that are free.
bool MS_blend_boundary_displacement(zq_surface& changed, const zq_surface& unchanged,
                                    const BoundaryReach (&reach)[4]);

/// Makes multiple knots single ones (directions: 1 u, 2 v, 3 both) where no point moves by more than a hundredth of the
/// surface's size, or everywhere. Answers how many knots went.
int MS_remove_multiple_knots(zq_surface& surface, int directions, bool everywhere = false);

/// The places where knots lie within the tolerance of each other. A direction of degree 1 has a corner at each inner knot.
struct MultiKnots {
    std::vector<double> u, v;
};
MultiKnots MS_multi_knots(const zq_surface& surface, double tolerance);
