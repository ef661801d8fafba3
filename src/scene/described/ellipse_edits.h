// Reshaping ellipses through what they were built as. As with arcs and lines (scene/described/attribute_edits.h) the rest of the
// curve follows; undoable, and false when the shape can't be had, with nothing changed.
//
// An arc of an ellipse keeps the angles that it reaches from and to, counted along the axes.
#pragma once
#include "base/linear/points.h"
#include "scene/described/curve_attributes.h"

struct Spline_surface;

enum MO_EllipsePoint { MO_OPPOSITE_MAJOR = 1, MO_MAJOR_END = 2, MO_OPPOSITE_MINOR = 3, MO_MINOR_END = 4 };
struct MO_EllipseDrag {
    bool keepsCentre = true;  ///< else the opposite end stays
    bool keepsOtherAxis =
        true;  ///< else it keeps its proportion, which the option "mo_ellipse_axis_ratio" may set
};

/// Drags one end of an axis; the ellipse turns with it.
bool MO_ellipse_move_axis_point(Spline_surface* ss, ConicAttributes* ellipse, const double* point,
                                MO_EllipsePoint which, MO_EllipseDrag how = {});
/// The length from end to end. Centre and other axis stay.
bool MO_ellipse_set_axis_length(Spline_surface* ss, ConicAttributes* ellipse, double length, bool major);
bool MO_ellipse_move_centre(Spline_surface* ss, ConicAttributes* ellipse, const double* centre);

/// The record alone, from its half axes and the directions of its ends. False for what makes no ellipse.
bool MO_ellipse_reshape(ConicAttributes& ellipse, const qxLinear::Point& centre, const qxLinear::Vector& a,
                        const qxLinear::Vector& b, const qxLinear::Point& start, const qxLinear::Point& end);

/// How far new ellipses reach by the option "mo_ellipse_sweep", in radians; 0 all round.
double MO_ellipse_sweep_option();
