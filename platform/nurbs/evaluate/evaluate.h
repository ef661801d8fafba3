// Points and derivatives on splines, curves, surfaces and faces. A single evaluation reads the arrays of the record
// itself, so it is right after any edit. All answer 0, or -1 for a null, empty or unusable object and a parameter
// that is not a number; outputs are then untouched. Any output may be null.
//
// Outside its domain a periodic object repeats, and so does a closed surface: curves that run on across its seam lie there.
// Everything else continues with its first or last span.
#pragma once
#include "nurbs/fwd.h"
#include "nurbs/numbers/basis.h"

int zq_eval_bs_0(double t, const zq_spline* spline, double* P);
int zq_eval_bs_1(double t, const zq_spline* spline, double* P, double* P1);
int zq_eval_bs_2(double t, const zq_spline* spline, double* P, double* P1, double* P2);

/// The same on a spline or a curve of several pieces.
int zq_eval1_0(double t, const zq_ob* object, double* P);
int zq_eval1_1(double t, const zq_ob* object, double* P, double* P1);
int zq_eval1_2(double t, const zq_ob* object, double* P, double* P1, double* P2);
int zq_eval1_3(double t, const zq_ob* object, double* P, double* P1, double* P2, double* P3);

/// With the span before t where t is a knot.
int zq_evalb1_0(double t, const zq_ob* object, double* P);
int zq_evalb1_1(double t, const zq_ob* object, double* P, double* P1);
/// Point and first derivative from the side before (negative) or after t.
int zq_eval1_0tk(double t, const zq_ob* object, int side, double* P, double* P1);
int zq_eval1_t(double t, const zq_ob* object, double* tangent);  ///< of length 1, also from a standstill

/// The moving frame of a curve in the plane or in space: unit vectors in space, curvature and torsion. A straight
/// stretch has curvature 0 and one of its normals. Where the curve stands still, they are the limits. -1 for a mere point.
int zq_eval_bs_frenet(double t, const zq_spline* spline, double* tangent, double* curvature, double* normal,
                      double* binormal, double* torsion);
/// The vector towards the centre of curvature, as long as the curvature. -1 where the curve stands still.
int zq_curva_V_bs(double t, const zq_spline* spline, double* curvature);

/// On a surface, or on the surface under a face.
int zq_eval_srf_0(double u, double v, const zq_surface* surface, double* P);
int zq_eval2_0(double u, double v, const zq_ob* object, double* P);
int zq_eval2_1(double u, double v, const zq_ob* object, double* P, double* Pu, double* Pv);
int zq_eval2_2(double u, double v, const zq_ob* object, double* P, double* Pu, double* Pv, double* Puu,
               double* Puv, double* Pvv);

/// Which quadrant around (u, v) counts where the surface has an edge: the spans after the parameter (1), the one
/// before it in u (2), in both (3), in v (4).
enum ZqQuadrant { ZQ_AFTER = 1, ZQ_BEFORE_U = 2, ZQ_BEFORE_BOTH = 3, ZQ_BEFORE_V = 4 };

/// Unit normals, u derivative cross v derivative; at a pole and on a collapsed edge the limit from inside.
/// A face with flipped normal answers the flipped one. -1 where the surface has no normal at all.
int zq_eval2_normal(double u, double v, const zq_ob* object, int quadrant, double* N);
int zq_eval2_0normal(double u, double v, const zq_ob* object, double* P, double* N);
int zq_eval2_1normal(double u, double v, const zq_ob* object, int quadrant, double* P, double* Pu, double* Pv,
                     double* N);

/// The same under the names that callers of single kinds use.
inline int zq_eval_srf_1(double u, double v, const zq_ob* surface, double* P, double* Pu, double* Pv) {
    return zq_eval2_1(u, v, surface, P, Pu, Pv);
}
inline int zq_eval_srf_n(double u, double v, const zq_ob* surface, double* N) {
    return zq_eval2_normal(u, v, surface, ZQ_AFTER, N);
}
inline int zq_eval_srf_0_n(double u, double v, const zq_ob* surface, double* P, double* N) {
    return zq_eval2_0normal(u, v, surface, P, N);
}
inline int zq_eval_srf_1_n(double u, double v, const zq_ob* surface, double* P, double* Pu, double* Pv,
                           double* N) {
    return zq_eval2_1normal(u, v, surface, ZQ_AFTER, P, Pu, Pv, N);
}
inline int zq_eval_face_1_n(double u, double v, const zq_ob* face, double* P, double* Pu, double* Pv,
                            double* N) {
    return zq_eval2_1normal(u, v, face, ZQ_AFTER, P, Pu, Pv, N);
}

namespace nurbs {

/// A spline as its arrays. Compact copies and records evaluate through the same code.
struct SplineView {
    SplineView() = default;
    explicit SplineView(const zq_spline& spline);

    const double* knots = nullptr;
    const double* cvs = nullptr;
    int degree = 0, spans = 0, dim = 0, stride = 0;
    bool periodic = false;
};

struct SurfaceView {
    SurfaceView() = default;
    explicit SurfaceView(const zq_surface& surface);

    const double* knotsU = nullptr;
    const double* knotsV = nullptr;
    const double* cvs = nullptr;
    int degreeU = 0, degreeV = 0, spansU = 0, spansV = 0, dim = 0, stride = 0;
    bool periodicU = false, periodicV = false;
};

/// Derivatives of a quotient. `weighted` holds coordinates and weight of each derivative from 0 to `order`, `out` gets
/// the coordinates of the curve's.
void divideByWeight(const double* weighted, int order, int dim, double* out);

/// Derivatives 0 to `order` (at most kMaxOrder), one after the other, `dim` doubles each.
bool evaluate(const SplineView& spline, double t, int order, double* out, Side side = Side::Right);

/// Point, then Pu, Pv (order 1), then Puu, Puv, Pvv (order 2), `dim` doubles each.
bool evaluate(const SurfaceView& surface, double u, double v, int order, double* out,
              Side sideU = Side::Right, Side sideV = Side::Right);

}  // namespace nurbs
