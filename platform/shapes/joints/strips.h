// Surfaces along their boundaries, as two curves with one parameter: one follows the boundary, the other one carries a unit
// vector along it.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "nurbs/build.h"

/// A boundary: a surface, and a curve in its parameters. They stay their owners'.
struct StripSide {
    const zq_surface* surface = nullptr;
    const zq_spline* uvCurve = nullptr;
};

/// Both curves run from 0 to 1 and have no weights.
struct MO_Strip {
    ZqOwned<zq_spline> along, vectors;
};

/// Chains sides in their order, as long as each one meets an end of the chain so far: within the distance, and with normals
/// that differ by less than the angle (radians), or by less than that from pointing against each other. One strip for each
/// chain, or with `each` one for every side; they meet where their sides do. It carries the surface's normal, on the same side
/// all along a chain as the first one has it. Sides that can't be used are left out.
std::vector<MO_Strip> MO_build_strips(std::span<const StripSide> sides, double distance, double angle,
                                      bool each = false);

/// One that carries the direction across the boundary, along the surface: to the left, with the normal up.
std::optional<MO_Strip> MO_strip_from_contact(const StripSide& side);

/// One curve (or one of the vectors) of strips that follow each other. Null without any.
ZqOwned<zq_spline> MO_strip_list_join(std::span<const MO_Strip> strips, bool vectors);
