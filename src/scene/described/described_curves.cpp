/*
 * Builds lines, arcs and conics as splines together with records of the numbers that define them,
 * and turns lists of such records back into splines. The makers for lines and conics check their
 * input, build the spline and then fill the record, while arcs are recognised from a finished
 * spline. Makers end in handOver, which settles who owns what. On the way back,
 * MO_spline_from_attributes has pieceOf rebuild a spline for each valid record and joins the
 * pieces in list order. Recognising circles changes a global tolerance for a moment.
 */
#include "scene/described/described_curves.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>
#include <vector>

#include "base/linear.h"
#include "base/rounding.h"
#include "geometry/tolerance_record.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/vectors.h"

using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::toDegrees;
using qxLinear::toRadians;
using qxLinear::Vector;

namespace {

using qx::kNothing;
constexpr double kPi = std::numbers::pi;
constexpr uint16_t kHidden = 0x100;

// Takes points, vectors and normals alike, since it needs no more than data(). The target must
// have room for three doubles.
template <class Row>
void put(const Row& from, double* to) {
    std::copy_n(from.data(), 3, to);
}

// A key point that is there already is moved and keeps its display value. The display argument
// counts only for a new one, so a caller that wants to change it later must set the field itself.
void placeKeyPoint(Attributes* record, int32_t id, const Point& position, uint16_t display = 0) {
    if (Keypoint* keyPoint = MO_find_key_point(record, id))
        put(position, keyPoint->position);
    else
        MO_add_key_point(record, id, false, display, position.data());
}

/// Hands over what a maker has made, or frees it when one of the two is missing.
zq_spline* handOver(zq_spline* spline, Attributes* made, Attributes** attributes) {
    if (spline && made && attributes) {
        *attributes = made;
        return spline;
    }
    // Without `attributes` the caller wants the bare curve: the record is freed and the spline
    // still returned. With `attributes` but no record, the spline goes too, and the caller's
    // pointer stays untouched.
    MO_free_attribute_list(made);
    if (!spline || attributes) zq_delete(&spline);
    return spline;
}

}  // namespace

// ---- Lines

LineAttributes* MO_line_attribute_from_points(const double* from, const double* to) {
    auto* line = MO_new_attribute<LineAttributes>();
    const Point first(from), second(to);
    LineFields& fields = *line;
    put(first, fields.first);
    put(second, fields.second);
    placeKeyPoint(line, KEY_START, first);
    placeKeyPoint(line, KEY_END, second);
    placeKeyPoint(line, KEY_MIDDLE, first + 0.5 * (second - first));
    return line;
}

zq_spline* MO_line_spline(const double* from, const double* to, Attributes** attributes, int degree) {
    constexpr double kShortest = 1e-6;
    // Written as a negation so that a distance that is not a number is turned away as well.
    if (!(zq_v_dist(from, to, 3) > kShortest)) return nullptr;
    zq_spline* spline = zq_bs_line_t2pt(0, 1, from, to);
    // A failed change of degree clears the pointer. No record is made then, and handOver returns
    // null.
    if (zq_set_deg_bs(spline, degree) != 0) zq_delete(&spline);
    return handOver(spline, spline ? MO_line_attribute_from_points(from, to) : nullptr, attributes);
}

// ---- Arcs

double MO_angle_about_axis(const double* a, const double* b, const double* axis) {
    // Both arguments of atan2 carry the lengths of a and b as a factor, so neither needs unit
    // length, and the axis is normalised here. With a = (1, 0, 0), b = (0, -1, 0) and the axis
    // along z they are -1 and 0, which gives -pi/2 and, after the wrap, 3 pi/2.
    const Vector from(a), to(b);
    const double angle = std::atan2(dot(cross(from, to), Vector(Normal(axis))), dot(from, to));
    // Must come before the wrap: a rounding error just below zero would otherwise become almost a
    // full turn.
    if (std::abs(angle) <= kNothing) return 0;
    return angle < 0 ? angle + 2 * kPi : angle;
}

