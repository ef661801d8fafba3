// Surfaces and curves that close have no end where their seam is, for curves on them as for who edits or cuts them.
#include "application/change.h"
#include "commands/construction/curve_fillet.h"
#include "commands/editors/object_symmetric.h"
#include "commands/editors/project_tangent.h"
#include "commands/editors/shape_editor.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/fillet.h"
#include "commands/fillets/flange.h"
#include "commands/surfaces/extrude.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/rail.h"
#include "commands/trim/curve_trim.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/stages.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "patchwork_sheet.h"
#include "scene/layers/layers.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/vertex_moves.h"

namespace {

using namespace scene_test;
using qxLinear::Point;

// The tube, ball and torus share these points, so each is centred on the origin. The tube stands
// on the z axis from -5 to 5.
constexpr double kCentre[] = {0, 0, 0}, kFoot[] = {0, 0, -5}, kTop[] = {0, 0, 5}, kUp[] = {0, 0, 1};

/// None of them is periodic.
const struct {
    const char* name;
    zq_surface* (*make)();
} shapes[] = {{"tube", [] { return zq_srf_cyl(kFoot, kTop, 2); }},
              {"ball", [] { return zq_srf_sph(kCentre, 4); }},
              {"torus", [] { return zq_srf_tor(kCentre, kUp, 5, 2); }}};

// Tests place curves by shares of the surface instead of parameters, because the domains differ
// from shape to shape. In u, shares 0 and 1 are the same line on a closed shape, which is why
// tests run at both and compare with a place well away from the seam.
class OverSeams : public PatchworkTrims {
 protected:
    /// By shares of the surface's width and height.
    static std::pair<double, double> uv(Dag_node* node, double s, double t) {
        // Shares beyond 0 to 1 aren't clamped: lerp goes on past the domain. A window about share
        // 0 therefore gets vertices at -0.1, off the parameter range but still on the closed
        // shape.
        const zq_surface& its = *DAG_get_zq_surface(node);
        return {std::lerp(its.u.start(), its.u.end(), s), std::lerp(its.v.start(), its.v.end(), t)};
    }
    static MO_Curve_on_Surface* drawLine(Dag_node* node, std::pair<double, double> a,
                                         std::pair<double, double> b) {
        const double from[] = {a.first, a.second, 0}, to[] = {b.first, b.second, 0};
        return DAG_create_curve_on_surface(node, zq_bs_line_2pt(from, to));
    }
};

/// A window is the same over a seam as a quarter of the way round.
TEST_F(OverSeams, CurvesAreAsTheyAreElsewhere) {
    // The quarter comes first in the inner list because its loss and length are what the two
    // places at the seam are measured against. A new shape starts with both at zero again.
    for (const auto& shape : shapes) {
        double lost = 0, length = 0;
        for (const double at : {0.25, 0., 1.}) {
            SCOPED_TRACE(testing::Message() << shape.name << " at " << at);
            Dag_node* const node = add(shape.make());
            const double whole = areaOf(node);
            // Five vertices of degree one, the last equal to the first, make a closed square. It
            // reaches a tenth of the domain to each side of its middle.
            zq_spline* window = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 4, 0, ZQ_FORM_OPEN, 1);
            const double corners[][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}, {-1, -1}};
            for (int i = 0; i < 5; ++i) {
                const auto [u, v] = uv(node, at + 0.1 * corners[i][0], 0.5 + 0.1 * corners[i][1]);
                window->cv(i)[0] = u, window->cv(i)[1] = v;
            }
            const MO_Curve_on_Surface* curve = DAG_create_curve_on_surface(node, window);
            const auto drawn = MO_cos_build_3d_curve(curve, 1e-5, {});
            ASSERT_TRUE(drawn);
            const double itsLength = zq_len_crv(drawn.get(), 1e-5);
            // The first and third sides run along u. At 0.2 and 0.8 the first one is 0.06 of the
            // width before and behind the middle; at 2.2 and 2.8 the third one is there in the
            // opposite order.
            for (const double t : {0.2, 0.8, 2.2, 2.8}) {  // on both sides of the seam
                // The piece found for a parameter has to be the one that passes through the
                // curve's frame there. If the piece from the other side of the seam came back, its
                // nearest point would lie far from the frame's origin.
                const auto piece = MO_cos_piece_3d_at_param(curve, t, true, nullptr);
                const auto frame = MO_cos_frame_at(curve, t);
                ASSERT_TRUE(piece && frame) << t;
                double nearest[3], own;
                ASSERT_TRUE(zq_cls_pt_bs(piece.get(), frame->origin.data(), &own));
                zq_eval_bs_0(own, piece.get(), nearest);
                EXPECT_NEAR(distance(Point(nearest), frame->origin), 0, 5e-3) << t;
            }
            // The pick must lie in the window and in the domain too. At share 1 it steps back to
            // 0.97, since 1.03 would be outside the domain; both are within the window's tenth.
            const auto pick = uv(node, at == 1 ? 0.97 : at + 0.03, 0.52);
            ASSERT_TRUE(mo_trim_node_with_picks(node, TrimSide::Discard, {&pick, 1}));
            const double itsLoss = whole - areaOf(node);
            if (at == 0.25) lost = itsLoss, length = itsLength;
            // At the quarter the comparison below is with itself and can't fail, so this bound is
            // what shows that the trim took anything away.
            EXPECT_GT(itsLoss, 0.1);
            EXPECT_NEAR(itsLoss, lost, 1e-3);
            EXPECT_NEAR(itsLength, length, 1e-3);
        }
    }
}

