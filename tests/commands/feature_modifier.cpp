/*
 * Checks that surfaces and curves are reshaped so that what lay along reference curves comes to
 * lie along replacement curves. The tests build flat sheets and lines, fill a FeatureModifier with
 * entities, references and replacements, install it and then measure its results against places
 * worked out by hand. References and replacements are matched by position in their lists, and a
 * list of replacements that is a multiple as long gives one group of results after another. Later
 * changes to a field or a source node take effect with the next update, so the tests send one
 * before they look at the results again.
 */
#include "commands/editors/feature_modifier.h"

#include "application/change.h"
#include "geometry/trims/stages.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/shapes/surface_curves.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

class ModifiedFeatures : public WithCommands {
 protected:
    // A flat sheet at z = 0, 10 wide in x and 20 in y. The corners are given so that u runs along
    // x and v along y, which the checks rely on when they turn parameters into expected places.
    static Dag_node* sheet(double x) {
        const double corners[][3] = {{x, 0, 0}, {x + 10, 0, 0}, {x, 20, 0}};
        Dag_node* node = DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2]), "sheet");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    // A failed search counts as infinitely far, so it fails a check for closeness instead of
    // passing unnoticed.
    static double distanceTo(const Dag_node* surface, const double* point) {
        const nurbs::SurfaceSearch search(DAG_get_zq_surface(surface), nurbs::SurfaceSearch::Use::Once);
        nurbs::SurfacePoint found;
        return search.closest(point, found) ? found.distance : HUGE_VAL;
    }
};

TEST_F(ModifiedFeatures, FollowTheirReferencesAndStayJoined) {
    // Two sheets that meet along x = 10; a line across both rises to a bow, and their far edge stays.
    Dag_node *const left = sheet(0), *const right = sheet(10);
    Dag_node *const across = line({{{0, 10, 0}}, {{20, 10, 0}}}), *const edge =
                                                                      line({{{0, 20, 0}}, {{20, 20, 0}}});
    zq_spline* bow = zq_bld_bs_kn(3, nullptr, nullptr, 0, 2, 1, 0, ZQ_FORM_OPEN, 1);
    // Control points (0, 10, 0), (10, 10, 3) and (20, 10, 0): the bow rises towards x = 10, right
    // above the border that the sheets share, where they would part most easily.
    for (int i = 0; i < 3; ++i) bow->cv(i)[0] = 10 * i, bow->cv(i)[1] = 10, bow->cv(i)[2] = i == 1 ? 3 : 0;
    Dag_node* const risen = add(bow);
    auto made = std::make_unique<FeatureModifier>();
    made->entities = {DagNodeInstance(left), DagNodeInstance(right)};
    made->references = {DagNodeInstance(across), DagNodeInstance(edge)};
    // The far edge is its own replacement, which is how a place is told to stay.
    made->replacements = {DagNodeInstance(risen), DagNodeInstance(edge)};
    made->tolerance = 1e-3;
    FeatureModifier& modifier = install(std::move(made));
    ASSERT_EQ(modifier.results().size(), 2u);
    const auto expectFollows = [&](double lift) {
        for (int i = 0; i <= 20; ++i) {
            double point[4];
            zq_eval_bs_0(i / 20., DAG_get_zq_spline(risen), point);
            // The spline read from the node doesn't contain the node's own shift, so the height it
            // has been lifted by is added here.
            point[2] += lift;
            // The comparison serves as an index: a point at x = 4 is looked for on the first
            // result, one at x = 16 on the second.
            EXPECT_LT(distanceTo(modifier.results()[point[0] > 10], point), 5e-3) << i;
        }
        const double held[] = {5, 20, 0};
        EXPECT_LT(distanceTo(modifier.results()[0], held), 5e-3);
        const zq_surface& a = *DAG_get_zq_surface(modifier.results()[0]);
        for (int i = 0; i <= 50; ++i) {
            // The end of u is the side at x = 10 that the first sheet shares with the second; 51
            // places along it are measured against the other result.
            const auto onA = at(a, a.u.end(), std::lerp(a.v.start(), a.v.end(), i / 50.));
            EXPECT_LT(distanceTo(modifier.results()[1], onA.data()), 2e-3) << "they still meet";
        }
        // Though they were flat
        for (const Dag_node* its : modifier.results()) {
            const auto& u = DAG_get_zq_surface(its)->u;
            for (int span = 1; span < u.spans; ++span) {
                // The loop visits the knots between spans and leaves out both ends. With degree 3
                // and a start knot held three times, span 1 reads knots[3], the first inner one.
                const double t = u.knots[span + u.degree - 1], v = DAG_get_zq_surface(its)->v.end() / 2;
                const auto before = nurbs::normalAt(*DAG_get_zq_surface(its), t - 1e-9, v),
                           behind = nurbs::normalAt(*DAG_get_zq_surface(its), t + 1e-9, v);
                // Normals just before and just behind the knot must be parallel, which makes their
                // cross product vanish; a crease would give it a length.
                EXPECT_LT(cross(before, behind).length(), 1e-5) << "smooth inside";
            }
        }
    };
    expectFollows(0);
    Dag_node* const first = modifier.results()[0];
    lift(risen, 1);
    expectFollows(1);
    // The update reshapes the node that is already there, so pointers to a result stay good.
    EXPECT_EQ(modifier.results()[0], first);

    // Another line in addition: twice as many results
    auto twice = modifier.replacements;
    // The list is now risen, edge, across, edge: two groups for two references, and with two
    // entities that makes four results. The second group equals the references, so results()[2],
    // the left sheet in that group, has to stay flat.
    twice.insert(twice.end(), modifier.references.begin(), modifier.references.end());
    change(&modifier, &FeatureModifier::replacements, twice);
    MSG_send_update();
    ASSERT_EQ(modifier.results().size(), 4u);
    const double flat[] = {5, 10, 0};
    EXPECT_LT(distanceTo(modifier.results()[2], flat), 2e-3);
    // Three replacements can't be shared out in groups of two, so the command must report a
    // failure.
    twice.pop_back();
    change(&modifier, &FeatureModifier::replacements, twice);
    MSG_send_update();
    EXPECT_NE(modifier.command()->status, 0);

    // A curve takes a surface's place.
    change(&modifier, &FeatureModifier::replacements, modifier.references);
    // The replacements were first put back to one full group, or the status would still be a
    // failure. Results keep the order of the entities, so the curve comes first and the surface
    // second.
    change(&modifier, &FeatureModifier::entities,
           {DagNodeInstance(line({{{0, 5, 0}}, {{9, 5, 0}}})), DagNodeInstance(right)});
    MSG_send_update();
    ASSERT_EQ(modifier.results().size(), 2u);
    EXPECT_EQ(modifier.command()->status, 0);
    EXPECT_TRUE(DAG_get_zq_spline(modifier.results()[0]));
    EXPECT_TRUE(DAG_get_zq_surface(modifier.results()[1]));
}

