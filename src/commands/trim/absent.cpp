#include "commands/trim/absent.h"

#include "commands/history.h"
#include "geometry/trims/stages.h"
#include "scene/shapes/surface_curves.h"

// The last stage of its trims takes all, and belongs to nobody.

bool MO_is_absent(const Dag_node* surface) {
    const TrimStage* last = MO_trim_record_stage(DAG_get_trim_face(surface), DAG_get_trim_face_list(surface));
    return last && last->side == TrimSide::Keep && last->picks.empty() && last->owner == 0 &&
           DAG_is_trimmed_away(surface);
}

void MO_set_absent(Dag_node* surface, bool isAbsent) {
    if (MO_is_absent(surface) == isAbsent) return;
    const int last = DAG_get_trim_face_list(surface);
    if (isAbsent) {
        const TrimWish wish{.side = TrimSide::Keep, .points = {}, .mayTakeAll = true};
        replaceTrimStages(surface, last + 1, 0, {&wish, 1});
    } else {
        replaceTrimStages(surface, last, 1, {});
    }
}

bool MO_is_built_on(const Dag_node* surface) {
    return DAG_get_trim_face_list(surface) > 0 || !MO_cmd_users(surface, NodeUse::Read).empty();
}
