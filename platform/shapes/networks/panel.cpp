/*
 * Fits an evenly bending surface to places and normals by least squares, and carries places
 * between it and a flattened copy. Both constructors gather their equations in Told and hand them
 * to fit, whose results the other methods read. heightOf solves for the way down to the surface;
 * laidFlat and laidOn build on it and undo each other. OverPanel needs no fit: it works from the
 * two normals at the ends of a way, with placeOver and flattened as its pair.
 */
#include "shapes/networks/panel.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "shapes/networks/graph.h"

using Eigen::Vector3d;
using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {

/// On balls, cylinders and planes normals change evenly with the place. So the panel is p A p / 2 + b p + c = 0, and A p + b its normal. These are
/// the unknowns: xx, yy, zz, xy, yz and zx of A, then b, and c for each height over it.
struct Panel::Told {
    static constexpr int kOfNormal = 9;
    using NormalRows = Eigen::Matrix<double, 3, kOfNormal>;

    // The last `more` rows stay zero, for the callers to fill before fit. Each level has its own
    // column for c after the first nine.
    Told(const Vector& origin, std::initializer_list<std::span<const Point>> levels, Eigen::Index more)
        : middle(origin) {
        Eigen::Index count = 0;
        for (const auto& level : levels) {
            count += std::ssize(level);
            for (const Point& place : level) size = std::max(size, (Vector(place.data()) - middle).length());
        }
        rows = Eigen::MatrixXd::Zero(count + more, kOfNormal + std::ssize(levels));
        wanted = Eigen::VectorXd::Zero(count + more);
        Eigen::Index row = 0, number = kOfNormal;
        for (const auto& level : levels) {
            for (const Point& place : level) {
                const Vector3d p = seen(place);
                // This gives p A p + b p, so the six columns of A are halved afterwards.
                rows.row(row).head<kOfNormal>() = p.transpose() * normalRows(p);
                rows.row(row).head<6>() /= 2, rows(row++, number) = 1;
            }
            ++number;
        }
    }
    Vector3d seen(const Point& place) const {
        return Vector3d(((Vector(place.data()) - middle) / size).data());
    }
    static NormalRows normalRows(const Vector3d& p) {
        NormalRows its = NormalRows::Zero();
        its.leftCols<3>() = p.asDiagonal();
        its.middleCols<3>(3) << p[1], 0, p[2], p[0], p[2], 0, 0, p[1], p[0];
        its.rightCols<3>().setIdentity();
        return its;
    }
    /// The normal at a place, in the last rows.
    void addNormal(Eigen::Index fromLast, const Vector3d& place, const Vector& up) {
        const Eigen::Index row = rows.rows() - fromLast;
        rows.block<3, kOfNormal>(row, 0) = normalRows(place);
        wanted.segment<3>(row) = Vector3d(up.data());
    }

    Vector middle;
    double size = 0;
    Eigen::MatrixXd rows;
    Eigen::VectorXd wanted;
};

Panel::Panel(std::span<const Point> side, const std::array<Corner, 2>& corners) {
    Told told((Vector(corners[0].at.data()) + Vector(corners[1].at.data())) / 2, {side}, 6);
    told.addNormal(6, told.seen(corners[0].at), corners[0].up);
    told.addNormal(3, told.seen(corners[1].at), corners[1].up);
    fit(told);
}

Panel::Panel(std::span<const Point> below, std::span<const Point> above, const Vector& up) {
    Vector sum;
    for (const Point& place : below) sum += Vector(place.data());
    Told told(sum / double(below.size()), {below, above}, 1);
    // All places ask for 0, which a solution of zeros would meet. Asking for 1 from b along `up`
    // rules that out.
    told.rows.bottomRows<1>().segment<3>(6) = Vector3d(up.data()).transpose();
    told.wanted.tail<1>()[0] = 1;
    fit(told);
}

void Panel::fit(const Told& told) {
    constexpr double kHardly = 1e-4, kRather = 10;  // what is hardly told is as on a ball
    const Eigen::Index count = told.rows.cols();
    // The additional unknown adds 10 to xx, yy and zz alike. The solver takes the smallest
    // solution, and bends of 1 in all three cost about 0.01 in squares this way instead of 3, so
    // what the equations leave open tends to equal bends.
    Eigen::MatrixXd freely = Eigen::MatrixXd::Identity(count, count + 1);
    freely.topRightCorner<3, 1>().setConstant(kRather);
    Eigen::JacobiSVD<Eigen::MatrixXd> solver(told.rows * freely, Eigen::ComputeThinU | Eigen::ComputeThinV);
    solver.setThreshold(kHardly);
    const Eigen::VectorXd its = freely * solver.solve(told.wanted);
    m_middle = told.middle;
    // Places were seen in units of size, so A is divided by it to take plain offsets. No c is
    // kept: heights count from the surface through the middle.
    m_turns = {Vector(its[0], its[3], its[5]) / told.size, Vector(its[3], its[1], its[4]) / told.size,
               Vector(its[5], its[4], its[2]) / told.size};
    m_up = Vector(its[6], its[7], its[8]);
    m_off = (told.rows * its - told.wanted).lpNorm<Eigen::Infinity>();
}

/// By how much its normal changes on the way.
Vector Panel::turnAlong(const Vector& way) const {
    return way[0] * m_turns[0] + way[1] * m_turns[1] + way[2] * m_turns[2];
}

// This is the panel's own normal even after standing; acrossAt heeds m_upright.
Vector Panel::upAt(const Point& place) const {
    return unit(m_up + turnAlong(Vector(place.data()) - m_middle));
}

Panel Panel::standing(const Vector& upright) const {
    Panel its = *this;
    its.m_upright = unit(upright);
    return its;
}

Vector Panel::up() const {
    return m_upright ? *m_upright : unit(m_up);
}

Vector Panel::acrossAt(const Vector& foot) const {
    return m_upright ? *m_upright : unit(m_up + turnAlong(foot));
}

// Solves bend / 2 * h * h - slope * h + rise = 0, so that place - h * across meets the surface.
// With a positive slope this form also holds for bend 0. On a ball of radius 1 with the middle at
// its top, a place 1 above has rise 1.5, slope 2 and bend 1: 3 / (2 + 1) = 1.
double Panel::heightOf(const Vector& place, const Vector& across) const {
    const Vector turn = turnAlong(place);
    const double rise = dot(m_up + turn / 2, place), slope = dot(m_up + turn, across),
                 bend = dot(turnAlong(across), across);
    return 2 * rise / (slope + std::sqrt(slope * slope - 2 * bend * rise));
}

std::optional<Point> Panel::laidFlat(const Point& place) const {
    constexpr int kRounds = 8;  // on balls and cylinders the first one tells it
    const Vector off = Vector(place.data()) - m_middle;
    Vector foot = off;
    double height = 0;
    // The way down has to be square to the surface at its foot, which depends on the height in
    // turn, so both are found by repetition.
    for (int round = 0; round < kRounds; ++round) {
        const Vector across = acrossAt(foot);
        height = heightOf(off, across), foot = off - height * across;
    }
    if (!std::isfinite(height)) return std::nullopt;
    // The foot's own rise along up() gives way to the height, which flattens the ground below the
    // place.
    return Point(m_middle + foot + (height - dot(foot, up())) * up());
}

std::optional<Point> Panel::laidOn(const Point& place) const {
    const Vector off = Vector(place.data()) - m_middle, level = off - dot(off, up()) * up(),
                 foot = level - heightOf(level, up()) * up();
    if (!std::isfinite(foot.length2())) return std::nullopt;
    return Point(m_middle + foot + dot(off, up()) * acrossAt(foot));
}

// Both normals must be equally long and not opposite: then m_turn is square to m_up, and flattened
// can split a place by m_up.
OverPanel::OverPanel(const Upside& upside, const Vector& way)
    : m_upside(upside), m_up(upside.below + upside.above), m_turn(upside.above - upside.below) {
    m_up.normalize();
    m_height = dot(way, m_up), m_level = way - m_height * m_up;
}

Vector OverPanel::placeOver(const Vector& level, double height) const {
    return level + (groundAt(level) + height) * m_up + leanAt(level, height);
}

// Ground and lean depend on the level place that is sought, hence the rounds. In each the height
// comes first, as the lean needs it.
Vector OverPanel::flattened(const Vector& place) const {
    constexpr int kRounds = 8;
    const double rise = dot(place, m_up);
    const Vector aside = place - rise * m_up;
    double height = rise;
    Vector level = aside;
    for (int round = 0; round < kRounds; ++round)
        height = rise - groundAt(level), level = aside - leanAt(level, height);
    return level + height * m_up;
}

bool OverPanel::isBent() const {
    constexpr double kFlat = 1e-5;  // radians
    return m_turn.length() > kFlat;
}

// 0 where the way begins and 1 where it ends, not clamped beyond. A nearly upright way has too
// little level length to divide by.
double OverPanel::shareOf(const Vector& level) const {
    constexpr double kUpright = 1e-3;
    const double whole = m_level.length2();
    return whole > kUpright * kUpright * m_height * m_height ? dot(level, m_level) / whole : 0;
}

/// The panel's normal changes evenly on the way.
double OverPanel::groundAt(const Vector& level) const {
    // At share s on the way itself this is s * (1 - s) / 2 of dot(m_level, m_turn): nothing at
    // both ends, and 0.1 halfway if that product is 0.8.
    const double share = shareOf(level);
    return ((1 - 2 * share) * dot(level, m_turn) + share * share * dot(m_level, m_turn)) / 2;
}

/// It is the same whichever end the way begins at.
Vector OverPanel::leanAt(const Vector& level, double height) const {
    // The factor is -height / 2 at the beginning and (height - m_height) / 2 at the end, so both
    // ends of the way stay in place.
    return ((shareOf(level) - 0.5) * (height - m_height / 2) - m_height / 4) * m_turn;
}

}  // namespace curvenet
