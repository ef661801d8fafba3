// What a program hears of scenes and files, and what comes back from them, through the interface alone.
#include <gtest/gtest.h>

#include <cstdarg>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>

#include "../own_stage.h"
#include "vorel/VoCluster.h"
#include "vorel/VoClusterNode.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveExt.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoCurveOnSurfaceExt.h"
#include "vorel/VoDebug.h"
#include "vorel/VoEnvironment.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoMessage.h"
#include "vorel/VoMotionAction.h"
#include "vorel/VoOptions.h"
#include "vorel/VoPerformance.h"
#include "vorel/VoPointLight.h"
#include "vorel/VoRetrieveOptions.h"
#include "vorel/VoSpacePoint.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"
#include "vorel/VoUniverseExt.h"

namespace {

// Holds the one path that a test stores to and reads from. The file is removed in the destructor,
// so it goes even when a failed ASSERT has left the test body early.
class ToldAndKept : public OwnStage {
 protected:
    // A file that was never written is no error here: remove then returns false and doesn't throw.
    ~ToldAndKept() override { std::filesystem::remove(file); }

    const std::string file = testing::TempDir() + "told_and_kept.wire";
};

// These stand outside the test because the handlers are handed over as plain function pointers,
// and a lambda with captures can't become one.
int created = 0, deleted = 0, beforeStore = 0, stored = 0, emptied = 0;

TEST_F(ToldAndKept, ProgramsCountScenesAndStores) {
    // The unary plus turns each lambda into a function pointer, which the cast needs; the
    // signatures differ, so the table holds them as void*. The last handler adds 1 for a scope
    // other than zero and 10 for zero, so one sum tells both kinds of call apart.
    const std::pair<int, void*> handlers[] = {
        {kUniverseCreatedMessage, reinterpret_cast<void*>(+[](int) { ++created; })},
        {kUniverseDeletedMessage, reinterpret_cast<void*>(+[](int) { ++deleted; })},
        {kBeforeStoreMessage, reinterpret_cast<void*>(+[](int, const char*, int) { ++beforeStore; })},
        {kStoredMessage, reinterpret_cast<void*>(+[](int) { ++stored; })},
        {kDeleteAllMessage, reinterpret_cast<void*>(+[](int, int scope) { emptied += scope ? 1 : 10; })}};
    for (const auto& [type, handler] : handlers)
        ASSERT_EQ(VoMessage::addMessageHandler(type, handler), kSuccess);
    VoGroupNode group;
    group.create();
    ASSERT_EQ(VoUniverse::store(file.c_str()), kSuccess);
    EXPECT_EQ(beforeStore, 1);
    EXPECT_EQ(stored, 1);
    ASSERT_EQ(VoUniverse::retrieve(file.c_str()), kSuccess);
    // Compared with each other and not with a number: however many scenes come and go on the way,
    // as many must be reported deleted as created.
    EXPECT_EQ(created, deleted);
    const char* name = nullptr;
    ASSERT_EQ(VoUniverse::createNewStage("second", name), kSuccess);
    // Drops what earlier calls have added, so that the sum below belongs to deleteStage alone.
    emptied = 0;
    ASSERT_EQ(VoUniverse::deleteStage("second"), kSuccess);
    // 11 is one call with a scope and one without, 1 + 10. Two calls of the same kind would give 2
    // or 20.
    EXPECT_EQ(emptied, 11) << "once before its nodes go, and once after";
    // The table still has the type and the pointer that each handler was added with, and both are
    // needed to take it off again.
    for (const auto& [type, handler] : handlers) VoMessage::removeMessageHandler(type, handler);
}

/// A line on a symmetric layer.
struct ReflectedLine {
    // A constructor can't use ASSERT, which returns from the function it is in, so failures are
    // noted with EXPECT and the test goes on. The layer isn't symmetric yet; the tests switch that
    // on themselves.
    ReflectedLine() {
        const double knots[] = {0, 1}, ends[][4] = {{0, 1, 0, 1}, {1, 2, 0, 1}};
        VoCurve curve;
        EXPECT_EQ(curve.create(1, kOpen, 2, knots, 2, ends), kSuccess);
        EXPECT_EQ(node.create(&curve), kSuccess);
        EXPECT_EQ(layer.create("mirror"), kSuccess);
        EXPECT_EQ(node.setLayer(&layer), kSuccess);
    }
    VoLayer layer;
    VoCurveNode node;
};

// Lets a handler that can't capture reach the node of the running test. It points into a local
// object, so the handler has to be removed before that object goes.
VoDagNode* unwanted = nullptr;

TEST_F(ToldAndKept, WhoHearsOfAStoreMayEditTheScene) {
    ReflectedLine line;
    ASSERT_EQ(line.layer.setSymmetric(true), kSuccess);
    unwanted = &line.node;
    // Runs inside of store and deletes a node that store might otherwise be about to write.
    const auto handler = reinterpret_cast<void*>(+[](int, const char*, int) { unwanted->deleteObject(); });
    VoMessage::addMessageHandler(kBeforeStoreMessage, handler);
    EXPECT_EQ(VoUniverse::store(file.c_str()), kSuccess);
    VoMessage::removeMessageHandler(kBeforeStoreMessage, handler);
    // The wrapper is still there as a member of line, but the node it stood for is gone. The next
    // check shows that nothing else is left in the scene either.
    EXPECT_FALSE(VoIsValid(&line.node));
    EXPECT_FALSE(VoUniverse::firstDagNode());
}

TEST_F(ToldAndKept, AReflectionMadeRealIsNotReflectedAfterRedo) {
    ReflectedLine line;
    {
        // Its scope makes one step of both edits, so the single undo and redo below cover the
        // symmetry of the layer together with the new geometry.
        const VoUndoStep step("made real");
        ASSERT_EQ(line.layer.setSymmetric(true), kSuccess);
        ASSERT_EQ(line.node.createSymmetricGeometry(), kSuccess);
    }
    // Asks by trying: createSymmetricGeometry succeeds just where there is still a reflection to
    // make real. The first node is fetched anew on each call, so the answer is about the scene as
    // it is after undo and redo.
    const auto isFirstReflected = [] {
        return std::unique_ptr<VoDagNode>(VoUniverse::firstDagNode())->createSymmetricGeometry() == kSuccess;
    };
    EXPECT_FALSE(isFirstReflected());
    VoUndo::undo();
    VoUndo::redo();
    EXPECT_FALSE(isFirstReflected());
}

TEST_F(ToldAndKept, PickedPartsTakeTheirSurroundingsAlong) {
    const std::unique_ptr<VoEnvironment> sky(VoUniverse::firstEnvironment());
    // A value to recognise the environment by. Neither it nor the layer is picked, yet both are
    // expected in the file.
    ASSERT_EQ(sky->setParameter(kEnvironmentBackgroundColorRed, 77), kSuccess);
    VoLayer layer;
    ASSERT_EQ(layer.create("Mine"), kSuccess);
    VoSpacePoint point;
    ASSERT_EQ(point.create(1, 2, 3), kSuccess);
    ASSERT_EQ(point.setLayer(&layer), kSuccess);
    VoGroupNode group;
    group.create();
    group.pick();
    point.pick();
    ASSERT_EQ(VoUniverse::storeActive(file.c_str()), kSuccess);
    // Empties the scene, so that the point and its layer can only come back out of the file.
    VoUniverse::deleteAll();
    ASSERT_EQ(VoUniverse::retrieve(file.c_str()), kSuccess);
    double red = 0;
    const std::unique_ptr<VoEnvironment> back(VoUniverse::firstEnvironment());
    EXPECT_EQ(back->parameter(kEnvironmentBackgroundColorRed, red), kSuccess);
    EXPECT_NEAR(red, 77, 1e-4);
    // The point is looked for as a construction entity, since the wrapper made before deleteAll
    // doesn't stand for the one that was read.
    const std::unique_ptr<VoConstructionEntity> read(VoUniverse::firstConstructionEntity());
    ASSERT_TRUE(read);
    const std::unique_ptr<VoLayer> its(read->layer());
    EXPECT_STREQ(its->name(), "Mine");
}

TEST_F(ToldAndKept, OptionsSetByNameCount) {
    VoRetrieveOptions options;
    ASSERT_EQ(VoUniverse::retrieveOptions(options), kSuccess);
    // Setting back exactly what was read has to succeed, so a program may read the options, change
    // one and set the whole lot.
    ASSERT_EQ(VoUniverse::setRetrieveOptions(options), kSuccess);
    int value = 0;
    EXPECT_EQ(VoGetInteger("mo_wire_file_data", value), kSuccess);
    EXPECT_EQ(value, 1104);
    // Here it only counts that the names are known as integers; the two after them have to be
    // known as doubles.
    for (const char* name :
         {"mo_eai_sew_faces", "mo_obj_retrieve_units", "mo_obj_keep_nrm", "mo_obj_merge_vertices",
          "mo_qndl_korvant_import_meshes", "mo_qndl_korvant_import_nurbs"})
        EXPECT_EQ(VoGetInteger(name, value), kSuccess) << name;
    double length = 0;
    for (const char* name : {"mo_obj_retrieve_scale", "mo_obj_merge_tol_vertices"})
        EXPECT_EQ(VoGetDouble(name, length), kSuccess) << name;
    // Set by name and read through the structure. Both values are tried, so a default can't pass
    // for the value that was set.
    ASSERT_EQ(VoSetInteger("mo_wire_keepcam", 0), kSuccess);
    VoUniverse::retrieveOptions(options);
    EXPECT_FALSE(options.wire_keepcam);
    ASSERT_EQ(VoSetInteger("mo_wire_keepcam", 1), kSuccess);
    VoUniverse::retrieveOptions(options);
    EXPECT_TRUE(options.wire_keepcam);

    VoPerformance::setEvaluationsPerUpdate(25);
    // Values beyond the range are limited and not refused: 25 becomes 10.
    EXPECT_EQ(VoPerformance::evaluationsPerUpdate(), 10);
    ASSERT_EQ(VoUniverse::store(file.c_str()), kSuccess);
    VoUniverse::deleteAll();
    // deleteAll puts the number back to 1, which shows that the 10 after retrieve was read from
    // the file.
    EXPECT_EQ(VoPerformance::evaluationsPerUpdate(), 1);
    ASSERT_EQ(VoUniverse::retrieve(file.c_str()), kSuccess);
    EXPECT_EQ(VoPerformance::evaluationsPerUpdate(), 10);
    VoPerformance::setEvaluationsPerUpdate(1);
}

TEST_F(ToldAndKept, IgesFilesNameTheirMaker) {
    VoSetString("mo_iges_author", "A. Designer");
    VoSetString("mo_iges_organisation", "Studio Nine");
    const double from[] = {0, 0, 0}, to[] = {1, 0, 0};
    VoCurve line;
    line.createLine(from, to);
    VoCurveNode node;
    ASSERT_EQ(node.create(&line), kSuccess);
    const std::string path = testing::TempDir() + "told_and_kept.igs";
    ASSERT_EQ(VoUniverse::store(path.c_str(), nullptr, false, false, kIgesFile), kSuccess);
    std::ifstream stored(path);
    std::string text;
    // An IGES line has its data in the first 72 columns, then a section letter and a sequence
    // number. Cutting those off and joining the lines lets a string be found that runs over the
    // end of a line.
    for (std::string line; std::getline(stored, line);) text += line.substr(0, 72);
    // IGES writes a string as its length, an H and the text. Both names have 11 characters,
    // counting the space.
    EXPECT_NE(text.find("11HA. Designer"), std::string::npos);
    EXPECT_NE(text.find("11HStudio Nine"), std::string::npos);
    for (const char* name : {"mo_iges_author", "mo_iges_organisation"}) VoSetString(name, "");
    std::filesystem::remove(path);
}

std::string told;

// Takes the place of the error reporting function. After the format comes one argument, a pointer
// to a va_list, and not the values themselves; vsnprintf walks that list. Text beyond 1999
// characters is cut off. It appends, since one failure may be told in several calls.
void collect(const char* format, ...) {
    char text[2000];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, *va_arg(values, va_list*));
    va_end(values);
    told += text;
}

