// A scene to a file and back.
#include <sys/socket.h>

#include <cstring>
#include <utility>

#include "base/os/sockets.h"
#include "files/native/retrieve.h"
#include "fixture.h"
#include "nurbs/build.h"
#include "scene/item_kinds.h"
#include "scene/shapes/geometry.h"

namespace {

using Road = SceneFiles;

/// The shape of a scene in one line: "a(b c(d))", with "=" for further instances.
std::string shapeOf(const Dag_node* node) {
    std::string text;
    // Goes along the siblings in a loop and down by recursion, so the node given may be the first
    // of a whole row, as the world is.
    for (; node; node = node->next) {
        if (!text.empty()) text += ' ';
        text += node->prevInstance ? "=" : "";
        text += node->name;
        // Only the first instance shows its children. Further ones share them, and writing them
        // again would hide whether they are still shared.
        if (!node->prevInstance && DAG_get_first_child(node))
            text += "(" + shapeOf(DAG_get_first_child(node)) + ")";
    }
    return text;
}

TEST_F(Road, GroupsAndInstances) {
    Dag_node* wheel = DAG_new_node("wheel");
    DAG_insert_beside(VO_getWorld(), wheel);
    DAG_insert_below(wheel, DAG_new_node("rim"));
    DAG_insert_below(DAG_get_first_child(wheel), DAG_new_node("bolt"));
    DAG_insert_instance(wheel, DAG_new_node("spare"));
    DAG_insert_beside(wheel, DAG_new_node("body"));
    // Taken before the store, so the comparison also doesn't depend on what storing might do to
    // the scene.
    const std::string shape = shapeOf(VO_getWorld());

    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);
    EXPECT_EQ(shapeOf(read->world), shape);
    VO_freeUniverse(&read, false);
}

/// What is picked comes, wherever it stands among its instances.
TEST_F(Road, SomeOfTheInstances) {
    std::vector<Dag_node*> wheels = {DAG_new_node("a"), DAG_new_node("b"), DAG_new_node("c"),
                                     DAG_new_node("d")};
    Dag_node *const rim = DAG_new_node("rim"), *const bolt = DAG_new_node("bolt");
    DAG_insert_beside(VO_getWorld(), wheels[0]);
    DAG_insert_below(wheels[0], rim);
    DAG_insert_below(rim, bolt);
    DAG_insert_beside(rim, DAG_new_node("tyre"));
    // Each node becomes an instance of the one before, which gives the row a, b, c, d over the
    // same children.
    for (int i = 1; i < 4; ++i) DAG_insert_instance(wheels[i - 1], wheels[i]);
    const std::string whole = "(rim(bolt) tyre)";
    // The third row picks d before b, yet b comes first: the order is that of the scene, and the
    // first to come carries the children. In the last row the picked bolt brings what is above it,
    // with the four instances of the wheel, but not the tyre beside it.
    const std::pair<std::vector<Dag_node*>, std::string> rows[] = {
        {{wheels[0]}, "a" + whole},
        {{wheels[3]}, "d" + whole},
        {{wheels[3], wheels[1]}, "b" + whole + " =d"},
        {{bolt}, "a(rim(bolt)) =b =c =d"},
    };
    for (const auto& [picked, shape] : rows) {
        for (Dag_node* node : picked) PK_pick_item(ITEM_NODE, node, node->parent);
        VO_Universe* read = storePickedAndRead();
        ASSERT_TRUE(read);
        // Starts behind the world node, so the expected texts need not contain it.
        EXPECT_EQ(shapeOf(read->world->next), shape);
        VO_freeUniverse(&read, false);
    }
}

