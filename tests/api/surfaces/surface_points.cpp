// Points on surfaces: what they tell, and how they fare when their surface changes.
#include "vorel/VoSurfacePoint.h"

#include <cfloat>
#include <cmath>

#include "../surfaces.h"
#include "display/entities/displayables.h"
#include "display/entities/shown.h"
#include "display/views/units.h"
#include "nurbs/build.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoUniverse.h"

namespace {

using namespace surface_tests;
using Triple = std::array<double, 3>;

constexpr double kOrigin[] = {0, 0, 0}, kTop[] = {0, 0, 6};

class SurfacePoints : public Surfaces {
 protected:
    SurfacePoints() { VoUniverse::initialize(); }

    ~SurfacePoints() override { UNITS_choose({{0, 6, 6}}, {{0, 1, 3}}); }

    static Triple ask(const VoSurfacePoint& point,
                      VoStatusCode (VoSurfacePoint::*question)(double&, double&, double&) const) {
        Triple answer{};
        EXPECT_EQ((point.*question)(answer[0], answer[1], answer[2]), kSuccess);
        return answer;
    }
    static double ask(const VoSurfacePoint& point, VoStatusCode (VoSurfacePoint::*question)(double&) const) {
        double answer = 0;
        EXPECT_EQ((point.*question)(answer), kSuccess);
        return answer;
    }
    static void expectNear(const Triple& a, const Triple& b, double tolerance = 1e-9) {
        for (int k = 0; k < 3; ++k) EXPECT_NEAR(a[k], b[k], tolerance) << k;
    }
    static int count() { return VO_getDisplayableList() ? int(VO_getDisplayableList()->all.size()) : 0; }

