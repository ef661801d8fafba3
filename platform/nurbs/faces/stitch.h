// Many faces made into shells at once.
#pragma once
#include <algorithm>
#include <array>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/numbers/tolerances.h"

namespace nurbs {

/// Shells of the faces that hang together, which it takes over: edges that run together within the tolerance become twins, as in
/// `zq_sh_join_face_e`. In each shell all normals lie on the side of its first face's; shells and their faces stand in the order of
/// the list.
std::vector<ZqOwned<zq_shell>> stitched(const std::vector<zq_face*>& faces, double tolerance,
                                        int checkpoints);

/// Edges that never leave the place where they start and have no neighbour, between two that have one, go: those meet there.
void closeTinyEdges(zq_face* face, double tolerance);

/// The tolerances to join edges with, one after the other. A wall can be thinner than the gap that the user allows: those that
/// really meet come first, and what lies on its other side is no neighbour then.
inline std::array<double, 2> joiningSteps(double tolerance) {
    return {std::min(tolerance, ZQ_tol_dist), tolerance};
}

/// Joins the edges of two faces, and answers how many. For each whose normals lie on one side `sameSide` grows, for others it falls.
int joinFaces(zq_face* a, zq_face* b, double tolerance, int checkpoints, int& sameSide);

}  // namespace nurbs
