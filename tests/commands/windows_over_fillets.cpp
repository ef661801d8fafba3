// Windows that are cut across a rounded edge. The panels' own parts of the outline end below the fillet, some of them wholly: whoever goes
// round the window has all of its rim, wherever it is moved and however large the fillet becomes.
#include <numbers>
#include <string>
#include <vector>

#include "application/change.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/flange.h"
#include "commands/fillets/panel_gap.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/surfaces/project.h"
#include "geometry/trims/stages.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_measure.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

// Seen from above, the outline is 100 by 60 with corners of radius 15. kWall is the length of the
// walls and of some of the flanges built on it.
constexpr double kHalfWidth = 50, kHalfHeight = 30, kCorner = 15, kWall = 5;

// isInPieces keeps the four sides and four corners as eight curves instead of merging them.
// areEdgesPicked takes the rim from the edges of the trimmed faces rather than from the projected
// curves.
struct Outline {
    const char* name;
    bool isInPieces, areEdgesPicked;
};
// GoogleTest finds this by its name and argument type, and shows the outline's name in messages
// instead of its bytes.
void PrintTo(const Outline& outline, std::ostream* out) {
    *out << outline.name;
}

// Keeps two panels that meet in a fold along y = 0, with a fillet between them. The tests share an
// order: draw the outline, throw it onto the faces, cut it out, and only then collect the rim with
// rimOf().
class WindowsOverFillets : public WithCommands, public testing::WithParamInterface<Outline> {
 protected:
    void SetUp() override {
        Scene::SetUp();
        // Both begin on the line from x = -150 to 150 at y = 0. The first lies flat up to y = 140,
        // and the second falls by 70 on its way to y = -140.
        panels = {sheet({-150, 0, 0}, {300, 0, 0}, {0, 140, 0}),
                  sheet({-150, 0, 0}, {300, 0, 0}, {0, -140, -70})};
        auto made = std::make_unique<FilletSrf>();
        made->first = {panels[0]}, made->second = {panels[1]};
        made->isFirstFlipped = true, made->settings.trim = EndTrim::Surfaces;
        fillet = &install(std::move(made));
        // The next line reads the first surface. If this assertion fails in SetUp, GoogleTest does
        // not run the body of the test.
        ASSERT_EQ(fillet->surfaces.size(), 1u);
        // The fillet's face must come last: cutOut() has picks for the first two entries and takes
        // the middle of the surface for the third.
        panels.push_back(fillet->surfaces[0]);
        group = make("panel");
        // Under one group the three faces can serve as a single ground for a projection.
        for (Dag_node* panel : panels) DAG_insert_below(group, panel);
    }

