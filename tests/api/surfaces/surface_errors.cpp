// The errors that programs are told of when they cut surfaces, faces and shells.
#include <functional>
#include <memory>

#include "../surfaces.h"
#include "nurbs/build.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoFace.h"
#include "vorel/VoFaceNode.h"
#include "vorel/VoShell.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoTrimBoundary.h"
#include "vorel/VoTrimCurve.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoUniverse.h"
#include "vorel/VoZQSurface.h"

namespace {

class SurfaceErrors : public surface_tests::Surfaces {
 protected:
    SurfaceErrors() { VoUniverse::initialize(); }

    static std::unique_ptr<VoSurface> plate(double x, bool shown) {
        const double normal[] = {0, 0, 1}, low[] = {x, 0, 0}, high[] = {x + 1, 1, 0};
        std::unique_ptr<VoSurface> made(VoSurfaceExt::createPlane(low, normal, low, high));
        VoSurfaceNode node;
        EXPECT_TRUE(!shown || node.create(made.get()) == kSuccess);
        return made;
    }
    /// A closed triangle, or with no size one that is a point.
    template <class Curve>
    static std::unique_ptr<Curve> triangle(double size) {
        const double corners[][4] = {{0, 0, 0, 1}, {size, 0, 0, 1}, {0, size, 0, 1}, {0, 0, 0, 1}},
                     knots[] = {0, 1, 2, 3};
        auto made = std::make_unique<Curve>();
        EXPECT_EQ(made->create(1, kClosed, 4, knots, 4, corners), kSuccess);
        return made;
    }
};

TEST_F(SurfaceErrors, AreReportedByTheirNumbers) {
    const auto shown = plate(0, true), other = plate(5, true), loose = plate(9, false);
    const auto onShown = triangle<VoCurveOnSurface>(0.5), free = triangle<VoCurveOnSurface>(0.5),
               inTrim = triangle<VoCurveOnSurface>(0.25), beyond = triangle<VoCurveOnSurface>(90);
    ASSERT_EQ(shown->addCurveOnSurface(onShown.get()), kSuccess);
    ASSERT_EQ(other->addCurveOnSurface(inTrim.get()), kSuccess);
    const VoCurveOnSurface *bounds[] = {inTrim.get()}, *unbound[] = {beyond.get()};
    ASSERT_EQ(other->trim(1, bounds), kSuccess);
    VoCurve line;
    const double from[] = {0, 0, 1}, to[] = {1, 1, 1}, none[] = {0, 0, 0}, down[] = {0, 0, -1},
                 u[] = {0.1, 77}, v[] = {0.1, 0.1};
    ASSERT_EQ(line.createLine(from, to), kSuccess);
    VoCurveNode curve;
    ASSERT_EQ(curve.create(&line), kSuccess);

    const auto face = triangle<VoFace>(1), second = triangle<VoFace>(1), point = triangle<VoFace>(0);
    VoFaceNode faces;
    ASSERT_EQ(faces.create(face.get()), kSuccess);
    ASSERT_EQ(faces.addFace(second.get()), kSuccess);
    const std::unique_ptr<VoSurface> cut(loose->untrimmedToTrimmedSurface());
    const std::unique_ptr<VoTrimRegion> region(other->firstTrimRegion()), whole(cut->firstTrimRegion());
    const std::unique_ptr<VoTrimCurve> edge(
        std::unique_ptr<VoTrimBoundary>(region->firstBoundary())->firstCurve());
    VoShell shell;
    ASSERT_EQ(shell.create(whole.get()), kSuccess);

    struct Row {
        int error;
        VoStatusCode status;
        std::function<VoStatusCode()> call;
    };
    double normal[3];
    const Row rows[] = {
        {47051, kInvalidArgument, [&] { return shown->project(nullptr, down); }},
        {47052, kInvalidArgument, [&] { return loose->project(&curve, down); }},
        {47053, kInvalidArgument, [&] { return shown->project(&curve, none); }},
        {47062, kFailure, [&] { return loose->addCurveOnSurface(free.get()); }},
        {47063, kFailure, [&] { return other->addCurveOnSurface(onShown.get()); }},
        {47064, kInvalidArgument, [&] { return shown->removeCurveOnSurface(nullptr); }},
        {47065, kInvalidArgument, [&] { return shown->removeCurveOnSurface(free.get()); }},
        {47066, kInvalidArgument, [&] { return other->removeCurveOnSurface(inTrim.get()); }},
        {47069, kInvalidArgument, [&] { return shown->trim(1, u, nullptr); }},
        {47070, kInvalidArgument, [&] { return shown->trim(2, u, v); }},
        {47073, kFailure, [&] { return loose->trim(1, bounds); }},
        {47076, kFailure, [&] { return shown->trim(1, unbound); }},
        {25001, kFailure, [&] { return second->nextFaceD(); }},
        {25007, kFailure, [&] { return point->normal(normal); }},
        {26003, kFailure, [&] { return faces.removeFace(second.get()); }},
        {45000, kFailure, [&] { return shell.addToShell(region.get()); }},
        {52000, kFailure, [&] { return edge->periodicToNonPeriodic(); }},
    };
    for (const Row& row : rows) {
        VoStatusHandler::clear();
        EXPECT_EQ(row.call(), row.status) << row.error;
        EXPECT_EQ(VoStatusHandler::statusErrorNumber(), row.error);
    }
    for (VoCurveOnSurface* left : {free.get(), beyond.get()}) left->deleteObject();
    point->deleteObject();
    loose->deleteObject();
    cut->deleteObject();
}

/// A program may keep what it wraps on its own.
TEST_F(SurfaceErrors, KernelObjectsComeAndGo) {
    const auto surface = plate(0, true);
    delete VoSurfaceExt::getVoZQSurfacePtr(surface.get());
    EXPECT_EQ(surface->uDegree(), 1) << "it was only shown";
    EXPECT_EQ(VoSurfaceExt::getFacePtr(surface.get()), nullptr);
    const std::unique_ptr<VoSurface> trimmed(surface->untrimmedToTrimmedSurface());
    const std::unique_ptr<VoSurfaceNode> whole(
        VoSurfaceExt::createSurfaceNode(zq_copy(VoSurfaceExt::getSurfacePtr(surface.get())))),
        face(VoSurfaceExt::createSurfaceNode(zq_copy(VoSurfaceExt::getFacePtr(trimmed.get()))));
    ASSERT_TRUE(whole && face);
    EXPECT_STREQ(face->name(), "face");
    EXPECT_FALSE(std::unique_ptr<VoSurface>(whole->surface())->trimmed());
    EXPECT_TRUE(std::unique_ptr<VoSurface>(face->surface())->trimmed());
    trimmed->deleteObject();
    EXPECT_TRUE(VoSurfaceExt::setShowProjectStatusLineInfo(false));
    EXPECT_FALSE(VoSurfaceExt::setShowProjectStatusLineInfo(true));
}

}  // namespace
