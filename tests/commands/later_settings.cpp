// Whoever changes the tolerances of a scene doesn't change what was made before: see edited_inputs.h for the kinds.
#include <algorithm>
#include <functional>
#include <string_view>

#include "application/tolerances.h"
#include "commands/editors/align.h"
#include "commands/editors/align_pair.h"
#include "commands/surfaces/extrude.h"
#include "commands/surfaces/rebuild_surface.h"
#include "commands/surfaces/set_face.h"
#include "commands/trim/curve_trim.h"
#include "edited_inputs.h"
#include "scene/shapes/surface_curves.h"

namespace commands_test {

namespace {

// Setters paired with their getters, so that OtherTolerances can save, scale and restore the
// values in one loop. Saved values are matched by index; the limit on surface spans is a count and
// is handled apart.
constexpr struct {
    double (*get)();
    void (*set)(double);
} kTolerances[] = {
    {get_crv_fit_tolerance, set_crv_fit_tolerance},
    {get_trim_crv_fit_tolerance, set_trim_crv_fit_tolerance},
    {get_continuity_angle_tolerance, set_continuity_angle_tolerance},
    {get_curvature_tolerance, set_curvature_tolerance},
    {get_max_continuity_gap, set_max_continuity_gap},
    {get_crv_intersect_tolerance, set_crv_intersect_tolerance},
    {get_cos_gap, set_cos_gap},
    {get_topological_G0, set_tol_topological_G0},
};

/// The user's tolerances as somebody else would have them, for a while.
class OtherTolerances {
 public:
    // Each value is read before it is replaced: with times = 30 a tolerance of 0.01 is saved as
    // 0.01 and set to 0.3. The span limit is set to 3 whatever the factor.
    explicit OtherTolerances(double times) {
        for (const auto& its : kTolerances) m_former.push_back(its.get()), its.set(times * its.get());
        set_max_surf_spans(3);
    }
    ~OtherTolerances() {
        for (size_t i = 0; i < m_former.size(); ++i) kTolerances[i].set(m_former[i]);
        set_max_surf_spans(m_formerSpans);
    }

