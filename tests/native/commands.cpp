// Construction history survives a file: what was made from curves still follows them.
#include "commands/commands.h"

#include <numeric>

#include "../meshes/bodies.h"
#include "../scene/shapes.h"
#include "application/change.h"
#include "base/os/memory.h"
#include "base/undo.h"
#include "commands/construction/arrays.h"
#include "commands/deform/deform.h"
#include "commands/editors/align.h"
#include "commands/history.h"
#include "commands/meshes/cut_mesh.h"
#include "commands/meshes/project_on_mesh.h"
#include "commands/surfaces/extrude.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/revolve.h"
#include "commands/surfaces/skin.h"
#include "construction/blends/blend_curves.h"
#include "construction/points/points_in_space.h"
#include "construction/points/points_on_nodes.h"
#include "display/entities/shown.h"
#include "display/entities/space_points.h"
#include "events/events.h"
#include "files/native/entry.h"
#include "files/native/retrieve.h"
#include "fixture.h"
#include "geometry/meshes/meshes.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "picking/pick_lists.h"
#include "scene/copies/instances.h"
#include "scene/described/attribute_edits.h"
#include "scene/item_kinds.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/vertex_moves.h"
#include "vorel/VoTestSuite.h"

namespace {

// Fixture for tests that build commands in a scene, store it and read it back. The helpers work on
// the world that VO_getWorld() gives at the time of the call, so a test that reads into a second
// universe makes it current before it looks. Nodes are looked up by name again after reading,
// since pointers taken earlier belong to the scene that was stored.
class StoredHistory : public SceneFiles {
 protected:
    // Makes a full turn round the z axis that starts on the positive x side at any radius: x lies
    // 1 from the centre even for circle(2, 5), so it gives the direction alone. Sections made this
    // way start at the same angle. The node goes into the world at once, or find() would miss it.
    static Dag_node* circle(double radius, double height, const char* name) {
        const double centre[3] = {0, 0, height}, normal[3] = {0, 0, 1}, x[3] = {1, 0, height};
        Dag_node* node = DAG_new_spline_node(zq_bs_carc_ang(centre, normal, radius, x, 0, 2 * M_PI), name);
        DAG_insert_beside(VO_getWorld(), node);
        return node;
    }
    // The walk doesn't stop at a match, so among several nodes of one name the last one visited is
    // returned. The result is null if there is none, and the callers hand it straight on.
    static Dag_node* find(const std::string& name) {
        Dag_node* found = nullptr;
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
            if (node->name == name) found = node;
        });
        return found;
    }
    // Gives the z of the corner at the start of u and the end of v. On a skin v runs from the
    // first section to the last, so this is the height of the last one: 5 for the skin of
    // newSkin().
    static double topOf(Dag_node* node) {
        const zq_surface* surface = DAG_get_zq_surface(node);
        double point[4];
        zq_eval2_0(surface->u.start(), surface->v.end(), surface, point);
        return point[2];
    }
    // Sets the z of the transform and doesn't add to it, while the height in the curve's own
    // points stays. "high" has its points at 5, so lift(node, 2) brings it to 7, and lifting it by
    // 2 again would change nothing. The node is reported as modified before the update, in which
    // its commands catch up.
    static void lift(Dag_node* node, double z) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[2] = z;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    // Builds and runs a skin from "low" at height 0 to "high" at height 5. The order of the
    // sections matters, because topOf() reads the last one. The result refers to the object that
    // the command now owns, so it is good only while that command lives.
    static Skin& newSkin() {
        auto made = std::make_unique<Skin>();
        made->sections = {MoContact(DagNodeInstance(circle(1, 0, "low"))),
                          MoContact(DagNodeInstance(circle(2, 5, "high")))};
        made->subdivisions = 3;
        // Taken before the move below, which leaves made empty.
        Skin& skin = *made;
        EXPECT_TRUE(MO_cmd_install(MO_cmd_add(Skin::kNumber, std::move(made))));
        EXPECT_EQ(MO_cmd_execute(skin.command()), 0);
        return skin;
    }
    // The list can have null entries, which are not counted: each comparison adds 1 or 0.
    static size_t count() {
        size_t commands = 0;
        for (MO_Command* command : MO_commands()) commands += command != nullptr;
        return commands;
    }
};

TEST_F(StoredHistory, SurfacesStillFollowTheirCurves) {
    newSkin();
    reopen();
    ASSERT_EQ(count(), 1U);
    EXPECT_NEAR(topOf(find("skin")), 5, 1e-9) << "as it was stored";
    lift(find("high"), 2);
    // 5 from the curve's own points and 2 from its transform. The surface was still at 5 just
    // before, so only a command that came back with its links can have brought it here.
    EXPECT_NEAR(topOf(find("skin")), 7, 1e-9);
    for (MO_Command* command : MO_commands()) EXPECT_EQ(static_cast<Skin&>(*command->object).subdivisions, 3);
}