    /// Sides and corners by turns, from the lower end of the right side on.
    std::vector<Dag_node*> draw(bool isInPieces) const {
        std::vector<zq_spline*> pieces;
        // The right side goes up from (50, -15) to (50, 15), and the upper one from (35, 30) to
        // (-35, 30). The sign turns them into the left and lower sides for i = 2 and 3, so the
        // outline runs counterclockwise.
        const double sides[][4] = {{kHalfWidth, kCorner - kHalfHeight, kHalfWidth, kHalfHeight - kCorner},
                                   {kHalfWidth - kCorner, kHalfHeight, kCorner - kHalfWidth, kHalfHeight}};
        for (int i = 0; i < 4; ++i) {
            const double sign = i < 2 ? 1 : -1, *const its = sides[i % 2];
            const double from[] = {sign * its[0], sign * its[1], 50},
                         to[] = {sign * its[2], sign * its[3], 50};
            pieces.push_back(zq_bs_line_2pt(from, to));
            // The corner that follows side i. For i = 0 the centre is (35, 15) and the arc goes
            // from 0 to 90 degrees, that is from (50, 15) to (35, 30), where the next side begins.
            const double x = (i == 0 || i == 3 ? 1 : -1) * (kHalfWidth - kCorner),
                         y = (i < 2 ? 1 : -1) * (kHalfHeight - kCorner);
            const double centre[] = {x, y, 50}, up[] = {0, 0, 1}, start[] = {x + 1, y, 50},
                         a = i * std::numbers::pi / 2;
            pieces.push_back(zq_bs_carc_ang(centre, up, kCorner, start, a, a + std::numbers::pi / 2));
        }
        // Merging works along the outline, since each piece starts where the one before it ends.
        // Afterwards the result is in the first entry, and the others must not be added to the
        // scene.
        for (size_t i = 1; i < pieces.size() && !isInPieces; ++i) zq_bs_merge(pieces[0], &pieces[i]);
        if (!isInPieces) pieces.resize(1);
        std::vector<Dag_node*> nodes;
        for (zq_spline* piece : pieces) nodes.push_back(add(piece));
        return nodes;
    }
    // Overwrites y and the turn about z and keeps the rest of the transform. Both are absolute, so
    // a call without a turn takes an earlier one back. The pieces get the same values, and so they
    // remain joined.
    static void move(const std::vector<Dag_node*>& nodes, double y, double turn = 0) {
        for (Dag_node* node : nodes) {
            DagTransform transform = DAG_transform_get(node);
            transform.translation[1] = y, transform.rotation[2] = turn;
            DAG_transform_set(node, transform);
            MSG_send_dag_modified(node);
        }
        MSG_send_update();
    }
    // Discards the window on the three faces. The projected curves must be there already, and the
    // outline must lie across the fold, for a pick has to hit the part of the window on its own
    // face. On the fillet that is the middle of its parameter range, read from the surface.
    void cutOut() const {
        const std::pair<double, double> places[] = {{0.5, 0.1}, {0.5, 0.05}};
        for (size_t i = 0; i < panels.size(); ++i) {
            const zq_surface& its = *DAG_get_zq_surface(panels[i]);
            const std::pair middle(std::midpoint(its.u.start(), its.u.end()),
                                   std::midpoint(its.v.start(), its.v.end()));
            ASSERT_TRUE(
                mo_trim_node_with_picks(panels[i], TrimSide::Discard, {i < 2 ? &places[i] : &middle, 1}));
        }
        MSG_send_update();
    }
    // Walks through the edges of the trimmed faces and keeps those near the window, judged by the
    // middle of their curve in space. The outer edges at x = -150 and 150 fall away by x, and
    // those at the far ends of the panels by y. What is left of the fold beside the window has its
    // middle near x = 100 and is dropped too.
    std::vector<Input<MoContact>> rimEdges() const {
        std::vector<Input<MoContact>> edges;
        for (Dag_node* panel : panels)
            zq_for_ring(DAG_get_first_trim_region(panel), [&](zq_face* face) {
                zq_for_face_edges(face, [&](zq_tedge* edge) {
                    const MoContact its(DagNodeInstance(panel), edge);
                    const zq_spline* const curve = its.xyzCurve(true);
                    double P[4] = {};
                    // An edge may come without a curve in space. P then stays zero and would pass
                    // the test of place, so the curve is asked for again below.
                    if (curve) zq_eval_bs_0(std::midpoint(curve->start(), curve->end()), curve, P);
                    if (curve && std::abs(P[0]) < kHalfWidth + 1 && std::abs(P[1]) < 100)
                        edges.emplace_back(its);
                });
            });
        return edges;
    }
    /// As edges or as curves, whichever the outline is picked by.
    std::vector<Input<MoContact>> rimOf(const Project& project) const {
        // Edges exist round the window only once it has been cut out, so this way needs cutOut()
        // before it.
        if (GetParam().areEdgesPicked) return rimEdges();
        std::vector<Input<MoContact>> curves;
        for (const auto& curve : project.results)
            curves.emplace_back(MoContact(DagNodeInstance(curve->surfaceNode), curve));
        return curves;
    }
    // Starts from a copy of the present settings, so the trim and the rest survive the change of
    // radius. The update then runs what depends on the fillet.
    void changeRadius(double radius) const {
        FilletSettings settings = fillet->settings;
        settings.radius = radius;
        change(fillet, &FilletSrf::settings, settings), MSG_send_update();
    }

    // The ground is the group or a single face. The reference leads to the installed command's own
    // data, so its results follow later moves of the outline.
    const Project& throwOnto(Dag_node* ground, const std::vector<Dag_node*>& outline) {
        auto thrown = std::make_unique<Project>();
        for (Dag_node* piece : outline) thrown->curves.emplace_back(on(piece));
        thrown->surface = ground, thrown->tolerance = 1e-3;
        return install(std::move(thrown));
    }

