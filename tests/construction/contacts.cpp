/*
 * Checks single contacts, curves on nodes or surfaces: how they are made, reversed, limited,
 * picked, recorded, joined and evaluated. The fixture's surface is flat in its own space and
 * raised by 5 in the world, which tells local results, xyzCurve(false), from placed ones,
 * xyzCurve(true). Several tests trim that surface or lay a curve on it, and there the order of
 * steps counts: whether a contact was made before or after the trim can decide how far its curve
 * reaches.
 */
#include "construction/contacts/contact.h"

#include <gmock/gmock.h>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "base/report.h"
#include "construction/contacts/pick_item.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using namespace scene_test;
using qxDMD::PickItem;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// A surface over u from 0 to 4 and v from 0 to 1, at z = 5 in the world.
struct Contacts : Scene {
    void SetUp() override {
        Scene::SetUp();
        node = DAG_new_surface_node(newSurface(4));
        DAG_insert_below(VO_getWorld(), node);
        DagTransform transform;
        transform.translation[2] = 5;
        DAG_transform_set(node, transform);
        surface = DagNodeInstance(node);
    }
    static Point end(const zq_spline* curve, bool last) {
        double point[3] = {};
        zq_eval_bs_0(last ? curve->end() : curve->start(), curve, point);
        return Point(point);
    }
    // Leaves out the node's transform, so the result compares with xyzCurve(false); the world's
    // point is 5 higher.
    Point onSurface(double u, double v) const {
        double point[3];
        zq_eval_srf_0(u, v, DAG_get_zq_surface(node), point);
        return Point(point);
    }
    Dag_node* node = nullptr;
    DagNodeInstance surface;
};

TEST_F(Contacts, DrawTheirCurveWhereTheyLie) {
    const double from[] = {0.5, 0.25, 0}, to[] = {3.5, 0.75, 0};
    MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(node, zq_bs_line_2pt(from, to));
    Dag_node* free = DAG_new_spline_node(zq_bs_line_2pt(from, to));
    DAG_insert_below(VO_getWorld(), free);
    // The second case asks for u from 1 to 9 and gets 1 to 4, where the surface ends. The free
    // line's node isn't moved, so its height is 0 and both its curves agree.
    const struct {
        MoContact contact;
        Point start, end;  // in the node's own space
        double height;     // of the node in the world
    } cases[] = {
        {MoContact(surface, MO_CmdContact::AtU, 1.5), onSurface(1.5, 0), onSurface(1.5, 1), 5},
        {MoContact(surface, MO_CmdContact::AtV, 0.5, {1, 9}), onSurface(1, 0.5), onSurface(4, 0.5), 5},
        {MoContact(surface, curve), onSurface(0.5, 0.25), onSurface(3.5, 0.75), 5},
        {MoContact(DagNodeInstance(free)), Point(from), Point(to), 0},
    };
    for (const auto& [given, start, last, height] : cases) {
        MoContact contact = given;
        SCOPED_TRACE(contact.contact().type);
        ASSERT_TRUE(contact.isValid() && contact.xyzCurve(false));
        EXPECT_LT(distance(end(contact.xyzCurve(false), false), start), 1e-9);
        EXPECT_LT(distance(end(contact.xyzCurve(false), true), last), 1e-9);
        EXPECT_LT(distance(end(contact.xyzCurve(true), true), last + qxLinear::Vector(0, 0, height)), 1e-9);

        contact.reverse();
        contact.scaleParameter(2);
        const zq_spline* turned = contact.xyzCurve(false);
        EXPECT_LT(distance(end(turned, true), start), 1e-9);
        EXPECT_DOUBLE_EQ(turned->end() - turned->start(),
                         2 * (given.xyzCurve(false)->end() - given.xyzCurve(false)->start()));
        // Equality minds the direction but not the scale: turned back, the contact equals given
        // again though its domain is still twice as long. sameRecord() looks past both.
        EXPECT_FALSE(contact == given);
        EXPECT_TRUE(contact.sameRecord(&given));
        contact.reverse();
        EXPECT_TRUE(contact == given);
    }
}

