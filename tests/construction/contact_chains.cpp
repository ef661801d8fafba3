/*
 * Checks chains of contacts, curves joined end to end: where a piece goes and which way it is
 * turned, when a chain counts as closed, and what curve comes out of it. The tests put line nodes
 * or surfaces into a scene, wrap them as contacts or picks and hand them, in some tests shuffled,
 * to a MoMultiContact. Its order, its evaluators and its joined space or uv curve are then
 * compared with places worked out by plain arithmetic.
 */
#include "construction/contacts/contact_chain.h"

#include <gmock/gmock.h>

#include <ctime>
#include <numbers>
#include <numeric>
#include <random>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "application/tolerances.h"
#include "base/report.h"
#include "construction/contacts/pick_item.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using namespace scene_test;
using qxDMD::PickItem;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

// GoogleTest makes a new fixture for each test, so random starts from the same seed every time and
// a failing order comes up again with the same library.
struct ContactChains : Scene {
    static DagNodeInstance add(Dag_node* node) {
        DAG_insert_below(VO_getWorld(), node);
        return DagNodeInstance(node);
    }
    static MoContact line(Point from, Point to) {
        return MoContact(add(DAG_new_spline_node(zq_bs_line_2pt(from.data(), to.data()))));
    }
    static Point end(const MoContact& contact, MoContact::End end) { return contact.evaluateEnd(end)->point; }
    std::mt19937 random{7};
};

/// One side of a regular polygon about the z axis, as an edge of a trimmed surface that leans outwards.
PickItem polygonSide(int side, int count, double radius) {
    const auto corner = [&](int k) {
        const double angle = 2 * std::numbers::pi * k / count;
        return Point(radius * std::cos(angle), radius * std::sin(angle), 0);
    };
    const Vector along = corner(side + 1) - corner(side);
    // U and V are solved for so that the trim corners land on the polygon: (0.2, 0.3) maps to
    // corner(side), and the step of 0.6 in u and 0.3 in v to (0.8, 0.6) adds exactly along. The z
    // part of V makes the sheet lean.
    const Vector V = (corner(side) - Point()) / radius + Vector(0, 0, 2), U = (along - 0.3 * V) / 0.6;
    const Point origin = corner(side) - 0.2 * U - 0.3 * V;
    zq_surface* surface = zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    surface->u.knots = surface->v.knots = {0, 1};
    for (int i = 0; i < 2; ++i)
        for (int j = 0; j < 2; ++j) std::copy_n((origin + i * U + j * V).data(), 3, surface->cv(i, j));
    const DagNodeInstance node = ContactChains::add(DAG_new_surface_node(surface));
    zq_face* face =
        face_tests::makeFace(surface, {face_tests::makeLoop({{0.2, 0.3}, {0.8, 0.6}, {0.4, 0.9}})}).release();
    zq_tedge* edge = face->outer->first;
    // The loop comes as one edge with its corners at whole parameters. Dividing at 1, and then the
    // later piece at 2, leaves an edge per side, of which the first is the polygon's.
    for (const double corner : {1, 2}) EXPECT_TRUE(edge = zq_te_divide(edge, corner));
    EXPECT_TRUE(DAG_add_zq_face(node.node(), face));
    return PickItem(node, face->outer->first);
}

