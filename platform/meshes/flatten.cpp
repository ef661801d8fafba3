/*
 * Lays a connected triangle mesh out in the plane with little stretching, one place for each
 * point, in the order of the points. Each triangle is first measured on its own. A sparse
 * least-squares solve then finds a map that nearly keeps angles, and its places start an iteration
 * that brings lengths back towards their size in space. Both solvers read the same net of measured
 * triangles, and the first one needs at least one in it, which the entry point checks beforehand.
 * An empty result means failure.
 */
#include <Eigen/SparseCholesky>
#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "base/groups.h"
#include "meshes/flat.h"

using qxLinear::Normal;
using qxLinear::Point;

namespace qxGeom {

namespace {

using Sparse = Eigen::SparseMatrix<double>;
using Flat = Eigen::Vector2d;

/// A triangle with its lengths in space, laid into a plane of its own.
struct Piece {
    Triangle corners;
    // The first corner is at the origin, the second on the positive x axis, the third above that
    // axis.
    Flat at[3];
    // Negative across from an obtuse corner.
    double stiffness[3];  ///< of the side across from a corner: half the cotangent there
};

// Keeps views of the points and normals, not copies, so both must outlive it.
class Net {
 public:
    Net(const FlatTask& task, std::span<const Normal> normals) : m_points(task.points), m_normals(normals) {
        for (const Triangle& triangle : task.triangles) add(triangle);
    }

    const std::vector<Piece>& pieces() const { return m_pieces; }

    /// The two points that are about farthest apart.
    std::array<int32_t, 2> ends() const {
        // Three sweeps, each from where the last one ended to the corner farthest from there. The
        // two ends differ, because a piece has sides of positive length.
        std::array<int32_t, 2> ends{m_pieces[0].corners[0], m_pieces[0].corners[0]};
        for (int i = 0; i < 3; ++i) {
            const Point from = m_points[ends[1]];
            ends[0] = ends[1];
            for (const Piece& piece : m_pieces)
                for (const int32_t corner : piece.corners)
                    if (distance2(m_points[corner], from) > distance2(m_points[ends[1]], from))
                        ends[1] = corner;
        }
        return ends;
    }

    // Pieces that share just one corner count as connected too; points without a piece have no
    // say.
    bool hangsTogether() const {
        qx::Groups groups(m_points.size());
        for (const Piece& piece : m_pieces)
            for (const int k : {1, 2}) groups.join(piece.corners[0], piece.corners[k]);
        return std::ranges::all_of(m_pieces, [&](const Piece& piece) {
            return groups.of(piece.corners[0]) == groups.of(m_pieces[0].corners[0]);
        });
    }

 private:
    /// Along an arc, where normals tell of one: what the way has of the direction in which they part is longer than it looks.
    double lengthOf(int32_t a, int32_t b) const {
        const qxLinear::Vector way = m_points[b] - m_points[a];
        if (m_normals.empty()) return way.length();
        const qxLinear::Vector parting = m_normals[b] - m_normals[a];
        // Half the difference of two unit normals is the sine of half the angle between them.
        // Rounding may push it past 1, where asin gives NaN.
        const double sine = std::min(parting.length() / 2, 1.0);
        // Equal normals would divide zero by zero below.
        if (sine < 1e-6) return way.length();
        // An arc is longer than its chord by asin(sine) / sine, and just the part of the way along
        // the parting is stretched so. On a quarter circle of radius 1 the chord is 1.4142, sine
        // 0.7071 and the factor 1.1107, which gives 1.5708, the arc.
        const double bent = dot(way, parting) / (2 * sine), longer = std::asin(sine) / sine;
        return std::sqrt(way.length2() + bent * bent * (longer * longer - 1));
    }