/// Without the instance that a command reads, its result would go to another one.
TEST_F(StoredHistory, ComesAlongWithTheInstanceThatItReads) {
    newSkin();
    Dag_node* const first = find("low");
    // The skin was made from first, so its command reads that instance and not this one, though
    // both show the same curve.
    Dag_node* const second = DAG_instance_node(first, false);
    ASSERT_TRUE(second);
    // The round with second stores a skin without the instance that its command reads, so the
    // surface comes back alone and the count is 0. The round with first has all that the command
    // needs and gives 1.
    for (Dag_node* const instance : {second, first}) {
        for (Dag_node* node : {instance, find("high"), find("skin")}) PK_pick_item(ITEM_NODE, node, nullptr);
        hearthPacketFile out, in;
        ASSERT_TRUE(out.storeActiveModel(path, true, false));
        // Otherwise the next round would still have second picked as well and would store both
        // instances.
        PK_clear_picks();
        VO_Universe* other = VO_createUniverse_nostage();
        retrieveAndMerge(in, path.c_str(), other, false);
        // These lookups need the universe just read to be current. The count of 0 in the first
        // round could not come from scene, which still holds its command.
        EXPECT_TRUE(find("skin"));
        EXPECT_EQ(count(), instance == first ? 1U : 0U);
        VO_freeUniverse(&other, false);
        // The next round picks its nodes with find() and must find those of the first scene again.
        VO_setUniverse(scene);
    }
}

TEST_F(StoredHistory, PlainSurfacesKeepTheToleranceOfTheirDay) {
    MO_Command* const made = newSkin().command();
    // Set after the command has run, and it isn't run again before it is stored. 0.0375 has no
    // exact binary form, so a file that kept it as a float would fail the exact comparison below.
    made->surfaces = CommandSurfaces::CubicFit, made->plainGap = 0.0375;
    reopen();
    ASSERT_EQ(count(), 1U);
    for (const MO_Command* command : MO_commands()) {
        EXPECT_EQ(command->surfaces, CommandSurfaces::CubicFit);
        EXPECT_EQ(command->plainGap, 0.0375);
    }
    lift(find("high"), 2);
    EXPECT_NEAR(topOf(find("skin")), 7, 1e-9);
}

/// An alignment that can't come near enough says so, and lives on.
TEST_F(StoredHistory, SlavesThatStayOffStillFollow) {
    // Builds a Bezier sheet with degree + 1 control points along x from 0 to 10 and two across, at
    // y and y + 8. Even columns lie at -wave and odd ones at wave, so a wave of 0 gives a flat
    // sheet.
    const auto sheet = [](const char* name, double y, int degree, double wave) {
        zq_surface* s = zq_bld_srf_Bez(3, degree, 1, 0);
        for (int i = 0; i <= degree; ++i)
            for (int j = 0; j < 2; ++j)
                s->cv(i, j)[0] = 10. * i / degree, s->cv(i, j)[1] = y + 8 * j,
                         s->cv(i, j)[2] = i % 2 ? wave : -wave;
        Dag_node* const node = DAG_new_surface_node(s, name);
        return DAG_insert_beside(VO_getWorld(), node), node;
    };
    // The slave covers y from 1 to 9 and the master from -8 to 0, so a gap of 1 lies between them.
    // The slave is flat with three columns of control points, while the ten of the master swing
    // between -9 and 9. The alignment runs but can't close in on that edge.
    Dag_node *const slave = sheet("slave", 1, 2, 0), *const master = sheet("master", -8, 9, 9);
    auto made = std::make_unique<Align>();
    ASSERT_EQ(made->setSlave(DagNodeInstance(slave), 0), 0);
    // The contact is the master's edge at v = 1, which is the one at y = 0 that faces the slave.
    ASSERT_TRUE(made->setMasters(0, {MoContact(DagNodeInstance(master), MO_CmdContact::AtV, 1.)}));
    MO_Command* const align = MO_cmd_add(Align::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(align));
    // StaysOff is a result and not a breakdown: the command remains installed and must come back
    // with the same status.
    ASSERT_EQ(MO_cmd_execute(align), StaysOff);
    const auto shown = DAG_get_zq_surface(slave)->cvs;

    reopen();
    ASSERT_EQ(count(), 1U);
    for (const MO_Command* command : MO_commands()) EXPECT_EQ(command->status, StaysOff);
    EXPECT_EQ(DAG_get_zq_surface(find("slave"))->cvs, shown);
    lift(find("master"), 2);
    // shown[2] is the z of the first control point. The master rose by 2 and its shape is the
    // same, so the slave rises by 2 as well and misses it by as much as before.
    EXPECT_NEAR(DAG_get_zq_surface(find("slave"))->cv(0, 0)[2], shown[2] + 2, 1e-6);
}

