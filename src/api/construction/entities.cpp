// Construction entities: what all kinds have in common.
#include <algorithm>

#include "api/core/guards.h"
#include "api/core/kinds.h"
#include "api/core/records/scene_records.h"
#include "display/entities/displayables.h"
#include "display/entities/shown.h"
#include "scene/edits.h"
#include "scene/item_kinds.h"
#include "scene/layers/layers.h"
#include "universe/universe.h"
#include "vorel/VoConstructionEntity.h"
#include "vorel/VoLayer.h"
#include "vorel/VoPoint.h"

VoConstructionEntity::VoConstructionEntity() = default;
VoConstructionEntity::~VoConstructionEntity() = default;
VoPoint::VoPoint() = default;
VoPoint::~VoPoint() = default;

bool VoConstructionEntity::extractType(int& kind, void*& record, void*& parent) const {
    auto* displayable = recordOf<VO_Displayable>(this);
    if (!displayable) return false;
    kind = ITEM_DISPLAYABLE;
    record = displayable;
    parent = DISP_ground_node(displayable);
    return true;
}

VoStatusCode VoConstructionEntity::deleteObject() {
    auto* displayable = recordOf<VO_Displayable>(this);
    if (!displayable) return kInvalidWrapper;
    DISP_delete(displayable);
    return kSuccess;
}

const char* VoConstructionEntity::name() const {
    const auto* displayable = recordOf<VO_Displayable>(this);
    return displayable ? displayable->name.c_str() : nullptr;
}
VoStatusCode VoConstructionEntity::setName(const char* name) {
    auto* displayable = recordOf<VO_Displayable>(this);
    if (!displayable) return kInvalidWrapper;
    if (!name) return kFailure;
    const std::string request = name;  // it may be the entity's own
    if (!DISP_set_name(displayable, request.c_str())) return kFailure;
    return displayable->name == request ? kSuccess : kNameMadeUnique;
}

bool VoConstructionEntity::invisible() const {
    return DISP_is_hidden(recordOf<VO_Displayable>(this));
}
VoStatusCode VoConstructionEntity::setInvisible(bool on) {
    auto* displayable = recordOf<VO_Displayable>(this);
    if (!displayable) return kInvalidWrapper;
    on ? DISP_hide(displayable) : DISP_show(displayable);
    return kSuccess;
}

VoLayer* VoConstructionEntity::layer() const {
    const auto* displayable = recordOf<VO_Displayable>(this);
    return displayable ? VoFriend::constructLayer(displayable->layer) : nullptr;
}
VoStatusCode VoConstructionEntity::setLayer(const VoLayer* layer) {
    auto* displayable = recordOf<VO_Displayable>(this);
    if (!displayable) return kInvalidWrapper;
    if (!VoFriend::isValid(layer)) return kInvalidArgument;
    return DISP_set_layer(displayable, layer->number()) ? kSuccess : kFailure;
}

VoStatusCode VoConstructionEntity::templated(bool& templated) const {
    const auto* displayable = recordOf<VO_Displayable>(this);
    if (!displayable) return kInvalidWrapper;
    templated = std::ranges::any_of(DISP_ground_nodes(displayable), [](const Dag_node* node) {
        return DAG_get_templated(node) || LY_node_layer_unpickable(node);
    });
    return kSuccess;
}
