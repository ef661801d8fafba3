// Surfaces made from knots and control vertices.
#include "api/core/guards.h"
#include "api/surfaces/arrays.h"
#include "api/surfaces/records.h"
#include "nurbs/build.h"
#include "scene/node.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceExt.h"

using api::makeSurface;

VoStatusCode VoSurface::create(int uDegree, int vDegree, curveFormType uForm, curveFormType vForm,
                               const double* uKnotVector, const double* vKnotVector, int uNumberOfCVs,
                               int vNumberOfCVs, const double controlPoints[][4]) {
    VoStatusCode status;
    zq_surface* surface = makeSurface(
        {uDegree, vDegree, uForm, vForm, uKnotVector, vKnotVector, uNumberOfCVs, vNumberOfCVs, controlPoints},
        status);
    return surface ? standFor(surface) : status;
}

VoStatusCode VoSurface::create(int uDegree, int vDegree, curveFormType uForm, curveFormType vForm,
                               int uNumberOfKnots, int vNumberOfKnots, const double* uKnotVector,
                               const double* vKnotVector, int uNumberOfCVs, int vNumberOfCVs,
                               const double controlPoints[][4], const int*, const int*) {
    VoStatusCode status;
    zq_surface* surface = makeSurface({uDegree, vDegree, uForm, vForm, uNumberOfKnots, vNumberOfKnots,
                                       uKnotVector, vKnotVector, uNumberOfCVs, vNumberOfCVs, controlPoints},
                                      status);
    return surface ? standFor(surface) : status;
}

VoSurface* VoSurfaceExt::forceCreate(int uDegree, int vDegree, curveFormType uForm, curveFormType vForm,
                                     const double* uKnotVector, const double* vKnotVector, int uNumberOfCVs,
                                     int vNumberOfCVs, const double controlPoints[][4]) {
    return api::newSurface(
        api::makeSurfaceUnchecked({uDegree, vDegree, uForm, vForm, uKnotVector, vKnotVector, uNumberOfCVs,
                                   vNumberOfCVs, controlPoints}));
}

// ---- In place of a surface in the scene

/// Takes the surface over.
VoStatusCode VoSurface::putOnNode(zq_surface* surface) {
    Spline_surface* record = recordOf<Spline_surface>(this);
    if (!DAG_ss_get_dag_node(record)) {
        zq_delete(&surface);
        return record ? kSuccess : kInvalidWrapper;
    }
    api::replaceSurface(record, surface);
    updatePerform();
    return kSuccess;
}

VoStatusCode VoSurface::replace(int uDegree, int vDegree, curveFormType uForm, curveFormType vForm,
                                const double* uKnotVector, const double* vKnotVector, int uNumberOfCVs,
                                int vNumberOfCVs, const double controlPoints[][4]) {
    VoStatusCode status;
    zq_surface* surface = makeSurface(
        {uDegree, vDegree, uForm, vForm, uKnotVector, vKnotVector, uNumberOfCVs, vNumberOfCVs, controlPoints},
        status);
    return surface ? putOnNode(surface) : status;
}

VoStatusCode VoSurface::replace(int uDegree, int vDegree, curveFormType uForm, curveFormType vForm,
                                int uNumberOfKnots, int vNumberOfKnots, const double* uKnotVector,
                                const double* vKnotVector, int uNumberOfCVs, int vNumberOfCVs,
                                const double controlPoints[][4], const int*, const int*) {
    VoStatusCode status;
    zq_surface* surface = makeSurface({uDegree, vDegree, uForm, vForm, uNumberOfKnots, vNumberOfKnots,
                                       uKnotVector, vKnotVector, uNumberOfCVs, vNumberOfCVs, controlPoints},
                                      status);
    return surface ? putOnNode(surface) : status;
}
