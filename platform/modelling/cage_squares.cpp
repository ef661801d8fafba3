/*
 * Builds a cage from grids of squares. Over a polygon that is one grid for four corners, or else
 * one for each corner around a middle vertex; over a layout it is one grid for each panel. Both
 * constructors first settle how many squares go each way, then make the vertices that grids share,
 * and then let fill add the remaining vertices and the faces. The numbers go into `counts` in a
 * fixed order, so that they can come back as `former` and ask for the same division.
 */
#include "modelling/cage_squares.h"

using namespace qxDGA;
using qxGeom::FlatPoint;

std::vector<double> CageSquares::Grid::evenLines(int count, const std::vector<double>& folds) {
    std::vector<double> lines{0};
    for (size_t i = 0; i <= folds.size(); ++i) {
        const double from = lines.back(), to = i < folds.size() ? folds[i] : 1;
        const int done = int(lines.size()) - 1, left = int(folds.size() - i);
        // Leaves kBetweenFolds squares before this fold and after each one from here on.
        // std::clamp needs its lower bound no higher than the upper one, which holds if count is
        // at least leastCount of the folds: for one fold and count 4, both are 2.
        const int until = left ? std::clamp(int(std::lround(to * count)), done + kBetweenFolds,
                                            count - kBetweenFolds * left)
                               : count;
        for (int k = done + 1; k <= until; ++k)
            lines.push_back(std::lerp(from, to, double(k - done) / (until - done)));
    }
    return lines;
}

CageSquares::CageSquares(const OutlinePolygon& polygon, const FlatPoint& star, int cells,
                         std::span<const int32_t> former) {
    const double edge = polygon.longest() / cells;
    // nextCount looks into `former` at the present size of counts, so each result has to be pushed
    // before the next call.
    const auto inOf = [&](double length) { return nextCount(length / edge, former); };
    const int count = polygon.count();
    if (count == 4) {
        // Opposite sides share one count, from their mean length. The least count for folds
        // overrules `former` as well, since evenLines depends on it.
        for (const int k : {0, 1})
            counts.push_back(std::max(inOf((polygon.length(k) + polygon.length(k + 2)) / 2),
                                      leastCount(polygon.folds(k).size())));
        m_grids.push_back({counts[0],
                           counts[1],
                           {},
                           {},
                           Grid::evenLines(counts[0], polygon.folds(0)),
                           Grid::evenLines(counts[1], polygon.folds(1))});
        for (int k = 0; k < count; ++k) m_grids[0].corners[k] = polygon.flatCorner(k);
    } else {
        // counts[k] belongs to the spoke from the star to the middle of side k, and to the half
        // sides opposite: the second half of side k - 1 and the first of side k + 1. Grid k has so
        // many rows and the grid before it so many columns, which lets them meet along the spoke.
        for (int k = 0; k < count; ++k)
            counts.push_back(std::max(
                inOf((polygon.length(k - 1) - polygon.lengthTo(k - 1, 0.5) + polygon.lengthTo(k + 1, 0.5)) /
                     2),
                polygon.foldEnds().empty() ? 1 : Grid::kBetweenFolds));
        for (int k = 0; k < count; ++k)
            m_grids.push_back({counts[k],
                               counts[(k + 1) % count],
                               {star, polygon.at(k, 0.5), polygon.flatCorner(k + 1), polygon.at(k + 1, 0.5)},
                               {}});
    }
    // -1 stands for a vertex still to be made. Whatever grids share has to be entered before fill,
    // which would otherwise give each grid its own.
    for (Grid& grid : m_grids) grid.vertices.assign(size_t(grid.rows + 1) * (grid.columns + 1), -1);
    if (count != 4) {
        // Has to be the first vertex added, as cageWithCorners takes the star's limit point from
        // vertex 0.
        const int32_t middle = cage.addVertex();
        for (int k = 0; k < count; ++k) {
            Grid &grid = m_grids[k], &before = m_grids[(k + count - 1) % count];
            grid.vertex(0, 0) = middle;
            // The spoke is column 0 of this grid and row 0 of the one before.
            for (int i = 1; i <= grid.rows; ++i) grid.vertex(i, 0) = before.vertex(0, i) = cage.addVertex();
        }
    }
    for (Grid& grid : m_grids) fill(grid);
    if (count == 4) {
        Grid& grid = m_grids[0];
        held = {{grid.vertex(0, 0), polygon.corner(0)},
                {grid.vertex(grid.rows, 0), polygon.corner(1)},
                {grid.vertex(grid.rows, grid.columns), polygon.corner(2)},
                {grid.vertex(0, grid.columns), polygon.corner(3)}};
    } else {
        for (int k = 0; k < count; ++k)
            held.emplace_back(m_grids[k].vertex(m_grids[k].rows, m_grids[k].columns), polygon.corner(k + 1));
    }
}

