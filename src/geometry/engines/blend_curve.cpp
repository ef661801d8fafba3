#include "geometry/engines/blend_curve.h"

#include <algorithm>
#include <array>
#include <numbers>

#include "geometry/engines/calm_spline.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/along.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_forms.h"

// Places and directions are linear in the control points, curvature is not: it asks for the more acceleration, the faster the
// curve goes. So each joint's speed is fixed, the spline solved, and the speed taken that its length calls for, until it stays.
// Whatever speed that is, the joint is as smooth as it was asked to be.

using Eigen::Vector3d;
using Point = MO_Blend_Geom_Point;

namespace {

Vector3d vectorOf(const double* v) {
    return {v[0], v[1], v[2]};
}

/// A point, and the first three derivatives there.
using Motion = std::array<Vector3d, 4>;

class Joint {
 public:
    Joint(Point& point, int degree, const Vector3d& origin)
        : point(point), place(vectorOf(point.location.data()) - origin) {
        const bool onGround = point.constraint == Point::Continuity && (point.curve || point.surface);
        order = onGround ? std::clamp(point.continuity, 0, std::min(degree - 1, 3)) : 0;
        if (point.directionMode != Point::NoDirection && degree > 1 && point.constraint != Point::Pull) {
            tangent = vectorOf(point.direction.data()).normalized();
            order = std::max(order, 1);
        }
        if (order > 0 && onGround) standOn();
    }

    bool isPull() const { return point.constraint == Point::Pull; }
    bool hasTangent() const { return order > 0; }

    /// Settles which way the curve goes, given how it would go without being told.
    void choose(const Vector3d& natural, bool isFirst, bool isLast);
    /// How the ground goes on where the curve moves like this: what it has to do across the normals.
    Motion follow(const Motion& own) const;
    /// What a derivative of the ground's has to be across each normal.
    std::array<double, 2> across(const Vector3d& ground) const;
    /// A derivative that does that, and is otherwise as it was.
    Vector3d onGround(const Vector3d& own, const Vector3d& ground) const;
    /// How fast what it asks for changes the direction, by length.
    double unrest() const;

    Point& point;
    Vector3d place;
    int order = 0;  ///< of the highest derivative that is asked for
    Vector3d tangent = Vector3d::Zero();
    std::vector<Vector3d> normals;  ///< across which it follows the ground
    double speed = 0;

 private:
    void standOn();
    Vector3d outwards() const;

