// Every kind of entity that files hold: its number, the label it has without a name of its own, and its parameters in their
// order. `parameters` walks them; what they are told to (a text, a count) is up to the walker.
#pragma once
#include <cstdint>
#include <span>

#include "nurbs/records.h"

namespace iges {

struct Kind {
    int16_t type, form;
    const char* label;
};

/// The place of an entity among those that are written together. Below 0: none.
enum class Ref : int32_t { None = -1 };

using Numbers = std::span<const double>;
using Refs = std::span<const Ref>;

// ---- Points and curves

struct Point {
    static constexpr Kind kind{116, 0, "POINT"};
    Numbers place;
};
template <class Io>
void parameters(Io& io, const Point& e) {
    io(e.place, 0);  // no symbol to show it by
}

struct Line {
    static constexpr Kind kind{110, 0, "LINE"};
    Numbers from, to;
};
template <class Io>
void parameters(Io& io, const Line& e) {
    io(e.from, e.to);
}

/// Counter-clockwise in a plane of constant z.
struct CircularArc {
    static constexpr Kind kind{100, 0, "CIRC-ARC"};
    double height;
    Numbers centre, start, end;
};
template <class Io>
void parameters(Io& io, const CircularArc& e) {
    io(e.height, e.centre, e.start, e.end);
}

struct ConicArc {
    static constexpr Kind kind{104, 0, "CONIC"};
    int16_t form;  ///< 1 ellipse, 2 hyperbola, 3 parabola
    Numbers coefficients;
    double height;
    Numbers start, end;
};
template <class Io>
void parameters(Io& io, const ConicArc& e) {
    io(e.coefficients, e.height, e.start, e.end);
}

struct Polyline {
    static constexpr Kind kind{106, 12, "COPIOUS"};
    Numbers points;
};
template <class Io>
void parameters(Io& io, const Polyline& e) {
    io(2, static_cast<int>(e.points.size() / 3), e.points);
}

/// In a plane of constant z; two numbers for each point.
struct FlatPolyline {
    static constexpr Kind kind{106, 11, "COPIOUS"};
    int16_t form = kind.form;
    double height;
    Numbers points;
};
constexpr int16_t kClosedArea = 63;  ///< the form of one that ends where it begins
template <class Io>
void parameters(Io& io, const FlatPolyline& e) {
    io(1, static_cast<int>(e.points.size() / 2), e.height, e.points);
}

struct CompositeCurve {
    static constexpr Kind kind{102, 0, "COMPOSIT"};
    Refs pieces;
};
template <class Io>
void parameters(Io& io, const CompositeCurve& e) {
    io(static_cast<int>(e.pieces.size()), e.pieces);
}

/// Points are rows, and the translation stands in the last one: files have it the other way round.
struct Transformation {
    static constexpr Kind kind{124, 0, "TRANSFRM"};
    const double (*matrix)[4];
};
template <class Io>
void parameters(Io& io, const Transformation& e) {
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 4; ++column) io(e.matrix[column][row]);
}

struct SplineCurve {
    static constexpr Kind kind{126, 0, "RBSP"};
    const zq_spline& spline;
    bool planar, closed, polynomial, periodic;
    Numbers weights, points, normal;
};
/// The outermost knots, which the kernel leaves out, carry nothing: they repeat their neighbours.
template <class Io>
void knotParameters(Io& io, const std::vector<double>& knots) {
    io(knots.front(), Numbers(knots), knots.back());
}
template <class Io>
void parameters(Io& io, const SplineCurve& e) {
    io(e.spline.cvCount() - 1, e.spline.degree, e.planar, e.closed, e.polynomial, e.periodic);
    knotParameters(io, e.spline.knots);
    io(e.weights, e.points, e.spline.start(), e.spline.end());
    if (e.planar) io(e.normal);
}

/// Pieces of powers: each coordinate has four of them for each piece, and so has what comes behind the last one.
struct PowerCurve {
    static constexpr Kind kind{112, 0, "P. CRV"};
    int degree;
    Numbers breaks, coefficients;
};
template <class Io>
void parameters(Io& io, const PowerCurve& e) {
    io(e.degree < 3 ? e.degree : 6, 0, 3, static_cast<int>(e.breaks.size()) - 1, e.breaks, e.coefficients);
}

