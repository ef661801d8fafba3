// Surfaces from curves as people draw them: not quite closed, not quite flat, one out of several unusable, beside something at an angle.
#include <cmath>
#include <numbers>
#include <random>

#include "../messages.h"
#include "application/change.h"
#include "commands/fillets/blend_surface.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/surface_blend.h"
#include "commands/history.h"
#include "commands/surfaces/curve_network.h"
#include "commands/surfaces/extrude.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/revolve.h"
#include "commands/surfaces/set_face.h"
#include "commands/surfaces/square.h"
#include "commands/trim/absent.h"
#include "display/entities/displayables.h"
#include "display/entities/space_points.h"
#include "display/entities/vectors.h"
#include "geometry/edits/parameter_edits.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/bezier.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "scene/described/described_curves.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/curves/seams.h"
#include "shapes/offsets/offset_surface.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point, qxLinear::Vector;

namespace {

// Builds surfaces by command from curves and edges that are slightly off or awkwardly placed, and
// measures what comes out. A test fills in a command's inputs, installs it, and then checks its
// status, its area, or how far points and normals lie from where geometry puts them. Some go on to
// change an input, tell the scene which node changed and send an update, after which the same
// command object is read again. The two measures here differ: one takes the surface in full, the
// other what its trims leave of it.
class DrawnSurfaces : public WithCommands {
 protected:
    static double area(const Dag_node* node) { return zq_area_srf(DAG_get_zq_surface(node), 1e-6); }
    static double faceArea(Dag_node* node) { return zq_mp_area_fac(DAG_get_first_trim_region(node), 1e-6); }
};

// Two upright lines at 2 and 3 from the axis share one command. Once the first lies on the axis it
// has nothing to turn, and the command must say so without giving up the second.
TEST_F(DrawnSurfaces, OneProfileThatCantTurnLeavesTheOthers) {
    Dag_node *const first = line({{{2, 0, 0}}, {{2, 0, 5}}}), *const second =
                                                                  line({{{3, 0, 0}}, {{3, 0, 5}}});
    auto made = std::make_unique<Revolve>();
    made->profiles = {on(first), on(second)};
    Revolve& revolve = install(std::move(made));
    // Kept so as to see later that the same node is still there, and not just one that looks like
    // it.
    Dag_node* const others = revolve.surfaces()[1];
    // Sets the offset itself, so a second move replaces the first. The message names the node that
    // changed, and the update after it lets the commands run.
    const auto move = [&](Dag_node* node, double x) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[0] = x;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    };
    move(first, -2);  // onto the axis
    EXPECT_NE(revolve.command()->status, 0);
    // The second line now stands at 4, which gives 2 * pi * 4 * 5, about 125.7. The status is
    // still bad at this point, so this shows that the good profile keeps up all the same.
    move(second, 1);
    EXPECT_EQ(revolve.surfaces()[1], others);
    EXPECT_NEAR(area(others), 2 * M_PI * 4 * 5, 1e-3);
    // Back at 2 from the axis, the failed profile must recover by itself and clear the status.
    move(first, 0);
    EXPECT_EQ(revolve.command()->status, 0);
    EXPECT_NEAR(area(revolve.surfaces()[0]), 2 * M_PI * 2 * 5, 1e-3);
}

// A whole turn is periodic unless a seam is asked for, and either way it must begin at the angle
// given.
TEST_F(DrawnSurfaces, WholeTurnsHaveASeamWhereOneIsAsked) {
    auto made = std::make_unique<Revolve>();
    made->profiles = {on(line({{{2, 0, 0}}, {{2, 0, 5}}}))};
    // From a quarter turn to five quarters, which is one full turn with its beginning away from
    // zero.
    made->sections = 8, made->degree = 3, made->from = M_PI / 2, made->to = 5 * M_PI / 2;
    Revolve& revolve = install(std::move(made));
    for (const bool hasSeam : {false, true}) {
        change(&revolve, &Revolve::hasSeam, hasSeam);
        MSG_send_update();
        const zq_surface& turned = *DAG_get_zq_surface(revolve.surfaces()[0]);
        EXPECT_EQ(turned.v.form == ZQ_FORM_PERIODIC, !hasSeam);
        EXPECT_NEAR(area(revolve.surfaces()[0]), 2 * M_PI * 2 * 5, 0.01);
        // A quarter turn takes the point at x = 2 to y = 2.
        double begins[4];
        zq_eval_srf_0(0, turned.v.start(), &turned, begins);
        EXPECT_NEAR(begins[1], 2, 1e-2);
    }
}

/// Who draws the whole section of a body needs only half a turn.
TEST_F(DrawnSurfaces, TurnsTellWhereTheyCoverASurfaceTwice) {
    // What matters is whether two places of the profile sweep the same ring. The floor from -5 to
    // 9 covers its inner 5 twice, but the hourglass doesn't: its two ends are as far from the axis
    // as each other, yet at heights -9 and 9.
    const struct {
        const char* name;
        MoContact profile;
        double turn;
        bool isTold;
    } cases[] = {
        {"both sides of a bowl", on(line({{-9, 0, 9}, {-5, 0, 0}, {5, 0, 0}, {9, 0, 9}})), 2 * M_PI, true},
        {"its floor alone", on(line({{-5, 0, 0}, {9, 0, 0}, {9, 0, 9}})), 2 * M_PI, true},
        {"half a turn", on(line({{-9, 0, 9}, {-5, 0, 0}, {5, 0, 0}, {9, 0, 9}})), M_PI, false},
        {"one side", on(line({{0, 0, 0}, {5, 0, 0}, {9, 0, 9}})), 2 * M_PI, false},
        {"an hourglass", on(line({{-5, 0, -9}, {5, 0, 9}})), 2 * M_PI, false},
    };
    for (const auto& [name, profile, turn, isTold] : cases) {
        // Made anew for each case and before the command runs, so that it has the messages of this
        // one alone.
        const Messages messages;
        auto made = std::make_unique<Revolve>();
        made->profiles = {profile}, made->to = turn;
        install(std::move(made));
        EXPECT_EQ(messages.have("twice"), isTold) << name;
    }
}

