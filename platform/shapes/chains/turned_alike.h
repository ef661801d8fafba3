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

/// A ring begins there from then on. One that was joined from pieces may be open: its ends only happen to meet.
void MC_begin_at(zq_spline& ring, double t);

/// Which places of two rings a surface joins: those at the same share of their domains, or of their lengths.
enum class RingPairs : bool { ByParameter, ByLength };

/// Closed sections that run the same way round begin where they go together best all round, those with corners at one of them. The first
/// that begins at a corner leads, or else the first that has one, or the first of all. Mere points have no side.
void MC_begin_alike(std::span<zq_spline* const> rings, RingPairs pairs = RingPairs::ByParameter);

/// The same for rings that only go by their lengths, whatever corners they have: each begins where it runs most like the last one. The first
/// one begins at a corner, if it has any.
void MC_begin_evenly(std::span<zq_spline* const> rings);