/// One beside the seam, and one that goes over it.
TEST_F(OverSeams, OffsetsStayWhole) {
    // The tube's girth is about 12.6, so share 0.02 is some 0.25 from the seam. An offset of 0.5
    // to that side puts the upright line wholly beyond the seam, while the leaning one crosses it
    // on its way up.
    for (const double lean : {0., 0.15}) {
        Dag_node* const tube = add(zq_srf_cyl(kFoot, kTop, 2));
        MO_Curve_on_Surface* const line = drawLine(tube, uv(tube, 0.02, 0.2), uv(tube, 0.02 + lean, 0.8));
        for (const double by : {0.5, -0.5}) {
            auto made = std::make_unique<Offset>();
            made->curves = {MoContact(DagNodeInstance(tube), line)};
            made->distance = by;
            const Offset& offset = install(std::move(made));
            double length = 0;
            // An offset may come in several parts, so their lengths are added. A tube unrolls flat
            // and the line is straight on it, so an offset to either side is as long as the line
            // itself.
            for (const auto& part : offset.curves[0].onSurface) length += MO_cos_length(part);
            EXPECT_NEAR(length, MO_cos_length(line), 0.05) << lean << " by " << by;
        }
    }
}

/// Before the tube is cut along the ring, and behind that.
TEST_F(OverSeams, RingsCarryWallsAndFlanges) {
    for (const bool isCut : {false, true}) {
        double wall = 0, flange = 0;
        // The ring at half the width is the measure for those at 0 and 1, so it has to be built
        // first.
        for (const double at : {0.5, 0., 1.}) {
            SCOPED_TRACE(testing::Message() << at << (isCut ? " cut" : ""));
            // Each call makes a tube and a ring of its own. The wall and the flange thus never
            // share a node, and what one command does can't change the input of the other.
            const auto ring = [&] {
                Dag_node* const tube = add(zq_srf_cyl(kFoot, kTop, 5));
                const auto [u, v] = uv(tube, at, 0.5);
                zq_spline* line = zq_bld_bs_kn(2, nullptr, nullptr, 0, 3, 24, 0, ZQ_FORM_PERIODIC, 0);
                // Vertices stand fifteen degrees apart, so 24 of them go once round. Those a
                // periodic spline has beyond that repeat the first ones by themselves, as cosine
                // and sine come back to the same values.
                for (int i = 0; i < line->cvCount(); ++i) {
                    line->cv(i)[0] = u + 0.6 * std::cos(M_PI * i / 12);
                    line->cv(i)[1] =
                        v + 0.25 * (v - DAG_get_zq_surface(tube)->v.start()) * std::sin(M_PI * i / 12);
                }
                MO_Curve_on_Surface* const curve = DAG_create_curve_on_surface(tube, line);
                // The pick goes half of the ring's reach of 0.6 to the side. At share 1 it goes
                // down instead of up, to stay in the domain.
                const std::pair inside(at == 1 ? u - 0.3 : u + 0.3, v);
                // The trim comes before the contact is handed out, so in this round the command
                // starts from a ring that is already the edge of a hole.
                if (isCut) {
                    EXPECT_TRUE(mo_trim_node_with_picks(tube, TrimSide::Discard, {&inside, 1}));
                }
                return MoContact(DagNodeInstance(tube), curve);
            };
            auto draft = std::make_unique<Draft>();
            // With no angle and a height of 1, the wall's area is about the length of the ring.
            // That makes a missing stretch of the ring show at once.
            draft->curves = {ring()}, draft->standsOnSurface = true;
            draft->angle.add(0, 0), draft->height.add(0, 1);
            const double itsWall = areaOf(install(std::move(draft)).walls[0]);
            auto rolled = std::make_unique<TubeFlange>();
            rolled->edges = {ring()};
            rolled->radius.add(0, 0.2), rolled->angle.add(0, 90), rolled->length.add(0, 1);
            const double itsFlange = areaOf(install(std::move(rolled)).sheet);
            if (at == 0.5) wall = itsWall, flange = itsFlange;
            EXPECT_GT(itsWall, 10);
            EXPECT_NEAR(itsWall, wall, 0.01 * wall);
            EXPECT_NEAR(itsFlange, flange, 0.01 * flange);
        }
    }
}

