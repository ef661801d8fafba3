/*
 * Works out what a blend curve must do at a point: which way it runs, and how its higher
 * derivatives bend with a curve or surface it joins. The constructor settles the order and reads
 * the ground's tangent or normal; choose then fixes the tangent's sign and the normals across
 * which the ground counts. From there follow turns a motion of the curve into the ground's, and
 * across and onGround carry it into the curve's own derivatives. So choose has to run before
 * these: it may lower the order, turn the parameters at a pole or build the height that follow
 * reads.
 */
#include "shapes/blends/blend_joint.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/along.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/evaluate/standstills.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_forms.h"

using Eigen::Vector3d;
using qxLinear::Normal, qxLinear::Vector;
using Point = MO_Blend_Geom_Point;

namespace {

bool isAtEnd(double t, double end, double domain) {
    return std::abs(t - end) <= 1e-9 * domain;
}
// The negated comparison makes a vector that isn't a number count as none too.
bool isNone(const Vector& v) {
    return !(v.length2() > 0);
}
Vector3d toEigen(const Vector& v) {
    return Vector3d(v.data());
}
Vector anyAcross(const Vector& v) {
    return Vector(toEigen(v).unitOrthogonal().eval().data());
}
/// How much of each direction brings them nearest to a vector.
std::array<double, 2> sharesOf(const Vector& v, const Vector& a, const Vector& b) {
    Eigen::Matrix<double, 3, 2> directions;
    directions << toEigen(a), toEigen(b);
    // Least squares: what lies off the plane of a and b is dropped, so (2, 3, 5) over the x and y
    // axes gives 2 and 3.
    const Eigen::Vector2d shares = directions.colPivHouseholderQr().solve(toEigen(v));
    return {shares[0], shares[1]};
}

}  // namespace

BlendJoint::BlendJoint(Point& point, int degree, const Vector& origin)
    : point(point), place(Vector(point.location.data()) - origin) {
    const bool onGround = point.constraint == Point::Continuity && (point.curve || point.surface);
    // With continuity 3, degree 3 leaves order 2 and degree 5 order 3. The degree must be at least
    // 1, or the bounds of the clamp cross.
    order = onGround ? std::clamp(point.continuity, 0, std::min(degree - 1, 3)) : 0;
    if (point.directionMode != Point::NoDirection && degree > 1 && point.constraint != Point::Pull) {
        tangent = Normal(Vector(point.direction.data()));
        order = std::max(order, 1);
    }
    if (order > 0 && onGround) standOn();
}

namespace {

/// Beside what doesn't vanish, what does is this small.
constexpr double kNone = 1e-9;

/// A line of all u (0) or v (1) through the place doesn't leave it.
bool isCollapsed(const zq_surface& s, std::array<double, 2> uv, int along, const Vector& place, double size) {
    // The parameters are a copy, so the caller's stay as they are. A failed evaluation counts as
    // not collapsed.
    const zq_surface::Direction& d = along == 0 ? s.u : s.v;
    return std::ranges::all_of(std::array{0., 0.3, 0.6, 1.}, [&](double share) {
        uv[along] = std::lerp(d.start(), d.end(), share);
        double P[3];
        return zq_eval_srf_0(uv[0], uv[1], &s, P) == 0 && (Vector(P) - place).length() <= kNone * size;
    });
}

}  // namespace