TEST_F(ContactChains, PickedEdgesOfTrimmedSurfacesAreOneCurve) {
    constexpr int kSides = 12;
    const double side = 2 * 5 * std::sin(std::numbers::pi / kSides);
    std::vector<PickItem> picked;
    for (int i = 0; i < kSides; ++i) picked.push_back(polygonSide(i, kSides, 5));
    for (const bool lasting : {false, true}) {
        std::ranges::shuffle(picked, random);
        MoMultiContact chain;
        ASSERT_TRUE(chain.addItems(picked, lasting));
        ASSERT_TRUE(chain.isContinuous() && chain.isClosed() && chain.isComplete());
        EXPECT_FALSE(chain.isSmooth());
        EXPECT_FALSE(chain.commonSurface());
        EXPECT_TRUE(chain[0].sameRecord(&std::as_const(chain)[0]));

        // It begins with the first one, and runs that one's way.
        const Point start = end(chain[0], MoContact::Start);
        // These two describe the expected polygon from whichever corner and in whichever direction
        // the chain came out. The z of the cross product is positive if the first piece runs
        // counterclockwise; turn is then 30 degrees, else -30.
        const double first = std::atan2(start.y(), start.x()),
                     turn =
                         2 * std::numbers::pi / kSides *
                         (cross(start - Point(), end(chain[0], MoContact::Last) - Point()).z() > 0 ? 1 : -1);
        const auto placeAt = [&](double share) {
            // The cap keeps share 1 on the last side: corner 11 and a remainder of 1 give its end,
            // where 12 would begin a thirteenth. Share 0.3 gives 3.6, so 0.6 along the side after
            // corner 3.
            const double corner = std::min(std::floor(share * kSides), kSides - 1.0);
            const auto at = [&](double k) {
                return Point(5 * std::cos(first + k * turn), 5 * std::sin(first + k * turn), 0);
            };
            return at(corner) + (share * kSides - corner) * (at(corner + 1) - at(corner));
        };
        const auto curve = chain.spaceCurve();
        ASSERT_TRUE(curve);
        EXPECT_NEAR(zq_len_bs(curve.get(), 1e-9), kSides * side, 1e-6);
        for (int i = 0; i <= 100; ++i) {
            const double share = i / 100.0;
            const auto frame = chain.evaluateFrame(share);
            ASSERT_TRUE(frame);
            EXPECT_LT(distance(frame->point, placeAt(share)), 1e-6) << share;
            // The tangent is one side long, not the twelve sides that a derivative by share would
            // give: it is taken in the pieces' own parameter.
            EXPECT_NEAR(frame->tangent.length(), side, 1e-6) << "each piece as fast as the first";
            EXPECT_NEAR(dot(frame->normal, frame->tangent), 0, 1e-6);
            EXPECT_NEAR(*chain.lengthFractionAt(share, 1e-9), share, 1e-6);
            Point joined;
            zq_eval_bs_0(share, curve.get(), joined.data());
            EXPECT_LT(distance(joined, frame->point), 1e-6);

            const double between = (i % kSides + 0.3) / kSides;
            const Point far = Point() + 3 * (placeAt(between) - Point()) + Vector(0, 0, 1);
            const auto nearest = chain.closestPoint(far);
            ASSERT_TRUE(nearest);
            double least = HUGE_VAL;
            // Brute force to compare with: 100 samples per side lie about 0.026 apart, so the best
            // is within 0.013 of the true foot. From some 10 away that adds less than 0.00001, far
            // below the 1e-3 allowed.
            for (int k = 0; k <= 1200; ++k) least = std::min(least, distance(far, placeAt(k / 1200.0)));
            EXPECT_NEAR(nearest->distance, least, 1e-3);
            EXPECT_LT(distance(nearest->point, placeAt(nearest->fraction)), 1e-6);
        }
        EXPECT_FALSE(chain.pointAtFraction(1.01) || chain.pointAtFraction(-0.01));
    }
    // A side of a pentagon of radius 50 touches none of the twelve. The whole call has to fail and
    // leave the chain empty, without the pieces that did fit.
    picked.push_back(polygonSide(0, 5, 50));
    MoMultiContact chain;
    EXPECT_FALSE(chain.addItems(picked));
    EXPECT_TRUE(chain.empty());
}

