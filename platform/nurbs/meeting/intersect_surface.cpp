/*
 * Finds where a curve or a line meets a surface by halving. The curve is split into arcs, and each
 * arc is held against the patches near it: patches that are apart drop out, an arc that stays
 * close throughout becomes a stretch, a clear crossing is solved at once, and what remains is
 * halved and tried again. Findings gathers the results, which become hits. Shapes far from the
 * origin are searched as shifted copies, and a ray is searched as a short polyline. The walk to a
 * plane at the end stands alone and uses Newton steps.
 */
#include <algorithm>
#include <cmath>

#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/meeting/borders.h"
#include "nurbs/meeting/far_shapes.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/meeting/meetings.h"
#include "nurbs/meeting/patches.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"
#include "nurbs/transform.h"

using namespace nurbs;

namespace {

/// Only curves that keep the tolerance's distance over long stretches need more steps than this.
constexpr int kMostSteps = 200000;
constexpr size_t kMostPatches = 4096;

class SurfacePartner : public Partner {
 public:
    SurfacePartner(const zq_surface& surface, double tolerance)
        : m_surface(surface),
          m_search(&surface, SurfaceSearch::Use::Once),
          m_borders(m_surface, tolerance),
          m_tolerance(tolerance) {
        for (int i = 0; i < 2; ++i)
            m_parameters[i] = {m_borders.from(i), m_borders.to(i), m_borders.isClosed(i)};
    }

    const SurfaceView& surface() const { return m_surface; }
    const SurfaceSearch& search() const { return m_search; }
    double start(int i) const { return m_parameters[i].from; }
    double end(int i) const { return m_parameters[i].to; }

    /// Whether the surface is within the tolerance, where that shows at once from a place nearby.
    bool isNear(const Vector3& point, const Place& from, SurfacePoint& found) const {
        const Window whole = {{start(0), start(1)}, {end(0), end(1)}};
        // The walk may leave the patch it started on, as its window is the whole surface.
        found = walkDown(m_surface, point.data(), whole, from[0], from[1], accuracyOf(m_tolerance));
        return found.distance <= m_tolerance;
    }

    Vector3 at(const Place& uv) const override {
        Vector3 place = {};
        evaluate(m_surface, uv[0], uv[1], 0, place.data());
        return place;
    }

    bool nearest(const Vector3& point, const Place& from, const Place& to, Way, Place& uv,
                 double& distance) const override {
        SurfacePoint found;
        // Two cheap walks from the neighbouring places come first; the whole surface is searched
        // only when both miss. The search limit is the next double above the tolerance, because
        // isNear() accepts a distance equal to it.
        if (!isNear(point, from, found) && !isNear(point, to, found) &&
            !m_search.closest(point.data(), found, std::nextafter(m_tolerance, HUGE_VAL)))
            return false;
        uv = {found.u, found.v}, distance = found.distance;
        return true;
    }

    double rise(const Place& uv, const Vector3& direction) const override {
        Vector3 d[3] = {};
        evaluate(m_surface, uv[0], uv[1], 1, d[0].data());
        // The sine of the angle between a unit direction and the tangent plane: 1 straight through
        // the surface, 0 along it.
        return std::abs(dot(unit(cross(d[1], d[2])), direction));
    }

    bool endsAt(const Place& uv) const override { return m_borders.isEnd(uv.data()); }

 private:
    // The order of these members matters: the borders are built from m_surface, which has to exist
    // by then.
    const SurfaceView m_surface;
    const SurfaceSearch m_search;
    const Borders m_borders;
    const double m_tolerance;
};

class SurfaceMeeting {
 public:
    SurfaceMeeting(const CurveView& curve, const zq_surface& surface, double tolerance)
        : m_partner(surface, tolerance),
          m_surface(m_partner.surface()),
          m_search(m_partner.search()),
          m_tolerance(tolerance),
          m_findings(curve, m_partner, tolerance) {}

