// What nodes carry beyond their record: colour, metadata, draw switches.
#include "../packets/fixture.h"
#include "events/events.h"
#include "scene.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/hanging/draw_info.h"
#include "scene/hanging/metadata.h"
#include "scene/look/colour.h"
#include "scene/node.h"

using namespace scene_test;
using qxDMD::DagNodeMetadata;
using qxDMD::DrawInfoAttribute;

namespace {

// The signal handlers below capture nothing, so they count in a static member. SetUp puts it back
// to 0, since it would otherwise carry the count of one test into the next.
class NodeAttributes : public Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        node = make("node");
        heard = 0;
    }
    static inline int heard;
    qxRTB::SignalClient client;
    Dag_node* node;
};

TEST_F(NodeAttributes, ColoursBeginWithTheDefaults) {
    MSG_signal_dag_colour_modified().connect(&client, [](int, Dag_node*) { ++heard; });
    float r = 0, g = 0, b = 0, a = 0;
    DAG_get_colour_rgba(node, &r, &g, &b, &a);
    EXPECT_TRUE(r == 0.8F && g == 0.8F && b == 0.8F && a == 1);
    EXPECT_EQ(DAG_get_colour_specularity(node), 0.1F);
    EXPECT_FALSE(DAG_has_colour(node));

    edit([&] { DAG_set_colour_specularity(node, 0.5F); });
    edit([&] { DAG_set_colour_rgba(node, 0.1F, 0.2F, 0.3F, 0.4F); });
    DagColourInfo expected{0.1F, 0.2F, 0.3F, 0.4F, 0, 0.5F};
    EXPECT_EQ(*node->colour, expected);
    // Takes back only the four colour values: the record that the first edit made is still there,
    // its red at the default 0.8. The next undo removes the record itself.
    undo();
    EXPECT_EQ(node->colour->red, 0.8F);
    undo();
    EXPECT_FALSE(DAG_has_colour(node));
    redo();
    redo();
    EXPECT_EQ(*node->colour, expected);
    EXPECT_EQ(heard, 6) << "each change, undo and redo";

    Dag_node* plain = make("plain");
    // Copying from a node without a colour changes nothing. Copying the other way gives plain a
    // record of its own, which stays when that of node is freed.
    DAG_copy_colour(plain, node);
    EXPECT_EQ(*node->colour, expected);
    DAG_copy_colour(node, plain);
    edit([&] { DAG_free_colour(node); });
    EXPECT_FALSE(DAG_has_colour(node));
    EXPECT_EQ(*plain->colour, expected);
}

/// "label=value label=value"
std::string itemsOf(const DagNodeMetadata* metadata) {
    std::string items;
    for (int i = 0; i < metadata->numItems(); ++i)
        items += (i ? " " : "") + metadata->itemLabel(i) + '=' + metadata->itemValue(i);
    return items;
}

TEST_F(NodeAttributes, MetadataIsEditedByLabelAndByKey) {
    auto* metadata = DagNodeMetadata::getOrCreate(node, "tool");
    // A node has one metadata: asking under another name gives the one that is there.
    EXPECT_EQ(DagNodeMetadata::getOrCreate(node, "other"), metadata);
    // Each step works on what the one before it left, so the order of the rows counts. A second
    // add with a label that is there changes its value, and replace with an unknown label does
    // nothing.
    const struct {
        std::function<void()> edit;
        const char* items;
    } steps[] = {
        {[&] { metadata->add("colour", "red"); }, "colour=red"},
        {[&] { metadata->add("colour", "blue"); }, "colour=blue"},
        {[&] { metadata->replace("size", "3"); }, "colour=blue"},
        {[&] {
             metadata->addKeyed({"size", "3", "k", 3});
         },
         "colour=blue size=3"},
        {[&] {
             metadata->insertAfter("", {"first", "1", "", false});
         },
         "first=1 colour=blue size=3"},
        {[&] {
             metadata->insertAfter("colour", {"x", "y", "", false});
         },
         "first=1 colour=blue x=y size=3"},
        {[&] {
             metadata->insertAfter("nobody", {"z", "", "", false});
         },
         "first=1 colour=blue x=y size=3"},
        {[&] {
             // The key is found in the item that was size=3, so label, value and data change in
             // its place and no item is added.
             metadata->addKeyed({"length", "4", "k", 4.5});
         },
         "first=1 colour=blue x=y length=4"},
        {[&] {
             metadata->replaceKeyed({"a", "b", "nobody", 4.5});
         },
         "first=1 colour=blue x=y length=4"},
    };
    MSG_signal_metadata_modified().connect(&client, [](DagNodeMetadata*) { ++heard; });
    int count = 0;
    for (const auto& step : steps) {
        step.edit();
        EXPECT_EQ(itemsOf(metadata), step.items);
        // Steps that leave the items as they were are heard too: nine steps, nine signals.
        EXPECT_EQ(heard, ++count);
    }
    EXPECT_EQ(std::get<double>(metadata->itemData(3)), 4.5);
    EXPECT_EQ(metadata->itemLabel(17), "");
    // Once quiet, the metadata sends no signal, so the reset is not counted.
    metadata->setQuiet();
    metadata->reset();
    EXPECT_EQ(metadata->numItems(), 0);
    EXPECT_EQ(heard, count);
}

