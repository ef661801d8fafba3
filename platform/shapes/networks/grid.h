// Faces that lie side by side in rows and columns.
#pragma once
#include <optional>
#include <vector>

#include "shapes/networks/graph.h"

namespace curvenet {

/// A face as a cell of a grid: its sides run to the right and upwards.
struct Cell {
    int face = -1;
    bool isTurned = false;
    int first = 0;
    Side sides[4] = {};  ///< below, right, above, left
};
enum Way { Down, Right, Up, Left };

bool isCell(const Face& face);

class Grid {
 public:
    std::vector<std::vector<Cell>> rows;
    bool isClosed[2] = {};  ///< to the right, upwards

    /// Nothing where its faces, in ascending order, make no whole grid. `first`: the side of the first one that lies below.
    static std::optional<Grid> of(const Graph& graph, const std::vector<int>& faces, int first);
    /// Whether its rows are what goes the long way round.
    bool isLong() const { return isClosed[0] != isClosed[1] ? isClosed[0] : rows[0].size() >= rows.size(); }
    /// Whether a border will go on in another half.
    bool isInMirror(const Graph& graph, Way border) const;
    /// Whether creases part it from what lies below and above it.
    bool isBetweenCreases(const Graph& graph) const;
};

}  // namespace curvenet
