#include "shapes/blends/blend_curve.h"

#include <algorithm>
#include <numbers>
#include <numeric>
#include <span>

#include "base/rounding.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/blends/blend_joint.h"
#include "shapes/blends/calm_spline.h"

// Places and directions are linear in the control points, curvature is not: it asks for the more acceleration, the faster the
// curve goes. So each joint's speed is fixed, the spline solved, and the speed taken that its length calls for, until it stays.
// Whatever speed that is, the joint is as smooth as it was asked to be.

using qxLinear::Vector;
using Point = MO_Blend_Geom_Point;

namespace {

class BlendCurve {
 public:
    explicit BlendCurve(MO_Blend_Geom_Curve& curve) : m_curve(curve) {}

    bool gather();
    ZqOwned<zq_spline> compute();

 private:
    struct Equation {
        CalmSpline::Condition condition;
        Vector value;
    };
    void require(int joint, int order, const Vector& along, double value) {
        m_equations.push_back({{m_places[joint], order, along}, Vector(value, 0, 0)});
    }
    void requireAll(int joint, int order, const Vector& value) {
        m_equations.push_back({{m_places[joint], order, Vector()}, value});
    }
    void requireAcross(int joint, int order, const Vector& ground) {
        const BlendJoint& j = m_joints[joint];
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
    Vector m_origin;
    std::vector<BlendJoint> m_given;  ///< those of different places
    std::vector<int> m_jointOf;       ///< by point
    std::vector<double> m_stretches;  ///< from each of them to the next, 1 on average

    // Of the spline at work
    std::vector<BlendJoint> m_joints;
    std::vector<double> m_places;
    std::vector<Equation> m_equations;
};

/// What lies in the same place is one joint.
bool BlendCurve::gather() {
    std::vector<Point>& points = m_curve.points;
    if (points.size() < 2 || m_curve.degree < 1 || m_curve.degree > 7) return false;
    m_origin = Vector(points[0].location.data());
    double whole = 0, farthest = m_origin.length();
    for (size_t i = 1; i < points.size(); ++i) {
        const Vector place(points[i].location.data());
        whole += (place - Vector(points[i - 1].location.data())).length();
        farthest = std::max(farthest, place.length());
    }
    if (!(whole > qx::kNoise * farthest) || !std::isfinite(whole)) return false;

    for (Point& point : points) {
        const BlendJoint joint(point, m_curve.degree, m_origin);
        const double distance = m_given.empty() ? HUGE_VAL : (joint.place - m_given.back().place).length();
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
    std::vector<Vector> values;
    conditions.reserve(m_equations.size());
    values.reserve(m_equations.size());
    for (const Equation& e : m_equations) conditions.push_back(e.condition), values.push_back(e.value);
    return spline.setConditions(std::move(conditions)) && spline.solve(values);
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
        const BlendJoint& joint = m_joints[i];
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
                    dot(joint.tangent, own[3]) + shifts[2] * speed / (stretch(i) * stretch(i)));
    }
}

/// On the straight way to a neighbour, the slower one.
double BlendCurve::straightSpeed(int joint) const {
    double speed = HUGE_VAL;
    for (int i = std::max(joint - 1, 0); i < std::min<int>(joint + 1, std::ssize(m_joints) - 1); ++i)
        speed = std::min(
            speed, (m_joints[i + 1].place - m_joints[i].place).length() / (m_places[i + 1] - m_places[i]));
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
        const double chord = (m_joints[i + 1].place - m_joints[i].place).length();
        const double more = spline.length(m_places[i], m_places[i + 1]) / chord - 1;
        most = std::max(most, more * m_stretches[i] / *std::ranges::max_element(around));
    }
    return most;
}

bool BlendCurve::attempt(double unevenness, Attempt& result) {
    const std::vector<double> before = std::move(m_places);
    place(unevenness);
    if (m_places == before) return false;  // it would come out as the last one did
    m_joints = std::vector(m_given);
    std::vector<int> derivatives;
    for (const BlendJoint& joint : m_joints) {
        const double* shifts = joint.point.derivativeShifts;
        const int shifted = !joint.hasTangent() ? 0 : shifts[2] != 0 ? 3 : shifts[1] != 0 ? 2 : 0;
        derivatives.push_back(joint.isPull() ? 0
                                             : std::min(1 + std::max(joint.order, shifted), m_curve.degree));
    }
    CalmSpline spline(m_curve.degree, breaksFor(m_curve.degree, m_places, derivatives),
                      {std::max(m_curve.tension, 1e-6), m_curve.stiffness, m_curve.flow});

    double size = 0;
    for (const BlendJoint& joint : m_joints) size = std::max(size, joint.place.length());
    for (size_t i = 0; i < m_joints.size(); ++i)
        if (m_joints[i].isPull())
            spline.pull(m_places[i], m_joints[i].place,
                        m_joints[i].point.weight * (m_curve.isEven ? 1 : size * size));

    if (!chooseDirections(spline)) return false;
    const bool hasTangents =
        std::any_of(m_joints.begin(), m_joints.end(), [](const BlendJoint& j) { return j.hasTangent(); });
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