void MO_arc_drop_planar_form(ArcFields& arc) {
    arc.planeHeight = 0;
    std::fill_n(arc.planarCentre, 2, 0);
    std::fill_n(arc.planarStart, 2, 0);
    std::fill_n(arc.planarEnd, 2, 0);
    std::fill_n(arc.planarMatrix[0], 16, 0);
}

// Works from centre, start, normal and sweep, which must be up to date. The end key point comes
// from turning the start, not from the `end` field.
void MO_arc_update_key_points(ArcAttributes* arc) {
    const Point centre(arc->centre);
    // Turns the spoke from centre to start by a part of the sweep. With a sweep of 90 degrees, the
    // fraction 0.5 gives the point at 45.
    const auto at = [&](double fraction) {
        const double angle = fraction * toRadians(arc->sweep);
        return centre + rotate(Point(arc->start) - centre, Normal(arc->normal), angle);
    };
    struct Row {
        int32_t id;
        double fraction;
        bool ofArcs, ofCircles;
    };
    // Programs walk key points in this order, and files keep it.
    static constexpr Row kRows[] = {
        {KEY_HALF, 0.5, false, true},     {KEY_THREE_QUARTERS, 0.75, false, true},
        {KEY_QUARTER, 0.25, false, true}, {KEY_END, 1, true, true},
        {KEY_MIDDLE, 0.5, true, false},
    };
    // A sweep of -360 is a whole circle too.
    const bool whole = std::abs(std::abs(arc->sweep) - 360) <= kNothing;
    // Key points that don't suit the present form are taken away, so an arc may change into a
    // circle and back. A circle cut down to 180 degrees loses its three quarter points and gains a
    // middle.
    for (const Row& row : kRows) {
        if (whole ? row.ofCircles : row.ofArcs)
            placeKeyPoint(arc, row.id, at(row.fraction));
        else
            MO_remove_key_point(arc, MO_find_key_point(arc, row.id));
    }
    placeKeyPoint(arc, KEY_CENTRE, centre);
    placeKeyPoint(arc, KEY_START, Point(arc->start));
    // The end is there after the loop, as its row holds for both forms. Its display is set here
    // because placeKeyPoint leaves that of an existing point alone. On a whole circle the end
    // falls on the start and is hidden.
    MO_find_key_point(arc, KEY_END)->display = whole ? kHidden : 0;
}

namespace {

// Receives what zq_pro_cir finds. The values mean something only after isCircular has said yes.
struct Circle {
    double centre[3], radius, normal[3];
};

/// Splines that were joined or fitted count as well.
bool isCircular(const zq_spline* spline, Circle& circle) {
    // The tolerance is global, so it is put back before the result is looked at. A return between
    // the two assignments would leave it loosened for all later calls.
    const double exact = ZQ_tol_dist2;
    ZQ_tol_dist2 *= 1000;
    const bool found = zq_pro_cir(spline, circle.centre, &circle.radius, circle.normal) == 1;
    ZQ_tol_dist2 = exact;
    return found && circle.radius > kNothing;
}

}  // namespace

// Null for a missing spline, one that isn't three-dimensional, or one that is no circle. The
// dimension is checked before the ends are read into arrays of three.
ArcAttributes* MO_arc_attribute_from_spline(const zq_spline* spline) {
    Circle circle;
    double start[3], end[3];
    if (!spline || spline->dim != 3 || !isCircular(spline, circle)) return nullptr;
    if (zq_set_pt_soe_bs(spline, 0, start) != 0 || zq_set_pt_soe_bs(spline, 1, end) != 0) return nullptr;

    // Ends that agree mean a whole circle. This is settled before measuring, because the angle
    // between equal directions comes out as 0, not as a full turn.
    double sweep = 2 * kPi;
    if (!zq_q_V_equal(start, end, 3)) {
        const Vector a = Point(start) - Point(circle.centre), b = Point(end) - Point(circle.centre);
        // Measured about the normal that was found with the circle. From (1, 0, 0) to (0, 1, 0)
        // about +z this is pi/2, stored below as 90 degrees.
        sweep = MO_angle_about_axis(a.data(), b.data(), circle.normal);
    }
    // Ends that differ, yet lie in the same direction from the centre, leave no angle to describe.
    if (sweep <= kNothing) return nullptr;

    auto* arc = MO_new_attribute<ArcAttributes>();
    arc->radius = circle.radius;
    arc->sweep = toDegrees(sweep);
    std::copy_n(circle.centre, 3, arc->centre);
    std::copy_n(circle.normal, 3, arc->normal);
    std::copy_n(start, 3, arc->start);
    std::copy_n(end, 3, arc->end);
    // Comes last, since the key points are worked out from the fields filled above.
    MO_arc_update_key_points(arc);
    return arc;
}

