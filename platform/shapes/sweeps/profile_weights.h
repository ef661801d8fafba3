// How much each of several profiles counts between them: a cubic through all, so that no crease stays where one lies.
#pragma once
#include <vector>

struct ProfileReach {
    bool closed = false;      ///< the last one runs on into the first
    bool goesBefore = false;  ///< the rail begins before the first profile, and stays like it there
    bool goesBehind = false;  ///< the same behind the last one
    double middle = 0.5;      ///< between two neighbours: the share of the way at which both count alike
};

class ProfileWeights {
 public:
    /// At ascending shares of the way.
    ProfileWeights(std::vector<double> places, const ProfileReach& reach);

    /// Writes one for each; their sum is 1.
    void at(double share, double* weights) const;

 private:
    const std::vector<double> m_places;
    const ProfileReach m_reach;
    /// Row by row: how the second derivative at a place depends on each profile.
    std::vector<double> m_bends;
};

/// A cubic from 0 to 1 that never turns back, and is 1/2 at the ratio: any from 0.17 to 0.83.
double MO_ratio_blend(double share, double ratio);
/// Its slope at the start. At the end it is the inverse.
double MO_ratio_slope(double ratio);