TEST_F(ContactChains, GrowAtBothEnds) {
    MoMultiContact chain;
    ASSERT_TRUE(chain.add(line({1, 0, 0}, {2, 0, 0})));
    // The cases build on one another, so their order matters. The chain starts as x = 1 to 2; 2 to
    // 5 goes behind it, 0 to 1 in front, and the line from the origin to (0, 3, 0) must be turned
    // to end where the chain starts.
    const struct {
        MoContact contact;
        size_t place;
        bool reversed;
    } cases[] = {{line({2, 0, 0}, {5, 0, 0}), 1, false},
                 {line({0, 0, 0}, {1, 0, 0}), 0, false},
                 {line({0, 0, 0}, {0, 3, 0}), 0, true},
                 {line({0, 3, 0}, {5, 0, 0}), 0, true}};  // it closes the chain: the start comes first
    for (const auto& [contact, place, reversed] : cases) {
        const size_t before = chain.count();
        ASSERT_TRUE(chain.add(contact));
        ASSERT_EQ(chain.count(), before + 1);
        EXPECT_EQ(chain.indexOf(contact), place);
        EXPECT_EQ(chain[place].isReversed(), reversed);
        EXPECT_TRUE(chain[place].isChained());
    }
    EXPECT_TRUE(chain.isClosed());
    EXPECT_FALSE(chain.isClosedSmooth());
    // Three later pieces went in front, so its place has moved from 1 to 4. It is three times as
    // long as the first piece, and its domain was stretched to 3 to keep the same speed.
    const size_t faster = *chain.indexOf(cases[0].contact);
    EXPECT_NEAR(chain[faster].domain()->to - chain[faster].domain()->from, 3, 1e-12);
    chain.normalizeParameter();
    EXPECT_NEAR(chain.totalParameterLength(), 1, 1e-12);

    EXPECT_FALSE(chain.add(line({9, 9, 9}, {8, 8, 8})));
    MoMultiContact straight;
    straight.append(line({0, 0, 0}, {1, 0, 0}));
    EXPECT_FALSE(straight.add(line({1, 0, 0}, {1, 1, 0}), {.tangents = true})) << "a corner";
    const qx::ReportCapture report;
    EXPECT_FALSE(straight.add(MoContact()));
    EXPECT_EQ(report.text(), "contact has no curve\n");
}

TEST_F(ContactChains, KeepWhatDoesntJoin) {
    const MoContact apart = line({9, 9, 9}, {8, 8, 8}), a = line({0, 0, 0}, {1, 0, 0}),
                    b = line({1, 0, 0}, {2, 0, 0}), c = line({2, 0, 0}, {3, 0, 0});
    // Here c touches nothing until b is in, so a single pass in the given order would miss it. The
    // run a, b, c comes first, and apart is kept behind it rather than dropped.
    const MoMultiContact chain(std::vector{a, apart, c, b});
    ASSERT_EQ(chain.count(), 4);
    for (int i = 0; const MoContact& expected : {a, b, c, apart})
        EXPECT_TRUE(chain[i++].sameRecord(&expected)) << i;
    EXPECT_FALSE(chain.isContinuous());
    EXPECT_FALSE(chain.spaceCurve());
}

TEST_F(ContactChains, RingsBeginWithWhatClosesThem) {
    constexpr int kSides = 7;
    std::vector<MoContact> sides;
    for (int i = 0; i < kSides; ++i) {
        const auto corner = [](int k) { return Point(std::cos(k * 0.9), std::sin(k * 0.9), 0); };
        // Corners 0.9 radians apart reach 5.4 at the seventh, short of a full turn, so the last
        // side is led back to corner 0.
        sides.push_back(line(corner(i), i + 1 < kSides ? corner(i + 1) : corner(0)));
    }
    for (int trial = 0; trial < 50; ++trial) {
        std::ranges::shuffle(sides, random);
        MoMultiContact added;
        std::vector<MoContact> left = sides;
        // A pass offers the leftover sides in turn and takes out those that were added; one that
        // adds nothing ends the loop.
        while (std::erase_if(left, [&](const MoContact& side) { return added.add(side); }) > 0) {
        }
        ASSERT_EQ(added.count(), kSides);
        const MoMultiContact built(sides);
        // Building in one go must give the same order as adding piece by piece, including which
        // end the closing side goes to.
        for (int i = 0; i < kSides; ++i) ASSERT_TRUE(built[i].sameRecord(&added[i])) << trial << ' ' << i;
    }
}

