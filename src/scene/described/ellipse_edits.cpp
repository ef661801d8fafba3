/*
 * Changes ellipses inside an object while their arcs keep the same angles. Each edit copies the
 * record into an Ellipse, alters centre or axes there and passes it to reshape. That carries start
 * and end over to the new shape, rebuilds the record and lets the chain follow, all within one
 * DAG_edit_attributes call.
 */
#include "scene/described/ellipse_edits.h"

#include <cmath>
#include <utility>

#include "base/linear.h"
#include "nurbs/build.h"
#include "options/global.h"
#include "scene/described/chain.h"
#include "scene/described/described_curves.h"
#include "scene/shapes/spline_edits.h"

using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::toRadians;
using qxLinear::Vector;

namespace {

/// centre + a cos t + b sin t
struct Ellipse {
    explicit Ellipse(const ConicFields& conic)
        : centre(conic.centre), a(Point(conic.majorEnd) - centre), b(Point(conic.minorEnd) - centre) {}

    /// The same angle on another ellipse.
    Point carry(const Point& place, const Ellipse& other) const {
        // The two quotients are the cosine and sine of the place on this ellipse, and they are
        // applied to the other's axes. The tip of b has 0 and 1, so it lands on the tip of the
        // other b.
        const Vector spoke = place - centre;
        return other.centre + dot(spoke, a) / a.length2() * other.a + dot(spoke, b) / b.length2() * other.b;
    }

    // Must stay declared before a and b, whose initialisers read it.
    Point centre;
    Vector a, b;
};

// A null record is answered with false, as is a conic marked as a circle.
bool isEllipse(const Attributes* record) {
    const auto* conic = dynamic_cast<const ConicAttributes*>(record);
    return conic && conic->form == 1 && MO_attribute_is_valid(record);
}

bool reshape(Spline_surface* ss, ConicAttributes* ellipse, const Ellipse& shape) {
    return DAG_edit_attributes(ss, [&](Attributes* list) {
        // The chain is set up before the ellipse changes. `former` and both ends are copies,
        // because the reshape overwrites the record.
        MO_Chain chain(list);
        const Ellipse former(*ellipse);
        const Point start(ellipse->start), end(ellipse->end);
        return MO_ellipse_reshape(*ellipse, shape.centre, shape.a, shape.b, former.carry(start, shape),
                                  former.carry(end, shape)) &&
               chain.follow(*ellipse);
    });
}

}  // namespace

bool MO_ellipse_reshape(ConicAttributes& ellipse, const Point& centre, const Vector& a, const Vector& b,
                        const Point& start, const Point& end) {
    // Builds a complete new ellipse just for its record and drops the spline. If that fails, the
    // given ellipse is unchanged.
    Attributes* made = nullptr;
    zq_spline* spline = MO_ellipse_create(centre.data(), a.data(), b.data(), start.data(), end.data(), &made);
    if (!spline) return false;
    zq_delete(&spline);
    MO_take_attribute_values(&ellipse, made);
    return true;
}

bool MO_ellipse_move_axis_point(Spline_surface* ss, ConicAttributes* ellipse, const double* point,
                                MO_EllipsePoint which, MO_EllipseDrag how) {
    if (!ss || !isEllipse(ellipse) || !point) return false;
    const bool isMajor = which == MO_MAJOR_END || which == MO_OPPOSITE_MAJOR;
    const double side = which == MO_MAJOR_END || which == MO_MINOR_END ? 1 : -1;
    Ellipse shape(*ellipse);
    Vector &axis = isMajor ? shape.a : shape.b, &other = isMajor ? shape.b : shape.a;
    // Taken before `axis` is written, since that reference changes the shape itself.
    const Vector normal = cross(shape.a, shape.b);
    const double former = axis.length();

    const Point target(point), opposite = shape.centre - side * axis;
    // The opposite end stays put here. With centre 0 and half axis 2, dragging the end from 2 to 6
    // leaves -2 fixed, so the centre moves to 2 and the half axis becomes 4.
    if (!how.keepsCentre) shape.centre = opposite + 0.5 * (target - opposite);
    axis = side * (target - shape.centre);
    double length = other.length();
    if (!how.keepsOtherAxis) {
        double ratio = 0;  // of the second axis to the first
        // With a ratio of 0.5, a first axis of 4 gives a second of 2, and a second of 2 gives a
        // first of 4.
        if (tuiGetDouble(nullptr, "mo_ellipse_axis_ratio", &ratio) && ratio > 0)
            length = isMajor ? ratio * axis.length() : axis.length() / ratio;
        else
            length *= axis.length() / former;
    }
    // The order of the factors keeps the normal on its side, so the ellipse goes on running the
    // same way round.
    const Vector across = isMajor ? cross(normal, axis) : cross(axis, normal);
    other = length * Vector(Normal(across));
    return reshape(ss, ellipse, shape);
}

bool MO_ellipse_set_axis_length(Spline_surface* ss, ConicAttributes* ellipse, double length, bool major) {
    if (!isEllipse(ellipse) || !(length > 0) || !std::isfinite(length)) return false;
    const Ellipse shape(*ellipse);
    // The length is that of the full axis: 10 puts the end 5 from the centre.
    const Point end = shape.centre + length / 2 * Vector(Normal(major ? shape.a : shape.b));
    return MO_ellipse_move_axis_point(ss, ellipse, end.data(), major ? MO_MAJOR_END : MO_MINOR_END);
}

bool MO_ellipse_move_centre(Spline_surface* ss, ConicAttributes* ellipse, const double* centre) {
    if (!ss || !isEllipse(ellipse) || !centre) return false;
    Ellipse shape(*ellipse);
    shape.centre = Point(centre);
    return reshape(ss, ellipse, shape);
}

double MO_ellipse_sweep_option() {
    double degrees = 360;
    tuiGetDouble(nullptr, "mo_ellipse_sweep", &degrees);
    // A full turn is given as 0, just as the sweep of a whole ellipse is stored.
    return degrees == 360 ? 0 : toRadians(degrees);
}
