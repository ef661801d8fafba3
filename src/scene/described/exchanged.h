// Descriptions of curves and surfaces as files of other programs have them: arcs and conics lie in a plane of constant z, and a
// matrix carries them to their place.
#pragma once
#include <optional>

#include "scene/described/curve_attributes.h"

// ---- What a file says, as records. Null for numbers that make no such thing. Points have as many numbers as their names say.

/// Counter-clockwise, all round where the ends are one.
ArcAttributes* MO_arc_attribute_from_planar(double height, const double* centre2, const double* start2,
                                            const double* end2);
/// a x² + b x y + c y² + d x + e y + f = 0, counter-clockwise where it closes.
ConicAttributes* MO_conic_attribute_make(const double* coefficients6, double height, const double* start2,
                                         const double* end2);
/// a x + b y + c z = d
PlaneAttributes* MO_plane_attribute_make(const double* coefficients4, const double* place3, double length,
                                         uint16_t word);
CentreRadiusAttributes* MO_centre_radius_attribute_make(const double* centre3, double radius);
/// The head of a list that goes on with the axis and the profile, which it takes over.
RevolvedAttributes* MO_revsurf_attribute_make(AxisAttributes* axis, Attributes* profile, double startAngle,
                                              double endAngle);
/// Hangs a new record on a curve or surface, behind those that are there. Frees it, and answers false, where that can't be.
bool MO_node_attach_new_attribute(Dag_node* node, Attributes* record);

// ---- What a file is told. Conics have their centre, or a parabola its vertex, in the middle of their plane, and lie along its
// axes.

/// Neither stretched nor sheared by its matrix.
struct MO_PlanarForm {
    double height = 0;
    double centre[2] = {}, start[2] = {}, end[2] = {};
    double matrix[4][4] = {};
};
MO_PlanarForm MO_arc_attribute_iges_data(const ArcFields& arc);

struct MO_PlanarConic : MO_PlanarForm {
    double coefficients[6] = {};
    int form = 0;  ///< 1 ellipse, 2 hyperbola, 3 parabola
};
/// Nothing where the record's own matrix stretches it unevenly.
std::optional<MO_PlanarConic> MO_conic_attribute_iges_data(const ConicAttributes& conic);

/// What a free-form piece was: 0 anything, 1 line, 2 circle, 3 ellipse, 4 parabola, 5 hyperbola.
int MO_curve_attribute_iges_form(const CurveFields& curve);

/// The parts of a revolved surface. Nothing where the list isn't whole.
struct MO_RevolvedParts {
    const AxisAttributes* axis;
    const Attributes* profile;
};
std::optional<MO_RevolvedParts> MO_revsurf_attribute_parts(const RevolvedAttributes& revolved);

/// The record couldn't follow such a matrix: it stretches unevenly or shears.
bool MO_attribute_needs_conversion(const Attributes* record, const double (*matrix)[4]);