// The vector stands at x = 1 and the line at x = 3, so the radius is 2 and not 3. The point on the
// axis moves up to height 3, half way along a profile that runs from 0 to 6.
TEST_F(DrawnSurfaces, AConstructionVectorLeadsAnAxis) {
    VO_Displayable* const start = DISP_add_to_list(DISP_create_point({1, 0, 0}));
    VO_Displayable* const vector = DISP_add_to_list(DISP_create_vector_from_direction(start, {0, 0, 2}));
    auto made = std::make_unique<Revolve>();
    made->profiles = {on(line({{{3, 0, 0}}, {{3, 0, 6}}}))};
    made->vector = vector;
    Revolve& revolve = install(std::move(made));
    EXPECT_NEAR(revolve.point[2], 3, 1e-6) << "beside the middle of the profile";
    EXPECT_NEAR(area(revolve.surfaces()[0]), 2 * M_PI * 2 * 6, 1e-3);
}

// The gaps are 1e-4 and one corner is 2e-4 too high, which must still make a face of 100. Lifting
// one side by 3 is beyond what can be bridged, and the status has to tell.
TEST_F(DrawnSurfaces, OutlinesMayBeSlightlyOpenAndBent) {
    auto made = std::make_unique<SetFace>();
    made->curves = {on(line({{{0, 0, 0}}, {{10, 0, 0}}})), on(line({{{10, 1e-4, 0}}, {{10, 10, 2e-4}}})),
                    on(line({{{10, 10, 2e-4}}, {{0, 10, 0}}})), on(line({{{0, 10, 0}}, {{1e-4, 0, 0}}}))};
    SetFace& face = install(std::move(made));
    EXPECT_NEAR(faceArea(face.surface), 100, 0.01);
    lift(face.curves[1]->node(), 3);
    EXPECT_NE(face.command()->status, 0);
}

/// A small one that leans within the gap says little of where a large one lies.
TEST_F(DrawnSurfaces, HolesMayBePickedBeforeTheirOutline) {
    // The hole rises by 4e-3 over 10. A plane laid through it would be off by about 0.04 at the
    // rim, 99 away, so the plane must come from the outline even if the hole is picked first. What
    // is left is 39204 - 100.
    const MoContact outline =
                        on(line({{-99, -99, 0}, {99, -99, 0}, {99, 99, 0}, {-99, 99, 0}, {-99, -99, 0}})),
                    hole = on(line({{0, 0, 0}, {10, 0, 4e-3}, {10, 10, 4e-3}, {0, 10, 0}, {0, 0, 0}}));
    for (const bool isHoleFirst : {false, true}) {
        auto made = std::make_unique<SetFace>();
        made->curves = {isHoleFirst ? hole : outline, isHoleFirst ? outline : hole};
        EXPECT_NEAR(faceArea(install(std::move(made)).surface), 198 * 198 - 100, 0.01) << isHoleFirst;
    }
}

/// They may be trimmed, and trims lie where u and v lead.
TEST_F(DrawnSurfaces, TurnedFacesStayAsTheyLieWithAnotherOutline) {
    Dag_node* const group = DAG_new_node("group");
    DAG_insert_below(VO_getWorld(), group);
    // The curve is copied into a node below the group, so it turns with the group. A second call
    // gives another outline in the very same place.
    const auto square = [&] {
        Dag_node* const outline = line({{{5, 0, 0}}, {{15, 0, 0}}, {{15, 10, 0}}, {{5, 10, 0}}, {{5, 0, 0}}});
        Dag_node* const own = DAG_new_spline_node(zq_bs_copy(DAG_get_zq_spline(outline)), "outline");
        DAG_insert_below(group, own);
        return own;
    };
    Dag_node* const outline = square();
    auto made = std::make_unique<SetFace>();
    made->curves = {on(outline)};
    SetFace& face = install(std::move(made));
    DagTransform place = DAG_transform_get(group);
    place.rotation[2] = 90;
    DAG_transform_set(group, place);
    MSG_send_dag_modified(group);
    MSG_send_update();
    // The place at a fixed u and v is compared, not the area: a face laid out afresh could cover
    // the same square with u and v leading elsewhere, and trims kept in u and v would then move.
    const auto before = at(face.surface, 0.2, 0.4);
    EXPECT_TRUE(MO_cmd_replace(face.command(), CommandThing(on(outline)), CommandThing(on(square()))));
    MSG_send_update();
    const auto now = at(face.surface, 0.2, 0.4);
    for (int c = 0; c < 3; ++c) EXPECT_NEAR(now[c], before[c], 1e-9);
}

// A cap needs a flat outline. When there is none for a while, its node must stay and be marked
// absent, because other commands and groups refer to it.
TEST_F(DrawnSurfaces, CapsComeBackWithWhatWasBuiltOnThem) {
    const auto outline = [](double height) {
        // Four straight sides, with the first corner repeated at the end. Just one corner gets the
        // height, so anything but 0 takes the outline out of its plane.
        zq_spline* s = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 4, 0, ZQ_FORM_OPEN, 1);
        const double corners[][3] = {{0, 0, 0}, {10, 0, 0}, {10, 10, height}, {0, 10, 0}, {0, 0, 0}};
        for (int i = 0; i < 5; ++i) std::copy_n(corners[i], 3, s->cv(i));
        return s;
    };
    Dag_node* const shape = add(outline(0));
    auto made = std::make_unique<Extrude>();
    made->shape = on(shape);
    made->path = on(line({{{0, 0, 0}}, {{0, 0, 20}}}));
    made->caps = 2;
    Extrude& extrude = install(std::move(made));
    // One cap gets a curve projected onto it, the other has nothing built on it. Both must
    // survive.
    Dag_node *const cap = extrude.backCap, *const plain = extrude.frontCap;
    auto thrown = std::make_unique<Project>();
    thrown->curves = {on(line({{{2, 2, 30}}, {{8, 8, 30}}}))};
    thrown->surface = cap;
    Project& mark = install(std::move(thrown));
    ASSERT_EQ(mark.results.size(), 1u);
    // Swaps the curve inside the node, so the extrusion's input remains the same node with another
    // shape.
    const auto bend = [&](double height) {
        DAG_replace_zq_spline(shape, outline(height));
        MSG_send_dag_modified(shape);
        MSG_send_update();
    };
    bend(3);
    ASSERT_EQ(extrude.backCap.value, cap);
    EXPECT_TRUE(MO_is_absent(cap));
    EXPECT_EQ(extrude.frontCap.value, plain) << "it may have a name, or a place in a group";
    EXPECT_TRUE(MO_is_absent(plain));
    // Flat again: the same nodes return, with their full area, and the projection on the cap works
    // once more.
    bend(0);
    ASSERT_EQ(extrude.backCap.value, cap);
    EXPECT_FALSE(MO_is_absent(cap));
    EXPECT_NEAR(faceArea(cap), 100, 1e-6);
    EXPECT_EQ(mark.command()->status, 0);
    EXPECT_EQ(extrude.frontCap.value, plain);
    EXPECT_FALSE(MO_is_absent(plain));
}

