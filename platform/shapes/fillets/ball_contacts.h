// Balls that touch two sides at once, and the lines along which they roll: what fillets are laid through.
#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "shapes/fillets/face_side.h"

/// A ball on both sides.
struct BallContact {
    int faces[2] = {0, 0};
    double uv[2][2] = {};
    Foot feet[2];
    qxLinear::Point middle;  ///< between both feet
    qxLinear::Vector ahead;  ///< where that moves when the ball rolls on, of length 1
    double radius = 0;

    double width() const { return distance(feet[0].at, feet[1].at); }
};

struct BallTask {
    const FaceSide& first;
    const FaceSide& second;
    double radius = 1;
    /// Not the radius is given, but how far the feet lie apart: `radius` then starts the search.
    double width = 0;
    /// What radius or width are multiplied by, by the share of the way; null for 1.
    std::function<double(double share)> law = {};
    double leastRadius = 0;  ///< however near the feet may have to lie
    double reach = 0.05;     ///< gaps between faces that the ball passes over
    double runsOn = 0;       ///< so far it goes on beyond the sides' ends

    const FaceSide& side(int i) const { return i ? second : first; }
};

struct CrossPlane {
    qxLinear::Point at;
    qxLinear::Vector normal;
};

/// The line that the middle between the feet runs along, by its length.
class BallPath {
 public:
    struct Stop {
        double way = 0;
        BallContact contact;
    };
    /// Where a foot passes on to another face.
    struct Change {
        double way = 0;
        double angle = 0;  ///< between both faces
        BallContact before, after;
    };

    std::vector<Stop> stops;
    std::vector<Change> changes;
    bool isClosed = false;
    std::shared_ptr<const BallPath> guide;  ///< whose planes it keeps to, where radii vary

    double length() const { return guide ? guide->length() : stops.back().way; }
    double from() const { return stops.front().way; }
    double to() const { return stops.back().way; }
    /// Across the path.
    CrossPlane planeAt(double way) const;
    /// The ball there: exact, whatever lies between the stops. False where it has no room.
    bool contactAt(const BallTask& task, double way, BallContact& contact) const;
};

/// Every line on which balls of the task's size touch both sides. With a law, each stretch where they fit is a path.
std::vector<BallPath> MS_ball_paths(const BallTask& task);
/// The one that starts at a place near both sides, such as a point of the edge where they meet. Nothing where no ball fits
/// there.
std::vector<BallPath> MS_ball_paths_from(const BallTask& task, const qxLinear::Point& start);
