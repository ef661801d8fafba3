// Which parts of trim edges run along each other, among any number of faces.
#pragma once
#include <span>
#include <vector>

#include "nurbs/fwd.h"

namespace nurbs {

struct EdgeJoint {
    zq_tedge* edges[2];
    double from[2], to[2];  ///< parameters of each; the second edge may run backwards
    double gap;             ///< the largest between them
    double length = 0;

    /// So run the edges of neighbours whose surfaces show the same side.
    bool runsAgainst() const { return to[1] < from[1]; }
};

/// Where edges without a twin stay within the tolerance of each other, all the way. The nearest pairs come first, so a wall may be
/// thinner than the tolerance, and no part of an edge has two partners. Two edges of one face are together where its surface comes
/// back to where it began. A face without boundaries gets that of its surface. `leftOver`: edges that have no partner, with each that they
/// run along though it has a nearer one, as where three faces meet.
std::vector<EdgeJoint> edgesTogether(std::span<zq_face* const> faces, double tolerance,
                                     std::vector<EdgeJoint>* leftOver = nullptr);
/// The same between one face and others only.
std::vector<EdgeJoint> edgesTogether(zq_face* face, std::span<zq_face* const> others, double tolerance);

/// Makes the edges twins, divided where a partner ends. Answers how many pairs there are now.
int joinEdges(std::span<const EdgeJoint> joints);

}  // namespace nurbs
