#include "display/entities/shown.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "application/value_commands.h"
#include "display/entities/displayables.h"
#include "display/entities/telling.h"
#include "display/entities/vectors.h"
#include "display/views/views.h"
#include "display/views/windows.h"
#include "events/events.h"
#include "picking/pick_lists.h"
#include "scene/asks.h"
#include "scene/item_kinds.h"
#include "scene/layers/layers.h"
#include "scene/look/display_modes.h"
#include "scene/naming.h"
#include "universe/universe.h"

DAG_DisplayablesOnLayer DISP_kinds_on_layer(int layer, const VO_Universe* universe) {
    const DisplayableList* list = universe ? universe->displayables.get() : nullptr;
    return {.constructionEntities = list && std::ranges::any_of(list->all, [=](const auto& each) {
                                        return each->layer == layer;
                                    })};
}
bool DISP_set_name(VO_Displayable* displayable, const char* name) {
    if (!displayable || !name || displayable->name == name) return false;
    const std::string usable = DAG_usable_name(*name ? name : displayable->kindName());
    VO_removeShaderName(displayable->name.c_str());
    VO_makeUniqueShaderName(usable.c_str(), &displayable->name);
    return true;
}

namespace {

void exchangeLayer(int32_t& other, VO_Displayable* displayable) {
    std::swap(displayable->layer, other);
    MSG_send_layer_assign_disp(displayable, displayable->layer);
}
using LayerCommand = qxHearthBase::ExchangeCommand<exchangeLayer>;

}  // namespace

void DISP_leave_layer(int layer) {
    const DisplayableList* list = VO_getDisplayableList();
    if (!list) return;
    std::vector<VO_Displayable*> leaving;  // who hears of the first may delete others
    for (const auto& each : list->all)
        if (each->layer == layer) leaving.push_back(each.get());
    const DisplayablesInUse inUse;
    for (VO_Displayable* each : leaving)
        if (each->list) qxHearthBase::runCommand<LayerCommand>(each, 0);
}

bool DISP_set_layer(VO_Displayable* displayable, int layer) {
    if (!displayable || !LY_exists(layer)) return false;
    const bool wasHidden = LY_layer_invisible_of(displayable->layer);
    if (LY_layer_invisible_of(layer))
        PK_unpick_item(ITEM_DISPLAYABLE, displayable, DISP_ground_node(displayable));
    const DisplayablesInUse inUse;
    qxHearthBase::runCommand<LayerCommand>(displayable, layer);
    for (const DISP_Support& support : std::vector(displayable->supports))
        if (support.isOwn && support.on && support.on->list) DISP_set_layer(support.on, layer);
    if (wasHidden && !DISP_is_hidden(displayable)) DISP_changed(displayable);
    return true;
}

void DISP_hide(VO_Displayable* displayable) {
    if (displayable && !(displayable->flags & DISP_INVISIBLE)) DISP_turn_flag(displayable, DISP_INVISIBLE);
}
void DISP_show(VO_Displayable* displayable) {
    if (displayable && displayable->flags & DISP_INVISIBLE) DISP_turn_flag(displayable, DISP_INVISIBLE);
}
void DISP_turn_flag(VO_Displayable* displayable, uint32_t flag) {
    const DisplayablesInUse inUse;
    displayable->flags ^= flag;
    MSG_send_displayable_flag_modified(displayable, flag);
    if (DISP_is_there(displayable)) MSG_send_displayable_modified(displayable);
}
bool DISP_is_hidden(const VO_Displayable* displayable) {
    if (!displayable) return false;
    if (displayable->flags & (DISP_HELPER | DISP_INVISIBLE_FOR_DELETE_UNDO)) return true;
    // Points lie on a hidden layer so that only what they measure is seen: its own layer is all that counts.
    if (LY_layer_invisible_of(displayable->layer)) return true;
    const auto isHidden = [](const DISP_Ground& ground) { return !DU_is_selectable(ground.node); };
    return std::ranges::any_of(DISP_with_supports(displayable), [=](const VO_Displayable* each) {
        return each->flags & DISP_INVISIBLE || std::ranges::any_of(each->grounds(), isHidden);
    });
}

namespace {

void setHiddenIn(VO_Displayable* displayable, uint32_t views) {
    if (!displayable || (displayable->flags & DISP_HIDDEN_IN_VIEWS) == views) return;
    displayable->flags = (displayable->flags & ~DISP_HIDDEN_IN_VIEWS) | views;
    MSG_send_displayable_flag_modified(displayable, DISP_HIDDEN_IN_VIEWS);
}
/// None for kinds that entities can't be hidden in.
uint32_t viewOf(const VO_Window* window) {
    constexpr uint32_t kFirst = DISP_HIDDEN_IN_VIEWS & -DISP_HIDDEN_IN_VIEWS;
    const int32_t kind = window_get_type(window);
    return window && WIN_FRONT <= kind && kind <= WIN_PERSP ? kFirst << kind : 0;
}

}  // namespace

bool DISP_is_shown_in(const VO_Window* window, const VO_Displayable* displayable) {
    constexpr int kHidesMeasures = 38, kHidesConstruction = 39;
    if (!window || !displayable || DISP_is_hidden(displayable)) return false;
    const int hides = DISP_is_construction(displayable->kind()) ? kHidesConstruction : kHidesMeasures;
    return !(window->drawModes >> hides & 1) && !(displayable->flags & viewOf(window));
}
void DISP_show_in_current_view_alone(VO_Displayable* displayable) {
    const VO_Window* window = getVorelCurrentWindow();
    const uint32_t view = viewOf(window);
    setHiddenIn(displayable, window && !view ? 0 : DISP_HIDDEN_IN_VIEWS & ~view);
}
void DISP_show_in_all_views(VO_Displayable* displayable) {
    setHiddenIn(displayable, 0);
}

bool DISP_size_from_window(const VO_Window* window, VO_Displayable* displayable, double pixels) {
    constexpr uint8_t kSizeInWorld = 2;
    qxLinear::Point at;
    if (!displayable || !displayable->position(at.data())) return false;
    const double size = pixels * WIN_pixel_size(window, at);
    if (!(size > 0) || !std::isfinite(static_cast<float>(size))) return false;
    if (DISP_is_point(displayable->kind())) {
        displayable->pointStyle = kSizeInWorld;
        displayable->pointSize = static_cast<float>(size);
    } else if (displayable->kind() == DISP_VECTOR && !displayable->support(1)) {
        static_cast<DISP_Vector*>(displayable)->length = size;
    } else {
        return false;
    }
    DISP_changed(displayable);
    return true;
}

// ---- Walking them

static VO_Displayable* shownFrom(DisplayableList& list, decltype(DisplayableList::all)::iterator place) {
    for (; place != list.all.end(); ++place)
        if (!((*place)->flags & (DISP_INVISIBLE_FOR_DELETE_UNDO | DISP_HELPER)) &&
            !DISP_is_for_tools((*place)->kind()))
            return place->get();
    return nullptr;
}

VO_Displayable* DISP_first_shown() {
    DisplayableList* list = VO_getDisplayableList();
    return list ? shownFrom(*list, list->all.begin()) : nullptr;
}
VO_Displayable* DISP_next_shown(const VO_Displayable* displayable) {
    return shownFrom(*displayable->list, std::next(displayable->place));
}
