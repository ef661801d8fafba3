// Curves and surfaces on other knots.
#include <cstdarg>

#include "application/change.h"
#include "application/tolerances.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/rebuild_curve.h"
#include "commands/surfaces/rebuild_surface.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/knots.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/trim_edits.h"
#include "shapes/curves/samples.h"
#include "shapes/regions/project.h"
#include "system/user_messages.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

// Rebuilds curves and surfaces in different ways and checks how far each result strays from its
// source, how many spans it has, and whether places, trims and user messages come out right. A
// test fills a command object, hands it to install(), and from then on alters settings mostly
// through change(). MSG_send_update() has to follow before the result is read, since that is when
// the command runs again. Messages to the user are gathered by hear() while it is set as the
// message function.
std::string said;
void hear(const char* format, ...) {
    va_list list;
    va_start(list, format);
    char line[500];
    // The variable part holds a single pointer to the real argument list, which is why it is
    // unpacked twice. Text beyond 499 characters is cut off.
    vsnprintf(line, sizeof line, format, *va_arg(list, va_list*));
    va_end(list);
    said += std::string(line) + '\n';
}

class RebuildCommands : public WithCommands {
 protected:
    void TearDown() override {
        // Also takes the hook away when a test ends early, and before the base class clears up, so
        // nothing said there is gathered.
        api_set_message_function(nullptr);
        WithCommands::TearDown();
    }
    /// A cubic wave with a double knot in the middle.
    static Dag_node* wave() {
        zq_spline* wave = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 8, 0, ZQ_FORM_OPEN, 1);
        for (int i = 0; i < wave->cvCount(); ++i)
            wave->cv(i)[0] = i, wave->cv(i)[1] = std::sin(i), wave->cv(i)[2] = 0.2 * i * i;
        // Gives the knot at 4 a multiplicity of 2. That adds a control vertex but no span of any
        // length, so the wave still counts 8.
        zq_bs_add_kn(4, 2, wave);
        return add(wave);
    }
    /// Round, from radius 2 to 3.
    static Dag_node* pipe() {
        const double from[] = {0, 0, 0}, to[] = {0, 0, 5};
        Dag_node* node = DAG_new_surface_node(zq_srf_cne(from, to, 2, 3), "pipe");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    static double apart(const Dag_node* a, const Dag_node* b) {
        return MC_apart_at_most(DAG_get_zq_spline(a), DAG_get_zq_spline(b));
    }
    static int spans(const Dag_node* node) { return zq_n_sp_in_bs(DAG_get_zq_spline(node)); }
};

TEST_F(RebuildCommands, CurvesInSpace) {
    Dag_node* const curve = wave();
    // This is 8: the double knot does not count as a span of its own.
    const int before = spans(curve);
    auto made = std::make_unique<RebuildCurve>();
    made->curve = on(curve);
    // The command takes over the object. The reference stays useful for reading results and
    // changing settings.
    RebuildCurve& rebuild = install(std::move(made));
    EXPECT_EQ(DAG_get_zq_spline(rebuild.result)->cvCount(), DAG_get_zq_spline(curve)->cvCount());
    EXPECT_EQ(rebuild.result->name, "rebuildCurve");

    // Makes both changes before a single update, requires the run to succeed and returns the
    // number of spans in the result.
    const auto now = [&](CurveRebuildWay way, double count) {
        change(&rebuild, &RebuildCurve::way, way);
        change(&rebuild, &RebuildCurve::spans, count);
        MSG_send_update();
        EXPECT_EQ(rebuild.command()->status, 0);
        return spans(rebuild.result);
    };
    using enum CurveRebuildWay;
    // A negative number is a factor on the curve's own spans, so -0.5 makes 4 of 8. A positive one
    // is the number itself, as with 20 below.
    EXPECT_EQ(now(Uniform, -0.5), before / 2);
    EXPECT_EQ(now(Uniform, 20), 20);
    EXPECT_LT(apart(curve, rebuild.result), 0.05);
    EXPECT_EQ(now(SingleKnots, 0), before);
    // The stored number agrees with the counted one only if no empty span is left where the double
    // knot was.
    EXPECT_EQ(DAG_get_zq_spline(rebuild.result)->spans, before);
    now(Reduce, 0);
    EXPECT_LE(apart(curve, rebuild.result), rebuild.tolerance);
    now(Curvature, 1000);
    EXPECT_LE(apart(curve, rebuild.result), 1.01 * rebuild.tolerance);
    now(Copy, 0);
    // The first control vertex starts at z = 0, so a copy that follows the lift has it at 3.
    lift(curve, 3);
    const double* end = DAG_get_zq_spline(rebuild.result)->cv(0);
    EXPECT_EQ(end[2], 3);

    change(&rebuild, &RebuildCurve::way, Match);
    MSG_send_update();
    EXPECT_NE(rebuild.command()->status, 0) << "there is no pattern";
    // The circle has degree 2 and the wave degree 3, so the degree of the result shows that the
    // pattern was used.
    change(&rebuild, &RebuildCurve::pattern, std::optional<Input<MoContact>>(on(circle(1, 0))));
    MSG_send_update();
    EXPECT_EQ(rebuild.command()->status, 0);
    EXPECT_EQ(DAG_get_zq_spline(rebuild.result)->degree, 2);
}

