// What all locators have in common.
#include <algorithm>
#include <cmath>

#include "api/construction/displayables.h"
#include "api/core/guards.h"
#include "display/entities/shown.h"
#include "display/measures/point_measures.h"
#include "picking/pick_lists.h"
#include "scene/item_kinds.h"
#include "vorel/VoAngleLocator.h"
#include "vorel/VoDistanceLocator.h"

VoLocator::VoLocator() = default;
VoLocator::~VoLocator() = default;

VoStatusCode VoLocator::deleteObject() {
    return api::deleteDisplayable(this);
}
const char* VoLocator::name() const {
    return api::nameOfDisplayable(this);
}
VoStatusCode VoLocator::setName(const char* name) {
    return api::setNameOfDisplayable(this, name);
}
bool VoLocator::invisible() const {
    return DISP_is_hidden(recordOf<VO_Displayable>(this));
}
VoStatusCode VoLocator::setInvisible(bool on) {
    return api::setDisplayableInvisible(this, on);
}
VoLayer* VoLocator::layer() const {
    return api::layerOfDisplayable(this);
}
VoStatusCode VoLocator::setLayer(const VoLayer* layer) {
    return api::setLayerOfDisplayable(this, layer);
}
VoStatusCode VoLocator::templated(bool& templated) const {
    return api::isDisplayableTemplated(this, templated);
}

VoStatusCode VoLocator::isPicked(bool& picked) const {
    const auto* locator = recordOf<VO_Displayable>(this);
    if (!locator) return kInvalidWrapper;
    picked = PK_is_picked(ITEM_DISPLAYABLE, locator, DISP_ground_node(locator));
    return kSuccess;
}
VoStatusCode VoLocator::pick() {
    auto* locator = recordOf<VO_Displayable>(this);
    if (!locator) return fail(33000, kInvalidWrapper);
    PK_pick_item(ITEM_DISPLAYABLE, locator, DISP_ground_node(locator));
    return kSuccess;
}
VoStatusCode VoLocator::unpick() {
    auto* locator = recordOf<VO_Displayable>(this);
    if (!locator) return fail(33002, kInvalidWrapper);
    PK_unpick_item(ITEM_DISPLAYABLE, locator, DISP_ground_node(locator));
    return kSuccess;
}

// ---- Labels

const char* VoLocatorExt::label(const VoLocator* wrapper) {
    const auto* locator = recordOf<VO_Displayable>(wrapper);
    return locator && locator->label ? locator->label->c_str() : nullptr;
}
VoStatusCode VoLocatorExt::setLabel(VoLocator* wrapper, const char* text) {
    auto* locator = recordOf<VO_Displayable>(wrapper);
    if (!locator) return kInvalidWrapper;
    if (!text) return kFailure;
    locator->label = std::string(text);  // it may be the locator's own
    DISP_changed(locator);
    return kSuccess;
}

VoStatusCode VoLocatorExt::getCustomFontSize(const VoLocator* wrapper, int& size) {
    const auto* locator = recordOf<VO_Displayable>(wrapper);
    if (!locator) return kInvalidWrapper;
    if (locator->fontSize <= 0) return kFailure;
    size = locator->fontSize;
    return kSuccess;
}
VoStatusCode VoLocatorExt::setCustomFontSize(VoLocator* wrapper, int size) {
    auto* locator = recordOf<VO_Displayable>(wrapper);
    if (!locator) return kInvalidWrapper;
    return DISP_set_font_size(locator, size) ? kSuccess : kInvalidArgument;
}

VoStatusCode VoLocatorExt::getUuid(const VoLocator* wrapper, unsigned int (&uuid)[4]) {
    const auto* locator = recordOf<VO_Displayable>(wrapper);
    if (!locator) return kInvalidWrapper;
    std::ranges::copy(locator->uuid.get(), uuid);
    return kSuccess;
}

VoStatusCode VoLocatorExt::setWorldSpaceOffset(VoAngleLocator* locator, double offset) {
    return locator ? locator->setWorldSpaceOffset(offset) : kInvalidWrapper;
}
VoStatusCode VoLocatorExt::setWorldSpaceOffset(VoDistanceLocator* wrapper, double offset) {
    auto* locator = recordOf<VO_Displayable>(wrapper);
    if (!locator) return kInvalidWrapper;
    if (!std::isfinite(offset)) return kInvalidArgument;
    static_cast<DISP_Distance*>(locator)->offset = {offset, true};
    DISP_changed(locator);
    return kSuccess;
}
