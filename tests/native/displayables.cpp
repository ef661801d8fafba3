// What users put onto a scene to measure by goes with what it rests on.
#include <gmock/gmock.h>

#include "clouds/clouds.h"
#include "commands/surfaces/draft_curves.h"
#include "commands/surfaces/surface_lines.h"
#include "display/entities/planes.h"
#include "display/entities/shown.h"
#include "display/entities/space_points.h"
#include "display/entities/vectors.h"
#include "display/measures/closest_points.h"
#include "display/measures/cloud_minmax.h"
#include "display/measures/curve_continuity.h"
#include "display/measures/curve_measures.h"
#include "display/measures/kept_values.h"
#include "display/measures/minmax.h"
#include "display/measures/point_measures.h"
#include "display/measures/readings.h"
#include "events/events.h"
#include "files/native/interfaces.h"
#include "files/native/retrieve.h"
#include "fixture.h"
#include "full_scene.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/primitives.h"
#include "picking/pick_lists.h"
#include "scene/item_kinds.h"

namespace {

// Each test puts displayables on the fixture's scene and stores it to path. The file then either
// joins the same scene, so that an original and its copy stand side by side, or is read into a
// universe of its own, which the test has to free.
class StoredDisplayables : public SceneFiles {
 protected:
    // The list takes ownership of the new point; the pointer that comes back is only borrowed and
    // t is the parameter on the curve.
    static VO_Displayable* onLine(Dag_node* line, double t) {
        return DISP_add_to_list(DISP_create_curve_point(line, t));
    }
    /// In front of the scene that was stored.
    void retrieve() const {
        // A fatal failure in here ends only this helper, not the test that called it.
        hearthPacketFile in;
        retrieveAndMerge(in, path.c_str(), scene, false);
        ASSERT_TRUE(in.isOk());
    }
};

// The line hangs below first, and second is an instance of first, so two paths lead to the same
// node. Since second is moved up by 7, a point that lost its path and came back through first
// would have a z that is 7 too low.
TEST_F(StoredDisplayables, StandOnTheSameInstance) {
    Dag_node *const line = showLine(), *const first = DAG_new_node("first"),
                    *const second = DAG_new_node("second");
    DAG_insert_below(VO_getWorld(), first);
    DAG_insert_below(first, line);
    DAG_insert_instance(first, second);
    DAG_transform_set(second, {.translation = {0, 0, 7}});
    // The node alone would fit both ways down to the line, so the path through second is what
    // tells them apart.
    const DagNodeInstance there(std::vector<Dag_node*>{VO_getWorld(), second, line});
    DISP_add_to_list(DISP_create_curve_point(line, 1, 1, there.path()));
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, true));
    retrieve();
    double before[3], after[3];
    // What is read goes to the end of the list: front is the point that was stored, back its copy.
    ASSERT_TRUE(scene->displayables->all.front()->position(before));
    ASSERT_TRUE(scene->displayables->all.back()->position(after));
    EXPECT_EQ(after[2], before[2]);
}

// Merging a scene into itself makes every name and uuid clash. The copy must get its own of both
// and rest on the copy of the line, not on the line that was there first.
TEST_F(StoredDisplayables, FollowTheirGroundInTheSceneThatTheyJoin) {
    Dag_node* line = showLine();
    VO_Displayable* point = onLine(line, 2.5);
    DISP_set_name(point, "gauge");
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, true));
    retrieve();

    ASSERT_EQ(scene->displayables->all.size(), 2u);
    VO_Displayable* joined = scene->displayables->all.back().get();
    EXPECT_EQ(joined->name, "gauge#2");
    EXPECT_NE(joined->uuid, point->uuid);
    ASSERT_NE(joined->node, line);
    // Nodes that join are put directly behind the world node, ahead of those that stood there, so
    // the copied line is the first one.
    EXPECT_EQ(joined->node, scene->world->next);
    double before[3], after[3];
    ASSERT_TRUE(joined->position(before));
    // Only the copied line is moved, so a joined point that still rested on the original would
    // stay where it is instead of going up by 7.
    DAG_transform_set(joined->node, {.translation = {0, 0, 7}});
    ASSERT_TRUE(joined->position(after));
    EXPECT_DOUBLE_EQ(after[2], before[2] + 7);

    // The copied point goes with its curve. The original is then the sole one on its line, and
    // nothing shown follows it in the list.
    DAG_delete_node(joined->node);
    EXPECT_EQ(DISP_resting_on(line), std::vector{point});
    EXPECT_EQ(DISP_next_shown(point), nullptr);
}

