// Construction points, vectors and planes that get the shapes of containers. All of it can be undone.
#pragma once
#include "vorel/VantorGeometry.h"

struct VO_Displayable;

namespace qxVantor {

/// For what a command shows: it stands on a point that nobody sees, and is made where there is none yet.
bool showEntity(VO_Displayable*& entity, const GeometryContainer& shape);
/// For anybody's. A vector stays where it starts. False, and no change, for what something else holds in another shape.
bool reshapeEntity(VO_Displayable& entity, const GeometryContainer& shape);

}  // namespace qxVantor
