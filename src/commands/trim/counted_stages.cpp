#include "commands/trim/counted_stages.h"

#include <algorithm>

#include "commands/commands.h"
#include "commands/history.h"
#include "commands/places_on.h"
#include "commands/trim/made_stages.h"
#include "geometry/trims/stages.h"
#include "scene/shapes/geometry.h"

/// The places that it has picked on the surface: they count the stages by then themselves.
static std::vector<CommandThing> placesOn(const MO_Command& reader, const Dag_node* surface) {
    std::vector<CommandThing> places;
    for (const MO_CmdReference* entry : MO_places_on(surface))
        if (&entry->command == &reader && entry->role == DependenceLink::Reads) places.push_back(*entry);
    return places;
}

static bool countsWindow(const MO_Command& reader, std::span<const WindowStage> before,
                         const MO_Command* cutter) {
    auto* const its = dynamic_cast<CountsStages*>(reader.object.get());
    bool knowsAny = false;
    for (const WindowStage& there : before) {
        std::vector<int> counted;
        if (its)
            for (const int32_t* stages : its->stagesCounted(there.surface)) counted.push_back(*stages);
        for (const CommandThing& place : placesOn(reader, there.surface))
            counted.push_back(place.contact->trimStage());
        if (std::ranges::any_of(counted, [&](int stages) { return stages > there.number; })) return true;
        knowsAny |= !counted.empty();
    }
    return !knowsAny && cutter && cutter->serial < reader.serial;
}

/// Who counted so many stages of the surface counts others now. Those who left out later ones go on doing so.
static void countOn(MO_Command* reader, const Dag_node* surface, int before, int now) {
    if (auto* const its = dynamic_cast<CountsStages*>(reader->object.get()))
        MO_cmd_edit(reader, [&](BaseCommand&) {
            bool isAny = false;
            for (int32_t* counted : its->stagesCounted(surface))
                if (*counted == before) *counted = now, isAny = true;
            return isAny;
        });
    for (CommandThing& place : placesOn(*reader, surface)) {
        const MoContact& its = *place.contact;
        if (its.trimStage() != before) continue;
        MoContact counting(PickRecord{its.contact(), its.instance(), its.isReversed()}, now);
        counting.setJoined(its.isChained());
        CommandThing next(counting);
        place.isSameInput = next.isSameInput = true;
        MO_cmd_replace(reader, place, next);
    }
}

void MO_window_has_come(Dag_node* surface, int added, std::span<const WindowStage> before,
                        const MO_Command* cutter) {
    if (added <= 0) return;
    const int last = DAG_get_trim_face_list(surface);
    for (MO_Command* reader : MO_cmd_users(surface, NodeUse::Read))
        if (countsWindow(*reader, before, cutter)) countOn(reader, surface, last - added, last);
}

void MO_faces_are_made_anew(Dag_node* surface, int before) {
    const int now = DAG_get_trim_face_count(surface);
    if (now == before) return;
    for (MO_Command* reader : MO_cmd_users(surface, NodeUse::Read)) countOn(reader, surface, before, now);
}

void MO_stage_has_come_between(Dag_node* surface, int stage, const MO_Command& its) {
    for (MO_Command* reader : MO_cmd_users(surface, NodeUse::Read)) {
        const int first = its.serial < reader->serial ? stage - 1 : stage;
        for (int counted = DAG_get_trim_face_list(surface) - 1; counted >= first; --counted)
            countOn(reader, surface, counted, counted + 1);
    }
}