// ---- Surfaces. The first parameter of their nets runs fastest.

struct SplineSurface {
    static constexpr Kind kind{128, 0, "SURF"};
    const zq_surface& surface;
    bool polynomial;
    Numbers weights, points;
};
template <class Io>
void parameters(Io& io, const SplineSurface& e) {
    const zq_surface::Direction &u = e.surface.u, &v = e.surface.v;
    io(u.cvCount() - 1, v.cvCount() - 1, u.degree, v.degree);
    io(u.form > ZQ_FORM_OPEN, v.form > ZQ_FORM_OPEN, e.polynomial);
    io(u.form == ZQ_FORM_PERIODIC, v.form == ZQ_FORM_PERIODIC);
    knotParameters(io, u.knots);
    knotParameters(io, v.knots);
    io(e.weights, e.points, u.start(), u.end(), v.start(), v.end());
}

struct PowerSurface {
    static constexpr Kind kind{114, 0, "P. SURF"};
    Numbers breaksU, breaksV, coefficients;
};
template <class Io>
void parameters(Io& io, const PowerSurface& e) {
    io(6, 1, static_cast<int>(e.breaksU.size()) - 1, static_cast<int>(e.breaksV.size()) - 1);
    io(e.breaksU, e.breaksV, e.coefficients);
}

/// a x + b y + c z = d, shown by a symbol of that size.
struct Plane {
    static constexpr Kind kind{108, 0, "PLANE"};
    Numbers coefficients, place;
    double size;
};
template <class Io>
void parameters(Io& io, const Plane& e) {
    io(e.coefficients, Ref::None, e.place, e.size);
}

// ---- Trims: curves on a surface, and what they bound

struct CurveOnSurface {
    static constexpr Kind kind{142, 0, "C_ON_S"};
    Ref surface, inParameters, inSpace;
    int preference;  ///< 0 none, 1 parameters, 2 space, 3 both alike
};
template <class Io>
void parameters(Io& io, const CurveOnSurface& e) {
    io(0, e.surface, e.inParameters, e.inSpace, e.preference);
}

struct TrimmedSurface {
    static constexpr Kind kind{144, 0, "TRIMSURF"};
    Ref surface;
    Refs loops;  ///< the outer one first
};
template <class Io>
void parameters(Io& io, const TrimmedSurface& e) {
    io(e.surface, 1, static_cast<int>(e.loops.size()) - 1, e.loops);
}

struct BoundaryEdge {
    Ref inSpace;
    bool reversed;  ///< it runs against its boundary
    std::vector<Ref> inParameters;
};
struct Boundary {
    static constexpr Kind kind{141, 0, "BOUNDARY"};
    bool hasParameters;
    Ref surface;
    std::span<const BoundaryEdge> edges;
};
template <class Io>
void parameters(Io& io, const Boundary& e) {
    io(e.hasParameters, 3, e.surface, static_cast<int>(e.edges.size()));
    for (const BoundaryEdge& edge : e.edges)
        io(edge.inSpace, edge.reversed ? 2 : 1, static_cast<int>(edge.inParameters.size()),
           Refs(edge.inParameters));
}

struct BoundedSurface {
    static constexpr Kind kind{143, 0, "BNDSURF"};
    bool hasParameters;
    Ref surface;
    Refs loops;
};
template <class Io>
void parameters(Io& io, const BoundedSurface& e) {
    io(e.hasParameters, e.surface, static_cast<int>(e.loops.size()), e.loops);
}

// ---- Order. These name entities by their numbers in the file.

struct Group {
    static constexpr Kind kind{402, 7, "GROUP"};
    std::span<const int> members;
};
template <class Io>
void parameters(Io& io, const Group& e) {
    io(static_cast<int>(e.members.size()), e.members);
}

/// An entity that lies on several levels.
struct Levels {
    static constexpr Kind kind{406, 1, "SET"};
    std::span<const int> levels;
};
template <class Io>
void parameters(Io& io, const Levels& e) {
    io(static_cast<int>(e.levels.size()), e.levels);
}

}  // namespace iges
