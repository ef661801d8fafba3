#include "nurbs/meeting/locus.h"

#include <algorithm>

#include "nurbs/build.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/fitting/hermite.h"
#include "nurbs/fitting/within_edges.h"
#include "nurbs/numbers/vectors.h"

namespace nurbs {

zq_xseg::Point Locus::pointAt(const Frame& frame, const Vector3& direction) const {
    zq_xseg::Point point;
    const PairPlace change = along(frame.x, direction);
    std::copy_n(frame.x.data(), 2, point.uv1);
    std::copy_n(frame.x.data() + 2, 2, point.uv2);
    std::copy_n(change.data(), 2, point.duv1);
    std::copy_n(change.data() + 2, 2, point.duv2);
    std::copy_n(frame.place.data(), 3, point.place);
    std::copy_n(direction.data(), 3, point.direction);
    return point;
}

PairPlace Locus::toPoles(const PairPlace& x, double near) const {
    PairPlace result = x;
    for (size_t i = 0; i < m_borders.size(); ++i) m_borders[i].toPole(result.data() + 2 * i, near);
    return result;
}

PairPlace Locus::entered(const PairPlace& x, const Vector3& direction) const {
    PairPlace result = x;
    for (size_t i = 0; i < m_borders.size(); ++i) m_borders[i].enter(result.data() + 2 * i, direction);
    return result;
}

PairPlace Locus::arrived(const PairPlace& x, const PairPlace& from, const Vector3& direction) const {
    PairPlace result = x;
    for (size_t i = 0; i < 2 * m_borders.size(); ++i)
        if (m_borders[i / 2].isPole(static_cast<int>(i % 2), x.data() + i / 2 * 2))
            result[i ^ 1] = from[i ^ 1];
    return entered(result, -1 * direction);
}

namespace {

/// The place on the common curve that lies in the plane across a chord, a fraction of the way along it.
Locus::Frame between(const Locus& locus, const zq_xseg::Point& a, const zq_xseg::Point& b, double run) {
    const PairPlace from = placeOf(a), to = placeOf(b);
    PairPlace x;
    for (int i = 0; i < 4; ++i) x[i] = from[i] + run * (to[i] - from[i]);
    const Vector3 chord = vectorOf(b.place) - vectorOf(a.place), plane = vectorOf(a.place) + run * chord;
    locus.join(x, locus.from(), locus.to(), &plane, unit(chord));
    return locus.frameAt(x);
}

/// Length of the arc that has these tangents at its ends.
double arcLength(const zq_xseg::Point& a, const zq_xseg::Point& b) {
    const double chord = zq_v_dist(a.place, b.place, 3);
    const double half = 0.5 * std::acos(std::clamp(zq_v_dot(a.direction, b.direction, 3), -1.0, 1.0));
    return half > 1e-4 ? chord * half / std::sin(half) : chord;
}

/// The cubic between two points a fraction f of the way along it.
void hermiteAt(double f, const double* a, const double* da, const double* b, const double* db, double length,
               int dim, double* out) {
    const double r = 1 - f, toB = f * f * (3 - 2 * f);
    for (int c = 0; c < dim; ++c)
        out[c] = a[c] + toB * (b[c] - a[c]) + length * f * r * (r * da[c] - f * db[c]);
}

/// How far the cubics between two points lie off the surfaces, and off each other.
double worstBetween(const Locus& locus, const zq_xseg::Point& a, const zq_xseg::Point& b, double length) {
    double worst = 0;
    for (const double f : {0.5, 0.25, 0.75}) {
        PairPlace x;
        Vector3 place;
        hermiteAt(f, a.uv1, a.duv1, b.uv1, b.duv1, length, 2, x.data());
        hermiteAt(f, a.uv2, a.duv2, b.uv2, b.duv2, length, 2, x.data() + 2);
        hermiteAt(f, a.place, a.direction, b.place, b.direction, length, 3, place.data());
        worst = std::max(worst, locus.off(x, place));
    }
    return worst;
}

/// Shares of the tolerance: for cubics between the points, for the splines that follow these, and for both. Half of it is the gap between
/// touching surfaces.
constexpr double kTraced = 0.1, kSmoothed = 0.3, kFitted = 0.45;

/// The way on at a place between two points.
Vector3 directionBetween(const Locus::Frame& frame, const zq_xseg::Point& a, const zq_xseg::Point& b,
                         double length) {
    const Vector3 chord = vectorOf(b.place) - vectorOf(a.place);
    // Surfaces that touch may bend alike: then only the neighbours tell where the curve goes.
    const Vector3 direction =
        frame.keepsSide && frame.crosses()
            ? frame.direction
            : unit(1.5 * chord - 0.25 * length * (vectorOf(a.direction) + vectorOf(b.direction)));
    return dot(direction, chord) < 0 ? -1 * direction : direction;
}

/// The last point has another one in its place.
bool isKnot(const std::vector<zq_xseg::Point>& points) {
    return points.size() > 1 && std::ranges::equal(points.back().place, points[points.size() - 2].place);
}

/// Adds two points in one place where a branch crosses a knot at which a surface's bend, or how fast its parameters run, may leap: one
/// with the derivatives before it, one with those behind.
void addKnots(const Locus& locus, std::vector<zq_xseg::Point>& points) {
    std::vector<zq_xseg::Point> all{points.front()};
    for (size_t next = 1; next < points.size();) {
        const zq_xseg::Point a = all.back(), &b = points[next];
        const PairPlace from = placeOf(a), to = placeOf(b);
        double share = 1, knot = 0;
        int crossed = -1;
        for (int i = 0; i < 4; ++i)
            if (const auto soft = locus.softKnotBetween(i, from[i], to[i]);
                soft && (*soft - from[i]) / (to[i] - from[i]) < share)
                share = (*soft - from[i]) / (to[i] - from[i]), knot = *soft, crossed = i;
        const auto goOn = [&] { all.push_back(points[next++]); };
        if (crossed < 0) {
            goOn();
            continue;
        }
        PairPlace x, least = locus.from(), most = locus.to();
        for (int i = 0; i < 4; ++i) x[i] = std::lerp(from[i], to[i], share);
        x[crossed] = least[crossed] = most[crossed] = knot;
        const Vector3 chord = vectorOf(b.place) - vectorOf(a.place);
        const double gap = locus.join(x, least, most);
        const Locus::Frame frame = locus.frameAt(x);
        // It has to lie between them. One that is so near that nothing would be left of the way gives way to it, but at the branch's ends.
        const double run = dot(frame.place - vectorOf(a.place), chord) / dot(chord, chord),
                     apart = locus.tolerance() / length(chord);
        const bool isAtFirst = run <= apart, isAtNext = run >= 1 - apart,
                   firstGoes = isAtFirst && !isAtNext && run > -apart && all.size() > 1 && !isKnot(all),
                   nextGoes = isAtNext && !isAtFirst && run < 1 + apart && next + 1 < points.size(),
                   hasRoom = firstGoes || nextGoes || !(isAtFirst || isAtNext);
        if (!(gap <= kTraced * locus.tolerance() && hasRoom)) {
            goOn();
            continue;
        }
        if (firstGoes) all.pop_back();
        if (nextGoes) ++next;
        const Vector3 direction = directionBetween(frame, a, b, arcLength(a, b));
        for (const PairPlace& side : {from, to}) {
            Locus::Frame beside = frame;
            beside.x[crossed] = std::nextafter(knot, side[crossed]);
            all.push_back(locus.pointAt(beside, direction));
        }
    }
    points.swap(all);
}

/// Adds points until the cubics between them keep within the tolerance, all three at once.
bool refine(const Locus& locus, std::vector<zq_xseg::Point>& points) {
    constexpr int kMostPoints = 20000;
    const size_t most = locus.mostSteps(kMostPoints);
    std::vector<zq_xseg::Point> done, waiting(points.rbegin(), points.rend());
    done.push_back(waiting.back());
    waiting.pop_back();
    while (!waiting.empty()) {
        const zq_xseg::Point &a = done.back(), &b = waiting.back();
        const double length = arcLength(a, b);
        if (worstBetween(locus, a, b, length) > kTraced * locus.tolerance() && length > locus.tolerance()) {
            const Locus::Frame frame = between(locus, a, b, 0.5);
            if (frame.distance > locus.tolerance() || done.size() + waiting.size() > most) return false;
            waiting.push_back(locus.pointAt(frame, directionBetween(frame, a, b, length)));
            continue;
        }
        done.push_back(b);
        waiting.pop_back();
        done.back().length = done[done.size() - 2].length + length;
    }
    points.swap(done);
    return true;
}

}  // namespace

bool isOn(const Locus& locus, const zq_xseg& branch, const Locus::Frame& seed) {
    const double close = kSamePlace * locus.tolerance();
    for (size_t i = 1; i < branch.points.size(); ++i) {
        const zq_xseg::Point &a = branch.points[i - 1], &b = branch.points[i];
        const Vector3 chord = vectorOf(b.place) - vectorOf(a.place), way = seed.place - vectorOf(a.place);
        const double length2 = dot(chord, chord), run = length2 > 0 ? dot(way, chord) / length2 : 0;
        if (length(way) <= close || length(seed.place - vectorOf(b.place)) <= close) return true;
        // The curve leaves its chord by a quarter of it at most.
        if (run < -0.01 || run > 1.01 || length(way - run * chord) > 0.25 * std::sqrt(length2) + close)
            continue;
        const Locus::Frame frame = between(locus, a, b, std::clamp(run, 0.0, 1.0));
        if (length(frame.place - seed.place) <=
            close + 1e-3 * std::abs(run < 0 || run > 1) * std::sqrt(length2))
            return true;
    }
    return false;
}

namespace {

/// The chord nearest to a place, by the number of its end, and how far along it that is.
std::pair<size_t, double> nearestChord(const zq_xseg& branch, const Vector3& place, double& distance) {
    std::pair<size_t, double> nearest{0, 0};
    distance = HUGE_VAL;
    for (size_t i = 1; i < branch.points.size(); ++i) {
        const Vector3 from = vectorOf(branch.points[i - 1].place),
                      chord = vectorOf(branch.points[i].place) - from, way = place - from;
        const double length2 = dot(chord, chord);
        const double run = length2 > 0 ? std::clamp(dot(way, chord) / length2, 0.0, 1.0) : 0;
        if (const double here = length(way - run * chord); here < distance)
            distance = here, nearest = {i, run};
    }
    return nearest;
}

}  // namespace

bool nearestOn(const Locus& locus, const zq_xseg& branch, const Vector3& place, Locus::Frame& frame) {
    double distance;
    const auto [i, run] = nearestChord(branch, place, distance);
    if (i == 0) return false;
    const zq_xseg::Point &a = branch.points[i - 1], &b = branch.points[i];
    frame = between(locus, a, b, run);
    // Between touching surfaces the chord's ends tell the direction better than the normals.
    if (!frame.crosses())
        frame.direction = unit((1 - run) * vectorOf(a.direction) + run * vectorOf(b.direction));
    return frame.distance <= locus.tolerance();
}

namespace {

/// A branch's place, or its parameters on one surface, as cubics between its points.
class Track {
 public:
    using Part = const double* (*)(const zq_xseg::Point&);
    Track(const std::vector<zq_xseg::Point>& points, int dim, Part place, Part slope)
        : m_points(points), m_dim(dim), m_place(place), m_slope(slope) {}