zq_spline* MO_arc_3pt(const double* start, const double* middle, const double* end, Attributes** attributes,
                      bool wholeCircle) {
    zq_spline* spline = wholeCircle ? zq_bs_cir_3pt(start, middle, end) : zq_bs_carc_3pt(start, middle, end);
    // The record is read off the finished spline, so it describes the curve that was really made.
    // A null spline gives a null record, and handOver deals with both.
    ArcAttributes* arc = MO_arc_attribute_from_spline(spline);
    if (arc) {
        // Makes the parameter run from 0 to the sweep in radians: a quarter circle ends at pi/2.
        zq_bs_chv_ln(spline, 0, toRadians(arc->sweep));
        zq_set_deg_bs(spline, 3);
    }
    return handOver(spline, arc, attributes);
}

// Chooses an x axis in the plane of the arc, completes it to a right-handed system with the normal
// as z, and measures both ends from it. The end angle can be smaller than the start angle when the
// arc passes the x axis.
void MO_arc_start_end_angles(const ArcFields& arc, double& start, double& end, double* x, double* y,
                             double* z) {
    const Normal normal(arc.normal);
    Vector across(1, 0, 0);
    if (std::abs(normal.x()) <= kNothing && std::abs(normal.y()) <= kNothing) {
        // With the normal pointing down, x is turned round and y = z cross x stays (0, 1, 0).
        if (normal.z() < -kNothing) across = -across;
    } else {
        // Away from the vertical, the x axis is horizontal.
        constexpr double kNearlyVertical = 1.0 / 64;
        // Close to the vertical, the product with z becomes very short and its direction unsteady.
        // The product with y gives about (1, 0, 0) for a normal near +z and (-1, 0, 0) near -z,
        // which agrees with the flat case above.
        const bool steep = std::abs(normal.x()) < kNearlyVertical && std::abs(normal.y()) < kNearlyVertical;
        across = cross(steep ? Vector(0, 1, 0) : Vector(0, 0, 1), Vector(normal));
        across.normalize();
    }
    // The axes are written before the angles are measured, because the calls below read x and z.
    put(across, x);
    put(cross(Vector(normal), across), y);
    put(normal, z);
    const Point centre(arc.centre);
    start = toDegrees(MO_angle_about_axis(x, (Point(arc.start) - centre).data(), z));
    end = toDegrees(MO_angle_about_axis(x, (Point(arc.end) - centre).data(), z));
}

// ---- Conics

namespace {

// The values are stored in the records, and the ellipse edits compare with a plain 1, so they must
// not be renumbered. MO_conic_create alone sets kCircle.
enum ConicForm { kEllipse = 1, kHyperbola = 2, kParabola = 3, kCircle = 4 };

/// The plane of a conic and its own coordinates in it. A plane that lies flat has those of the space.
struct ConicPlane {
    ConicPlane(const Vector& a, const Vector& b) {
        const Normal normal(cross(a, b));
        // A normal along z, up or down, keeps the default axes. Coordinates in the plane are then
        // simply x and y, and the height is z.
        if (std::abs(normal.x()) <= kNothing && std::abs(normal.y()) <= kNothing) return;
        z = Vector(normal);
        x = Vector(Normal(a));
        y = cross(z, x);
    }
    // Takes components without shifting the origin, so it serves points and directions alike. For
    // a point, the third component is the height of the plane above the origin: (2, 3, 5) in the
    // flat plane z = 5 gives 5.
    Vector within(const Vector& v) const { return Vector(dot(v, x), dot(v, y), dot(v, z)); }

