// Every way in which the operations of curves fail with an error of their own.
#include <climits>
#include <cmath>
#include <functional>
#include <limits>

#include "../curve_fixture.h"
#include "nurbs/records.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoTM.h"

namespace {

// Checks failures of curve operations from tables: a row holds an operation, the status it must
// return and the error number it must leave. expectAll runs a table in order, so rows that share a
// curve rely on the refusals before them having changed nothing. Curves are prepared in states
// that different checks catch: without a node, with one, periodic, of a single point or empty.
// Some records are also damaged directly, to reach errors that lie behind the checks of arguments.
struct Row {
    int error;
    VoStatusCode status;
    std::function<VoStatusCode()> fails;
};

/// A curve that bounds a face, as far as its makers can tell.
struct FaceCurve : VoCurve {
    // The makers ask the wrapper for its type before they look at the arguments, so createArc
    // reports 14028 for such a curve even with a null point.
    VoObjectType type() const override { return kFaceType; }
};

class CurveErrors : public Curves {
 protected:
    ~CurveErrors() override {
        // These have no node that would take them along, so they are deleted by hand. A test may
        // have filled only some of them, or none, so the status is not looked at. The curve called
        // shown is left out, as it goes under a node.
        for (VoObject* each : std::initializer_list<VoObject*>{&loose, &periodic, &point, &broken, &bare})
            each->deleteObject();
    }

    void expectAll(const std::vector<Row>& rows) {
        for (const Row& row : rows) {
            // Without this a number left by the row before could pass for this one's. It also
            // gives rows with error 0 a meaning: the operation fails without setting a number.
            VoStatusHandler::clear();
            // The number is printed with a failure because it is the only thing that tells one row
            // from another.
            EXPECT_EQ(row.fails(), row.status) << row.error;
            EXPECT_EQ(VoStatusHandler::statusErrorNumber(), row.error);
        }
    }
    // The record behind the wrapper, through which tests write values that the public operations
    // would refuse.
    static zq_spline* splineOf(const VoCurve& curve) { return VoFriend::getSplinePtr(&curve); }

