/*
 * Splits an affine matrix into translation, scale, rotation and shear, and builds the turn between
 * two directions, working in qxLinear types and handing back plain arrays.
 */
#include "shapes/matrices.h"

#include <cmath>

#include "nurbs/numbers/vectors.h"

bool GM_matrix_decomp_TRS(const double (*matrix)[4], double* translation, double* scale, double* rotation,
                          double* shear) {
    qxLinear::Point t;
    qxLinear::Vector s, r, sh;
    if (!qxLinear::hearthDecompose(qxLinear::AffineMatrix(matrix), t, s, r, sh)) return false;
    // Reached only after success, so a failed split leaves all four outputs untouched.
    std::copy_n(t.data(), 3, translation);
    std::copy_n(s.data(), 3, scale);
    std::copy_n(r.data(), 3, rotation);
    std::copy_n(sh.data(), 3, shear);
    return true;
}

void GM_get_vector_rotation(const double* from, const double* to, double (*out)[4]) {
    qxLinear::AffineMatrix turn;
    double a[3], b[3], axis[3], side[3], other[3];
    zq_V_copy(from, a, 3), zq_V_copy(to, b, 3);
    if (zq_V_unit_eps(a, 3, 0) == 0 && zq_V_unit_eps(b, 3, 0) == 0) {
        zq_V_AxB(a, b, axis);
        // Both are unit vectors by now, so these are the sine and cosine of the angle: (1, 0, 0)
        // to (0, 2, 0) gives 1 and 0, a quarter turn.
        const double sine = zq_v_len(axis, 3), cosine = zq_v_dot(a, b, 3);
        // Opposite directions leave the axis open: any at right angles will do.
        if (sine < 1e-12 && cosine < 0 && zq_V_basis_3d(a, side, other) == 0) zq_V_copy(side, axis, 3);
        if (zq_v_len(axis, 3) > 0)
            turn.rotate(qxLinear::Normal(axis[0], axis[1], axis[2]), std::atan2(sine, cosine));
    }
    turn.get(out);
}
