// Trimmed surfaces out of their entities: 144 with 142, and 143 with 141.
#pragma once
#include "files/iges/reading/reasons.h"
#include "files/iges/reading/shapes.h"
#include "nurbs/faces/faces.h"

namespace iges {

struct ReadFaces {
    ZqOwnedFaces faces = {};       ///< on one surface; null where there are none
    Reason reason = Reason::None;  ///< why, or what is missing from them
};
/// Curves in space and in parameters are two ways to the same trims: the better one is taken, and the other one where it fails.
ReadFaces readFaces(const Shapes& shapes, const Entity& entity);

/// The surface that an entity trims.
Ref trimmedSurfaceOf(const Entity& entity);
/// Offsets of planes are some, too. A plane is as large as its trims, and each has its own.
bool isPlane(const File& file, Ref surface);
/// The curves in space that bound it, in the order of the file.
Refs spaceCurvesOf(const File& file, const Entity& entity);

}  // namespace iges