    void at(double t, double* out) const {
        const auto next = std::upper_bound(m_points.begin() + 1, m_points.end() - 1, t,
                                           [](double value, const auto& p) { return value < p.length; });
        const zq_xseg::Point &a = *(next - 1), &b = *next;
        const double length = b.length - a.length, f = length > 0 ? (t - a.length) / length : 0;
        hermiteAt(f, m_place(a), m_slope(a), m_place(b), m_slope(b), length, m_dim, out);
    }

    /// As they are.
    zq_spline* cubics() const {
        std::vector<HermiteNode> nodes;
        for (const zq_xseg::Point& p : m_points) {
            const bool isNew = nodes.empty() || p.length > nodes.back().t;
            HermiteNode& node = isNew ? nodes.emplace_back() : nodes.back();
            node.t = p.length;
            std::copy_n(m_place(p), m_dim, node.place);
            if (isNew) std::copy_n(m_slope(p), m_dim, node.before);
            std::copy_n(m_slope(p), m_dim, node.after);
        }
        return hermiteSpline(nodes, m_dim);
    }

    /// The spline with the fewest spans within the tolerance, with each coordinate as long as a place moves with it. Null where the points
    /// have no more.
    ZqOwned<zq_spline> fit(double tolerance, const double* scales) const {
        FittedFunction function;
        function.from = m_points.front().length, function.to = m_points.back().length;
        function.size = function.dim = m_dim;
        function.value = [&](double t, double* out) {
            at(t, out);
            for (int c = 0; c < m_dim; ++c) out[c] *= scales[c];
            return true;
        };
        for (size_t i = 1; i < m_points.size(); ++i)
            if (m_points[i].length == m_points[i - 1].length) function.joints.push_back(m_points[i].length);
        double slopes[2][3];
        for (const bool isLast : {false, true})
            for (int c = 0; c < m_dim; ++c)
                slopes[isLast][c] = scales[c] * m_slope(isLast ? m_points.back() : m_points.front())[c];
        // What closes, closes smoothly, and what comes to an edge at a small angle doesn't leave it before.
        function.startDerivative = slopes[0], function.endDerivative = slopes[1];
        std::optional<Polygon> found =
            fitFunction(function, tolerance, static_cast<int>(m_points.size()) - 1);
        if (!found) return nullptr;
        alignCorners(*found, function, [&](double t, bool isBehind, double* slope) {
            const auto [first, end] = std::ranges::equal_range(m_points, t, {}, &zq_xseg::Point::length);
            if (end - first != 2) return false;
            for (int c = 0; c < m_dim; ++c) slope[c] = scales[c] * m_slope(first[isBehind])[c];
            return true;
        });
        for (int c = 0; c < m_dim; ++c) {
            // What runs along an edge or a seam keeps to it to the last digit.
            const double first = m_place(m_points.front())[c];
            const bool isConstant =
                std::ranges::all_of(m_points, [&](const auto& p) { return m_place(p)[c] == first; });
            for (int i = 0; i < found->cvCount(); ++i)
                found->cv(i)[c] = isConstant ? first : found->cv(i)[c] / scales[c];
        }
        return ZqOwned<zq_spline>(asSpline(std::move(*found)));
    }

