#include "bodies/subdiv_shapes.h"

#include <gtest/gtest.h>

#include "../modelling/cages.h"
#include "../scene/scene.h"
#include "construction/contacts/pick_item.h"
#include "modelling/limit_surface.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "universe/universe.h"

namespace {

using namespace qxDMD;
using namespace scene_test;
using qxLinear::Point;

struct SubdivShapes : Scene {};

ZqOwned<zq_spline> arc(double from, double to) {
    const double centre[3] = {}, normal[3] = {0, -1, 0}, x[3] = {5, 0, 0};
    return ZqOwned<zq_spline>(zq_bs_carc_ang(centre, normal, 5, x, from, to));
}

TEST_F(SubdivShapes, RevolvedCurvesMakeBodies) {
    SubdivRevolve revolve;
    EXPECT_FALSE(revolve.run(nullptr));
    EXPECT_FALSE(revolve.body());
    // Half a circle from pole to pole: a ball.
    const auto half = arc(-M_PI / 2, M_PI / 2);
    ASSERT_TRUE(revolve.run(half.get()));
    const Subdiv::Cage& ball = revolve.body()->getControlCage();
    EXPECT_EQ(ball.faceCount(), 72);
    EXPECT_EQ(ball.vertexCount(), 5 * 12 + 2);
    std::vector<int32_t> all;
    ball.eachVertex([&](int32_t v) { all.push_back(v); });
    for (const Point& at : qxDGA::limitPoints(ball, all)) EXPECT_NEAR(qxLinear::Vector(at).length(), 5, 1e-9);
    ball.eachFace(
        [&](int32_t f) { ball.eachSide(f, [&](int32_t e) { EXPECT_NE(ball.twin(e), qxGeom::kNone); }); });
    EXPECT_GT(cages::volume(ball), 500);
    ASSERT_TRUE(revolve.run(arc(M_PI / 2, -M_PI / 2).get()));
    EXPECT_GT(cages::volume(revolve.body()->getControlCage()), 500) << "drawn from top to bottom";
    Subdiv* const body = revolve.body();
    revolve.how.to = 90;
    revolve.how.facesAround = 3;
    const auto quarter = arc(-0.5, 0.5);
    ASSERT_TRUE(revolve.run(quarter.get()));
    EXPECT_EQ(revolve.body(), body);
    EXPECT_EQ(body->getControlCage().faceCount(), 18);
    revolve.how.to = 0;
    EXPECT_FALSE(revolve.run(quarter.get()));
    EXPECT_FALSE(revolve.run(arc(-2, 2).get())) << "it crosses the axis";
}

/// The surface keeps to the curve all the way: a can, a rim with a step, and a square ring that begins in a corner or amid a side.
TEST_F(SubdivShapes, CornersOfRevolvedCurvesAreCreases) {
    const std::vector<Point> profiles[] = {
        {{0, 0, 0}, {50, 0, 0}, {50, 0, 100}, {0, 0, 100}},
        {{50, 0, 0}, {50, 0, 50}, {30, 0, 50}, {30, 0, 100}},
        {{50, 0, 0}, {80, 0, 0}, {80, 0, 40}, {50, 0, 40}, {50, 0, 0}},
        {{65, 0, 0}, {80, 0, 0}, {80, 0, 40}, {50, 0, 40}, {50, 0, 0}, {65, 0, 0}}};
    for (const std::vector<Point>& corners : profiles) {
        const ZqOwned<zq_spline> profile(
            zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, int(corners.size()) - 1, 0, ZQ_FORM_OPEN, 1));
        for (size_t i = 0; i < corners.size(); ++i) std::copy_n(corners[i].data(), 3, profile->cv(int(i)));
        const auto cage = qxDGD::revolvedCage(*profile, {});
        for (const auto& surface : qxDGA::limitSurfaces(cage, cages::allFaces(cage)))
            for (const double u : {0.0, 0.2, 0.5, 0.9})
                for (const double v : {0.0, 0.3, 0.5, 0.8}) {
                    double at[3], t, nearest[3];
                    surface.eval(u, v, 0, at);
                    const Point inPlane(std::hypot(at[0], at[1]), 0, at[2]);
                    zq_cls_pt_bs(profile.get(), inPlane.data(), &t);
                    zq_eval_bs_0(t, profile.get(), nearest);
                    EXPECT_LT(distance(inPlane, Point(nearest)), 0.02);
                }
    }
}

