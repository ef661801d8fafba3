#include "commands/trim/tool_stages.h"

#include <algorithm>

#include "commands/trim/stage_read.h"
#include "geometry/trims/stages.h"
#include "scene/shapes/surface_curves.h"

std::shared_ptr<const zq_face> ToolStages::facesOf(Dag_node* tool, bool areCutAlong, int most) {
    const int32_t now = std::min(DAG_get_trim_face_count(tool), most);
    auto its = std::ranges::find(all, tool, &Entry::tool);
    if (its == all.end()) its = all.insert(all.end(), {tool, now});
    its->stages = areCutAlong ? std::min(its->stages, now) : now;
    return MO_faces_read(tool, its->stages);
}

bool ToolStages::isLeft(Dag_node* tool) const {
    const auto its = std::ranges::find(all, tool, &Entry::tool);
    if (its == all.end()) return !DAG_is_trimmed_away(tool);
    const auto left = trimFacesAt(tool, std::min(its->stages, DAG_get_trim_face_count(tool)));
    return !left || left->ring;
}

std::vector<int32_t*> ToolStages::counted(const Dag_node* tool) {
    const auto its = std::ranges::find(all, tool, &Entry::tool);
    return its == all.end() ? std::vector<int32_t*>() : std::vector{&its->stages};
}

void ToolStages::forget(const void* record) {
    std::erase_if(all, [=](const Entry& its) { return its.tool == record; });
}