    Vector3d m_surfaceNormal = Vector3d::Zero();
};

bool isAtEnd(double t, double end, double domain) {
    return std::abs(t - end) <= 1e-9 * domain;
}

void Joint::standOn() {
    if (point.curve) {
        double P[12];
        if (!nurbs::evaluate(nurbs::SplineView(*point.curve), point.t, 1, P)) return;
        const Vector3d along = vectorOf(P + 3).normalized();
        // Only who leaves along a curve can have its curvature.
        if (tangent.isZero())
            tangent = along;
        else if (tangent.cross(along).norm() > 1e-6)
            order = 1;
        return;
    }
    double N[3];
    if (zq_eval2_normal(point.u, point.v, point.surface, ZQ_AFTER, N) != 0) return;
    m_surfaceNormal = vectorOf(N);
    tangent -= tangent.dot(m_surfaceNormal) * m_surfaceNormal;
    tangent.normalize();
}

/// The direction in which the ground ends here; zero within it and at its corners.
Vector3d Joint::outwards() const {
    if (const zq_spline* c = point.curve) {
        if (zq_q_bs_clsd(c)) return Vector3d::Zero();
        const double domain = c->end() - c->start();
        double P[6];
        if (!nurbs::evaluate(nurbs::SplineView(*c), point.t, 1, P)) return Vector3d::Zero();
        const Vector3d along = vectorOf(P + 3).normalized();
        if (isAtEnd(point.t, c->end(), domain)) return along;
        return isAtEnd(point.t, c->start(), domain) ? Vector3d(-along) : Vector3d::Zero();
    }
    const zq_surface* s = point.surface;
    if (!s) return Vector3d::Zero();
    double P[9];
    if (zq_eval2_1(point.u, point.v, s, P, P + 3, P + 6) != 0) return Vector3d::Zero();
    const auto sideOf = [](const zq_surface::Direction& d, double t) {
        const double domain = d.end() - d.start();
        return isAtEnd(t, d.end(), domain) - isAtEnd(t, d.start(), domain);
    };
    const int sideU = sideOf(s->u, point.u), sideV = sideOf(s->v, point.v);
    if ((sideU != 0) == (sideV != 0)) return Vector3d::Zero();
    if (sideU ? zq_q_srf_clsd_u_eps(s, ZQ_tol_dist) : zq_q_srf_clsd_v_eps(s, ZQ_tol_dist))
        return Vector3d::Zero();
    // At right angles to the edge.
    const Vector3d edge = vectorOf(sideU ? P + 6 : P + 3).normalized();
    Vector3d across = sideU ? sideU * vectorOf(P + 3) : sideV * vectorOf(P + 6);
    across -= across.dot(edge) * edge;
    return across.normalized();
}

void Joint::choose(const Vector3d& natural, bool isFirst, bool isLast) {
    Vector3d out = Vector3d::Zero();
    if (isFirst != isLast && point.constraint == Point::Continuity)
        out = isFirst ? outwards() : Vector3d(-outwards());
    if (tangent.isZero()) {
        tangent = natural - natural.dot(m_surfaceNormal) * m_surfaceNormal;
        if (const double inwards = tangent.dot(out); inwards < 0) tangent -= 2 * inwards * out;
        if (tangent.norm() < 1e-3 * natural.norm())
            tangent = out.isZero() ? m_surfaceNormal.unitOrthogonal() : out;
        tangent.normalize();
    } else if (point.directionMode != Point::Ray) {
        const double leaves = tangent.dot(out);
        if (std::abs(leaves) > 1e-3 ? leaves < 0 : tangent.dot(natural) < 0) tangent = -tangent;
    }
    if (order < 2) return;
    if (point.surface && point.curvatureMode != Point::AlongParameters) {
        normals = {m_surfaceNormal};
        if (point.curvatureMode == Point::InPlane)
            normals.push_back(vectorOf(point.planeNormal.data()).normalized());
    } else {
        normals = {tangent.unitOrthogonal()};
        normals.push_back(tangent.cross(normals[0]));
    }
}

Motion Joint::follow(const Motion& own) const {
    Motion ground;
    ground.fill(Vector3d::Zero());
    double P[12];
    if (point.curve) {
        if (!nurbs::evaluate(nurbs::SplineView(*point.curve), point.t, 3, P)) return ground;
        const Vector3d first = vectorOf(P + 3), second = vectorOf(P + 6), third = vectorOf(P + 9);
        // How its parameter has to run for the same speed and acceleration.
        const double a = first.dot(own[1]) / first.squaredNorm();
        const double b = first.dot(own[2] - a * a * second) / first.squaredNorm();
        ground[1] = a * first;
        ground[2] = a * a * second + b * first;
        ground[3] = a * a * a * third + 3 * a * b * second;
        return ground;
    }
    const double uv[] = {point.u, point.v};
    if (zq_eval2_1(point.u, point.v, point.surface, P, P + 3, P + 6) != 0) return ground;
    Eigen::Matrix<double, 3, 2> partials;
    partials << vectorOf(P + 3), vectorOf(P + 6);
    const auto split = partials.colPivHouseholderQr();
    const Eigen::Vector2d velocity = split.solve(own[1]);
    Eigen::Vector2d acceleration = Eigen::Vector2d::Zero();
    if (!nurbs::evaluateAlong(*point.surface, uv, velocity.data(), acceleration.data(), P)) return ground;
    const Vector3d bend = own[2] - vectorOf(P + 6);
    // On the straight way through the parameters only the speed may change.
    acceleration = point.curvatureMode == Point::AlongParameters
                       ? Eigen::Vector2d(bend.dot(own[1]) / own[1].squaredNorm() * velocity)
                       : Eigen::Vector2d(split.solve(bend));
    if (!nurbs::evaluateAlong(*point.surface, uv, velocity.data(), acceleration.data(), P)) return ground;
    for (int k = 1; k <= 3; ++k) ground[k] = vectorOf(P + 3 * k);
    return ground;
}

std::array<double, 2> Joint::across(const Vector3d& ground) const {
    const bool isInPlane = point.surface && point.curvatureMode == Point::InPlane;
    return {normals[0].dot(ground), normals.size() < 2 || isInPlane ? 0 : normals[1].dot(ground)};
}

Vector3d Joint::onGround(const Vector3d& own, const Vector3d& ground) const {
    if (normals.empty()) return own;
    const auto values = across(ground);
    if (normals.size() == 1) return own + (values[0] - normals[0].dot(own)) * normals[0];
    Eigen::Matrix3d directions;
    directions << tangent.transpose(), normals[0].transpose(), normals[1].transpose();
    return directions.inverse() * Vector3d(tangent.dot(own), values[0], values[1]);
}

double Joint::unrest() const {
    if (normals.empty()) return 0;
    Motion own{place, tangent, Vector3d::Zero(), Vector3d::Zero()};
    own[2] = onGround(own[2], follow(own)[2]);
    const double curvature = own[2].norm();
    if (order < 3) return curvature;
    return std::max(curvature, std::sqrt(onGround(own[3], follow(own)[3]).norm()));
}

class BlendCurve {
 public:
    explicit BlendCurve(MO_Blend_Geom_Curve& curve) : m_curve(curve) {}

