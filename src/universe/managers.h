// Per-universe managers: services that keep state for one universe (caches, name spaces, maps). Each has a numbered
// slot in its universe, is made on first use, follows the universe in and out of being current, and goes with it.
#pragma once
#include <array>
#include <memory>

struct VO_Universe;

namespace qxDMD {

class PerUniverseManager {
 public:
    PerUniverseManager();
    virtual ~PerUniverseManager() = default;
    PerUniverseManager(const PerUniverseManager&) = delete;
    PerUniverseManager& operator=(const PerUniverseManager&) = delete;

    void activate();
    void deactivate();
    bool isActive() const { return m_active; }
    /// The universe that was current when the manager was made.
    VO_Universe* universe() const { return m_universe; }

    virtual void onActivate() {}
    virtual void onDeactivate() {}
    virtual void onEnvironmentGained(VO_Universe*) {}
    virtual void onEnvironmentLost(VO_Universe*) {}
    /// Another universe is merged into this one; `other` is its manager of the same kind, null when it has none.
    /// A manager that answers false is dropped and made anew when somebody next asks for it.
    virtual bool mergeFrom(PerUniverseManager*) { return false; }

 private:
    VO_Universe* m_universe;
    bool m_active = false;
};

}  // namespace qxDMD

enum class PerUniverseSlot {
    BoundingBoxes = 5,
    Categories = 9,
    LayerCache = 11,
    CommandMap = 12,
    PluginData = 13,
    CrossSections = 14,
    References = 15,
    PrintPreviews = 16,
};

/// The managers of one universe; the universe owns it.
class PerUniverseManagerBlock {
 public:
    qxDMD::PerUniverseManager* get(PerUniverseSlot slot) const { return at(slot).get(); }
    /// Takes the place of the slot's manager, and becomes active or inactive as its universe is.
    void set(PerUniverseSlot slot, std::unique_ptr<qxDMD::PerUniverseManager> manager);
    void deleteAll();

    void activateAll();
    void deactivateAll();
    bool isActive() const { return m_active; }

    void environmentGained(VO_Universe* universe);
    void environmentLost(VO_Universe* universe);
    void mergeWith(const PerUniverseManagerBlock* other);

 private:
    static constexpr size_t kSlots = 20;
    using Managers = std::array<std::unique_ptr<qxDMD::PerUniverseManager>, kSlots>;

    const Managers::value_type& at(PerUniverseSlot slot) const {
        return m_managers[static_cast<size_t>(slot)];
    }

    Managers m_managers;
    bool m_active = false;
};

using PerUniverseFactory = std::unique_ptr<qxDMD::PerUniverseManager> (*)();

/// The current universe's manager in that slot, made by the factory when there is none. Null without a current
/// universe, and when the factory answers null.
qxDMD::PerUniverseManager* getPerUniverseManager(PerUniverseSlot slot, PerUniverseFactory factory);
