/*
 * Works out centre, radius, normal, sweep and ends of an arc from what it has to meet. The other
 * setters reduce their conditions to a centre, a normal and two ends, and MO_arc_set checks these
 * and writes the fields. Points and normals are worked out in full before anything is written, so
 * a refused request leaves the arc unchanged.
 */
#include "scene/described/arc_shapes.h"

#include <algorithm>
#include <cmath>

#include "base/linear.h"
#include "base/rounding.h"
#include "nurbs/curves/conics.h"
#include "scene/described/described_curves.h"

using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::toDegrees;
using qxLinear::toRadians;
using qxLinear::Vector;

namespace {

using qx::kNothing;

void put(const Point& point, double* place) {
    std::copy_n(point.data(), 3, place);
}

}  // namespace

bool MO_arc_is_whole(const ArcFields& arc) {
    return std::abs(std::abs(arc.sweep) - 360) <= kNothing;
}

MO_Passage MO_arc_at(const ArcFields& arc, double fraction) {
    // The spoke to the start is turned about the normal, and the direction is at right angles to
    // both. With a sweep of 90 degrees, a fraction of 0.5 turns it by 45.
    const Normal axis(arc.normal);
    const Vector spoke = rotate(Point(arc.start) - Point(arc.centre), axis, fraction * toRadians(arc.sweep));
    return {Point(arc.centre) + spoke, Vector(Normal(cross(Vector(axis), spoke)))};
}

bool MO_arc_set(ArcFields& arc, const Point& centre, const Vector& normal, const Point& start,
                const Point& end) {
    const Vector first = start - centre, last = end - centre;
    const double sweep = MO_angle_about_axis(first.data(), last.data(), normal.data());
    // Written as negated comparisons so that NaN is refused too, as are a start on the centre and
    // an empty sweep.
    if (!(first.length() > kNothing) || !(sweep > kNothing)) return false;
    arc.radius = first.length();
    arc.sweep = toDegrees(sweep);
    put(centre, arc.centre);
    put(Point(Vector(Normal(normal))), arc.normal);
    put(start, arc.start);
    put(end, arc.end);
    return true;
}

bool MO_arc_set_through(ArcFields& arc, const Point& start, const Point& middle, const Point& end) {
    double centre[3], normal[3], radius;
    if (!nurbs::circleThrough(start.data(), middle.data(), end.data(), centre, normal, &radius)) return false;
    Vector axis(normal);
    // The circle's normal may point either way. It is flipped where needed so that the sweep from
    // start to end passes the middle point, not the other side of the circle.
    if (dot(axis, cross(middle - start, end - middle)) < 0) axis = -axis;
    return MO_arc_set(arc, Point(centre), axis, start, end);
}

bool MO_arc_set_leaving(ArcFields& arc, const MO_Passage& start, const Point& end) {
    const Vector chord = end - start.place;
    const Vector normal = cross(start.direction, chord);
    if (!(normal.length() > kNothing * chord.length())) return false;  // straight ahead
    const Vector towardsCentre(Normal(cross(normal, start.direction)));
    // Example: leaving (0, 0) along x for (1, 1), the chord squared is 2 and its part towards the
    // centre is 1, so the radius is 1 and the centre (0, 1).
    const double radius = chord.length2() / (2 * dot(chord, towardsCentre));
    return MO_arc_set(arc, start.place + radius * towardsCentre, normal, start.place, end);
}

bool MO_arc_set_arriving(ArcFields& arc, const Point& start, const MO_Passage& end) {
    // Solved backwards from the passage to the start; reversing the result restores the wanted
    // direction at the end.
    if (!MO_arc_set_leaving(arc, end.reversed(), start)) return false;
    MO_arc_reverse(arc);
    return true;
}

bool MO_arc_set_radius_keep_chord(ArcFields& arc, double radius) {
    const Point start(arc.start), end(arc.end);
    const Vector half = 0.5 * (end - start);
    // Squared distance from the chord's middle to the centre. For radius 5 and a chord of 6 it is
    // 25 - 9 = 16, so the centre lies 4 away. Slightly negative values count as a half circle.
    const double rest = radius * radius - half.length2();
    if (rest < -kNothing) return false;  // no such circle passes both ends
    // Up to a half circle, the centre lies on the left of the way from start to end.
    const Vector normal(arc.normal);
    const Vector left(Normal(cross(normal, half)));
    const double away = std::sqrt(std::max(rest, 0.0)) * (arc.sweep <= 180 + kNothing ? 1 : -1);
    return MO_arc_set(arc, start + half + away * left, normal, start, end);
}

void MO_arc_reverse(ArcFields& arc) {
    std::swap_ranges(arc.start, arc.start + 3, arc.end);
    // With the ends swapped and the normal negated, the same sweep still leads from start to end.
    for (double& coordinate : arc.normal) coordinate = -coordinate;
}

void MO_arc_scale(ArcFields& arc, const Point& fixed, double factor) {
    for (double* point : {arc.centre, arc.start, arc.end})
        put(fixed + factor * (Point(point) - fixed), point);
    arc.radius *= factor;
}