void BlendJoint::standOn() {
    if (point.curve) {
        const nurbs::Onward its = nurbs::onwardAt(*point.curve, point.t);
        const Vector along = Normal(its.first);
        // Only who leaves along a curve can have its curvature.
        order = std::min(order, std::max(its.order, 1));
        // A given direction wins over the curve's own, but if it crosses the curve the joint keeps
        // just the tangent. The cross product ignores the sign, so running against the curve still
        // keeps the curvature.
        if (isNone(tangent))
            tangent = along;
        else if (cross(tangent, along).length() > 1e-6)
            order = 1;
        return;
    }
    const zq_surface& s = *point.surface;
    double N[3], P[9], middle[3];
    if (zq_eval2_normal(point.u, point.v, &s, ZQ_AFTER, N) != 0 ||
        zq_eval2_1(point.u, point.v, &s, P, P + 3, P + 6) != 0 ||
        zq_eval_srf_0(std::midpoint(s.u.start(), s.u.end()), std::midpoint(s.v.start(), s.v.end()), &s,
                      middle) != 0)
        return;
    m_surfaceNormal = Vector(N);
    m_uv = {point.u, point.v};
    // Times the domain, the derivatives become lengths that compare with the surface's size: 0.1
    // over a domain of 100 counts as 10.
    const Vector here(P), alongU = Vector(P + 3) * (s.u.end() - s.u.start()),
                          alongV = Vector(P + 6) * (s.v.end() - s.v.start());
    const double size = (Vector(middle) - here).length();
    const double fast = std::max(alongU.length(), alongV.length()),
                 slow = std::min(alongU.length(), alongV.length());
    // Either one derivative vanishes, or both run along one line; then they span no plane in which
    // follow could split a motion.
    m_isDegenerate =
        slow <= kNone * std::max(fast, size) || cross(alongU, alongV).length() <= kNone * fast * slow;
    if (m_isDegenerate) {
        m_collapsed = isCollapsed(s, m_uv, 0, here, size) ? 0 : isCollapsed(s, m_uv, 1, here, size) ? 1 : -1;
        m_isPole = m_collapsed >= 0 && fast > kNone * size;
    }
    // A joint has to leave within the tangent plane, so a given direction is laid into it. Without
    // one the tangent still counts as none, and choose fills it in.
    tangent -= dot(tangent, m_surfaceNormal) * m_surfaceNormal;
    tangent.normalize();
}

/// The direction in which the ground ends here; zero within it, at its corners and at poles.
Vector BlendJoint::outwards() const {
    if (const zq_spline* c = point.curve) {
        // A closed curve goes on past its seam, so it has no outward side.
        if (zq_q_bs_clsd(c)) return Vector();
        const double domain = c->end() - c->start();
        if (isAtEnd(point.t, c->end(), domain)) return nurbs::directionAt(*c, point.t);
        if (isAtEnd(point.t, c->start(), domain)) return -nurbs::directionAt(*c, point.t);
        return Vector();
    }
    const zq_surface* s = point.surface;
    if (!s || m_collapsed >= 0) return Vector();
    double P[9];
    if (zq_eval2_1(point.u, point.v, s, P, P + 3, P + 6) != 0) return Vector();
    const auto sideOf = [](const zq_surface::Direction& d, double t) {
        const double domain = d.end() - d.start();
        return isAtEnd(t, d.end(), domain) - isAtEnd(t, d.start(), domain);
    };
    const int sideU = sideOf(s->u, point.u), sideV = sideOf(s->v, point.v);
    // Exactly one parameter must be at its end: none means inside, both mean a corner.
    if ((sideU != 0) == (sideV != 0)) return Vector();
    if (sideU ? zq_q_srf_clsd_u_eps(s, ZQ_tol_dist) : zq_q_srf_clsd_v_eps(s, ZQ_tol_dist)) return Vector();
    // At right angles to the edge, to the side where u and v grow, which the normal knows even if the surface rests there.
    const Vector edge = Normal(Vector(sideU ? P + 6 : P + 3));
    // With u along x, v along y and the normal along z, the edge at the end of u is y, and y cross
    // z is x, outwards; at the start the side is -1 and turns it round.
    return sideU ? sideU * cross(edge, m_surfaceNormal) : sideV * cross(m_surfaceNormal, edge);
}

void BlendJoint::choose(const Vector& natural, bool isFirst, bool isLast) {
    Vector out;
    // The first point leaves the ground and the last one arrives at it, hence the opposite sign.
    // Points between get zero, which leaves the choice to the natural direction.
    if (isFirst != isLast && point.constraint == Point::Continuity)
        out = isFirst ? outwards() : Vector(-outwards());
    if (isNone(tangent)) {
        tangent = natural - dot(natural, m_surfaceNormal) * m_surfaceNormal;
        // Mirrored at the edge rather than dropped: with out (1, 0, 0), (-3, 4, 0) becomes (3, 4,
        // 0).
        if (const double inwards = dot(tangent, out); inwards < 0) tangent -= 2 * inwards * out;
        if (tangent.length() < 1e-3 * natural.length())
            tangent = isNone(out) ? anyAcross(m_surfaceNormal) : out;
        tangent.normalize();
    } else if (point.directionMode != Point::Ray) {
        // The ground's end decides before the natural direction does; that one counts only where
        // the tangent runs nearly along the edge or there is no outward side. A ray stays as
        // given.
        const double leaves = dot(tangent, out);
        if (std::abs(leaves) > 1e-3 ? leaves < 0 : dot(tangent, natural) < 0) tangent = -tangent;
    }
    // Without normals, onGround changes nothing and unrest is 0.
    if (order < 2) return;
    if (m_isDegenerate && !(m_isPole && turnAtPole())) {
        m_height =
            SurfaceHeight::around(*point.surface, {point.u, point.v}, {m_collapsed == 0, m_collapsed == 1},
                                  qxLinear::Vector(m_surfaceNormal.data()));
        if (!m_height) {
            order = 1;
            return;
        }
    }
    // A surface's shape binds the curve across its normal alone and leaves it free to bend
    // sideways. A curve, or the straight way through parameters, binds both directions across the
    // tangent.
    if (m_height || (point.surface && point.curvatureMode != Point::AlongParameters)) {
        normals = {m_surfaceNormal};
        if (point.curvatureMode == Point::InPlane)
            normals.push_back(Normal(Vector(point.planeNormal.data())));
    } else {
        normals = {anyAcross(tangent)};
        normals.push_back(cross(tangent, normals[0]));
    }
}