/// Also what reaches a little beyond them
TEST_F(ModifiedFeatures, GoAlongWhereAllReferencesMoveAsOne) {
    const auto moved = [](double lift, double about) {
        qxLinear::AffineMatrix move;
        // The axis has the direction of the sheet's diagonal, from (0, 0, 0) to (10, 20, 0), so a
        // turn tilts the sheet both ways at once.
        move.rotate(qxLinear::Normal(1, 2, 0), about), move.translate({0, 3, lift});
        return move;
    };
    for (const qxLinear::AffineMatrix& move : {moved(50, 0), moved(-3, 0.3), moved(0, -1)}) {
        const auto edge = [&](double y, const qxLinear::AffineMatrix& place) {
            const qxLinear::Point from = qxLinear::Point(0, y, 0) * place,
                                  to = qxLinear::Point(10, y, 0) * place;
            return DagNodeInstance(line({{from[0], from[1], from[2]}, {to[0], to[1], to[2]}}));
        };
        auto made = std::make_unique<FeatureModifier>();
        made->entities = {DagNodeInstance(sheet(0))};
        // The first reference lies at y = 1 while the sheet begins at y = 0, so a strip of width 1
        // is outside the references and must be carried along as well.
        made->references = {edge(1, {}), edge(20, {})};
        made->replacements = {edge(1, move), edge(20, move)};
        const FeatureModifier& modifier = install(std::move(made));
        const zq_surface& result = *DAG_get_zq_surface(modifier.results()[0]);
        for (int i = 0; i <= 20; ++i) {
            // The remainder is taken before the division, so v goes through 0, 1/6 and on to 1
            // again and again while u climbs once. For i = 8 that is u = 0.4 and v = 1/6, expected
            // at (4, 3.33, 0) under the move.
            const double u = i / 20., v = i % 7 / 6.;
            const auto place = at(result, std::lerp(result.u.start(), result.u.end(), u),
                                  std::lerp(result.v.start(), result.v.end(), v));
            // Compares point with point and not just with the nearest place on the surface, so a
            // result that slid within its own plane would fail too.
            EXPECT_LT(distance(qxLinear::Point(place.data()), qxLinear::Point(10 * u, 20 * v, 0) * move),
                      0.01);
        }
    }
}