/// Users replace a pipe by one whose seam lies elsewhere. What the pipe has lost, the other one loses, though its lines begin elsewhere, or
/// come in other parts.
TEST_F(OverSeams, TrimsGoOverToThoseThatBeginElsewhere) {
    constexpr double kRadius = 30, kHeight = 100, kWhole = 2 * M_PI * kRadius * kHeight;
    // Builds a cutting wall from a polyline, one straight span between neighbouring points, pushed
    // 80 along the given way. From x = 5 this leaves the pipe of radius 30 on one side only, so a
    // window cuts a single hole.
    const auto wall = [](std::vector<Point> foot, const qxLinear::Vector& way) {
        const int spans = static_cast<int>(foot.size()) - 1;
        const ZqOwned<zq_spline> line(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, spans, 0, ZQ_FORM_OPEN, 1));
        for (int i = 0; i <= spans; ++i) std::copy_n(foot[i].data(), 3, line->cv(i));
        return add(zq_srf_extr_bs(line.get(), way.data(), 80, 0, 1));
    };
    const struct {
        const char* name;
        std::vector<Point> foot;  ///< of the wall that cuts
        qxLinear::Vector way;
        std::array<double, 3> pick;
        double lost;
    } cases[] = {
        {"top", {{-40, -40, 60}, {40, -40, 60}}, {0, 1, 0}, {20, 20, 80}, 0.4 * kWhole},
        {"window with a corner in the plane of the seams",
         {{5, 0, 50}, {5, 9, 50}, {5, 9, 57}, {5, 0, 57}, {5, 0, 50}},
         {1, 0, 0},
         {30, 4, 53},
         7 * kRadius * std::asin(9 / kRadius)},
        {"window over that plane",
         {{5, -8, 44}, {5, 8, 44}, {5, 8, 56}, {5, -8, 56}, {5, -8, 44}},
         {1, 0, 0},
         {30, 2, 50},
         24 * kRadius * std::asin(8 / kRadius)},
    };
    // The pipe stands on the axis it is turned about, so a turn moves its seam and leaves its
    // shape in the world as it was. Expected losses therefore don't depend on the turn.
    const auto pipe = [&](double turn) {
        const double foot[] = {0, 0, 0}, top[] = {0, 0, kHeight};
        Dag_node* const node = add(zq_srf_cyl(foot, top, kRadius));
        DagTransform place = DAG_transform_get(node);
        place.rotation[2] = turn;
        DAG_transform_set(node, place);
        return node;
    };
    for (const auto& [name, foot, way, pick, lost] : cases)
        for (const double before : {0., 90.})
            for (const double now : {0., 90., 180., 30.}) {
                SCOPED_TRACE(testing::Message() << name << " from " << before << " to " << now);
                Dag_node* const first = pipe(before);
                Dag_node* const other = pipe(now);
                auto made = std::make_unique<Intersect>();
                made->first = wall(foot, way), made->target = first;
                const Intersect& drawer = install(std::move(made));
                const double angle = qxLinear::toRadians(before);
                // Picks are given in the world, while the nearest place is sought in the pipe's
                // own space, so the turn is taken back first. With 90 degrees, (30, 4, 53) becomes
                // (4, -30, 53).
                const auto place =
                    nearestTo(first, {pick[0] * std::cos(angle) + pick[1] * std::sin(angle),
                                      pick[1] * std::cos(angle) - pick[0] * std::sin(angle), pick[2]});
                ASSERT_TRUE(mo_trim_node_with_picks(first, TrimSide::Discard, {&place, 1}));
                // Only the command's target changes here. Nobody trims the other pipe, so whatever
                // it loses has to come over from the first one.
                ASSERT_TRUE(MO_cmd_replace(drawer.command(), CommandThing(first), CommandThing(other)));
                MSG_send_update();
                // The tolerance is about 19. That is less than the smallest loss of 64, so a pipe
                // that stayed whole would fail in each case.
                EXPECT_NEAR(areaOf(other), kWhole - lost, 1e-3 * kWhole);
            }
}

