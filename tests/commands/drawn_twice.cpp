// What was drawn twice in one place: a point by a double click, a section or a surface by a copy that comes to lie on its original.
#include "commands/construction/curve_blend.h"
#include "commands/construction/skin_tool.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/fillets/chain_lines.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/surfaces/accelerated_surface.h"
#include "commands/surfaces/boundary.h"
#include "commands/surfaces/rail.h"
#include "commands/surfaces/skin.h"
#include "commands/surfaces/square.h"
#include "edited_inputs.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

using Points = std::vector<std::array<double, 3>>;

// The free functions below call these helpers without a fixture object, so all of them are static,
// and the using-declaration makes install reachable from outside the class hierarchy.
struct DrawnTwice : WithCommands {
    using WithCommands::install;
    // Builds a curve of degree 1, whose control points are the points themselves: n points give n
    // - 1 spans. Two equal points in a row stay two control points with a span of no length
    // between them, which is the input that these tests are about. Needs at least two points.
    static Dag_node* polyline(const Points& points) {
        const int spans = static_cast<int>(points.size()) - 1;
        zq_spline* spline = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, spans, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; const auto& point : points) std::copy_n(point.begin(), 3, spline->cv(i++));
        return add(spline);
    }
    // Samples 9 by 9 = 81 places at even steps of each parameter range, ends included. Two lists
    // can be compared by index only if the surfaces agree in their parameters too. The node must
    // hold a surface, as the pointer is read unchecked.
    static std::vector<Point> placesOn(Dag_node* node) {
        std::vector<Point> places;
        const zq_surface& s = *DAG_get_zq_surface(node);
        for (int i = 0; i <= 8; ++i)
            for (int j = 0; j <= 8; ++j)
                places.push_back(nurbs::pointAt(s, std::lerp(s.u.start(), s.u.end(), i / 8.),
                                                std::lerp(s.v.start(), s.v.end(), j / 8.)));
        return places;
    }
};

// The ring closes by repeating its first point at the end. The side starts at (0, 0, 0) and ends
// at (100, 0, 0), where the other curves of sheetBetween, sweptFrom and wallsAlong expect it;
// moving an end would open those corners.
const Points kRing = {{0, 0, 0}, {50, 0, 0}, {60, 40, 0}, {0, 50, 0}, {0, 0, 0}},
             kSide = {{0, 0, 0}, {40, 0, 10}, {100, 0, 0}};

