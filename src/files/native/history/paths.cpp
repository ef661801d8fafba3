#include "files/native/history/paths.h"

#include <algorithm>

#include "scene/node.h"

void writePath(ioWriteContext& io, const Dag_path* path) {
    io(static_cast<int32_t>(MO_dag_path_length(path)));
    if (path)
        for (const Dag_node* group : path->nodes) io.writeReference(group);
}

std::optional<Dag_path> readPath(ioReadContext& io) {
    Dag_path path;
    for (size_t count = io.getCount(); count > 0; --count) path.nodes.push_back(io.getReference<Dag_node>());
    if (std::ranges::find(path.nodes, nullptr) != path.nodes.end()) return std::nullopt;
    // Of a part of a scene, a later instance may be the first: paths don't name that.
    std::erase_if(path.nodes, [](const Dag_node* group) { return !group->prevInstance; });
    return path;
}
