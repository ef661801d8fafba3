// Copies in rows, along paths and across surfaces follow their originals.
#include "commands/construction/arrays.h"

#include <gmock/gmock.h>

#include <cmath>
#include <string>

#include "../scene/shapes.h"
#include "application/change.h"
#include "commands/commands.h"
#include "commands/deform/deform.h"
#include "commands/fillets/draft.h"
#include "commands/history.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/rebuild_curve.h"
#include "commands/surfaces/revolve.h"
#include "commands/trim/absent.h"
#include "display/entities/shown.h"
#include "display/entities/space_points.h"
#include "display/entities/vectors.h"
#include "events/events.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/meshes/meshes.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "meshes/polyset.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/copies/copies.h"
#include "scene/described/attribute_edits.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/layers.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "scene/symmetry/symmetry_view.h"
#include "shapes/same.h"
#include "universe/universe.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;
using testing::ElementsAre;

namespace {

// Builds arrays of copies on a grid, along paths and across surfaces, then changes what they are
// made from and checks that the copies follow. A test fills in a command object, hands it to
// install(), and keeps a reference to the installed object, whose list of copies changes as the
// command runs again. Sources, paths and settings are changed directly or within edit(), which
// makes an undo step, and an update message then lets the arrays catch up. Results are read as
// world places, control points or trimmed areas. Many tests also compare node pointers, since
// whatever is built on a copy depends on that node staying the same.
class Arrays : public WithCommands {
 protected:
    // Neither node is owned here. For a grouped sheet these are the sheet within the group and its
    // counterpart within the copied group, not the groups themselves.
    struct CopiedSheet {
        Dag_node *original, *copy;
    };
    /// Alone, or in a copied group.
    static CopiedSheet copiedSheet(bool isInGroup) {
        Dag_node* const original = sheet({0, 0, 0}, {9, 0, 0}, {0, 5, 0});
        Dag_node* const group = isInGroup ? show(DAG_new_node("group")) : nullptr;
        if (group) DAG_group_general(group, original, true, true);
        auto made = std::make_unique<GridArray>();
        // The original takes the first of the two places, so there is one copy, and it can be
        // fetched with at(0).
        made->sources = {group ? group : original}, made->count[0] = 2;
        const GridArray& array = install(std::move(made));
        return {original, group ? DAG_get_first_child(array.copies.at(0)) : array.copies.at(0).value};
    }
    static Dag_node* show(Dag_node* node, Dag_node* group = nullptr) {
        DAG_insert_below(group ? group : VO_getWorld(), node);
        return node;
    }
    static Dag_node* curve(int spans = 2) { return show(DAG_new_spline_node(newSpline(3, spans), "curve")); }
    // Sets the translation and leaves rotation and scale as they are. The place is absolute within
    // the parent: calling it twice with the same point moves nothing the second time. The update
    // at the end lets dependent commands run, so callers can look at the copies straight away.
    static void place(Dag_node* node, const Point& at) {
        DagTransform transform = DAG_transform_get(node);
        std::copy_n(at.data(), 3, transform.translation);
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    // Direct children in their order, without what lies deeper.
    static std::vector<Dag_node*> partsOf(const Dag_node* group) {
        std::vector<Dag_node*> parts;
        for (Dag_node* part = DAG_get_first_child(group); part; part = DAG_get_next(part))
            parts.push_back(part);
        return parts;
    }
    // The first control point in world space, with the transforms of the node and its groups
    // applied. Tests use it as the place of a copied curve, since their source curve begins at its
    // own origin.
    static Point startOf(const Dag_node* node) {
        const auto spline = MO_copy_world_spline(node);
        return Point(spline->cv(0));
    }
    // Taken through an instance, so the transforms of the groups above the node are included.
    static AffineMatrix placeOf(Dag_node* node) { return DagNodeInstance(node).worldMatrix(); }
};

/// It runs the other way, and so does the badge that is made of it.
TEST_F(Arrays, StayWhereTheOutlineOfTheirPathIsTurnedRound) {
    Dag_node *const outline = circle(2, 8), *const source = curve();
    Dag_node* const ground = sheet({-9, -9, 1}, {18, 0, 0}, {0, 18, 0});
    auto badge = std::make_unique<Deform>();
    badge->rig = DeformRig::Conform, badge->onto = {DagNodeInstance(ground)};
    badge->targets = {DagNodeInstance(outline)};
    auto made = std::make_unique<PathArray>();
    // The path is the result of the conforming command and not the outline itself, so a turn of
    // the outline reaches the array through two commands.
    made->path = {on(install(std::move(badge)).results().at(0))};
    made->sources = {source}, made->isByCount = true, made->count = 3;
    const PathArray& array = install(std::move(made));

    // The second copy is compared, as the start of a closed path is the same point whichever way
    // it runs.
    const Point second = placeOf(array.copies.at(1)).translation();
    for (int turns = 0; turns < 2; ++turns) {
        // The first pass turns the outline round and the second turns it back, so both directions
        // are checked against the same place.
        MO_reverse_curve(DAG_get_spline_surface(outline));
        // Raising the ground and lowering it again has the badge made anew from the turned
        // outline, and ends at the height where the place was noted.
        for (const double up : {3, 0}) place(ground, {0, 0, up});
        EXPECT_LT(distance(placeOf(array.copies[1]).translation(), second), 1e-6) << turns;
    }
}

/// Its node lies outside of the group that is moved.
TEST_F(Arrays, OfAResultGoAlongWithAllThatTheyAreMadeFrom) {
    Dag_node *const group = show(DAG_new_node("car")), *const path = curve(), *const section = circle(2, 8);
    for (Dag_node* node : {path, section}) DAG_group_general(group, node, true, true);
    auto turned = std::make_unique<Revolve>();
    turned->profiles = {on(section)}, turned->point[0] = 5, turned->to = 1;
    turned->direction[1] = 1, turned->direction[2] = 0;
    auto made = std::make_unique<PathArray>();
    made->sources = {install(std::move(turned)).surfaces()[0]}, made->path = {on(path)};
    const PathArray& array = install(std::move(made));
    // The corner is looked up afresh with each call, in world space, from whatever surface the
    // first copy has by then.
    const auto corner = [&] { return Point(at(*MO_copy_world_surface(array.copies.at(0)), 0, 0).data()); };
    const Point before = corner();
    place(group, {100, 20, 3});
    // The source's inputs and the path both move by the shift, yet the copy has to move by it
    // once: neither twice nor not at all.
    EXPECT_LT(distance(corner(), before + Vector(100, 20, 3)), 1e-6);
}

/// It turns about the pivot of the curve that it was made from.
TEST_F(Arrays, OfARebuiltCurveGoAlongWithThatAndItsPivot) {
    Dag_node *const group = show(DAG_new_node("car")), *const path = curve(), *const section = circle(2, 8);
    for (Dag_node* node : {path, section}) DAG_group_general(group, node, true, true);
    auto rebuilt = std::make_unique<RebuildCurve>();
    rebuilt->curve = on(section);
    auto made = std::make_unique<PathArray>();
    // The source is the rebuilt curve, whose node is not put into the group here, while the curve
    // that it is made from lies within it.
    made->sources = {install(std::move(rebuilt)).result.value}, made->path = {on(path)};
    const PathArray& array = install(std::move(made));
    const auto start = [&] { return nurbs::pointAt(*MO_copy_world_spline(array.copies.at(0)), 0); };
    const Point before = start();
    place(group, {100, 20, 3});
    // As the path moves along too, the copy keeps its place relative to the group, and the start
    // differs by exactly the shift.
    EXPECT_LT(distance(start(), before + Vector(100, 20, 3)), 1e-6);
}

/// The same with a ring, which turns its copies about a centre beside that node: also those of what is made of the result in its turn.
TEST_F(Arrays, RingsOfAResultGoAlongWithTheGroupOfItsInputs) {
    Dag_node *const group = show(DAG_new_node("car")), *const section = circle(2, 8);
    auto turned = std::make_unique<Revolve>();
    turned->profiles = {on(section)}, turned->point[0] = 5, turned->to = 1;
    turned->direction[1] = 1, turned->direction[2] = 0;
    Dag_node* const result = install(std::move(turned)).surfaces()[0];
    auto inner = std::make_unique<Offset>();
    inner->surfaces.emplace_back(result);
    auto made = std::make_unique<GridArray>();
    // The second source is an offset of the first, so moving the section reaches the array by two
    // ways: directly through the result, and once more through what is made of it.
    made->sources = {result, install(std::move(inner)).results()[0]};
    made->type = GridPlaces::Polar, made->turnsCopies = true, made->isAtCentre = false;
    // Four places a quarter turn apart close the ring, and the originals stand on the first.
    made->count[1] = 4, made->spacing[1] = 90;
    const GridArray& array = install(std::move(made));
    const auto corner = [&](int source) {
        // Copies are listed place by place, with the sources in order within a place. With two
        // sources, 2 and 3 are therefore their copies at the second copied place.
        return Point(at(*MO_copy_world_surface(array.copies.at(2 + source)), 0, 0).data());
    };
    const Point before[] = {corner(0), corner(1)};
    AffineMatrix shift, turn;
    shift.translate(100, 20, 3);
    turn.rotate(qxLinear::Normal(1, 2, 3), 2), turn.translate(5, 6, 7);
    const auto moveGroup = [&](const AffineMatrix& to) {
        MO_set_transform_from_affine(to, group);
        MSG_send_dag_modified(group);
        MSG_send_update();
    };
    // The group is turned while the section still lies outside of it, so nothing of the array
    // moves yet.
    moveGroup(turn);
    // With false in the third place the section keeps its own transform and not its place in the
    // world. It jumps by the turn of the group, which is what the next check expects of both
    // copies.
    DAG_group_general(group, section, false, true);  // it comes to where the group is
    MSG_send_update();
    for (const int source : {0, 1})
        EXPECT_LT(distance(corner(source), before[source] * turn), 1e-6) << source;
    // Each matrix replaces the one before instead of adding to it, so the expected corners are
    // always worked out from those at the start. The last one, the identity, has to bring them
    // back there.
    for (const AffineMatrix& to : {shift, turn, AffineMatrix()}) {
        moveGroup(to);
        for (const int source : {0, 1})
            EXPECT_LT(distance(corner(source), before[source] * to), 1e-6) << source;
    }
}

/// Else what is built on a copy would lose its history with the first move.
TEST_F(Arrays, OfReflectedGroupsKeepTheirCopies) {
    LY_set_symmetric_of(LY_create(true), true);
    Dag_node *const vent = show(DAG_new_node("vent")), *const outline = circle(2, 8);
    DAG_group_general(vent, outline, true, true);
    auto made = std::make_unique<GridArray>();
    made->sources = {vent}, made->count[0] = 3;
    const GridArray& array = install(std::move(made));
    // The child is fetched anew at each use, so comparing it with the one found first shows
    // whether the node was kept or replaced.
    const auto copiedOutline = [&] { return MO_symm_first_child(array.copies.at(1)); };
    Dag_node* const before = copiedOutline();
    const Point start = startOf(before);
    place(vent, {1, 0, 0});
    ASSERT_EQ(copiedOutline(), before);
    EXPECT_LT(distance(startOf(before), start + Vector(1, 0, 0)), 1e-9);
    // Here the shape changes and not the place. The copied child must take over the new curve in
    // the node that it already has.
    DAG_replace_zq_spline(outline, newSpline());
    MSG_send_update();
    ASSERT_EQ(copiedOutline(), before);
    EXPECT_TRUE(MO_is_same_shape(*DAG_get_zq_spline(before), *DAG_get_zq_spline(outline)));
}

TEST_F(Arrays, FollowTheirOriginalAndItsPlace) {
    Dag_node* const source = curve();
    auto made = std::make_unique<GridArray>();
    made->sources = {source};
    made->count[0] = 3, made->count[1] = 2;
    GridArray& array = install(std::move(made));
    // Three by two makes six places, of which the original fills one.
    ASSERT_EQ(array.copies.size(), 5u);
    // The places along the first axis come first in the list, with the original left out: copy 0
    // is one step of 20 away and copy 1 is two steps, at 40.
    EXPECT_EQ(startOf(array.copies[1]), Point(40, 0, 0));
    EXPECT_EQ(DAG_get_parent(array.copies[1]), array.group.value);

    Dag_node* const third = array.copies[2];
    edit([&] {
        DAG_replace_zq_spline(source, newSpline(3, 5, 1));
        MSG_send_update();
    });
    // The node is the same although its curve is another, so references to the copy outlive the
    // edit.
    EXPECT_EQ(array.copies[2].value, third);
    EXPECT_TRUE(MO_is_same_shape(*DAG_get_zq_spline(third), *DAG_get_zq_spline(source)));
    undo();
    // Undo gives the old two spans back to that same node.
    EXPECT_EQ(DAG_get_zq_spline(third)->spans, 2);

    place(source, {0, 0, 7});
    EXPECT_EQ(startOf(array.copies[1]), Point(40, 0, 7));
    edit([&] {
        // With a spacing of 5 the second copy stands at 2 * 5 = 10, and keeps the height of 7 that
        // the source was given before.
        change<GridArray, GridPlaces>(&array, &GridPlaces::spacing, 5);
        MSG_send_update();
    });
    EXPECT_EQ(startOf(array.copies[1]), Point(10, 0, 7));
    // The counts for the polar case are one ring and six places round it. With the original in the
    // middle that single ring offers no other place, so six still gives no copies.
    const int32_t one[] = {1, 1}, oneRing[] = {1, 6};
    edit([&] {
        change<GridArray, GridPlaces>(&array, &GridPlaces::type, GridPlaces::Polar);
        change<GridArray, GridPlaces>(&array, &GridPlaces::count, oneRing);
        MSG_send_update();
    });
    EXPECT_TRUE(array.copies.empty()) << "the original alone is in the middle";
    undo();
    EXPECT_EQ(array.copies.size(), 5u);
    // One by one leaves just the original. The array then has no group either, rather than an
    // empty one that stays in the scene.
    change<GridArray, GridPlaces>(&array, &GridPlaces::count, one);
    MSG_send_update();
    EXPECT_TRUE(array.copies.empty());
    EXPECT_FALSE(array.group.value);
}

/// As the spokes of a wheel do when the whole car turns.
TEST_F(Arrays, TurnWithTheGroupOfTheirSources) {
    Dag_node *const car = show(DAG_new_node("car")), *const spoke = curve();
    DAG_group_general(car, spoke, true, true);
    auto made = std::make_unique<GridArray>();
    made->sources = {spoke};
    made->type = GridPlaces::Polar, made->axes = GridPlaces::XZ, made->turnsCopies = true,
    made->isAtCentre = false;
    made->count[0] = 1, made->count[1] = 4, made->spacing[1] = 90;
    GridArray& array = install(std::move(made));
    // The group of the copies goes into the car as well. They now get the turn of the car from
    // their parent, and the array must not add it a second time when it runs again.
    DAG_group_general(car, array.group, true, true);
    ASSERT_EQ(array.copies.size(), 3u);
    // The world place times the inverse of the car's gives the place relative to the car, which
    // has to stay the same however the car is moved.
    const auto inCar = [&](Dag_node* copy) { return placeOf(copy) * *placeOf(car).inverse(); };
    const std::vector<AffineMatrix> before{inCar(array.copies[0]), inCar(array.copies[1]),
                                           inCar(array.copies[2])};
    // The second pass overwrites the values of the first, so the scale is 2 both times and not 4.
    // The tilt about the first axis is a ninth of the angle, 20 degrees for 180, so the turn is
    // about no single axis.
    for (const double degrees : {50, 180}) {
        DagTransform turned = DAG_transform_get(car);
        turned.rotation[2] = degrees, turned.rotation[0] = degrees / 9, turned.translation[1] = 3;
        for (double& scale : turned.scale) scale = 2;
        DAG_transform_set(car, turned);
        MSG_send_dag_modified(car);
        MSG_send_update();
        for (size_t i = 0; i < before.size(); ++i)
            EXPECT_TRUE(equivalent(inCar(array.copies[i]), before[i], 1e-9)) << i << " at " << degrees;
    }
}

TEST_F(Arrays, HoldWholeBranches) {
    Dag_node* const group = show(DAG_new_node("group"));
    Dag_node* const inner = show(DAG_new_spline_node(newSpline(), "inner"), group);
    Dag_node* const plate = show(DAG_new_surface_node(newSurface(2), "plate"), group);
    place(group, {0, 0, 3});
    auto made = std::make_unique<GridArray>();
    made->sources = {group, curve()};
    made->count[0] = 3;
    GridArray& array = install(std::move(made));
    // Two sources at two further places make four copies, in the order group, curve, group, curve.
    // Number 2 is thus the group at the second step.
    ASSERT_EQ(array.copies.size(), 4u);
    Dag_node* const copied = DAG_get_first_child(array.copies[2]);
    place(inner, {1, 0, 0});
    // Two steps of 20 and the child's own 1 add up to 41, and the height of 3 comes from the
    // group.
    EXPECT_EQ(startOf(copied), Point(41, 0, 3));
    DAG_replace_zq_surface(plate, newSurface(4, 2));
    MSG_send_update();
    // The plate comes after the curve in the copied group as it does in the original, so the next
    // sibling is its copy.
    EXPECT_EQ(DAG_get_zq_surface(DAG_get_next(copied))->u.spans, 4);

    auto bad = std::make_unique<GridArray>();
    bad->sources = {array.copies[0].value};
    // The source lies in the very group that this array claims as its own. It would copy what it
    // makes itself, and validate() has to refuse that with a status other than zero.
    bad->group = array.group;
    EXPECT_NE(bad->validate(), 0) << "a copy of its own";
}

TEST_F(Arrays, KeepTheCopiesOfTheSourcesThatStay) {
    Dag_node *const first = curve(), *const second = curve();
    auto made = std::make_unique<GridArray>();
    made->sources = {first, second};
    made->count[0] = 3;
    GridArray& array = install(std::move(made));
    ASSERT_EQ(array.copies.size(), 4u);
    // The list alternates between the sources: first, second, first, second. Those of the second
    // source are numbers 1 and 3.
    Dag_node* const ofSecond[] = {array.copies[1], array.copies[3]};
    const auto take = [&](std::vector<Input<Dag_node*>> sources) {
        edit([&] {
            // Sources are exchanged through the command and within an undo step, so undo can give
            // the old list back.
            MO_cmd_edit(array.command(), [&](BaseCommand& object) {
                static_cast<GridArray&>(object).sources = sources;
                return true;
            });
            MSG_send_update();
        });
    };
    take({second});
    ASSERT_EQ(array.copies.size(), 2u);
    // The kept copies move up in the list from 1 and 3 to 0 and 1, yet are the same nodes.
    for (const int i : {0, 1}) EXPECT_EQ(array.copies[i].value, ofSecond[i]);
    take({});
    EXPECT_TRUE(array.copies.empty());
    EXPECT_FALSE(array.group.value);
    // Two undos for two edits: the first brings the second source back, the next one the first
    // source too.
    undo();
    undo();
    EXPECT_EQ(array.copies.size(), 4u);
}

TEST_F(Arrays, RunAlongPaths) {
    const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1}, x[] = {1, 0, 0}, from[] = {0, 0, 0},
                 to[] = {30, 0, 0};
    Dag_node* const ring =
        show(DAG_new_spline_node(zq_bs_carc_ang(centre, normal, 5, x, 0, 2 * M_PI), "ring"));
    Dag_node* const line = show(DAG_new_spline_node(zq_bs_line_2pt(from, to), "line"));
    auto made = std::make_unique<PathArray>();
    made->sources = {curve()};
    // Control points are shown on the source to see that this is not passed on to its copies.
    DAG_set_disp_draw_cvs(made->sources[0], true);
    made->path = {MoContact(DagNodeInstance(ring)), MoContact(DagNodeInstance(line))};
    made->isByCount = true;
    made->PathStretch::count = 4;
    PathArray& array = install(std::move(made));
    ASSERT_EQ(array.copies.size(), 8u) << "two paths";
    EXPECT_FALSE(DAG_get_disp_draw_cvs(array.copies[0]));
    for (const int i : {0, 1, 2, 3}) {
        const AffineMatrix at = placeOf(array.copies[i]);
        // The ring lies about the origin with a radius of 5, so the distance from the origin tells
        // whether a copy stands on it.
        EXPECT_NEAR(Vector(at.translation()).length(), 5, 1e-9);
        // The axis has length one and the position length 5, so their product reaches 5 just when
        // both point the same way.
        EXPECT_NEAR(dot(at.axis(2), Vector(at.translation())), 5, 1e-6) << "z leads outwards";
    }
    // Copies 4 to 7 belong to the line, and the last of them stands at its end, at x = 30.
    EXPECT_NEAR(startOf(array.copies[7])[0], 30, 1e-9);
    place(line, {0, 4, 0});
    EXPECT_NEAR(startOf(array.copies[7])[1], 4, 1e-9);
}

/// Copies have what their original has by now: its curves, and what these have cut off.
TEST_F(Arrays, FollowTrimsAndCurvesOnSurfaces) {
    Dag_node* const plate = sheet({0, 0, 0}, {10, 0, 0}, {0, 10, 0});
    // The same steps for a plate that is copied itself and for one within a copied group, where
    // the trims have to reach a child of the copy.
    for (const bool isGrouped : {false, true}) {
        Dag_node* source = plate;
        if (isGrouped) {
            source = show(DAG_new_node("group"));
            DAG_insert_below(source, sheet({0, 0, 0}, {10, 0, 0}, {0, 10, 0}));
        }
        Dag_node* const surface = isGrouped ? DAG_get_first_child(source) : source;
        auto made = std::make_unique<GridArray>();
        made->sources = {source}, made->count[0] = 2;
        GridArray& array = install(std::move(made));
        const auto copied = [&] {
            return isGrouped ? DAG_get_first_child(array.copies[0]) : array.copies[0].value;
        };
        // Zero stands for a surface without a trimmed region, not for one with nothing left.
        const auto areaOf = [](const Dag_node* node) {
            const zq_face* face = DAG_get_first_trim_region(node);
            return face ? zq_mp_area_fac(face, 1e-6) : 0;
        };
        // Parameters run from 0 to 1 here. The line passes both borders by 0.1, so it cuts right
        // through instead of ending at an edge.
        const double across[][3] = {{0.3, -0.1, 0}, {0.3, 1.1, 0}};
        MO_Curve_on_Surface* curve = nullptr;
        edit([&] {
            curve = DAG_create_curve_on_surface(surface, zq_bs_line_2pt(across[0], across[1]));
            MSG_send_update();
        });
        EXPECT_TRUE(DAG_get_curves_on_surface(copied())) << isGrouped;
        // This lies on the smaller side of the line at 0.3. Discarding that side leaves 0.7 of 10
        // by 10, hence 70.
        const std::pair picked(0.1, 0.5);
        edit([&] {
            ASSERT_TRUE(mo_trim_node_with_picks(surface, TrimSide::Discard, {&picked, 1}));
            MSG_send_update();
        });
        EXPECT_NEAR(areaOf(copied()), 70, 1e-6) << isGrouped;
        edit([&] {
            mo_untrim_node(surface);
            MSG_send_update();
        });
        EXPECT_FALSE(DAG_get_first_trim_region(copied())) << isGrouped;
    }
}

/// What users have drawn on a copy and cut off it stays, and follows, whatever its original has by then.
TEST_F(Arrays, KeepWhatIsCutOffTheirCopies) {
    Dag_node* const plate = sheet({0, 0, 0}, {10, 0, 0}, {0, 10, 0});
    auto made = std::make_unique<GridArray>();
    made->sources = {plate}, made->count[0] = 2;
    Dag_node* const copied = install(std::move(made)).copies[0];
    const auto areaOf = [](const Dag_node* node) {
        const zq_face* face = DAG_get_first_trim_region(node);
        return face ? zq_mp_area_fac(face, 1e-6) : 0;
    };
    // Cuts along a line of constant v where isAcross is set, and of constant u otherwise, then
    // throws away the side on which (u, v) lies. Curve and trim share one undo step, so a single
    // undo takes back both.
    const auto cutHalf = [&](Dag_node* node, double at, double u, double v, bool isAcross) {
        const double from[] = {isAcross ? -0.1 : at, isAcross ? at : -0.1, 0},
                     to[] = {isAcross ? 1.1 : at, isAcross ? at : 1.1, 0};
        const std::pair picked(u, v);
        edit([&] {
            DAG_create_curve_on_surface(node, zq_bs_line_2pt(from, to));
            EXPECT_TRUE(mo_trim_node_with_picks(node, TrimSide::Discard, {&picked, 1}));
            MSG_send_update();
        });
    };
    cutHalf(copied, 0.3, 0.1, 0.5, false);
    EXPECT_NEAR(areaOf(copied), 70, 1e-6);
    edit([&] { lift(plate, 5); });
    EXPECT_NEAR(areaOf(copied), 70, 1e-6) << "moved";
    // The original loses its lower half. The copy combines that with its own cut at 0.3: 0.7 * 0.5
    // of 100 is 35.
    cutHalf(plate, 0.5, 0.5, 0.1, true);
    EXPECT_NEAR(areaOf(copied), 35, 1e-6) << "the original is trimmed";
    undo();
    EXPECT_NEAR(areaOf(copied), 70, 1e-6);
    edit([&] {
        // The cut on the copy was drawn for a range of 0 to 1, and the original now runs from 3 to
        // 8 in one direction. The area stays 70 if the cut is carried over to the new range in
        // proportion.
        MO_reparam_surface_node(plate, true, 3, 8);
        MSG_send_update();
    });
    EXPECT_NEAR(areaOf(copied), 70, 1e-6) << "on other parameters";

    Dag_node* const drawnOn = sheet({0, 0, 0}, {10, 0, 0}, {0, 10, 0});
    const double from[] = {-0.1, 0.8, 0}, to[] = {1.1, 0.8, 0};
    DAG_create_curve_on_surface(drawnOn, zq_bs_line_2pt(from, to));
    made = std::make_unique<GridArray>();
    made->sources = {drawnOn}, made->count[0] = 2;
    Dag_node* const other = install(std::move(made)).copies[0];
    cutHalf(other, 0.3, 0.1, 0.5, false);  // along its original's curve as well
    edit([&] { lift(drawnOn, 5); });
    // The curve at 0.8 and the user's line at 0.3 together bound the part that was picked: 0.3 *
    // 0.8 of 100 is 24, which leaves 76.
    EXPECT_NEAR(areaOf(other), 76, 1e-6);
    EXPECT_EQ(DAG_count_curves_on_surface(DAG_get_curve_on_surface_n(other, 2)), 2);
    // There are two curves, one that came from the original and one drawn on the copy. Following
    // the original must not bring in either of them again.
    EXPECT_FALSE(DAG_get_curve_on_surface_n(other, 3));
}

/// It was cut in two steps when they were made: both are its own, also where somebody has cut the copy since.
TEST_F(Arrays, FollowAllTrimsOfTheirOriginalBesideTheirOwn) {
    Dag_node* const plate = sheet({0, 0, 0}, {10, 0, 0}, {0, 10, 0});
    // Trims off the side beyond u, up to 1 for the upper and down to 0 for the lower. The curve is
    // handed back so that the test can move it later, and the trim with it.
    const auto cutAt = [](Dag_node* node, double u, bool isUpper) {
        const double from[] = {u, -0.1, 0}, to[] = {u, 1.1, 0};
        const std::pair picked(isUpper ? 0.99 : 0.01, 0.5);
        MO_Curve_on_Surface* const curve = DAG_create_curve_on_surface(node, zq_bs_line_2pt(from, to));
        EXPECT_TRUE(mo_trim_node_with_picks(node, TrimSide::Discard, {&picked, 1}));
        MSG_send_update();
        return curve;
    };
    MO_Curve_on_Surface *const low = cutAt(plate, 0.2, false), *const high = cutAt(plate, 0.6, true);
    auto made = std::make_unique<GridArray>();
    made->sources = {plate}, made->count[0] = 2;
    Dag_node* const copy = install(std::move(made)).copies[0];
    const double from[] = {-0.1, 0.5, 0}, to[] = {1.1, 0.5, 0};
    // The pick has to lie on what is left after the first two cuts: 0.4 is between 0.2 and 0.6,
    // and 0.1 is below the user's line at 0.5.
    const std::pair picked(0.4, 0.1);
    DAG_create_curve_on_surface(copy, zq_bs_line_2pt(from, to));
    ASSERT_TRUE(mo_trim_node_with_picks(copy, TrimSide::Discard, {&picked, 1}));
    // The user's cut leaves half of the height, so the area is 10 * 5 times the width that is
    // left: between 0.2 and 0.6 that makes 20.
    const auto expectBetween = [&](double lower, double upper) {
        EXPECT_NEAR(zq_mp_area_fac(DAG_get_first_trim_region(copy), 1e-6), 50 * (upper - lower), 1e-6);
    };
    expectBetween(0.2, 0.6);
    const auto move = [](MO_Curve_on_Surface* curve, double u) {
        const double start[] = {u, -0.1, 0}, end[] = {u, 1.1, 0};
        edit([&] {
            DAG_replace_curve_on_surface(curve, zq_bs_line_2pt(start, end));
            MSG_send_update();
        });
    };
    // The edges are moved one at a time, outwards and inwards. Should the copy keep an older edge
    // of the original, the widening steps would show it.
    move(high, 0.9), expectBetween(0.2, 0.9);
    move(low, 0.1), expectBetween(0.1, 0.9);
    move(high, 0.5), expectBetween(0.1, 0.5);
    // The last move alone is undone, so the upper edge goes back to 0.9 while the lower stays at
    // 0.1.
    undo(), expectBetween(0.1, 0.9);
}

TEST_F(Arrays, KeepTheirCopiesOfShells) {
    const ZqOwned<zq_surface> first(newSurface(2)), other(newSurface(5));
    Dag_node* const shell = show(DAG_new_shell_node(zq_sh_srf(first.get()), "shell"));
    auto made = std::make_unique<GridArray>();
    made->sources = {shell}, made->count[0] = 2;
    GridArray& array = install(std::move(made));
    Dag_node* const copy = array.copies[0];
    place(shell, {0, 0, 3});
    // A move alone must not have the copy made anew.
    EXPECT_EQ(array.copies[0].value, copy);
    edit([&] {
        DAG_replace_zq_shell(shell, zq_sh_srf(other.get()));
        MSG_send_update();
    });
    EXPECT_EQ(array.copies[0].value, copy);
    EXPECT_EQ(DAG_get_shell_first_face(copy)->surface->u.spans, 5);
}

TEST_F(Arrays, FollowPolygonsThatBecomeAMesh) {
    // The source starts without any polygons, so its copy is first made as a polygon node too.
    Dag_node* const source = show(DAG_new_polyset(new PS_Polyset, "polygons"));
    auto made = std::make_unique<GridArray>();
    made->sources = {source}, made->count[0] = 2;
    GridArray& array = install(std::move(made));
    edit([&] {
        const float triangle[] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
        const int order[] = {0, 1, 2};
        DAG_replace_mesh(source, MO_meshCreateFromArrays(3, triangle, 1, order));
        // The message says that the geometry changed and not just the place, so the array looks at
        // the source's shape again.
        MSG_send_dag_modified_geometry(source);
        MSG_send_update();
    });
    ASSERT_EQ(array.copies.size(), 1u);
    // The array still has one copy, but now of the other kind: it carries a mesh as its source
    // does.
    EXPECT_TRUE(DAG_get_mesh(array.copies[0]));
}

/// Two lines of one surface, of which the first is taken out.
TEST_F(Arrays, KeepTheCopiesOfTheLineThatStays) {
    Dag_node* const ground = sheet({0, 0, 0}, {30, 0, 0}, {0, 30, 0});
    // Both lines lie on the same surface node, so the node does not tell them apart. The parameter
    // of 0.25 or 0.75 has to count as well when copies are matched to paths.
    const MoContact lines[] = {MoContact(DagNodeInstance(ground), MO_CmdContact::AtU, 0.25),
                               MoContact(DagNodeInstance(ground), MO_CmdContact::AtU, 0.75)};
    auto made = std::make_unique<PathArray>();
    made->sources = {curve()};
    made->path = {lines[0], lines[1]};
    made->isByCount = true, made->PathStretch::count = 3;
    PathArray& array = install(std::move(made));
    ASSERT_EQ(array.copies.size(), 6u);
    // A copy of the list is kept, because the array changes its own when it runs again.
    const std::vector<ArrayCopy> before = array.copies;
    edit([&] {
        MO_cmd_edit(array.command(), [&](BaseCommand& object) {
            static_cast<PathArray&>(object).path = {lines[1]};
            return true;
        });
        MSG_send_update();
    });
    ASSERT_EQ(array.copies.size(), 3u);
    // Copies 3 to 5 stood on the second line. They take the numbers 0 to 2 now, and must be the
    // very same ones.
    for (const int i : {0, 1, 2}) EXPECT_EQ(array.copies[i], before[i + 3]);
    undo();
    EXPECT_EQ(array.copies, before);
}

TEST_F(Arrays, HaveAGroupForEachPath) {
    Dag_node *const first = line({{{0, 0, 0}}, {{30, 0, 0}}}), *const second =
                                                                   line({{{0, 9, 0}}, {{30, 9, 0}}});
    auto made = std::make_unique<PathArray>();
    made->sources = {curve()};
    made->path = {on(first), on(second)};
    made->isByCount = true, made->PathStretch::count = 3;
    PathArray& array = install(std::move(made));
    // With three copies to a path, numbers 0 to 2 stand on the first line and 3 to 5 on the
    // second.
    const auto groupOf = [&](int copy) { return DAG_get_parent(array.copies[copy]); };
    Dag_node *const own = groupOf(0), *const others = groupOf(5);
    EXPECT_NE(own, others);
    for (const int copy : {1, 2}) EXPECT_EQ(groupOf(copy), own);
    const auto take = [&](std::vector<Input<MoContact>> path) {
        edit([&] {
            MO_cmd_edit(array.command(), [&](BaseCommand& object) {
                static_cast<PathArray&>(object).path = path;
                return true;
            });
            MSG_send_update();
        });
    };
    take({on(second)});
    // The group goes with its path and not with the position in the list: once the second line is
    // alone, its copies come first and are still in their old group.
    EXPECT_EQ(groupOf(0), others);
    EXPECT_TRUE(DAG_is_deleted(own));
    undo();
    EXPECT_FALSE(DAG_is_deleted(own));
    // Both paths again, in the other order. The groups change places in the list accordingly, and
    // neither is made anew for the other's path.
    take({on(second), on(first)});
    EXPECT_EQ(groupOf(0), others);
    EXPECT_EQ(groupOf(5), own);
}

TEST_F(Arrays, CopyConstructionEntities) {
    const double from[] = {0, 0, 0}, to[] = {0, 30, 0};
    Dag_node* const line = show(DAG_new_spline_node(zq_bs_line_2pt(from, to), "line"));
    VO_Displayable* const start = DISP_add_to_list(DISP_create_point({5, 5, 5}));
    // The vector starts at the point, so the two originals depend on each other as well as being
    // copied side by side.
    VO_Displayable* const vector = DISP_add_to_list(DISP_create_vector_from_direction(start, {2, 0, 0}));
    auto made = std::make_unique<PathArray>();
    made->path = {MoContact(DagNodeInstance(line))};
    made->entities = {start, vector};
    made->isByCount = true;
    made->PathStretch::count = 4;
    made->turn = CopyTurn::None;
    PathArray* array = nullptr;
    // Installed within an undo step, so that the whole array can be undone further down.
    edit([&] { array = &install(std::move(made)); });
    // Heights along the path, in the order of the list. Copies that are not there at the moment,
    // or have no position, are left out.
    const auto shownAt = [&] {
        std::vector<double> places;
        for (const VO_Displayable* copy : array->entityCopies)
            if (Point at; DISP_is_there(copy) && copy->position(at.data())) places.push_back(at[1]);
        return places;
    };
    // Each place has a copy of the point and one of the vector, hence the pairs. The originals
    // stand at y = 5, yet the first copies are at 0: they go onto the path itself.
    EXPECT_THAT(shownAt(), ElementsAre(0, 0, 10, 10, 20, 20, 30, 30));
    Vector direction;
    ASSERT_TRUE(array->entityCopies[1]->direction(direction));
    // The original was given (2, 0, 0). What comes back is the direction at length one, unturned
    // because of CopyTurn::None.
    EXPECT_EQ(direction, Vector(1, 0, 0));

    edit([&] {
        change<PathArray, PathStretch>(array, &PathStretch::count, 2);
        MSG_send_update();
    });
    EXPECT_THAT(shownAt(), ElementsAre(0, 0, 30, 30));
    undo();
    EXPECT_THAT(shownAt(), ElementsAre(0, 0, 10, 10, 20, 20, 30, 30));
    undo();
    // With the array undone, nothing shown is left behind the last original in the list.
    EXPECT_EQ(DISP_next_shown(vector), nullptr);
    redo();
    EXPECT_THAT(shownAt(), ElementsAre(0, 0, 10, 10, 20, 20, 30, 30));

    // Copies are of the kinds that their originals have now.
    const auto kinds = [&] {
        std::vector<int> found;
        for (const VO_Displayable* copy : array->entityCopies)
            if (DISP_is_there(copy)) found.push_back(copy->kind());
        return found;
    };
    // Exchanges the list of originals within one undo step. The command is marked as modified
    // explicitly before the update that runs it.
    const auto copyThese = [&](const std::vector<VO_Displayable*>& originals) {
        edit([&] {
            MO_cmd_edit(array->command(), [&](BaseCommand& object) {
                static_cast<PathArray&>(object).entities.assign(originals.begin(), originals.end());
                return true;
            });
            MO_cmd_modified(array->command());
            MSG_send_update();
        });
    };
    copyThese({vector});
    // Where points and vectors took turns there are now four vectors, so a copy of a point must
    // not be reused for one.
    EXPECT_THAT(kinds(), ElementsAre(DISP_VECTOR, DISP_VECTOR, DISP_VECTOR, DISP_VECTOR));
    undo();
    EXPECT_THAT(kinds(), ElementsAre(DISP_POINT, DISP_VECTOR, DISP_POINT, DISP_VECTOR, DISP_POINT,
                                     DISP_VECTOR, DISP_POINT, DISP_VECTOR));
    // A second object with the same copies, never installed: naming one of them as its original
    // would make the array copy itself, which validate() refuses.
    PathArray ofItself(*array);
    ofItself.entities.emplace_back(array->entityCopies[1].value);
    EXPECT_NE(ofItself.validate(), 0);
}

TEST_F(Arrays, StandUprightOnSurfaces) {
    const double centre[] = {0, 0, 0};
    Dag_node* const ball = show(DAG_new_surface_node(zq_srf_sph(centre, 10), "ball"));
    // The lower bounds come first in d and the upper ones after them, so 0 and 2 belong to u, 1
    // and 3 to v.
    double d[4];
    zq_domain(DAG_get_zq_surface(ball), d);
    for (const auto direction : {SurfacePlaces::AlongU, SurfacePlaces::AlongV, SurfacePlaces::AcrossPath}) {
        // The path is a line through the middle of the domain, of constant v for rows along v and
        // of constant u for the others.
        const auto along = direction == SurfacePlaces::AlongV ? MO_CmdContact::AtV : MO_CmdContact::AtU;
        const double middle = along == MO_CmdContact::AtU ? (d[0] + d[2]) / 2 : (d[1] + d[3]) / 2;
        auto made = std::make_unique<SurfaceArray>();
        made->sources = {curve()};
        made->path = {MoContact(DagNodeInstance(ball), along, middle)};
        made->rows.from = 0.3, made->rows.to = 0.7;
        made->across.count = 4;
        made->across.direction = direction;
        made->across.extent[0] = made->across.extent[1] = 0.8;
        SurfaceArray& array = install(std::move(made));
        // Three rows along the path. Across it, four places to each side share the one on the
        // path, which makes 2 * 4 - 1 = 7.
        EXPECT_EQ(array.copies.size(), 3u * 7u) << direction;
        for (Dag_node* copy : array.copies) {
            const AffineMatrix at = placeOf(copy);
            EXPECT_NEAR(Vector(at.translation()).length(), 10, 1e-6);
            // On a ball about the origin the position is also the direction of the normal. The
            // sign is left open, as z may point inwards or outwards.
            EXPECT_GT(std::abs(dot(at.axis(2), Vector(at.translation()))), 10 * (1 - 1e-6)) << direction;
        }
    }
}

TEST_F(Arrays, FillRowsBySpacing) {
    const double corners[][3] = {{0, 0, 0}, {20, 0, 0}, {0, 100, 0}};
    Dag_node* const sheet =
        show(DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2]), "sheet"));
    const struct {
        SurfacePlaces::Across across;
        bool isFitted;
        std::vector<double> expected;
    } cases[] = {{SurfacePlaces::BySpacing, false, {0, 30, 60, 90}},
                 {SurfacePlaces::BySpacing, true, {0, 100 / 3., 200 / 3., 100}},
                 {SurfacePlaces::BySpacingAtMost, false, {0, 30, 60}},
                 {SurfacePlaces::BySpacingAtMost, true, {0, 100 / 3., 200 / 3.}}};
    for (const auto& [across, isFitted, expected] : cases) {
        auto made = std::make_unique<SurfaceArray>();
        made->sources = {curve()};
        made->path = {MoContact(DagNodeInstance(sheet), MO_CmdContact::AtV, 0)};
        // One row, so the heights found are just the places across the path.
        made->rows.count = 1;
        made->across.across = across, made->across.isFitted = isFitted;
        made->across.count = 2, made->across.spacing = 30;
        made->across.direction = SurfacePlaces::AlongV, made->across.extent[0] = 1;
        std::vector<double> found;
        for (const Dag_node* copy : install(std::move(made)).copies) found.push_back(startOf(copy)[1]);
        EXPECT_THAT(found, testing::Pointwise(testing::DoubleNear(1e-6), expected));
    }
}

