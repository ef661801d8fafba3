/*
 * Decides whether a curve, a trimmed surface or a triangle comes within `ZQ_tol_dist` of a box.
 * Curves are cut into stretches that are halved as long as their estimated bounds still touch the
 * box. For a surface the edges come first, since `PatchSearch` counts on none of them entering the
 * box; it then halves patches and carries along the edges near each one. A triangle needs no
 * search, only a test for an axis that separates it from the box.
 */
#include "modelling/box_search.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <functional>

#include "modelling/trims.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/meeting/patches.h"

using namespace nurbs;

namespace qxDGA {

namespace {

// Zero inside. On each axis at most one difference is positive: for a box from 0 to 10, a point at
// (13, 14, 5) is 3 and 4 away, together 5.
double distance(const zq_mmbox& box, const Vector3& point) {
    Vector3 away;
    for (int c = 0; c < 3; ++c) away[c] = std::max({box.min[c] - point[c], point[c] - box.max[c], 0.0});
    return length(away);
}

// True is certain, false is not: boxes a little apart across a corner still pass, as each axis is
// judged alone.
bool isApart(const zq_mmbox& box, const Vector3& min, const Vector3& max) {
    for (int c = 0; c < 3; ++c)
        if (min[c] - box.max[c] > ZQ_tol_dist || box.min[c] - max[c] > ZQ_tol_dist) return true;
    return false;
}

// ---- Curves

using Curve = std::function<Vector3(double t)>;

/// Part of a curve between two of its knots.
struct Stretch {
    Stretch(const Curve& curve, double from, double to)
        : Stretch(curve, from, to, curve(from), curve(0.5 * (from + to)), curve(to)) {}
    // Takes ends and middle from the caller, so that halving a stretch evaluates the curve only at
    // two new places for each half.
    Stretch(const Curve& curve, double from, double to, const Vector3& a, const Vector3& m, const Vector3& b)
        : curve(&curve),
          from(from),
          to(to),
          places{a, curve(0.75 * from + 0.25 * to), m, curve(0.25 * from + 0.75 * to), b} {
        // As far as it leaves its chord at these places, and as much again.
        Vector3 bulge = {};
        // If both ends lie at y = 0 and the farthest of the three places at y = 1, y is taken to
        // run from -2 to 2. This is an estimate, not a bound, and holds better the shorter the
        // stretch is.
        for (int i = 1; i < 4; ++i) {
            const Vector3 away = places[i] - (a + 0.25 * i * (b - a));
            for (int c = 0; c < 3; ++c) bulge[c] = std::max(bulge[c], 2 * std::abs(away[c]));
        }
        for (int c = 0; c < 3; ++c) {
            min[c] = std::min(a[c], b[c]) - bulge[c];
            max[c] = std::max(a[c], b[c]) + bulge[c];
        }
    }
    double size() const { return length(max - min); }
    // False once the middle rounds to one of the ends, which keeps the recursion from going on
    // forever.
    bool canHalve() const { return from < 0.5 * (from + to) && 0.5 * (from + to) < to; }
    std::array<Stretch, 2> halves() const {
        const double middle = 0.5 * (from + to);
        return {Stretch(*curve, from, middle, places[0], places[1], places[2]),
                Stretch(*curve, middle, to, places[2], places[3], places[4])};
    }

