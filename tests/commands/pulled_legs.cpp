// Vertices beside a joint that users pull, and put back.
#include <array>
#include <cmath>
#include <random>

#include "../scene/scene.h"
#include "commands/commands.h"
#include "commands/editors/align.h"
#include "commands/editors/align_pair.h"
#include "events/events.h"
#include "nurbs/build.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

using namespace scene_test;
using qxLinear::Vector;

namespace {

// Tests build panels, join them, move control points with `put`, and compare what the joint has
// made of them. The helpers that change the scene end with an update, except for the builders, so
// a test reads settled shapes right after `join`, `joinHalfWay` or `put`.
class PulledLegs : public Scene {
 protected:
    // Makes one Bézier patch of degree 5 both ways, so 6 by 6 control points. `place` gets the
    // column as a share from 0 to 1, and the row as its plain index from 0 to 5, which lets
    // callers look rows up in tables.
    static Dag_node* panel(auto place) {
        zq_surface* const s = zq_bld_srf_Bez(3, 5, 5, 0);
        for (int j = 0; j <= 5; ++j)
            for (int i = 0; i <= 5; ++i) {
                const std::array<double, 3> at = place(i / 5., j);
                std::ranges::copy(at, s->cv(i, j));
            }
        Dag_node* const node = DAG_new_surface_node(s, "panel");
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    // How far out (y) the car is at a length x and a height z, widest at x = 210, z = 50. At (110,
    // 75) it gives 90 - 1.5 - 1.875 = 86.625.
    static double flank(double x, double z) {
        return 90 - 1.5e-4 * (x - 210) * (x - 210) - 3e-3 * (z - 50) * (z - 50);
    }
    /// The side of a car, up to its shoulder.
    static Dag_node* side(double from, double to, double wave) {
        // Rows lie at z = 25, 35 and so on to 75, and row 5 is the one that a shoulder starts
        // from. `wave` shifts control points in y, so two neighbours with unlike waves don't fit
        // until a joint makes them.
        return panel([=](double s, int j) {
            const double x = std::lerp(from, to, s), z = 25 + 10 * j;
            return std::array{x, flank(x, z) + wave * std::sin(3 * s + 0.4 * j), z};
        });
    }
    /// Above the side, where the car turns by 90 degrees.
    static Dag_node* shoulder(double from, double to, double wave) {
        // Row 0 repeats the upper edge of a side, apart from the waves. From there `in` grows
        // faster and faster while `up` slows down, which takes the rows from upright to nearly
        // level.
        return panel([=](double s, int j) {
            constexpr double in[] = {0, 0.3, 1.6, 4, 7.5, 12}, up[] = {0, 2, 4, 5.6, 6.3, 7};
            const double x = std::lerp(from, to, s);
            return std::array{x, flank(x, 75) - in[j], 75 + up[j] + wave * std::sin(2 * s + j)};
        });
    }
    /// Boundaries are counted as by `AlignSide`.
    static MoContact edge(Dag_node* node, int boundary) {
        // 0 is the start of v, 1 the end of u, 2 the end of v and 3 the start of u. A shoulder
        // therefore meets the side below it with its 0 at the side's 2.
        const zq_surface& s = *DAG_get_zq_surface(node);
        const bool atEnd = boundary == 1 || boundary == 2;
        if (boundary % 2 == 0)
            return {DagNodeInstance(node), MO_CmdContact::AtV, atEnd ? s.v.end() : s.v.start()};
        return {DagNodeInstance(node), MO_CmdContact::AtU, atEnd ? s.u.end() : s.u.start()};
    }
    // One edge of the slave and the edge of the master that it has to follow.
    struct Side {
        int boundary;
        Dag_node* master;
        int itsBoundary;
    };
    // Only the slave is told to follow here. The number that `setSlave` returns is what ties
    // masters and order to that edge, so it has to be called first.
    static Align& join(Dag_node* slave, JointOrder order, std::initializer_list<Side> sides) {
        auto made = std::make_unique<Align>();
        // The reference is taken before the pointer is given away. Moving a unique_ptr leaves the
        // object where it is, so the reference still holds after the command owns it.
        Align& align = *made;
        for (const Side& side : sides) {
            const int number = made->setSlave(DagNodeInstance(slave), side.boundary);
            EXPECT_TRUE(made->setMasters(number, {edge(side.master, side.itsBoundary)}));
            made->setOrder(number, order);
        }
        EXPECT_TRUE(MO_cmd_install(MO_cmd_add(Align::kNumber, std::move(made))));
        EXPECT_EQ(MO_cmd_execute(align.command()), 0);
        MSG_send_update();
        return align;
    }
    // Joins the start of v of `first` to the end of v of `second`, with ALIGN_BOTH for position,
    // so either panel may be changed by a pull on the other. Tests must look at both.
    static AlignPair& joinHalfWay(Dag_node* first, Dag_node* second) {
        auto made = std::make_unique<AlignPair>();
        AlignPair& pair = *made;
        pair.first = edge(first, 0), pair.second = edge(second, 2), pair.position = ALIGN_BOTH;
        pair.tangent = ALIGN_NEIGHBOURS, pair.curvature = ALIGN_BOTH;
        EXPECT_TRUE(MO_cmd_install(MO_cmd_add(AlignPair::kNumber, std::move(made))));
        EXPECT_EQ(MO_cmd_execute(pair.command()), 0);
        MSG_send_update();
        return pair;
    }
    using Point = std::pair<int, int>;
    static Vector at(Dag_node* node, Point p) {
        return Vector(DAG_get_zq_surface(node)->cv(p.first, p.second));
    }
    static void put(Dag_node* node, const std::vector<std::pair<Point, Vector>>& places) {
        // The points are moved on a copy that then replaces the shape, with one update at the end.
        // A joint thus meets several moved points as one pull, not as one after another.
        zq_surface* const shape = zq_srf_copy(DAG_get_zq_surface(node));
        for (const auto& [point, place] : places)
            std::copy_n(place.data(), 3, shape->cv(point.first, point.second));
        DAG_replace_zq_surface(node, shape);
        MSG_send_update();
    }
    static std::vector<double> cvsOf(Dag_node* node) {
        const auto& cvs = DAG_get_zq_surface(node)->cvs;
        return {cvs.begin(), cvs.end()};
    }
    // The largest change of a single coordinate, not a distance. Numbers are compared by their
    // index in the flat array, so this means something only while the panel has as many control
    // points as it had in `before`.
    static double off(Dag_node* node, const std::vector<double>& before) {
        double most = 0;
        for (size_t i = 0; i < before.size(); ++i)
            most = std::max(most, std::abs(DAG_get_zq_surface(node)->cvs[i] - before[i]));
        return most;
    }
};

}  // namespace

/// Whether users type the old place, or pull as far back as they have pulled, in one go or while they drag, and with others or alone.
TEST_F(PulledLegs, TakeTheirRowsBackWithThem) {
    // Four panels meet around x = 110, z = 75: the door and the shoulder behind it on one side,
    // the wing and the strip on the other. Wing and `behind` are fitted to the door first, so that
    // a strip with two edges finds neighbours that agree at the corner.
    Dag_node *const door = side(110, 210, 0), *const wing = side(10, 110, 0.4);
    Dag_node* const behind = shoulder(110, 210, 0.1);
    join(wing, JointOrder::Curvature, {{1, door, 3}});
    join(behind, JointOrder::Curvature, {{0, door, 2}});
    for (const JointOrder order : {JointOrder::Tangent, JointOrder::Curvature, JointOrder::Change})
        for (const bool hasCorner : {false, true}) {
            if (hasCorner && order == JointOrder::Change) continue;  // rows for one
            Dag_node* const strip = shoulder(10, 110, 0.1);
            const Align& align = hasCorner ? join(strip, order, {{0, wing, 2}, {1, behind, 3}})
                                           : join(strip, order, {{0, wing, 2}});
            // Taken after the join, as the joint has already moved rows of the strip. The shape as
            // built would be the wrong one to come back to.
            const std::vector<double> before = cvsOf(strip);
            // The second index counts rows from the joint with the wing: row 1 decides the
            // tangent, row 2 the curvature. {3, 4} is beyond both, but where there is a corner,
            // column 3 is the third one from that other edge.
            for (const std::vector<Point>& points : {std::vector<Point>{{2, 1}},
                                                     {{0, 1}},
                                                     {{4, 1}},
                                                     {{2, 2}},
                                                     {{3, 2}},
                                                     {{1, 1}, {2, 2}},
                                                     {{0, 1}, {1, 1}, {3, 4}}})
                for (const Vector& by : {Vector(1.5, 0, 0), Vector(0, 0.5, 1.5)})
                    for (const int steps : {1, 5})
                        for (const bool typesPlaces : {false, true}) {
                            SCOPED_TRACE(testing::Message()
                                         << "order " << int(order) << (hasCorner ? ", two edges, " : ", ")
                                         << points[0].first << ' ' << points[0].second << ", " << steps
                                         << (typesPlaces ? " places" : " pulls"));
                            std::vector<std::pair<Point, Vector>> first;
                            for (const Point& point : points) first.emplace_back(point, at(strip, point));
                            for (int step = 1; step <= 2 * steps; ++step) {
                                // Goes up and down again. With 5 steps the shares are 1, 2, 3, 4,
                                // 5, 4, 3, 2, 1, 0, with one step they are 1, 0, so the last step
                                // ends at the start either way.
                                const int share = step <= steps ? step : 2 * steps - step;
                                auto places = first;
                                // Typed places are counted from where the points were at first.
                                // Pulls are counted from where the joint has left them by now,
                                // which may be elsewhere: with 5 steps and a pull of 1.5, that is
                                // five times 0.3 forth and five times 0.3 back.
                                for (auto& [point, place] : places)
                                    place = typesPlaces ? place + by * (double(share) / steps)
                                                        : at(strip, point) +
                                                              by * ((step <= steps ? 1. : -1.) / steps);
                                put(strip, places);
                                // Five degrees don't always follow such a pull, and that is told.
                                EXPECT_TRUE(align.command()->status == 0 || order == JointOrder::Change);
                            }
                            // Once the points are back the joint has to hold for Change too,
                            // whatever it said on the way.
                            EXPECT_EQ(align.command()->status, 0);
                            EXPECT_LT(off(strip, before), 1e-6);
                        }
        }
}

/// A leg leans as another one is pulled. Put back to where it was seen by then, it counts as put back.
TEST_F(PulledLegs, ComeBackInAnyOrder) {
    Dag_node *const wing = side(10, 110, 0.4), *const strip = shoulder(10, 110, 0.1);
    join(strip, JointOrder::Curvature, {{0, wing, 2}});
    const std::vector<double> before = cvsOf(strip);
    const Vector first = at(strip, {2, 1}), by(0.5, 0.5, 1);
    put(strip, {{{2, 1}, first + by}});
    // Read after the first pull, so this is not where the point was at the start. Putting it back
    // here must leave no pull of its own behind, or the strip would stay bent after the last step.
    const Vector leaning = at(strip, {3, 1});
    put(strip, {{{3, 1}, leaning + by}});
    put(strip, {{{3, 1}, leaning}});
    put(strip, {{{2, 1}, first}});
    EXPECT_LT(off(strip, before), 1e-6);
}

/// The neighbour may bend meanwhile, and the legs with it.
TEST_F(PulledLegs, ComeBackBesideOthersThatChange) {
    Dag_node *const wing = side(10, 110, 0.4), *const strip = shoulder(10, 110, 0.1);
    join(strip, JointOrder::Curvature, {{0, wing, 2}});
    const std::vector<double> before = cvsOf(strip);
    std::vector<std::pair<Point, Vector>> straight, bent;
    for (int i = 0; i <= 5; ++i)
        for (int j = 0; j <= 5; ++j) {
            straight.emplace_back(Point(i, j), at(wing, {i, j}));
            // Lifts y more towards the far rows and the middle columns. At column 2 of row 5,
            // which is on the joint, that is 0.6 + 1.5 = 2.1, and at the ends of that row 1.5.
            bent.emplace_back(Point(i, j), at(wing, {i, j}) + Vector(0, 0.1 * i * (5 - i) + 0.3 * j, 0));
        }
    for (const Point& point : {Point(2, 1), Point(0, 1), Point(3, 2)}) {
        const Vector by(0, 0.5, 1.5);
        put(strip, {{point, at(strip, point) + by}});
        put(wing, bent);
        // The pull is taken back as a difference, as the bent wing has carried the point away from
        // its old place. The wing is straightened after that, so the strip can match `before` only
        // if the pull was forgotten while the wing was bent.
        put(strip, {{point, at(strip, point) - by}});
        put(wing, straight);
        EXPECT_LT(off(strip, before), 1e-6) << point.first << ' ' << point.second;
    }
}

/// What the tangent plane leaves of a pull is all there.
TEST_F(PulledLegs, StayWhereTheyWerePut) {
    Dag_node *const wing = side(10, 110, 0), *const strip = shoulder(10, 110, 0.1);
    join(strip, JointOrder::Curvature, {{0, wing, 2}});
    for (const Point& point : {Point(2, 1), Point(3, 2)}) {
        // The direction of the joint near the point, from its neighbours in row 0, scaled to a
        // length of 1.5. Such a pull runs nearly within the tangent plane, so the joint has little
        // to take away from it. The point needs a column on either side.
        const Vector first = at(strip, point),
                     along = at(strip, {point.first + 1, 0}) - at(strip, {point.first - 1, 0});
        const Vector by = along * (1.5 / along.length());
        put(strip, {{point, first + by}});
        EXPECT_LT((at(strip, point) - first - by).length(), 0.05);
    }
}

/// Whichever of two panels gives way, and also where they move as wholes.
TEST_F(PulledLegs, OfPairsComeBack) {
    // Two roofs that share the line y = 60, the first from y = 0 and the second up to y = 90. The
    // wave lifts only the first, by up to 0.3, so there is a gap to close.
    const auto roof = [](double from, double to, double wave) {
        return panel([=](double s, int j) {
            const double x = 100 * s, y = std::lerp(from, to, j / 5.);
            return std::array{x, y, 80 - x * x / 900 - y * y / 250 + wave * std::cos(x / 40)};
        });
    };
    for (const int position : {ALIGN_FIRST, ALIGN_BOTH, ALIGN_MOVE_FIRST, ALIGN_MOVE_BOTH}) {
        Dag_node* const nodes[] = {roof(0, 60, 0.3), roof(60, 90, 0)};
        auto made = std::make_unique<AlignPair>();
        made->first = edge(nodes[0], 2), made->second = edge(nodes[1], 0), made->position = position;
        made->tangent = made->curvature = ALIGN_FIRST;
        MO_Command* const pair = MO_cmd_add(AlignPair::kNumber, std::move(made));
        ASSERT_TRUE(MO_cmd_install(pair));
        ASSERT_EQ(MO_cmd_execute(pair), 0);
        MSG_send_update();
        const std::vector<double> before[] = {cvsOf(nodes[0]), cvsOf(nodes[1])};
        // From row 5, which is the joint of the first panel, to row 2, which still has a say in
        // the curvature.
        for (const Point& point : {Point(2, 5), {2, 4}, {2, 3}, {2, 2}, {0, 5}, {0, 4}}) {
            SCOPED_TRACE(testing::Message()
                         << "position " << position << ", " << point.first << ' ' << point.second);
            const Vector first = at(nodes[0], point), pull(0, 0.3, 0.5);
            // The corners farthest from the joint, at y = 0 and y = 90. They would give away a
            // pull on one point that was taken for a move of the whole panel.
            const std::array ends{at(nodes[0], {5, 0}), at(nodes[1], {5, 5})};
            put(nodes[0], {{point, first + pull}});
            EXPECT_LT((at(nodes[0], {5, 0}) - ends[0]).length(), 1e-6) << "the rest stays";
            EXPECT_LT((at(nodes[1], {5, 5}) - ends[1]).length(), 1e-6) << "the rest stays";
            // A point of row 5 lies on the joint itself. If both panels may move, the pull is kept
            // and the joint goes along; in the other cases this asks nothing about where the point
            // ends up.
            if (position == ALIGN_MOVE_BOTH && point.second == 5) {
                EXPECT_LT((at(nodes[0], point) - first - pull).length(), 1e-3) << "the joint follows";
            }
            put(nodes[0], {{point, first}});
            for (const int i : {0, 1}) EXPECT_LT(off(nodes[i], before[i]), 1e-6);
        }
    }
}

/// Knots that the joint gives a panel for a while are no shape of its own.
TEST_F(PulledLegs, LeaveNoKnots) {
    Dag_node* const nodes[] = {shoulder(10, 110, 0.1), side(10, 110, 0.4)};
    const AlignPair& pair = joinHalfWay(nodes[0], nodes[1]);
    const std::vector<double> before[] = {cvsOf(nodes[0]), cvsOf(nodes[1])};
    bool hasKnots = false;
    // Four rounds, so that something small left behind by one of them would add up.
    for (int i = 0; i < 4; ++i) {
        put(nodes[0], {{{0, 0}, at(nodes[0], {0, 0}) + Vector(0, 0, 4)}});
        EXPECT_EQ(pair.command()->status, 0);
        // Read while the corner is pulled, as the knots have to be gone again once it is back.
        hasKnots |= DAG_get_zq_surface(nodes[0])->u.spans > 1;
        put(nodes[0], {{{0, 0}, at(nodes[0], {0, 0}) - Vector(0, 0, 4)}});
        for (const int k : {0, 1}) {
            // Has to come before `off`, which compares by index and needs the one span that both
            // panels had in `before`. An ASSERT ends the test here instead of going on with unlike
            // arrays.
            ASSERT_EQ(DAG_get_zq_surface(nodes[k])->u.spans, 1);
            EXPECT_LT(off(nodes[k], before[k]), 1e-6);
        }
    }
    EXPECT_TRUE(hasKnots) << "else this tests nothing";
}

/// They bend the neighbour, and would throw it away if they leaned.
TEST_F(PulledLegs, StayWhereEdgesArePulledHalfWay) {
    Dag_node *const strip = shoulder(10, 110, 0.1), *const wing = side(10, 110, 0.4);
    joinHalfWay(strip, wing);
    const Vector leg = at(strip, {2, 1});
    // Pulls the middle of the joint's own row by 1. The leg in the row behind may move by less
    // than a fifth of that.
    put(strip, {{{2, 0}, at(strip, {2, 0}) + Vector(0, 0, 1)}});
    EXPECT_LT((at(strip, {2, 1}) - leg).length(), 0.2);
}

/// Each pull starts from where the last one has left both panels.
TEST_F(PulledLegs, LeavePanelsNearAfterManyPulls) {
    for (const int seed : {9, 11, 20, 22}) {
        SCOPED_TRACE(seed);
        Dag_node* const nodes[] = {shoulder(10, 110, 0.1), side(10, 110, 0.4)};
        joinHalfWay(nodes[0], nodes[1]);
        std::mt19937 random(seed);
        // The standard lays down the numbers of mt19937 but not those of its distributions. With a
        // plain remainder, a seed makes the same pulls with each library.
        const auto oneOf = [&](int count) { return static_cast<int>(random() % count); };
        for (int i = 0; i < 40; ++i) {
            const int panel = oneOf(2), row = oneOf(4);
            // Rows 0 to 3 are counted from the joint, which is at row 0 of the shoulder but at row
            // 5 of the side, hence 5 - row. Columns are counted anew for each pull, since the
            // joint may have added knots.
            const Point point(oneOf(DAG_get_zq_surface(nodes[panel])->u.cvCount()), panel ? 5 - row : row);
            const auto by = [&] { return 0.01 * (oneOf(200) - 100); };
            // Drawn in statements of their own, as the order in which arguments are evaluated is
            // left open and would change the pulls. Each lies between -1 and 0.99.
            const double x = by(), y = by(), z = by();
            put(nodes[panel], {{point, at(nodes[panel], point) + Vector(x, y, z)}});
        }
        for (Dag_node* const node : nodes) {
            // Knots may stay after such pulls, but must not pile up. The panels start with
            // coordinates up to about 110, so 200 leaves room for drift and still catches one that
            // flies off.
            EXPECT_LE(DAG_get_zq_surface(node)->u.spans, 8);
            for (const double number : cvsOf(node)) EXPECT_LT(std::abs(number), 200);
        }
    }
}
