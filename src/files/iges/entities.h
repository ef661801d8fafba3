// Every kind of entity that files hold: its number, the label it has without a name of its own, and its parameters in their
// order. One list serves both ways: `parameters` hands each field to a writer, which prints it, or to a reader, which fills it
// in (`reading/parameters.h`).
//
//     io(a, b, c)           single values
//     io.many(field, n)     as many numbers or references
//     io.counted(field)     the same, with their count in front
//     io.optional(field, n) what files may leave out at the end
//     io.others(a, b)       what else the entity belongs to, and has
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace iges {

struct Kind {
    int16_t type, form;
    const char* label;
};

/// The place of an entity among those that are written together, or among all that are read. Below 0: none.
enum class Ref : int32_t { None = -1 };

/// The numbers belong to somebody else: to the shape that is written, or to the file that is read.
using Numbers = std::span<const double>;
using Refs = std::vector<Ref>;

// ---- Points and curves

struct Point {
    static constexpr Kind kind{116, 0, "POINT"};
    Numbers place;
    Ref symbol = Ref::None;
};
template <class Io>
void parameters(Io& io, Point& e) {
    io.many(e.place, 3);
    io(e.symbol);
}

struct Line {
    static constexpr Kind kind{110, 0, "LINE"};
    Numbers from, to;
};
template <class Io>
void parameters(Io& io, Line& e) {
    io.many(e.from, 3);
    io.many(e.to, 3);
}

/// Counter-clockwise in a plane of constant z.
struct CircularArc {
    static constexpr Kind kind{100, 0, "CIRC-ARC"};
    double height = 0;
    Numbers centre, start, end;
};
template <class Io>
void parameters(Io& io, CircularArc& e) {
    io(e.height);
    io.many(e.centre, 2);
    io.many(e.start, 2);
    io.many(e.end, 2);
}

struct ConicArc {
    static constexpr Kind kind{104, 0, "CONIC"};
    int16_t form = 0;  ///< 1 ellipse, 2 hyperbola, 3 parabola
    Numbers coefficients;
    double height = 0;
    Numbers start, end;
};
template <class Io>
void parameters(Io& io, ConicArc& e) {
    io.many(e.coefficients, 6);
    io(e.height);
    io.many(e.start, 2);
    io.many(e.end, 2);
}

/// Points, or the corners of a polyline: 1 have two numbers in a plane of constant z, 2 have three, and 3 have a direction too.
struct CopiousData {
    static constexpr Kind kind{106, 12, "COPIOUS"};
    int16_t form = kind.form;
    int tuple = 2, count = 0;
    double height = 0;
    Numbers points;
    size_t stride() const { return tuple == 3 ? 6 : static_cast<size_t>(tuple) + 1; }
};
constexpr int16_t kFlatPolyline = 11;
constexpr int16_t kClosedArea = 63;  ///< a flat one that ends where it begins
template <class Io>
void parameters(Io& io, CopiousData& e) {
    io(e.tuple, e.count);
    if (e.tuple == 1) io(e.height);
    io.many(e.points, e.count * e.stride());
}

struct CompositeCurve {
    static constexpr Kind kind{102, 0, "COMPOSIT"};
    Refs pieces;
};
template <class Io>
void parameters(Io& io, CompositeCurve& e) {
    io.counted(e.pieces);
}

/// Three rows, which columns are multiplied by; the last number of each is the translation.
struct Transformation {
    static constexpr Kind kind{124, 0, "TRANSFRM"};
    Numbers rows;
};
template <class Io>
void parameters(Io& io, Transformation& e) {
    io.many(e.rows, 12);
}

/// The outermost knots carry nothing: they repeat their neighbours.
struct SplineCurve {
    static constexpr Kind kind{126, 0, "RBSP"};
    int last = 0, degree = 0;  ///< the number of the last control point, from 0
    bool planar = false, closed = false, polynomial = false, periodic = false;
    Numbers knots, weights, points, range, normal;
};
template <class Io>
void parameters(Io& io, SplineCurve& e) {
    io(e.last, e.degree, e.planar, e.closed, e.polynomial, e.periodic);
    const size_t count = static_cast<size_t>(e.last) + 1;
    io.many(e.knots, count + e.degree + 1);
    io.many(e.weights, count);
    io.many(e.points, 3 * count);
    io.many(e.range, 2);
    io.optional(e.normal, 3);
}

/// Pieces of powers: each coordinate has four of them for each piece, and so has what comes behind the last one.
struct PowerCurve {
    static constexpr Kind kind{112, 0, "P. CRV"};
    int type = 0;  ///< their degree, up to 3; above, other cubics
    int continuity = 0, dimension = 3, pieces = 0;
    Numbers breaks, coefficients;
};
template <class Io>
void parameters(Io& io, PowerCurve& e) {
    io(e.type, e.continuity, e.dimension, e.pieces);
    const size_t count = static_cast<size_t>(e.pieces) + 1;
    io.many(e.breaks, count);
    io.many(e.coefficients, 12 * count);
}

struct OffsetCurve {
    static constexpr Kind kind{130, 0, "OFFSET"};
    Ref curve = Ref::None;
    int distanceKind = 1;  ///< 1: the same all along
    Ref function = Ref::None;
    int coordinate = 0, taper = 0;
    double distance = 0, from = 0, lastDistance = 0, to = 0;
    Numbers normal, range;
};
template <class Io>
void parameters(Io& io, OffsetCurve& e) {
    io(e.curve, e.distanceKind, e.function, e.coordinate, e.taper);
    io(e.distance, e.from, e.lastDistance, e.to);
    io.many(e.normal, 3);
    io.optional(e.range, 2);
}

// ---- Surfaces. The first parameter of their nets runs fastest.

struct SplineSurface {
    static constexpr Kind kind{128, 0, "SURF"};
    int lastU = 0, lastV = 0, degreeU = 0, degreeV = 0;
    bool closedU = false, closedV = false, polynomial = false, periodicU = false, periodicV = false;
    Numbers knotsU, knotsV, weights, points, range;
};
template <class Io>
void parameters(Io& io, SplineSurface& e) {
    io(e.lastU, e.lastV, e.degreeU, e.degreeV);
    io(e.closedU, e.closedV, e.polynomial, e.periodicU, e.periodicV);
    const size_t countU = static_cast<size_t>(e.lastU) + 1, countV = static_cast<size_t>(e.lastV) + 1;
    io.many(e.knotsU, countU + e.degreeU + 1);
    io.many(e.knotsV, countV + e.degreeV + 1);
    io.many(e.weights, countU * countV);
    io.many(e.points, 3 * countU * countV);
    io.many(e.range, 4);
}

/// Each direction has one patch more than it shows, and each patch 48 numbers.
struct PowerSurface {
    static constexpr Kind kind{114, 0, "P. SURF"};
    int type = 0, patch = 0, countU = 0, countV = 0;
    Numbers breaksU, breaksV, coefficients;
};
template <class Io>
void parameters(Io& io, PowerSurface& e) {
    io(e.type, e.patch, e.countU, e.countV);
    const size_t countU = static_cast<size_t>(e.countU) + 1, countV = static_cast<size_t>(e.countV) + 1;
    io.many(e.breaksU, countU);
    io.many(e.breaksV, countV);
    io.many(e.coefficients, 48 * countU * countV);
}

/// a x + b y + c z = d, shown by a symbol of that size.
struct Plane {
    static constexpr Kind kind{108, 0, "PLANE"};
    Numbers coefficients;
    Ref boundary = Ref::None;
    Numbers place;
    double size = 0;
    Refs groups = {}, properties = {};
};
template <class Io>
void parameters(Io& io, Plane& e) {
    io.many(e.coefficients, 4);
    io(e.boundary);
    io.optional(e.place, 3);
    io(e.size);
    io.others(e.groups, e.properties);
}

struct RuledSurface {
    static constexpr Kind kind{118, 0, "RULED"};
    Ref first = Ref::None, second = Ref::None;
    int reversed = 0, developable = 0;
};
template <class Io>
void parameters(Io& io, RuledSurface& e) {
    io(e.first, e.second, e.reversed, e.developable);
}

struct RevolvedSurface {
    static constexpr Kind kind{120, 0, "REVOLVED"};
    Ref axis = Ref::None, profile = Ref::None;
    double start = 0, end = 0;
};
template <class Io>
void parameters(Io& io, RevolvedSurface& e) {
    io(e.axis, e.profile, e.start, e.end);
}

/// The profile, moved until it begins at another place.
struct ExtrudedSurface {
    static constexpr Kind kind{122, 0, "TABCYL"};
    Ref profile = Ref::None;
    Numbers end;
};
template <class Io>
void parameters(Io& io, ExtrudedSurface& e) {
    io(e.profile);
    io.many(e.end, 3);
}

struct OffsetSurfaceOf {
    static constexpr Kind kind{140, 0, "OFFSET"};
    Numbers direction;
    double distance = 0;
    Ref surface = Ref::None;
};
template <class Io>
void parameters(Io& io, OffsetSurfaceOf& e) {
    io.many(e.direction, 3);
    io(e.distance, e.surface);
}

// ---- Trims: curves on a surface, and what they bound

struct CurveOnSurface {
    static constexpr Kind kind{142, 0, "C_ON_S"};
    int origin = 0;
    Ref surface = Ref::None, inParameters = Ref::None, inSpace = Ref::None;
    int preference = 0;  ///< 0 none, 1 parameters, 2 space, 3 both alike
};
template <class Io>
void parameters(Io& io, CurveOnSurface& e) {
    io(e.origin, e.surface, e.inParameters, e.inSpace, e.preference);
}

struct TrimmedSurface {
    static constexpr Kind kind{144, 0, "TRIMSURF"};
    Ref surface = Ref::None;
    int hasOutline = 1;  ///< 0: the surface's own sides are it
    int holes = 0;
    Refs loops;  ///< the outline first, whether there is one or not
    /// Some files announce one and name none.
    bool namesOutline() const { return hasOutline != 0 && !loops.empty() && loops[0] != Ref::None; }
};
template <class Io>
void parameters(Io& io, TrimmedSurface& e) {
    io(e.surface, e.hasOutline, e.holes);
    io.many(e.loops, static_cast<size_t>(e.holes) + 1);
}

struct BoundaryEdge {
    Ref inSpace = Ref::None;
    int sense = 1;  ///< 2: it runs against its boundary
    Refs inParameters;
};
struct Boundary {
    static constexpr Kind kind{141, 0, "BOUNDARY"};
    int hasParameters = 0;
    int preference = 3;  ///< as above
    Ref surface = Ref::None;
    std::vector<BoundaryEdge> edges;
};
template <class Io>
void parameters(Io& io, Boundary& e) {
    io(e.hasParameters, e.preference, e.surface);
    io.counted(e.edges, [&](BoundaryEdge& edge) {
        io(edge.inSpace, edge.sense);
        io.counted(edge.inParameters);
    });
}

struct BoundedSurface {
    static constexpr Kind kind{143, 0, "BNDSURF"};
    int hasParameters = 0;
    Ref surface = Ref::None;
    Refs loops;
};
template <class Io>
void parameters(Io& io, BoundedSurface& e) {
    io(e.hasParameters, e.surface);
    io.counted(e.loops);
}

// ---- Order

/// Names entities by their numbers in the file, as those that are written lie in other lists.
struct Group {
    static constexpr Kind kind{402, 7, "GROUP"};
    std::vector<int> members;
    Refs groups = {}, properties = {};
};
template <class Io>
void parameters(Io& io, Group& e) {
    io.counted(e.members);
    io.others(e.groups, e.properties);
}

/// A bounded plane with the planes that are its holes.
struct Family {
    static constexpr Kind kind{402, 9, "FAMILY"};
    int parents = 1, count = 0;
    Ref parent = Ref::None;
    Refs children;
};
template <class Io>
void parameters(Io& io, Family& e) {
    io(e.parents, e.count, e.parent);
    io.many(e.children, static_cast<size_t>(e.count));
}

/// An entity that lies on several levels.
struct Levels {
    static constexpr Kind kind{406, 1, "SET"};
    std::vector<int> levels;
};
template <class Io>
void parameters(Io& io, Levels& e) {
    io.counted(e.levels);
}

/// What somebody calls another entity.
struct Name {
    static constexpr Kind kind{406, 15, "NAME"};
    int count = 1;
    std::string text;
};
template <class Io>
void parameters(Io& io, Name& e) {
    io(e.count, e.text);
}

/// A text that the scene carries for others, under a number.
struct UserAttribute {
    static constexpr Kind kind{406, 6100, "USER"};
    int count = 3;
    std::string identifier;
    int valueType = 3;  ///< 3: a text
    std::string value;
};
template <class Io>
void parameters(Io& io, UserAttribute& e) {
    io(e.count, e.identifier, e.valueType, e.value);
}

/// Entities that stand wherever an instance says.
struct SubfigureDefinition {
    static constexpr Kind kind{308, 0, "SUBFIG"};
    int depth = 0;  ///< how many definitions lie in each other
    std::string name;
    Refs members;
};
template <class Io>
void parameters(Io& io, SubfigureDefinition& e) {
    io(e.depth, e.name);
    io.counted(e.members);
}

struct SubfigureInstance {
    static constexpr Kind kind{408, 0, "INSTANCE"};
    Ref definition = Ref::None;
    Numbers place;
    double scale = 0;  ///< 0 for 1
};
template <class Io>
void parameters(Io& io, SubfigureInstance& e) {
    io(e.definition);
    io.many(e.place, 3);
    io(e.scale);
}

/// Which places of an array have a copy.
struct ArrayPart {
    int isLeftOut = 0;  ///< 0: those that are listed have one, and all where none is; 1: the others
    std::vector<int> places;
};
template <class Io>
void parameters(Io& io, ArrayPart& e) {
    int count = 0;
    io(count, e.isLeftOut);
    io.many(e.places, static_cast<size_t>(count));
}

/// Copies of an entity in rows and columns.
struct RectangularArray {
    static constexpr Kind kind{412, 0, "ARRAY"};
    Ref base = Ref::None;
    double scale = 0;  ///< 0 for 1
    Numbers corner;
    int columns = 0, rows = 0;
    double columnStep = 0, rowStep = 0, angle = 0;
    ArrayPart part;
};
template <class Io>
void parameters(Io& io, RectangularArray& e) {
    io(e.base, e.scale);
    io.many(e.corner, 3);
    io(e.columns, e.rows, e.columnStep, e.rowStep, e.angle);
    parameters(io, e.part);
}

/// Copies of an entity on a circle.
struct CircularArray {
    static constexpr Kind kind{414, 0, "ARRAY"};
    Ref base = Ref::None;
    int count = 0;
    Numbers centre;
    double radius = 0, start = 0, step = 0;
    ArrayPart part;
};
template <class Io>
void parameters(Io& io, CircularArray& e) {
    io(e.base, e.count);
    io.many(e.centre, 3);
    io(e.radius, e.start, e.step);
    parameters(io, e.part);
}

}  // namespace iges
