// The edges of surfaces that hang together, and where they go when the surfaces are offset.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "nurbs/faces/trim_curve.h"
#include "shapes/offsets/offset_poles.h"

class FaceSide;
struct Foot;

/// A smooth part of a trim edge that is free all along, or runs beside one other.
struct EdgeStretch {
    enum Kind : char {
        Free,
        Smooth,
        Sharp,
        Pole,
        Spent,  ///< beside a round of which the offset has nothing left
    };

    int piece = -1;
    nurbs::TrimCurve curve;
    double from = 0, to = 1;
    Kind kind = Free;
    double apart = 0;  ///< of a smooth one: so far from each other both offsets come there
    int other = -1;    ///< the piece beside it
    nurbs::TrimCurve beside;
    double besideFrom = 0, besideTo = 1;
    bool isOverRound = false;  ///< that one lies on the other side of a spent round

    double length() const;  ///< about
};

/// All pieces at a distance. They have to stay as they are for as long.
class OffsetEdges {
 public:
    /// `isTurned`: which of them have their normals on the other side.
    OffsetEdges(std::span<const zq_surface* const> surfaces, std::span<const char> isTurned, double distance,
                double tolerance);
    ~OffsetEdges();
    OffsetEdges(OffsetEdges&&) noexcept;

    /// Where the stretch runs on the offset, by its shares, in the parameters of its surface. It goes on beyond both ends. Where two
    /// surfaces meet at an angle their offsets do so somewhere else.
    std::optional<std::array<double, 2>> at(const EdgeStretch& stretch, double share) const;
    /// The stretch is elsewhere than on its surface, as between surfaces at an angle and at poles that the offset has of its own.
    bool isMoved(const EdgeStretch& stretch) const;
    /// Out there, beyond the stretch, the surface's own bend would lead the offset round into the hollow below it. `out`: the way across
    /// the edge, in the parameters.
    bool curlsBeyond(const EdgeStretch& stretch, const std::array<double, 2>& out) const;
    /// The point is nearer to the stretch than the distance, above both sides of it or between them.
    bool isFilledBeside(const EdgeStretch& stretch, const qxLinear::Point& point, double slack) const;
    /// That of the offset, where the stretch leads round a tip and this one lies beyond. Null elsewhere.
    const OffsetPole* tipBeyond(const EdgeStretch& stretch) const;
    /// That the offset of a piece has of its own.
    std::span<const OffsetPole> polesOf(int piece) const { return m_poles[piece]; }
    /// Two places of one piece are nowhere else on the offset.
    bool areTogether(int piece, const std::array<double, 2>& a, const std::array<double, 2>& b) const;

 private:
    const OffsetPole* poleAt(const EdgeStretch& stretch) const;
    std::optional<std::array<double, 2>> mitre(const EdgeStretch& stretch, double share) const;
    /// Places on both sides of an edge whose offsets are to come together.
    struct Feet;
    struct Across;
    struct Corner;
    std::optional<Corner> cornerAt(const EdgeStretch& stretch, double t) const;
    bool comeTogether(const EdgeStretch& stretch, const Across& across, Feet& feet) const;
    double besideTips(const EdgeStretch& stretch, double share) const;
    qxLinear::Vector wayMeasured(const EdgeStretch& stretch, const qxLinear::Point& place,
                                 const qxLinear::Vector& along) const;
    bool go(int piece, std::array<double, 2>& uv, std::array<double, 2> by, Foot& foot) const;
    std::array<double, 2> onKnots(int piece, std::array<double, 2> uv) const;

    std::unique_ptr<const FaceSide> m_side;
    std::vector<std::vector<OffsetPole>> m_poles;  ///< by pieces
    const double m_distance, m_tolerance;
};

/// At these shares one stretch goes on as the other one does: there is no corner between them.
bool runsOn(const OffsetEdges& edges, const EdgeStretch& before, double s, const EdgeStretch& behind,
            double t);
/// The shares at which one stretch ends and the next one begins. None where they don't come together.
std::optional<std::pair<double, double>> cornerBetween(const OffsetEdges& edges, const EdgeStretch& before,
                                                       const EdgeStretch& behind);
