// Points on curves and on curves on surface: what they tell, and how they fare when their ground changes.
#include <cmath>
#include <functional>
#include <memory>
#include <numbers>

#include "../curve_fixture.h"
#include "display/entities/displayables.h"
#include "display/entities/shown.h"
#include "nurbs/build.h"
#include "vorel/VoBlendCurve.h"
#include "vorel/VoBlendPoint.h"
#include "vorel/VoCurveExt.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoCurveOnSurfaceExt.h"
#include "vorel/VoCurveOnSurfacePoint.h"
#include "vorel/VoCurvePoint.h"
#include "vorel/VoStatusHandler.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceNode.h"

namespace {

using std::numbers::pi;
using Triple = std::array<double, 3>;

class CurvePoints : public Curves {
 protected:
    /// Half a circle of radius 2 about the origin, from (2, 0, 0) over (0, 2, 0).
    CurvePoints() {
        const double origin[] = {0, 0, 0}, up[] = {0, 0, 1}, right[] = {1, 0, 0};
        EXPECT_EQ(arc.createArc(origin, up, right, 2, 0, pi, 3, false), kSuccess);
        show(arc, node);
    }

    template <class Point>
    static Triple ask(const Point& point, VoStatusCode (Point::*question)(double&, double&, double&) const) {
        Triple answer{};
        EXPECT_EQ((point.*question)(answer[0], answer[1], answer[2]), kSuccess);
        return answer;
    }
    template <class Point>
    static double ask(const Point& point, VoStatusCode (Point::*question)(double&) const) {
        double answer = 0;
        EXPECT_EQ((point.*question)(answer), kSuccess);
        return answer;
    }
    static void expectNear(const Triple& a, const Triple& b) {
        for (int k = 0; k < 3; ++k) EXPECT_NEAR(a[k], b[k], 1e-6) << k;
    }