    /// False when the search had to be given up.
    bool run(const std::vector<Arc>& arcs) {
        // Both pointers start at the first knot of the surface's range, so that span i runs from
        // u[i] to u[i + 1].
        const double *u = m_surface.knotsU + m_surface.degreeU - 1,
                     *v = m_surface.knotsV + m_surface.degreeV - 1;
        // One allowance for the whole curve, as m_steps isn't reset between arcs: 10 arcs get
        // 200640 steps. The limit on patches below is set anew for each arc.
        m_mostSteps = kMostSteps + 64 * arcs.size();
        for (const Arc& arc : arcs) {
            std::vector<Patch> patches;
            m_search.forSpansNear(arc.min.data(), arc.max.data(), m_tolerance, [&](int i, int j) {
                patches.emplace_back(m_surface, i, j, Window{{u[i], v[j]}, {u[i + 1], v[j + 1]}});
            });
            m_mostPatches = kMostPatches + 4 * patches.size();
            meet(arc, patches);
        }
        return m_steps < m_mostSteps;
    }

    std::vector<Stretch> result() { return m_findings.result(); }
    Vector3 at(const Partner::Place& uv) const { return m_partner.at(uv); }

 private:
    void meet(const Arc& arc, const std::vector<Patch>& others) {
        if (++m_steps >= m_mostSteps) return;
        // They get smaller with the arc. Only where the surface is folded onto it there are ever more of them.
        if (others.size() > m_mostPatches) {
            // Using up the steps makes every pending call return at once and run() answer false.
            m_steps = m_mostSteps;
            return;
        }
        std::vector<Patch> near;
        for (const Patch& patch : others)
            if (!areApart(arc, patch)) near.push_back(patch);
        // Where the arc is steep to all patches it can't run along them, so the costly sampling in
        // follows() is skipped. An empty list also counts as steep, but returns just below.
        const bool isSteep = std::all_of(near.begin(), near.end(),
                                         [&](const Patch& p) { return angleBetween(arc, p) > kSteep; });
        if (near.empty() || (!isSteep && follows(arc, near))) return;
        // The angle is a lower bound, so where it is positive no chord of the arc is parallel to
        // the patch and they meet at most once. It also has to outweigh the tolerance: with 0.001
        // and sizes 0.5 and 0.2, an angle of 0.01 gives 0.002 and is solved, while 0.004 gives
        // 0.0008 and is left to halving.
        std::erase_if(near, [&](const Patch& patch) {
            // Otherwise the arc could run along the patch.
            const bool isCrossing =
                angleBetween(arc, patch) * std::min(arc.size(), patch.size()) > m_tolerance;
            if (isCrossing) solve(arc, patch);
            return isCrossing;
        });
        // This ends the recursion for arcs that stay nearly parallel to a patch down to a quarter
        // of the tolerance.
        if (near.empty() || arc.size() <= 0.25 * m_tolerance || !arc.canHalve()) return;
        std::vector<Patch> parts;
        // Patches shrink along with the arc, to three quarters of its size: an arc of 0.8 asks for
        // 0.6. Two levels at a time keep one step from producing a flood of parts. Both halves of
        // the arc get the same parts and sort them out themselves.
        for (const Patch& patch : near)
            refine(patch, std::max(0.75 * arc.size(), 0.25 * m_tolerance), 2, parts);
        for (const Arc& half : arc.halves()) meet(half, parts);
    }

    static void refine(const Patch& patch, double size, int levels, std::vector<Patch>& out) {
        if (levels == 0 || patch.size() <= size || !patch.canHalve()) return out.push_back(patch);
        for (const Patch& half : patch.halves()) refine(half, size, levels - 1, out);
    }

    bool areApart(const Arc& arc, const Patch& patch) const {
        // True needs one axis along which the gap exceeds the reach; false proves nothing. The
        // tests run from the cheapest to the dearest: boxes, the patch's normal, then the line
        // between the centres.
        const double reach = reachOf(m_tolerance);
        for (int c = 0; c < 3; ++c)
            if (arc.min[c] - patch.max[c] > reach || patch.min[c] - arc.max[c] > reach) return true;
        if (gapAlong(patch.normals.axis, arc.points, patch.points) > reach) return true;
        const Vector3 chord = unit(arc.points.back() - arc.points.front());
        // Taking out the part along the chord leaves a direction across the arc, which separates
        // an arc that passes beside a patch even when their boxes overlap.
        const Vector3 way = 0.5 * (patch.min + patch.max) - 0.5 * (arc.min + arc.max);
        return gapAlong(unit(way - dot(way, chord) * chord), arc.points, patch.points) > reach;
    }

