// The search behind all intersections of curves: one curve's arcs against whatever else is near.
//
// Arcs that can't reach each other are dropped, those that can cross only once are solved, and an arc that lies within
// the tolerance for all its length is noted as a stretch. Everything else is halved. Stretches that follow each other are
// put together in the end; then it shows whether they are an overlap or a touch.
#pragma once
#include <functional>
#include <vector>

#include "nurbs/meeting/arcs.h"

namespace nurbs {

/// From one place to another on the first curve; a single place has both the same. `other` are the partner's parameters.
struct Stretch {
    struct End {
        double t = 0;
        std::array<double, 2> other = {};
    };
    End from, to;
    double distance = 0;  ///< of a single place
    bool isOverlap = false;
};

/// Partners that cross at more than this angle neither touch nor follow each other.
constexpr double kSteep = 0.05;

/// What the partner of the curve has to tell.
struct Partner {
    using Place = std::array<double, 2>;

    std::function<Vector3(const Place&)> at;
    /// The place nearest to a point, on the partner's part between two places, and its distance. False when there is none.
    std::function<bool(const Vector3& point, const Stretch& between, Place& place, double& distance)> nearest;
    /// Whether the partner ends at a place, so that an overlap may end there too.
    std::function<bool(const Place&)> isEnd;
    bool isCurveItself = false;  ///< each place then has t before `other`

    /// How far two places lie apart when one stays on the partner. Its joint may be leapt.
    double apart(const Place& a, const Place& b, bool overJoint) const;
};

/// Collects what a search finds and sorts it out.
class Findings {
 public:
    Findings(const std::vector<SplineView>& pieces, double tolerance)
        : m_pieces(pieces), m_tolerance(tolerance) {}

    void addPlace(double t, const std::array<double, 2>& other, double distance);
    void addStretch(const Stretch::End& from, const Stretch::End& to);

    /// Each place once, stretches joined and told apart, in order along the curve.
    std::vector<Stretch> result(const Partner& partner);

 private:
    Vector3 at(double t) const;
    bool isEndOfCurve(double t) const;
    void joinStretches(const Partner& partner);
    Stretch judged(const Stretch& stretch, const Partner& partner) const;
    bool isSame(const Stretch& a, const Stretch& b, const Partner& partner) const;

    const std::vector<SplineView>& m_pieces;
    double m_tolerance;
    std::vector<Stretch> m_places, m_stretches;
};

}  // namespace nurbs
