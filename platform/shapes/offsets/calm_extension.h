// Surfaces that go on far beyond their ends.
#pragma once
#include "nurbs/fwd.h"

namespace nurbs {
struct Polygon;
}

/// Moves an end of the domain outwards to t. Place, slope and curvature go on from there, and no more than these: over many times the
/// length of a last span its own polynomial would show the slightest unevenness a thousandfold.
void MS_extend_calmly(zq_surface& surface, bool inV, bool atEnd, double t);
/// The same with place and slope alone.
void MS_extend_straight(zq_surface& surface, bool inV, bool atEnd, double t);
/// The same as far as need be, at an even pace: weights stay as they are at the end. Its knot leaves room for another speed behind it, as
/// offsets have where a bend ends.
void MS_extend_evenly(zq_surface& surface, bool inV, bool atEnd, double t);
/// Appends a clamped polygon of the same degree, without knots that the joint doesn't need.
void MS_join(nurbs::Polygon& polygon, const nurbs::Polygon& added);
