// How much each of several profiles counts between them: a cubic through all, so that no crease stays where one lies.
#pragma once
#include <vector>

#include "base/linear/points.h"

struct ProfileReach {
    bool closed = false;      ///< the last one runs on into the first
    bool goesBefore = false;  ///< the rail begins before the first profile, and stays like it there
    bool goesBehind = false;  ///< the same behind the last one
    double middle = 0.5;      ///< between two neighbours: the share of the way at which both count alike
    bool staysCubic = false;  ///< as on spans that can't follow anything else
};

class ProfileWeights {
 public:
    /// At ascending shares of the way.
    ProfileWeights(std::vector<double> places, const ProfileReach& reach);

    using Profiles = std::vector<std::vector<qxLinear::Vector>>;  ///< as many control points each
    /// Where the cubic through these profiles would swing far beyond them, as where unlike ones stand close together, it swings less.
    void calm(const Profiles& profiles);
    /// It does so still, as it has to stay.
    bool swings() const { return m_swings; }

    /// Writes one for each; their sum is 1.
    void at(double share, double* weights) const;

 private:
    /// Row by row: how the first and the second derivative at a place depend on each profile.
    struct Derivatives {
        std::vector<double> slopes, bends;
    };
    size_t count() const { return m_places.size(); }
    double lengthFrom(size_t place) const;
    void findSlopes();
    Derivatives calmDerivatives() const;
    double calmPart(const Derivatives& swing, const Profiles& profiles) const;
    void add(const Derivatives& ends, size_t from, double q, double* weights) const;

    const std::vector<double> m_places;
    const ProfileReach m_reach;
    Derivatives m_ends;
    bool m_swings = false;
};

/// A cubic from 0 to 1 that never turns back, and is 1/2 at the ratio: any from 0.17 to 0.83.
double MO_ratio_blend(double share, double ratio);
/// Its slope at the start. At the end it is the inverse.
double MO_ratio_slope(double ratio);