 private:
    const std::vector<zq_xseg::Point>& m_points;
    const int m_dim;
    const Part m_place, m_slope;
};

/// Whether splines keep together with the surfaces all along.
bool areClose(const Locus& locus, const ZqOwned<zq_spline> (&found)[3]) {
    for (const auto& spline : found) {
        const double* knot = spline->knots.data() + spline->degree - 1;
        for (int span = 0; span < spline->spans; ++span)
            for (const double share : {0.12, 0.37, 0.63, 0.88}) {
                if (!(knot[span + 1] > knot[span])) continue;
                const double t = std::lerp(knot[span], knot[span + 1], share);
                PairPlace x;
                Vector3 place;
                zq_eval_bs_0(t, found[0].get(), place.data());
                zq_eval_bs_0(t, found[1].get(), x.data()), zq_eval_bs_0(t, found[2].get(), x.data() + 2);
                if (!(locus.off(x, place) <= kFitted * locus.tolerance())) return false;
            }
    }
    return true;
}

}  // namespace

bool fitCurves(const Locus& locus, zq_xseg& s) {
    for (zq_curve** curve : {&s.curve1, &s.curve2, &s.space}) zq_delete(curve);
    if (s.points.size() < 2) return false;
    addKnots(locus, s.points);
    if (!refine(locus, s.points)) return false;

    using Point = zq_xseg::Point;
    const Track tracks[] = {
        {s.points, 3, [](const Point& p) { return p.place; }, [](const Point& p) { return p.direction; }},
        {s.points, 2, [](const Point& p) { return p.uv1; }, [](const Point& p) { return p.duv1; }},
        {s.points, 2, [](const Point& p) { return p.uv2; }, [](const Point& p) { return p.duv2; }}};
    double speeds[4] = {};
    for (const Point& p : s.points)
        for (int i = 0; i < 4; ++i) speeds[i] = std::max(speeds[i], locus.speedAt(placeOf(p), i));
    for (double& speed : speeds)
        if (!(speed > 0)) speed = 1;
    constexpr double kInSpace[] = {1, 1, 1};
    const double* const scales[] = {kInSpace, speeds, speeds + 2};

    ZqOwned<zq_spline> made[3];
    bool areMade = false;
    // How fast parameters run changes along the branch, so what they are off is only known afterwards.
    for (const double share : {kSmoothed, kSmoothed / 2, kSmoothed / 4}) {
        const double tolerance = share * locus.tolerance();
        for (int i = 0; i < 3; ++i) made[i] = tracks[i].fit(tolerance, scales[i]);
        if (!made[0] || !made[1] || !made[2]) break;
        for (int i = 0; i < 4; ++i)
            keepWithin(*made[1 + i / 2], i % 2, locus.from()[i], locus.to()[i], tolerance / speeds[i]);
        areMade = areClose(locus, made);
        if (areMade) break;
    }
    zq_curve** const curves[] = {&s.space, &s.curve1, &s.curve2};
    for (int i = 0; i < 3; ++i) *curves[i] = zq_crv_bs(areMade ? made[i].release() : tracks[i].cubics());
    for (int i = 0; i < 4 && !areMade; ++i)
        if (const zq_curve* cubics = *curves[1 + i / 2])
            keepWithin(*cubics->first, i % 2, locus.from()[i], locus.to()[i], locus.tolerance() / speeds[i]);
    return s.curve1 && s.curve2 && s.space;
}

}  // namespace nurbs
