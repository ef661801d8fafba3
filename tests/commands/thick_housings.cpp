// Housings with a bulged roof, rounded all round, that get a thickness.
#include "../shapes/drawn_curves.h"
#include "application/change.h"
#include "commands/construction/arrays.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/surfaces/set_face.h"
#include "commands/trim/absent.h"
#include "events/events.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/places/transform.h"
#include "shapes/regions/uv_regions.h"
#include "with_bodies.h"

using namespace scene_test;

namespace {

// Builds sheets in a scene, rounds some of their edges, offsets them with a SurfaceOffsetTool and
// compares the volume of the closed result with one worked out by hand. Tests gather their sheets
// in faces, and where they need rounds they list edges and call run(). Then thicken() hands all of
// faces to a new tool. After that a test changes a setting, sends an update and reads status,
// results and walls, in that order. The scene stays the same for a whole test, so loops that build
// anew have to clear faces, and edges where they use them, first.
class ThickHousings : public WithBodies {
 protected:
    /// Bulged along u and along v, which run from -length to length and from -width to width.
    static zq_surface* roof(double length, double width) {
        // This is the height of control points, not of the surface. With one middle point of three
        // raised, a quadratic reaches half of that: the middle of each edge lies at 1.5, and the
        // middle of the roof, where both bulges add up, at 3. The four corners stay at 0, where
        // the uprights in build() start.
        constexpr double kBulge = 3;
        zq_surface* const s = zq_bld_srf(3, 2, 2, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        s->u.knots = s->v.knots = {0, 0, 1, 1};
        for (const int i : {0, 1, 2})
            for (const int j : {0, 1, 2}) {
                const Place place{(i - 1) * length, (j - 1) * width, kBulge * ((i == 1) + (j == 1))};
                std::ranges::copy(place, s->cv(i, j));
            }
        return s;
    }
    /// From an edge of the roof down.
    void wall(const zq_spline& edge, double deep) {
        // Quadratic along the edge and linear downwards. The lower row is the upper one moved
        // down, so the foot of a wall has the same bulge as its top. The edge has to have three
        // control points without weights, as those of roof() do.
        zq_surface* const s = zq_bld_srf(3, 2, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        s->u.knots = {0, 0, 1, 1}, s->v.knots = {0, 1};
        for (const int i : {0, 1, 2})
            for (const int j : {0, 1}) std::copy_n(edge.cv(i), 3, s->cv(i, j)), s->cv(i, j)[2] -= j * deep;
        show(s);
    }
    // In world space, so that it also holds for nodes that have been moved.
    static double areaOf(const std::vector<Dag_node*>& nodes) {
        std::vector<zq_face*> faces;
        for (Dag_node* node : nodes) MO_copy_world_faces(DagNodeInstance(node), faces);
        double area = 0;
        // The faces are copies that belong to the caller. Each is freed at the end of its own
        // turn, as the temporary owner goes.
        for (zq_face* face : faces) area += zq_mp_area_fac(ZqOwned<zq_face>(face).get(), 1e-4);
        return area;
    }
    void build() {
        constexpr double kLength = 20, kWidth = 10, kDeep = 10, kRadius = 1.5;
        zq_surface* const top = roof(kLength, kWidth);
        show(top);
        // The four borders of the roof: for either direction the curves at parameter 0 and at 1.
        // Each serves twice, as the top of a wall and as an edge to be rounded, so that roof, wall
        // and round meet exactly.
        for (const bool v : {false, true})
            for (const double at : {0., 1.}) {
                zq_spline* const side = zq_bs_srf_u_v(v, at, top);
                wall(*side, kDeep);
                edge(side, kRadius);
            }
        // The uprights come after the edges of the roof, and the one at (20, 10) is the last of
        // all. FollowRoundsThatComeToBeTrimmed relies on that when it takes edges.back().
        for (const double x : {-kLength, kLength})
            for (const double y : {-kWidth, kWidth}) edge({x, y, 0}, {x, y, -kDeep}, kRadius);
        run();
        // Three rounded edges meet at each corner of the roof, and a patch has to fill each of
        // them. At the foot there are none, as the housing is open there.
        ASSERT_EQ(round->corners.size(), 4u);
    }
    // Adds the rounds and corner patches, if there are any, to faces for good, since expectBody()
    // needs them for the outer area. Who calls this twice has to clear or shorten faces in
    // between, or the tool gets the same rounds two times.
    SurfaceOffsetTool& thicken() {
        if (round)
            for (const auto* rounded : {&round->fillets, &round->corners})
                faces.insert(faces.end(), rounded->begin(), rounded->end());
        auto made = std::make_unique<SurfaceOffsetTool>();
        for (Dag_node* face : faces) made->surfaces.emplace_back(DagNodeInstance(face));
        made->makesWalls = true;
        return install(std::move(made));
    }
    /// With what it was made of, where that is one of the skins.
    double enclosedBy(const SurfaceOffsetTool& tool) {
        // The body is closed by two skins and the walls between them. With both sides offset, the
        // second skin is the other result, and the sources lie in the middle of the body, so they
        // must not be counted. With one side, the sources are the second skin themselves.
        std::vector<Dag_node*> all = tool.resultsOn(0);
        if (tool.bothSides)
            std::ranges::copy(tool.resultsOn(1), std::back_inserter(all));
        else
            for (const SurfaceInShell& its : tool.surfaces) all.push_back(its.surface->node());
        all.insert(all.end(), tool.walls.begin(), tool.walls.end());
        // Nodes for pieces that have vanished, as a round that is offset by more than its radius,
        // can still be listed. They must not go into the shells.
        std::erase_if(all, MO_is_absent);
        return volumeOf(shellsOf(all));
    }
    /// A body between parallel skins: what their mean area misses is less than the cube of its thickness.
    void expectBody(const SurfaceOffsetTool& tool, const char* when) {
        EXPECT_EQ(tool.command()->status, 0) << when;
        std::vector<Dag_node*> outer = faces, inner = tool.resultsOn(0);
        for (std::vector<Dag_node*>* side : {&outer, &inner}) std::erase_if(*side, MO_is_absent);
        // Between parallel skins the area is a quadratic function of the depth, so the mean of
        // both ends is wrong by the total curvature times the cube of the thickness, divided by 6.
        // A housing that is open below turns through half a sphere, 2 pi, which makes 1.05 times
        // the cube. Hence the factor 1.1 below.
        const double thick = std::abs(tool.distance), volume = thick * (areaOf(outer) + areaOf(inner)) / 2;
        std::vector<Dag_node*> all = inner;
        all.insert(all.end(), outer.begin(), outer.end()),
            all.insert(all.end(), tool.walls.begin(), tool.walls.end());
        std::erase_if(all, MO_is_absent);
        // At a thickness of 0.3 the tolerance is 1.1 * 0.027 + 0.05, or about 0.08. At 1 it is
        // 1.15, nearly all of which the curvature needs.
        EXPECT_NEAR(enclosedBy(tool), volume, 1.1 * std::pow(thick, 3) + 0.05) << when;
    }
};

/// The patches in their corners have a pole, beside which the rounds of both edges end. In it they bend as they like.
TEST_F(ThickHousings, AreClosedBodies) {
    build();
    SurfaceOffsetTool& tool = thicken();
    // Both directions, and less than the radius of 1.5 each time, so that no round vanishes on
    // either side.
    for (const double distance : {0.3, -0.3, 1., -1.}) {
        change(&tool, &SurfaceOffsetTool::distance, distance);
        // Only after the update do status and results belong to the new distance.
        MSG_send_update();
        expectBody(tool, std::to_string(distance).c_str());
    }
}

/// A wall that is thicker than the rounds outside has sharp corners inside. They are round again with a thinner one.
TEST_F(ThickHousings, AreSharpInsideBehindSmallRounds) {
    constexpr double kWide = 60, kDeep = 40, kHigh = 50, kRadius = 1.5;
    const Outline foot = rectangle(0, 0, kWide, kDeep, 0);
    for (const bool isMitred : {false, true}) {
        // Every pass builds a new box, and what is left in these lists from the last one would be
        // rounded and thickened again.
        faces.clear(), edges.clear();
        prism(foot, kHigh);
        rim(foot, kRadius);
        // With the foot alone rounded, the uprights stay sharp and the rounds meet at mitres.
        // Otherwise all twelve edges are round, with patches in the corners.
        if (!isMitred) rim(lifted(foot, kHigh), kRadius), uprights(foot, kHigh, kRadius);
        run();
        SurfaceOffsetTool& tool = thicken();
        // Less than the radius, equal to it, more, outwards, and 0.5 again at the end: rounds that
        // had vanished have to come back in the same tool.
        for (const double thick : {0.5, 1.5, 2., 5., -8., 0.5}) {
            SCOPED_TRACE(testing::Message() << isMitred << " " << thick);
            change(&tool, &SurfaceOffsetTool::distance, thick);
            MSG_send_update();
            EXPECT_EQ(tool.command()->status, 0);
            std::vector<Dag_node*> inner = tool.resultsOn(0);
            std::erase_if(inner, MO_is_absent);
            // The box that the inner skin would enclose if it were sharp. A negative thickness
            // makes it larger: at -8 it is 76 by 56 by 66, and the rounds grow to 9.5.
            const double box = (kWide - 2 * thick) * (kDeep - 2 * thick) * (kHigh - 2 * thick),
                         round = std::max(0., kRadius - thick), along = 4 * (kWide + kDeep + kHigh);
            // Rounds take away less than the square of their radius for each unit of length, so
            // that bounds the difference. At 0.5 this allows 601, but from 1.5 on the radius is 0
            // and the box has to be exact to within 1.
            EXPECT_NEAR(volumeOf(shellsOf(inner)), box, round * round * along + 1);
            // As long as a round keeps some radius, every source has its counterpart. At exactly
            // 1.5 it has none left, and just the six sides remain.
            EXPECT_EQ(inner.size(), thick < kRadius ? faces.size() : 6);
        }
    }
}

/// So are panels at an angle that are as thick as the round between them: that is fitted, and nothing that users could see is left of it.
TEST_F(ThickHousings, AreSharpInsideBehindRoundsOfTheirThickness) {
    constexpr double kWide = 60, kLong = 100, kThick = 2;
    for (int degrees = 20; degrees <= 160; degrees += 10) {
        SCOPED_TRACE(degrees);
        const double angle = degrees * std::numbers::pi / 180, x = kWide * std::cos(angle),
                     z = kWide * std::sin(angle);
        // Both sheets run through the y axis and beyond it. The edge lies where they cross, and
        // degrees is the angle between the panels that the expected volume is for.
        faces = {sheet({kWide, 0, 0}, {-kWide, 0, 0}, {0, kLong, 0}),
                 sheet({x, 0, z}, {-x, 0, -z}, {0, kLong, 0})};
        edges.clear(), edge({0, 0, 0}, {0, kLong, 0}, kThick);
        run();
        SurfaceOffsetTool& tool = thicken();
        // Towards the centre of the round. The offset is as large as the radius, so the round
        // shrinks to a line and the inner sides of both panels meet there.
        change(&tool, &SurfaceOffsetTool::distance, -kThick);
        MSG_send_update();
        EXPECT_EQ(tool.command()->status, 0);
        // A round touches each panel at radius / tan(angle / 2) from the edge, so that much of
        // both is lost. At 90 degrees that is 2 of 60, which leaves 116 for both. The round itself
        // is a sector with a radius of 2 and adds 1.57 to that: 100 * 2 * 117.57 gives about
        // 23514.
        const double flat = 2 * (kWide - kThick / std::tan(angle / 2)),
                     volume = kLong * kThick * (flat + (std::numbers::pi - angle) * kThick / 2);
        EXPECT_NEAR(enclosedBy(tool), volume, 1e-4 * volume);
    }
}

/// So are channels that were drawn as one surface, whole or cut off straight: only where nothing is left of a round they come apart.
TEST_F(ThickHousings, AreSharpInsideBehindSmallRoundsOfOneSurface) {
    constexpr double kHigh = 30, kWide = 40, kLong = 100, kSmall = 1, kLarge = 5;
    // The section has five spans of three points, which share their ends: down the left side, a
    // quarter circle of radius 1, the bottom, a quarter circle of radius 5, and up the right side.
    // Every whole number in u is therefore a place where a straight part meets a round one.
    const double x[] = {0, 0, 0, 0, kSmall, kWide / 2, kWide - kLarge, kWide, kWide, kWide, kWide},
                 z[] = {kHigh, kHigh / 2, kSmall, 0, 0, 0, 0, 0, kLarge, kHigh / 2, kHigh};
    for (const bool isCut : {false, true}) {
        zq_surface* const channel = zq_bld_srf(3, 2, 1, 9, 1, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        channel->u.knots = {0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5}, channel->v.knots = {0, 1};
        for (int i = 0; i < 11; ++i)
            for (const int j : {0, 1}) {
                // The middle point of a quarter circle as a rational quadratic has the weight cos
                // 45 degrees. Control points are stored multiplied by their weight, so all three
                // coordinates get it too.
                const double weight = i == 3 || i == 7 ? std::numbers::sqrt2 / 2 : 1;
                std::ranges::copy(std::array{x[i] * weight, j * kLong * weight, z[i] * weight, weight},
                                  channel->cv(i, j));
            }
        faces.clear();
        Dag_node* const node = show(channel);
        if (isCut) {
            // Straight across the channel at half its length. Either of the two regions will do,
            // as they are equally large, and the expected volume takes half the length for that.
            const double from[] = {0, 0.5}, to[] = {5, 0.5};
            const ZqOwned<zq_spline> across(zq_bs_line_2pt(from, to, 2));
            const zq_spline* const cut = across.get();
            const ZqOwnedFaces whole(zq_face_srf(channel));
            DAG_add_zq_face(node, zq_copy(MO_uv_regions(whole.get(), {&cut, 1}, 1e-3).at(0).get()));
        }
        // It goes from v 0.1 to 0.9 and so crosses the cut at 0.5. The tool should still list one
        // curve below, however many pieces the channel comes apart into.
        const double start[] = {2.4, 0.1}, end[] = {2.6, 0.9};  // over the flat bottom
        DAG_create_curve_on_surface(node, zq_bs_line_2pt(start, end, 2));
        const auto area = [=](double out) {  // that it has inside
            // A positive value goes outwards and makes the rounds larger, a negative one goes
            // inwards until they are gone.
            const double small = std::max(0., kSmall + out), large = std::max(0., kLarge + out);
            return (kWide + 2 * out) * (kHigh + out) -
                   (1 - std::numbers::pi / 4) * (small * small + large * large);
        };
        SurfaceOffsetTool& tool = thicken();
        // On the left side, where x is 0, a normal with a positive x points into the channel. The
        // distance gets its sign from that, so that positive thicknesses below go inwards
        // whichever way the surface faces.
        const bool isInside = nurbs::normalAt(*channel, 0.5, 0.5)[0] > 0;
        // A round that has vanished leaves a gap in the single surface: at 2 the one of radius 1
        // is gone, which makes two pieces, and at 6 both are, which makes three. At -6 they grow
        // and it stays whole.
        for (const auto& [thick, pieces] :
             std::initializer_list<std::pair<double, size_t>>{{0.5, 1}, {6, 3}, {2, 2}, {-6, 1}, {0.5, 1}}) {
            SCOPED_TRACE(testing::Message() << isCut << " " << thick);
            change(&tool, &SurfaceOffsetTool::distance, isInside ? thick : -thick);
            MSG_send_update();
            EXPECT_EQ(tool.command()->status, 0);
            std::vector<Dag_node*> made = tool.resultsOn(0);
            std::erase_if(made, MO_is_absent);
            EXPECT_EQ(made.size(), pieces);
            EXPECT_EQ(tool.surfaces[0].first.curves.size(), 1);
            // At a thickness of 2 the section inside goes from 1194.42 to 1006.07, so the whole
            // channel has a volume of about 18835.
            const double volume = (isCut ? kLong / 2 : kLong) * std::abs(area(0) - area(-thick));
            EXPECT_NEAR(enclosedBy(tool), volume, 1e-3 * volume);
        }
    }
}

/// A tray on a ring is one wall with one round at its foot, and has four of each when the ring becomes a square.
TEST_F(ThickHousings, GoOnRoundTraysThatGetCorners) {
    constexpr double kHalf = 30, kHigh = 20, kRadius = 3, kThick = 1, kPi = std::numbers::pi;
    const auto outline = [](bool isRound) {
        return isRound ? shapes_test::circle({0, 0, 0}, kHalf, {0, 0, 1})
                       : shapes_test::polyline({{kHalf, 0, 0},
                                                {kHalf, kHalf, 0},
                                                {-kHalf, kHalf, 0},
                                                {-kHalf, -kHalf, 0},
                                                {kHalf, -kHalf, 0},
                                                {kHalf, 0, 0}});
    };
    Dag_node* const ring = add(outline(true));
    auto drafted = std::make_unique<Draft>();
    drafted->curves = {on(ring)}, drafted->height.add(0, kHigh);
    const Draft& draft = install(std::move(drafted));
    auto flat = std::make_unique<SetFace>();
    flat->curves = {on(ring)};
    Dag_node* const floor = install(std::move(flat)).surface;
    const auto normalOf = [](Dag_node* node) {
        const zq_surface& its = *DAG_get_zq_surface(node);
        return nurbs::normalAt(its, std::midpoint(its.u.start(), its.u.end()), its.v.start());
    };
    auto rounded = std::make_unique<FilletSrf>();
    rounded->first = {floor}, rounded->second = {draft.walls.at(0).value};
    const zq_surface& wall = *DAG_get_zq_surface(draft.walls[0]);
    const auto place = at(wall, std::midpoint(wall.u.start(), wall.u.end()), wall.v.start());
    // Away from the axis of the tray, as the ring is centred on the origin.
    const qxLinear::Vector out(place[0], place[1], 0);
    const bool isFloorUp = normalOf(floor)[2] > 0;
    // The round has to lie above the floor and within the wall. Both flips come from the actual
    // normals, since the direction in which the commands build their surfaces isn't known here.
    rounded->isFirstFlipped = !isFloorUp, rounded->isSecondFlipped = dot(normalOf(draft.walls[0]), out) > 0;
    rounded->settings.radius = kRadius, rounded->settings.trim = EndTrim::Surfaces;
    const FilletSrf& fillet = install(std::move(rounded));

    auto made = std::make_unique<SurfaceOffsetTool>();
    // The nodes are taken while the ring is round, when there is a single wall and a single round.
    // Those that the square adds later have to be found by the tool itself.
    for (Dag_node* node : {floor, draft.walls[0].value, fillet.surfaces.at(0).value})
        made->surfaces.emplace_back(node);
    // Downwards from the floor, and so to the outside of the tray: what it holds stays as it was.
    made->distance = isFloorUp ? -kThick : kThick, made->makesWalls = true;
    const SurfaceOffsetTool& tool = install(std::move(made));
    const auto inside = [=](bool isRound, double more) {
        // What a round takes from a sharp corner has the area lost, and its centroid lies at about
        // 0.223 radii from either side. For a radius of 3 that is 0.67.
        const double radius = kRadius + more, half = kHalf + more, lost = (1 - kPi / 4) * radius * radius,
                     middle = radius * (10 - 3 * kPi) / (12 - 3 * kPi);
        // The lost area travels along the path of its centroid, by Pappus: 2 pi times (half -
        // middle) for the ring and 8 times that for the square. Both are twice the factor in
        // front, so one formula does for both.
        return (isRound ? kPi : 4) * (half * half * (kHigh + more) - 2 * lost * (half - middle));
    };
    // There and back twice, so that walls and rounds appear, vanish and appear again.
    for (const bool isRound : {true, false, true, false}) {
        SCOPED_TRACE(isRound);
        DAG_replace_zq_spline(ring, outline(isRound));
        MSG_send_dag_modified_geometry(ring), MSG_send_update();
        EXPECT_EQ(tool.command()->status, 0);
        const double volume = inside(isRound, kThick) - inside(isRound, 0);
        EXPECT_NEAR(enclosedBy(tool), volume, 1e-3 * volume);
    }
}

/// At the rim of a tray the arcs of such rounds lead to sharp corners. On both sides at once, too.
TEST_F(ThickHousings, HaveRimsBehindSmallRounds) {
    constexpr double kWide = 60, kDeep = 40, kHigh = 50, kRadius = 1.5;
    const Outline foot = rectangle(0, 0, kWide, kDeep, 0);
    // A floor with four walls and an open top. Just the uprights get rounds, so the foot stays
    // sharp and the arcs end at the rim.
    face({foot}), walls(foot, kHigh);
    uprights(foot, kHigh, kRadius);
    run();
    SurfaceOffsetTool& tool = thicken();
    // The top is open, so only the floor changes the height. At a thickness of 2 no round is left
    // inside and 48 * 56 * 36 = 96768 remains of 119903.4, which makes a body of about 23135.
    const auto inside = [=](double out) {
        const double round = std::max(0., kRadius + out);
        return (kHigh + out) *
               ((kWide + 2 * out) * (kDeep + 2 * out) - (4 - std::numbers::pi) * round * round);
    };
    for (const bool bothSides : {false, true})
        for (const double thick : {0.5, 2., 8., 0.5}) {
            SCOPED_TRACE(testing::Message() << bothSides << " " << thick);
            change(&tool, &SurfaceOffsetTool::bothSides, bothSides);
            change(&tool, &SurfaceOffsetTool::distance, thick);
            MSG_send_update();
            EXPECT_EQ(tool.command()->status, 0);
            const double volume = inside(bothSides ? thick : 0) - inside(-thick);
            EXPECT_NEAR(enclosedBy(tool), volume, 1e-4 * volume);
        }
}

/// A rib that is twice as thick as its tray is solid: nothing is left inside its top, and its sides meet below that.
TEST_F(ThickHousings, HaveSolidRibs) {
    constexpr double kDeep = 60;
    for (const double thick : {0.5, 1.5, 2.})
        for (const bool bothSides : {false, true}) {
            SCOPED_TRACE(testing::Message() << bothSides << " " << thick);
            faces.clear();
            // The rib is exactly twice as wide as the thickness, so offsets of its two sides end
            // up in the same plane.
            const double end = 20 + 2 * thick;
            const Place section[] = {{0, 0, 25},   {0, 0, 0},   {20, 0, 0}, {20, 0, 10},
                                     {end, 0, 10}, {end, 0, 0}, {64, 0, 0}, {64, 0, 25}};
            double length = 0;
            for (size_t i = 0; i + 1 < std::size(section); ++i) {
                const Place &a = section[i], &b = section[i + 1], across{a[0], kDeep, a[2]};
                show(zq_srf_pln(a.data(), b.data(), across.data()));
                length += std::hypot(b[0] - a[0], b[2] - a[2]);
            }
            SurfaceOffsetTool& tool = thicken();
            change(&tool, &SurfaceOffsetTool::bothSides, bothSides);
            change(&tool, &SurfaceOffsetTool::distance, -thick);
            MSG_send_update();
            EXPECT_EQ(tool.command()->status, 0);
            // To one side, each sharp corner adds or takes a square of the thickness: four add and
            // the two on top of the rib take, which leaves two. At 2 the section is 134 long, so
            // the area is 2 * (134 + 4) = 276. With both sides the squares cancel out.
            const double area = bothSides ? 2 * thick * length : thick * (length + 2 * thick);
            EXPECT_NEAR(enclosedBy(tool), kDeep * area, 1e-4 * kDeep * area);
        }
}

/// What others are built on stays the same wall while sheets lie apart, as where they are dragged or redrawn one by one.
TEST_F(ThickHousings, KeepTheirWallsWhileSheetsLieApart) {
    constexpr double kLong = 40, kLonger = 60;
    const auto bracket = [](double length, bool isUpright) {
        const double start[] = {0, 0, 0}, end[] = {length, 0, 0},
                     side[] = {0, isUpright ? 0. : 20., isUpright ? 15. : 0.};
        return zq_srf_pln(start, end, side);
    };
    for (const double thick : {2., -2.}) {
        SCOPED_TRACE(thick);
        faces.clear();
        // The flat sheet comes first and the upright one second. The replacement below uses
        // isUpright as the index into faces.
        for (const bool isUpright : {false, true}) show(bracket(kLong, isUpright));
        SurfaceOffsetTool& tool = thicken();
        change(&tool, &SurfaceOffsetTool::distance, thick);
        MSG_send_update();
        // The sheets share the edge along x, where no wall belongs. Each has three free edges
        // left.
        ASSERT_EQ(tool.walls.size(), 6u);
        auto row = std::make_unique<GridArray>();
        // The array depends on these very nodes. It would lose its sources if the tool made others
        // in their place.
        for (Dag_node* wall : tool.walls) row->sources.emplace_back(wall);
        row->count[0] = 2;
        install(std::move(row));
        std::vector<std::pair<Dag_node*, Place>> wanted;
        for (Dag_node* wall : tool.walls) wanted.emplace_back(wall, at(wall, 0.5, 0.5));
        const auto expectWalls = [&](const char* when) {
            for (const auto& [wall, place] : wanted) {
                EXPECT_FALSE(MO_is_absent(wall)) << when;
                const Place now = at(wall, 0.5, 0.5);
                for (const int i : {0, 1, 2}) EXPECT_NEAR(now[i], place[i], 1e-3) << when;
            }
        };
        for (Dag_node* face : faces) {
            // Lifting one sheet takes it off the shared edge, and lowering it joins them again.
            lift(face, 5), lift(face, 0);
            expectWalls("dragged and back");
        }
        // The bracket starts at x = 0 and the thickness doesn't go along x, so scaling is enough:
        // a middle at 20 moves to 30, the far end from 40 to 60.
        for (auto& [wall, place] : wanted) place[0] *= kLonger / kLong;
        for (const bool isUpright : {false, true}) {
            DAG_replace_zq_surface(faces[isUpright], bracket(kLonger, isUpright));
            // An update after each sheet, so that for a while one is 60 long and the other still
            // 40.
            MSG_send_dag_modified_geometry(faces[isUpright]), MSG_send_update();
        }
        expectWalls("longer");
    }
}

/// Inside a pipe of twice the thickness there is nothing at all, however broad it is.
TEST_F(ThickHousings, HaveRoomInside) {
    // The narrow sides are 4 apart or the long ones are, so in both pipes offsets of 2 meet in the
    // middle. It makes no difference that the second is 40 broad.
    for (const double broad : {4., 40.}) {
        faces.clear();
        walls(rectangle(0, 0, 4, broad, 0), 20);
        SurfaceOffsetTool& tool = thicken();
        for (const bool makesWalls : {true, false}) {
            change(&tool, &SurfaceOffsetTool::makesWalls, makesWalls);
            for (const double distance : {2., -2.}) {
                change(&tool, &SurfaceOffsetTool::distance, distance);
                MSG_send_update();
                EXPECT_EQ(tool.command()->status, distance < 0 ? SurfaceOffsetTool::NotAllMade : 0);
            }
        }
    }
}

/// The rounds beside an edge that is left sharp meet at a mitre: the command that makes them trims them by then. That is no cut of users,
/// which wouldn't count.
TEST_F(ThickHousings, FollowRoundsThatComeToBeTrimmed) {
    build();
    // The upright at (20, 10), which build() adds last.
    Dag_node* const upright = edges.back().first.node();
    const auto move = [=](double x) {
        DagTransform transform = DAG_transform_get(upright);
        transform.translation[0] = x;
        DAG_transform_set(upright, transform);
        MSG_send_dag_modified(upright);
        MSG_send_update();
    };
    for (const bool isLaterSharp : {true, false}) {
        // Once the tool is made while the corner is round and once while it is sharp. Shifted by
        // 0.3, the curve no longer lies where the walls meet, so this edge gets no round.
        move(isLaterSharp ? 0 : 0.3);
        SurfaceOffsetTool& tool = thicken();
        change(&tool, &SurfaceOffsetTool::distance, 0.3);
        for (const double x : {0.3, 0., 0.3, 0.}) {
            move(x);
            expectBody(tool, x ? "sharp" : "round");
        }
        // Keeps the roof and its four walls, which were shown first, and drops the rounds that
        // thicken() added.
        faces.resize(5);
    }
}

/// Above the flanges of a gutter its inner side leaves the round bottom straight. Where nothing is left of that, both flanges meet, and
/// where its sides would cross before they do, or flanges that turn inwards would reach through the bottom, the status tells.
TEST_F(ThickHousings, OpenStraightAboveRoundBottoms) {
    constexpr double kLong = 40;
    struct Gutter {
        double radius;
        double round, turn;  // how far round it goes, and the flange turns from there, in degrees
        double flange;
        std::vector<double> thick;  // towards the middle; those that have no room come last
        // How many of the thicknesses, from the front, have to succeed with a status of 0. The
        // others have to give the status below.
        size_t room;
        int status = SurfaceOffsetTool::Overlaps;  // of these
    };
    for (const Gutter& its : {Gutter{15, 180, 90, 25, {3, 5, 9, 13.5, 15, 22}, 6},
                              {4, 180, 90, 25, {2, 3.9}, 2},
                              {15, 60, 60, 25, {5, 12}, 2},
                              {15, 240, 90, 25, {5, 13.5}, 1},
                              {15, 330, 120, 25, {1, 3}, 1},
                              {15, 120, -90, 8, {15}, 0, SurfaceOffsetTool::NotAllMade}}) {
        const double round = qxLinear::toRadians(its.round), turn = qxLinear::toRadians(its.turn);
        // The pipe is centred on the origin with its lowest line at -radius, and this is where its
        // right end lies. For 180 and 90 degrees with a radius of 15 that is (15, 0), and the
        // flange runs level to (40, 0).
        const double x = its.radius * std::sin(round / 2), z = -its.radius * std::cos(round / 2),
                     along = round / 2 - turn, out = x + its.flange * std::cos(along),
                     up = z + its.flange * std::sin(along);
        const double centre[] = {0, 0, 0}, axis[] = {0, -1, 0}, start[] = {-x, 0, z}, way[] = {0, 1, 0};
        // All three run from left to right, the arc by way of the bottom, so the surfaces face the
        // same way and one sign of the distance leads to the middle.
        const ZqOwned<zq_spline> lines[] = {
            ZqOwned<zq_spline>(lineBetween({-out, 0, up}, {-x, 0, z})),
            ZqOwned<zq_spline>(zq_bs_carc_ang(centre, axis, its.radius, start, 0, round)),
            ZqOwned<zq_spline>(lineBetween({x, 0, z}, {out, 0, up}))};
        faces.clear();
        for (const auto& line : lines) show(zq_srf_extr_bs(line.get(), way, kLong, 0, 1));
        SurfaceOffsetTool& tool = thicken();
        for (size_t i = 0; i < its.thick.size(); ++i) {
            const double thick = its.thick[i], left = std::max(0., its.radius - thick);
            SCOPED_TRACE(testing::Message() << its.round << " " << its.radius << " " << thick);
            change(&tool, &SurfaceOffsetTool::distance, thick);
            MSG_send_update();
            if (i >= its.room) {
                EXPECT_EQ(tool.command()->status, its.status);
                continue;
            }
            EXPECT_EQ(tool.command()->status, 0);
            // Beside each flange a kite of thick squared times tan(turn / 2) is filled. Once the
            // radius is used up, the flanges close the whole gap of twice the radius instead,
            // which holds for a half circle with level flanges, as in the first gutter. At a
            // thickness of 5 there, 196.35 + 250 + 50 gives 496.35.
            const double corners = left > 0 ? 2 * thick * thick * std::tan(turn / 2) : 2 * thick * its.radius,
                         area = round / 2 * (its.radius * its.radius - left * left) + 2 * its.flange * thick +
                                corners;
            EXPECT_NEAR(enclosedBy(tool), kLong * area, 1e-3 * kLong * area);
        }
    }
}

/// It doesn't matter whether the bottom was drawn as it is or cut out of a whole pipe, nor where that has its seam.
TEST_F(ThickHousings, OpenStraightAboveHalvesOfPipes) {
    constexpr double kRadius = 15, kLong = 40, kFlange = 25, kThick = 5;
    const double centre[] = {0, 0, 0}, axis[] = {0, 1, 0}, way[] = {0, 1, 0};
    // At 0 the seam lies on one of the cuts, at 45 within the lower half, and at 90 on its lowest
    // line.
    for (const double seam : {0., 45., 90.}) {  // below the flange
        SCOPED_TRACE(seam);
        faces.clear();
        const double down = qxLinear::toRadians(seam),
                     start[] = {kRadius * std::cos(down), 0, -kRadius * std::sin(down)};
        const ZqOwned<zq_spline> ring(zq_bs_carc_ang(centre, axis, kRadius, start, 0, 2 * M_PI));
        Dag_node* const pipe = show(zq_srf_extr_bs(ring.get(), way, kLong, 0, 1));
        const zq_surface& whole = *DAG_get_zq_surface(pipe);
        std::vector<ZqOwned<zq_spline>> lines;
        for (const double side : {-1., 1.}) {
            const ZqOwned<zq_spline> flange(
                lineBetween({side * kRadius, 0, 0}, {side * (kRadius + kFlange), 0, 0}));
            show(zq_srf_extr_bs(flange.get(), way, kLong, 0, 1));
            double uv[2];
            zq_cls_pt_srf(&whole, flange->cv(0), uv);
            // A line of constant u along the pipe, through the place where the flange touches it.
            const double from[] = {uv[0], 0}, to[] = {uv[0], 1};
            lines.emplace_back(zq_bs_line_2pt(from, to, 2));
        }
        // Slightly beside the lowest line, since the seam itself is there at 90 degrees and the
        // closest point could be on either end of the parameters.
        const Place below{0.1, kLong / 2, -kRadius};
        double uv[2];
        zq_cls_pt_srf(&whole, below.data(), uv);
        const std::pair<double, double> bottom(uv[0], uv[1]);
        const ZqOwnedFaces all(zq_face_srf(&whole));
        const zq_spline* const cuts[] = {lines[0].get(), lines[1].get()};
        // Keeps the region that holds the bottom. With a seam in the lower half this lies at both
        // ends of u, so every face in the ring of the region is added, as a copy because the
        // region keeps its own.
        for (const UvRegion& region : MO_uv_regions(all.get(), cuts, 1e-3))
            if (!MO_uv_region_points(region, {&bottom, 1}).empty())
                zq_for_ring(region.get(), [&](const zq_face* each) { DAG_add_zq_face(pipe, zq_copy(each)); });
        SurfaceOffsetTool& tool = thicken();
        change(&tool, &SurfaceOffsetTool::distance, -kThick);
        MSG_send_update();
        EXPECT_EQ(tool.command()->status, 0);
        // The same section as that of the first gutter at a thickness of 5, 496.35, so both ways
        // of drawing it have to give the same body.
        const double inside = kRadius - kThick, area = M_PI / 2 * (kRadius * kRadius - inside * inside) +
                                                       2 * kThick * (kFlange + kThick);
        EXPECT_NEAR(enclosedBy(tool), kLong * area, 1e-4 * kLong * area);
    }
}

}  // namespace
