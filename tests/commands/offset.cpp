/*
 * Checks offsets of curves, of curves on surfaces and of whole surfaces, made by the single
 * command and by the tools for chains and shells. A test builds a command, hands it to install,
 * which puts it into the scene and gives back a reference, and then changes inputs or settings.
 * Modified nodes are reported first and MSG_send_update comes after, since results are read
 * through the same reference once the update has run. Most expectations are plain geometry: a
 * radius, a height or an area that can be worked out by hand, or a place noted before the change.
 * Many tests turn, mirror or redraw an input and demand that the result stays on its side.
 */
#include "commands/surfaces/offset.h"

#include <array>
#include <functional>
#include <string>

#include "../shapes/drawn_curves.h"
#include "application/change.h"
#include "commands/construction/curve_offset_tool.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/fillets/round.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/history.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/project.h"
#include "commands/trim/absent.h"
#include "edited_inputs.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/trims/stages.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "picking/pick_lists.h"
#include "scene/flags.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/sweeps/revolve.h"
#include "system/user_messages.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

// Shared by the tests of single offsets and, through OffsetShells, by those of the shells.
class Offsets : public WithCommands {
 protected:
    /// Every place of the offset is this far from the surface.
    static void expectDistance(const Dag_node* from, const Dag_node* to, double distance) {
        // Built once for the 441 places below, as each of them is searched on the same surface.
        const nurbs::SurfaceSearch search(DAG_get_zq_surface(from));
        const zq_surface& s = *DAG_get_zq_surface(to);
        // Both ends are included, so the borders of the offset are tested too. The distance has no
        // sign here: a result on the wrong side would pass, and tests that care about the side
        // look at coordinates instead.
        for (int i = 0; i <= 20; ++i)
            for (int j = 0; j <= 20; ++j) {
                nurbs::SurfacePoint found;
                const auto point = at(s, std::lerp(s.u.start(), s.u.end(), i / 20.0),
                                      std::lerp(s.v.start(), s.v.end(), j / 20.0));
                ASSERT_TRUE(search.closest(point.data(), found));
                // A failed ASSERT leaves only this helper at the first bad place; the test that
                // called it goes on.
                ASSERT_NEAR(found.distance, distance, 2e-3);
            }
    }
    // Keeps the height and everything else of the transform, and puts y at 10, the middle of the
    // sheets 20 wide that its callers use. The node must be reported before the update, or nothing
    // that depends on it would be run.
    static void move(Dag_node* node, double x) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[0] = x, transform.translation[1] = 10;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
};

std::string said;
// Keeps the format alone and never reads the arguments, so tests can look for fixed words of a
// message but not for its numbers. The text stays until the next message or until it is cleared.
void hear(const char* format, ...) {
    said = format;
}

TEST_F(Offsets, TellWhereTheSpansDontSuffice) {
    // Round tight corners a curve of three spans has no offset of fifteen that is near enough.
    const double corners[][2] = {{0, 0}, {10, 0}, {10, 0}, {10, 6}, {10, 6}, {0, 6}};
    // Degree 3 with three spans takes six points. Two corners are given twice, which draws the
    // curve tight around them.
    zq_spline* slot = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 3, 0, ZQ_FORM_OPEN, 1);
    for (int i = 0; i < 6; ++i) std::ranges::copy(corners[i], slot->cv(i));
    Dag_node* const node = add(slot);
    // The factor multiplies the three spans of the curve: 5 allows 15, too few for the tolerance,
    // and 100 allows 300, which suffice.
    for (const double factor : {5., 100.}) {
        // The text is shared by both passes, so without this the message of the first would be
        // found in the second.
        said.clear();
        api_set_message_function(hear);
        auto made = std::make_unique<Offset>();
        made->curves = {on(node)};
        made->distance = -2, made->spanFactor = factor;
        Offset& offset = install(std::move(made), factor < 10 ? Offset::StaysOff : 0);
        // Running it again without any change must give the same status, not a 0 because there was
        // nothing to do.
        EXPECT_EQ(offset.run(), factor < 10 ? Offset::StaysOff : 0) << "where nothing has changed";
        api_set_message_function(nullptr);
        EXPECT_EQ(said.find("achieved") != std::string::npos, factor < 10) << said;
    }
}

/// However few spans they may have.
TEST_F(Offsets, OfCirclesAreCircles) {
    auto made = std::make_unique<Offset>();
    // Negative distances lead outwards from this circle, so the radius grows from 400 to 440.
    made->curves = {on(circle(400, 0))}, made->distance = -40;
    const Offset& offset = install(std::move(made));
    const zq_spline& grown = *DAG_get_zq_spline(offset.results().at(0));
    // Looks between the ends of spans as well, where a fitted curve would stray from the circle. A
    // tolerance of 1e-6 on a radius of 440 leaves no room for a fit.
    for (int i = 0; i <= 50; ++i) {
        const auto place = nurbs::pointAt(grown, std::lerp(grown.start(), grown.end(), i / 50.));
        ASSERT_NEAR(std::hypot(place.x(), place.y()), 440, 1e-6);
    }
}

/// Joined as one, in an S: radii of 1000 and the other way round, then straight on. A fit would take more spans than the offset may have.
TEST_F(Offsets, OfLinesAndArcsAreLinesAndArcs) {
    // The middle of each arc lies at 45 degrees: (707.1, 292.9) is 1000 away from (0, 1000), the
    // centre of the first arc. The second has its centre at (2000, 1000) and bends the other way.
    const double r = 1000, bow = r * std::sqrt(0.5);
    zq_spline* const drawn =
        shapes_test::joined({shapes_test::arc({0, 0, 0}, {bow, r - bow, 0}, {r, r, 0}),
                             shapes_test::arc({r, r, 0}, {2 * r - bow, r + bow, 0}, {2 * r, 2 * r, 0}),
                             shapes_test::polyline({{2 * r, 2 * r, 0}, {3 * r, 2 * r, 0}})});
    const int spans = drawn->spans;
    Dag_node* const node = add(drawn);
    for (const double by : {5., -40.}) {
        auto made = std::make_unique<Offset>();
        made->curves = {on(node)}, made->distance = by;
        const zq_spline& moved = *DAG_get_zq_spline(install(std::move(made)).results().at(0));
        // Lines and arcs can be offset piece by piece, so no span is added.
        EXPECT_EQ(moved.spans, spans);
        for (int i = 0; i <= 60; ++i) {
            const auto place = nurbs::pointAt(moved, std::lerp(moved.start(), moved.end(), i / 60.));
            const double x = place.x(), y = place.y();
            // The distance to the left of the way the curve runs. The first arc turns left, so its
            // left is towards the centre and the distance is r minus the radius; the second turns
            // right, and it is the other way round. After x = 2000 only the height above the line
            // counts.
            const double left = x > 2 * r       ? y - 2 * r
                                : x + y < 2 * r ? r - std::hypot(x, y - r)
                                                : std::hypot(x - 2 * r, y - r) - r;
            ASSERT_NEAR(left, by, 1e-6) << x << ' ' << y;
        }
    }
}

TEST_F(Offsets, EachInputKeepsItsOwnResults) {
    Dag_node* const ring = circle(2, 0);
    const double centre[] = {0, 0, 0}, axis[] = {0, 0, 1}, top[] = {0, 0, 5};
    Dag_node* const shapes[] = {add(zq_srf_sph(centre, 3)), add(zq_srf_cne(centre, top, 3, 2)),
                                add(zq_srf_tor(centre, axis, 5, 2))};
    auto made = std::make_unique<Offset>();
    made->curves = {on(ring)};
    made->surfaces.assign(std::begin(shapes), std::end(shapes));
    made->distance = 0.5;
    // A distance of its own goes before the common one: the ring of radius 2 grows to 3, while the
    // three surfaces use 0.5.
    made->curves[0].distance = -1;
    Offset& offset = install(std::move(made));
    ASSERT_EQ(offset.results().size(), 4u);
    EXPECT_TRUE(offset.group.value);
    const zq_spline* around = DAG_get_zq_spline(offset.results()[0]);
    double point[4];
    zq_eval_bs_0(around->start(), around, point);
    EXPECT_NEAR(std::hypot(point[0], point[1]), 3, 1e-3);
    // Results come in the order of the inputs, curves before surfaces, hence i + 1.
    for (int i = 0; i < 3; ++i) expectDistance(shapes[i], offset.results()[i + 1], 0.5);

    // Noted as a node, to see that the torus keeps the very same one when an input before it goes
    // away. Matching results by their index would give it the node of the cone.
    Dag_node* const ofTorus = offset.results()[3];
    edit([&] { DAG_delete_node(shapes[0]); });
    MSG_send_update();
    ASSERT_EQ(offset.results().size(), 3u);
    EXPECT_EQ(offset.results()[2], ofTorus);
    // The results must still belong to the right inputs after the deletion, which shows when the
    // distance changes: the torus alone is compared.
    change(&offset, &Offset::distance, 0.3);
    MSG_send_update();
    expectDistance(shapes[2], ofTorus, 0.3);
    undo();
    MSG_send_update();
    EXPECT_EQ(offset.results().size(), 4u);
}

TEST_F(Offsets, LookLikeWhatTheyWereMadeOf) {
    const double centre[] = {0, 0, 0};
    Dag_node *const ring = circle(2, 0), *const ball = add(zq_srf_sph(centre, 3));
    // Set before the offset is made, since a new result takes its looks from its input.
    DAG_set_disp_draw_cvs(ring, true);
    DAG_set_patch_precision(ball, 12);
    auto made = std::make_unique<Offset>();
    made->curves = {on(ring)}, made->surfaces = {ball};
    made->curves[0].distance = -0.5;
    Offset& offset = install(std::move(made));
    EXPECT_TRUE(DAG_get_disp_draw_cvs(offset.results()[0]));
    EXPECT_EQ(DAG_get_patch_precision(offset.results()[1]), 12);
    EXPECT_TRUE(offset.results()[1]->name.starts_with("surface"));
    for (Dag_node* const result : offset.results()) EXPECT_TRUE(PK_is_object_picked(result));
    // New results are picked when they are made. The picks are cleared so that a mere update, as
    // from the lift below, can be seen to pick nothing.
    PK_clear_picks();
    lift(ball, 1);
    EXPECT_TRUE(PK_lists_empty()) << "only what is new";
    lift(ball, 0);
    // Changes the look of the result itself, while the ring still shows its points. Later updates
    // must not copy the flag from the ring again.
    DAG_set_disp_draw_cvs(offset.results()[0], false);

    auto other = std::make_unique<Offset>();
    other->surfaces = {ball};
    other->distance = 0.25;
    // The settings go from the second offset to the first. The common distance becomes 0.25, and
    // the ring's own -0.5 becomes -0.25: the size is taken over and the sign stays.
    EXPECT_TRUE(MO_cmd_copy_settings(install(std::move(other)).command(), offset.command()));
    MSG_send_update();
    expectDistance(ball, offset.results()[1], 0.25);
    EXPECT_EQ(offset.curves[0].distance, -0.25) << "on its own side";
    EXPECT_FALSE(DAG_get_disp_draw_cvs(offset.results()[0])) << "users have changed that";
}