TEST_F(StoredHistory, TrimsStillFollowTheirCurves) {
    const double corners[][3] = {{-5, -5, 0}, {5, -5, 0}, {-5, 5, 0}};
    Dag_node* sheet = DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2]), "sheet");
    DAG_insert_beside(VO_getWorld(), sheet);
    // Projects the ring from height 2 down on a plane of 10 by 10. The curve that this leaves on
    // the sheet is what the trim below is cut along.
    auto made = std::make_unique<Project>();
    made->curves = {MoContact(DagNodeInstance(circle(1, 2, "ring")))};
    made->surface = sheet;
    made->tolerance = 1e-4;
    MO_Command* project = MO_cmd_add(Project::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(project));
    ASSERT_EQ(MO_cmd_execute(project), 0);
    double domain[4];
    zq_domain(DAG_get_zq_surface(sheet), domain);
    // zq_domain() fills in the start of u, the start of v, the end of u and the end of v, so the
    // middle of u comes from entries 0 and 2 and that of v from 1 and 3.
    const std::pair middle((domain[0] + domain[2]) / 2, (domain[1] + domain[3]) / 2);
    auto wall = std::make_unique<Extrude>();
    // The wall is drawn from the sheet's line at the middle of u, which runs straight through the
    // place where the hole will be. It has to be made before the trim, while that line is still
    // whole.
    wall->shape = MoContact(DagNodeInstance(sheet), MO_CmdContact::AtU, middle.first);
    const double from[3] = {0, 0, 0}, to[3] = {0, 0, 4};
    Dag_node* way = DAG_new_spline_node(zq_bs_line_2pt(from, to), "way");
    DAG_insert_beside(VO_getWorld(), way);
    wall->path = MoContact(DagNodeInstance(way));
    wall->form = ExtrudeForm::Flat;
    MO_Command* extrude = MO_cmd_add(Extrude::kNumber, std::move(wall));
    ASSERT_TRUE(MO_cmd_install(extrude));
    ASSERT_EQ(MO_cmd_execute(extrude), 0);
    DAG_set_name(static_cast<Extrude&>(*extrude->object).surface, "wall");
    // The middle lies inside the ring, so discarding the region there leaves a sheet with a round
    // hole.
    ASSERT_TRUE(mo_trim_node_with_picks(sheet, TrimSide::Discard, {&middle, 1}));

    reopen();
    Dag_node* ring = find("ring");
    DagTransform transform = DAG_transform_get(ring);
    // The ring of radius 1 becomes an ellipse with half axes 2 and 1, whose area is 2 * pi. The
    // sheet keeps 100 - 2 * pi, about 93.72. Had the turned curve swapped inside and outside, the
    // area would be about 6.28.
    transform.scale[0] = 2;
    zq_spline* turned = zq_bs_copy(DAG_get_zq_spline(ring));
    zq_bs_rev_dir(turned);
    DAG_replace_zq_spline_n(ring, 1, turned);
    DAG_transform_set(ring, transform);
    MSG_send_dag_modified(ring);
    MSG_send_update();
    EXPECT_NEAR(zq_mp_area_fac(DAG_get_first_trim_region(find("sheet")), 1e-6), 100 - 2 * M_PI, 1e-2)
        << "the hole stays one when its curve is turned round";
    MO_cmd_execute(MO_cmd_find(find("wall"), NodeUse::Made, Extrude::kNumber));
    // The line is 10 long and the path 4, which makes 40. Stopped by the hole, which is 2 wide
    // along this line, it would give only 8 * 4 = 32.
    EXPECT_NEAR(zq_area_srf(DAG_get_zq_surface(find("wall")), 1e-6), 40, 1e-6)
        << "it stands on the whole line, which was there before the hole";
}

