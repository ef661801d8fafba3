/*
 * Changes, multiplies and inverts affine and projective matrices. One helper yields the transposed
 * inverse of the three axes: the affine inverse transposes it back and adds the translation, while
 * the normal matrix takes it as it is. Steps such as turning and scaling rewrite rows in place;
 * rotating about a free axis and mirroring build a matrix and put it in front with `preMult`. Full
 * 4 by 4 matrices are inverted by elimination instead.
 */
#include "base/linear/matrix.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/linear/shapes.h"

namespace qxLinear {

namespace {

/// The volume that three unit vectors have to span. Below it, an inverse would be made of rounding errors.
template <class T>
constexpr T kFlat = std::is_same_v<T, float> ? T(1e-5) : T(1e-12);

/// The inverse of the transposed linear part, row by row. The lengths of the axes are taken out first, so
/// that very small and very large scales are as good as any other.
template <class T>
bool inverseTransposed(const BasicAffineMatrix<T>& m, BasicVector<T, 3> (&rows)[3]) {
    BasicVector<T, 3> unit[3];
    T length[3];
    for (int i = 0; i < 3; ++i) {
        unit[i] = m.axis(i);
        length[i] = unit[i].length();
        if (!unit[i].normalize()) return false;
    }
    const T volume = dot(unit[0], cross(unit[1], unit[2]));
    // Written so that a volume that is no number fails as well. The sign is kept, so mirrored
    // matrices pass.
    if (!(std::abs(volume) > kFlat<T>)) return false;
    // Each row is at right angles to the two other axes, and its product with its own axis is 1.
    // An x axis of (2, 0, 0) beside unit y and z gives (0.5, 0, 0).
    for (int i = 0; i < 3; ++i) rows[i] = cross(unit[(i + 1) % 3], unit[(i + 2) % 3]) / volume / length[i];
    return true;
}

}  // namespace

template <class T>
void BasicAffineMatrix<T>::translate(const Vector& v) {
    // The step acts first, so the offset goes through the whole matrix: with scale 2 and origin
    // (5, 0, 0), moving by (1, 0, 0) puts the origin at (7, 0, 0).
    setTranslation(Point(v) * *this);
}

template <class T>
void BasicAffineMatrix<T>::scale(T x, T y, T z) {
    setFrame(translation(), axis(0) * x, axis(1) * y, axis(2) * z);
}

template <class T>
void BasicAffineMatrix<T>::turn(int from, int to, T angle) {
    const T c = std::cos(angle), s = std::sin(angle);
    for (int j = 0; j < 3; ++j) {
        // Both old values are needed for both rows, so they are copied before either is
        // overwritten. A quarter turn leaves b in `from` and -a in `to`.
        const T a = m[from][j], b = m[to][j];
        m[from][j] = c * a + s * b;
        m[to][j] = c * b - s * a;
    }
}

template <class T>
void BasicAffineMatrix<T>::rotate(const Normal& about, T angle) {
    if (about == Vector()) return;
    BasicAffineMatrix turned;
    turned.setFrame(Point(), qxLinear::rotate(Vector::axis(0), about, angle),
                    qxLinear::rotate(Vector::axis(1), about, angle),
                    qxLinear::rotate(Vector::axis(2), about, angle));
    preMult(turned);
}

template <class T>
void BasicAffineMatrix<T>::mirror(const Plane& plane) {
    const Vector n(plane.normal());
    const auto reflected = [&n](const Vector& v) { return v - n * (2 * dot(v, n)); };
    BasicAffineMatrix reflection;
    // Takes the plane as the points whose product with the unit normal is the constant. For normal
    // (0, 0, 1) and constant 3 the origin goes to z = 6, and z = 1 to -1 + 6 = 5.
    reflection.setFrame(Point(n * static_cast<T>(2 * plane.constant())), reflected(Vector::axis(0)),
                        reflected(Vector::axis(1)), reflected(Vector::axis(2)));
    preMult(reflection);
}

template <class T>
bool BasicAffineMatrix<T>::isInvertible() const {
    Vector rows[3];
    return inverseTransposed(*this, rows);
}

template <class T>
std::optional<BasicAffineMatrix<T>> BasicAffineMatrix<T>::inverse() const {
    Vector columns[3];
    if (!inverseTransposed(*this, columns)) return std::nullopt;
    BasicAffineMatrix result;
    for (int i = 0; i < 3; ++i)
        for (int j = 0; j < 3; ++j) result[i][j] = columns[j][i];
    // Needs the inverted axes in place. Scale 2 with origin 6 gives 0.5 and -6 * 0.5 = -3.
    result.setTranslation(Point(-Vector(translation()) * result));
    return result;
}

template <class T>
bool BasicAffineMatrix<T>::invert() {
    const std::optional<BasicAffineMatrix> result = inverse();
    if (result) *this = *result;
    return result.has_value();
}

template <class T>
BasicAffineMatrix<T> BasicAffineMatrix<T>::normalMatrix() const {
    Vector rows[3];
    if (!inverseTransposed(*this, rows))
        for (int i = 0; i < 3; ++i) rows[i] = cross(axis((i + 1) % 3), axis((i + 2) % 3));
    BasicAffineMatrix result;
    result.setFrame(Point(), rows[0], rows[1], rows[2]);
    return result;
}

// The member templates are defined in this file alone, so another number type needs its own line
// here.
template class BasicAffineMatrix<double>;
template class BasicAffineMatrix<float>;

bool equivalent(const AffineMatrix& a, const AffineMatrix& b, double tolerance) {
    return std::equal(a.data(), a.data() + 12, b.data(),
                      [tolerance](double s, double t) { return equivalent(s, t, tolerance); });
}

ProjMatrix operator*(const ProjMatrix& a, const ProjMatrix& b) {
    ProjMatrix result;
    for (int i = 0; i < 4; ++i) {
        const HPoint row = HPoint(a[i]) * b;
        std::copy_n(row.data(), 4, result[i]);
    }
    return result;
}

void ProjMatrix::preMult(const ProjMatrix& first) {
    *this = first * *this;
}
void ProjMatrix::postMult(const ProjMatrix& last) {
    *this = *this * last;
}

std::optional<ProjMatrix> ProjMatrix::inverse() const {
    std::array<std::array<double, 8>, 4> rows;
    for (int i = 0; i < 4; ++i) {
        double largest = 0.0;
        for (int j = 0; j < 4; ++j) largest = std::max(largest, std::abs(m[i][j]));
        if (!(largest > 0.0 && std::isfinite(largest))) return std::nullopt;
        // Rows of equal size make pivots comparable. The same factor on the right keeps the result.
        for (int j = 0; j < 4; ++j) {
            rows[i][j] = m[i][j] / largest;
            rows[i][4 + j] = i == j ? 1.0 / largest : 0.0;
        }
    }
    for (int column = 0; column < 4; ++column) {
        // Rows above `column` have given their pivot already and must not be chosen again.
        const auto pivot = std::max_element(rows.begin() + column, rows.end(), [column](auto& a, auto& b) {
            return std::abs(a[column]) < std::abs(b[column]);
        });
        if (!(std::abs((*pivot)[column]) > 1e-14)) return std::nullopt;
        std::swap(*pivot, rows[column]);
        for (int i = 0; i < 4; ++i) {
            if (i == column) continue;
            const double factor = rows[i][column] / rows[column][column];
            // Columns further left are already cleared in the pivot row, so the loop can start at
            // `column`.
            for (int j = column; j < 8; ++j) rows[i][j] -= factor * rows[column][j];
        }
    }
    ProjMatrix result;
    // Pivots were never brought to 1, so each row is divided by its own here.
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) result[i][j] = rows[i][4 + j] / rows[i][i];
    return result;
}

bool ProjMatrix::invert() {
    const std::optional<ProjMatrix> result = inverse();
    if (result) *this = *result;
    return result.has_value();
}

}  // namespace qxLinear
