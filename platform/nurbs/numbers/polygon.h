// What knots do to control points, on bare arrays. A "point" is any number of doubles: the control point of a
// spline, or a whole row of a surface at once. Rational points go through as they are stored.
//
// Everything here only averages neighbours, so the shape stays within rounding whatever the knots look like;
// only `extend` has to reach outside.
#pragma once
#include <optional>
#include <span>
#include <vector>

namespace nurbs {

struct Polygon {
    int degree = 0, spans = 0;
    int size = 0;  ///< doubles in a point
    std::vector<double> knots, cvs;

    int cvCount() const { return spans + degree; }
    double* cv(int i) { return cvs.data() + static_cast<size_t>(i) * size; }
    const double* cv(int i) const { return cvs.data() + static_cast<size_t>(i) * size; }
    double start() const { return knots[degree - 1]; }
    double end() const { return knots[degree - 1 + spans]; }
};

/// How many knots have this value, within the tolerance.
int multiplicity(const Polygon& polygon, double t, double tolerance);
/// The knot next to t when it lies within the tolerance, else t.
double snapToKnot(const std::vector<double>& knots, double t, double tolerance);

/// Inserts knots inside the domain, ascending. No knot may end up more often than the degree.
void insertKnots(Polygon& polygon, std::span<const double> values);
/// The same in every period. The domain's end counts as its start.
void insertKnotsPeriodic(Polygon& polygon, std::span<const double> values);

/// Makes an end knot as multiple as the degree, so that the curve starts (ends) in its first (last) point. Empty
/// spans at that end go.
void clampStart(Polygon& polygon);
void clampEnd(Polygon& polygon);

/// The part between two parameters of the domain, clamped.
Polygon part(const Polygon& polygon, double from, double to);

/// Cuts the polygon down to [from, to], snapped to its knots within the tolerance. A periodic one may be cut across its
/// seam, `to` counting up to one period past `from`. False, and no change, for a part shorter than the tolerance.
bool cutDown(Polygon& polygon, bool periodic, double from, double to, double tolerance);
/// Appends a clamped polygon of this degree to a clamped one: its knots follow on, its first point gives way.
void append(Polygon& polygon, const Polygon& added);

/// The same shape on other knots, of its degree or a higher one. They may reach over less or more of it: its ends run on. Where the
/// knots can't hold it, as when one is missing, the answer is another shape.
Polygon onKnots(const Polygon& polygon, int degree, const std::vector<double>& knots);

/// One degree more; continuity stays as it was. Both ends have to be clamped.
Polygon raised(const Polygon& polygon);
/// One degree less; nothing where a point would move further than allowed. Its ends are clamped.
std::optional<Polygon> lowered(const Polygon& polygon, double allowed);
/// The same times a factor that runs evenly from one value at the start to another at the end.
Polygon timesLinear(const Polygon& polygon, double atStart, double atEnd);

/// Moves the start (end) of the domain to t, the first (last) span growing or shrinking with it. That end is clamped
/// afterwards. t has to lie on the right side of the other end of that span.
void extendStart(Polygon& polygon, double t);
void extendEnd(Polygon& polygon, double t);

void reverse(Polygon& polygon);  ///< the knots change their sign

/// Takes one copy of knot number `knot` away when no point of the curve moves further than allowed, and answers how
/// far it may have moved; -1 when the knot stays. Whole points are compared. `point` receives the one that went.
double removeKnot(Polygon& polygon, int knot, double allowed, int* point = nullptr);

/// A periodic polygon laid out over three periods, and its middle one taken back. Edits in between have to be made
/// in each of the three.
Polygon unrolled(const Polygon& polygon);
Polygon rolledUp(const Polygon& unrolled, double start, double end);

/// The points of a mesh with its columns as rows, of which there are then `rows`.
std::vector<double> transposed(const std::vector<double>& cvs, int columns, int rows, int stride);

}  // namespace nurbs