/// Wherever the gap is, and whichever side comes first.
TEST_F(ContactChains, RingsCloseOverSmallGaps) {
    const Point corners[] = {{0, 0, 0}, {10, 0, 0}, {10, 6, 0}, {0, 6, 0}};
    const double limit = get_max_continuity_gap();
    for (const double gap : {0., 1e-6, 5e-5, limit / 2, 2 * limit})
        for (int first = 0; first < 4; ++first) {
            std::vector<MoContact> sides;
            // Just the start of side 0 is lifted, so it misses the end of side 3 by gap. That
            // joint falls between the ends of the list when first is 0, and within the list
            // otherwise.
            for (int i = first; i < first + 4; ++i)
                sides.push_back(
                    line(corners[i % 4] + Vector(0, 0, i % 4 == 0 ? gap : 0), corners[(i + 1) % 4]));
            const MoMultiContact ring(sides);
            EXPECT_EQ(ring.isContinuous() && ring.isClosed(), gap <= limit) << gap << ' ' << first;
            const auto curve = gap <= limit ? ring.spaceCurve() : nullptr;
            if (!curve) continue;
            const int last = curve->cvCount() - 1;
            // The comparison is exact: ends that are merely within tolerance of each other don't
            // pass.
            EXPECT_TRUE(std::equal(curve->cv(0), curve->cv(0) + 3, curve->cv(last))) << gap << ' ' << first;
        }
    // The ends of this line lie within the limit of each other, yet a lone short line is no ring.
    EXPECT_FALSE(MoMultiContact(std::vector{line({0, 0, 0}, {limit / 2, 0, 0})}).isClosed());
}

TEST_F(ContactChains, SmallGapsAreClosed) {
    const double gap = get_max_continuity_gap() / 2;
    const MoMultiContact chain(std::vector{line({0, 0, 0}, {1, 0, 0}), line({1, gap, 0}, {2, 0, 0})});
    const auto curve = chain.spaceCurve();
    ASSERT_TRUE(curve);
    EXPECT_EQ(curve->cvCount(), 3);
    // Two straight pieces share the middle control point. Its y is the 0 of the first piece's end,
    // so the start of the second one gives way.
    EXPECT_EQ(curve->cv(1)[1], 0);
    EXPECT_EQ(curve->start(), 0);
    EXPECT_EQ(curve->end(), 1);
}

TEST_F(ContactChains, GoAroundSurfacesThatNoNodeShows) {
    const auto sheet = std::shared_ptr<const zq_surface>(face_tests::makePlane(5, 10));
    const auto sides = MO_contacts_around(sheet);
    const double middles[4][2] = {{5, 10}, {10, 5}, {5, 0}, {0, 5}};
    for (int i = 0; i < 4; ++i) {
        EXPECT_TRUE(sides[i].isFullIsoparam() && sides[i].hasPlace());
        EXPECT_LT(distance(*sides[i].middlePoint(), Point(middles[i][0], middles[i][1], 0)), 1e-9);
        EXPECT_EQ(sides[i].surface(true), sheet.get());
        EXPECT_FALSE(sides[i].sameRecord(&sides[(i + 1) % 4]));
    }
    const MoMultiContact chain(sides);
    EXPECT_TRUE(chain.isClosed());
    EXPECT_NEAR(*chain.lengthFractionAt(0.25, 1e-9), 0.25, 1e-9);
    EXPECT_FALSE(MO_contacts_around(nullptr)[0].isValid());

    const double from[] = {0, 0, 0}, to[] = {sheet->u.end(), sheet->v.end(), 0};
    // The curve is made without a node; its spline runs in u and v from corner to corner, and the
    // sheet comes from the contact.
    MO_Curve_on_Surface* diagonal = MO_cos_alloc(nullptr);
    diagonal->spline = zq_bs_line_2pt(from, to);
    const MoContact across(sheet, diagonal);
    EXPECT_TRUE(across.hasPlace());
    EXPECT_LT(distance(*across.middlePoint(), Point(5, 5, 0)), 1e-9);
    MO_cos_free(&diagonal);
}

