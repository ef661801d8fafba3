#include "shapes/joints/joint_solver.h"

#include <Eigen/SparseCore>
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <map>
#include <numeric>
#include <optional>
#include <unsupported/Eigen/KroneckerProduct>

#include "nurbs/build.h"
#include "shapes/joints/calm_inside.h"
#include "shapes/joints/edge_rows.h"
#include "shapes/joints/point_equations.h"

using Eigen::Matrix3d;
using Eigen::Matrix3Xd;
using Eigen::MatrixXd;
using Eigen::Vector3d;
using Eigen::VectorXd;
using Sparse = Eigen::SparseMatrix<double>;

namespace {

constexpr double kFirm = 1e3;  ///< what corners weigh, since other joints end there

int rowsOf(JointOrder order) {
    return static_cast<int>(order);
}

/// Rows of a ring that meet behind its seam are one, and have numbers near each other.
struct RingNumbers {
    int count = 0;
    bool isRing = false;

    RingNumbers(const zq_surface::Direction& d, bool mayClose) {
        const bool repeats = d.form == ZQ_FORM_PERIODIC;
        isRing = repeats || (mayClose && d.form == ZQ_FORM_CLOSED);
        count = repeats ? d.spans : isRing ? d.cvCount() - 1 : d.cvCount();
    }
    int at(int i) const {
        if (!isRing) return i;
        i %= count;
        return 2 * i < count ? 2 * i : 2 * (count - 1 - i) + 1;
    }
};

void movePoint(zq_surface& surface, int point, const Vector3d& by) {
    double* cv = &surface.cvs[static_cast<size_t>(point) * surface.stride()];
    Eigen::Map<Vector3d>(cv) += by * surface.weightOf(cv);
}

}  // namespace

void fitEdge(zq_surface& surface, const JointTask& task, bool evenly, int lastRow, double enough) {
    constexpr int kParts = 128, kPasses = 7, kMostPasses = 20;
    constexpr double kFast = 0.3;
    const EdgeRows rows(surface, task.edge);
    const zq_surface::Direction& along = rows.along();
    const int n = along.degree + 1;
    const RingNumbers ring(along, true);
    // What lies along the joint counts so much less. Many spans that slide freely would jostle.
    const double slide = std::min(1e-3 * along.spans, 0.03);

    std::vector<double> ways{0};  // along the joint
    const auto placeAt = [&](double share) {
        const auto ground = task.joint.at(share, JointOrder::Position);
        return ground ? ground->place : qxLinear::Point();
    };
    for (int k = 1; k <= kParts && evenly; ++k)
        ways.push_back(ways.back() + distance(placeAt(double(k) / kParts), placeAt((k - 1.) / kParts)));
    const auto given = [&](double share) {
        if (!evenly || !(ways.back() > 0)) return share;
        const double way = share * ways.back();
        const int k = std::clamp<int>(std::ranges::upper_bound(ways, way) - ways.begin(), 1, kParts);
        return (k - 1 + (way - ways[k - 1]) / (ways[k] - ways[k - 1])) / kParts;
    };

    const double* direction = task.manner.direction;
    const Matrix3d free =
        direction ? Matrix3d(Vector3d(direction).normalized() * Vector3d(direction).normalized().transpose())
                  : Matrix3d(Matrix3d::Identity());
    double last = HUGE_VAL;
    bool comesNearer = true;
    for (int pass = 0; pass < kPasses || (comesNearer && pass < kMostPasses); ++pass) {
        const bool slips = pass > 1 && !direction;  // the second pass looks how near the first one came
        const auto meet = [&](const Vector3d& place, double share) {
            return slips || direction ? nearestShare(task, place, share) : given(share);
        };
        const std::vector<EdgePlace> places = rows.places(task.joint, JointOrder::Position, 3 * n, meet);
        if (places.empty()) return;
        double off = 0;
        PointEquations equations(ring.count, ring.isRing ? 2 * n : n - 1);
        for (const EdgePlace& p : places) {
            const Vector3d miss = free * (p.across[0] - Vector3d(p.ground.place.data()));
            off = std::max(off, miss.norm());
            const Vector3d T = p.along.normalized();
            Matrix3d weights = (p.isCorner ? kFirm : 1) * Matrix3d::Identity();
            if (slips && !p.isCorner) weights -= (1 - slide) * T * T.transpose();
            std::vector<int> points(n);
            for (int i = 0; i < n; ++i) points[i] = ring.at(p.span + i);
            equations.add(points, Eigen::kroneckerProduct(rows.basis(p.span, p.t, 0), weights),
                          weights * miss);
        }
        if (off <= enough) return;
        comesNearer = off < kFast * last, last = off;
        if (pass == 1) continue;
        const Matrix3Xd moves = equations.solve();
        if (!moves.allFinite()) return;
        for (int row = 0; row <= lastRow; ++row)
            for (int i = 0; i < along.cvCount(); ++i)
                movePoint(surface, rows.point(row, i), free * moves.col(ring.at(i)));
        zq_boxdel(&surface);
        if (pass > 1 && !(moves.cwiseAbs().maxCoeff() > enough)) return;
    }
}