// Only the lower section takes the points passed in. The upper one is kRing lifted to z = 30 in
// each case, so with a doubled point the sections have 6 and 5 control points and the skin has to
// match them up.
std::vector<Point> skinFrom(const Points& ring) {
    auto made = std::make_unique<Skin>();
    Points above = kRing;
    for (auto& point : above) point[2] = 30;
    for (const Points& each : {ring, above})
        made->sections.emplace_back(MoContact(DagNodeInstance(DrawnTwice::polyline(each))));
    Skin& skin = DrawnTwice::install(std::move(made));
    return DrawnTwice::placesOn(skin.surface);
}
// Puts the given side first in a loop of four curves, each starting where the one before ends, and
// the last ending at (0, 0, 0). The member pointer names the list to fill, so one body serves
// commands whose lists have different names.
template <class Kind>
std::vector<Point> sheetBetween(const Points& side, std::vector<Input<MoContact>> Kind::*sides) {
    auto made = std::make_unique<Kind>();
    for (const Points& each :
         {side, {{100, 0, 0}, {100, 100, 30}}, {{100, 100, 30}, {0, 100, 0}}, {{0, 100, 0}, {0, 0, 0}}})
        ((*made).*sides).emplace_back(MoContact(DagNodeInstance(DrawnTwice::polyline(each))));
    Kind& sheet = DrawnTwice::install(std::move(made));
    return DrawnTwice::placesOn(sheet.surface);
}
// Binds the list, so that what remains has the plain signature that a function pointer in
// Case::make can hold.
std::vector<Point> boundaryBetween(const Points& side) {
    return sheetBetween(side, &Boundary::curves);
}
std::vector<Point> squareBetween(const Points& side) {
    return sheetBetween(side, &Square::sides);
}
// The two profiles lie at y = 0 and y = 200, and the rail joins their first points. They have
// different numbers of points even before one is doubled: kSide has 3, the far profile 4.
std::vector<Point> sweptFrom(const Points& profile) {
    auto made = std::make_unique<Rail>();
    for (const Points& each : {profile, {{0, 200, 0}, {20, 200, 0}, {60, 200, 30}, {100, 200, 0}}})
        made->profiles.emplace_back(MoContact(DagNodeInstance(DrawnTwice::polyline(each))));
    made->rails.emplace_back(MoContact(DagNodeInstance(DrawnTwice::polyline({{0, 0, 0}, {0, 200, 0}}))));
    Rail& sweep = DrawnTwice::install(std::move(made));
    return DrawnTwice::placesOn(sweep.surface);
}
/// Another curve goes on behind a corner.
std::vector<Point> wallsAlong(const Points& line) {
    auto made = std::make_unique<Draft>();
    // Starts at (100, 0, 0), where kSide ends, but heads off towards (150, 40, 0), so the walls
    // meet at a corner.
    for (const Points& each : {line, {{100, 0, 0}, {150, 40, 0}}})
        made->curves.emplace_back(MoContact(DagNodeInstance(DrawnTwice::polyline(each))));
    made->angle.add(0, 10), made->height.add(0, 5);
    std::vector<Point> places;
    // Each wall adds 81 places, so a wall more or less changes the size of the result, which the
    // test compares before the places.
    for (Dag_node* wall : DrawnTwice::install(std::move(made)).walls)
        std::ranges::copy(DrawnTwice::placesOn(wall), std::back_inserter(places));
    return places;
}

/// Wherever it is, nobody sees it.
TEST_F(DrawnTwice, APointChangesNoSurface) {
    struct Case {
        const char* name;
        std::vector<Point> (*make)(const Points&);
        const Points& drawn;
    };
    for (const auto& [name, make, drawn] : {Case{"skin", skinFrom, kRing},
                                            {"boundary", boundaryBetween, kSide},
                                            {"square", squareBetween, kSide},
                                            {"sweep", sweptFrom, kSide},
                                            {"walls", wallsAlong, kSide}}) {
        const std::vector<Point> wanted = make(drawn);
        for (size_t i = 0; i < drawn.size(); ++i) {
            Points twice = drawn;
            // The copy goes right before its original. For kSide and i = 1 this gives (0, 0, 0),
            // (40, 0, 10), (40, 0, 10), (100, 0, 0). As i runs over all points, the first and the
            // last one are doubled too.
            twice.insert(twice.begin() + i, drawn[i]);
            const std::vector<Point> found = make(twice);
            // Has to be an ASSERT: the loop below indexes found by the size of wanted.
            ASSERT_EQ(found.size(), wanted.size()) << name << ", point " << i;
            for (size_t k = 0; k < wanted.size(); ++k)
                ASSERT_LT(distance(found[k], wanted[k]), 1e-6) << name << ", point " << i;
        }
    }
}

