// Which edges of a body one fillet rounds together. Where one of three edges at a corner lies inside and the others stand out, or the
// other way round, that odd one comes first: its fillet joins the faces beside it, and a ball rolls on round it from one of the others to
// the next. So does one with a larger radius, as the upright edge of a housing. An edge in several parts has one fillet, too.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "base/linear/points.h"

/// An edge as its corners see it.
struct RoundCourse {
    /// What a ball leans on.
    struct Ground {
        int face;       ///< the first of those that are parts of one, as a lid and what was added to it
        bool isBehind;  ///< the ball is
        bool operator==(const Ground&) const = default;
    };
    int faces[2] = {0, 0};
    bool isInside[2] = {};  ///< its ball lies behind the face
    Ground grounds[2] = {};
    qxLinear::Point ends[2];
    qxLinear::Vector out[2];  ///< how the edge leads out of each, of length 1
    double radius = 0;        ///< 0 where it varies
    bool hasCorners = false;  ///< false for closed edges, and those that can't be rounded
};

struct RoundRun {
    struct Step {
        int edge;
        bool isReversed;
        int odd =
            -1;  ///< the edge whose fillet leads on to the next step; -1 for none, as where the edge just goes on
        qxLinear::Point corner;  ///< where it does
    };
    std::vector<Step> steps;
    bool isClosed = false;  ///< the last step leads on to the first one
};

/// Every edge is in one of them.
std::vector<RoundRun> MS_round_runs(std::span<const RoundCourse> edges, double reach);