/// Drawn from the front, from the side and straight up: planes that stand upright to the normal.
TEST_F(Offsets, OfMirrorImagesAreMirrorImages) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 5};
    Dag_node* const tube = add(zq_srf_cyl(from, to, 3));
    auto made = std::make_unique<Offset>();
    made->surfaces = {tube};
    auto shell = std::make_unique<SurfaceOffsetTool>();
    shell->surfaces = {DagNodeInstance(tube)};
    made->distance = shell->distance = 0.5;
    const Offset& offset = install(std::move(made));
    const SurfaceOffsetTool& tool = install(std::move(shell));
    // Both commands are measured at one corner of their result. The distance from the axis doesn't
    // change when the tube is mirrored, so only an offset that changes sides can alter it.
    const auto radii = [&] {
        std::array<double, 2> radii{};
        for (const int i : {0, 1}) {
            const Dag_node* result = i ? tool.resultsOn(0)[0] : offset.results()[0];
            const auto point = at(*DAG_get_zq_surface(result), 0, 0);
            radii[i] = std::hypot(point[0], point[1]);
        }
        return radii;
    };
    const std::array<double, 2> before = radii();
    DagTransform transform = DAG_transform_get(tube);
    // A mirror image turns the normals round. Followed blindly, an offset 0.5 outside would come
    // to lie inside, 3.5 becoming 2.5.
    transform.scale[0] = -1;
    DAG_transform_set(tube, transform);
    MSG_send_dag_modified(tube);
    MSG_send_update();
    for (const int i : {0, 1}) EXPECT_NEAR(radii()[i], before[i], 1e-6);
}

TEST_F(Offsets, OfCurvesGoAlongWithTheirPlace) {
    Dag_node* const ring = circle(3, 0);
    auto first = std::make_unique<Offset>();
    auto second = std::make_unique<CurveOffsetTool>();
    first->curves = {on(ring)}, second->chains = {on(ring)};
    first->distance = second->distance = 1;
    const Offset& offset = install(std::move(first));
    const CurveOffsetTool& tool = install(std::move(second));
    const auto radius = [](const Dag_node* node) {
        double at[4];
        zq_eval_bs_0(DAG_get_zq_spline(node)->start(), DAG_get_zq_spline(node), at);
        return std::hypot(at[0], at[1]);
    };
    const double before = radius(offset.results()[0]);
    // Mirrored, turned over, both at once, and as it was at first. Each leaves the circle in its
    // plane and about its centre, so the radius of the offset must not change; on the other side
    // it would differ by 2.
    for (const std::array<double, 2> place : {std::array{-1., 0.}, {1., 180.}, {-1., 180.}, {1., 0.}}) {
        DagTransform transform;
        transform.scale[1] = place[0], transform.rotation[0] = place[1];
        DAG_transform_set(ring, transform);
        MSG_send_dag_modified(ring);
        MSG_send_update();
        for (const Dag_node* result : {offset.results()[0], tool.resultsOn(0)[0]})
            EXPECT_NEAR(radius(result), before, 1e-6) << place[0] << " " << place[1];
    }
}

TEST_F(Offsets, StayOnTheirSideWhenCurvesAreTurned) {
    // Two arches, one along x and one along y, and an upright line. An arch fixes its own plane,
    // while the line has no plane that it could tell a side from.
    Dag_node* const curves[] = {line({{{0, 0, 0}}, {{30, 0, 10}}, {{60, 0, 10}}, {{90, 0, 0}}}),
                                line({{{0, 0, 0}}, {{0, 30, 10}}, {{0, 60, 10}}, {{0, 90, 0}}}),
                                line({{{0, 0, 0}}, {{0, 0, 90}}})};
    auto first = std::make_unique<Offset>();
    auto second = std::make_unique<CurveOffsetTool>();
    for (Dag_node* const curve : curves)
        first->curves.push_back(on(curve)), second->chains.push_back(on(curve));
    first->distance = second->distance = 5;
    const Offset& offset = install(std::move(first));
    const CurveOffsetTool& tool = install(std::move(second));
    const auto middle = [](const Dag_node* node) {
        const zq_spline* spline = DAG_get_zq_spline(node);
        double at[4];
        zq_eval_bs_0(std::midpoint(spline->start(), spline->end()), spline, at);
        return std::array{at[0], at[1], at[2]};
    };
    // Tiny turns to both sides of 0 are the hard ones: a choice that hangs on the sign of a nearly
    // vanishing number would change there. Turns of a whole degree show that the side is also kept
    // further away.
    for (const double angle : {1e-7, -1e-7, 0.0, 1.0, -1.0}) {
        for (Dag_node* const curve : curves) {
            DagTransform turned = DAG_transform_get(curve);
            turned.rotation[0] = turned.rotation[1] = angle;
            DAG_transform_set(curve, turned);
            // All three are reported before the one update that follows, so both commands see them
            // turned together.
            MSG_send_dag_modified(curve);
        }
        MSG_send_update();
        for (const auto& results : {offset.results(), tool.resultsOn(0)}) {
            ASSERT_EQ(results.size(), 3U);
            // Above the arch, which is no higher than 10. An offset that had changed sides would
            // lie below it.
            for (const int i : {0, 1}) EXPECT_GT(middle(results[i])[2], 10) << angle << " " << i;
            // The upright line has its offset at x = -5. Turned by one degree, its middle at a
            // height of 45 moves by about 0.8, so -2 leaves room for that and still rules out the
            // other side.
            EXPECT_LT(middle(results[2])[0], -2) << angle;
        }
    }
}

/// Many planes hold a line, and none a curve that winds: what either was bent to meanwhile doesn't count.
TEST_F(Offsets, AreWhereTheyWereWhenCurvesAreBentAndPutBack) {
    using Points = std::initializer_list<std::array<double, 3>>;
    // Each list only refers to its points, which last as long as these named variables. Copies in
    // the loops below are fine for that reason, but a list that outlives this scope would not be.
    const Points straight = {{0, 0, 0}, {30, 0, 0}, {60, 0, 0}, {90, 0, 0}},
                 winding = {{0, 0, 0}, {30, 9, 0}, {60, -9, 9}, {90, 0, -9}},
                 bent = {{0, 0, 0}, {30, 9, 3}, {60, 9, 3}, {90, 0, 0}},
                 upright = {{0, 0, 0}, {30, 2, 9}, {60, 2, 9}, {90, 0, 0}},
                 over = {{0, 0, 0}, {30, -9, 3}, {60, -9, 3}, {90, 0, 0}};
    for (const Points& first : {straight, winding}) {
        Dag_node* const curve = line(first);
        auto made = std::make_unique<Offset>();
        made->curves = {on(curve)}, made->distance = 5;
        const Offset& offset = install(std::move(made));
        const auto middle = [&] {
            const zq_spline& spline = *DAG_get_zq_spline(offset.results()[0]);
            return nurbs::pointAt(spline, std::midpoint(spline.start(), spline.end()));
        };
        const qxLinear::Point before = middle();
        const auto bend = [&](const Points& points) {
            // The new shape is made from a copy and then put in place of the old one, so the
            // spline is never altered below its readers. There must be no more points than the
            // curve has.
            zq_spline* shape = zq_copy(DAG_get_zq_spline(curve));
            for (int i = 0; const auto& point : points) std::copy_n(point.begin(), 3, shape->cv(i++));
            DAG_replace_zq_spline(curve, shape);
            MSG_send_dag_modified_geometry(curve);
            MSG_send_update();
        };
        for (const Points& other : {bent, upright, over}) {
            // Both bends update the scene, so the offset really is made for the other shape before
            // the first comes back.
            bend(other), bend(first);
            EXPECT_LT(distance(middle(), before), 1e-6);
        }
        // Here several shapes follow each other without a return in between, so a side that creeps
        // along a little with every step would add up.
        bend(bent), bend(upright), bend(over), bend(first);
        EXPECT_LT(distance(middle(), before), 1e-6);
    }
}

TEST_F(Offsets, StayOnTheirSideWhenSurfacesAreTurned) {
    for (const UvChange change : {UvChange::ReverseU, UvChange::ReverseV, UvChange::Swap}) {
        Dag_node* const plate = sheet({0, 0, 0}, {20, 0, 0}, {0, 20, 0});
        // Half of v is y = 10 on this plate. With the default distance of 1, both offsets of the
        // line lie at y = 11.
        const MoContact line(DagNodeInstance(plate), MO_CmdContact::AtV, 0.5);
        auto curve = std::make_unique<Offset>();
        curve->curves.emplace_back(line);
        const Offset& onPlate = install(std::move(curve));
        auto chain = std::make_unique<CurveOffsetTool>();
        chain->chains.emplace_back(line);
        const CurveOffsetTool& chainOnPlate = install(std::move(chain));
        auto above = std::make_unique<Offset>();
        above->surfaces = {plate};
        auto next = std::make_unique<Offset>();
        // The second offset is made of the result of the first, at heights of 1 and 2. A turned
        // plate therefore has to be made up for once: if both flipped, or neither knew, the upper
        // one would end elsewhere.
        next->surfaces = {install(std::move(above)).surfaces[0].results[0].value};
        const Offset& second = install(std::move(next));

        mo_srf_node_reverse_dir(plate, change);
        MSG_send_update();
        // The single command and the chain tool must give the same answer for the same input.
        for (MO_Curve_on_Surface* its :
             {onPlate.curves[0].onSurface[0].value, chainOnPlate.chains[0].first.onSurface[0].value}) {
            const MoContact drawn(DagNodeInstance(plate), its);
            EXPECT_NEAR(drawn.evaluateEnd(MoContact::Start)->point.y(), 11, 1e-3) << int(change);
        }
        EXPECT_NEAR(at(second.surfaces[0].results[0], 0.3, 0.3)[2], 2, 1e-6) << int(change);
    }
}