    // The two sheets, then the fillet between them.
    std::vector<Dag_node*> panels;
    Dag_node* group = nullptr;
    FilletSrf* fillet = nullptr;
};

// A suite of its own, as parameters are given to a suite as a whole and this one takes just the
// outlines picked by curves.
class DoorsOverFillets : public WindowsOverFillets {};

}  // namespace

TEST_P(WindowsOverFillets, HaveAllOfTheirRim) {
    const std::vector<Dag_node*> outline = draw(GetParam().isInPieces);
    move(outline, 13);  // the lower ends of both sides lie below the fillet
    const Project& project = throwOnto(group, outline);
    cutOut();
    auto made = std::make_unique<Draft>();
    made->curves = rimOf(project);
    made->height.add(0, kWall);
    const Draft& walls = install(std::move(made));

    // The rectangle's 320, less 8 * 15 for the cut corners, plus a full circle of radius 15: about
    // 294.2. Times the height of 5 the walls should have an area of about 1471.
    const double around = 4 * (kHalfWidth + kHalfHeight) - 8 * kCorner + 2 * std::numbers::pi * kCorner;
    const auto expectWhole = [&](const std::string& when) {
        EXPECT_EQ(walls.command()->status, 0) << when;
        double area = 0;
        // The rim may yield several walls, so their areas are summed. A stretch of rim left out
        // shows as a loss of 5 for each unit of its length.
        for (const Dag_node* wall : walls.walls) area += zq_area_srf(DAG_get_zq_surface(wall), 1e-4);
        EXPECT_NEAR(area, around * kWall, 0.5) << when;
    };
    expectWhole("at first");
    for (const double radius : {4., 30., 10.}) {
        changeRadius(radius);
        expectWhole("radius " + std::to_string(radius));
    }
    // The outline passes over the fold both ways and ends at y = 13, where it was at first.
    for (const double y : {0., -12., 17., 13.}) {
        move(outline, y);
        expectWhole("at " + std::to_string(y));
    }
}

// Beside the fold it lies on one panel, and the flange's own cuts are all that the other faces have left of it.
TEST_P(WindowsOverFillets, HaveAllOfTheirFlangeOnceTheyAreBackOnTheFold) {
    const std::vector<Dag_node*> outline = draw(GetParam().isInPieces);
    const Project& project = throwOnto(group, outline);
    cutOut();
    auto made = std::make_unique<FilletFlange>();
    made->edges = rimOf(project);
    made->settings.radius = 3, made->settings.trim = EndTrim::Surfaces;
    made->length.add(0, kWall), made->isTurned = true;
    const FilletFlange& flange = install(std::move(made));

    const auto expectWhole = [&](const std::string& when) {
        EXPECT_EQ(flange.command()->status, 0) << when;
        const zq_surface& its = *DAG_get_zq_surface(flange.fillet);
        // Compares the two ends of the flange's fillet along v. They coincide when it has gone all
        // the way round the window, and a gap shows that some of the rim is lacking.
        EXPECT_LT(distance(nurbs::pointAt(its, its.u.start(), its.v.start()),
                           nurbs::pointAt(its, its.u.start(), its.v.end())),
                  1e-3)
            << when;
    };
    expectWhole("at first");
    // At y = 70 and turned by 25 degrees the outline reaches down to about y = 27, so it lies on
    // the first panel alone. At 5 it is across the fold again, and the flange must close over the
    // three faces.
    for (const double y : {-10., 70., 5.}) {
        move(outline, y, 25);
        expectWhole("at " + std::to_string(y));
    }
    for (const double radius : {4., 10.}) {
        changeRadius(radius);
        expectWhole("radius " + std::to_string(radius));
    }
}

// Where its line begins, it lies on one face, and where it ends, on another.
TEST_P(WindowsOverFillets, HaveABeadThatCloses) {
    const std::vector<Dag_node*> outline = draw(GetParam().isInPieces);
    const Project& project = throwOnto(group, outline);
    cutOut();
    auto made = std::make_unique<TubularOffset>();
    made->edges = rimOf(project);
    made->radius.add(0, 4);
    const TubularOffset& bead = install(std::move(made));
    // Radius, turn and place change together, so the point where the rim begins falls on different
    // faces from one case to the next.
    for (const double radius : {4., 5., 8., 12.}) {
        changeRadius(radius);
        for (const double turn : {25., 50.})
            for (const double y : {-10., 5., 0.}) {
                SCOPED_TRACE(testing::Message() << radius << " at " << y << ", turned by " << turn);
                move(outline, y, turn);
                // The bead must be one tube, not one for each face. The assertion also guards the
                // access to the first entry below.
                ASSERT_EQ(bead.tubes.size(), 1u);
                EXPECT_NE(DAG_get_zq_surface(bead.tubes[0])->v.form, ZQ_FORM_OPEN);
            }
    }
}

