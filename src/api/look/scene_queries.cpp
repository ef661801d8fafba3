// VoUniverseExt: which nodes look like what, and what surrounds them.
#include <algorithm>
#include <memory>
#include <unordered_set>
#include <vector>

#include "api/core/guards.h"
#include "api/look/combined.h"
#include "api/look/worn.h"
#include "api/scene/walks.h"
#include "scene/look/render_info.h"
#include "shading/environment.h"
#include "shading/plugin_data.h"
#include "universe/universe.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoUniverse.h"
#include "vorel/VoUniverseExt.h"

// ---- Finding nodes

namespace {

using Nodes = std::vector<std::unique_ptr<VoDagNode>>;

// The type says what the untyped value points to: a VoObjectType, a VoShader or a VoLayer. The
// cast can't check this, so the caller has to pass the matching pair. Shaders and layers are
// compared with VoAreEqual, because the wrapper fetched here is a different object from the
// caller's even when both stand for the same thing.
bool matches(const VoDagNode& node, VoUniverseExt::SearchType type, const void* value) {
    switch (type) {
        case VoUniverseExt::kByType:
            return node.type() == *static_cast<const VoObjectType*>(value);
        case VoUniverseExt::kByShader: {
            const std::unique_ptr<VoShader> shader(VoUniverseExt::nodeFirstShader(&node));
            return VoAreEqual(shader.get(), static_cast<const VoShader*>(value));
        }
        case VoUniverseExt::kByLayer: {
            const std::unique_ptr<VoLayer> layer(node.layer());
            return VoAreEqual(layer.get(), static_cast<const VoLayer*>(value));
        }
    }
    // Reached only by a search type outside the three cases, which matches nothing.
    return false;
}

/// In the order of the scene, up to that many. A node that several instances show is one.
Nodes find(VoUniverseExt::SearchType type, const void* value, size_t most) {
    Nodes found;
    if (!value) return found;
    // Remembers records, not wrappers, since each branch that shows a node may come with a wrapper
    // of its own.
    std::unordered_set<const Dag_node*> seen;
    api::walkBranches(VoUniverse::firstDagNode(), [&](VoDagNode& node) {
        // The order of the tests matters. Groups are dropped before they reach the set, and a node
        // enters it whether or not it matches, so the costlier matches runs once per record. What
        // is kept is a copy, because the walk's own wrapper is only lent to this callback.
        if (!node.asGroupNodePtr() && seen.insert(recordOf<Dag_node>(&node)).second &&
            matches(node, type, value))
            found.emplace_back(static_cast<VoDagNode*>(node.copyWrapper()));
        // The walk goes on while there is room. With a limit of 1, the first match makes the size
        // 1 and this turns false.
        return found.size() < most;
    });
    return found;
}

// Passes ownership to the caller, who has to delete each wrapper and then the array with delete[].
// When nothing was found, nodes and count stay as they were and the result is kInvalidArgument.
VoStatusCode handOver(Nodes& found, VoDagNode**& nodes, int& count) {
    if (found.empty()) return kInvalidArgument;
    nodes = new VoDagNode*[found.size()];
    std::ranges::transform(found, nodes, [](auto& node) { return node.release(); });
    count = static_cast<int>(found.size());
    return kSuccess;
}

}  // namespace

VoStatusCode VoUniverseExt::search(SearchType type, const void* value, VoDagNode**& nodes, int& count) {
    Nodes found = find(type, value, SIZE_MAX);
    return handOver(found, nodes, count);
}
VoStatusCode VoUniverseExt::search(SearchType type, const void* value, int capacity, VoDagNode** nodes,
                                   int& count) {
    if (!nodes || capacity < 1) return kInvalidArgument;
    // Slots behind the last match stay null. With a capacity of 5 and two matches, slots 2 to 4
    // are null and count is 2. Finding nothing is a success with a count of 0 here, unlike in the
    // overload that allocates.
    std::fill_n(nodes, capacity, nullptr);
    Nodes found = find(type, value, static_cast<size_t>(capacity));
    std::ranges::transform(found, nodes, [](auto& node) { return node.release(); });
    count = static_cast<int>(found.size());
    return kSuccess;
}
VoStatusCode VoUniverseExt::refineSearch(SearchType type, const void* value, VoDagNode* const* nodes,
                                         int numNodes, VoDagNode**& found, int& count) {
    Nodes matching;
    // A null value or a null array skips the loop, so handOver reports kInvalidArgument just as
    // for no match. Invalid wrappers are passed over. Unlike find, this neither drops groups nor
    // joins duplicates: a node listed twice comes back twice.
    for (int i = 0; value && nodes && i < numNodes; ++i)
        if (VoIsValid(nodes[i]) && matches(*nodes[i], type, value))
            matching.emplace_back(static_cast<VoDagNode*>(nodes[i]->copyWrapper()));
    return handOver(matching, found, count);
}

VoShader* VoUniverseExt::nodeFirstShader(const VoDagNode* node) {
    return api::firstShader(DAG_get_render_info(recordOf<Dag_node>(node), true));
}
VoSwitchShader* VoUniverseExt::nodeSwitchShader(const VoDagNode* node) {
    return api::switchShader(DAG_get_render_info(recordOf<Dag_node>(node), true));
}

// ---- The environment

static const AR_EnvironmentInfo* environment() {
    return IR_first_environment(VO_getShaderList());
}

double VoUniverseExt::getEnvGroundPlaneHeight() {
    // A scene without an environment gives 0, which can't be told from a plane that lies at height
    // 0.
    return environment() ? environment()->groundPlane.height : 0;
}
const char* VoUniverseExt::getEnvIBLFileName() {
    const AR_EnvironmentInfo* around = environment();
    // The text belongs to the environment's record and isn't copied for the caller. An environment
    // without an image answers null, not an empty string.
    return around && !around->imageLighting.image.empty() ? around->imageLighting.image.c_str() : nullptr;
}
VoStatusCode VoUniverseExt::getEnvIBLParameters(float& rotation, float& gamma, float& exposure,
                                                float& saturation) {
    // The file name decides whether there is image lighting at all. It also proves that
    // environment() isn't null for the next line. On failure the four outputs keep their old
    // values.
    if (!getEnvIBLFileName()) return kFailure;
    const AR_ImageLighting& lighting = environment()->imageLighting;
    rotation = lighting.rotation;
    gamma = lighting.gamma;
    exposure = lighting.exposure;
    saturation = lighting.saturation;
    return kSuccess;
}

VoStatusCode VoUniverseExt::getRenderSceneData(const char* name, unsigned long long& size,
                                               const char*& data) {
    if (!name || !*name) return kInvalidArgument;
    const AR_PluginData* all = AR_plugin_data();
    if (!all) return kInvalidWrapper;
    // A missing name sets size to 0 and data to null before kFailure is returned, while the two
    // early returns above leave both outputs alone. The data handed out is the stored entry's own,
    // so it lasts no longer than that entry stays unchanged.
    const auto found = all->find(name);
    const bool isThere = found != all->end();
    size = isThere ? found->second.size() : 0;
    data = isThere ? found->second.data() : nullptr;
    return isThere ? kSuccess : kFailure;
}
