/*
 * Works out how a blend leaves or reaches one of its points: the tangent there, how many
 * derivatives the ground under it (a curve or a surface) prescribes, and their values. The
 * constructor settles order and tangent as far as the point itself tells them, and has standOn
 * read the ground. Then choose fills in or turns the tangent and sets the normals along which
 * derivatives are prescribed; before that onGround changes nothing and unrest is 0. From there on,
 * follow gives the motion on the ground that matches the blend's own, and onGround puts its
 * prescribed components into the blend's derivatives.
 */
#include "shapes/joints/blend_joint.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/along.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_forms.h"

using Eigen::Vector3d;
using Point = MO_Blend_Geom_Point;

namespace {

// Measured by the domain, so that it works for parameters of any scale: on a domain 1000 long,
// 5e-7 beside the end still counts as the end.
bool isAtEnd(double t, double end, double domain) {
    return std::abs(t - end) <= 1e-9 * domain;
}

}  // namespace

BlendJoint::BlendJoint(Point& point, int degree, const Vector3d& origin)
    : point(point), place(Vector3d(point.location.data()) - origin) {
    const bool onGround = point.constraint == Point::Continuity && (point.curve || point.surface);
    // A curve of some degree has only that many derivatives to give, less one here, and follow
    // yields no more than three. Degree 3 with continuity 3 gets order 2.
    order = onGround ? std::clamp(point.continuity, 0, std::min(degree - 1, 3)) : 0;
    // A given direction asks for a tangent even where there is no ground, so order 0 becomes 1. Of
    // degree 1 nothing but the place can be had.
    if (point.directionMode != Point::NoDirection && degree > 1 && point.constraint != Point::Pull) {
        tangent = Vector3d(point.direction.data()).normalized();
        order = std::max(order, 1);
    }
    // Has to come after the tangent is set, as it is compared with the ground or laid into it.
    if (order > 0 && onGround) standOn();
}

namespace {

/// Beside what doesn't vanish, what does is this small.
constexpr double kNone = 1e-9;

/// The way that a curve leads on. Where it comes to rest, it leaves as it gathers speed.
Vector3d directionOf(const zq_spline& curve, double t, bool& isAtRest) {
    double P[9];
    if (!nurbs::evaluate(nurbs::SplineView(curve), t, 2, P)) return Vector3d::Zero();
    const double domain = curve.end() - curve.start();
    // Times the domain, the second derivative has the same unit as the first, and the ratio below
    // doesn't depend on how the curve is parametrized.
    const Vector3d first = Vector3d(P + 3), second = Vector3d(P + 6) * domain;
    isAtRest = first.norm() <= kNone * second.norm();
    if (!isAtRest) return first.normalized();
    // Next to a rest the velocity is about h times the second derivative. At the end of the curve
    // only negative h exist, so there the way on is against it.
    return isAtEnd(t, curve.end(), domain) ? -second.normalized() : second.normalized();
}

/// A line of all u (0) or v (1) through the place doesn't leave it.
bool isCollapsed(const zq_surface& s, std::array<double, 2> uv, int along, const Vector3d& place,
                 double size) {
    const zq_surface::Direction& d = along == 0 ? s.u : s.v;
    // A closed line is back at the place at 0 and 1 without being collapsed; the samples between
    // tell the two apart. The parameters are a copy, so the caller's stay as they are.
    return std::ranges::all_of(std::array{0., 0.3, 0.6, 1.}, [&](double share) {
        uv[along] = std::lerp(d.start(), d.end(), share);
        double P[3];
        return zq_eval_srf_0(uv[0], uv[1], &s, P) == 0 && (Vector3d(P) - place).norm() <= kNone * size;
    });
}

}  // namespace

