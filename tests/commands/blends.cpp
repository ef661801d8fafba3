// Curves that close gaps and round corners, while what they join is edited.
#include <cmath>

#include "application/change.h"
#include "commands/commands.h"
#include "commands/construction/curve_blend.h"
#include "commands/construction/curve_fillet.h"
#include "commands/fillets/fillet.h"
#include "commands/fillets/surface_blend.h"
#include "events/events.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/described/attribute_edits.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"
#include "universe/universe.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

class Blends : public WithCommands {
 protected:
    static Dag_node* line(const Vector& from, const Vector& to) {
        Dag_node* node = DAG_new_spline_node(zq_bs_line_2pt(from.data(), to.data()), "line");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    static void move(Dag_node* node, const Vector& to) {
        DagTransform transform = DAG_transform_get(node);
        for (int c = 0; c < 3; ++c) transform.translation[c] = to[c];
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    static Vector end(Dag_node* node, bool atEnd) {
        const zq_spline& s = *DAG_get_zq_spline(node);
        double P[4];
        zq_eval_bs_0(atEnd ? s.end() : s.start(), &s, P);
        const DagTransform transform = DAG_transform_get(node);
        return {P[0] + transform.translation[0], P[1] + transform.translation[1],
                P[2] + transform.translation[2]};
    }
    /// Whichever way its lines run, and whoever draws them anew.
    static void expectStays(Dag_node* const& fillet, std::initializer_list<Dag_node*> lines,
                            const std::vector<ZqOwned<zq_spline>>& asDrawn) {
        const Vector from = end(fillet, false), to = end(fillet, true);
        const auto look = [&] {
            MSG_send_update();
            expectAt(end(fillet, false), from), expectAt(end(fillet, true), to);
        };
        for (int i = 0; Dag_node* const node : lines) {
            for (int turns = 0; turns < 3; ++turns) MO_reverse_curve(DAG_get_spline_surface(node)), look();
            DAG_replace_zq_spline(node, zq_copy(asDrawn[i++].get())), look();
        }
    }
    static void expectAt(const Vector& place, const Vector& asked) {
        EXPECT_NEAR((place - asked).length(), 0, 1e-6) << place[0] << " " << place[1] << " " << place[2];
    }
};

}  // namespace

TEST_F(Blends, FourFilletsRoundARectangle) {
    const Vector corners[] = {{0, 0, 0}, {20, 0, 0}, {20, 10, 0}, {0, 10, 0}};
    Dag_node* lines[4];
    for (int i = 0; i < 4; ++i) lines[i] = line(corners[i], corners[(i + 1) % 4]);
    CurveFillet* fillets[4];
    for (int i = 0; i < 4; ++i) {
        auto made = std::make_unique<CurveFillet>();
        made->first = MoContact(DagNodeInstance(lines[i])),
        made->second = MoContact(DagNodeInstance(lines[(i + 1) % 4]));
        made->radii = {2, 2}, made->trim = CurveFillet::Trim::InPlace;
        fillets[i] = &install(std::move(made));
    }
    MSG_send_update();
    const auto expectRounded = [&](double width, double radius) {
        expectAt(end(lines[0], false), {radius, 0, 0});
        expectAt(end(lines[0], true), {width - radius, 0, 0});
        expectAt(end(lines[1], false), {width, radius, 0});
        expectAt(end(lines[1], true), {width, 10 - radius, 0});
        expectAt(end(fillets[0]->fillet, false), {width - radius, 0, 0});
        expectAt(end(fillets[0]->fillet, true), {width, radius, 0});
    };
    expectRounded(20, 2);
    move(lines[1], {-5, 0, 0});
    expectRounded(15, 2);
    move(lines[1], {0, 0, 0});
    expectRounded(20, 2);
    for (const double radius : {3., 5., 3.}) {  // with 5 nothing is left of two sides
        for (CurveFillet* fillet : fillets) change(fillet, &CurveFillet::radii, {radius, radius});
        MSG_send_update();
        expectAt(end(fillets[0]->fillet, true), {20, radius, 0});
        expectAt(end(fillets[1]->fillet, false), {20, 10 - radius, 0});
        for (CurveFillet* fillet : fillets) EXPECT_EQ(fillet->command()->status, 0);
    }
    expectRounded(20, 3);
    for (CurveFillet* fillet : fillets) MO_cmd_undo(fillet->command());
    for (int i = 0; i < 4; ++i)
        for (const bool atEnd : {false, true}) expectAt(end(lines[i], atEnd), corners[(i + atEnd) % 4]);
}

/// What one of them gives back of a side that two have cut has rounded parameters.
TEST_F(Blends, FilletsRoundARectangleGrowOneByOne) {
    const Vector corners[] = {{-40, -25, 0}, {40, -25, 0}, {40, 25, 0}, {-40, 25, 0}};
    Dag_node* lines[4];
    for (int i = 0; i < 4; ++i) lines[i] = line(corners[i], corners[(i + 1) % 4]);
    Fillet* fillets[4];
    for (int i = 0; i < 4; ++i) {
        auto made = std::make_unique<Fillet>();
        made->first = on(lines[i]), made->second = on(lines[(i + 1) % 4]);
        made->radius = 6, made->trims = true;
        made->places = {0.85, 0.15};
        fillets[i] = &install(std::move(made));
    }
    for (const double radius : {3., 10., 3., 5., 20., 4.}) {
        for (Fillet* fillet : fillets) change(fillet, &Fillet::radius, radius), MSG_send_update();
        for (int i = 0; i < 4; ++i) {
            EXPECT_EQ(fillets[i]->command()->status, 0) << radius << ", corner " << i;
            const Vector along = corners[(i + 1) % 4] - corners[i];
            expectAt(end(lines[i], false), corners[i] + along * (radius / along.length()));
            expectAt(end(lines[i], true), corners[(i + 1) % 4] - along * (radius / along.length()));
        }
    }
}

TEST_F(Blends, FilletsCanLeaveTheirCurves) {
    Dag_node *a = line({0, 0, 0}, {10, 0, 0}), *b = line({0, 0, 0}, {0, 8, 0});
    auto made = std::make_unique<CurveFillet>();
    made->first = MoContact(DagNodeInstance(a)), made->second = MoContact(DagNodeInstance(b));
    made->radii = {1, 1}, made->trim = CurveFillet::Trim::Copies;
    CurveFillet& fillet = install(std::move(made));
    ASSERT_EQ(fillet.copies.size(), 2);
    expectAt(end(fillet.copies[0], false), {1, 0, 0});
    expectAt(end(a, false), {0, 0, 0});
    change(&fillet, &CurveFillet::trim, CurveFillet::Trim::InPlace);
    MSG_send_update();
    EXPECT_TRUE(fillet.copies.empty());
    expectAt(end(a, false), {1, 0, 0});
    Dag_node* other = line({0, 0, 0}, {10, -2, 0});
    change(&fillet, &CurveFillet::first, Input(MoContact(DagNodeInstance(other))));
    MSG_send_update();
    expectAt(end(a, false), {0, 0, 0});  // it has left that one
    EXPECT_GT(end(other, false).x(), 0.5);
    change(&fillet, &CurveFillet::first, Input(MoContact(DagNodeInstance(a))));
    MSG_send_update();
    expectAt(end(other, false), {0, 0, 0});
    change(&fillet, &CurveFillet::trim, CurveFillet::Trim::None);
    MSG_send_update();
    expectAt(end(a, false), {0, 0, 0});

    // Parallel lines have no corner, and the last fillet stays.
    const auto shape = DAG_get_zq_spline(fillet.fillet)->cvs;
    change(&fillet, &CurveFillet::radii, {100., 100.});
    MSG_send_update();
    EXPECT_EQ(fillet.command()->status, CurveFillet::NoFillet);
    EXPECT_EQ(DAG_get_zq_spline(fillet.fillet)->cvs, shape);
}

TEST_F(Blends, FilletsStayInOneOfTheCornersOfACross) {
    const Vector ways[] = {{1, 0, 0}, {0.5, std::sqrt(0.75), 0}};
    for (const double y : {0., 10., 20.}) {  // crossed in their middles, no corner is better than the others
        std::vector<ZqOwned<zq_spline>> asDrawn;
        Dag_node* lines[2];
        for (const int i : {0, 1}) {
            lines[i] = line(Vector(0, y, 0) - ways[i] * 10, Vector(0, y, 0) + ways[i] * 10);
            asDrawn.emplace_back(zq_copy(DAG_get_zq_spline(lines[i])));
        }
        auto made = std::make_unique<CurveFillet>();
        made->first = on(lines[0]), made->second = on(lines[1]);
        made->radii = {0.5, 0.5}, made->trim = CurveFillet::Trim::InPlace;
        expectStays(install(std::move(made)).fillet.value, {lines[0], lines[1]}, asDrawn);
    }
    std::vector<ZqOwned<zq_spline>> asDrawn;
    Dag_node* lines[2];
    for (const int i : {0, 1}) {
        lines[i] = line(ways[i] * -10, ways[i] * 50);
        asDrawn.emplace_back(zq_copy(DAG_get_zq_spline(lines[i])));
    }
    auto made = std::make_unique<Fillet>();
    made->first = on(lines[0]), made->second = on(lines[1]);
    made->radius = 8.66, made->places = {0.42, 0.42}, made->trims = true;
    expectStays(install(std::move(made)).curve.value, {lines[0], lines[1]}, asDrawn);
}

/// A curve that is shortened can't be gone: it is as short as can be.
TEST_F(Blends, FilletsMayTakeWholeCurves) {
    using Trim = CurveFillet::Trim;
    constexpr double kShortest = 0.011;
    const auto lengthOf = [](const Dag_node* curve) { return zq_len_bs(DAG_get_zq_spline(curve), 1e-7); };
    for (const double length : {10., 20.})
        for (const Trim trim : {Trim::None, Trim::Copies, Trim::InPlace}) {
            Dag_node *const first = line({0, 0, 0}, {10, 0, 0}), *const second =
                                                                     line({10, 0, 0}, {10, length, 0});
            auto made = std::make_unique<CurveFillet>();
            made->first = on(first), made->second = on(second), made->radii = {10, 10}, made->trim = trim;
            CurveFillet& fillet = install(std::move(made));
            EXPECT_NEAR(lengthOf(fillet.fillet), 5 * M_PI, 1e-4);
            EXPECT_EQ(fillet.copies.size(), trim == Trim::Copies && length > 10);
            for (Dag_node* copy : fillet.copies) EXPECT_NEAR(lengthOf(copy), 10, 1e-6);
            const bool isCut = trim == Trim::InPlace;
            EXPECT_NEAR(lengthOf(first), isCut ? 0 : 10, kShortest);
            EXPECT_NEAR(lengthOf(second), isCut ? length - 10 : length, kShortest);
            change(&fillet, &CurveFillet::trim, Trim::None);
            MSG_send_update();
            EXPECT_NEAR(lengthOf(first) + lengthOf(second), 10 + length, 1e-6);
        }

    // The edge of a surface isn't cut, whatever becomes of the other curve.
    auto made = std::make_unique<CurveFillet>();
    made->first = MoContact(DagNodeInstance(sheet({0, 0, 0}, {10, 0, 0}, {0, 10, 0})), MO_CmdContact::AtV, 0);
    made->second = on(line({10, 0, 0}, {10, 20, 0}));
    made->radii = {10, 10}, made->trim = CurveFillet::Trim::InPlace;
    const Dag_node* const other = made->second->node();
    install(std::move(made));
    EXPECT_NEAR(zq_len_bs(DAG_get_zq_spline(other), 1e-7), 10, 1e-6);
}

TEST_F(Blends, TellWhenTheirProfileIsOutOfReach) {
    Dag_node* const side = line({50, 0, 0}, {50, 100, 0});
    auto made = std::make_unique<ProfileBlend>();
    made->first = {on(line({0, 0, 0}, {0, 100, 0}))}, made->second = {on(side)};
    const double arc[][3] = {{0, 40, 0}, {25, 40, 10}, {50, 40, 0}};
    made->profiles = {on(add(zq_bs_carc_3pt(arc[0], arc[1], arc[2])))};
    const ProfileBlend& blend = install(std::move(made));
    for (const double up : {0.05, 2., 0.}) {
        lift(side, up);
        EXPECT_EQ(blend.command()->status, up > 0 ? ProfileBlend::MissesProfile : 0) << up;
    }
}

TEST_F(Blends, CurvesRunOnIntoBothEnds) {
    const double P[] = {0, 0, 0}, Q[] = {10, 0, 0}, R[] = {0, 10, 0};
    Dag_node* plate = DAG_new_surface_node(zq_srf_pln(P, Q, R), "plate");
    DAG_insert_below(VO_getWorld(), plate);
    Dag_node* rail = line({5, 20, 6}, {9, 30, 6});
    auto made = std::make_unique<CurveBlend>();
    made->first = MoContact(DagNodeInstance(plate), MO_CmdContact::AtV, DAG_get_zq_surface(plate)->v.end());
    made->second = MoContact(DagNodeInstance(rail));
    made->ends[0].way = BlendEndSettings::Way::Across, made->ends[0].place = 0.3,
    made->ends[0].continuity = 3;
    made->ends[1].continuity = 3;
    CurveBlend& blend = install(std::move(made));
    const auto expectSmooth = [&](double height) {
        const zq_spline& s = *DAG_get_zq_spline(blend.curve);
        expectAt(end(blend.curve, false), {3, 10, 0});
        expectAt(end(blend.curve, true), {5, 20, 6 + height});
        for (const bool atEnd : {false, true}) {
            double at[4];
            Vector first, second, third;
            zq_eval1_3(atEnd ? s.end() : s.start(), &s, at, first.data(), second.data(), third.data());
            const Vector way = atEnd ? Vector(4, 10, 0) : Vector(0, 1, 0);
            EXPECT_GT(dot(first, way), 0);
            EXPECT_NEAR(cross(first, way).length(), 0, 1e-6 * first.length() * way.length());
            // The line is straight, and the plate flat: over it the curve may turn.
            const double bend = atEnd ? cross(second, first).length() / first.length() : second[2],
                         change = atEnd ? cross(third, first).length() / first.length() : third[2];
            EXPECT_NEAR(bend, 0, 1e-6 * first.length());
            EXPECT_NEAR(change, 0, 1e-4 * first.length());
        }
    };
    expectSmooth(0);
    move(rail, {0, 0, 2});
    expectSmooth(2);
    for (const auto& [degree, status] : {std::pair(4, 0), {3, int(CurveBlend::NotSmooth)}}) {
        change(&blend, &CurveBlend::degree, degree);
        MSG_send_update();
        EXPECT_EQ(blend.command()->status, status);
        if (status == 0) expectSmooth(2);
    }
}

/// Whoever draws a polyline may click twice where it begins.
TEST_F(Blends, LeadOnFromEndsThatWereDrawnTwice) {
    const MoContact far(DagNodeInstance(line({80, 80, 0}, {80, 120, 0})));
    const auto blendFrom = [&](const std::vector<Point>& corners, int end) {
        zq_spline* drawn =
            zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, int(corners.size()) - 1, 0, ZQ_FORM_OPEN, 1);
        for (size_t i = 0; i < corners.size(); ++i) std::copy_n(corners[i].data(), 3, drawn->cv(int(i)));
        Dag_node* const node = DAG_new_spline_node(drawn, "drawn");
        DAG_insert_below(VO_getWorld(), node);
        auto made = std::make_unique<CurveBlend>();
        made->first = MoContact(DagNodeInstance(node)), made->second = far;
        made->ends[0].place = end;
        return DAG_get_zq_spline(install(std::move(made)).curve);
    };
    const Point a(0, 0, 0), b(50, 0, 0), c(50, 50, 0);
    for (const int end : {0, 1}) {
        const zq_spline *const once = blendFrom({a, b, c}, end), *const twice =
                                                                     blendFrom({a, a, b, c, c}, end);
        for (int i = 0; i <= 10; ++i)
            EXPECT_NEAR(distance(nurbs::pointAt(*once, std::lerp(once->start(), once->end(), i / 10.)),
                                 nurbs::pointAt(*twice, std::lerp(twice->start(), twice->end(), i / 10.))),
                        0, 1e-6)
                << end << i;
    }
}