TEST_F(RebuildCommands, CurvesOnSurfacesStayThereOrLeave) {
    Dag_node* const tube = pipe();
    zq_spline* drawn = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 6, 0, ZQ_FORM_OPEN, 1);
    const zq_surface& surface = *DAG_get_zq_surface(tube);
    // Six spans of degree 3 have 9 control vertices. They go from 0.2 to 0.6 of the range in u and
    // stay within 0.1 of the middle in v, well inside the surface.
    for (int i = 0; i < 9; ++i) {
        drawn->cv(i)[0] = std::lerp(surface.u.start(), surface.u.end(), 0.2 + 0.05 * i);
        drawn->cv(i)[1] = std::lerp(surface.v.start(), surface.v.end(), 0.5 + 0.1 * std::sin(i));
    }
    MO_Curve_on_Surface* const curve = DAG_create_curve_on_surface(tube, drawn);
    const MoContact contact(DagNodeInstance(tube), curve);
    auto made = std::make_unique<RebuildCurve>();
    made->curve = contact;
    made->way = CurveRebuildWay::Curvature;
    made->spans = 1000;
    made->tolerance = 0.01;
    RebuildCurve& rebuild = install(std::move(made));
    ASSERT_EQ(rebuild.onSurface.size(), 1u);
    const MoContact rebuilt(DagNodeInstance(tube), rebuild.onSurface[0]);
    // Both curves are compared as they lie in space, since distances in parameters would say
    // nothing about the tolerance. The factor leaves a little room for measuring.
    EXPECT_LE(MC_apart_at_most(contact.xyzCurve(true), rebuilt.xyzCurve(true)), 1.1 * rebuild.tolerance)
        << "the tolerance counts in space";
    // The results exclude each other: a node in space or curves on the surface. Switching must
    // remove the one kind as it makes the other.
    change(&rebuild, &RebuildCurve::isInSpace, true);
    MSG_send_update();
    EXPECT_TRUE(rebuild.onSurface.empty());
    ASSERT_TRUE(rebuild.result);
    EXPECT_LE(MC_apart_at_most(contact.xyzCurve(true), DAG_get_zq_spline(rebuild.result)),
              1.1 * rebuild.tolerance);
    change(&rebuild, &RebuildCurve::isInSpace, false);
    MSG_send_update();
    EXPECT_FALSE(rebuild.result);
    EXPECT_EQ(rebuild.onSurface.size(), 1u);
}