/// Where two surfaces meet, the line would run the other way.
TEST_F(Offsets, OfIntersectionsStayOnTheirSide) {
    // The floor lies at z = 0 and the wall stands at x = 8, so they meet in a line along y.
    Dag_node *const floor = sheet({0, 0, 0}, {20, 0, 0}, {0, 20, 0}), *const wall =
                                                                          sheet({8, -5, -5}, {0, 30, 0},
                                                                                {0, 0, 30});
    auto meeting = std::make_unique<Intersect>();
    meeting->first = wall, meeting->target = floor;
    const Intersect& met = install(std::move(meeting));
    auto beside = std::make_unique<Offset>();
    beside->curves.emplace_back(MoContact(DagNodeInstance(floor), met.onTarget[0].value));
    const Offset& drawn = install(std::move(beside));
    // The offset is drawn at x = 7 or 9, whichever side it takes. The test doesn't ask which, only
    // that it stays.
    const auto x = [&] {
        const MoContact its(DagNodeInstance(floor), drawn.curves[0].onSurface[0].value);
        return its.evaluateEnd(MoContact::Start)->point.x();
    };
    const double before = x();
    // Either surface is turned in its turn and stays so. The wall comes first: it isn't what the
    // offset lies on, but the direction of the meeting line may still depend on it.
    for (Dag_node* turned : {wall, floor}) {
        mo_srf_node_reverse_dir(turned, UvChange::ReverseU);
        MSG_send_update();
        EXPECT_NEAR(x(), before, 1e-3);
    }
}

/// A wall that is turned parts the curve at its seam. Its further part closes a bay with the new offset, which doesn't go along itself.
TEST_F(Offsets, OfPartedCurvesDontGoAlongThemselves) {
    const double foot[] = {0, 0, 0}, top[] = {0, 0, 40};
    Dag_node* const cone = add(zq_srf_cne(foot, top, 50, 10));
    auto thrown = std::make_unique<Project>();
    thrown->curves = {MoContact(DagNodeInstance(line({{-60, 20, 50}, {60, 20, 50}})))};
    thrown->surface = cone;
    const Project& drawn = install(std::move(thrown));
    // The return type is written out, as a plain auto would copy the command instead of referring
    // to the installed one.
    const auto offset = [&]() -> const Offset& {
        auto made = std::make_unique<Offset>();
        made->curves.emplace_back(MoContact(DagNodeInstance(cone), drawn.results[0].value));
        made->distance = 3, made->spanFactor = 100;
        return install(std::move(made));
    };
    // This first offset stays in the scene and has to cope with the parted curve as well; its
    // reference isn't needed.
    offset();
    DagTransform turned = DAG_transform_get(cone);
    // Carries the seam of the cone across the thrown line, which is why there are two results
    // afterwards.
    turned.rotation[2] = 30;
    DAG_transform_set(cone, turned);
    MSG_send_dag_modified(cone);
    MSG_send_update();
    ASSERT_EQ(drawn.results.size(), 2u);
    // A new offset of one part must take just that part, although the other part and the earlier
    // offset are near enough to go on from it.
    EXPECT_EQ(offset().curves.size(), 1u);
}

/// Moved like that, a square lies where it was, and isn't turned over.
TEST_F(Offsets, GoRoundWithSquares) {
    Dag_node* const square = sheet({-10, -10, 0}, {20, 0, 0}, {0, 20, 0});
    auto above = std::make_unique<Offset>();
    above->surfaces = {square};
    // The line is drawn on the result of an offset, so a wrong turn of that result would carry the
    // line along.
    const DagNodeInstance result(install(std::move(above)).surfaces[0].results[0].value);
    auto line = std::make_unique<Offset>();
    line->curves.emplace_back(MoContact(result, MO_CmdContact::AtV, 0.25));
    const Offset& drawn = install(std::move(line));

    DagTransform transform = DAG_transform_get(square);
    // Half a turn about the centre brings the square onto itself: its corners cover the same
    // places, and only their order tells that it has moved.
    transform.rotation[2] = 180;
    DAG_transform_set(square, transform);
    MSG_send_dag_modified(square);
    MSG_send_update();
    const MoContact its(result, drawn.curves[0].onSurface[0].value);
    // A quarter of v is y = -5, and the offset of 1 puts the line at -4. Half a turn takes it to
    // 4; a square that was turned over or left alone would give another value.
    EXPECT_NEAR(its.evaluateEnd(MoContact::Start)->point.y(), 4, 1e-3);
}

TEST_F(Offsets, CurvesOnSurfacesHaveTheirsThere) {
    const double corners[][3] = {{-5, -5, 0}, {5, -5, 0}, {-5, 5, 0}};
    Dag_node* const sheet = add(zq_srf_pln(corners[0], corners[1], corners[2]));
    const zq_surface& surface = *DAG_get_zq_surface(sheet);
    // The sheet goes from -5 to 5, so the curve in the middle of u runs along y at x = 0.
    const double middle = std::midpoint(surface.u.start(), surface.u.end());
    auto made = std::make_unique<Offset>();
    made->curves = {MoContact(DagNodeInstance(sheet), MO_CmdContact::AtU, middle)};
    made->distance = 2;
    Offset& offset = install(std::move(made));
    ASSERT_EQ(offset.curves[0].onSurface.size(), 1u);
    const auto place = [&] {
        const MoContact contact(DagNodeInstance(sheet), offset.curves[0].onSurface[0].value);
        return contact.middlePoint()->x();
    };
    EXPECT_NEAR(place(), -2, 1e-6) << "to the left";
    // The sign chooses the side: from 2 to the left it goes to 1 on the right, at x = 1.
    edit([&] { change(&offset, &Offset::distance, -1.); });
    MSG_send_update();
    EXPECT_NEAR(place(), 1, 1e-6);
}

TEST_F(Offsets, StayWhereCurvesOnSurfacesAreTurnedAndDrawnAnew) {
    Dag_node* const ground = sheet({0, 0, 0}, {10, 0, 0}, {0, 10, 0});
    const double from[] = {0.1, 0.3, 0}, to[] = {0.9, 0.5, 0};
    MO_Curve_on_Surface* const drawn = DAG_create_curve_on_surface(ground, zq_bs_line_2pt(from, to));
    // Gives a contact on the same curve that is limited to a stretch of its parameters.
    const auto partOf = [&](double min, double max) {
        MO_CmdContact part = MoContact(DagNodeInstance(ground), drawn).contact();
        part.min = min, part.max = max;
        return MoContact(PickRecord{part, DagNodeInstance(ground)});
    };
    // The curve as it is, one part of it, and two parts in one command, four offsets in all. The
    // two parts mirror each other, so mixing them up when the curve is turned would show.
    const std::vector<MoContact> inputs[] = {
        {partOf(0, 0)}, {partOf(0.1, 0.4)}, {partOf(0.1, 0.4), partOf(0.6, 0.9)}};
    std::vector<const Offset*> offsets;
    for (const auto& curves : inputs) {
        auto made = std::make_unique<Offset>();
        made->curves.assign(curves.begin(), curves.end());
        made->distance = 0.5;
        offsets.push_back(&install(std::move(made)));
    }
    // Places are given in u and v of the ground, which is enough as the ground itself never
    // changes here.
    const auto middles = [&] {
        std::vector<qxLinear::Point> all;
        for (const Offset* offset : offsets)
            for (const CurveToOffset& curve : offset->curves) {
                const zq_spline& its = *curve.onSurface.at(0)->spline;
                all.push_back(nurbs::pointAt(its, std::midpoint(its.start(), its.end())));
            }
        return all;
    };
    const std::vector<qxLinear::Point> before = middles();
    // The middle of a part lies elsewhere than the middle of the curve, so the ranges were heeded
    // when the offsets were made.
    EXPECT_GT(distance(before[0], before[1]), 0.1);
    const auto expectStay = [&](const char* when) {
        for (size_t i = 0; i < before.size(); ++i)
            EXPECT_NEAR(distance(middles()[i], before[i]), 0, 1e-6) << i << when;
    };
    // Turned, put back, turned, and then drawn anew in the same direction, where nothing may be
    // turned round again.
    for (const bool isTurned : {true, false, true, true}) {
        edit([&] {
            // Once the ends are swapped, the stretch from 0.1 to 0.4 is the one from 0.6 to 0.9,
            // and left becomes right. Both have to be made up for if the offset is to stay.
            DAG_replace_curve_on_surface(drawn,
                                         isTurned ? zq_bs_line_2pt(to, from) : zq_bs_line_2pt(from, to));
            MSG_send_update();
        });
        expectStay("");
    }
    // One for each pass of the loop, which takes the curve back to how it was first drawn.
    undo(), undo(), undo(), undo();
    expectStay(", undone");
}

