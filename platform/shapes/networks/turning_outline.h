// Outlines of a wall, passed by the way they run.
#pragma once
#include <array>
#include <vector>

#include "shapes/networks/graph.h"

namespace curvenet {

/// Sides that follow each other in a plane. They only turn to the left. Without any it is a point, in which two lines meet.
class TurningOutline {
 public:
    static constexpr double kSameWay = 1e-3;  ///< radians

    /// On a side, from 0 to 1.
    struct Place {
        int side = 0;
        double share = 0;
    };
    TurningOutline(const Graph& graph, std::vector<Side> sides, const qxLinear::Point& start,
                   const qxLinear::Vector& up);
    /// False where it turns to the right.
    bool isUsable() const { return m_isUsable; }
    bool isPoint() const { return m_sides.empty(); }
    const std::vector<Side>& sides() const { return m_sides; }
    /// Of length 1, and 0 for a point.
    qxLinear::Vector startWay() const;
    void turnBy(double angle);
    void addAngles(std::vector<double>& angles) const;
    /// The angles between which it turns at once from each of its sides to the next one.
    std::vector<std::array<double, 2>> corners() const;
    /// Where it runs as a corner does halfway round, as a share of the only side. On a flat part, or near an end that doesn't turn as far, the mean
    /// of all places beside the corner tells.
    double placeBeside(const std::array<double, 2>& corner) const;
    qxLinear::Point at(const Place& place) const;
    /// By the share of its side; 0 for a point. At a corner it counts what follows, or else what comes before.
    qxLinear::Vector slopeAt(const Place& place, nurbs::Side side) const;
    /// Where it begins to run that way, and up to where it does.
    Place before(double angle) const;
    Place behind(double angle) const;

 private:
    struct Piece {
        int side;
        double from, to;
        double first, last;  ///< the angles at which it runs
        bool isStraight() const { return last - first <= kSameWay; }
    };
    qxLinear::Vector wayAt(const Piece& its, double share) const;
    double angleBetween(const qxLinear::Vector& one, const qxLinear::Vector& other) const;
    bool add(int side, double from, double to);
    Place within(const Piece& its, double angle) const;
    double angleAt(const Piece& its, double share) const;

    std::vector<Side> m_sides;
    qxLinear::Point m_start;
    qxLinear::Vector m_up;
    std::vector<ZqOwned<zq_spline>> m_curves;
    std::vector<Piece> m_pieces;
    bool m_isUsable = false;
};

/// Of an outline, or a place of it.
struct Stretch {
    TurningOutline::Place from, to;
    bool isPlace;
};

/// Goes along a stretch as evenly as that turns between two angles, or else by its parameters. Those follow the turn smoothly: where a curve was
/// moved to cross others, its own way wavers.
class EvenTurn {
 public:
    EvenTurn(const TurningOutline& outline, const Stretch& its, double from, double to);
    qxLinear::Point at(double t) const;
    /// How it goes on there at its start, or at its end.
    qxLinear::Vector slope(bool atEnd) const;

 private:
    static constexpr int kSteps = 16;
    double slopeAt(int k) const;

    const TurningOutline& m_outline;
    int m_side;
    std::array<double, kSteps + 1> m_shares;
};

/// Goes along a stretch with given speeds at its ends.
class PacedPassage {
 public:
    PacedPassage(const TurningOutline& outline, const Stretch& its, const std::array<double, 2>& speeds);
    qxLinear::Point at(double t) const;
    qxLinear::Vector slope(bool atEnd) const { return m_slopes[atEnd] * wayAt(atEnd); }

 private:
    qxLinear::Vector wayAt(bool atEnd) const;

    const TurningOutline& m_outline;
    int m_side;
    std::array<double, 2> m_ends, m_slopes;
};

}  // namespace curvenet