/// Two squares joined by a neck, narrower than the offset: what is left are two rings.
TEST_F(DrawnSurfaces, OffsetsOfOutlinesDontCrossThemselves) {
    // The neck between the squares is 2 wide. An offset of 1.5 from both of its sides leaves no
    // room, so it has to vanish and not turn inside out.
    const double corners[][3] = {{0, 0, 0},   {10, 0, 0},  {10, 4, 0},  {15, 4, 0}, {15, 0, 0},
                                 {25, 0, 0},  {25, 10, 0}, {15, 10, 0}, {15, 6, 0}, {10, 6, 0},
                                 {10, 10, 0}, {0, 10, 0},  {0, 0, 0}};
    constexpr int kSides = 12;
    zq_spline* s = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, kSides, 0, ZQ_FORM_OPEN, 1);
    Attributes* list = nullptr;
    for (int i = 0; i <= kSides; ++i) std::copy_n(corners[i], 3, s->cv(i));
    // Each side gets a record of the line it was drawn as. There are twelve sides to thirteen
    // points, hence one step fewer than above.
    for (int i = 0; i < kSides; ++i)
        VO_ll_append<Attributes>(list, MO_line_attribute_from_points(corners[i], corners[i + 1]));
    ASSERT_TRUE(MO_attach_attribute(s, list));
    auto made = std::make_unique<Offset>();
    made->curves = {on(add(s))};
    made->distance = 1.5;
    const Offset& offset = install(std::move(made));
    ASSERT_EQ(offset.results().size(), 2u);
    // Each square of 10 loses 1.5 on both sides, which leaves 7.
    for (const Dag_node* ring : offset.results())
        EXPECT_NEAR(zq_box(DAG_get_zq_spline(ring))->max[0] - zq_box(DAG_get_zq_spline(ring))->min[0], 7,
                    1e-3);
}

/// All along a side on a surface the square stands at the angles of both ends.
TEST_F(DrawnSurfaces, SquaresLeaveSurfacesAtAnAngle) {
    // The plate is level and ends at y = 0, where the square joins it. The opposite side lies 40
    // farther and 30 higher.
    Dag_node* const plate = sheet({0, -50, 0}, {60, 0, 0}, {0, 50, 0});
    auto made = std::make_unique<Square>();
    made->sides = {MoContact(DagNodeInstance(plate), MO_CmdContact::AtV, 1),
                   on(line({{{60, 0, 0}}, {{60, 40, 30}}})), on(line({{{60, 40, 30}}, {{0, 40, 30}}})),
                   on(line({{{0, 40, 30}}, {{0, 0, 0}}}))};
    made->keepsAngles[0] = true;
    // Measured after the sides are set and before the command runs, so the angles to keep are
    // those of the curves as drawn.
    made->measureAngles();
    const Square& square = install(std::move(made));
    const zq_surface& s = *DAG_get_zq_surface(square.surface);
    // The side curves climb 30 over 40, or about 36.9 degrees. The direction away from the plate
    // must have that slope in between as well as at the ends.
    for (const double share : {0., 0.2, 0.5, 0.8, 1.}) {
        double P[4], u[4], v[4];
        zq_eval2_1(std::lerp(s.u.start(), s.u.end(), share), s.v.start(), &s, P, u, v);
        EXPECT_NEAR(std::atan2(v[2], v[1]), std::atan2(30, 40), 1e-3) << share;
    }
}

/// Over a corner that turns inwards every surface folds. A side that only reaches far into the face leaves room for one that doesn't.
TEST_F(DrawnSurfaces, SquaresTellWhereTheyFold) {
    // A curve of degree 2 gets only half way to its middle point. One at a height of 140 thus
    // lifts the side to 70, just below the far side at 80.
    const auto bow = [](const std::array<double, 3>& a, const std::array<double, 3>& by,
                        const std::array<double, 3>& b) {
        zq_spline* const curve = zq_bld_bs_Bez(3, 2, 0);
        std::ranges::copy(a, curve->cv(0)), std::ranges::copy(by, curve->cv(1)),
            std::ranges::copy(b, curve->cv(2));
        return on(add(curve));
    };
    // The line from (100, 0) to (0, 80) is at height 56 where x = 30. A corner at (30, 25) lies
    // well below it, so the outline turns inwards there and must be reported. The last case is an
    // ordinary corner, with a side that bulges far into the face and still fits.
    for (const auto& [corner, by, status] :
         {std::tuple(std::array{30., 25., 0.}, std::array{50., 0., 0.}, int(Square::FoldsBack)),
          {std::array{35., 28., 5.}, std::array{50., 0., 10.}, int(Square::FoldsBack)},
          {std::array{100., 80., 0.}, std::array{90., 140., 0.}, 0}}) {
        const std::array<double, 3> a{0, 0, 0}, b{100, 0, 0}, d{0, 80, 0};
        auto made = std::make_unique<Square>();
        made->sides = {bow(a, by, b), on(line({b, corner})), on(line({corner, d})), on(line({d, a}))};
        install(std::move(made), status);
    }
}