/// Its section may run the other way round by then.
TEST_F(Offsets, StayOutsideAHoleWithCornersWhosePlateIsTurnedRound) {
    const double down[] = {0, 0, -1};
    Dag_node* const plate = sheet({-50, -50, 0}, {100, 0, 0}, {0, 100, 0});
    // A triangle with corners at (0, 0), (20, 0) and (0, 12), closed by repeating its first point.
    // It lies at z = 9, and the tube goes 20 down from there, so it passes through the plate at 0.
    Dag_node* const outline = line({{0, 0, 9}, {20, 0, 9}, {0, 12, 9}, {0, 0, 9}});
    Dag_node* const tube =
        DAG_new_surface_node(zq_srf_extr_bs(DAG_get_zq_spline(outline), down, 20, 0, 1), "tube");
    DAG_insert_below(VO_getWorld(), tube);
    auto cut = std::make_unique<Intersect>();
    cut->first = tube, cut->target = plate;
    install(std::move(cut));
    // In shares of the plate, which goes from -50 to 50: 0.54 is 4 in both directions, well inside
    // the triangle.
    const std::pair<double, double> inside[] = {{0.54, 0.54}};
    ASSERT_TRUE(mo_trim_node_with_picks(plate, TrimSide::Discard, inside));
    auto made = std::make_unique<Offset>();
    zq_for_ring_edges(DAG_get_first_trim_region(plate), [&](zq_tedge* edge) {
        MoContact its(DagNodeInstance(plate), edge);
        // Goes from the trimmed edge to the curve that it was cut along. The outer border of the
        // plate has no such curve and is left out, so the three sides of the hole remain.
        if (its.leaveTrimEdge() && its.contact().curve) made->curves.emplace_back(its);
    });
    ASSERT_EQ(made->curves.size(), 3);
    made->distance = 2;
    const Offset& offset = install(std::move(made));
    // Places are taken to space here. Turning the plate changes its u and v, so the same place
    // would have other parameters before and after.
    const auto middles = [&] {
        std::vector<qxLinear::Point> all;
        for (const CurveToOffset& curve : offset.curves) {
            const zq_spline& its = *curve.onSurface.at(0)->spline;
            const auto uv = nurbs::pointAt(its, std::midpoint(its.start(), its.end()));
            all.push_back(nurbs::pointAt(*DAG_get_zq_surface(plate), uv.x(), uv.y()));
        }
        return all;
    };
    const std::vector<qxLinear::Point> before = middles();
    // The plate isn't turned back in between, so the second and third changes start from one that
    // is already turned.
    for (const UvChange way : {UvChange::ReverseU, UvChange::ReverseV, UvChange::Swap}) {
        edit([&] { mo_srf_node_reverse_dir(plate, way), MSG_send_update(); });
        EXPECT_EQ(offset.command()->status, 0);
        for (size_t i = 0; i < before.size(); ++i)
            EXPECT_NEAR(distance(middles()[i], before[i]), 0, 1e-3) << int(way) << ' ' << i;
    }
}

TEST_F(Offsets, BeyondTheEdgesThereAreNone) {
    Dag_node* const plate = sheet({0, 0, 0}, {20, 0, 0}, {0, 20, 0});
    // Goes through the linked list of curves on the plate, which both commands add to and take
    // from.
    const auto curvesOn = [=] {
        int count = 0;
        for (auto* its = DAG_get_curves_on_surface(plate); its; its = its->next) ++count;
        return count;
    };
    const MoContact middle(DagNodeInstance(plate), MO_CmdContact::AtV, 0.5),
        edge(DagNodeInstance(plate), MO_CmdContact::AtV, 0);
    auto chain = std::make_unique<CurveOffsetTool>();
    chain->chains.emplace_back(middle);
    auto single = std::make_unique<Offset>();
    single->curves.emplace_back(middle);
    CurveOffsetTool& tool = install(std::move(chain));
    Offset& offset = install(std::move(single));
    // The middle is 10 from the border, so 15 would fall off the plate and 1 fits. Coming back to
    // 15 checks that curves which were there are taken away again.
    for (const double distance : {15., 1., 15.}) {
        change(&tool, &CurveOffsetTool::distance, distance), change(&offset, &Offset::distance, distance);
        MSG_send_update();
        // One curve for each of the two commands while there is room, and none at all otherwise;
        // an old curve must not be left lying on the plate.
        EXPECT_EQ(curvesOn(), distance < 10 ? 2 : 0);
        EXPECT_EQ(tool.command()->status, distance < 10 ? 0 : CurveOffsetTool::NotAllMade);
        EXPECT_EQ(offset.command()->status, distance < 10 ? 0 : 1);
    }
    auto both = std::make_unique<CurveOffsetTool>();
    both->chains.emplace_back(edge);
    // On the border, one of the two sides always falls off the plate. That is no failure as long
    // as the other can be made.
    both->bothSides = true;
    install(std::move(both));  // expects a status of 0
    // The earlier two commands are left at 15 and have no curve, so the one that is counted
    // belongs to this tool.
    EXPECT_EQ(curvesOn(), 1);
}

/// A window in a pipe, drawn in two parts because the surface has its seam there.
TEST_F(Offsets, ChainsRunOnOverTheSeam) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 20};
    Dag_node* const pipe = add(zq_srf_cyl(from, to, 5));
    const zq_surface& s = *DAG_get_zq_surface(pipe);
    auto made = std::make_unique<CurveOffsetTool>();
    std::vector<Input<MoContact>> chain;
    // The part in front goes from low to high, and the one behind from high to low. So the first
    // ends where the second begins, across the seam, and together they close the window.
    for (const bool isBehind : {false, true}) {
        const double seam = isBehind ? s.u.end() : s.u.start(),
                     aside = seam + (isBehind ? -0.1 : 0.1) * (s.u.end() - s.u.start()),
                     low = std::lerp(s.v.start(), s.v.end(), isBehind ? 0.7 : 0.3),
                     high = std::lerp(s.v.start(), s.v.end(), isBehind ? 0.3 : 0.7);
        // Degree 1 with three spans: straight from corner to corner, open towards the seam.
        zq_spline* part = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 3, 0, ZQ_FORM_OPEN, 1);
        const double corners[][2] = {{seam, low}, {aside, low}, {aside, high}, {seam, high}};
        for (int i = 0; i < 4; ++i)
            for (const int c : {0, 1}) part->cv(i)[c] = corners[i][c];
        chain.emplace_back(MoContact(DagNodeInstance(pipe), DAG_create_curve_on_surface(pipe, part)));
    }
    made->chains.emplace_back(chain);
    made->distance = 1;
    const CurveOffsetTool& tool = install(std::move(made));
    double length = 0;
    // Measured in space, as u and v of a pipe aren't lengths. All curves of the first side are
    // added up, however they are parted at the seam.
    for (const MO_Curve_on_Surface* curve : tool.chains[0].first.onSurface)
        length += zq_len_bs(
            MoContact(DagNodeInstance(pipe), const_cast<MO_Curve_on_Surface*>(curve)).xyzCurve(true), 1e-4);
    double own = 0;
    for (const MoContact& part : chain) own += zq_len_bs(part.xyzCurve(true), 1e-4);
    // A rectangle that is moved outwards by 1 is 2 longer on each of its four sides, which makes
    // 8. Inwards it loses as much, hence the absolute value. Parts that didn't meet at the seam
    // would give another sum.
    EXPECT_NEAR(std::abs(length - own), 8, 1e-3) << "one wider or narrower on all sides";
}

TEST_F(Offsets, TrimsAndCreasesComeAlong) {
    // An L of two straight legs, drawn out to a single surface with a crease between two flat
    // facets.
    Dag_node* const profile = line({{{0, 0, 0}}, {{5, 0, 0}}, {{5, 0, 5}}});
    const double way[] = {0, 1, 0};
    Dag_node* const angle = add(zq_srf_extr_bs(DAG_get_zq_spline(profile), way, 4, 0, 1));
    auto made = std::make_unique<Offset>();
    made->surfaces = {angle};
    Offset& offset = install(std::move(made));
    EXPECT_EQ(offset.results().size(), 1u) << "flat facets stay joined";
    change(&offset, &Offset::cutFacets, true);
    MSG_send_update();
    ASSERT_EQ(offset.results().size(), 2u);
    // Cut apart, each facet is merely shifted and keeps its 5 by 4. Facets that were lengthened or
    // shortened to meet at the crease would not be 20.
    for (Dag_node* result : offset.results())
        EXPECT_NEAR(zq_area_srf(DAG_get_zq_surface(result), 1e-6), 20, 1e-6);
    // Turning the setting off must join them to one again and take the second result away.
    change(&offset, &Offset::cutFacets, false);
    MSG_send_update();
    EXPECT_EQ(offset.results().size(), 1u);
}

/// The floors of recesses or engraved letters, or the panes of windows: users keep pieces of the offset, and then cut the panel open above
/// them, one after the other. Seen at a slant, holes lie a little beside their floors, and panes are
/// wider than their windows.
TEST_F(Offsets, StayWhereUsersHaveKeptThemBelowHoles) {
    const auto throwOn = [](Dag_node* surface, Dag_node* outline) {
        auto thrown = std::make_unique<Project>();
        thrown->curves.emplace_back(on(outline)), thrown->surface = surface, thrown->tolerance = 1e-3;
        install(std::move(thrown));
    };
    const auto cut = [](Dag_node* surface, TrimSide side, std::initializer_list<double> places) {
        std::vector<std::pair<double, double>> picks;
        // Picks are in shares of the sheet, which is 20 wide: 14 becomes 0.7, and 0.5 is y = 10,
        // where move puts the outlines.
        for (const double x : places) picks.emplace_back(x / 20, 0.5);
        EXPECT_TRUE(mo_trim_node_with_picks(surface, side, picks));
        MSG_send_update();
    };
    const auto outlineAt = [](double radius, double x) {
        Dag_node* const outline = circle(radius, 9);
        move(outline, x);
        return outline;
    };
    // Adds up all regions that are left, since a surface that has been cut into pieces has several
    // of them.
    const auto areaLeft = [](Dag_node* surface) {
        double area = 0;
        zq_for_ring(DAG_get_first_trim_region(surface),
                    [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-9); });
        return area;
    };
    struct Case {
        double hole, aside;
    };
    // Holes are wider than the pieces below, just as wide, as wide but beside them, or narrower.
    // Each case is tried with and without a window that the offset has had from its beginning.
    for (const bool hasWindow : {false, true})
        for (const auto [hole, aside] : {Case{2, 0}, Case{1.5, 0}, Case{1.5, 0.4}, Case{1.2, 0}}) {
            SCOPED_TRACE(testing::Message()
                         << "window " << hasWindow << ", hole " << hole << ", aside " << aside);
            Dag_node* const panel = sheet({0, 0, 0}, {20, 0, 0}, {0, 20, 0});
            if (hasWindow) throwOn(panel, outlineAt(1, 3)), cut(panel, TrimSide::Discard, {3});
            auto made = std::make_unique<Offset>();
            made->surfaces = {panel};
            Dag_node* const floor = install(std::move(made)).results().at(0);
            // Both outlines are thrown on before anything is cut, so that one cut can keep two
            // discs and drop all that lies around them.
            for (const double x : {8., 14.}) throwOn(floor, outlineAt(1.5, x));
            cut(floor, TrimSide::Keep, {8, 14});
            const double kept = areaLeft(floor);
            // Two discs of radius 1.5, 2.25 * pi each, about 14.14 together.
            ASSERT_NEAR(kept, 4.5 * M_PI, 0.02);
            for (const double x : {8., 14.}) {
                Dag_node* const outline = outlineAt(hole, x + aside);
                throwOn(panel, outline), cut(panel, TrimSide::Discard, {x});
                // The new hole lies above a disc that the user chose to keep. If it were passed on
                // like any other trim, the disc would be lost or would shrink.
                EXPECT_NEAR(areaLeft(floor), kept, 0.02);
                // The outline goes away by 4 and comes back. On its way the second one passes over
                // the first disc, which must not be bitten into for good.
                for (const double to : {x - 4, x + aside}) move(outline, to);
                EXPECT_NEAR(areaLeft(floor), kept, 0.02);
            }
        }
}