/// Faces that nobody rests on become surfaces.
TEST_F(StoredDisplayables, StayOnTheirFace) {
    Dag_node* const face = showLine();
    // The node is still the curve that showLine made. Its type alone makes it a face, and that
    // type is what is compared after the read.
    DAG_set_type(face, DAG_FACE);
    onLine(face, 1);
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, true));
    retrieve();
    ASSERT_EQ(scene->displayables->all.size(), 2u);
    EXPECT_EQ(DAG_get_type(scene->displayables->all.back()->node), DAG_FACE);
}

// Ten displayables are made and only the first line is picked. Four go into the file: the two
// points on that line, the distance from the second of them and that distance's free end. The
// three of the other distance stay behind, and so do the vector on the other line, its start and
// the point on it.
TEST_F(StoredDisplayables, OfAPartOfTheSceneComeWithTheirLayers) {
    Dag_node *stored = showLine(), *other = showLine();
    const int layer = layer_table_create_layer(*scene->layers);
    ASSERT_TRUE(DISP_set_layer(onLine(stored, 1), layer));
    // Measures from place to a point at z = 9 that rests on no node. Such a free end can't be
    // reached from a picked node, only through the distance that needs it.
    const auto distanceFrom = [](VO_Displayable* place, int ofFreeEnd) {
        VO_Displayable* const free = DISP_add_to_list(DISP_create_point({0, 0, 9}));
        DISP_set_layer(free, ofFreeEnd);
        DISP_add_to_list(DISP_create_distance(place, free, true));
    };
    const int further = layer_table_create_layer(*scene->layers);
    // Nothing but the free end lies on this layer, so finding it after the read shows that layers
    // are gathered from displayables that came along indirectly too.
    distanceFrom(onLine(stored, 2), further);
    distanceFrom(onLine(other, 2), layer);
    VO_Displayable* const away =
        DISP_add_to_list(DISP_create_vector_from_direction(onLine(other, 1), {0, 0, 2}));
    DISP_add_to_list(DISP_create_point_on_vector(away, 1));  // it could do without the vector
    // The pick list decides what is stored, so nothing picked earlier may remain in it.
    PK_clear_picks();
    PK_pick_item(ITEM_NODE, stored, nullptr);
    VO_Universe* read = storePickedAndRead();
    ASSERT_TRUE(read);
    ASSERT_EQ(read->displayables->all.size(), 4u) << "not the other distance's free end";
    EXPECT_EQ(read->displayables->all.front()->layer, layer);
    EXPECT_TRUE(layer_table_find(*read->layers, layer));
    EXPECT_TRUE(layer_table_find(*read->layers, further));
    VO_freeUniverse(&read, false);
}

// Here the measure is picked and no curve is. It brings its two end points, which makes three
// displayables, and the curves below them. The second curve comes with the group above it, but the
// group's other child stays behind.
TEST_F(StoredDisplayables, ThatArePickedBringAllThatTheyMeasure) {
    Dag_node *const first = showLine(), *const second = DAG_new_spline_node(newOutline(1, 2), "second");
    Dag_node* const group = show(DAG_new_node("group"));
    DAG_insert_below(group, second);
    DAG_insert_below(group, DAG_new_node("other"));
    VO_Displayable* const measure =
        DISP_add_to_list(DISP_create_distance(onLine(first, 1), onLine(second, 1), true));
    PK_clear_picks();
    PK_pick_item(ITEM_DISPLAYABLE, measure, DISP_ground_node(measure));
    VO_Universe* read = storePickedAndRead();
    ASSERT_TRUE(read);
    EXPECT_EQ(read->displayables->all.size(), 3u);
    std::vector<std::string> names;
    DAG_for_each_behind(read->world, [&](const Dag_node* node) { names.push_back(node->name); });
    EXPECT_THAT(names, testing::UnorderedElementsAre(first->name, "group", "second"));
    VO_freeUniverse(&read, false);
}