/// The curve rests on the sheet, which is cut along its shadow: whoever came later follows who came first.
TEST_F(StoredHistory, TrimsStillFollowBlendCurvesThatRestOnTheirSurface) {
    const double corners[][3] = {{-5, -5, 0}, {5, -5, 0}, {-5, 5, 0}};
    Dag_node* const sheet = DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2]), "sheet");
    DAG_insert_beside(VO_getWorld(), sheet);
    // Turns shares of the sheet into its parameters, whatever range these have: share(0, 0.5) is
    // the middle of the edge at x = -5, and share(0.5, 0.2) is the point (0, -3).
    const auto share = [&](double u, double v) {
        const zq_surface* plane = DAG_get_zq_surface(sheet);
        return std::pair(std::lerp(plane->u.start(), plane->u.end(), u),
                         std::lerp(plane->v.start(), plane->v.end(), v));
    };
    MO_Blend_Curve* const line = MO_blend_curve_create();
    MO_Blend_Curve_Pt* const start = MO_blend_curve_append(line, {-5, 0, 0});
    MO_blend_curve_append(line, {9, 0, 3});
    const auto [u, v] = share(0, 0.5);
    // The start already lies at (-5, 0, 0), so attaching it doesn't move it. From here on the
    // curve depends on the sheet, and after the projection below the trim of the sheet depends on
    // the curve.
    ASSERT_TRUE(MO_blend_point_attach(start, new qxDMD::SurfacePoint(DagNodeInstance(sheet), u, v)));
    MSG_send_update();
    auto made = std::make_unique<Project>();
    made->curves = {MoContact(DagNodeInstance(line->node))}, made->surface = sheet;
    MO_Command* const project = MO_cmd_add(Project::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(project));
    ASSERT_EQ(MO_cmd_execute(project), 0);
    // The shadow runs along y = 0 and this point lies at y = -3, so the lower half goes and 50 of
    // the 100 stay.
    const std::pair below = share(0.5, 0.2);
    ASSERT_TRUE(mo_trim_node_with_picks(sheet, TrimSide::Discard, {&below, 1}));

    // Looks up the curve and the sheet on each call, so it works on the scene as read just as on
    // the one that was built. The last point of the curve is the one that isn't attached.
    const auto areaWithEndAt = [](double y) {
        MO_blend_point_set_position(MO_blend_curve_first()->points.back().get(), {9, y, 3});
        MSG_send_update();
        return zq_mp_area_fac(DAG_get_first_trim_region(find("sheet")), 1e-6);
    };
    // A straight shadow from (-5, 0) towards (9, 3.5) leaves the sheet at y = 2.5 and takes a
    // triangle of 12.5 from the upper half, which leaves about 37.5.
    const double moved = areaWithEndAt(3.5);
    // Puts the end back before the scene is stored. The file then holds the sheet at 50, and the
    // area after reopening can match moved only if curve, projection and trim are all worked out
    // anew.
    ASSERT_NEAR(areaWithEndAt(0), 50, 1e-2);
    ASSERT_LT(moved, 40);
    reopen();
    EXPECT_NEAR(areaWithEndAt(3.5), moved, 1e-2);
}

/// By that it finds its region again when the curves come back, whatever else has changed on the surface.
TEST_F(StoredHistory, TrimsKnowHowTheirCurvesRanWhenTheyWerePicked) {
    const double corners[][3] = {{-5, -5, 0}, {5, -5, 0}, {-5, 5, 0}};
    Dag_node* const sheet = DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2]), "sheet");
    DAG_insert_beside(VO_getWorld(), sheet);
    Dag_node* const ring = circle(1, 2, "ring");
    auto made = std::make_unique<Project>();
    made->curves = {MoContact(DagNodeInstance(ring))}, made->surface = sheet;
    MO_Command* const project = MO_cmd_add(Project::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(project));
    ASSERT_EQ(MO_cmd_execute(project), 0);
    const zq_surface* const plane = DAG_get_zq_surface(sheet);
    const std::pair middle(std::midpoint(plane->u.start(), plane->u.end()),
                           std::midpoint(plane->v.start(), plane->v.end()));
    ASSERT_TRUE(mo_trim_node_with_picks(sheet, TrimSide::Discard, {&middle, 1}));
    // Shifts the ring by 3 along x after the pick, so the hole and the point that marks it move
    // while the record of the pick stays behind. Without a move the two would be equal, and a
    // mix-up in the file would not show.
    DagTransform aside;
    aside.translation[0] = 3;
    DAG_transform_set(ring, aside);
    MSG_send_dag_modified(ring);
    MSG_send_update();

    /// Where the region's point and its curve were: now, and when it was picked.
    const auto known = [] {
        std::vector<double> all;
        const trim_selector& pick =
            DAG_get_spline_surface(find("sheet"))->trimInfo->stages.at(0)->picks.at(0);
        // The present state comes first and the state as picked second. A missing second one is
        // left out here, and the check of the size catches that.
        for (const trim_selector* each : {&pick, pick.asPicked.get()}) {
            if (!each) continue;
            all.insert(all.end(), {each->u, each->v});
            for (const auto& [curve, ranges, course] : each->edges)
                all.insert(all.end(), {course.start[0], course.start[1], course.bulge});
        }
        return all;
    };
    const std::vector<double> before = known();
    // Each state has u and v, and for its one edge two coordinates of the start and the bulge.
    // That makes 5, and 10 for both, so entries 0 and 5 are the two values of u.
    ASSERT_EQ(before.size(), 10U);
    ASSERT_GT(std::abs(before[0] - before[5]), 0.01);
    reopen();
    EXPECT_EQ(known(), before);
}