/// The pin ends within the ball: what lies opposite tells nothing of its sides.
TEST_F(OverSeams, WindowsStayWhereTheSurfaceGetsOtherParameters) {
    Dag_node* const ball = add(zq_srf_sph(kCentre, 30));
    DagTransform place = DAG_transform_get(ball);
    // Half a turn puts the pin's mouth, near (29, 5, 3) in the world, at (-29, -5, 3) in the
    // ball's own space. The pick below is given there.
    place.rotation[2] = 180;
    DAG_transform_set(ball, place);
    const double from[] = {5, 5, 3}, to[] = {60, 5, 3};
    auto made = std::make_unique<Intersect>();
    made->first = ball, made->target = add(zq_srf_cyl(from, to, 8)), made->isOnBoth = true;
    install(std::move(made));
    const auto pick = nearestTo(ball, {-29, -5, 3});
    ASSERT_TRUE(mo_trim_node_with_picks(ball, TrimSide::Discard, {&pick, 1}));
    const double area = areaOf(ball);
    // The changes add up: each works on the ball as the one before left it. They alter parameters
    // and not the shape, so the area measured after the trim holds for all of them.
    for (const UvChange change : {UvChange::ReverseU, UvChange::Swap, UvChange::ReverseBoth}) {
        mo_srf_node_reverse_dir(ball, change);
        MSG_send_update();
        EXPECT_NEAR(areaOf(ball), area, 1e-3 * area) << static_cast<int>(change);
    }
}

/// An edit of the shape keeps it closed. Who moves a single vertex of the seam opens it, until that is undone.
TEST_F(OverSeams, StayClosedUntilSomebodyOpensThem) {
    for (const auto& shape : shapes) {
        SCOPED_TRACE(shape.name);
        Dag_node* const node = add(shape.make());
        // Finds the widest distance between the first and last edge in u, in steps of a twentieth
        // of the height. It asks the node for its surface each time, so it can be called again
        // after edits and undo.
        const auto gap = [=] {
            double widest = 0;
            for (double t = 0; t <= 1; t += 0.05) {
                const auto [u, v] = uv(node, 0, t);
                const double other = DAG_get_zq_surface(node)->u.end();
                widest = std::max(widest,
                                  distance(Point(at(node, u, v).data()), Point(at(node, other, v).data())));
            }
            return widest;
        };
        auto made = std::make_unique<ShapeEditor>();
        made->node = node;
        const auto [u, v] = uv(node, 0.125, 0.4);
        made->addPoint(u, v).position += qxLinear::Vector(3, 0, 0);
        install(std::move(made));
        EXPECT_NEAR(gap(), 0, 1e-6);
        EXPECT_EQ(DAG_get_zq_surface(node)->u.form, ZQ_FORM_CLOSED);
        // A vertex halfway up is taken, clear of the first and last ones in v.
        const int middle = DAG_get_zq_surface(node)->v.cvCount() / 2;
        const double away[] = {20, 0, 0, 1};
        // Only the vertex in the first row moves. Its twin in the last row stays, so the two edges
        // part and the form has to change to open.
        edit([&] { DAG_move_surface_cv(node, 0, middle, away); });
        EXPECT_GT(gap(), 1);
        EXPECT_EQ(DAG_get_zq_surface(node)->u.form, ZQ_FORM_OPEN);
        undo();
        EXPECT_EQ(DAG_get_zq_surface(node)->u.form, ZQ_FORM_CLOSED);
    }
}

