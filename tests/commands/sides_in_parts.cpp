// Surfaces whose sides were drawn in parts and joined: they are the same as with whole sides.
#include <numbers>

#include "../shapes/drawn_curves.h"
#include "commands/construction/multi_blend.h"
#include "commands/fillets/flange.h"
#include "commands/fillets/panel_gap.h"
#include "commands/fillets/surface_blend.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/surfaces/boundary.h"
#include "commands/surfaces/rail.h"
#include "commands/surfaces/square.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/curves/even_speed.h"
#include "shapes/reading/pinches.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point, qxLinear::Vector;
using shapes_test::arc, shapes_test::bezier, shapes_test::polyline, shapes_test::rounded;

namespace {

/// How sides are joined: where they were cut, and whether each part was drawn at its own speed.
struct Drawn {
    double cut = 0;
    bool leaps = false, isTurned = false;
};
constexpr Drawn kWhole, kInParts[] = {{0.5, false}, {0.3, false}, {0.3, true}};

class SidesInParts : public WithCommands {
 protected:
    using Curve = ZqOwned<zq_spline>;

    static Curve drawn(const Curve& side, const Drawn& how) {
        if (how.cut == 0) {
            Curve whole(zq_bs_copy(side.get()));
            if (how.isTurned) zq_bs_dir_rev(whole.get());
            return whole;
        }
        const double at = std::lerp(side->start(), side->end(), how.cut);
        Curve first(zq_bs_trim(side->start(), at, side.get()));
        zq_spline* second = zq_bs_trim(at, side->end(), side.get());
        if (how.leaps) zq_bs_chv_ln01(first.get()), zq_bs_chv_ln01(second);
        zq_bs_merge(first.get(), &second);
        return first;
    }
    /// At most, between places of the first one and the second one.
    static double apart(const zq_surface& a, const zq_surface& b) {
        const nurbs::SurfaceSearch search(&b);
        double most = 0;
        for (int i = 0; i <= 12; ++i)
            for (int j = 0; j <= 12; ++j) {
                const Point place = nurbs::pointAt(a, std::lerp(a.u.start(), a.u.end(), i / 12.),
                                                   std::lerp(a.v.start(), a.v.end(), j / 12.));
                nurbs::SurfacePoint near;
                EXPECT_TRUE(search.closest(place.data(), near));
                most = std::max(most, near.distance);
            }
        return most;
    }
};

TEST_F(SidesInParts, MakeTheSameSquaresAndBoundaries) {
    const Point corners[] = {{0, 0, 0}, {100, 0, 0}, {100, 60, 8}, {0, 60, 0}};
    const auto bow = [&](int i, double height) {
        const Point &from = corners[i], &to = corners[(i + 1) % 4];
        return Curve(arc(from, from + (to - from) / 2 + Vector(0, 0, height), to));
    };
    const auto swing = [&](int i) {
        const Point &from = corners[i], &to = corners[(i + 1) % 4];
        return Curve(bezier({from, from + (to - from) * 0.3 + Vector(0, 0, 20),
                             from + (to - from) * 0.8 + Vector(0, 0, 12), to}));
    };
    const Curve sides[][4] = {
        {bow(0, 50), bow(1, 7), Curve(polyline({corners[2], corners[3]})), bow(3, 7)},
        {bow(0, 12), swing(1), bow(2, 12), swing(3)},
        {bow(0, 12), bow(1, 25), bow(2, 45), bow(3, 25)},
        {Curve(polyline({corners[0], {30, 0, 20}, corners[1]})), bow(1, 7), swing(2), bow(3, 7)},
        // Joints that all but face each other leave a very short span between them.
        {Curve(rounded({corners[0], {30, 0, 12}, corners[1]}, 25)), Curve(polyline({corners[1], corners[2]})),
         Curve(rounded({corners[2], {80, 60, 16.4}, {20, 60, 11.6}, corners[3]}, 12)),
         Curve(polyline({corners[3], corners[0]}))}};
    enum Kind { AsBoundary, AsSquare, BetweenPanels };
    for (const auto& outline : sides)
        for (const Kind kind : {AsBoundary, AsSquare, BetweenPanels}) {
            const auto build = [&](const Drawn& how) {
                std::vector<Input<MoContact>> contacts;
                for (int i = 0; i < 4; ++i) {
                    const Curve side = drawn(outline[i], how);
                    const double outwards[] = {0, i ? 1. : -1., -0.1};
                    if (kind == BetweenPanels && i % 2 == 0)
                        contacts.emplace_back(
                            MoContact(DagNodeInstance(add(zq_srf_extr_bs(side.get(), outwards, 40, 0, 1))),
                                      MO_CmdContact::AtV, 0));
                    else
                        contacts.emplace_back(on(add(zq_bs_copy(side.get()))));
                }
                if (kind == AsBoundary) {
                    auto made = std::make_unique<Boundary>();
                    made->curves = contacts;
                    return ZqOwned<zq_surface>(
                        zq_srf_copy(DAG_get_zq_surface(install(std::move(made)).surface)));
                }
                auto made = std::make_unique<Square>();
                made->sides = contacts;
                MO_Command* const command = MO_cmd_add(Square::kNumber, std::move(made));
                EXPECT_TRUE(MO_cmd_install(command));
                MO_cmd_execute(command);
                return ZqOwned<zq_surface>(
                    zq_srf_copy(DAG_get_zq_surface(static_cast<Square&>(*command->object).surface)));
            };
            const auto whole = build(kWhole);
            for (const Drawn& how : kInParts) {
                const auto made = build(how);
                EXPECT_LT(std::max(apart(*whole, *made), apart(*made, *whole)), 0.1)
                    << "outline " << &outline - sides << ", kind " << kind << ", cut at " << how.cut
                    << (how.leaps ? " with a leap" : "");
            }
        }
}

/// Its walls stand at right angles to what they lead to, or lean over that.
TEST_F(SidesInParts, SquaresOverChannelsKeepTheirEdges) {
    for (const double lean : {0., 10.}) {
        auto made = std::make_unique<Square>();
        for (const double y : {0., 60.})
            made->sides.emplace_back(on(line({{0, y, 0}, {-lean, y, 30}, {100 + lean, y, 30}, {100, y, 0}})));
        made->sides.insert(made->sides.begin() + 1, on(line({{100, 0, 0}, {100, 60, 0}})));
        made->sides.emplace_back(on(line({{0, 0, 0}, {0, 60, 0}})));
        const Square& square = install(std::move(made));
        const double length = 100 + 2 * lean + 2 * std::hypot(lean, 30);
        EXPECT_NEAR(zq_area_srf(DAG_get_zq_surface(square.surface), 1e-6), 60 * length, 0.01) << lean;
    }
}

/// A smooth face would stand upright below its top: there it folds, also where each slope is a line of its own.
TEST_F(SidesInParts, OpeningsFoldBelowGables) {
    const std::vector<Point> gables[] = {{{0, 0, 0}, {50, 0, 25}, {100, 0, 0}},
                                         {{0, 0, 0}, {20, 0, 10}, {50, 0, 25}, {100, 0, 0}}};
    for (const auto& gable : gables)
        for (const size_t cut : {size_t{0}, size_t{1}, gable.size() - 2}) {
            auto made = std::make_unique<MultiBlend>();
            const auto add = [&](zq_spline* side) {
                made->contacts.emplace_back(on(WithCommands::add(side)));
            };
            add(polyline({gable.begin() + static_cast<long>(cut), gable.end()}));
            if (cut > 0) add(polyline({gable.begin(), gable.begin() + static_cast<long>(cut) + 1}));
            add(arc({100, 0, 0}, {100, 30, 11}, {100, 60, 8}));
            add(polyline({{100, 60, 8}, {0, 60, 0}}));
            add(arc({0, 60, 0}, {0, 30, 7}, {0, 0, 0}));
            const MultiBlend& blend = install(std::move(made));
            ASSERT_EQ(blend.surfaces.size(), 2) << gable.size() << " points, cut at " << cut;
            for (Dag_node* const part : blend.surfaces)
                for (int i = 0; i <= 10; ++i) EXPECT_GT(at(part, i / 10., 0.5)[2], 0);
        }
}

/// Whichever side was picked first, and however those beside the fold were drawn.
TEST_F(SidesInParts, FoldsBelowGablesBowAsTheSidesBesideThem) {
    const double width = 100, depth = 60, top = 25;
    const Curve bow(bezier({{0, 0, 0}, {0, 10, 20}, {0, 40, 2}, {0, depth, 0}})),
        other(bezier({{width, 0, 0}, {width, 10, 20}, {width, 40, 2}, {width, depth, 0}})),
        gable(polyline({{0, 0, 0}, {width / 2, 0, top}, {width, 0, 0}})),
        line(polyline({{0, depth, 0}, {width, depth, 0}}));
    const Curve* const sides[] = {&gable, &other, &line, &bow};
    const EvenSpeed passage(*bow);
    for (int first = 0; first < 4; ++first)
        for (const Drawn& how : {kWhole, kInParts[2]}) {
            auto made = std::make_unique<MultiBlend>();
            for (int i = first; i < first + 4; ++i)
                made->contacts.emplace_back(on(add(drawn(*sides[i % 4], i % 2 ? how : kWhole).release())));
            const MultiBlend& blend = install(std::move(made));
            ASSERT_EQ(blend.surfaces.size(), 2) << "first " << first;
            const nurbs::SurfaceSearch search(DAG_get_zq_surface(blend.surfaces[0]));
            for (const double share : {0.2, 0.4, 0.6, 0.8}) {
                const Point beside = nurbs::pointAt(*bow, passage.parameterAt(share * passage.length())),
                            fold(width / 2, beside.y(), beside.z() + (1 - share) * top);
                nurbs::SurfacePoint near;
                EXPECT_TRUE(search.closest(fold.data(), near));
                EXPECT_LT(near.distance, 0.02) << "first " << first << ", at " << share;
            }
        }
}

/// Neither a profile that passes a joint at another speed nor a rail that was cut where it bends to the other side changes a surface.
TEST_F(SidesInParts, ProfilesAndRailsMakeTheSameSurface) {
    const Curve profile(bezier({{0, 0, 0}, {0, 18, 12}, {0, 32, 12}, {0, 50, 0}})),
        rails[] = {Curve(bezier({{0, 0, 0}, {40, 0, 0}, {60, 40, 0}, {100, 40, 0}})),
                   Curve(bezier({{0, 50, 0}, {40, 50, 0}, {60, 90, 0}, {100, 90, 0}}))};
    ZqOwned<zq_surface> whole[2];
    for (const Drawn& how : {kWhole, kInParts[0], kInParts[2]}) {
        auto blend = std::make_unique<ProfileBlend>();
        blend->first = {on(add(zq_bs_copy(rails[0].get())))};
        blend->second = {on(add(zq_bs_copy(rails[1].get())))};
        blend->profiles = {on(add(drawn(profile, how).release()))};
        auto sweep = std::make_unique<Rail>();
        sweep->profiles = {on(add(zq_bs_copy(profile.get())))};
        for (const Curve& rail : rails)
            sweep->rails.emplace_back(on(add(drawn(rail, how.leaps ? kWhole : how).release())));
        sweep->mode = SweepMode::Lengths;
        Dag_node* const made[] = {install(std::move(blend)).surfaces.at(0),
                                  install(std::move(sweep)).surface};
        for (const int i : {0, 1}) {
            const zq_surface& surface = *DAG_get_zq_surface(made[i]);
            if (!whole[i]) whole[i].reset(zq_srf_copy(&surface));
            EXPECT_LT(apart(surface, *whole[i]), 0.02) << i << ", cut at " << how.cut;
        }
    }
}

/// Each control point goes more as the rail does that it is nearer to: by its parameter.
TEST_F(SidesInParts, ProfilesBetweenUnlikeRailsMakeTheSameSurface) {
    const Curve profiles[] = {Curve(bezier({{0, 0, 0}, {0, 20, 25}, {0, 40, -25}, {0, 60, 0}})),
                              Curve(rounded({{0, 0, 0}, {0, 30, 20}, {0, 60, 0}}, 15))};
    constexpr Drawn kInArc{0.5, true};
    for (const Curve& profile : profiles) {
        ZqOwned<zq_surface> whole;
        for (const Drawn& how : {kWhole, kInParts[1], kInParts[2], kInArc}) {
            auto sweep = std::make_unique<Rail>();
            const Curve drawnAs = drawn(profile, how);
            sweep->profiles = {on(add(zq_bs_copy(drawnAs.get())))};
            sweep->rails = {on(add(bezier({{0, 0, 0}, {30, 20, 5}, {70, -20, 10}, {100, 0, 0}}))),
                            on(add(polyline({{0, 60, 0}, {100, 60, 0}})))};
            sweep->mode = SweepMode::Lengths;
            const zq_surface& surface = *DAG_get_zq_surface(install(std::move(sweep)).surface);
            if (!whole) whole.reset(zq_srf_copy(&surface));
            EXPECT_LT(std::max(apart(surface, *whole), apart(*whole, surface)), 0.02)
                << &profile - profiles << ", cut at " << how.cut;
            if (drawnAs->rational > 0 && how.cut == kInArc.cut) continue;  // that arc is drawn anew
            // What lies at a parameter of the profile still does.
            const double share = 0.4, t = std::lerp(drawnAs->start(), drawnAs->end(), share);
            const Point there = nurbs::pointAt(*drawnAs, t);
            const double u = std::lerp(surface.u.start(), surface.u.end(), share),
                         v = std::lerp(surface.v.start(), surface.v.end(), share);
            EXPECT_LT(std::min({distance(there, nurbs::pointAt(surface, u, surface.v.start())),
                                distance(there, nurbs::pointAt(surface, surface.u.start(), v))}),
                      1e-3);
        }
    }
}

/// Lines and arcs of a curve have parameters of their own, which go on evenly only where it was drawn in parts.
TEST_F(SidesInParts, BlendsFromRoundedEdgesGoByLengths) {
    const Curve edge(shapes_test::rounded({{0, 0, 0}, {50, 0, 25}, {100, 0, 0}}, 20));
    ZqOwned<zq_surface> whole;
    for (const double cut : {0., 1 / 3.}) {
        auto made = std::make_unique<FreeformBlend>();
        const double joint = std::lerp(edge->start(), edge->end(), cut);
        if (cut > 0) made->first.emplace_back(on(add(zq_bs_trim(edge->start(), joint, edge.get()))));
        made->first.emplace_back(on(add(zq_bs_trim(joint, edge->end(), edge.get()))));
        made->second = {on(add(polyline({{0, 50, 10}, {100, 50, 10}})))};
        const zq_surface& surface = *DAG_get_zq_surface(install(std::move(made)).surfaces.at(0));
        if (!whole) whole.reset(zq_srf_copy(&surface));
        EXPECT_LT(std::max(apart(surface, *whole), apart(*whole, surface)), 0.05);
    }
}

/// It runs on beyond its line by a quarter of the way, or less where its sections would cross before that.
TEST_F(SidesInParts, FilletsFromLinesRunOnByLengths) {
    const Curve edges[] = {Curve(polyline({{0, 0, 0}, {100, 0, 0}})),
                           Curve(bezier({{0, 0, 0}, {30, 20, 5}, {70, -20, 10}, {100, 0, 0}}))};
    constexpr Drawn kTurned{.isTurned = true};
    for (const Curve& edge : edges) {
        ZqOwned<zq_surface> whole;
        for (const Drawn& how : {kWhole, kInParts[1], kInParts[2], kTurned}) {
            const Curve side = drawn(edge, how);
            const auto panel = [&](const Vector& way) {
                return add(zq_srf_extr_bs(side.get(), way.data(), 60, 0, 1));
            };
            auto made = std::make_unique<SymmetricFillet>();
            made->contacts.emplace_back(
                MoContact(DagNodeInstance(panel({0, -1, 0})), MO_CmdContact::AtV, 0.15));
            made->second = {panel({0, 0, 1})};
            made->isFirstFlipped = !how.isTurned, made->isSecondFlipped = how.isTurned;
            const zq_surface& fillet = *DAG_get_zq_surface(install(std::move(made)).surfaces.at(0));
            EXPECT_FALSE(MS_is_pinched(fillet));
            if (!whole) whole.reset(zq_srf_copy(&fillet));
            EXPECT_LT(std::max(apart(fillet, *whole), apart(*whole, fillet)), 0.1)
                << &edge - edges << ", cut at " << how.cut << (how.leaps ? " with a leap" : "")
                << (how.isTurned ? ", turned round" : "");
        }
    }
}

/// Before the floor's corner its contact line turns ever faster, and leads nowhere by itself.
TEST_F(SidesInParts, FilletsOverBentFloorsLeaveTheSame) {
    const Vector back(0, -1, 0);
    const Curve edge(bezier({{0, 20, 0}, {5, 23, 0}, {20, 30, 5}, {100, 20, 0}}));
    for (const auto& [angle, radius] : {std::pair{120., 8.}, {150., 6.}, {150., 8.}})
        for (const double cut : {0., 0.5}) {
            const double turn = angle * std::numbers::pi / 180;
            const Vector up(0, -std::cos(turn), std::sin(turn));
            auto made = std::make_unique<FilletSrf>();
            std::vector<Dag_node*> floor;
            for (const auto& [from, to] : {std::pair{0., cut}, {cut, 1.}}) {
                if (!(from < to)) continue;
                const Curve part(zq_bs_trim(from, to, edge.get()));
                floor.push_back(add(zq_srf_extr_bs(part.get(), back.data(), 80, 0, 1)));
                made->first.emplace_back(floor.back());
            }
            const Curve foot(zq_bs_copy(edge.get()));
            for (int i = 0; i < foot->cvCount(); ++i)
                for (int c = 0; c < 3; ++c) foot->cv(i)[c] += 20 * (back[c] - up[c]);
            made->second = {add(zq_srf_extr_bs(foot.get(), up.data(), 70, 0, 1))};
            made->isFirstFlipped = true;
            made->settings.radius = radius, made->settings.trim = EndTrim::Surfaces;
            install(std::move(made));
            double left = 0;
            for (const Dag_node* half : floor)
                zq_for_ring(DAG_get_first_trim_region(half),
                            [&](const zq_face* face) { left += zq_mp_area_fac(face, 1e-6); });
            EXPECT_NEAR(left, 100 * (60 - radius / std::tan(turn / 2)), 30)
                << angle << " degrees, radius " << radius << ", cut at " << cut;
        }
}

/// Their second panel turns down beyond the line's end, which the gap has moved away from where the panel ends.
TEST_F(SidesInParts, GapsThatGrowReachTheEndsOfSlantedPanels) {
    const Curve edges[] = {Curve(bezier({{0, 0, 0}, {30, 20, 0}, {70, -20, 0}, {100, 0, 0}})),
                           Curve(bezier({{0, 0, 0}, {30, 20, 5}, {70, -20, 10}, {100, 0, 0}}))};
    for (const Curve& edge : edges)
        for (const double radius : {1., 5.}) {
            ZqOwned<zq_surface> whole;
            for (const Drawn& how : {kWhole, kInParts[0], kInParts[2]}) {
                SCOPED_TRACE(testing::Message()
                             << &edge - edges << ", radius " << radius << ", cut at " << how.cut);
                const Curve side = drawn(edge, how);
                const auto panel = [&](double way) {
                    return add(zq_srf_extr_bs(side.get(), Vector(0, way, 0).data(), 60, 0, 1));
                };
                auto made = std::make_unique<PanelGap>();
                made->edges.emplace_back(MoContact(DagNodeInstance(panel(-1)), MO_CmdContact::AtV, 0));
                made->second = {panel(1)};
                made->settings.radius = made->secondRadius = radius;
                made->gapAlong.add(0, 4), made->gapAlong.add(0.5, 2), made->gapAlong.add(1, 4);
                made->settings.trim = EndTrim::Surfaces;
                const zq_surface& fillet = *DAG_get_zq_surface(install(std::move(made)).secondFillet);
                const double ends[] = {nurbs::pointAt(fillet, fillet.u.start(), fillet.v.start())[0],
                                       nurbs::pointAt(fillet, fillet.u.start(), fillet.v.end())[0]};
                EXPECT_NEAR(std::min(ends[0], ends[1]), 0, 0.01);
                EXPECT_NEAR(std::max(ends[0], ends[1]), 100, 0.01);
                if (!whole) whole.reset(zq_srf_copy(&fillet));
                EXPECT_LT(std::max(apart(fillet, *whole), apart(*whole, fillet)), 0.05);
            }
        }
}

/// Where the panel ends aslant, the wall that its fillet leans on goes on beyond the edge, as that bends at its end.
TEST_F(SidesInParts, FlangesOfSlantedPanelsEndInTheSamePlace) {
    const Curve edges[] = {Curve(bezier({{0, 0, 0}, {30, 20, 5}, {70, -20, 10}, {100, 0, 0}})),
                           Curve(bezier({{0, 0, 0}, {5, 3, 0}, {20, 10, 5}, {100, 0, 0}}))};
    for (const Curve& edge : edges) {
        ZqOwned<zq_surface> whole;
        for (const Drawn& how : {kWhole, kInParts[0], kInParts[1], kInParts[2]}) {
            const double back[] = {-10, -60, 15};
            Dag_node* const panel = add(zq_srf_extr_bs(drawn(edge, how).get(), back, 60, 0, 1));
            auto made = std::make_unique<FilletFlange>();
            made->edges.emplace_back(MoContact(DagNodeInstance(panel), MO_CmdContact::AtV, 0));
            made->settings.radius = 8, made->angle = 5, made->length.add(0, 15);
            const zq_surface& fillet = *DAG_get_zq_surface(install(std::move(made)).fillet);
            if (!whole) whole.reset(zq_srf_copy(&fillet));
            EXPECT_LT(std::max(apart(fillet, *whole), apart(*whole, fillet)), 0.05)
                << &edge - edges << ", cut at " << how.cut << (how.leaps ? " with a leap" : "");
        }
    }
}

/// Over a panel that ends aslant they lean on what the wall would be beyond the edge.
TEST_F(SidesInParts, FlangesKeepTheirAngleBeyondBentEdges) {
    const Curve edge(bezier({{0, 0, 0}, {30, 20, 0}, {70, -20, 0}, {100, 0, 0}}));
    for (const auto& [angle, radius] : {std::pair{45., 8.}, {70., 2.}, {-30., 8.}}) {
        Dag_node* const panel = add(zq_srf_extr_bs(edge.get(), Vector(0, -1, 0).data(), 60, 0, 1));
        auto made = std::make_unique<FilletFlange>();
        made->edges.emplace_back(MoContact(DagNodeInstance(panel), MO_CmdContact::AtV, 0));
        made->standsOnSurface = false, made->isTurned = true, made->angle = angle;
        made->settings.radius = radius, made->length.add(0, 12);
        const FilletFlange& its = install(std::move(made));
        const zq_surface &fillet = *DAG_get_zq_surface(its.fillet), &flange = *DAG_get_zq_surface(its.flange);
        double ends[2];
        for (const int i : {0, 1}) {
            const double v = i ? flange.v.end() : flange.v.start();
            const Vector normal = nurbs::normalAt(flange, flange.u.start(), v);
            EXPECT_NEAR(std::asin(std::abs(normal[2])) * 180 / std::numbers::pi, std::abs(angle), 0.1);
            ends[i] = nurbs::pointAt(fillet, fillet.u.start(), v)[0];
        }
        EXPECT_NEAR(std::min(ends[0], ends[1]), 0, 0.01) << angle << " degrees";
        EXPECT_NEAR(std::max(ends[0], ends[1]), 100, 0.01) << angle << " degrees";
    }
}

/// As do the pieces of a lamp's outline on a hood and a fender, each within its tolerance of the same curve.
TEST_F(SidesInParts, RollsGoOnWherePiecesNearlyMeet) {
    constexpr double kLength = 50, kRadius = 0.5;
    for (const double step : {-0.004, 0., 0.004})
        for (const double degrees : {0., 0.3, -0.3}) {
            const double turn = degrees * M_PI / 180, c = std::cos(turn), s = std::sin(turn);
            auto made = std::make_unique<TubeFlange>();
            for (Dag_node* panel : {sheet({0, 0, 0}, {kLength, 0, 0}, {0, 30, 0}),
                                    sheet({kLength + step, 0, 0}, {kLength * c, kLength * s, 0}, {0, 30, 0})})
                made->edges.emplace_back(MoContact(DagNodeInstance(panel), MO_CmdContact::AtV, 0));
            made->radius.add(0, kRadius), made->angle.add(0, 90), made->length.add(0, 1);
            const TubeFlange& flange = install(std::move(made), degrees == 0 ? 0 : TubeFlange::IsNotSmooth);
            ASSERT_TRUE(flange.roll.value) << step << ' ' << degrees;
            EXPECT_NEAR(zq_area_srf(DAG_get_zq_surface(flange.roll), 1e-6), M_PI * kRadius * kLength, 0.05)
                << step << ' ' << degrees;
        }
}

}  // namespace
