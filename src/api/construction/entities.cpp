// Construction entities: what all kinds have in common.
#include <algorithm>

#include "api/core/guards.h"
#include "api/core/kinds.h"
#include "api/core/scene_records.h"
#include "display/displayables.h"
#include "scene/edits.h"
#include "scene/layers/layers.h"
#include "universe/universe.h"
#include "vorel/VoConstructionEntity.h"
#include "vorel/VoLayer.h"
#include "vorel/VoPoint.h"

VoConstructionEntity::VoConstructionEntity() = default;
VoConstructionEntity::~VoConstructionEntity() = default;
VoPoint::VoPoint() = default;
VoPoint::~VoPoint() = default;

namespace {

VO_Displayable* shownFrom(const DisplayableList* list, size_t place) {
    for (; list && place < list->all.size(); ++place)
        if (!(list->all[place]->flags & DISP_INVISIBLE_FOR_DELETE_UNDO)) return list->all[place].get();
    return nullptr;
}

VO_Displayable* following(const VO_Displayable* displayable) {
    const auto& all = displayable->list->all;
    const auto place = std::ranges::find(all, displayable, &std::unique_ptr<VO_Displayable>::get);
    return shownFrom(displayable->list, place - all.begin() + 1);
}

[[maybe_unused]] const bool areKnown = [] {
    recordKinds.ofDisplayable = [](const VO_Displayable* displayable) { return int(displayable->kind()); };
    sceneRecords.displayables = {[] { return shownFrom(VO_getDisplayableList(), 0); }, following};
    return true;
}();

}  // namespace

bool VoConstructionEntity::extractType(int& kind, void*& record, void*& parent) const {
    constexpr int kConstructionEntityItem = 72;
    auto* displayable = recordOf<VO_Displayable>(this);
    if (!displayable) return false;
    kind = kConstructionEntityItem;
    record = displayable;
    parent = displayable->node;
    return true;
}

VoStatusCode VoConstructionEntity::deleteObject() {
    auto* displayable = recordOf<VO_Displayable>(this);
    if (!displayable) return kInvalidWrapper;
    DISP_free(&displayable);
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
    templated = DAG_get_templated(displayable->node) || LY_node_layer_unpickable(displayable->node);
    return kSuccess;
}
