// An affine part, and a sum of c (r² + s²)^1.5 over a few of the places: always the one that is farthest off is taken up, until
// all are near enough. Of the kernel what is affine is taken away by four places far apart (anchors), which makes its matrix
// positive: one more place is one more column of its Cholesky factor. The columns serve the next goals as far as these take up the
// same places; no other trace of former goals is left.
//
// s keeps the sum smooth where there is nothing to follow. It is well below the length over which moves change, or the sum would
// swing between places. What goals with corners leave goes into a second sum with a fifth of it, and then into one that has none.
//
// Such sums grow without end where nothing holds them. Space that is to rest far away is held there on two shells, and what is left
// of its moves fades out from the first one to the second. So sums can't say there that all places move as one body: that is told apart,
// and fades out from their box on.
#include "warps/drivers.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "base/box_tree.h"
#include "base/finite.h"
#include "base/os/tasks.h"
#include "base/rounding.h"

using qxLinear::Point, qxLinear::Vector;

namespace qxWarp {
namespace {

using Places = Eigen::Matrix3Xd;
using Matrix = Eigen::MatrixXd;

Places matrixOf(std::span<const Point> points) {
    Places result(3, points.size());
    for (size_t i = 0; i < points.size(); ++i)
        result.col(static_cast<Eigen::Index>(i)) = Eigen::Map<const Eigen::Vector3d>(points[i].data());
    return result;
}

/// The turn that brings places nearest to their goals, both about their middles.
Eigen::Matrix3d nearestTurn(const Places& rest, const Places& goals) {
    const Eigen::Vector3d from = rest.rowwise().mean(), to = goals.rowwise().mean();
    const Eigen::Matrix3d products = (rest.colwise() - from) * (goals.colwise() - to).transpose();
    const Eigen::JacobiSVD<Eigen::Matrix3d> svd(products, Eigen::ComputeFullU | Eigen::ComputeFullV);
    Eigen::Matrix3d sides = Eigen::Matrix3d::Identity();
    if ((svd.matrixV() * svd.matrixU().transpose()).determinant() < 0) sides(2, 2) = -1;
    return svd.matrixV() * sides * svd.matrixU().transpose();
}

/// Places that a plane across an axis, through the middle of all, mirrors onto others.
class MirroredPlaces {
 public:
    explicit MirroredPlaces(const Places& rest) {
        const Eigen::Vector3d low = rest.rowwise().minCoeff(), high = rest.rowwise().maxCoeff();
        const double near2 = std::pow(kAlike * (high - low).norm(), 2);
        const auto pointAt = [&](Eigen::Index i) { return Point(rest(0, i), rest(1, i), rest(2, i)); };
        const qx::BoxTree tree(size_t(rest.cols()), [&](int32_t i) {
            qx::Box box;
            return box.include(pointAt(i)), box;
        });
        for (int axis = 0; axis < 3; ++axis) {
            std::vector<int32_t>& images = m_planes.emplace_back(Plane{axis, {}}).images;
            for (Eigen::Index i = 0; i < rest.cols(); ++i) {
                Point image = pointAt(i);
                image[axis] = low[axis] + high[axis] - image[axis];
                double most2 = near2;
                images.push_back(
                    tree.nearest(image, most2, [&](int32_t k) { return distance2(pointAt(k), image); }));
                if (images.back() >= 0) continue;
                m_planes.pop_back();
                break;
            }
        }
    }
    /// The image of each place, for each plane that mirrors the moves as well.
    using Images = std::vector<std::span<const int32_t>>;
    Images imagesWith(const Places& moves) const {
        Images all;
        const double most = kAlike * moves.cwiseAbs().maxCoeff();
        for (const auto& [axis, images] : m_planes) {
            bool isMirrored = true;
            for (Eigen::Index i = 0; i < moves.cols() && isMirrored; ++i) {
                Eigen::Vector3d image = moves.col(i);
                image[axis] = -image[axis];
                isMirrored = (moves.col(images[i]) - image).norm() <= most;
            }
            if (isMirrored) all.emplace_back(images);
        }
        return all;
    }
    /// With the images of the places, and of these.
    static std::vector<Eigen::Index> withImages(std::vector<Eigen::Index> places, const Images& all) {
        for (const std::span<const int32_t> images : all)
            for (size_t i = 0, count = places.size(); i < count; ++i)
                if (const Eigen::Index image = images[places[i]]; std::ranges::count(places, image) == 0)
                    places.push_back(image);
        return places;
    }

