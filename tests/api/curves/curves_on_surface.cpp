// Curves on surface as programs make and change them.
#include <numbers>

#include "../../scene/shapes.h"
#include "../curve_fixture.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoCurveOnSurfaceExt.h"
#include "vorel/VoMessage.h"
#include "vorel/VoPersistentID.h"
#include "vorel/VoSurface.h"
#include "vorel/VoTM.h"

namespace {

using OnSurface = std::unique_ptr<VoCurveOnSurface>;

class CurvesOnSurface : public Curves {
 protected:
    CurvesOnSurface() : surface(DAG_new_surface_node(scene_test::newSurface())) {
        DAG_insert_beside(VO_getWorld(), surface);
    }

    /// Across the surface, from u = v = 0.2 to 0.8
    OnSurface draw() {
        zq_spline* spline = scene_test::newSpline(3, 1);
        for (int i = 0; i < 4; ++i) spline->cv(i)[0] = spline->cv(i)[1] = 0.2 * (i + 1);
        return OnSurface(VoFriend::constructCurveOnSurface(DAG_create_curve_on_surface(surface, spline)));
    }

    Dag_node* surface;
};

TEST_F(CurvesOnSurface, AreCopiedIntoSpace) {
    const OnSurface curve = draw();
    std::unique_ptr<VoDagNode> node(VoFriend::constructNullDagNode(surface));
    node->setTranslation(10, 0, 0);
    const auto startOfCopies = [](VoStatusCode status, int count, VoCurve** curves) {
        EXPECT_EQ(status, kSuccess);
        EXPECT_EQ(count, 1);
        double P[3] = {};
        double length = 0;
        for (int i = 0; i < count; ++i) {
            EXPECT_EQ(curves[i]->eval(0, P, length, true, 1e-6), kSuccess);
            EXPECT_EQ(curves[i]->length(length, true, 1e-6), kSuccess);
            EXPECT_NEAR(length, std::hypot(1.8, 0.6), 1e-3);
            delete curves[i];
        }
        delete[] curves;
        return P[0];
    };
    int count;
    VoCurve** curves;
    VoStatusCode status = curve->unaffected3DCopies(count, curves);
    EXPECT_NEAR(startOfCopies(status, count, curves), 0.6, 1e-3);
    status = curve->worldSpace3DCopies(count, curves);
    EXPECT_NEAR(startOfCopies(status, count, curves), 10.6, 1e-3);
    status = curve->affected3DCopies(VoTM::translate(-1, 0, 0), count, curves);
    EXPECT_NEAR(startOfCopies(status, count, curves), -0.4, 1e-3);
}

TEST_F(CurvesOnSurface, ChangeUndoably) {
    const OnSurface curve = draw();
    const double P[] = {0.5, 0.1, 0, 1};
    double read[4];
    {
        Step step;
        ASSERT_EQ(curve->setControlPoint(1, P), kSuccess);
    }
    {
        Step step;
        ASSERT_EQ(curve->insert(0.5), kSuccess);
    }
    EXPECT_EQ(curve->numberOfSpans(), 2);
    {
        Step step;
        ASSERT_EQ(curve->setKnotValue(1, 0.25), kSuccess);
    }
    EXPECT_EQ(curve->knotValue(1), 0.25);
    manager()->undo();
    EXPECT_EQ(curve->knotValue(1), 0.5);
    manager()->undo();
    ASSERT_EQ(curve->controlPoint(1, read), kSuccess);
    EXPECT_THAT(read, testing::ElementsAreArray(P));
    manager()->undo();
    ASSERT_EQ(curve->controlPoint(1, read), kSuccess);
    EXPECT_DOUBLE_EQ(read[0], 0.4);

    {
        Step step;
        ASSERT_EQ(curve->deleteObject(), kSuccess);
    }
    EXPECT_FALSE(VoIsValid(curve.get()));
    EXPECT_EQ(DAG_get_curves_on_surface(surface), nullptr);
    manager()->undo();
    EXPECT_NE(DAG_get_curves_on_surface(surface), nullptr);
}

const VoCurveOnSurface* watched = nullptr;
bool isWatchedGone = false;
void onDeletion(int, VoCurveOnSurface* curve) {
    isWatchedGone = VoAreEqual(curve, watched);
}

TEST_F(CurvesOnSurface, TellWhichOneIsDeleted) {
    const OnSurface first = draw(), second = draw();
    watched = second.get();
    auto* const handler = reinterpret_cast<void*>(onDeletion);
    VoMessage::addMessageHandler(kCurveOnSurfaceDeletedMessage, handler);
    EXPECT_EQ(second->deleteObject(), kSuccess);
    EXPECT_TRUE(isWatchedGone);
    EXPECT_FALSE(VoIsValid(second.get()));
    EXPECT_EQ(first->deleteObject(), kSuccess);
    EXPECT_FALSE(isWatchedGone);
    VoMessage::removeMessageHandler(kCurveOnSurfaceDeletedMessage, handler);
}

TEST_F(CurvesOnSurface, SkipWhatCommandsKeepToThemselves) {
    const OnSurface first = draw(), internal = draw(), last = draw();
    VoFriend::getCurveOnSurfacePtr(internal.get())->flags |= COS_INTERNAL;
    EXPECT_TRUE(VoAreEqual(OnSurface(first->nextCurveOnSurface()).get(), last.get()));
    EXPECT_EQ(last->nextCurveOnSurface(), nullptr);
    EXPECT_EQ(last->prevCurveOnSurfaceD(), kSuccess);
    EXPECT_TRUE(VoAreEqual(first.get(), last.get()));
    EXPECT_EQ(internal->setVisible(true), kFailure);
    EXPECT_EQ(first->setVisible(false), kSuccess);
    EXPECT_FALSE(last->visible());
}

TEST_F(CurvesOnSurface, KeepTheirFormWhenPointsMove) {
    const double corners[][4] = {{0, 0, 0, 1}, {1, 0, 0, 1}, {1, 1, 0, 1}, {0, 1, 0, 1}, {0, 0, 0, 1}};
    const double knots[] = {0, 1, 2, 3, 4}, P[] = {0.1, 0.2, 0, 1};
    VoCurveOnSurface closed, periodic;
    ASSERT_EQ(closed.create(1, kClosed, 5, knots, 5, corners), kSuccess);
    ASSERT_EQ(closed.setControlPoint(0, P), kSuccess);
    EXPECT_EQ(closed.form(), kClosed);
    double read[4];
    ASSERT_EQ(closed.controlPoint(4, read), kSuccess);
    EXPECT_THAT(read, testing::ElementsAreArray(P));

    ASSERT_EQ(periodic.create(3, kPeriodic, 5, knots, 4, corners), kSuccess);
    ASSERT_EQ(periodic.setControlPoint(1, P), kSuccess);
    ASSERT_EQ(periodic.controlPoint(5, read), kSuccess);
    EXPECT_THAT(read, testing::ElementsAreArray(P));
    ASSERT_EQ(periodic.setKnotValue(1, 1.5), kSuccess);
    EXPECT_EQ(periodic.form(), kPeriodic);
    std::vector<double> real(periodic.realNumberOfKnots());
    std::vector<std::array<double, 4>> rows(periodic.numberOfControlPoints());
    ASSERT_EQ(periodic.realCurveOnSurfaceData(real.data(), reinterpret_cast<double(*)[4]>(rows.data())),
              kSuccess);
    EXPECT_THAT(real, testing::ElementsAre(-2, -1, 0, 1.5, 2, 3, 4, 5.5, 6));
    closed.deleteObject();
    periodic.deleteObject();
}

TEST_F(CurvesOnSurface, AreMadeOfCurves) {
    const double a[] = {0, 0, 0}, b[] = {1, 0, 0}, c[] = {1, 1, 0};
    VoCurve first, second;
    ASSERT_EQ(first.createLine(a, b), kSuccess);
    ASSERT_EQ(second.createLine(b, c), kSuccess);
    const VoCurve* curves[] = {&first, nullptr, &second};
    VoCurveOnSurface outline, line;
    ASSERT_EQ(outline.create(3, curves), kSuccess);
    EXPECT_EQ(outline.form(), kClosed);  // with a line back to the start
    double corner[4];
    ASSERT_EQ(outline.controlPoint(6, corner), kSuccess);
    EXPECT_THAT(corner, testing::ElementsAre(1, 1, 0, 1));
    ASSERT_EQ(line.create(&second), kSuccess);
    EXPECT_EQ(line.form(), kOpen);
    for (VoObject* each : std::initializer_list<VoObject*>{&first, &second, &outline, &line})
        each->deleteObject();
}

TEST_F(CurvesOnSurface, HaveIdentifiers) {
    const OnSurface curve = draw();
    const VoPersistentID mine(1, 2, 3, 4), other(5, 6, 7, 8);
    VoPersistentID* read = nullptr;
    EXPECT_EQ(curve->hasPersistentID(2), kFailure);
    EXPECT_EQ(curve->persistentID(read, 2), kFailure);
    for (const VoPersistentID& id : {mine, other}) {
        ASSERT_EQ(curve->setPersistentID(id, 2), kSuccess);
        ASSERT_EQ(curve->persistentID(read, 2), kSuccess);
        EXPECT_TRUE(*read == id);
        delete read;
    }
    EXPECT_EQ(curve->setPersistentID(mine, 1), kInvalidArgument);
    ASSERT_EQ(curve->persistentID(read, 1), kSuccess);
    delete read;
}

using Ext = VoCurveOnSurfaceExt;

TEST_F(CurvesOnSurface, PiecesKeepTheCurvesDirection) {
    for (const bool asGiven : {false, true}) {
        const OnSurface curve = draw();
        ASSERT_EQ(Ext::trim(curve.get(), 0.8, 0.2, asGiven), kSuccess);
        const zq_spline* s = Ext::getSplinePtr(curve.get());
        EXPECT_NEAR(s->start(), 0, 1e-12);
        EXPECT_NEAR(s->end(), 0.6, 1e-12);
        EXPECT_EQ(s->cv(0)[0] < s->cv(s->cvCount() - 1)[0], !asGiven);
        double knots[20], CVs[10][3], low[2], high[2];
        ASSERT_EQ(Ext::CVsUVPosition(curve.get(), knots, CVs), kSuccess);
        EXPECT_EQ(CVs[0][2], 1);
        const VoCurveOnSurface* both[] = {curve.get(), curve.get()};
        ASSERT_EQ(Ext::getBoundingBox(both, 2, low, high), kSuccess);
        EXPECT_NEAR(high[0], 0.2 + 0.6 * 0.8, 1e-9);
        EXPECT_EQ(Ext::zeroLength(curve.get(), 1e-3), kFailure);
        EXPECT_EQ(Ext::zeroLength(curve.get(), 1e3), kSuccess);
        EXPECT_EQ(Ext::hasConstructionHistory(curve.get()), 0);
    }
}

TEST_F(CurvesOnSurface, AreClippedToTheirSurface) {
    const OnSurface curve = draw();
    const double outside[] = {3, 0.8, 0, 1};
    const auto clip = [&] {
        int count;
        VoCurve **inParameters, **inSpace;
        EXPECT_EQ(Ext::clipToSurfaceAffected(curve.get(), VoTM::translate(0, 0, 9), 1e-6, count, inParameters,
                                             inSpace),
                  kSuccess);
        double length = 0, P[3];
        for (int i = 0; i < count; ++i) {
            double one;
            EXPECT_EQ(inParameters[i]->length(one, false, 1e-9), kSuccess);
            EXPECT_EQ(inSpace[i]->eval(0.0, false, P, nullptr), kSuccess);
            length += one;
            delete inParameters[i];
            delete inSpace[i];
        }
        delete[] inParameters;
        delete[] inSpace;
        return length;
    };
    const double whole = clip();
    EXPECT_NEAR(whole, 0.6 * std::sqrt(2), 1e-9);
    ASSERT_EQ(curve->setControlPoint(3, outside), kSuccess);
    EXPECT_LT(clip(), 1.1);
}

TEST_F(CurvesOnSurface, LoopsHaveADirection) {
    const double corners[][3] = {{0.1, 0.1, 0}, {0.9, 0.1, 0}, {0.9, 0.9, 0}, {0.1, 0.9, 0}};
    std::vector<std::unique_ptr<VoCurve>> sides;
    std::vector<const VoCurve*> given;
    for (const auto& [from, to] : {std::pair{0, 1}, std::pair{2, 3}, std::pair{2, 1}, std::pair{3, 0}}) {
        sides.push_back(std::make_unique<VoCurve>());
        ASSERT_EQ(sides.back()->createLine(corners[from], corners[to]), kSuccess);
        given.push_back(sides.back().get());
    }
    const std::unique_ptr<VoSurface> under(VoFriend::constructSurface(DAG_get_spline_surface(surface)));
    VoCurveOnSurface loop;
    ASSERT_EQ(Ext::createCONSFromWorldSpaceCurves(&loop, 4, given.data()), kSuccess);
    EXPECT_EQ(Ext::counterClockwise(&loop, under.get(), 1e-6, 0), 1);
    ASSERT_EQ(Ext::reverse(&loop), kSuccess);
    EXPECT_EQ(Ext::counterClockwise(&loop, under.get(), 1e-6, 0), 0);
    EXPECT_EQ(Ext::counterClockwise(&loop, under.get(), 1e-6, 1), -1);
    double point[3] = {0.5, 0.5, 0}, up[3] = {0, 0, 1};
    EXPECT_EQ(Ext::rotate(&loop, point, up, 0), kInvalidArgument);
    EXPECT_EQ(Ext::rotate(&loop, point, up, 1), kSuccess);
    double aside[3] = {1, 0, 0};
    EXPECT_EQ(Ext::rotate(&loop, point, aside, 1), kInvalidArgument);
    EXPECT_EQ(Ext::rotate(&loop, point, aside, std::numbers::pi), kSuccess);
    loop.deleteObject();
    for (auto& side : sides) side->deleteObject();
}

}  // namespace
