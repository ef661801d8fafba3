// Curves and surfaces that are their own mirror image: which control points belong together, and one half made from the other.
#pragma once
#include <optional>

#include "base/linear/shapes.h"
#include "nurbs/fwd.h"

/// Control points along one direction of a surface, or along a curve's sheet (`sheetOf`), of which each reflects another one.
struct SelfMirror {
    bool alongV = false;
    int count =
        0;  ///< along this direction, those that a ring repeats left out, or its last one where it only closes
    int sum = 0;          ///< of the numbers of two that belong together; on a ring, but for whole turns
    bool isRing = false;  ///< it goes on across its seam
    int degree = 0;

    int partner(int i) const;
    /// Which half a point lies in: 1 the one with higher numbers, -1 the other one, 0 on the plane.
    int half(int i) const;
    /// False for another shape's, or for one that a damaged file tells of.
    bool fits(const zq_surface& shape) const;
    bool operator==(const SelfMirror&) const = default;
};

template <class Io>
void fields(Io& io, SelfMirror& how) {
    io("alongV", how.alongV);
    io("count", how.count);
    io("sum", how.sum);
    io("isRing", how.isRing);
    io("degree", how.degree);
}

/// The way in which the shape comes nearest to being symmetric about the plane. Nothing where its knots allow none, and where it
/// doesn't cross the plane.
std::optional<SelfMirror> findSelfMirror(const zq_surface& shape, const qxLinear::Plane& plane, bool isCurve);

/// A closed shape may be symmetric while its knots aren't, as a circle that begins anywhere. It gets those that it lacks, and `how` tells
/// of its new control points. Others stay.
void pairKnots(zq_surface& shape, SelfMirror& how, const qxLinear::Plane& plane, bool isCurve);

/// An open curve that the plane crosses far from its middle would lose the half that leads. It becomes what it has on that side, up to the
/// plane, and the reflection of that. False where that means nothing, as its ends lie on one side: it stays as it is.
bool keepLeadingPart(zq_surface& sheet, SelfMirror& how, const qxLinear::Plane& plane, bool upperLeads);
/// Behind the plane it is much longer than before it.
bool isLongerBehind(const zq_spline& curve, const qxLinear::Plane& plane);

/// One half becomes the reflection of the other one, with its knots and weights. What lies between them lies on the plane.
void mirrorHalf(zq_surface& shape, const SelfMirror& how, const qxLinear::Plane& plane, bool upperLeads);
