#include "geometry/engines/blend_curve.h"

#include <algorithm>
#include <array>
#include <numbers>
#include <numeric>
#include <span>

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
    void turnAtPole();
    Motion followFromPole(const Motion& own) const;
    Vector3d outwards() const;

    double m_uv[2] = {};
    int m_collapsed =
        -1;  ///< the direction in which the surface doesn't move here, as at a pole: 0 for u, 1 for v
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
    double N[3], P[9];
    if (zq_eval2_normal(point.u, point.v, point.surface, ZQ_AFTER, N) != 0 ||
        zq_eval2_1(point.u, point.v, point.surface, P, P + 3, P + 6) != 0)
        return;
    m_surfaceNormal = vectorOf(N);
    m_uv[0] = point.u, m_uv[1] = point.v;
    const zq_surface& s = *point.surface;
    const double alongU = vectorOf(P + 3).norm() * (s.u.end() - s.u.start()),
                 alongV = vectorOf(P + 6).norm() * (s.v.end() - s.v.start());
    constexpr double kNone = 1e-9;
    m_collapsed = alongU < kNone * alongV ? 0 : alongV < kNone * alongU ? 1 : -1;
    tangent -= tangent.dot(m_surfaceNormal) * m_surfaceNormal;
    tangent.normalize();
}

/// The direction in which the ground ends here; zero within it, at its corners and at poles.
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
    if (!s || m_collapsed >= 0) return Vector3d::Zero();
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
    if (m_collapsed >= 0) turnAtPole();
    if (point.surface && point.curvatureMode != Point::AlongParameters) {
        normals = {m_surfaceNormal};
        if (point.curvatureMode == Point::InPlane)
            normals.push_back(vectorOf(point.planeNormal.data()).normalized());
    } else {
        normals = {tangent.unitOrthogonal()};
        normals.push_back(tangent.cross(normals[0]));
    }
}

