/*
 * Finds the row of a kind by its number, in a fixed list of pointers to the rows, and answers null
 * for a number that no row has.
 */
#include "animation/kinds/kinds.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr const AI_Kind* kKinds[] = {&AI_nodes,         &AI_curveVertices, &AI_surfaceVertices,
                                     &AI_cameras,       &AI_windows,       &AI_universes,
                                     &AI_shaderEntries, &AI_lights,        &AI_clusterPercentages,
                                     &AI_imagePlanes,   &AI_constraints};

}  // namespace

const AI_Kind* AI_kind(int32_t kind) {
    const auto found = std::ranges::find(kKinds, kind, &AI_Kind::kind);
    return found == std::end(kKinds) ? nullptr : *found;
}
