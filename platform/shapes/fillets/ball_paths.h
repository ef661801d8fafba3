// The lines along which balls roll on two sides: what fillets are laid through.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "shapes/fillets/ball_contacts.h"
#include "shapes/patchworks/contact_lines.h"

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
    std::array<bool, 2> endsAtHole = {};    ///< such a path: the next one begins behind that

    /// A law runs between these, where the path goes on beyond its sides; else from end to end.
    std::optional<std::array<double, 2>> lawEnds;

    double length() const { return guide ? guide->length() : stops.back().way; }
    double from() const { return stops.front().way; }
    double to() const { return stops.back().way; }
    /// Of the way that a law runs along, and back.
    double shareAt(double way) const;
    double wayAt(double share) const;
    /// The same place within it, for one beyond an end of a ring.
    double onPath(double way) const;
    /// Across the path.
    CrossPlane planeAt(double way) const;
    /// The ball there: exact, whatever lies between the stops. False where it has no room.
    bool contactAt(const BallTask& task, double way, BallContact& contact) const;

    void addChange(double way, const BallContact& before, const BallContact& after);
};

/// Every line on which balls of the task's size touch both sides. With a law, each stretch where they fit is a path.
std::vector<BallPath> MS_ball_paths(const BallTask& task);
/// The one that starts at a place near both sides, such as a point of the edge where they meet. Nothing where no ball fits
/// there.
std::vector<BallPath> MS_ball_paths_from(const BallTask& task, const qxLinear::Point& start);
/// The one that a ball is on, which has the task's size. `mostGap`: in widths of the fillet, which trims may have taken of a side where it
/// goes on.
BallPath MS_ball_path_through(const BallTask& task, const BallContact& start, double mostGap = 1);
/// Where the feet on one side lie, all along the path.
ContactWay MS_contact_way(const BallTask& task, const BallPath& path, int side);
