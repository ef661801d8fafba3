// Matrices of the scene.
//
// Points are rows and multiply from the left: p' = p * M. In a product A * B, A acts first. The rows of an
// affine matrix are the images of the x, y and z axis and, last, of the origin; it is a 4 by 4 matrix in the
// same convention without its last column (0, 0, 0, 1).
//
// `translate`, `rotate`, `scale`, `mirror` and `preMult` put their step in front of what the matrix already
// does, so the last call acts first on a point. `postMult` adds a step at the end.
#pragma once
#include <optional>

#include "base/linear/points.h"

namespace qxLinear {

template <class T>
class BasicAffineMatrix {
 public:
    using Point = BasicPoint<T, 3>;
    using Vector = BasicVector<T, 3>;
    using Normal = BasicNormal<T>;

    /// The identity.
    constexpr BasicAffineMatrix() : BasicAffineMatrix(1) {}
    constexpr explicit BasicAffineMatrix(T scale)
        : m{{scale, 0, 0}, {0, scale, 0}, {0, 0, scale}, {0, 0, 0}} {}
    /// Twelve values: the images of the three axes, then the origin's.
    constexpr explicit BasicAffineMatrix(const T* rows) { set(rows); }
    /// A matrix of the interface. Its last column is not read.
    constexpr explicit BasicAffineMatrix(const double (*m4x4)[4]);
    template <class U>
    requires(!std::is_same_v<T, U>) constexpr explicit BasicAffineMatrix(const BasicAffineMatrix<U>& other);

    constexpr void identity() { *this = BasicAffineMatrix(); }
    constexpr void set(const T* rows);
    constexpr void set(T xx, T xy, T xz, T yx, T yy, T yz, T zx, T zy, T zz, T tx, T ty, T tz);
    /// Carries the origin to `origin` and the axes to x, y and z.
    constexpr void setFrame(const Point& origin, const Vector& x, const Vector& y, const Vector& z);
    constexpr void setTranslation(const Point& p);
    constexpr void get(double (*m4x4)[4]) const;

    /// The four rows of three, one after the other.
    constexpr const T* data() const { return m[0]; }
    constexpr T* data() { return m[0]; }
    constexpr const T* operator[](int row) const { return m[row]; }
    constexpr T* operator[](int row) { return m[row]; }
    constexpr Vector axis(int i) const { return Vector(m[i]); }
    constexpr Point translation() const { return Point(m[3]); }

    void translate(const Vector& v);
    void translate(T x, T y, T z) { translate(Vector(x, y, z)); }
    void scale(T factor) { scale(factor, factor, factor); }
    void scale(T x, T y, T z);
    /// Right-handed, by an angle in radians: about z, x turns towards y.
    void rotateX(T angle) { turn(1, 2, angle); }
    void rotateY(T angle) { turn(2, 0, angle); }
    void rotateZ(T angle) { turn(0, 1, angle); }
    void rotate(const Normal& axis, T angle);
    /// Reflects about the plane.
    void mirror(const Plane& plane);

    void preMult(const BasicAffineMatrix& first) { *this = first * *this; }
    void postMult(const BasicAffineMatrix& last) { *this = *this * last; }

    T det3x3() const { return dot(axis(0), cross(axis(1), axis(2))); }
    /// Whether the axes span space, however long or short they are.
    bool isInvertible() const;
    /// False, and nothing changes, when there is no inverse.
    bool invert();
    std::optional<BasicAffineMatrix> inverse() const;
    /// What normals are multiplied with, to stay perpendicular to what this matrix does to their surface.
    /// Space pressed flat has such a matrix too.
    BasicAffineMatrix normalMatrix() const;

    friend constexpr bool operator==(const BasicAffineMatrix&, const BasicAffineMatrix&) = default;

 private:
    void turn(int from, int to, T angle);

    T m[4][3];
};

template <class T>
constexpr BasicVector<T, 3> operator*(const BasicVector<T, 3>& v, const BasicAffineMatrix<T>& m) {
    return {v[0] * m[0][0] + v[1] * m[1][0] + v[2] * m[2][0],
            v[0] * m[0][1] + v[1] * m[1][1] + v[2] * m[2][1],
            v[0] * m[0][2] + v[1] * m[1][2] + v[2] * m[2][2]};
}
template <class T>
constexpr BasicPoint<T, 3> operator*(const BasicPoint<T, 3>& p, const BasicAffineMatrix<T>& m) {
    return m.translation() + BasicVector<T, 3>(p) * m;
}
/// The direction as the matrix carries it. For the normal of a surface, multiply with its `normalMatrix()`.
template <class T>
BasicNormal<T> operator*(const BasicNormal<T>& n, const BasicAffineMatrix<T>& m) {
    const BasicVector<T, 3>& v = n;
    return BasicNormal<T>(v * m);
}
template <class T>
constexpr BasicAffineMatrix<T> operator*(const BasicAffineMatrix<T>& a, const BasicAffineMatrix<T>& b) {
    BasicAffineMatrix<T> result;
    result.setFrame(a.translation() * b, a.axis(0) * b, a.axis(1) * b, a.axis(2) * b);
    return result;
}

/// Every element of one within the tolerance of the other's.
bool equivalent(const AffineMatrix& a, const AffineMatrix& b, double tolerance);

/// Splits a matrix into what a scene node stores. With the shear 0, a node with this translation, scale and
/// rotation (degrees about x, then y, then z) and no pivots has the matrix again; with a shear (xy, xz, yz)
/// the whole is
///     scale * {{1, 0, 0}, {xy, 1, 0}, {xz, yz, 1}} * rotate x * rotate y * rotate z * translate.
/// A mirrored matrix has one or three negative scale factors, chosen for the smallest rotation. An axis
/// pressed to a point has the scale 0. False, with the results untouched, when axes of some length fall into
/// one line or plane, which no scale and shear can do, or when a value isn't finite.
bool hearthDecompose(const AffineMatrix& m, Point& translation, Vector& scale, Vector& rotation,
                     Vector& shear);

/// A point before the division by its weight.
class HPoint : public Tuple<double, 4> {
 public:
    using Tuple<double, 4>::Tuple;
    constexpr HPoint() = default;
    constexpr explicit HPoint(const Point& p) : Tuple<double, 4>(p[0], p[1], p[2], 1.0) {}
    constexpr double w() const { return (*this)[3]; }
};
constexpr double dot(const HPoint& a, const HPoint& b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3];
}