// Also in its corners, which lie on two edges, and whichever end of the blend it is.
TEST_F(Blends, CurvesLeadAwayFromWhatEndsThere) {
    const double P[] = {0, 0, 0}, Q[] = {10, 0, 0}, R[] = {0, 10, 0};
    Dag_node* plate = DAG_new_surface_node(zq_srf_pln(P, Q, R), "plate");
    DAG_insert_below(VO_getWorld(), plate);
    const MoContact far(DagNodeInstance(line({5, 5, 20}, {5, 5, 30}))),
        curve(DagNodeInstance(line({0, 0, 0}, {10, 0, 0})));
    const auto wayFrom = [&](const MoContact& contact, const BlendEndSettings& settings, bool isLast) {
        auto made = std::make_unique<CurveBlend>();
        made->first = isLast ? far : contact, made->second = isLast ? contact : far;
        made->ends[isLast] = settings;
        const zq_spline& s = *DAG_get_zq_spline(install(std::move(made)).curve);
        return isLast ? -nurbs::wayAt(s, s.end()) : nurbs::wayAt(s, s.start());
    };
    const auto& v = DAG_get_zq_surface(plate)->v;
    for (const bool isLast : {false, true})
        for (const bool isTurned : {false, true})
            for (const double place : {0., 0.4, 1.}) {
                SCOPED_TRACE(testing::Message() << isLast << isTurned << ' ' << place);
                BlendEndSettings settings;
                settings.place = place, settings.isTurned = isTurned;
                const double along = wayFrom(curve, settings, isLast).x();
                EXPECT_TRUE(place == 0.4 || (along > 0) == ((place == 1) != isTurned));
                settings.way = BlendEndSettings::Way::Across;
                for (const bool atEnd : {false, true}) {
                    const MoContact edge(DagNodeInstance(plate), MO_CmdContact::AtV,
                                         atEnd ? v.end() : v.start());
                    EXPECT_EQ(wayFrom(edge, settings, isLast).y() > 0, atEnd != isTurned);
                }
            }
}

