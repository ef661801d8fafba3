// The search behind all intersections of curves: one curve's arcs against a partner, another curve or a surface.
//
// The method is subdivision. Boxes tell which arcs can meet, cones of directions which can meet only once (Sederberg and
// Meyers 1988), and Gauss-Newton steps lead to the place. One tolerance e decides everything: shapes meet where they come
// within e of each other, and what they have in common are stretches, some as short as a point.
// - An arc that stays further off than e is dropped.
// - Where directions differ so much that the gap opens by more than e along the arc, there is one crossing: it is solved.
// - An arc that keeps within e all along is noted as a stretch.
// - Anything else is halved, down to e / 4. What then is left lies on the rim of a stretch that is known.
// Findings are one when the partners keep within e of each other on the way between them, over the joints of closed ones
// too, and lead on the same way: a curve that folds back along another one gives two overlaps. A touch parts all the way, by
// some power of the distance; an overlap keeps together until it ends. That tells them apart. A touch is one place, where the
// partners are parallel; so it stays where it is when they press into each other a little.
#pragma once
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

/// Just below the tolerance nothing is looked for: partners that keep exactly this distance would have it decided by
/// rounding, arc by arc.
inline double reachOf(double tolerance) {
    return tolerance * (1 - 1. / 1024);
}

/// How exactly partners tell a distance.
inline double accuracyOf(double tolerance) {
    return 1e-3 * tolerance;
}

/// Partners that cross at more than this angle neither touch nor follow each other for long: asking would be a waste.
constexpr double kSteep = 0.05;

/// What the curve is held against. At a joint, where it closes, one place has parameters on both sides.
class Partner {
 public:
    using Place = std::array<double, 2>;
    virtual ~Partner() = default;

    virtual Vector3 at(const Place& place) const = 0;

    /// Straight from one place to the other, or over the joint where that is shorter.
    enum class Way { Direct, Short };
    /// The place nearest to a point on the part between two places, and its distance. False when there is none.
    virtual bool nearest(const Vector3& point, const Place& from, const Place& to, Way way, Place& place,
                         double& distance) const = 0;

    /// The sine of the angle between a direction and the partner.
    virtual double rise(const Place& place, const Vector3& direction) const = 0;

    /// Whether the partner ends at a place, so that an overlap may end there too. Joints and poles are no ends.
    virtual bool endsAt(const Place& place) const = 0;

    virtual bool isCurve() const { return false; }
    /// The partner is the curve itself; each place then has t before `other`.
    virtual bool isCurveItself() const { return false; }

    /// 1 or -1 where a curve is followed the one way or the other; 0 where the way is too short to tell, and on surfaces.
    virtual int senseOf(const Place& /*from*/, const Place& /*to*/) const { return 0; }

    Place start() const { return {m_parameters[0].from, m_parameters[1].from}; }
    Place end() const { return {m_parameters[0].to, m_parameters[1].to}; }
    bool isOverJoint(const Place& from, const Place& to) const;
    /// The place after part of the short way.
    Place between(const Place& from, const Place& to, double run) const;
    /// Of a place on a joint, the parameters on the side of another place.
    Place besideJoint(const Place& place, const Place& other) const;

 protected:
    struct Parameter {
        double from = 0, to = 0;
        bool isClosed = false;

        bool leaps(double a, double b) const { return isClosed && std::abs(a - b) > 0.5 * (to - from); }
    };
    Parameter m_parameters[2];
};

/// Collects what a search finds and sorts it out.
class Findings {
 public:
    Findings(const CurveView& curve, const Partner& partner, double tolerance)
        : m_curve(curve), m_partner(partner), m_tolerance(tolerance), m_isClosed(curve.isClosed(tolerance)) {}

    void addPlace(double t, const Partner::Place& other, double distance);
    /// By places that follow each other along the curve.
    void addStretch(std::vector<Stretch::End> places);

    /// Every meeting once, in order along the curve.
    std::vector<Stretch> result();

 private:
    /// Stretches that follow each other, over the joints of closed partners too. A run leads along both one way: where
    /// one of them turns back another run begins.
    struct Run {
        std::vector<Stretch> parts;
        int sense = 0;
        double size() const;  ///< in the curve's parameter
    };
    struct Sample;
    /// Places are sorted along the curve. What is one place lies this near in the list, or at the same place in space.
    static constexpr std::ptrdiff_t kNeighbours = 4;

    bool endsAt(double t) const { return !m_isClosed && (t == m_curve.start() || t == m_curve.end()); }
    bool areBeside(double s, double t) const {
        return length(m_curve.at(s) - m_curve.at(t)) <= 8 * m_tolerance;
    }
    std::vector<Run> runs() const;
    void joinOverJoint(std::vector<Run>& runs) const;
    void forgetPassed(std::vector<size_t>& open, const std::vector<Run>& runs, double t) const;
    bool goesOn(const Run& run, const Stretch& next) const;
    struct Places;
    void dropWithin(const Run& run, Places& places) const;
    void dropBeside(const Stretch& part, Places& places) const;
    std::vector<Sample> samplesOf(const Run& run) const;
    bool turnsOff(double t, double ahead) const;
    bool isOverlap(const Run& run, const std::vector<Sample>& samples) const;
    bool isAllRound(const Run& run) const;
    void addOverlaps(const Run& run, std::vector<Stretch>& found) const;
    Sample sampleAt(double t, const Stretch& part) const;
    Stretch touchIn(const Run& run, const std::vector<Sample>& samples) const;
    bool keepsTogether(const Stretch::End& a, const Stretch::End& b) const;
    template <class Way>
    bool turnsBack(const Way& at) const;

    const CurveView& m_curve;
    const Partner& m_partner;
    const double m_tolerance;
    const bool m_isClosed;
    std::vector<Stretch> m_places, m_stretches;
};

}  // namespace nurbs