/// Parameters that are one place are told apart by where the surface leads from there: to those that lead along the tangent. False
/// when none do.
bool BlendJoint::turnAtPole() {
    const zq_surface& s = *point.surface;
    const zq_surface::Direction& around = m_collapsed == 0 ? s.u : s.v;
    // A reference into m_uv: each trial below moves the joint's own parameters.
    double& t = m_uv[m_collapsed];
    const auto aside = [&](double at) -> Vector {
        t = at;
        double P[9];
        if (zq_eval2_1(m_uv[0], m_uv[1], &s, P, P + 3, P + 6) != 0) return Vector();
        return cross(Normal(Vector(P + (m_collapsed == 0 ? 6 : 3))), tangent);
    };
    // The sine of the angle to the tangent, signed about the normal, so it changes sign where the
    // surface's way passes the tangent.
    const auto sideOfTangent = [&](double at) { return dot(aside(at), m_surfaceNormal); };
    constexpr int kParts = 32, kHalvings = 50;
    double best = t, least = HUGE_VAL, before = 0;
    for (int i = 0; i <= kParts; ++i) {
        double to = std::lerp(around.start(), around.end(), static_cast<double>(i) / kParts);
        const double side = sideOfTangent(to);
        // The smallest one serves where the sign doesn't change between samples, as when the
        // tangent lies at an end of the range.
        if (std::abs(side) < least) least = std::abs(side), best = to;
        if (i > 0 && side * before < 0) {
            double from = std::lerp(around.start(), around.end(), (i - 1.0) / kParts);
            for (int k = 0; k < kHalvings; ++k) {
                const double middle = std::midpoint(from, to);
                (sideOfTangent(middle) * before > 0 ? from : to) = middle;
            }
            best = from;
            break;
        }
        before = side;
    }
    // This call also leaves m_uv at the best parameter, where followFromPole evaluates. The test
    // turns down a sign change that is a mere jump.
    return aside(best).length() < 1e-6;
}

Motion BlendJoint::followHeight(const Motion& own) const {
    Motion ground = own;
    const qxLinear::Vector way(own[1].data()), second = m_height->second(way);
    // The chain rule for a height that is flat at the place: for the height x * x and speed 3,
    // bend is 2 * 9 = 18. The third derivative also takes in how the acceleration meets the bend.
    const double bend = dot(second, way),
                 change = dot(m_height->third(way), way) + 3 * dot(second, qxLinear::Vector(own[2].data()));
    ground[2] += (bend - dot(m_surfaceNormal, own[2])) * m_surfaceNormal;
    ground[3] += (change - dot(m_surfaceNormal, own[3])) * m_surfaceNormal;
    return ground;
}

/// The first derivative only says which way leads on, the second how the direction turns on it.
Motion BlendJoint::followFromPole(const Motion& own) const {
    Motion ground;
    const int around = m_collapsed, inwards = 1 - around;
    double velocity[2] = {}, acceleration[2] = {}, P[12], turning[12];
    zq_eval2_1(m_uv[0], m_uv[1], point.surface, P, P + 3, P + 6);
    const Vector way(P + (around == 0 ? 6 : 3));
    velocity[inwards] = dot(way, own[1]) / way.length2();
    if (!nurbs::evaluateAlong(*point.surface, m_uv.data(), velocity, acceleration, P)) return ground;
    // Turning doesn't move the place itself, so it adds to the second derivative in proportion to
    // its rate. One pass without it and one at rate 1 tell how much, and sharesOf finds the rate
    // that the curve's bend needs.
    velocity[around] = 1;
    if (!nurbs::evaluateAlong(*point.surface, m_uv.data(), velocity, acceleration, turning)) return ground;
    const Vector bend = own[2] - Vector(P + 6);
    const auto parts = sharesOf(bend, Vector(turning + 6) - Vector(P + 6), way);
    const bool isStraight = point.curvatureMode == Point::AlongParameters;
    velocity[around] = isStraight ? 0 : parts[0];
    acceleration[inwards] = isStraight ? dot(way, bend) / way.length2() : parts[1];
    if (!nurbs::evaluateAlong(*point.surface, m_uv.data(), velocity, acceleration, P)) return ground;
    for (int k = 1; k <= 3; ++k) ground[k] = Vector(P + 3 * k);
    return ground;
}

