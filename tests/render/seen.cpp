// Triangles as cameras see them, against rays that meet the same shapes.
#include "render/meshes/seen.h"

#include <cmath>
#include <numbers>
#include <set>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "animation/channels.h"
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "nurbs/curves/conics.h"
#include "picking/pick_lists.h"
#include "render/meshes/bodies.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/look/render_info.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/viewing/aim.h"
#include "scene/viewing/cameras.h"
#include "shading/render_info.h"
#include "shading/render_options.h"
#include "shading/shader_entries.h"
#include "universe/universe.h"

namespace {

using qxGeom::CompactMesh;
using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;
using std::numbers::pi;

/// Of radius 1 around the origin.
std::shared_ptr<const CompactMesh> ball(int steps) {
    // Row j goes from the pole at z = 1 down to the one at z = -1, with 2 * steps vertices a row.
    // A pole is a row as well, whose vertices share one place, and there is no extra column at the
    // seam, because i + 1 wraps around. So ball(4) has 5 rows of 8 vertices and 48 triangles.
    auto mesh = std::make_shared<CompactMesh>();
    for (int j = 0; j <= steps; ++j)
        for (int i = 0; i < 2 * steps; ++i) {
            const double a = pi * i / steps, b = pi * j / steps;
            mesh->vertices.push_back(
                {float(std::sin(b) * std::cos(a)), float(std::sin(b) * std::sin(a)), float(std::cos(b))});
            const int right = j * 2 * steps + (i + 1) % (2 * steps), here = j * 2 * steps + i;
            if (j == steps) continue;
            // In the first row here and right are the same place, so this triangle would have no
            // area. The next line leaves out its like at the other pole. The corners go
            // counterclockwise as seen from outside, in agreement with the outward normals.
            if (j > 0) mesh->triangles.push_back({here, here + 2 * steps, right});
            if (j < steps - 1) mesh->triangles.push_back({right, here + 2 * steps, right + 2 * steps});
        }
    // With radius 1 around the origin, a vertex is its own unit normal.
    mesh->normals = mesh->vertices;
    return mesh;
}
AR_Body bodyOf(std::shared_ptr<const CompactMesh> mesh, const AffineMatrix& toWorld = AffineMatrix()) {
    AR_Body body{.mesh = std::move(mesh), .toWorld = toWorld};
    // The box is in the mesh's own coordinates; toWorld is not applied to it.
    meshBoundingBox(*body.mesh, body.box.min, body.box.max);
    return body;
}
AffineMatrix moved(double x, double y, double z) {
    AffineMatrix matrix;
    matrix.setTranslation({x, y, z});
    return matrix;
}
/// Into which triangles a ray of the picture runs. A grid of rays that no edge lies on.
template <class Visit>
void forEachRay(bool isPerspective, Visit visit) {
    constexpr int kSide = 31;
    for (int i = 0; i < kSide * kSide; ++i) {
        // Cells are 2.4 / 31 wide, so x goes from about -1.16 to 1.16. The uneven offsets keep
        // rays off the lines of symmetry, where the ball has edges: the middle column is at x =
        // 0.001 and not at 0.
        const double x = (i % kSide + 0.513) / kSide * 2.4 - 1.2, y = (i / kSide + 0.487) / kSide * 2.4 - 1.2;
        // In both cases z changes by -1 per unit of way, so a multiple of way is a depth before
        // the eye, as meetings() needs it. The division by 3 makes perspective rays pass the same
        // grid at depth 3, where the balls of the test have their middle.
        isPerspective ? visit(Point(0, 0, 0), Vector(x / 3, y / 3, -1))
                      : visit(Point(x, y, 0), Vector(0, 0, -1));
    }
}
// Counts triangles that the line through from along way pierces, of either winding. The three
// products tell on which side of each edge the line passes, and it runs inside where all have one
// sign. A line exactly through an edge gives a zero and counts for neither neighbour, hence the
// crooked grid.
int hits(const AR_Seen& seen, const Point& from, const Vector& way) {
    int count = 0;
    for (const auto& t : seen.triangles) {
        const auto at = [&](size_t i) { return Point(seen.points[size_t(t[i])].data()) - from; };
        const double a = dot(cross(at(0), at(1)), way), b = dot(cross(at(1), at(2)), way),
                     c = dot(cross(at(2), at(0)), way);
        count += (a > 0 && b > 0 && c > 0) || (a < 0 && b < 0 && c < 0);
    }
    return count;
}
/// How often the ray meets the ball between the planes, front and back; -1 where it's too near to call.
int meetings(const Point& from, const Vector& way, const Point& middle, const AR_View& view, bool bothSides) {
    constexpr double kDoubt = 0.01;
    const Vector to = middle - from;
    // Since way need not have length 1, nearest is a multiple of it and not a distance, while off
    // is the true distance of the middle from the line.
    const double nearest = dot(to, way) / way.length2(), off = (to - way * nearest).length();
    // Near the outline, the flat triangles and the round ball may disagree about a hit, so such
    // rays are left out.
    if (std::abs(off - 1) < kDoubt) return -1;
    if (off > 1) return 0;
    // Half the chord, again in multiples of way. A parallel ray through the middle of a ball at
    // depth 3 gets nearest 3 and half 1, so it meets the ball at 2 and 4; with the near plane at
    // 2.4 only the one at 4 counts.
    const double half = std::sqrt((1 - off * off) / way.length2());
    int count = 0;
    for (const double depth : {nearest - half, nearest + half}) {
        // The farther meeting is on the side turned away, so a one-sided body doesn't show it.
        // This goes before the check for doubt, as a hidden meeting can't make a ray doubtful.
        if (depth > nearest && !bothSides) continue;
        if (std::min(std::abs(depth - view.nearClip), std::abs(depth - view.farClip)) < kDoubt * 3) return -1;
        count += depth > view.nearClip && depth < view.farClip;
    }
    return count;
}

TEST(Seen, BallsCoverWhatRaysMeet) {
    const auto mesh = ball(60);
    AffineMatrix turned, mirrored;
    // Both turn the axes about, but the determinant is 1 here and -1 below, so the second also
    // swaps the winding of the triangles.
    turned.set(0, 0.6, 0.8, 1, 0, 0, 0, 0.8, -0.6, 0, 0, 0);
    mirrored.set(0, 0.6, 0.8, -1, 0, 0, 0, 0.8, -0.6, 0, 0, 0);
    AR_Seen seen;
    int sure = 0;
    for (const auto& [nearClip, farClip] :
         {std::pair(1., 9.), {2.4, 9.}, {1., 3.1}, {2.6, 3.3}, {2.95, 3.05}})
        for (const AffineMatrix& own : {AffineMatrix(), turned, mirrored})
            for (const bool isPerspective : {true, false})
                for (const bool bothSides : {true, false}) {
                    const AR_View view{
                        .isPerspective = isPerspective, .nearClip = nearClip, .farClip = farClip};
                    // The own matrix applies first and leaves a ball around the origin in place,
                    // so meetings() can expect the same middle for all three.
                    AR_Body body = bodyOf(mesh, own * moved(0.1, 0, -3));
                    if (!bothSides) body.sides = std::make_shared<AR_Sides>(*mesh);
                    AR_see(body, view, seen);
                    int wrong = 0;
                    forEachRay(isPerspective, [&](const Point& from, const Vector& way) {
                        const int expected = meetings(from, way, {0.1, 0, -3}, view, bothSides);
                        // Counts the rays that surely meet something. Without the check of this
                        // sum at the end, a test in which nearly all rays were doubtful or missed
                        // would pass.
                        sure += expected > 0;
                        wrong += expected >= 0 && hits(seen, from, way) != expected;
                    });
                    EXPECT_EQ(wrong, 0)
                        << nearClip << " " << farClip << " " << own.det3x3() << isPerspective << bothSides;
                    for (size_t i = 0; i < seen.triangles.size(); ++i)
                        for (size_t k = 0; k < 3; ++k) {
                            const auto& p = seen.points[size_t(seen.triangles[i][k])];
                            // Corners made by clipping must lie on the planes or between them,
                            // without tolerance.
                            ASSERT_TRUE(p[2] <= float(-nearClip) && p[2] >= float(-farClip));
                            const Vector out = Point(p.data()) - Point(0.1, 0, -3);
                            const Vector normal(seen.corner(i, k).normal.data());
                            // The radius is 1, so the way from the middle to a point is its
                            // normal, also at corners made by clipping. The sign is dropped
                            // because normals of the far side are turned to the eye.
                            ASSERT_NEAR(std::abs(dot(out, normal)), 1, 0.002);
                        }
                }
    EXPECT_GT(sure, 5000);
}

/// A point's normal looks to the eye, from whichever side the triangle is seen.
TEST(Seen, NormalsLookToTheEye) {
    auto mesh = std::make_shared<CompactMesh>();
    mesh->vertices = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    mesh->normals = {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
    mesh->triangles = {{0, 1, 2}};
    AffineMatrix around, stretched;
    // Half a turn about y shows the back of the triangle. The next matrix mirrors z instead: on
    // the picture the winding stays as it was, yet the normal points away.
    around.set(-1, 0, 0, 0, 1, 0, 0, 0, -1, 0, 0, -5);
    stretched.set(3, 0, 0, 0, 1, 0, 0, 0, -2, 0, 0, -5);
    AR_Seen seen;
    for (const AffineMatrix& place : {moved(0, 0, -5), around, stretched}) {
        AR_Body body = bodyOf(mesh, place);
        AR_see(body, {}, seen);
        ASSERT_EQ(seen.triangles.size(), 1u);
        for (const size_t corner : {0, 1, 2})
            EXPECT_EQ(seen.corner(0, corner).normal, (qxGeom::Float3{0, 0, 1}));
        body.sides = std::make_shared<AR_Sides>(*mesh);
        AR_see(body, {}, seen);
        // Only the unturned place shows the front. The stretched one must vanish too, which a look
        // at the winding on the picture alone would miss.
        EXPECT_EQ(seen.triangles.size(), place == moved(0, 0, -5) ? 1u : 0u);
    }
}

TEST(Seen, NothingComesOfViewsThatSeeNothing) {
    const auto mesh = ball(8);
    AR_Seen seen;
    const double endless = HUGE_VAL;
    // In turn: planes in the wrong order, no room between them, a near plane at the eye or behind
    // it, one that is no number, and a far plane without end.
    for (const auto& [nearClip, farClip] :
         {std::pair(5., 1.), {3., 3.}, {0., 9.}, {-1., 9.}, {std::nan(""), 9.}, {1., endless}}) {
        AR_see(bodyOf(mesh, moved(0, 0, -3)), {.nearClip = nearClip, .farClip = farClip}, seen);
        EXPECT_TRUE(seen.triangles.empty()) << nearClip << " " << farClip;
    }
    // Around the eye
    for (const double scale : {1., 1e-3, 1e30}) {
        // The eye is in the middle of the ball, so triangles lie on all sides of it. At a scale of
        // 1e30 the coordinates still fit a float, but a product of two would not.
        AR_see(bodyOf(mesh, AffineMatrix(scale)), {.nearClip = 1e-4}, seen);
        for (const auto& t : seen.triangles)
            for (const int32_t corner : t)
                for (const float each : seen.points[size_t(corner)])
                    ASSERT_TRUE(std::isfinite(each)) << scale;
    }
    // Beside the picture, but not while it passes through
    AR_Body beside = bodyOf(mesh, moved(-9, 0, -3));
    const AR_View narrow{.reach = {1, 1}};
    AR_see(beside, narrow, seen);
    EXPECT_TRUE(seen.triangles.empty());
    // The ball moves but stays left of the picture: even at depth 4, a reach of 1 gets no farther
    // than x = 4.
    beside.toWorldLater = moved(-8, 0, -3);
    AR_see(beside, narrow, seen);
    EXPECT_TRUE(seen.triangles.empty());
    // Now it is outside at both times, but on opposite sides, so it crosses the picture in between
    // and must be kept.
    beside.toWorldLater = moved(9, 0, -3);
    AR_see(beside, narrow, seen);
    EXPECT_FALSE(seen.triangles.empty());
    for (const auto& t : seen.triangles)
        EXPECT_FLOAT_EQ(seen.laterPoints[size_t(t[0])][0], seen.points[size_t(t[0])][0] + 18);
}

TEST(Seen, CamerasSayWhatIsSeen) {
    VO_Universe* universe = VO_createUniverse_nostage();
    VO_setUniverse(universe);
    AR_camera_info* camera = DAG_new_camera_record();
    for (Dag_node* node :
         {DAG_new_camera_eye(camera), DAG_new_camera_view(camera), DAG_new_camera_up(camera)})
        DAG_insert_beside(VO_getWorld(), node);
    CAM_set_positions(camera, {{0, -10, 0}, {0, 0, 0}, {0, -10, 5}});
    const double wide = AR_view_of(camera, 2).reach[0];
    EXPECT_NEAR(wide, std::max(0.2, 0.285) * 25.4 / 12.5734415, 1e-5);
    AR_Seen seen;
    // Just inside the picture, then just beyond it
    for (const double x : {10 * wide + 0.9, 11 * wide + 1.1}) {
        AR_see(bodyOf(ball(8), moved(x, 0, 1)), AR_view_of(camera, 2), seen);
        EXPECT_EQ(seen.triangles.empty(), x > 10 * wide + 1);
        if (seen.triangles.empty()) continue;
        // The first vertex is the ball's pole, at (x, 0, 2) in the world. For an eye at y = -10
        // that looks along y with z up, this is x to the right, 2 up and 10 ahead, and ahead is
        // negative z.
        EXPECT_NEAR(seen.points[0][0], x, 1e-4);
        EXPECT_NEAR(seen.points[0][1], 2, 1e-4);
        EXPECT_NEAR(seen.points[0][2], -10, 1e-4);
    }
    VO_freeUniverse(&universe, false);
}

class Bodies : public scene_test::Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        Ir_get_default_shader();
    }
    // The x given here is how the test recognises bodies later, by the translation in toWorld.
    static Dag_node* put(Dag_node* node, double x) {
        DAG_insert_beside(VO_getWorld(), node);
        DagTransform transform = DAG_transform_get(node);
        transform.translation[0] = x;
        DAG_transform_set(node, transform);
        return node;
    }
};

