// Starting the library, once.
#include "vorel/VoUniverse.h"
#include "wrappers.h"

namespace {

TEST(Startup, HappensOnce) {
    ASSERT_FALSE(VoUniverse::isInitialized());
    EXPECT_EQ(VoUniverse::initialize(), kSuccess);
    EXPECT_TRUE(VoUniverse::isInitialized());
    EXPECT_EQ(VoUniverse::initialize(), kAlreadyCreated);
    ASSERT_NE(VO_getWorld(), nullptr);

    Thing thing(VO_getWorld());
    EXPECT_TRUE(thing.isValid());
    VoFriend::invalidateAll(VoHashKey(VO_getWorld()));
    EXPECT_FALSE(thing.isValid());
}

}  // namespace