/// Of radius 10, drawn all round from any angle: scenes don't note that they close.
class ClosedCurves : public WithCommands {
 protected:
    static Dag_node* ring(double begin) {
        const double x[] = {std::cos(begin * M_PI / 180), std::sin(begin * M_PI / 180), 0};
        return add(zq_bs_carc_ang(kCentre, kUp, 10, x, 0, 2 * M_PI));
    }
    // A share of the domain for an angle in the world, found through the closest point, since it
    // depends on where the ring begins. Half of a ring from 0 is at 180 degrees, half of one from
    // 90 is at 270.
    static double shareAt(const Dag_node* node, double angle) {
        const zq_spline& its = *DAG_get_zq_spline(node);
        const double place[] = {10 * std::cos(angle * M_PI / 180), 10 * std::sin(angle * M_PI / 180), 0};
        double t = its.start();
        zq_cls_pt_bs(&its, place, &t);
        return (t - its.start()) / (its.end() - its.start());
    }
    static double lengthOf(const Dag_node* node) { return zq_len_bs(DAG_get_zq_spline(node), 1e-6); }
    // Sets y outright instead of adding to it, so moves to 1, -1 and 1 end at 1. The messages
    // follow at once, so that each position is dealt with by itself and not just the last.
    static void move(Dag_node* node, double y) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[1] = y;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    // The way is a template argument so that each version is a plain function of ring and
    // parameter, as the table of cases needs. Stretching gets a second point at 0.6 which isn't
    // moved, and the parameters tested keep clear of it.
    template <ShapeEditWay way>
    static void lift(Dag_node* ring, double t) {
        auto made = std::make_unique<ShapeEditor>();
        made->node = ring, made->way = way;
        made->addPoint(t).position += qxLinear::Vector(0, 0, 1);
        const zq_spline& its = *DAG_get_zq_spline(ring);
        if (way == ShapeEditWay::Stretch) made->addPoint(std::lerp(its.start(), its.end(), 0.6));
        install(std::move(made));
    }
    // The cutter lies on the x axis and reaches past the ring on both sides. With picks, the
    // picked parts are what remains; without them the ring is divided and all its pieces are kept.
    static CurveTrim& trim(Dag_node* node, std::vector<CurveTrim::Pick> picks) {
        auto made = std::make_unique<CurveTrim>();
        made->curves.emplace_back(node, std::move(picks));
        made->dividesCurves = made->curves[0].picks.empty();
        made->cutters.emplace_back(line({{-20, 0, 0}, {20, 0, 0}}));
        return install(std::move(made));
    }
};