// Between halves that are each other's mirror image, however far the ends reach, and from corner to corner.
TEST_F(Blends, CurvesAreAsSymmetricAsWhatTheyJoin) {
    const auto wall = [](double x) {
        const double P[] = {x, 0, 0}, Q[] = {x, 10, 0}, R[] = {x, 0, -10};
        Dag_node* node = DAG_new_surface_node(zq_srf_pln(P, Q, R), "wall");
        DAG_insert_below(VO_getWorld(), node);
        return MoContact(DagNodeInstance(node), MO_CmdContact::AtV, DAG_get_zq_surface(node)->v.start());
    };
    const MoContact left = wall(-5), right = wall(5);
    using Way = BlendEndSettings::Way;
    for (const Way way : {Way::Across, Way::Free})
        for (const double place : {0., 0.5, 1.})
            for (const double reach : {-0.5, 0., 1.}) {
                SCOPED_TRACE(testing::Message() << int(way) << ' ' << place << ' ' << reach);
                auto made = std::make_unique<CurveBlend>();
                made->first = left, made->second = right;
                for (BlendEndSettings& its : made->ends)
                    its.way = way, its.place = place, its.reach = reach, its.continuity = 1;
                const zq_spline& s = *DAG_get_zq_spline(install(std::move(made)).curve);
                expectAt(qxLinear::Normal(nurbs::wayAt(s, s.start())), {0, 0, 1});
                for (const double share : {0.1, 0.3, 0.5}) {
                    const auto at = nurbs::pointAt(s, std::lerp(s.start(), s.end(), share)),
                               other = nurbs::pointAt(s, std::lerp(s.end(), s.start(), share));
                    expectAt(Vector(-at.x(), at.y(), at.z()), Vector(other.data()));
                }
            }
}

