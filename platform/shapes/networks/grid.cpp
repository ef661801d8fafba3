/*
 * Arranges four-sided faces in rows and columns by walking across their common edges, and tests
 * the borders of the result. A walk repeats beside, which finds the neighbour in one way and lays
 * its sides as the cell before it has them. Grid::of first walks left and down to a corner, then
 * collects row after row from there. The border tests read the first and last cells of finished
 * rows, so they need a grid that Grid::of has returned.
 */
#include "shapes/networks/grid.h"

#include <algorithm>

namespace curvenet {
namespace {

bool isSame(const Side& a, const Side& b) {
    return std::ranges::equal(a.parts, b.parts, [](const Part& one, const Part& other) {
        return one.edge == other.edge && one.isReversed == other.isReversed;
    });
}

bool isHere(const Cell& a, const Cell& b) {
    return a.face == b.face && a.isTurned == b.isTurned && a.first == b.first;
}

Cell cellOf(const Graph& graph, int face, bool isTurned, int first) {
    const std::vector<Side>& sides = graph.faces[face].sides;
    Cell cell{face, isTurned, first};
    for (int k = 0; k < 4; ++k) {
        // Unturned, the sides follow each other from first on; turned, they go the other way
        // round: with first = 1 they are 1, 0, 3, 2. Two of them are then reversed so that
        // opposite sides run alike, without which isSame could not match a right side with the
        // next cell's left one.
        const Side& its = sides[(isTurned ? first + 4 - k : first + k) % 4];
        cell.sides[k] = isTurned == (k < 2) ? its.turned() : its;
    }
    return cell;
}

std::optional<Cell> beside(const Graph& graph, const std::vector<int>& faces, const Cell& cell, Way way) {
    const Side& shared = cell.sides[way];
    if (shared.parts.empty()) return std::nullopt;
    const Edge& edge = graph.edges[shared.parts[0].edge];
    for (const int face : edge.faces)
        for (int k = 0; std::ranges::binary_search(faces, face) && k < 8; ++k) {
            // There are eight ways to lay a face: unturned for k from 0 to 3, turned from 4 to 7,
            // with side k % 4 below. The one that fits has the shared parts on its opposite side,
            // so on its left (3) when the way is right (1).
            const Cell other = cellOf(graph, face, k > 3, k % 4);
            // One that closes a ring by itself runs on as it is, though it would fit the other way round as well.
            const bool runsOn = face != cell.face || (edge.faces[0] == edge.faces[1] && isHere(other, cell));
            if (runsOn && isSame(other.sides[(way + 2) % 4], shared)) return other;
        }
    return std::nullopt;
}

}  // namespace

bool isCell(const Face& face) {
    return face.sides.size() == 4 && face.turns.size() == 4 && face.holeIn < 0 && !face.woven;
}

std::optional<Grid> Grid::of(const Graph& graph, const std::vector<int>& faces, int first) {
    Grid grid;
    Cell corner = cellOf(graph, faces[0], false, first);
    for (const Way way : {Left, Down}) {
        Cell at = corner;
        // The bound ends the walk even where it runs into a ring that doesn't lead back to the
        // corner.
        for (size_t k = 0; k < faces.size(); ++k) {
            const std::optional<Cell> next = beside(graph, faces, at, way);
            if (!next) break;
            if (isHere(*next, corner)) {
                grid.isClosed[way == Down] = true;
                break;
            }
            at = *next;
        }
        if (!grid.isClosed[way == Down]) corner = at;
    }
    std::optional<Cell> start = corner;
    std::vector<char> isIn(graph.faces.size());
    size_t count = 0;
    do {
        std::vector<Cell>& row = grid.rows.emplace_back();
        std::optional<Cell> at = start;
        do {
            // A face met twice would lie in two cells, as where a strip comes back shifted or
            // turned over. This also ends both loops, since each step uses up a face.
            if (isIn[at->face]) return std::nullopt;
            isIn[at->face] = true, ++count;
            row.push_back(*at);
            at = beside(graph, faces, row.back(), Right);
        } while (at && !isHere(*at, row[0]));
        if (at.has_value() != grid.isClosed[0] || row.size() != grid.rows[0].size()) return std::nullopt;
        if (grid.rows.size() > 1)
            for (size_t i = 0; i < row.size(); ++i) {
                // Rows are walked on their own, so their cells have to be checked against those
                // below them.
                const auto above = beside(graph, faces, grid.rows[grid.rows.size() - 2][i], Up);
                if (!above || !isHere(*above, row[i])) return std::nullopt;
            }
        start = beside(graph, faces, row[0], Up);
    } while (start && !isHere(*start, corner));
    // Four faces in a block and two apart from it give a count of 4 against 6, and so no grid.
    if (start.has_value() != grid.isClosed[1] || count != faces.size()) return std::nullopt;
    return grid;
}

bool Grid::isInMirror(const Graph& graph, Way border) const {
    std::vector<const Cell*> cells;
    if (border == Left || border == Right)
        for (const std::vector<Cell>& row : rows)
            cells.push_back(border == Right ? &row.back() : &row.front());
    else
        for (const Cell& cell : border == Up ? rows.back() : rows.front()) cells.push_back(&cell);
    const auto isIt = [&](const Cell* cell) {
        const std::vector<Part>& parts = cell->sides[border].parts;
        return !parts.empty() && std::ranges::all_of(parts, [&](const Part& part) {
            return graph.edges[part.edge].isInMirror;
        });
    };
    // Straight lines may stand upright there by chance: from a slightly wider border they would lean.
    const auto isStraightUp = [&](const Cell* cell) {
        // These are the sides that run into the border: for Up (2) they are Left (3) and Right
        // (1).
        return std::ranges::all_of(std::array{(border + 1) % 4, (border + 3) % 4}, [&](int side) {
            return std::ranges::all_of(cell->sides[side].parts, [&](const Part& part) {
                return curvenet::isStraight(*graph.edges[part.edge].curve);
            });
        });
    };
    return std::ranges::all_of(cells, isIt) && !std::ranges::all_of(cells, isStraightUp);
}

bool Grid::isBetweenCreases(const Graph& graph) const {
    const auto isCrease = [&](const Part& part) {
        const auto& curve = graph.edges[part.edge].curve;
        return std::ranges::count(graph.edges, curve, &Edge::curve) > 1;  // once cut, one is two edges
    };
    const auto areCreases = [&](const std::vector<Cell>& row, Way end) {
        return std::ranges::all_of(
            row, [&](const Cell& cell) { return std::ranges::all_of(cell.sides[end].parts, isCrease); });
    };
    return areCreases(rows.front(), Down) && areCreases(rows.back(), Up);
}

}  // namespace curvenet