TEST_F(Contacts, AreMadeOnlyWhereThereIsSomething) {
    EXPECT_FALSE(MoContact().isValid());
    EXPECT_EQ(MoContact().xyzCurve(true), nullptr);
    // The surface ends at u = 4, so 4.1 names no line, while 4 + 1e-7 still passes as the side
    // itself. Limits of 2 to 3 miss v altogether, which runs from 0 to 1.
    EXPECT_FALSE(MoContact(surface, MO_CmdContact::AtU, 4.1).isValid());
    EXPECT_TRUE(MoContact(surface, MO_CmdContact::AtU, 4 + 1e-7).isValid());
    EXPECT_FALSE(MoContact(surface, MO_CmdContact::AtU, 1, {2, 3}).isValid());
    EXPECT_FALSE(MoContact(DagNodeInstance(make("group"))).isValid());
    EXPECT_FALSE(MoContact(DagNodeInstance(make("other")), MO_CmdContact::AtV, 0).isValid());
}

TEST_F(Contacts, KnowTheSidesOfTheirSurface) {
    // With u to the right and v up, a line runs towards the rising parameter: u = 0 goes up the
    // left side, which is clockwise, and u = 4 up the right side, which is not. Reversing swaps
    // the answer for a side; the line at v = 0.5 bounds nothing and gives false both ways.
    const struct {
        MO_CmdContact::Type type;
        double value;
        bool boundary, clockwise;
    } cases[] = {{MO_CmdContact::AtU, 0, true, true},
                 {MO_CmdContact::AtU, 4, true, false},
                 {MO_CmdContact::AtV, 0, true, false},
                 {MO_CmdContact::AtV, 1, true, true},
                 {MO_CmdContact::AtV, 0.5, false, false}};
    for (const auto& c : cases) {
        MoContact contact(surface, c.type, c.value);
        EXPECT_EQ(contact.isFullIsoparam(), c.boundary);
        EXPECT_EQ(contact.isClockwiseBoundary(), c.clockwise);
        contact.reverse();
        EXPECT_EQ(contact.isClockwiseBoundary(), c.boundary && !c.clockwise);
    }
    // Half of a side still bounds the surface but isn't the full line.
    EXPECT_FALSE(MoContact(surface, MO_CmdContact::AtU, 0, {0.5, 1}).isFullIsoparam());
    EXPECT_TRUE(MoContact(surface, MO_CmdContact::AtU, 0, {0.5, 1}).isBoundary());
}

TEST_F(Contacts, LimitsAndNodesCanChange) {
    MoContact contact(surface, MO_CmdContact::AtV, 0);
    const MoContact before = contact;
    contact.setLimits(1, 2);
    // Asking for the curve between the two calls means that the second setLimits() has to replace
    // one that was already made.
    EXPECT_LT(distance(end(contact.xyzCurve(false), true), onSurface(2, 0)), 1e-9);
    contact.setLimits(1, 3);
    EXPECT_LT(distance(end(contact.xyzCurve(false), true), onSurface(3, 0)), 1e-9);
    EXPECT_DOUBLE_EQ(before.xyzCurve(false)->end(), 4) << "copies stay as they are";

    Dag_node* higher = DAG_new_surface_node(newSurface(4, 7));
    DAG_insert_below(VO_getWorld(), higher);
    // The first argument is the node to be replaced. This contact lies on node, so the call
    // changes nothing; the next one moves it, and its height becomes the 7 of the new surface,
    // without the old node's shift of 5.
    contact.replaceNode(higher, node);
    EXPECT_EQ(contact.node(), node) << "it wasn't there";
    contact.replaceNode(node, higher);
    EXPECT_EQ(end(contact.xyzCurve(true), false)[2], 7);
    EXPECT_TRUE(contact.releaseCurvesOf(higher));
    EXPECT_FALSE(contact.releaseCurvesOf(node));
}

