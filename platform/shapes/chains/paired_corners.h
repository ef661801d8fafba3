// Sections that a surface joins corner by corner. Where all of them go on from lines into the same arcs, as rounded rectangles do, the ends
// of these go together like corners: else a wall between two of them would lead from a flat side into a round corner.
#pragma once
#include <functional>
#include <span>
#include <vector>

#include "nurbs/fwd.h"
#include "shapes/curves/bends.h"

/// In how many pieces a side was drawn says nothing: where there are corners, each piece takes as much of the parameters as it does of the
/// way, and shapes stay. So does all where pieces go together already. These may still begin at any of their corners.
void MC_pass_evenly(std::span<zq_spline* const> sections);
/// Sections that begin alike also get their corners at the same parameters, if all have as many.
void MC_pair_corners(std::span<zq_spline* const> sections);
/// Where these lie then, and ends of arcs with them: ascending shares of the parameters. None where some section has others.
std::vector<double> MC_paired_places(std::span<const zq_spline* const> sections);

/// Each corner, by its share of the way, goes to that share of the parameters, and what lies between along with it.
/// So does what lies at these parameters.
void MC_lead_corners(zq_spline& section, const std::function<double(double)>& lead,
                     std::span<const double> others = {});

/// A closed one: whether it turns there by more than the angle with this cosine.
bool MC_begins_at_corner(const zq_spline& ring, double cosine = kSeenCorner);