namespace {

/// Of each line of a layout: whether it starts and ends where rows of squares are halved.
using HalvedEnds = std::vector<std::array<bool, 2>>;

/// Rows run through opposite lines, from panel to panel.
HalvedEnds halvedEnds(const PanelLayout& layout) {
    HalvedEnds ends(layout.lines.size(), {false, false});
    const auto endAt = [&](const PanelLayout::Panel& panel, int line, int node) -> bool& {
        const int its = panel.lines[line % 4];
        return ends[its][layout.lines[its].nodes[0] == panel.nodes[node % 4] ? 0 : 1];
    };
    std::vector<int> uses(layout.lines.size(), 0);
    for (const PanelLayout::Panel& panel : layout.panels)
        for (const int line : panel.lines) ++uses[line];
    // Line k of a panel runs from node k to node k + 1, so lines k + 3 and k + 1 cross the row
    // beside it, and their ends there are marked. A line with a single use is a border. Flat
    // panels start no marks, but can take them over below.
    for (const PanelLayout::Panel& panel : layout.panels)
        for (int k = 0; k < 4 && !panel.isFlat; ++k)
            if (layout.lines[panel.lines[k]].isFolded || uses[panel.lines[k]] == 1)
                endAt(panel, k + 3, k) = endAt(panel, k + 1, k + 1) = true;
    // The row beside line k crosses the whole panel, so both lines that it meets are halved there
    // or neither is. Lines shared with other panels pass this on, hence the repeats. Marks are set
    // and not taken back, so this ends.
    for (bool isStill = false; !isStill;) {
        isStill = true;
        for (const PanelLayout::Panel& panel : layout.panels)
            for (int k = 0; k < 4; ++k) {
                bool &one = endAt(panel, k + 3, k), &other = endAt(panel, k + 1, k + 1);
                isStill = isStill && one == other;
                one = other = one || other;
            }
    }
    for (size_t i = 0; i < ends.size(); ++i)  // those that lead back to where they start have told one end
        if (layout.lines[i].nodes[0] == layout.lines[i].nodes[1]) ends[i][1] = ends[i][0];
    return ends;
}

// Each round splits the outermost step at a marked end, and the sum stays the same. Three steps,
// halved twice at their start alone, go from 1 1 1 to 0.5 0.5 1 1 and then to 0.25 0.25 0.5 1 1.
std::vector<double> stepsOf(int count, const std::array<bool, 2>& ends, int halved) {
    std::vector<double> steps(size_t(count), 1);
    for (int i = 0; i < halved; ++i) {
        if (ends[0]) steps[0] /= 2, steps.insert(steps.begin(), steps[0]);
        if (ends[1]) steps.back() /= 2, steps.push_back(steps.back());
    }
    return steps;
}

/// Where they end, as shares of the whole.
std::vector<double> sharesOf(const std::vector<double>& steps) {
    std::vector<double> shares{0};
    for (const double step : steps) shares.push_back(shares.back() + step);
    // The last share is divided last, so the others still see the whole sum: steps 0.5 0.5 1 give
    // 0, 0.25, 0.5 and 1.
    for (double& share : shares) share /= shares.back();
    return shares;
}

}  // namespace

/// What a layout's nodes and lines have become.
struct CageSquares::Drawn {
    std::vector<int32_t> nodes;               ///< vertices
    std::vector<std::vector<int32_t>> lines;  ///< vertices, from the first node to the other one
    std::vector<std::vector<double>> steps;   ///< between those
};

