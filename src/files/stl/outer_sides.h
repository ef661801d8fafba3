// Which side of a body is outside: printers fill what triangles turn their backs to.
#pragma once
#include <span>

#include "geometry/meshes/meshes.h"

namespace qxDMA {

/// Turns closed bodies round that are inside out: shells face as the first surface that went into them. One that lies in another body
/// stays as it is, a cavity.
void turnOuterSidesOut(std::span<qxGeom::CompactMesh* const> bodies);

}  // namespace qxDMA