    /// The least angle between any chord of the arc and any plane that the patch's chords can span; 0 or less when some may
    /// be parallel.
    static double angleBetween(const Arc& arc, const Patch& patch) {
        // Rounding could lift the product of two unit vectors above 1, where asin gives NaN. With
        // a rise of 0.5 and spreads of 0.1 and 0.2, an angle of 0.2 is left.
        const double rise = std::asin(std::min(1.0, std::abs(dot(arc.directions.axis, patch.normals.axis))));
        return rise - arc.directions.angle - patch.normals.angle;
    }

    void solve(const Arc& arc, const Patch& patch) {
        const Window& w = patch.window;
        const double from[3] = {arc.from, w.from[0], w.from[1]}, to[3] = {arc.to, w.to[0], w.to[1]};
        double x[3];
        for (int i = 0; i < 3; ++i) x[i] = 0.5 * (from[i] + to[i]);
        // Written as a negation so that a NaN distance is turned away too.
        if (!(approachSurface(*arc.spline, m_surface, from, to, x) <= m_tolerance)) return;
        // The nearest place may lie just beyond: then the neighbours find the same.
        const SplineView& s = *arc.spline;
        const double first[3] = {s.knots[s.degree - 1], m_partner.start(0), m_partner.start(1)};
        const double last[3] = {s.knots[s.degree - 1 + s.spans], m_partner.end(0), m_partner.end(1)};
        const double distance = approachSurface(s, m_surface, first, last, x);
        for (int i = 0; i < 3; ++i)
            for (const double edge : {first[i], last[i]})
                if (std::abs(x[i] - edge) <= 1e-12 * (last[i] - first[i])) x[i] = edge;
        m_findings.addPlace(x[0], {x[1], x[2]}, distance);
    }

    /// Notes an arc that keeps within the tolerance of the patches near it.
    bool follows(const Arc& arc, const std::vector<Patch>& near) {
        // Three cubic degrees give 18 steps and 19 places. They are visited as 0, 18, 1, 2 and so
        // on up to 17.
        const int samples = 2 * (arc.spline->degree + m_surface.degreeU + m_surface.degreeV);
        std::vector<Stretch::End> places(samples + 1);
        Partner::Place last = middleOf(near[0]);
        for (int i = 0; i <= samples; ++i) {
            // Both ends first: they fail most often.
            const int k = i == 0 ? 0 : i == 1 ? samples : i - 1;
            const double t = k == samples ? arc.to : arc.from + (arc.to - arc.from) * k / samples;
            const Vector3 point = arc.at(t);
            SurfacePoint found;
            // Each walk starts from the last place found, which is usually close by; the middles
            // of the patches are tried only when that fails.
            if (!m_partner.isNear(point, last, found) &&
                std::none_of(near.begin(), near.end(),
                             [&](const Patch& p) { return m_partner.isNear(point, middleOf(p), found); }))
                return false;
            last = {found.u, found.v};
            places[k] = {t, last};
        }
        // Reached only when all samples lie close, so an arc that fails leaves no trace.
        m_findings.addStretch(places);
        return true;
    }
    static Partner::Place middleOf(const Patch& p) {
        return {0.5 * (p.window.from[0] + p.window.to[0]), 0.5 * (p.window.from[1] + p.window.to[1])};
    }

