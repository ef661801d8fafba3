#include "commands/trim/stage_read.h"

#include <algorithm>
#include <climits>
#include <iterator>
#include <unordered_set>

#include "commands/commands.h"
#include "commands/history.h"
#include "commands/trim/drawers.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/faces_by_stage.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "scene/shapes/surface_curves.h"

std::optional<int> MO_first_cut_along_results(const MO_Command* command, const Dag_node* surface) {
    std::optional<int> first;
    if (!command || !MO_trim_cmd_find(surface)) return first;
    std::unordered_set<const MO_Command*> seen{command};
    std::vector<const MO_Command*> next{command};
    const auto follow = [&](const std::vector<MO_Command*>& readers) {
        std::ranges::copy_if(readers, std::back_inserter(next),
                             [&](const MO_Command* reader) { return seen.insert(reader).second; });
    };
    while (!next.empty()) {
        const MO_Command* const maker = next.back();
        next.pop_back();
        for (const MO_CmdReference* made = maker->targets; made; made = made->next) {
            if (MO_is_trimmed_along(surface, made->curve))
                first = std::min(first.value_or(INT_MAX), static_cast<int>(made->curve->trimStage));
            if (made->curve)
                follow(MO_cmd_users(made->curve, NodeUse::Read));
            else if (made->node && made->node != surface)
                follow(MO_cmd_users(made->node, NodeUse::Read));
        }
    }
    return first;
}

int MO_stage_read(const Dag_node* surface) {
    const MO_Command* const reader = MO_cmd_current();
    int stage = DAG_get_trim_face_count(surface);
    if (!reader || stage == 0) return stage;
    if (const auto cut = MO_first_cut_along_results(reader, surface)) stage = std::min(stage, *cut);
    if (const auto cut = MO_stages_before_trims_along(reader, surface)) stage = std::min(stage, *cut);
    if (const auto left = MO_stage_left(reader, surface)) stage = std::min(stage, *left - 1);
    return stage;
}

std::shared_ptr<const zq_face> MO_faces_read(const Dag_node* surface) {
    using Faces = std::shared_ptr<const zq_face>;
    const int stage = MO_stage_read(surface);
    if (stage == DAG_get_trim_face_count(surface)) return Faces(Faces(), DAG_get_first_trim_region(surface));
    const auto left = trimFacesAt(surface, stage);
    return left ? Faces(left, left->ring.get()) : nullptr;
}

ZqOwnedFaces MO_copy_faces_read(const DagNodeInstance& surface, bool withSurface) {
    auto left = MO_copy_faces_by_stage(surface, MO_stage_read(surface.node()), withSurface);
    return left ? std::move(*left) : nullptr;
}

void MO_copy_shape_read(const DagNodeInstance& shape, std::vector<zq_face*>& faces) {
    MO_copy_shape_by_stage(shape, MO_stage_read(shape.node()), faces);
}