    Vector x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
};

/// Fills in what all forms have.
ConicAttributes* newConic(ConicForm form, const ConicPlane& plane, const Point& centre,
                          const zq_spline* spline) {
    auto* conic = MO_new_attribute<ConicAttributes>();
    conic->form = form;
    const Vector middle = plane.within(Vector(centre));
    // All points of the plane share this height, so the planar fields below keep two coordinates
    // each.
    conic->height = middle.z();
    double start[5], end[5];  // the points that were given needn't lie on it
    zq_set_pt_soe_bs(spline, 0, start);
    zq_set_pt_soe_bs(spline, 1, end);
    const Vector first = plane.within(Vector(start)), last = plane.within(Vector(end));
    std::copy_n(middle.data(), 2, conic->planarCentre);
    std::copy_n(first.data(), 2, conic->planarStart);
    std::copy_n(last.data(), 2, conic->planarEnd);
    put(plane.x, conic->matrix[0]);
    put(plane.y, conic->matrix[1]);
    put(plane.z, conic->matrix[2]);
    conic->matrix[3][3] = 1;
    return conic;
}

/// The coefficients of an ellipse or hyperbola from its half axes.
bool setCoefficients(ConicAttributes* conic, const ConicPlane& plane, const Vector& a, const Vector& b) {
    // Expects planarCentre and form to be filled in by newConic. Directions go in as unit vectors
    // of the plane, with the lengths separate.
    const Vector u = plane.within(Vector(Normal(a))), v = plane.within(Vector(Normal(b)));
    return zq_coef_ell_hyp(conic->planarCentre, u.data(), a.length(), v.data(), b.length(),
                           conic->form == kHyperbola, 2, conic->coefficients) == 0;
}

// Dividing the dot product by both lengths gives the cosine of the angle, so the tolerance means
// the same for small and large ellipses. An axis of length zero fails the first test.
bool areHalfAxes(const Vector& a, const Vector& b) {
    const double lengths = a.length() * b.length();
    return lengths > kNothing && std::abs(dot(a, b)) <= qxLinear::perpendicular2Tol * lengths;
}

// This is the parameter t of centre + a cos t + b sin t, not the angle seen from the centre. For a
// = (2, 0, 0), b = (0, 1, 0) and the direction (2, 1, 0), both quotients are 1 and t is pi/4,
// though the direction rises by only about 27 degrees. The length of the direction doesn't matter.
double ellipseAngle(const Vector& a, const Vector& b, const Vector& direction) {
    const double angle = std::atan2(dot(direction, b) / b.length2(), dot(direction, a) / a.length2());
    if (std::abs(angle) <= kNothing) return 0;
    return angle < 0 ? angle + 2 * kPi : angle;
}

/// Null when a point lies in the centre.
zq_spline* ellipseSpline(const Point& centre, const Vector& a, const Vector& b, const Point& start,
                         const Point& end) {
    const Vector first = start - centre, last = end - centre;
    if (!(first.length() > kNothing) || !(last.length() > kNothing)) return nullptr;
    constexpr double kSameAngle = 1e-5;
    const double from = ellipseAngle(a, b, first);
    double to = ellipseAngle(a, b, last);
    // The end must lie behind the start. From 3 pi/2 to pi/2 becomes 3 pi/2 to 5 pi/2, and equal
    // angles become a full turn.
    if (to - from < kSameAngle) to += 2 * kPi;
    return zq_bs_ell(centre.data(), a.data(), b.data(), from, to);
}

void describeEllipse(ConicAttributes* conic, const Point& centre, const Vector& a, const Vector& b,
                     const zq_spline* spline) {
    put(centre, conic->centre);
    put(centre + a, conic->majorEnd);
    put(centre - a, conic->oppositeMajor);
    put(centre + b, conic->minorEnd);
    put(centre - b, conic->oppositeMinor);
    // Read from the spline, since the caller's points may give no more than a direction.
    zq_set_pt_soe_bs(spline, 0, conic->start);
    zq_set_pt_soe_bs(spline, 1, conic->end);
    const bool whole = zq_q_V_equal(conic->start, conic->end, 3);
    // Zero stands for the whole ellipse. Otherwise this is the angle of the end, counted from the
    // first axis.
    conic->sweep = whole ? 0 : ellipseAngle(a, b, Point(conic->end) - centre);

    if (!whole) placeKeyPoint(conic, KEY_END, Point(conic->end));
    // The margin keeps a quarter point from doubling the end: with the end at pi, the quarter is
    // placed, but the half is not.
    const auto reaches = [&](double angle) { return whole || conic->sweep > angle + kNothing; };
    if (reaches(kPi / 2)) placeKeyPoint(conic, KEY_QUARTER, centre + b);
    if (reaches(kPi)) placeKeyPoint(conic, KEY_HALF, centre - a);
    if (reaches(3 * kPi / 2)) placeKeyPoint(conic, KEY_THREE_QUARTERS, centre - b);
    // On a whole ellipse the end lies on the start, so it is hidden.
    if (whole) placeKeyPoint(conic, KEY_END, Point(conic->end), kHidden);
    placeKeyPoint(conic, KEY_CENTRE, centre);
    placeKeyPoint(conic, KEY_START, Point(conic->start));
}

}  // namespace

