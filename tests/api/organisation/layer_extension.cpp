// Layers in files of their own, and reflections that become objects.
#include "vorel/VoLayerExt.h"

#include <filesystem>

#include "../nodes.h"
#include "picking/pick_lists.h"
#include "scene/layers/layers.h"
#include "system/user_messages.h"
#include "vorel/VoLayer.h"
#include "vorel/VoUndo.h"

namespace {

using testing::ElementsAre;
using testing::StartsWith;

// Checks how layers are written to files of their own, how reflections on a layer become objects,
// and how layers are looked up, renamed and report errors. The tests build small scenes with
// newLine(), which puts a spline on a given layer, then call the library and compare status codes,
// file names or the scene as text. The picks are state of the library and not of the fixture, so
// the destructor clears them. A test that writes files has to create m_folder first.
class LayerExtension : public Nodes {
 protected:
    ~LayerExtension() override {
        PK_clear_picks();
        // Tests that never created the folder pass here too: remove_all() takes a missing path as
        // nothing to do.
        std::filesystem::remove_all(m_folder);
    }

    // The line goes below the group if there is one, else beside the world node at top level, and
    // gets its layer once it has a place. A failure is noted with EXPECT, since ASSERT cannot be
    // used in a function that returns a value.
    static Node newLine(const char* name, VoGroupNode* group, const VoLayer& layer, double height = 1) {
        Dag_node* line = DAG_new_spline_node(scene_test::newSpline(3, 2, height), name);
        if (group)
            DAG_insert_below(VoFriend::getDagNode(group), line);
        else
            DAG_insert_beside(VO_getWorld(), line);
        Node node(VoFriend::constructDagNode(line));
        EXPECT_EQ(node->setLayer(&layer), kSuccess);
        return node;
    }
    std::vector<std::string> files() const {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(m_folder))
            names.push_back(entry.path().filename());
        // A directory is listed in no particular order, so the names are sorted before ElementsAre
        // compares them in sequence.
        std::ranges::sort(names);
        return names;
    }

    // The process id keeps test programs that run side by side out of each other's folders.
    const std::string m_folder = testing::TempDir() + "vorel_layers_" + std::to_string(getpid());
};

TEST_F(LayerExtension, WritesAFileForEachLayer) {
    std::filesystem::create_directory(m_folder);
    VoLayer doors, glass, nothing;
    doors.create("doors");
    glass.create("glass");
    nothing.create("nothing");
    const Group car = make("car");
    const Node door = newLine("door", car.get(), doors), knob = newLine("knob", nullptr, doors),
               window = newLine("window", nullptr, glass);

    char texts[4][1024];
    char* buffers[] = {texts[0], texts[1], texts[2], texts[3]};
    char** messages = buffers;
    // Starts at -1 so that the 0 expected after a refused call must have been written by that
    // call.
    int count = -1;
    // A null, an empty layer and a repeated one lie among the two that have something to write.
    const VoLayer* layers[] = {&doors, nullptr, &nothing, &glass, &doors};
    const auto write = [&](const char* prefix, int type, bool overwrite) {
        return VoLayerExt::exportByLayer(m_folder.c_str(), prefix, type, layers, 5, messages, count,
                                         overwrite);
    };
    EXPECT_EQ(write("", 0, true), kInvalidArgument);
    EXPECT_EQ(count, 0);
    // Both files are written, yet the result is kFailure because of the empty layer. Its message
    // is the only one: the null is passed over, and a second round for doors would have found its
    // file and complained.
    EXPECT_EQ(write("car", 0, false), kFailure);
    ASSERT_EQ(count, 1);
    EXPECT_EQ(std::string(texts[0]),
              "*** Warning: Empty Layer not exported: " + m_folder + "/car_nothing.wire.");
    EXPECT_THAT(files(), ElementsAre("car_doors.wire", "car_glass.wire"));
    // The export leaves the objects of the last written layer picked. That is glass, as the second
    // doors in the list is not written again.
    EXPECT_TRUE(window->isPicked() && !door->isPicked()) << "what was written last";

    // What exists stays; the others are written all the same.
    std::filesystem::remove(m_folder + "/car_glass.wire");
    // Now there are two messages, in the order of the list: doors is refused because its file
    // exists, then nothing is reported as empty. The glass file comes back, which makes two files
    // again.
    EXPECT_EQ(write("car", 0, false), kFailure);
    ASSERT_EQ(count, 2);
    EXPECT_EQ(std::string(texts[0]), "*** Did not save layer " + m_folder + "/car_doors.wire.");
    EXPECT_EQ(files().size(), 2);
    EXPECT_EQ(write("car", 0, true), kFailure);
    EXPECT_EQ(count, 1);

    // A kind without a writer, and a name that would lead elsewhere
    EXPECT_EQ(write("car", 4, true), kFailure);
    EXPECT_THAT(std::string(texts[0]), StartsWith("*** ERROR: Could not save layer "));
    // With the empty layer out of the list, nothing is left to report and the export can succeed.
    layers[2] = nullptr;
    // The slash in the prefix becomes an underscore, so the file stays in the folder and "../car"
    // gives ".._car_glass.igs".
    EXPECT_EQ(write("../car", 1, true), kSuccess);
    EXPECT_THAT(files(), testing::Contains(".._car_glass.igs"));

    VoUniverse::deleteAll();
    EXPECT_EQ(VoUniverse::retrieve((m_folder + "/car_doors.wire").c_str()), kSuccess);
    // The group car is on no exported layer itself, but is written as the parent of door. The
    // window is on glass and is missing here.
    EXPECT_EQ(scene(), "knob car(door)");

    EXPECT_EQ(VoLayerExt::getFileStatus(m_folder.c_str()), VoLayerExt::kFileExists);
    EXPECT_EQ(VoLayerExt::verifyFileName(m_folder.c_str(), nullptr), VoLayerExt::kFileKept);
    EXPECT_EQ(VoLayerExt::verifyFileName((m_folder + "/x").c_str(), nullptr), VoLayerExt::kFileMissing);
    char name[1024];
    // The buffer is uninitialised, so the empty string after the failure must come from the call.
    EXPECT_FALSE(VoLayerExt::getBaseFileName("no such stage", name));
    EXPECT_STREQ(name, "");
}

