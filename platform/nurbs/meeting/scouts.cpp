/*
 * Follows the branches along which two surfaces meet, and uses them to tell whether a pair of
 * patches holds anything else. Seeds are traced into branches first; then the gap around the
 * nearest branch is predicted by a parabola and compared with samples of the first patch. Where
 * that fits, the pair is explained, and a second crossing that the parabola foretells becomes a
 * new seed. Failures add up over all calls, until nothing is explained any more.
 */
#include "nurbs/meeting/scouts.h"

#include <algorithm>
#include <cmath>

namespace nurbs {

/// The gap between the surfaces across a branch, by the distance from it: slope x + bend x² / 2.
struct Scouts::Valley {
    Locus::Frame frame;
    Vector3 across;
    double slope = 0, bend = 0;

    double gapAt(double x) const { return (slope + 0.5 * bend * x) * x; }
};

void Scouts::follow(const PairPlace& x, const Vector3* direction) {
    zq_xseg branch;
    // Four lost traces reach the limit of 1000 in explain, while a wrong prediction there counts
    // only 1.
    if (!trace(m_pair, x, direction, branch))
        m_failures += 250;  // it has lost its way in an area where the surfaces hardly part
    else if (branch.points.size() > 1)
        m_branches.push_back(std::move(branch));
}

bool Scouts::isKnown(const Locus::Frame& frame) const {
    return std::any_of(m_branches.begin(), m_branches.end(),
                       [&](const zq_xseg& branch) { return isOn(m_pair, branch, frame); });
}

void Scouts::follow(const Seeds& seeds) {
    // The counters persist between calls, so each seed is handled once. This relies on the same
    // lists being passed again and growing only at their ends.
    for (; m_crossings < seeds.crossings.size(); ++m_crossings) {
        const PairPlace& x = seeds.crossings[m_crossings];
        if (!isKnown(m_pair.frameAt(x))) follow(x, nullptr);
    }
    for (; m_touches < seeds.touches.size(); ++m_touches) {
        PairPlace x = seeds.touches[m_touches];
        // A touch is first brought to where the surfaces join, since the directions that lead on
        // from it are taken from the frame there.
        m_pair.join(x, m_pair.from(), m_pair.to());
        const Locus::Frame frame = m_pair.frameAt(x);
        if (isKnown(frame)) continue;
        for (const Vector3& direction : m_pair.touchingDirections(frame)) follow(x, &direction);
    }
}

bool Scouts::nearest(const Vector3& place, Valley& valley) const {
    const zq_xseg* branch = nullptr;
    double least = HUGE_VAL;
    for (const zq_xseg& candidate : m_branches)
        if (const double distance = distanceTo(candidate, place); distance < least)
            least = distance, branch = &candidate;
    if (!branch || !nearestOn(m_pair, *branch, place, valley.frame)) return false;
    const Vector3 &normal = valley.frame.normals[0], &other = valley.frame.normals[1];
    const Vector3 along = valley.frame.direction;
    valley.across = unit(cross(normal, along));
    // The slope divides by the product of the normals, so it mustn't come near zero. Its sign
    // doesn't matter: normals may point opposite ways.
    if (valley.across == Vector3{} || std::abs(dot(normal, other)) < 0.5) return false;
    valley.slope = dot(other, valley.across) / dot(other, normal);
    valley.bend = m_pair.partingAlong(valley.frame, valley.across);
    return true;
}

bool Scouts::explain(const Patch& a, const Patch& b, Seeds& seeds) {
    // Where surfaces nearly lie on each other, asking costs more than it saves.
    constexpr int kMostFailures = 1000;
    if (m_failures >= kMostFailures) return false;
    // Larger patches bend too much for the few places to tell.
    constexpr double kNearlyFlat = 0.3;
    if (a.normals.angle > kNearlyFlat || b.normals.angle > kNearlyFlat) return false;
    follow(seeds);
    const double tolerance = m_pair.tolerance();
    const Vector3 middle = 0.5 * (a.min + a.max);
    Valley valley;
    if (m_branches.empty() || !nearest(middle, valley)) return false;
    // No point of the box around `a` is further than this from the place on the branch. Below, the
    // bend has to open the gap by at least 4 tolerances over that distance, or samples couldn't
    // tell it from noise.
    const double reach = length(valley.frame.place - middle) + 0.5 * a.size();
    if (reach > 2 * a.size() || std::abs(valley.bend) * reach * reach < 8 * tolerance) return false;

    const PairPlace &from = m_pair.from(), &to = m_pair.to();
    const Window whole = {{from[2], from[3]}, {to[2], to[3]}};
    PairPlace foot = valley.frame.x;
    constexpr int kSteps = 4;
    for (int i = 0; i <= kSteps; ++i)
        for (int k = 0; k <= kSteps; ++k) {
            Vector3 place, under;
            evaluate(m_pair.surface(0), a.window.from[0] + i * (a.window.to[0] - a.window.from[0]) / kSteps,
                     a.window.from[1] + k * (a.window.to[1] - a.window.from[1]) / kSteps, 0, place.data());
            // The walk covers the whole second surface, so the foot may lie outside `b`. It starts
            // from the same foot each time, though `valley` changes with every sample.
            const SurfacePoint found =
                walkDown(m_pair.surface(1), place.data(), whole, foot[2], foot[3], 0.01 * tolerance);
            evaluate(m_pair.surface(1), found.u, found.v, 0, under.data());
            if (!nearest(place, valley)) return false;
            const double x = dot(place - valley.frame.place, valley.across);
            const double gap = dot(place - under, valley.frame.normals[0]),
                         bent = 0.5 * std::abs(valley.bend) * x * x;
            // The prediction may be off by 30% of what the bend contributes: with a bend of 2 at x
            // = 0.1 that is 0.003, plus the tolerance.
            if (std::abs(gap - valley.gapAt(x)) > 0.3 * bent + tolerance) {
                ++m_failures;
                return false;
            }
        }

    // A valley that the branch crosses downhill is left again on the other side.
    nearest(middle, valley);
    // The other zero of the parabola. A slope of 0.1 and a bend of -2 put it at 0.1, with a gap of
    // 0.0025 halfway. If that gap is within tolerance, both zeros are one meeting.
    const double other = valley.bend != 0 ? -2 * valley.slope / valley.bend : 0;
    if (std::abs(valley.gapAt(0.5 * other)) <= tolerance || std::abs(other) > 2 * reach) return true;
    PairPlace x = valley.frame.x;
    const PairPlace change = m_pair.along(x, valley.across);
    for (int i = 0; i < 4; ++i) x[i] = std::clamp(x[i] + other * change[i], from[i], to[i]);
    const Vector3 plane = valley.frame.place;
    // The plane across the branch keeps the place from sliding along it while the surfaces are
    // joined.
    if (m_pair.join(x, from, to, &plane, valley.frame.direction) >
        std::max(1e-6 * tolerance, 1e-12 * m_pair.size()))
        return false;
    const Locus::Frame beyond = m_pair.frameAt(x);
    // Landing less than half as far away as foretold means it may have fallen back to the known
    // branch.
    if (length(beyond.place - valley.frame.place) < 0.5 * std::abs(other)) return false;
    // Only noted here: the next call of follow with these seeds traces it.
    if (!isKnown(beyond)) seeds.crossings.push_back(x);
    return true;
}

}  // namespace nurbs
