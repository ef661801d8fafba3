#include "api/surfaces/queries.h"

#include <algorithm>

#include "base/finite.h"
#include "geometry/asks.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "scene/places/world_matrices.h"

using nurbs::directionOf;

namespace api {

/// Measures are this exact, whatever tolerance the program gives.
constexpr double kMeasuredWithin = 0.001;

zq_surface* surfaceUnder(const VoSurface* wrapper) {
    return VoFriend::getSurfacePtr(wrapper);
}
zq_surface* surfaceUnder(const VoTrimRegion* wrapper) {
    const zq_face* face = VoFriend::getRegionPtr(wrapper);
    return face ? face->surface : nullptr;
}

// ---- Numbers

int degreeOf(const zq_surface* surface, bool v) {
    return surface ? directionOf(*surface, v).degree : -1;
}
int spansOf(const zq_surface* surface, bool v) {
    return surface ? directionOf(*surface, v).spans : -1;
}
int knotsOf(const zq_surface* surface, bool v) {
    return surface ? directionOf(*surface, v).spans + 1 : -1;
}
int realKnotsOf(const zq_surface* surface, bool v) {
    return surface ? directionOf(*surface, v).knotCount() : -1;
}
int CVsOf(const zq_surface* surface, bool v) {
    return surface ? nurbs::ownPoints(directionOf(*surface, v)) : -1;
}
int CVsInclMultiplesOf(const zq_surface* surface, bool v) {
    return surface ? directionOf(*surface, v).cvCount() : -1;
}

curveFormType formOf(const zq_surface* surface, bool v) {
    if (!surface) return kInvalidCurve;
    const zq_surface::Direction& d = directionOf(*surface, v);
    if (d.form == ZQ_FORM_PERIODIC) return kPeriodic;
    const int last = d.cvCount() - 1, rows = directionOf(*surface, !v).cvCount();
    for (int row = 0; row < rows; ++row) {
        const double* start = v ? surface->cv(row, 0) : surface->cv(0, row);
        const double* end = v ? surface->cv(row, last) : surface->cv(last, row);
        if (!std::equal(start, start + surface->stride(), end)) return kOpen;
    }
    return kClosed;
}

// ---- Arrays

VoStatusCode getKnots(const zq_surface* surface, bool v, double* knots) {
    if (!surface) return kFailure;
    if (!knots) return kInvalidArgument;
    const zq_surface::Direction& d = directionOf(*surface, v);
    std::copy_n(d.knots.begin() + d.degree - 1, d.spans + 1, knots);
    return kSuccess;
}

VoStatusCode getRealKnots(const zq_surface* surface, bool v, double* knots) {
    if (!surface) return kFailure;
    if (!knots) return kInvalidArgument;
    std::ranges::copy(directionOf(*surface, v).knots, knots);
    return kSuccess;
}

double* unmovedPosition(const zq_surface* surface, int i, int j) {
    constexpr int kSurfaceVertex = 70;
    if (!surface->nodes) return nullptr;  // no cluster knows a vertex without one
    // Periodic ones repeat their first vertices.
    i %= nurbs::ownPoints(surface->u), j %= nurbs::ownPoints(surface->v);
    return geometryAsks.unmovedPosition(kSurfaceVertex, zq_cv_node(const_cast<zq_surface*>(surface), i, j));
}

namespace {

void getCV(const zq_surface* surface, const VoTM* matrix, int i, int j, double* position) {
    const double* unmoved = matrix ? nullptr : unmovedPosition(surface, i, j);
    if (unmoved || surface->rational)
        std::copy_n(unmoved ? unmoved : surface->cv(i, j), 4, position);
    else
        zq_V_set3(surface->cv(i, j)[0], surface->cv(i, j)[1], surface->cv(i, j)[2], position),
            position[3] = 1;
    if (matrix) matrix->transPoint(position);
}

}  // namespace

VoStatusCode getCVsInclMultiples(const zq_surface* surface, const VoTM* matrix, double (*CVs)[4]) {
    if (!surface) return kFailure;
    if (!CVs) return kInvalidArgument;
    for (int i = 0; i < surface->u.cvCount(); ++i)
        for (int j = 0; j < surface->v.cvCount(); ++j) getCV(surface, matrix, i, j, *CVs++);
    return kSuccess;
}

VoStatusCode getCVs(const zq_surface* surface, const VoTM* matrix, double (*CVs)[4], int* uMultiplicity,
                    int* vMultiplicity) {
    if (!CVs || !uMultiplicity || !vMultiplicity) return kInvalidArgument;
    if (!surface) return kFailure;
    const int countU = CVsOf(surface, false), countV = CVsOf(surface, true);
    for (int i = 0; i < countU; ++i)
        for (int j = 0; j < countV; ++j) getCV(surface, matrix, i, j, *CVs++);
    std::fill_n(uMultiplicity, countU, 1);
    std::fill_n(vMultiplicity, countV, 1);
    return kSuccess;
}

// ---- Points

VoTM trueWorldMatrix(const Dag_node* node) {
    VoTM matrix;
    MO_true_global_affine(node, true).get(VoFriend::getMatrix(matrix));
    return matrix;
}
VoTM worldMatrix(const Dag_node* node) {
    VoTM matrix;
    MO_get_global_matrix(node, VoFriend::getMatrix(matrix), true);
    return matrix;
}

VoStatusCode evaluate(const zq_surface* surface, double u, double v, const Dag_node* world, double* P,
                      double* Pu, double* Pv, double* N, bool sideU, bool sideV) {
    const int side = sideU && sideV ? ZQ_BEFORE_BOTH : sideU ? ZQ_BEFORE_U : sideV ? ZQ_BEFORE_V : ZQ_AFTER;
    // Derivatives alone can be had where there is no normal.
    const int status = N || side != ZQ_AFTER ? zq_eval2_1normal(u, v, surface, side, P, Pu, Pv, N)
                                             : zq_eval2_1(u, v, surface, P, Pu, Pv);
    if (status != 0) return kFailure;
    for (const double* found : {P, Pu, Pv, N})
        if (found && !qx::areFinite(found, 3)) return kFailure;
    if (!world) return kSuccess;
    const VoTM matrix = worldMatrix(world);
    if (P) matrix.transPoint(P[0], P[1], P[2]);
    for (double* derivative : {Pu, Pv})
        if (derivative) matrix.transVector(derivative[0], derivative[1], derivative[2]);
    if (!N) return kSuccess;
    matrix.transNormal(N[0], N[1], N[2]);
    zq_V_unit(N, 3);
    return kSuccess;
}

// ---- Measures

namespace {

/// What is measured: the object itself or, for the world, a copy that lies there.
template <class Object>
class Placed {
 public:
    Placed(const Object* object, const Dag_node* world) : m_object(object) {
        if (!world || !object) return;
        m_copy = zq_copy(object);
        const VoTM matrix = worldMatrix(world);
        zq_transform(m_copy, VoFriend::getMatrix(matrix));
        m_object = m_copy;
    }
    ~Placed() { zq_delete(&m_copy); }
    Placed(const Placed&) = delete;
    Placed& operator=(const Placed&) = delete;