/// Windows in wavy sheets: what fills them runs on into the sheet on all sides, and lies where that was.
TEST_F(DrawnSurfaces, SquaresFillWindows) {
    // The seed is fixed, so the sheets are the same on each run, and one that fails can be looked
    // at again.
    std::mt19937 random(3);
    std::uniform_real_distribution<double> any(-1, 1);
    for (int trial = 0; trial < 12; ++trial)
        for (const auto& [order, kind] :
             {std::pair(1, CommandSurfaces::AsBuilt), std::pair(2, CommandSurfaces::AsBuilt),
              std::pair(2, CommandSurfaces::CubicFit), std::pair(2, CommandSurfaces::CubicTransfer)}) {
            zq_surface* wavy = zq_bld_srf(3, 3, 3, 2, 2, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
            // Degree 3 with five points each way needs seven knots here, so there is one inner
            // knot, at 0.5, inside the window.
            wavy->u.knots = wavy->v.knots = {0, 0, 0, 0.5, 1, 1, 1};
            for (int i = 0; i < 5; ++i)
                for (int j = 0; j < 5; ++j) {
                    double* cv = wavy->cv(i, j);
                    // Points stand about 25 apart, shifted by up to 4 sideways and up to 12 in
                    // height.
                    cv[0] = 25 * i + 4 * any(random), cv[1] = 25 * j + 4 * any(random),
                    cv[2] = 12 * any(random);
                }
            Dag_node* const node = DAG_new_surface_node(wavy, "wavy");
            DAG_insert_below(VO_getWorld(), node);
            auto made = std::make_unique<Square>();
            // The four lines on the sheet go round the window in turn, v, u, v, u, so that each
            // meets the next at a corner.
            const std::pair<MO_CmdContact::Type, double> sides[] = {{MO_CmdContact::AtV, 0.3},
                                                                    {MO_CmdContact::AtU, 0.7},
                                                                    {MO_CmdContact::AtV, 0.8},
                                                                    {MO_CmdContact::AtU, 0.25}};
            for (const auto& [type, at] : sides)
                made->sides.push_back(MoContact(DagNodeInstance(node), type, at));
            made->continuity.fill(order);
            // Taken before the pointer is moved away. The object stays where it is and belongs to
            // the command from then on.
            Square& square = *made;
            MO_Command* command = MO_cmd_add(Square::kNumber, std::move(made));
            // The kind is set on the command after it is added and before it runs, which is why
            // the steps are spelt out here.
            command->surfaces = kind;
            ASSERT_TRUE(MO_cmd_install(command));
            // The status isn't judged at once, as what is right depends on the deviations measured
            // below.
            const int status = MO_cmd_execute(command);
            const zq_surface& s = *DAG_get_zq_surface(square.surface);
            // The sheet itself is the reference: 21 by 21 places on the filling are compared with
            // their closest points on it, and the worst counts.
            const nurbs::SurfaceSearch search(DAG_get_zq_surface(node));
            double off = 0;
            for (int i = 0; i <= 20; ++i)
                for (int j = 0; j <= 20; ++j) {
                    double P[4];
                    nurbs::SurfacePoint found;
                    zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), i / 20.),
                                  std::lerp(s.v.start(), s.v.end(), j / 20.), &s, P);
                    search.closest(P, found), off = std::max(off, found.distance);
                }
            EXPECT_LT(off, 0.3);
            double bend = 0;
            // Gap and angle must be small for all kinds. Curvature is merely gathered here, since
            // a loss of it is allowed if it is reported.
            for (const JointDeviation& left : square.left) {
                EXPECT_LT(left.gap, 0.01);
                EXPECT_LT(left.angle, 0.1 * M_PI / 180);
                bend = std::max(bend, left.curvature);
            }
            // With order 1 nobody asked for curvature, so whatever is left of it doesn't count.
            const bool isBent = order > 1 && bend > square.tolerances.curvature;
            EXPECT_TRUE(!isBent || kind != CommandSurfaces::AsBuilt);
            EXPECT_EQ(status, isBent ? Square::IsNotSmooth : 0)
                << "curvature may be lost with the degree, but that is told";
        }
}

/// Without weights and of degree 3, as some programs ask for it.
TEST_F(DrawnSurfaces, PlainBlendsRunOnIntoBothSides) {
    // Four by four points, 13 apart in x and 7 in y. The phase shifts the waves, so that the two
    // edges to be joined differ in shape.
    const auto sheet = [](double y, double z, double phase) {
        zq_surface* s = zq_bld_srf_Bez(3, 3, 3, 0);
        for (int i = 0; i < 4; ++i)
            for (int j = 0; j < 4; ++j)
                s->cv(i, j)[0] = 13 * i, s->cv(i, j)[1] = y + 7 * j,
                         s->cv(i, j)[2] = z + 2 * std::sin(2 * i + j + phase);
        Dag_node* const node = DAG_new_surface_node(s, "sheet");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    };
    // The first sheet ends at y = 21 and the second begins at 35 and 12 higher, so the blend has a
    // gap and a step to cross.
    Dag_node *const low = sheet(0, 0, 0), *const high = sheet(35, 12, 1);
    for (const int order : {1, 2})
        for (const CommandSurfaces kind : {CommandSurfaces::CubicFit, CommandSurfaces::CubicTransfer}) {
            auto made = std::make_unique<FreeformBlend>();
            made->first = {MoContact(DagNodeInstance(low), MO_CmdContact::AtV, 1.)};
            made->second = {MoContact(DagNodeInstance(high), MO_CmdContact::AtV, 0.)};
            made->settings.continuityA = made->settings.continuityB = order;
            const FreeformBlend& blend = *made;
            MO_Command* const command = MO_cmd_add(FreeformBlend::kNumber, std::move(made));
            command->surfaces = kind;
            ASSERT_TRUE(MO_cmd_install(command));
            EXPECT_EQ(MO_cmd_execute(command), 0);
            const zq_surface& s = *DAG_get_zq_surface(blend.surfaces[0]);
            // Neither direction may rise above degree 3, whatever continuity is asked for.
            EXPECT_LE(std::max(s.u.degree, s.v.degree), 3);
            // The blend runs from its start in u to its end in u. The first is held against the
            // end of the low sheet in v, the second against the beginning of the high one.
            for (const bool atEnd : {false, true}) {
                const SurfaceEdge edge{false, atEnd};
                const Joint side = jointOnEdge(*DAG_get_zq_surface(atEnd ? high : low), {true, !atEnd});
                const JointDeviation left =
                    measureJoint(s, edge, jointBeside(side, s, edge, JointFit::Whole));
                EXPECT_LT(left.gap, 1e-3);
                EXPECT_LT(left.angle, 0.1 * M_PI / 180);
                // Curvature is judged only where order 2 asked for it.
                EXPECT_TRUE(order < 2 || left.curvature < 0.05) << left.curvature;
            }
        }
}