namespace {

std::array<double, 4> byOrder(const JointDeviation& d) {
    return {d.gap, d.angle, d.curvature, d.change};
}

/// What derivatives across the edge should be where the ground leaves them free.
struct Ways {
    Vector3d want[4];
    double weight = 0;
};

/// Arcs and lines meet in full knots as well, and nothing turns there.
bool turnsAt(const Joint& joint, double share) {
    constexpr double kStep = 1e-6, kSmooth = 0.01;
    const auto before = joint.at(std::max(0., share - kStep), JointOrder::Tangent),
               behind = joint.at(std::min(1., share + kStep), JointOrder::Tangent);
    return before && behind && (behind->normal - before->normal).length() > kSmooth;
}

/// Where the ground's bend leaps, it does so in all directions but that of one line: only a surface that runs on along this line can
/// follow easily. Its tangents across the edge lean over to it, less and less towards the next such line and the corners.
class Leaning {
 public:
    Leaning(const JointTask& task, const std::vector<EdgePlace>& places) {
        if (task.order < JointOrder::Curvature || task.manner.leans) return;
        for (const Crossing& crossing : task.joint.breaks) {
            if (crossing.smooth >= rowsOf(task.order) || !(crossing.line.length2() > 0) ||
                turnsAt(task.joint, crossing.share))  // tangent planes settle that
                continue;
            const auto place = std::ranges::lower_bound(places, crossing.share, {}, &EdgePlace::share);
            if (place == places.end()) continue;
            const Vector3d& first = place->across[1];
            const Vector3d line = std::copysign(1, dot(qxLinear::Vector(first.data()), crossing.line)) *
                                  Vector3d(crossing.line.data());
            const double angle = std::atan2(place->normal().dot(first.cross(line)), first.dot(line));
            if (std::abs(angle) < 1) m_angles.insert({crossing.share, angle});
        }
        if (!m_angles.empty()) m_angles.insert({{0, 0}, {1, 0}});
    }
    double at(double share) const {
        const auto next = m_angles.upper_bound(share);
        if (next == m_angles.begin() || next == m_angles.end()) return 0;
        const auto last = std::prev(next);
        return std::lerp(last->second, next->second, (share - last->first) / (next->first - last->first));
    }

