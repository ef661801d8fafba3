// Rings round pipes and spouts while these move: where they begin, which of them is which, and which of their pieces.
#include "application/change.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/tube_surface.h"
#include "geometry/edits/parameter_edits.h"
#include "nurbs/boxes.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

// Builds pipes and rings, redraws or turns them, and looks at what hangs on the curves between
// them. Shapes are moved by giving the node a new surface, not a transform, so boxes can be read
// from the surfaces directly.
class RingsMoved : public WithCommands {
 protected:
    // Applied one after another without turning back, so each comes on top of those before it.
    static constexpr UvChange kTurns[] = {UvChange::ReverseU, UvChange::ReverseV, UvChange::Swap};

    static zq_surface* pipe(const Point& from, const Point& to, double radius) {
        return zq_srf_cyl(from.data(), to.data(), radius);
    }
    // Sends the update at once, so the callers can check the dependent surfaces right afterwards.
    static void redraw(Dag_node* node, zq_surface* surface) {
        DAG_replace_zq_surface(node, surface);
        MSG_send_update();
    }
    static void turn(Dag_node* node, UvChange how) {
        ASSERT_TRUE(mo_srf_node_reverse_dir(node, how));
        MSG_send_update();
    }
    static Point middleOf(const Dag_node* node) {
        const zq_mmbox& box = *zq_box(DAG_get_zq_surface(node));
        return Point(box.min) + (Point(box.max) - Point(box.min)) / 2;
    }

    static TubeSurface& beadAlong(MO_Curve_on_Surface* curve) {
        auto made = std::make_unique<TubeSurface>();
        // The contact names the curve as well as its surface, so the bead follows this one curve
        // and not the whole sheet.
        made->rail = {MoContact(DagNodeInstance(curve->surfaceNode), curve)};
        made->radius.add(0, 0.5);
        return install(std::move(made));
    }
};

/// What users have drawn on a fillet stays in its place, and so do the radii of its law.
TEST_F(RingsMoved, BeginWhereTheyDid) {
    const auto spoutAt = [](double z) { return pipe({20, 0, z}, {100, 0, z}, 15); };
    Dag_node *const body = add(pipe({0, 0, 0}, {0, 0, 100}, 40)), *const spout = add(spoutAt(40));
    auto made = std::make_unique<FilletSrf>();
    made->first = {body}, made->second = {spout}, made->settings.radius = 6;
    FilletSrf& fillet = install(std::move(made));
    // Looks at one corner of the fillet, seen along the spout's axis at height foot. A start
    // beside the axis at negative y, such as y = -21 and z = foot, gives atan2(-21, 0) = -90
    // degrees. A jump to the other side would give 90.
    const auto expectStays = [&](const std::string& what, double foot = 40) {
        const zq_surface& s = *DAG_get_zq_surface(fillet.surfaces.at(0));
        const Point start = nurbs::pointAt(s, s.u.end(), s.v.start());
        EXPECT_NEAR(qxLinear::toDegrees(std::atan2(start.y(), start.z() - foot)), -90, 1) << what;
    };
    expectStays("at first");
    for (const double radius : {2., 8., 6.}) {
        // Changes a copy of the settings, so that the radius alone differs and the change goes
        // through the usual way of editing.
        change(&fillet, &FilletSrf::settings, [&] {
            FilletSettings settings = fillet.settings;
            settings.radius = radius;
            return settings;
        }());
        MSG_send_update();
        expectStays("radius " + std::to_string(radius));
    }
    for (const double radius : {45., 57., 58., 40.}) {
        redraw(body, pipe({0, 0, 0}, {0, 0, 100}, radius));
        expectStays("on a body of " + std::to_string(radius));
    }
    for (const UvChange how : kTurns)
        for (Dag_node* const side : {body, spout}) {
            turn(side, how);
            expectStays((side == body ? "body turned " : "spout turned ") + std::to_string(int(how)));
        }
    // The new pipe comes with fresh directions, while the body is still turned from the loop
    // above. The foot to measure from rises with it to 50.
    redraw(spout, spoutAt(50));
    expectStays("lifted", 50);
}