 private:
    static constexpr double kAlike = 1e-6;
    struct Plane {
        int axis;
        std::vector<int32_t> images;
    };
    std::vector<Plane> m_planes;
};

class KernelSum {
 public:
    KernelSum(const Places& rest, double softness, double tolerance)
        : m_rest(rest), m_mirrored(rest), m_soft2(softness * softness), m_tolerance(tolerance) {
        chooseAnchors();
        const auto anchors = static_cast<Eigen::Index>(m_anchors.size());
        m_shares = sharesOf(m_rest);
        m_fromAnchors.resize(anchors, m_rest.cols());
        for (Eigen::Index i = 0; i < anchors; ++i)
            m_fromAnchors.row(i) = kernel(m_rest, m_rest.col(m_anchors[i])).transpose();
        m_betweenAnchors.resize(anchors, anchors);
        for (Eigen::Index i = 0; i < anchors; ++i) m_betweenAnchors.col(i) = m_fromAnchors.col(m_anchors[i]);
        const double own = std::pow(m_soft2, 1.5);
        m_fullPower = Eigen::VectorXd(m_rest.cols());
        for (Eigen::Index i = 0; i < m_rest.cols(); ++i)
            m_fullPower[i] = own - 2 * m_shares.col(i).dot(m_fromAnchors.col(i)) +
                             m_shares.col(i).dot(m_betweenAnchors * m_shares.col(i));
        m_power = m_fullPower;
        constexpr Eigen::Index kFew = 64;
        m_columns.resize(m_rest.cols(), kFew);
    }

    /// Follows the moves as nearly as it can; answers how far the farthest place is off.
    double follow(const Places& moves) {
        const auto anchors = static_cast<Eigen::Index>(m_anchors.size());
        m_turn.setIdentity();
        Matrix left = moves.transpose();
        if (anchors < 4) {
            // What places in one plane leave open is turned along with them.
            m_turn = nearestTurn(m_rest, m_rest + moves);
            left = (m_rest + moves - m_turn * m_rest).transpose();
        }
        m_atAnchors.resize(anchors, 3);
        for (Eigen::Index i = 0; i < anchors; ++i) m_atAnchors.row(i) = left.row(m_anchors[i]);
        left -= m_shares.transpose() * m_atAnchors;

        // Goals that contradict each other are followed as far as that brings all of them nearer.
        const auto most =
            static_cast<Eigen::Index>(std::sqrt(kMostWork / static_cast<double>(m_rest.cols())));
        double nearest = HUGE_VAL;
        constexpr double kFiner = 0.1;
        constexpr Eigen::Index kTwice = 2;
        Eigen::Index count = 0, best = 0, enough = most;
        Matrix steps(0, 3);
        const MirroredPlaces::Images images = m_mirrored.imagesWith(moves);
        while (true) {
            const Eigen::VectorXd off2 = left.rowwise().squaredNorm();
            const Eigen::Index farthest = firstOfLargest(off2);
            const double off = std::sqrt(off2[farthest]);
            if (off < nearest) nearest = off, best = count;
            // Surfaces that meet see how uneven space is between the places: it is made even there, as long as that is cheap.
            if (off <= m_tolerance) enough = std::min(enough, kTwice * count);
            if (off <= kFiner * m_tolerance || count >= enough) break;
            // Its images come with it, and those of the anchors: what is symmetric stays so.
            std::vector<Eigen::Index> next{farthest};
            if (count == 0) next.insert(next.end(), m_anchors.begin(), m_anchors.end());
            const Eigen::Index before = count;
            for (const Eigen::Index place : MirroredPlaces::withImages(std::move(next), images)) {
                if (std::ranges::count(m_anchors, place) > 0 || !takeUp(place, count)) continue;
                const Eigen::RowVector3d step = left.row(place) / m_columns(place, count);
                left.noalias() -= m_columns.col(count) * step;
                if (count == steps.rows()) steps.conservativeResize(2 * count + 64, 3);
                steps.row(count++) = step;
            }
            if (count == before) break;
        }
        setKernels(steps.topRows(best));
        return nearest;
    }