TEST_F(StoredHistory, OpeningsThatWereCutOneByOneStillFollowTogether) {
    auto made = std::make_unique<Skin>();
    for (const double y : {0., 10.}) {
        const double from[] = {0, y, 0}, to[] = {10, y, 0};
        Dag_node* edge = DAG_new_spline_node(zq_bs_line_2pt(from, to), y > 0 ? "far" : "near");
        DAG_insert_beside(VO_getWorld(), edge);
        made->sections.push_back(MoContact(DagNodeInstance(edge)));
    }
    Skin& skin = *made;
    // An assertion that fails in here leaves only the lambda and not the test, though the failure
    // is still recorded.
    const auto install = [](MO_Command* command) {
        ASSERT_TRUE(MO_cmd_install(command));
        ASSERT_EQ(MO_cmd_execute(command), 0);
    };
    install(MO_cmd_add(Skin::kNumber, std::move(made)));
    Dag_node* sheet = skin.surface;
    DAG_set_name(sheet, "sheet");
    // Each ring is projected and cut before the next one is made, so the second projection and
    // trim meet a sheet that already has a hole.
    for (const double x : {3., 7.}) {
        Dag_node* ring = circle(1, 2, "ring");
        DagTransform transform;
        transform.translation[0] = x, transform.translation[1] = 5;
        DAG_transform_set(ring, transform);
        auto opening = std::make_unique<Project>();
        opening->curves = {MoContact(DagNodeInstance(ring))};
        opening->surface = sheet;
        install(MO_cmd_add(Project::kNumber, std::move(opening)));
        const double near[] = {x, 5, 0};
        double uv[2];
        // Finds the parameters under the ring's centre, since the pick is given in u and v and not
        // in space.
        ASSERT_EQ(zq_cls_pt_srf(DAG_get_zq_surface(sheet), near, uv), 1);
        const std::pair middle(uv[0], uv[1]);
        ASSERT_TRUE(mo_trim_node_with_picks(sheet, TrimSide::Discard, {&middle, 1}));
    }

    reopen();
    DagTransform wider;
    wider.translation[1] = 2;
    DAG_transform_set(find("far"), wider);
    MSG_send_dag_modified(find("far"));
    MSG_send_update();
    // Moving the far edge by 2 makes the sheet 10 by 12. The rings stay as they are, so each hole
    // still takes pi, and 120 - 2 * pi remain. With one of the holes lost it would be 120 - pi.
    EXPECT_NEAR(zq_mp_area_fac(DAG_get_first_trim_region(find("sheet")), 1e-6), 120 - 2 * M_PI, 1e-2);
}

TEST_F(StoredHistory, MeshesAreStillCutWhereTheirCurvesAre) {
    Dag_node* ball = DAG_new_mesh(MO_meshCreate(ballMesh(20, 5)), "ball");
    DAG_insert_beside(VO_getWorld(), ball);
    auto made = std::make_unique<ProjectOnMesh>();
    made->mesh = ball;
    made->curves = {MoContact(DagNodeInstance(circle(3, 10, "ring")))};
    ProjectOnMesh& projection = *made;
    ASSERT_TRUE(MO_cmd_install(MO_cmd_add(ProjectOnMesh::kNumber, std::move(made))));
    ASSERT_EQ(MO_cmd_execute(projection.command()), 0);
    // The point is the top of the ball, inside the projected ring, so the cap there is the part
    // that goes.
    ASSERT_TRUE(MO_cut_mesh(ball, {{projection.curves[0].group}}, {{qxLinear::Point(0, 0, 5)}}, false));

    VO_Universe* read = storeAndRead();
    VO_setUniverse(read);
    // The projection and the cut are two commands, and the mesh follows the ring only if both come
    // back.
    EXPECT_EQ(count(), 2U);
    const double cut = areaOf(DAG_get_mesh(find("ball"))->mesh);
    Dag_node* ring = find("ring");
    DagTransform transform = DAG_transform_get(ring);
    // Brings the radius from 3 to 1.5 and leaves the height alone. On a ball of radius 5 the
    // missing cap shrinks from about 31.4 to 7.2, so the mesh gains about 24, less a little for
    // its facets.
    transform.scale[0] = transform.scale[1] = 0.5;
    DAG_transform_set(ring, transform);
    MSG_send_dag_modified(ring);
    MSG_send_update();
    EXPECT_GT(areaOf(DAG_get_mesh(find("ball"))->mesh), cut + 20) << "a smaller hole";
    VO_freeUniverse(&read, false);
    // The scene has to be current again once the read universe is gone.
    VO_setUniverse(scene);
}