TEST_F(Arrays, EndTheirRowsWhereTheSurfaceIsTrimmed) {
    Dag_node* const plate = sheet({0, 0, 0}, {20, 0, 0}, {0, 100, 0});
    const double across[][3] = {{-0.1, 0.2, 0}, {1.1, 0.2, 0}};
    edit([&] {
        DAG_create_curve_on_surface(plate, zq_bs_line_2pt(across[0], across[1]));
        // The cut runs at 0.2 of a length of 100, and the part above it is discarded, so the plate
        // goes from 0 to 20 in y.
        const std::pair picked(0.5, 0.9);
        ASSERT_TRUE(mo_trim_node_with_picks(plate, TrimSide::Discard, {&picked, 1}));
    });
    // Five places over the remaining 20 are 5 apart. None of them falls outside, so the setting
    // makes no difference here.
    for (const bool keepsOutside : {false, true}) {
        auto made = std::make_unique<SurfaceArray>();
        made->sources = {curve()};
        made->path = {MoContact(DagNodeInstance(plate), MO_CmdContact::AtV, 0)};
        made->rows.count = 1, made->across.count = 5, made->across.keepsOutside = keepsOutside;
        made->across.direction = SurfacePlaces::AlongV, made->across.extent[0] = 1;
        std::vector<double> found;
        for (const Dag_node* copy : install(std::move(made)).copies) found.push_back(startOf(copy)[1]);
        EXPECT_THAT(found, testing::Pointwise(testing::DoubleNear(1e-4), {0., 5., 10., 15., 20.}));
    }
}

