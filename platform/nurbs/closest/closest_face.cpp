/*
 * Finds the nearest place of a trimmed face, and of a shell as the nearest over its faces.
 * closestOnFace asks the whole surface first. Only if that place falls outside the region does it
 * try the edges, and then the surface again with outside places turned down. closestOnce prepares
 * what a single query needs, while FaceSearch keeps region and edges, with a box around each part,
 * for many. The distance found so far is handed on as the bar that the next place has to beat.
 */
#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <vector>

#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/closest/face_search.h"
#include "nurbs/faces/region.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"

using namespace nurbs;

namespace {

/// Closes in on the nearest place around t, which lies no further than `step` from it.
double closeIn(const TrimCurve& curve, const double* point, double t, double step, double from, double to) {
    double uv[2], p[3], d[3];
    // Where the curve comes nearer the slope is negative, where it leaves again positive.
    double low = std::max(from, t - step), high = std::min(to, t + step);
    // Bisects on the sign of the slope. If it keeps one sign, the bracket shrinks onto one of its
    // ends, which is right where the nearest place is the end of the part. If the curve can't be
    // evaluated, the middle of what is left is returned.
    for (int i = 0; i < 60 && high - low > 1e-15 * (std::abs(low) + std::abs(high)); ++i) {
        const double middle = 0.5 * (low + high);
        if (!curve.at(middle, uv, p, nullptr, d)) break;
        (zq_v_difdot(p, point, d, 3) > 0 ? high : low) = middle;
    }
    return 0.5 * (low + high);
}

/// Between two breaks of the edge.
bool closestOnPart(const TrimCurve& curve, double from, double to, const double* point, SurfacePoint& found) {
    const double step = (to - from) / 32;
    double distance, uv[2], p[3], q[3];
    const double t = curve.nearest(point, from, to, &distance);
    if (!curve.at(std::max(from, t - step), uv, p) || !curve.at(std::min(to, t + step), uv, q)) return false;
    // Gives up before the bisection when even the stretch around t can't bring the curve near
    // enough. With the best at 1, t at distance 3 and the neighbours 0.5 apart, 2.5 remains and
    // the part is skipped.
    if (distance - zq_v_dist(p, q, 3) >= found.distance) return false;
    bool any = false;
    // Both places are tried, since the bisection may end further off than t did. The first hit
    // lowers found.distance, so the second counts only if it is nearer still.
    for (const double place : {t, closeIn(curve, point, t, step, from, to)}) {
        if (!curve.at(place, uv, p) || !(zq_v_dist(p, point, 3) < found.distance)) continue;
        found = {uv[0], uv[1], zq_v_dist(p, point, 3)};
        any = true;
    }
    return any;
}

// Calls `visit` for each stretch between neighbouring breaks, so n breaks give n - 1 parts. The
// curve lives only as long as its edge is being handled: a visitor that keeps it needs a copy.
template <class Visit>
void forPartsOfEdges(const zq_face& face, Visit visit) {
    zq_for_face_edges(&face, [&](const zq_tedge* edge) {
        const TrimCurve curve(edge->pedge, face.surface);
        if (!curve) return;
        const std::vector<double> breaks = curve.breaks();
        for (size_t i = 1; i < breaks.size(); ++i) visit(curve, breaks[i - 1], breaks[i]);
    });
}

/// The place of a face that lies nearer than `within`. Its region and its edges are asked for only where they are needed.
template <class RegionOf, class OnEdges>
bool closestOnFace(const SurfaceSearch& search, const RegionOf& regionOf, const OnEdges& onEdges,
                   const double* point, SurfacePoint& found, double within) {
    SurfacePoint place;
    // The face is part of its surface, so if the surface has nothing nearer than `within`, neither
    // has the face. This spares faces far away the cost of a region.
    if (!search.closest(point, place, within)) return false;
    const Region& region = regionOf();
    const auto isInside = [&](double u, double v) { return region.contains(u, v, ZQ_tol_knot); };
    // An empty region sets no limits here: the surface's own nearest place is taken as it is.
    if (region.empty() || isInside(place.u, place.v)) {
        found = place;
        return true;
    }
    // The surface comes nearest where the face isn't: its edges, or another of the surface's hills and hollows.
    const SurfaceSearch::Accept accept = isInside;
    SurfacePoint best;
    best.distance = within;
    // The edges go first because their distance becomes the bar for the second surface search,
    // which then has less to look at.
    bool any = onEdges(point, best);
    if (search.closest(point, place, best.distance, nullptr, &accept)) best = place, any = true;
    if (any) found = best;
    return any;
}

bool closestOnce(const zq_face* face, const double* point, SurfacePoint& found, double within) {
    if (!face) return false;
    std::optional<Region> region;
    return closestOnFace(
        SurfaceSearch(face->surface, SurfaceSearch::Use::Once),
        [&]() -> const Region& { return region.emplace(face); },
        [&](const double* to, SurfacePoint& best) { return closestOnEdges(*face, to, best); }, point, found,
        within);
}

/// Around places on the curve, and as much wider as it may bulge between them.
zq_mmbox boxAround(const TrimCurve& curve, double from, double to) {
    constexpr int kSteps = 16;
    zq_mmbox box;
    zq_set_box_init(&box, 3);
    double uv[2], p[3], before[3], longest = 0;
    for (int i = 0; i <= kSteps; ++i) {
        if (!curve.at(std::lerp(from, to, double(i) / kSteps), uv, p)) continue;
        // The box is valid only once a point has gone in, so `before` isn't read ahead of its
        // first value. Samples that can't be evaluated are left out, and the next chord then spans
        // the gap.
        if (zq_q_box_valid(&box, 3)) longest = std::max(longest, zq_v_dist(before, p, 3));
        const zq_mmbox here = zq_box_of_pt(p);
        zq_box_box_join(&box, &here, &box, 3);
        std::copy_n(p, 3, before);
    }
    // Widens the box by the longest chord on each side: with samples at most 0.5 apart, by 0.5. If
    // no sample worked, the box stays invalid, and the caller has to check for that.
    for (const int axis : {0, 1, 2}) box.min[axis] -= longest, box.max[axis] += longest;
    return box;
}

}  // namespace