    bool place();
    ZqOwned<zq_spline> compute();

 private:
    struct Equation {
        CalmSpline::Condition condition;
        double value;
    };
    void require(int joint, int order, const Vector3d& along, double value) {
        m_equations.push_back({{m_places[joint], order, along}, value});
    }
    void requireAll(int joint, int order, const Vector3d& value) {
        for (int c = 0; c < 3; ++c) require(joint, order, Vector3d::Unit(c), value[c]);
    }
    void requireAcross(int joint, int order, const Vector3d& ground) {
        const Joint& j = m_joints[joint];
        if (j.normals.empty()) return;
        const auto values = j.across(ground);
        for (size_t n = 0; n < j.normals.size(); ++n) require(joint, order, j.normals[n], values[n]);
    }
    bool solve(CalmSpline& spline, bool sameConditions = false);

    Motion motion(const CalmSpline& spline, int joint) const;
    double stretch(int joint) const;
    bool chooseDirections(CalmSpline& spline);
    void requireJoints(const CalmSpline& spline, bool isLastTime);
    bool settleSpeeds(CalmSpline& spline);

    MO_Blend_Geom_Curve& m_curve;
    Vector3d m_origin = Vector3d::Zero();
    std::vector<Joint> m_joints;
    std::vector<int> m_jointOf;  ///< by point
    std::vector<double> m_places;
    std::vector<Equation> m_equations;
};

/// Gives every point its parameter, one apart on average. What lies in the same place shares one.
bool BlendCurve::place() {
    std::vector<Point>& points = m_curve.points;
    if (points.size() < 2 || m_curve.degree < 1 || m_curve.degree > 7) return false;
    m_origin = vectorOf(points[0].location.data());
    double whole = 0;
    for (size_t i = 1; i < points.size(); ++i)
        whole += (vectorOf(points[i].location.data()) - vectorOf(points[i - 1].location.data())).norm();
    if (!(whole > 0) || !std::isfinite(whole)) return false;

    std::vector<double> distances;
    for (Point& point : points) {
        const Joint joint(point, m_curve.degree, m_origin);
        const double distance = m_joints.empty() ? HUGE_VAL : (joint.place - m_joints.back().place).norm();
        if (distance > 1e-9 * whole) {
            if (!m_joints.empty()) distances.push_back(distance);
            m_joints.push_back(joint);
        } else if (joint.order > m_joints.back().order) {
            m_joints.pop_back();
            m_joints.push_back(joint);
        }
        m_jointOf.push_back(static_cast<int>(m_joints.size()) - 1);
    }
    const double average = whole / static_cast<double>(distances.size());
    m_places = {0};
    for (const double distance : distances)
        m_places.push_back(m_places.back() + (m_curve.isEven ? 1 : std::max(distance / average, 1e-3)));
    return true;
}

bool BlendCurve::solve(CalmSpline& spline, bool sameConditions) {
    if (!sameConditions) {
        std::vector<CalmSpline::Condition> conditions;
        for (const Equation& e : m_equations) conditions.push_back(e.condition);
        if (!spline.setConditions(std::move(conditions))) return false;
    }
    Eigen::VectorXd values(m_equations.size());
    for (size_t i = 0; i < m_equations.size(); ++i) values[i] = m_equations[i].value;
    return spline.solve(values);
}

Motion BlendCurve::motion(const CalmSpline& spline, int joint) const {
    Motion m;
    for (int k = 0; k < 4; ++k) m[k] = spline.at(m_places[joint], k);
    return m;
}

/// How much of the parameter lies around a joint, up to the middle between two.
double BlendCurve::stretch(int joint) const {
    const size_t last = m_places.size() - 1, i = joint;
    if (i == 0) return m_places[1];
    return i == last ? m_places[last] - m_places[last - 1] : (m_places[i + 1] - m_places[i - 1]) / 2;
}

/// By a first curve that only has the places and the tangent planes.
bool BlendCurve::chooseDirections(CalmSpline& spline) {
    m_equations.clear();
    for (int i = 0; i < std::ssize(m_joints); ++i)
        if (!m_joints[i].isPull()) requireAll(i, 0, m_joints[i].place);
    if (!solve(spline)) return false;
    for (int i = 0; i < std::ssize(m_joints); ++i)
        if (m_joints[i].hasTangent())
            m_joints[i].choose(spline.at(m_places[i], 1), i == 0, i == std::ssize(m_joints) - 1);
    return true;
}

void BlendCurve::requireJoints(const CalmSpline& spline, bool isLastTime) {
    m_equations.clear();
    for (int i = 0; i < std::ssize(m_joints); ++i) {
        const Joint& joint = m_joints[i];
        if (joint.isPull()) continue;
        requireAll(i, 0, joint.place);
        if (!joint.hasTangent()) continue;

        const double usual[3] = {};
        const double* shifts = isLastTime ? joint.point.derivativeShifts : usual;
        Motion own = motion(spline, i);
        const double speed = joint.speed * std::max(1 + shifts[0], 0.01);
        own[1] = speed * joint.tangent;
        requireAll(i, 1, own[1]);

        Motion ground = joint.follow(own);
        if (isLastTime && (joint.order == 3 || (shifts[1] != 0 && m_curve.degree > 2))) {
            // How the curvature has to change depends on the whole acceleration.
            own[2] = joint.onGround(own[2] + shifts[1] * speed / stretch(i) * joint.tangent, ground[2]);
            requireAll(i, 2, own[2]);
            ground = joint.follow(own);
        } else {
            requireAcross(i, 2, ground[2]);
        }
        if (isLastTime && joint.order == 3) requireAcross(i, 3, ground[3]);
        if (shifts[2] != 0 && m_curve.degree > 3)
            require(i, 3, joint.tangent,
                    joint.tangent.dot(own[3]) + shifts[2] * speed / (stretch(i) * stretch(i)));
    }
}

bool BlendCurve::settleSpeeds(CalmSpline& spline) {
    const auto newSpeed = [&](int i) {
        const size_t last = m_places.size() - 1;
        const double from = i == 0 ? 0 : (m_places[i - 1] + m_places[i]) / 2;
        const double to =
            i == std::ssize(m_joints) - 1 ? m_places[last] : (m_places[i] + m_places[i + 1]) / 2;
        const double even = spline.length(from, to) / (to - from);
        // In one stretch it turns by half a circle at most: from a small round to a far place it has to get faster first.
        const double turn = even * m_joints[i].unrest() * stretch(i) / std::numbers::pi;
        return even / std::pow(1 + std::pow(turn, 8), 1.0 / 8);
    };
    for (int round = 0; round < 40; ++round) {
        double change = 0;
        for (int i = 0; i < std::ssize(m_joints); ++i) {
            if (!m_joints[i].hasTangent()) continue;
            const double speed = newSpeed(i);
            change = std::max(change, std::abs(speed - m_joints[i].speed) / speed);
            m_joints[i].speed = speed;
        }
        requireJoints(spline, false);
        if (!solve(spline, round > 0)) return false;
        if (change < 1e-6) break;
    }
    requireJoints(spline, true);
    return solve(spline);
}

ZqOwned<zq_spline> BlendCurve::compute() {
    std::vector<int> derivatives;
    for (const Joint& joint : m_joints) {
        const double* shifts = joint.point.derivativeShifts;
        const int shifted = !joint.hasTangent() ? 0 : shifts[2] != 0 ? 3 : shifts[1] != 0 ? 2 : 0;
        derivatives.push_back(joint.isPull() ? 0
                                             : std::min(1 + std::max(joint.order, shifted), m_curve.degree));
    }
    CalmSpline spline(m_curve.degree, breaksFor(m_curve.degree, m_places, derivatives),
                      {std::max(m_curve.tension, 1e-6), m_curve.stiffness, m_curve.flow});

    double size = 0;
    for (const Joint& joint : m_joints) size = std::max(size, joint.place.norm());
    for (size_t i = 0; i < m_joints.size(); ++i)
        if (m_joints[i].isPull())
            spline.pull(m_places[i], m_joints[i].place,
                        m_joints[i].point.weight * (m_curve.isEven ? 1 : size * size));

    if (!chooseDirections(spline)) return nullptr;
    const bool hasTangents =
        std::any_of(m_joints.begin(), m_joints.end(), [](const Joint& j) { return j.hasTangent(); });
    if (hasTangents && !settleSpeeds(spline)) return nullptr;

    for (size_t i = 0; i < m_jointOf.size(); ++i) m_curve.points[i].parameter = m_places[m_jointOf[i]];
    qxZQ::zqCompactSpline result = spline.spline();
    for (int i = 0; i < result.getNumCVs(); ++i) zq_V_ApbB(result.CV(i), 1, m_origin.data(), result.CV(i), 3);
    return ZqOwned<zq_spline>(result.toZQ());
}

}  // namespace

ZqOwned<zq_spline> MO_blend_crv_geom_calculate(MO_Blend_Geom_Curve& curve) {
    BlendCurve blend(curve);
    return blend.place() ? blend.compute() : nullptr;
}