TEST_F(RebuildCommands, UsersAreToldWhatCameOut) {
    Dag_node* const curve = wave();
    auto made = std::make_unique<RebuildCurve>();
    made->curve = on(curve);
    made->spans = 4;
    RebuildCurve& rebuild = install(std::move(made));
    // Listens only during the change and its update, and forgets what was said before, so each
    // text belongs to one run.
    const auto now = [&](auto field, auto value) {
        said.clear();
        api_set_message_function(hear);
        change(&rebuild, field, value);
        MSG_send_update();
        api_set_message_function(nullptr);
        return said;
    };
    EXPECT_EQ(now(&RebuildCurve::way, CurveRebuildWay::Copy),
              "Rebuild on curve curve (no rebuild):\n  Resulting curve spans unchanged (8).\n");
    // Only the beginning is compared, as the rest depends on what the reduction achieves.
    EXPECT_TRUE(now(&RebuildCurve::way, CurveRebuildWay::Reduce)
                    .starts_with("Rebuild on curve curve (reduce spans), requested tolerance (0.0010):\n"));
    EXPECT_EQ(now(&RebuildCurve::way, CurveRebuildWay::Curvature),
              "Rebuild failed on curve curve (curvature).  Previous result was kept.\n");

    Dag_node* const tube = pipe();
    const double middle =
        std::midpoint(DAG_get_zq_surface(tube)->u.start(), DAG_get_zq_surface(tube)->u.end());
    // Set directly, without change(): the new input on the next line makes the command run, and it
    // then reads both.
    rebuild.way = CurveRebuildWay::Uniform;
    now(&RebuildCurve::curve, Input(MoContact(DagNodeInstance(tube), MO_CmdContact::AtU, middle)));
    // Degree 2 is refused for an isoparametric line, though the circle in CurvesInSpace shows that
    // curves in space may have it.
    EXPECT_EQ(now(&RebuildCurve::degree, 2),
              "Curve on surface has to be degree 1 or 3\n"
              "Rebuild failed on U isoparam on pipe (uniform).  Previous result was kept.\n");
}

TEST_F(RebuildCommands, SurfacesStandBesideWhatTheyCameFrom) {
    Dag_node *const group = DAG_new_node("car"), *const sheet = pipe();
    DAG_insert_below(VO_getWorld(), group);
    // pipe() has put the sheet below the world. This moves it into the group.
    DAG_insert_below(group, sheet);
    DagTransform place = DAG_transform_get(sheet);
    // Moves, turns and scales, so that a result which left out any one of these would be noticed.
    place.translation[0] = 7, place.rotation[1] = 30, place.scale[2] = 2;
    DAG_transform_set(sheet, place);
    lift(group, 3);
    auto made = std::make_unique<RebuildSurface>();
    made->surface = sheet;
    made->way = SurfaceRebuildWay::Reduce;
    const RebuildSurface& rebuild = install(std::move(made));
    EXPECT_EQ(rebuild.result->parent, group);
    EXPECT_EQ(DAG_transform_get(rebuild.result), place);
    lift(group, 5);
    // The copies include the places of the node and of its group, so this compares where the two
    // really are after the group was lifted.
    const auto was = MO_copy_world_surface(sheet), is = MO_copy_world_surface(rebuild.result);
    EXPECT_LE(MS_apart_at_most(*was, *is).distance, rebuild.tolerance);
}

TEST_F(RebuildCommands, SurfacesHoldTheirTolerances) {
    Dag_node* const tube = pipe();
    auto made = std::make_unique<RebuildSurface>();
    made->surface = tube;
    made->way = SurfaceRebuildWay::NonRational;
    RebuildSurface& rebuild = install(std::move(made));
    // Checks the status first: after a failed run the previous result is kept and might well pass
    // for a good one.
    const auto gap = [&] {
        EXPECT_EQ(rebuild.command()->status, 0);
        return MS_apart_at_most(*DAG_get_zq_surface(rebuild.result), *DAG_get_zq_surface(tube)).distance;
    };
    const auto now = [&](SurfaceRebuildWay way) {
        change(&rebuild, &RebuildSurface::way, way);
        MSG_send_update();
    };
    EXPECT_LE(gap(), rebuild.tolerance);
    using enum SurfaceRebuildWay;
    for (const SurfaceRebuildWay way : {CubicFit, CubicHermite, Reduce}) {
        now(way);
        EXPECT_LE(gap(), rebuild.tolerance) << int(way);
    }
    change(&rebuild, &RebuildSurface::spansU, 7.);
    change(&rebuild, &RebuildSurface::spansV, -3.);
    now(Uniform);
    EXPECT_EQ(DAG_get_zq_surface(rebuild.result)->u.spans, 7);
    // The -3 is a factor here too: three times as many spans as the tube has in v.
    EXPECT_EQ(DAG_get_zq_surface(rebuild.result)->v.spans, 3 * DAG_get_zq_surface(tube)->v.spans);
    change(&rebuild, &RebuildSurface::patternU, std::optional<Input<Dag_node*>>(wave()));
    now(Match);
    EXPECT_EQ(DAG_get_zq_surface(rebuild.result)->u.knots, DAG_get_zq_spline(*rebuild.patternU)->knots);
    // A wider limit than the tolerance, because with Match the knots come from the pattern and are
    // not chosen to hold it.
    EXPECT_LE(gap(), 0.03);
}

