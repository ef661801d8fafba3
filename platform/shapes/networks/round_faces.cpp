#include "shapes/networks/round_faces.h"

#include <Eigen/Dense>
#include <Eigen/SparseLU>
#include <algorithm>
#include <numeric>

#include "nurbs/numbers/basis.h"
#include "nurbs/surfaces/surface_knots.h"

using Eigen::Matrix3d;
using Eigen::Matrix3Xd;
using Eigen::MatrixXd;
using Eigen::Vector2d;
using Eigen::Vector3d;
using qxLinear::Vector;
using Sparse = Eigen::SparseMatrix<double>;

namespace curvenet {
namespace {

Vector3d asEigen(const Vector& v) {
    return {v[0], v[1], v[2]};
}

/// A direction of the surface, with as many places as it has rows of control points: what is given there tells where these go.
struct Rows {
    const zq_surface::Direction& d;
    std::vector<double> shares;
    Sparse basis;
    Eigen::SparseLU<Sparse> solver;

    explicit Rows(const zq_surface::Direction& direction) : d(direction) {
        const int count = d.cvCount();
        std::vector<Eigen::Triplet<double>> values;
        for (int i = 0; i < count; ++i) {
            const double place = std::accumulate(&d.knots[i], &d.knots[i] + d.degree, 0.) / d.degree;
            shares.push_back((place - d.start()) / (d.end() - d.start()));
            double row[nurbs::kMaxDegree + 1];
            const int span = nurbs::findSpan(d.knots.data(), d.degree, d.spans, place);
            nurbs::basisValues(d.knots.data(), d.degree, span, place, row);
            for (int k = 0; k <= d.degree; ++k) values.emplace_back(i, span + k, row[k]);
        }
        basis.resize(count, count);
        basis.setFromTriplets(values.begin(), values.end());
        solver.compute(basis);
    }
    int count() const { return static_cast<int>(shares.size()); }
    /// The derivative at an end, by the difference of the control points there.
    double slope(bool atEnd) const {
        const size_t first = atEnd ? d.knots.size() - d.degree : d.degree;
        return d.degree * (d.end() - d.start()) / (d.knots[first] - d.knots[first - 1]);
    }
};

/// A side at the places of the rows that it runs across: how the face lies there, and how far the side is from the straight line between
/// its ends.
struct SidePlaces {
    std::vector<Matrix3d> frames;  ///< along the side, its normal, and across
    std::vector<Vector3d> bulges;

    SidePlaces(const Graph& graph, const Side& side, const std::vector<double>& shares) {
        for (const double share : shares) {
            const Part& part = side.partAt(share);
            const auto d = derivativesAt(*graph.edges[part.edge].curve, part.parameterAt(share));
            Vector along = part.isReversed ? -d[1] : d[1],
                   normal = graph.groundAt(side, share, JointOrder::Tangent).normal;
            along.normalize();
            if (!frames.empty() && asEigen(normal).dot(frames.back().col(1)) < 0) normal = -normal;
            frames.emplace_back() << asEigen(along), asEigen(normal), asEigen(cross(along, normal));
            bulges.push_back(asEigen(d[0]));
        }
        const Vector3d first = bulges.front(), last = bulges.back();
        for (size_t i = 0; i < bulges.size(); ++i) bulges[i] -= first + shares[i] * (last - first);
    }
    /// The bulge of another side when it is carried along this one.
    Vector3d carried(const Vector3d& bulge, size_t from, size_t to) const {
        return frames[to] * (frames[from].transpose() * bulge);
    }
};

/// The shares of both, and together no more than the whole, for which w products w / 2 - right w is least.
Vector2d sharesFor(const Eigen::Matrix2d& products, const Vector2d& right) {
    const Vector2d free = products.ldlt().solve(right);
    if (free.minCoeff() >= 0 && free.sum() <= 1) return free;
    const Vector2d none(0, 0), one(1, 0), other(0, 1);
    Vector2d best = none;
    double least = 0;
    for (const auto& [from, to] : {std::pair(none, one), {none, other}, {one, other}}) {
        const Vector2d way = to - from;
        const double along = std::clamp(way.dot(right - products * from) / way.dot(products * way), 0., 1.);
        const Vector2d at = from + along * way;
        const double its = at.dot(products * at) / 2 - right.dot(at);
        if (its < least) least = its, best = at;
    }
    return best;
}

class Carrying {
 public:
    Carrying(zq_surface& sum, const Graph& graph, const Side (&sides)[4])
        : m_sum(sum),
          m_rows{Rows(sum.u), Rows(sum.v)},
          m_sides{{graph, sides[0], m_rows[0].shares},
                  {graph, sides[1], m_rows[1].shares},
                  {graph, sides[2], m_rows[0].shares},
                  {graph, sides[3], m_rows[1].shares}} {}