TEST_F(ClosedCurves, AreCutAlikeWhereverTheyBegin) {
    const struct {
        const char* name;
        double expected;
        double (*lengthFor)(Dag_node* ring);
    } cases[] = {
        {"picked half", 10 * M_PI,
         [](Dag_node* ring) {
             return lengthOf(trim(ring, {{shareAt(ring, 250)}}).curves[0].pieces[0].node);
         }},
        {"picked half of a ring that is moved over its cuts", 20 * std::acos(0.1),
         [](Dag_node* ring) {
             // The pick at 250 degrees means the lower part. With the ring finally at y = 1 the
             // cutter passes 1 below its centre, so that part measures 20 * acos(0.1), about 29.4
             // instead of 31.4. Rings that begin at 0 or 180 have their start carried over the
             // cutter on the way.
             CurveTrim& its = trim(ring, {{shareAt(ring, 250)}});
             for (const double y : {1., -1., 1.}) move(ring, y);
             return lengthOf(its.curves[0].pieces[0].node);
         }},
        {"two halves", 20 * M_PI,
         [](Dag_node* ring) {
             const auto& pieces = trim(ring, {}).curves[0].pieces;
             // A wrong number of pieces gives 0, which fails the comparison of lengths without
             // reading a piece that isn't there.
             return pieces.size() == 2 ? lengthOf(pieces[0].node) + lengthOf(pieces[1].node) : 0;
         }},
        {"the half that wasn't deleted", 20 * std::acos(-0.1),
         [](Dag_node* ring) {
             CurveTrim& its = trim(ring, {});
             // A piece begins on the cutter, where y is 0, so its first vertex can't tell which
             // half it is. The second one can.
             const bool isLower = DAG_get_zq_spline(its.curves[0].pieces[0].node)->cv(1)[1] < 0;
             // The lower half goes, whichever index it has. The upper one must then stay alone
             // through the moves, and at y = 1 it is the longer part: 20 * acos(-0.1), about 33.4.
             edit([&] { DAG_delete_node(its.curves[0].pieces[isLower ? 0 : 1].node); });
             MSG_send_update();
             for (const double y : {-1., 1.}) move(ring, y);
             return its.curves[0].pieces.size() == 1 ? lengthOf(its.curves[0].pieces[0].node) : 0;
         }},
        {"fillet in place", 61.16,
         [](Dag_node* ring) {
             auto made = std::make_unique<CurveFillet>();
             made->first = on(ring), made->second = on(line({{0, -20, 0}, {0, 0, 0}}));
             made->radii = {2, 2}, made->trim = CurveFillet::Trim::InPlace;
             CurveFillet& fillet = install(std::move(made));
             // The length is kept before the command is undone below, because by the end the ring
             // is whole again.
             const double length = lengthOf(ring);
             // Running again must start from the ring as it was drawn. If it took the shortened
             // one, the ring would lose more with each run.
             EXPECT_EQ(MO_cmd_execute(fillet.command()), 0);
             EXPECT_NEAR(lengthOf(ring), length, 1e-6) << "run again";
             MO_cmd_undo(fillet.command());
             EXPECT_NEAR(lengthOf(ring), 20 * M_PI, 1e-4) << "given back";
             return length;
         }},
        {"fillet with copies", 61.16,
         [](Dag_node* ring) {
             auto made = std::make_unique<CurveFillet>();
             // The two change places against the case above, so the ring is second and its copy
             // has index 1.
             made->first = on(line({{0, -20, 0}, {0, 0, 0}})), made->second = on(ring);
             made->radii = {2, 2}, made->trim = CurveFillet::Trim::Copies;
             return lengthOf(install(std::move(made)).copies[1]);
         }},
    };
    for (const auto& [name, expected, lengthFor] : cases)
        for (const double begin : {270., 0., 45., 90., 180., 200.})
            EXPECT_NEAR(lengthFor(ring(begin)), expected, 0.01) << name << ", begins at " << begin;
}