// The plane rests on held, held on the vector and the vector on a point of the line. Links must
// survive storing whatever order the list has.
TEST_F(StoredDisplayables, RestOnEachOtherWhereverTheyStandInTheList) {
    Dag_node* line = showLine();
    VO_Displayable* start = DISP_add_to_list(DISP_create_point({0, 0, 0}));
    VO_Displayable* vector = DISP_add_to_list(DISP_create_vector_from_direction(start, {0, 0, 2}));
    VO_Displayable* held = DISP_add_to_list(DISP_create_point_on_vector(vector, 0.5));
    VO_Displayable* plane = DISP_add_to_list(
        DISP_plane_create_three_points(held, start, DISP_add_to_list(DISP_create_point({0, 3, 0}))));
    // The vector started on the free point and now moves to a curve point that was only just
    // added. So the list holds the vector ahead of what it rests on, and a reader that links each
    // entry only to earlier ones would lose it.
    DISP_put_on(vector, {{onLine(line, 2)}});
    // A lambda that returns a value can't use ASSERT_TRUE, so a plane that fails is noted and the
    // transform is returned all the same.
    const auto planeOf = [](const VO_Displayable* displayable) {
        qxLinear::AffineMatrix plane;
        EXPECT_TRUE(displayable->plane(plane));
        return plane;
    };
    // Finds the single plane of a universe, or null. The universe keeps owning it, so the pointer
    // ends with VO_freeUniverse.
    const auto read = [&](VO_Universe* universe) {
        for (const auto& each : universe->displayables->all)
            if (each->kind() == DISP_PLANE) return each.get();
        return static_cast<VO_Displayable*>(nullptr);
    };

    VO_Universe* whole = storeAndRead();
    ASSERT_TRUE(whole && read(whole));
    EXPECT_EQ(whole->displayables->all.size(), 6u);
    EXPECT_EQ(planeOf(read(whole)), planeOf(plane));
    // The universe that was read is the current one while its node moves and the message goes out.
    // The fixture's scene must be current again before the test goes on.
    VO_setUniverse(whole);
    DAG_transform_set(DISP_ground_node(read(whole)), {.translation = {0, 0, 7}});
    MSG_send_dag_modified(DISP_ground_node(read(whole)));
    VO_setUniverse(scene);
    // Only held climbs by 7, through the vector and its curve point; the plane's two other points
    // are free and stay. That may tilt the plane, so just its origin is compared.
    EXPECT_EQ(planeOf(read(whole)).translation(), planeOf(plane).translation() + qxLinear::Vector(0, 0, 7));
    VO_freeUniverse(&whole, false);

    // What a deleted curve leaves behind is where it was.
    DAG_delete_node(line);
    VO_Universe* rest = storeAndRead();
    ASSERT_TRUE(rest && read(rest));
    // The original is measured after the deletion as well, so both sides have lost their curve.
    EXPECT_EQ(planeOf(read(rest)), planeOf(plane));
    VO_freeUniverse(&rest, false);
}