 private:
    std::vector<double> m_former;
    const int m_formerSpans = get_max_surf_spans();
};

/// All numbers of the shapes in the scene.
std::vector<std::vector<double>> shapesOfScene() {
    std::vector<std::vector<double>> all;
    const auto add = [&](const auto* shape) {
        if (shape) all.push_back(shape->cvs);
    };
    const auto addNode = [&](Dag_node* node) {
        // The order here matters as much as the numbers, since testLaterTolerances() compares the
        // lists by position. A node without a surface or a curve adds nothing for it.
        add(DAG_get_zq_surface(node)), add(DAG_get_zq_spline(node));
        for (auto* drawn = DAG_get_curves_on_surface(node); drawn; drawn = drawn->next) add(drawn->spline);
    };
    DAG_for_each_below(VO_getWorld(), addNode);
    DAG_for_each_behind(VO_getWorld(), addNode);
    return all;
}

/// What is there when an input has moved after the command was made.
std::vector<std::vector<double>> madeAndMoved(const EditedInputs& kind, CommandSurfaces surfaces,
                                              const std::function<void()>& meanwhile) {
    std::vector<Dag_node*> nodes;
    for (int i = 0; i < kind.count; ++i) nodes.push_back(kind.draw(i));
    MO_Command* command = MO_cmd_add(kind.number, kind.make(nodes));
    command->surfaces = surfaces;
    EXPECT_TRUE(MO_cmd_install(command));
    const int status = MO_cmd_execute(command);
    // Cubics that lose curvature are shown, too.
    EXPECT_TRUE(isShownWith(kind, status) || surfaces != CommandSurfaces::AsBuilt) << status;
    // Runs between the first execution and the one below, so the command is built under the old
    // tolerances and only its update meets the new ones.
    meanwhile();
    // Moving the last input by 0.25 along x makes the command run again through the update
    // messages. Where firstMoved isn't below count nothing is moved, and the command is executed a
    // second time by hand.
    if (kind.firstMoved < kind.count) {
        DagTransform transform = DAG_transform_get(nodes.back());
        transform.translation[0] += 0.25;
        DAG_transform_set(nodes.back(), transform);
        MSG_send_dag_modified(nodes.back()), MSG_send_update();
    } else {
        MO_cmd_execute(command);
    }
    return shapesOfScene();
}

}  // namespace

/// Starts the scene anew.
static void testLaterTolerances(const EditedInputs& kind, const std::function<void()>& clear,
                                CommandSurfaces surfaces = CommandSurfaces::AsBuilt) {
    // The yardstick: the same build and update with nothing changed in between. It goes into the
    // scene as it stands, so the caller has to provide a new one; clear() is called only before
    // the later builds.
    const auto wanted = madeAndMoved(kind, surfaces, [] {});
    for (const double times : {30., 0.1}) {
        clear();
        // Lives outside the call, so that the new tolerances last until the comparison is over. It
        // is destroyed at the end of each round, also when an assertion returns early, and so the
        // next build starts from the user's values again.
        std::unique_ptr<OtherTolerances> others;
        const auto found =
            madeAndMoved(kind, surfaces, [&] { others = std::make_unique<OtherTolerances>(times); });
        ASSERT_EQ(found.size(), wanted.size()) << times;
        for (size_t i = 0; i < found.size(); ++i) {
            ASSERT_EQ(found[i].size(), wanted[i].size()) << times;
            for (size_t k = 0; k < found[i].size(); ++k)
                ASSERT_NEAR(found[i][k], wanted[i][k], 1e-9) << times;
        }
    }
}

TEST_P(EditedInputsOf, GoByTheTolerancesOfTheirDay) {
    testLaterTolerances(GetParam(), [this] { TearDown(), SetUp(); });
}

// ---- Where these matter

namespace {

Dag_node* polyline(const std::vector<std::array<double, 3>>& points) {
    zq_spline* line = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, int(points.size()) - 1, 0, ZQ_FORM_OPEN, 1);
    for (int i = 0; const auto& point : points) std::ranges::copy(point, line->cv(i++));
    return put(DAG_new_spline_node(line, "line"));
}
constexpr double kNearly = 0.004;  // near enough on the day

Dag_node* linesThatNearlyCross(int number) {
    // The second line passes over the first at x = 4, 0.004 higher, so whether they meet is up to
    // the tolerance.
    return number == 0 ? polyline({{0, 0, 0}, {10, 0, 0}}) : polyline({{4, -5, kNearly}, {4, 5, kNearly}});
}
Dag_node* nearlyClosed(int number) {
    // The outline ends at (0, 0.004, 0), not quite at its start in the origin; the straight line
    // for number 0 is 9 long.
    return number == 0 ? polyline({{0, 0, 0}, {0, 0, 9}})
                       : polyline({{0, 0, 0}, {5, 0, 0}, {5, 5, 0}, {0, 5, 0}, {0, kNearly, 0}});
}
/// A small one over a large, bent one.
Dag_node* sheets(int number) {
    // Number 0 spans 0 to 20 in x and y at a height of 20; number 1 spans -50 to 70, since 20 -
    // from is 70 there, at height 0.
    const double from = number ? -50 : 0, z = number ? 0 : 20;
    const double corners[][3] = {{from, from, z}, {20 - from, from, z}, {from, 20 - from, z}};
    zq_surface* sheet = zq_srf_pln(corners[0], corners[1], corners[2]);
    zq_srf_up_mu_mv(sheet, 4, 4);
    for (int j = 0; number && j < 5; ++j) sheet->cv(1, j)[0] += 12 * j, sheet->cv(3, j)[2] -= 40;
    return put(DAG_new_surface_node(sheet, "sheet"));
}
/// A cubic that keeps the slopes of its edges is a hundredth off.
Dag_node* nearlyCubic(int) {
    const double corners[][3] = {{0, 0, 0}, {20, 0, 0}, {0, 20, 0}};
    zq_surface* sheet = zq_srf_pln(corners[0], corners[1], corners[2]);
    zq_srf_up_mu_mv(sheet, 4, 4);
    // Along u the height becomes 0.16u(1-u)^3, and the cubic with the same end slopes is
    // 0.16u(1-u)^2. They differ by 0.16u^2(1-u)^2, which is at most 0.01, at u = 0.5.
    for (int j = 0; j < 5; ++j) sheet->cv(1, j)[2] += 0.04;
    return put(DAG_new_surface_node(sheet, "sheet"));
}

// A fixture of its own gives these tests their own list of kinds; TEST_P on EditedInputsOf itself
// would run with that fixture's kinds.
class LaterTolerances : public EditedInputsOf {};

const EditedInputs kSensitive[] = {
    kind<CurveTrim>("CurveTrim", linesThatNearlyCross, 2, 2,
                    [](CurveTrim& made, auto nodes) {
                        made.curves = {nodes[0]}, made.cutters = {nodes[1]}, made.dividesCurves = true;
                    }),
    kind<SetFace>("SetFace", nearlyClosed, 2, 2,
                  [](SetFace& made, auto nodes) { made.curves = {on(nodes[1])}; }),
    kind<Extrude>("Extrude", nearlyClosed, 2, 2,
                  [](Extrude& made, auto nodes) {
                      made.path = on(nodes[0]), made.shape = on(nodes[1]);
                      made.form = ExtrudeForm::Flat, made.caps = 2;
                  }),
    kind<RebuildSurface>("RebuildSurface", nearlyCubic, 1, 1,
                         [](RebuildSurface& made, auto nodes) {
                             made.surface = nodes[0], made.degreeU = made.degreeV = 3;
                             made.spansU = made.spansV = 1;
                         }),
    kind<AlignPair>("AlignPair", sheetBelowWaves, 2, 2,
                    [](AlignPair& made, auto nodes) {
                        made.first = on(nodes[0]), made.second = on(nodes[1]);
                        made.tangent = made.curvature = ALIGN_NONE;
                    }),
    kind<Align>("Align", sheets, 2, 2,
                [](Align& made, auto nodes) {
                    made.setSlave(DagNodeInstance(nodes[0]), 0), made.setMasters(0, {on(nodes[1])});
                    made.setDirection(0, AlignSide::Way::Projected, {}), made.structure.isFixed = false;
                }),
};

INSTANTIATE_TEST_SUITE_P(Kinds, LaterTolerances, testing::ValuesIn(kSensitive), EditedInputsOf::nameOf);

}  // namespace

