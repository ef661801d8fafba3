// Blend curves that stay in a construction plane: their points lie in it, and their directions. When the plane moves, free points go
// along, and others go to where it meets what they lie on.
#pragma once
#include "nurbs/fwd.h"

struct MO_Blend_Curve;
struct MO_Blend_Curve_Pt;
struct VO_Displayable;

enum class BlendPlaneStatus : int {
    Set = 0,
    IsCircular = 2,  ///< the curve rests on itself
    OnCloud = 3,
    NoPlace = 4,  ///< what a point lies on doesn't meet the plane
};

/// Undoable. Where it can't be, nothing changes, and `refusing` is the first point that has no place in the plane.
BlendPlaneStatus MO_blend_curve_set_plane(MO_Blend_Curve* curve, VO_Displayable* plane,
                                          MO_Blend_Curve_Pt** refusing = nullptr);
/// The points stay where they are.
void MO_blend_curve_clear_plane(MO_Blend_Curve* curve);
/// True for points of a curve without a plane.
bool MO_blend_point_is_in_plane(const MO_Blend_Curve_Pt* point);

// For the curve's own run

/// Brings its points into the plane, as far as they can go.
void MO_blend_curve_follow_plane(MO_Blend_Curve& curve);
/// What was built through them swings a little to the sides.
void MO_blend_curve_flatten(const MO_Blend_Curve& curve, zq_spline& spline);
