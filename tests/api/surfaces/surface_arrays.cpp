// Surfaces from knots and control vertices: what comes of them, and what is turned down.
#include <cmath>

#include "../surfaces.h"
#include "nurbs/records.h"
#include "vorel/VoSurfaceExt.h"

namespace {

using namespace surface_tests;

// The length of a span that is too short to count, though its knots still rise.
constexpr double kTiny = 1e-9;

/// Five by four vertices of a cubic and a quadric.
Arrays open(bool ofSpans) {
    // Knots of spans name each end of a span once. There are as many vertices as spans and degree
    // together: 2 + 3 = 5 in u and 2 + 2 = 4 in v.
    Arrays a{{3, 2}, {kOpen, kOpen}, {}, {5, 4}, {}, ofSpans};
    if (ofSpans) {
        a.knots[0] = {0, 1, 2};
        a.knots[1] = {0, 1, 3};
    } else {
        // Whole knot vectors repeat both ends degree + 1 times and have count + degree + 1 knots:
        // 5 + 3 + 1 = 9 here and 4 + 2 + 1 = 7 in v.
        a.knots[0] = {0, 0, 0, 0, 1, 2, 2, 2, 2};
        a.knots[1] = {0, 0, 0, 1, 3, 3, 3};
    }
    a.setPoints();
    return a;
}

/// Five rows round in each direction, cubic.
Arrays periodic(bool ofSpans) {
    Arrays a{{3, 3}, {kPeriodic, kPeriodic}, {}, {5, 5}, {}, ofSpans};
    // Five spans need five rows, as the rows of a period are given once.
    for (auto& knots : a.knots) knots = {0, 1, 2, 3, 4, 5};
    if (!ofSpans) {
        // Whole vectors want the first three rows again at the end, 5 + 3 = 8, and with them 8 + 3
        // + 1 = 12 knots. These go on by three beyond each end of the period from 0 to 5, at the
        // spacing of the other side.
        a.count[0] = a.count[1] = 8;
        for (auto& knots : a.knots) knots = {-3, -2, -1, 0, 1, 2, 3, 4, 5, 6, 7, 8};
    }
    a.setPoints();
    return a;
}

TEST_F(Surfaces, AreTheSameFromBothKindsOfKnots) {
    for (const auto make : {open, periodic}) {
        VoSurface whole, ofSpans;
        ASSERT_EQ(make(false).create(whole), kSuccess);
        ASSERT_EQ(make(true).create(ofSpans), kSuccess);
        EXPECT_EQ(Shape::of(whole), Shape::of(ofSpans));
        EXPECT_EQ(whole.uForm(), make == open ? kOpen : kPeriodic);
        EXPECT_EQ(ofSpans.vForm(), whole.uForm());
        whole.deleteObject();
        ofSpans.deleteObject();
    }
}

TEST_F(Surfaces, AnswerTheirNumbers) {
    // Holds a pair of getters with what they should answer, so that u and v are checked alike and
    // a failure names the pair.
    struct Expected {
        const char* name;
        int u, v;
        int (VoSurface::*ofU)() const;
        int (VoSurface::*ofV)() const;
    };
    const auto expectAll = [](const VoSurface& surface, std::initializer_list<Expected> all) {
        for (const Expected& each : all) {
            EXPECT_EQ((surface.*each.ofU)(), each.u) << each.name;
            EXPECT_EQ((surface.*each.ofV)(), each.v) << each.name;
        }
    };
    VoSurface surface;
    ASSERT_EQ(open(true).create(surface), kSuccess);
    expectAll(surface, {{"degree", 3, 2, &VoSurface::uDegree, &VoSurface::vDegree},
                        {"spans", 2, 2, &VoSurface::uNumberOfSpans, &VoSurface::vNumberOfSpans},
                        {"knots", 3, 3, &VoSurface::uNumberOfKnots, &VoSurface::vNumberOfKnots},
                        {"all knots", 7, 5, &VoSurface::realuNumberOfKnots, &VoSurface::realvNumberOfKnots},
                        {"CVs", 5, 4, &VoSurface::uNumberOfCVs, &VoSurface::vNumberOfCVs}});
    // Has room for more than is asked for. The v direction has the three knots of its two spans.
    double knots[7];
    EXPECT_EQ(surface.vKnotVector(knots), kSuccess);
    EXPECT_THAT(std::vector(knots, knots + 3), testing::ElementsAre(0, 1, 3));
    EXPECT_EQ(surface.uKnotVector(nullptr), kInvalidArgument);
    surface.deleteObject();

    ASSERT_EQ(periodic(true).create(surface), kSuccess);
    // The rows of a period count once, or with the three that a cubic repeats: 5 + 3 = 8.
    expectAll(surface, {{"CVs", 5, 5, &VoSurface::uNumberOfCVs, &VoSurface::vNumberOfCVs},
                        {"with repeats", 8, 8, &VoSurface::uNumberOfCVsInclMultiples,
                         &VoSurface::vNumberOfCVsInclMultiples}});
    surface.deleteObject();
}

/// One way to spoil the numbers, and the errors that it has in u and in v.
struct Flaw {
    const char* name;
    Arrays (*good)(bool ofSpans);
    // Gets good arrays of either kind and changes them in one direction, 0 for u and 1 for v.
    // Where a flaw exists for one kind alone, it leaves the other as it is.
    void (*spoil)(Arrays& arrays, int direction);
    // A 0 makes the test skip the case.
    int errors[2];         ///< by whole knot vectors
    int errorsOfSpans[2];  ///< 0: it makes a surface
};

/// Spreads a value over a whole row across a direction.
void setRow(Arrays& a, int direction, int row, const Row& value) {
    // Holds the row in its own direction and runs over the count of the other one.
    for (int i = 0; i < a.count[1 - direction]; ++i) (direction ? a.at(i, row) : a.at(row, i)) = value;
}

const Flaw kFlaws[] = {
    {"too few vertices",
     open,
     [](Arrays& a, int d) { a.count[d] = a.degree[d]; },
     {47020, 47021},
     {47000, 47001}},
    {"one knot too many",
     open,
     [](Arrays& a, int d) {
         // 9 lies above the last knots, 2 and 3, so they still rise and nothing but their number
         // is wrong.
         if (a.ofSpans) a.knots[d].push_back(9);
     },
     {0, 0},
     {47002, 47003}},
    {"a knot that falls back",
     open,
     [](Arrays& a, int d) { a.knots[d][a.ofSpans ? 1 : a.degree[d] + 1] = 9; },
     {47022, 47023},
     {47004, 47005}},
    {"a knot at infinity",
     open,
     [](Arrays& a, int d) { a.knots[d].back() = INFINITY; },
     {47022, 47023},
     {47004, 47005}},
    {"an empty first span",
     open,
     [](Arrays& a, int d) {
         // The first span now goes from 0 to 1e-9. The knots still rise, so it is the length that
         // is turned down, not their order.
         if (a.ofSpans) a.knots[d][1] = kTiny;
     },
     {0, 0},
     {47006, 47007}},
    {"an empty last span",
     open,
     [](Arrays& a, int d) {
         // In u this gives 0, 2, 2, whose second span has no length.
         if (a.ofSpans) a.knots[d][1] = a.knots[d][2];
     },
     {0, 0},
     {47006, 47007}},
    {"a loose start",
     open,
     [](Arrays& a, int d) {
         // The first of the repeated knots at the start moves away from the others, so the end is
         // no longer held by all of them.
         if (!a.ofSpans) a.knots[d][0] = -1;
     },
     {47024, 47027},
     {0, 0}},
    {"a loose end",
     open,
     [](Arrays& a, int d) {
         if (!a.ofSpans) a.knots[d].back() += 1;
     },
     {47024, 47027},
     {0, 0}},
    {"knots that don't repeat",
     periodic,
     [](Arrays& a, int d) {
         // The last knot goes from 8 to 9, so the last interval is 2 long while the one a period
         // earlier, from 2 to 3, is 1.
         if (!a.ofSpans) a.knots[d].back() += 1;
     },
     {47025, 47028},
     {0, 0}},
    {"no form", open, [](Arrays& a, int d) { a.form[d] = kInvalidCurve; }, {47026, 47029}, {47011, 47015}},
    {"closed with its ends apart",
     open,
     [](Arrays& a, int d) { a.form[d] = kClosed; },
     {47030, 47035},
     {47008, 47012}},
    {"two spans in a period",
     periodic,
     [](Arrays& a, int d) {
         // The degree is lowered along with the spans, since two spans under a cubic would be
         // wrong in a second way. Whole vectors get 2 + 2 = 4 rows and 4 + 2 + 1 = 7 knots.
         const int degree = a.degree[d] = 2;
         a.count[d] = a.ofSpans ? 2 : 2 + degree;
         a.knots[d] = a.ofSpans ? std::vector<double>{0, 1, 2} : std::vector<double>{-2, -1, 0, 1, 2, 3, 4};
         a.setPoints();
     },
     {47031, 47036},
     {47009, 47013}},
    {"a degree above the spans of a period",
     periodic,
     [](Arrays& a, int d) {
         // Three spans are enough for a period but fewer than the degree of 4. Whole vectors get 3
         // + 4 = 7 rows and 7 + 4 + 1 = 12 knots, so the counts agree.
         a.degree[d] = 4;
         a.count[d] = a.ofSpans ? 3 : 7;
         a.knots[d] = {0, 1, 2, 3};
         if (!a.ofSpans) a.knots[d] = {-4, -3, -2, -1, 0, 1, 2, 3, 4, 5, 6, 7};
         a.setPoints();
     },
     {47032, 47037},
     {47010, 47014}},
    {"rows that don't repeat",
     periodic,
     [](Arrays& a, int d) {
         // Row 5 is row 0 a period later and keeps its old place, so the two differ. The weight of
         // 1 keeps this from being an error of weights.
         if (!a.ofSpans) setRow(a, d, 0, {9, 9, 9, 1});
     },
     {47033, 47038},
     {0, 0}},
    {"a weight of 0", open, [](Arrays& a, int) { a.points[7][3] = 0; }, {47040, 47040}, {47016, 47016}},
};

TEST_F(Surfaces, TurnDownWhatMakesNone) {
    // This one has a node, so replace() is tried on a surface in use. It must come out of each
    // refusal with the shape it had.
    VoSurface inScene;
    VoSurfaceNode node;
    ASSERT_EQ(open(true).create(inScene), kSuccess);
    ASSERT_EQ(node.create(&inScene), kSuccess);
    const Shape before = Shape::of(inScene);

    for (const Flaw& flaw : kFlaws)
        for (const int direction : {0, 1})
            for (const bool ofSpans : {false, true}) {
                const int error = (ofSpans ? flaw.errorsOfSpans : flaw.errors)[direction];
                if (!error) continue;
                // Made anew each time, because spoil() changes the arrays and one flaw must not
                // meet another.
                Arrays arrays = flaw.good(ofSpans);
                flaw.spoil(arrays, direction);
                VoSurface surface;
                // Clears what the case before left, so the number read below comes from this call.
                // replace() is called after it has been read.
                VoStatusHandler::clear();
                EXPECT_EQ(arrays.create(surface), kInvalidArgument) << flaw.name;
                EXPECT_EQ(VoStatusHandler::statusErrorNumber(), error) << flaw.name;
                EXPECT_FALSE(VoIsValid(&surface)) << flaw.name;
                EXPECT_EQ(arrays.replace(inScene), kInvalidArgument) << flaw.name;
                EXPECT_EQ(Shape::of(inScene), before) << flaw.name;
            }
}

TEST_F(Surfaces, HaveNoKnotMoreOftenThanTheirDegree) {
    const auto withKnots = [](int direction, bool ofSpans) {
        // Begins flat, with one span each way, and gives one direction the knot 1 twice, which a
        // degree of 1 doesn't allow. Four spans, one of them empty, and the degree make 5
        // vertices.
        Arrays a{{1, 1}, {kOpen, kOpen}, {{0, 1}, {0, 1}}, {2, 2}, {}, ofSpans};
        a.count[direction] = 5;
        a.knots[direction] = {0, 1, 1, 2, 3};
        // Repeats both ends once more for whole vectors, so u becomes 0, 0, 1, 1, 2, 3, 3 with 5 +
        // 1 + 1 = 7 knots.
        if (!ofSpans)
            for (auto& knots : a.knots) knots.insert(knots.begin(), 0), knots.push_back(knots.back());
        a.setPoints();
        return a;
    };
    VoSurface surface;
    for (const bool ofSpans : {false, true}) {
        VoStatusHandler::clear();
        // The same fault is answered differently: in u by a plain failure without a number, in v
        // as an invalid argument with one.
        EXPECT_EQ(withKnots(0, ofSpans).create(surface), kFailure);
        EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 0);
        EXPECT_EQ(withKnots(1, ofSpans).create(surface), kInvalidArgument);
        EXPECT_EQ(VoStatusHandler::statusErrorNumber(), ofSpans ? 47017 : 47041);
    }
    EXPECT_EQ(surface.create(3, 2, kOpen, kOpen, nullptr, nullptr, 5, 4, nullptr), kInvalidArgument);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 47019);
    for (const int degree : {-2, 0, 1000}) {
        Arrays odd = open(true);
        // Changes the degree and leaves knots and counts alone. Negative, zero and huge degrees
        // must all be refused.
        odd.degree[1] = degree;
        EXPECT_EQ(odd.create(surface), kInvalidArgument) << degree;
    }
    for (const double number : {INFINITY, NAN}) {
        Arrays odd = open(true);
        odd.points[7][1] = number;
        EXPECT_EQ(odd.create(surface), kInvalidArgument) << number;
    }
}

TEST_F(Surfaces, CanBeForcedWithLooseEnds) {
    Arrays loose = open(false);
    // Nine knots as in open(), but none repeated at the ends, which create() turns down as a loose
    // start.
    loose.knots[0] = {0, 1, 2, 3, 4, 5, 6, 7, 8};
    const auto force = [&] {
        std::unique_ptr<VoSurface> surface;
        // give() hands the arrays to the callback for their kind. These are whole vectors, so the
        // second one stands for a kind that doesn't occur, and fails.
        loose.give([&](auto... all) { return surface.reset(VoSurfaceExt::forceCreate(all...)), kSuccess; },
                   [](auto...) { return kFailure; });
        return surface;
    };
    std::unique_ptr<VoSurface> surface = force();
    ASSERT_NE(surface, nullptr);
    // The outermost knot at each end is left out: 0 to 8 went in and 1 to 7 are kept.
    EXPECT_THAT(Shape::of(*surface).knots[0], testing::ElementsAre(1, 2, 3, 4, 5, 6, 7));
    surface->deleteObject();
    // The knot after it is 5, so the vector falls back. Forcing forgives loose ends but not this.
    loose.knots[0][4] = 9;
    EXPECT_EQ(force(), nullptr);
}

}  // namespace