TEST_F(StoredHistory, TrimEdgesAreFoundAgain) {
    auto made = std::make_unique<Extrude>();
    made->shape = MoContact(DagNodeInstance(circle(1, 0, "shape")));
    const double from[3] = {0, 0, 0}, to[3] = {0, 0, 4};
    Dag_node* way = DAG_new_spline_node(zq_bs_line_2pt(from, to), "way");
    DAG_insert_beside(VO_getWorld(), way);
    made->path = MoContact(DagNodeInstance(way));
    // The front cap is needed as a trimmed surface whose edge the skin can start from. It exists
    // only after the extrusion has run, so that command is executed before the skin is set up.
    made->caps = 1;
    Extrude& extrude = *made;
    ASSERT_TRUE(MO_cmd_install(MO_cmd_add(Extrude::kNumber, std::move(made))));
    ASSERT_EQ(MO_cmd_execute(extrude.command()), 0);
    Dag_node* cap = extrude.frontCap;

    auto skin = std::make_unique<Skin>();
    // This section is an edge of the cap's outer boundary and not a node's own curve. The file has
    // to name it in a way that leads to the same edge after reading.
    skin->sections = {MoContact(DagNodeInstance(cap), DAG_get_first_trim_region(cap)->outer->first),
                      MoContact(DagNodeInstance(circle(2, 9, "high")))};
    Skin& hull = *skin;
    ASSERT_TRUE(MO_cmd_install(MO_cmd_add(Skin::kNumber, std::move(skin))));
    ASSERT_EQ(MO_cmd_execute(hull.command()), 0);

    VO_Universe* read = storeAndRead();
    VO_setUniverse(read);
    EXPECT_EQ(count(), 2U);
    lift(find("high"), 1);
    // 9 from the points of "high" and 1 from its transform. The skin can be rebuilt only if its
    // other section, the edge of the cap, was found as well.
    EXPECT_NEAR(topOf(find("skin")), 10, 1e-9);
    VO_freeUniverse(&read, false);
    VO_setUniverse(scene);
}

TEST_F(StoredHistory, CurvesOfASurfaceThatAFileLacksAreFreed) {
    const double from[3] = {0.5, 0.5, 5}, to[3] = {2.5, 0.5, 5};
    Dag_node* plate = DAG_new_surface_node(scene_test::newSurface(), "plate");
    Dag_node* line = DAG_new_spline_node(zq_bs_line_2pt(from, to), "line");
    for (Dag_node* node : {plate, line}) DAG_insert_beside(VO_getWorld(), node);
    auto made = std::make_unique<Project>();
    made->curves = {MoContact(DagNodeInstance(line))};
    made->surface = plate;
    Project& project = *made;
    ASSERT_TRUE(MO_cmd_install(MO_cmd_add(Project::kNumber, std::move(made))));
    ASSERT_EQ(MO_cmd_execute(project.command()), 0);
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, false));
    std::string file = load(path);
    // Spoils one letter of the packet's name, so the reader no longer knows the plate's surface.
    // The length of the file stays the same, and everything after it keeps its place.
    file[file.find("qx.ht.splineSurface")] = '?';
    // The stream is a temporary, so it is closed at the end of this statement and the file is
    // complete before it is read.
    std::ofstream(path, std::ios::binary) << file;

    const auto blocksAfterRead = [&] {
        VO_Universe* target = VO_createUniverse_nostage();
        hearthPacketFile in;
        retrieveAndMerge(in, path.c_str(), target, false);
        VO_freeUniverse(&target, false);
        VO_setUniverse(scene);
        return qx::liveMemory().blocks;
    };
    // The first reading also pays for what is allocated once and kept. Only the second one shows
    // whether each reading gives back all that it took.
    const long before = blocksAfterRead();
    EXPECT_EQ(blocksAfterRead(), before);
}

TEST_F(StoredHistory, WhatWaitedToRunStillDoes) {
    // A frozen command takes note of changes but doesn't run, so the surface stays at 5 though
    // "high" is now at 7.
    MO_cmd_set_frozen(newSkin().command(), true);
    lift(find("high"), 2);
    EXPECT_NEAR(topOf(find("skin")), 5, 1e-9);
    // Turns the curve while the command can't react. That has to be remembered with the command
    // until it runs, and in the file too.
    MO_reverse_curve(DAG_get_spline_surface(find("high")));
    reopen();
    MSG_send_update();
    EXPECT_NEAR(topOf(find("skin")), 5, 1e-9) << "it is still frozen";
    for (MO_Command* command : MO_commands()) {
        EXPECT_TRUE(command->hasTurnedInputs);
        // Freeing it doesn't run it yet. The update below does, and the lift from before the file
        // was written takes effect at last.
        MO_cmd_set_frozen(command, false);
    }
    MSG_send_update();
    EXPECT_NEAR(topOf(find("skin")), 7, 1e-9);
}