TEST_F(ContactChains, OnOneSurfaceRunInItsParameters) {
    const double bottom[3] = {}, top[] = {0, 0, 1};
    const DagNodeInstance pipe = add(DAG_new_surface_node(zq_srf_cyl(bottom, top, 2)));
    const zq_surface& surface = *DAG_get_zq_surface(pipe.node());
    const double u0 = surface.u.start(), u1 = surface.u.end(), v1 = surface.v.end(), middle = (u0 + u1) / 2;
    const auto on = [&](double u, double v, double toU, double toV) {
        const double from[] = {u, v, 0}, to[] = {toU, toV, 0};
        return MoContact(pipe, DAG_create_curve_on_surface(pipe.node(), zq_bs_line_2pt(from, to)));
    };
    // In space u0 and u1 are the same line, the seam. Both curves climb to (middle, v1), one from
    // either side, so the chain turns falling round and u runs evenly from u0 to u1.
    const MoContact rising = on(u0, 0, middle, v1), falling = on(u1, 0, middle, v1);
    const MoMultiContact chain(std::vector{rising, falling});
    ASSERT_TRUE(chain.commonSurface());
    EXPECT_EQ(chain[0].surface(true), chain[1].surface(true)) << "one copy is enough";
    const auto curve = chain.uvCurve();
    ASSERT_TRUE(curve);
    EXPECT_EQ(curve->dim, 2);
    for (int i = 0; i <= 100; ++i) {
        const Point uv = *chain.uvPointAtFraction(i / 100.0);
        double joined[2];
        zq_eval_bs_0(i / 100.0, curve.get(), joined);
        EXPECT_NEAR(uv.x(), joined[0], 1e-9);
        EXPECT_NEAR(uv.x(), std::lerp(u0, u1, i / 100.0), 1e-9);
        const Point place = *chain.pointAtFraction(i / 100.0);
        EXPECT_NEAR(std::hypot(place.x(), place.y()), 2, 1e-9);
    }
    // The same ends meet across the seam too: the curve runs on beyond it.
    const auto across = MoMultiContact(std::vector{falling, on(u0, 0, u0, v1)}).uvCurve();
    ASSERT_TRUE(across);
    for (int i = 0; i < 100; ++i) {
        double here[2], next[2];
        zq_eval_bs_0(std::lerp(across->start(), across->end(), i / 100.0), across.get(), here);
        zq_eval_bs_0(std::lerp(across->start(), across->end(), (i + 1) / 100.0), across.get(), next);
        // A leap of a whole turn between neighbouring samples would be u1 - u0, fifty times the
        // share that u has in this bound.
        EXPECT_LT(std::hypot(next[0] - here[0], next[1] - here[1]), (u1 - u0 + 2 * v1) / 50);
    }
}

TEST_F(ContactChains, AHundredThousandContactsTakeNoLongerEach) {
    const auto seconds = [this](int count) {
        std::vector<int> order(count);
        std::iota(order.begin(), order.end(), 0);
        std::ranges::shuffle(order, random);
        std::vector<MoContact> pieces;
        for (const int k : order) {
            double from[] = {1.0 * k, k % 2 * 1.0, 0}, to[] = {k + 1.0, (k + 1) % 2 * 1.0, 0};
            // Neighbouring k share a corner of a zigzag between y = 0 and y = 1. Multiples of 3
            // are made the other way round, so the build has to turn pieces as well as sort them.
            Dag_node* node = DAG_new_spline_node(k % 3 ? zq_bs_line_2pt(from, to) : zq_bs_line_2pt(to, from));
            pieces.emplace_back(add(node));
        }
        // The nodes exist by now, so the time covers the build, the joined curve and the
        // evaluations.
        const std::clock_t start = std::clock();  // others may be at work on the machine
        MoMultiContact chain;
        EXPECT_TRUE(chain.build(std::move(pieces)));
        const auto curve = chain.spaceCurve();
        EXPECT_TRUE(curve && curve->spans == count);
        for (int i = 0; i < 100; ++i) EXPECT_TRUE(chain.pointAtFraction(i / 100.0));
        return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    };
    const double few = seconds(5000), many = seconds(100000);
    // Work that grew with the square of the count would take 400 times as long, well over the 150
    // allowed. The half second helps where few is too short to measure well.
    EXPECT_LT(many, 150 * few + 0.5) << "20 times as many";
    RecordProperty("seconds", std::to_string(many));
}

}  // namespace