    const SurfacePartner m_partner;
    const SurfaceView& m_surface;
    const SurfaceSearch& m_search;
    const double m_tolerance;
    Findings m_findings;
    size_t m_steps = 0, m_mostSteps = 0, m_mostPatches = 0;
};

int meet(const CurveView& curve, const zq_surface* surface, double tolerance, std::vector<zq_csxd>& hits) {
    hits.clear();
    if (curve.isEmpty() || curve.dim() != 3 || !isMeetable(surface)) return -1;
    if (!(tolerance > 0 && std::isfinite(tolerance))) return -1;
    // The search works with the tolerance as adapted by the curve, not with the bare value.
    SurfaceMeeting meeting(curve, *surface, curve.withinReach(tolerance));
    if (!meeting.run(curve.arcs())) return -1;
    for (const Stretch& s : meeting.result()) {
        zq_csxd hit;
        hit.t = s.from.t, hit.end = s.to.t, hit.overlap = s.isOverlap;
        std::copy_n(s.from.other.begin(), 2, hit.uv);
        std::copy_n(s.to.other.begin(), 2, hit.endUv);
        const Vector3 place = meeting.at(s.from.other);
        const Vector3 onCurve = curve.at(hit.t);
        std::copy_n(onCurve.begin(), 3, hit.curvePoint);
        std::copy_n(place.begin(), 3, hit.surfacePoint);
        // For an overlap this is the distance at its start only.
        hit.distance = zq_v_dist(hit.curvePoint, hit.surfacePoint, 3);
        hits.push_back(hit);
    }
    return 0;
}

template <class Curve>
int meetAnywhere(const Curve* curve, const zq_surface* surface, double tolerance,
                 std::vector<zq_csxd>& hits) {
    // A null partner has no box and so no shift; it goes on to meet(), which answers for it.
    const zq_mmbox* const boxes[] = {curve ? zq_box(curve) : nullptr, surface ? zq_box(surface) : nullptr};
    const Vector3 way = boxes[0] && boxes[1] ? wayToFarShapes(*boxes[0], *boxes[1]) : Vector3{};
    if (way == Vector3{}) return meet(CurveView(curve), surface, tolerance, hits);
    const ZqOwned<Curve> nearCurve(zq_copy(curve));
    const ZqOwned<zq_surface> nearSurface(zq_copy(surface));
    // The copies are moved, as the header's shapes are const and belong to others. Parameters and
    // distances don't change under a shift, so only the two points of each hit are moved back
    // afterwards.
    const Vector3 back = -1 * way;
    zq_translate(nearCurve.get(), back.data());
    zq_translate(nearSurface.get(), back.data());
    const int status = meet(CurveView(nearCurve.get()), nearSurface.get(), tolerance, hits);
    for (zq_csxd& hit : hits)
        for (double* place : {hit.curvePoint, hit.surfacePoint})
            for (int c = 0; c < 3; ++c) place[c] += way[c];
    return status;
}

constexpr int kRaySpans = 16;

/// The part of a line that can meet a surface, from the box of its points. False when there is none.
bool rangeOnLine(const zq_surface& surface, const double* point, const double* direction, double tolerance,
                 double& from, double& to) {
    const double length2 = zq_v_dot(direction, direction, 3);
    double low = HUGE_VAL, high = -HUGE_VAL;
    Vector3 farthest = {point[0], point[1], point[2]};
    for (size_t i = 0; i < surface.cvs.size(); i += surface.stride()) {
        const double weight = surface.rational ? surface.cvs[i + 3] : 1;
        double along = 0;
        for (int c = 0; c < 3; ++c) {
            // Rational points are stored multiplied by their weight, so the division gives the
            // place in space.
            const double x = surface.cvs[i + c] / weight;
            along += (x - point[c]) * direction[c];
            farthest[c] = std::max(std::abs(farthest[c]), std::abs(x));
        }
        // The parameter of the point's foot on the line: with direction (2, 0, 0) from the origin,
        // a point at x = 6 gives 12 / 4 = 3.
        low = std::min(low, along / length2), high = std::max(high, along / length2);
    }
    // Planes at right angles to the line are met at one place, and spans shorter than the tolerance meet nothing.
    const double least = 2 * kRaySpans * withinReach(tolerance, farthest, farthest);
    // A plane square to the line has low equal to high. The margin on both sides then makes the
    // range 64 reaches long, or 4 for each of the 16 spans. Dividing by the direction's length
    // turns distance into the line's parameter.
    const double margin = least / std::sqrt(length2) + 1e-3 * (high - low);
    // With `ahead` the range was given a start of 0, which holds here; a surface wholly behind the
    // point then leaves an empty range.
    from = std::max(from, low - margin), to = high + margin;
    return from < to;
}

}  // namespace

std::unique_ptr<zq_csxh> zq_bld_csxh_eps(const zq_curve* curve, const zq_surface* surface, double tolerance) {
    auto header = std::make_unique<zq_csxh>();
    header->curve = curve, header->surface = surface, header->tolerance = tolerance;
    return header;
}

