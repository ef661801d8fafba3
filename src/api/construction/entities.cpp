// Construction entities: what all kinds have in common.
#include "api/construction/displayables.h"
#include "api/core/guards.h"
#include "api/core/kinds.h"
#include "api/core/records/scene_records.h"
#include "display/entities/displayables.h"
#include "display/entities/shown.h"
#include "scene/item_kinds.h"
#include "vorel/VoConstructionEntity.h"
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
    return api::deleteDisplayable(this);
}
const char* VoConstructionEntity::name() const {
    return api::nameOfDisplayable(this);
}
VoStatusCode VoConstructionEntity::setName(const char* name) {
    return api::setNameOfDisplayable(this, name);
}
bool VoConstructionEntity::invisible() const {
    return DISP_is_hidden(recordOf<VO_Displayable>(this));
}
VoStatusCode VoConstructionEntity::setInvisible(bool on) {
    return api::setDisplayableInvisible(this, on);
}
VoLayer* VoConstructionEntity::layer() const {
    return api::layerOfDisplayable(this);
}
VoStatusCode VoConstructionEntity::setLayer(const VoLayer* layer) {
    return api::setLayerOfDisplayable(this, layer);
}
VoStatusCode VoConstructionEntity::templated(bool& templated) const {
    return api::isDisplayableTemplated(this, templated);
}
