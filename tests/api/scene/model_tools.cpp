// Tools that make nodes from others.
#include <cmath>
#include <memory>
#include <numbers>

#include "../surfaces.h"
#include "geometry/meshes/meshes.h"
#include "geometry/meshes/tessellation.h"
#include "scene/places/instance.h"
#include "scene/shapes/polysets.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoMesh.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoModelTool.h"
#include "vorel/VoShellNode.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoTM.h"
#include "vorel/VoTessParams.h"
#include "vorel/VoUniverse.h"

namespace {

using std::numbers::pi;

// Runs the tools that turn nodes into other nodes: surfaces into meshes, several meshes into one,
// surfaces into a shell. A tool is filled by addNode or setNodes, works in execute and hands on
// what it made through getResult, often straight to the next tool. The tests judge it by geometry
// that must stay the same, such as signed volumes or shown areas, and by which of the old nodes
// are still valid. They take their tessellation settings from params, which one test alters on the
// way.
class ModelTools : public surface_tests::Surfaces {
 protected:
    ModelTools() {
        VoUniverse::initialize();
        // The volumes below may be off by 0.1, so the triangles must follow the spheres closely: a
        // gap of 0.001 all over a sphere of radius 2, whose area is about 50, already costs about
        // 0.05.
        params.setTolerance(0.001);
    }
    static std::unique_ptr<VoSurfaceNode> ball(double x, double radius) {
        const double centre[] = {x, 0, 0};
        // This wrapper is deleted on return while the node lives on.
        const std::unique_ptr<VoSurface> surface(VoSurfaceExt::createSphere(centre, radius));
        auto node = std::make_unique<VoSurfaceNode>();
        EXPECT_EQ(node->create(surface.get()), kSuccess);
        return node;
    }
    /// In the world; positive where outer sides are outside.
    static double volumeOf(const VoMeshNode* node) {
        // Adds up the tetrahedra between the origin and the triangles as triple products, each six
        // times a volume. Parts outside the body cancel out, so the origin may lie anywhere, but
        // the mesh must be closed.
        const std::unique_ptr<VoMesh> mesh(node->mesh());
        double sum = 0, matrix[4][4];
        node->globalTransformationMatrix(matrix);
        const std::unique_ptr<float[]> vertices(mesh->affectedVertices(VoTM(matrix)));
        for (int i = 0; i < mesh->numberOfTriangles(); ++i) {
            const float* p[3];
            for (int k = 0; k < 3; ++k) p[k] = vertices.get() + 3 * mesh->triangles()[3 * i + k];
            for (int k = 0; k < 3; ++k) {
                const int l = (k + 1) % 3, m = (k + 2) % 3;
                // The factors are widened before they are multiplied, so that the differences
                // don't lose digits to float.
                sum += p[0][k] * (double(p[1][l]) * p[2][m] - double(p[1][m]) * p[2][l]);
            }
        }
        const auto& m = matrix;
        // The determinant of the upper 3 x 3 part is negative where the transform mirrors. A scale
        // of (-1, 1, 2) gives -2: the sum changes its sign with it, and copysign turns it back.
        const double mirrors = m[0][0] * (m[1][1] * m[2][2] - m[1][2] * m[2][1]) -
                               m[0][1] * (m[1][0] * m[2][2] - m[1][2] * m[2][0]) +
                               m[0][2] * (m[1][0] * m[2][1] - m[1][1] * m[2][0]);
        return std::copysign(1, mirrors) * sum / 6;  // what is outside stays there
    }
    static double ballOf(double radius) { return 4 * pi / 3 * radius * radius * radius; }

