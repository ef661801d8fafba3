// Many faces made into shells at once.
#pragma once
#include <vector>

#include "nurbs/build.h"

namespace nurbs {

/// Shells of the faces that hang together, which it takes over: edges that run together within the tolerance become twins. In each
/// shell all normals lie on the side of its first face's; shells and their faces stand in the order of the list. Splinters that are next
/// to nothing wide go, and their neighbours meet.
std::vector<ZqOwned<zq_shell>> stitched(const std::vector<zq_face*>& faces, double tolerance);

/// So far apart may edges be that users take for joined: `most`, and less where a face is so narrow that its own sides would meet.
double reachAmong(const std::vector<zq_face*>& faces, double most);

/// Edges that never leave the place where they start and have no neighbour, one or several between two that have one, go: those meet there.
void closeTinyEdges(zq_face* face, double tolerance);
bool hasTinyEdges(zq_face* face, double tolerance);

}  // namespace nurbs