/// Those that would stand beyond the path are left out.
TEST_F(Arrays, StaggerEveryOtherCopyOfARow) {
    const double corners[][3] = {{0, 0, 0}, {20, 0, 0}, {0, 60, 0}};
    Dag_node* const plate =
        show(DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2]), "plate"));
    auto made = std::make_unique<SurfaceArray>();
    made->sources = {curve()};
    made->path = {MoContact(DagNodeInstance(plate), MO_CmdContact::AtU, 0)};
    // The rows start 20 apart along the path, and the middle one of three copies is shifted by 5.
    // In the last row that would be 65 on a path of 60, so eleven copies remain of twelve.
    made->rows.count = 4, made->across.count = 3, made->across.stagger = 5;
    made->across.direction = SurfacePlaces::AlongU, made->across.extent[0] = 1;
    std::vector<double> found;
    for (const Dag_node* copy : install(std::move(made)).copies) found.push_back(startOf(copy)[1]);
    EXPECT_THAT(found, testing::Pointwise(testing::DoubleNear(1e-4),
                                          {0., 5., 0., 20., 25., 20., 40., 45., 40., 60., 60.}));
}

TEST_F(Arrays, RunRoundPipesAndAlongBorders) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 100};
    // The pipe is tried upright and turned, so nothing may depend on the direction of the world's
    // axes.
    for (const double turn : {0., 1.}) {
        Dag_node* const pipe = show(DAG_new_surface_node(zq_srf_cyl(from, to, 20), "pipe"));
        AffineMatrix place;
        place.rotate(qxLinear::Normal(1, 2, 3), turn);
        MO_set_transform_from_affine(place, pipe);
        // Gives back a reference to the installed array, which stays valid after the call as the
        // command keeps the object.
        const auto arrayAt = [&](MO_CmdContact::Type type, double value) -> SurfaceArray& {
            auto made = std::make_unique<SurfaceArray>();
            made->sources = {curve()};
            made->path = {MoContact(DagNodeInstance(pipe), type, value)};
            made->rows.count = 3, made->across.count = 5;
            made->across.direction = SurfacePlaces::AcrossPath, made->across.extent[0] = 1;
            return install(std::move(made));
        };
        // From the seam round to the seam: none stands on another.
        SurfaceArray& round = arrayAt(MO_CmdContact::AtU, 0);
        ASSERT_EQ(round.copies.size(), 3u * 5u);
        const double side = distance(startOf(round.copies[0]), startOf(round.copies[1]));
        // Five equal steps round a radius of 20 give a chord of about 23.5. Were the seam counted
        // at both ends there would be four steps, and the chord would be about 28.3.
        EXPECT_NEAR(side, 2 * 20 * std::sin(M_PI / 5), 1e-6);
        // The first row lies on the border.
        EXPECT_EQ(arrayAt(MO_CmdContact::AtV, 0).copies.size(), 3u * 5u);
        // Halfway up the pipe there is room on both sides of the path: four and four, and the one
        // on it.
        EXPECT_EQ(arrayAt(MO_CmdContact::AtV, 50).copies.size(), 3u * 9u);
    }
}

