#include "commands/trim/counted_stages.h"

#include "commands/commands.h"
#include "commands/history.h"
#include "commands/trim/made_stages.h"
#include "geometry/trims/stages.h"
#include "scene/shapes/geometry.h"

static bool countsWindow(const MO_Command& reader, CountsStages& its, std::span<const WindowStage> before,
                         const MO_Command* cutter) {
    bool knowsAny = false;
    for (const WindowStage& there : before)
        for (const int32_t* counted : its.stagesCounted(there.surface)) {
            if (*counted > there.number) return true;
            knowsAny = true;
        }
    return !knowsAny && cutter && cutter->serial < reader.serial;
}

/// Who counted so many stages of the surface counts others now. Those who left out later ones go on doing so.
static void countOn(MO_Command* reader, CountsStages& its, const Dag_node* surface, int before, int now) {
    MO_cmd_edit(reader, [&](BaseCommand&) {
        bool isAny = false;
        for (int32_t* counted : its.stagesCounted(surface))
            if (*counted == before) *counted = now, isAny = true;
        return isAny;
    });
}

void MO_window_has_come(Dag_node* surface, int added, std::span<const WindowStage> before,
                        const MO_Command* cutter) {
    if (added <= 0) return;
    const int last = DAG_get_trim_face_list(surface);
    for (MO_Command* reader : MO_cmd_users(surface, NodeUse::Read)) {
        auto* const its = dynamic_cast<CountsStages*>(reader->object.get());
        if (its && countsWindow(*reader, *its, before, cutter))
            countOn(reader, *its, surface, last - added, last);
    }
}

void MO_faces_are_made_anew(Dag_node* surface, int before) {
    const int now = DAG_get_trim_face_count(surface);
    if (now == before) return;
    for (MO_Command* reader : MO_cmd_users(surface, NodeUse::Read))
        if (auto* const its = dynamic_cast<CountsStages*>(reader->object.get()))
            countOn(reader, *its, surface, before, now);
}