/// An edge with its row of control points twice is where it was, and so are its surface and all that stands on it.
TEST_F(DrawnTwice, ARowChangesNothingOnItsEdge) {
    // With twice = 0 the plate stays plain. 1 and 2 double the row at the start and end of the
    // first direction, 3 and 4 those of the second.
    const auto plate = [](int twice) {
        zq_surface* s = zq_srf_pln(Point(0, 0, 0).data(), Point(20, 0, 3).data(), Point(0, 15, 0).data());
        zq_srf_up_mu_mv(s, 2, 2);
        for (int i = 0; i < 3; ++i)
            for (const int end : {0, 2}) {
                // The middle row is laid onto the edge row, for instance cv(1, i) onto cv(2, i)
                // for twice = 2, where end / 2 is 1. The edge keeps its shape, but the derivative
                // across it becomes zero there, so a direction taken from that derivative alone is
                // lost.
                if (twice == 1 + end / 2) std::copy_n(s->cv(end, i), 3, s->cv(1, i));
                if (twice == 3 + end / 2) std::copy_n(s->cv(i, end), 3, s->cv(i, 1));
            }
        return commands_test::put(DAG_new_surface_node(s, "plate"));
    };
    const auto wallOn = [&](int twice) -> Dag_node* {
        auto made = std::make_unique<Draft>();
        made->curves = {commands_test::on(plate(twice))}, made->standsOnSurface = true;
        made->angle.add(0, 10), made->height.add(0, 5);
        return install(std::move(made)).walls.at(0);
    };
    const auto lipOn = [&](int twice) -> Dag_node* {
        auto made = std::make_unique<AcceleratedSurface>();
        made->contacts = {commands_test::on(plate(twice))};
        return install(std::move(made)).surfaces.at(0);
    };
    // Each lambda has a type of its own, so both are wrapped as std::function to stand in one
    // list.
    for (const std::function<Dag_node*(int)>& make : {std::function(wallOn), std::function(lipOn)}) {
        const zq_surface& wanted = *DAG_get_zq_surface(make(0));
        for (const int twice : {1, 2, 3, 4})
            for (const Point& place : placesOn(make(twice))) {
                double uv[2];
                // Doubling a row changes how the parameters run, so places are compared with their
                // closest points on the wanted surface and not by index. uv is read only after the
                // call has succeeded.
                ASSERT_EQ(zq_cls_pt_srf(&wanted, place.data(), uv), 1);
                EXPECT_LT(distance(nurbs::pointAt(wanted, uv[0], uv[1]), place), 1e-3) << twice;
            }
    }
}

/// x (1 - x) high over its chord, and passed evenly; or else x is t^2, and it leaves its start from rest.
zq_spline* arch(const Point& from, const Point& to, bool isSlow) {
    // Bezier control points as pairs of x and height. The even ones give x = t and height t (1 -
    // t). The slow ones give x = t^2 and height t^2 - t^4: at t = 0.5 that is 0.25 and 0.1875 =
    // 0.25 * 0.75, so a point of the same curve. Their first two points coincide, which makes the
    // derivative at the start zero.
    const std::vector<std::array<double, 2>> even = {{0, 0}, {0.5, 0.5}, {1, 0}},
                                             slow = {{0, 0}, {0, 0}, {1 / 6., 1 / 6.}, {0.5, 0.5}, {1, 0}};
    const auto& points = isSlow ? slow : even;
    const int degree = static_cast<int>(points.size()) - 1;
    zq_spline* s = zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, 1, 0, ZQ_FORM_OPEN, 1);
    // Height goes along z, whichever way the chord runs, and is 0 at both ends, so neighbouring
    // arches meet exactly in the corners. The top is 50 * 0.25 = 12.5 above the chord.
    for (int i = 0; i <= degree; ++i)
        std::copy_n((from + (to - from) * points[i][0] + qxLinear::Vector(0, 0, 50 * points[i][1])).data(), 3,
                    s->cv(i));
    return s;
}
template <class Kind>
Dag_node* roofOver(std::vector<Input<MoContact>> Kind::*sides, bool areSlow, bool areEdges) {
    const Point corners[] = {{0, 0, 0}, {100, 0, 0}, {100, 80, 0}, {0, 80, 0}};
    auto made = std::make_unique<Kind>();
    // Kinds without such a member skip this at compile time, so the template fits both Square and
    // Boundary.
    if constexpr (requires { made->continuity; }) made->continuity = {};
    for (int i = 0; i < 4; ++i) {
        // Owned here and freed after each pass: the wall is extruded from it and the spline node
        // gets a copy, so neither takes it over.
        const ZqOwned<zq_spline> side(arch(corners[i], corners[(i + 1) % 4], areSlow));
        const double down[] = {0, 0, -1};
        ((*made).*sides)
            .emplace_back(commands_test::on(commands_test::put(
                areEdges ? DAG_new_surface_node(zq_srf_extr_bs(side.get(), down, 10, 0, 1), "wall")
                         : DAG_new_spline_node(zq_bs_copy(side.get()), "side"))));
    }
    return DrawnTwice::install(std::move(made)).surface;
}