/// Parameters that are one place are told apart by where the surface leads from there: to those that lead along the tangent.
void Joint::turnAtPole() {
    const zq_surface& s = *point.surface;
    const zq_surface::Direction& around = m_collapsed == 0 ? s.u : s.v;
    double& t = m_uv[m_collapsed];
    const auto sideOfTangent = [&](double at) {
        t = at;
        double P[9];
        if (zq_eval2_1(m_uv[0], m_uv[1], &s, P, P + 3, P + 6) != 0) return 0.0;
        return vectorOf(P + (m_collapsed == 0 ? 6 : 3)).normalized().cross(tangent).dot(m_surfaceNormal);
    };
    constexpr int kParts = 32, kHalvings = 50;
    double best = t, least = HUGE_VAL, before = 0;
    for (int i = 0; i <= kParts; ++i) {
        double to = std::lerp(around.start(), around.end(), static_cast<double>(i) / kParts);
        const double side = sideOfTangent(to);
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
    t = best;
}

/// The first derivative only says which way leads on, the second how the direction turns on it.
Motion Joint::followFromPole(const Motion& own) const {
    Motion ground;
    ground.fill(Vector3d::Zero());
    const int around = m_collapsed, inwards = 1 - around;
    double velocity[2] = {}, acceleration[2] = {}, P[12], turning[12];
    zq_eval2_1(m_uv[0], m_uv[1], point.surface, P, P + 3, P + 6);
    const Vector3d way = vectorOf(P + (around == 0 ? 6 : 3));
    velocity[inwards] = way.dot(own[1]) / way.squaredNorm();
    if (!nurbs::evaluateAlong(*point.surface, m_uv, velocity, acceleration, P)) return ground;
    velocity[around] = 1;
    if (!nurbs::evaluateAlong(*point.surface, m_uv, velocity, acceleration, turning)) return ground;
    const Vector3d bend = own[2] - vectorOf(P + 6);
    Eigen::Matrix<double, 3, 2> partials;
    partials << vectorOf(turning + 6) - vectorOf(P + 6), way;
    const Eigen::Vector2d parts = partials.colPivHouseholderQr().solve(bend);
    const bool isStraight = point.curvatureMode == Point::AlongParameters;
    velocity[around] = isStraight ? 0 : parts[0];
    acceleration[inwards] = isStraight ? way.dot(bend) / way.squaredNorm() : parts[1];
    if (!nurbs::evaluateAlong(*point.surface, m_uv, velocity, acceleration, P)) return ground;
    for (int k = 1; k <= 3; ++k) ground[k] = vectorOf(P + 3 * k);
    return ground;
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
    if (m_collapsed >= 0) return followFromPole(own);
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

    bool gather();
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
    bool solve(CalmSpline& spline);

    /// A spline, and by how much it is longer than the straight way.
    struct Attempt {
        qxZQ::zqCompactSpline spline;
        std::vector<double> places;
        double swing = HUGE_VAL;
    };
    void place(double unevenness);
    bool attempt(double unevenness, Attempt& result);
    double swing(const CalmSpline& spline) const;

    Motion motion(const CalmSpline& spline, int joint) const;
    double stretch(int joint) const;
    double straightSpeed(int joint) const;
    bool chooseDirections(CalmSpline& spline);
    void requireJoints(const CalmSpline& spline, bool isLastTime);
    bool settleSpeeds(CalmSpline& spline);

    MO_Blend_Geom_Curve& m_curve;
    Vector3d m_origin = Vector3d::Zero();
    std::vector<Joint> m_given;       ///< those of different places
    std::vector<int> m_jointOf;       ///< by point
    std::vector<double> m_stretches;  ///< from each of them to the next, 1 on average

    // Of the spline at work
    std::vector<Joint> m_joints;
    std::vector<double> m_places;
    std::vector<Equation> m_equations;
};

/// What lies in the same place is one joint.
bool BlendCurve::gather() {
    std::vector<Point>& points = m_curve.points;
    if (points.size() < 2 || m_curve.degree < 1 || m_curve.degree > 7) return false;
    m_origin = vectorOf(points[0].location.data());
    constexpr double kRounding = 1e-12;
    double whole = 0, farthest = m_origin.norm();
    for (size_t i = 1; i < points.size(); ++i) {
        const Vector3d place = vectorOf(points[i].location.data());
        whole += (place - vectorOf(points[i - 1].location.data())).norm();
        farthest = std::max(farthest, place.norm());
    }
    if (!(whole > kRounding * farthest) || !std::isfinite(whole)) return false;

    for (Point& point : points) {
        const Joint joint(point, m_curve.degree, m_origin);
        const double distance = m_given.empty() ? HUGE_VAL : (joint.place - m_given.back().place).norm();
        if (distance > 1e-9 * whole) {
            if (!m_given.empty()) m_stretches.push_back(distance);
            m_given.push_back(joint);
        } else if (joint.order > m_given.back().order) {
            m_given.pop_back();
            m_given.push_back(joint);
        }
        m_jointOf.push_back(static_cast<int>(m_given.size()) - 1);
    }
    for (double& stretch : m_stretches) stretch *= static_cast<double>(m_stretches.size()) / whole;
    return true;
}

/// Gives every joint its parameter, one apart on average. No stretch gets more than so many times as much of it as its neighbour.
void BlendCurve::place(double unevenness) {
    std::vector<double> steps = m_curve.isEven ? std::vector(m_stretches.size(), 1.0) : m_stretches;
    for (size_t i = 1; i < steps.size(); ++i) steps[i] = std::max(steps[i], steps[i - 1] / unevenness);
    for (size_t i = steps.size() - 1; i-- > 0;) steps[i] = std::max(steps[i], steps[i + 1] / unevenness);
    const double average = std::reduce(steps.begin(), steps.end()) / static_cast<double>(steps.size());
    m_places = {0};
    for (const double step : steps) m_places.push_back(m_places.back() + step / average);
}

bool BlendCurve::solve(CalmSpline& spline) {
    std::vector<CalmSpline::Condition> conditions;
    conditions.reserve(m_equations.size());
    for (const Equation& e : m_equations) conditions.push_back(e.condition);
    if (!spline.setConditions(std::move(conditions))) return false;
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

/// On the straight way to a neighbour, the slower one.
double BlendCurve::straightSpeed(int joint) const {
    double speed = HUGE_VAL;
    for (int i = std::max(joint - 1, 0); i < std::min<int>(joint + 1, std::ssize(m_joints) - 1); ++i)
        speed = std::min(
            speed, (m_joints[i + 1].place - m_joints[i].place).norm() / (m_places[i + 1] - m_places[i]));
    return speed;
}

bool BlendCurve::settleSpeeds(CalmSpline& spline) {
    // A curve that had to swing out would get faster by that, swing out further, and never settle.
    constexpr double kFastest = 2;
    const auto newSpeed = [&](int i) {
        const size_t last = m_places.size() - 1;
        const double from = i == 0 ? 0 : (m_places[i - 1] + m_places[i]) / 2;
        const double to =
            i == std::ssize(m_joints) - 1 ? m_places[last] : (m_places[i] + m_places[i + 1]) / 2;
        const double even = std::min(spline.length(from, to) / (to - from), kFastest * straightSpeed(i));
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
        if (!solve(spline)) return false;
        if (change < 1e-6) break;
    }
    requireJoints(spline, true);
    return solve(spline);
}

/// Of the stretch that swings out most, beside the longest one around.
double BlendCurve::swing(const CalmSpline& spline) const {
    double most = 0;
    for (size_t i = 0; i < m_stretches.size(); ++i) {
        const auto around = std::span(m_stretches)
                                .subspan(i > 0 ? i - 1 : 0)
                                .first(std::min(i + 2, m_stretches.size()) - (i > 0 ? i - 1 : 0));
        const double chord = (m_joints[i + 1].place - m_joints[i].place).norm();
        const double more = spline.length(m_places[i], m_places[i + 1]) / chord - 1;
        most = std::max(most, more * m_stretches[i] / *std::ranges::max_element(around));
    }
    return most;
}

bool BlendCurve::attempt(double unevenness, Attempt& result) {
    m_joints = std::vector(m_given);
    place(unevenness);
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

    if (!chooseDirections(spline)) return false;
    const bool hasTangents =
        std::any_of(m_joints.begin(), m_joints.end(), [](const Joint& j) { return j.hasTangent(); });
    if (hasTangents && !settleSpeeds(spline)) return false;
    result = {spline.spline(), m_places, swing(spline)};
    return true;
}

ZqOwned<zq_spline> BlendCurve::compute() {
    // By distance a curve is calmest. But what has to turn on a short stretch would throw it far out on a long one beside that.
    constexpr double kTooMuch = 0.7;
    Attempt best;
    for (const double unevenness : {1e3, 30., 10., 5., 3., 2., 1.}) {
        Attempt next;
        if (attempt(unevenness, next) && next.swing < best.swing) best = std::move(next);
        if (best.swing <= kTooMuch || m_curve.isEven || m_stretches.size() < 2) break;
    }
    if (best.places.empty()) return nullptr;

    for (size_t i = 0; i < m_jointOf.size(); ++i) m_curve.points[i].parameter = best.places[m_jointOf[i]];
    qxZQ::zqCompactSpline& result = best.spline;
    for (int i = 0; i < result.getNumCVs(); ++i) zq_V_ApbB(result.CV(i), 1, m_origin.data(), result.CV(i), 3);
    return ZqOwned<zq_spline>(result.toZQ());
}

}  // namespace

ZqOwned<zq_spline> MO_blend_crv_geom_calculate(MO_Blend_Geom_Curve& curve) {
    BlendCurve blend(curve);
    return blend.gather() ? blend.compute() : nullptr;
}
