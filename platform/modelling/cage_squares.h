// A cage's faces as rows of squares, over an outline's polygon or over panels.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <utility>
#include <vector>

#include "modelling/cage.h"
#include "modelling/face_layout.h"
#include "modelling/limit_weights.h"

namespace qxDGA {

class CageSquares {
 public:
    /// `former`: with as many as these, as far as that can be.
    CageSquares(const OutlinePolygon& polygon, const qxGeom::FlatPoint& star, int cells,
                std::span<const int32_t> former = {});
    /// A grid on each panel. Rows along the creases and borders of bent ones are halved so many times.
    CageSquares(const PanelLayout& layout, int cells, int halved, std::span<const int32_t> former = {});

    qxDGD::SubdivControlCage cage;
    std::vector<int32_t> counts;
    static constexpr int kMostHalved = 2;
    bool canBeHalved = false;  ///< there are such rows
    /// Vertices that the surface goes through, and where
    std::vector<std::pair<int32_t, qxLinear::Point>> held;
    /// Where panels meet, and evenly along the lines between those places
    std::vector<std::pair<int32_t, qxLinear::Point>> atNodes, onLines;

    qxGeom::FlatPoint flatAt(const LimitPlace& place) const {
        const Square& square = m_squares[place.face];
        return m_grids[square.grid].at(square.i, square.j, place.u, place.v);
    }
    /// How long an edge is meant to be, beside others that run the same way.
    double stepAlong(int32_t edge) const;

 private:
    /// Rows of squares over a part of the polygon with four corners. Vertex (i, j) is at [i * (columns + 1) + j].
    struct Grid {
        int rows, columns;
        std::array<qxGeom::FlatPoint, 4> corners;  ///< (0, 0), (rows, 0), (rows, columns), (0, columns)
        std::vector<int32_t> vertices;
        /// Where the lines between the squares lie, as shares of the whole.
        std::vector<double> rowLines = evenLines(rows, {}), columnLines = evenLines(columns, {});

        /// How wide rows and columns are, beside each other; all the same where nothing is said.
        std::vector<double> rowSteps = {}, columnSteps = {};

        int32_t& vertex(int i, int j) { return vertices[size_t(i) * (columns + 1) + j]; }
        qxGeom::FlatPoint at(int i, int j, double u, double v) const {
            const double x = std::lerp(rowLines[i], rowLines[i + 1], u),
                         y = std::lerp(columnLines[j], columnLines[j + 1], v);
            return mix(mix(corners[0], corners[1], x), mix(corners[3], corners[2], x), y);
        }

        static constexpr int kBetweenFolds = 2;  ///< squares at least, or one fold would bend the other
        /// Some of them on folds, the others evenly between those.
        static std::vector<double> evenLines(int count, const std::vector<double>& folds);
    };

    /// On a grid many lengths lie half-way between two counts, and no rounding may decide.
    static constexpr double kHalfWay = 1e-6;
    int nextCount(double edges, std::span<const int32_t> former) const {
        const size_t next = counts.size();
        return std::max(1, next < former.size() ? former[next] : int(std::lround(edges + kHalfWay)));
    }
    static int leastCount(size_t folds) { return folds ? Grid::kBetweenFolds * (int(folds) + 1) : 1; }
    void fill(Grid& grid);

    struct Drawn;
    Drawn drawLines(const PanelLayout& layout, int halved);
    static Grid gridOn(const PanelLayout::Panel& panel, const PanelLayout& layout, const Drawn& drawn);
    void crease(const PanelLayout& layout, const Drawn& drawn);
    void placeNodes(const PanelLayout& layout, const Drawn& drawn);

    struct Square {
        int grid, i, j;
    };
    std::vector<Grid> m_grids;
    std::vector<Square> m_squares;  ///< by the cage's faces
};

}  // namespace qxDGA