/// Whether the window was there first or came later: who has kept more than a pane gets the hole, however wide that becomes.
TEST_F(Offsets, KeptAsFramesFollowTheirWindows) {
    // Draws a circle, cuts the surface along it, and gives back a function that changes its radius
    // later.
    const auto drawOn = [](Dag_node* surface, double radius, TrimSide side, double place) {
        Dag_node* const outline = circle(1, 9);
        // Captures by value, since it is called after drawOn has returned. The circle has a radius
        // of 1, so its scale is its radius.
        const auto size = [=](double its) {
            DagTransform transform = DAG_transform_get(outline);
            transform.scale[0] = transform.scale[1] = its;
            transform.translation[0] = transform.translation[1] = 10;
            DAG_transform_set(outline, transform);
            MSG_send_dag_modified(outline);
            MSG_send_update();
        };
        // Sized before it is thrown, so the first cut already follows the wanted outline.
        size(radius);
        auto thrown = std::make_unique<Project>();
        thrown->curves.emplace_back(on(outline)), thrown->surface = surface, thrown->tolerance = 1e-3;
        install(std::move(thrown));
        const std::pair at(place / 20, 0.5);
        EXPECT_TRUE(mo_trim_node_with_picks(surface, side, {&at, 1}));
        MSG_send_update();
        return size;
    };
    for (const bool isWindowFirst : {false, true}) {
        SCOPED_TRACE(isWindowFirst);
        Dag_node* const panel = sheet({0, 0, 0}, {20, 0, 0}, {0, 20, 0});
        // The centre is discarded, which opens the panel in the middle of a circle of radius 2.
        const auto cutWindow = [&] { return drawOn(panel, 2, TrimSide::Discard, 10); };
        std::function<void(double)> window, border;
        if (isWindowFirst) window = cutWindow();
        auto made = std::make_unique<Offset>();
        made->surfaces = {panel};
        Dag_node* const frame = install(std::move(made)).results().at(0);
        // Picked 3 from the centre, between the window of 2 and the border of 4. That keeps a ring
        // if the window is there already, and a full disc if it comes later.
        border = drawOn(frame, 4, TrimSide::Keep, 13);
        if (!isWindowFirst) window = cutWindow();
        const auto expectRing = [&](double inner, double outer) {
            double area = 0;
            zq_for_ring(DAG_get_first_trim_region(frame),
                        [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-9); });
            EXPECT_NEAR(area, M_PI * (outer * outer - inner * inner), 0.05) << inner << " " << outer;
        };
        // Either way, 12 * pi must be left: where the window came last, it has to go through the
        // disc that was kept.
        expectRing(2, 4);
        for (const double radius : {3.7, 2.}) window(radius), expectRing(radius, 4);
        // The window grows to 5 while the border is still at 4, which leaves no ring at all for a
        // moment. It has to be there again when the border follows to 6.
        for (const double radius : {5., 2.})
            window(radius), border(radius + 1), expectRing(radius, radius + 1);
        // The other order: the border shrinks to 3 first, while the window is still at 5, and then
        // the window follows to 2.
        for (const double radius : {5., 2.})
            border(radius + 1), window(radius), expectRing(radius, radius + 1);
    }
}

/// One offset serves several windows: of each part, its own holes are known, wherever they go meanwhile.
TEST_F(Offsets, KeptAsFramesAndPanesKnowTheirWindows) {
    struct Ring {
        double radius, x;
    };
    // The outlines are circles of radius 1 about their origin, so scale and translation are the
    // radius and the place.
    const auto put = [](Dag_node* outline, Ring to) {
        DagTransform transform = DAG_transform_get(outline);
        transform.scale[0] = transform.scale[1] = to.radius;
        transform.translation[0] = to.x, transform.translation[1] = 10;
        DAG_transform_set(outline, transform);
        MSG_send_dag_modified(outline);
        MSG_send_update();
    };
    // Gives back the outline and not the command, because the tests below move that later and the
    // cuts follow it.
    const auto throwOn = [&](Dag_node* surface, Ring its) {
        Dag_node* const outline = circle(1, 9);
        put(outline, its);
        auto thrown = std::make_unique<Project>();
        thrown->curves.emplace_back(on(outline)), thrown->surface = surface, thrown->tolerance = 1e-3;
        install(std::move(thrown));
        return outline;
    };
    const auto cut = [](Dag_node* surface, TrimSide side, std::initializer_list<double> places) {
        std::vector<std::pair<double, double>> picks;
        for (const double x : places) picks.emplace_back(x / 20, 0.5);
        EXPECT_TRUE(mo_trim_node_with_picks(surface, side, picks));
        MSG_send_update();
    };
    Dag_node* const panel = sheet({0, 0, 0}, {20, 0, 0}, {0, 20, 0});
    Dag_node* const first = throwOn(panel, {3, 5});
    cut(panel, TrimSide::Discard, {5});
    auto made = std::make_unique<Offset>();
    made->surfaces = {panel};
    Dag_node* const kept = install(std::move(made)).results().at(0);
    // On the offset, a border of 3.5 goes round the window of 3, and a disc of 2 is drawn where
    // the panel is still whole.
    throwOn(kept, {3.5, 5}), throwOn(kept, {2, 15});
    // 8.25 is 3.25 from the centre of the window, within the narrow ring between 3 and 3.5. The
    // other pick keeps the disc.
    cut(kept, TrimSide::Keep, {8.25, 15});
    const auto expectLeft = [&](const char* when, double window) {
        double area = 0;
        zq_for_ring(DAG_get_first_trim_region(kept),
                    [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-9); });
        // The frame is what lies between its border and the window, and the pane is always a full
        // disc: at first pi * (12.25 - 9 + 4), about 22.8.
        EXPECT_NEAR(area, M_PI * (3.5 * 3.5 - window * window + 2 * 2), 0.03) << when;
    };
    expectLeft("a frame and a pane", 3);
    // As wide as the pane and right above it, so it is the pane's window and must not cut it away.
    Dag_node* const second = throwOn(panel, {2, 15});
    cut(panel, TrimSide::Discard, {15});
    expectLeft("the pane has got its window", 3);
    struct Move {
        const char* name;
        Dag_node* window;
        Ring to;
        double left;
    };
    // The moves build on each other. After the first one the frame's window stays at 3.2, so all
    // the others expect that as well, and only the pane's window goes about. At 18.5 it reaches to
    // 20.5, beyond the panel.
    for (const auto& [name, window, to, left] : {Move{"the frame's window is wider", first, {3.2, 5}, 3.2},
                                                 {"the pane's is aside", second, {2, 16}, 3.2},
                                                 {"it meets the border", second, {2, 18.5}, 3.2},
                                                 {"it is back", second, {1.8, 15}, 3.2}}) {
        put(window, to);
        expectLeft(name, left);
    }
    // At 1 the window reaches to -2 and so meets the border of the panel. Back at 5, the frame has
    // to know it for its own again.
    put(first, {3, 1}), put(first, {3, 5});
    expectLeft("the frame's window was on the border", 3);
}

TEST_F(Offsets, KeptAsPanesStayBelowTheirWindowsInFiles) {
    Dag_node* const panel = sheet({0, 0, 0}, {20, 0, 0}, {0, 20, 0});
    auto made = std::make_unique<Offset>();
    made->surfaces = {panel};
    Dag_node* const pane = install(std::move(made)).results().at(0);
    // Names are needed because the file is read into other nodes: pointers from before don't lead
    // to them.
    DAG_set_name(pane, "pane");
    // The pane is cut first, to a radius of 3, and the panel then gets its window of 2.5 above it.
    for (Dag_node* const surface : {pane, panel}) {  // the pane is wider than its window
        Dag_node* const outline = circle(surface == pane ? 3 : 2.5, 9);
        DAG_set_name(outline, surface == pane ? "border" : "window");
        move(outline, 10);
        auto thrown = std::make_unique<Project>();
        thrown->curves.emplace_back(on(outline)), thrown->surface = surface, thrown->tolerance = 1e-3;
        install(std::move(thrown));
        const std::pair middle(0.5, 0.5);
        const TrimSide side = surface == pane ? TrimSide::Keep : TrimSide::Discard;
        EXPECT_TRUE(mo_trim_node_with_picks(surface, side, {&middle, 1}));
        MSG_send_update();
    }
    // Takes the first child out from below the world until none is left, which is also what ends
    // the loop.
    while (Dag_node* const first = DAG_get_first_child(VO_getWorld()))
        DAG_insert_beside(VO_getWorld(), first);  // files have no others
    VO_Universe* read = nullptr;
    commands_test::readBack(read);
    // Moves the window that was read, which makes the commands from the file run. It reaches from
    // 7.7 to 12.7 and so stays above the pane from 7 to 13.
    move(commands_test::findNamed("window"), 10.2);
    const zq_face* const left = DAG_get_first_trim_region(commands_test::findNamed("pane"));
    // The whole disc of radius 3. Cut by the window, it would have lost most of its area.
    EXPECT_NEAR(zq_mp_area_fac(left, 1e-9), 9 * M_PI, 0.02);
    // The undo steps are dropped before the universe they may refer to is freed. The fixture's own
    // universe is put back last, for what follows the test.
    qxUndo::getInstalledManager()->clear();
    VO_freeUniverse(&read, false);
    VO_setUniverse(m_universe);
}

