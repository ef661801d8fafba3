// Surfaces across curves. The sections run along u, in the order given along v, from 0 to 1. They need the same degree and
// the same knots, which `zq_bs_compat` gives them; the results keep both. Null for fewer than two, and for sections that
// don't fit together or lie in one place.
#pragma once
#include <span>

#include "nurbs/fwd.h"

/// Straight lines from section to section.
zq_surface* zq_srf_lin_cmp_bs(std::span<const zq_spline* const> sections);

/// Cubics through all sections with continuous curvature, spaced like them or evenly. A closed surface runs on from the last
/// section to the first one, which is given once.
zq_surface* zq_srf_cub_cmp_bs(std::span<const zq_spline* const> sections, bool closed = false,
                              bool uniform = false);

/// Cubics that pass the inner sections within the tolerance, with fewer spans. Null when that takes as many as there are
/// between them.
zq_surface* zq_srf_cub_cmp_bs_lsq(std::span<const zq_spline* const> sections, double tolerance,
                                  bool uniform = false);