TEST_F(Contacts, ArePickedAndNamed) {
    const double from[] = {0.5, 0.25, 0}, to[] = {3.5, 0.75, 0};
    MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(node, zq_bs_line_2pt(from, to));
    DAG_set_patch_precision(node, 5);  // lines at each quarter
    const PickItem halfway{MoContact(surface, MO_CmdContact::AtU, 2.5)};
    // The number added counts quarters past the last whole u: 2.5 is two beyond 2, so AtU + 2, and
    // 3 is none beyond, so AtU itself.
    EXPECT_EQ(halfway.kind(), PickItem::AtU + 2);
    EXPECT_EQ(PickItem(MoContact(surface, MO_CmdContact::AtU, 3)).kind(), PickItem::AtU);
    for (const MoContact& contact :
         {MoContact(surface, MO_CmdContact::AtU, 2.5), MoContact(surface, MO_CmdContact::AtV, 0.75),
          MoContact(surface, MO_CmdContact::AtU, 4), MoContact(surface, MO_CmdContact::AtV, 0),
          MoContact(surface, curve)})
        EXPECT_TRUE(MoContact(PickItem(contact)) == contact) << contact.contact().type;
    EXPECT_FALSE(MoContact(PickItem(surface)).isValid()) << "a whole surface is no contact";
}

TEST_F(Contacts, KeepToWhatIsLeftOfTheirSurface) {
    zq_curve* corners = makeLoop({{1, 0.25}, {3, 0.25}, {3, 0.75}, {1, 0.75}});
    zq_face* face = makeFace(DAG_get_zq_surface(node), {corners}).release();
    zq_tedge* side = face->outer->first;
    // The returned piece is the later one, which the next corner lies on. The loop ends up with an
    // edge per side, so that the lower side can be found as an edge of its own below.
    for (const double corner : {1, 2, 3}) ASSERT_TRUE(side = zq_te_divide(side, corner));
    ASSERT_TRUE(DAG_add_zq_face(node, face));
    const struct {
        MO_CmdContact::Type type;
        double value, from, to;
    } lines[] = {{MO_CmdContact::AtU, 2, 0.25, 0.75},
                 {MO_CmdContact::AtU, 1, 0.25, 0.75},  // bounds it
                 {MO_CmdContact::AtV, 0.5, 1, 3},
                 {MO_CmdContact::AtU, 0.5, 0, 1}};  // nothing is left here
    for (const auto& line : lines) {
        MoContact contact(surface, line.type, line.value);
        ASSERT_TRUE(contact.uvCurve());
        EXPECT_NEAR(contact.uvCurve()->start(), line.from, 1e-6) << line.value;
        EXPECT_NEAR(contact.uvCurve()->end(), line.to, 1e-6) << line.value;
        // Clearing makes the next uvCurve() work the curve out again. With updates off the trim no
        // longer shortens it, so it starts at 0 even where it began at 0.25 or 1.
        contact.clearCurves();
        contact.setUpdate(false);
        EXPECT_EQ(contact.uvCurve()->start(), 0) << "as it was made";
    }

    // The lower edge takes the middle half of this curve, against its direction.
    const double from[] = {4, 0.25, 0}, to[] = {0, 0.25, 0};
    const MoContact across(surface, MO_CmdContact::AtU, 2);
    MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(node, zq_bs_line_2pt(from, to));
    EXPECT_EQ(DAG_get_trim_face(node)->stages.size(), 1u) << "asked how the surface was trimmed";
    EXPECT_NEAR(across.uvCurve()->start(), 0.25, 1e-6);
    // The curve has u = 4 - 4t, so its parameters 0.25 and 0.75 lie at u = 3 and u = 1, the ends
    // of the trim's lower edge. A part that covers the edge can be taken as that edge; 0.25 to 0.5
    // covers half of it and stays a curve.
    const auto partOf = [&](double min, double max) {
        MO_CmdContact part{.type = MO_CmdContact::CurveOnSurface, .curve = curve, .min = min, .max = max};
        return MoContact(PickRecord{part, surface});
    };
    const zq_tedge* edge = PickItem(partOf(0.25, 0.75), false, true).asTrimEdge();
    ASSERT_TRUE(edge);
    EXPECT_NEAR(edge->pedge->first->cv(0)[1], 0.25, 1e-9);
    EXPECT_EQ(PickItem(partOf(0.25, 0.75)).asCurveOnSurface(), curve);
    EXPECT_EQ(PickItem(partOf(0.25, 0.5), false, true).asCurveOnSurface(), curve);
    // By its own limits the part starts at t = 0.3, which is u = 4 - 1.2 = 2.8. Once marked as a
    // trim curve it starts where the edge does, at u = 3, although that is t = 0.25 and below its
    // lower limit.
    EXPECT_NEAR(partOf(0.3, 0.9).uvCurve()->cv(0)[0], 2.8, 1e-9);
    curve->flags |= COS_TRIM_CURVE;
    EXPECT_NEAR(partOf(0.3, 0.9).uvCurve()->cv(0)[0], 3, 1e-6);
}

