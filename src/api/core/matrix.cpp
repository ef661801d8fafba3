#include <algorithm>
#include <cmath>
#include <functional>

#include "base/linear/matrix.h"
#include "shapes/matrices.h"
#include "vorel/VoTM.h"

namespace {

VoTM from(const qxLinear::ProjMatrix& matrix) {
    return VoTM(matrix.array());
}

/// Applies a function to each pair of elements.
template <class Function>
VoTM combine(const VoTM& a, const VoTM& b, Function function) {
    VoTM result;
    for (int i = 0; i < 4; ++i) std::transform(a[i], a[i] + 4, b[i], result[i], function);
    return result;
}

/// The identity with a turn between two axes.
VoTM turn(int first, int second, double angle) {
    VoTM result = VoTM::identity();
    result[first][first] = result[second][second] = std::cos(angle);
    result[first][second] = std::sin(angle);
    result[second][first] = -std::sin(angle);
    return result;
}

}  // namespace

VoTM::VoTM(const double matrix[4][4]) {
    setTM(matrix);
}
VoTM::VoTM(double d0, double d1, double d2, double d3) : m_rows{{d0}, {0, d1}, {0, 0, d2}, {0, 0, 0, d3}} {}

VoTM& VoTM::operator=(double value) {
    std::fill_n(m_rows[0], 16, value);
    return *this;
}

VoStatusCode VoTM::getTM(double matrix[4][4]) const {
    if (!matrix) return kInvalidArgument;
    for (int i = 0; i < 4; ++i) std::copy_n(m_rows[i], 4, matrix[i]);
    return kSuccess;
}
VoStatusCode VoTM::setTM(const double matrix[4][4]) {
    if (!matrix) return kFailure;
    for (int i = 0; i < 4; ++i) std::copy_n(matrix[i], 4, m_rows[i]);
    return kSuccess;
}

// ---- Makers

VoTM VoTM::identity() {
    return VoTM(1, 1, 1, 1);
}
VoTM VoTM::zero() {
    return VoTM(0, 0, 0, 0);
}
VoTM VoTM::diagonal(double d0, double d1, double d2, double d3) {
    return VoTM(d0, d1, d2, d3);
}
VoTM VoTM::scale(double factor) {
    return VoTM(factor, factor, factor, 1);
}
VoTM VoTM::scale_nonp(double x, double y, double z) {
    return VoTM(x, y, z, 1);
}
VoTM VoTM::translate(double x, double y, double z) {
    VoTM result = identity();
    result[3][0] = x;
    result[3][1] = y;
    result[3][2] = z;
    return result;
}
VoTM VoTM::rotateX(double angle) {
    return turn(1, 2, angle);
}
VoTM VoTM::rotateY(double angle) {
    return turn(2, 0, angle);
}
VoTM VoTM::rotateZ(double angle) {
    return turn(0, 1, angle);
}

VoTM VoTM::rotate(double x, double y, double z, double angle) {
    const double length = std::hypot(x, y, z);
    const double inverse = length == 0 ? 1 : 1 / length;
    const double axis[3] = {x * inverse, y * inverse, z * inverse};
    const double cosine = std::cos(angle), sine = std::sin(angle);
    const double cross[3][3] = {{0, -axis[2], axis[1]}, {axis[2], 0, -axis[0]}, {-axis[1], axis[0], 0}};
    VoTM result = identity();
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j)
            result[i][j] = axis[i] * axis[j] * (1 - cosine) + (i == j) * cosine + sine * cross[i][j];
    return result;
}

// ---- Arithmetic

VoTM VoTM::operator*(const VoTM& next) const {
    return from(qxLinear::ProjMatrix(m_rows) * qxLinear::ProjMatrix(next.m_rows));
}
VoTM VoTM::operator*(double factor) const {
    return combine(*this, *this, [=](double a, double) { return a * factor; });
}
VoTM VoTM::operator+(const VoTM& other) const {
    return combine(*this, other, std::plus<>());
}
VoTM VoTM::operator-(const VoTM& other) const {
    return combine(*this, other, std::minus<>());
}
VoTM& VoTM::operator*=(const VoTM& next) {
    return *this = *this * next;
}
VoTM& VoTM::operator*=(double factor) {
    return *this = *this * factor;
}
VoTM& VoTM::operator+=(const VoTM& other) {
    return *this = *this + other;
}
VoTM& VoTM::operator-=(const VoTM& other) {
    return *this = *this - other;
}
bool VoTM::operator==(const VoTM& other) const {
    return this == &other || std::equal(m_rows[0], m_rows[0] + 16, other.m_rows[0]);
}

VoTM VoTM::inverse() const {
    const auto inverse = qxLinear::ProjMatrix(m_rows).inverse();
    return inverse ? from(*inverse) : zero();
}
VoTM VoTM::transpose() const {
    VoTM result;
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) result[i][j] = m_rows[j][i];
    return result;
}

VoStatusCode VoTM::decompose(double translation[3], double scale[3], double rotation[3],
                             double shear[3]) const {
    if (!translation || !scale || !rotation || !shear) return kInvalidArgument;
    return GM_matrix_decomp_TRS(m_rows, translation, scale, rotation, shear) ? kSuccess : kFailure;
}

// ---- Points, vectors and normals

VoStatusCode VoTM::transPoint(const double in[4], double out[4]) const {
    if (!in || !out) return kInvalidArgument;
    const double point[4] = {in[0], in[1], in[2], in[3]};
    for (int j = 0; j < 4; ++j) {
        out[j] = 0;
        for (int i = 0; i < 4; ++i) out[j] += point[i] * m_rows[i][j];
    }
    return kSuccess;
}
VoStatusCode VoTM::transPoint(double point[4]) const {
    return transPoint(point, point);
}
VoStatusCode VoTM::transPoint(double& x, double& y, double& z, double& w) const {
    double point[4] = {x, y, z, w};
    transPoint(point);
    x = point[0];
    y = point[1];
    z = point[2];
    w = point[3];
    return kSuccess;
}
VoStatusCode VoTM::transPoint(double& x, double& y, double& z) const {
    double weight = 1;
    return transPoint(x, y, z, weight);
}
VoStatusCode VoTM::transVector(double& x, double& y, double& z) const {
    double weight = 0;
    return transPoint(x, y, z, weight);
}
VoStatusCode VoTM::transNormal(double& x, double& y, double& z) const {
    const auto inverse = qxLinear::ProjMatrix(m_rows).inverse();
    return inverse ? from(*inverse).transpose().transVector(x, y, z) : kFailure;
}
