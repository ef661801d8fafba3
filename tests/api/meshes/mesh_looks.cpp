// What meshes, polysets and single polygons wear, and how that is told.
#include <cstdio>
#include <functional>

#include "../nodes.h"
#include "base/os/files.h"
#include "vorel/VoLayeredShader.h"
#include "vorel/VoMesh.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoPolygon.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetNode.h"
#include "vorel/VoRenderInfo.h"
#include "vorel/VoShader.h"
#include "vorel/VoSwitchShader.h"

namespace {

using Shader = std::unique_ptr<VoShader>;

// The wrappers here are built before the constructor body fills them: a mesh of one triangle, a
// polyset of three vertices and two polygons, and two shaders told apart by name.
class MeshLooks : public Nodes {
 protected:
    MeshLooks() {
        constexpr float vertices[] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
        constexpr int triangle[] = {0, 1, 2};
        EXPECT_EQ(mesh.create(3, vertices, 1, triangle), kSuccess);
        EXPECT_EQ(polyset.create(3, 2), kSuccess);
        for (VoShader* each : {&red, &blue}) EXPECT_EQ(each->create(), kSuccess);
        red.setName("red");
        blue.setName("blue");
    }

    VoMesh mesh;
    VoPolyset polyset;
    VoShader red, blue;
};

template <class Object>
std::string worn(const Object& object) {
    std::string names;
    // Each step hands out a new wrapper, which the unique_ptr owns. nextShader is given the old
    // wrapper before reset deletes it, so the order within this expression matters.
    for (Shader each(object.firstShader()); each; each.reset(object.nextShader(each.get())))
        names += std::string(each->name()) + " ";
    return names;
}

// Takes meshes and polysets alike, as both have the same calls. Red is assigned first and blue
// laid over it, and the topmost shader is listed first.
template <class Object>
void dress(Object& object, const VoShader& red, const VoShader& blue) {
    EXPECT_EQ(object.assignShader(&red), kSuccess);
    EXPECT_EQ(object.layerShader(&blue), kSuccess);
    EXPECT_EQ(worn(object), "blue red ");
    VoRenderInfo info;
    EXPECT_EQ(object.renderInfo(info), kSuccess);
    info.uniformU = 9;
    EXPECT_EQ(object.setRenderInfo(info), kSuccess);
    // Zero is refused and must leave the stored 9 alone. info still holds the refused 0
    // afterwards, so it is read anew before the comparison.
    info.uniformU = 0;
    EXPECT_EQ(object.setRenderInfo(info), kInvalidArgument);
    EXPECT_EQ(object.renderInfo(info), kSuccess);
    EXPECT_EQ(info.uniformU, 9);
}

TEST_F(MeshLooks, AreThoseOfOtherGeometry) {
    dress(mesh, red, blue);
    dress(polyset, red, blue);
    // Set before the copy is made, so that the copy's shader can carry the 17 along. Below it
    // proves to be another shader with the same colour.
    blue.setParameter(kShaderColorRed, 17);
    const std::unique_ptr<VoMeshNode> node(mesh.meshNode());
    const std::unique_ptr<VoPolysetNode> copy(node->copyAsPolyset());
    const std::unique_ptr<VoPolyset> copied(copy->polyset());
    const Shader own(copied->firstShader());
    EXPECT_FALSE(VoAreEqual(own.get(), &blue)) << "the copy has a shader of its own";
    double part = 0;
    EXPECT_EQ(own->parameter(kShaderColorRed, part), kSuccess);
    EXPECT_EQ(part, 17);
}

TEST_F(MeshLooks, OutliveWhatTheyCameThrough) {
    VoLayeredShader layered;
    layered.create();
    VoSwitchShader switched;
    switched.create();
    // A new switch shader has an active shader already. It is fetched before red joins, so that
    // it, and not red, is the one taken out below.
    const Shader standard(switched.getActiveShader());
    switched.addShader(&red);
    switched.removeShader(standard.get());
    for (const VoShader* each : {&red, &blue}) layered.addShader(each);
    mesh.assignLayeredShader(&layered);
    polyset.assignSwitchShader(&switched);
    // Mesh and polyset got their shaders when the layered and the switch shader were assigned.
    // Taking shaders out of those two, or deleting them, changes nothing in what is worn; only
    // getLayeredShader and getSwitchShader give null afterwards.
    layered.removeShader(&blue);
    switched.removeShader(&red);
    EXPECT_EQ(worn(mesh), "blue red ");
    EXPECT_EQ(worn(polyset), "red ");
    layered.deleteObject();
    switched.deleteObject();
    EXPECT_FALSE(std::unique_ptr<VoLayeredShader>(mesh.getLayeredShader()));
    EXPECT_FALSE(std::unique_ptr<VoSwitchShader>(polyset.getSwitchShader()));
}

/// Files hold polysets, and meshes come of them. The layered shader that is there already takes the place of the one that comes.
TEST_F(MeshLooks, ComeOutOfFilesToWhatIsThere) {
    VoLayeredShader layered;
    layered.create();
    layered.setName("layers");
    layered.addShader(&red);
    polyset.assignLayeredShader(&layered);
    // The fixture's mesh goes before the scene is stored, so the one mesh counted at the end comes
    // from the polyset in the file.
    mesh.deleteObject();
    const std::string path = qxOS::CreateTemporaryFileName();
    ASSERT_EQ(VoUniverse::store(path.c_str()), kSuccess);
    ASSERT_EQ(VoUniverse::retrieve(path.c_str()), kSuccess);
    std::remove(path.c_str());
    int meshes = 0;
    for (Node each(VoUniverse::firstDagNode()); each; each.reset(each->nextNode())) {
        const VoMeshNode* node = each->asMeshNodePtr();
        if (!node) continue;
        ++meshes;
        const std::unique_ptr<VoMesh> read(node->mesh());
        EXPECT_TRUE(VoAreEqual(std::unique_ptr<VoLayeredShader>(read->getLayeredShader()).get(), &layered));
    }
    EXPECT_EQ(meshes, 1);
}

TEST_F(MeshLooks, PolygonsWearListsOfShaders) {
    const std::unique_ptr<VoPolygon> polygon(polyset.polygon(1));
    EXPECT_EQ(polyset.numberOfShaderLists(), 1);
    // Only list 0 exists yet, so index 1 is out of range. Lists are added one after the other, 1
    // and then 2, which makes three, and the polygon can then take index 2.
    EXPECT_EQ(polygon->setShaderIndex(1), kInvalidArgument);
    EXPECT_EQ(polyset.assignShader(1, &red), kSuccess);
    EXPECT_EQ(polyset.assignShader(2, &blue), kSuccess);
    EXPECT_EQ(polygon->setShaderIndex(2), kSuccess);
    EXPECT_EQ(polygon->shaderIndex(), 2);
    EXPECT_EQ(polyset.numberOfShaderLists(), 3);
    EXPECT_EQ(polyset.assignShader(0, &blue), kSuccess);
    EXPECT_EQ(polygon->shaderIndex(), 2) << "other lists stay";
    const Shader ofPolygon(polyset.firstShader(polygon->shaderIndex()));
    EXPECT_TRUE(VoAreEqual(ofPolygon.get(), &blue));
    EXPECT_EQ(polyset.nextShaderD(2, ofPolygon.get()), kFailure);
    EXPECT_FALSE(Shader(polyset.firstShader(3)));
    EXPECT_EQ(blue.deleteObject(), kSuccess);
    EXPECT_TRUE(Shader(polyset.firstShader(2))) << "the scene's first shader stands in";

    // Without an index the call is for the whole polyset: the lists shrink from three to one, and
    // the polygon that wore list 2 is set back to list 0, the one that still exists.
    EXPECT_EQ(polyset.assignShader(&red), kSuccess);
    EXPECT_EQ(polyset.numberOfShaderLists(), 1) << "all of it wears red";
    EXPECT_EQ(polygon->shaderIndex(), 0);
}

TEST_F(MeshLooks, SayWhyTheyCantBeDressed) {
    // The wrappers are robbed of their parents in different ways: mesh loses its own, bare is
    // built without one, lost is a polygon reached through bare, and elsewhere gets the world as a
    // parent, which is not its polyset.
    VoFriend::setParent(&mesh, nullptr);
    const std::unique_ptr<VoPolyset> bare(
        VoFriend::constructPolyset(VoFriend::getPolyset(&polyset), nullptr));
    const std::unique_ptr<VoPolygon> polygon(polyset.polygon(0));
    const std::unique_ptr<VoPolygon> lost(bare->polygon(0)), elsewhere(polyset.polygon(0));
    VoFriend::setParent(elsewhere.get(), VO_getWorld());
    VoLayeredShader layered;
    layered.create();
    VoSwitchShader switched;
    switched.create();
    // The count alone says how much is read. With 1 it is vertex 0, which exists, so the parent is
    // what fails; with 2 the 999 comes in, far beyond the three vertices.
    const int few[] = {0, 999};
    // The calls are kept as functions and not made while the table is built, so that the status
    // can be cleared right before each and the error found is that of its own row.
    const struct {
        int error;
        std::function<VoStatusCode()> fails;
    } rows[] = {
        {41009, [&] { return mesh.assignShader(&red); }},
        {41009, [&] { return mesh.assignLayeredShader(&layered); }},
        {41009, [&] { return mesh.assignSwitchShader(&switched); }},
        {41017, [&] { return mesh.layerShader(&red); }},
        {41009, [&] { return bare->assignShader(&red); }},
        {41017, [&] { return bare->layerShader(&red); }},
        {41017, [&] { return bare->assignLayeredShader(&layered); }},
        {41017, [&] { return bare->assignSwitchShader(&switched); }},
        {41011, [&] { return bare->assignShader(0, &red); }},
        {41012, [&] { return polyset.assignShader(64, &red); }},
        {41012, [&] { return polyset.assignShader(-1, &red); }},
        {41013, [&] { return polyset.assignShader(2, &red); }},
        {40000, [&] { return lost->addVertex(0); }},
        {40001, [&] { return elsewhere->addVertex(0); }},
        {40002, [&] { return lost->addVertices(1, few); }},
        {40003, [&] { return elsewhere->addVertices(1, few); }},
        {40004, [&] { return polygon->addVertices(2, few); }},
        {40007, [&] { return lost->setShaderIndex(0); }},
        {40008, [&] { return elsewhere->setShaderIndex(0); }},
    };
    for (const auto& row : rows) {
        VoStatusHandler::clear();
        expectError(row.error, row.fails());
    }
    EXPECT_EQ(polyset.assignShader(nullptr), kInvalidArgument);
    EXPECT_EQ(polyset.assignShader(0, nullptr), kInvalidArgument);
}

TEST_F(MeshLooks, PolysetsShowTheirVertices) {
    // Hull is taken with kSuccess and yet not reported as set, while dashed is refused outright,
    // so status and effect are checked apart.
    const struct {
        VoDisplayModeType mode;
        VoStatusCode status;
        bool becomes;
    } rows[] = {{kDisplayCVs, kSuccess, true},
                {kDisplayHull, kSuccess, false},
                {kDisplayDashed, kInvalidArgument, false}};
    for (const auto& row : rows) {
        EXPECT_EQ(polyset.setDisplayMode(row.mode, true), row.status);
        EXPECT_EQ(polyset.isDisplayModeSet(row.mode), row.becomes);
    }
    polyset.setDisplayMode(kDisplayCVs, false);
    EXPECT_FALSE(polyset.isDisplayModeSet(kDisplayCVs));
}

}  // namespace
