/*
 * Recognises surfaces whose control points lie where origin + u * a + v * b puts them, and carries
 * curves between space and such a surface's parameters. The two finders share one test and differ
 * in how a control point is seen: as it is, or flattened along a direction. The sheet is laid
 * through three corners, then the whole net is held against it. Curves are carried over by mapping
 * their control points alone, which is exact because the map is affine.
 */
#include "nurbs/surfaces/even_sheet.h"

#include <algorithm>
#include <numeric>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/records.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace nurbs {
namespace {

/// The parameter at which a control point of an even sheet lies.
double parameterOf(const zq_surface::Direction& direction, int i) {
    // The mean of as many knots as the degree. With degree 2 and knots 0 0 1 1 the three points
    // lie at 0, 0.5 and 1.
    const auto first = direction.knots.begin() + i;
    return std::accumulate(first, first + direction.degree, 0.0) / direction.degree;
}

// Even control points alone aren't enough: unequal weights would shift the places between them.
bool hasEvenWeights(const zq_surface& surface) {
    for (int j = 0; j < surface.v.cvCount(); ++j)
        for (int i = 0; i < surface.u.cvCount(); ++i)
            if (std::abs(surface.weight(i, j) - surface.weight(0, 0)) > 1e-14 * surface.weight(0, 0))
                return false;
    return true;
}

template <class Seen>
std::optional<EvenSheet> sheetOf(const zq_surface& surface, double tolerance, Seen seen) {
    const zq_surface::Direction &u = surface.u, &v = surface.v;
    if (surface.dim != 3 || surface.rational < 0 || u.spans < 1 || v.spans < 1) return std::nullopt;
    const int lastU = u.cvCount() - 1, lastV = v.cvCount() - 1;
    const auto at = [&](int i, int j) { return seen(controlPoint(surface, i, j)); };
    const double u0 = parameterOf(u, 0), v0 = parameterOf(v, 0);
    const Point corner = at(0, 0);
    EvenSheet sheet;
    sheet.u = (at(lastU, 0) - corner) / (parameterOf(u, lastU) - u0);
    sheet.v = (at(0, lastV) - corner) / (parameterOf(v, lastV) - v0);
    // Carried back from the corner to parameters 0, which may lie outside the surface's own range.
    sheet.origin = corner - sheet.u * u0 - sheet.v * v0;
    // Seen nearly edge-on it has an area by rounding alone.
    constexpr double kEdgeOn = 1e-3;
    const auto lengthTo = [&](int i, int j) {
        return distance(controlPoint(surface, 0, 0), controlPoint(surface, i, j));
    };
    // The area is taken as seen, but the sides as they are in space, so the ratio shrinks as the
    // view nears the edge. Sides without length fail here too, as 0 isn't greater than 0.
    const double area = cross(at(lastU, 0) - corner, at(0, lastV) - corner).length();
    if (!(area > kEdgeOn * lengthTo(lastU, 0) * lengthTo(0, lastV))) return std::nullopt;
    for (int j = 0; j <= lastV; ++j) {
        const Point start = sheet.origin + sheet.v * parameterOf(v, j);
        for (int i = 0; i <= lastU; ++i)
            if (!(distance(at(i, j), start + sheet.u * parameterOf(u, i)) <= tolerance)) return std::nullopt;
    }
    return hasEvenWeights(surface) ? std::optional(sheet) : std::nullopt;
}

/// A copy with other coordinates; `write` gets a control point, its weight and where the new ones go.
template <class Write>
ZqOwned<zq_spline> rewritten(const zq_spline& curve, int dim, Write write) {
    // Periodic ones become closed: their points repeat, and what bounds a face has two ends.
    ZqOwned<zq_spline> made(curve.form == ZQ_FORM_PERIODIC ? zq_bs_trim(curve.start(), curve.end(), &curve)
                                                           : zq_bs_copy(&curve));
    if (!made || made->rational < 0) return nullptr;
    std::vector<double> cvs(static_cast<size_t>(made->cvCount()) * (dim + (made->rational ? 1 : 0)));
    double* out = cvs.data();
    for (int i = 0; i < made->cvCount(); ++i) {
        const double weight = made->weight(i);
        write(made->cv(i), weight, out);
        out += dim;
        if (made->rational) *out++ = weight;
    }
    // Replaced only now, as the loop still reads the old points with their old stride.
    made->dim = dim, made->cvs = std::move(cvs);
    zq_boxdel(made.get());
    zq_set_form_bs(made.get());
    return made;
}

}  // namespace

std::optional<EvenSheet> evenSheet(const zq_surface& surface, double tolerance) {
    return sheetOf(surface, tolerance, [](const Point& place) { return place; });
}
std::optional<EvenSheet> evenSheetSeen(const zq_surface& surface, const Vector& direction, double tolerance) {
    return sheetOf(surface, tolerance,
                   [&](const Point& place) { return place - direction * dot(place - Point(), direction); });
}

ZqOwned<zq_spline> EvenSheet::inSpace(const zq_spline& uvCurve) const {
    if (uvCurve.dim < 2) return nullptr;
    return rewritten(uvCurve, 3, [this](const double* uv, double weight, double* out) {
        // The control points are already multiplied by their weight, so the origin has to be as
        // well.
        const Vector place = Vector(origin) * weight + u * uv[0] + v * uv[1];
        std::copy_n(place.data(), 3, out);
    });
}

ZqOwned<zq_spline> EvenSheet::inParameters(const zq_spline& curve) const {
    if (curve.dim != 3) return nullptr;
    const Vector normal = cross(u, v);
    const double area = dot(normal, normal);
    return rewritten(curve, 2, [&](const double* cv, double weight, double* out) {
        const Vector way = Vector(cv) - Vector(origin) * weight;
        // With way = a u + b v, cross(way, v) is a times the normal, and dividing by its square
        // leaves a. A part of the way along the normal drops out.
        out[0] = dot(cross(way, v), normal) / area;
        out[1] = dot(cross(u, way), normal) / area;
    });
}

}  // namespace nurbs