TEST_F(StoredHistory, PresetsHoldSettingsAlone) {
    Skin& skin = newSkin();
    ASSERT_TRUE(HPF_storePreset(skin.command(), path));
    // Storing a preset leaves out the links in the file only: the live command must still have its
    // own.
    EXPECT_TRUE(skin.command()->constructors && skin.command()->targets);

    VO_Universe* target = VO_createUniverse_nostage();
    VO_setUniverse(target);
    hearthPacketFile in;
    retrieveAndMerge(in, path.c_str(), target, false);
    ASSERT_TRUE(in.isOk());
    EXPECT_EQ(in.header.getPresetNumber(), Skin::kNumber);
    ASSERT_EQ(count(), 1U);
    MO_Command* preset = *MO_commands().begin();
    // Neither list may be there: a preset has the settings, such as the 3 subdivisions, but no
    // nodes to read or to write.
    EXPECT_FALSE(preset->constructors || preset->targets);
    EXPECT_EQ(static_cast<Skin&>(*preset->object).subdivisions, 3);
    VO_freeUniverse(&target, false);
    VO_setUniverse(scene);
}

TEST_F(StoredHistory, PointsComeWithTheirCommand) {
    const double from[3] = {2, 0, 0}, to[3] = {2, 0, 5};
    Dag_node* profile = DAG_new_spline_node(zq_bs_line_2pt(from, to), "profile");
    DAG_insert_beside(VO_getWorld(), profile);
    auto made = std::make_unique<Revolve>();
    made->profiles = {MoContact(DagNodeInstance(profile))};
    // The two points give the axis: the first sits on the circle at (1, 0, 0), the second is free
    // at (1, 0, 9). The axis is upright at x = 1, and the profile at x = 2 turns round it at a
    // distance of 1.
    made->points = {
        qx::Reference(new qxDMD::Point(new qxDMD::DagCurvePoint(DagNodeInstance(circle(1, 0, "low"))))),
        qxDMD::SpacePoint::createPoint({1, 0, 9})};
    Revolve& revolve = *made;
    ASSERT_TRUE(MO_cmd_install(MO_cmd_add(Revolve::kNumber, std::move(made))));
    ASSERT_EQ(MO_cmd_execute(revolve.command()), 0);

    VO_Universe* read = storeAndRead();
    VO_setUniverse(read);
    ASSERT_EQ(count(), 1U);
    const auto area = [] { return zq_area_srf(DAG_get_zq_surface(find("revolve")), 1e-6); };
    // A cylinder of radius 1 and height 5 has a side of 2 * pi * 5, about 31.4.
    EXPECT_NEAR(area(), 2 * M_PI * 5, 1e-4);
    // Moves the start of "low" from x = 1 to x = -1. The point rides on the curve, so the axis
    // tilts away from the profile and the surface grows. Had it been stored as a fixed place, the
    // area would stay as it was.
    DAG_replace_zq_spline(find("low"), zq_bs_line_2pt(qxLinear::Point(-1, 0, 0).data(), to));
    MSG_send_update();
    EXPECT_GT(area(), 2 * M_PI * 6);
    VO_freeUniverse(&read, false);
    VO_setUniverse(scene);
}

TEST_F(StoredHistory, RigsKnowHowTheirDriversWereAtRest) {
    Dag_node* top = circle(4, 10, "driver");
    newSkin();
    auto made = std::make_unique<Deform>();
    made->targets = {DagNodeInstance(find("skin"))};
    // The driver is at rest at height 10 when it is added. The rig measures later movement against
    // that shape, so the shape must be stored along with the moved curve.
    ASSERT_TRUE(made->addDriver(MoContact(DagNodeInstance(top)), {}));
    ASSERT_TRUE(
        made->addDriver(MoContact(DagNodeInstance(circle(4, -5, "floor"))), {DeformDriver::Role::Held}));
    MO_Command* command = MO_cmd_add(Deform::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(command));
    ASSERT_EQ(MO_cmd_execute(command), 0);
    lift(top, 3);
    // "skin" itself stays as it is, and the rig shows its result on "df_skin", whose top rises
    // from 5 towards the driver.
    const double lifted = topOf(find("df_skin"));
    EXPECT_GT(lifted, 6);
    reopen();
    EXPECT_NEAR(topOf(find("df_skin")), lifted, 1e-9);
    lift(find("driver"), 0);
    // Measured against the raised curve at 13, putting the driver back to 10 would push the top
    // below 5. It returns to 5 only with the rest shape from before the lift.
    EXPECT_NEAR(topOf(find("df_skin")), 5, 0.01) << "as before the driver moved";
}