CageSquares::CageSquares(const PanelLayout& layout, int cells, int halved, std::span<const int32_t> former) {
    const double edge = std::ranges::max(layout.lines, {}, &PanelLayout::Line::length).length / cells;
    // All lines of a group get the same number of squares, and the longest decides it.
    std::vector<double> lengths(layout.groups, 0);
    for (const PanelLayout::Line& line : layout.lines)
        lengths[line.group] = std::max(lengths[line.group], line.length);
    for (const double length : lengths) counts.push_back(nextCount(length / edge, former));
    const auto folded = std::ranges::count_if(layout.lines, &PanelLayout::Line::isFolded);
    // The halving stands at the end of `former` only if it was above 0. With 3 groups, 1 fold and
    // 2 panels the rest takes 3 + 1 + 8 = 12 entries, so a 13th is the halving; without one the
    // argument counts.
    if (former.size() > lengths.size() + size_t(folded) + 4 * layout.panels.size())
        halved = std::clamp(former.back(), 0, kMostHalved);  // of other panels it may be anything

    const Drawn drawn = drawLines(layout, halved);
    for (const PanelLayout::Panel& panel : layout.panels) m_grids.push_back(gridOn(panel, layout, drawn));
    // Faces have to be there before crease, which looks up their edges. crease also adds to
    // counts, ahead of the panels' nodes.
    for (Grid& grid : m_grids) fill(grid);
    crease(layout, drawn);
    for (const PanelLayout::Panel& panel : layout.panels)
        counts.insert(counts.end(), panel.nodes.begin(), panel.nodes.end());
    if (halved > 0) counts.push_back(halved);
    placeNodes(layout, drawn);
}

CageSquares::Drawn CageSquares::drawLines(const PanelLayout& layout, int halved) {
    Drawn drawn;
    const HalvedEnds ends = halvedEnds(layout);
    // Depends on the layout alone, so it is told even where `halved` is 0.
    canBeHalved = std::ranges::any_of(ends, [](const auto& its) { return its[0] || its[1]; });
    for (size_t i = 0; i < layout.nodes.size(); ++i) drawn.nodes.push_back(cage.addVertex());
    for (size_t i = 0; i < layout.lines.size(); ++i) {
        const PanelLayout::Line& line = layout.lines[i];
        drawn.steps.push_back(stepsOf(counts[line.group], ends[i], halved));
        const std::vector<double> shares = sharesOf(drawn.steps[i]);
        const size_t count = shares.size() - 1;
        std::vector<int32_t>& its = drawn.lines.emplace_back();
        its.push_back(drawn.nodes[line.nodes[0]]);
        for (size_t k = 1; k < count; ++k) its.push_back(cage.addVertex());
        its.push_back(drawn.nodes[line.nodes[1]]);
        // shares and its both count the first node as 0, so the same k fits both. A line whose way
        // is empty gives no places.
        for (size_t k = 1; k < count && !line.way.empty(); ++k)
            onLines.emplace_back(its[k], line.at(shares[k]));
    }
    return drawn;
}

/// Its sides are there, its inside isn't.
CageSquares::Grid CageSquares::gridOn(const PanelLayout::Panel& panel, const PanelLayout& layout,
                                      const Drawn& drawn) {
    // A line may run against the panel's own direction. Its steps are turned round then, or halved
    // rows would end up at the wrong side.
    const auto stepsAlong = [&](int k) {
        std::vector<double> its = drawn.steps[panel.lines[k]];
        if (layout.lines[panel.lines[k]].nodes[0] != panel.nodes[k]) std::ranges::reverse(its);
        return its;
    };
    const std::vector<double> rows = stepsAlong(0), columns = stepsAlong(1);
    Grid grid{int(rows.size()), int(columns.size()), {},   {},
              sharesOf(rows),   sharesOf(columns),   rows, columns};
    grid.vertices.assign(size_t(grid.rows + 1) * (grid.columns + 1), -1);
    // Sides go round the panel: 0 and 1 lead from (0, 0) by (rows, 0) to (rows, columns), 2 and 3
    // lead back, hence last - i. The size comes from sides 0 and 1 alone, so opposite sides need
    // equally many steps. Corners are written twice, with the same vertex.
    for (int k = 0; k < 4; ++k) {
        grid.corners[k] = panel.flat[k];
        std::vector<int32_t> side = drawn.lines[panel.lines[k]];
        if (side[0] != drawn.nodes[panel.nodes[k]]) std::ranges::reverse(side);
        const int last = int(side.size()) - 1;
        for (int i = 0; i <= last; ++i)
            (k == 0   ? grid.vertex(i, 0)
             : k == 1 ? grid.vertex(grid.rows, i)
             : k == 2 ? grid.vertex(last - i, grid.columns)
                      : grid.vertex(0, last - i)) = side[i];
    }
    return grid;
}