TEST_F(ClosedCurves, StayClosedAndSmoothWhereTheyAreEdited) {
    const struct {
        const char* name;
        void (*edit)(Dag_node* ring, double t);
    } cases[] = {
        {"pulled", lift<ShapeEditWay::Pull>},
        {"stretched", lift<ShapeEditWay::Stretch>},
        {"led along a surface",
         [](Dag_node* ring, double t) {
             // The sheet is 40 wide, its middle 1 above the point of the ring at this parameter.
             // Led to (0.5, 0.5), the curve rises by 1 there, as in the other cases, so one check
             // serves all three.
             double place[4];
             zq_eval_bs_0(t, DAG_get_zq_spline(ring), place);
             auto made = std::make_unique<ProjectTangent>();
             made->curve = DagNodeInstance(ring), made->t = t, made->uv = {0.5, 0.5};
             made->surface =
                 DagNodeInstance(sheet({place[0] - 20, place[1] - 20, 1}, {40, 0, 0}, {0, 40, 0}));
             install(std::move(made));
         }},
    };
    // Twelve vertices stand thirty degrees apart, and further ones repeat the first. Unlike the
    // arc, this ring is marked periodic, so both kinds of closing go through the same edits.
    const auto periodic = [] {
        zq_spline* ring = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 12, 0, ZQ_FORM_PERIODIC, 0);
        for (int i = 0; i < ring->cvCount(); ++i)
            ring->cv(i)[0] = 10 * std::cos(i * M_PI / 6), ring->cv(i)[1] = 10 * std::sin(i * M_PI / 6);
        return add(ring);
    };
    for (const auto& [name, edit] : cases)
        for (const bool isPeriodic : {false, true})
            for (const double share : {0., 0.02, 0.1, 0.3, 0.97}) {
                SCOPED_TRACE(testing::Message()
                             << name << " at " << share << (isPeriodic ? ", periodic" : ""));
                Dag_node* const node = isPeriodic ? periodic() : ring(0);
                const zq_spline* const drawn = DAG_get_zq_spline(node);
                // The parameter is worked out before the edit and used again after it, so the
                // check of the height also needs the edit to keep the domain.
                const double t = std::lerp(drawn->start(), drawn->end(), share);
                edit(node, t);
                // The spline is fetched anew, since the edit may have given the node another one.
                const zq_spline& its = *DAG_get_zq_spline(node);
                double start[4], leaving[4], end[4], arriving[4], there[4];
                zq_eval_bs_1(its.start(), &its, start, leaving), zq_evalb1_1(its.end(), &its, end, arriving);
                zq_eval_bs_0(t, &its, there);
                EXPECT_NEAR(there[2], 1, 1e-6);
                EXPECT_NEAR(distance(Point(start), Point(end)), 0, 1e-6);
                const qxLinear::Vector a(leaving), b(arriving);
                // Only directions are compared: the sine of the angle between both tangents stays
                // under 0.002, about a tenth of a degree, however long they are.
                EXPECT_LT(cross(a, b).length(), 2e-3 * a.length() * b.length());
            }
}

/// A frame of 40 by 20 mitred bars: each section stands across every side in turn, in its middle and at both corners.
TEST_F(ClosedCurves, CarryAProfileFromWhereverItStands) {
    using Outline = std::vector<std::array<double, 2>>;  // to the inside, and up
    const struct {
        const char* name;
        Outline outline;
    } sections[] = {{"square round the rail", {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}}},
                    {"T whose stem's sides are equally near",
                     {{-0.5, -2}, {0.5, -2}, {0.5, 4}, {2, 4}, {2, 5}, {-2, 5}, {-2, 4}, {-0.5, 4}}},
                    {"roof with the rail in its straight side", {{0, -1}, {1, 0}, {0, 1}}}};
    // The corners go round against the clock as seen from above. The cross product of up and a
    // side's direction then points into the frame: along y for the first side.
    constexpr std::array<Point, 4> kCorners = {Point(0, 0, 0), Point(40, 0, 0), Point(40, 20, 0),
                                               Point(0, 20, 0)};
    for (const auto& [name, outline] : sections)
        for (int side = 0; side < 4; ++side)
            for (const double share : {0., 0.5, 1.})
                for (const bool isExtruded : {false, true}) {
                    SCOPED_TRACE(testing::Message() << name << " on side " << side << " at " << share
                                                    << (isExtruded ? ", extruded" : ""));
                    const Point from = kCorners[side], to = kCorners[(side + 1) % 4],
                                place = from + (to - from) * share;
                    const qxLinear::Vector inside =
                        cross(qxLinear::Vector(0, 0, 1), (to - from) / distance(from, to));
                    const int count = static_cast<int>(outline.size());
                    zq_spline* profile = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, count, 0, ZQ_FORM_OPEN, 1);
                    double area = 0;
                    // One round more than there are corners, so that the last vertex repeats the
                    // first and the section closes.
                    for (int i = 0; i <= count; ++i) {
                        const auto& [x, z] = outline[i % count];
                        const auto& [nextX, nextZ] = outline[(i + 1) % count];
                        std::copy_n((place + inside * x + qxLinear::Vector(0, 0, z)).data(), 3,
                                    profile->cv(i));
                        // At x to the inside the frame measures 120 - 8x, so an edge sweeps its
                        // length times the mean of both its ends. The square's inner side gives 2
                        // * (120 - 8) = 224 and its outer one 256. The closing vertex is left out,
                        // or the first edge would count twice.
                        if (i < count) area += std::hypot(nextX - x, nextZ - z) * (120 - 4 * (x + nextX));
                    }
                    const MoContact rail =
                        on(line({{0, 0, 0}, {40, 0, 0}, {40, 20, 0}, {0, 20, 0}, {0, 0, 0}}));
                    Dag_node* made = nullptr;
                    // Both commands have to give the same mitred frame, so one expected area
                    // serves for them.
                    if (isExtruded) {
                        auto extrude = std::make_unique<Extrude>();
                        extrude->shape = on(add(profile)), extrude->path = rail;
                        made = install(std::move(extrude)).surface;
                    } else {
                        auto sweep = std::make_unique<Rail>();
                        sweep->profiles = {on(add(profile))}, sweep->rails = {rail};
                        made = install(std::move(sweep)).surface;
                    }
                    ASSERT_TRUE(made);
                    EXPECT_NEAR(zq_area_srf(DAG_get_zq_surface(made), 1e-6), area, 1e-3 * area);
                }
}