void BlendJoint::standOn() {
    if (point.curve) {
        bool isAtRest = false;
        const Vector3d along = directionOf(*point.curve, point.t, isAtRest);
        // Only who leaves along a curve can have its curvature, and from rest there is none.
        if (isAtRest) order = 1;
        // Both are unit vectors, so the length of their cross product is the sine of the angle
        // between them. A tangent straight against the curve passes as well and keeps its order,
        // since the curvature is the same both ways.
        if (tangent.isZero())
            tangent = along;
        else if (tangent.cross(along).norm() > 1e-6)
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
    m_surfaceNormal = Vector3d(N);
    m_uv = {point.u, point.v};
    // Scaled by the domains, the derivatives are lengths that can be compared with each other and
    // with the size of the surface.
    const Vector3d here = Vector3d(P), alongU = Vector3d(P + 3) * (s.u.end() - s.u.start()),
                   alongV = Vector3d(P + 6) * (s.v.end() - s.v.start());
    const double size = (Vector3d(middle) - here).norm();
    const double fast = std::max(alongU.norm(), alongV.norm()), slow = std::min(alongU.norm(), alongV.norm());
    // No tangent plane comes from the partial derivatives if one of them vanishes or both are
    // parallel. The normal evaluated above is used in their stead.
    m_isDegenerate =
        slow <= kNone * std::max(fast, size) || alongU.cross(alongV).norm() <= kNone * fast * slow;
    if (m_isDegenerate) {
        // 0 when all u are one place here, 1 when all v are, and -1 when the surface is degenerate
        // in another way, such as with parallel derivatives.
        m_collapsed = isCollapsed(s, m_uv, 0, here, size) ? 0 : isCollapsed(s, m_uv, 1, here, size) ? 1 : -1;
        // A pole still has one derivative that leads away from it, which turnAtPole and
        // followFromPole build upon.
        m_isPole = m_collapsed >= 0 && fast > kNone * size;
    }
    // Only the part within the tangent plane counts: with the normal (0, 0, 1), the direction
    // (0.6, 0, 0.8) becomes (1, 0, 0). A tangent that is still zero stays zero, for choose to fill
    // in.
    tangent -= tangent.dot(m_surfaceNormal) * m_surfaceNormal;
    tangent.normalize();
}

/// The direction in which the ground ends here; zero within it, at its corners and at poles.
Vector3d BlendJoint::outwards() const {
    if (const zq_spline* c = point.curve) {
        if (zq_q_bs_clsd(c)) return Vector3d::Zero();
        const double domain = c->end() - c->start();
        bool isAtRest;
        if (isAtEnd(point.t, c->end(), domain)) return directionOf(*c, point.t, isAtRest);
        // At the start, leaving the curve means going against its parameter.
        if (isAtEnd(point.t, c->start(), domain)) return -directionOf(*c, point.t, isAtRest);
        return Vector3d::Zero();
    }
    const zq_surface* s = point.surface;
    if (!s || m_collapsed >= 0) return Vector3d::Zero();
    double P[9];
    if (zq_eval2_1(point.u, point.v, s, P, P + 3, P + 6) != 0) return Vector3d::Zero();
    // 1 at the end, -1 at the start and 0 between them.
    const auto sideOf = [](const zq_surface::Direction& d, double t) {
        const double domain = d.end() - d.start();
        return isAtEnd(t, d.end(), domain) - isAtEnd(t, d.start(), domain);
    };
    const int sideU = sideOf(s->u, point.u), sideV = sideOf(s->v, point.v);
    // Equal when the place is on neither side, hence within, or on one of both, hence in a corner,
    // where no single direction leads out.
    if ((sideU != 0) == (sideV != 0)) return Vector3d::Zero();
    // At the seam of a closed direction the surface goes on.
    if (sideU ? zq_q_srf_clsd_u_eps(s, ZQ_tol_dist) : zq_q_srf_clsd_v_eps(s, ZQ_tol_dist))
        return Vector3d::Zero();
    // At right angles to the edge, to the side where u and v grow, which the normal knows even if the surface rests there.
    const Vector3d edge = Vector3d(sideU ? P + 6 : P + 3).normalized();
    // With u along x, v along y and the normal along z, edge v times normal gives x, and normal
    // times edge u gives y. The side's sign turns that round at a start.
    return sideU ? sideU * edge.cross(m_surfaceNormal) : sideV * m_surfaceNormal.cross(edge);
}

void BlendJoint::choose(const Vector3d& natural, bool isFirst, bool isLast) {
    Vector3d out = Vector3d::Zero();
    // The blend leaves the ground at its first point and arrives on it at its last, so there its
    // tangent points inwards. A point that is both or neither has no such side.
    if (isFirst != isLast && point.constraint == Point::Continuity)
        out = isFirst ? outwards() : Vector3d(-outwards());
    if (tangent.isZero()) {
        tangent = natural - natural.dot(m_surfaceNormal) * m_surfaceNormal;
        // Mirrored at the edge if it would lead back over the ground: with out (1, 0, 0), the
        // tangent (-0.6, 0.8, 0) becomes (0.6, 0.8, 0).
        if (const double inwards = tangent.dot(out); inwards < 0) tangent -= 2 * inwards * out;
        if (tangent.norm() < 1e-3 * natural.norm())
            tangent = out.isZero() ? m_surfaceNormal.unitOrthogonal() : out;
        tangent.normalize();
    } else if (point.directionMode != Point::Ray) {
        const double leaves = tangent.dot(out);
        // The edge decides on the sign if the tangent clearly crosses it; a tangent that runs
        // along the edge, or has none, goes by the natural direction. A ray is never turned.
        if (std::abs(leaves) > 1e-3 ? leaves < 0 : tangent.dot(natural) < 0) tangent = -tangent;
    }
    if (order < 2) return;
    // The tangent must be final here, since turnAtPole looks for the parameters that lead along
    // it. If that doesn't work, the height over the tangent plane replaces the derivatives, and
    // without a height only the tangent remains.
    if (m_isDegenerate && !(m_isPole && turnAtPole())) {
        m_height =
            SurfaceHeight::around(*point.surface, {point.u, point.v}, {m_collapsed == 0, m_collapsed == 1},
                                  qxLinear::Vector(m_surfaceNormal.data()));
        if (!m_height) {
            order = 1;
            return;
        }
    }
    // With one normal, only the bending off the surface is prescribed and the blend may turn
    // freely within it. A second one for the plane takes that freedom away.
    if (m_height || (point.surface && point.curvatureMode != Point::AlongParameters)) {
        normals = {m_surfaceNormal};
        if (point.curvatureMode == Point::InPlane)
            normals.push_back(Vector3d(point.planeNormal.data()).normalized());
    } else {
        // Two normals across the tangent prescribe the whole curvature, and leave free only the
        // change of speed.
        normals = {tangent.unitOrthogonal()};
        normals.push_back(tangent.cross(normals[0]));
    }
}

/// Parameters that are one place are told apart by where the surface leads from there: to those that lead along the tangent. False
/// when none do.
bool BlendJoint::turnAtPole() {
    const zq_surface& s = *point.surface;
    const zq_surface::Direction& around = m_collapsed == 0 ? s.u : s.v;
    // A reference into m_uv: each evaluation below moves the joint's own parameters, and the last
    // one leaves them at the result.
    double& t = m_uv[m_collapsed];
    const auto aside = [&](double at) -> Vector3d {
        t = at;
        double P[9];
        if (zq_eval2_1(m_uv[0], m_uv[1], &s, P, P + 3, P + 6) != 0) return Vector3d::Zero();
        return Vector3d(P + (m_collapsed == 0 ? 6 : 3)).normalized().cross(tangent);
    };
    // The sign tells on which side of the tangent the surface leads away, so a change of sign
    // encloses a parameter where both are in line.
    const auto sideOfTangent = [&](double at) { return aside(at).dot(m_surfaceNormal); };
    constexpr int kParts = 32, kHalvings = 50;
    double best = t, least = HUGE_VAL, before = 0;
    for (int i = 0; i <= kParts; ++i) {
        double to = std::lerp(around.start(), around.end(), static_cast<double>(i) / kParts);
        const double side = sideOfTangent(to);
        // Keeps the best sample for the case that one hits the tangent exactly: its product with
        // the next is 0, and no change of sign shows.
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
    return aside(best).norm() < 1e-6;
}

Motion BlendJoint::followHeight(const Motion& own) const {
    Motion ground = own;
    const qxLinear::Vector way(own[1].data()), second = m_height->second(way);
    // The chain rule for a height with no slope here: its second derivative along the way twice,
    // and for the third its third derivative plus three times the mixed term. Only the components
    // along the normal are replaced.
    const double bend = dot(second, way),
                 change = dot(m_height->third(way), way) + 3 * dot(second, qxLinear::Vector(own[2].data()));
    ground[2] += (bend - m_surfaceNormal.dot(own[2])) * m_surfaceNormal;
    ground[3] += (change - m_surfaceNormal.dot(own[3])) * m_surfaceNormal;
    return ground;
}

/// The first derivative only says which way leads on, the second how the direction turns on it.
Motion BlendJoint::followFromPole(const Motion& own) const {
    Motion ground;
    ground.fill(Vector3d::Zero());
    const int around = m_collapsed, inwards = 1 - around;
    double velocity[2] = {}, acceleration[2] = {}, P[12], turning[12];
    zq_eval2_1(m_uv[0], m_uv[1], point.surface, P, P + 3, P + 6);
    const Vector3d way = Vector3d(P + (around == 0 ? 6 : 3));
    // Around the pole the first derivative vanishes, so the speed comes from the inward direction
    // alone.
    velocity[inwards] = way.dot(own[1]) / way.squaredNorm();
    if (!nurbs::evaluateAlong(*point.surface, m_uv.data(), velocity, acceleration, P)) return ground;
    velocity[around] = 1;
    if (!nurbs::evaluateAlong(*point.surface, m_uv.data(), velocity, acceleration, turning)) return ground;
    const Vector3d bend = own[2] - Vector3d(P + 6);
    Eigen::Matrix<double, 3, 2> partials;
    // At the pole the second derivative grows evenly with the speed around it. The difference of
    // the two evaluations is thus what one unit of turning adds, and the other column is what one
    // unit of inward acceleration adds.
    partials << Vector3d(turning + 6) - Vector3d(P + 6), way;
    const Eigen::Vector2d parts = partials.colPivHouseholderQr().solve(bend);
    const bool isStraight = point.curvatureMode == Point::AlongParameters;
    velocity[around] = isStraight ? 0 : parts[0];
    acceleration[inwards] = isStraight ? way.dot(bend) / way.squaredNorm() : parts[1];
    if (!nurbs::evaluateAlong(*point.surface, m_uv.data(), velocity, acceleration, P)) return ground;
    for (int k = 1; k <= 3; ++k) ground[k] = Vector3d(P + 3 * k);
    return ground;
}

Motion BlendJoint::follow(const Motion& own) const {
    Motion ground;
    ground.fill(Vector3d::Zero());
    double P[12];
    if (point.curve) {
        if (!nurbs::evaluate(nurbs::SplineView(*point.curve), point.t, 3, P)) return ground;
        const Vector3d first = Vector3d(P + 3), second = Vector3d(P + 6), third = Vector3d(P + 9);
        // How its parameter has to run for the same speed and acceleration.
        const double a = first.dot(own[1]) / first.squaredNorm();
        // With the parameter running at speed a and acceleration b, these are the chain rule's
        // terms. A first derivative (2, 0, 0) and an own one of (6, 0, 0) give a = 12 / 4 = 3, so
        // the curve's second derivative counts 9 times.
        const double b = first.dot(own[2] - a * a * second) / first.squaredNorm();
        ground[1] = a * first;
        ground[2] = a * a * second + b * first;
        ground[3] = a * a * a * third + 3 * a * b * second;
        return ground;
    }
    // The height goes first, because choose also makes one for collapsed places where turning
    // failed.
    if (m_height) return followHeight(own);
    if (m_collapsed >= 0) return followFromPole(own);
    if (zq_eval2_1(point.u, point.v, point.surface, P, P + 3, P + 6) != 0) return ground;
    Eigen::Matrix<double, 3, 2> partials;
    partials << Vector3d(P + 3), Vector3d(P + 6);
    const auto split = partials.colPivHouseholderQr();
    const Eigen::Vector2d velocity = split.solve(own[1]);
    Eigen::Vector2d acceleration = Eigen::Vector2d::Zero();
    // A first run without acceleration shows how the surface bends by itself at this speed; what
    // is missing from the own second derivative is then split into acceleration of the parameters.
    if (!nurbs::evaluateAlong(*point.surface, m_uv.data(), velocity.data(), acceleration.data(), P))
        return ground;
    const Vector3d bend = own[2] - Vector3d(P + 6);
    // On the straight way through the parameters only the speed may change.
    acceleration = point.curvatureMode == Point::AlongParameters
                       ? Eigen::Vector2d(bend.dot(own[1]) / own[1].squaredNorm() * velocity)
                       : Eigen::Vector2d(split.solve(bend));
    if (!nurbs::evaluateAlong(*point.surface, m_uv.data(), velocity.data(), acceleration.data(), P))
        return ground;
    for (int k = 1; k <= 3; ++k) ground[k] = Vector3d(P + 3 * k);
    return ground;
}

std::array<double, 2> BlendJoint::across(const Vector3d& ground) const {
    const bool isInPlane = point.surface && point.curvatureMode == Point::InPlane;
    // In a plane the second value is 0, so that nothing leads out of the plane, whatever the
    // ground does.
    return {normals[0].dot(ground), normals.size() < 2 || isInPlane ? 0 : normals[1].dot(ground)};
}

Vector3d BlendJoint::onGround(const Vector3d& own, const Vector3d& ground) const {
    if (normals.empty()) return own;
    const auto values = across(ground);
    // Swaps one component and keeps the rest: for the normal (0, 0, 1) and the value 3, (1, 2, 5)
    // becomes (1, 2, 3).
    if (normals.size() == 1) return own + (values[0] - normals[0].dot(own)) * normals[0];
    Eigen::Matrix3d directions;
    directions << tangent.transpose(), normals[0].transpose(), normals[1].transpose();
    // The normal of a plane needn't be at right angles to the surface's, so components can't be
    // swapped singly. The three conditions are solved together, keeping the part along the
    // tangent.
    return directions.inverse() * Vector3d(tangent.dot(own), values[0], values[1]);
}

double BlendJoint::unrest() const {
    if (normals.empty()) return 0;
    Motion own{place, tangent, Vector3d::Zero(), Vector3d::Zero()};
    // Must be in place before the third derivative is asked for, as follow derives that from the
    // second. At unit speed, its length is the curvature.
    own[2] = onGround(own[2], follow(own)[2]);
    const double curvature = own[2].norm();
    if (order < 3) return curvature;
    // The root makes the third derivative a reciprocal length like the curvature: 0.5 and a third
    // derivative of length 4 give max(0.5, 2) = 2.
    return std::max(curvature, std::sqrt(onGround(own[3], follow(own)[3]).norm()));
}