    operator const Object*() const { return m_object; }

 private:
    const Object* m_object;
    Object* m_copy = nullptr;
};

/// Adds up what `measure(face, error)` answers, as long as it can.
template <class Measure>
VoStatusCode sumOf(const zq_face* faces, double& sum, Measure measure) {
    sum = 0;
    const zq_face* failed = zq_find_in_ring(faces, [&](const zq_face* face) {
        int error = 0;
        sum += measure(face, &error);
        return error != 0;
    });
    return failed ? kFailure : kSuccess;
}

/// The length of an edge in space, which for some faces is yet to be drawn: where it is seen, or a large scale would make it rough.
double lengthOf(zq_tedge* edge, const zq_surface* surface, const Dag_node* world, int* error) {
    if (const zq_curve* known = zq_edge_of_te(edge))
        return zq_len_crv(Placed<zq_curve>(known, world), kMeasuredWithin, error);
    zq_curve* drawn = zq_crv_srf_xyz_uv(Placed<zq_surface>(surface, world), edge->pedge, kMeasuredWithin);
    const double length = zq_len_crv(drawn, kMeasuredWithin, error);
    zq_delete(&drawn);
    return length;
}

}  // namespace

VoStatusCode getArea(const zq_surface* surface, const Dag_node* world, double& area) {
    int error = 0;
    const double measured = zq_area_srf(Placed<zq_surface>(surface, world), kMeasuredWithin, &error);
    if (error) return kFailure;
    area = measured;
    return kSuccess;
}

VoStatusCode getArea(const zq_face* faces, const Dag_node* world, double& area) {
    return sumOf(faces, area, [&](const zq_face* face, int* error) {
        return zq_mp_area_fac(face, kMeasuredWithin, error, Placed<zq_surface>(face->surface, world));
    });
}

VoStatusCode getCircumference(const zq_surface* surface, const Dag_node* world, double& length) {
    zq_curve* boundary = zq_crv_srf(surface);
    int error = 0;
    const double measured = zq_len_crv(Placed<zq_curve>(boundary, world), kMeasuredWithin, &error);
    zq_delete(&boundary);
    if (error) return kFailure;
    length = measured;
    return kSuccess;
}

VoStatusCode getCircumference(const zq_face* faces, const Dag_node* world, double& length) {
    return sumOf(faces, length, [&](const zq_face* face, int* error) {
        double sum = 0;
        if (face->outer)
            zq_for_ring(face->outer->first, [&](zq_tedge* edge) {
                if (!edge->twin && *error == 0) sum += lengthOf(edge, face->surface, world, error);
            });
        return sum;
    });
}

}  // namespace api