// Whatever range its parameters have.
TEST_F(Blends, FreeFilletsLeaveAnotherLineWhereTheyLeftTheFormerOne) {
    for (const double range : {1., 5., 100.}) {
        Dag_node *const former = line({0, 0, 0}, {100, 0, 0}), *const other = line({0, 0, 0}, {100, 0, 0});
        auto made = std::make_unique<Fillet>();
        made->first = MoContact(DagNodeInstance(former)),
        made->second = MoContact(DagNodeInstance(line({0, 0, 0}, {0, 100, 0})));
        made->kind = Fillet::Kind::Freeform, made->trims = true;
        for (const int i : {0, 1}) {
            const zq_spline& its = *DAG_get_zq_spline(i ? made->second->node() : former);
            made->places[i] = std::lerp(its.start(), its.end(), 0.3);
        }
        Fillet& fillet = install(std::move(made));
        expectAt(end(fillet.curve, false), {30, 0, 0});
        edit([&] {
            ASSERT_TRUE(DAG_edit_zq_spline(DAG_get_spline_surface(other), Vertices::Keep,
                                           [=](zq_spline* its) { return zq_bs_chv_ln(its, 0, range) == 0; }));
        });
        ASSERT_TRUE(MO_cmd_replace(fillet.command(), CommandThing(MoContact(DagNodeInstance(former))),
                                   CommandThing(MoContact(DagNodeInstance(other)))));
        MSG_send_update();
        expectAt(end(fillet.curve, false), {30, 0, 0});
    }
}

