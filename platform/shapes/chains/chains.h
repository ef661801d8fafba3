// Curves that bound something: whether they run the same way, and their order round it.
#pragma once
#include <optional>
#include <span>

#include "nurbs/fwd.h"

bool MC_curves_run_opposite(const zq_spline* a, const zq_spline* b);

/// One side of a boundary. Its curve decides; what belongs to it turns round with it, and may be null.
struct MC_ChainEntry {
    zq_spline* companion = nullptr;
    zq_spline* curve = nullptr;
    void* data = nullptr;
};

/// Puts the sides in order behind the first one, each turned so that it starts where the one before ended, or next to it.
/// False when a gap is wider than ten times the tolerance, also between the last one and the first.
bool MC_chain_orient_curves(std::span<MC_ChainEntry> sides, double tolerance);
/// The same for a patch: sides that face each other run the same way.
bool MC_chain_orient_four(std::span<MC_ChainEntry, 4> sides, double tolerance);
/// Three sides; the first one may be turned too. It runs towards the second; the others run against it, round the triangle.
bool MC_chain_orient_three(std::span<MC_ChainEntry, 3> sides, double tolerance);

/// Whether a curve turns to the right on the whole, looking along a unit axis. Nothing for curves without a length and those
/// that run along the axis; false for straight ones.
std::optional<bool> MC_turning_sense(const zq_curve* curve, const double* axis);