TEST_F(Contacts, OnCurvesEndWhereTheirSurfaceDoes) {
    const double from[] = {-2, 0.5, 0}, to[] = {6, 0.5, 0};
    MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(node, zq_bs_line_2pt(from, to));
    // Makes a new contact per call, so the second call sees the trim. The curve reaches from u =
    // -2 to 6; the surface leaves 0 to 4 of it, and the trim then 1 to 3.
    const auto expectBetween = [&](double low, double high) {
        const MoContact contact(surface, curve);
        ASSERT_TRUE(contact.xyzCurve(false));
        EXPECT_LT(distance(end(contact.xyzCurve(false), false), onSurface(low, 0.5)), 1e-6);
        EXPECT_LT(distance(end(contact.xyzCurve(false), true), onSurface(high, 0.5)), 1e-6);
    };
    expectBetween(0, 4);
    zq_curve* corners = makeLoop({{1, 0}, {3, 0}, {3, 1}, {1, 1}});
    ASSERT_TRUE(DAG_add_zq_face(node, makeFace(DAG_get_zq_surface(node), {corners}).release()));
    expectBetween(1, 3);
}

/// One that is as old as the curve goes on as before the trim; a new one has what the curve bounds.
TEST_F(Contacts, OnCurvesEndWhereTheseCeaseToBound) {
    const double from[] = {-2, 0.5, 0}, to[] = {6, 0.5, 0};
    MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(node, zq_bs_line_2pt(from, to));
    MoContact before(surface, curve);
    // The loop's upper side, at v = 0.5, lies on the curve between u = 1 and u = 3, so that is the
    // stretch the curve bounds.
    zq_curve* corners = makeLoop({{1, 0}, {3, 0}, {3, 0.5}, {1, 0.5}});
    zq_face* face = makeFace(DAG_get_zq_surface(node), {corners}).release();
    zq_tedge* side = face->outer->first;
    for (const double corner : {1, 2, 3}) ASSERT_TRUE(side = zq_te_divide(side, corner));
    ASSERT_TRUE(DAG_add_zq_face(node, face));
    curve->flags |= COS_TRIM_CURVE;
    // Drops whatever curve was made before the trim, so the 0 to 4 expected below is worked out on
    // the trimmed surface.
    before.clearCurves();
    const struct {
        MoContact contact;
        double low, high;
    } cases[] = {{before, 0, 4}, {MoContact(surface, curve), 1, 3}};
    for (const auto& [contact, low, high] : cases) {
        ASSERT_TRUE(contact.xyzCurve(false));
        EXPECT_LT(distance(end(contact.xyzCurve(false), false), onSurface(low, 0.5)), 1e-6) << low;
        EXPECT_LT(distance(end(contact.xyzCurve(false), true), onSurface(high, 0.5)), 1e-6) << high;
    }
}