// Two points for each copy, first and last control point in world space. A copy that is turned the
// wrong way about its start shows at its other end.
static std::vector<Point> endsOf(const PathArray& array) {
    std::vector<Point> ends;
    for (Dag_node* copy : array.copies) {
        const auto spline = MO_copy_world_spline(copy);
        ends.emplace_back(spline->cv(0)), ends.emplace_back(spline->cv(spline->cvCount() - 1));
    }
    return ends;
}

TEST_F(Arrays, TurnAsAWhole) {
    const double from[] = {0, 0, 0}, to[] = {30, 0, 0}, centre[] = {0, 0, 0}, normal[] = {0, 0, 1};
    for (const bool isRound : {false, true}) {
        Dag_node* const all = show(DAG_new_node("all"));
        Dag_node* const source = show(DAG_new_spline_node(newSpline(3, 2, 4), "bracket"), all);
        Dag_node* const line =
            show(DAG_new_spline_node(isRound ? zq_bs_cir_CrN(centre, 9, normal) : zq_bs_line_2pt(from, to),
                                     "line"),
                 all);
        auto made = std::make_unique<PathArray>();
        made->sources = {source}, made->path = {MoContact(DagNodeInstance(line))};
        made->isByCount = true, made->PathStretch::count = 4;
        const PathArray& array = install(std::move(made));
        const auto ends = [&] { return endsOf(array); };
        const std::vector<Point> before = ends();
        AffineMatrix turn;
        // The turn also mirrors in y, so the copies must come out as mirror images and not merely
        // be moved to the right places.
        turn.translate(5, 6, 7), turn.rotate(qxLinear::Normal(1, 2, 3), 2), turn.scale(1, -1, 1);
        MO_set_transform_from_affine(turn, all);
        MSG_send_dag_modified(all);
        MSG_send_update();
        const std::vector<Point> after = ends();
        for (size_t i = 0; i < before.size(); ++i) EXPECT_LT(distance(before[i] * turn, after[i]), 1e-6) << i;
        // The path alone: copies turn along it, and stay what they are.
        place(line, {0, 0, 3});
        // Raising the path by 3 within the group is 3 in the world too, as the group has no
        // stretch. The first copy may not go farther than that, which a sudden flip would exceed.
        EXPECT_LT(distance(ends()[0], after[0]), 3.01);
    }
}