/// Each goes on as what stands there, for whoever has built on it.
TEST_F(Offsets, KeepTheirPiecesAndWallsWhereSurfacesAreTurnedRound) {
    Dag_node* const profile = line({{{0, 0, 0}}, {{5, 0, 0}}, {{5, 0, 5}}});
    const double way[] = {0, 1, 0};
    Dag_node* const angle = add(zq_srf_extr_bs(DAG_get_zq_spline(profile), way, 4, 0, 1));
    auto pieces = std::make_unique<Offset>();
    pieces->surfaces = {angle}, pieces->cutFacets = true;
    auto shell = std::make_unique<SurfaceOffsetTool>();
    shell->surfaces.push_back(DagNodeInstance(angle)), shell->makesWalls = true;
    // A copy of the list: these nodes are compared later, whatever the commands list by then.
    std::vector<Dag_node*> made = install(std::move(pieces)).results();
    const SurfaceOffsetTool& tool = install(std::move(shell));
    made.insert(made.end(), tool.walls.begin(), tool.walls.end());
    // Two pieces of the offset and at least four walls round the outer edges of the shell.
    ASSERT_GE(made.size(), 6u);

    const auto boxOf = [](const Dag_node* node) {
        zq_mmbox box;
        zq_box_get(DAG_get_zq_surface(node), &box);
        return box;
    };
    std::vector<zq_mmbox> before;
    // One box for each node, in the order of made. It isn't enough that some node stands at each
    // place: the same one has to, since others may have been built on it.
    for (const Dag_node* node : made) before.push_back(boxOf(node));
    for (const UvChange change : {UvChange::ReverseU, UvChange::ReverseV, UvChange::Swap}) {
        edit([&] { ASSERT_TRUE(mo_srf_node_reverse_dir(angle, change)); });
        MSG_send_update();
        for (size_t i = 0; i < made.size(); ++i)
            for (const int c : {0, 1, 2}) {
                EXPECT_NEAR(boxOf(made[i]).min[c], before[i].min[c], 1e-3) << int(change) << " " << i;
                EXPECT_NEAR(boxOf(made[i]).max[c], before[i].max[c], 1e-3) << int(change) << " " << i;
            }
    }
}

/// A floor with a hole and a curve, a wall on its edge, and a pipe that stands alone.
class OffsetShells : public Offsets {
 protected:
    // The floor comes first, since ring and trimAt measure by it. The hole is cut before the tool
    // is installed, so the shell starts with a trimmed floor, a curve that is merely drawn at 0.7,
    // and the one at 0.4 that the hole was cut along.
    void SetUp() override {
        Offsets::SetUp();
        const double corners[][3] = {{0, 0, 0}, {10, 0, 0}, {0, 10, 0}, {0, 0, 5}}, from[] = {30, 0, 0},
                     to[] = {30, 0, 9};
        floor = add(zq_srf_pln(corners[0], corners[1], corners[2]));
        wall = add(zq_srf_pln(corners[0], corners[2], corners[3]));
        pipe = add(zq_srf_cyl(from, to, 3));
        drawn = DAG_create_curve_on_surface(floor, ring(0.7, 0.1));
        DAG_create_curve_on_surface(floor, ring(0.4, 0.1));
        trimAt(0.4);
        auto made = std::make_unique<SurfaceOffsetTool>();
        for (Dag_node* node : {floor, wall, pipe}) made->surfaces.push_back(DagNodeInstance(node));
        tool = &install(std::move(made));
    }
    /// In shares of the floor.
    zq_spline* ring(double at, double radius) const {
        const zq_surface& s = *DAG_get_zq_surface(floor);
        const double length = s.u.end() - s.u.start(), axis[] = {0, 0, 1};
        // The circle is drawn in the parameters of the floor, halfway along v. A share of 0.4 and
        // the radius 0.1 are both taken of the length of u.
        const double centre[] = {s.u.start() + at * length, std::midpoint(s.v.start(), s.v.end()), 0};
        return zq_bs_cir_CrN(centre, radius * length, axis);
    }
    void trimAt(double place) const { trimAt(floor, place); }
    // Discards the region round a place halfway along v. A closed curve must lie around that place
    // already, or there is no region of its own to discard.
    static void trimAt(Dag_node* sheet, double place) {
        const zq_surface& s = *DAG_get_zq_surface(sheet);
        const std::pair at(std::lerp(s.u.start(), s.u.end(), place), std::midpoint(s.v.start(), s.v.end()));
        ASSERT_TRUE(mo_trim_node_with_picks(sheet, TrimSide::Discard, {&at, 1}));
    }
    // Both arguments determine T, so the value must have exactly the type of the setting: -4. for
    // a distance, as -4 wouldn't compile. The change is one undo step, and the update follows it.
    template <class T>
    void set(T SurfaceOffsetTool::*setting, T value) {
        edit([&] { change(tool, setting, value); });
        MSG_send_update();
    }
    /// Where the floor's offset begins.
    double start() const {
        const Dag_node* node = tool->resultsOn(0)[0];
        const zq_surface& s = *DAG_get_zq_surface(node);
        zq_mmbox box;
        zq_box_get(DAG_get_first_trim_region(node)->outer, &box);
        return at(s, box.min[0], s.v.start())[0];
    }
    static zq_mmbox boxOf(const Dag_node* node) {
        zq_mmbox box;
        zq_box_get(DAG_get_zq_surface(node), &box);
        return box;
    }

    Dag_node *floor, *wall, *pipe;
    MO_Curve_on_Surface* drawn;
    // Belongs to the scene and not to the fixture. Tests that install a shell of their own put it
    // here, so that set works on that one.
    SurfaceOffsetTool* tool;
};

TEST_F(OffsetShells, FollowTheirSurfacesAndKeepWhatFails) {
    const std::vector<Dag_node*> results = tool->resultsOn(0);
    ASSERT_EQ(results.size(), 3u);
    EXPECT_NEAR(start(), 1, 1e-6) << "the wall stands in its way";
    // The floor's offset lies at z = 1 and ends the wall's there, just as the wall's ends the
    // floor's at x = 1.
    EXPECT_NEAR(boxOf(results[1]).min[2], 1, 1e-6);
    EXPECT_EQ(zq_ring_length(DAG_get_first_trim_region(results[0])->outer), 2) << "the hole";
    ASSERT_EQ(tool->surfaces[0].first.curves.size(), 1u) << "not the one along which the hole was cut";
    EXPECT_EQ(tool->surfaces[0].first.curves[0]->surfaceNode, results[0]);

    edit([&] { DAG_create_curve_on_surface(floor, ring(0.9, 0.03)); });
    MSG_send_update();
    EXPECT_EQ(tool->surfaces[0].first.curves.size(), 2u) << "drawn later";

    // The pipe has no room for so much.
    set(&SurfaceOffsetTool::distance, -4.);
    // The pipe has a radius of 3, so 4 inwards leaves nothing. The floor and the wall still
    // follow, which start() shows, and only the pipe's result stays behind.
    EXPECT_EQ(tool->command()->status, SurfaceOffsetTool::NotAllMade);
    EXPECT_EQ(tool->resultsOn(0), results);
    EXPECT_NEAR(start(), -4, 1e-6);
    // Still the result of the last distance that worked: centre 30, radius 3, offset 1. The flag
    // marks it as not up to date, and it is cleared once the pipe can be made again.
    EXPECT_NEAR(boxOf(results[2]).max[0], 34, 1e-6);
    EXPECT_TRUE(DAG_get_flag_80000(results[2]));
    undo();
    MSG_send_update();
    EXPECT_EQ(tool->command()->status, 0);
    EXPECT_FALSE(DAG_get_flag_80000(results[2]));
    EXPECT_NEAR(start(), 1, 1e-6);

    // What is cut off later doesn't count.
    trimAt(0.7);
    MSG_send_update();
    EXPECT_EQ(zq_ring_length(DAG_get_first_trim_region(results[0])->outer), 2);
    // The wall then begins at z = 3, above the floor's offset at 1, so they no longer meet and the
    // floor is offset up to its own border.
    lift(wall, 3);
    EXPECT_NEAR(start(), 0, 1e-6) << "nothing stands there any more";
    edit([&] { DAG_delete_node(pipe); });
    MSG_send_update();
    EXPECT_EQ(tool->resultsOn(0).size(), 2u);
    // The two must find each other again although the list of surfaces has become shorter
    // meanwhile.
    lift(wall, 0);
    EXPECT_NEAR(start(), 1, 1e-6);
}

TEST_F(OffsetShells, HaveTwoSidesAndWalls) {
    const std::vector<Dag_node*> first = tool->resultsOn(0);
    set(&SurfaceOffsetTool::bothSides, true);
    set(&SurfaceOffsetTool::makesWalls, true);
    // The first side keeps its nodes when the second one and the walls are added.
    EXPECT_EQ(tool->resultsOn(0), first);
    EXPECT_EQ(tool->resultsOn(1).size(), 3u);
    // Floor and wall share one edge, so three of the four are free on each.
    EXPECT_EQ(tool->walls.size(), 3u + 1 + 3 + 2) << "free edges, the hole's and the pipe's";
    ASSERT_TRUE(tool->group && tool->firstSide && tool->secondSide && tool->wallGroup);
    EXPECT_EQ(tool->firstSide->name, "Offset_Side1");
    // The sides and the walls have groups of their own, all below that of the tool.
    for (Dag_node* side : {tool->firstSide.value, tool->secondSide.value, tool->wallGroup.value})
        EXPECT_EQ(DAG_get_parent(side), tool->group.value);
    set(&SurfaceOffsetTool::bothSides, false);
    set(&SurfaceOffsetTool::makesWalls, false);
    EXPECT_EQ(tool->resultsOn(0), first);
    EXPECT_TRUE(tool->resultsOn(1).empty());
    EXPECT_TRUE(tool->walls.empty());
    // The name tells of a number only while there are two sides.
    EXPECT_EQ(tool->firstSide->name, "Offset");
    // Four settings were changed, so four steps lead back. The second group and that of the walls
    // must be gone then, not merely empty.
    for (int i = 0; i < 4; ++i) undo();
    MSG_send_update();
    EXPECT_EQ(tool->resultsOn(0), first);
    EXPECT_FALSE(tool->secondSide || tool->wallGroup);

    set(&SurfaceOffsetTool::makesWalls, true);
    set(&SurfaceOffsetTool::distance, 0.);
    EXPECT_TRUE(tool->walls.empty()) << "without any height";
}

