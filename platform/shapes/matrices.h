// The matrices of base/linear.h for callers that keep theirs as arrays. Points are rows and multiply from the left; a result
// may overwrite an argument.
#pragma once
#include <algorithm>

#include "base/linear/matrix.h"

/// A point with its weight, and one without, in place.
inline void GM_trans_Pw(const double (*matrix)[4], double* P) {
    const auto moved = qxLinear::HPoint(P) * qxLinear::ProjMatrix(matrix);
    std::copy_n(moved.data(), 4, P);
}
inline void GM_trans_Pw3(const double (*matrix)[4], double* P) {
    const auto moved = qxLinear::Point(P) * qxLinear::AffineMatrix(matrix);
    std::copy_n(moved.data(), 3, P);
}

/// a, then b.
inline void GM_matrix_multiply(const double (*a)[4], const double (*b)[4], double (*out)[4]) {
    const qxLinear::ProjMatrix product = qxLinear::ProjMatrix(a) * qxLinear::ProjMatrix(b);
    std::copy_n(product[0], 16, out[0]);
}
/// False, and nothing is written, when there is no inverse.
inline bool GM_matrix_invert(const double (*matrix)[4], double (*out)[4]) {
    const auto inverse = qxLinear::ProjMatrix(matrix).inverse();
    if (inverse) std::copy_n((*inverse)[0], 16, out[0]);
    return inverse.has_value();
}
/// What qxLinear::hearthDecompose answers, three numbers each.
bool GM_matrix_decomp_TRS(const double (*matrix)[4], double* translation, double* scale, double* rotation,
                          double* shear);

/// The shortest turn that takes one direction to another. The identity when one of them has no length.
void GM_get_vector_rotation(const double* from, const double* to, double (*out)[4]);
