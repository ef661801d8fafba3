// Starting the library, once.
#include "vorel/VoDagNode.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoIterator.h"
#include "vorel/VoLayer.h"
#include "vorel/VoStatusHandler.h"
#include "vorel/VoUniverse.h"
#include "wrappers.h"

namespace {

// Checks what calls answer before the library is started, and then that it starts a single time.
// The test runs start() in a child process, which first goes through expectNothing() and then
// initializes; the order matters, since a started library cannot show the first part. Failures in
// the child reach the parent through its exit code.
struct NoVisit final : VoIterator {
    // Being called at all is the failure: without a scene there is nothing to visit.
    int func(VoObject*) override { return ADD_FAILURE(), 1; }
};

// At namespace scope because the handler is a lambda without captures and can reach nothing local.
std::vector<int> errors;

/// A program that forgets to start the library gets answers, and an error where there is one for it.
void expectNothing() {
    // Must come before the table below, because its calls run while the array is being filled.
    VoStatusHandler::installHandler([](int number, const char*) { errors.push_back(number); });
    NoVisit iterator;
    int result = 7;
    long size = 7;
    const char* data = nullptr;
    // The entries are evaluated from top to bottom, so the handler collects the error numbers in
    // the order of the table. An error of 0 means that the call fails without reporting one.
    const struct {
        VoStatusCode status;
        int error;
    } answers[] = {
        {VoUniverse::applyIteratorToDagNodes(&iterator, result), 0},
        {VoUniverse::applyIteratorToLayers(&iterator, result), 0},
        {VoUniverse::applyIteratorToSets(&iterator, result), 0},
        {VoUniverse::applyIteratorToShaders(&iterator, result), 0},
        {VoUniverse::deleteAllLocators(), 0},
        {VoUniverse::deleteAll(), 0},
        {VoUniverse::blindData(1, size, data), 0},
        {VoUniverse::deleteAllStages(), 0},
        {VoUniverse::setCurrentStage("main"), 0},
        {VoGroupNode().create(), 0},
        {VoLayer().create("layer"), 0},
        {VoUniverse::nextLayerD(nullptr), 54013},
        {VoUniverse::nextChannelD(nullptr), 54011},
        {VoUniverse::nextShaderD(nullptr), 54017},
        {VoUniverse::nextCameraD(nullptr), 54019},
        {VoUniverse::store("file"), 54005},
        {VoUniverse::storeActive("file"), 54007},
        {VoUniverse::storeCurrentWindow("file", 8, 6, false), 54007},
        {VoUniverse::setCreationLayer(nullptr), 54015},
    };
    for (const auto& each : answers) EXPECT_EQ(each.status, kFailure) << &each - answers;
    std::vector<int> expected;
    for (const auto& each : answers)
        if (each.error) expected.push_back(each.error);
    // Compares the whole sequence, so a call marked 0 that reports something fails the test as
    // well. 54007 is expected twice, from storeActive() and storeCurrentWindow().
    EXPECT_EQ(errors, expected);
    EXPECT_EQ(VoUniverse::applyIteratorToLocators(&iterator, result), kSuccess) << "there are none";
    EXPECT_EQ(VoUniverse::firstCamera(), nullptr);
    EXPECT_EQ(VoUniverse::numberOfClouds(), 0);
    EXPECT_EQ(VoUniverse::firstDagNode(), nullptr);
    EXPECT_EQ(VoUniverse::firstLayer(), nullptr);
    EXPECT_EQ(VoUniverse::creationLayer(), nullptr);
    EXPECT_EQ(VoUniverse::layerByName("DefaultLayer"), nullptr);
    EXPECT_EQ(VoUniverse::currentStage(), nullptr);
}

// Returns void because the ASSERT macros leave the function with a plain return.
void start() {
    ASSERT_FALSE(VoUniverse::isInitialized());
    expectNothing();
    EXPECT_EQ(VoUniverse::initialize(), kSuccess);
    EXPECT_TRUE(VoUniverse::isInitialized());
    EXPECT_EQ(VoUniverse::initialize(), kAlreadyCreated);
    ASSERT_NE(VO_getWorld(), nullptr);

    Thing thing(VO_getWorld());
    EXPECT_TRUE(thing.isValid());
    // The key is made from the node's address, and that is how the wrapper of this node is found
    // and made invalid.
    VoFriend::invalidateAll(VoHashKey(VO_getWorld()));
    EXPECT_FALSE(thing.isValid());
}

/// In a process of its own: other tests start the library too.
TEST(Startup, HappensOnce) {
    // In this style the child runs the test program anew instead of going on from a copy of the
    // parent, so it begins with a library that is not started, whatever ran before.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto startAndLeave = [] {
        start();
        // HasFailure() turns into exit code 1, or 0 if the checks passed. The empty pattern below
        // accepts any output.
        std::exit(testing::Test::HasFailure());
    };
    EXPECT_EXIT(startAndLeave(), testing::ExitedWithCode(0), "");
}

}  // namespace