zq_spline* MO_ellipse_create(const double* centre, const double* a, const double* b, const double* start,
                             const double* end, Attributes** attributes) {
    const Point middle(centre);
    const Vector major(a), minor(b);
    // Has to come first, because ellipseAngle divides by the squared lengths of both axes.
    if (!areHalfAxes(major, minor)) return nullptr;
    zq_spline* spline = ellipseSpline(middle, major, minor, Point(start), Point(end));
    if (!spline) return nullptr;
    const ConicPlane plane(major, minor);
    // The spline must exist by now, as newConic reads the ends from it, and setCoefficients in
    // turn needs the planar centre from newConic.
    ConicAttributes* conic = newConic(kEllipse, plane, middle, spline);
    setCoefficients(conic, plane, major, minor);
    describeEllipse(conic, middle, major, minor, spline);
    return handOver(spline, conic, attributes);
}

zq_spline* MO_hyperbola_create(const double* centre, const double* a, const double* b, const double* start,
                               const double* end, Attributes** attributes) {
    const Vector major(a), minor(b);
    if (!areHalfAxes(major, minor)) return nullptr;
    zq_spline* spline = zq_bs_hyper(centre, Normal(major).data(), Normal(minor).data(), major.length(),
                                    minor.length(), start, end);
    if (!spline) return nullptr;
    const ConicPlane plane(major, minor);
    // Of the geometry, this fills the planar fields and the coefficients but not the axis ends
    // that describeEllipse writes. pieceOf gives null for this form.
    ConicAttributes* conic = newConic(kHyperbola, plane, Point(centre), spline);
    setCoefficients(conic, plane, major, minor);
    return handOver(spline, conic, attributes);
}

zq_spline* MO_parabola_create(const double* vertex, const double* focus, const double* start,
                              const double* end, Attributes** attributes) {
    const Vector axis = Point(focus) - Point(vertex);
    if (!(axis.length() > kNothing)) return nullptr;
    const Normal towardsFocus(axis);
    // Which way the curve opens is told by whichever end lies further from the axis.
    const auto fromAxis = [&](const double* point) {
        const Vector v = Point(point) - Point(vertex);
        return v - dot(v, Vector(towardsFocus)) * Vector(towardsFocus);
    };
    const Vector first = fromAxis(start), last = fromAxis(end);
    // An end at the vertex says nothing about the side. With the vertex at the origin, the focus
    // at (1, 0, 0) and ends (0, 0, 0) and (4, 4, 0), the second decides and gives (0, 4, 0). If
    // both ends lie on the axis, there is no plane and the result is null.
    const Vector across = first.length() > last.length() ? first : last;
    if (!(across.length() > kNothing)) return nullptr;

    zq_spline* spline =
        zq_bs_parab(vertex, towardsFocus.data(), Normal(across).data(), axis.length(), start, end);
    if (!spline) return nullptr;
    const ConicPlane plane(axis, across);
    ConicAttributes* conic = newConic(kParabola, plane, Point(vertex), spline);
    const Vector direction = plane.within(Vector(towardsFocus));
    zq_coef_parab(direction.data(), conic->planarCentre, axis.length(), 2, conic->coefficients);
    return handOver(spline, conic, attributes);
}

