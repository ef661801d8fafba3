// Which way a rail runs, as sections on it have to know.
#pragma once
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/curves/rail_frames.h"
#include "shapes/curves/rail_ways.h"

/// Of length 1, behind a place or before it. Where the curve stands still, as its first control points lie in one place, the way is the one
/// on which it leaves.
qxLinear::Vector MC_way_beside(const zq_spline& curve, double t, nurbs::Side side);
/// By what that changes where a ring begins.
qxLinear::Vector MC_turn_at_seam(const zq_spline& ring);
/// Rings that were fitted in pieces turn a little there, and nobody sees that.
bool MC_has_corner_at_seam(const zq_spline& ring);

/// At a corner that is halfway between its two sides, and it gets there little by little: sections would leap where one rail has a corner
/// and the other one none. A ring may have one where it begins.
class RailWay {
 public:
    enum Turns { AsDrawn, Evenly };

    /// The rail has to be sound and to live as long.
    explicit RailWay(const zq_spline& rail, Turns turns = AsDrawn);

    /// Of length 1.
    qxLinear::Vector at(double t) const;
    /// What even turns add to the rail's own direction, of length 1, at a place.
    qxLinear::Vector easingAt(double t) const;
    /// A frame there that turns evenly with the rail, and about it as little as it takes: else it would leave creases.
    RailFrame eased(const RailFrame& frame, double t) const;
    /// Where even turns begin and end beside the rail's bends: parameters, in ascending order.
    const std::vector<double>& easingEnds() const { return m_easingEnds; }
    /// Where the section through a place stands that is led by this rail: the nearest one, but where its way turns otherwise.
    double footOf(const qxLinear::Point& place) const;

 private:
    /// Between two corners, with what is added to its direction there.
    struct Stretch {
        double from, to;
        double lengths[2];  ///< to there. The rail's parameters run at another speed behind each joint
        qxLinear::Vector atStart, atEnd;
    };
    /// Beside a bend the way turns a little sooner, or later, and so at no other speed all at once: what turns with it has no crease there.
    struct Easing {
        double from, to;  ///< the stretch that it belongs to
        qxLinear::Point at;
        qxLinear::Vector leap;
        double reach;
    };
    qxLinear::Vector plainAt(double t) const;
    std::vector<Stretch> stretchesBetween(std::vector<double> ends) const;
    /// Where one ends and the next one starts, both are halfway between.
    void join(Stretch& before, Stretch& behind) const;
    void joinCorners();
    void easeBends();

    const zq_spline* m_rail;
    bool m_goesRound;                   ///< a ring without a corner where it begins
    std::optional<RailWays> m_lengths;  ///< with stretches
    std::vector<Stretch> m_stretches;   ///< none without corners, but for rings
    std::vector<Stretch> m_pieces;      ///< between all joints where it turns, though nobody sees that
    std::vector<Easing> m_easings;
    std::vector<double> m_easingEnds;
};
