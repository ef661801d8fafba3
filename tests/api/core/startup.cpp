// Starting the library, once.
#include "../wrappers.h"
#include "calls.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoIterator.h"
#include "vorel/VoLayer.h"
#include "vorel/VoStatusHandler.h"
#include "vorel/VoUniverse.h"
#include "vorel/VoViewFrame.h"

namespace {

// Checks what calls answer before the library is started, that it can be started once, and that
// the same calls can be made afterwards. start() fixes the order: expectNothing() needs a library
// that isn't initialized, and initialize() comes only after it. Errors reported through the
// installed handler gather in errors, which is compared with a list derived from the table of
// answers. withOperations() holds the static operations that both phases share. The test runs all
// this in a child process, which exits with 0 only if no expectation has failed.
struct NoVisit final : VoIterator {
    // Being visited at all is the failure, since there is nothing to walk. The comma lets the
    // macro, which yields no value, stand in a return statement.
    int func(VoObject*) override { return ADD_FAILURE(), 1; }
};

template <class... Operations>
void expectNo(Operations... operations) {
    // Raised before each check, so "operation 3" is the third pointer in the list, &U::firstSet.
    int number = 0;
    // The fold over the comma below runs from left to right, which keeps the count in step with
    // the list.
    const auto expect = [&](bool said) {
        ++number;
        EXPECT_TRUE(said) << "operation " << number;
    };
    (expect(saysNo(call(operations))), ...);
}

// Global so that the handler, a lambda without captures, can reach it.
std::vector<int> errors;

/// What belongs to no object.
template <class Use>
void withOperations(Use use) {
    using U = VoUniverse;
    // The pointers differ in type and couldn't lie in one array, so they go to use as one argument
    // list. An overloaded name has no single address; of<...> picks the overload by its argument
    // types.
    use(&U::isInitialized, &U::firstDagNode, &U::firstSet, &U::firstLayer, &U::nextLayer, &U::firstCamera,
        &U::nextCamera, &U::firstWindow, &U::currentWindow, &U::sbdWindow, &U::firstCanvas, &U::nextCanvas,
        &U::nextCanvasD, &U::firstShader, &U::nextShader, &U::firstLayeredShader, &U::nextLayeredShader,
        &U::firstSwitchShader, &U::nextSwitchShader, &U::firstEnvironment, &U::firstInactiveEnvironment,
        &U::nextInactiveEnvironment, &U::firstAction, &U::nextAction, &U::firstChannel, &U::nextChannel,
        &U::firstCluster, &U::firstConstructionEntity, &U::nextConstructionEntity,
        &U::deleteAllConstructionEntities, &U::firstLocator, &U::nextLocator, &U::deleteAllLocators,
        &U::firstBlendCurve, &U::numberOfBlendCurves, &U::firstCloud, &U::numberOfClouds, &U::firstCategory,
        &U::nextCategory, &U::firstReferenceFileSet, &U::nextReferenceFileSet, &U::nextReferenceFileSetD,
        &U::deleteAll, &U::creationLayer, &U::layerByName, &U::layerByNumber, &U::createNewStage,
        &U::currentStage, &U::setCurrentStage, &U::renameStage, &U::deleteStage, &U::deleteAllStages,
        &U::mergeStage, &U::mergeAllStages, &U::stageVisibility, &U::setStageVisibility,
        &U::stageWindowSource, &U::setStageWindowSource, &U::stageBackgroundSource,
        &U::setStageBackgroundSource, &U::stageWireFileName, &U::setStageWireFileName,
        of<const char*, VoDagNode*>(&U::store), &U::storeActive, of<const char*>(&U::fileType),
        of<const wchar_t*>(&U::fileType), &U::isWireFile, of<const char*>(&U::isOldWireFile),
        of<const wchar_t*>(&U::isOldWireFile), &U::lastWireFileRetrieved, &U::lastFileRetrieved,
        &U::lastFileSaved, &U::setWireFileWindowSize, &U::retrieveOptions, &U::setRetrieveOptions,
        &U::storeOptions, &U::setStoreOptions, of<int>(&U::removeBlindData),
        of<int, int>(&U::removeBlindData));
}

/// A program that forgets to start the library gets answers, and is told.
void expectNothing() {
    // Has to be installed before the table below, because building the table is what makes the
    // calls.
    VoStatusHandler::installHandler([](int number, const char*) { errors.push_back(number); });
    NoVisit iterator;
    int result = 7;
    long size = 7;
    const char* data = nullptr;
    constexpr int kNotStarted = 102;
    // Initializers in braces are evaluated in order, so errors arrive in the order of the rows. A
    // 0 marks a call that fails without reporting anything.
    const struct {
        VoStatusCode status;
        int error;
    } answers[] = {
        {VoUniverse::applyIteratorToDagNodes(&iterator, result), kNotStarted},
        {VoUniverse::applyIteratorToLayers(&iterator, result), kNotStarted},
        {VoUniverse::applyIteratorToSets(&iterator, result), kNotStarted},
        {VoUniverse::applyIteratorToShaders(&iterator, result), kNotStarted},
        {VoUniverse::blindData(1, size, data), 0},
        {VoUniverse::setCurrentStage("main"), 0},
        {VoGroupNode().create(), kNotStarted},
        {VoLayer().create("layer"), kNotStarted},
        {VoUniverse::nextLayerD(nullptr), 54013},
        {VoUniverse::nextChannelD(nullptr), 54011},
        {VoUniverse::nextShaderD(nullptr), 54017},
        {VoUniverse::nextCameraD(nullptr), 54019},
        {VoUniverse::store("file"), 54005},
        {VoViewFrame::viewFrame(1), 55000},
        {VoUniverse::storeActive("file"), 54007},
        {VoUniverse::storeCurrentWindow("file", 8, 6, false), 54007},
        {VoUniverse::setCreationLayer(nullptr), 54015},
    };
    // The difference of the addresses is the index of the row, counted from 0.
    for (const auto& each : answers) EXPECT_EQ(each.status, kFailure) << &each - answers;
    // Of the 17 rows 2 have a 0, so 15 numbers are expected. A report from one of those 2 would
    // break the comparison as well.
    std::vector<int> expected;
    for (const auto& each : answers)
        if (each.error) expected.push_back(each.error);
    // Compared here because the calls further down may report errors of their own.
    EXPECT_EQ(errors, expected);
    // Unlike its four siblings in the table, this one succeeds, and the iterator proves that it
    // visited nothing.
    EXPECT_EQ(VoUniverse::applyIteratorToLocators(&iterator, result), kSuccess) << "there are none";

    EXPECT_NE(VoUniverse::retrieve("file"), kSuccess);
    // A function template can't be passed as a value, so a generic lambda carries the list on to
    // it.
    withOperations([](auto... operations) { expectNo(operations...); });

    const double low[] = {0, 0, 0}, high[] = {1, 1, 1};
    EXPECT_NE(VoCurve().createLine(low, high), kSuccess);
    EXPECT_EQ(std::unique_ptr<VoSurface>(VoSurfaceExt::createSphere(low, 1)), nullptr);
}

// The ASSERT macros leave with a plain return, so this must return void; the caller asks
// HasFailure() instead.
void start() {
    ASSERT_FALSE(VoUniverse::isInitialized());
    expectNothing();
    EXPECT_EQ(VoUniverse::initialize(), kSuccess);
    EXPECT_TRUE(VoUniverse::isInitialized());
    EXPECT_EQ(VoUniverse::initialize(), kAlreadyCreated);
    ASSERT_NE(VO_getWorld(), nullptr);

    // The answers are dropped this time: on a started library the calls only have to come back.
    withOperations([](auto... operations) { (saysNo(call(operations)), ...); });
    Thing thing(VO_getWorld());
    EXPECT_TRUE(thing.isValid());
    // The key is made from the address that thing wraps, so thing is among those invalidated.
    VoFriend::invalidateAll(VoHashKey(VO_getWorld()));
    EXPECT_FALSE(thing.isValid());
}

/// In a process of its own: other tests start the library too.
TEST(Startup, HappensOnce) {
    // In this style the child runs the test program afresh, so it begins with a library that no
    // earlier test has started.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto startAndLeave = [] {
        start();
        // Failures in the child don't reach the parent by themselves; false and true become the
        // exit codes 0 and 1.
        std::exit(testing::Test::HasFailure());
    };
    EXPECT_EXIT(startAndLeave(), testing::ExitedWithCode(0), "");
}

}  // namespace
