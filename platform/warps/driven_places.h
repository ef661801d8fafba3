// What drivers say to space: places at rest, and where they go.
#pragma once
#include <vector>

#include "base/linear.h"

namespace qxWarp {

/// A place of another driver. Where it lies across one, no farther away than `reach`, it tells how space turns between them.
struct Neighbour {
    qxLinear::Point rest, goal;
    double reach;
};

/// What goes to another one.
struct DrivenPair {
    std::vector<qxLinear::Point> rest, goals;
    bool isCurve = true;  ///< two rings may begin anywhere and run either way
    bool isHeld = false;  ///< it is to stay, and so does what lies beside it
};

struct DrivenPlaces {
    std::vector<qxLinear::Point> rest, goals;
    size_t samples = 0;  ///< those that were given, without what was put beside them

    void add(const std::vector<qxLinear::Point>& from, const std::vector<qxLinear::Point>& to);
    /// Places beside a curve, or a point, move as it does. It can't tell how space turns about it, where it is straight: that is what
    /// `turn` is for. None where neighbours tell otherwise.
    void addBeside(const std::vector<qxLinear::Point>& from, const std::vector<qxLinear::Point>& to,
                   double distance, const qxLinear::AffineMatrix& turn = {},
                   const std::vector<Neighbour>& neighbours = {});
    /// With what lies beside their curves, which turns as all of them do. Where one is held, it doesn't.
    void addPairs(std::vector<DrivenPair> pairs, double beside);
};

/// How places turn that have gone to others, as a whole. Those in a line, which could turn about it, don't.
qxLinear::AffineMatrix turnOf(const std::vector<qxLinear::Point>& from,
                              const std::vector<qxLinear::Point>& to);

}  // namespace qxWarp