/// In the plane of its corners a crowned tile keeps these, and a flat path stays where it is.
TEST_F(Arrays, AreMirroredWithAllThatTheyAreMadeFrom) {
    struct Row {
        const char* name;
        double crown, corner, path;  ///< heights
    };
    for (const Row& row : {Row{"flat tile", 0, 0, 0}, Row{"crowned tile", 1, 0, 0}, Row{"bent tile", 1, 1, 0},
                           Row{"crowned tile along a path in space", 1, 0, 3}})
        for (const bool isOneByOne : {false, true}) {
            SCOPED_TRACE(row.name + std::string(isOneByOne ? ", one by one" : ", in a group"));
            Dag_node* const all = show(DAG_new_node("all"));
            zq_surface* const tile = zq_bld_srf(3, 2, 2, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
            // Three control points each way with these knots make a single patch of degree two,
            // whose corners lie on the corner control points. The crown thus lifts the middle and
            // leaves the corners where they are.
            tile->u.knots = tile->v.knots = {0, 0, 1, 1};
            for (const int i : {0, 1, 2})
                for (const int j : {0, 1, 2}) {
                    const double z = i == 1 && j == 1 ? row.crown : i == 2 && j == 2 ? row.corner : 0;
                    const double place[] = {2. * i, 2. * j, z};
                    std::ranges::copy(place, tile->cv(i, j));
                }
            auto made = std::make_unique<PathArray>();
            made->sources = {show(DAG_new_surface_node(tile, "tile"), all)};
            zq_spline* const bent = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1);
            // An S in the plane, first to one side and then to the other. The second and third
            // points also leave the plane, up and down, where the row gives a height.
            const double places[][3] = {{0, 0, 0}, {10, 10, row.path}, {20, -10, -row.path}, {30, 0, 0}};
            for (int i = 0; i < 4; ++i) std::ranges::copy(places[i], bent->cv(i));
            Dag_node* const path = show(DAG_new_spline_node(bent, "path"), all);
            made->path = {on(path)}, made->isByCount = true, made->PathStretch::count = 4;
            const PathArray& array = install(std::move(made));
            // Two corners, the middle and a point off all lines of symmetry. A tile that is turned
            // instead of mirrored could agree at some of them but not at all four.
            const auto look = [&] {
                std::vector<Point> found;
                for (Dag_node* copy : array.copies)
                    for (const auto& [u, v] : {std::pair(0., 0.), {1., 0.}, {0.5, 0.5}, {0.2, 0.9}})
                        found.push_back(nurbs::pointAt(*MO_copy_world_surface(copy), u, v));
                return found;
            };
            const std::vector<Point> before = look();
            // The bits stand for x, y and z: 4 mirrors in z alone, while 3 mirrors in x and y,
            // which amounts to a half turn. The sequence goes from the identity to a mirror and
            // also from one mirror straight to another, since a result must not depend on the
            // state before.
            for (const int axes : {4, 0, 1, 0, 2, 0, 3, 7, 6, 5, 4, 0}) {
                AffineMatrix mirror;
                mirror.scale(axes & 1 ? -1 : 1, axes & 2 ? -1 : 1, axes & 4 ? -1 : 1);
                // One by one, the path is mirrored and updated before the source is, so the array
                // runs once with just half of the change. It has to come out right after the
                // second half all the same.
                for (Dag_node* moved :
                     isOneByOne ? std::vector{path, array.sources[0].value} : std::vector{all}) {
                    MO_set_transform_from_affine(mirror, moved);
                    MSG_send_dag_modified(moved);
                    MSG_send_update();
                }
                const std::vector<Point> after = look();
                for (size_t i = 0; i < before.size(); ++i)
                    ASSERT_LT(distance(before[i] * mirror, after[i]), 1e-6) << axes << ", " << i;
            }
        }
}

