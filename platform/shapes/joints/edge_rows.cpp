/*
 * Reads a surface along one edge, compares it with the ground its joint asks for, and turns the
 * differences into gaps, angles and relative curvature errors. EdgeRows picks parameters,
 * evaluates the surface there and expresses derivatives through control points. Each EdgePlace
 * carries both the surface's derivatives and the ground, and demandOf, perHeight and deviationAt
 * work from it alone or with the fastest speeds along the edge. The measuring functions gather
 * places first, take those speeds from all of them, and only then judge each place, since what
 * counts as standing still depends on the others.
 */
#include "shapes/joints/edge_rows.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "nurbs/build.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/along.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/surfaces/surface_knots.h"

using Eigen::MatrixXd;
using Eigen::Vector3d;
using qxLinear::Vector;

namespace {

constexpr double kInfinite = std::numeric_limits<double>::infinity();

Vector3d toEigen(const qxLinear::Vector& v) {
    return Vector3d(v.data());
}

}  // namespace

// Takes the part of the first derivative at right angles to the edge: along (2,0,0) and across
// (3,4,0) give 8 / 2 = 4. Where the edge is nearly a point it has no direction, and the full
// length is used.
double EdgePlace::width() const {
    const double speed = along.norm(), first = across[1].norm();
    return speed > 1e-9 * first ? across[1].cross(along).norm() / speed : first;
}

// Differentiates the condition that a line across the edge runs on the ground, whose height over
// its tangent plane has second and third order terms. `off` is the height by which the derivative
// misses that, and `by` its gradient with respect to each derivative.
JointDemand demandOf(const EdgePlace& p, int order) {
    JointDemand demand;
    const Vector3d normal = p.normal();
    demand.off = normal.dot(p.across[order]);
    for (Vector3d& by : demand.by) by.setZero();
    demand.by[order] = normal;
    if (order < 2) return demand;
    const SurfaceHeight& height = p.ground.height;
    const Vector3d& S1 = p.across[1];
    const Vector3d bend = toEigen(height.second(Vector(S1.data())));
    if (order == 2) {
        // The height has to be the quadratic form of S1 with itself. S1 enters twice, hence the
        // factor 2 in the gradient. With a curvature of 0.5 and S1 of length 2, the second
        // derivative must rise by 0.5 * 2 * 2 = 2.
        demand.off -= bend.dot(S1), demand.by[1] = -2 * bend;
        return demand;
    }
    const Vector3d& S2 = p.across[2];
    const Vector3d change = toEigen(height.third(Vector(S1.data())));
    // The chain rule gives the cubic form of S1 plus three times the quadratic form of S1 and S2.
    // Both vary with S1, but only the latter with S2.
    demand.off -= change.dot(S1) + 3 * bend.dot(S2);
    demand.by[1] = -3 * (change + toEigen(height.second(Vector(S2.data()))));
    demand.by[2] = -3 * bend;
    return demand;
}

// Dividing by the width once per order makes heights independent of the parametrization: a sine
// for order 1, a curvature for order 2. From order 2 on they are also relative to the strongest
// curvature. For width 2, curvature 0.5 and length 10, order 2 gives 1 / (4 * 0.5) = 0.5.
double perHeight(const EdgePlace& p, int order, double strongest) {
    constexpr double kFlat = 0.01;  // lengths of the joint
    const double width = p.width(), length = p.length > 0 ? p.length : width;
    // The floor keeps nearly flat ground from turning tiny errors into huge ratios or dividing by
    // zero. A joint of length 10 counts as curved by at least 0.001.
    const double most = std::max(strongest, kFlat / length);
    if (order == 1) return 1 / width;
    if (order == 2) return 1 / (width * width * most);
    // The change of curvature is taken over one radius, or over the joint's length if that is
    // shorter.
    return std::min(1 / most, length) / (width * width * width * most);
}

