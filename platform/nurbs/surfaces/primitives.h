// Surfaces of known shape, and those that a curve or two leave behind. All are exact. Builders answer null for input
// that makes no surface; normals of closed shapes point outwards.
//
// Angles are radians, counted right-handed about the axis.
#pragma once
#include "nurbs/fwd.h"

/// u runs about the z axis from 0 to 2 pi, v from the south to the north pole.
zq_surface* zq_srf_sph(const double* centre, double radius);
/// u runs about the axis from 0 to 2 pi, v from the first point to the second, by length.
zq_surface* zq_srf_cyl(const double* from, const double* to, double radius);
zq_surface* zq_srf_cne(const double* from, const double* to, double radiusFrom, double radiusTo);
/// u runs about the axis, v about the tube, from its outer side on.
zq_surface* zq_srf_tor(const double* centre, const double* axis, double major, double minor);
/// The part between two angles about the axis, which count from the direction `start`, and two about the tube. `error`
/// is 1 for radii and angles, 2 for an axis and a start that make no torus.
zq_surface* zq_srf_tor_seg(const double* centre, const double* axis, double major, double minor,
                           const double* start, double u0, double u1, double v0, double v1,
                           int* error = nullptr);

/// The parallelogram with a corner in P, u towards Q and v towards R.
zq_surface* zq_srf_pln(const double* P, const double* Q, const double* R);
/// The part of a plane that covers a box.
zq_surface* zq_srf_ipl(const double* point, const double* normal, const zq_mmbox* box);
/// origin + u A + v B, over the first two coordinates of a box.
zq_surface* zq_pln_from_axes_and_box(const double* origin, const double* A, const double* B,
                                     const zq_mmbox* box);
/// Corners at (u start, v start), (u start, v end), (u end, v start), (u end, v end).
zq_surface* zq_srf_bilin(const double* P00, const double* P01, const double* P10, const double* P11,
                         int dim = 3);

/// What two curves make together: a point for each pair of theirs. It has to be linear in both.
using ZqSurfaceRule = void (*)(const double* P, const double* Q, const double* data, double* out);
/// A surface with one curve's parameters in u, another's in v.
zq_surface* zq_srf_aff(const zq_spline* alongU, const zq_spline* alongV, ZqSurfaceRule rule,
                       const double* data);
/// P + Q + data
void zq_fn_srf_sum(const double* P, const double* Q, const double* data, double* out);

/// The curve, in u, moved over a distance in a direction, while v runs from v0 to v1.
zq_surface* zq_srf_extr_bs(const zq_spline* profile, const double* direction, double distance, double v0,
                           double v1);
/// The directrix, in u, moved along the generatrix.
zq_surface* zq_tab_cyl(const zq_spline* directrix, const zq_spline* generatrix);

/// A whole turn about the axis through two points: u runs about it, v along the profile.
zq_surface* zq_srf_rev_fit(const zq_spline* profile, const double* p1, const double* p2,
                           int* error = nullptr);
/// A turn about an axis, given by a point and a direction: u runs along the profile, v about the axis from one angle to
/// the other, both with changed sign when the turn goes backwards.
zq_surface* zq_srf_rev_seg_fit(const zq_spline* profile, const double* point, const double* axis,
                               double angle0, double angle1, int* error = nullptr);

/// The same while the profile climbs along the axis, by the pitch in a whole turn and from 0 at the first angle. Radii are
/// exact, heights right within the tolerance.
zq_surface* zq_srf_rev_seg_fit_helix(const zq_spline* profile, const double* point, const double* axis,
                                     double pitch, double angle0, double angle1, double tolerance,
                                     int* error = nullptr);
/// The profile, in u, turned and lifted about the axis like a curve, in v, that runs about the z axis at a distance of 1.
zq_surface* zq_srf_rev_along(const zq_spline* profile, const zq_spline* way, const double* point,
                             const double* axis);

/// Straight lines between points with the same parameter, which runs over [t0, t1] along them: in v (direction 1) or u.
zq_surface* zq_srf_rule(const zq_spline* a, const zq_spline* b, double t0, double t1, int direction = 1);
/// The same between points at the same share of both lengths, for the two pieces of a curve.
zq_surface* zq_srf_rul_albs(const zq_curve* pair, double tolerance);

/// The surface between four curves, given in the order in which they go round, each in any direction. The first lies at
/// the start of v, the second at the end of u. Corners that don't quite meet are drawn together. One curve may be null:
/// a straight line takes its place, or a point where its neighbours meet.
zq_surface* zq_srf_4bs(const zq_spline* a, const zq_spline* b, const zq_spline* c, const zq_spline* d);