    const Curve* curve;
    double from, to;
    std::array<Vector3, 5> places;
    Vector3 min, max;
};

/// Short enough to be told from the places that a stretch looks at.
void addStretches(const Curve& curve, double from, double to, std::vector<Stretch>& out) {
    constexpr int kParts = 8;
    const double step = (to - from) / kParts;
    // The last part ends exactly at `to`, whatever rounding does to the steps. Repeated knots give
    // `from` equal to `to` and add nothing.
    for (int i = 0; i < kParts && from < to; ++i)
        out.emplace_back(curve, from + i * step, i + 1 < kParts ? from + (i + 1) * step : to);
}

bool comesInto(const zq_mmbox& box, const Stretch& stretch) {
    const auto isIn = [&](const Vector3& place) { return distance(box, place) <= ZQ_tol_dist; };
    if (std::ranges::any_of(stretch.places, isIn)) return true;
    return !isApart(box, stretch.min, stretch.max) && stretch.size() > ZQ_tol_dist && stretch.canHalve() &&
           std::ranges::any_of(stretch.halves(), [&](const Stretch& half) { return comesInto(box, half); });
}

/// The edges that trims have left a surface.
struct Edges {
    explicit Edges(const zq_face* faces) {
        zq_for_ring_edges(faces, [this](const zq_tedge* edge) { add(TrimCurve(edge)); });
    }
    std::vector<Stretch> stretches;

 private:
    void add(const TrimCurve& edge) {
        if (!edge) return;
        // A deque leaves its elements in place when it grows at the end; in a vector they could
        // move, and earlier stretches would point to nothing. A copied `Edges` would have
        // stretches that point into the original.
        const Curve& curve = m_curves.emplace_back([edge](double t) {
            double uv[2];
            Vector3 place = {};
            edge.at(t, uv, place.data());
            return place;
        });
        const std::vector<double> breaks = edge.breaks();
        for (size_t i = 1; i < breaks.size(); ++i) addStretches(curve, breaks[i - 1], breaks[i], stretches);
    }

    std::deque<Curve> m_curves;  ///< stretches know where theirs is
};

// ---- Surfaces

/// Halves patches until they lie inside the box or outside. No edge comes into the box: what lies there is left as a
/// whole, or cut away as a whole.
class PatchSearch {
 public:
    PatchSearch(const zq_mmbox& box, const zq_surface& surface, const zq_face* faces)
        : m_box(box), m_surface(surface), m_trims(faces) {
        for (int i = 0; i < 8; ++i)
            m_corners.push_back({(i & 4 ? box.max : box.min)[0], (i & 2 ? box.max : box.min)[1],
                                 (i & 1 ? box.max : box.min)[2]});
        zq_mmbox all;
        if (zq_box_get(&surface, &all) == 0) m_finest = std::sqrt(zq_box_Xgd2(&all, &all, 3)) / 4096;
    }

    bool run(const zq_surface& surface, const std::vector<Stretch>& edges) const {
        const SurfaceSearch search(&surface, SurfaceSearch::Use::Once);
        const double *u = m_surface.knotsU + m_surface.degreeU - 1,
                     *v = m_surface.knotsV + m_surface.degreeV - 1;
        bool isMet = false;
        search.forSpansNear(m_box.min, m_box.max, ZQ_tol_dist, [&](int i, int j) {
            isMet = isMet || isIn(Patch(m_surface, i, j, Window{{u[i], v[j]}, {u[i + 1], v[j + 1]}}), edges);
        });
        return isMet;
    }

 private:
    /// The edges around are those that may run through the patch, and others.
    bool isIn(const Patch& patch, const std::vector<Stretch>& edgesAround) const {
        // The second test projects both onto the patch's own axis. It rules out a slanted patch
        // whose bounds overlap the box although it passes beside a corner.
        if (isApart(m_box, patch.min, patch.max) ||
            gapAlong(patch.normals.axis, patch.points, m_corners) > ZQ_tol_dist)
            return false;
        const Window& w = patch.window;
        const double u = 0.5 * (w.from[0] + w.to[0]), v = 0.5 * (w.from[1] + w.to[1]);
        Vector3 middle = {};
        evaluate(m_surface, u, v, 0, middle.data());
        const bool isLeft = m_trims.leave(u, v);
        if (isLeft && distance(m_box, middle) <= ZQ_tol_dist) return true;

        std::vector<Stretch> edges;
        for (const Stretch& edge : edgesAround) addNear(patch, edge, edges);
        const bool isInside = distance(m_box, patch.min) == 0 && distance(m_box, patch.max) == 0;
        // No edge enters the box, so a patch wholly inside it is all left or all cut away, as its
        // middle says; the same holds where no edges are near. Otherwise a part may be left though
        // the middle isn't, and the search goes on.
        if (!isLeft && (isInside || edges.empty())) return false;
        if (!edges.empty() && patch.size() < m_finest) return false;  // an edge passes the box by a hair
        if (patch.size() <= ZQ_tol_dist || !patch.canHalve()) return isLeft;
        return std::ranges::any_of(patch.halves(), [&](const Patch& half) { return isIn(half, edges); });
    }

