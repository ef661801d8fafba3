// Drawings of one curve from two sides, stretch by stretch: where both rise, one height belongs to one place of each.
#pragma once
#include <vector>

#include "nurbs/build.h"

/// A stretch of a drawing that doesn't fall from one parameter to the other, which may be the smaller one.
struct RisingPart {
    const zq_spline* drawing;
    int up;  ///< along which axis it rises
    double from, to, low, high;

    double heightAt(double t) const;
    /// Where it has that height; of a level stretch there, any place.
    double parameterAt(double height) const;
    bool isLevel() const { return !(low < high); }
};
/// All of them, in the order of the drawing, which is sound and lives as long.
std::vector<RisingPart> MC_rising_parts(const zq_spline& drawing, int up);

/// The curve that looks like both stretches, as far as these have heights in common: the side of each is the axis along which the other one
/// is seen. Null where they only touch. Its tangents at the ends are exact, so that it runs on into what comes from the next stretches.
ZqOwned<zq_spline> MC_between_drawings(const RisingPart& a, int sideA, const RisingPart& b, int sideB,
                                       int degree, double tolerance);
