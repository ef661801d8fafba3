// Surfaces by the places at which they are displayed. In each direction every span that isn't empty has as many steps as the
// record's precision says, less one.
#pragma once
#include <optional>
#include <vector>

#include "nurbs/build.h"

struct Spline_surface;

/// From the start to the end of the domain. Empty without a surface.
std::vector<double> MS_sample_parameters(const Spline_surface* record, bool alongV);
/// The nearest of them; the parameter itself without a surface.
double MS_snap_param_to_sample(const Spline_surface* record, bool alongV, double t);
/// The middle between the two that the parameter lies between.
double MS_sample_interval_mid(const Spline_surface* record, bool alongV, double t);

/// Flat pieces between these places, with them for knots. Null for a surface that is such already.
ZqOwned<zq_surface> MS_bilinear_sample_surface(const Spline_surface* record);

/// What a place in the parameters lies on.
struct UvLandmark {
    // A trim edge, with its place among the others, each counted from 0
    zq_tedge* edge = nullptr;
    int face = 0, loop = 0, number = 0;
    double t = 0;  ///< of its curve
    // Without one, a line of samples
    bool alongU = false;  ///< of constant v
    double value = 0;     ///< of the other parameter, where the place is
};
/// Trim edges count before lines, and lines of constant u before the others. `faces` may be null.
std::optional<UvLandmark> MS_classify_uv_point(const Spline_surface* record, zq_face* faces,
                                               const double uv[2], double tolerance);

/// The control point of a curve that lies nearest to a surface.
struct NearestCv {
    int cv = 0;
    double point[3] = {}, onSurface[3] = {}, uv[2] = {};
    double distance = 0;
};
std::optional<NearestCv> MS_cv_closest_to_surface(const zq_spline* curve, const zq_surface* surface);

/// The same as `MC_power_basis_to_unit` and its way back, for the rows of a surface that is one power-basis piece.
void MS_power_basis_to_unit(zq_surface* piece, bool alongV, double from, double to);
void MS_power_basis_to_range(zq_surface* piece, bool alongV, double from, double to);
