// Points laid onto a surface from a place that is known to be near: for work that goes along in small steps.
#pragma once
#include "nurbs/closest/surface_walk.h"

/// Parameters come in as the place to start from. On a closed surface they stay next to it, across the seam too.
struct SurfaceFoot {
    double u = 0, v = 0;
    double place[3] = {};
};

/// Walks to where the surface comes nearest to the point inside the window, or on its edge. False, and no change, where the
/// way ends before that, as it may beside a pole, or in a place without a normal.
bool MS_project_point_newton(const zq_surface* surface, const double* point, const nurbs::Window& window,
                             double tolerance, SurfaceFoot& foot);
/// On the surface; or else also on what continues it, as far as twenty times its size. False also for a start outside.
bool MS_project_point_in_domain(const zq_surface* surface, const double* point, bool onlyInside,
                                double tolerance, SurfaceFoot& foot);
/// With `reach`, first only so far from the start in both parameters. Where that finds nothing, and for reach 0, the closest
/// point of all is taken.
bool MS_project_point_local(const zq_surface* surface, const double* point, double reach, double tolerance,
                            SurfaceFoot& foot);
/// Whether the point lies on the surface within the tolerance, or on the normal of its foot within the angle (radians).
/// `normal` receives that.
bool MS_project_point_on_normal(const zq_surface* surface, const double* point, double reach,
                                double tolerance, double angle, SurfaceFoot& foot, double* normal);
