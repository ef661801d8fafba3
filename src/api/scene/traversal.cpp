// VoUniverseExt: through the branches of the scene.
#include <cstring>
#include <utility>

#include "api/core/guards.h"
#include "api/scene/walks.h"
#include "scene/hanging/program_data.h"
#include "scene/symmetry/symmetry_view.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoUniverseExt.h"

VoStatusCode VoUniverseExt::traverseDag(VoDagNode* start, void* first, void* second, int& limit,
                                        TraverseFunction group, TraverseFunction leaf) {
    if (!VoIsValid(start) || limit == 0) return kSuccess;
    api::walkBranches(static_cast<VoDagNode*>(start->copyWrapper()), [&](VoDagNode& node) {
        const TraverseFunction function = node.asGroupNodePtr() ? group : leaf;
        if (function && function(&node, first, second) == 0) --limit;
        return limit != 0;
    });
    return kSuccess;
}
VoStatusCode VoUniverseExt::traverseDag(VoDagNode* start, void* first, void* second, TraverseFunction group,
                                        TraverseFunction leaf) {
    int noLimit = -1;
    return traverseDag(start, first, second, noLimit, group, leaf);
}

int VoUniverseExt::compareVoObjectNames(const void* first, const void* second) {
    const auto wrapperAt = [](const void* place) {
        return place ? *static_cast<const VoObject* const*>(place) : nullptr;
    };
    const VoObject *a = wrapperAt(first), *b = wrapperAt(second);
    if (!VoIsValid(a) || !VoIsValid(b)) return VoIsValid(b) - VoIsValid(a);
    const auto nameOf = [](const VoObject* object) { return object->name() ? object->name() : ""; };
    const int order = std::strcmp(nameOf(a), nameOf(b));
    return (order > 0) - (order < 0);
}

VoDagNode* VoUniverseExt::findDagNodeWithPersistenID(const VoDagNode* start, int id) {
    constexpr int kProgramsOwn = 1;
    Dag_node* from = MO_symm_place(recordOf<Dag_node>(start));
    if (!from) from = VO_getWorld();
    for (DagEachNodeOnceWalker walk(from, true); walk.notAtEnd(); walk.nextSkipInstances()) {
        const MO_PersistentId* found = MO_node_get_pid(walk.current(), kProgramsOwn);
        if (found && found->words[0] == id) return VoFriend::constructDagNode(walk.current());
    }
    return nullptr;
}