TEST_F(Bodies, AreAllThatIsShownOnce) {
    Dag_node* surface = put(DAG_new_surface_node(face_tests::makeSphere(1).release()), 0);
    put(DAG_new_mesh(MO_meshCreate(*ball(4)), "mesh"), 3);
    auto* polygons = new PS_Polyset(*ball(4));
    // Two polygons get another look, so the polyset must come apart into two bodies: part 1 with
    // these two triangles, and part 0 with the rest.
    polygons->setPolygonLook(3, 1);
    polygons->setPolygonLook(5, 1);
    Dag_node* polyset = put(DAG_new_polyset(polygons, "polyset"), 6);
    DAG_get_render_info(polyset, true)->facesEye = false;
    const double flat[3] = {}, up[3] = {0, 0, 1}, start[3] = {1, 0, 0};
    put(DAG_new_face_node(zq_bs_carc_ang(flat, up, 1, start, 0, 2 * pi), "disc"), 12);
    Dag_node* hidden = put(DAG_new_mesh(MO_meshCreate(*ball(4)), "hidden"), 9);
    DAG_set_disp_invisible(hidden, true);
    Dag_node* again = DAG_new_node("again");
    DAG_insert_instance(surface, again);
    const std::string before = scene_test::dumpScene();

    AR_Bodies bodies = AR_bodies();
    EXPECT_EQ(scene_test::dumpScene(), before);
    EXPECT_TRUE(bodies.failed.empty());
    std::multiset<std::string> found;
    std::set<const CompactMesh*> meshes;
    for (const AR_Body& body : bodies.all) {
        found.insert(std::to_string(int(body.toWorld[3][0])) + "/" + std::to_string(body.part) +
                     (body.sides ? " one side" : ""));
        meshes.insert(body.mesh.get());
        EXPECT_TRUE(body.part == 0 || body.mesh->triangles.size() == 2);
    }
    // The key is x, a slash and the part. The surface appears twice at 0 through its instance, and
    // the hidden mesh at 9 is missing.
    EXPECT_EQ(found,
              (std::multiset<std::string>{"0/0", "0/0", "12/0", "3/0", "6/0 one side", "6/1 one side"}));
    // Six bodies, but the two appearances of the surface have one mesh between them.
    EXPECT_EQ(meshes.size(), 5u) << "instances share theirs";

    // With this option only picked items give bodies, so there are none before the first pick. The
    // polyset then brings its two parts, and the instance adds one more.
    Render_opt.source = true;
    EXPECT_TRUE(AR_bodies().all.empty());
    PK_pick_item(ITEM_NODE, polyset, polyset->parent);
    EXPECT_EQ(AR_bodies().all.size(), 2u);
    PK_pick_item(ITEM_NODE, again, again->parent);
    EXPECT_EQ(AR_bodies().all.size(), 3u) << "one appearance of two";
    PK_clear_picks();
    // The option is no local of the test: left on, it would limit later calls of AR_bodies to what
    // is picked.
    Render_opt.source = false;

    put(polyset, 8);
    // The bodies still hold the places they were gathered with, the polyset at 6. Only bodies
    // whose node has since moved get a later place, here both parts of the polyset.
    AR_note_motion(bodies.all);
    for (const AR_Body& body : bodies.all) {
        EXPECT_EQ(body.toWorldLater.has_value(), body.where.node() == polyset);
        EXPECT_EQ(body.toWorldLater.value_or(moved(8, 0, 0))[3][0], 8);
    }
}

}  // namespace