    VoSurface surface;
    VoSurfaceNode node;
    VoSurfacePoint point;
};

TEST_F(SurfacePoints, TellWhatTheSurfaceIsLike) {
    ASSERT_EQ(surface.createCylinder(kOrigin, kTop, 2), kSuccess);
    EXPECT_EQ(point.create(&surface, 0, 0), kFailure) << "the surface isn't in the scene";
    node.create(&surface);
    ASSERT_EQ(point.create(&surface, -100, 1e9), kSuccess);
    EXPECT_EQ(point.create(&surface, 0, 0), kAlreadyCreated);
    double u, v, d[4];
    zq_domain(VoFriend::getSurfacePtr(&surface), d);
    ASSERT_EQ(point.parameter(u, v), kSuccess);
    EXPECT_EQ(u, d[0]);
    EXPECT_EQ(v, d[3]);
    const std::unique_ptr<VoSurfaceNode> holder(point.attachedTo());
    EXPECT_TRUE(VoFriend::areEqual(holder.get(), &node));

    ASSERT_EQ(point.setParameter(std::lerp(d[0], d[2], 0.3), std::lerp(d[1], d[3], 0.4)), kSuccess);
    // Twice as wide in the world, and mirrored: an ellipse over the half-axes 8 and 4, 12 high.
    VoGroupNode group;
    group.create();
    group.addChildNode(&node);
    group.setScale(-2, 1, 1);
    node.setScale(2, 2, 2);
    const Triple at = ask(point, &VoSurfacePoint::worldPosition),
                 normal = ask(point, &VoSurfacePoint::normal);
    const Triple alongU = ask(point, &VoSurfacePoint::uTangent),
                 alongV = ask(point, &VoSurfacePoint::vTangent);
    EXPECT_NEAR(at[0] * at[0] / 64 + at[1] * at[1] / 16, 1, 1e-12);
    const double length = std::hypot(at[0] / 64, at[1] / 16);
    expectNear(normal, {at[0] / 64 / length, at[1] / 16 / length, 0});
    for (const Triple& tangent : {alongU, alongV}) {
        EXPECT_NEAR(tangent[0] * normal[0] + tangent[1] * normal[1] + tangent[2] * normal[2], 0, 1e-12);
        EXPECT_NEAR(std::hypot(tangent[0], tangent[1], tangent[2]), 1, 1e-12);
    }

    const double radius = 64 * 16 * std::pow(length, 3);  // of the ellipse there
    const double lengths[] = {ask(point, &VoSurfacePoint::uArcLength),
                              ask(point, &VoSurfacePoint::vArcLength)};
    EXPECT_NEAR(std::min(lengths[0], lengths[1]), 12, 1e-6);
    EXPECT_NEAR(std::max(lengths[0], lengths[1]), 38.7537926, 1e-4) << "around the ellipse";
    EXPECT_NEAR(ask(point, &VoSurfacePoint::principalMaximumRadius), -radius, 1e-6);
    EXPECT_NEAR(ask(point, &VoSurfacePoint::meanRadius), -2 * radius, 1e-6);
    EXPECT_EQ(ask(point, &VoSurfacePoint::principalMinimumRadius), DBL_MAX);
    EXPECT_EQ(ask(point, &VoSurfacePoint::gaussianRadius), DBL_MAX);
}

TEST_F(SurfacePoints, TellLargeRoofsFromFlatOnes) {
    constexpr double kRadius = 5000;
    ASSERT_EQ(surface.createSphere(kOrigin, kRadius), kSuccess);
    node.create(&surface);
    ASSERT_EQ(point.create(&surface, 1, 1), kSuccess);
    EXPECT_NEAR(ask(point, &VoSurfacePoint::gaussianRadius) / (kRadius * kRadius), 1, 1e-6);

    const double normal[] = {0, 0, 1}, high[] = {8, 4, 0};
    const std::unique_ptr<VoSurface> plane(VoSurfaceExt::createPlane(kOrigin, normal, kOrigin, high));
    VoSurfaceNode flat;
    flat.create(plane.get());
    VoSurfacePoint onFlat;
    ASSERT_EQ(onFlat.create(plane.get(), 0, 0), kSuccess);
    for (const double angle : {0, 30, 45, 60, 100}) {
        flat.setRotation(angle, angle / 2, 2 * angle);  // rounding bends it to either side
        for (const auto which :
             {&VoSurfacePoint::meanRadius, &VoSurfacePoint::gaussianRadius,
              &VoSurfacePoint::principalMinimumRadius, &VoSurfacePoint::principalMaximumRadius})
            EXPECT_EQ(ask(onFlat, which), DBL_MAX) << angle;
    }
}

TEST_F(SurfacePoints, MeasureInTheUsersUnit) {
    ASSERT_EQ(surface.createSphere(kOrigin, 5), kSuccess);
    node.create(&surface);
    ASSERT_EQ(point.create(&surface, 0, 0), kSuccess);
    constexpr int kMillimetre = 6;
    UNITS_choose({{kMillimetre, 6, 6}}, {{0, 1, 3}});
    EXPECT_NEAR(ask(point, &VoSurfacePoint::meanRadius), -50, 1e-6);
    EXPECT_NEAR(ask(point, &VoSurfacePoint::gaussianRadius), 2500, 1e-3);
}

TEST_F(SurfacePoints, StayWhereTheyAreWhenTheSurfaceIsReplaced) {
    const double normal[] = {0, 0, 1}, low[] = {0, 0, 0}, high[] = {8, 4, 0};
    const std::unique_ptr<VoSurface> plane(VoSurfaceExt::createPlane(low, normal, low, high));
    node.create(plane.get());
    double d[4];
    zq_domain(VoFriend::getSurfacePtr(plane.get()), d);
    ASSERT_EQ(point.create(plane.get(), std::lerp(d[0], d[2], 0.25), std::lerp(d[1], d[3], 0.5)), kSuccess);
    const Triple before = ask(point, &VoSurfacePoint::worldPosition);

    Arrays other{{1, 1}, {kOpen, kOpen}, {{50, 51, 60}, {-3, -2}}, {3, 2}, {}, true};
    other.points = {{0, 0, 1, 1}, {0, 8, 1, 1}, {4, 0, 1, 1}, {4, 8, 1, 1}, {16, 0, 1, 1}, {16, 8, 1, 1}};
    edit([&] { ASSERT_EQ(other.replace(*plane), kSuccess); });
    expectNear(ask(point, &VoSurfacePoint::worldPosition), {before[0], before[1], 1}, 1e-7);
    undo();
    expectNear(ask(point, &VoSurfacePoint::worldPosition), before, 1e-7);
}

TEST_F(SurfacePoints, StayWhereTheyAreWhenParametersAreSpreadAnew) {
    Arrays bent{{1, 1}, {kOpen, kOpen}, {{0, 5, 10}, {0, 10}}, {3, 2}, {}, true};
    bent.points = {{0, 0, 0, 1}, {0, 10, 0, 1}, {2, 0, 0, 1}, {2, 10, 0, 1}, {10, 0, 0, 1}, {10, 10, 0, 1}};
    VoSurface flat;
    ASSERT_EQ(bent.create(flat), kSuccess);
    ASSERT_EQ(node.create(&flat), kSuccess);
    ASSERT_EQ(point.create(&flat, 7.5, 5), kSuccess);
    expectNear(ask(point, &VoSurfacePoint::worldPosition), {6, 5, 0});
    ASSERT_EQ(VoSurfaceExt::reparameterizeChordLength(&flat), kSuccess);  // of which the range stays the same
    expectNear(ask(point, &VoSurfacePoint::worldPosition), {6, 5, 0}, 1e-7);
}

TEST_F(SurfacePoints, GoAndComeWithTheirSurface) {
    surface.createSphere(kOrigin, 5);
    edit([&] { node.create(&surface); });
    ASSERT_EQ(point.create(&surface, 0, 0), kSuccess);
    edit([&] { node.deleteObject(); });
    EXPECT_FALSE(VoIsValid(&point));
    EXPECT_TRUE(DISP_is_hidden(VO_getDisplayableList()->all.front().get()));
    undo();
    VO_Displayable* record = VO_getDisplayableList()->all.front().get();
    EXPECT_FALSE(DISP_is_hidden(record));
    const std::unique_ptr<VoSurfacePoint> back(VoFriend::constructSurfacePoint(record));
    EXPECT_NEAR(ask(*back, &VoSurfacePoint::meanRadius), -5, 1e-9);
    redo();
    qxUndo::getInstalledManager()->clear();
    EXPECT_EQ(count(), 0) << "nobody can bring the surface back";
}

TEST_F(SurfacePoints, HaveNamesAndLayersOfTheirOwn) {
    surface.createSphere(kOrigin, 5);
    node.create(&surface);
    VoSurfacePoint second;
    ASSERT_EQ(point.create(&surface, 0, 0), kSuccess);
    ASSERT_EQ(second.create(&surface, 0, 0), kSuccess);
    EXPECT_STRNE(point.name(), second.name());
    EXPECT_EQ(point.setName("corner"), kSuccess);
    EXPECT_EQ(point.setName("corner"), kFailure);
    EXPECT_EQ(second.setName("corner"), kNameMadeUnique);

    VoLayer layer;
    ASSERT_EQ(layer.create("points"), kSuccess);
    ASSERT_EQ(point.setLayer(&layer), kSuccess);
    EXPECT_FALSE(point.invisible());
    layer.setInvisible(true);
    EXPECT_TRUE(point.invisible());
    EXPECT_FALSE(second.invisible());
    EXPECT_EQ(second.setInvisible(true), kSuccess);
    EXPECT_TRUE(second.invisible());
    layer.deleteObject();
    EXPECT_FALSE(point.invisible());

    EXPECT_EQ(point.deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(&point));
    EXPECT_TRUE(VoIsValid(&second));
    EXPECT_EQ(count(), 1);
}

TEST_F(SurfacePoints, AreMetInTheScene) {
    surface.createSphere(kOrigin, 5);
    node.create(&surface);
    VoSurfacePoint second;
    ASSERT_EQ(point.create(&surface, 0, 0), kSuccess);
    ASSERT_EQ(second.create(&surface, 0, 0), kSuccess);
    const std::unique_ptr<VoConstructionEntity> first(VoUniverse::firstConstructionEntity());
    EXPECT_TRUE(VoAreEqual(first.get(), &point));
    const std::unique_ptr<VoConstructionEntity> next(VoUniverse::nextConstructionEntity(first.get()));
    EXPECT_TRUE(VoAreEqual(next.get(), &second));
    EXPECT_EQ(VoUniverse::nextConstructionEntity(next.get()), nullptr);
    EXPECT_EQ(VoUniverse::firstLocator(), nullptr);
    EXPECT_EQ(VoUniverse::deleteAllConstructionEntities(), kSuccess);
    EXPECT_EQ(count(), 0);
}

TEST_F(SurfacePoints, ReportWhatIsAskedOfNone) {
    double x, y, z;
    const auto ofThree = [&](auto question) { return [&, question] { return (point.*question)(x, y, z); }; };
    const auto ofOne = [&](auto question) { return [&, question] { return (point.*question)(x); }; };
    const struct {
        int error;
        std::function<VoStatusCode()> fails;
    } rows[] = {
        {49000, [&] { return point.setParameter(0, 0); }},
        {49002, [&] { return point.parameter(x, y); }},
        {49004, ofThree(&VoSurfacePoint::worldPosition)},
        {49006, ofThree(&VoSurfacePoint::uTangent)},
        {49008, ofThree(&VoSurfacePoint::vTangent)},
        {49010, ofThree(&VoSurfacePoint::normal)},
        {49012, ofOne(&VoSurfacePoint::meanRadius)},
        {49014, ofOne(&VoSurfacePoint::gaussianRadius)},
        {49016, ofOne(&VoSurfacePoint::principalMinimumRadius)},
        {49018, ofOne(&VoSurfacePoint::principalMaximumRadius)},
        {49020, ofOne(&VoSurfacePoint::uArcLength)},
        {49022, ofOne(&VoSurfacePoint::vArcLength)},
    };
    for (const auto& row : rows) {
        VoStatusHandler::clear();
        EXPECT_EQ(row.fails(), kInvalidWrapper);
        EXPECT_EQ(VoStatusHandler::statusErrorNumber(), row.error);
    }
    EXPECT_EQ(point.create(nullptr, 0, 0), kInvalidArgument);
    EXPECT_EQ(std::unique_ptr<VoSurfaceNode>(point.attachedTo()), nullptr);
}

}  // namespace