// A classic corner between two lines: rounded, cut back, bent freely; and edited as the arc that it is.
TEST_F(Blends, CornersAreRoundedAndEditedAsArcs) {
    for (const bool isRational : {true, false}) {
        Dag_node *a = line({10, 0, 0}, {0, 0, 0}), *b = line({0, 0, 0}, {0, 8, 0});
        auto made = std::make_unique<Fillet>();
        made->first = MoContact(DagNodeInstance(a)), made->second = MoContact(DagNodeInstance(b));
        made->radius = 2, made->trims = true, made->isRational = isRational;
        Fillet& fillet = install(std::move(made));
        const auto expectCorner = [&](double reach) {
            expectAt(end(fillet.curve, false), {reach, 0, 0});
            expectAt(end(fillet.curve, true), {0, reach, 0});
            expectAt(end(a, true), {reach, 0, 0});
            expectAt(end(b, false), {0, reach, 0});
            expectAt(Vector(MO_get_world_rotate_pivot(fillet.curve)), {reach, reach, 0});
        };
        expectCorner(2);
        EXPECT_GE(DAG_get_zq_spline(fillet.curve)->degree, 3);

        Spline_surface* shown = DAG_get_spline_surface(fillet.curve);
        Attributes* arc = MO_get_curve_attributes(fillet.curve);
        ASSERT_TRUE(arc && arc->kind == ATTRIBUTE_ARC);
        EXPECT_TRUE(MO_arc_set_radius(shown, static_cast<ArcAttributes*>(arc), 3));
        expectCorner(3);
        EXPECT_NEAR(DAG_get_zq_spline(fillet.curve)->end(), M_PI / 2, 1e-9);
        arc = MO_get_curve_attributes(fillet.curve);
        ASSERT_TRUE(arc && arc->kind == ATTRIBUTE_ARC);
        EXPECT_NEAR(static_cast<ArcAttributes*>(arc)->radius, 3, 1e-6);
        EXPECT_FALSE(MO_arc_set_radius(shown, static_cast<ArcAttributes*>(arc), 300));
        expectCorner(3);

        // A free one is bent towards the corner's tip by its depth.
        change(&fillet, &Fillet::isBlended, true);
        change(&fillet, &Fillet::depth, 1.);
        MSG_send_update();
        expectCorner(3);
        const zq_spline& free = *DAG_get_zq_spline(fillet.curve);
        double P[3];
        zq_eval_bs_0((free.start() + free.end()) / 2, &free, P);
        EXPECT_NEAR(P[0] + P[1] + P[2], 0, 1e-9);
        EXPECT_FALSE(MO_get_curve_attributes(fillet.curve));

        MO_cmd_undo(fillet.command());
        expectAt(end(a, true), {0, 0, 0});
        expectAt(end(b, false), {0, 0, 0});
    }
}