// Multiplies basis functions along the edge with derivatives of those across it. The tables hold
// four rows, so `order` must be at most 3.
MatrixXd EdgeRows::basis(int span, double t, int order) const {
    const int n = along().degree + 1, q = across().degree;
    double table[nurbs::kMaxDegree + 1], inwards[4 * (nurbs::kMaxDegree + 1)] = {};
    nurbs::basisValues(along().knots.data(), n - 1, span, t, table);
    nurbs::basisDerivatives(across().knots.data(), q, m_edge.atEnd ? across().spans - 1 : 0, fixed(), order,
                            inwards);
    MatrixXd basis(order + 1, (order + 1) * n);
    for (int row = 0; row <= order; ++row)
        for (int i = 0; i < n; ++i) {
            const double share = table[i] * weight(point(row, span + i));
            // Rows count inwards, so at the far end they read the table backwards. Rows beyond the
            // degree have no influence on this span and get zero.
            for (int k = 0; k <= order; ++k)
                basis(k, row * n + i) =
                    share * (row <= q ? inwards[k * (q + 1) + (m_edge.atEnd ? q - row : row)] : 0);
        }
    if (!m_surface.rational) return basis;
    // With weights the basis functions are quotients.
    const Eigen::VectorXd w = basis.rowwise().sum();
    constexpr int choose[4][4] = {{1}, {1, 1}, {1, 2, 1}, {1, 3, 3, 1}};
    for (int k = 0; k <= order; ++k) {
        // Leibniz' rule for numerator = weight * quotient, solved for the highest derivative. Rows
        // must go upwards in k, because each one uses the finished quotients below it.
        for (int j = 1; j <= k; ++j) basis.row(k) -= choose[k][j] * w[j] * basis.row(k - j);
        basis.row(k) /= w[0];
    }
    return basis;
}

std::vector<int> EdgeRows::points(int span, int order) const {
    std::vector<int> points;
    for (int row = 0; row <= order; ++row)
        for (int i = 0; i <= along().degree; ++i) points.push_back(point(row, span + i));
    return points;
}

// Gives pairs of span and parameter in ascending order. `next` runs on from span to span, so the
// joint's breaks must be sorted.
std::vector<std::pair<int, double>> EdgeRows::parameters(const Joint& joint, int perSpan) const {
    constexpr int kLeast = 4;  // between breaks
    std::vector<std::pair<int, double>> all;
    const double start = along().start(), length = along().end() - start;
    auto next = joint.breaks.begin();
    for (int span = 0; span < along().spans; ++span) {
        const double from = along().knots[along().degree - 1 + span],
                     to = along().knots[along().degree + span];
        // Multiple knots make spans of no length, which get no places but keep their number.
        if (!(to > from)) continue;
        const double same = 1e-6 * (to - from);
        std::vector<double> ends{from};
        for (; next != joint.breaks.end() && start + next->share * length < to; ++next)
            if (const double t = start + next->share * length; t > ends.back() + same && t < to - same)
                ends.push_back(t);
        ends.push_back(to);
        for (size_t part = 1; part < ends.size(); ++part) {
            const double a = ends[part - 1], b = ends[part];
            // Places are shared out by length, with at least four steps in a broken span. With 40
            // per span and a break at 5 %, the parts get 4 instead of 2 steps, and 38. The small
            // subtraction keeps rounding from adding a step.
            const int steps = std::max(ends.size() > 2 ? kLeast : 1,
                                       static_cast<int>(std::ceil(perSpan * (b - a) / (to - from) - 1e-9)));
            // Inner ends are drawn in by 1e-7 of the part, so that evaluation falls on the right
            // side of the knot or break. The two ends of the edge itself are met exactly.
            const double first = a == along().start() ? 0 : 1e-7, last = b == along().end() ? 1 : 1 - 1e-7;
            for (int k = 0; k <= steps; ++k)
                all.emplace_back(span, std::lerp(a, b, std::clamp(double(k) / steps, first, last)));
        }
    }
    return all;
}