/// Two on one sheet, round a torus that stands in it. Colours, layers and later commands hang on each.
TEST_F(RingsMoved, AreEachWhatTheyWere) {
    const double axis[] = {0, 1, 0};
    // The torus stands upright with radius 30 round 60, 0, 0, so it passes through the sheet of
    // radius 60 near z = 30 and z = -30, which gives two fillets.
    const auto ringAt = [&](const Point& centre) { return zq_srf_tor(centre.data(), axis, 30, 6); };
    Dag_node *const ground = add(pipe({0, 0, -45}, {0, 0, 45}, 60)), *const handle = add(ringAt({60, 0, 0}));
    auto made = std::make_unique<FilletSrf>();
    made->first = {ground}, made->second = {handle}, made->settings.radius = 2;
    const FilletSrf& fillet = install(std::move(made));
    ASSERT_EQ(fillet.surfaces.size(), 2u);
    // The comparison serves as an index: if surface 0 lies below, it is 1 and picks the other one.
    // The node is held from here on, whatever order the list has later.
    Dag_node* const upper = fillet.surfaces[middleOf(fillet.surfaces[0]).z() < 0];
    // The upper ring lies near 30 and the lower near -30, so falling below 10 means that the two
    // were exchanged.
    const auto expectStays = [&](const std::string& what) { EXPECT_GT(middleOf(upper).z(), 10) << what; };
    for (const UvChange how : kTurns) {
        turn(ground, how);
        expectStays("turned " + std::to_string(int(how)));
    }
    for (const double y : {8., 16., -16.}) {
        redraw(handle, ringAt({60, y, 0}));
        expectStays("moved to " + std::to_string(y));
    }
}

/// Both meet in three curves on the body, where its seam goes through.
TEST_F(RingsMoved, KeepTheirPiecesInOrder) {
    const auto spoutAt = [](double z) { return pipe({20, 0, z}, {100, 0, z}, 15); };
    // Each round puts a bead on another of the three curves, in a scene of its own.
    for (const int piece : {0, 1, 2}) {
        Dag_node *const body = add(pipe({0, 0, 0}, {0, 0, 100}, 40)), *const spout = add(spoutAt(50));
        auto made = std::make_unique<Intersect>();
        made->first = spout, made->target = body;
        const Intersect& cut = install(std::move(made));
        ASSERT_EQ(cut.onTarget.size(), 3u);
        const TubeSurface& bead = beadAlong(cut.onTarget[piece]);
        const Point first = middleOf(bead.surface);
        for (const double z : {40., 65., 35., 50.}) {
            redraw(spout, spoutAt(z));
            // The body is the same all along z, so lifting the spout shifts the curves without
            // changing their shape: at z = 65 a bead should lie 15 higher than at 50. Pieces in
            // another order would put it elsewhere round the foot.
            EXPECT_LT(distance(middleOf(bead.surface), first + Vector(0, 0, z - 50)), 0.1)
                << piece << " at " << z;
        }
        TearDown(), SetUp();
    }
}