TEST_F(ToldAndKept, UnreadFilesAreToldApart) {
    VoDebug::setErrorReportingFunction(collect);
    const std::string stl = testing::TempDir() + "told.stl", empty = testing::TempDir() + "told_empty.wire";
    // Starts like an STL file in text form but stops within its first facet.
    if (FILE* out = std::fopen(stl.c_str(), "w")) {
        std::fputs("solid a\n facet normal 0 0 1\n", out);
        std::fclose(out);
    }
    if (FILE* out = std::fopen(empty.c_str(), "w")) std::fclose(out);
    // The status is the same for each of these, kNotRetrieved, so the words reported are what
    // tells the reasons apart.
    const std::pair<std::string, const char*> cases[] = {{testing::TempDir(), "folder"},
                                                         {empty, "empty"},
                                                         {"/no/such.wire", "none of that name"},
                                                         {stl, "this format"}};
    for (const auto& [name, reason] : cases) {
        // Otherwise a reason told for the case before could satisfy this one.
        told.clear();
        EXPECT_EQ(VoUniverse::retrieve(name.c_str()), kNotRetrieved);
        EXPECT_NE(told.find(reason), std::string::npos) << told;
    }
    told.clear();
    EXPECT_NE(VoUniverse::store("/no/such/folder/a.wire"), kSuccess);
    EXPECT_NE(told.find("There is no folder"), std::string::npos) << told;
    VoDebug::setErrorReportingFunction(nullptr);
    for (const std::string& name : {stl, empty}) std::filesystem::remove(name);
}