TEST_P(LaterTolerances, ChangeNothing) {
    testLaterTolerances(GetParam(), [this] { TearDown(), SetUp(); });
}

// ---- Surfaces that are to be plain cubic

namespace {

class LaterPlainSurfaces : public EditedInputsOf {};

std::vector<EditedInputs> kindsWithPlainSurfaces() {
    constexpr std::string_view kNames[] = {"Revolve", "Square", "FreeformBlend", "BlendSurface of edges",
                                           "Rail between two"};
    // Filtered by exact name from both tables, so a kind renamed there has to be renamed in kNames
    // as well, or it is no longer tested here.
    std::vector<EditedInputs> kinds;
    for (const auto& table : {kEditedCurves, kEditedFaces})
        for (const EditedInputs& kind : table)
            if (std::ranges::find(kNames, kind.name) != std::end(kNames)) kinds.push_back(kind);
    return kinds;
}

INSTANTIATE_TEST_SUITE_P(Kinds, LaterPlainSurfaces, testing::ValuesIn(kindsWithPlainSurfaces()),
                         EditedInputsOf::nameOf);

}  // namespace

TEST_P(LaterPlainSurfaces, ChangeNothing) {
    for (const CommandSurfaces surfaces : {CommandSurfaces::CubicFit, CommandSurfaces::CubicTransfer}) {
        testLaterTolerances(
            GetParam(), [this] { TearDown(), SetUp(); }, surfaces);
        // testLaterTolerances() leaves its last scene behind and doesn't clear before its first
        // build, so the next way of making surfaces needs a new scene here.
        TearDown(), SetUp();
    }
}

}  // namespace commands_test