/// They leave a share of each panel behind, and stay there whichever way its lines run.
TEST_F(DrawnSurfaces, BlendsKeepTheLinesThatTheyWereMovedTo) {
    // The low panel runs from y = -60 to 0 and the high one from 30 to 90.
    Dag_node *const low = sheet({0, -60, 0}, {100, 0, 0}, {0, 60, 0}), *const high =
                                                                           sheet({0, 30, 20}, {100, 0, 0},
                                                                                 {0, 60, 0});
    auto made = std::make_unique<FreeformBlend>();
    made->first = {MoContact(DagNodeInstance(low), MO_CmdContact::AtV, 1.)};
    made->second = {MoContact(DagNodeInstance(high), MO_CmdContact::AtV, 0.)};
    // Shares are counted along each panel: 0.8 of the low one is -60 + 48 = -12, and 0.3 of the
    // high one is 30 + 18 = 48.
    made->movesLines = true, made->firstLine = 0.8, made->secondLine = 0.3;
    const FreeformBlend& blend = install(std::move(made));
    // The changes add up, since each acts on the panels as the last one left them. After the swap
    // the line that was at a fixed v is at a fixed u.
    for (const UvChange way : {UvChange::ReverseU, UvChange::ReverseV, UvChange::Swap, UvChange::ReverseU}) {
        for (Dag_node* panel : {low, high}) ASSERT_TRUE(mo_srf_node_reverse_dir(panel, way));
        MSG_send_update();
        const zq_mmbox* box = zq_box(DAG_get_zq_surface(blend.surfaces[0]));
        EXPECT_NEAR(box->min[1], -12, 1e-6) << int(way);
        EXPECT_NEAR(box->max[1], 48, 1e-6) << int(way);
    }
}

/// From a ring round one pipe to a ring round another: the same blend, and the same ends cut off, wherever the pipes have their seams.
TEST_F(DrawnSurfaces, BlendsOfRingsDontTwist) {
    const double low[] = {0, 0, 0}, middle[] = {0, 0, 20}, high[] = {4, 0, 40}, top[] = {4, 0, 60};
    // The turn about the upright axis moves the seam but not the shape, so the area of the blend
    // should not notice it.
    const auto pipe = [](const double* from, const double* to, double turn) {
        zq_surface* s = zq_srf_cyl(from, to, 5);
        const double up[] = {0, 0, 1};
        zq_rotate(s, from, up, turn);
        Dag_node* const node = DAG_new_surface_node(s, "pipe");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    };
    // Which parameter runs round the pipe isn't taken for granted: the line at a fixed v is used
    // if it closes, otherwise the one at a fixed u.
    const auto ringOn = [](Dag_node* node, double share) {
        const zq_surface& s = *DAG_get_zq_surface(node);
        const MoContact ring(DagNodeInstance(node), MO_CmdContact::AtV,
                             std::lerp(s.v.start(), s.v.end(), share));
        return zq_q_bs_clsd(ring.xyzCurve(true)) ? ring
                                                 : MoContact(DagNodeInstance(node), MO_CmdContact::AtU,
                                                             std::lerp(s.u.start(), s.u.end(), share));
    };
    // Stays 0 until the first blend gives its area, which the others are then measured against.
    double wanted = 0;
    for (const bool isTurned : {false, true})
        for (const double turn : {0., 1., M_PI, 5.}) {
            SCOPED_TRACE(turn);
            Dag_node* const first = pipe(low, middle, 0.3);
            // A turned pipe is built from the top down. Its share of 0.75 is at 60 - 15 = 45, the
            // same height as 0.25 of the other, 40 + 5, so both name the same ring.
            Dag_node* const second = isTurned ? pipe(top, high, turn) : pipe(high, top, turn);
            auto made = std::make_unique<FreeformBlend>();
            made->first = {ringOn(first, 0.75)}, made->second = {ringOn(second, isTurned ? 0.75 : 0.25)};
            made->settings.trim = EndTrim::Surfaces;
            const FreeformBlend& blend = install(std::move(made));
            ASSERT_EQ(blend.surfaces.size(), 1u);
            if (wanted == 0) wanted = area(blend.surfaces[0]);
            EXPECT_NEAR(area(blend.surfaces[0]), wanted, 1e-3 * wanted);
            // The ends that face each other are cut off, 5 of the 20 on each pipe. A length of 15
            // is left, with an area of about 471.
            for (Dag_node* node : {first, second}) EXPECT_NEAR(faceArea(node), 2 * M_PI * 5 * 15, 0.1);
        }
}

/// Rings that begin beside each other, on panels that all but lie alike.
TEST_F(DrawnSurfaces, BlendsOfRingsLeaveNoCrumbsWhereTheseBegin) {
    for (const double tilt : {0., 1.}) {
        auto made = std::make_unique<FreeformBlend>();
        // Makes a panel that passes through the given middle, throws a circle onto it and returns
        // the curve found there. The panel starts 100 before the middle, so it begins lower by 100
        // times the slope.
        const auto ringOn = [&](const Point& middle, double radius, double slope) {
            Dag_node* const panel =
                sheet({-100, -100, middle.z() - 100 * slope}, {200, 0, 0}, {0, 200, 200 * slope});
            const Vector up(0, 0, 1);
            const Point start = middle + Vector(radius, 0, 0);
            auto thrown = std::make_unique<Project>();
            thrown->surface = panel, thrown->tolerance = 1e-3;
            // The circle starts straight out in x from its middle, on both panels, so the two
            // beginnings lie on the same side.
            thrown->curves = {
                on(add(zq_bs_carc_ang(middle.data(), up.data(), radius, start.data(), 0, 2 * M_PI)))};
            install(std::move(thrown));
            // The panel is new, so the curves on it are those of this projection.
            return MoContact(DagNodeInstance(panel), DAG_get_curves_on_surface(panel));
        };
        made->first = {ringOn({0, 0, 0}, 25, std::tan(tilt * M_PI / 180))};
        made->second = {ringOn({20, 0, 80}, 35, 0)};
        made->settings.trim = EndTrim::Surfaces;
        const FreeformBlend& blend = install(std::move(made));
        // A tiny extra piece where the rings begin would show as a second curve.
        EXPECT_EQ(blend.onFirst.size(), 1u) << tilt;
        EXPECT_EQ(blend.onSecond.size(), 1u) << tilt;
    }
}

