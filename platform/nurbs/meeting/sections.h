// Where surfaces meet, and the curves along which a surface has a given height or turns away from a direction.
//
// Seeds are found by halving patches (`surface_seeds.h`), then branches are followed from them (`locus.h`). One tolerance e
// decides what is there, as for curves (`meetings.h`):
// - Surfaces cross where nothing is left between them. They touch where they come within e and part again to both sides:
//   then the ridge is followed, on which they are parallel across, and not the crossing, which rounding would move.
// - Two findings are one branch, or one point, when the surfaces keep within e of each other all the way between them.
//   So surfaces that press into each other by less than e still touch once.
// - Normals that differ by more than sqrt(2 e k), where the gap bends by k, belong to a crossing: further than that from the
//   ridge surfaces have parted by e.
// - An edge that lies on the other surface is a branch, followed as an edge: beyond it both may be one surface.
// - A touch is a point where they part in every direction, and a branch where they keep together along the ridge.
// - Where branches cross, both surfaces touch, and the sides change on which they lie of each other: branches end there, all in
//   the same place (`crossings.h`).
// - Surfaces that keep together all around a place, to their edges, lie on each other over an area.
#pragma once
#include <memory>
#include <vector>

#include "nurbs/fwd.h"

/// One branch. Its curves have one parameter in common: at each, the three places agree within the tolerance.
struct zq_xseg {
    zq_xseg();
    zq_xseg(zq_xseg&&) noexcept;
    zq_xseg& operator=(zq_xseg&&) noexcept;
    ~zq_xseg();

    /// One traced point: (u, v) on both surfaces, the place, and all their derivatives by the length run.
    struct Point {
        double length = 0;
        double uv1[2] = {}, uv2[2] = {}, place[3] = {};
        double duv1[2] = {}, duv2[2] = {}, direction[3] = {};
    };
    std::vector<Point> points;
    bool closed = false;
    bool tangent = false;  ///< the surfaces touch along it

    zq_curve* curve1 = nullptr;  ///< in the first surface's parameter plane; owned, like the others
    zq_curve* curve2 = nullptr;  ///< in the second one's; null where there is none
    zq_curve* space = nullptr;
};

/// A single point at which two surfaces touch.
struct zq_xtouch {
    double uv1[2] = {}, uv2[2] = {}, point[3] = {};
};

struct zq_Hsegs {
    const zq_surface* surface1 = nullptr;  ///< they stay their owners' and have to outlive the record
    const zq_surface* surface2 = nullptr;
    double tolerance = 0;
    double value = 0;  ///< for contours and horizons
    std::vector<zq_xseg> segments;
    std::vector<zq_xtouch> touches;
};

/// What the searches answer. Anything but 0 is an error to callers.
enum ZqSectionStatus {
    ZQ_SECTION_DONE = 0,
    ZQ_SECTION_BAD_INPUT = -1,
    ZQ_SECTION_COINCIDENT = -2,  ///< the surfaces lie on each other over an area: there are no curves to give
    ZQ_SECTION_UNFINISHED = -3   ///< a branch was found that could not be followed to its end
};

/// Traces all branches of two surfaces, touching ones, single points and the smallest loops too.
std::unique_ptr<zq_Hsegs> zq_bld_ssxh(const zq_surface* a, const zq_surface* b, double tolerance);
int zq_x_srf_srf_eps(zq_Hsegs* header);

/// The same in one call; `zq_xss_3cvs` then says whether every branch has its three curves.
std::unique_ptr<zq_Hsegs> zq_bld_xss_Hsegs(const zq_surface* a, const zq_surface* b, double tolerance,
                                           int* error = nullptr);
int zq_xss_3cvs(zq_Hsegs* header);
void zq_db_Hsegs_contents(zq_Hsegs* header);

/// Contours of a surface: where its height along a direction is the record's value. Horizons: where the cosine between
/// its normal and the direction is. Both fill `curve1` and `space`.
int zq_contour_2crv(const double* direction, zq_Hsegs* record);
int zq_horizon_2crv(const double* direction, zq_Hsegs* record);
/// The section with a plane.
int zq_srf_contour_2crv(const zq_surface* surface, const double* origin, const double* normal,
                        double tolerance, zq_Hsegs* record);