/// Two flanges that are folded back below a sheet have no room for their thickness. Who moves something else is told so, too.
TEST_F(OffsetShells, TellWhereTheyStayOpen) {
    auto made = std::make_unique<SurfaceOffsetTool>();
    // Each flange is 25 long and leans by 30 degrees: 21.65 across and 12.5 up. The section runs
    // from x = -8.35 to 21.65 on the ground, back to 0 at the upper height, over to 50, back to
    // 28.35 and out to 58.35.
    const double in = 25 * std::cos(M_PI / 6), up = 12.5,
                 section[][2] = {{in - 30, 0}, {in, 0}, {0, up}, {50, up}, {50 - in, 0}, {80 - in, 0}};
    // Six points make five plates, each given by two neighbouring points and drawn out along y
    // from 100 to 180.
    for (int i = 0; i < 5; ++i) {
        const auto& [from, low] = section[i];
        const auto& [to, high] = section[i + 1];
        const double a[] = {from, 100, low}, b[] = {to, 100, high}, c[] = {from, 180, low};
        made->surfaces.push_back(DagNodeInstance(add(zq_srf_pln(a, b, c))));
    }
    // Stands apart from the bent sheet, so lifting it leaves the gap as it is.
    made->surfaces.push_back(DagNodeInstance(pipe));
    made->distance = -2, made->makesWalls = true;
    // The status is expected at once, since install would otherwise demand 0.
    tool = &install(std::move(made), SurfaceOffsetTool::StaysOpen);
    lift(pipe, 3);
    // The update was about the pipe alone, but the status is that of the whole shell and must not
    // turn to 0.
    EXPECT_EQ(tool->command()->status, SurfaceOffsetTool::StaysOpen);
    set(&SurfaceOffsetTool::distance, 2.);
    EXPECT_EQ(tool->command()->status, 0);
}

/// A funnel, whose offset ends in a point of its own, as a user gets it. Where nothing is left of it, the last one stays.
TEST_F(OffsetShells, HaveTheirOwnTips) {
    const double tip[] = {0, 0, 0}, rim[] = {50, 0, 40};
    const ZqOwned<zq_spline> side(zq_bs_line_2pt(tip, rim));
    Dag_node* const funnel = add(MO_revolve_surface(*side, {}, {}, 1e-3).release());
    // Where the funnel is moved by d along its normals, its tip goes d * size / 50 along the axis,
    // 1.92 for 1.5. The radius of the rim shrinks by d * 40 / size, so nothing is left at 50 *
    // size / 40, about 80.
    const double size = std::hypot(50, 40), lowest = 1.5 * size / 50, most = 50 * size / 40;
    auto single = std::make_unique<Offset>();
    single->surfaces.push_back(funnel), single->distance = 1.5;
    Offset& alone = install(std::move(single));
    EXPECT_NEAR(boxOf(alone.results()[0]).min[2], lowest, 1e-6);

    auto made = std::make_unique<SurfaceOffsetTool>();
    made->surfaces.push_back(DagNodeInstance(funnel));
    made->distance = 1.5, made->makesWalls = true;
    tool = &install(std::move(made));
    EXPECT_NEAR(boxOf(tool->resultsOn(0)[0]).min[2], lowest, 1e-6);
    set(&SurfaceOffsetTool::distance, 1.01 * most);
    EXPECT_EQ(tool->command()->status, SurfaceOffsetTool::NotAllMade);
    set(&SurfaceOffsetTool::distance, 0.99 * most);
    EXPECT_EQ(tool->command()->status, 0);

    // Outwards it is closed as well, and stays so when the funnel gets a window.
    change(&alone, &Offset::distance, -1.5), MSG_send_update();
    // The area of a cone is pi times the sine of its half angle times the square of its slant.
    // Outwards, the slant grows by 1.5 * 40 / 50 = 1.2 up to the new tip.
    const double slant = size + 1.5 * 40 / 50, whole = M_PI * 50 / size * slant * slant;
    const auto areaOfOffset = [&] {
        Dag_node* const node = alone.results()[0];
        const zq_face* const faces = DAG_get_first_trim_region(node);
        // An untrimmed surface has no regions and is measured as a whole; with a window, only what
        // is left counts.
        return faces ? zq_mp_area_fac(faces, 1e-6) : zq_area_srf(DAG_get_zq_surface(node), 1e-6);
    };
    EXPECT_NEAR(boxOf(alone.results()[0]).min[2], -lowest, 1e-6);
    EXPECT_NEAR(areaOfOffset(), whole, 1e-3);
    const zq_surface& s = *DAG_get_zq_surface(funnel);
    const double axis[] = {0, 0, 1},
                 at[] = {std::midpoint(s.u.start(), s.u.end()), std::midpoint(s.v.start(), s.v.end()), 0};
    DAG_create_curve_on_surface(funnel, zq_bs_cir_CrN(at, 0.1, axis));
    trimAt(funnel, 0.5);
    MSG_send_update();
    const double window = whole - areaOfOffset();
    // The window has to come through to the offset, but must not take the tip or a large part with
    // it. Its exact size isn't tested.
    EXPECT_GT(window, 1);
    EXPECT_LT(window, 0.1 * whole);
    EXPECT_NEAR(boxOf(alone.results()[0]).min[2], -lowest, 1e-6);
}

/// Half a can, whose lids were turned about the middle of their straight side: each has its offset on a plane, with the line that is drawn on
/// it, and on both sides.
TEST_F(OffsetShells, OfHalfLidsHaveTheirLines) {
    const double foot[] = {0, 0, 0}, top[] = {0, 0, 40}, rim[] = {20, 0, 0}, upper[] = {20, 0, 40},
                 back[] = {-20, 0, 0}, low[] = {0.7, 0.4}, high[] = {0.4, 0.6};
    auto made = std::make_unique<SurfaceOffsetTool>();
    // Turns a straight line by half a circle about the axis and adds the result both to the scene
    // and to the shell.
    const auto addTurned = [&](const double* from, const double* to) {
        const ZqOwned<zq_spline> profile(zq_bs_line_2pt(from, to));
        Dag_node* const node = add(MO_revolve_surface(*profile, {}, {.to = M_PI}, 1e-4).release());
        made->surfaces.push_back(DagNodeInstance(node));
        return node;
    };
    // The order counts: the round side is 0, the lower lid 1, the upper lid 2 and the flat back 3.
    // The checks below ask for number 2.
    addTurned(rim, upper), addTurned(foot, rim);
    Dag_node* const lid = addTurned(top, upper);
    made->surfaces.push_back(DagNodeInstance(add(zq_srf_pln(back, rim, std::array{-20., 0., 40.}.data()))));
    const zq_surface& ground = *DAG_get_zq_surface(lid);
    double ends[2][2];
    for (const int c : {0, 1}) {
        const auto& way = c ? ground.v : ground.u;
        // A slanting line in the parameters of the lid. As the lid is turned about its middle, it
        // is a bent line in space, and a straight copy on the plane of the offset wouldn't do.
        ends[0][c] = std::lerp(way.start(), way.end(), low[c]);
        ends[1][c] = std::lerp(way.start(), way.end(), high[c]);
    }
    const MO_Curve_on_Surface* const line =
        DAG_create_curve_on_surface(lid, zq_bs_line_2pt(ends[0], ends[1], 2));
    made->distance = 2, made->bothSides = true;
    const SurfaceOffsetTool& both = install(std::move(made));
    for (const auto* side : {&both.surfaces[2].first, &both.surfaces[2].second}) {
        ASSERT_EQ(side->curves.size(), 1);
        const MO_Curve_on_Surface& copy = *side->curves[0].value;
        for (const double share : {0., 0.3, 1.}) {
            // Each curve is evaluated on the surface that it lies on, because the lid and its
            // offset needn't have the same u and v. Only in space can the two be compared.
            const auto placeOf = [share](const MO_Curve_on_Surface& its) {
                const auto uv =
                    nurbs::pointAt(*its.spline, std::lerp(its.spline->start(), its.spline->end(), share));
                return nurbs::pointAt(*DAG_get_zq_surface(its.surfaceNode), uv.x(), uv.y());
            };
            const qxLinear::Vector off = placeOf(copy) - placeOf(*line);
            // One side lies 2 above the lid and the other 2 below, so the sign is left out. Along
            // the lid, the copy must not have moved.
            EXPECT_NEAR(std::abs(off.z()), 2, 1e-3) << share;
            EXPECT_NEAR(std::hypot(off.x(), off.y()), 0, 2e-3) << share;
        }
    }
}

/// A bottle with a pointed floor: for its narrow wall there is no room, for the floor there is.
TEST_F(Offsets, TellWherePiecesHaveNoRoom) {
    // Degree 1 with two spans: a slanting floor out to radius 30 and an upright wall, with a
    // crease between them.
    const ZqOwned<zq_spline> side(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 2, 0, ZQ_FORM_OPEN, 1));
    const double corners[][3] = {{0, 0, 0}, {30, 0, 10}, {30, 0, 80}};
    for (int i = 0; i < 3; ++i) std::copy_n(corners[i], 3, side->cv(i));
    Dag_node* const bottle = add(MO_revolve_surface(*side, {}, {}, 1e-3).release());
    auto made = std::make_unique<Offset>();
    // Leaves the wall a radius of 1, so both pieces can still be made.
    made->surfaces.push_back(bottle), made->distance = 29;
    Offset& offset = install(std::move(made));
    EXPECT_EQ(offset.results().size(), 2u);
    // More than the radius of the wall, which can't be made any more. The floor's piece stays, and
    // the status tells that one is missing.
    change(&offset, &Offset::distance, 31.);
    MSG_send_update();
    EXPECT_EQ(offset.results().size(), 1u);
    EXPECT_EQ(offset.command()->status, Offset::NotAllMade);
}

/// As where one of its faces lay in another body, and comes out of that. Who takes a face out means to open it.
TEST_F(OffsetShells, TellWhereTheirBodyIsOpenedByOthers) {
    auto made = std::make_unique<SurfaceOffsetTool>();
    const double low[] = {0, 100, 0}, high[] = {20, 120, 20};
    std::vector<Dag_node*> faces;
    // Builds the six faces of a cube, 20 wide: for each axis, one through the low corner and one
    // through the high corner. Opposite faces have the same direction of u and v, so one of the
    // two has its normal inwards.
    for (const int axis : {0, 1, 2})
        for (const double* corner : {low, high}) {
            double at[] = {low[0], low[1], low[2]};
            at[axis] = corner[axis];
            double u[] = {at[0], at[1], at[2]}, v[] = {at[0], at[1], at[2]};
            u[(axis + 1) % 3] = high[(axis + 1) % 3], v[(axis + 2) % 3] = high[(axis + 2) % 3];
            made->surfaces.push_back(DagNodeInstance(faces.emplace_back(add(zq_srf_pln(at, u, v)))));
        }
    tool = &install(std::move(made));
    // The last face is the top, at z = 20. Lifted by 5, it leaves the body open without having
    // been taken from the tool.
    lift(faces.back(), 5);
    EXPECT_EQ(tool->command()->status, SurfaceOffsetTool::StaysOpen);
    lift(faces.back(), 0);
    EXPECT_EQ(tool->command()->status, 0);
    // Deleting the face changes what the shell is made of, so an open side is meant and the status
    // stays 0.
    edit([&] { DAG_delete_node(faces.back()); });
    MSG_send_update();
    EXPECT_EQ(tool->command()->status, 0);
}

