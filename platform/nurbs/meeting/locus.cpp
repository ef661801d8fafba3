#include "nurbs/meeting/locus.h"

#include <algorithm>

#include "nurbs/build.h"
#include "nurbs/fitting/hermite.h"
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

/// So much of the tolerance may cubics use up: half of it is the gap between touching surfaces, and between the places looked at
/// they lie off by a little more.
constexpr double kFitted = 0.4;

/// Adds points until the cubics between them keep within the tolerance, all three at once.
bool refine(const Locus& locus, std::vector<zq_xseg::Point>& points) {
    constexpr size_t kMostPoints = 20000;
    std::vector<zq_xseg::Point> done, waiting(points.rbegin(), points.rend());
    done.push_back(waiting.back());
    waiting.pop_back();
    while (!waiting.empty()) {
        const zq_xseg::Point &a = done.back(), &b = waiting.back();
        const double length = arcLength(a, b);
        if (worstBetween(locus, a, b, length) > kFitted * locus.tolerance() && length > locus.tolerance()) {
            const Locus::Frame frame = between(locus, a, b, 0.5);
            const Vector3 chord = vectorOf(b.place) - vectorOf(a.place);
            // Surfaces that touch may bend alike: then only the neighbours tell where the curve goes.
            Vector3 direction =
                frame.keepsSide && frame.crosses()
                    ? frame.direction
                    : unit(1.5 * chord - 0.25 * length * (vectorOf(a.direction) + vectorOf(b.direction)));
            if (dot(direction, chord) < 0) direction = -1 * direction;
            if (frame.distance > locus.tolerance() || done.size() + waiting.size() > kMostPoints)
                return false;
            waiting.push_back(locus.pointAt(frame, direction));
            continue;
        }
        done.push_back(b);
        waiting.pop_back();
        done.back().length = done[done.size() - 2].length + length;
    }
    points.swap(done);
    return true;
}

/// Cubics through all points with their derivatives.
zq_curve* cubics(const std::vector<zq_xseg::Point>& points, int dim,
                 const double* (*place)(const zq_xseg::Point&),
                 const double* (*slope)(const zq_xseg::Point&)) {
    std::vector<HermiteNode> nodes(points.size());
    for (size_t i = 0; i < points.size(); ++i) {
        nodes[i].t = points[i].length;
        std::copy_n(place(points[i]), dim, nodes[i].place);
        std::copy_n(slope(points[i]), dim, nodes[i].before);
        std::copy_n(slope(points[i]), dim, nodes[i].after);
    }
    return zq_crv_bs(hermiteSpline(nodes, dim));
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

bool fitCurves(const Locus& locus, zq_xseg& s) {
    for (zq_curve** curve : {&s.curve1, &s.curve2, &s.space}) zq_delete(curve);
    if (s.points.size() < 2 || !refine(locus, s.points)) return false;
    using Point = zq_xseg::Point;
    s.curve1 = cubics(
        s.points, 2, [](const Point& p) { return p.uv1; }, [](const Point& p) { return p.duv1; });
    s.curve2 = cubics(
        s.points, 2, [](const Point& p) { return p.uv2; }, [](const Point& p) { return p.duv2; });
    s.space = cubics(
        s.points, 3, [](const Point& p) { return p.place; }, [](const Point& p) { return p.direction; });
    return s.curve1 && s.curve2 && s.space;
}

}  // namespace nurbs