TEST_F(NodeAttributes, MetadataFollowsCopies) {
    auto* metadata = DagNodeMetadata::getOrCreate(node, "tool");
    metadata->add("colour", "red");
    Dag_node* copy = DAG_copy_node(node);
    EXPECT_EQ(itemsOf(DagNodeMetadata::find(copy)), "colour=red");
    // The copy has metadata already, and copyTo does not overwrite it: the blue of the original
    // does not arrive.
    metadata->add("colour", "blue");
    DagNodeMetadata::copyTo(node, copy);
    EXPECT_EQ(itemsOf(DagNodeMetadata::find(copy)), "colour=red") << "the older one counts";
    EXPECT_EQ(DagNodeMetadata::findByName("tool", std::vector{make("plain"), copy}),
              DagNodeMetadata::find(copy));

    MSG_signal_node_metadata_modified().connect(&client, [](Dag_node*) { ++heard; });
    // The second round finds nothing to delete and sends nothing, hence one signal.
    for (int i = 0; i < 2; ++i) DagNodeMetadata::deleteFrom(copy);
    EXPECT_FALSE(DagNodeMetadata::exists(copy));
    EXPECT_EQ(heard, 1);
    DAG_delete_node(copy);
}

TEST_F(NodeAttributes, MetadataAndDrawSwitchesPassThroughFiles) {
    DagNodeMetadata metadata("tool");
    metadata.setQuiet();
    metadata.addKeyed({"no key", "", "", 5});
    const MetadataValue values[] = {
        true, 7, 0.5, std::string("text"), std::vector<double>{1, 2, 3}, std::vector<double>()};
    // The keys must differ, as a known key would replace its item. One item is there already, so
    // they run from key1 to key6.
    for (const MetadataValue& value : values)
        metadata.addKeyed({"l", "v", "key" + std::to_string(metadata.numItems()), value});
    DrawInfoAttribute info;
    info.setFlags(DrawInfoAttribute::kControlVertices | 0x40);

    Packets packets;
    packets.write([&](ioWriteContext& out) {
        out.startPacket("attributes", &metadata);
        out(metadata, info);
        out.endPacket();
    });
    DagNodeMetadata read;
    DrawInfoAttribute readInfo;
    // Switches are set before reading to show what the packet changes: kHull gives way to what was
    // written, 0x100 stays, and the writer's 0x40 does not arrive.
    readInfo.setFlags(DrawInfoAttribute::kHull | 0x100);
    packets.registry.add("attributes", [&](ioClientReadContext& client) { client.io(read, readInfo); });
    EXPECT_TRUE(packets.read()->isGood());
    EXPECT_EQ(read.name(), "tool");
    ASSERT_EQ(read.numItems(), metadata.numItems());
    // The 5 of item 0 is not kept and comes back as false, so this item is left out of the
    // comparison below.
    EXPECT_EQ(read.itemData(0), MetadataValue(false));
    for (int i = 1; i < read.numItems(); ++i) EXPECT_EQ(read.item(i), metadata.item(i));
    EXPECT_EQ(readInfo.flags(), DrawInfoAttribute::kControlVertices | 0x100);
}

TEST_F(NodeAttributes, DrawSwitchesOfSubdivisionBodiesAreUndone) {
    // Without the attribute the switch has nowhere to be kept, and setting it does not create one.
    DAG_set_disp_draw_subdiv_hull(node, true);
    EXPECT_FALSE(DAG_has_draw_info(node));
    DAG_get_DagNode(node)->addAttribute(qxDMD::Owned<qxDMD::DagNodeAttribute>(new DrawInfoAttribute));
    edit([&] { DAG_set_disp_draw_subdiv_hull(node, true); });
    edit([&] { DAG_set_disp_draw_subdiv_cvs(node, true); });
    EXPECT_TRUE(DAG_test_subdiv_draw_flags(node, 6));
    // Each edit is a step of its own, so the first undo takes back the control vertices and leaves
    // the hull.
    undo();
    EXPECT_TRUE(DAG_get_disp_draw_subdiv_hull(node));
    EXPECT_FALSE(DAG_get_disp_draw_subdiv_cvs(node));
    undo();
    EXPECT_FALSE(DAG_get_disp_draw_subdiv_hull(node));
}

}  // namespace
