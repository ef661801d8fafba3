#include <memory>
#include <utility>

#include "../../answered.h"
#include "../surfaces.h"
#include "geometry/asks.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "vorel/VoIterator.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceCV.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"

namespace {

using SurfaceCVs = surface_tests::Surfaces;
using CV = std::unique_ptr<VoSurfaceCV>;

TEST_F(SurfaceCVs, MoveAndComeBack) {
    VoSurface surface;
    const double centre[] = {0, 0, 0};
    surface.createSphere(centre, 2);
    VoSurfaceNode node;
    node.create(&surface);
    node.setTranslation(10, 0, 0);

    const CV cv(surface.getCV(2, 3));
    ASSERT_NE(cv, nullptr);
    EXPECT_EQ(cv->uIndex(), 2);
    EXPECT_EQ(cv->vIndex(), 3);
    const CV right(cv->nextInU()), up(right->nextInV());
    EXPECT_EQ(up->uIndex(), 3);
    EXPECT_EQ(up->vIndex(), 4);
    const CV first(surface.firstCV());
    EXPECT_EQ(CV(first->prevInU()), nullptr);
    EXPECT_EQ(first->prevInVD(), kFailure);

    double x, y, z, w, a, b, c, d;
    cv->unaffectedPosition(x, y, z, w);
    edit([&] { EXPECT_EQ(cv->setWorldPosition(17, 1, 2, true), kSuccess); });
    ASSERT_TRUE(VoIsValid(cv.get())) << "it stays the same vertex";
    cv->unaffectedPosition(a, b, c, d);
    EXPECT_EQ(a, 7);
    undo();
    cv->unaffectedPosition(a, b, c, d);
    EXPECT_EQ(a, x);
    EXPECT_EQ(cv->setWorldPosition(1, 1, 1, 0, true), kInvalidArgument) << "it would lie nowhere";
    EXPECT_EQ(cv->setMultiplicity(1, 1), kSuccess);
    EXPECT_EQ(cv->setMultiplicity(2, 1), kInvalidArgument);
    node.deleteObject();
    EXPECT_EQ(cv->uIndex(), -1);
}

/// Where a surface has all it was asked for, another one with the same vertices takes its place, and goes again.
TEST_F(SurfaceCVs, OutliveAnUndoneEditThatChangedNothing) {
    const double knots[] = {0, 1}, points[][4] = {{0, 0, 0, 1}, {0, 9, 0, 1}, {9, 0, 0, 1}, {9, 9, 0, 1}};
    VoSurface surface;
    ASSERT_EQ(surface.create(1, 1, kOpen, kOpen, 2, 2, knots, knots, 2, 2, points), kSuccess);
    VoSurfaceNode node;
    node.create(&surface);
    const CV cv(surface.getCV(1, 0));
    edit([&] { surface.insert(1, VoSurface::kU); });
    undo();
    qxUndo::getInstalledManager()->clear();
    EXPECT_EQ(cv->uIndex(), 1);
    double x, y, z, w;
    EXPECT_EQ(cv->worldPosition(x, y, z, w), kSuccess);
    EXPECT_EQ(x, 9);
    node.deleteObject();
}

TEST_F(SurfaceCVs, RememberWhereTheyWereBeforeClusters) {
    VoSurface surface;
    const double centre[] = {0, 0, 0};
    surface.createSphere(centre, 2);
    VoSurfaceNode node;
    node.create(&surface);
    const CV cv(surface.getCV(2, 3));
    double x, y, z, w, moved;
    cv->worldPosition(moved, y, z, w);

    static double kept[] = {7, 8, 9, 1};
    const Answered clusters(geometryAsks.unmovedPosition,
                            [](int kind, void*) { return kind == 70 ? kept : nullptr; });
    EXPECT_EQ(cv->unaffectedPosition(x, y, z, w), kSuccess);
    EXPECT_EQ(x, 7);
    EXPECT_EQ(cv->setUnaffectedPosition(6, 5, 4, 1), kSuccess);
    EXPECT_EQ(kept[0], 6);
    cv->worldPosition(x, y, z, w);
    EXPECT_EQ(x, moved) << "the cluster has yet to move it again";
}

TEST_F(SurfaceCVs, IteratorsWalkRows) {
    VoSurface surface;
    const double normal[] = {0, 0, 1}, low[] = {0, 0, 0}, high[] = {1, 1, 0};
    const std::unique_ptr<VoSurface> plane(VoSurfaceExt::createPlane(low, normal, low, high));
    struct : VoIterator {
        int func(VoObject*) override { return ++calls == stopAt; }
        int calls = 0, stopAt = 0;
    } iterator;
    int result = -1;
    const CV first(plane->firstCV());
    EXPECT_EQ(first->applyIteratorToCVsInU(&iterator, result), kSuccess);
    EXPECT_EQ(iterator.calls, plane->uNumberOfCVs());
    iterator.calls = 0, iterator.stopAt = 1;
    first->applyIteratorToCVsInV(&iterator, result);
    EXPECT_EQ(iterator.calls, 1);
    EXPECT_EQ(result, 1);
    plane->deleteObject();
}

}  // namespace
