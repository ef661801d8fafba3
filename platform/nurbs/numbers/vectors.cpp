/*
 * Tests and builds vectors, lines and planes on plain rows of doubles. The larger functions rest
 * on smaller ones: normals on the checked cross product, meeting lines on their nearest points,
 * collinearity on the distance to a line. Parallelism is judged by angle, whatever the lengths,
 * while positions are held to a distance. No state is kept, but some defaults read the global
 * tolerances at each call.
 */
#include "nurbs/numbers/vectors.h"

#include <algorithm>

#include "base/linear.h"
#include "base/os/memory.h"

namespace {

constexpr double kParallelAngle = 1e-6;
// Size of the local rows, so n may be at most 4 in the parallel and ray functions.
constexpr int kMaxDim = 4;

}  // namespace

int zq_V_unit_eps(double* v, int n, double tolerance) {
    double largest = 0;
    for (int i = 0; i < n; ++i) largest = std::max(largest, std::abs(v[i]));
    if (!(largest > 0) || !std::isfinite(largest)) return -1;
    double sum = 0;  // of scaled squares, which can't overflow
    for (int i = 0; i < n; ++i) sum += (v[i] / largest) * (v[i] / largest);
    // For (3e200, 4e200) the scaled squares sum to 1.5625, the root is 1.25 and the length 5e200,
    // though the plain squares would overflow.
    const double length = largest * std::sqrt(sum);
    // std::max passes over a NaN, which then first shows in the length; the negated comparison
    // turns it away too.
    if (!(length > tolerance)) return -1;
    for (int i = 0; i < n; ++i) v[i] /= length;
    return 0;
}

int zq_V_unit(double* v, int n) {
    return zq_V_unit_eps(v, n, ZQ_tol_mach);
}
int zq_V_norm(double* v, int n) {
    return zq_V_unit(v, n);
}

int zq_V_AxB_ok(const double* A, const double* B, double* out) {
    const double lengths = zq_v_len(A, 3) * zq_v_len(B, 3);
    double product[3];
    zq_V_AxB(A, B, product);
    if (!(lengths > 0)) return -1;
    // The product's length is both lengths times the sine of the angle, so this limit doesn't
    // depend on scale.
    if (!(zq_v_len(product, 3) > kParallelAngle * lengths)) return 4;
    zq_V_copy(product, out, 3);
    return 0;
}

void zq_V_prp(const double* A, const double* normal, double* out) {
    zq_V_AxB(normal, A, out);
}

int zq_V_basis_3d(double* axis, double* u, double* v) {
    if (zq_V_unit(axis, 3) != 0) return -1;
    const qxLinear::Vector across = qxLinear::Vector(axis).orthogonalVector();
    zq_V_copy(across.data(), u, 3);
    zq_V_AxB(axis, u, v);
    return 0;
}

void zq_V_Pw_to_hom(const double* point, double* out, int dim) {
    const double weight = point[dim];
    for (int i = 0; i < dim; ++i) out[i] = point[i] * weight;
    out[dim] = weight;
}

int zq_q_feq(double a, double b, int digits) {
    // With 2 digits the limit is 0.005: 1.234 and 1.238 count as equal.
    return std::abs(a - b) < 0.5 * std::pow(10.0, -digits);
}

int zq_q_V_parallel_tol(const double* A, const double* B, int n, double angle) {
    double a[kMaxDim], b[kMaxDim], difference[kMaxDim];
    zq_V_copy(A, a, n);
    zq_V_copy(B, b, n);
    if (zq_V_unit(a, n) != 0 || zq_V_unit(b, n) != 0) return 0;
    const int sense = zq_v_dot(a, b, n) < 0 ? -1 : 1;
    // Unit vectors at an angle x lie 2 sin(x/2) apart. This keeps tiny angles that a cosine near 1
    // would lose; min keeps rounding from pushing asin out of its range.
    zq_V_ApbB(a, -sense, b, difference, n);
    return 2 * std::asin(std::min(1.0, zq_v_len(difference, n) / 2)) <= angle ? sense : 0;
}

int zq_q_V_parallel(const double* A, const double* B, int n) {
    return zq_q_V_parallel_tol(A, B, n, kParallelAngle);
}

int zq_q_3pt_colin_tol(const double* A, const double* B, const double* C, int n, double tolerance) {
    // The longest side is the line; the third point may only be so far from it.
    const double ab = zq_v_dist2(A, B, n), bc = zq_v_dist2(B, C, n), ca = zq_v_dist2(C, A, n);
    // The maximum is one of the three values unchanged, so the comparisons below may be exact.
    const double longest = std::max({ab, bc, ca});
    if (longest == ab) return zq_d_pt_to_ln(C, A, B, n, nullptr, nullptr) <= tolerance;
    if (longest == bc) return zq_d_pt_to_ln(A, B, C, n, nullptr, nullptr) <= tolerance;
    return zq_d_pt_to_ln(B, C, A, n, nullptr, nullptr) <= tolerance;
}

