#include "nurbs/triangles/mesh_edges.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "nurbs/build.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"

namespace nurbs {
namespace {

bool turns(const double* before, const double* after, int n) {
    constexpr double kStraight = 0.9995;  // the cosine of about 2 degrees
    return zq_v_dot(before, after, n) < kStraight * zq_v_len(before, n) * zq_v_len(after, n);
}

double roughLengthOf(const TrimCurve& curve) {
    constexpr int kSteps = 16;
    double uv[2], last[3], p[3], length = 0;
    for (int i = 0; i <= kSteps; ++i) {
        if (!curve.at(curve.start() + (curve.end() - curve.start()) * i / kSteps, uv, p)) return 0;
        if (i > 0) length += zq_v_dist(p, last, 3);
        std::copy_n(p, 3, last);
    }
    return length;
}

/// Of a surface's domain. Trims aren't drawn more exactly: a corner that is meant to lie on a crease may miss it by that.
constexpr double kSamePlace = 1e-5;

std::array<double, 2> samePlaceOn(const TrimCurve& curve) {
    const SurfaceView& s = curve.surface();
    const auto sizeOf = [](const double* knots, int degree, int spans) {
        return knots[degree - 1 + spans] - knots[degree - 1];
    };
    return {kSamePlace * sizeOf(s.knotsU, s.degreeU, s.spansU),
            kSamePlace * sizeOf(s.knotsV, s.degreeV, s.spansV)};
}

/// Twins mostly run at proportional speeds.
double proportional(double t, const TrimCurve& on, const TrimCurve& other, bool isAgainst) {
    const double share = (t - on.start()) / (on.end() - on.start());
    return std::lerp(other.start(), other.end(), isAgainst ? 1 - share : share);
}

/// The nearest place of an edge, which mostly lies next to the guess. Where both edges lie a little apart only the whole edge tells, and
/// exactly: at a slender tip its other side isn't far.
double nearestOn(const zq_tedge& edge, const TrimCurve& curve, DrawnEdge& drawn, const double* point,
                 double guess) {
    double distance;
    const double there = curve.nearestFrom(point, guess, &distance);
    if (distance <= ZQ_tol_dist) return there;
    constexpr double kFine = 1e-5;  // of the edge
    if (drawn.pieces().empty()) drawn = DrawnEdge(edge, kFine * roughLengthOf(curve));
    if (drawn.pieces().empty()) return there;
    const double t = drawn.foot(qxLinear::Point(point), curve.start(), curve.end()).t;
    return curve.nearestFrom(point, t, &distance);
}

/// A point on a crease, or next to it, lies on it to the last bit.
void snapTo(const std::vector<double>& lines, double tolerance, double& value) {
    for (const double line : lines)
        if (std::abs(value - line) <= tolerance) value = line;
}

}  // namespace

const zq_tedge* EdgeLine::leader(const zq_tedge* edge) {
    const zq_tedge* twin = edge->twin;
    if (!twin || !twin->pedge || !edge->pedge) return edge;
    // By what they look like, so that the choice is the same in every run.
    const zq_spline *a = edge->pedge->first, *b = twin->pedge->first;
    if (a && b && a->cvs != b->cvs) return a->cvs < b->cvs ? edge : twin;
    return std::less<>()(edge, twin) ? edge : twin;
}

EdgeLine::EdgeLine(const zq_tedge* edge, const Across& across, const Across& acrossTwin,
                   const MeshLimits& given, int leastPieces)
    : m_edge(edge), m_curve(edge), m_isFolded(across.isFolded), m_isOtherFolded(acrossTwin.isFolded) {
    if (!m_curve) return;
    // A finer polygon would be all points and no edge.
    constexpr double kFinest = 1e-7;
    MeshLimits limits = given;
    limits.chord = std::max(given.chord, kFinest * roughLengthOf(m_curve));
    m_samePlace = samePlaceOn(m_curve);
    if (edge->twin) m_other = TrimCurve(edge->twin);
    if (m_other) {
        m_samePlaceOnOther = samePlaceOn(m_other);
        m_twin = edge->twin;
        m_against = m_curve.runsAgainst(m_other), m_isRing = m_other.isRing();
    }
    std::vector<double> hard = hardPoints(across.creases, acrossTwin.creases);
    addSteps(across.steps, acrossTwin.steps, hard);
    const int least =
        std::max(1, (leastPieces + static_cast<int>(hard.size()) - 2) / (static_cast<int>(hard.size()) - 1));
    for (size_t i = 1; i < hard.size(); ++i)
        if (standsStill(hard[i - 1], hard[i]))
            samplePole(hard[i - 1], hard[i], limits);
        else
            samplePart(hard[i - 1], hard[i], least, limits);

    for (Point& p : m_points) {
        const double tiny = kSameParameter * (1 + std::abs(p.uv[0]) + std::abs(p.uv[1]));
        const auto snap = [](const auto& lines, const std::array<double, 2>& reach, double* uv) {
            snapTo(lines.u, reach[0], uv[0]), snapTo(lines.v, reach[1], uv[1]);
        };
        snap(across.steps, {tiny, tiny}, p.uv), snap(acrossTwin.steps, {tiny, tiny}, p.twinUV);
        snap(across.creases, m_samePlace, p.uv), snap(acrossTwin.creases, m_samePlaceOnOther, p.twinUV);
    }
}

bool EdgeLine::pointAt(double t, Point& out) {
    out.t = t, out.twinT = 0, out.twinUV[0] = out.twinUV[1] = 0;
    if (!m_curve.at(t, out.uv, out.point)) return false;
    if (!m_other) return true;
    const double start = m_other.start(), end = m_other.end();
    if (t == m_curve.start())
        out.twinT = m_against ? end : start;
    else if (t == m_curve.end())
        out.twinT = m_against ? start : end;
    else if (const auto known =
                 std::ranges::lower_bound(m_twinPlaces, t, {}, &std::pair<double, double>::first);
             known != m_twinPlaces.end() && known->first == t)
        out.twinT = known->second;
    else {
        const double guess = proportional(t, m_curve, m_other, m_against);
        out.twinT = nearestOn(*m_twin, m_other, m_otherDrawn, out.point, guess);
        // Where rings begin a little apart, the nearest place to one beside the start lies at the other end.
        if (m_isRing && std::abs(out.twinT - guess) > 0.5 * (end - start))
            out.twinT = guess < 0.5 * (start + end) ? start : end;
    }
    return m_other.at(out.twinT, out.twinUV, nullptr);
}

template <class Lines>
void EdgeLine::addCrossings(const Lines& own, const Lines& ofTwin, std::vector<double>& out) {
    m_curve.addCrossings(own.u, 0, out), m_curve.addCrossings(own.v, 1, out);
    if (!m_other) return;
    std::vector<double> theirs;
    m_other.addCrossings(ofTwin.u, 0, theirs), m_other.addCrossings(ofTwin.v, 1, theirs);
    for (const double s : theirs) {
        double uv[2], p[3];
        if (!m_other.at(s, uv, p)) continue;
        out.push_back(nearestOn(*m_edge, m_curve, m_drawn, p, proportional(s, m_other, m_curve, m_against)));
        m_twinPlaces.push_back({out.back(), s});
    }
    std::ranges::sort(m_twinPlaces);
}

/// Where a crease passes next to a corner, neither face can tell a point on it from the corner.
bool EdgeLine::areOnePlace(double from, double to) {
    constexpr double kClose = 1e-3;  // of the edge, and worth a look
    if (to - from > kClose * (m_curve.end() - m_curve.start())) return false;
    Point a, b;
    if (!pointAt(from, a) || !pointAt(to, b)) return false;
    for (int c = 0; c < 2; ++c)
        if (std::abs(a.uv[c] - b.uv[c]) > m_samePlace[c] ||
            std::abs(a.twinUV[c] - b.twinUV[c]) > m_samePlaceOnOther[c])
            return false;
    return true;
}

/// Ends, corners of the curve, places on creases, and where it reaches or leaves a pole.
std::vector<double> EdgeLine::hardPoints(const Creases& creases, const Creases& twinCreases) {
    const std::vector<double> breaks = m_curve.breaks();
    std::vector<double> hard{breaks.front(), breaks.back()};
    const double length = hard[1] - hard[0];
    for (size_t i = 1; i + 1 < breaks.size(); ++i) {
        double uv[2], p[3], before[2], after[2], d0[3], d1[3];
        const double step = 1e-7 * length;  // to see both sides of a corner
        if (!m_curve.at(breaks[i] - step, uv, p, before, d0) ||
            !m_curve.at(breaks[i] + step, uv, p, after, d1))
            continue;
        constexpr double kStill = 1e-9;  // of the speed on the other side: the curve stops there
        const double slow = kStill * std::max(zq_v_len(d0, 3), zq_v_len(d1, 3));
        if (turns(d0, d1, 3) || zq_v_len(d0, 3) <= slow || zq_v_len(d1, 3) <= slow) hard.push_back(breaks[i]);
    }
    addCrossings(creases, twinCreases, hard);
    std::sort(hard.begin(), hard.end());
    const auto same = [&](double a, double b) {
        return b - a <= kSameParameter * length || areOnePlace(a, b);
    };
    hard.erase(std::unique(hard.begin(), hard.end(), same), hard.end());
    hard.back() = breaks.back();
    if (hard.size() < 2) hard.insert(hard.begin(), breaks.front());
    return hard;
}

/// Lines of both faces that meet the edge side by side share a point: two would leave slivers.
void EdgeLine::addSteps(const StepLines& own, const StepLines& ofTwin, std::vector<double>& hard) {
    if (own.empty() && ofTwin.empty()) return;
    std::vector<double> steps;
    addCrossings(own, ofTwin, steps);
    std::ranges::sort(steps);
    constexpr double kApart = 0.1;  // of what they are apart on average
    const double apart = kApart * (m_curve.end() - m_curve.start()) / double(steps.size() + 1);
    std::vector<double> all{hard.front()};
    auto step = steps.begin();
    for (size_t i = 1; i < hard.size(); ++i) {
        for (; step != steps.end() && *step < hard[i]; ++step)
            if (*step - all.back() > apart && hard[i] - *step > apart) all.push_back(*step);
        all.push_back(hard[i]);
    }
    hard = std::move(all);
}

/// How far the curve and both surfaces lie off a chord, at a few places along it.
double EdgeLine::errorOf(const Point& a, const Point& b) const {
    double worst = 0;
    for (const double f : {0.5, 0.25, 0.75}) {
        double uv[2], p[3];
        if (m_curve.at(a.t + f * (b.t - a.t), uv, p)) worst = std::max(worst, offChord2(p, a.point, b.point));
        for (int c = 0; c < 2; ++c) uv[c] = a.uv[c] + f * (b.uv[c] - a.uv[c]);
        if (m_curve.onSurface(uv, p)) worst = std::max(worst, offChord2(p, a.point, b.point));
        if (!m_other) continue;
        for (int c = 0; c < 2; ++c) uv[c] = a.twinUV[c] + f * (b.twinUV[c] - a.twinUV[c]);
        if (m_other.onSurface(uv, p)) worst = std::max(worst, offChord2(p, a.point, b.point));
    }
    return std::sqrt(worst);
}

/// How far the normals turn from the start of a part up to each of its steps, on the surface where they turn more. No
/// triangle fits a surface that winds round one of its sides, however straight that side is.
std::vector<double> EdgeLine::windings(double from, double to, int steps) const {
    std::vector<double> sum(steps + 1);
    const auto add = [&](const TrimCurve& curve, double first, double last) {
        double before[3], turned = 0;
        bool known = false;
        for (int i = 0; i <= steps; ++i) {
            // Not at the very ends, which may lie on creases.
            const double f = std::clamp(double(i) / steps, 0.01 / steps, 1 - 0.01 / steps);
            double uv[2], d[9], normal[3];
            const bool here = curve.at(first + f * (last - first), uv, nullptr) &&
                              evaluate(curve.surface(), uv[0], uv[1], 1, d);
            if (here) zq_V_AxB(d + 3, d + 6, normal);
            if (here && zq_V_unit(normal, 3) == 0) {
                if (known) turned += std::acos(std::clamp(zq_v_dot(before, normal, 3), -1.0, 1.0));
                std::copy_n(normal, 3, before);
                known = true;
            }
            sum[i] = std::max(sum[i], turned);
        }
    };
    if (!m_isFolded) add(m_curve, from, to);
    if (!m_other || m_isOtherFolded) return sum;
    add(m_other, proportional(from, m_curve, m_other, m_against),
        proportional(to, m_curve, m_other, m_against));
    return sum;
}

/// How many pieces the curve asks for from the start of a part up to each of its even steps: few where it is straight.
std::vector<double> EdgeLine::piecesUpTo(double from, double to, const MeshLimits& limits) const {
    const auto inPart = [&](const std::vector<double>& at) {
        return std::count_if(at.begin(), at.end(), [&](double t) { return t > from && t < to; });
    };
    const SurfaceView& s = m_curve.surface();
    double a[2], b[2];
    if (!m_curve.at(from, a, nullptr) || !m_curve.at(to, b, nullptr)) return {};
    const auto crossed = [](const double* knots, int count, double low, double high) {
        if (low > high) std::swap(low, high);
        return std::count_if(knots, knots + count, [&](double k) { return k > low && k < high; });
    };
    // A few samples for each polynomial piece that the curve runs through.
    const int pieces = static_cast<int>(1 + inPart(m_curve.breaks()) +
                                        crossed(s.knotsU, s.spansU + 2 * s.degreeU - 1, a[0], b[0]) +
                                        crossed(s.knotsV, s.spansV + 2 * s.degreeV - 1, a[1], b[1]));
    const int steps = std::clamp((limits.maxEdge > 0 ? 16 : 4) * pieces, 8, 4000);
    constexpr double kShare = 0.9, kEdgeShare = 0.98;  // leave room for where the samples judge too little
    // Where a curve runs back on itself, as rings on a flattened surface do, the chord there is next to nothing.
    constexpr double kMostTurn = 8 * M_PI;
    std::vector<double> points(3 * (steps + 1)), share(steps + 1);
    double uv[2];
    for (int i = 0; i <= steps; ++i)
        if (!m_curve.at(from + (to - from) * i / steps, uv, &points[3 * i])) return {};
    for (int i = 1; i < steps; ++i) {
        const double *p = &points[3 * i], off = std::sqrt(offChord2(p, p - 3, p + 3));
        // An arc that lies so far off its chord turns by eight times that over the chord's length.
        const double chord = zq_v_dist(p - 3, p + 3, 3);
        const double turn = chord > 0 ? std::min(8 * off / chord, kMostTurn) / limits.turn : 0;
        const double edge = limits.maxEdge > 0 ? chord / (kEdgeShare * limits.maxEdge) : 0;
        share[i] = 0.5 * std::max({std::sqrt(off / (kShare * limits.chord)), turn, edge});
    }
    share[0] = share[1], share[steps] = share[steps - 1];
    std::vector<double> sum = windings(from, to, steps);
    for (int i = steps; i > 0; --i) sum[i] = (sum[i] - sum[i - 1]) / limits.turn;
    for (int i = 1; i <= steps; ++i) sum[i] = sum[i - 1] + std::max(sum[i], 0.5 * (share[i - 1] + share[i]));
    return sum;
}

/// Puts the points where the curve bends: each piece gets the same share of what has to be halved away.
void EdgeLine::samplePart(double from, double to, int least, const MeshLimits& limits) {
    const std::vector<double> sum = piecesUpTo(from, to, limits);
    if (sum.empty()) return;
    const int steps = static_cast<int>(sum.size()) - 1;
    constexpr int kMostPieces = 1 << 16;
    constexpr double kStraight = 1e-6;  // pieces that bending asks for: less is rounding
    const int count = std::clamp(static_cast<int>(std::ceil(sum[steps] - kStraight)), least, kMostPieces);
    std::vector<double> at{from};
    for (int i = 1, k = 1; i < count; ++i) {
        const double wanted = sum[steps] * i / count;
        if (!(sum[steps] > kStraight)) {  // straight: evenly
            at.push_back(from + (to - from) * i / count);
            continue;
        }
        while (k < steps && sum[k] < wanted) ++k;
        const double f = sum[k] > sum[k - 1] ? (wanted - sum[k - 1]) / (sum[k] - sum[k - 1]) : 0.5;
        at.push_back(from + (to - from) * (k - 1 + f) / steps);
    }
    at.push_back(to);
    follow(at, limits);
}

/// Goes on through these places. What still lies off the chord there, or is too long, is halved until it fits, or until halving no
/// longer helps: twins may lie further apart than the chord may.
void EdgeLine::follow(const std::vector<double>& places, const MeshLimits& limits) {
    const double shortest = kSameParameter * (m_curve.end() - m_curve.start());
    const auto isTooLong = [&](const Point& from, const Point& to) {
        return limits.maxEdge > 0 && to.t - from.t > shortest &&
               zq_v_dist(from.point, to.point, 3) > limits.maxEdge;
    };
    if (m_points.empty()) {
        Point first;
        if (!pointAt(places[0], first)) return;
        m_points.push_back(first);
    }
    for (size_t i = 1; i < places.size(); ++i) {
        Point next;
        if (!pointAt(places[i], next)) continue;
        struct Piece {
            Point end;
            double before;
        };
        std::vector<Piece> rest{{next, HUGE_VAL}};
        while (!rest.empty()) {
            Piece& piece = rest.back();
            const double error = errorOf(m_points.back(), piece.end);
            const bool isOff = error > 0.95 * limits.chord && error < 0.8 * piece.before;
            Point middle;
            if ((isOff || isTooLong(m_points.back(), piece.end)) &&
                pointAt(0.5 * (m_points.back().t + piece.end.t), middle)) {
                piece.before = error;
                rest.push_back({middle, error});
                continue;
            }
            m_points.push_back(piece.end);
            rest.pop_back();
        }
    }
}

bool EdgeLine::standsStill(double from, double to) const {
    constexpr int kPlaces = 8;
    double uv[2], start[3], p[3];
    if (!m_curve.at(from, uv, start)) return false;
    const double same = std::max(ZQ_tol_dist, kRounding * zq_v_len(start, 3));
    for (int i = 1; i <= kPlaces; ++i)
        if (!m_curve.at(from + (to - from) * i / kPlaces, uv, p) || !zq_q_dist(p, start, same, 3))
            return false;
    return true;
}

/// A pole is one point in space, but cells meet it at many parameters: as many as the line a little further in needs.
void EdgeLine::samplePole(double from, double to, const MeshLimits& limits) {
    Point p, last;
    if (!pointAt(from, p) || !pointAt(to, last)) return;
    const SurfaceView& s = m_curve.surface();
    const int c =
        std::abs(last.uv[0] - p.uv[0]) > std::abs(last.uv[1] - p.uv[1]) ? 1 : 0;  // what stays the same
    const double centre = c ? 0.5 * (s.knotsV[s.degreeV - 1] + s.knotsV[s.degreeV - 1 + s.spansV])
                            : 0.5 * (s.knotsU[s.degreeU - 1] + s.knotsU[s.degreeU - 1 + s.spansU]);
    constexpr int kSteps = 64;
    double ring[kSteps + 1][3], needed = 0;
    for (int i = 0; i <= kSteps; ++i) {
        double uv[2];
        for (int k = 0; k < 2; ++k) uv[k] = p.uv[k] + (last.uv[k] - p.uv[k]) * i / kSteps;
        uv[c] += 0.05 * (centre - uv[c]);
        m_curve.onSurface(uv, ring[i]);
        if (i > 1)
            needed += 0.5 * std::sqrt(std::sqrt(offChord2(ring[i - 1], ring[i - 2], ring[i])) / limits.chord);
    }
    const int count = std::clamp(static_cast<int>(std::ceil(needed)), 1, 256);
    if (m_points.empty()) m_points.push_back(p);
    const Point start = m_points.back();
    for (int i = 1; i <= count; ++i) {
        Point next;
        if (!pointAt(i == count ? to : from + (to - from) * i / count, next)) continue;
        std::copy_n(start.point, 3, next.point);
        m_points.back().still = true;
        m_points.push_back(next);
    }
}

bool EdgeLine::divide(int piece, double t) {
    Point point;
    if (!pointAt(t, point)) return false;
    point.still = m_points[piece].still;
    if (point.still) std::copy_n(m_points[piece].point, 3, point.point);
    m_points.insert(m_points.begin() + piece + 1, point);
    return true;
}

bool EdgeLine::halve(int piece) {
    if (piece < 0 || piece + 1 >= static_cast<int>(m_points.size())) return false;
    const double from = m_points[piece].t, to = m_points[piece + 1].t;
    return to - from >= kSameParameter * (m_curve.end() - m_curve.start()) &&
           divide(piece, 0.5 * (from + to));
}

int EdgeLine::addAt(double t) {
    const int next =
        static_cast<int>(std::ranges::lower_bound(m_points, t, {}, &Point::t) - m_points.begin());
    if (next == 0 || next == static_cast<int>(m_points.size())) return -1;
    const double same = kSameParameter * (m_curve.end() - m_curve.start());
    if (t - m_points[next - 1].t < same) return next - 1;
    if (m_points[next].t - t < same) return next;
    return divide(next - 1, t) ? next : -1;
}

}  // namespace nurbs