 private:
    std::map<double, double> m_angles;  ///< by share of the joint
};

/// Lengths and leanings are the user's: derivatives turn into the tangent plane like a door on its hinge, to the side where the ground
/// ends, or else where most of the surface lies.
std::vector<Ways> keepWays(const std::vector<EdgePlace>& places, const JointTask& task) {
    constexpr double kShare = 0.05;  ///< of a tangent's length, as much as a tolerance
    const JointManner& manner = task.manner;
    double side = 0;
    for (const EdgePlace& p : places)
        side += (task.edge.atEnd ? -kFirm : kFirm) * p.aside().dot(Vector3d(p.ground.beyond.data())) +
                p.aside().dot(p.across[1].normalized());
    side = std::copysign(1, side);
    const Leaning leaning(task, places);
    const double startLength = places.front().across[1].norm(), endLength = places.back().across[1].norm();
    std::vector<Ways> ways;
    for (const EdgePlace& p : places) {
        Ways& way = ways.emplace_back();
        std::copy_n(p.across, 4, way.want);
        way.weight = (p.isCorner ? kFirm : 1) / (kShare * p.across[1].norm());
        if (manner.direction || manner.followsNormals) {
            // Which settles how far they go: this only keeps them where no way along it leads there.
            way.weight = kShare / p.across[1].norm();
            continue;
        }
        const double share = (p.t - places.front().t) / (places.back().t - places.front().t);
        const double length =
            manner.evenLengths ? std::lerp(startLength, endLength, share) : p.across[1].norm();
        const Vector3d T = p.along.normalized(), hinge = T * T.dot(p.across[1]);
        Vector3d& first = way.want[1];
        first = hinge + (p.across[1] - hinge).norm() * side * p.aside();
        first = Eigen::AngleAxisd(leaning.at(p.share), p.normal()) * first.normalized() * length;
        if (manner.leans) {
            const double lean = std::lerp(manner.leans[0], manner.leans[1], share);
            first = Eigen::AngleAxisd(lean, p.normal()) * p.aside() * (side * length);
        }
    }
    return ways;
}

/// Of the ground beside a column of control points.
Vector3d normalBeside(const std::vector<EdgePlace>& places, const zq_surface::Direction& along, int column) {
    const auto knots = along.knots.begin() + column;
    const double t = std::accumulate(knots, knots + along.degree, 0.) / along.degree;
    const auto next = std::ranges::lower_bound(places, t, {}, &EdgePlace::t);
    return (next == places.end() ? places.back() : *next).normal();
}

/// The squared derivatives of this order along one direction, as its points tell them, as a form for these.
MatrixXd bendForm(const zq_surface::Direction& d, int order) {
    const double length = d.end() - d.start();
    const auto width = [&](int i, int k) {
        const int last = std::min(i + d.degree, d.knotCount() - 1), first = std::max(i + k - 1, 0);
        return (d.knots[last] - d.knots[first]) / length;
    };
    MatrixXd all = MatrixXd::Identity(d.cvCount(), d.cvCount());
    for (int k = 1; k <= order; ++k)
        for (int i = 0; i + k < d.cvCount(); ++i) {
            const double w = width(i, k);
            all.row(i) = (all.row(i + 1) - all.row(i)) * (w > 0 ? (d.degree - k + 1) / w : 0);
        }
    for (int i = 0; i < d.cvCount(); ++i) {
        const bool isThere = i + order < d.cvCount();
        all.row(i) *= isThere ? std::sqrt(width(i, order) / std::max(1, d.degree - order + 1)) : 0;
    }
    // What a very short span asks would leave only rounding of what the others do.
    constexpr double kMost = 1e5;
    const Eigen::ArrayXd sizes = all.rowwise().norm();
    const double most = kMost * (sizes > 0).select(sizes, std::numeric_limits<double>::infinity()).minCoeff();
    for (int i = 0; i < d.cvCount(); ++i)
        if (sizes[i] > most) all.row(i) *= most / sizes[i];
    return all.transpose() * all;
}

/// How much moves of a net change its bend: their squared third derivatives.
Sparse bendsOf(const zq_surface& s) {
    const int count = s.u.cvCount() * s.v.cvCount();
    Sparse all(count, count);
    all.setIdentity();  // so that nothing slides away
    for (int k = 0; k < 4; ++k)
        all += (k % 3 ? 3 : 1) * Sparse(Eigen::kroneckerProduct(Sparse(bendForm(s.v, k).sparseView()),
                                                                Sparse(bendForm(s.u, 3 - k).sparseView())));
    return all;
}

/// One span of a joint, and the control points that it has to do with.
struct JointSpan {
    const JointTask* task;
    std::vector<int> points, numbers;
    std::vector<EdgePlace> places;
    std::vector<Ways> ways;       ///< where only rows move
    std::vector<MatrixXd> bases;  ///< how derivatives at the places come from the points
};

/// The control points of a surface, of which some move until the joints' conditions hold.
class Net {
 public:
    Net(zq_surface& surface, const SolverTask& task);
    double solve();

 private:
    struct Off {
        double worst = 0, sum = 0;
        void operator+=(const Off& b) { worst = std::max(worst, b.worst), sum += b.sum; }
    };
    bool isWhole() const { return m_task.before; }
    void numberPoints();
    void addJoint(const JointTask& joint);
    Matrix3Xd pointsOf(const zq_surface& surface) const;
    Off ask(JointSpan& span, PointEquations& equations) const;
    Off askForPlane(int row, PointEquations& equations) const;
    Off askToStay(PointEquations& equations) const;
    void keepToDirections(MatrixXd& changes, const std::vector<int>& points) const;
    void step(PointEquations& equations, double calm);
    double workOfStep() const;
    double size() const;