// Its sheet leaves the panels in their tangent planes, and these begin to turn all at once where the fold does.
TEST_P(WindowsOverFillets, HaveARolledEdgeThatIsSmoothOrTellsOfItsCreases) {
    const std::vector<Dag_node*> outline = draw(GetParam().isInPieces);
    const Project& project = throwOnto(group, outline);
    cutOut();
    auto made = std::make_unique<TubeFlange>();
    made->edges = rimOf(project);
    made->radius.add(0, 3), made->angle.add(0, 90), made->length.add(0, 8);
    // Taken before the pointer is moved away. The command object itself stays in place, so the
    // reference remains good while the command owns it.
    const TubeFlange& rolled = *made;
    // Added, installed and executed one by one, and the pointer is kept because the status is
    // expected to differ from 0 in the first case below.
    MO_Command* const command = MO_cmd_add(TubeFlange::kNumber, std::move(made));
    ASSERT_TRUE(MO_cmd_install(command));
    MO_cmd_execute(command);
    // Turned by 60 degrees, the outline reaches about 53 to either side in y. At y = 0 it crosses
    // the fold, and the command reports that it is not smooth. At 80 it spans about 27 to 133,
    // wholly on the first panel, and the status is 0. Roll and sheet are there in both cases. The
    // braces with int make the two pairs of one type.
    for (const auto& [y, status] : {std::pair(0., int{TubeFlange::IsNotSmooth}), {80., 0}}) {
        move(outline, y, 60);
        EXPECT_EQ(command->status, status) << y;
        EXPECT_TRUE(rolled.roll.value && rolled.sheet.value) << y;
    }
}

// The four combinations of whole or in pieces with edges or curves.
INSTANTIATE_TEST_SUITE_P(Outlines, WindowsOverFillets,
                         testing::Values(Outline{"one curve, its edges", false, true},
                                         Outline{"one curve", false, false},
                                         Outline{"pieces, their edges", true, true},
                                         Outline{"pieces", true, false}));

// The fillet reads both panels, and the gap cuts them: so each line follows what the fillet leaves of its panel, and the fillet no gap.
TEST_P(DoorsOverFillets, KeepTheirGapWhereEachFaceHasALineOfItsOwn) {
    const std::vector<Dag_node*> outline = draw(GetParam().isInPieces);
    move(outline, 13);
    auto made = std::make_unique<PanelGap>();
    // Each face gets a projection of its own, unlike the tests above that throw onto the group.
    // Nothing is cut out here beforehand: the gap trims the faces itself.
    for (Dag_node* panel : panels)
        for (const auto& curve : throwOnto(panel, outline).results)
            made->edges.emplace_back(MoContact(DagNodeInstance(panel), curve));
    made->settings.radius = made->secondRadius = 3, made->settings.trim = EndTrim::Surfaces;
    made->gap = 4, made->firstLength = made->secondLength = kWall, made->wall.goesByDirection = true;
    const PanelGap& gap = install(std::move(made));

    // Reads the surface anew at each call, as an update may have rebuilt it. The first value, at
    // the fillet's initial radius, is the measure for the later ones.
    const auto area = [&] { return zq_area_srf(DAG_get_zq_surface(gap.firstFlange), 1e-4); };
    const double whole = area();
    // A larger fillet takes more of the panels away, and a smaller one gives it back. The flange
    // along the outline has to keep its area through both.
    for (const double radius : {4., 30., 10.}) {
        changeRadius(radius);
        EXPECT_EQ(gap.command()->status, 0) << radius;
        EXPECT_NEAR(area(), whole, 0.5) << radius;
    }
}

INSTANTIATE_TEST_SUITE_P(Outlines, DoorsOverFillets,
                         testing::Values(Outline{"one curve", false, false}, Outline{"pieces", true, false}));