    VoCurve arc;
    VoCurveNode node;
};

TEST_F(CurvePoints, TellWhatTheCurveIsLike) {
    using P = VoCurvePoint;
    P point;
    ASSERT_EQ(point.create(&arc, -100), kSuccess);
    EXPECT_EQ(point.create(&arc, 0), kAlreadyCreated);
    expectNear(ask(point, &P::worldPosition), {2, 0, 0});
    const zq_spline* spline = VoFriend::getSplinePtr(&arc);
    ASSERT_EQ(point.setParameter((spline->start() + spline->end()) / 2), kSuccess);
    const std::unique_ptr<VoCurveNode> holder(point.attachedTo());
    EXPECT_TRUE(VoFriend::areEqual(holder.get(), &node));

    node.setScale(3, 3, 3);
    expectNear(ask(point, &P::worldPosition), {0, 6, 0});
    expectNear(ask(point, &P::tangent), {-1, 0, 0});
    expectNear(ask(point, &P::normal1), {0, 1, 0});
    expectNear(ask(point, &P::normal2), {0, 0, 1});
    EXPECT_NEAR(ask(point, &P::radius), 6, 1e-6);
    EXPECT_NEAR(ask(point, &P::arcLength), 3 * pi, 1e-4);

    node.setScale(1, 2, 1);  // half an ellipse, at the end of its longer axis
    expectNear(ask(point, &P::worldPosition), {0, 4, 0});
    EXPECT_NEAR(ask(point, &P::radius), 1, 1e-6);

    const double corners[][4] = {{0, 0, 0, 1}, {4, 0, 0, 1}}, knots[] = {0, 1};
    VoCurve line;
    VoCurveNode lineNode;
    P onLine;
    ASSERT_EQ(line.create(1, kOpen, 2, knots, 2, corners), kSuccess);
    EXPECT_EQ(onLine.create(&line, 0), kFailure) << "the curve isn't in the scene";
    lineNode.create(&line);
    ASSERT_EQ(onLine.create(&line, 0.25), kSuccess);
    EXPECT_EQ(ask(onLine, &P::radius), 1e15);
    EXPECT_NEAR(ask(onLine, &P::arcLength), 1, 1e-9);
}

TEST_F(CurvePoints, StayWhereTheyAreWhenTheCurveIsTurnedRound) {
    VoCurvePoint point;
    ASSERT_EQ(point.create(&arc, 0), kSuccess);
    {
        Step step;
        ASSERT_EQ(arc.reverseCurve(), kSuccess);
    }
    expectNear(ask(point, &VoCurvePoint::worldPosition), {2, 0, 0});
    EXPECT_NEAR(ask(point, &VoCurvePoint::arcLength), 2 * pi, 1e-4);
    manager()->undo();
    expectNear(ask(point, &VoCurvePoint::worldPosition), {2, 0, 0});
    EXPECT_NEAR(ask(point, &VoCurvePoint::arcLength), 0, 1e-4);
}

/// The corner gets another parameter, and on even spans the whole range is another one.
TEST_F(CurvePoints, StayWhereTheyAreWhenParametersAreSpreadAnew) {
    using Ext = VoCurveExt;
    const std::pair<const char*, std::function<VoStatusCode(VoCurve&)>> edits[] = {
        {"by chords", [](VoCurve& c) { return Ext::bSplineToBezierChordLength(&c); }},
        {"by length", [](VoCurve& c) { return Ext::bSplineToBezierArcLength(&c, 1e-4); }},
        {"rebuilt", [](VoCurve& c) { return Ext::curvatureRebuild(&c, 3, 0, 1e-4, true, true); }},
        {"on even spans", [](VoCurve& c) { return Ext::uniformRebuild(&c, 3, 4); }},
        {"on so many", [](VoCurve& c) { return Ext::uniformParameterizationRebuild(&c, 3, 1, 0, 4); }},
    };
    const double corners[][4] = {{0, 0, 0, 1}, {2, 0, 0, 1}, {10, 0, 0, 1}}, knots[] = {0, 5, 10};
    const double places[][3] = {{6, 0, 0}, {6, 5, 9}};
    for (const auto& [name, edit] : edits) {
        SCOPED_TRACE(name);
        VoCurve line;
        VoCurveNode shown;
        VoCurvePoint point;
        VoBlendCurve blend;
        ASSERT_EQ(line.create(1, kOpen, 3, knots, 3, corners), kSuccess);
        ASSERT_EQ(shown.create(&line), kSuccess);
        ASSERT_EQ(point.create(&line, 7.5), kSuccess);
        ASSERT_EQ(blend.create(3, VoBlendCurve::kByDistance, 2, places), kSuccess);
        const std::unique_ptr<VoBlendPoint> end(blend.getPoint(0));
        ASSERT_EQ(end->attachConstraint(&line, 7.5), kSuccess);
        const auto expectThere = [&] {
            expectNear(ask(point, &VoCurvePoint::worldPosition), {6, 0, 0});
            expectNear(ask(*end, &VoBlendPoint::point), {6, 0, 0});
        };
        {
            Step step;
            ASSERT_EQ(edit(line), kSuccess);
            shown.sendGeometryModifiedMessage();
        }
        expectThere();
        for (int i = 0; i < 2; ++i) {
            manager()->undo();
            expectThere();
            manager()->redo();
            expectThere();
        }
    }
}

TEST_F(CurvePoints, OnSurfacesGoAndComeWithTheirCurve) {
    // A quarter of the way round a cylinder of radius 2, and then up
    const double bottom[] = {0, 0, 0}, top[] = {0, 0, 6};
    VoSurface cylinder;
    VoSurfaceNode surface;
    ASSERT_EQ(cylinder.createCylinder(bottom, top, 2), kSuccess);
    surface.create(&cylinder);
    double d[4];
    zq_domain(VoFriend::getSurfacePtr(&cylinder), d);
    const double u = std::lerp(d[0], d[2], 0.25), knots[] = {0, 6};
    const double corners[][4] = {{u, d[1], 0, 1}, {u, d[3], 0, 1}};
    VoCurveOnSurface curve;
    using P = VoCurveOnSurfacePoint;
    P point;
    ASSERT_EQ(curve.create(1, kOpen, 2, knots, 2, corners), kSuccess);
    EXPECT_EQ(point.create(&curve, 2), kFailure) << "it lies on no surface";
    ASSERT_EQ(cylinder.addCurveOnSurface(&curve), kSuccess);
    ASSERT_EQ(point.create(&curve, 2), kSuccess);

    const Triple at = ask(point, &P::worldPosition), across = ask(point, &P::normal2);
    EXPECT_NEAR(std::hypot(at[0], at[1]), 2, 1e-9);
    EXPECT_NEAR(at[2], 2, 1e-9);
    expectNear(ask(point, &P::tangent), {0, 0, 1});
    expectNear(ask(point, &P::normal1), {at[0] / 2, at[1] / 2, 0});
    expectNear(across, {-at[1] / 2, at[0] / 2, 0});
    EXPECT_NEAR(ask(point, &P::arcLength), 2, 1e-6);
    surface.setScale(-1, 1, 1);
    expectNear(ask(point, &P::normal1), {-at[0] / 2, at[1] / 2, 0});  // out of the mirrored cylinder
    surface.setScale(1, 1, 1);
    for (const double none : {NAN, INFINITY}) {
        EXPECT_EQ(point.setParameter(none), kInvalidArgument);
        EXPECT_EQ(P().create(&curve, none), kInvalidArgument);
    }
    const std::unique_ptr<VoCurveOnSurface> holder(point.attachedTo());
    EXPECT_TRUE(VoFriend::areEqual(holder.get(), &curve));
    {
        Step step;
        ASSERT_EQ(VoCurveOnSurfaceExt::trim(&curve, 0, 1, false), kSuccess);
    }
    expectNear(ask(point, &P::worldPosition), {at[0], at[1], 1});
    manager()->undo();
    expectNear(ask(point, &P::worldPosition), at);

    VO_Displayable* record = VO_getDisplayableList()->all.back().get();
    // It goes with its curve, also to another surface.
    VoSurface other;
    VoSurfaceNode shown;
    ASSERT_EQ(other.createCylinder(bottom, top, 3), kSuccess);
    shown.create(&other);
    for (VoSurface* next : {&other, &cylinder}) {
        VoSurface* const now = next == &other ? &cylinder : &other;
        ASSERT_EQ(now->removeCurveOnSurface(&curve), kSuccess);
        EXPECT_TRUE(DISP_is_hidden(record));
        ASSERT_EQ(next->addCurveOnSurface(&curve), kSuccess);
        EXPECT_FALSE(DISP_is_hidden(record));
        const std::unique_ptr<P> there(VoFriend::constructCurveOnSurfacePoint(record));
        const Triple place = ask(*there, &P::worldPosition);
        EXPECT_NEAR(std::hypot(place[0], place[1]), next == &other ? 3 : 2, 1e-9);
    }
    const std::unique_ptr<P> returned(VoFriend::constructCurveOnSurfacePoint(record));
    {
        Step step;
        surface.deleteObject();
    }
    EXPECT_FALSE(VoIsValid(returned.get()));
    EXPECT_TRUE(DISP_is_hidden(record));
    manager()->undo();
    EXPECT_FALSE(DISP_is_hidden(record));
    const std::unique_ptr<P> back(VoFriend::constructCurveOnSurfacePoint(record));
    expectNear(ask(*back, &P::worldPosition), at);
    const std::unique_ptr<VoCurveOnSurface> curveAgain(back->attachedTo());
    curveAgain->deleteObject();
    EXPECT_FALSE(VoIsValid(back.get()));
    EXPECT_TRUE(VO_getDisplayableList()->all.empty());
}

TEST_F(CurvePoints, ReportWhatIsAskedOfNone) {
    VoCurvePoint point;
    VoCurveOnSurfacePoint onSurface;
    double x, y, z;
    const struct {
        int error;
        std::function<VoStatusCode()> fails;
    } rows[] = {
        {17000, [&] { return point.setParameter(0); }},
        {17002, [&] { return point.parameter(x); }},
        {17004, [&] { return point.worldPosition(x, y, z); }},
        {17006, [&] { return point.tangent(x, y, z); }},
        {17008, [&] { return point.normal1(x, y, z); }},
        {17010, [&] { return point.normal2(x, y, z); }},
        {17012, [&] { return point.radius(x); }},
        {17014, [&] { return point.arcLength(x); }},
        {19000, [&] { return onSurface.parameter(x); }},
        {0, [&] { return onSurface.tangent(x, y, z); }},
    };
    for (const auto& row : rows) {
        VoStatusHandler::clear();
        EXPECT_EQ(row.fails(), kInvalidWrapper);
        EXPECT_EQ(VoStatusHandler::statusErrorNumber(), row.error);
    }
}

}  // namespace
