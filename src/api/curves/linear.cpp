/*
 * Compares points and numbers within a tolerance and splits a 4x4 matrix into translation, scale
 * and rotation, leaving the arithmetic to qxLinear.
 */
#include "base/linear/matrix.h"
#include "vorel/VoLinearExt.h"

bool VoLinearExt::equivalent(const Point2& a, const Point2& b, double tolerance) {
    return equivalent(a[0], b[0], tolerance) && equivalent(a[1], b[1], tolerance);
}
bool VoLinearExt::equivalent(const Point& a, const Point& b, double tolerance) {
    return equivalent(a[0], b[0], tolerance) && equivalent(a[1], b[1], tolerance) &&
           equivalent(a[2], b[2], tolerance);
}
bool VoLinearExt::equivalent(double a, double b, double tolerance) {
    return qxLinear::equivalent(a, b, tolerance);
}

// The flag tells whether it worked; translation, scale and rotation follow in this order, three
// values each. Shear is found but not handed back.
std::tuple<bool, std::vector<double>, std::vector<double>, std::vector<double>> VoLinearExt::decompose(
    double m[4][4]) {
    if (!m) return {false, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}};
    double rows[4][4] = {};
    // Columns become rows, so the translation in m[0..2][3] lands in rows[3]. The last row of m
    // isn't read, as the matrix is taken to be affine.
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 3; ++j) rows[i][j] = m[j][i];
    rows[3][3] = 1;
    qxLinear::Point translation;
    qxLinear::Vector scale, rotation, shear;
    const bool done =
        qxLinear::hearthDecompose(qxLinear::AffineMatrix(rows), translation, scale, rotation, shear);
    const auto values = [](const auto& v) { return std::vector<double>{v[0], v[1], v[2]}; };
    return {done, values(translation), values(scale), values(rotation)};
}