TEST_F(OffsetShells, NameTheirSidesWhereNamesAreTaken) {
    // The shell of the fixture is there already and has the plain names, so this one must make do
    // with others.
    auto made = std::make_unique<SurfaceOffsetTool>();
    made->surfaces.push_back(DagNodeInstance(floor));
    tool = &install(std::move(made));
    set(&SurfaceOffsetTool::bothSides, true);
    EXPECT_TRUE(tool->firstSide->name.starts_with("Offset_Side1"));
    set(&SurfaceOffsetTool::bothSides, false);
    // With one side it goes back to the short name, which is still taken and therefore gets a
    // number.
    EXPECT_TRUE(tool->firstSide->name.starts_with("Offset#")) << tool->firstSide->name;
}

TEST_F(OffsetShells, AreWholeAgainWithTheirSurface) {
    auto made = std::make_unique<Offset>();
    made->surfaces = {floor};
    const Offset& offset = install(std::move(made));
    // Makes sure that the hole has come along, as the check after untrimming would mean nothing
    // otherwise.
    ASSERT_TRUE(DAG_get_first_trim_region(offset.results()[0]));
    edit([&] { mo_untrim_node(floor); });
    MSG_send_update();
    EXPECT_FALSE(DAG_get_first_trim_region(offset.results()[0]));
    undo();
    MSG_send_update();

    // What the user has cut off the result stays away.
    Dag_node* const result = offset.results()[0];
    // One region is left, whose ring has its outer edge and one more for each hole; the outer one
    // isn't counted.
    const auto holes = [=] { return zq_ring_length(DAG_get_first_trim_region(result)->outer) - 1; };
    edit([&] {
        DAG_create_curve_on_surface(result, ring(0.8, 0.05));
        trimAt(result, 0.8);
    });
    MSG_send_update();
    // The one from the floor at 0.4 and the one that was cut into the result itself at 0.8.
    EXPECT_EQ(holes(), 2);
    edit([&] { mo_untrim_node(floor); });
    MSG_send_update();
    // Untrimming the floor takes back only what came from it.
    EXPECT_EQ(holes(), 1);
}

/// Floor and wall have their normals on different sides of the shell.
TEST_F(OffsetShells, StayOnTheirSideWithoutTheFirstSurface) {
    // Turned so that the normals of floor and wall disagree. Without that, the side could be taken
    // from either and the test would pass in any case.
    edit([&] { mo_srf_node_reverse_dir(wall, UvChange::ReverseU); });
    MSG_send_update();
    const auto side = [&](size_t i) { return boxOf(tool->surfaces[i].first.nodes[0]).min[0]; };
    const double before = side(1);
    ASSERT_NEAR(std::abs(before), 1, 1e-6);
    // The wall moves from the second place to the first, hence side(0) below. A shell that
    // measured its side by its first surface would jump from one side of the wall to the other
    // here.
    edit([&] { DAG_delete_node(floor); });
    MSG_send_update();
    EXPECT_NEAR(side(0), before, 1e-6);
    undo();
    MSG_send_update();
    EXPECT_NEAR(side(1), before, 1e-6);
}

/// One of two rounded edges isn't there while its sheet stands apart. What was made of it waits, and nobody else's place changes.
TEST_F(OffsetShells, WaitForRoundedEdges) {
    // Hides the helper of the fixture and takes three points, not a point and two directions.
    const auto sheet = [](std::array<double, 3> at, std::array<double, 3> u, std::array<double, 3> v) {
        return add(zq_srf_pln(at.data(), u.data(), v.data()));
    };
    Dag_node* const top = sheet({0, 0, 5}, {10, 0, 5}, {0, 10, 5});
    Dag_node* const sides[] = {sheet({0, 0, 0}, {0, 10, 0}, {0, 0, 5}),
                               sheet({10, 0, 0}, {10, 10, 0}, {10, 0, 5})};
    auto made = std::make_unique<Round>();
    made->surfaces = {top, sides[0], sides[1]};
    // Both sides rise from 0 to 5, so their edges where v ends are the ones that they share with
    // the top.
    for (Dag_node* side : sides)
        made->addEdge(MoContact(DagNodeInstance(side), MO_CmdContact::AtV, DAG_get_zq_surface(side)->v.end()),
                      1);
    const Round& round = install(std::move(made));
    ASSERT_EQ(round.fillets.size(), 2u);
    const std::vector<Dag_node*> fillets(round.fillets.begin(), round.fillets.end());
    auto shell = std::make_unique<SurfaceOffsetTool>();
    // The fillets come last, so their offsets are results 3 and 4 of the shell.
    for (Dag_node* node : {top, sides[0], sides[1], fillets[0], fillets[1]})
        shell->surfaces.push_back(DagNodeInstance(node));
    shell->distance = 0.3, shell->makesWalls = true;
    tool = &install(std::move(shell));
    // Single offsets of the same fillets have to wait in the same way as the shell does.
    std::vector<const Offset*> offsets;
    for (Dag_node* fillet : fillets) {
        auto offset = std::make_unique<Offset>();
        offset->surfaces = {fillet}, offset->distance = 0.2;
        offsets.push_back(&install(std::move(offset)));
    }
    const std::vector<Dag_node*> results = tool->resultsOn(0);
    const size_t walls = tool->walls.size();
    const auto areaOf = [](const Dag_node* node) { return zq_area_srf(DAG_get_zq_surface(node), 1e-6); };
    const double area = areaOf(results[3]);

    // First the left side goes down by 2, away from the top, and then it comes back. What is
    // checked holds for both states, with isApart telling what is absent.
    for (const bool isApart : {true, false}) {
        lift(sides[0], isApart ? -2 : 0);
        EXPECT_EQ(round.command()->status, isApart ? Round::EdgesHaveParted : 0);
        EXPECT_EQ(tool->command()->status, 0);
        // The list must keep its length and its nodes, with the absent one at its place. If it
        // were dropped, the right fillet's offset would move up to the left one's node.
        EXPECT_EQ(tool->resultsOn(0), results);
        EXPECT_EQ(MO_is_absent(fillets[0]), isApart);
        EXPECT_EQ(MO_is_absent(results[3]), isApart);
        EXPECT_EQ(MO_is_absent(offsets[0]->results()[0]), isApart);
        for (const Dag_node* other : {fillets[1], results[4], offsets[1]->results()[0]}) {
            EXPECT_FALSE(MO_is_absent(other));
            // The right fillet is at x = 10 with a radius of 1, so it and its offsets stay beyond
            // 8. A node that had taken the place of the left one would be near 0.
            EXPECT_GT(boxOf(other).min[0], 8);
        }
    }
    EXPECT_EQ(tool->walls.size(), walls);
    EXPECT_NEAR(areaOf(results[3]), area, 1e-6);
}

/// A better wall comes to the skin, or to the fillet that cuts it, first.
TEST_F(Offsets, EndAtFilletsWhoseSidesGiveWay) {
    for (const bool isSkinFirst : {true, false}) {
        // Stands at x = 0 and goes from z = -6 to 10, through the floor at 0.
        const auto drawWall = [] { return sheet({0, 0, -6}, {0, 10, 0}, {0, 0, 16}); };
        Dag_node *const floor = sheet({-10, 0, 0}, {20, 0, 0}, {0, 10, 0}), *const wall = drawWall();
        auto rounded = std::make_unique<FilletSrf>();
        rounded->first = {floor}, rounded->second = {wall};
        // The fillet trims floor and wall, so the shell gets surfaces that end at the fillet.
        rounded->settings.radius = 2, rounded->settings.trim = EndTrim::Surfaces;
        const FilletSrf& fillet = install(std::move(rounded));
        auto made = std::make_unique<SurfaceOffsetTool>();
        for (Dag_node* node : {wall, floor, fillet.surfaces.at(0).value})
            made->surfaces.push_back(DagNodeInstance(node));
        made->distance = 0.5;
        const SurfaceOffsetTool& skin = install(std::move(made));
        // Tells whether the wall's offset covers a height, given as a share from -6 to 10. The
        // nearest point must be at that height and, if there are trims, in a region that is left.
        const auto isThere = [&](double share) {
            const Dag_node* const result = skin.resultsOn(0).at(0);
            const zq_surface& s = *DAG_get_zq_surface(result);
            const zq_face* const faces = DAG_get_first_trim_region(result);
            const qxLinear::Point place(0.5, 5, 16 * share - 6);
            double uv[2], nearest[4];
            zq_cls_pt_srf(&s, place.data(), uv), zq_eval2_0(uv[0], uv[1], &s, nearest);
            return std::abs(nearest[2] - place.z()) < 0.01 &&
                   (!faces || ZQI_isParameterValueActive(faces, uv[0], uv[1]) == 1);
        };
        // 0.8 is z = 6.8, above the floor, and 0.1 is -4.4, below it: the offset ends at the
        // fillet and doesn't go on through the floor.
        EXPECT_TRUE(isThere(0.8) && !isThere(0.1));

        Dag_node* const better = drawWall();
        // Between the two replacements, one command has the new wall while the other still has the
        // old one. Each order is tried, with an update after every step.
        MO_Command* const readers[] = {skin.command(), fillet.command()};
        for (const int i : {0, 1}) {
            EXPECT_TRUE(MO_cmd_replace(readers[isSkinFirst ? i : 1 - i], wall, better));
            MSG_send_update();
        }
        EXPECT_EQ(skin.command()->status, 0);
        // The new wall lies where the old one did, so once both have it the offset must end as
        // before.
        EXPECT_TRUE(isThere(0.8) && !isThere(0.1)) << isSkinFirst;
    }
}

}  // namespace
