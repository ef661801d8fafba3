/*
 * Turns the moves of a lattice's vertices into a function that shifts points by a spline blend of
 * them. A point is taken into the box's coordinates, where each axis by itself finds the vertices
 * that matter and their shares. The products of three shares weigh the moves, and their sum is
 * added to the point. Behind a side that is reached beyond, further spans with still vertices let
 * the shift run out to nothing.
 */
#include "warps/lattice.h"

#include <algorithm>

#include "base/finite.h"
#include "base/rounding.h"
#include "nurbs/numbers/basis.h"

using qxLinear::Point, qxLinear::Vector;

namespace qxWarp {
namespace {

/// What lies on a side doesn't reach beyond it. Vertices of meshes have few digits.
constexpr double kOnSide = 1e-5;

/// How one axis is divided. Its vertices may have others before and behind them that never move.
struct Direction {
    Direction(int count, int degree, bool fadesBefore, bool fadesBehind) : degree(degree), count(count) {
        const int spans = count - degree;
        still = fadesBefore ? degree : 0;
        const int before = fadesBefore ? degree : 0, behind = fadesBehind ? degree : 0;
        this->spans = spans + before + behind;
        // Four vertices of degree 3 have one span and the knots 0, 0, 0, 1, 1, 1. Fading before
        // makes them -5, -4, -3, -2, -1, 0, 1, 1, 1, and places from -3 on are moved. Knots are
        // repeated only at a side where moves end.
        for (int i = 1 - degree; i < this->spans + degree; ++i) {
            const int place = i - before;
            const int low = fadesBefore ? place : std::max(place, 0);
            knots.push_back(static_cast<double>(fadesBehind ? low : std::min(low, spans)) / spans);
        }
    }
    /// The vertices that move a place, and by how much of their own way. False where none does.
    bool shares(double t, int& first, double* basis) const {
        // Put this way round, the test also turns away a coordinate that is not a number.
        if (!(t >= knots[degree - 1] && t <= knots[degree - 1 + spans])) return false;
        const int span = nurbs::findSpan(knots.data(), degree, spans, t);
        nurbs::basisValues(knots.data(), degree, span, t, basis);
        // Counted from the lattice's own first vertex, so it is negative in the fade before the
        // box: -3 in its farthest span at degree 3. The caller has to leave out indices that the
        // lattice doesn't have.
        first = span - still;
        return true;
    }

    int degree, count, spans, still;
    std::vector<double> knots;
};

}  // namespace

bool Lattice::isValid() const {
    constexpr int kMost = 1000;
    size_t vertices = 1;
    for (const int count : counts) {
        // With a single vertex the degree would be 0, and `shares` would look before its first
        // knot.
        if (count < 2 || count > kMost) return false;
        vertices *= count;
    }
    return moves.size() == vertices && place.isInvertible() &&
           std::ranges::all_of(moves, [](const Vector& move) { return qx::areFinite(move.data(), 3); });
}

Point Lattice::rest(int x, int y, int z) const {
    const int indices[] = {x, y, z};
    Point result;
    for (int axis = 0; axis < 3; ++axis) {
        const Direction direction(counts[axis], degree(axis), false, false);
        // The mean of `degree` knots in a row. Five vertices have the knots 0, 0, 0, 0.5, 1, 1, 1
        // and so rest at 0, 1/6, 1/2, 5/6 and 1.
        for (int k = 0; k < direction.degree; ++k)
            result[axis] += direction.knots[indices[axis] + k] / direction.degree;
    }
    return result * place;
}

nurbs::Warp latticeWarp(const Lattice& lattice, const qxLinear::Range3d& reach) {
    // Such a warp refuses by returning false and leaves the points as they are.
    if (!lattice.isValid()) return [](std::span<Point>) { return false; };
    const qxLinear::AffineMatrix toBox = *lattice.place.inverse();
    std::vector<Direction> directions;
    for (int axis = 0; axis < 3; ++axis)
        directions.emplace_back(lattice.counts[axis], lattice.degree(axis),
                                !reach.isEmpty() && reach.min()[axis] < -kOnSide,
                                !reach.isEmpty() && reach.max()[axis] > 1 + kOnSide);
    // Captures copies, so the warp may outlive the lattice it was made from.
    return [=](std::span<Point> points) {
        for (Point& point : points) {
            Point at = point * toBox;
            double basis[3][4];
            int first[3];
            bool isMoved = true;
            for (int axis = 0; axis < 3 && isMoved; ++axis) {
                // On a side that nothing reaches beyond, rounding doesn't count.
                if (at[axis] < 0 && at[axis] >= -kOnSide) at[axis] = 0;
                if (at[axis] > 1 && at[axis] <= 1 + kOnSide) at[axis] = 1;
                isMoved = directions[axis].shares(at[axis], first[axis], basis[axis]);
            }
            // The loop stops at the first axis that lies outside, and the shares of later axes are
            // then unset; they mustn't be read.
            if (!isMoved) continue;
            Vector move;
            const auto inside = [&](int axis, int i) {
                return first[axis] + i >= 0 && first[axis] + i < lattice.counts[axis];
            };
            for (int z = 0; z <= directions[2].degree; ++z)
                for (int y = 0; y <= directions[1].degree; ++y) {
                    if (!inside(2, z) || !inside(1, y)) continue;
                    // With 4 vertices each way, z = 1 and y = 2 start at (1 * 4 + 2) * 4 = 24.
                    const size_t row =
                        (static_cast<size_t>(first[2] + z) * lattice.counts[1] + first[1] + y) *
                        lattice.counts[0];
                    for (int x = 0; x <= directions[0].degree; ++x)
                        if (inside(0, x))
                            move +=
                                lattice.moves[row + first[0] + x] * (basis[0][x] * basis[1][y] * basis[2][z]);
                }
            // Moves are in the space of the points, not of the box, so they don't go through
            // `place`.
            point += move;
        }
        return true;
    };
}

}  // namespace qxWarp