/// Six walls that lean inwards, also where the outline begins so near to a corner that a wall of its own would have no room.
TEST_F(DrawnSurfaces, DraftsStandOnWholeSidesWhereverOutlinesBegin) {
    for (const double start : {0., 0.1, 0.187, 0.9}) {
        SCOPED_TRACE(start);
        Dag_node* const outline = line({{{0, 0, 0}},
                                        {{30, 0, 0}},
                                        {{30, 12, 0}},
                                        {{12, 12, 0}},
                                        {{12, 30, 0}},
                                        {{0, 30, 0}},
                                        {{0, 0, 0}}});
        // The copy is marked as closed before its beginning is moved. The outline keeps its shape,
        // and just the place where it starts changes.
        zq_spline* moved = zq_bs_copy(DAG_get_zq_spline(outline));
        zq_set_form_bs_value(moved, ZQ_FORM_CLOSED);
        MO_bs_move_seam(moved, std::lerp(moved->start(), moved->end(), start));
        DAG_replace_zq_spline(outline, moved);
        auto made = std::make_unique<Draft>();
        made->curves = {on(outline)};
        // A negative angle leans the walls inwards. The height of 8 is measured along the slope
        // here, unlike in the tests that set measuresUpright.
        made->angle.add(0, -20), made->height.add(0, 8);
        const Draft& draft = install(std::move(made));
        EXPECT_EQ(draft.walls.size(), 6u);
        double all = 0;
        for (Dag_node* wall : draft.walls) all += area(wall);
        // Walls lean in by 8 * sin(20), about 2.74. Five outer corners and one inner one shorten
        // the outline by 8 for each unit of that, so its mean length is 120 - 8 * 2.74 / 2, about
        // 109.06, and the area about 872.4.
        EXPECT_NEAR(all, 8 * (120 - 8 * 8 * std::sin(20 * M_PI / 180) / 2), 1e-3);
    }
}

/// Round walls stay in their cones where they meet others at an angle, and where a line runs on into an arc beside the corner.
TEST_F(DrawnSurfaces, DraftsLeanAlikeAllTheWayToTheirCorners) {
    const double centre[] = {0, 0, 0}, normal[] = {0, 0, 1}, start[] = {50, 0, 0};
    for (const double below : {0., 12., 50.})  // half discs, and doors that are round above
        for (const double lean : {30., 45., -10.}) {
            SCOPED_TRACE(testing::Message() << below << " " << lean);
            auto made = std::make_unique<Draft>();
            made->curves = {on(line({{{-50, -below, 0}}, {{50, -below, 0}}}))};
            // With nothing below the arc the two upright sides would have no length, so they are
            // left out. Otherwise the curves follow each other round the outline.
            if (below > 0) made->curves.push_back(on(line({{{50, -below, 0}}, {{50, 0, 0}}})));
            made->curves.push_back(on(add(zq_bs_carc_ang(centre, normal, 50, start, 0, M_PI))));
            if (below > 0) made->curves.push_back(on(line({{{-50, 0, 0}}, {{-50, -below, 0}}})));
            made->angle.add(0, lean), made->height.add(0, 20), made->measuresUpright = true;
            const Draft& draft = install(std::move(made));
            ASSERT_FALSE(draft.walls.empty());
            double off = 0, turned = 0;
            for (Dag_node* wall : draft.walls)
                for (int i = 0; i <= 20; ++i)
                    for (int j = 0; j <= 100; ++j) {
                        Point P;
                        Vector N;
                        zq_eval2_0normal(i / 20., j / 100., DAG_get_zq_surface(wall), P.data(), N.data());
                        // At height P[2] the wall should be 50 plus that height times the tangent
                        // of the lean from the middle: 70 at a height of 20 and 45 degrees. Below
                        // the arc the distance is taken straight across, beside it from the axis.
                        const double out = 50 + P[2] * std::tan(lean * M_PI / 180),
                                     beside = below > 0 && P[1] < 0 ? std::abs(P[0]) : std::hypot(P[0], P[1]);
                        // A point may instead belong to the wall at the bottom, which moves out
                        // from y = -below by the same amount. The nearer of the two counts, so the
                        // code needn't know which wall it is on.
                        off = std::max(off,
                                       std::min(std::abs(beside - out), std::abs(out - 50 + below + P[1])));
                        // The height of the unit normal is the sine of the lean. Signs are
                        // dropped, as a wall may face either way.
                        turned = std::max(turned,
                                          std::abs(std::asin(std::abs(N[2])) * 180 / M_PI - std::abs(lean)));
                    }
            EXPECT_LT(off, 0.01);
            EXPECT_LT(turned, 0.1);
        }
}

// Walls must meet in shared edges at convex and inward corners, whichever way they lean. A gap, an
// overlap or an extra sliver changes the area or the count of corners.
TEST_F(DrawnSurfaces, DraftsOfPolygonsMeetInTheirCorners) {
    constexpr double kHeight = 20;
    // The second outline turns inwards at (40, 30), the first has sharp corners.
    const std::vector<Point> triangle{{0, 0, 0}, {100, 0, 0}, {0, 60, 0}},
        angled{{0, 0, 0}, {100, 0, 0}, {100, 30, 0}, {40, 30, 0}, {40, 80, 0}, {0, 80, 0}};
    for (const auto& corners : {triangle, angled})
        for (const double lean : {-30., 30., 45.}) {
            const size_t count = corners.size();
            double length = 0, growth = 0;  // of the outline, by how far it is offset
            ZqOwned<zq_spline> outline(
                zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, int(count), 0, ZQ_FORM_CLOSED, 1));
            // The first point is repeated at the end, which the remainder gives for i equal to
            // count.
            for (size_t i = 0; i <= count; ++i)
                std::copy_n(corners[i % count].data(), 3, outline->cv(int(i)));
            for (size_t i = 0; i < count; ++i) {
                // The two sides that meet at corner i + 1. The cross product tells which way the
                // outline turns, so an inward corner has a negative angle.
                const Vector before = corners[(i + 1) % count] - corners[i],
                             behind = corners[(i + 2) % count] - corners[(i + 1) % count];
                length += before.length();
                // Moving the sides out by 1 lengthens the outline by twice the tangent of half the
                // turn: 2 at a right angle, -2 at an inward one. The angled outline has five of
                // the first and one of the second, so 8.
                growth += 2 * std::tan(std::atan2(cross(before, behind)[2], dot(before, behind)) / 2);
            }
            auto made = std::make_unique<Draft>();
            made->curves = {on(add(outline.release()))};
            // The lean is given as a positive angle and a flip, so leaning inwards is tried by
            // that way too.
            made->angle.add(0, std::abs(lean)), made->isFlipped = lean < 0;
            made->height.add(0, kHeight), made->measuresUpright = true;
            const Draft& draft = install(std::move(made));
            const double angle = lean * M_PI / 180, out = kHeight * std::tan(angle);
            double all = 0;
            std::vector<Point> ends;
            for (Dag_node* wall : draft.walls) {
                all += area(wall);
                const zq_surface& s = *DAG_get_zq_surface(wall);
                for (const double u : {s.u.start(), s.u.end()})
                    for (const double v : {s.v.start(), s.v.end()})
                        zq_eval_srf_0(u, v, &s, ends.emplace_back().data());
            }
            // The mean length times the slanted height. For the angled outline at 45 degrees that
            // is (360 + 8 * 20 / 2) * 20 / cos(45), about 12445.
            EXPECT_NEAR(all, (length + growth * out / 2) * kHeight / std::cos(angle), 0.1)
                << count << ' ' << lean;
            // Each corner of a wall must coincide with itself and exactly one other. One alone
            // would be a gap, three a wall too many.
            for (const Point& end : ends)
                EXPECT_EQ(std::ranges::count_if(
                              ends, [&](const Point& other) { return distance(end, other) < 0.01; }),
                          2)
                    << count << ' ' << lean;
        }
}