    zq_surface& m_surface;
    const SolverTask& m_task;
    const int m_columns, m_rows;
    std::vector<int> m_numbers;  ///< of each control point among those that move, or -1
    int m_moving = 0, m_reach = 0;
    int m_asked = 0;                       ///< so many of them the joints ask about: they come first
    std::map<int, Vector3d> m_directions;  ///< that some points keep to
    std::map<int, Vector3d> m_held;        ///< those that stay, with the normals along which they may move
    std::vector<JointSpan> m_spans;
    Sparse m_movers;  ///< for each control point, a 1 at its number
    Sparse m_bends;   ///< how control points pull at those that move
    std::optional<CalmInside> m_inside;
    Matrix3Xd m_start, m_points;
};

Net::Net(zq_surface& surface, const SolverTask& task)
    : m_surface(surface), m_task(task), m_columns(surface.u.cvCount()), m_rows(surface.v.cvCount()) {
    numberPoints();
    m_points = pointsOf(surface);
    m_start = isWhole() ? pointsOf(*task.before) : m_points;
    if (isWhole()) {
        std::vector<Eigen::Triplet<double>> movers;
        for (int point = 0; point < m_columns * m_rows; ++point)
            if (m_numbers[point] >= 0) movers.emplace_back(point, m_numbers[point], 1);
        m_movers.resize(m_columns * m_rows, m_moving);
        m_movers.setFromTriplets(movers.begin(), movers.end());
        m_bends = bendsOf(surface) * m_movers;
        m_inside.emplace(Sparse(m_movers.transpose() * m_bends), m_asked);
        const bool isEachWithEach = task.planarRows || m_asked < m_moving;
        if (isEachWithEach) m_reach = m_asked;
        for (int a = 0; a < m_asked && !isEachWithEach; ++a)
            if (const Sparse::InnerIterator first(m_inside->form(), a); first)
                m_reach = std::max(m_reach, a - static_cast<int>(first.row()));
    }
    for (const JointTask& joint : task.tasks)
        if (joint.order > JointOrder::Position) addJoint(joint);
}

/// Along the shorter side first, so that neighbours have near numbers. Those that joints ask about come before the others.
void Net::numberPoints() {
    bool isAcross[2] = {isWhole(), isWhole()};
    for (const JointTask& task : m_task.tasks) isAcross[task.edge.constantV] = true;
    const RingNumbers u(m_surface.u, !isAcross[0]), v(m_surface.v, !isAcross[1]);
    enum { Stays, Follows, IsAsked };  // points that are one do what most is asked of
    const auto kindOf = [&](int point) {
        bool isAsked = m_task.planarRows;
        for (const JointTask& task : m_task.tasks) {
            const int row = EdgeRows(m_surface, task.edge).rowOf(point);
            if (row == 0) return Stays;
            isAsked |= row <= rowsOf(task.order);
        }
        return isAsked ? IsAsked : isWhole() ? Follows : Stays;
    };
    const bool rowsFirst = m_columns >= m_rows;
    std::vector<int> kinds(static_cast<size_t>(u.count) * v.count, Stays);
    std::vector<int> places(static_cast<size_t>(m_columns) * m_rows);
    for (size_t point = 0; point < places.size(); ++point) {
        const int i = u.at(static_cast<int>(point) % m_columns),
                  j = v.at(static_cast<int>(point) / m_columns);
        places[point] = rowsFirst ? i * v.count + j : j * u.count + i;
        kinds[places[point]] = std::max<int>(kinds[places[point]], kindOf(static_cast<int>(point)));
    }
    // Each of those that are asked about has to do with all others of them then. On a long strip that is worse than with all neighbours.
    const double asked = static_cast<double>(std::ranges::count(kinds, IsAsked)),
                 all = asked + static_cast<double>(std::ranges::count(kinds, Follows)),
                 reach = rowsFirst ? m_rows * m_surface.u.degree : m_columns * m_surface.v.degree;
    constexpr double kSlower = 9;  // for each point: the latter aren't multiplied in blocks
    if (std::pow(asked, 3) > kSlower * all * reach * reach) std::ranges::replace(kinds, Follows, IsAsked);

    std::vector<int> numbers(kinds.size(), -1);
    for (const int kind : {IsAsked, Follows}) {
        for (size_t i = 0; i < kinds.size(); ++i)
            if (kinds[i] == kind) numbers[i] = m_moving++;
        if (kind == IsAsked) m_asked = m_moving;
    }
    m_numbers.resize(places.size());
    for (size_t point = 0; point < places.size(); ++point) m_numbers[point] = numbers[places[point]];
}

Matrix3Xd Net::pointsOf(const zq_surface& surface) const {
    Matrix3Xd points(3, m_columns * m_rows);
    for (int i = 0; i < points.cols(); ++i) {
        const double* cv = &surface.cvs[static_cast<size_t>(i) * surface.stride()];
        points.col(i) = Eigen::Map<const Vector3d>(cv) / surface.weightOf(cv);
    }
    return points;
}

void Net::addJoint(const JointTask& task) {
    const EdgeRows edge(m_surface, task.edge);
    const int n = edge.along().degree + 1, order = rowsOf(task.order);
    const auto places =
        edge.places(task.joint, task.order, isWhole() ? 3 * n : 2 * n + 2,
                    [&](const Vector3d& place, double share) { return nearestShare(task, place, share); });
    if (places.size() < 2) return;
    const std::vector<Ways> ways = isWhole() ? std::vector<Ways>() : keepWays(places, task);
    for (size_t i = 0; i < places.size(); ++i) {
        if (i == 0 || places[i].span != places[i - 1].span) {
            JointSpan& span = m_spans.emplace_back();
            span.task = &task;
            span.points = edge.points(places[i].span, order);
            for (const int point : span.points) span.numbers.push_back(m_numbers[point]);
            int first = std::numeric_limits<int>::max(), last = 0;
            for (const int number : span.numbers)
                if (number >= 0) first = std::min(first, number), last = std::max(last, number);
            m_reach = std::max(m_reach, last - std::min(first, last));
            for (int k = 0; k < std::ssize(span.points); ++k)
                if (task.manner.direction)
                    m_directions.insert({span.points[k], Vector3d(task.manner.direction).normalized()});
                else if (task.manner.followsNormals)
                    m_directions.insert(
                        {span.points[k], normalBeside(places, edge.along(), places[i].span + k % n)});
                else if (std::ranges::count(m_task.held, span.points[k]))
                    m_held.insert(
                        {span.points[k], normalBeside(places, edge.along(), places[i].span + k % n)});
        }
        m_spans.back().places.push_back(places[i]);
        m_spans.back().bases.push_back(edge.basis(places[i].span, places[i].t, order));
        if (!ways.empty()) m_spans.back().ways.push_back(ways[i]);
    }
}

void Net::keepToDirections(MatrixXd& changes, const std::vector<int>& points) const {
    if (m_directions.empty()) return;
    for (size_t k = 0; k < points.size(); ++k)
        if (const auto way = m_directions.find(points[k]); way != m_directions.end())
            changes.middleCols<3>(3 * k) =
                changes.middleCols<3>(3 * k) * way->second * way->second.transpose();
}

/// Adds what a span asks, in tolerances.
Net::Off Net::ask(JointSpan& span, PointEquations& equations) const {
    constexpr double kLean =
        0.01;  // where both can't be had, a tangent plane is worth more than a direction in it
    const JointTask& task = *span.task;
    const int order = rowsOf(task.order);
    const double* leans = isWhole() ? task.manner.leans : nullptr;
    const auto tolerances = byOrder(m_task.tolerances);
    const Matrix3Xd near = m_points(Eigen::all, span.points);
    const size_t perPlace = isWhole() ? order + (leans ? 1 : 0) : 3 * order;
    MatrixXd changes = MatrixXd::Zero(perPlace * span.places.size(), near.size());
    VectorXd off = VectorXd::Zero(changes.rows());
    int row = 0;
    for (size_t i = 0; i < span.places.size(); ++i) {
        EdgePlace& p = span.places[i];
        const MatrixXd& basis = span.bases[i];
        for (int k = 1; k <= order; ++k) p.across[k] = near * basis.row(k).transpose();
        const double width = p.width();
        if (!(width > 1e-9 * near.norm())) continue;  // the edge ends in a point
        const auto write = [&](int k, const Vector3d& by, double weight) {
            for (int v = 0; v < near.cols(); ++v)
                changes.block<1, 3>(row, 3 * v) += weight * basis(k, v) * by.transpose();
        };
        const auto doubt = byOrder(p.ground.doubt);
        for (int k = 1; k <= order; ++k) {
            const JointDemand demand = demandOf(p, k);
            const double weight =
                perHeight(p, k, p.ground.height.strongest()) / std::max(tolerances[k] + doubt[k], 1e-12);
            for (int j = 1; j <= k; ++j) write(j, demand.by[j], weight);
            off[row++] = weight * demand.off;
            if (isWhole()) continue;
            const Ways& way = span.ways[i];
            const double wish = way.weight / std::pow(3, k - 1);
            for (const Vector3d& free : {p.along.normalized().eval(), p.aside()}) {
                write(k, free, wish);
                off[row++] = wish * free.dot(p.across[k] - way.want[k]);
            }
        }
        if (!leans) continue;
        const double angle = std::lerp(leans[0], leans[1], p.share), weight = kLean / (width * tolerances[1]);
        const Vector3d upright = std::copysign(1, p.aside().dot(p.across[1])) * p.aside();
        const Vector3d off1 = std::cos(angle) * p.normal().cross(upright) - std::sin(angle) * upright;
        write(1, off1, weight);
        off[row++] = weight * off1.dot(p.across[1]);
    }
    keepToDirections(changes, span.points);
    equations.add(span.numbers, changes, off);
    return {off.lpNorm<Eigen::Infinity>(), off.squaredNorm()};
}

/// All vertices of a row should lie in the plane through its ends that comes nearest to them.
Net::Off Net::askForPlane(int row, PointEquations& equations) const {
    std::vector<int> numbers(m_columns);
    const Matrix3Xd points =
        m_points.middleCols(row * m_columns, m_columns).colwise() - m_points.col(row * m_columns);
    const Vector3d chord = points.rightCols<1>().normalized();
    const Matrix3d spread = points * points.transpose();
    const Vector3d normal =
        Eigen::SelfAdjointEigenSolver<Matrix3d>(spread + 10 * spread.trace() * chord * chord.transpose())
            .eigenvectors()
            .col(0);
    const double weight = 1e3 / (m_points.rowwise().maxCoeff() - m_points.rowwise().minCoeff()).norm();
    MatrixXd changes = MatrixXd::Zero(m_columns, 3 * m_columns);
    for (int i = 0; i < m_columns; ++i) {
        numbers[i] = m_numbers[row * m_columns + i];
        changes.block<1, 3>(i, 3 * i) = weight * normal.transpose();
    }
    const VectorXd off = weight * points.transpose() * normal;
    equations.add(numbers, changes, off);
    return {off.lpNorm<Eigen::Infinity>(), off.squaredNorm()};
}

Net::Off Net::askToStay(PointEquations& equations) const {
    Off all;
    for (const auto& [point, normal] : m_held) {
        const Matrix3d stays =
            (Matrix3d::Identity() - normal * normal.transpose()) / std::max(m_task.tolerances.gap, 1e-12);
        const VectorXd off = stays * (m_points.col(point) - m_start.col(point));
        equations.add({m_numbers[point]}, stays, off);
        all += {off.lpNorm<Eigen::Infinity>(), off.squaredNorm()};
    }
    return all;
}

void Net::step(PointEquations& equations, double calm) {
    const Matrix3Xd bends = isWhole() ? Matrix3Xd((m_points - m_start) * m_bends) : Matrix3Xd();
    if (isWhole()) {
        const Matrix3Xd pulls = calm * m_inside->pulls(bends);
        for (int a = 0; a < m_asked; ++a) {
            equations.addPull(a, -pulls.col(a));
            for (Sparse::InnerIterator e(m_inside->form(), a); e; ++e)
                equations.addForm(a, static_cast<int>(e.row()), calm * e.value());
        }
    }
    for (const auto& [point, way] : m_directions)
        if (m_numbers[point] >= 0) equations.holdAcross(m_numbers[point], way);
    Matrix3Xd moves = equations.solve();
    if (isWhole()) moves = m_inside->follow(bends, moves);
    for (int point = 0; point < m_points.cols() && moves.allFinite(); ++point)
        if (m_numbers[point] >= 0) m_points.col(point) += moves.col(m_numbers[point]);
}

/// About how many multiplications it takes.
double Net::workOfStep() const {
    const double all = 3. * m_asked, reach = 3. * m_reach;
    return m_reach + 1 < m_asked ? all * reach * reach : all * all * all / 6;
}

/// From one corner to the farthest point, where that is least: so it doesn't matter with which corner the surface begins.
double Net::size() const {
    double least = std::numeric_limits<double>::infinity();
    for (const int row : {0, m_rows - 1})
        for (const int column : {0, m_columns - 1}) {
            const Vector3d corner = m_points.col(row * m_columns + column);
            least = std::min(least, (m_points.colwise() - corner).colwise().norm().maxCoeff());
        }
    return least;
}

/// Ends as soon as the conditions hold or hardly come nearer: what they barely determine would drift away. After much work each step has
/// to pay.
double Net::solve() {
    if (m_moving == 0) return 0;
    constexpr double kEnough = 0.1, kProgress = 0.8, kGreatProgress = 0.1, kCalmer = 600, kFreer = 0.1;
    constexpr double kMuchFarther = 2, kMuchNearer = 0.1;
    constexpr int kPasses = 20, kMostInVain = 4;  // a calmer step still leads back to the start in the end
    const Matrix3Xd now = m_points;
    if (isWhole() && !m_start.isApprox(m_points, 1e-12)) {  // the inside follows its edges first
        PointEquations none(m_asked, m_reach);
        step(none, 1);
    }
    const auto wayTo = [&](const Matrix3Xd& points) { return (points - now).norm(); };
    Matrix3Xd best = m_points;
    double least = std::numeric_limits<double>::infinity();
    double calm = 1 / (size() * size());
    bool tooFar = false;
    int inVain = 0;
    double work = 0;
    for (int pass = 0; pass < kPasses; ++pass) {
        PointEquations equations(m_asked, m_reach);
        Off off;
        for (JointSpan& span : m_spans) off += ask(span, equations);
        for (int row = 1; row < m_rows - 1 && m_task.planarRows; ++row) off += askForPlane(row, equations);
        off += askToStay(equations);
        const bool isWorse = !(off.sum <= least), isLong = work > kMuchWork;
        if (isWorse && (tooFar || !isWhole() || isLong || ++inVain == kMostInVain)) break;
        if (isWorse) {
            m_points = best, calm *= kCalmer, tooFar = true;
            continue;
        }
        const double progress = isLong ? kGreatProgress : kProgress;
        // Where joints contradict each other, the inside would leave its place for a little more of what can't be had.
        const bool drifts = pass > 1 && isWhole() && off.worst >= kEnough && off.sum > kMuchNearer * least &&
                            wayTo(m_points) > kMuchFarther * wayTo(best);
        if (drifts) break;
        const bool isDone = off.worst < kEnough || (off.sum > progress * least && !tooFar);
        if (off.sum < least) inVain = 0;
        best = m_points, least = off.sum;
        if (isDone) break;
        step(equations, calm), work += workOfStep();
        calm *= tooFar ? 1 : kFreer, tooFar = false;
    }
    for (int point = 0; point < now.cols(); ++point)
        if (m_numbers[point] >= 0) movePoint(m_surface, point, best.col(point) - now.col(point));
    zq_boxdel(&m_surface);
    return work;
}

}  // namespace

