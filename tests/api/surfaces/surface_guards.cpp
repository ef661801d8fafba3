// What tests/api/core/guards.cpp asks of all classes, for what can be done with surfaces, faces and shells beside their own classes.
#include "../core/guarded.h"
#include "../surfaces.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoFace.h"
#include "vorel/VoFaceNode.h"
#include "vorel/VoShell.h"
#include "vorel/VoShellExt.h"
#include "vorel/VoShellNode.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoTrimBoundary.h"
#include "vorel/VoTrimBoundaryExt.h"
#include "vorel/VoTrimCurve.h"
#include "vorel/VoTrimCurveExt.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoUniverse.h"

namespace {

VoFace* newFace() {
    const double corners[][4] = {{0, 0, 0, 1}, {1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 0, 1}},
                 knots[] = {0, 1, 2, 3};
    auto* face = new VoFace;
    EXPECT_EQ(face->create(1, kClosed, 4, knots, 4, corners), kSuccess);
    return face;
}

TEST_F(Wrappers, OfFacesAnswerWhateverIsCalled) {
    VoUniverse::initialize();
    using F = VoFace;
    using Vertices = const double(*)[4];
    check("VoFace", new F, newFace(), &F::copyWrapper,
          of<int, curveFormType, int, const double*, int, Vertices, const int*>(&F::create),
          of<int, curveFormType, const double*, int, Vertices>(&F::create), &F::faceNode, &F::nextFace,
          &F::prevFace, &F::nextFaceD, &F::prevFaceD, &F::area, &F::normal, &F::deleteObject);
    const auto newNode = [] {
        const std::unique_ptr<VoFace> face(newFace());
        auto* node = new VoFaceNode;
        node->create(face.get());
        return node;
    };
    using N = VoFaceNode;
    check("VoFaceNode", new N, newNode(), &N::copyWrapper, &N::create, &N::addFace, &N::removeFace,
          of<>(&N::firstFace), of<VoTM&>(&N::firstFace), &N::normal, &N::deleteObject);
    EXPECT_EQ(N().convertToTrimmedSurface(true), nullptr);
}

TEST_F(Wrappers, OfSurfacesAnswerWhateverElseIsCalled) {
    VoUniverse::initialize();
    const auto newSurface = [] {
        constexpr double centre[3] = {};
        VoSurface* surface = VoSurfaceExt::createSphere(centre, 1);
        VoSurfaceNode node;
        node.create(surface);
        return surface;
    };
    using S = VoSurface;
    using Ext = VoSurfaceExt;
    check("VoSurfaceExt", new S, newSurface(), &Ext::getSurfacePtr, &Ext::getFacePtr, &Ext::domain,
          &Ext::getBoundingBox, &Ext::getForm, &Ext::getSrfForm, &Ext::uForm, &Ext::vForm, &Ext::getPole,
          &Ext::getPoles, &Ext::isPlanar, &Ext::isRational, &Ext::isReallyRational,
          &Ext::bSplineToBezierPatches, &Ext::bSplineToBezierSpans, &Ext::removeAllMultipleknots,
          &Ext::removeMultipleKnotsHigherThanDegree, &Ext::removeRedundantKnots, &Ext::fixDecreasingKnots,
          &Ext::verifySurface, &Ext::verifyEndKnots, of<S*>(&Ext::periodicToNonPeriodic),
          of<S*, int, int>(&Ext::periodicToNonPeriodic), &Ext::periodicToOpenU, &Ext::periodicToOpenV,
          &Ext::verifyPeriodic, &Ext::setForm, &Ext::setSrfForm, &Ext::raiseDegree, &Ext::fixNegativeWeights,
          &Ext::rebuildNonRational, &Ext::convertToUniformNonRational, &Ext::uniformParameterizationRebuild,
          &Ext::copyAndRemoveAllMultipleknots, &Ext::rationalToNonRational, &Ext::reparameterizeUKnotVector,
          &Ext::reparameterizeVKnotVector, &Ext::normalizeParameters, &Ext::reverseDirectionU,
          &Ext::reverseDirectionV, &Ext::reparameterizeArcLength, &Ext::reparameterizeChordLength,
          &Ext::convertEdgesToNonRational, &Ext::addKnotsToEdgesAtSurfaceIsoParms, &Ext::divide,
          &Ext::splitClosedBasis, &Ext::splitDoublePoles, &Ext::dividePeriodic, &Ext::dividePeriodic2,
          &Ext::splitSurface, &Ext::removeHandles, &Ext::removeMicroPatches, &Ext::shrinkSrfFaces,
          &Ext::shrinkToBoundary, &Ext::shrinkSurface,
          of<S*, const VoCurveOnSurface*>(&Ext::doNotNeedToTrimSurface), &Ext::extractRegions, &Ext::trim3D,
          of<int, const double*, const double*, bool>(&S::trim));
    const S nobody;
    EXPECT_EQ(Ext::getVoZQSurfacePtr(&nobody), nullptr);
    EXPECT_EQ(Ext::getVoZQFacePtr(&nobody), nullptr);
}

TEST_F(Wrappers, OfShellsAnswerWhateverElseIsCalled) {
    VoUniverse::initialize();
    const double low[] = {0, 0, 0}, high[] = {4, 3, 0}, normal[] = {0, 0, 1};
    const std::unique_ptr<VoSurface> surface(VoSurfaceExt::createPlane(low, normal, low, high)),
        trimmed(surface->untrimmedToTrimmedSurface());
    const std::unique_ptr<VoTrimRegion> region(trimmed->firstTrimRegion());
    auto* const shell = new VoShell;
    ASSERT_EQ(shell->create(region.get()), kSuccess);

    const std::unique_ptr<VoTrimRegion> face(shell->firstTrimRegion());
    const std::unique_ptr<VoTrimBoundary> boundary(face->firstBoundary());
    Spline_surface* const none = nullptr;
    using B = VoTrimBoundaryExt;
    check("VoTrimBoundaryExt", VoFriend::allocate<VoTrimBoundary>(none), face->firstBoundary(),
          &B::boundaryOrientation, &B::boundaryType, &B::numberOfTrimCurves, &B::reverseBoundary,
          &VoTrimBoundary::convertToUVPolyline);
    using C = const VoTrimCurve*;
    using Ext = VoTrimCurveExt;
    check("VoTrimCurveExt", VoFriend::allocate<VoTrimCurve>(none), boundary->firstCurve(), &Ext::domain,
          &Ext::length, &Ext::getSplineEndPoint, &Ext::isReallyClosed, &Ext::isReallyRational,
          &Ext::numberOfNonTrivialSpans, &Ext::getForm, &Ext::isTrimCurve_iso_u, &Ext::isTrimCurve_iso_v,
          &Ext::isCurveCorrect, &Ext::setForm, &Ext::verifyCurve, &Ext::fixNegativeWeights, &Ext::fixCloseCVs,
          &Ext::cleanMultipleCVsSoE, &Ext::reverse, &Ext::raiseDegree, &Ext::periodicToNonPeriodic,
          &Ext::setEndKnotsForPeriodicBSpline, &Ext::reparameterizeKnotVector, &Ext::removeAllMultipleknots,
          &Ext::removeHighMultiplicityKnots, &Ext::removeMultipleKnotsHigherThanDegree,
          &Ext::removeRedundantKnots, &Ext::removeRedundantKnotsTol, &Ext::bSplineToBezierSpans,
          &Ext::bSplineToBezierArcLength, &Ext::bSplineToBezierChordLength, &Ext::curvatureRebuild,
          &Ext::curvatureRebuildCopy, &Ext::highCurvatureRebuild, &Ext::uniformRebuild,
          &Ext::uniformParameterizationRebuild, &Ext::curve2DTolerance, &Ext::curve3DTolerance,
          &Ext::curveGeomContinuity, &Ext::curveMonotone, &Ext::curveReversed, &Ext::divide,
          &Ext::unaffected3DCopyNoReverse, &Ext::getTwinUVs, &Ext::getSplinePtr, &Ext::dim2Curve,
          &Ext::dim3Curve, &Ext::getzqSurface);
    const C nobody = nullptr;
    EXPECT_EQ(Ext::copy2DSplinePtr(nobody), nullptr);

    using S = VoShellExt;
    check("VoShellExt", new VoShell, shell, &S::getShellPtr, &S::isClosed, &S::numberOfOpenEdges,
          &S::getBoundingBox, &S::cleanup, &S::normalizeParameters, &S::addKnotsToEdgesAtSurfaceIsoParms,
          &S::convertEdgesToNonRational, &S::removeHandles, &S::removeMicroPatches, &S::splitShell,
          &S::splitClosedBasis, &S::splitDoublePoles);
    EXPECT_EQ(S::getVoZQShellPtr(nullptr), nullptr);
    for (VoSurface* each : {surface.get(), trimmed.get()}) each->deleteObject();
}

}  // namespace