    void run() {
        if (m_rows[0].solver.info() != Eigen::Success || m_rows[1].solver.info() != Eigen::Success) return;
        const Net moves[] = {carriedAlong(0), carriedAlong(1)};
        const Vector2d shares = sharesOf(moves);
        if (shares.isZero(0)) return;  // also where a side has no tangent planes, and moves are no numbers
        for (int i = 0; i < m_rows[0].count(); ++i)
            for (int j = 0; j < m_rows[1].count(); ++j)
                for (int c = 0; c < 3; ++c)
                    m_sum.cv(i, j)[c] += shares[0] * moves[0][c](i, j) + shares[1] * moves[1][c](i, j);
    }

 private:
    using Net = std::array<MatrixXd, 3>;  ///< the coordinates of control points, or their moves

    /// How control points move when the other sides are carried along those that run in this direction.
    Net carriedAlong(int d) const {
        const SidePlaces &start = m_sides[d ? 3 : 0], &end = m_sides[d ? 1 : 2], &first = m_sides[d ? 0 : 3],
                         &last = m_sides[d ? 2 : 1];
        const std::vector<double>&along = m_rows[d].shares, &across = m_rows[!d].shares;
        Net moves;
        for (MatrixXd& its : moves) its = MatrixXd::Zero(m_rows[0].count(), m_rows[1].count());
        for (size_t i = 1; i + 1 < along.size(); ++i)
            for (size_t j = 1; j + 1 < across.size(); ++j) {
                const auto move = [&](const Vector3d& bulge, size_t from) -> Vector3d {
                    return (1 - across[j]) * start.carried(bulge, from, i) +
                           across[j] * end.carried(bulge, from, i) - bulge;
                };
                const Vector3d all = (1 - along[i]) * move(first.bulges[j], 0) +
                                     along[i] * move(last.bulges[j], along.size() - 1);
                for (int c = 0; c < 3; ++c) moves[c](d ? j : i, d ? i : j) = all[c];
            }
        for (MatrixXd& its : moves) {
            const MatrixXd turned = m_rows[0].solver.solve(its).transpose();
            its = m_rows[1].solver.solve(turned).transpose();
        }
        return moves;
    }

    /// The derivatives across a side, at its places.
    Matrix3Xd slopes(const Net& net, int side) const {
        const bool runsAlongV = side % 2, atEnd = side == 1 || side == 2;
        const Rows &along = m_rows[runsAlongV], &across = m_rows[!runsAlongV];
        const int edge = atEnd ? across.count() - 1 : 0, beside = atEnd ? edge - 1 : 1;
        Matrix3Xd all(3, along.count());
        for (int c = 0; c < 3; ++c) {
            const Eigen::VectorXd way = runsAlongV ? Eigen::VectorXd(net[c].row(beside) - net[c].row(edge))
                                                   : Eigen::VectorXd(net[c].col(beside) - net[c].col(edge));
            all.row(c) = across.slope(atEnd) * (along.basis * way).transpose();
        }
        return all;
    }

    /// How much of both brings the surface nearest to the tangent planes of its sides.
    Vector2d sharesOf(const Net (&moves)[2]) const {
        Net now;
        for (int c = 0; c < 3; ++c) {
            now[c].resize(m_rows[0].count(), m_rows[1].count());
            for (int i = 0; i < m_rows[0].count(); ++i)
                for (int j = 0; j < m_rows[1].count(); ++j) now[c](i, j) = m_sum.cv(i, j)[c];
        }
        Eigen::Matrix2d products = Eigen::Matrix2d::Zero();
        Vector2d right = Vector2d::Zero();
        Vector2d all = Vector2d::Zero();
        for (int side = 0; side < 4; ++side) {
            const Matrix3Xd plain = slopes(now, side), one = slopes(moves[0], side),
                            other = slopes(moves[1], side);
            const double weight = 1. / static_cast<double>(plain.cols());
            for (Eigen::Index i = 0; i < plain.cols(); ++i) {
                const Vector3d normal = m_sides[side].frames[i].col(1);
                const Vector2d row(normal.dot(one.col(i)), normal.dot(other.col(i)));
                products += weight * row * row.transpose();
                right -= weight * normal.dot(plain.col(i)) * row;
                all += weight * Vector2d(one.col(i).squaredNorm(), other.col(i).squaredNorm());
            }
        }
        constexpr double kPlain =
            1e-4;  // where tangent planes don't tell, as in a flat face, nothing is carried
        if (!(all.sum() > 0)) return Vector2d::Zero();
        constexpr double kLeast = 1e-6;
        products.diagonal() += kPlain * all.cwiseMax(kLeast * all.sum());
        return sharesFor(products, right);
    }

    zq_surface& m_sum;
    const Rows m_rows[2];  ///< along u, along v
    const SidePlaces m_sides[4];
};

}  // namespace

void carryRound(zq_surface& sum, const Graph& graph, const Side (&sides)[4]) {
    if (std::ranges::any_of(sides, [](const Side& side) { return side.parts.empty(); })) return;
    Carrying(sum, graph, sides).run();
}

}  // namespace curvenet