    void move(const Eigen::Vector3d& at, Eigen::Vector3d& moved) const {
        const Eigen::ArrayXd r = distances(at);
        moved += m_turn * at - at + m_affine * (at - m_origin) + m_shift + m_weights * (r * r * r).matrix();
    }
    void addSlope(const Eigen::Vector3d& at, Eigen::Matrix3d& slope) const {
        const Eigen::ArrayXd r = 3 * distances(at);
        slope += m_turn - Eigen::Matrix3d::Identity() + m_affine +
                 m_weights * r.matrix().asDiagonal() * (-(m_centres.colwise() - at)).transpose();
    }
    Eigen::Index used() const { return m_centres.cols(); }

 private:
    Eigen::ArrayXd distances(const Eigen::Vector3d& at) const {
        return ((m_centres.colwise() - at).colwise().squaredNorm().transpose().array() + m_soft2).sqrt();
    }
    Eigen::VectorXd kernel(const Places& places, const Eigen::Vector3d& centre) const {
        const Eigen::ArrayXd r2 =
            (places.colwise() - centre).colwise().squaredNorm().transpose().array() + m_soft2;
        return r2 * r2.sqrt();
    }
    Eigen::TriangularView<const Matrix, Eigen::Lower> factor(Eigen::Index count) {
        m_factor.resize(count, count);
        for (Eigen::Index i = 0; i < count; ++i) m_factor.row(i) = m_columns.row(m_chosen[i]).head(count);
        return std::as_const(m_factor).triangularView<Eigen::Lower>();
    }

    /// Up to four places, each the farthest from the point, line or plane through those before.
    void chooseAnchors() {
        const Places fromMiddle = m_rest.colwise() - m_rest.rowwise().mean();
        Eigen::Index next = firstOfLargest(fromMiddle.colwise().squaredNorm());
        m_anchors = {next};
        m_origin = m_rest.col(next);
        Places beyond = m_rest.colwise() - m_origin;
        const double size = std::sqrt(beyond.colwise().squaredNorm().maxCoeff());
        constexpr double kFlat = 1e-6;
        while (m_anchors.size() < 4) {
            next = firstOfLargest(beyond.colwise().squaredNorm());
            const double far = beyond.col(next).norm();
            if (!(far > kFlat * size)) break;
            const Eigen::Vector3d along = beyond.col(next).normalized();
            beyond -= along * (along.transpose() * beyond);
            m_anchors.push_back(next);
        }
        const auto sides = static_cast<Eigen::Index>(m_anchors.size()) - 1;
        Matrix edges(3, sides);
        for (Eigen::Index i = 0; i < sides; ++i) edges.col(i) = m_rest.col(m_anchors[i + 1]) - m_origin;
        m_toShares =
            sides > 0 ? Matrix(edges.completeOrthogonalDecomposition().pseudoInverse()) : Matrix(0, 3);
    }
    /// Places as sums of the anchors.
    Matrix sharesOf(const Places& places) const {
        Matrix shares(m_anchors.size(), places.cols());
        shares.bottomRows(m_toShares.rows()) = m_toShares * (places.colwise() - m_origin);
        shares.row(0) = 1 - shares.bottomRows(m_toShares.rows()).colwise().sum().array();
        return shares;
    }

    /// On a grid many are equal, and no rounding may decide between them.
    static Eigen::Index firstOfLargest(const Eigen::VectorXd& numbers) {
        constexpr double kEqual = 1 - 1e-6;
        const double least = kEqual * numbers.maxCoeff();
        Eigen::Index i = 0;
        while (numbers[i] < least) ++i;
        return i;
    }

