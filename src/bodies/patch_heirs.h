// A face of a cage that is made anew, as whoever cuts in a row of edges does it, gets other patches. They take the place of those that were
// there.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "bodies/subdiv.h"

namespace qxDMD {

/// What it covers of its face in the cage: the corners where u and v start, where u ends, where both do, and where v ends.
struct PatchInCage {
    Dag_node* node;
    std::array<qxLinear::Point, 4> corners;
};
struct PatchHeirs {
    PatchInCage patch;
    std::vector<PatchInCage> heirs;  ///< none where nothing has come in its place
};
/// Each new patch takes the place of the one that lay nearest, and one patch that of several where it is all that is there. Faces that hang
/// together with none of the old corners take nobody's place.
std::vector<PatchHeirs> findPatchHeirs(const Subdiv::Cage& before, std::span<const SubdivFaceRef> leaving,
                                       const Subdiv::Cage& after, std::span<const SubdivFaceRef> coming);

}  // namespace qxDMD
