// Where curves and surfaces meet. A header names the partners, which stay their owners' and have to outlive it, and
// receives what was found, ordered along the first curve. Every place found lies within the tolerance of both.
//
// Partners that lie on each other within the tolerance for a stretch give one overlap: a range, not a cloud of points.
// A touch is one place, like a crossing.
//
// The searches answer 0, with or without places found, and -1 for null or damaged input, which finds nothing.
#pragma once
#include <memory>
#include <vector>

#include "nurbs/fwd.h"

/// Two curves at one place; an overlap goes on to (end1, end2), end1 being the larger parameter of the first curve.
struct zq_ccxd {
    double t1 = 0, t2 = 0;
    double point[3] = {};  ///< midway between the curves
    double distance = 0;   ///< that is left between them
    bool overlap = false;
    double end1 = 0, end2 = 0;
    double endPoint[3] = {};
};

struct zq_ccxh {
    const zq_curve* curve1 = nullptr;
    const zq_curve* curve2 = nullptr;
    double tolerance = 0;
    std::vector<zq_ccxd> hits;
};

/// The plain forms work with `ZQ_tol_dist`. Curves in the plane and in space don't mix. Closer than 1e-10 of their largest
/// coordinate no two can be told apart.
std::unique_ptr<zq_ccxh> zq_bld_ccxh(const zq_curve* curve1, const zq_curve* curve2);
std::unique_ptr<zq_ccxh> zq_bld_ccxh_eps(const zq_curve* curve1, const zq_curve* curve2, double tolerance);
int zq_x_crv_crv(zq_ccxh* header);
int zq_x_crv_crv_eps(zq_ccxh* header);
/// The first curve with itself: each crossing once, t1 before t2, and one for each pair of passages through a place. The
/// joint of a closed curve is none. Where the curve folds straight back over itself is an overlap.
int zq_x_crv_self(zq_ccxh* header);

struct zq_csxd {
    double t = 0;
    double uv[2] = {};
    double curvePoint[3] = {};
    double surfacePoint[3] = {};
    double distance = 0;  ///< between the two
    bool overlap = false;
    double end = 0;  ///< an overlap goes on to here
    double endUv[2] = {};
};

struct zq_csxh {
    const zq_curve* curve = nullptr;
    const zq_surface* surface = nullptr;
    double tolerance = 0;
    std::vector<zq_csxd> hits;
};

std::unique_ptr<zq_csxh> zq_bld_csxh_eps(const zq_curve* curve, const zq_surface* surface, double tolerance);
int zq_x_crv_srf_eps(zq_csxh* header);
/// The same for a lone spline, whatever curve the header names.
int zq_x_bs_srf_spec_eps(const zq_spline* spline, const zq_surface* surface, zq_csxh* header);

/// A line's place on a surface: point + t direction. An overlap goes on to `end`.
struct ZqRayHit {
    double t = 0;
    double uv[2] = {};
    double point[3] = {};
    bool overlap = false;
    double end = 0;
};
/// With `ahead` set, only what lies at the point or before it in the direction. The hits are ordered by t.
int zq_x_ray_srf_eps(const double* point, const double* direction, const zq_surface* surface, int ahead,
                     double tolerance, std::vector<ZqRayHit>* hits);

/// Walks from t to where the spline meets a plane. 1 with the new t and its point, 0 when it doesn't get there.
int zq_x_ebs_pln_it(const zq_spline* spline, const double* origin, const double* normal, double tolerance,
                    double* t, double* point);