double solveJoints(zq_surface& surface, const SolverTask& task) {
    return Net(surface, task).solve();
}

void calmRows(zq_surface& surface, SurfaceEdge edge, int first, int count) {
    const EdgeRows rows(surface, edge);
    const int all = rows.across().cvCount(), columns = rows.along().cvCount();
    count = std::min(count, all - 1 - first);
    if (count <= 0) return;
    MatrixXd form = bendForm(rows.across(), 2);
    if (edge.atEnd) form = form.reverse().eval();
    MatrixXd places(all, 3 * columns);
    for (int row = 0; row < all; ++row)
        for (int i = 0; i < columns; ++i) {
            const int point = rows.point(row, i);
            places.block<1, 3>(row, 3 * i) =
                Eigen::Map<const Vector3d>(&surface.cvs[static_cast<size_t>(point) * surface.stride()])
                    .transpose() /
                rows.weight(point);
        }
    const MatrixXd own = form.block(first, first, count, count);
    MatrixXd others = form.middleRows(first, count);
    others.middleCols(first, count).setZero();
    const MatrixXd calm = own.ldlt().solve(-others * places);
    if (!calm.allFinite()) return;
    for (int row = 0; row < count; ++row)
        for (int i = 0; i < columns; ++i)
            movePoint(surface, rows.point(first + row, i),
                      (calm.block<1, 3>(row, 3 * i) - places.block<1, 3>(first + row, 3 * i)).transpose());
    zq_boxdel(&surface);
}