/// An instance is a group that shares what lies in another one.
TEST_F(LayerExtension, WritesInstancesWhereverTheyAre) {
    std::filesystem::create_directory(m_folder);
    const Group wheel = make("wheel"), axle = make("axle");
    VoLayer rubber, metal;
    rubber.create("rubber");
    metal.create("metal");
    const Node tyre = newLine("tyre", wheel.get(), rubber), rim = newLine("rim", wheel.get(), metal);
    VoDagNode::VoCopyOptions shared;
    shared.setInstanceCopy(true);
    // An instance copy shares the children of wheel, so tyre exists once but is reached through
    // both groups.
    const Node second(wheel->copyObject(&shared));
    ASSERT_EQ(axle->addChildNode(second.get()), kSuccess);
    const Node third(axle->copyObject(&shared));

    char** messages = nullptr;
    int count = 0;
    const VoLayer* layers[] = {&rubber};
    ASSERT_EQ(VoLayerExt::exportByLayer(m_folder.c_str(), "car", 0, layers, 1, messages, count, true),
              kSuccess);
    VoUniverse::deleteAll();
    ASSERT_EQ(VoUniverse::retrieve((m_folder + "/car_rubber.wire").c_str()), kSuccess);
    // Every instance is still there with its tyre, while rim is gone because it lies on metal.
    EXPECT_EQ(scene(), "axle(wheel(tyre) wheel#2(tyre)) axle#2(wheel(tyre) wheel#2(tyre))");
}

TEST_F(LayerExtension, MakesReflectionsObjects) {
    VoLayer mirrored, other;
    mirrored.create("mirrored");
    other.create("other");
    for (VoLayer* layer : {&mirrored, &other}) {
        ASSERT_EQ(layer->setSymmetric(true), kSuccess);
        layer->setSymmetricNormal(0, 1, 0);
    }
    const Group car = make("car");
    // Door is at height 3 inside a group that is then moved by 4 in z, so the later check covers
    // the group's transformation as well.
    const Node door = newLine("door", car.get(), mirrored, 3), left = newLine("left", nullptr, other);
    car->setTranslation(0, 0, 4);
    for (VoLayer* layer : {&mirrored, &other}) layer->setSymmetric(true);

    EXPECT_EQ(VoLayerExt::createLayerSymmetryGeometry(), 0) << "no layer is picked";
    mirrored.pick();
    {
        // The block closes the undo step before undo() is called, so that one undo takes back the
        // whole change.
        const VoUndoStep step("Make reflections objects");
        EXPECT_EQ(VoLayerExt::createLayerSymmetryGeometry(), 1);
    }
    VoUndo::undo();
    EXPECT_EQ(scene(), "left car(door)");
    VoUndo::redo();
    // Only door gets a copy: left lies on a symmetric layer too, but that one is not picked. The
    // redo must also switch off the symmetry of the layer whose reflection is now an object.
    EXPECT_EQ(scene(), "left car(door door_symmetric)");
    EXPECT_FALSE(mirrored.isSymmetric());
    EXPECT_TRUE(other.isSymmetric());
    const Node copy(car->searchBelow("door_symmetric"));
    Dag_node* record = VoFriend::getDagNode(copy.get());
    double matrix[4][4];
    copy->globalTransformationMatrix(matrix);
    const double* first = DAG_get_zq_spline(record)->cv(0);
    // The point is taken to world space with scale and translation alone, the translation being in
    // row 3. Mirrored at y = 0, height 3 becomes -3, and z stays at the group's 4.
    EXPECT_NEAR(first[1] * matrix[1][1] + matrix[3][1], -3, 1e-9);
    EXPECT_NEAR(first[2] * matrix[2][2] + matrix[3][2], 4, 1e-9);
}

