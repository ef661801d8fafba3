// The gap between two surfaces over a square of parameters, or any other function of them, as the quadratic that comes
// nearest to it.
#pragma once
#include <array>

namespace nurbs {

/// Over s and t from -1 to 1.
struct GapModel {
    static constexpr int kSteps = 5;
    static constexpr double kPlaces[kSteps] = {-1, -0.5, 0, 0.5, 1};
    using Samples = std::array<std::array<double, kSteps>, kSteps>;

    /// `gaps[i][j]` is the gap at s = kPlaces[i], t = kPlaces[j].
    explicit GapModel(const Samples& gaps);

    double at(double s, double t) const {
        return constant + slope[0] * s + slope[1] * t + 0.5 * (bend[0] * s * s + bend[1] * t * t) +
               twist * s * t;
    }
    struct Range {
        double low, high;
    };
    Range range() const;
    /// Whether it grows in one direction all over, by more than an error over the whole square could hide.
    bool rises(double hidden) const;

    /// Where the gap changes least, as two directions across each other, and how fast it bends along them. The first
    /// one bends it most.
    struct Axes {
        double directions[2][2], bends[2];
    };
    Axes axes() const;

    double constant = 0, slope[2] = {}, bend[2] = {}, twist = 0;
    double error = 0;  ///< the most that any sample is off
    /// What a quadratic leaves out is mostly of fourth order, and so changes up to sixteen times as fast as it is large
    /// (Markov's inequality).
    static constexpr double kErrorRise = 16;
};

}  // namespace nurbs
