// Direct access to the objects of the geometry kernel, for programs that do geometry of their own. Each class has a header
// of its own:
//
//     VoZQCurve.h  VoZQSpline.h  VoZQSurface.h    curves, their pieces, surfaces
//     VoZQShell.h  VoZQFace.h  VoZQBoundary.h  VoZQTEdge.h    trimmed faces, and what bounds them
//     VoCompactSpline.h  VoCompactSurface.h    the same geometry as plain arrays
//
// These wrappers aren't watched over as VoObject's are: they stay as they are when the object behind them is changed or
// deleted, and their arguments aren't checked. An index has to be below the count that belongs to it, and pointers mustn't be
// null where nothing else is said.
//
// A wrapper either owns its kernel object, which then goes with it, or shows one that belongs to somebody else. Those that
// build or copy an object own it. Those that lead from one object to the next only show, and so do copies made with
// copyWrapper(). All wrappers that are answered are new ones, for the caller to delete.
#pragma once
#include "vorel/export.h"

class VOREL_API VoZQExt {
 public:
    VoZQExt() = delete;

    class VoWrapper;
    class VoZQObject;
    class VoZQCurve;
    class VoZQSurface;
    class VoZQShell;
    class VoSpline;
    class VoCNode;
    class VoFace;
    class VoBoundary;
    class VoTEdge;
    class VoCompactSpline;
    class VoCompactSurface;

    /// Orders pointers to wrappers by their kernel objects: std::set<VoZQExt::VoFace*, VoZQExt::VoFaceComparator>
    template <class Wrapper>
    struct Comparator {
        bool operator()(const Wrapper* a, const Wrapper* b) const { return *a < *b; }
    };
    using VoZQCurveComparator = Comparator<VoZQCurve>;
    using VoZQSurfaceComparator = Comparator<VoZQSurface>;
    using VoFaceComparator = Comparator<VoFace>;

    // What they hold, and how they are made; known to the library alone
    struct Kernel;
    struct VoZQObjectImpl;
    struct VoZQCurveImpl;
    struct VoZQSurfaceImpl;
    struct VoZQShellImpl;
    struct VoSplineImpl;
    struct VoCNodeImpl;
    struct VoFaceImpl;
    struct VoBoundaryImpl;
    struct VoTEdgeImpl;
    struct VoCompactSplineImpl;
    struct VoCompactSurfaceImpl;
};
