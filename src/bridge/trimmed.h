// Surfaces as graph runners know them: smooth ones, each with the faces that trims have left of it, whose loops run in its parameters.
#pragma once
#include <optional>

#include "nurbs/faces/faces.h"
#include "vorel/VantorGeometry.h"

struct Dag_node;

namespace qxVantor {

/// All of a surface or a shell where it lies in the world, cut at its creases. The matrix is what follows. A null one tells of a part
/// that can't be sent.
std::vector<std::shared_ptr<SurfaceContainer>> smoothSurfaces(const Dag_node* node,
                                                              const double matrix[4][4]);

/// The faces on a surface of the caller's that has the container's parameters. Null for all of it. Nothing for loops that bound nothing.
std::optional<ZqOwnedFaces> buildFaces(const SurfaceContainer& container, const zq_surface& surface);

}  // namespace qxVantor