// found.distance has to hold a bar on entry. Each part that comes nearer lowers it for the next.
bool nurbs::closestOnEdges(const zq_face& face, const double* point, SurfacePoint& found) {
    bool any = false;
    forPartsOfEdges(face, [&](const TrimCurve& curve, double from, double to) {
        // The call stands left of the ||, otherwise the parts after the first hit would be
        // skipped.
        any = closestOnPart(curve, from, to, point, found) || any;
    });
    return any;
}

// What FaceSearch keeps between queries: a surface search made for many, the region, and the parts
// of the edges with their boxes. Parts whose box isn't valid are left out.
struct FaceSearch::Data {
    struct Part {
        TrimCurve curve;
        double from, to;
        zq_mmbox box;
    };

    explicit Data(const zq_face& face) : surface(face.surface), region(&face) {
        forPartsOfEdges(face, [this](const TrimCurve& curve, double from, double to) {
            const zq_mmbox box = boxAround(curve, from, to);
            if (zq_q_box_valid(&box, 3)) edges.push_back({curve, from, to, box});
        });
    }
    bool closestOnEdges(const double* point, SurfacePoint& found) const {
        const zq_mmbox there = zq_box_of_pt(point);
        double most2 = HUGE_VAL;  // one of them comes as near
        // The least of the boxes' greatest squared distances: the nearest edge can't lie further
        // off than that. Of boxes reaching from 1 to 3 and from 4 to 6 away, the second drops out,
        // as 16 exceeds 9.
        for (const Part& part : edges) most2 = std::min(most2, zq_box_Xgd2(&part.box, &there, 3));
        bool any = false;
        for (const Part& part : edges) {
            const double least2 = zq_box_Xld2(&part.box, &there, 3);
            // Strictly greater, so that the part that set most2 isn't dropped itself, even when
            // its box is a single point.
            if (least2 > most2 || std::sqrt(least2) > found.distance) continue;
            any = closestOnPart(part.curve, part.from, part.to, point, found) || any;
        }
        return any;
    }

    SurfaceSearch surface;
    Region region;
    std::vector<Part> edges;
};

FaceSearch::FaceSearch(const zq_face& face) : m_data(std::make_unique<Data>(face)) {}
// Destructor and moves are defaulted down here because Data has to be complete for them. A search
// that was moved from has no data left and can't be asked any more.
FaceSearch::~FaceSearch() = default;
FaceSearch::FaceSearch(FaceSearch&&) noexcept = default;
FaceSearch& FaceSearch::operator=(FaceSearch&&) noexcept = default;

// Takes the same way as closestOnce, but with the region already built and the edges sorted out by
// their boxes.
bool FaceSearch::closest(const double* point, SurfacePoint& found, double within) const {
    return closestOnFace(
        m_data->surface, [this]() -> const Region& { return m_data->region; },
        [this](const double* to, SurfacePoint& best) { return m_data->closestOnEdges(to, best); }, point,
        found, within);
}

int zq_cls_pt_face(const zq_face* face, const double* point, double* uv, int* error) {
    SurfacePoint found;
    const bool any = closestOnce(face, point, found, 1e300);
    if (any && uv) uv[0] = found.u, uv[1] = found.v;
    if (error) *error = any ? 0 : -1;
    return any;
}

zq_face* zq_cls_pt_sh(const zq_shell* shell, const double* point, double* uv, double* distance) {
    zq_face* nearest = nullptr;
    SurfacePoint best;
    best.distance = 1e300;
    if (shell)
        zq_for_ring(shell->first, [&](zq_face* face) {
            // best.distance goes in by value as the bar, and `best` changes only on a hit. Each
            // later face must therefore be nearer than those before, and of equally near ones the
            // first stays.
            if (closestOnce(face, point, best, best.distance)) nearest = face;
        });
    // Leaves uv and distance untouched for a null shell and for one in which no face had a place.
    if (!nearest) return nullptr;
    if (uv) uv[0] = best.u, uv[1] = best.v;
    if (distance) *distance = best.distance;
    return nearest;
}
