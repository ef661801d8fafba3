// The curves of a network from corner to corner, however many pieces they were drawn in.
#pragma once
#include <vector>

#include "shapes/networks/graph.h"

namespace curvenet {

inline constexpr double kRunsOn = 0.99;     ///< the cosine up to which curves go on into each other
inline constexpr double kSamePlace = 1e-3;  ///< parameters nearer than this are one crossing

/// A stretch of one of the network's curves, as a part of a source. Where that runs the other way, `from` is more than `to`.
struct Origin {
    int number;
    double from, to;            ///< on the curve
    double start = 0, end = 1;  ///< on the source
};

/// A frame drawn as one has crossings at its corners. Pieces that nothing else meets where they run on are one: if each was fitted by itself,
/// faces would follow what their ends are off by.
class SmoothSources {
 public:
    SmoothSources(const std::vector<Source>& whole, double gap);
    /// Tells an edge from where on which curve it comes: of several the first one.
    void settle(Edge& edge, size_t source) const;

    std::vector<Source> sources;
    std::vector<std::vector<Origin>> origins;
    std::vector<Vertex> joints;  ///< of pieces that are one

 private:
    void joinPieces(double gap);

    std::vector<ZqOwned<zq_spline>> m_parts;
};

/// The whole of both, which meet in one end: perhaps on the seam of a ring.
void takeStretches(Edge& whole, const Edge& one, const Edge& other);

}  // namespace curvenet