/// Along folds.
void CageSquares::crease(const PanelLayout& layout, const Drawn& drawn) {
    for (size_t i = 0; i < layout.lines.size(); ++i) {
        if (!layout.lines[i].isFolded) continue;
        counts.push_back(-1 - int(i));
        const std::vector<int32_t>& line = drawn.lines[i];
        // Each stretch has a half-edge either way, and both become sharp. On a border only one of
        // them is found.
        for (size_t k = 1; k < line.size(); ++k)
            for (const auto& [a, b] : {std::pair(line[k - 1], line[k]), {line[k], line[k - 1]}})
                if (const int32_t e = cage.find(a, b); e != qxGeom::kNone) cage.editEdge(e) = qxDGD::kSharp;
    }
}

/// Where that many creases and borders meet, the surface goes through the vertex.
void CageSquares::placeNodes(const PanelLayout& layout, const Drawn& drawn) {
    constexpr int kMeet = 3;
    for (size_t i = 0; i < layout.places.size(); ++i) {
        const bool isOnOutline = i < layout.corners.size();
        const bool isOnBorder =
            isOnOutline || std::ranges::any_of(layout.ends, [&](const std::vector<int>& end) {
                return std::ranges::count(end, int(i)) > 0;
            });
        const auto folds = std::ranges::count_if(layout.lines, [&](const PanelLayout::Line& line) {
            return line.isFolded && std::ranges::count(line.nodes, int(i)) > 0;
        });
        atNodes.emplace_back(drawn.nodes[i], layout.places[i]);
        // A border counts as two, one coming in and one going out. One fold that reaches it makes
        // 3 and holds the vertex, while two folds that meet inside make 2 and let the surface pass
        // by.
        if ((isOnOutline && layout.panelsAt[i] == 1) || folds + (isOnBorder ? 2 : 0) >= kMeet)
            held.emplace_back(drawn.nodes[i], layout.places[i]);
    }
}

double CageSquares::stepAlong(int32_t edge) const {
    const Square& square = m_squares[cage.faceOf(edge)];
    const Grid& grid = m_grids[square.grid];
    if (grid.rowSteps.empty()) return 1;
    int side = 0, its = 0;
    cage.eachSide(cage.faceOf(edge), [&](int32_t e) {
        if (e == edge) its = side;
        ++side;
    });
    // fill lists corners so that sides 0 and 2 lead from row line i to i + 1, and sides 1 and 3
    // from column line j to j + 1.
    return its % 2 == 0 ? grid.rowSteps[square.i] : grid.columnSteps[square.j];
}

void CageSquares::fill(Grid& grid) {
    for (int i = 0; i <= grid.rows; ++i)
        for (int j = 0; j <= grid.columns; ++j)
            if (grid.vertex(i, j) < 0) grid.vertex(i, j) = cage.addVertex();
    for (int i = 0; i < grid.rows; ++i)
        for (int j = 0; j < grid.columns; ++j) {
            // Taken in the same sense for all squares, so that neighbours run along a shared edge
            // in opposite directions.
            const int32_t corners[] = {grid.vertex(i, j), grid.vertex(i + 1, j), grid.vertex(i + 1, j + 1),
                                       grid.vertex(i, j + 1)};
            cage.addFace(corners);
            // Goes along with addFace, one entry for each face in the same order. The grid's
            // number comes from its address, so it has to be an element of m_grids and not a copy.
            m_squares.push_back({int(&grid - m_grids.data()), i, j});
        }
}
