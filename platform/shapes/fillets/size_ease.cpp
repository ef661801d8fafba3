/*
 * Eases the radius of a rolling ball where the speed of its centre leaps, and tells how sections
 * lean there. The constructor drops joints without room, then measures the ball on both sides of
 * the others, first under the task's law and then under the eased one. `law` and `leanAt` read the
 * joints that are left; MS_leaning_section turns a lean into an arc.
 */
#include "shapes/fillets/size_ease.h"

#include <algorithm>
#include <cmath>

#include "shapes/fillets/cross_section.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// How a ball's radius and its centre change along its way.
struct Speeds {
    double growth = 0, centre = 0;
};

Point centreOf(const BallContact& contact) {
    return contact.feet[0].at + contact.radius * contact.feet[0].normal;
}

/// On one side of a place alone.
bool speedsBeside(const BallTask& task, const BallPath& path, double way, double step, Speeds& speeds) {
    BallContact balls[3];
    for (const int i : {0, 1, 2})
        if (!path.contactAt(task, path.onPath(way + i * step), balls[i])) return false;
    // The slope at the start of a parabola through three places. A negative step looks back, yet
    // gives the slope in the forward sense.
    const auto slope = [&](const auto& one, const auto& two) { return (4. * one - two) / (2 * step); };
    speeds.growth = slope(balls[1].radius - balls[0].radius, balls[2].radius - balls[0].radius);
    speeds.centre =
        slope(centreOf(balls[1]) - centreOf(balls[0]), centreOf(balls[2]) - centreOf(balls[0])).length();
    return speeds.centre > 0;
}

}  // namespace

SizeEase::SizeEase(const BallTask& task, const BallPath& path, const std::vector<double>& joints, double most)
    : m_law(task.law),
      m_ends{path.wayAt(0), path.wayAt(1)},
      m_round(path.isClosed ? path.to() - path.from() : 0) {
    constexpr double kSame = 1e-2;  // of the radius: both sides may bend otherwise in one place
    for (const double way : joints)
        if (m_joints.empty() || way - m_joints.back().way > kSame * task.radius) m_joints.push_back({way});
    for (Joint& joint : m_joints) {
        // Ends of an open way count like neighbours, so a joint right at an end has no room and is
        // dropped below.
        joint.room = m_round > 0 ? m_round / 2 : std::min(joint.way - path.from(), path.to() - joint.way);
        for (const Joint& other : m_joints)
            if (&other != &joint) joint.room = std::min(joint.room, std::abs(wayFrom(joint, other.way)));
    }
    std::erase_if(m_joints, [&](const Joint& joint) { return !(joint.room > kSame * task.radius); });
    // The centre's way depends on the radii a little.
    constexpr int kRounds = 2;
    for (int i = 0; i < kRounds && !m_joints.empty(); ++i) {
        BallTask eased = task;
        if (i > 0) eased.law = law();
        measure(eased, path, most);
    }
}

/// Of x (1 - x)^3, by which radii give way beside a joint, and not at the joint itself
static constexpr double kHighest = 27. / 256;

void SizeEase::measure(const BallTask& task, const BallPath& path, double most) {
    std::vector<Joint> measured;
    for (Joint joint : m_joints) {
        BallContact ball;
        Speeds before, behind;
        constexpr double kStep = 2e-3;  // of the radius
        if (!path.contactAt(task, path.onPath(joint.way), ball)) continue;
        const double step = std::min(kStep * ball.radius, joint.room / 4);
        if (!speedsBeside(task, path, joint.way, -step, before) ||
            !speedsBeside(task, path, joint.way, step, behind))
            continue;
        // Both sides shall grow by the same lean per centre's way. With radius 1, growth 0.2 on
        // both sides and centre speeds 1 and 3, the lean is 0.4 / 4 = 0.1 and the slope -0.1:
        // growth becomes 0.1 before and 0.3 behind. The second round adds what the first left
        // over.
        joint.lean = (before.growth + behind.growth) / (before.centre + behind.centre);
        constexpr double kSteady = 1e-7;
        if (std::abs(joint.lean) < kSteady && std::abs(before.growth) < kSteady) continue;
        joint.slope += (joint.lean * before.centre - before.growth) / ball.radius;
        // Set in the first round and then kept. The radius gives way most at a quarter of the
        // reach: with slope 0.1, radius 2 and `most` 0.01, the reach is at most about 0.47.
        if (joint.reach == 0)
            joint.reach = std::min(
                {joint.room / 2, ball.radius, most / (kHighest * std::abs(joint.slope) * ball.radius)});
        measured.push_back(joint);
    }
    m_joints = std::move(measured);
}

double SizeEase::wayFrom(const Joint& joint, double way) const {
    const double off = way - joint.way;
    // The shorter way round a ring: with 10 round, from a joint at 9.5 to 0.5 it is 1, not -9.
    return m_round > 0 ? std::remainder(off, m_round) : off;
}

std::function<double(double share)> SizeEase::law() const {
    // A copy, so that the law outlives this object and stays as it is while `measure` changes the
    // joints.
    return [ease = *this](double share) {
        const double way = std::lerp(ease.m_ends[0], ease.m_ends[1], share);
        double size = ease.m_law ? ease.m_law(share) : 1;
        for (const Joint& joint : ease.m_joints) {
            const double off = std::abs(ease.wayFrom(joint, way)), near = 1 - off / joint.reach;
            if (near > 0) size *= 1 - joint.slope * off * near * near * near;
        }
        return size;
    };
}

double SizeEase::leanAt(double way) const {
    double lean = 0;
    for (const Joint& joint : m_joints) {
        // Fades to 0 at `room`, which ends at the next joint or sooner, so at a joint its own lean
        // alone counts.
        const double off = wayFrom(joint, way) / joint.room, near = 1 - off * off;
        if (near > 0) lean += joint.lean * near * near * near;
    }
    return lean;
}

bool MS_leaning_section(const BallContact& contact, double lean, Point* points) {
    const Vector &a = contact.feet[0].normal, &b = contact.feet[1].normal;
    // The way ahead must have the same part, `lean`, along both normals. What the normals' sum
    // doesn't supply comes from their cross product, and `across` is the square of that. With
    // normals at a right angle and lean 0.6 it is 0.28; from about 0.71 on there is no such
    // circle.
    const double open = 1 + dot(a, b), across = 1 - 2 * lean * lean / open;
    Vector ahead = cross(a, b);
    if (!(open > 0) || !(across > 0) || !ahead.normalize()) return false;
    if (dot(ahead, contact.ahead) < 0) ahead = -ahead;
    ahead = std::sqrt(across) * ahead + lean / open * (a + b);
    const double share = std::sqrt(1 - lean * lean);  // of the ball's radius
    SectionEnd ends[2];
    const Vector chord = contact.feet[1].at - contact.feet[0].at;
    for (const int i : {0, 1}) {
        SectionEnd& end = ends[i];
        end.at = contact.feet[i].at;
        // Without its part along the way ahead the normal lies in the circle's plane and points to
        // that circle's centre; its length was `share`, so dividing makes it 1.
        end.normal = (contact.feet[i].normal - lean * ahead) / share;
        end.into = (i ? -1 : 1) * (chord - dot(chord, end.normal) * end.normal);
        if (!end.into.normalize()) return false;
    }
    return MS_round_section(ends, share * contact.radius, SectionOrder::Tangent, points);
}