/// The original makes up for its new transforms, and so does each copy: an array of one goes by its pivot.
TEST_F(Arrays, OfCopiesStayWhereTheOriginalComesToAMirroredGroup) {
    const double from[] = {10, -20, 20}, to[] = {10, 20, 20};
    Dag_node* const source = curve();
    Dag_node* const line = show(DAG_new_spline_node(zq_bs_line_2pt(from, to), "line"));
    const auto along = [&](Dag_node* original) -> const PathArray& {
        auto made = std::make_unique<PathArray>();
        made->sources = {original}, made->path = {MoContact(DagNodeInstance(line))};
        made->isByCount = true, made->PathStretch::count = 3;
        return install(std::move(made));
    };
    const PathArray& copies = along(source);
    // This array takes a copy made by the first one as its source, so a new transform of the curve
    // has to pass through both.
    const PathArray& further = along(copies.copies[1].value);
    const std::vector<Point> before = endsOf(further);
    Dag_node* const group = show(DAG_new_node("mirrored"));
    AffineMatrix mirror;
    mirror.translate(1, 2, 3), mirror.scale(-1, 1, 1);
    MO_set_transform_from_affine(mirror, group);
    // The curve keeps its place in the world, so its own transform takes up the inverse of the
    // mirror. Nothing visible moves, and the copies must not move either.
    DAG_group_general(group, source, true, true);
    MSG_send_update();
    const std::vector<Point> after = endsOf(further);
    for (size_t i = 0; i < before.size(); ++i) EXPECT_LT(distance(before[i], after[i]), 1e-6) << i;
}

