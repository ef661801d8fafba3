// Subdivision bodies after a warp: it is their surface that follows, not their cage.
#pragma once
#include <optional>
#include <span>

#include "modelling/cage.h"
#include "modelling/limit_surface.h"
#include "nurbs/fitting/warp.h"

namespace qxWarp {

/// Moves these vertices so that the places of the surface that belong to them go where the warp takes them. Nothing where the warp
/// has no place for one, or the cage has no surface.
std::optional<qxDGD::SubdivControlCage> warpedCage(const qxDGD::SubdivControlCage& rest,
                                                   std::span<const int32_t> vertices, const nurbs::Warp& warp,
                                                   const qxDGA::CageMirror* mirror = nullptr);

}  // namespace qxWarp
