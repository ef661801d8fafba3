// What belongs to no object of the scene, called with nothing for its arguments: there is an answer, and no crash.
#include "../wrappers.h"
#include "calls.h"
#include "vorel/VoDebug.h"
#include "vorel/VoOptions.h"

namespace {

// Expands lists of function pointers into one call() each, from left to right, with call()
// supplying the arguments. Static and free functions go through callAll, methods of an existing
// object through callAllOf, which also deletes the pointers that come back. Results are dropped in
// both, so the lists test that the calls return, and the EXPECT lines check selected answers. The
// second test works its way from a shell to a face to a boundary, each made by the one before.
template <class... Operations>
void callAll(Operations... operations) {
    (call(operations), ...);
}
// Learns the return type from decltype, which doesn't make the call, and then calls just once. A
// returned pointer is treated as the caller's own and deleted, so an operation that returns a
// borrowed one must not be put through here. Deleting null does nothing.
template <class Object, class Operation>
void callAndForget(Object& object, Operation operation) {
    using Answer = decltype(call(object, operation));
    if constexpr (std::is_pointer_v<Answer>)
        delete call(object, operation);
    else
        call(object, operation);
}
// One object goes through the whole list in order, so what an operation does to it is there for
// the next.
template <class Object, class... Operations>
void callAllOf(Object& object, Operations... operations) {
    (callAndForget(object, operations), ...);
}

TEST_F(Wrappers, NeedntBeThere) {
    VoUniverse::initialize();
    using T = VoTesselate;
    callAll(&T::uniform, &T::adaptive, &T::number, &T::rendererSettings, &T::chordHeightDeviation,
            &T::chordHeightDeviationAccurate, &T::chordHeightDeviationFast,
            &VoTesselateExt::getDefaultTesselation, &VoTesselateExt::createMeshFromExistingTessellation,
            &VoMeshExt::createMeshFromNurbs, &VoMeshExt::optimizeForDraw, &VoSurfTessExt::tessellate,
            &VoSurfTessExt::freeArrays, &VoPolysetExt::create);
    using S = VoSurfaceExt;
    // An overloaded name such as createPlane doesn't settle which function is meant, so of<> picks
    // one by its parameter types. Each overload needs an entry of its own.
    callAll(&S::forceCreate, &S::createCone, &S::createCylinder, &S::createSphere, &S::createTorus,
            &S::createDegenerateTorus,
            of<const double*, const double*, const double*, const double*>(&S::createPlane),
            of<const double*, const double*, const double*, double, const VoCurve*>(&S::createPlane),
            of<const double*, const double*, const double*, double, const VoCurveOnSurface*>(&S::createPlane),
            of<const double*, double, const VoCurve*>(&S::createSurfaceOfLinearExtrusion),
            of<const double*, double, const VoCurveOnSurface*>(&S::createSurfaceOfLinearExtrusion),
            of<const double*, const double*, const VoCurve*>(&S::createSurfaceOfRevolution),
            of<const double*, const double*, const VoCurveOnSurface*>(&S::createSurfaceOfRevolution),
            &S::trim3D);
    callAll(&VoDagNodeExt::zeroTransformDagNode, &VoDagNodeExt::copyObject, &VoDagNodeExt::copyObjectCleanup,
            of<VoHierarchyType, bool, int, const int*>(&VoDagNodeExt::setCopyOptionFlags),
            of<VoSocketExt const*>(&VoUniverseExt::retrieve),
            of<const VoSocketExt*, unsigned char>(&VoUniverseExt::store),
            of<const char*, bool, VoFileType>(&VoUniverseExt::store), &VoIsValid, &VoAreEqual,
            &VoGetUniverseHanger);
    using U = VoUniverseExt;
    callAll(&U::cleanupGeometryModel, &U::compareVoObjectNames, &U::findDagNodeWithPersistenID,
            &U::formatText, &U::getRenderSceneData, &U::readCATIAdclsFile, &VoUniverse::expandFileName,
            &VoUniverse::frameRange, &VoGetDouble, &VoGetInteger, &VoGetString, &VoSetDouble, &VoSetInteger,
            &VoSetString, &api_getBlindData, &vo_RealKnotVector, &VoDebug::applyIteratorToAll);
    callAll(&VoMessage::addMessageHandler, &VoMessage::removeMessageHandler, &VoMessage::addMessageType,
            &VoMessage::getMessageType, &VoMessage::sendMessage, &VoStatusHandler::installHandler,
            &VoStatusHandler::removeHandler, &VoUnits::linearInCM, &VoUnits::angularInDegrees, &VoUndo::undo,
            &VoUndo::redo, &VoUndo::clear);
    VoMessageTypeHandle none;
    EXPECT_FALSE(none.isValid());

    VoSurfaceTessellator surfaces;
    // Any error will do here; the test only rules out success.
    EXPECT_NE(surfaces.add(nullptr), kSuccess);
    EXPECT_EQ(surfaces.getTessellation(nullptr), nullptr);
    VoWireframeTessellator wires;
    wires.add(nullptr);
    // A list made from null can still be asked. It answers -1 for its size and for an index, which
    // can't be mistaken for an empty list's 0 or for the first index.
    const VoVertexDataList list(nullptr);
    EXPECT_EQ(list.STListSize(), -1);
    EXPECT_EQ(list.vertexSTIndex(0, 0), -1);
}

TEST(KernelWrappers, HaveNoMembersBeyondTheLast) {
    using Shell = VoZQExt::VoZQShell;
    using Face = VoZQExt::VoFace;
    using Boundary = VoZQExt::VoBoundary;
    // Declared before the face and the boundary, so it is destroyed after them.
    Shell shell(0);
    callAllOf(shell, &Shell::faceAtIndex, &Shell::setFace, &Shell::shellCopy, &Shell::addFace);
    // The result belongs to the caller, just as callAndForget deletes the face it gets from
    // addFace in the list above.
    const std::unique_ptr<Face> face(shell.addFace(nullptr, nullptr, nullptr, 0, 0));
    // Ends the test on null, because the next statement dereferences the pointer.
    ASSERT_NE(face, nullptr);
    callAllOf(*face, &Face::loopAtIndex, &Face::srf, &Face::hasOb, &Face::setOb, &Face::needToTrimSurface,
              &Face::createSurfaceNode, &Face::createSurfaceSurfaceNode);
    EXPECT_EQ(face->faceAtIndex(7), nullptr);
    const std::unique_ptr<Boundary> boundary(face->addBoundary(nullptr, nullptr, 0));
    ASSERT_NE(boundary, nullptr);
    callAllOf(*boundary, &Boundary::tedgeAtIndex, &Boundary::setTE0, &Boundary::set_bnd_mono,
              &Boundary::translateTEdges);
}

}  // namespace