/// Wherever a pot has its seam, a bead goes all round the foot of its spout, and of the fillet there.
TEST_F(RingsMoved, HangTogetherOverSeams) {
    const auto spoutAt = [](double y) { return pipe({20, y, 50}, {100, y, 50}, 12); };
    // A radius of 0 stands for a plain intersection without a fillet. The others are fillets whose
    // curve on the pot is taken, with two ways of trimming.
    for (const auto& [radius, trim] :
         {std::pair(0., EndTrim::None), {4., EndTrim::Curves}, {4., EndTrim::Surfaces}}) {
        Dag_node *const pot = add(pipe({0, 0, 0}, {0, 0, 100}, 60)), *const spout = add(spoutAt(25));
        std::vector<MO_Curve_on_Surface*> foot;
        const MO_Command* drawer = nullptr;
        if (radius == 0) {
            auto made = std::make_unique<Intersect>();
            made->first = spout, made->target = pot;
            const Intersect& cut = install(std::move(made));
            std::ranges::copy(cut.onTarget, std::back_inserter(foot));
            drawer = cut.command();
        } else {
            auto made = std::make_unique<FilletSrf>();
            made->first = {pot}, made->second = {spout};
            made->settings.radius = radius, made->settings.trim = trim;
            const FilletSrf& fillet = install(std::move(made));
            std::ranges::copy(fillet.onFirst, std::back_inserter(foot));
            drawer = fillet.command();
        }
        // One curve has to go all round, as the bead is laid along foot[0] alone.
        ASSERT_EQ(foot.size(), 1u);
        const TubeSurface& bead = beadAlong(foot[0]);
        for (const double y : {5., 0., -5., 25.}) {
            redraw(spout, spoutAt(y));
            EXPECT_EQ(drawer->status, 0) << radius << " at " << y;
            const zq_mmbox& box = *zq_box(DAG_get_zq_surface(bead.surface));
            // The fillet's ball touches spout and pot, so its middle lies 60 + radius from the
            // pot's axis and the point where it touches the pot is nearer by 60 / (60 + radius).
            // With radius 4 and y = 25 the far side is (25 + 16) * 60 / 64 = 38.4, and the bead
            // adds 0.5. Heights are not drawn in, since the axis runs along z.
            const double reach = 12 + radius,
                         towardsAxis = 60 / (60 + radius);  // from the middle of its ball
            for (const double side : {-1., 1.}) {
                const double* const end = side < 0 ? box.min : box.max;
                EXPECT_NEAR(end[1], towardsAxis * (y + side * reach) + side / 2, 1) << radius << " at " << y;
                EXPECT_NEAR(end[2], 50 + side * (reach + 0.5), 1) << radius << " at " << y;
            }
        }
    }
}

/// A handle is moved up its pipe by just the distance of its feet, and round over the seam: each bead stays at its own foot, all round it.
TEST_F(RingsMoved, StayAtTheirFootOfAHandle) {
    struct Place {
        double y, z;
    };
    const double axis[] = {0, 1, 0};
    const auto handleAt = [&](const Place& at) {
        return zq_srf_tor(Point(60, at.y, at.z).data(), axis, 30, 6);
    };
    // Starts once beside y = 0 and once right on it, so the bead is made from either position.
    for (const double firstY : {20., 0.}) {
        Dag_node* const ground = add(pipe({0, 0, -100}, {0, 0, 100}, 60));
        Dag_node* const handle = add(handleAt({firstY, 0}));
        auto made = std::make_unique<Intersect>();
        made->first = handle, made->target = ground;
        const Intersect& cut = install(std::move(made));
        auto bead = std::make_unique<TubeSurface>();
        for (MO_Curve_on_Surface* const curve : cut.onTarget) {
            const zq_spline& its = *curve->spline;
            double uv[4];
            zq_eval_bs_0(std::midpoint(its.start(), its.end()), &its, uv);
            // The curve is given in u and v of the ground, so its middle is evaluated there to
            // learn its height. At the start the feet lie near 30 and -30. All pieces of the upper
            // foot go into one rail, however many there are.
            if (nurbs::pointAt(*DAG_get_zq_surface(ground), uv[0], uv[1]).z() > 0)
                bead->rail.emplace_back(MoContact(DagNodeInstance(ground), curve));
        }
        bead->radius.add(0, 0.5);
        const TubeSurface& upper = install(std::move(bead));
        // The feet are 60 apart, so the step from z = 0 to 60 puts the lower foot exactly where
        // the upper one was. A bead matched by nearness would stay at 30 instead of going to 90.
        for (const Place& at :
             {Place{20, 60}, {20, 0}, {0, 60}, {0, 0}, {20, 0}, {20, 50}, {0, 50}, {0, -10}}) {
            redraw(handle, handleAt(at));
            const zq_mmbox& box = *zq_box(DAG_get_zq_surface(upper.surface));
            EXPECT_NEAR(std::midpoint(box.min[2], box.max[2]), at.z + 30, 2) << at.y << " " << at.z;
            // The handle is 6 thick to each side, and the bead adds its 0.5. A bead round just
            // part of the foot would fall short on one side.
            EXPECT_NEAR(box.min[1], at.y - 6.5, 0.5) << at.y << " " << at.z;
            EXPECT_NEAR(box.max[1], at.y + 6.5, 0.5) << at.y << " " << at.z;
        }
        TearDown(), SetUp();
    }
}

}  // namespace
