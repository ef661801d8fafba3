// A surface around one of its points: where it leads, how it bends, and its normal, at poles too.
#pragma once
#include "nurbs/closest/surface_walk.h"
#include "nurbs/meeting/arcs.h"

namespace nurbs {

/// At a pole one derivative vanishes; all derivatives are then those from a little inside.
struct Surroundings {
    Vector3 place, u, v, uu, uv, vv;
    Vector3 normal, normalU, normalV;
};
Surroundings surroundingsOf(const SurfaceView& surface, const Window& domain, double u, double v);

Vector3 normalOf(const SurfaceView& surface, const Window& domain, double u, double v);

/// For those who follow curves on it, and look a little beyond its borders. Where it closes with a corner, its other side leads elsewhere:
/// it goes on there as if it were open.
SurfaceView viewToFollow(const zq_surface& surface);

/// The change of both parameters that moves a point along a direction, from the derivatives by them.
std::array<double, 2> changeAlong(const Vector3& u, const Vector3& v, const Vector3& direction);

}  // namespace nurbs
