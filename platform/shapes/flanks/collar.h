// Surfaces that grow out of a mesh, beside a line on it: its border, or a curve.
#pragma once
#include <span>

#include "meshes/meeting.h"
#include "meshes/places.h"
#include "nurbs/build.h"

struct CollarOptions {
    int32_t degree = 5;  ///< along the line
    int32_t spans = 1;   ///< along the line, at least: there are as many as it takes to follow that
    double length = 1;   ///< how far the surface grows
};

/// It leaves the line as the mesh comes to it, to the right of the line, seen from outside; u runs along the line. A closed line
/// has its first point again as the last. It follows the line within the tolerance, or as near as the mesh's noise lets it be
/// smooth. At the line's corners it has an edge, and goes as far from both sides. Null where there is no mesh to go on from, and
/// where two corners would run across each other.
ZqOwned<zq_surface> MS_grow_collar(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                                   std::span<const qxLinear::Point> line, const CollarOptions& options,
                                   double tolerance);
