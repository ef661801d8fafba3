// A place of a section, by its control points.
#pragma once
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/numbers/basis.h"

// Holds how much each control point counts at one parameter, so that the same place can be read
// from any set of points for that profile. Basis values times weights are divided by their sum, so
// the shares add up to 1 and the points are passed without their weights multiplied in.
class PlaceOnSection {
 public:
    PlaceOnSection(const zq_spline& profile, double u)
        : first(nurbs::findSpan(profile.knots.data(), profile.degree, profile.spans, u)),
          shares(profile.degree + 1) {
        nurbs::basisValues(profile.knots.data(), profile.degree, first, u, shares.data());
        double sum = 0;
        for (int k = 0; k <= profile.degree; ++k) sum += shares[k] *= profile.weight(first + k);
        for (double& share : shares) share /= sum;
    }
    qxLinear::Vector operator()(const std::vector<qxLinear::Vector>& points) const {
        qxLinear::Vector place;
        for (size_t k = 0; k < shares.size(); ++k) place += points[first + k] * shares[k];
        return place;
    }

    int first;                   ///< of the control points that count there
    std::vector<double> shares;  ///< theirs
};