/// All sixteen elements, for views and projections; laid out as the interface's matrices.
class ProjMatrix {
 public:
    /// The identity.
    constexpr ProjMatrix() : ProjMatrix(AffineMatrix()) {}
    constexpr explicit ProjMatrix(const AffineMatrix& a) { a.get(m); }
    constexpr explicit ProjMatrix(const double (*m4x4)[4]);

    constexpr void identity() { *this = ProjMatrix(); }
    constexpr const double* operator[](int row) const { return m[row]; }
    constexpr double* operator[](int row) { return m[row]; }
    /// For functions that take a `double[4][4]`.
    constexpr auto array() const -> const double (&)[4][4] { return m; }
    constexpr auto array() -> double (&)[4][4] { return m; }

    void preMult(const ProjMatrix& first);
    void postMult(const ProjMatrix& last);
    /// False, and nothing changes, when there is no inverse.
    bool invert();
    std::optional<ProjMatrix> inverse() const;

    friend constexpr bool operator==(const ProjMatrix&, const ProjMatrix&) = default;

 private:
    double m[4][4];
};

constexpr HPoint operator*(const HPoint& p, const ProjMatrix& m) {
    HPoint result;
    for (int i = 0; i < 4; ++i) result[i] = p[0] * m[0][i] + p[1] * m[1][i] + p[2] * m[2][i] + p[3] * m[3][i];
    return result;
}
/// Divided by its weight. A point that the projection sends to infinity is returned as its direction.
constexpr Point operator*(const Point& p, const ProjMatrix& m) {
    const HPoint h = HPoint(p) * m;
    const double w = h.w() == 0.0 ? 1.0 : h.w();
    return {h[0] / w, h[1] / w, h[2] / w};
}
ProjMatrix operator*(const ProjMatrix& a, const ProjMatrix& b);

// Definitions

template <class T>
constexpr BasicAffineMatrix<T>::BasicAffineMatrix(const double (*m4x4)[4]) {
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 3; ++j) m[i][j] = static_cast<T>(m4x4[i][j]);
}

template <class T>
template <class U>
requires(!std::is_same_v<T, U>) constexpr BasicAffineMatrix<T>::BasicAffineMatrix(
    const BasicAffineMatrix<U>& other) {
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 3; ++j) m[i][j] = static_cast<T>(other[i][j]);
}

template <class T>
constexpr void BasicAffineMatrix<T>::set(const T* rows) {
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 3; ++j) m[i][j] = rows[3 * i + j];
}

template <class T>
constexpr void BasicAffineMatrix<T>::set(T xx, T xy, T xz, T yx, T yy, T yz, T zx, T zy, T zz, T tx, T ty,
                                         T tz) {
    const T rows[12] = {xx, xy, xz, yx, yy, yz, zx, zy, zz, tx, ty, tz};
    set(rows);
}

template <class T>
constexpr void BasicAffineMatrix<T>::setFrame(const Point& origin, const Vector& x, const Vector& y,
                                              const Vector& z) {
    set(x[0], x[1], x[2], y[0], y[1], y[2], z[0], z[1], z[2], origin[0], origin[1], origin[2]);
}

template <class T>
constexpr void BasicAffineMatrix<T>::setTranslation(const Point& p) {
    for (int j = 0; j < 3; ++j) m[3][j] = p[j];
}

template <class T>
constexpr void BasicAffineMatrix<T>::get(double (*m4x4)[4]) const {
    for (int i = 0; i < 4; ++i) {
        for (int j = 0; j < 3; ++j) m4x4[i][j] = m[i][j];
        m4x4[i][3] = i == 3;
    }
}

constexpr ProjMatrix::ProjMatrix(const double (*m4x4)[4]) {
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) m[i][j] = m4x4[i][j];
}

extern template class BasicAffineMatrix<double>;
extern template class BasicAffineMatrix<float>;

}  // namespace qxLinear