TEST_F(ToldAndKept, FilesLieBesideTheLastOneOfTheirKind) {
    char path[260];
    VoUniverse::expandFileName(path, "told_pics/a.pix", kTextureDirectory);
    // A bare name lands in the folder that the call before gave for the same kind of file.
    VoUniverse::expandFileName(path, "b.pix", kTextureDirectory);
    EXPECT_NE(std::string(path).find("told_pics/b.pix"), std::string::npos) << path;
    VoUniverse::expandFileName(path, "./b.pix", kTextureDirectory);
}

TEST_F(ToldAndKept, JoinedCurvesLeaveTheirClusters) {
    // The lines are 2 and 3 long and share the point b, so the joined curve is 5 long.
    const double a[] = {0, 0, 0}, b[] = {2, 0, 0}, c[] = {5, 0, 0};
    VoCurve first, second;
    first.createLine(a, b), second.createLine(b, c);
    VoCurveNode one, two;
    one.create(&first), two.create(&second);
    VoCluster cluster;
    ASSERT_EQ(cluster.create(), kSuccess);
    const std::unique_ptr<VoCurveCV> vertex(first.firstCV());
    ASSERT_EQ(vertex->addToCluster(&cluster, 1), kSuccess);
    VoMotionAction path;
    EXPECT_EQ(path.create(&one), kFailure) << "a cluster moves it";
    ASSERT_EQ(one.join(&two), kJoinSuccess);
    const std::unique_ptr<VoDagNode> handle(cluster.clusterNode());
    // The cluster may have lost its node with its last member, hence the test. Where it is still
    // there, moving it must not pull at the curve.
    if (handle) handle->setTranslation(0, 9, 0);
    double length = 0;
    VoCurveExt::length(&first, 1e-6, &length);
    // Had the first vertex stayed in the cluster, the move along y would have made the curve
    // longer than 2 + 3.
    EXPECT_NEAR(length, 5, 1e-6);
}

