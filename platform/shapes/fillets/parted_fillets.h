// Fillets along sides with edges in their surfaces or between them, as a wall over a polyline: one for each
// smooth part, and they meet at the corners.
#pragma once
#include "shapes/fillets/surface_fillets.h"

/// Like `MS_fillet_sides`, which makes them where there are no such edges.
std::vector<SurfaceFillet> MS_fillet_parted_sides(const FaceSide& first, const FaceSide& second,
                                                  const FilletOptions& options);