zq_spline* MO_conic_create(const double* coefficients, const double* start, const double* end,
                           Attributes** attributes) {
    double centre[3] = {}, u[3] = {}, v[3] = {}, a = 0, b = 0;
    const int type = zq_coef_type(coefficients, 2, centre, u, v, &a, &b);
    const double from[3] = {start[0], start[1], 0}, to[3] = {end[0], end[1], 0};
    const Vector first = a * Vector(u);
    Vector second = b * Vector(v);
    // Turns the second axis where needed so that the curve runs counter-clockwise seen from +z.
    // The axes (1, 0) and (0, -1) become (1, 0) and (0, 1).
    if (cross(first, second).z() < 0) second = -second;

    // Puts the caller's own coefficients in place of the computed ones, which may differ by a
    // common factor. The cast holds because the makers called here hand out conic records, and a
    // null spline means that `attributes` was not set.
    const auto keepEquation = [&](zq_spline* spline) {
        if (spline && attributes)
            std::copy_n(coefficients, 6, static_cast<ConicAttributes*>(*attributes)->coefficients);
        return spline;
    };
    switch (type) {
        case ZQ_CONIC_PARABOLA: {
            // For a parabola, `centre` is the vertex, and the first axis leads from there to the
            // focus.
            const Point focus = Point(centre) + first;
            return keepEquation(MO_parabola_create(centre, focus.data(), from, to, attributes));
        }
        case ZQ_CONIC_HYPERBOLA:
            return keepEquation(
                MO_hyperbola_create(centre, first.data(), second.data(), from, to, attributes));
        case ZQ_CONIC_CIRCLE:
        case ZQ_CONIC_ELLIPSE: {
            zq_spline* spline =
                keepEquation(MO_ellipse_create(centre, first.data(), second.data(), from, to, attributes));
            // MO_ellipse_create has marked it as an ellipse, so the form is corrected afterwards.
            if (spline && attributes && type == ZQ_CONIC_CIRCLE)
                static_cast<ConicAttributes*>(*attributes)->form = kCircle;
            return spline;
        }
        default:
            return nullptr;
    }
}

// ---- Free-form pieces, and the way back

CurveAttributes* MO_curve_attribute_from_spline(const zq_spline* spline, bool own) {
    double start[3], end[3];
    if (!spline || spline->dim != 3) return nullptr;
    if (zq_set_pt_soe_bs(spline, 0, start) != 0 || zq_set_pt_soe_bs(spline, 1, end) != 0) return nullptr;
    auto* curve = MO_new_attribute<CurveAttributes>();
    // Without a copy, the caller has to supply the spline or let the record stand for the curve
    // that it hangs on.
    if (own) curve->spline = zq_bs_copy(spline);
    placeKeyPoint(curve, KEY_START, Point(start));
    placeKeyPoint(curve, KEY_END, Point(end));
    return curve;
}