/// Its start, middle and end stay where they are in a turn about the line that these lie on.
TEST_F(Arrays, KnowARingFromALine) {
    const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1};
    // Filled in the first pass, where the source is turned before the array is made. The second
    // pass turns it afterwards and has to reach the same ends.
    std::vector<Point> wanted;
    for (const bool isTurnedLater : {false, true}) {
        Dag_node* const source = show(DAG_new_spline_node(newSpline(3, 2, 4), "bracket"));
        Dag_node* const ring = show(DAG_new_spline_node(zq_bs_cir_CrN(centre, 9, normal), "ring"));
        const auto turn = [&] {
            AffineMatrix about;
            about.rotateX(0.4);
            MO_set_transform_from_affine(about, source);
            MSG_send_dag_modified(source);
        };
        if (!isTurnedLater) turn();
        auto made = std::make_unique<PathArray>();
        made->sources = {source}, made->path = {MoContact(DagNodeInstance(ring))};
        made->isByCount = true, made->PathStretch::count = 4;
        const PathArray& array = install(std::move(made));
        // turn() itself sends no update. In the first pass none is needed, as the array is made
        // after it.
        if (isTurnedLater) turn(), MSG_send_update();
        const std::vector<Point> ends = endsOf(array);
        if (!isTurnedLater) wanted = ends;
        for (size_t i = 0; i < ends.size(); ++i) EXPECT_LT(distance(ends[i], wanted[i]), 1e-9) << i;
    }
}

/// In a copied group as well, and with the original when that is turned.
TEST_F(Arrays, KeepCopiesThatUsersHaveTurnedRound) {
    for (const bool isInGroup : {false, true})
        for (const UvChange change : {UvChange::ReverseU, UvChange::Swap}) {
            const auto [original, copy] = copiedSheet(isInGroup);
            // The offset lies to one side of the copy, depending on which way its surface faces.
            // Its height therefore tells whether a turn of the copy has been lost.
            auto offset = std::make_unique<Offset>();
            offset->surfaces = {copy};
            const Offset& beside = install(std::move(offset));
            const auto height = [&] { return at(beside.surfaces[0].results.at(0), 0.3, 0.3)[2]; };

            ASSERT_TRUE(mo_srf_node_reverse_dir(copy, change));
            const auto corner = at(copy, 0, 0);
            const double before = height();
            zq_surface* const next = zq_srf_copy(DAG_get_zq_surface(original));
            // The point moves within the plane and away from the corner at (0, 0). The copy has to
            // be made anew, while heights and corner should stay equal.
            next->cv(1, 1)[0] += 1;
            DAG_replace_zq_surface(original, next);
            MSG_send_update();
            EXPECT_EQ(at(copy, 0, 0), corner);
            EXPECT_NEAR(height(), before, 1e-9);

            // After one turn of the original the copy starts at another corner, so just the height
            // is compared within the loop. The second turn undoes the first, and then the corner
            // must agree again.
            for (int turns = 0; turns < 2; ++turns) {
                ASSERT_TRUE(mo_srf_node_reverse_dir(original, UvChange::ReverseV));
                MSG_send_update();
                EXPECT_NEAR(height(), before, 1e-9);
            }
            EXPECT_EQ(at(copy, 0, 0), corner);
        }
}

/// The trim also makes what is left of the copy, and the turn is the array's all the same.
TEST_F(Arrays, TurnTrimmedCopiesWithTheirOriginal) {
    for (const bool isInGroup : {false, true}) {
        const auto [original, copy] = copiedSheet(isInGroup);
        auto drawn = std::make_unique<Project>();
        // The copy is one step of 20 away and 9 wide, so it reaches from x = 20 to 29 and the line
        // at 24 crosses it. In y the line goes from -1 to 6, past both edges of the 5 that the
        // sheet measures.
        drawn->curves = {on(line({{24, -1, 3}, {24, 6, 3}}))}, drawn->surface = copy;
        install(std::move(drawn));
        const std::pair corner(0.1, 0.1);
        ASSERT_TRUE(mo_trim_node_with_picks(copy, TrimSide::Discard, {&corner, 1}));

        ASSERT_TRUE(mo_srf_node_reverse_dir(original, UvChange::ReverseU));
        MSG_send_update();
        // at() gives the point on the surface before the node is placed, as the equality shows for
        // a copy that stands 20 farther on.
        EXPECT_EQ(at(copy, 0, 0), at(original, 0, 0));
        zq_surface* const next = zq_srf_copy(DAG_get_zq_surface(original));
        // Another change of the original makes the array run once more. A turn that was applied
        // again at each run would show now.
        next->cv(1, 1)[0] += 1;
        DAG_replace_zq_surface(original, next);
        MSG_send_update();
        EXPECT_EQ(at(copy, 0, 0), at(original, 0, 0));
    }
}

