#include "api/construction/displayables.h"

#include <algorithm>
#include <string>
#include <vector>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "display/entities/displayables.h"
#include "display/entities/shown.h"
#include "display/entities/telling.h"
#include "scene/edits.h"
#include "scene/layers/layers.h"
#include "universe/universe.h"
#include "vorel/VoLayer.h"

VoStatusCode api::deleteDisplayable(VoHashable* wrapper) {
    auto* displayable = recordOf<VO_Displayable>(wrapper);
    if (!displayable) return kInvalidWrapper;
    DISP_delete(displayable);
    performUpdateIfPending();
    return kSuccess;
}

const char* api::nameOfDisplayable(const VoHashable* wrapper) {
    const auto* displayable = recordOf<VO_Displayable>(wrapper);
    return displayable ? displayable->name.c_str() : nullptr;
}
VoStatusCode api::setNameOfDisplayable(VoHashable* wrapper, const char* name) {
    auto* displayable = recordOf<VO_Displayable>(wrapper);
    if (!displayable) return kInvalidWrapper;
    if (!name) return kFailure;
    const std::string request = name;  // it may be the entity's own
    if (!DISP_set_name(displayable, request.c_str())) return kFailure;
    return displayable->name == request ? kSuccess : kNameMadeUnique;
}

VoStatusCode api::setDisplayableInvisible(VoHashable* wrapper, bool on) {
    auto* displayable = recordOf<VO_Displayable>(wrapper);
    if (!displayable) return kInvalidWrapper;
    on ? DISP_hide(displayable) : DISP_show(displayable);
    return kSuccess;
}

VoLayer* api::layerOfDisplayable(const VoHashable* wrapper) {
    const auto* displayable = recordOf<VO_Displayable>(wrapper);
    return displayable ? VoFriend::constructLayer(displayable->layer) : nullptr;
}
VoStatusCode api::setLayerOfDisplayable(VoHashable* wrapper, const VoLayer* layer) {
    auto* displayable = recordOf<VO_Displayable>(wrapper);
    if (!displayable) return kInvalidWrapper;
    if (!VoFriend::isValid(layer)) return kInvalidArgument;
    return DISP_set_layer(displayable, layer->number()) ? kSuccess : kFailure;
}

VoStatusCode api::isDisplayableTemplated(const VoHashable* wrapper, bool& templated) {
    const auto* displayable = recordOf<VO_Displayable>(wrapper);
    if (!displayable) return kInvalidWrapper;
    templated = std::ranges::any_of(DISP_ground_nodes(displayable), [](const Dag_node* node) {
        return DAG_get_templated(node) || LY_node_layer_unpickable(node);
    });
    return kSuccess;
}

void api::deleteMarksOfJoints() {
    const DisplayableList* list = VO_getDisplayableList();
    if (!list) return;
    std::vector<VO_Displayable*> marks;
    for (const auto& each : list->all)
        if (each->kind() == DISP_CONTINUITY_CHECK || each->kind() == DISP_CURVE_CONTINUITY)
            marks.push_back(each.get());
    const DisplayablesInUse inUse;
    for (VO_Displayable* each : marks) DISP_delete(each);
    performUpdateIfPending();
}
