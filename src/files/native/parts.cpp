#include "files/native/parts.h"

#include <algorithm>
#include <utility>

#include "files/native/asks.h"
#include "scene/node.h"
#include "shading/shader_entries.h"
#include "universe/universe.h"

namespace {

/// Of an object that somebody else frees.
template <class T>
std::shared_ptr<T> borrow(T* object) {
    return {std::shared_ptr<void>(), object};
}

}  // namespace

hpfParts::hpfParts() : universe(VO_allocUniverse()) {
    VO_Universe* const current = VO_getUniverse();
    universe->world = DAG_alloc();
    if (!current) return;
    VO_setUniverseAuthor(universe, VO_getUniverseAuthor(current));
    VO_setUniverseUsdFileName(universe, VO_getUniverseUsdFileName(current));
    VO_setUniverseUsdUuid(universe, VO_getUniverseUsdUuid(current));
}

hpfParts::~hpfParts() {
    DAG_free(std::exchange(universe->world, nullptr));  // it never was in a scene: there is nothing to tell
    VO_freeUniverse(&universe, false);
}

hpfShaderParts::hpfShaderParts(bool withHardwareShading) {
    if (VO_getShaderList()) universe->shaders = borrow(VO_getShaderList());
    if (VO_getAnimationData()) universe->animation = borrow(VO_getAnimationData());
    if (withHardwareShading) universe->hardwareShading = borrow(VO_getHardwareShadeOptions());
    if (!VO_getWorld()) return;
    DAG_free(universe->world);
    universe->world = VO_getWorld();
}

hpfShaderParts::~hpfShaderParts() {
    if (universe->world == VO_getWorld()) universe->world = nullptr;
}

hpfPresetParts::hpfPresetParts(MO_Command& command) {
    presetNumber = fileAsks.commandType(command);
    universe->commands = fileAsks.settingsOf(command);
}

hpfVariantParts::hpfVariantParts(const std::vector<ViewBookMark*>& bookmarks) {
    for (ViewBookMark* bookmark : bookmarks) {
        universe->bookmarks.push_back(borrow(bookmark));
        auto group = fileAsks.groupOf(*bookmark);
        auto& groups = universe->bookmarkGroups;
        if (group && std::ranges::find(groups, group) == groups.end()) groups.push_back(std::move(group));
    }
}
