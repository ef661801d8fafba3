// Surfaces whose sides were drawn in parts and joined: they are the same as with whole sides.
#include "../shapes/drawn_curves.h"
#include "commands/surfaces/boundary.h"
#include "commands/surfaces/square.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_measure.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::Point, qxLinear::Vector;
using shapes_test::arc, shapes_test::bezier, shapes_test::polyline;

namespace {

/// How sides are joined: where they were cut, and whether each part was drawn at its own speed.
struct Drawn {
    double cut = 0;
    bool leaps = false;
};
constexpr Drawn kWhole, kInParts[] = {{0.5, false}, {0.3, false}, {0.3, true}};

class SidesInParts : public WithCommands {
 protected:
    using Curve = ZqOwned<zq_spline>;

    static Curve drawn(const Curve& side, const Drawn& how) {
        if (how.cut == 0) return Curve(zq_bs_copy(side.get()));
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
        {Curve(polyline({corners[0], {30, 0, 20}, corners[1]})), bow(1, 7), swing(2), bow(3, 7)}};
    enum Kind { AsBoundary, AsSquare, BetweenPanels };
    for (const auto& outline : sides)
        for (const Kind kind : {AsBoundary, AsSquare, BetweenPanels}) {
            const auto build = [&](const Drawn& how) {
                std::vector<Input<MoContact>> contacts;
                for (int i = 0; i < 4; ++i) {
                    Curve side = drawn(outline[i], kind == BetweenPanels && how.leaps ? kWhole : how);
                    const double outwards[] = {0, i ? 1. : -1., -0.1};
                    if (kind == BetweenPanels && i % 2 == 0)
                        contacts.emplace_back(
                            MoContact(DagNodeInstance(add(zq_srf_extr_bs(side.get(), outwards, 40, 0, 1))),
                                      MO_CmdContact::AtV, 0));
                    else
                        contacts.emplace_back(on(add(side.release())));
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

}  // namespace
