// What shares of a joint tell: where it runs on evenly, and joints whose places are met in another order.
#pragma once
#include "shapes/joints/joints.h"

/// The same joint, by other shares of it: `shareAt` leads from these to its own, `back` the other way.
Joint jointByShares(Joint joint, std::function<double(double)> shareAt,
                    const std::function<double(double)>& back);

/// From the shares of one line to those of another, by places that belong together.
class JointLead {
 public:
    struct Stop {
        double from, to;
        bool runsOn = false;  ///< the speed doesn't leap there
    };
    /// Ascending.
    explicit JointLead(std::vector<Stop> stops);

    double at(double share) const;
    double back(double share) const;

 private:
    double within(size_t part, double share) const;

    struct Part {
        double slope, atStart = 0, atEnd = 0;  ///< on the whole, and by how much it is steeper at either end
    };
    std::vector<Stop> m_stops;
    std::vector<Part> m_parts;  ///< between two of them
};
Joint jointLedBy(Joint joint, const JointLead& lead);
/// Evenly between places that belong together: at the shares `from`, which ascend from 0 to 1, it has its own ones `to`.
Joint jointLedBetween(Joint joint, const std::vector<double>& from, const std::vector<double>& to);

/// In the same direction, as fast, and bent alike. Knots don't tell: those where the arcs of a circle meet look like corners, and where
/// contacts follow each other there may be one.
bool runsOnAt(const Joint& joint, double share);
/// A ring's, where it begins and ends: that is no break of its own.
bool hasCornerAtSeam(const Joint& joint);
