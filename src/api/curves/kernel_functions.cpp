// The kernel's operations on its wrappers.
#include <algorithm>

#include "api/curves/kernel_objects.h"
#include "nurbs/closest/closest.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/write.h"

// ---- Rows of numbers

/// Nothing happens for null, and for less than one number.
template <class... Rows>
static bool areRows(int n, const Rows*... rows) {
    return n > 0 && (rows && ...);
}

void VoZQExt::V_copy(const double* from, double* to, int n) {
    if (areRows(n, from, to)) zq_V_copy(from, to, n);
}
void VoZQExt::V_AmB(const double* A, const double* B, double* out, int n) {
    if (areRows(n, A, B, out)) zq_V_AmB(A, B, out, n);
}
void VoZQExt::V_aA(double a, const double* A, double* out, int n) {
    if (areRows(n, A, out)) zq_V_aA(a, A, out, n);
}
void VoZQExt::V_aApbB(double a, const double* A, double b, const double* B, double* out, int n) {
    if (areRows(n, A, B, out)) zq_V_aApbB(a, A, b, B, out, n);
}
void VoZQExt::V_aApbBpcC(double a, const double* A, double b, const double* B, double c, const double* C,
                         double* out, int n) {
    if (areRows(n, A, B, C, out)) zq_V_aApbBpcC(a, A, b, B, c, C, out, n);
}
int VoZQExt::V_norm(double* v, int n) {
    return areRows(n, v) ? zq_V_norm(v, n) : -1;
}
double VoZQExt::v_dot(const double* A, const double* B, int n) {
    return areRows(n, A, B) ? zq_v_dot(A, B, n) : 0;
}
double VoZQExt::v_dist2(const double* A, const double* B, int n) {
    return areRows(n, A, B) ? zq_v_dist2(A, B, n) : 0;
}

// ---- Objects

int VoZQExt::domain(VoZQObject* object, double* domain) {
    return zq_domain(Kernel::objectOf(object), domain);
}
int VoZQExt::write(VoZQObject* object, FILE* file) {
    return zq_write(Kernel::objectOf(object), file);
}
void VoZQExt::box(VoZQShell* shell) {
    zq_box(Kernel::objectOf(shell));
}
void VoZQExt::GetPCurveBBox(VoBoundary* boundary, VoLinearExt::Point2& min, VoLinearExt::Point2& max) {
    zq_mmbox box;
    if (zq_box_get(Kernel::objectOf(boundary), &box) != 0) return;
    min.set(box.min);
    max.set(box.max);
}
int VoZQExt::set_bnd_mono(VoBoundary* boundary, int* error) {
    return zq_set_bnd_mono(Kernel::objectOf(boundary), error);
}
int VoZQExt::sh_set_outer(VoZQShell* shell) {
    return zq_sh_set_outer(Kernel::objectOf(shell));
}

void VoZQExt::MergeShell(VoZQShell* from, VoZQShell* into) {
    zq_shell *source = Kernel::objectOf(from), *target = Kernel::objectOf(into);
    if (!source || !target || source == target) return;
    zq_empty_ring(source->first, [target](zq_face* face) {
        face->shell = target;
        zq_join_ring(target->first, face);
    });
    zq_boxdel(source);
    zq_boxdel(target);
}

// ---- Curves

int VoZQExt::eval1_0(double t, const VoZQCurve* curve, double* point) {
    return zq_eval1_0(t, Kernel::objectOf(curve), point);
}
int VoZQExt::set_pt_soe_crv(VoZQCurve* curve, int end, double* point) {
    return zq_set_pt_soe_crv(Kernel::objectOf(curve), end, point);
}
int VoZQExt::bs_rev_dir(VoSpline* spline) {
    return zq_bs_rev_dir(Kernel::objectOf(spline));
}
int VoZQExt::crv_rev_dir(VoZQCurve* curve) {
    return zq_crv_rev_dir(Kernel::objectOf(curve));
}
int VoZQExt::q_bsp(VoSpline* spline, double knotTolerance, double distanceTolerance) {
    return zq_q_bsp(Kernel::objectOf(spline), knotTolerance, distanceTolerance);
}
int VoZQExt::set_flags_bs(VoSpline* spline) {
    return zq_set_flags_bs(Kernel::objectOf(spline));
}
int VoZQExt::get_curve_type(int type) {
    return type == 6 ? 10 : type >= 1 && type <= 5 ? type : 0;
}

VoZQExt::VoZQCurve* VoZQExt::crv_bs(VoSpline** spline) {
    if (!spline || !*spline) return nullptr;
    VoZQCurve* curve = api::wrap(zq_crv_bs(Kernel::take(*spline)), true);
    delete *spline;
    *spline = nullptr;
    return curve;
}
VoZQExt::VoZQCurve* VoZQExt::crv_line_2pt(const double* from, const double* to, int dimension) {
    return api::wrap(zq_crv_line_2pt(from, to, dimension), true);
}
VoZQExt::VoZQCurve* VoZQExt::edge_of_te(VoTEdge* edge) {
    return api::wrap(zq_edge_of_te(Kernel::objectOf(edge)));
}
VoZQExt::VoSpline* VoZQExt::singleSplineFromCurve(VoZQCurve* curve) {
    const zq_curve* whole = Kernel::objectOf(curve);
    return whole && whole->pieces == 1 ? api::wrap(zq_bs_copy(whole->first), true) : nullptr;
}

// ---- Surfaces

int VoZQExt::pt_on_srf(VoZQSurface* surface, double* point, double* uv, double* distance, double tolerance,
                       int* onSurface) {
    return zq_pt_on_srf(Kernel::objectOf(surface), point, uv, distance, tolerance, onSurface);
}
int VoZQExt::rma_clspt_srf(VoZQSurface* surface, double* point, int start, double* uv) {
    return ::rma_clspt_srf(Kernel::objectOf(surface), point, start, uv);
}
int VoZQExt::rma_pullback(VoZQSurface* surface, VoSpline* spline, double t0, double* uv0, double* direction0,
                          double t1, double* uv1, double* direction1, double tolerance, int spans,
                          VoSpline** result) {
    zq_spline* found = nullptr;
    const int status = ::rma_pullback(Kernel::objectOf(surface), Kernel::objectOf(spline), t0, uv0,
                                      direction0, t1, uv1, direction1, tolerance, spans, &found);
    if (found) *result = api::wrap(found, true);
    return status;
}

// ---- Tolerances

int VoZQExt::get_fitting_tolerance(double* tolerance) {
    return Zq_get_fitting_tolerance(tolerance);
}
int VoZQExt::get_object_tolerance(double* tolerance) {
    return Zq_get_object_tolerance(tolerance);
}
double VoZQExt::get_tol_dist() {
    return ZQ_tol_dist;
}
double VoZQExt::get_tol_dist2() {
    return ZQ_tol_dist2;
}
double VoZQExt::get_tol_knot() {
    return ZQ_tol_knot;
}
double VoZQExt::get_tol_mach() {
    return ZQ_tol_mach;
}
double VoZQExt::get_tol_mach10() {
    return ZQ_tol_mach10;
}
