/*
 * Checks how a per-universe manager is made on first request, kept in its slot and told of what
 * happens to its universe. Manager and makeOne() each add a word to heard, so one string shows
 * which calls came and in which order. It is cleared before each stretch of calls that is
 * compared.
 */
#include "universe/managers.h"

#include <gmock/gmock.h>

#include "scene.h"
#include "universe/universe.h"

namespace {

std::string heard;

class Manager final : public qxDMD::PerUniverseManager {
 public:
    ~Manager() override { heard += "gone "; }
    void onActivate() override { heard += "on "; }
    void onDeactivate() override { heard += "off "; }
    void onEnvironmentGained(VO_Universe*) override { heard += "gained "; }
    void onEnvironmentLost(VO_Universe*) override { heard += "lost "; }
    // False means that the manager isn't kept: mergeWith(&other) hands over a manager and the slot
    // stays filled, while mergeWith(nullptr) hands over none and the block drops its own.
    bool mergeFrom(PerUniverseManager* other) override { return other; }
};

constexpr auto kSlot = PerUniverseSlot::BoundingBoxes;

std::unique_ptr<qxDMD::PerUniverseManager> makeOne() {
    heard += "made ";
    return std::make_unique<Manager>();
}

using Managers = scene_test::Scene;

TEST_F(Managers, FollowTheirUniverse) {
    heard.clear();
    auto* manager = getPerUniverseManager(kSlot, makeOne);
    EXPECT_EQ(getPerUniverseManager(kSlot, makeOne), manager);
    EXPECT_TRUE(manager->isActive());
    EXPECT_EQ(manager->universe(), m_universe);

    PerUniverseManagerBlock& block = *m_universe->managers;
    block.deactivateAll();
    block.environmentGained(m_universe);
    block.environmentLost(m_universe);
    block.activateAll();
    EXPECT_EQ(heard, "made on off gained lost on ");

    heard.clear();
    PerUniverseManagerBlock other;
    other.set(kSlot, makeOne());
    EXPECT_FALSE(other.get(kSlot)->isActive()) << "its universe isn't current";
    block.mergeWith(&other);
    EXPECT_EQ(getPerUniverseManager(kSlot, makeOne), manager);
    block.mergeWith(nullptr);
    EXPECT_EQ(block.get(kSlot), nullptr);
    EXPECT_EQ(heard, "made gone ");

    VO_setUniverse(nullptr);
    EXPECT_EQ(getPerUniverseManager(kSlot, makeOne), nullptr);
    VO_setUniverse(m_universe);
    // A maker that gives nothing leaves the slot empty, so the next request can still fill it.
    EXPECT_EQ(getPerUniverseManager(kSlot, [] { return std::unique_ptr<qxDMD::PerUniverseManager>(); }),
              nullptr);
    EXPECT_NE(getPerUniverseManager(kSlot, makeOne), nullptr);
}

}  // namespace
