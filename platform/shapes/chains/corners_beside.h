// Closed sections of which one has other corners than the next, as where a duct leads from a rectangle to a D.
#pragma once
#include <vector>

#include "base/linear/points.h"

struct SeenCorner {
    double at = 0;  ///< a share of its ring
    // From the ring's middle, in units of its size
    qxLinear::Vector place, halfway;  ///< the second one to the next corner
};
/// Shares of two rings that belong together.
struct SharesBeside {
    double first = 0, second = 0;
};
/// Polylines that have more of them stand for something round, and go by their lengths.
inline constexpr size_t kMostSeenCorners = 16;
/// In the order of the first ring. Where both have as many corners, all go together; else those that clearly lie beside each other. One
/// halfway between two others has none beside it: whichever it went to, symmetric sections would make an unsymmetric surface. Where that is
/// so for all, each goes to the middle of a side.
std::vector<SharesBeside> MC_corners_beside(const std::vector<SeenCorner>& first,
                                            const std::vector<SeenCorner>& second);
/// As a square and one that stands on its corner.
bool MC_are_turned(const std::vector<SeenCorner>& first, const std::vector<SeenCorner>& second);
/// What lies between goes by its way: the second ring's share beside one of the first. There is a pair.
double MC_share_beside(const std::vector<SharesBeside>& pairs, double first);