TEST_F(Contacts, OutliveTheTrimEdgeTheyWereTakenFrom) {
    zq_face* face =
        makeFace(DAG_get_zq_surface(node), {makeLoop({{0, 0}, {2, 0}, {2, 1}, {0, 1}})}).release();
    zq_tedge* edge = face->outer->first;
    for (const double corner : {1, 2, 3}) ASSERT_TRUE(edge = zq_te_divide(edge, corner));
    ASSERT_TRUE(DAG_add_zq_face(node, face));

    // Dividing left edge on the last piece, so the walk round the four sides starts again from the
    // first.
    edge = face->outer->first;
    int curves = 0;
    for (int side = 0; side < 4; ++side, edge = edge->next) {
        const MoContact before(surface, edge);
        // The result must not be tied to the edge. Three sides of the loop, v = 0, v = 1 and u =
        // 0, become lines of the surface; u = 2 lies inside it and needs a curve of its own.
        const MoContact after(PickItem(surface, edge), true);
        ASSERT_TRUE(after.isOnSurface());
        EXPECT_NE(after.contact().type, MO_CmdContact::TrimEdge);
        curves += after.contact().type == MO_CmdContact::CurveOnSurface;
        for (const bool last : {false, true})
            EXPECT_LT(distance(end(before.xyzCurve(true), last), end(after.xyzCurve(true), last)), 1e-6)
                << side;
    }
    EXPECT_EQ(curves, 1) << "the others run along sides of the surface";
    EXPECT_EQ(DAG_get_trim_face_list(node), 1);
    const auto points = MO_trim_record_stage_points(DAG_get_trim_face(node), 1);
    ASSERT_EQ(points.size(), 1U);
    EXPECT_TRUE(zq_q_f_uv_act(face, points[0].first, points[0].second));
}

TEST_F(Contacts, ReportWhereTheyRun) {
    MoContact contact(surface, MO_CmdContact::AtU, 4, {0, 0.5});
    contact.reverse();
    const qx::ReportCapture report;
    contact.dump();
    // Dots match the brackets, and the address and x are left open. The contact is reversed, so it
    // starts at v = 0.5, ends at 0 and has tangents of -1 in y. The XYZ points are in the world,
    // hence z = 5.
    EXPECT_THAT(report.text(),
                testing::MatchesRegex("contact 1:0x[0-9a-f]+:r:d t:4.000000.0.000000,0.500000.\n"
                                      "\tUV .0.000000,0.500000.\n"
                                      "\tP0.4.000000,0.500000. PN.4.000000,0.000000.\n"
                                      "\tXYZ .0.000000,0.500000.\n"
                                      "\tP0.*,0.500000,5.000000. T0.*,-1.000000,0.000000.\n"
                                      "\tPN.*,0.000000,5.000000. TN.*,-1.000000,0.000000.\n"));
}

TEST_F(Contacts, AreKeptByCommands) {
    const double from[] = {0, 0, 0}, to[] = {1, 2, 3};
    Dag_node* curve = DAG_new_spline_node(zq_bs_line_2pt(from, to));
    DAG_insert_below(VO_getWorld(), curve);
    // As the pick lists name it
    const auto record = PickItem(ITEM_NODE, curve, DagNodeInstance(curve->parent)).toPickRecord();
    ASSERT_TRUE(record);
    EXPECT_TRUE(MoContact(*record) == MoContact(DagNodeInstance(curve)));
    EXPECT_FALSE(PickItem(surface).toPickRecord());

    // A contact made from the record gets the stage set here, 5; one passed to the constructor,
    // like the 2 below, takes its place.
    MO_trim_record_set_stage(DAG_get_trim_face(node, true), 5, {});
    const auto line = PickItem(MoContact(surface, MO_CmdContact::AtU, 1)).toPickRecord();
    ASSERT_TRUE(line);
    EXPECT_EQ(MoContact(*line).trimStage(), 5);
    EXPECT_EQ(MoContact(*line, 2).trimStage(), 2);
}