int zq_q_3pt_colin(const double* A, const double* B, const double* C, int n) {
    return zq_q_3pt_colin_tol(A, B, C, n, ZQ_tol_dist);
}

int zq_nrm_3pt(const double* A, const double* B, const double* C, double* normal) {
    double u[3], v[3], product[3];
    zq_V_AmB(B, A, u, 3);
    zq_V_AmB(C, A, v, 3);
    if (zq_V_AxB_ok(u, v, product) != 0) return -1;
    zq_V_copy(product, normal, 3);
    // Tolerance 0, because parallel sides are already ruled out and a small triangle has a short
    // product.
    return zq_V_unit_eps(normal, 3, 0);
}

int zq_set_nrm_3pt(const double* A, const double* B, const double* C, double* normal) {
    return zq_nrm_3pt(A, B, C, normal);
}

int zq_dist_ray_ray(const double* P, const double* a, const double* Q, const double* b, double* onA,
                    double* onB, int n) {
    double between[kMaxDim];
    zq_V_AmB(Q, P, between, n);
    const double aa = zq_v_dot(a, a, n), ab = zq_v_dot(a, b, n), bb = zq_v_dot(b, b, n);
    const double determinant = aa * bb - ab * ab;
    // The determinant is aa * bb times the squared sine, hence the squared angle. A direction of
    // length 0 fails here as well.
    if (!(determinant > kParallelAngle * kParallelAngle * aa * bb)) return -1;
    const double alongA = zq_v_dot(a, between, n), alongB = zq_v_dot(b, between, n);
    // From (0,0) along (1,0) and (3,2) along (0,1), s is 3 and t is -2: both meet at (3,0), and
    // negative places count.
    const double s = (alongA * bb - alongB * ab) / determinant, t = (alongA * ab - alongB * aa) / determinant;
    if (onA) zq_V_ApbB(P, s, a, onA, n);
    if (onB) zq_V_ApbB(Q, t, b, onB, n);
    return 0;
}

int zq_x_ray_ray(const double* P, const double* a, const double* Q, const double* b, double* out, int n) {
    double onA[kMaxDim], onB[kMaxDim];
    if (zq_dist_ray_ray(P, a, Q, b, onA, onB, n) != 0 || zq_v_dist2(onA, onB, n) > ZQ_tol_dist2) return -1;
    zq_V_aApbB(0.5, onA, 0.5, onB, out, n);
    return 0;
}

double zq_d_pt_to_ln(const double* point, const double* A, const double* B, int n, double* foot,
                     double* place) {
    const double length2 = zq_v_dist2(A, B, n);
    double t = 0, distance2 = 0;
    // If A and B coincide, t stays 0 and the distance is that from A. Otherwise t is not clamped
    // to the stretch between them.
    for (int i = 0; i < n && length2 > 0; ++i) t += (point[i] - A[i]) * (B[i] - A[i]) / length2;
    for (int i = 0; i < n; ++i) {
        const double nearest = A[i] + t * (B[i] - A[i]);
        distance2 += (point[i] - nearest) * (point[i] - nearest);
        if (foot) foot[i] = nearest;
    }
    if (place) *place = t;
    return std::sqrt(distance2);
}

double zq_d_pt_to_pln(const double* point, const double* origin, const double* normal) {
    return zq_v_difdot(point, origin, normal, 3);
}

void zq_tr_pt_pln(const double* point, const double* origin, const double* normal, double* out) {
    zq_V_ApbB(point, -zq_d_pt_to_pln(point, origin, normal), normal, out, 3);
}

double* zq_al_dbl(int count) {
    return count > 0 ? static_cast<double*>(MA_calloc(count, sizeof(double))) : nullptr;
}
double* zq_vo_dbl(int count) {
    return zq_al_dbl(count);
}
void zq_dal_dbl(double* array, int) {
    MA_free(array);
}

void zq_heap_sort_dk(const double* keys, int* index, int count) {
    // Keys stay where they are, and equal ones keep their order: keys 5, 2, 2 turn index 0, 1, 2
    // into 1, 2, 0. A NaN key would break the ordering that the sort relies on.
    std::stable_sort(index, index + count, [keys](int a, int b) { return keys[a] < keys[b]; });
}
