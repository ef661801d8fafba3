#include "display/entities/picked.h"

#include <algorithm>

#include "display/entities/shown.h"
#include "picking/pick_lists.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/layers/layers.h"

std::vector<VO_Displayable*> DISP_picked() {
    std::vector<VO_Displayable*> picked;
    for (const Pick_item* item = PK_active_list(); item; item = item->next)
        if (VO_Displayable* displayable = item->asKind72()) picked.push_back(displayable);
    return picked;
}
std::vector<VO_Displayable*> DISP_picked(DISP_Kind kind) {
    std::vector<VO_Displayable*> picked = DISP_picked();
    std::erase_if(picked, [=](const VO_Displayable* each) { return each->kind() != kind; });
    return picked;
}
std::vector<VO_Displayable*> DISP_picked_points() {
    std::vector<VO_Displayable*> picked = DISP_picked();
    std::erase_if(picked, [](const VO_Displayable* each) { return !DISP_is_point(each->kind()); });
    return picked;
}

bool DISP_can_be_picked(const VO_Displayable* displayable) {
    return displayable && !DISP_is_for_tools(displayable->kind()) && !DISP_is_hidden(displayable) &&
           !LY_layer_unpickable_of(displayable->layer) &&
           std::ranges::none_of(DISP_ground_nodes(displayable), LY_node_layer_unpickable);
}

namespace {

std::vector<VO_Displayable*> allThatCanBePicked() {
    std::vector<VO_Displayable*> all;
    for (VO_Displayable* each = DISP_first_shown(); each; each = DISP_next_shown(each))
        if (DISP_can_be_picked(each)) all.push_back(each);
    return all;
}

int pick(const std::vector<VO_Displayable*>& all) {
    return static_cast<int>(std::ranges::count_if(all, [](VO_Displayable* each) {
        return PK_pick_item(ITEM_DISPLAYABLE, each, DISP_ground_node(each));
    }));
}

}  // namespace

int DISP_pick_all() {
    std::vector<VO_Displayable*> all = allThatCanBePicked();
    std::erase_if(all, [](const VO_Displayable* each) { return !DISP_is_construction(each->kind()); });
    return pick(all);
}
int DISP_pick_all_measures() {
    std::vector<VO_Displayable*> all = allThatCanBePicked();
    std::erase_if(all, [](const VO_Displayable* each) { return DISP_is_construction(each->kind()); });
    return pick(all);
}
int DISP_pick_on_layer(int layer) {
    std::vector<VO_Displayable*> all = allThatCanBePicked();
    std::erase_if(all, [=](const VO_Displayable* each) { return each->layer != layer; });
    return pick(all);
}
int DISP_unpick_unavailable() {
    return static_cast<int>(std::ranges::count_if(DISP_picked(), [](VO_Displayable* each) {
        return !DISP_can_be_picked(each) && PK_unpick_item(ITEM_DISPLAYABLE, each, DISP_ground_node(each));
    }));
}

bool DISP_hide_picked() {
    std::vector<VO_Displayable*> hiding = DISP_picked();
    std::erase_if(hiding, [](const VO_Displayable* each) { return each->flags & DISP_INVISIBLE; });
    std::ranges::for_each(hiding, DISP_hide);
    return !hiding.empty();
}

bool DISP_set_layer_of_picked(int layer) {
    const std::vector<VO_Displayable*> picked = DISP_picked();
    return !picked.empty() &&
           std::ranges::all_of(picked, [=](VO_Displayable* each) { return DISP_set_layer(each, layer); });
}

qxLinear::Range3d DISP_box_of_all() {
    qxLinear::Range3d box;
    for (const VO_Displayable* each : allThatCanBePicked()) each->addTo(box);
    return box;
}
