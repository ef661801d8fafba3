// Curves laid onto a surface as onto a map: two of their coordinates say where.
#pragma once
#include <optional>

#include "shapes/regions/uv_curve.h"

/// The part of the world that the surface stands for. Its corners are those of the surface's parameters.
struct MappedBox {
    int axisU = 0, axisV = 1;  ///< of x, y and z
    double minU = 0, maxU = 1, minV = 0, maxV = 1;

    /// Axes that there are, and sides with a length.
    bool isUsable() const;
};

/// What of the curve comes to lie on the surface, piece by piece. `byLength` measures shares of the box's sides by the length of the
/// surface's lines, else by its parameters. Nothing for a box or a curve that can't be used.
std::optional<UvCurves> MO_map_onto_surface(const zq_spline& curve, const zq_surface& surface,
                                            const MappedBox& box, bool byLength, double tolerance);

/// The place that has these shares of the lengths of both lines through it, from 0 to 1. False where it isn't found.
bool MS_arclen_params_at_fractions(const zq_surface& surface, double shareU, double shareV, double tolerance,
                                   double* uv);