// Networks on a level grid of four lines each way, 20 apart, which makes nine squares at height 0.
// Whatever rises above that comes from the shape curves. The grid is handed out before it is
// installed, so that a test can still add these.
class PulledNetworks : public DrawnSurfaces {
 protected:
    static std::unique_ptr<CurveNet> grid() {
        auto made = std::make_unique<CurveNet>();
        for (const double x : {0., 20., 40., 60.}) {
            made->curves.push_back(on(line({{{x, 0, 0}}, {{x, 60, 0}}})));
            made->curves.push_back(on(line({{{0, x, 0}}, {{60, x, 0}}})));
        }
        return made;
    }
    // For a grid at height 0 this is above 0 just when something pulled the face up.
    static double highest(const Dag_node* node) { return zq_box(DAG_get_zq_surface(node))->max[2]; }
};

// The short line from 28 to 32 hangs over the middle square alone. With the setting exactly one
// face may rise, without it the pull must show in other than one.
TEST_F(PulledNetworks, OnlyTouchedFacesMoveOnRequest) {
    for (const bool onlyTouched : {false, true}) {
        auto made = grid();
        made->shapeCurves = {on(line({{{28, 30, 1}}, {{32, 30, 1}}}))};
        made->shapeCurves[0].reach = 0.3;
        made->pullsOnlyTouched = onlyTouched;
        const CurveNet& net = install(std::move(made));
        int moved = 0;
        for (const Dag_node* face : net.surfaces) moved += highest(face) > 1e-6;
        EXPECT_EQ(moved == 1, onlyTouched) << moved;
    }
}

// One line at height 4 pulls with full strength where it begins and a quarter where it ends, so
// the net follows it closely at one end and lags at the other.
TEST_F(PulledNetworks, CurvesPullAsStronglyAsTheyAreTold) {
    auto made = grid();
    made->shapeCurves = {on(line({{{10, 30, 4}}, {{50, 30, 4}}}))};
    for (const auto& [share, strength] : {std::pair(0., 1.), std::pair(1., 0.25)})
        made->shapeCurves[0].strength.add(share, strength);
    const CurveNet& net = install(std::move(made));
    // Looks for the face nearest to a place at height 2, half way between the flat grid and the
    // line, and takes the height found there. A face for which the search fails is passed over.
    const auto heightAt = [&](double x) {
        double best = 1e9, height = 0;
        const double from[] = {x, 30, 2};
        for (const Dag_node* face : net.surfaces) {
            nurbs::SurfacePoint found;
            if (nurbs::SurfaceSearch(DAG_get_zq_surface(face)).closest(from, found) &&
                found.distance < best) {
                double P[4];
                best = found.distance;
                zq_eval_srf_0(found.u, found.v, DAG_get_zq_surface(face), P), height = P[2];
            }
        }
        return height;
    };
    // The line goes from 10 to 50, so 14 is a tenth of the way along and 46 is nine tenths.
    EXPECT_GT(heightAt(14), 3);
    EXPECT_LT(heightAt(46), 2);
}

/// Beside a pipe a network takes its tangent planes, and its curvature only on request.
TEST_F(PulledNetworks, CurvesMayKeepTangentPlanesAlone) {
    for (const bool isTangent : {false, true}) {
        const double axis[] = {0, 0, 0}, top[] = {60, 0, 0};
        // A cone with the same radius of 20 at both ends, which is a pipe.
        Dag_node* const pipe = DAG_new_surface_node(zq_srf_cne(axis, top, 20, 20), "pipe");
        DAG_insert_below(VO_getWorld(), pipe);
        const zq_surface& s = *DAG_get_zq_surface(pipe);
        const double t = s.u.start();
        double ends[2][4];
        zq_eval_srf_0(t, s.v.start(), &s, ends[0]), zq_eval_srf_0(t, s.v.end(), &s, ends[1]);
        // The ray from the axis to the edge is the normal of the pipe there, and turning it by a
        // right angle in the y and z plane gives the direction in which its tangent plane leads
        // away.
        Vector out = Vector(0, ends[0][1], ends[0][2]);
        out.normalize();
        const Vector side(0, -out.z(), out.y());
        const auto far = [&](int end) { return Point(ends[end]) + side * 30; };
        const auto drawn = [&](const Point& a, const Point& b) {
            return on(line({{{a.x(), a.y(), a.z()}}, {{b.x(), b.y(), b.z()}}}));
        };
        auto made = std::make_unique<CurveNet>();
        // Three straight lines close the outline with the line on the pipe. That one is the fourth
        // in either list, so it is found as number 3 whether it asks for tangents or for the
        // default.
        made->curves = {drawn(Point(ends[0]), far(0)), drawn(far(0), far(1)), drawn(far(1), Point(ends[1]))};
        (isTangent ? made->tangents : made->curves)
            .push_back(MoContact(DagNodeInstance(pipe), MO_CmdContact::AtU, t));
        const CurveNet& net = install(std::move(made));
        ASSERT_EQ(net.surfaces.size(), 1u);
        const auto joint = std::ranges::find(net.edges, 3, &CurveNetEdge::curve);
        ASSERT_NE(joint, net.edges.end());
        // Tangency at least must be reached in both cases.
        EXPECT_GE(joint->reached, 1) << joint->angle;
        const zq_surface& face = *DAG_get_zq_surface(net.surfaces[0]);
        // Straight curves lead off: only who has to bend like the pipe leaves them in the middle.
        const zq_mmbox* box = zq_box(&face);
        // The extent across the pipe. A face that keeps to the tangent plane is a flat strip 30
        // wide, so the diagonal of its box is 30 however it is tilted.
        const double size = std::hypot(box->max[1] - box->min[1], box->max[2] - box->min[2]);
        if (isTangent) {
            EXPECT_NEAR(size, 30, 0.05);
        }
    }
}