    VoTessParams params;
};

TEST_F(ModelTools, SurfacesBecomeMeshesAndThoseOne) {
    const auto big = ball(0, 2), small = ball(5, 1);
    // Mirrored and twice as long, so the mesh must have twice the volume of the unit ball, about
    // 8.38, with its sides the right way round.
    small->setScale(-1, 1, 2);
    // With the last argument false, the surfaces are gone after execute. The call with four
    // arguments in SurfacesAreStitched leaves its shell in place.
    VoToolMeshFromNurbs meshes(params, false, false, false, false);
    EXPECT_EQ(meshes.execute(), kFailure) << "there is nothing to do";
    // The big ball is added twice without complaint, yet there are two meshes in the end, not
    // three.
    for (VoDagNode* node : {big.get(), small.get(), big.get()}) EXPECT_EQ(meshes.addNode(node), kSuccess);
    edit([&] { EXPECT_EQ(meshes.execute(), kSuccess); });
    EXPECT_FALSE(VoIsValid(big.get()));
    EXPECT_EQ(meshes.addNode(big.get()), kInvalidArgument);
    EXPECT_TRUE(meshes.getNodes().empty());
    ASSERT_EQ(meshes.getMeshes().size(), 2u);
    VoMeshNode *first = meshes.getMeshes().front(), *second = meshes.getMeshes().back();
    // Which sign stands for outside is taken from the first mesh. What is tested is that the
    // mirrored second one agrees with it.
    const double side = volumeOf(first) < 0 ? -1 : 1;
    EXPECT_NEAR(side * volumeOf(first), ballOf(2), 0.1);
    EXPECT_NEAR(side * volumeOf(second), 2 * ballOf(1), 0.1);

    first->setTranslation(0, 0, 30);
    // The mesh that takes in the other now has a mirroring transform of its own, so the triangles
    // of the second must be brought into its coordinates and turned to match. The volume of the
    // first doubles to about 67, which makes about 75.4 with the second.
    first->setScale(1, -2, 1);
    // Held across the merge and its undo: the count it reports grows and falls back, so the merge
    // changes the mesh of the first node itself.
    const std::unique_ptr<VoMesh> held(first->mesh());
    const int before = held->numberOfTriangles();
    const double whole = volumeOf(first) + volumeOf(second);
    VoToolMeshMerge merge(false);
    EXPECT_EQ(merge.getMesh(), nullptr);
    merge.setNodes(meshes.getResult());
    edit([&] { EXPECT_EQ(merge.execute(), kSuccess); });
    ASSERT_TRUE(merge.getMesh());
    EXPECT_TRUE(VoFriend::areEqual(merge.getMesh(), first));
    EXPECT_FALSE(VoIsValid(second));
    EXPECT_NEAR(volumeOf(first), whole, 1e-3) << "nothing moved, and outer sides are still outside";
    EXPECT_GT(held->numberOfTriangles(), before);
    undo();
    EXPECT_EQ(held->numberOfTriangles(), before);

    EXPECT_EQ(merge.execute(), kFailure) << "the nodes were forgotten";
    merge.addNode(first);
    EXPECT_EQ(merge.execute(), kSuccess) << "one alone stays as it is";
    EXPECT_EQ(held->numberOfTriangles(), before);
    VoToolMeshFromNurbs again(params, false, false, true);
    again.addNode(first);
    EXPECT_EQ(again.execute(), kFailure) << "it is no surface";
}

TEST_F(ModelTools, SurfacesAreStitched) {
    // Corners 0 and 1 span the first plate, 2 and 3 the second. They meet along the edge at x = 1,
    // where they can be stitched.
    const double normal[] = {0, 0, 1}, corners[][3] = {{0, 0, 0}, {1, 1, 0}, {1, 0, 0}, {2, 1, 0}};
    std::vector<std::unique_ptr<VoSurfaceNode>> plates;
    VoToolStitch stitch(false, false, false, 1e-3);
    EXPECT_EQ(stitch.execute(), kFailure);
    for (const int i : {0, 2}) {
        const std::unique_ptr<VoSurface> plate(
            VoSurfaceExt::createPlane(corners[i], normal, corners[i], corners[i + 1]));
        plates.push_back(std::make_unique<VoSurfaceNode>());
        ASSERT_EQ(plates.back()->create(plate.get()), kSuccess);
        stitch.addNode(plates.back().get());
    }
    // Copied before execute, so the copy can know of the shell only through state shared with the
    // original. That is also why copy.reset() at the end empties the result of stitch.
    VoToolStitch copy = stitch;
    ASSERT_EQ(stitch.execute(), kSuccess);
    ASSERT_EQ(stitch.getShells().size(), 1u);
    EXPECT_EQ(copy.getShells(), stitch.getShells()) << "copies share what they have";

    copy.setNodes(stitch.getResult());
    EXPECT_EQ(copy.execute(), kSuccess) << "a shell goes through as it is";
    ASSERT_EQ(copy.getShells().size(), 1u);

    VoToolMeshFromNurbs meshes(params, false, true, false);
    meshes.addNode(copy.getShells().front());
    ASSERT_EQ(meshes.execute(), kSuccess);
    EXPECT_TRUE(VoIsValid(copy.getShells().front()));
    // From here on shells are passed over. A tool with nothing but a shell fails, while one that
    // also has a ball succeeds and leaves the shell alone.
    params.setTessellateShells(false);
    VoToolMeshFromNurbs others(params, false, false, false);
    others.addNode(copy.getShells().front());
    EXPECT_EQ(others.execute(), kFailure);
    VoToolMeshFromNurbs instead(params, false, false, false, false);
    const auto besides = ball(9, 1);
    instead.setNodes({copy.getShells().front(), besides.get()});
    EXPECT_EQ(instead.execute(), kSuccess);
    EXPECT_FALSE(VoIsValid(besides.get()));
    EXPECT_TRUE(VoIsValid(copy.getShells().front())) << "it became no mesh";
    copy.reset();
    EXPECT_TRUE(stitch.getResult().empty());
}

/// Half a plate lies beside the plane x = 0, and its other half is shown, too. Nothing of that goes with the surfaces or comes twice.
TEST_F(ModelTools, HalvesTakeTheirOtherHalfAlong) {
    // The other half is either a mirrored instance of the group or the work of a symmetric layer.
    // In the last case that layer is still the creation layer when the tool makes its nodes, so
    // they could be given it a second time.
    enum class Other { Instance, OnLayer, OnLayerOfAllNew };
    // Adds up the triangles of whatever is shown, once for each appearance. Vertices stay in the
    // node's own coordinates, which is enough here because the reflections and moves used keep
    // areas as they are. Depth is ignored, since the plates lie in z = 0.
    const auto shownArea = [] {
        const auto isShape = [](const Dag_node* node) {
            return DAG_get_mesh(node) || MO_shown_geometry(node);
        };
        double area = 0;
        for (const DagNodeInstance& its : MO_shown_appearances(nullptr, isShape)) {
            const auto made = MO_tessellate_nodes(std::array{its.node()}, VODTessParams());
            // The tessellation is read only for nodes without a mesh of their own.
            const qxGeom::CompactMesh& mesh = its.hasMesh() ? DAG_get_mesh(its.node())->mesh : *made[0];
            for (const auto& [a, b, c] : mesh.triangles) {
                const auto &p = mesh.vertices[a], &q = mesh.vertices[b], &r = mesh.vertices[c];
                area += std::abs((q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0])) / 2;
            }
        }
        return area;
    };
    for (const Other other : {Other::Instance, Other::OnLayer, Other::OnLayerOfAllNew})
        for (const bool isStitched : {true, false}) {
            SCOPED_TRACE(testing::Message() << "other half " << int(other) << ", stitched " << isStitched);
            // The area counts the whole universe, so nothing may be left from the round before.
            VoUniverse::deleteAll();
            const std::unique_ptr<VoLayer> usual(VoUniverse::creationLayer());
            VoLayer layer;
            ASSERT_EQ(layer.create(), kSuccess);
            const double up[] = {0, 0, 1};
            layer.setSymmetric(true);
            layer.setSymmetricNormal(1, 0, 0);
            VoUniverse::setCreationLayer(other == Other::Instance ? usual.get() : &layer);
            VoGroupNode group;
            ASSERT_EQ(group.create(), kSuccess);
            std::vector<std::unique_ptr<VoSurfaceNode>> plates;
            for (const double y : {0., 1.}) {
                const double low[] = {0, y, 0}, high[] = {1, y + 1, 0};
                const std::unique_ptr<VoSurface> plate(VoSurfaceExt::createPlane(low, up, low, high));
                plates.push_back(std::make_unique<VoSurfaceNode>());
                ASSERT_EQ(plates.back()->create(plate.get()), kSuccess);
                ASSERT_EQ(group.addChildNode(plates.back().get()), kSuccess);
            }
            VoDagNode::VoCopyOptions mirrored;
            mirrored.setInstanceCopy(true);
            mirrored.setScale(-1, 1, 1);
            // This deletes the wrapper; the instance stays in the scene, as the area of 4 shows:
            // two plates of 1, and the same again mirrored.
            if (other == Other::Instance) delete group.copyObject(&mirrored);
            if (other != Other::OnLayerOfAllNew) VoUniverse::setCreationLayer(usual.get());
            ASSERT_NEAR(shownArea(), 4, 1e-6);

            VoToolStitch stitch(false, false, false, 1e-3);
            VoToolMeshFromNurbs meshes(params, false, false, false, false);
            // The cast gives both branches a common type, as the two tools are different classes.
            VoModelTool& tool = isStitched ? static_cast<VoModelTool&>(stitch) : meshes;
            for (const auto& plate : plates) tool.addNode(plate.get());
            EXPECT_EQ(tool.execute(), kSuccess);
            EXPECT_FALSE(VoIsValid(plates[0].get()));
            EXPECT_EQ(tool.getResult().size(), isStitched ? 1 : 2);
            // A lost other half would leave 2 here, and one shown twice would give more than 4.
            EXPECT_NEAR(shownArea(), 4, 1e-6);
            VoUniverse::setCreationLayer(usual.get());
            if (isStitched) continue;

            VoGroupNode shownTwice;
            ASSERT_EQ(shownTwice.create(), kSuccess);
            ASSERT_EQ(shownTwice.addChildNode(meshes.getResult().back()), kSuccess);
            VoDagNode::VoCopyOptions beside;
            beside.setInstanceCopy(true);
            beside.setTranslation(0, 5, 0);
            // One mesh with its other half is shown again five units along y, which makes 4 + 2 =
            // 6. The merge now has to join two meshes that are shown in different numbers of
            // places.
            delete shownTwice.copyObject(&beside);
            ASSERT_NEAR(shownArea(), 6, 1e-6);
            VoToolMeshMerge merge(false);
            merge.setNodes(meshes.getResult());
            EXPECT_EQ(merge.execute(), kSuccess);
            EXPECT_EQ(merge.getResult().size(), 1);
            EXPECT_NEAR(shownArea(), 6, 1e-6);
        }
}

}  // namespace