TEST_F(Contacts, MeetEndToEnd) {
    const auto line = [](Point from, Point to) {
        Dag_node* node = DAG_new_spline_node(zq_bs_line_2pt(from.data(), to.data()));
        DAG_insert_below(VO_getWorld(), node);
        return MoContact(DagNodeInstance(node));
    };
    const MoContact first = line({0, 0, 0}, {1, 0, 0});
    // The ratio is the other's speed over that of first: lengths 2 and 1 over equal domains give
    // 2. It stays positive for the line from x = 3 to 1, which goes on from first once it is
    // turned. The line from (0, 0.5, 0) touches with the same end, but turned it would head back.
    const struct {
        MoContact other;
        std::optional<double> ratio;  // nothing where the tangents disagree
        MoContact::End end;
    } cases[] = {
        {line({1, 0, 0}, {2, 0, 0}), 1, MoContact::Start},
        {line({1, 0, 0}, {3, 0, 0}), 2, MoContact::Start},
        {line({3, 0, 0}, {1, 0, 0}), 2, MoContact::Last},               // head to head, and on
        {line({1, 0, 0}, {1, 1, 0}), std::nullopt, MoContact::Start},   // a corner
        {line({0, 0.5, 0}, {1, 0, 0}), std::nullopt, MoContact::Last},  // and back
    };
    for (const auto& [other, ratio, end] : cases) {
        // Without flags it is enough that the ends touch, so all five connect; asking for tangents
        // then rules out the last two.
        const auto touching = first.connects(MoContact::Last, other, {});
        ASSERT_TRUE(touching);
        EXPECT_EQ(touching->of, end);
        const auto smooth = first.connects(MoContact::Last, other, {true, false});
        ASSERT_EQ(smooth.has_value(), ratio.has_value()) << &other - &cases[0].other;
        EXPECT_NEAR(smooth ? smooth->ratio : 0, ratio.value_or(0), 1e-12);
    }
    EXPECT_FALSE(first.connects(MoContact::Start, cases[0].other, {}));
    EXPECT_FALSE(first.connects(MoContact::Start, MoContact(), {}));

    // A side of the surface and a line that goes on from it: the line has no normal to disagree with.
    const MoContact side(surface, MO_CmdContact::AtV, 0);
    const Point corner = side.evaluateEnd(MoContact::Last)->point;
    // Built from the side's end point and tangent in the world, so the line starts at z = 5 like
    // the side.
    const MoContact further = line(corner, corner + side.evaluateEnd(MoContact::Last)->tangent);
    EXPECT_TRUE(side.joinsAt(MoContact::Last, further, MoContact::Start, {true, true}));
}

TEST_F(Contacts, AreFollowedAlongTheirSurface) {
    // An arc in the parameters of a cylinder: a curve that no spline in space matches exactly
    const double bottom[] = {0, 0, 0}, top[] = {0, 0, 1}, from[] = {0.3, 0.2, 0}, to[] = {1.2, 0.7, 0};
    zq_surface* cylinder = zq_srf_cyl(bottom, top, 2);
    Dag_node* round = DAG_new_surface_node(cylinder);
    DAG_insert_below(VO_getWorld(), round);
    const MoContact helix(DagNodeInstance(round),
                          DAG_create_curve_on_surface(round, zq_bs_line_2pt(from, to)));
    const auto range = helix.domain();
    ASSERT_TRUE(range);
    // Central differences over this step err by roughly its square, 1e-8, so a tolerance of 1e-6
    // leaves room for that and still shows a wrong derivative.
    const double t = (range->from + range->to) / 2, step = 1e-4;
    const auto at = [&](double s) { return *helix.evaluateDerivatives(s); };
    EXPECT_NEAR(std::hypot(at(t).point[0], at(t).point[1]), 2, 1e-12);
    EXPECT_LT((at(t).first - (at(t + step).point - at(t - step).point) / (2 * step)).length(), 1e-6);
    EXPECT_LT((at(t).second - (at(t + step).first - at(t - step).first) / (2 * step)).length(), 1e-6);
    // A unit normal along the radius of 2 gives 2 or -2; the absolute value leaves open which way
    // the surface faces.
    EXPECT_NEAR(std::abs(dot(Vector(*helix.evaluateNormal(t)), at(t).point - Point(0, 0, at(t).point[2]))), 2,
                1e-9);
    EXPECT_TRUE(helix.isNear(*helix.middlePoint(), 1e-2));
    // The origin is on the axis, at least 2 from the curve, so a reach of 1 falls short.
    EXPECT_FALSE(helix.isNear({0, 0, 0}, 1));
    // Here 1 stands for the whole length, which leads to the end of the domain.
    EXPECT_NEAR(*helix.arcLengthParameter(1, 1e-6), range->to, 1e-6);
}

}  // namespace