/// Nothing is drawn on the other one yet, and the history holds what lay on the first.
TEST_F(StoredHistory, OutlivesSurfacesWhosePlaceOthersHaveTaken) {
    const auto panel = [](double z, const char* name) {
        const double a[] = {0, 0, z}, b[] = {10, 0, z}, c[] = {0, 10, z};
        Dag_node* const node = DAG_new_surface_node(zq_srf_pln(a, b, c), name);
        DAG_insert_beside(VO_getWorld(), node);
        return node;
    };
    Dag_node *const first = panel(0, "first"), *const other = panel(50, "other");
    // The cutter stands upright at x = 5 and reaches from z = -2 to 2. It crosses the first panel
    // at 0 and stays far from the other one at 50.
    const double low[] = {5, -1, -2}, along[] = {5, 11, -2}, high[] = {5, -1, 2};
    Dag_node* const cutter = DAG_new_surface_node(zq_srf_pln(low, along, high), "cutter");
    DAG_insert_beside(VO_getWorld(), cutter);
    auto made = std::make_unique<Intersect>();
    // The member first is the cutter here, while the local first is the panel that gets the
    // curves.
    made->target = first, made->first = cutter;
    MO_Command* const command = MO_cmd_add(Intersect::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(command));
    ASSERT_EQ(MO_cmd_execute(command), 0);

    qxUndo::Manager& history = *qxUndo::getInstalledManager();
    history.openGroup("replace");
    EXPECT_TRUE(MO_cmd_replace(command, first, other));
    // The command has to let go of the old panel before that is deleted below. Both steps are in
    // one undo group, so the history keeps the deleted panel until it is cleared.
    MSG_send_update();
    DAG_delete_node(first);
    history.closeGroup();
    VO_Universe* read = storeAndRead();
    VO_setUniverse(read);
    EXPECT_EQ(count(), 1U) << "in the file";
    VO_freeUniverse(&read, false);
    VO_setUniverse(scene);

    // Drops the old panel for good. The command must not go with it, since its target is now the
    // other one.
    history.clear();
    ASSERT_EQ(count(), 1U);
    // The cutter now reaches from 48 to 52 and crosses the other panel at 50, so the command finds
    // its first curve there.
    lift(cutter, 50);
    EXPECT_EQ(command->status, 0);
    EXPECT_TRUE(DAG_get_curves_on_surface(other));
}

TEST_F(StoredHistory, ArraysComeWithoutCopiesThatAreGone) {
    auto made = std::make_unique<PathArray>();
    made->path = {MoContact(DagNodeInstance(circle(4, 0, "path")))};
    made->entities = {DISP_add_to_list(DISP_create_point({0, 0, 0}))};
    made->isByCount = true;
    made->PathStretch::count = 5;
    // Taken while made still owns the array, because change() below needs it after the move.
    PathArray* const array = made.get();
    MO_Command* command = MO_cmd_add(PathArray::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(command));
    ASSERT_EQ(MO_cmd_execute(command), 0);
    // The array shrinks from five copies to three, and the two that are gone must not come back
    // from the file.
    change<PathArray, PathStretch>(array, &PathStretch::count, 3);
    MSG_send_update();

    VO_Universe* read = storeAndRead();
    VO_setUniverse(read);
    EXPECT_EQ(count(), 1U);
    int shown = 0;
    for (auto* each = DISP_first_shown(); each; each = DISP_next_shown(each)) ++shown;
    // The point that was copied and its three copies. With those of the first run it would be 6.
    EXPECT_EQ(shown, 1 + 3);
    VO_freeUniverse(&read, false);
    VO_setUniverse(scene);
}

TEST_F(StoredHistory, FilesAreTestedAgainstTheirCommands) {
    newSkin();
    int checked = 0, failedFiles = 0, failures = 0;
    // Stores the scene as it is now and has the file checked. The counters are shared by the calls
    // and add up over them.
    const auto test = [&](eTestScope scope) {
        hearthPacketFile out;
        EXPECT_TRUE(out.storeAllModel(path, true));
        return VoTestSuite_processFile(path.c_str(), true, scope, checked, failedFiles, failures);
    };
    EXPECT_TRUE(test(kAllHistory));
    // Moves a control point behind the command's back, so the stored surface is no longer the one
    // that its command builds.
    DAG_move_surface_cv(find("skin"), 1, 0, std::array<double, 4>{9, 9, 9, 1}.data());
    EXPECT_FALSE(test(kAllHistory));
    EXPECT_TRUE(test(kOnlyRailHistory)) << "there are none";
    // Three files were checked, and only the second one failed, with one failure. The third holds
    // the same spoiled skin, but its scope takes in no skins.
    EXPECT_EQ(std::tie(checked, failedFiles, failures), std::tuple(3, 1, 1));
    EXPECT_EQ(VO_getUniverse(), scene);
    // A file that can't be read gives false but doesn't count as checked, so the number stays at
    // 3.
    EXPECT_FALSE(VoTestSuite_processFile("nowhere.wire", false, kAllHistory, checked, failedFiles, failures));
    EXPECT_EQ(checked, 3);
}

}  // namespace
