// Whether curves on a surface close something together: then each ends where another one does, or on a border.
#pragma once
#include <array>
#include <span>

#include "nurbs/fwd.h"

using UvPlace = std::array<double, 2>;
using UvEnds = std::array<UvPlace, 2>;  ///< where a curve starts and ends
UvEnds MO_uv_ends_of(const zq_spline& uvCurve);

/// The parameters of a surface, which go round where it closes.
class EndsOnSurface {
 public:
    explicit EndsOnSurface(const zq_surface& surface);

    double lengthOf(const UvEnds& ends) const { return far(ends[0], ends[1]); }
    /// One of both ends is the other's.
    bool doMeet(const UvEnds& a, const UvEnds& b) const;
    /// The end, of these two, is also one of the other curve.
    bool isMet(const UvPlace& end, const UvEnds& own, const UvEnds& other) const;
    bool isOnBorder(const UvPlace& end) const;
    /// An end of one of these lies on no border, and meets none of the others.
    bool isLoose(std::span<const UvEnds> all, size_t curve, size_t end) const;

 private:
    double far(const UvPlace& a, const UvPlace& b) const;

    double m_start[2], m_size[2];
    bool m_closes[2];
};