/// Each of the new references may be drawn the other way round, and they may all be the old ones, turned by 180 degrees.
TEST_F(ModifiedFeatures, GoWhereReferencesLieAndNotWhereTheseBegin) {
    const auto across = [](double y, double z, double from, double to) {
        return DagNodeInstance(line({{from, y, z}, {to, y, z}}));
    };
    const struct {
        const char* name;
        DagNodeInstance first, second;
        std::array<double, 3> corner;  ///< where (0, 0, 0) is then
    } cases[] = {{"as before", across(0, 5, 0, 10), across(20, 5, 0, 10), {0, 0, 5}},
                 {"one", across(0, 5, 10, 0), across(20, 5, 0, 10), {0, 0, 5}},
                 {"both", across(0, 5, 10, 0), across(20, 5, 10, 0), {0, 0, 5}},
                 {"turned", across(20, 5, 10, 0), across(0, 5, 10, 0), {10, 20, 5}}};
    for (const auto& its : cases) {
        SCOPED_TRACE(its.name);
        auto made = std::make_unique<FeatureModifier>();
        made->entities = {DagNodeInstance(sheet(0))};
        made->references = {across(0, 0, 0, 10), across(20, 0, 0, 10)};
        made->replacements = {its.first, its.second};
        const FeatureModifier& modifier = install(std::move(made));
        const zq_surface& result = *DAG_get_zq_surface(modifier.results()[0]);
        const auto corner = at(result, result.u.start(), result.v.start());
        for (int c = 0; c < 3; ++c) EXPECT_NEAR(corner[c], its.corner[c], 0.01) << c;
    }
}

/// An edge that was drawn in pieces is one reference, and what can't follow holds up nobody else.
TEST_F(ModifiedFeatures, TakePiecesAsOneReference) {
    // The variable hides the method of the same name from here on, even in its own initializer,
    // hence the call through this.
    Dag_node* const sheet = this->sheet(0);
    Dag_node *const one = line({{{0, 20, 0}}, {{4, 20, 0}}}),
                    *const other = line({{{10, 20, 0}}, {{4, 20, 0}}}),
                    *const risen = line({{{0, 20, 3}}, {{10, 20, 3}}}),
                    *const base = line({{{0, 0, 0}}, {{10, 0, 0}}});
    auto made = std::make_unique<FeatureModifier>();
    made->entities = {DagNodeInstance(sheet)};
    made->references = {{{DagNodeInstance(one), DagNodeInstance(other)}}, DagNodeInstance(base)};
    made->replacements = {DagNodeInstance(risen), DagNodeInstance(base)};
    FeatureModifier& modifier = install(std::move(made));
    const double corner[] = {10, 20, 3}, held[] = {5, 0, 0};
    EXPECT_LT(distanceTo(modifier.results()[0], corner), 0.02);
    EXPECT_LT(distanceTo(modifier.results()[0], held), 0.02);

    // The first group offers a surface where a curve is needed, the second is the working pair
    // from before. The failed result keeps its empty slot, so the good one is found at index 1.
    std::vector<FeatureReference> twice = {DagNodeInstance(this->sheet(50)), DagNodeInstance(base)};
    twice.insert(twice.end(), modifier.replacements.begin(), modifier.replacements.end());
    change(&modifier, &FeatureModifier::replacements, twice);
    MSG_send_update();
    ASSERT_EQ(modifier.results().size(), 2u);
    EXPECT_FALSE(modifier.results()[0]);
    EXPECT_LT(distanceTo(modifier.results()[1], corner), 0.02);
}

TEST_F(ModifiedFeatures, AreWholeAgainWithTheirOriginals) {
    Dag_node* const sheet = this->sheet(0);
    Dag_node *const base = line({{{0, 0, 0}}, {{10, 0, 0}}}), *const risen =
                                                                  line({{{0, 0, 2}}, {{10, 0, 2}}});
    const zq_surface& shape = *DAG_get_zq_surface(sheet);
    // Turns fractions of the sheet's ranges into its parameters, with a third coordinate of 0
    // because the line is built from points in space.
    const auto at = [&](double u, double v) {
        return std::array{std::lerp(shape.u.start(), shape.u.end(), u),
                          std::lerp(shape.v.start(), shape.v.end(), v), 0.};
    };
    edit([&] {
        // From -0.1 to 1.1 the line overshoots the sheet on both sides, so it cuts right through
        // and leaves two separate halves.
        DAG_create_curve_on_surface(sheet, zq_bs_line_2pt(at(0.5, -0.1).data(), at(0.5, 1.1).data()));
        // A place at a tenth of u lies in the first half, which is the one discarded.
        const std::pair picked(at(0.1, 0.5)[0], at(0.1, 0.5)[1]);
        ASSERT_TRUE(mo_trim_node_with_picks(sheet, TrimSide::Discard, {&picked, 1}));
    });
    auto made = std::make_unique<FeatureModifier>();
    made->entities = {DagNodeInstance(sheet)};
    made->references = {DagNodeInstance(base)}, made->replacements = {DagNodeInstance(risen)};
    FeatureModifier& modifier = install(std::move(made));
    EXPECT_TRUE(DAG_get_first_trim_region(modifier.results()[0]));
    edit([&] {
        mo_untrim_node(sheet);
        MSG_send_update();
    });
    // The result takes its trims from the original at each update, so it must lose them when the
    // original does.
    EXPECT_FALSE(DAG_get_first_trim_region(modifier.results()[0]));
}

}  // namespace