TEST_F(RebuildCommands, SurfacesKeepTheirTrimsAndCurves) {
    const double corners[][3] = {{-5, -5, 0}, {5, -5, 0}, {-5, 5, 0}};
    Dag_node* const sheet = DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2]), "sheet");
    DAG_insert_below(VO_getWorld(), sheet);
    auto thrown = std::make_unique<Project>();
    // A circle of radius 1 above the sheet, which measures 10 by 10. Its projection encloses an
    // area of pi.
    Dag_node* const ring = circle(1, 20);
    thrown->curves = {on(ring)};
    thrown->surface = sheet;
    thrown->tolerance = 1e-4;
    install(std::move(thrown));
    double d[4];
    zq_domain(DAG_get_zq_surface(sheet), d);
    // The domain comes as the lowest u and v, then the highest. The middle lies inside the
    // projected circle, so picking it cuts the hole.
    const std::pair middle((d[0] + d[2]) / 2, (d[1] + d[3]) / 2);
    const double line[][2] = {{d[0], d[1]}, {d[0], d[3]}};
    // This curve runs along the border at the lowest u and so encloses nothing.
    DAG_create_curve_on_surface(sheet, zq_bs_line_2pt(line[0], line[1], 2));

    auto made = std::make_unique<RebuildSurface>();
    made->surface = sheet;
    made->way = SurfaceRebuildWay::Match;
    made->patternU.emplace(wave());
    const RebuildSurface& rebuild = install(std::move(made));
    EXPECT_EQ(rebuild.result->name, "rebuildsheet");
    // Curves alone do not trim: there is no region until the sheet is cut.
    EXPECT_FALSE(DAG_get_first_trim_region(rebuild.result));
    const auto area = [&] { return zq_mp_area_fac(DAG_get_first_trim_region(rebuild.result), 1e-6); };

    edit([&] { ASSERT_TRUE(mo_trim_node_with_picks(sheet, TrimSide::Discard, {&middle, 1})); });
    MSG_send_update();
    ASSERT_TRUE(DAG_get_first_trim_region(rebuild.result)) << "it follows";
    // What remains is the whole sheet without the circle, 100 - pi, about 96.86.
    EXPECT_NEAR(area(), 100 - M_PI, 1e-2);
    DagTransform wide;
    // Stretched to twice its width, the circle becomes an ellipse with half axes 2 and 1 and an
    // area of 2 pi. The change has to pass through the projection and the sheet's trim to reach
    // the rebuilt surface, leaving about 93.72.
    wide.scale[0] = 2;
    DAG_transform_set(ring, wide);
    MSG_send_dag_modified(ring);
    MSG_send_update();
    EXPECT_NEAR(area(), 100 - 2 * M_PI, 1e-2);
    edit([&] {
        DAG_replace_trims(sheet, nullptr);
        // Replacing the trims is followed by the message that tells the commands reading this
        // surface.
        MSG_send_dag_untrim_surface(sheet, 0);
    });
    MSG_send_update();
    EXPECT_FALSE(DAG_get_first_trim_region(rebuild.result));
}

}  // namespace