int zq_x_crv_srf_eps(zq_csxh* header) {
    return header ? meetAnywhere(header->curve, header->surface, header->tolerance, header->hits) : -1;
}

int zq_x_bs_srf_spec_eps(const zq_spline* spline, const zq_surface* surface, zq_csxh* header) {
    return header ? meetAnywhere(spline, surface, header->tolerance, header->hits) : -1;
}

int zq_x_ray_srf_eps(const double* point, const double* direction, const zq_surface* surface, int ahead,
                     double tolerance, std::vector<ZqRayHit>* hits) {
    if (!hits) return -1;
    hits->clear();
    if (!point || !direction || !isMeetable(surface) || !(tolerance > 0)) return -1;
    for (int c = 0; c < 3; ++c)
        if (!std::isfinite(point[c]) || !std::isfinite(direction[c])) return -1;
    if (zq_v_len(direction, 3) == 0) return -1;
    double from = ahead ? 0 : -HUGE_VAL, to = 0;
    // No common range is a valid answer without hits, not an error.
    if (!rangeOnLine(*surface, point, direction, tolerance, from, to)) return 0;

    // Many short spans: each has a small box, and few patches near it.
    double knots[kRaySpans + 1], points[3 * (kRaySpans + 1)];
    for (int i = 0; i <= kRaySpans; ++i) {
        knots[i] = from + (to - from) * i / kRaySpans;
        zq_V_ApbB(point, knots[i], direction, points + 3 * i, 3);
    }
    // The view only points at the local arrays, so they have to outlive the search. At degree 1
    // there is one knot for each point, 17 of both, and each knot is the ray's own t, so the hits
    // need no conversion.
    CurveView curve;
    SplineView& line = curve.pieces.emplace_back();
    line.knots = knots, line.cvs = points;
    line.degree = 1, line.spans = kRaySpans, line.dim = line.stride = 3;
    std::vector<zq_csxd> found;
    if (meet(curve, surface, tolerance, found) != 0) return -1;
    for (const zq_csxd& f : found) {
        ZqRayHit hit;
        hit.t = f.t, hit.end = f.end, hit.overlap = f.overlap;
        std::copy_n(f.uv, 2, hit.uv);
        std::copy_n(f.surfacePoint, 3, hit.point);
        hits->push_back(hit);
    }
    return 0;
}

int zq_x_ebs_pln_it(const zq_spline* spline, const double* origin, const double* normal, double tolerance,
                    double* t, double* point) {
    const CurveView curve(spline);
    if (curve.isEmpty() || curve.dim() != 3 || !origin || !normal || !t || !std::isfinite(*t)) return 0;
    const double start = spline->start(), end = spline->end(), size = zq_v_len(normal, 3);
    if (!(size > 0)) return 0;
    // Only t within the spline can be evaluated, so a start outside begins at the nearer end.
    double at = std::clamp(*t, start, end), p[6];
    for (int i = 0; i < 100; ++i) {
        if (!evaluate(curve.pieces[0], at, 1, p)) return 0;
        const double height = zq_v_difdot(p, origin, normal, 3) / size,
                     climb = zq_v_dot(p + 3, normal, 3) / size;
        // The first 21 rounds ask for a thousandth of the tolerance; after them the tolerance
        // itself is enough, so slow convergence at a touch still ends well.
        if (std::abs(height) <= 1e-3 * tolerance || (i > 20 && std::abs(height) <= tolerance)) {
            *t = at;
            if (point) std::copy_n(p, 3, point);
            return 1;
        }
        // No step is longer than a fifth of the curve: where it runs along the plane the next root is far.
        const double most = 0.2 * (end - start);
        // On a range of 10, height 0.5 and climb 0.1 ask for -5 and get -2. With no climb at all
        // the step goes forward, as there is no slope to follow.
        const double step = climb != 0 ? std::clamp(-height / climb, -most, most) : most;
        const double next = std::clamp(at + step, start, end);
        // Stuck at an end, or with a step too small to change the number, further rounds would
        // repeat this one. t and point keep their values on 0.
        if (next == at) return 0;
        at = next;
    }
    return 0;
}