    /// The parts of an edge that may run through the patch, none much longer than that.
    static void addNear(const Patch& patch, const Stretch& edge, std::vector<Stretch>& out) {
        for (int c = 0; c < 3; ++c)
            if (edge.min[c] > patch.max[c] || edge.max[c] < patch.min[c]) return;
        // Halved down to the patch's size, a long edge hands on just the parts near it, so that
        // its far parts don't keep a small patch from being decided.
        if (!(edge.size() > patch.size()) || !edge.canHalve()) return out.push_back(edge);
        for (const Stretch& half : edge.halves()) addNear(patch, half, out);
    }

    const zq_mmbox& m_box;
    const SurfaceView m_surface;
    const Trims m_trims;
    double m_finest = 0;
    std::vector<Vector3> m_corners;
};

}  // namespace

bool boxMeets(const zq_mmbox& box, const zq_spline& spline) {
    const SplineView view(spline);
    const Curve curve = [&](double t) {
        Vector3 place = {};
        evaluate(view, t, 0, place.data());
        return place;
    };
    std::vector<Stretch> stretches;
    const double* knots = view.knots + view.degree - 1;
    for (int i = 0; i < view.spans; ++i) addStretches(curve, knots[i], knots[i + 1], stretches);
    return std::ranges::any_of(stretches, [&](const Stretch& each) { return comesInto(box, each); });
}

bool boxMeets(const zq_mmbox& box, const zq_surface& surface, const zq_face* faces) {
    const Edges edges(faces);
    // The order matters: `PatchSearch` may only be asked once no edge enters the box. `edges` has
    // to live until the end, since stretches point into it.
    return std::ranges::any_of(edges.stretches, [&](const Stretch& edge) { return comesInto(box, edge); }) ||
           PatchSearch(box, surface, faces).run(surface, edges.stretches);
}

// ---- Triangles

bool boxMeets(const zq_mmbox& box, const PlacedTriangle& triangle) {
    Vector3 middle, half;
    for (int c = 0; c < 3; ++c) {
        middle[c] = 0.5 * (box.min[c] + box.max[c]);
        half[c] = 0.5 * (box.max[c] - box.min[c]) + ZQ_tol_dist;
    }
    // Seen from its middle, the box reaches equally far both ways: for the axis (0,1,1) and a half
    // size of (1,2,3) that is 5. Both sides grow with the axis's length, so it needn't be a unit
    // vector. A zero axis, as from parallel edges, gives 0 > 0 and never separates.
    const auto isApartAlong = [&](const Vector3& axis) {
        const auto [low, high] =
            std::minmax({dot(axis, triangle[0] - middle), dot(axis, triangle[1] - middle),
                         dot(axis, triangle[2] - middle)});
        double reach = 0;
        for (int c = 0; c < 3; ++c) reach += std::abs(axis[c]) * half[c];
        return low > reach || high < -reach;
    };
    // Convex shapes that don't meet are apart along a normal of one of them, or across an edge of each.
    const Vector3 edges[3] = {triangle[1] - triangle[0], triangle[2] - triangle[1],
                              triangle[0] - triangle[2]};
    if (isApartAlong(cross(edges[0], edges[1]))) return false;
    for (int c = 0; c < 3; ++c) {
        Vector3 axis = {};
        axis[c] = 1;
        if (isApartAlong(axis)) return false;
        for (const Vector3& edge : edges)
            if (isApartAlong(cross(axis, edge))) return false;
    }
    return true;
}

}  // namespace qxDGA