/// Sides go together as their shapes do, however slowly each begins.
TEST_F(DrawnTwice, SidesMayBeginAtRest) {
    // The sides run round the loop, so opposite ones rest at opposite ends. At t = 0.5 the slow
    // side along y = 0 is at x = 25, while the one along y = 80 is at x = 75, and pairing them by
    // parameter would skew the sheet.
    for (const bool areEdges : {false, true})
        for (const auto& make :
             {std::function([=](bool slow) { return roofOver(&Square::sides, slow, areEdges); }),
              std::function([=](bool slow) { return roofOver(&Boundary::curves, slow, areEdges); })}) {
            const zq_surface& even = *DAG_get_zq_surface(make(false));
            for (const Point& place : placesOn(make(true))) {
                double uv[2];
                ASSERT_EQ(zq_cls_pt_srf(&even, place.data(), uv), 1);
                EXPECT_LT(distance(nurbs::pointAt(even, uv[0], uv[1]), place), 0.02) << areEdges;
            }
        }
}

TEST_F(DrawnTwice, BlendsOffALineBeginStraight) {
    // One cubic span, in contrast to polyline, so exactly four points are read.
    const auto line = [](const Points& points) {
        zq_spline* s = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; i < 4; ++i) std::copy_n(points[i].begin(), 3, s->cv(i));
        return on(add(s));
    };
    auto made = std::make_unique<CurveBlend>();
    // The first two points coincide, so the line has no derivative at its start and the usual
    // curvature formula would divide zero by zero there. It is straight all the same.
    made->first = line({{0, 0, 0}, {0, 0, 0}, {-5, 0, 0}, {-10, 0, 0}});
    made->second = line({{20, 30, 0}, {20, 40, 0}, {20, 50, 0}, {20, 60, 0}});
    const zq_spline& blend = *DAG_get_zq_spline(install(std::move(made)).curve);
    for (const double t : {blend.start(), blend.end()}) {
        // Starts at a value that fails the check below, should the call leave it unwritten.
        double curvature = -1;
        ASSERT_EQ(zq_eval_bs_frenet(t, &blend, nullptr, &curvature, nullptr, nullptr, nullptr), 0);
        EXPECT_NEAR(curvature, 0, 1e-6);
    }
}

/// It turns back as far as it has turned: no side is its outer one, however slowly it begins.
TEST_F(DrawnTwice, AnSHasNoOuterSide) {
    // y = x (1 - x) (1 - 2x), where x is t^2
    zq_spline* s = zq_bld_bs_kn(3, nullptr, nullptr, 0, 6, 1, 0, ZQ_FORM_OPEN, 1);
    // Control points of degree 6 for t^2 and t^4; t^6 has a 1 in the last place and zeros before
    // it. So y = x - 3 x^2 + 2 x^3, and its last control point is 1 - 3 + 2 = 0. Its slope 1 - 6x
    // + 6x^2 is 1 at both ends, so the turns cancel out.
    const double x[] = {0, 0, 1 / 15., 1 / 5., 2 / 5., 2 / 3., 1}, x2[] = {0, 0, 0, 0, 1 / 15., 1 / 3., 1};
    for (int i = 0; i < 7; ++i) s->cv(i)[0] = x[i], s->cv(i)[1] = x[i] - 3 * x2[i] + 2 * (i == 6);
    const std::vector<Input<MoContact>> chain{on(add(s))};
    EXPECT_EQ(MO_winding(MoMultiContact(chain), qxLinear::Vector::zAxis), 0);
}