    /// As the one after the first `count`. False where these say all there is about it.
    bool takeUp(Eigen::Index place, Eigen::Index count) {
        if (count < std::ssize(m_chosen)) {
            if (m_chosen[count] == place) return true;
            m_chosen.resize(count);
            m_power = m_fullPower - m_columns.leftCols(count).rowwise().squaredNorm();
        }
        constexpr double kLeastPower = 1e-10;
        if (!(m_power[place] > kLeastPower * m_fullPower.maxCoeff())) return false;
        if (count == m_columns.cols()) m_columns.conservativeResize(Eigen::NoChange, 2 * count);
        Eigen::VectorXd column = kernel(m_rest, m_rest.col(place));
        column.noalias() -= m_fromAnchors.transpose() * m_shares.col(place);
        column.noalias() +=
            m_shares.transpose() * (m_betweenAnchors * m_shares.col(place) - m_fromAnchors.col(place));
        if (count > 0)
            column.noalias() -= m_columns.leftCols(count) * m_columns.row(place).head(count).transpose();
        column /= std::sqrt(m_power[place]);
        for (const Eigen::Index met : m_chosen) column[met] = 0;
        m_columns.col(count) = column;
        m_power -= column.cwiseAbs2();
        m_chosen.push_back(place);
        return true;
    }

    /// Back from the factor's columns to plain kernels about the places taken up and the anchors.
    void setKernels(const Matrix& steps) {
        const Eigen::Index count = steps.rows(), anchors = static_cast<Eigen::Index>(m_anchors.size());
        factor(count);
        const Matrix weights = m_factor.triangularView<Eigen::Lower>().transpose().solve(steps);
        m_centres.resize(3, count + anchors), m_weights.resize(3, count + anchors);
        Matrix affine = m_atAnchors, onAnchors = Matrix::Zero(anchors, 3);
        for (Eigen::Index i = 0; i < count; ++i) {
            const auto shares = m_shares.col(m_chosen[i]);
            m_centres.col(i) = m_rest.col(m_chosen[i]), m_weights.col(i) = weights.row(i).transpose();
            onAnchors -= shares * weights.row(i);
            affine += (m_betweenAnchors * shares - m_fromAnchors.col(m_chosen[i])) * weights.row(i);
        }
        for (Eigen::Index i = 0; i < anchors; ++i)
            m_centres.col(count + i) = m_rest.col(m_anchors[i]),
                                  m_weights.col(count + i) = onAnchors.row(i).transpose();
        m_shift = affine.row(0).transpose();
        m_affine.setZero();
        for (Eigen::Index i = 1; i < anchors; ++i)
            m_affine += (affine.row(i) - affine.row(0)).transpose() * m_toShares.row(i - 1);
    }

    static constexpr double kMostWork = 5e9;  ///< some seconds
    const Places& m_rest;
    const MirroredPlaces m_mirrored;
    const double m_soft2, m_tolerance;
    std::vector<Eigen::Index> m_anchors, m_chosen;
    Eigen::Vector3d m_origin;
    Matrix m_toShares;                                 ///< from the first anchor to a place
    Matrix m_shares, m_fromAnchors, m_betweenAnchors;  ///< of all places
    Eigen::VectorXd m_fullPower, m_power;  ///< what the kernel of a place has, and has beyond those taken up
    Matrix m_columns, m_factor;

    Eigen::Matrix3d m_turn, m_affine;
    Eigen::Vector3d m_shift;
    Matrix m_atAnchors;
    Places m_centres, m_weights;
};

/// Where space comes to rest around a box of places.
class RestingShells {
 public:
    explicit RestingShells(const Places& places)
        : m_low(places.rowwise().minCoeff()),
          m_high(places.rowwise().maxCoeff()),
          m_size((m_high - m_low).norm()) {}

