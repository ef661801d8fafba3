// The control points that follow a place when it is pulled, and what holds them together: both ends of a seam move as one, and so
// does a pole. Where a shape runs on smoothly though its knots would let it bend, it goes on doing so.
#pragma once
#include <array>
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/fitting/least_squares.h"
#include "nurbs/records.h"

struct PullPlace;

class PulledNet {
 public:
    explicit PulledNet(const zq_spline& curve);  ///< a surface of one row
    explicit PulledNet(const zq_surface& surface);

    /// Lets the control points of a place move. False for places outside.
    bool follow(const PullPlace& place);
    /// The object has to hold all its points.
    void release(zq_mvls* model);
    /// For after `zq_mvls_fix`.
    void holdTogether(zq_mvls* model) const;

 private:
    using Direction = zq_surface::Direction;
    /// A place with as many knots as the degree, or a seam, where the row runs on smoothly.
    struct Joint {
        std::array<int, 5> points;  ///< two before it, its own, and two after it
        /// What these make of them stays: their line, and the curvature.
        std::vector<std::array<double, 5>> conditions;
    };
    struct Pole {
        bool alongV;
        int row, ring;      ///< the one that is a point, and the one beside it
        bool isTip = true;  ///< or else it has a tangent plane, in which the ring lies
        int axes[2] = {};   ///< points of the ring that span it
        qxLinear::Vector normal = {};
    };

    void findJoints(bool alongV, bool isWeighted);
    bool runsOn(bool alongV, Joint& joint) const;
    void keepCurvature(bool alongV, int before, Joint& joint) const;
    void findPole(int edge);
    std::vector<int> followers(bool alongV, double t, const PullPlace& place) const;
    void spread();
    void holdPole(zq_mvls* model, const Pole& pole) const;

    // Counted along u and across it, or along v and across that
    size_t index(bool alongV, int along, int across) const {
        return alongV ? size_t(along) * m_counts[0] + across : size_t(across) * m_counts[0] + along;
    }
    const qxLinear::Point& point(bool alongV, int along, int across) const {
        return m_points[index(alongV, along, across)];
    }
    /// How the control polygon reaches a joint, and leaves it.
    std::pair<qxLinear::Vector, qxLinear::Vector> legs(bool alongV, const Joint& joint, int across) const {
        const qxLinear::Point& own = point(alongV, joint.points[2], across);
        return {own - point(alongV, joint.points[1], across), point(alongV, joint.points[3], across) - own};
    }

    std::array<Direction, 2> m_directions;
    std::array<int, 2> m_counts;
    std::vector<qxLinear::Point> m_points;
    std::vector<char> m_follows;  ///< what places move
    std::vector<char> m_moves;    ///< what goes with it as well
    std::array<std::vector<Joint>, 2> m_joints;
    std::vector<Pole> m_poles;
    bool m_turns = false;  ///< some place is told its tangents
};