void EdgeRows::lookBehindRest(std::vector<EdgePlace>& places, JointOrder order) const {
    if (order == JointOrder::Position || !nurbs::standsStill(m_surface, m_edge.constantV, fixed())) return;
    constexpr double kBehind = 3e-4;
    const double behind = std::lerp(fixed(), m_edge.atEnd ? across().start() : across().end(), kBehind);
    for (EdgePlace& place : places) {
        // Only the derivatives come from further in. The place is put back, or the gap would be
        // measured off the edge.
        const Vector3d at = place.across[0];
        readOwn(place, order, behind);
        place.across[0] = at;
    }
}

bool EdgeRows::readOwn(EdgePlace& place, JointOrder order, double acrossAt) const {
    const bool v = m_edge.constantV;
    const double uv[] = {v ? place.t : acrossAt, v ? acrossAt : place.t};
    Vector3d d[5];  // u, v, uu, uv, vv
    const bool needsBend = order >= JointOrder::Curvature;
    if ((needsBend
             ? zq_eval2_2(uv[0], uv[1], &m_surface, place.across[0].data(), d[0].data(), d[1].data(),
                          d[2].data(), d[3].data(), d[4].data())
             : zq_eval2_1(uv[0], uv[1], &m_surface, place.across[0].data(), d[0].data(), d[1].data())) != 0)
        return false;
    // `!v` and `v` serve as indices: at constant v the edge runs along u, so `along` is d[0] and
    // `across[1]` is d[1]. `alongTwice` and `mixed` are set only from Curvature on.
    place.along = d[!v], place.across[1] = d[v];
    place.across[2] = needsBend ? d[v ? 4 : 2] : Vector3d(Vector3d::Zero());
    if (needsBend) place.alongTwice = d[v ? 2 : 4], place.mixed = d[3];
    place.across[3].setZero();
    if (order == JointOrder::Change) {
        const double way[] = {v ? 0. : 1., v ? 1. : 0.}, still[2] = {};
        double out[12];
        if (!nurbs::evaluateAlong(m_surface, uv, way, still, out)) return false;
        // The way is straight and doesn't accelerate, so the curve's third derivative is exactly
        // the surface's third derivative across the edge.
        place.across[3] = Vector3d(out + 9);
    }
    return place.across[0].allFinite();
}

bool EdgeRows::turnsAtSeam(const std::vector<EdgePlace>& places) const {
    constexpr double kSmooth = 0.01;  // radians
    // For small angles the distance between unit vectors is about the angle in radians. A closed
    // edge counts as turning when its end tangents differ by more than about half a degree.
    return along().form == ZQ_FORM_CLOSED && !places.empty() &&
           (places.back().along.normalized() - places.front().along.normalized()).norm() > kSmooth;
}

// Adds up chords between neighbouring ground places, so the order of places matters. Every place
// gets the same total.
void EdgeRows::tellLength(std::vector<EdgePlace>& places) {
    double length = 0;
    for (size_t i = 1; i < places.size(); ++i)
        length += distance(places[i].ground.place, places[i - 1].ground.place);
    for (EdgePlace& place : places) place.length = length;
}

// Newton steps towards the share whose ground is nearest. A guess of 0 or 1 is returned unchanged,
// and a share that is clamped to an end stays there. Missing ground counts as no distance, which
// ends the search.
double nearestShare(const JointTask& task, const Vector3d& place, double share) {
    const auto at = [&](double s) {
        const auto ground = task.joint.at(s, JointOrder::Position);
        return ground ? Vector3d(ground->place.data()) : place;
    };
    const Vector3d way =
        task.manner.direction ? Vector3d(task.manner.direction).normalized() : Vector3d(0, 0, 0);
    Vector3d speed = Vector3d::Zero(), off = place - at(share);
    double step = 1;
    constexpr double kSettled = 1e-9, kExact = 1e-13, kSmall = 1e-3, kBeside = 1e-5;
    for (int pass = 0; pass < 20 && share > 0 && share < 1; ++pass) {
        if (std::abs(step) <= kSettled || off.norm() <= kExact * place.norm()) break;
        if (std::abs(step) > kSmall) {  // further on the speed hardly changes
            const double from = std::max(share - kBeside, 0.0), to = std::min(share + kBeside, 1.0);
            speed = (at(to) - at(from)) / (to - from);
            // Without its part along the direction, the speed ignores that part of the offset as
            // well. For direction z, speed (10,0,3) becomes (10,0,0), and an offset of (0.2,0,5)
            // gives a step of 2 / 100 = 0.02.
            speed -= speed.dot(way) * way;
        }
        const double square = speed.squaredNorm();
        if (!(square > 0)) break;
        step = off.dot(speed) / square;
        share = std::clamp(share + step, 0.0, 1.0);
        off = place - at(share);
    }
    return share;
}