    /// The places, and behind them those on the shells: to all sides, edges and corners of the box.
    Places withHeld(const Places& places) const {
        constexpr int kOnShell = 26;
        Places all(3, places.cols() + 2 * kOnShell);
        all.leftCols(places.cols()) = places;
        Eigen::Index next = places.cols();
        for (const double shell : {kFirst, kSecond})
            for (int x = -1; x <= 1; ++x)
                for (int y = -1; y <= 1; ++y)
                    for (int z = -1; z <= 1; ++z) {
                        const Eigen::Vector3d side(x, y, z);
                        if (x == 0 && y == 0 && z == 0) continue;
                        all.col(next++) = (m_low + m_high) / 2 + side.cwiseProduct(m_high - m_low) / 2 +
                                          side.normalized() * shell * m_size;
                    }
        return all;
    }
    /// How much space there does of what sums say: all of it up to the first shell, nothing from the second one on.
    double shareOfSums(const Eigen::Vector3d& at) const { return fade(at, kFirst, kSecond); }
    /// The same of how all places move as one
    double shareOfWhole(const Eigen::Vector3d& at) const { return fade(at, 0, kBetween); }

 private:
    static constexpr double kFirst = 1, kBetween = 1.3, kSecond = 2;  // in sizes of the box
    double fade(const Eigen::Vector3d& at, double from, double to) const {
        const double away = (m_low - at).cwiseMax(at - m_high).cwiseMax(0).norm();
        const double x = std::clamp((away / m_size - from) / (to - from), 0.0, 1.0);
        return 1 - x * x * x * x * (35 - x * (84 - x * (70 - x * 20)));
    }
    Eigen::Vector3d m_low, m_high;
    double m_size;
};

}  // namespace

struct Drivers::Data {
    Data(const std::vector<Point>& places, double tolerance, FarAway farAway)
        : rest(matrixOf(places)), given(rest.cols()), tolerance(tolerance) {
        if (places.empty()) return;
        size = (rest.rowwise().maxCoeff() - rest.rowwise().minCoeff()).maxCoeff();
        // One place has no size: all there is moves with it.
        if (farAway == FarAway::GoesOn || !(size > 0)) return;
        shells.emplace(rest);
        rest = shells->withHeld(rest);
    }

    /// As a share of the size: below a third of the length over which such goals change as much as they do anywhere.
    void chooseSoftness(const Places& goals) {
        constexpr Eigen::Index kCompared = 600;
        constexpr double kMost = 0.1, kLeast = 1e-3, kOfLength = 0.35;
        const Places moves = (goals - rest).leftCols(given);
        const Eigen::Index step = given / kCompared + 1;
        double steepest = 0;
        for (Eigen::Index i = 0; i < given; i += step)
            for (Eigen::Index j = 0; j < i; j += step) {
                const double away = (rest.col(i) - rest.col(j)).norm();
                if (away > 0) steepest = std::max(steepest, (moves.col(i) - moves.col(j)).norm() / away);
            }
        const double length = kOfLength * std::sqrt(moves.colwise().squaredNorm().maxCoeff());
        // In few steps: sums serve all goals of the same one.
        double chosen = kMost;
        while (chosen > kLeast && chosen * size * steepest > length) chosen /= 2;
        if (chosen != softness) sums.clear();
        softness = chosen;
    }
    /// Sums are made when goals first ask for them.
    KernelSum& sum(size_t i) {
        if (i == sums.size()) {
            constexpr double kOfFirst[] = {1, 0.2, 0};
            sums.push_back(std::make_unique<KernelSum>(rest, kOfFirst[i] * softness * size, tolerance));
        }
        return *sums[i];
    }
    Eigen::Vector3d moved(const Eigen::Vector3d& at) const {
        Eigen::Vector3d result = at;
        const double share = shells ? shells->shareOfSums(at) : 1;
        for (size_t i = 0; i < inUse && share > 0; ++i) sums[i]->move(at, result);
        if (!shells) return result;
        return at + (result - at) * share + (slopeOfWhole * at + shiftOfWhole) * shells->shareOfWhole(at);
    }
    /// Answers what the goals are beyond that.
    Places moveAsOne(const Places& goals) {
        const Places from = rest.leftCols(given), to = goals.leftCols(given);
        const Eigen::Matrix3d turn = nearestTurn(from, to);
        const Eigen::Vector3d shift = to.rowwise().mean() - turn * from.rowwise().mean();
        const double off = ((turn * from).colwise() + shift - to).colwise().norm().maxCoeff(),
                     far = (to - from).colwise().norm().maxCoeff();
        // The less they do so, the less space does: it is as calm a moment later.
        constexpr double kLoose = 0.005;
        const double share = off < kLoose * far ? 1 - off / (kLoose * far) : 0;
        slopeOfWhole = share * (turn - Eigen::Matrix3d::Identity()), shiftOfWhole = share * shift;
        Places beyond = goals - rest;
        beyond.leftCols(given) -= (slopeOfWhole * from).colwise() + shiftOfWhole;
        return beyond;
    }

