// A closed section as a surface through several of them sees it: by the ways that lead out of its middle.
#pragma once
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "shapes/chains/corners_beside.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/curves/even_speed.h"
#include "shapes/curves/rail_ways.h"

/// From the plane of one ring to that of another.
using Carry = std::function<qxLinear::Vector(const qxLinear::Vector&)>;

/// What a ring is to run beside, by shares from 0 to 1: ways out of the middle, and between which shares these turn steadily.
struct RingBeside {
    std::function<qxLinear::Vector(double share)> wayTo;
    std::vector<double> bounds;
};

class SectionRing {
 public:
    /// All shares count as `pairs` tells. The curve has to live as long, and to stay as it is.
    explicit SectionRing(const zq_spline& curve, RingPairs pairs = RingPairs::ByParameter);

    const zq_spline& curve() const { return m_curve; }
    /// As long as it is large, across the ring.
    const qxLinear::Vector& area() const { return m_area; }
    const qxLinear::Vector& middle() const { return m_middle; }
    bool isPoint() const;
    /// From the middle.
    qxLinear::Vector wayTo(double share) const { return from(parameter(share)); }

    /// Where it may bend otherwise all at once. Of many knots none tells.
    std::vector<double> joints() const;
    /// Between which it bends steadily.
    std::vector<double> bounds() const;

    struct Circle {
        qxLinear::Point centre;
        qxLinear::Vector axis;
        double radius = 0;
        /// Drawn anew, with an arc between every two of these shares. The last one is 1.
        ZqOwned<zq_spline> inArcs(const qxLinear::Point& start, std::span<const double> ends) const;
    };
    /// Exactly.
    std::optional<Circle> circle() const;

    /// Parameters.
    std::vector<double> corners() const;
    /// Those that anybody sees, of a ring that goes by its length. `carried` leads to the plane of the other ring.
    std::vector<SeenCorner> seenCorners(const Carry& carried) const;

    /// The corner that lies beside the one in which a ring with as many begins, if all others do so, too, one after the other.
    double cornerBeside(const SectionRing& before, const Carry& carried) const;
    /// Where it runs most like what lies beside it, one place after the other.
    double startLike(const RingBeside& beside) const;
    /// By how much the circle has to be turned about its axis to run like that.
    double turnLike(const Circle& circle, const RingBeside& beside) const;
    /// Of a ring that goes by its length.
    const RailWays& ways() const { return *m_ways; }

 private:
    qxLinear::Vector from(double t) const;
    /// Shares may go on beyond the ring's end.
    double parameter(double share) const;

    const zq_spline& m_curve;
    std::optional<EvenSpeed> m_speed;  ///< for many places
    std::optional<RailWays> m_ways;    ///< for exact ones
    std::vector<qxLinear::Vector> m_places;
    qxLinear::Vector m_middle, m_area;
};

/// That place, where there is no knot beside it.
double MC_knot_near(const zq_spline& ring, double t);

/// As a section is carried along a rail: a direction of the world would twist what bends.
Carry MC_carry_between(const SectionRing& from, const SectionRing& to);

/// What lies beside another ring: the one before it, carried there.
RingBeside MC_carried_beside(const SectionRing& before, Carry carried);