TEST_F(Road, GeometryComesBackToTheLastBit) {
    zq_spline* arc = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 4, 1, ZQ_FORM_OPEN, 1);
    // The pointer difference is the index of the value, so the values are 1/3, 1/3 + 0.1, 1/3 +
    // 0.2 and so on. Hardly any has an exact binary form, so a detour through float or short
    // decimals would show.
    for (double& value : arc->cvs) value = 1.0 / 3 + 0.1 * static_cast<double>(&value - arc->cvs.data());
    // Equal to 0.0 by comparison but with another sign bit, which is why the curve is compared by
    // memcmp below and not by ==.
    arc->cvs[0] = -0.0;
    zq_surface* plate = zq_bld_srf(3, 3, 2, 2, 2, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    for (double& value : plate->cvs) value = 2.0 / 7 + 0.3 * static_cast<double>(&value - plate->cvs.data());
    // Copies, because arc and plate are handed to nodes next.
    const std::vector<double> arcPoints = arc->cvs, platePoints = plate->cvs;

    Dag_node* curve = DAG_new_spline_node(arc, "arc");
    Dag_node* surface = DAG_new_surface_node(plate, "plate");
    DAG_insert_beside(VO_getWorld(), curve);
    DAG_insert_beside(curve, surface);
    DAG_insert_instance(surface, DAG_new_node("copy"));
    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);

    const Dag_node* readCurve = read->world->next;
    ASSERT_TRUE(DAG_get_zq_spline(readCurve));
    EXPECT_EQ(std::memcmp(DAG_get_zq_spline(readCurve)->cvs.data(), arcPoints.data(), arcPoints.size() * 8),
              0);
    const Dag_node* readSurface = readCurve->next;
    ASSERT_TRUE(DAG_get_zq_surface(readSurface));
    EXPECT_EQ(DAG_get_zq_surface(readSurface)->cvs, platePoints);
    // The pointers are compared, not the contents: the instance must share the surface and not own
    // an equal one.
    EXPECT_EQ(DAG_get_zq_surface(readSurface->next), DAG_get_zq_surface(readSurface));
    VO_freeUniverse(&read, false);
}

TEST_F(Road, SocketsCarryScenesToo) {
    DAG_insert_beside(VO_getWorld(), DAG_new_node("part"));
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    qxTCP::Socket from(ends[0]), to(ends[1]);
    hearthPacketFile out;
    // Storing and reading happen one after the other in a single thread. A scene larger than the
    // socket's buffer would block here, as nobody reads yet.
    ASSERT_TRUE(out.storeAllModelToSocket(from, true));  // small enough to wait in the connection
    hearthPacketFile in;
    // Since the sending end is still open, no end of file arrives: the reader has to tell from the
    // data where the scene ends.
    VO_Universe* read = in.readSocketStream(to);  // which stays open
    ASSERT_TRUE(read) << in.getStatus();
    EXPECT_EQ(shapeOf(read->world), shapeOf(VO_getWorld()));
    VO_freeUniverse(&read, false);
}

TEST_F(Road, RetrievesKeepWhatIsThere) {
    Dag_node* own = DAG_new_node("wheel");
    DAG_insert_beside(VO_getWorld(), own);
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, true));
    const std::string damaged = folder + "/damaged.wire";
    // Cuts off the last 30 bytes, as if the store had been broken off.
    std::ofstream(damaged, std::ios::binary) << load(path).substr(0, load(path).size() - 30);

    // The good file has to come last: it adds nodes, after which the check that nothing follows
    // the wheel would no longer hold.
    const std::pair<std::string, bool> files[] = {
        {damaged, false}, {folder + "/none.wire", false}, {path, true}};
    for (const auto& [name, isGood] : files) {
        hearthPacketFile file;
        retrieveAndMerge(file, name.c_str(), scene, false);
        if (!isGood) {
            EXPECT_FALSE(file.isOk()) << name;
            // Behind the world stands the wheel and nothing else, so a failed retrieve has left no
            // parts behind.
            EXPECT_EQ(VO_getWorld()->next->next, nullptr) << name;
        }
        EXPECT_EQ(VO_getUniverse(), scene);
        // The good file brings a second node of that name. The one that was there first keeps its
        // name.
        EXPECT_STREQ(DAG_get_name(own), "wheel");
        EXPECT_TRUE(VO_lookupShaderName("wheel")) << name;
    }
}

}  // namespace