/// Users hide the pattern once its copies stand.
TEST_F(Arrays, OfAHiddenOriginalShowAllCopies) {
    Dag_node* const original = sheet({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    auto made = std::make_unique<GridArray>();
    made->sources = {original}, made->count[0] = 3;
    GridArray& array = install(std::move(made));
    // Hidden after the first two copies were made. The three that follow are made from a source
    // that is already hidden, and must be visible nonetheless.
    DAG_set_disp_invisible(original, true);
    const int32_t more[] = {6, 1};
    change<GridArray, GridPlaces>(&array, &GridPlaces::count, more);
    MSG_send_update();
    ASSERT_EQ(array.copies.size(), 5u);
    for (const Dag_node* copy : array.copies) EXPECT_FALSE(DAG_get_disp_invisible(copy));
}

/// Bosses in a row have a sole each, which users have hidden on all of them, and a lid, which is hidden on one.
TEST_F(Arrays, HideOnFurtherCopiesWhatIsHiddenOnAll) {
    Dag_node* const boss = show(DAG_new_node("boss"));
    for (const char* const name : {"sole", "lid"}) show(DAG_new_surface_node(newSurface(2), name), boss);
    auto made = std::make_unique<GridArray>();
    made->sources = {boss}, made->count[0] = 3;
    GridArray& array = install(std::move(made));
    // The soles are hidden on both copies but not on the original, whose own state must not
    // decide.
    for (const Dag_node* copy : array.copies) DAG_set_disp_invisible(DAG_get_first_child(copy), true);
    DAG_set_disp_invisible(DAG_get_next(DAG_get_first_child(array.copies[1])), true);
    const int32_t more[] = {5, 1};
    change<GridArray, GridPlaces>(&array, &GridPlaces::count, more);
    MSG_send_update();
    ASSERT_EQ(array.copies.size(), 4u);
    // Numbers 2 and 3 are the new copies. They take over what holds for both earlier ones, the
    // hidden sole, and not the lid that is hidden on one.
    for (const size_t further : {2, 3}) {
        const Dag_node* const sole = DAG_get_first_child(array.copies[further]);
        EXPECT_TRUE(DAG_get_disp_invisible(sole)) << further;
        EXPECT_FALSE(DAG_get_disp_invisible(DAG_get_next(sole))) << further;
    }
}

/// They wait where others go on from them, as does each that comes before one of those.
TEST_F(Arrays, KeepCopiesThatAreBuiltOn) {
    const double corners[][3] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    auto made = std::make_unique<GridArray>();
    made->sources = {show(DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2]), "tile"))};
    made->count[0] = 5;
    GridArray& array = install(std::move(made));
    // The nodes as they were at first, to compare with after the list has been shortened and
    // filled again.
    const std::vector<ArrayCopy> copies = array.copies;
    ASSERT_EQ(copies.size(), 4u);
    auto offset = std::make_unique<Offset>();
    // The offset is built on the third of four copies. Numbers 0 and 1 come before it, and number
    // 3 has nothing that depends on it.
    offset->surfaces = {copies[2].value};
    const Offset& built = install(std::move(offset));
    for (const int count : {2, 5}) {
        edit([&] {
            array.count[0] = count;
            MO_cmd_modified(array.command());
            MSG_send_update();
        });
        ASSERT_TRUE(MO_cmd_is_installed(built.command()));
        EXPECT_EQ(built.surfaces[0].surface.value, copies[2].value);
        // What is built on a waiting copy waits with it: the command stays installed and its
        // result is merely absent while the count is 2.
        EXPECT_EQ(MO_is_absent(built.results()[0]), count == 2);
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(array.copies[i].value, copies[i].value);
            // Copy i stands at place i + 1, since the original has place 0. For a count of 2 that
            // leaves copy 0 present and has 1 and 2 wait; for 5 none of the three does.
            EXPECT_EQ(MO_is_absent(copies[i]), i + 1 >= count);
        }
    }
    EXPECT_EQ(array.copies.size(), 4u);
}

/// What stands on one goes along with it.
TEST_F(Arrays, KnowTheCopiesOfAGridByTheirSteps) {
    auto made = std::make_unique<GridArray>();
    made->sources = {curve()};
    made->count[0] = 3, made->count[1] = 2;
    GridArray& array = install(std::move(made));
    // Finds a copy by where it stands and not by its number, and gives null where there is none.
    const auto at = [&](const Point& place) {
        const auto its = std::ranges::find_if(
            array.copies, [&](Dag_node* copy) { return distance(startOf(copy), place) < 1e-9; });
        return its == array.copies.end() ? nullptr : its->value;
    };
    // One is a single step along the first axis, the other two steps along it and one along the
    // second.
    Dag_node *const next = at({20, 0, 0}), *const corner = at({40, 20, 0});
    // Longer rows shift the numbers of the second row, and the new spacing shifts the places. What
    // remains of a copy is its steps: (2, 1) now stands at 2 * 10 and 1 * 50.
    array.count[0] = 6, array.spacing[0] = 10, array.spacing[1] = 50;
    MO_cmd_modified(array.command());
    MSG_send_update();
    // Six by two places, less the one of the original.
    EXPECT_EQ(array.copies.size(), 11u);
    EXPECT_EQ(at({10, 0, 0}), next);
    EXPECT_EQ(at({20, 50, 0}), corner);
}

/// Users put things into a copied group, build on its parts, and then go on with the original.
TEST_F(Arrays, KeepWhatUsersPutIntoTheirCopies) {
    Dag_node* const boss = show(DAG_new_node("boss"));
    Dag_node* const inner = show(DAG_new_node("inner"), boss);
    Dag_node* const first = show(DAG_new_spline_node(newSpline(), "first"), inner);
    Dag_node* const plate = show(DAG_new_surface_node(newSurface(2), "plate"), boss);
    auto made = std::make_unique<GridArray>();
    made->sources = {boss}, made->count[0] = 3;
    GridArray& array = install(std::move(made));
    Dag_node* const copy = array.copies[1];
    Dag_node* const copiedInner = DAG_get_first_child(copy);
    Dag_node* const copiedPlate = DAG_get_next(copiedInner);
    auto offset = std::make_unique<Offset>();
    offset->surfaces = {copiedPlate};
    const Offset& built = install(std::move(offset));
    Dag_node* own = nullptr;
    edit([&] {
        // The user's own curve goes beside the copied one, inside the inner group of the copy,
        // where the array keeps putting in and taking out parts of its own.
        own = DAG_copy_node(DAG_get_first_child(copiedInner));
        DAG_insert_beside(DAG_get_first_child(copiedInner), own);
    });
    // Runs the array again and checks the copy that was worked on against an untouched one. The
    // number of parts is that of the original: the first has the user's curve in addition, the
    // other has exactly as many.
    const auto expect = [&](size_t parts, const char* when) {
        MO_cmd_modified(array.command());
        MSG_send_update();
        EXPECT_EQ(array.copies[1].value, copy) << when;
        EXPECT_FALSE(DAG_is_deleted(own)) << when;
        EXPECT_EQ(DAG_get_parent(own), copiedInner) << when;
        EXPECT_EQ(built.surfaces[0].surface.value, copiedPlate) << when;
        EXPECT_EQ(partsOf(copiedInner).size(), parts + 1) << when;
        EXPECT_EQ(partsOf(DAG_get_first_child(array.copies[0])).size(), parts) << when;
    };
    expect(1, "run again");
    Dag_node* second = nullptr;
    edit([&] { second = show(DAG_new_spline_node(newSpline(), "second"), inner), MSG_send_update(); });
    expect(2, "the original has another part");
    edit([&] { DAG_delete_node(first), MSG_send_update(); });
    expect(1, "and one less");
    // Takes back the deletion alone, so the original has both curves again.
    undo();
    expect(2, "undone");
    edit([&] {
        // This leaves copy 0, so the copied group with the user's curve in it is no longer asked
        // for. The curve must not be deleted along with it.
        array.count[0] = 2;
        MO_cmd_modified(array.command());
        MSG_send_update();
    });
    EXPECT_FALSE(DAG_is_deleted(own)) << "its copy is gone";
    EXPECT_FALSE(DAG_is_deleted(plate));
}

/// Copies of curves go, and come back as what they were.
TEST_F(Arrays, HolesOfTheirOutlinesComeBackWithWhatWentAlongTheirRims) {
    Dag_node* const panel = sheet({-10, -10, 0}, {80, 0, 0}, {0, 20, 0});
    auto made = std::make_unique<GridArray>();
    made->sources = {circle(5, 10)};
    made->count[0] = 4, made->spacing[0] = 20;
    GridArray& array = install(std::move(made));
    auto thrown = std::make_unique<Project>();
    thrown->surface = panel;
    thrown->curves.emplace_back(on(array.sources[0]));
    // The curves of the copies are given through their group, so the projection takes in whatever
    // the array has there at the time.
    thrown->groups.emplace_back(array.group.value);
    const auto rims = install(std::move(thrown)).results;
    // The panel starts at x = -10 and is 80 long, and the circles stand at 0, 20, 40 and 60. Their
    // centres are therefore at (0 + 10) / 80 = 0.125 and then every quarter.
    ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard,
                                        {{{0.125, 0.5}, {0.375, 0.5}, {0.625, 0.5}, {0.875, 0.5}}}));
    auto walls = std::make_unique<Draft>();
    for (MO_Curve_on_Surface* rim : rims) walls->curves.emplace_back(MoContact(DagNodeInstance(panel), rim));
    const Draft& draft = install(std::move(walls));
    // The first pass changes nothing and only runs the array again, the second takes two circles
    // away, and the third brings them back.
    for (const int count : {4, 2, 4}) {
        edit([&] {
            array.count[0] = count;
            MO_cmd_modified(array.command());
            MSG_send_update();
        });
        // Missing rims are no failure for the command that builds walls on them.
        EXPECT_EQ(draft.command()->status, 0);
        // Walls without a rim may stay in the list as absent, so it is the present ones that are
        // counted.
        EXPECT_EQ(std::ranges::count_if(draft.walls, [](Dag_node* wall) { return !MO_is_absent(wall); }),
                  count);
    }
}

}  // namespace