// The message function is a plain function pointer without user data, so the count has to be
// global.
int prompts = 0;
void countPrompt(const char*, ...) {
    ++prompts;
}

TEST_F(LayerExtension, TellsOfInstancesThatAreReflectedElsewhere) {
    // Instances share one reflected object. Shifted by 5 in x, along the mirror plane, it is right
    // for both. Shifted by 5 in y, the second tyre is at 8 and its reflection belongs at -8, but
    // the shared object appears at -3 + 5 = 2, so one prompt is expected.
    for (const int axis : {0, 1}) {
        VoLayer layer;
        layer.create("mirrored");
        layer.setSymmetric(true);
        layer.setSymmetricNormal(0, 1, 0);
        const Group wheel = make(axis ? "left" : "front");
        const Node tyre = newLine("tyre", wheel.get(), layer, 3);
        VoDagNode::VoCopyOptions options;
        options.setInstanceCopy(true);
        options.setTranslation(axis == 0 ? 5 : 0, axis == 1 ? 5 : 0, 0);
        ASSERT_TRUE(Node(wheel->copyObject(&options)));
        layer.setSymmetric(true);
        layer.pick();
        prompts = 0;
        api_set_message_function(countPrompt);
        EXPECT_EQ(VoLayerExt::createLayerSymmetryGeometry(), 1);
        api_set_message_function(nullptr);
        EXPECT_EQ(prompts, axis) << "along the plane, all is as it should be";
        // The second run must find no other layer picked than its own, as it expects a result of
        // 1.
        layer.unpick();
    }
}

TEST_F(LayerExtension, KnowsLayersByNumberAndName) {
    VoLayer layer;
    layer.create("doors");
    char uuid[36];
    EXPECT_EQ(VoLayerExt::getLayerUuid(layer.number(), uuid), kSuccess);
    EXPECT_EQ(std::string(uuid).size(), 35);
    // The text has 35 characters and a closing null. Its first eight are the first word of the
    // numeric form in hexadecimal.
    EXPECT_EQ(std::stoul(std::string(uuid, 8), nullptr, 16), VoLayerExt::getLayerUuid(layer.number())[0]);
    EXPECT_EQ(VoLayerExt::getLayerUuid(999, uuid), kInvalidWrapper);
    EXPECT_EQ(VoLayerExt::getLayerUuid(999), nullptr);
    EXPECT_TRUE(VoLayerExt::isConstructionLayer(layer.number()));
    layer.setInvisible(true);
    VoLayerExt::setLayerVisible(layer.number());
    EXPECT_FALSE(layer.invisible());

    // A name that is nothing but the suffix does not count as marked.
    EXPECT_FALSE(VoLayerExt::isForceMergedSymmetry("-jtmrg"));
    // Called twice to show that the suffix is added once; the removal below likewise leaves an
    // unmarked name alone.
    for (int i = 0; i < 2; ++i) VoLayerExt::forceMergedSymmetry(&layer);
    EXPECT_STREQ(layer.name(), "doors-jtmrg");
    MO_Layer* record = LY_get_layer(layer.number());
    for (int i = 0; i < 2; ++i) VoLayerExt::removeForceMergedSymmetry(record);
    EXPECT_STREQ(layer.name(), "doors");
}

TEST_F(LayerExtension, SaysWhatWentWrong) {
    VoLayer plain, gone, folder;
    plain.create("plain");
    const std::unique_ptr<VoLayer> first(VoFriend::constructLayer(0));
    double x, y, z;
    // Here gone was never created, and plain exists but has no symmetry. Two cases share 31010, so
    // that number in a failure message does not tell which of them it was.
    const struct {
        int error;
        std::function<VoStatusCode()> call;
        VoStatusCode status;
    } cases[] = {
        {31003, [&] { return first->setPlayback(true); }, kFailure},
        {31008, [&] { return gone.symmetricOrigin(x, y, z); }, kInvalidWrapper},
        {31009, [&] { return plain.symmetricOrigin(x, y, z); }, kInvalidWrapper},
        {31010, [&] { return gone.symmetricNormal(x, y, z); }, kInvalidWrapper},
        {31010, [&] { return gone.assignParent(1); }, kInvalidWrapper},
        {31011, [&] { return plain.symmetricNormal(x, y, z); }, kInvalidWrapper},
        {56005, [&] { return plain.setDrawInstances(true); }, kFailure},
    };
    for (const auto& [error, call, status] : cases) {
        // Without this, a call that sets no error number could pass on the one left by the case
        // before.
        VoStatusHandler::clear();
        EXPECT_EQ(call(), status) << error;
        EXPECT_EQ(VoStatusHandler::statusErrorNumber(), error);
    }
}

}  // namespace