namespace {

/// Takes the second one over. Null when one is missing.
zq_spline* joined(zq_spline* first, zq_spline* second) {
    // One missing piece or a failed merge frees both sides. The null then passes through every
    // further join, so a list gives a whole curve or none.
    if (first && second && zq_bs_merge(first, &second) == 0) return first;
    zq_delete(&first);
    zq_delete(&second);
    return nullptr;
}

zq_spline* rectangleSpline(const RectangleFields& fields) {
    const Point centre(fields.centre);
    // The edges are full side vectors and the centre lies in the middle, hence the halves. Edges
    // (4, 0, 0) and (0, 2, 0) about the origin give the corners (2, 1), (-2, 1), (-2, -1) and (2,
    // -1).
    const Vector u = 0.5 * Vector(fields.edges[0]), v = 0.5 * Vector(fields.edges[1]);
    const Point corners[] = {centre + u + v, centre - u + v, centre - u - v, centre + u - v};
    zq_spline* outline = zq_bs_line_2pt(corners[0].data(), corners[1].data());
    // The index wraps, so the last side returns to the first corner and closes the outline.
    for (int i = 1; i < 4; ++i)
        outline = joined(outline, zq_bs_line_2pt(corners[i].data(), corners[(i + 1) % 4].data()));
    return outline;
}

// The result belongs to the caller and the record stays as it is. Null means that this record
// can't be turned into a spline.
zq_spline* pieceOf(const Attributes* record) {
    switch (record->kind) {
        case ATTRIBUTE_ARC: {
            const auto& arc = static_cast<const ArcAttributes&>(*record);
            // Centre, normal, radius, start and sweep define the arc, and the stored end is not
            // consulted. The sweep is kept in degrees, but the parameter is in radians.
            return zq_bs_carc_ang(arc.centre, arc.normal, arc.radius, arc.start, 0, toRadians(arc.sweep));
        }
        case ATTRIBUTE_CONIC: {
            const auto& conic = static_cast<const ConicAttributes&>(*record);
            const Point centre(conic.centre);
            if (conic.form != kEllipse) return nullptr;
            return ellipseSpline(centre, Point(conic.majorEnd) - centre, Point(conic.minorEnd) - centre,
                                 Point(conic.start), Point(conic.end));
        }
        case ATTRIBUTE_CURVE:
            return zq_bs_copy(static_cast<const CurveAttributes&>(*record).spline);
        case ATTRIBUTE_LINE: {
            const LineFields& line = static_cast<const LineAttributes&>(*record);
            return zq_bs_line_t2pt(0, 1, line.first, line.second);
        }
        case ATTRIBUTE_RECTANGLE:
            return rectangleSpline(static_cast<const RectangleAttributes&>(*record));
        default:
            return nullptr;
    }
}

/// Halves are joined first: a join copies both sides.
zq_spline* joined(std::span<zq_spline*> pieces) {
    // Takes over all pieces and keeps their order. Five are split into two and three, and a single
    // piece is returned as it is.
    if (pieces.size() < 2) return pieces.empty() ? nullptr : pieces[0];
    const size_t half = pieces.size() / 2;
    // Both halves are always joined, even if the first one fails, so that every piece is either
    // used or freed.
    zq_spline* first = joined(pieces.first(half));
    return joined(first, joined(pieces.subspan(half)));
}

}  // namespace

CurveAttributes* MO_attribute_to_curve_attribute(const Attributes* record) {
    if (!record || (record->kind != ATTRIBUTE_ARC && record->kind != ATTRIBUTE_LINE)) return nullptr;
    zq_spline* spline = MO_attribute_is_valid(record) ? pieceOf(record) : nullptr;
    if (spline) zq_set_deg_bs(spline, 3);
    // Asks for no copy, because the new spline itself is given to the record below. If no record
    // comes back, the spline is freed here.
    CurveAttributes* curve = MO_curve_attribute_from_spline(spline, false);
    if (curve)
        curve->spline = spline;
    else
        zq_delete(&spline);
    return curve;
}

zq_spline* MO_spline_from_attributes(const Attributes* list, int degree, bool hasWeights) {
    std::vector<zq_spline*> pieces;
    for (const Attributes* record = list; record; record = record->next) {
        if (!MO_attribute_is_valid(record)) continue;
        zq_spline* piece = pieceOf(record);
        // Free-form pieces are left out of this: they keep the shape that their own spline has.
        if (piece && !hasWeights && record->kind != ATTRIBUTE_CURVE) MO_apply_rational_curve_option(piece);
        if (piece) zq_bs_make_rat(piece);
        // Raises only what is below the wanted degree. Pieces of a higher degree keep theirs.
        if (piece && piece->degree < degree) zq_set_deg_bs(piece, degree);
        // A null piece is added on purpose. It makes the whole result null, where skipping it
        // would close the gap with a wrong curve.
        pieces.push_back(piece);
    }
    return joined(pieces);
}
