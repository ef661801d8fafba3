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

hpfShaderParts::hpfShaderParts(IR_ShaderEntry& entry, bool withHardwareShading) {
    const bool isOfOthers =
        entry.kind == IR_RenderInfoType::LayeredShader || entry.kind == IR_RenderInfoType::SwitchShader;
    if (isOfOthers && VO_getShaderList()) {
        universe->shaders = borrow(VO_getShaderList());
    } else {
        m_alone = &entry;
        m_next = std::exchange(entry.next, nullptr);
        m_prev = std::exchange(entry.prev, nullptr);
        universe->shaders = borrow(&entry);
    }
    if (withHardwareShading) universe->hardwareShading = borrow(VO_getHardwareShadeOptions());
}

hpfShaderParts::~hpfShaderParts() {
    if (!m_alone) return;
    m_alone->next = m_next;
    m_alone->prev = m_prev;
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
