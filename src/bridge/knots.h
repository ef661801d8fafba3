// Knots as other programs have them: with one more at each end than records keep, and sometimes with more of a kind than the degree allows.
#pragma once
#include <vector>

namespace nurbs {
struct Polygon;
}

namespace qxVantor {

/// The inner ones of a full vector, as the record keeps them; its size counts. False, and no change, for those that make no curve.
bool takeKnots(std::vector<double>& knots, int degree, const std::vector<double>& full,
               bool mayExceed = false);

/// Knots in excess of the degree go, with a point each: one that says nothing, or stands twice. False where two that would have to be
/// one lie apart. So does the shape then.
bool dropExcess(nurbs::Polygon& polygon);

}  // namespace qxVantor