// Stores one of each of these measures and compares what they tell before and after. The circle
// has radius 2 at z = 0 and the line runs at z = 4 from x = 0 to x = 9, so their least distance is
// 4, from (2, 0, 0) to (2, 0, 4).
TEST_F(StoredDisplayables, MeasureWhatTheyDidBefore) {
    const auto showSpline = [](zq_spline* spline) { return show(DAG_new_spline_node(spline, "curve")); };
    const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1}, from[] = {0, 0, 4}, to[] = {9, 0, 4};
    Dag_node *circle = showSpline(zq_bs_cir_CrN(centre, 2, normal)),
             *line = showSpline(zq_bs_line_2pt(from, to));
    Dag_node* plate = show(DAG_new_surface_node(newPlate()));
    const MoContact onCircle{DagNodeInstance(circle)}, onLine{DagNodeInstance(line)};
    VO_Displayable *a = DISP_add_to_list(DISP_create_point({0, 0, 0})),
                   *b = DISP_add_to_list(DISP_create_point({3, 4, 0})),
                   *c = DISP_add_to_list(DISP_create_point({0, 7, 0}));
    // This plane joins the list first because one of the measures below takes it as its second
    // side.
    const auto plane = DISP_add_to_list(DISP_plane_create_three_points(a, b, c));
    CD_Cloud* const cloud = CD_new_cloud();
    CD_set_points(*cloud, {{0, 0, 1}, {1, 1, 2}});
    // The checks further down reach these by index and cast by it, so a new entry belongs at the
    // end: 1 is the angle, 5 to 7 are the curve against a curve, a surface and a plane, and 12 is
    // the cloud.
    std::unique_ptr<VO_Displayable> all[] = {
        DISP_create_distance(a, b, true),
        DISP_create_angle(b, a, c, false),
        DISP_create_annotation(c, false, "text", {1, 2, 3}),
        DISP_create_radius(onCircle, 0.4, true),
        DISP_create_deviation(onLine, onCircle, 0.25),
        DISP_create_minmax({onLine}, {onCircle}),
        DISP_create_minmax({onLine}, {{}, plate}),
        DISP_create_minmax({onLine}, {{}, nullptr, plane}),
        DISP_create_least_distance(plate, line, 3),
        DISP_create_curve_continuity(onLine, onCircle),
        std::make_unique<DISP_Manipulator>(b),
        DISP_create_closest_point(b, line, false, qxLinear::Vector(0, 1, 0)),
        DISP_create_cloud_minmax(cloud, plate)};
    std::vector<VO_Displayable*> stored;
    // The loop hands each measure over to the list, which leaves the array full of null pointers;
    // stored keeps the borrowed ones in the same order.
    for (auto& each : all) {
        ASSERT_TRUE(each);
        each->fontSize = 14, each->label = "a label";
        stored.push_back(DISP_add_to_list(std::move(each)));
    }
    VO_Universe* whole = storeAndRead();
    ASSERT_TRUE(whole);
    // A scene read into a universe of its own keeps its uuids, unlike one that is merged, so they
    // pair each measure with its copy.
    const auto found = [&](const VO_Displayable* measure) {
        for (const auto& each : whole->displayables->all)
            if (each->uuid == measure->uuid) return each.get();
        return static_cast<VO_Displayable*>(nullptr);
    };
    for (const VO_Displayable* each : stored) {
        const VO_Displayable* read = found(each);
        ASSERT_TRUE(read) << each->kindName();
        EXPECT_EQ(read->kind(), each->kind());
        EXPECT_EQ(read->label, "a label");
        EXPECT_EQ(read->fontSize, 14);
        // Both start as zeros, so a measure that has no position compares equal as long as its
        // copy has none either.
        double before[3] = {}, after[3] = {};
        EXPECT_EQ(read->position(after), each->position(before));
        EXPECT_TRUE(std::equal(before, before + 3, after)) << each->kindName();
    }
    // Compares one value of a measure with that of its copy. The last argument is a null pointer
    // that only names the class and is never followed. The casts are unchecked, so the class must
    // match the index.
    const auto same = [&]<class Measure>(const VO_Displayable* measure, auto value, Measure*) {
        EXPECT_EQ(value(static_cast<const Measure&>(*found(measure))),
                  value(static_cast<const Measure&>(*measure)))
            << measure->kindName();
    };
    same(
        stored[1],
        [](auto& m) {
            double angle = 0;
            // No angle is told as -1, so a failure on one side alone still shows as a difference.
            return m.angle(angle) ? angle : -1;
        },
        (DISP_Angle*)nullptr);
    same(
        stored[2], [](auto& m) { return m.text; }, (DISP_Annotation*)nullptr);
    same(
        stored[3], [](auto& m) { return std::pair(m.parameter(), m.showsDiameter()); },
        (DISP_Radius*)nullptr);
    same(
        stored[4], [](auto& m) { return std::pair(m.parameter(), m.distance()); }, (DISP_Deviation*)nullptr);
    for (const int i : {5, 6, 7})
        same(
            stored[i], [](auto& m) { return std::pair(m.found().least.distance, m.found().most.distance); },
            (DISP_MinMax*)nullptr);
    same(
        stored[8], [](auto& m) { return m.distance(); }, (DISP_LeastDistance*)nullptr);
    same(
        stored[9], [](auto& m) { return m.joint().gap; }, (DISP_CurveContinuity*)nullptr);
    same(
        stored[12], [](auto& m) { return std::pair(m.least(), m.most()); }, (DISP_CloudMinMax*)nullptr);
    VO_freeUniverse(&whole, false);
}