    Places rest;  ///< with those on the shells
    std::optional<RestingShells> shells;
    Eigen::Matrix3d slopeOfWhole = Eigen::Matrix3d::Zero();  ///< of the move of all places as one
    Eigen::Vector3d shiftOfWhole = Eigen::Vector3d::Zero();
    Eigen::Index given = 0;  ///< places without them, and their size
    double size = 0;
    const double tolerance;
    double softness = 0;
    std::vector<std::unique_ptr<KernelSum>> sums;
    size_t inUse = 0;
};

Drivers::Drivers(const std::vector<Point>& rest, double tolerance, FarAway farAway)
    : m_data(std::make_unique<Data>(rest, tolerance, farAway)) {}
Drivers::~Drivers() = default;
Drivers::Drivers(Drivers&&) noexcept = default;
Drivers& Drivers::operator=(Drivers&&) noexcept = default;

bool Drivers::setGoals(std::span<const Point> goals) {
    Data& data = *m_data;
    data.inUse = 0;
    if (goals.empty() || static_cast<Eigen::Index>(goals.size()) != data.given) return false;
    Places to = data.rest;  // what is held stays
    to.leftCols(data.given) = matrixOf(goals);
    if (!to.allFinite() || !data.rest.allFinite()) return false;
    data.chooseSoftness(to);
    constexpr double kNearly = 1.01;
    Places missing = data.shells ? data.moveAsOne(to) : Places(to - data.rest);
    while (data.inUse < 3) {
        KernelSum& sum = data.sum(data.inUse++);
        sum.follow(missing);
        qxUtil::parallelFor(missing.cols(), 1024, [&](size_t begin, size_t end) {
            for (auto i = static_cast<Eigen::Index>(begin); i < static_cast<Eigen::Index>(end); ++i) {
                const Eigen::Vector3d at = data.rest.col(i);
                Eigen::Vector3d moved = at;
                sum.move(at, moved);
                missing.col(i) -= moved - at;
            }
        });
        if (std::sqrt(missing.colwise().squaredNorm().maxCoeff()) <= kNearly * data.tolerance) return true;
    }
    return false;
}

void Drivers::move(std::span<Point> points) const {
    for (Point& point : points) {
        const Eigen::Vector3d moved = m_data->moved(Eigen::Map<const Eigen::Vector3d>(point.data()));
        point.set(moved.data());
    }
}

double Drivers::strainAt(const Point& point) const {
    const Eigen::Vector3d at(point.data());
    Eigen::Matrix3d slope = Eigen::Matrix3d::Identity() + m_data->slopeOfWhole;
    for (size_t i = 0; i < m_data->inUse; ++i) m_data->sums[i]->addSlope(at, slope);
    return (Eigen::JacobiSVD<Eigen::Matrix3d>(slope).singularValues().array() - 1).abs().maxCoeff();
}

int Drivers::used() const {
    Eigen::Index count = 0;
    for (size_t i = 0; i < m_data->inUse; ++i) count += m_data->sums[i]->used();
    return static_cast<int>(count);
}

qxLinear::AffineMatrix nearestRigid(std::span<const Point> rest, std::span<const Point> goals) {
    qxLinear::AffineMatrix result;
    if (rest.empty() || rest.size() != goals.size()) return result;
    const Places from = matrixOf(rest), to = matrixOf(goals);
    if (!from.allFinite() || !to.allFinite()) return result;
    const Eigen::Matrix3d turn = nearestTurn(from, to);
    const Eigen::Vector3d shift = to.rowwise().mean() - turn * from.rowwise().mean();
    // Points are rows here.
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) result[i][j] = turn(j, i);
        result[3][i] = shift[i];
    }
    return result;
}

}  // namespace qxWarp