Motion BlendJoint::follow(const Motion& own) const {
    Motion ground;
    double P[12];
    if (point.curve) {
        if (!nurbs::evaluate(nurbs::SplineView(*point.curve), point.t, 3, P)) return ground;
        const nurbs::Onward its = nurbs::onwardAt(*point.curve, point.t);
        const Vector &first = its.first, &second = its.second, third(P + 9);
        // How its parameter has to run for the same speed and acceleration.
        const double a = dot(first, own[1]) / first.length2();
        const double b = dot(first, own[2] - a * a * second) / first.length2();
        ground[1] = a * first;
        ground[2] = a * a * second + b * first;
        // The chain rule's last term, along the first derivative, is left out: the normals stand
        // at right angles to it.
        ground[3] = a * a * a * third + 3 * a * b * second;
        return ground;
    }
    // The height goes first: it also exists at collapsed places where no parameter led along the
    // tangent.
    if (m_height) return followHeight(own);
    if (m_collapsed >= 0) return followFromPole(own);
    if (zq_eval2_1(point.u, point.v, point.surface, P, P + 3, P + 6) != 0) return ground;
    const Vector alongU(P + 3), alongV(P + 6);
    const auto velocity = sharesOf(own[1], alongU, alongV);
    std::array<double, 2> acceleration{};
    // With no acceleration in the parameters this gives the surface's own bend; the rest of the
    // curve's has to come from accelerating them.
    if (!nurbs::evaluateAlong(*point.surface, m_uv.data(), velocity.data(), acceleration.data(), P))
        return ground;
    const Vector bend = own[2] - Vector(P + 6);
    // On the straight way through the parameters only the speed may change.
    acceleration = sharesOf(bend, alongU, alongV);
    if (point.curvatureMode == Point::AlongParameters)
        for (const int i : {0, 1}) acceleration[i] = dot(bend, own[1]) / own[1].length2() * velocity[i];
    if (!nurbs::evaluateAlong(*point.surface, m_uv.data(), velocity.data(), acceleration.data(), P))
        return ground;
    for (int k = 1; k <= 3; ++k) ground[k] = Vector(P + 3 * k);
    return ground;
}

std::array<double, 2> BlendJoint::across(const Vector& ground) const {
    const bool isInPlane = point.surface && point.curvatureMode == Point::InPlane;
    // In the plane, the part across it has to be zero, whatever the surface does.
    return {dot(normals[0], ground), normals.size() < 2 || isInPlane ? 0 : dot(normals[1], ground)};
}

Vector BlendJoint::onGround(const Vector& own, const Vector& ground) const {
    if (normals.empty()) return own;
    const auto values = across(ground);
    if (normals.size() == 1) return own + (values[0] - dot(normals[0], own)) * normals[0];
    // The plane's normal needn't be at right angles to the surface's, so all three parts are
    // solved together; the part along the tangent stays.
    Eigen::Matrix3d directions;
    directions << toEigen(tangent), toEigen(normals[0]), toEigen(normals[1]);
    const Vector3d found =
        directions.transpose().inverse() * Vector3d(dot(tangent, own), values[0], values[1]);
    return Vector(found.data());
}

double BlendJoint::unrest() const {
    if (normals.empty()) return 0;
    Motion own{place, tangent, Vector(), Vector()};
    // At unit speed the second derivative's length is the curvature, 0.25 on a circle of radius 4.
    // It has to be set before the third is asked for, which depends on it.
    own[2] = onGround(own[2], follow(own)[2]);
    const double curvature = own[2].length();
    if (order < 3) return curvature;
    // The root makes the third derivative one over a length, like the curvature: 0.04 counts as
    // 0.2.
    return std::max(curvature, std::sqrt(onGround(own[3], follow(own)[3]).length()));
}
