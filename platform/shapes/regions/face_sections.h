// Where two trimmed surfaces meet.
#pragma once
#include "nurbs/build.h"

/// Pieces with the same number belong together and have one parameter in common. Null when the faces don't meet, or lie on each
/// other over an area.
struct FaceSections {
    ZqOwned<zq_curve> onFirst, onSecond;  ///< in the surfaces' parameters
};
/// The faces are rings; null means the whole surface.
FaceSections MS_intersect_surfaces_on_faces(const zq_surface* first, const zq_face* firstFaces,
                                            const zq_surface* second, const zq_face* secondFaces);