namespace {

/// What is off in the second derivative at right angles to the edge. Lines that lean hide what tangent planes do along it.
double leapAcross(const EdgePlace& p) {
    constexpr double kStill = 1e-3;  // where parameters hardly move along the edge they tell no lean
    const bool stands = p.along.norm() < kStill * p.across[1].norm();
    const double lean = stands ? 0 : p.along.dot(p.across[1]) / p.along.squaredNorm();
    // Takes the second derivative along a direction in the parameter plane that leaves the edge
    // squarely. Along (2,0,0) and across (1,3,0) give a lean of 0.5 and an upright of (0,3,0).
    const Vector3d second = p.across[2] - 2 * lean * p.mixed + lean * lean * p.alongTwice,
                   upright = p.across[1] - lean * p.along;
    return p.normal().dot(second) - toEigen(p.ground.height.second(Vector(upright.data()))).dot(upright);
}

/// The fastest derivatives along an edge and off it.
struct EdgeSpeeds {
    double along = 0, across = 0;
};

// Judges one place, stopping early where a higher measure would have no meaning. Tiny widths and
// speeds are recognized by comparison with the largest ones of the edge.
JointDeviation deviationAt(const EdgePlace& p, JointOrder order, bool atEnd, const EdgeSpeeds& most) {
    const double widest = most.across;
    JointDeviation d;
    d.gap = (p.across[0] - Vector3d(p.ground.place.data())).norm();
    if (order == JointOrder::Position) return d;
    if (!(widest > 0)) return {d.gap, kInfinite, kInfinite, kInfinite};  // it has no tangent planes
    const double width = p.width();
    if (width < 1e-3 * widest) return d;  // the edge ends in a point
    constexpr double kStill = 1e-9;
    if (p.along.norm() < kStill * most.along) return d;  // it stands still: the places beside it tell
    const Vector3d normal = p.normal(), beyond = toEigen(p.ground.beyond);
    // The sine between the two normals is the same whichever way either points, so this angle lies
    // between 0 and 90 degrees.
    const double angle =
        std::asin(std::min(1.0, p.along.cross(p.across[1]).normalized().cross(normal).norm()));
    // At the far end the derivative points out of the surface, hence the sign. A surface folded
    // flat back onto itself has angle 0 here and is reported as pi. In corners `beyond` is zero,
    // so no fold is seen there.
    const bool turnsBack = (atEnd ? -1 : 1) * p.across[1].dot(beyond) < -1e-6 * widest;
    d.angle = turnsBack ? std::numbers::pi - angle : angle;
    if (order == JointOrder::Tangent) return d;
    const double own = std::abs(normal.dot(p.across[2])) / (width * width);
    const double strongest = std::max(p.ground.height.strongest(), own);
    d.curvature = std::abs(leapAcross(p)) * perHeight(p, 2, strongest);
    if (order == JointOrder::Change) d.change = std::abs(demandOf(p, 3).off) * perHeight(p, 3, strongest);
    return d;
}

void takeLarger(JointDeviation& a, const JointDeviation& b) {
    a = {std::max(a.gap, b.gap), std::max(a.angle, b.angle), std::max(a.curvature, b.curvature),
         std::max(a.change, b.change)};
}

// A remainder may be negative: a gap of 0.02 with a doubt of 0.05 leaves -0.03, which loses to any
// larger value in takeLarger.
JointDeviation beyondDoubt(const JointDeviation& off, const EdgePlace& place) {
    const JointDeviation& doubt = place.ground.doubt;
    return {off.gap - doubt.gap, off.angle - doubt.angle, off.curvature - doubt.curvature,
            off.change - doubt.change};
}

EdgeSpeeds speedsOf(std::span<const EdgePlace> places) {
    EdgeSpeeds most;
    for (const EdgePlace& p : places)
        most = {std::max(most.along, p.along.norm()), std::max(most.across, p.width())};
    return most;
}

}  // namespace