/// From x on: a flat top, a round edge and a wall.
Dag_node* beam(double x, double half, double radius) {
    // With half = 15 and radius = 4 the top ends at y = 15, the edge curves down to (19, 16) and
    // the wall goes on to height 0. The axis of the arc points to negative x so that it turns from
    // the top outwards.
    const double top[][3] = {{x, 0, 20}, {x, half, 20}},
                 wall[][3] = {{x, half + radius, 20 - radius}, {x, half + radius, 0}},
                 middle[] = {x, half, 20 - radius}, along[] = {-1, 0, 0}, out[] = {1, 0, 0};
    zq_spline* const section = zq_bs_line_2pt(top[0], top[1]);
    // Added in the order in which they follow each other, each part beginning where the one before
    // ends.
    for (zq_spline* part :
         {zq_bs_carc_ang(middle, along, radius, top[1], 0, M_PI / 2), zq_bs_line_2pt(wall[0], wall[1])})
        zq_bs_merge(section, &part);
    const ZqOwned<zq_spline> owner(section);
    // Extruded by 50, so a beam that starts at -50 ends at 0.
    Dag_node* const node = DAG_new_surface_node(zq_srf_extr_bs(section, out, 50, 0, 1), "beam");
    DAG_insert_below(VO_getWorld(), node);
    return node;
}

/// From one beam to a wider one, flat sides lead into flat ones, and the round edge into the other, without a crease between them.
TEST_F(DrawnSurfaces, BlendsBetweenBeamsHaveFlatSides) {
    // The blend begins where the first beam ends, at x = 0, and leads to the second at x = 60,
    // from a flat top of 15 to one of 40.
    constexpr double kRadius = 4;
    const MoContact first(DagNodeInstance(beam(-50, 15, kRadius)), MO_CmdContact::AtV, 1),
        second(DagNodeInstance(beam(60, 40, kRadius)), MO_CmdContact::AtV, 0);
    // Cuts the blend half way between the beams and sorts the points of the section by where they
    // lie. The greatest y is where the wall must be. Farther in than the radius the height has to
    // be 20, and below 16 the point has to be on the wall; the round edge between is left to the
    // test for creases.
    const auto expectFlat = [](const Dag_node* node) {
        const zq_surface& s = *DAG_get_zq_surface(node);
        std::vector<std::array<double, 3>> section;
        for (int i = 0; i <= 100; ++i)
            section.push_back(
                at(s, std::midpoint(s.u.start(), s.u.end()), std::lerp(s.v.start(), s.v.end(), i / 100.)));
        const double width = std::ranges::max(section, {}, [](const auto& place) { return place[1]; })[1];
        for (const auto& [x, y, z] : section) {
            const double off = y < width - kRadius ? z - 20 : z < 20 - kRadius ? y - width : 0;
            EXPECT_NEAR(off, 0, 1e-3) << x << ' ' << y << ' ' << z;
        }
        constexpr double kHardly = 1e-3;  // radians
        // A crease along the section would show the join between a flat side and the round edge.
        EXPECT_TRUE(MS_creases(s, true, kHardly).empty());
    };
    // Both kinds of blend must pass the same test, the freeform one with tangents and with
    // curvature.
    auto plain = std::make_unique<BlendSurface>();
    plain->first = {first}, plain->second = {second};
    expectFlat(install(std::move(plain)).surface);
    for (const int order : {1, 2}) {
        auto freeform = std::make_unique<FreeformBlend>();
        freeform->first = {first}, freeform->second = {second};
        freeform->settings.continuityA = freeform->settings.continuityB = order;
        expectFlat(install(std::move(freeform)).surfaces[0]);
    }
}

/// Also between their knots, where an edge that is near enough may sway.
TEST_F(DrawnSurfaces, BlendsBetweenBeamsAreAsSmoothAsAsked) {
    // The first beam's radius, then the half width and radius of the second. Edges of 1 that widen
    // to 8 are the steepest change here.
    const struct { double radius, half, other; } cases[] = {{1, 25, 4}, {1, 25, 8}, {1, 40, 8}, {4, 25, 8}};
    for (const auto& [radius, half, other] : cases) {
        SCOPED_TRACE(testing::Message() << radius << ' ' << half << ' ' << other);
        Dag_node* const sides[] = {beam(-50, 15, radius), beam(60, half, other)};
        const MoContact first(DagNodeInstance(sides[0]), MO_CmdContact::AtV, 1),
            second(DagNodeInstance(sides[1]), MO_CmdContact::AtV, 0);
        // Finds the greatest angle between the normals of the blend and of its neighbours, at 500
        // places along each of the two joints. Half steps are used so as not to look just at the
        // ends.
        const auto turned = [&](const Dag_node* node) {
            const zq_surface& blend = *DAG_get_zq_surface(node);
            double most = 0;
            for (const bool atEnd : {false, true}) {
                const zq_surface& side = *DAG_get_zq_surface(sides[atEnd]);
                for (int i = 0; i < 500; ++i) {
                    double P[4], uv[2];
                    qxLinear::Vector own, its;
                    zq_eval2_0normal(atEnd ? blend.u.end() : blend.u.start(),
                                     std::lerp(blend.v.start(), blend.v.end(), (i + 0.5) / 500), &blend, P,
                                     own.data());
                    // The two surfaces needn't share parameters along the joint, so the place on
                    // the beam is searched for from the point in space.
                    EXPECT_EQ(qxZQ::closestPoint(&side, P, uv), 0);
                    zq_eval_srf_n(uv[0], uv[1], &side, its.data());
                    // The length of the cross product is the sine of the angle, and is the same
                    // for normals that point opposite ways. Rounding can take it just above 1, for
                    // which the arcsine has no value.
                    most = std::max(most, std::asin(std::min(1., cross(own, its).length())));
                }
            }
            return most;
        };
        auto plain = std::make_unique<BlendSurface>();
        plain->first = {first}, plain->second = {second};
        EXPECT_LE(turned(install(std::move(plain)).surface), get_continuity_angle_tolerance());
        auto freeform = std::make_unique<FreeformBlend>();
        freeform->first = {first}, freeform->second = {second};
        EXPECT_LE(turned(install(std::move(freeform)).surfaces[0]), get_continuity_angle_tolerance());

        // An angle of 1e-9 is finer than the blend can keep. The command must then report that it
        // isn't smooth, which install is told to expect.
        auto tooFine = std::make_unique<BlendSurface>();
        tooFine->first = {first}, tooFine->second = {second};
        tooFine->tolerances.angle = 1e-9;
        install(std::move(tooFine), BlendSurface::IsNotSmooth);
    }
}

}  // namespace
