// Arithmetic on rows of doubles, as callers hold their points: `n` is how many count. Results may overwrite an
// argument. Capital V writes a vector, small v answers a number, q answers yes or no.
#pragma once
#include <cmath>
#include <cstring>

#include "nurbs/numbers/tolerances.h"

inline void zq_V_set3(double x, double y, double z, double* out) {
    out[0] = x, out[1] = y, out[2] = z;
}
inline void zq_V_copy(const double* from, double* to, int n) {
    std::memmove(to, from, n * sizeof(double));
}
inline void zq_V_neg(double* v, int n) {
    for (int i = 0; i < n; ++i) v[i] = -v[i];
}
inline void zq_V_aA(double a, const double* A, double* out, int n) {
    for (int i = 0; i < n; ++i) out[i] = a * A[i];
}
inline void zq_V_AmB(const double* A, const double* B, double* out, int n) {
    for (int i = 0; i < n; ++i) out[i] = A[i] - B[i];
}
inline void zq_V_ApbB(const double* A, double b, const double* B, double* out, int n) {
    for (int i = 0; i < n; ++i) out[i] = A[i] + b * B[i];
}
inline void zq_V_AmbB(const double* A, double b, const double* B, double* out, int n) {
    zq_V_ApbB(A, -b, B, out, n);
}
inline void zq_V_aApbB(double a, const double* A, double b, const double* B, double* out, int n) {
    for (int i = 0; i < n; ++i) out[i] = a * A[i] + b * B[i];
}
inline void zq_V_aApbBpcC(double a, const double* A, double b, const double* B, double c, const double* C,
                          double* out, int n) {
    for (int i = 0; i < n; ++i) out[i] = a * A[i] + b * B[i] + c * C[i];
}
inline void zq_V_ApbBpcC(const double* A, double b, const double* B, double c, const double* C, double* out,
                         int n) {
    zq_V_aApbBpcC(1, A, b, B, c, C, out, n);
}
inline void zq_V_AxB(const double* A, const double* B, double* out) {
    zq_V_set3(A[1] * B[2] - A[2] * B[1], A[2] * B[0] - A[0] * B[2], A[0] * B[1] - A[1] * B[0], out);
}

inline double zq_v_dot(const double* A, const double* B, int n) {
    double sum = 0;
    for (int i = 0; i < n; ++i) sum += A[i] * B[i];
    return sum;
}
/// (A - B) . C
inline double zq_v_difdot(const double* A, const double* B, const double* C, int n) {
    double sum = 0;
    for (int i = 0; i < n; ++i) sum += (A[i] - B[i]) * C[i];
    return sum;
}
inline double zq_v_len(const double* A, int n) {
    return std::sqrt(zq_v_dot(A, A, n));
}
inline double zq_v_dist2(const double* A, const double* B, int n) {
    double sum = 0;
    for (int i = 0; i < n; ++i) sum += (A[i] - B[i]) * (A[i] - B[i]);
    return sum;
}
inline double zq_v_dist(const double* A, const double* B, int n) {
    return std::sqrt(zq_v_dist2(A, B, n));
}
/// The sum of the coordinates' distances.
inline double zq_v_dist1(const double* A, const double* B, int n) {
    double sum = 0;
    for (int i = 0; i < n; ++i) sum += std::abs(A[i] - B[i]);
    return sum;
}

/// Gives the vector length 1. -1, and no change, when it is no longer than the tolerance, or not a number.
int zq_V_unit_eps(double* v, int n, double tolerance);
int zq_V_unit(double* v, int n);
int zq_V_norm(double* v, int n);
/// The cross product; 4 when the vectors are parallel and it means nothing, -1 when one has no length.
int zq_V_AxB_ok(const double* A, const double* B, double* out);
/// What a vector turns into after a quarter turn about a unit normal.
void zq_V_prp(const double* A, const double* normal, double* out);
/// Two unit vectors that make a right-handed frame with the first one, which is made a unit vector itself.
int zq_V_basis_3d(double* axis, double* u, double* v);
/// A weighted point (x, y, z, w) from a plain one followed by its weight.
void zq_V_Pw_to_hom(const double* point, double* out, int dim);

inline int zq_q_dist2(const double* A, const double* B, double tolerance2, int n) {
    return zq_v_dist2(A, B, n) <= tolerance2;
}
inline int zq_q_dist(const double* A, const double* B, double tolerance, int n) {
    return zq_q_dist2(A, B, tolerance * tolerance, n);
}
inline int zq_q_V_equal(const double* A, const double* B, int n) {
    return zq_q_dist2(A, B, ZQ_tol_dist2, n);
}
int zq_q_feq(double a, double b, int digits);  ///< equal to so many decimal places

/// 1 when the vectors point the same way within the angle (radians), -1 when against each other, else 0.
int zq_q_V_parallel_tol(const double* A, const double* B, int n, double angle);
int zq_q_V_parallel(const double* A, const double* B, int n);
/// 1 when each of three points lies within the tolerance of the line through the others.
int zq_q_3pt_colin_tol(const double* A, const double* B, const double* C, int n, double tolerance);
int zq_q_3pt_colin(const double* A, const double* B, const double* C, int n);

/// The unit normal of three points. -1 when they lie on a line.
int zq_nrm_3pt(const double* A, const double* B, const double* C, double* normal);
int zq_set_nrm_3pt(const double* A, const double* B, const double* C, double* normal);

/// Where two lines, each a point and a direction, come nearest: the points on both. -1 for parallel ones.
int zq_dist_ray_ray(const double* P, const double* a, const double* Q, const double* b, double* onA,
                    double* onB, int n);
/// Where they meet, within `ZQ_tol_dist`. -1 when they don't.
int zq_x_ray_ray(const double* P, const double* a, const double* Q, const double* b, double* out, int n);
/// Distance of a point from the line through A and B, its foot and the foot's place between them (0 at A, 1 at B).
double zq_d_pt_to_ln(const double* point, const double* A, const double* B, int n, double* foot,
                     double* place);
/// Signed distance from a plane with a unit normal, and the point moved onto the plane.
double zq_d_pt_to_pln(const double* point, const double* origin, const double* normal);
void zq_tr_pt_pln(const double* point, const double* origin, const double* normal, double* out);

/// Arrays of doubles that records keep, all 0 at first; freed with `zq_dal_dbl`.
double* zq_al_dbl(int count);
double* zq_vo_dbl(int count);
void zq_dal_dbl(double* array, int count = 0);

/// Orders `index` so that the keys it names ascend.
void zq_heap_sort_dk(const double* keys, int* index, int count);
