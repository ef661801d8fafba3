/*
 * Measures the regions that a trim leaves on a surface, to tell real ones from crumbs and slivers
 * and to find places inside them. Walks round the rings lead down to the splines in the
 * parameters, summed by chords where a rough answer does and by integrals where thin regions need
 * an exact one. Lengths and widths in space go through the surface's derivatives or points.
 * Nothing is kept between calls.
 */
#include "geometry/trims/region_shapes.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"

namespace region_shapes {

int boundariesOf(const UvRegion& region) {
    int count = 0;
    zq_for_ring(region.get(), [&](const zq_face* face) { count += zq_ring_length(face->outer); });
    return count;
}

zq_mmbox boxOf(const UvRegion& region) {
    zq_mmbox box;
    zq_set_box_init(&box, 2);
    zq_for_ring(region.get(), [&](const zq_face* face) {
        zq_for_ring(face->outer,
                    [&](const zq_boundary* boundary) { zq_box_box_join(&box, zq_box(boundary), &box, 2); });
    });
    return box;
}

bool findInside(const zq_face* face, double& u, double& v) {
    return zq_uv_f_act(face, &u, &v, 100 * ZQ_tol_knot) != 0;
}

bool findAnyInside(const zq_face* face, double& u, double& v) {
    const nurbs::Region region(face);
    if (region.empty()) return false;
    const double room = 100 * ZQ_tol_knot;
    // The middle of the box may fall into a hole or a bay, so it only counts if the four places
    // `room` away from it lie in the region as well. Otherwise the search overwrites u and v.
    u = std::midpoint(region.min()[0], region.max()[0]), v = std::midpoint(region.min()[1], region.max()[1]);
    const auto holds = [&](double du, double dv) { return region.contains(u + du, v + dv, 0); };
    return (holds(-room, 0) && holds(room, 0) && holds(0, -room) && holds(0, room)) || findInside(face, u, v);
}

std::vector<std::pair<double, double>> placesTowardsEdges(const UvRegion& region, double u, double v) {
    constexpr double kMostOfTheWay = 0.9;
    std::vector<std::pair<double, double>> places;
    const nurbs::Region within(region.get());
    zq_for_ring_edges(region.get(), [&](const zq_tedge* edge) {
        zq_for_ring(edge->pedge ? edge->pedge->first : nullptr, [&](const zq_spline* piece) {
            // The way to the far side of a window leads into it.
            for (const double share : {0.5, 0., 0.25, 0.75}) {
                double at[4] = {};
                zq_eval_bs_0(std::lerp(piece->start(), piece->end(), share), piece, at);
                // From (0, 0) towards an edge at (1, 0.5) this gives (0.9, 0.45). A straight way
                // may cross a hole or leave the region, so what isn't inside is dropped, and the
                // list may come back empty.
                const double atU = std::lerp(u, at[0], kMostOfTheWay),
                             atV = std::lerp(v, at[1], kMostOfTheWay);
                if (within.contains(atU, atV, 0)) places.emplace_back(atU, atV);
            }
        });
    });
    return places;
}

namespace {

/// Calls for short steps along its boundaries, with where each begins and ends in the parameters.
template <class Visit>
void forSteps(const UvRegion& region, Visit visit) {
    constexpr int kSteps = 4;  // in a span
    zq_for_ring_edges(region.get(), [&](const zq_tedge* edge) {
        zq_for_ring(edge->pedge ? edge->pedge->first : nullptr, [&](const zq_spline* piece) {
            double from[4] = {}, to[4] = {};
            zq_eval_bs_0(piece->start(), piece, from);
            // A piece of 3 spans gives 12 chords. Each begins where the last one ended, so that
            // nothing is missing from the sums.
            for (int i = 1, steps = kSteps * piece->spans; i <= steps; ++i, std::ranges::copy(to, from)) {
                zq_eval_bs_0(std::lerp(piece->start(), piece->end(), double(i) / steps), piece, to);
                visit(from, to);
            }
        });
    });
}

// Signed area of the triangle with the origin: (1, 0) to (0, 1) gives 0.5. Round a closed loop
// these add up to the area within, positive if it runs counterclockwise, so holes that run the
// other way are taken off.
double areaUnder(const double* from, const double* to) {
    return (from[0] * to[1] - from[1] * to[0]) / 2;
}

/// So wide, for the length of its boundaries, that it has an inside for sure.
bool isWide(const UvRegion& region) {
    constexpr double kWide = 1e-3;
    double area = 0, length = 0;
    forSteps(region, [&](const double* from, const double* to) {
        area += areaUnder(from, to), length += std::hypot(to[0] - from[0], to[1] - from[1]);
    });
    // Against the square of the length, size doesn't matter: a unit square has 1 / 16, a strip of
    // 1 by 0.001 about 0.00025.
    return area > kWide * length * length;
}

/// Between two long boundaries lies so little that chords would tell nothing of it.
double areaWithin(const zq_face* faces) {
    double area = 0;
    const auto addArea = [&](const zq_spline* piece) {
        // The knots that bound the spans; `degree - 1` others lie before them. Going from knot to
        // knot keeps each part of the integral smooth.
        const auto first = piece->knots.begin() + piece->degree - 1;
        area += nurbs::sumBetween({first, first + piece->spans + 1}, [=](double t) {
            double uv[4] = {}, way[4] = {};
            zq_eval_bs_1(t, piece, uv, way);
            return areaUnder(uv, way);
        });
    };
    zq_for_ring_edges(faces, [&](const zq_tedge* edge) {
        zq_for_ring(edge->pedge ? edge->pedge->first : nullptr, addArea);
    });
    return area;
}

/// In space, as parameters may run at any speeds. The width is that of a long and narrow region.
struct Band {
    double width, length;  ///< the latter of all boundaries
};
Band bandOf(const UvRegion& region) {
    double length = 0, stretched = 0;
    forSteps(region, [&](const double* from, const double* to) {
        qxLinear::Point at;
        qxLinear::Vector alongU, alongV;
        zq_eval2_1(std::midpoint(from[0], to[0]), std::midpoint(from[1], to[1]), region->surface, at.data(),
                   alongU.data(), alongV.data());
        const double way = ((to[0] - from[0]) * alongU + (to[1] - from[1]) * alongV).length();
        length += way, stretched += way * cross(alongU, alongV).length();
    });
    // The mean stretch of the surface along the boundaries turns the area into one in space, and
    // twice that over the length is the width. A flat strip of 10 by 0.01 has 2 * 0.1 / 20.02,
    // about 0.01. Without any length it is 0.
    return {length > 0 ? 2 * areaOf(region.get()) * stretched / (length * length) : 0, length};
}

/// So narrow that nobody has to look for an inside.
bool isNarrow(const UvRegion& region, double near) {
    constexpr double kNarrow = 2e-5;  // for the length of its boundaries
    const Band band = bandOf(region);
    // The stricter limit holds: with `near` 0.01 and a length of 100 it is 0.002.
    return band.width <= std::min(near, kNarrow * band.length);
}

}  // namespace

bool isCrumb(const UvRegion& region, double most) {
    constexpr int kSteps = 4;
    double length = 0;  // round it
    const auto addLength = [&](const zq_spline* piece) {
        qxLinear::Point before;
        for (int i = 0; i <= kSteps; ++i) {
            double uv[4] = {};
            qxLinear::Point at;
            zq_eval_bs_0(std::lerp(piece->start(), piece->end(), double(i) / kSteps), piece, uv);
            zq_eval_srf_0(uv[0], uv[1], region->surface, at.data());
            if (i > 0) length += distance(before, at);
            before = at;
        }
        // True ends the search through all the rings at once, so a long region is soon done with.
        // The length adds up across pieces and faces.
        return length > most;
    };
    return !zq_find_in_ring(region.get(), [&](const zq_face* face) {
        return zq_find_in_ring(face->outer, [&](const zq_boundary* boundary) {
            return zq_find_in_ring(boundary->first, [&](const zq_tedge* edge) {
                return edge->pedge && zq_find_in_ring(edge->pedge->first, addLength);
            });
        });
    });
}

double widthOf(const UvRegion& region) {
    return bandOf(region).width;
}

double areaOf(const zq_face* faces) {
    return std::abs(areaWithin(faces));
}

bool isSliver(const UvRegion& region, double near) {
    constexpr int kFewBoundaries = 8;
    // Both need only the parameters, so they go before the measure in space and the search. One
    // face with an inside is enough to keep the region from being a sliver.
    if (boundariesOf(region) >= kFewBoundaries || isWide(region)) return false;
    return isNarrow(region, near) || !zq_find_in_ring(region.get(), [](const zq_face* face) {
               double u, v;
               return findAnyInside(face, u, v);
           });
}

}  // namespace region_shapes