// On a unit sphere around the origin the line of draft angle a runs at the height sin a: 0 for 0
// degrees and 0.5 for 30. The curves are approximated, hence the tolerance.
TEST_F(StoredDisplayables, GoOnDrawingWhereTheDraftIs) {
    const double centre[] = {0, 0, 0};
    Dag_node* const ball = show(DAG_new_surface_node(zq_srf_sph(centre, 1), "ball"));
    auto* draft = static_cast<DISP_Draft*>(DISP_add_to_list(DISP_create_reading<DISP_Draft>({ball})));
    ASSERT_TRUE(MO_keep_draft_curves(draft, true));
    reopen();
    // The draft from before belongs to the scene that was stored, so the pointer is taken anew
    // from the one that was reopened.
    draft = static_cast<DISP_Draft*>(reopened->displayables->all.front().get());
    // Fetched once, ahead of the loop: each update must refill these same lines rather than leave
    // them to another object.
    const SurfaceLines* const lines = MO_draft_curves(draft);
    ASSERT_TRUE(lines);
    for (const double angle : {0., 30.}) {
        draft->setDraftAngle(angle);
        MSG_send_update();
        ASSERT_FALSE(lines->surfaces[0].curves.empty());
        const zq_cpl line = MO_cos_3d_polyline(lines->surfaces[0].curves[0]).front();
        EXPECT_NEAR(line.point(0)[2], std::sin(qxLinear::toRadians(angle)), 4e-3);
    }
}

// The same edge of two equal plates, one 0.125 above the other, gives a gap of 0.125, which a
// double holds exactly. No update is sent after the merge, so the results must be there once the
// retrieval is done.
TEST_F(StoredDisplayables, HaveLookedAtTheSurfacesWhenTheyCome) {
    const auto side = [](double height) {
        Dag_node* plate = show(DAG_new_surface_node(newPlate()));
        DAG_transform_set(plate, {.translation = {0, 0, height}});
        return MoContact(DagNodeInstance(plate), MO_CmdContact::AtU, 1);
    };
    DISP_add_to_list(DISP_create_continuity_check(side(0), side(0.125), {.curvatures = false}));
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, true));
    retrieve();
    const auto checks = DISP_all_continuity_checks();
    // The check that was stored comes first and the one that joined second; both look at plates of
    // their own.
    ASSERT_EQ(checks.size(), 2u);
    EXPECT_FALSE(checks[1]->settings.curvatures);
    ASSERT_EQ(checks[1]->results().size(), checks[0]->results().size());
    EXPECT_DOUBLE_EQ(MS_worst_of(checks[1]->results(), &MS_CheckResult::gap)->gap, 0.125);
}

/// Without layers everything goes to the current one.
TEST_F(StoredDisplayables, ComeToTheCurrentLayerWhereTheirsStayBehind) {
    DISP_set_layer(onLine(showLine(), 1), layer_table_create_layer(*scene->layers));
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, true));
    // Made after storing, so the file knows nothing of this layer and the point can only get there
    // by way of the creation layer.
    const int current = layer_table_create_layer(*scene->layers);
    layer_table_set_creation_layer(*scene->layers, current);
    hpf_retrieveOptions.layers = false;
    retrieve();
    // The options are shared by the whole program, so later tests need them as they were. This
    // line is reached even if the retrieval fails, as that ends only the helper.
    hpf_retrieveOptions.layers = true;
    EXPECT_EQ(scene->displayables->all.back()->layer, current);
}

}  // namespace
