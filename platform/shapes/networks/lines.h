// Lines that divide the faces of a curve network.
#pragma once
#include "shapes/networks/graph.h"

namespace curvenet {

/// Where a line begins on one of a face's sides. What the side's field tells there is given.
Vertex startOn(const Graph& graph, const Side& side, double share);

/// At an end of the side, its crossing. A floor is flat up to there, though its walls bend.
Vertex vertexOn(const Graph& graph, const Side& side, double share, bool isOnFloor);

/// A line's end and its derivatives there.
struct LineEnd {
    qxLinear::Point at;
    qxLinear::Vector first, second;
};
/// It runs in the surface that the crossing has.
LineEnd endOn(const Vertex& start, qxLinear::Vector first, const qxLinear::Vector& second);

int addVertex(Graph& graph, Vertex vertex);
/// An edge from one new crossing to another one, between two parts of a face that may have a sheet.
int addLine(Graph& graph, int from, int to, const LineEnd& start, const LineEnd& end, size_t face,
            size_t other, const std::shared_ptr<const Sheet>& sheet);
/// Between two crossings, which are added: as straight as their planes allow. `way` tells how it leaves the first one; 0: towards the
/// other.
int addStraight(Graph& graph, const Vertex (&ends)[2], const qxLinear::Vector& way, size_t face, size_t other,
                const std::shared_ptr<const Sheet>& sheet);
/// The shapes of all vertices and the fields of all edges since there were so many. The rest stays.
void findNewShapes(Graph& graph, size_t oldVertices, size_t oldEdges);

}  // namespace curvenet
