// Sections that a surface is to pass through without a twist.
#pragma once
#include <span>

#include "base/linear/points.h"
#include "nurbs/fwd.h"

/// Turned about as little as takes one direction to the other.
qxLinear::Vector MC_turned_along(const qxLinear::Vector& v, qxLinear::Vector from, qxLinear::Vector to);

/// Closed ones are compared by the way round, wherever each of them begins.
bool MC_sections_run_opposite(const zq_spline& before, const zq_spline& section);

/// All run the way the first one does, and where all are closed they begin alike.
void MC_turn_alike(std::span<zq_spline* const> sections);

/// Closed sections that run the same way round begin on the same side, those with corners at the one that belongs to the other's. The first that
/// begins at a corner leads, or else the first that has one, or the first of all. Mere points have no side.
void MC_begin_alike(std::span<zq_spline* const> rings);