JointDeviation largestFault(std::span<const EdgePlace> places, JointOrder order, bool atEnd) {
    const EdgeSpeeds most = speedsOf(places);
    JointDeviation all;
    for (const EdgePlace& p : places) takeLarger(all, beyondDoubt(deviationAt(p, order, atEnd, most), p));
    return all;
}

JointDeviation largest(std::span<const JointDeviation> deviations) {
    JointDeviation all;
    for (const JointDeviation& d : deviations) takeLarger(all, d);
    return all;
}

// The result has one entry for each span, those of no length included. Without a single usable
// place all of them are infinite, so that a joint nobody could measure doesn't pass as a good one.
std::vector<JointDeviation> measureSpans(const zq_surface& surface, const JointTask& task, JointOrder order,
                                         std::vector<JointDeviation>* faults) {
    constexpr int kPlaces = 40;
    const EdgeRows rows(surface, task.edge);
    std::vector<EdgePlace> places =
        rows.places(task.joint, order, kPlaces,
                    [&](const Vector3d& place, double share) { return nearestShare(task, place, share); });
    // Must come before speedsOf: with the resting derivatives the largest width could be zero, and
    // every angle infinite.
    rows.lookBehindRest(places, order);
    std::vector<JointDeviation> spans(rows.along().spans);
    if (places.empty()) spans.assign(spans.size(), {kInfinite, kInfinite, kInfinite, kInfinite});
    if (faults) *faults = spans;
    // The speeds are those of the full edge, not of one span, so a span that shrinks to a point is
    // recognized as such.
    const EdgeSpeeds most = speedsOf(places);
    for (const EdgePlace& p : places) {
        const JointDeviation off = deviationAt(p, order, task.edge.atEnd, most);
        takeLarger(spans[p.span], off);
        if (faults) takeLarger((*faults)[p.span], beyondDoubt(off, p));
    }
    return spans;
}

// Places between the corners are read too, since the speeds need them. Unlike the faults of
// measureSpans, `fault` is not reset but only raised, so the caller has to start it off.
JointDeviation measureCorners(const zq_surface& surface, const JointTask& task, JointDeviation* fault) {
    const std::vector<EdgePlace> places =
        EdgeRows(surface, task.edge)
            .places(task.joint, JointOrder::Tangent, 1, [](const Vector3d&, double share) { return share; });
    const EdgeSpeeds most = speedsOf(places);
    const JointOrder order = std::min(task.order, JointOrder::Tangent);
    JointDeviation all;
    for (const EdgePlace& p : places) {
        if (!p.isCorner) continue;
        const JointDeviation off = deviationAt(p, order, task.edge.atEnd, most);
        takeLarger(all, off);
        if (fault) takeLarger(*fault, beyondDoubt(off, p));
    }
    return all;
}

// Measures every order up to Change, whatever the joint was made for. Input that can't be measured
// gives infinite deviations instead of an error.
JointDeviation measureJoint(const zq_surface& surface, SurfaceEdge edge, const Joint& joint) {
    const bool isUsable = nurbs::isSound(&surface) && surface.dim == 3 && surface.rational >= 0 && joint &&
                          (edge.constantV ? surface.v : surface.u).form != ZQ_FORM_PERIODIC;
    if (!isUsable) return {kInfinite, kInfinite, kInfinite, kInfinite};
    return largest(measureSpans(surface, {edge, joint}, JointOrder::Change));
}
