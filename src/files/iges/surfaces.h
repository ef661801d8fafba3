// Surfaces without trims as entities.
#pragma once
#include "files/iges/entity_list.h"
#include "files/iges/options.h"
#include "nurbs/build.h"

namespace iges {

/// How geometry gets from the scene to its place in the file.
struct Placement {
    double matrix[4][4];
    bool isFlipped = false;  ///< its normals have to point to the other side there
};

/// A copy of the surface, of the kind that the options ask for as far as it can be had.
ZqOwned<zq_surface> preparedCopy(const zq_surface& surface, const Options& options);

/// These two want one that is prepared and placed.
Ref addSurface(EntityList& list, const zq_surface& surface, const Options& options, Role role);
/// Its lines of constant u and v as curves: as many as the precisions say from one knot to the next, both included.
void addIsoparms(EntityList& list, const zq_surface& surface, int precisionU, int precisionV,
                 const Options& options);

}  // namespace iges
