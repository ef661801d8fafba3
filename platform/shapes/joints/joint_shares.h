// What shares of a joint tell: where it runs on evenly, and joints whose places are met in another order.
#pragma once
#include <array>
#include <numeric>
#include <vector>

#include "shapes/joints/joints.h"

/// The same joint, by other shares of it: `shareAt` leads from these to its own, `back` the other way.
Joint jointByShares(Joint joint, std::function<double(double)> shareAt,
                    const std::function<double(double)>& back);
/// A joint by the shares of one curve, told by those of another: both have the same shape, but parameters of their own.
Joint jointPassedAs(Joint joint, const zq_spline& given, const zq_spline& now);
/// Without breaks where nothing leaps, as where the ground was drawn in parts: knots there would help nobody.
Joint jointWithRealBreaks(Joint joint);

/// From the shares of one line to those of another, by places that belong together. Whichever of them is the first.
class JointLead {
 public:
    struct Stop {
        double from, to;
        bool runsOn = false;  ///< the speed doesn't leap there
    };
    /// Ascending.
    explicit JointLead(std::vector<Stop> stops);

    double at(double share) const { return led(share, &Part::from, &Part::to); }
    double back(double share) const { return led(share, &Part::to, &Part::from); }
    /// Both lines by shares of the way that they have in common: each runs as evenly as the other one lets it.
    std::array<Joint, 2> together(std::array<Joint, 2> lines) const;
    double wayTo(double share, bool isSecond) const;

 private:
    /// One line's shares between two stops, over the way that both lines have in common there.
    struct Course {
        double start, length;
        double atStart = 0, atEnd = 0;  ///< by how much it is steeper there than on the whole
        double at(double way) const;
        double wayTo(double share) const;
    };
    struct Part {
        Course from, to;
        double start() const { return std::midpoint(from.start, to.start); }
        double length() const { return std::midpoint(from.length, to.length); }
    };
    const Part& partAt(double share, Course Part::*line) const;
    double led(double share, Course Part::*from, Course Part::*to) const;

    std::vector<Part> m_parts;
    double m_start = 0;  ///< of the way, where both lines begin
};
Joint jointLedBy(Joint joint, const JointLead& lead);
/// Evenly between places that belong together: at the shares `from`, which ascend from 0 to 1, it has its own ones `to`.
Joint jointLedBetween(Joint joint, const std::vector<double>& from, const std::vector<double>& to);

/// In the same direction, as fast, and bent alike. Knots don't tell: those where the arcs of a circle meet look like corners, and where
/// contacts follow each other there may be one.
bool runsOnAt(const Joint& joint, double share);
/// A ring's, where it begins and ends: that is no break of its own.
bool hasCornerAtSeam(const Joint& joint);
