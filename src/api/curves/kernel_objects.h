// What the wrappers of VoZQExt hold, and how they are made of kernel objects.
#pragma once
#include <vector>

#include "nurbs/build.h"
#include "nurbs/evaluate/compact.h"
#include "vorel/VoZQBoundary.h"
#include "vorel/VoZQCNode.h"
#include "vorel/VoZQCurve.h"
#include "vorel/VoZQFace.h"
#include "vorel/VoZQObject.h"
#include "vorel/VoZQShell.h"
#include "vorel/VoZQSpline.h"
#include "vorel/VoZQSurface.h"
#include "vorel/VoZQTEdge.h"

// The members of an exported class leave the library unless they say otherwise.
#define INSIDE __attribute__((visibility("hidden")))

/// An object that may or may not go with its wrapper.
template <class Object>
struct OwnedOrShown {
    explicit OwnedOrShown(Object* o, bool isOwn = false) : object(o), owns(isOwn) {}
    ~OwnedOrShown() {
        if (owns) zq_delete(&object);
    }
    OwnedOrShown(const OwnedOrShown&) = delete;
    OwnedOrShown& operator=(const OwnedOrShown&) = delete;

    Object* object;
    bool owns;
};

struct INSIDE VoZQExt::VoZQCurveImpl : OwnedOrShown<zq_curve> {
    using OwnedOrShown::OwnedOrShown;
};
struct INSIDE VoZQExt::VoZQSurfaceImpl : OwnedOrShown<zq_surface> {
    using OwnedOrShown::OwnedOrShown;
};
struct INSIDE VoZQExt::VoSplineImpl : OwnedOrShown<zq_spline> {
    using OwnedOrShown::OwnedOrShown;
};
struct INSIDE VoZQExt::VoFaceImpl : OwnedOrShown<zq_face> {
    explicit VoFaceImpl(zq_face* face, bool isOwn = false);
    std::vector<zq_boundary*> boundaries;
    std::vector<zq_face*> faces;
};
struct INSIDE VoZQExt::VoZQShellImpl : OwnedOrShown<zq_shell> {
    explicit VoZQShellImpl(zq_shell* shell, bool isOwn = false);
    ~VoZQShellImpl() { owns = owns && !processed; }
    std::vector<zq_face*> faces;
    bool processed = false;
};
struct INSIDE VoZQExt::VoBoundaryImpl {
    explicit VoBoundaryImpl(zq_boundary* boundary);
    zq_boundary* object;
    std::vector<zq_tedge*> edges;
};
struct INSIDE VoZQExt::VoTEdgeImpl {
    zq_tedge* object;
};
struct INSIDE VoZQExt::VoCNodeImpl {
    zq_cnode* object;
};
struct INSIDE VoZQExt::VoZQObjectImpl {
    zq_ob* object;
};
struct INSIDE VoZQExt::VoCompactSplineImpl : qxZQ::zqCompactSpline {
    using zqCompactSpline::zqCompactSpline;
};
struct INSIDE VoZQExt::VoCompactSurfaceImpl : qxZQ::zqCompactSurface {
    using zqCompactSurface::zqCompactSurface;
};

struct INSIDE VoZQExt::Kernel {
    /// The kernel object behind a wrapper; null for null.
    template <class Wrapper>
    static auto objectOf(const Wrapper* wrapper) {
        return wrapper ? wrapper->m_impl->object : nullptr;
    }
    /// The object is somebody else's from then on.
    template <class Wrapper>
    static auto release(Wrapper* wrapper) {
        if (wrapper) wrapper->m_impl->owns = false;
        return objectOf(wrapper);
    }
    /// The same for who becomes its owner: of what the wrapper only shows, that is a copy.
    template <class Wrapper>
    static auto take(Wrapper* wrapper) {
        auto* const object = objectOf(wrapper);
        return object && !wrapper->m_impl->owns ? zq_copy(object) : release(wrapper);
    }
};

namespace api {

// New wrappers of kernel objects. Null for null.

inline VoZQExt::VoZQCurve* wrap(zq_curve* curve, bool owns = false) {
    return curve ? new VoZQExt::VoZQCurve(new VoZQExt::VoZQCurveImpl(curve, owns)) : nullptr;
}
inline VoZQExt::VoSpline* wrap(zq_spline* spline, bool owns = false) {
    return spline ? new VoZQExt::VoSpline(new VoZQExt::VoSplineImpl(spline, owns)) : nullptr;
}
inline VoZQExt::VoZQSurface* wrap(zq_surface* surface, bool owns = false) {
    return surface ? new VoZQExt::VoZQSurface(new VoZQExt::VoZQSurfaceImpl(surface, owns)) : nullptr;
}
inline VoZQExt::VoFace* wrap(zq_face* face, bool owns = false) {
    return face ? new VoZQExt::VoFace(new VoZQExt::VoFaceImpl(face, owns)) : nullptr;
}
inline VoZQExt::VoZQShell* wrap(zq_shell* shell, bool owns = false) {
    return shell ? new VoZQExt::VoZQShell(new VoZQExt::VoZQShellImpl(shell, owns)) : nullptr;
}
inline VoZQExt::VoBoundary* wrap(zq_boundary* boundary) {
    return boundary ? new VoZQExt::VoBoundary(new VoZQExt::VoBoundaryImpl(boundary)) : nullptr;
}
inline VoZQExt::VoTEdge* wrap(zq_tedge* edge) {
    return edge ? new VoZQExt::VoTEdge(new VoZQExt::VoTEdgeImpl{edge}) : nullptr;
}
inline VoZQExt::VoCNode* wrap(zq_cnode* node) {
    return node ? new VoZQExt::VoCNode(new VoZQExt::VoCNodeImpl{node}) : nullptr;
}
inline VoZQExt::VoZQObject* wrap(zq_ob* object) {
    return object ? new VoZQExt::VoZQObject(new VoZQExt::VoZQObjectImpl{object}) : nullptr;
}

}  // namespace api

#undef INSIDE