    VoCurve loose, shown, periodic, point, broken, bare;
    VoCurveNode node;
};

constexpr double kPoints[][4] = {{0, 0, 0, 1}, {1, 1, 0, 1}, {2, 0, 0, 1}, {3, 1, 0, 1}, {4, 0, 0, 1}};
// The second point has weight 0.
constexpr double kLight[][4] = {{0, 0, 0, 1}, {1, 1, 0, 0}, {2, 0, 0, 1}, {3, 1, 0, 1}, {4, 0, 0, 1}};
// The second point has a third coordinate of 1e-3. Curves on surfaces live in u and v, so theirs
// has to be 0.
constexpr double kOut[][4] = {{0, 0, 0, 1}, {1, 1, 1e-3, 1}, {2, 0, 0, 1}, {3, 1, 0, 1}, {4, 0, 0, 1}};
// Three knots make two spans, which with degree 3 need 2 + 3 = 5 points, as many as kPoints has.
// The variants go backwards, or have a first or last span of no length.
constexpr double kKnots[] = {0, 1, 2}, kFalling[] = {0, 2, 1}, kEmptyStart[] = {0, 0, 2},
                 kEmptyEnd[] = {0, 2, 2};
constexpr double kSix[] = {0, 1, 2, 3, 4, 5};
const double kNaN = std::numeric_limits<double>::quiet_NaN();
// Comparisons with NaN are false, so a check that only asks whether a knot is smaller than the one
// before would let this through.
const double kUndefined[] = {0, kNaN, 2};
// A value that is none of open, closed and periodic.
constexpr auto kNoForm = static_cast<curveFormType>(7);
constexpr double kO[] = {0, 0, 0}, kX[] = {1, 0, 0}, kY[] = {0, 1, 0};

// Each way of making a curve gets arguments it must refuse. One wrapper serves nearly all rows,
// which works only as long as none of them creates a curve.
TEST_F(CurveErrors, OfMakingCurves) {
    VoCurve c;
    FaceCurve face;
    const int multiplicities[] = {1, 2, 3, 4, 1};
    // The second form of create takes all knots, repeated ones included: 5 points and degree 3
    // need 5 + 3 + 1 = 9. An open curve repeats its end knots, which the loose vector doesn't.
    const double all[] = {0, 0, 0, 0, 1, 2, 2, 2, 2}, loosely[] = {0, 1, 2, 3, 4, 5, 6, 7, 8};
    // The uneven vector ends with a step of 2 where the others are 1, so its spacing can't repeat
    // round a periodic curve. The other one falls from 1 back to 0.
    const double uneven[] = {0, 1, 2, 3, 4, 5, 6, 7, 9}, down[] = {0, 0, 0, 0, 1, 0, 2, 2, 2};
    // Twelve knots fit 7 points of degree 4, since 7 + 4 + 1 = 12.
    const double wide[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
    // The rows follow the ways of making curves: distinct knots first, then complete knot vectors,
    // then arcs and conics. The last three show shapes that can't exist and have no number of
    // their own, such as a line from a point to itself or a conic whose squared terms are all 0.
    expectAll({
        {14003, kInvalidArgument, [&] { return face.create(3, kOpen, 3, kKnots, 5, kPoints); }},
        {14004, kInvalidArgument, [&] { return c.create(3, kOpen, 3, nullptr, 5, kPoints); }},
        {14004, kInvalidArgument, [&] { return c.create(3, kOpen, 3, kKnots, 5, nullptr); }},
        {14005, kInvalidArgument, [&] { return c.create(3, kOpen, 3, kKnots, 3, kPoints); }},
        {14005, kInvalidArgument, [&] { return c.create(-5, kOpen, 3, kKnots, 5, kPoints); }},
        {14006, kInvalidArgument, [&] { return c.create(3, kPeriodic, 3, kKnots, 5, kPoints); }},
        {14007, kInvalidArgument, [&] { return c.create(3, kOpen, 3, kFalling, 5, kPoints); }},
        {14007, kInvalidArgument, [&] { return c.create(3, kOpen, 3, kUndefined, 5, kPoints); }},
        {14008, kInvalidArgument, [&] { return c.create(3, kOpen, 3, kEmptyStart, 5, kPoints); }},
        {14008, kInvalidArgument, [&] { return c.create(3, kOpen, 3, kEmptyEnd, 5, kPoints); }},
        {14009, kInvalidArgument, [&] { return c.create(3, kClosed, 3, kKnots, 5, kPoints); }},
        {14010, kInvalidArgument, [&] { return c.create(3, kPeriodic, 3, kKnots, 2, kPoints); }},
        {14011, kInvalidArgument, [&] { return c.create(4, kPeriodic, 4, kSix, 3, kPoints); }},
        {14012, kInvalidArgument, [&] { return c.create(3, kNoForm, 3, kKnots, 5, kPoints); }},
        {14013, kInvalidArgument, [&] { return c.create(3, kOpen, 3, kKnots, 5, kLight); }},
        {14014, kInvalidArgument, [&] { return c.create(3, kOpen, 3, kKnots, 5, kPoints, multiplicities); }},
        {14014, kInvalidArgument, [&] { return c.replace(3, kOpen, 3, kKnots, 5, kPoints, multiplicities); }},

        {14015, kInvalidArgument, [&] { return face.create(3, kOpen, all, 5, kPoints); }},
        {14016, kInvalidArgument, [&] { return c.create(3, kOpen, nullptr, 5, kPoints); }},
        {14017, kInvalidArgument, [&] { return c.create(5, kOpen, all, 5, kPoints); }},
        {14017, kInvalidArgument, [&] { return c.create(INT_MAX, kOpen, all, INT_MIN, kPoints); }},
        {14018, kInvalidArgument, [&] { return c.create(3, kOpen, down, 5, kPoints); }},
        {14019, kInvalidArgument, [&] { return c.create(3, kOpen, loosely, 5, kPoints); }},
        {14020, kInvalidArgument, [&] { return c.create(3, kPeriodic, uneven, 5, kPoints); }},
        {14021, kInvalidArgument, [&] { return c.create(3, kNoForm, all, 5, kPoints); }},
        {14022, kInvalidArgument, [&] { return c.replace(3, kClosed, all, 5, kPoints); }},
        {14023, kInvalidArgument, [&] { return c.create(3, kPeriodic, loosely, 5, kPoints); }},
        {14024, kInvalidArgument, [&] { return c.create(4, kPeriodic, wide, 7, kPoints); }},
        {14025, kInvalidArgument, [&] { return c.create(2, kPeriodic, loosely, 5, kPoints); }},
        {14027, kInvalidArgument, [&] { return c.create(3, kOpen, all, 5, kLight); }},

        {14028, kInvalidArgument, [&] { return face.createArc(nullptr, kX, kY, false); }},
        {14029, kInvalidArgument, [&] { return c.createArc(kO, kX, nullptr, false); }},
        {14029, kInvalidArgument, [&] { return c.createArc(kO, nullptr, kX, 1, 0, 1, 3, true); }},
        {14030, kInvalidArgument, [&] { return c.createConic(1, 0, 1, 0, 0, -1, kX, nullptr); }},
        {14031, kInvalidArgument, [&] { return face.createConic(1, 0, 0, 0, -1, 0, kO, kX); }},
        {14032, kFailure, [&] { return face.createParabola(kO, kY, kO, kX); }},
        {14033, kFailure, [&] { return c.createParabola(kO, kO, kO, kX); }},
        {14034, kFailure, [&] { return c.createParabola(kO, kY, kO, kY); }},
        {14035, kFailure, [&] { return face.createEllipse(kO, kX, kY, kX, kY); }},
        {14036, kFailure, [&] { return c.createEllipse(kO, kX, kX, kX, kY); }},
        {14037, kFailure, [&] { return face.createHyperbola(kO, kX, kY, kX, kY); }},
        {14038, kFailure, [&] { return c.createHyperbola(kO, kX, kX, kX, kY); }},
        {0, kFailure,
         [&] {
             // The three points lie on the x axis, so no circle goes through them. The temporary
             // array lives until the call has returned, which is long enough.
             return c.createArc(kO, kX, std::array{2.0, 0.0, 0.0}.data(), false);
         }},
        {0, kFailure, [&] { return c.createConic(0, 0, 0, 1, 1, 1, kO, kX); }},
        {0, kNotCreated, [&] { return c.createLine(kX, kX); }},
    });
    // Had any row made a curve after all, the wrapper would hold it now.
    EXPECT_FALSE(VoIsValid(&c));
}

TEST_F(CurveErrors, OfChangingCurves) {
    // The second argument is the number of spans: 4 spans of degree 3 make 7 control points,
    // numbered 0 to 6.
    makeCubic(loose, 4);
    makeCubic(shown, 4);
    makeCubic(periodic, 5, kPeriodic);
    makeCubic(broken, 4, kPeriodic);
    show(shown, node);
    ASSERT_EQ(point.createPoint(kX), kSuccess);
    // Written straight into the record, since setting knots the public way checks them. The curve
    // is periodic, so the conversion gets past its first checks and fails at the work itself, with
    // 14042.
    splineOf(broken)->knots[4] = kNaN;
    VoCurve nobody, damaged, high;
    makeCubic(damaged, 4);
    makeCubic(high, 1);
    VoCurveNode damagedNode, highNode;
    show(damaged, damagedNode);
    show(high, highNode);
    // This one is shown before it is damaged. Operations that insist on a node then accept it and
    // fail later, so insert gives 14044 here and 14043 for the loose curve.
    splineOf(damaged)->knots[4] = kNaN;
    // Raises the degree until it is refused, so the curve stands at the highest degree without the
    // test having to know it.
    while (high.incrementDegree() == kSuccess) {
    }
    // A wrapper round a new spline record that nothing here fills in, for errors that need a valid
    // wrapper with no proper curve behind it.
    const std::unique_ptr<VoCurve> empty(VoFriend::constructCurve(DAG_new_spline_surface(), true));
    // Both have no next control point to go to, for different reasons: the first belongs to a
    // curve without a node, the second is number 6, the last of its curve.
    const std::unique_ptr<VoCurveCV> lone(loose.firstCV()), last(shown.getCV(6));
    double endCV[4];
    // Five knots fit the 4 spans of the curve they are set on, so only their values are wrong: 3
    // is followed by 2, or the last span has no length. The last array is a point with weight 0.
    const double falling[] = {0, 1, 3, 2, 4}, emptyEnd[] = {0, 1, 2, 3, 3}, weightless[] = {90, 0, 0, 0};
    // The curve called shown serves many rows and must come through each refusal as it was. One
    // row succeeds on purpose: a sound periodic curve can be converted, so the failures around it
    // come from the state of their curves.
    expectAll({
        {14000, kInvalidArgument, [&] { return shown.setKnotVector(nullptr); }},
        {14001, kInvalidArgument, [&] { return shown.setKnotVector(falling); }},
        {14002, kInvalidArgument, [&] { return shown.setKnotVector(emptyEnd); }},
        {14039, kFailure, [&] { return nobody.periodicToNonPeriodic(); }},
        {14040, kFailure, [&] { return shown.periodicToNonPeriodic(); }},
        {14041, kFailure, [&] { return loose.periodicToNonPeriodic(); }},
        {14042, kFailure, [&] { return broken.periodicToNonPeriodic(); }},
        {0, kSuccess, [&] { return periodic.periodicToNonPeriodic(); }},
        {14043, kFailure, [&] { return loose.insert(1.5); }},
        {14044, kFailure, [&] { return damaged.insert(1.5); }},
        {0, kInvalidArgument, [&] { return shown.insert(4.5); }},
        {14045, kInvalidArgument, [&] { return shown.append(nullptr, kCV); }},
        {14046, kInvalidArgument, [&] { return shown.append(endCV, static_cast<VoPointType>(2)); }},
        {0, kInvalidArgument, [&] { return shown.append(weightless, kCV); }},
        {0, kInvalidArgument, [&] { return shown.append(weightless, kEditPoint); }},
        {14047, kFailure, [&] { return loose.reverseCurve(); }},
        {14048, kFailure, [&] { return empty->reverseCurve(); }},
        {14049, kFailure, [&] { return point.extendCurve(1, endCV); }},
        {14051, kFailure, [&] { return loose.extendCurve(1, endCV); }},
        {0, kFailure, [&] { return shown.extendCurve(0, endCV); }},
        {14052, kFailure, [&] { return point.incrementDegree(); }},
        {14053, kFailure, [&] { return loose.incrementDegree(); }},
        {14054, kFailure, [&] { return high.incrementDegree(); }},
        {14055, kFailure, [&] { return point.adjustEndSpan(1); }},
        {14056, kFailure, [&] { return loose.adjustEndSpan(1); }},
        {14057, kFailure, [&] { return loose.trimCurve(0.5, 1); }},
        {14058, kFailure, [&] { return damaged.trimCurve(0.5, 1); }},
        {0, kInvalidArgument, [&] { return shown.trimCurve(0.5, 0.5); }},
        {0, kInvalidArgument, [&] { return shown.trimCurve(0.7, 0.2); }},
        {16000, kFailure, [&] { return lone->nextD(); }},
        {16001, kFailure, [&] { return last->nextD(); }},
        {0, kFailure, [&] { return last->setMultiplicity(2); }},
    });
    const double line[][4] = {{0, 0, 0, 1}, {1, 0, 0, 1}}, knots[] = {0, 1};
    // Done after the table, because rows there need the cubic and its seventh control point. A
    // line of degree 1 then gives extendCurve its own error, 14050.
    ASSERT_EQ(shown.replace(1, kOpen, 2, knots, 2, line), kSuccess);
    expectAll({{14050, kFailure, [&] { return shown.extendCurve(1, endCV); }}});
}

// Curves on surfaces are tried first without a surface, then with a record changed by hand so that
// later checks are reached.
TEST_F(CurveErrors, OfCurvesOnSurface) {
    VoCurveOnSurface c, nobody;
    // Twelve equal points are enough for the largest curve below. They must outlive the table,
    // since the functions made by moving refer to them.
    const std::vector<std::array<double, 4>> many(12, {0, 0, 0, 1});
    const auto* same = reinterpret_cast<const double(*)[4]>(many.data());
    // The knot 1 comes four times, once more than degree 3 allows. Six knots need 6 - 1 + 3 = 8
    // points, so the counts are right and only the crowding is left to refuse.
    const double crowded[] = {0, 1, 1, 1, 1, 2};
    ASSERT_EQ(point.createPoint(kX), kSuccess);
    expectAll({
        {18000, kInvalidArgument, [&] { return c.create(3, kOpen, 3, nullptr, 5, kPoints); }},
        {18001, kInvalidArgument, [&] { return c.create(3, kOpen, 3, kKnots, 3, kPoints); }},
        {18002, kInvalidArgument, [&] { return c.create(3, kOpen, 2, kKnots, 5, kPoints); }},
        {18003, kInvalidArgument, [&] { return c.create(3, kOpen, 3, kFalling, 5, kPoints); }},
        {18004, kInvalidArgument, [&] { return c.create(3, kOpen, 3, kKnots, 5, kOut); }},
        {18005, kInvalidArgument, [&] { return c.create(3, kOpen, 3, kEmptyEnd, 5, kPoints); }},
        {18006, kInvalidArgument, [&] { return c.create(3, kClosed, 3, kKnots, 5, kPoints); }},
        {18007, kInvalidArgument, [&] { return c.create(4, kPeriodic, 4, kSix, 3, kPoints); }},
        {18009, kInvalidArgument, [&] { return c.create(3, kNoForm, 3, kKnots, 5, kPoints); }},
        {18010, kInvalidArgument, [&] { return c.create(3, kOpen, 3, kKnots, 5, kLight); }},
        {18011, kInvalidArgument, [&] { return c.create(3, kOpen, 6, crowded, 8, same); }},
        {18014, kFailure, [&] { return c.create(&point); }},
    });

    // Curves whose knots are ready for each move that can't be made
    const auto moving = [&](int degree, std::vector<double> knots, int i, double t) {
        // Knots, index and value are copied into the returned function, as the arguments are gone
        // when the row runs. Each run makes a curve of its own, so no row sees another's.
        return [=, &many] {
            VoCurveOnSurface curve;
            const int count = static_cast<int>(knots.size());
            const auto* points = reinterpret_cast<const double(*)[4]>(many.data());
            // The number of points follows from the knots: 7 of them with degree 3 need 7 - 1 + 3
            // = 9.
            EXPECT_EQ(curve.create(degree, kOpen, count, knots.data(), count - 1 + degree, points), kSuccess);
            const VoStatusCode status = curve.setKnotValue(i, t);
            // A refused move must leave the knot where it was.
            EXPECT_EQ(curve.knotValue(i), knots[i]);
            curve.deleteObject();
            return status;
        };
    };
    // The first rows move a knot onto or past a neighbour: from 1 to 2.5 it would pass the knot 2.
    // The next two move an end knot. The last four would bring the same value together four times
    // with degree 3; in {0, 1, 2, 2, 2, 3}, for example, moving the 1 to 2 would make four knots
    // of 2.
    expectAll({
        {18016, kFailure, moving(1, {0, 1, 2, 3}, 1, 0)},
        {18017, kFailure, moving(1, {0, 1, 2, 3}, 1, 2.5)},
        {18018, kFailure, moving(3, {0, 1, 2, 3}, 1, 2.5)},
        {18019, kFailure, moving(3, {0, 1, 2, 3}, 0, 1)},
        {18019, kFailure, moving(3, {0, 1, 2, 3}, 3, 2)},
        {18022, kFailure, moving(3, {0, 1, 1, 2, 2, 2, 3}, 2, 2)},
        {18024, kFailure, moving(3, {0, 1, 1, 1, 2, 2, 3}, 4, 1)},
        {18025, kFailure, moving(3, {0, 1, 2, 2, 2, 3}, 1, 2)},
        {18026, kFailure, moving(3, {0, 1, 1, 1, 2, 3}, 4, 1)},
    });

    ASSERT_EQ(c.create(3, kOpen, 3, kKnots, 5, kPoints), kSuccess);
    MO_Curve_on_Surface* record = VoFriend::getCurveOnSurfacePtr(&c);
    // A record made without a spline, so the wrapper is valid but has no curve to work on.
    const std::unique_ptr<VoCurveOnSurface> empty(VoFriend::constructCurveOnSurface(MO_cos_alloc(nullptr)));
    int count;
    VoCurve** curves;
    double P[4] = {0, 0, 0, 1};
    const VoTM tm = VoTM::identity();
    // The two curves fail for different reasons: one has no spline, the other has one but lies on
    // no surface. Index 5 is the first past the five control points.
    expectAll({
        {18015, kFailure, [&] { return empty->setKnotValue(0, 1); }},
        {18028, kInvalidArgument, [&] { return c.controlPoint(5, P); }},
        {18029, kInvalidArgument, [&] { return c.controlPoint(0, nullptr); }},
        {18030, kFailure, [&] { return empty->setControlPoint(0, P); }},
        {18032, kFailure, [&] { return empty->worldSpace3DCopies(count, curves); }},
        {18033, kFailure, [&] { return c.worldSpace3DCopies(count, curves); }},
        {18036, kFailure, [&] { return empty->unaffected3DCopies(count, curves); }},
        {18037, kFailure, [&] { return c.unaffected3DCopies(count, curves); }},
        {18040, kFailure, [&] { return empty->affected3DCopies(tm, count, curves); }},
        {18041, kFailure, [&] { return c.affected3DCopies(tm, count, curves); }},
        {18044, kFailure, [&] { return empty->nextCurveOnSurfaceD(); }},
        {18045, kFailure, [&] { return c.nextCurveOnSurfaceD(); }},
        {18046, kFailure, [&] { return empty->prevCurveOnSurfaceD(); }},
        {18047, kFailure, [&] { return c.prevCurveOnSurfaceD(); }},
        {18048, kFailure, [&] { return nobody.insert(1); }},
        {18049, kFailure, [&] { return c.insert(1); }},
    });
    // Marks the curve as an edge of a trimmed region, whose points and knots may not be changed.
    // Moving a point gets a number, moving a knot only the status.
    record->flags |= COS_TRIM_EDGE;
    expectAll({
        {18031, kFailure, [&] { return c.setControlPoint(0, P); }},
        {0, kAlreadyCreated, [&] { return c.setKnotValue(1, 1.5); }},
    });
    Dag_node somewhere;
    // With any node entered as the surface's, insert gets past the check that gave 18049 and fails
    // on the curve itself: on the missing spline of one and the undefined knot of the other.
    record->surfaceNode = &somewhere;
    VoFriend::getCurveOnSurfacePtr(empty.get())->surfaceNode = &somewhere;
    record->spline->knots[3] = kNaN;
    expectAll({
        {18050, kFailure, [&] { return empty->insert(1); }},
        {18051, kFailure, [&] { return c.insert(1); }},
    });
    // The node is a local variable and no real surface, so both records must let go of it before
    // deleteObject works on them.
    record->surfaceNode = VoFriend::getCurveOnSurfacePtr(empty.get())->surfaceNode = nullptr;
    EXPECT_EQ(c.deleteObject(), kSuccess);
    EXPECT_EQ(empty->deleteObject(), kSuccess);
}

}  // namespace