TEST_F(ToldAndKept, ResultsAreNearEnoughOrNone) {
    const double knots[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
    double points[100][4];
    // Ten rows of ten points. As i % 2 depends on the place within the row alone, the surface is
    // folded into ridges of height 1 that run along x.
    for (int i = 0; i < 100; ++i)
        points[i][0] = i / 10, points[i][1] = i % 10, points[i][2] = i % 2, points[i][3] = 1;
    VoSurface rough;
    ASSERT_EQ(rough.create(1, 1, kOpen, kOpen, 10, 10, knots, knots, 10, 10, points), kSuccess);
    // A smooth surface this coarse can't follow the ridges to within 0.01, and the call fails
    // rather than give a poor result. With 10, more than the height of the ridges, it succeeds
    // below.
    EXPECT_EQ(VoSurfaceExt::rebuildNonRational(&rough, 3, 3, 0.01, 2, 2), kFailure);
    EXPECT_EQ(VoSurfaceExt::rebuildNonRational(&rough, 3, 3, 0.01, INT_MAX, -1), kFailure);
    EXPECT_EQ(rough.uNumberOfCVs(), 10) << "nothing has changed";
    EXPECT_EQ(VoSurfaceExt::rebuildNonRational(&rough, 3, 3, 10, 2, 2), kSuccess);
    // It was never given a node, so the test deletes it itself.
    rough.deleteObject();

    VoGroupNode group;
    group.create();
    // Scales too near zero are moved out to 1e-6 and keep their sign; zero itself counts as
    // positive. The call still reports success.
    ASSERT_EQ(group.setScale(0, -1e-9, 2), kSuccess);
    double x, y, z;
    group.scale(x, y, z);
    EXPECT_EQ(x, 1e-6);
    EXPECT_EQ(y, -1e-6);
    VoPointLight light;
    light.create();
    // A name with a space isn't taken as it stands, and the status tells the caller that the node
    // has another one.
    EXPECT_EQ(light.setName("a b"), kNameMadeUnique);
}

}  // namespace
