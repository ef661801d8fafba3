// Smooth rings above each other, passed by the way they run.
#pragma once
#include <optional>
#include <vector>

#include "shapes/networks/strands.h"

namespace curvenet {

/// How far a ring has turned at each place.
class Turning {
 public:
    /// `axis`: what it goes round, to the left. Angles are counted about `up`.
    Turning(const Strand& ring, const qxLinear::Vector& axis, const qxLinear::Vector& up);
    /// Whether it does so once.
    bool isRound() const;
    double at(double way) const;
    double wayTo(double turn) const;
    /// In which direction a crossing lies, as seen from its middle.
    double directionOf(size_t crossing) const { return m_directions[crossing]; }
    void turnBy(double angle);
    /// The same with lengths, which count so much beside the turn. Nothing where it would go back.
    std::optional<Turning> evened(double evenness) const;

 private:
    static constexpr int kSteps = 1000;

    double m_length;
    std::vector<double> m_turns, m_directions;
};

/// Places lie beside each other where all rings run the same way, as nearly as the lines between them let them.
class FacingRings {
 public:
    explicit FacingRings(const std::vector<Strand>& rings);
    /// Of each ring, the ways to its crossings and to places between them. None where rings don't go round one axis, or too unevenly.
    std::vector<std::vector<double>> ways(double evenness) const;

 private:
    const std::vector<Strand>& m_rings;
    std::vector<Turning> m_turnings;
};

}  // namespace curvenet
