#include "modelling/cage_squares.h"

using namespace qxDGA;
using qxGeom::FlatPoint;

std::vector<double> CageSquares::Grid::evenLines(int count, const std::vector<double>& folds) {
    std::vector<double> lines{0};
    for (size_t i = 0; i <= folds.size(); ++i) {
        const double from = lines.back(), to = i < folds.size() ? folds[i] : 1;
        const int done = int(lines.size()) - 1, left = int(folds.size() - i);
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
    const auto inOf = [&](double length) { return nextCount(length / edge, former); };
    const int count = polygon.count();
    if (count == 4) {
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
    for (Grid& grid : m_grids) grid.vertices.assign(size_t(grid.rows + 1) * (grid.columns + 1), -1);
    if (count != 4) {
        const int32_t middle = cage.addVertex();
        for (int k = 0; k < count; ++k) {
            Grid &grid = m_grids[k], &before = m_grids[(k + count - 1) % count];
            grid.vertex(0, 0) = middle;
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

CageSquares::CageSquares(const PanelLayout& layout, int cells, std::span<const int32_t> former) {
    const double edge = std::ranges::max(layout.lines, {}, &PanelLayout::Line::length).length / cells;
    const auto inOf = [&](double length) { return nextCount(length / edge, former); };
    std::vector<double> lengths(layout.groups, 0);
    for (const PanelLayout::Line& line : layout.lines)
        lengths[line.group] = std::max(lengths[line.group], line.length);
    for (const double length : lengths) counts.push_back(inOf(length));
    std::vector<int32_t> nodes;
    for (size_t i = 0; i < layout.nodes.size(); ++i) nodes.push_back(cage.addVertex());
    std::vector<std::vector<int32_t>> lines;
    for (const PanelLayout::Line& line : layout.lines) {
        lines.push_back({nodes[line.nodes[0]]});
        for (int i = 1; i < counts[line.group]; ++i) lines.back().push_back(cage.addVertex());
        lines.back().push_back(nodes[line.nodes[1]]);
        for (int i = 1; i < counts[line.group] && !line.way.empty(); ++i)
            onLines.emplace_back(lines.back()[i], line.at(double(i) / counts[line.group]));
    }
    for (const PanelLayout::Panel& panel : layout.panels) {
        Grid grid{
            counts[layout.lines[panel.lines[0]].group], counts[layout.lines[panel.lines[1]].group], {}, {}};
        grid.vertices.assign(size_t(grid.rows + 1) * (grid.columns + 1), -1);
        for (int k = 0; k < 4; ++k) {
            grid.corners[k] = panel.flat[k];
            std::vector<int32_t> side = lines[panel.lines[k]];
            if (side[0] != nodes[panel.nodes[k]]) std::ranges::reverse(side);
            const int last = int(side.size()) - 1;
            for (int i = 0; i <= last; ++i)
                (k == 0   ? grid.vertex(i, 0)
                 : k == 1 ? grid.vertex(grid.rows, i)
                 : k == 2 ? grid.vertex(last - i, grid.columns)
                          : grid.vertex(0, last - i)) = side[i];
        }
        m_grids.push_back(std::move(grid));
    }
    for (Grid& grid : m_grids) fill(grid);
    for (size_t i = 0; i < layout.lines.size(); ++i) {
        if (!layout.lines[i].isFolded) continue;
        counts.push_back(-1 - int(i));
        for (size_t k = 1; k < lines[i].size(); ++k)
            for (const auto& [a, b] :
                 {std::pair(lines[i][k - 1], lines[i][k]), {lines[i][k], lines[i][k - 1]}})
                if (const int32_t e = cage.find(a, b); e != qxGeom::kNone) cage.editEdge(e) = qxDGD::kSharp;
    }
    for (const PanelLayout::Panel& panel : layout.panels)
        counts.insert(counts.end(), panel.nodes.begin(), panel.nodes.end());
    // Where that many creases and borders meet, the surface goes through the vertex.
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
        atNodes.emplace_back(nodes[i], layout.places[i]);
        if ((isOnOutline && layout.panelsAt[i] == 1) || folds + (isOnBorder ? 2 : 0) >= kMeet)
            held.emplace_back(nodes[i], layout.places[i]);
    }
}

void CageSquares::fill(Grid& grid) {
    for (int i = 0; i <= grid.rows; ++i)
        for (int j = 0; j <= grid.columns; ++j)
            if (grid.vertex(i, j) < 0) grid.vertex(i, j) = cage.addVertex();
    for (int i = 0; i < grid.rows; ++i)
        for (int j = 0; j < grid.columns; ++j) {
            const int32_t corners[] = {grid.vertex(i, j), grid.vertex(i + 1, j), grid.vertex(i + 1, j + 1),
                                       grid.vertex(i, j + 1)};
            cage.addFace(corners);
            m_squares.push_back({int(&grid - m_grids.data()), i, j});
        }
}