    void add(const Triangle& t) {
        constexpr double kFlattest = 1e-6;  // triangles without a height would be stiff without end
        const double a = lengthOf(t[0], t[1]), b = lengthOf(t[0], t[2]), c = lengthOf(t[1], t[2]);
        // Drops triangles with coinciding corners; put this way round, the test also drops lengths
        // that are NaN.
        if (!(a > 0 && b > 0 && c > 0)) return;
        // By the law of cosines: a = 4, b = 3, c = 5 give x = 0, y = 3 and stiffnesses 0, 2/3 and
        // 3/8.
        const double x = (a * a + b * b - c * c) / (2 * a);
        // Lengths that were bent one by one can break the triangle inequality; the inner maximum
        // then keeps the root real.
        const double y = std::max(std::sqrt(std::max(b * b - x * x, 0.0)), kFlattest * std::max({a, b, c}));
        Piece piece{t, {{0, 0}, {a, 0}, {x, y}}, {}};
        for (int k = 0; k < 3; ++k) {
            const Flat p = piece.at[(k + 1) % 3] - piece.at[k], q = piece.at[(k + 2) % 3] - piece.at[k];
            piece.stiffness[k] = p.dot(q) / (2 * a * y);
        }
        m_pieces.push_back(piece);
    }

    std::span<const Point> m_points;
    std::span<const Normal> m_normals;
    std::vector<Piece> m_pieces;
};

/// Angles stay as nearly as they all can, while two points are held. Nothing where there is no such map.
std::vector<Flat> keepAngles(const Net& net, size_t points) {
    const auto [first, last] = net.ends();
    // Held points have no unknowns, so later ones move up. With 5 and 2 held, point 3 gets 2 and
    // point 7 gets 10; the second coordinate follows the first.
    const auto rowsOf = [first = first, last = last](int32_t point) {
        return point == first || point == last ? -1 : 2 * (point - (point > first) - (point > last));
    };
    const auto unknowns = Eigen::Index(2 * (points - 2)), rows = Eigen::Index(2 * net.pieces().size());
    std::vector<Eigen::Triplet<double>> entries;
    Eigen::VectorXd held = Eigen::VectorXd::Zero(rows);
    for (size_t i = 0; i < net.pieces().size(); ++i) {
        const Piece& piece = net.pieces()[i];
        // The root holds twice the area. Squared errors then count in proportion to area, not to
        // its square.
        const double weight = 1 / std::sqrt(piece.at[1][0] * piece.at[2][1]);
        for (int k = 0; k < 3; ++k) {
            // Read as complex numbers, each side times the new place of the corner across from it
            // sums to zero where the shape is kept. The two rows are the real and imaginary parts.
            const Flat side = weight * (piece.at[(k + 2) % 3] - piece.at[(k + 1) % 3]);
            const auto row = Eigen::Index(2 * i);
            if (const int at = rowsOf(piece.corners[k]); at >= 0) {
                entries.emplace_back(row, at, side[0]), entries.emplace_back(row, at + 1, -side[1]);
                entries.emplace_back(row + 1, at, side[1]), entries.emplace_back(row + 1, at + 1, side[0]);
            } else if (piece.corners[k] == last) {  // at (1, 0), the first one at the origin
                held[row] -= side[0], held[row + 1] -= side[1];
            }
        }
    }
    Sparse matrix(rows, unknowns);
    matrix.setFromTriplets(entries.begin(), entries.end());
    Sparse normal = matrix.transpose() * matrix;
    // Without this their pivots would be zero and the factorisation would fail. Their right side
    // is zero, so they land at the origin.
    for (Eigen::Index i = 0; i < unknowns; ++i) normal.coeffRef(i, i) += 1e-14;  // points without triangles
    const Eigen::SimplicialLDLT<Sparse> solver(normal);
    if (solver.info() != Eigen::Success) return {};
    const Eigen::VectorXd found = solver.solve(matrix.transpose() * held);
    std::vector<Flat> places(points);
    for (int32_t i = 0; i < int32_t(points); ++i)
        if (const int at = rowsOf(i); at >= 0)
            places[i] = {found[at], found[at + 1]};
        else
            places[i] = {i == last ? 1.0 : 0.0, 0};
    return places;
}

/// Lets each triangle turn, but not stretch, and finds places that suit all of them; again and again.
bool keepLengths(const Net& net, std::vector<Flat>& places) {
    constexpr int kRounds = 100;
    constexpr double kStill = 1e-7, kAnchor = 1e-9;
    const auto count = Eigen::Index(places.size());
    std::vector<Eigen::Triplet<double>> entries;
    Eigen::VectorXd anchors = Eigen::VectorXd::Zero(count);
    double size = 0;
    for (const Piece& piece : net.pieces())
        for (int k = 0; k < 3; ++k) {
            const int32_t a = piece.corners[(k + 1) % 3], b = piece.corners[(k + 2) % 3];
            const double stiffness = piece.stiffness[k];
            entries.emplace_back(a, a, stiffness), entries.emplace_back(b, b, stiffness);
            entries.emplace_back(a, b, -stiffness), entries.emplace_back(b, a, -stiffness);
            // Stiffness can be negative, so its size is taken to keep the anchors positive.
            anchors[a] += std::abs(stiffness) * kAnchor, anchors[b] += std::abs(stiffness) * kAnchor;
            size = std::max(size, piece.at[1][0]);
        }
    for (Eigen::Index i = 0; i < count; ++i) {
        // The row of a point without pieces then just says that it stays where it is.
        if (anchors[i] == 0) anchors[i] = 1;
        entries.emplace_back(i, i, anchors[i]);  // the whole net stays in place
    }
    Sparse matrix(count, count);
    matrix.setFromTriplets(entries.begin(), entries.end());
    // The matrix doesn't depend on the places, so one factorisation serves all rounds; just the
    // right side changes.
    const Eigen::SimplicialLDLT<Sparse> solver(matrix);
    if (solver.info() != Eigen::Success) return false;
    for (int round = 0; round < kRounds; ++round) {
        Eigen::MatrixX2d pulls(count, 2);
        for (Eigen::Index i = 0; i < count; ++i) pulls.row(i) = anchors[i] * places[i].transpose();
        for (const Piece& piece : net.pieces()) {
            // These are the cosine and sine of the best turn, both times the same length. A
            // triangle turned by a quarter gives along = 0 and across > 0, so cosine 0 and sine 1.
            double along = 0, across = 0;  // of the turn that suits the triangle best
            for (int k = 0; k < 3; ++k) {
                const Flat is = places[piece.corners[(k + 1) % 3]] - places[piece.corners[(k + 2) % 3]];
                const Flat was = piece.at[(k + 1) % 3] - piece.at[(k + 2) % 3];
                along += piece.stiffness[k] * is.dot(was);
                across += piece.stiffness[k] * (is[1] * was[0] - is[0] * was[1]);
            }
            const double length = std::hypot(along, across);
            const double cosine = length > 0 ? along / length : 1, sine = length > 0 ? across / length : 0;
            for (int k = 0; k < 3; ++k) {
                const Flat was = piece.stiffness[k] * (piece.at[(k + 1) % 3] - piece.at[(k + 2) % 3]);
                const Eigen::RowVector2d pull(cosine * was[0] - sine * was[1],
                                              sine * was[0] + cosine * was[1]);
                pulls.row(piece.corners[(k + 1) % 3]) += pull, pulls.row(piece.corners[(k + 2) % 3]) -= pull;
            }
        }
        const Eigen::MatrixX2d next = solver.solve(pulls);
        double moved = 0;
        for (Eigen::Index i = 0; i < count; ++i) {
            moved = std::max(moved, (next.row(i).transpose() - places[i]).cwiseAbs().maxCoeff());
            places[i] = next.row(i).transpose();
        }
        // Measured against the mesh: for size 10, it stops once no coordinate moves by more than
        // 1e-6. Places are also accepted when the rounds run out.
        if (moved <= kStill * size) break;
    }
    return true;
}

}  // namespace

std::vector<FlatPoint> meshFlatten(const FlatTask& task, std::span<const Normal> normals) {
    const size_t count = task.points.size();
    if (!normals.empty() && normals.size() != count) return {};
    if (!std::ranges::all_of(task.points, [](const Point& p) { return qx::areFinite(p.data(), 3); }))
        return {};
    // Must come before the net, whose constructor reads points by these numbers.
    for (const Triangle& triangle : task.triangles)
        for (const int32_t corner : triangle)
            if (corner < 0 || size_t(corner) >= count) return {};
    const Net net(task, normals);
    if (net.pieces().empty() || !net.hangsTogether()) return {};
    std::vector<Flat> places = keepAngles(net, count);
    if (places.empty() || !keepLengths(net, places)) return {};
    std::vector<FlatPoint> result;
    for (const Flat& place : places) {
        if (!place.allFinite()) return {};
        result.push_back({place[0], place[1]});
    }
    return result;
}

}  // namespace qxGeom
