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

struct DrivenPlaces {
    std::vector<qxLinear::Point> rest, goals;
    size_t samples = 0;  ///< those that were given, without what was put beside them

    void add(const std::vector<qxLinear::Point>& from, const std::vector<qxLinear::Point>& to);
    /// Places beside a curve, or a point, move as it does. It can't tell how space turns about it, where it is straight: that is what
    /// `turn` is for. None where neighbours tell otherwise.
    void addBeside(const std::vector<qxLinear::Point>& from, const std::vector<qxLinear::Point>& to,
                   double distance, const qxLinear::AffineMatrix& turn = {},
                   const std::vector<Neighbour>& neighbours = {});
    /// Curves that go to others, with what lies beside them. Two rings may begin anywhere and run either way.
    void addPair(std::vector<qxLinear::Point> sources, std::vector<qxLinear::Point> goals, double beside);
};

/// How places turn that have gone to others, as a whole. Those in a line, which could turn about it, don't.
qxLinear::AffineMatrix turnOf(const std::vector<qxLinear::Point>& from,
                              const std::vector<qxLinear::Point>& to);

}  // namespace qxWarp
