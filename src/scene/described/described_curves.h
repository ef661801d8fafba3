// Curves that know what they are: lines, arcs and conics as splines together with their attributes, and the way back, from
// the attributes to a spline.
//
// Makers answer null, and leave `attributes` alone, for points and numbers that make no such curve. Spline and attributes
// belong to the caller, who hangs one on the other with MO_attach_attribute.
#pragma once
#include "scene/described/curve_attributes.h"

/// From 0 to 1. Null for points closer than 1e-6.
zq_spline* MO_line_spline(const double* from, const double* to, Attributes** attributes, int degree = 3);
/// A cubic through three points, or the whole circle. The parameter is the angle.
zq_spline* MO_arc_3pt(const double* start, const double* middle, const double* end, Attributes** attributes,
                      bool wholeCircle);

/// centre + a cos t + b sin t, for two half axes at right angles, from the direction of one point to that of another; all
/// round where they agree. The parameter is t.
zq_spline* MO_ellipse_create(const double* centre, const double* a, const double* b, const double* start,
                             const double* end, Attributes** attributes);
/// The first half axis leads to the branches. The points choose one and how far it reaches.
zq_spline* MO_hyperbola_create(const double* centre, const double* a, const double* b, const double* start,
                               const double* end, Attributes** attributes);
/// In the plane of vertex, focus and the end points.
zq_spline* MO_parabola_create(const double* vertex, const double* focus, const double* start,
                              const double* end, Attributes** attributes);
/// Of the six coefficients of an equation in the plane z = 0, between two points of two coordinates. Closed conics run
/// counter-clockwise. Null for equations of lines and of nothing.
zq_spline* MO_conic_create(const double* coefficients, const double* start, const double* end,
                           Attributes** attributes);

// ---- Attributes of what there is already. Null where it is something else.

LineAttributes* MO_line_attribute_from_points(const double* from, const double* to);
ArcAttributes* MO_arc_attribute_from_spline(const zq_spline* spline);
/// A free-form piece. With `own`, it keeps a copy of the spline.
CurveAttributes* MO_curve_attribute_from_spline(const zq_spline* spline, bool own);

/// A free-form piece in the place of an arc or a line, with its key points. Null for others.
CurveAttributes* MO_attribute_to_curve_attribute(const Attributes* record);

/// The spline that a list describes, its pieces joined end to start, of at least this degree; those without length don't
/// count. Without `hasWeights`, round ones get them only where the user's options allow that. Null for lists with other kinds than
/// lines, arcs, ellipses, rectangles and free-form pieces that have their own spline.
zq_spline* MO_spline_from_attributes(const Attributes* list, int degree = 3, bool hasWeights = true);

// ---- Arcs

/// The angle that turns a into b about the axis, from 0 to 2 pi.
double MO_angle_about_axis(const double* a, const double* b, const double* axis);
/// In degrees from 0 to 360 about z, and the axes that they are measured in: those of the space itself where the arc lies
/// flat in it.
void MO_arc_start_end_angles(const ArcFields& arc, double& start, double& end, double* x, double* y,
                             double* z);
/// What has been changed isn't the arc that the planar form tells of.
void MO_arc_drop_planar_form(ArcFields& arc);
/// Puts centre, ends and quarters of an arc where its fields say.
void MO_arc_update_key_points(ArcAttributes* arc);
