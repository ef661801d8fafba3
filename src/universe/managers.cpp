/*
 * Keeps a universe's managers in step with it: the block passes activation, environment changes
 * and merging on to the slots that are filled, and a slot is filled when its manager is first
 * asked for.
 */
#include "universe/managers.h"

#include "universe/universe.h"

namespace qxDMD {

PerUniverseManager::PerUniverseManager() : m_universe(VO_getUniverse()) {}

void PerUniverseManager::activate() {
    // The hook runs before the flag changes, so isActive() still answers false inside
    // onActivate().
    onActivate();
    m_active = true;
}

void PerUniverseManager::deactivate() {
    onDeactivate();
    m_active = false;
}

}  // namespace qxDMD

void PerUniverseManagerBlock::set(PerUniverseSlot slot, std::unique_ptr<qxDMD::PerUniverseManager> manager) {
    auto& place = m_managers[static_cast<size_t>(slot)];
    // The slot's former manager is destroyed here without a call of onDeactivate(), even when it
    // is active.
    place = std::move(manager);
    if (!place || place->isActive() == m_active) return;
    m_active ? place->activate() : place->deactivate();
}

void PerUniverseManagerBlock::deleteAll() {
    for (auto& manager : m_managers) manager.reset();
}

void PerUniverseManagerBlock::activateAll() {
    m_active = true;
    for (auto& manager : m_managers)
        if (manager) manager->activate();
}

void PerUniverseManagerBlock::deactivateAll() {
    m_active = false;
    for (auto& manager : m_managers)
        if (manager) manager->deactivate();
}

void PerUniverseManagerBlock::environmentGained(VO_Universe* universe) {
    for (auto& manager : m_managers)
        if (manager) manager->onEnvironmentGained(universe);
}

void PerUniverseManagerBlock::environmentLost(VO_Universe* universe) {
    for (auto& manager : m_managers)
        if (manager) manager->onEnvironmentLost(universe);
}

void PerUniverseManagerBlock::mergeWith(const PerUniverseManagerBlock* other) {
    for (size_t slot = 0; slot < kSlots; ++slot) {
        auto& manager = m_managers[slot];
        // A slot that is empty here stays empty, even when the other universe has a manager there.
        if (manager && !manager->mergeFrom(other ? other->m_managers[slot].get() : nullptr)) manager.reset();
    }
}

qxDMD::PerUniverseManager* getPerUniverseManager(PerUniverseSlot slot, PerUniverseFactory factory) {
    VO_Universe* universe = VO_getUniverse();
    if (!universe) return nullptr;
    PerUniverseManagerBlock& managers = *universe->managers;
    // A factory that answers null leaves the slot empty, so the next request calls it again.
    if (!managers.get(slot)) managers.set(slot, factory());
    return managers.get(slot);
}