/// A ring that is symmetric stays as it is, and one half of another one leads.
TEST_F(ClosedCurves, FindTheirAxis) {
    const double origin[] = {0, 0, 0}, x[] = {1, 0, 0};
    LY_set_symmetry_plane(0, origin, x);
    for (const double begin : {0., 30., 45., 90., 180., 200., 270.})
        for (const bool isTube : {false, true})
            for (const double wider : {0., 2.}) {
                SCOPED_TRACE(testing::Message() << (isTube ? "tube" : "circle") << " from " << begin);
                Dag_node* node = ring(begin);
                ZqOwned<zq_spline> drawn(zq_copy(DAG_get_zq_spline(node)));
                // Vertices are stored multiplied by their weights, so the shift is too. At weight
                // 0.5, adding 1 to the stored x moves the vertex by 2. With nothing to add, the
                // ring stays symmetric.
                for (int i = 0; i < drawn->cvCount(); ++i)
                    if (drawn->cv(i)[0] > 1) drawn->cv(i)[0] += wider * drawn->weight(i);
                // A copy to compare with later, as the spline itself may go to the node and be
                // changed there.
                const ZqOwned<zq_spline> asDrawn(zq_copy(drawn.get()));
                if (isTube) {
                    // Extruding leaves the spline with its owner here, whereas the plain curve
                    // below is released to its node.
                    node = DAG_new_surface_node(zq_srf_extr_bs(drawn.get(), kUp, 10, 0, 1), "tube");
                    DAG_insert_below(VO_getWorld(), node);
                } else {
                    node = add(drawn.release());
                }
                auto made = std::make_unique<ObjectSymmetric>();
                made->setNode(DagNodeInstance(node));
                install(std::move(made));
                // For the tube these are the rims at height 0 and 10, which is 5 times the edge's
                // number. A circle is simply checked twice.
                for (const int edge : {0, 2}) {
                    const ZqOwned<zq_spline> now(isTube ? zq_bs_srf_e(DAG_get_zq_surface(node), edge)
                                                        : zq_copy(DAG_get_zq_spline(node)));
                    const zq_mmbox& box = *zq_box(now.get());
                    EXPECT_NEAR(box.min[0] + box.max[0], 0, 1e-9);
                    EXPECT_NEAR(box.min[2], isTube ? 5 * edge : 0, 1e-9);
                    if (wider == 0) {
                        EXPECT_NEAR(zq_len_bs(now.get(), 1e-6), 20 * M_PI, 1e-4);
                    }
                    // Keeps the worst distance from the ring as drawn, apart for left and right of
                    // the plane. Which half leads is left open, so only the smaller of the two has
                    // to vanish. Heights are set to 0 so that the tube's upper rim can be compared
                    // too.
                    double off[] = {0, 0};  // on either side
                    for (int i = 0; i <= 100; ++i) {
                        Point place = nurbs::pointAt(*now, std::lerp(now->start(), now->end(), i / 100.));
                        place[2] = 0;
                        double t;
                        zq_cls_pt_bs(asDrawn.get(), place.data(), &t);
                        double& its = off[place[0] > 0];
                        its = std::max(its, distance(place, nurbs::pointAt(*asDrawn, t)));
                    }
                    EXPECT_LT(std::min(off[0], off[1]), 1e-6) << "the half that leads stays";
                }
            }
}

}  // namespace