TEST_F(SubdivShapes, PickedFacesBecomeCalm) {
    Subdiv* body =
        createSubdiv(cages::sheet(6, 6, [](int x, int y) { return x == 3 && y == 3 ? 1.0 : 0.0; }));
    DAG_insert_below(VO_getWorld(), body->dagNode());
    const int32_t top = 3 * 7 + 3;
    const int32_t face = body->getControlCage().faceOf(body->getControlCage().anyFrom(top));
    const PickItem pick(DagNodeInstance(body->getFace(face)->node));
    const auto heightOf = [&] { return body->getControlCage().vertex(top)[2]; };
    edit([&] { EXPECT_TRUE(subdivRelaxAtPick(pick, 1, false)); });
    EXPECT_NEAR(heightOf(), 1, 1e-9) << "its neighbours lie evenly around it";
    undo();
    edit([&] { EXPECT_TRUE(subdivSmoothAtPick(pick, 0.5)); });
    EXPECT_NEAR(heightOf(), 0.5, 1e-9);
    undo();
    EXPECT_NEAR(heightOf(), 1, 1e-9);
    // The face of the cage, as users pick it.
    const PickItem ofCage(ITEM_SUBDIV_FACE, reinterpret_cast<void*>(static_cast<intptr_t>(face) + 1),
                          DagNodeInstance(body->dagNode()));
    edit([&] { EXPECT_TRUE(subdivSmoothAtPick(ofCage, 0.5)); });
    EXPECT_NEAR(heightOf(), 0.5, 1e-9);
    undo();
    EXPECT_FALSE(subdivSmoothAtPick(PickItem(DagNodeInstance(body->dagNode())), 1));
    EXPECT_FALSE(subdivSmoothAtPick(PickItem(), 1));
}

TEST(CageSmoothing, LeavesCornersAndKeepsToLines) {
    // A ring, folded to a roof along its middle.
    constexpr int n = 12;
    std::vector<Point> points;
    cages::FaceList faces;
    for (int row = 0; row < 5; ++row)
        for (int i = 0; i < n; ++i) {
            const double angle = 2 * M_PI * i / n, radius = 3 + row;
            points.emplace_back(radius * std::cos(angle), radius * std::sin(angle), -std::abs(row - 2.0));
            const int next = row * n + (i + 1) % n;
            if (row < 4) faces.push_back({row * n + i, row * n + i + n, next + n, next});
        }
    auto ring = cages::cageOf(points, faces);
    for (int i = 0; i < n; ++i) cages::crease(ring, 2 * n + i, 2 * n + (i + 1) % n, qxDGD::kSharp);
    const auto before = ring;
    for (const int32_t face : {0, 1, 2, 3}) qxDGD::relaxCage(ring, face, 1, true);
    for (const int row : {0, 2, 4})
        for (int v = row * n; v < row * n + n; ++v)
            EXPECT_LT(distance(ring.vertex(v), before.vertex(v)), 1e-12) << "border or ridge " << v;
    // The ridge gets smaller, as its neighbours along it tell, and stays as high.
    qxDGD::smoothCage(ring, 1, 1);
    EXPECT_LT(qxLinear::Vector(ring.vertex(2 * n)).length(), 5 - 0.1);
    EXPECT_EQ(ring.vertex(2 * n)[2], 0);

    auto sheet = cages::sheet(4, 4, [](int, int) { return 0.0; });
    const auto flat = sheet;
    for (const int32_t face : {0, 3, 12, 15}) qxDGD::smoothCage(sheet, face, 1);
    EXPECT_EQ(sheet, flat) << "its corners are sharp";
}

}  // namespace