/// However near to the first section the second one comes, the skin passes both, or says that it isn't smooth.
TEST_F(DrawnTwice, SectionsMayLieNextToEachOther) {
    for (const double step : {20., 2., 0.5, 0.05, 0.}) {
        auto made = std::make_unique<SkinTool>();
        for (const double y : {0., step, 200.}) {
            Dag_node* const ground = sheet({0, y, 0}, {40, 0, 0}, {0, -15, -2});
            made->sections.emplace_back(commands_test::on(ground));
        }
        made->atFirst = JointOrder::Tangent;
        // Taken before the move below, as the command then owns the tool and made is empty.
        SkinTool& tool = *made;
        MO_Command* const command = MO_cmd_add(SkinTool::kNumber, std::move(made));
        ASSERT_TRUE(MO_cmd_install(command));
        const int status = MO_cmd_execute(command);
        // With a gap, even one of 0.05, the skin has to succeed. Where the sections coincide,
        // another status is accepted, but unless it is NoSurface the checks below still hold for
        // the surface.
        if (step > 0.01) {
            EXPECT_EQ(status, 0) << step;
        }
        if (status == SkinTool::NoSurface) continue;
        ASSERT_EQ(tool.surfaces.size(), 1u);
        for (const double y : {0., step, 200.}) {
            // The middle of each section's edge. The limit of 0.01 is finer than the smallest gap:
            // a skin that began halfway between two sections 0.05 apart would miss the first by
            // 0.025.
            double uv[2], from[] = {20, y, 0};
            ASSERT_EQ(zq_cls_pt_srf(DAG_get_zq_surface(tool.surfaces[0]), from, uv), 1) << step;
            EXPECT_LT(
                distance(nurbs::pointAt(*DAG_get_zq_surface(tool.surfaces[0]), uv[0], uv[1]), Point(from)),
                0.01)
                << step << " at " << y;
        }
    }
}

/// Once they lie apart again, each offset is on the side where it was.
TEST_F(DrawnTwice, SurfacesKeepTheirSides) {
    auto made = std::make_unique<SurfaceOffsetTool>();
    Dag_node* const nodes[] = {commands_test::pipe(1), commands_test::pipe(1)};
    // Moves the first pipe only. The transform is set before the messages go out, so that the
    // command reruns with the new place.
    const auto put = [&](double x) {
        DagTransform place;
        place.translation[0] = x;
        DAG_transform_set(nodes[0], place);
        MSG_send_dag_modified(nodes[0]), MSG_send_update();
    };
    // The pipes are made in one place, so they are parted before the command first sees them.
    put(50);
    for (Dag_node* node : nodes) made->surfaces.emplace_back(DagNodeInstance(node));
    const SurfaceOffsetTool& tool = install(std::move(made));
    // An offset to the inside of a pipe has a smaller area than one to the outside, so the area
    // tells on which side it lies.
    const auto areas = [&] {
        std::array<double, 2> found;
        for (const int i : {0, 1})
            found[i] = zq_area_srf(DAG_get_zq_surface(tool.surfaces[i].first.nodes.at(0)), 1e-6);
        return found;
    };
    const auto before = areas();
    put(0);
    // Two surfaces in one place have to be reported by the status; the run after it must not be
    // spoiled by this one.
    EXPECT_NE(tool.command()->status, 0);
    put(50);
    EXPECT_EQ(tool.command()->status, 0);
    for (const int i : {0, 1}) EXPECT_NEAR(areas()[i], before[i], 1e-3);
}

/// Its contact line is one place there.
TEST_F(DrawnTwice, AFilletsLineMayShrinkToAPoint) {
    Dag_node* const floor = sheet({-23, 0, 0}, {94, 0, 0}, {0, 50, 0});
    auto made = std::make_unique<SymmetricFillet>();
    made->contacts = {MoContact(DagNodeInstance(floor), MO_CmdContact::AtU, 0.3)};
    made->second = {sheet({8, -3, -61}, {0, 60, 0}, {0, 0, 125})}, made->isSecondFlipped = true;
    SymmetricFillet& fillet = install(std::move(made));
    // The first pass shrinks the floor's length of 94 to 0.000094, and the second sets its scale
    // back to 1. The status is checked only after the second pass, so what counts is that the
    // fillet recovers.
    for (const double size : {1e-6, 1.}) {
        DagTransform place;
        std::fill_n(place.scale, 3, size);
        DAG_transform_set(floor, place);
        MSG_send_dag_modified(floor), MSG_send_update();
    }
    EXPECT_EQ(fillet.command()->status, 0);
}

}  // namespace