TEST_F(Blends, FilletsTakeCurvesWithDoubledEnds) {
    for (const bool isTurned : {false, true}) {
        Dag_node* const a = isTurned ? WithCommands::line({{10, 0, 0}, {0, 0, 0}, {0, 0, 0}})
                                     : WithCommands::line({{0, 0, 0}, {0, 0, 0}, {10, 0, 0}});
        Dag_node* const b = line({0, 0, 0}, {0, 8, 0});
        const auto make = [&]<class Kind>(std::unique_ptr<Kind> made) -> Kind& {
            made->first = MoContact(DagNodeInstance(a)), made->second = MoContact(DagNodeInstance(b));
            return install(std::move(made));
        };
        auto fillet = std::make_unique<CurveFillet>();
        fillet->radii = {2, 2};
        expectAt(end(make(std::move(fillet)).fillet, false), {2, 0, 0});
        auto other = std::make_unique<Fillet>();
        other->radius = 2;
        expectAt(end(make(std::move(other)).curve, false), {2, 0, 0});
    }
}

// Wherever the search starts
TEST_F(Blends, CornersAreFoundFromAnyPlace) {
    for (const double from : {0., 0.4, 1.}) {
        Dag_node *a = line({10, 0, 0}, {0, 0, 0}), *b = line({0, 0, 0}, {0, 8, 0});
        auto made = std::make_unique<Fillet>();
        made->first = MoContact(DagNodeInstance(a)), made->second = MoContact(DagNodeInstance(b));
        made->places = {from, 0}, made->radius = 2;
        expectAt(end(install(std::move(made)).curve, false), {2, 0, 0});
    }
}
