// Points, vectors and normals: trivially copyable rows of numbers, and the arithmetic between them.
#pragma once
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <type_traits>

#include "base/linear/fwd.h"
#include "base/rounding.h"

namespace qxLinear {

/// Lengths, coordinates and parameters closer than this are the same. Far above the rounding of a chain of
/// matrices, and just above that of coordinates that went through single precision.
inline constexpr double epsilonTol = 1e-6;
inline constexpr float epsilonTolFlt = 1e-5F;
/// Cosine from which two directions are parallel: an angle of a ten-thousandth.
inline constexpr double parallelTol = 1.0 - 0.5e-8;
/// Cosine up to which two directions are perpendicular, and a line therefore never meets a plane.
inline constexpr double perpendicular2Tol = 1e-6;
/// How far the cosine of an angle below one degree stays from 1.
inline constexpr double degreeTol = 1.5230484360873042e-4;

constexpr double toRadians(double degrees) {
    return degrees * (std::numbers::pi / 180.0);
}
constexpr double toDegrees(double radians) {
    return radians * (180.0 / std::numbers::pi);
}

/// N numbers in a row, all 0 at first. What points and vectors share.
template <class T, int N>
class Tuple {
 public:
    constexpr Tuple() = default;
    template <class... U>
    requires(sizeof...(U) == N && (std::is_arithmetic_v<U> && ...)) constexpr Tuple(U... values)
        : m_v{static_cast<T>(values)...} {}
    template <class U>
    constexpr explicit Tuple(const U* values) {
        set(values);
    }

    constexpr T x() const { return m_v[0]; }
    constexpr T y() const { return m_v[1]; }
    constexpr T z() const requires(N > 2) { return m_v[2]; }
    constexpr T operator[](int i) const { return m_v[i]; }
    constexpr T& operator[](int i) { return m_v[i]; }
    constexpr const T* data() const { return m_v; }
    constexpr T* data() { return m_v; }

    template <class... U>
    requires(sizeof...(U) == N && (std::is_arithmetic_v<U> && ...)) constexpr void set(U... values) {
        *this = Tuple(values...);
    }
    template <class U>
    constexpr void set(const U* values) {
        for (int i = 0; i < N; ++i) m_v[i] = static_cast<T>(values[i]);
    }

    friend constexpr bool operator==(const Tuple&, const Tuple&) = default;

 private:
    T m_v[N] = {};
};

/// A displacement or a direction of any length.
template <class T, int N>
class BasicVector : public Tuple<T, N> {
 public:
    using Tuple<T, N>::Tuple;
    constexpr BasicVector() = default;
    /// From the origin to the point.
    constexpr explicit BasicVector(const BasicPoint<T, N>& p);
    template <class U>
    requires(!std::is_same_v<T, U>) constexpr explicit BasicVector(const BasicVector<U, N>& v)
        : Tuple<T, N>(v.data()) {}

    static const BasicVector xAxis, yAxis, zAxis;
    static constexpr BasicVector axis(int i);

    constexpr T length2() const { return dot(*this, *this); }
    T length() const { return std::sqrt(length2()); }
    /// False, and nothing changes, when the vector is too short (or too wild) to have a direction.
    bool normalize();
    /// A unit vector at right angles to this one. It is near the first axis that stands across it as much as any.
    BasicVector orthogonalVector() const requires(N == 3);

    constexpr BasicVector& operator+=(const BasicVector& b) { return *this = *this + b; }
    constexpr BasicVector& operator-=(const BasicVector& b) { return *this = *this - b; }
    constexpr BasicVector& operator*=(T s) { return *this = *this * s; }
    constexpr BasicVector& operator/=(T s) { return *this = *this / s; }
};

/// A place.
template <class T, int N>
class BasicPoint : public Tuple<T, N> {
 public:
    using Tuple<T, N>::Tuple;
    constexpr BasicPoint() = default;
    constexpr explicit BasicPoint(const BasicVector<T, N>& fromOrigin) : Tuple<T, N>(fromOrigin) {}
    template <class U>
    requires(!std::is_same_v<T, U>) constexpr explicit BasicPoint(const BasicPoint<U, N>& p)
        : Tuple<T, N>(p.data()) {}

    static const BasicPoint origin;

    constexpr BasicPoint& operator+=(const BasicVector<T, N>& v) { return *this = *this + v; }
    constexpr BasicPoint& operator-=(const BasicVector<T, N>& v) { return *this = *this - v; }
};

/// A direction of length 1. Made from a vector without direction it is the zero vector, which is parallel and
/// perpendicular to nothing. It starts as the x axis.
template <class T>
class BasicNormal : public BasicVector<T, 3> {
    using Base = BasicVector<T, 3>;

 public:
    constexpr BasicNormal() : Base(1, 0, 0) {}
    BasicNormal(T x, T y, T z) { set(x, y, z); }
    explicit BasicNormal(const Base& v) { set(v); }
    template <class U>
    explicit BasicNormal(const U* values) {
        set(values);
    }

    static const BasicNormal xAxis, yAxis, zAxis;
    static constexpr BasicNormal axis(int i) { return BasicNormal(Unit(), i == 0, i == 1, i == 2); }

    /// False when the values have no direction. A triple that has length 1 already keeps its bits, so that a
    /// stored normal reads back as it was written.
    bool set(const Base& v);
    bool set(T x, T y, T z) { return set(Base(x, y, z)); }
    template <class U>
    bool set(const U* values) {
        return set(Base(values));
    }

    constexpr T operator[](int i) const { return Base::operator[](i); }
    constexpr const T* data() const { return Base::data(); }
    constexpr BasicNormal operator-() const {
        return BasicNormal(Unit(), -this->x(), -this->y(), -this->z());
    }

    void normalize() = delete;
    void operator+=(const Base&) = delete;
    void operator-=(const Base&) = delete;
    void operator*=(T) = delete;
    void operator/=(T) = delete;

 private:
    struct Unit {};
    constexpr BasicNormal(Unit, T x, T y, T z) : Base(x, y, z) {}
};

// Arithmetic

/// `result(f(a0, b0), f(a1, b1) ...)`, written out so that no loop is left at any optimisation level.
template <class Result, class T, int N, class F>
constexpr Result combine(const Tuple<T, N>& a, const Tuple<T, N>& b, F f) {
    if constexpr (N == 2)
        return Result(f(a[0], b[0]), f(a[1], b[1]));
    else
        return Result(f(a[0], b[0]), f(a[1], b[1]), f(a[2], b[2]));
}

template <class T, int N>
constexpr BasicVector<T, N> operator+(const BasicVector<T, N>& a, const BasicVector<T, N>& b) {
    return combine<BasicVector<T, N>>(a, b, [](T s, T t) { return s + t; });
}
template <class T, int N>
constexpr BasicVector<T, N> operator-(const BasicVector<T, N>& a, const BasicVector<T, N>& b) {
    return combine<BasicVector<T, N>>(a, b, [](T s, T t) { return s - t; });
}
template <class T, int N>
constexpr BasicVector<T, N> operator-(const BasicVector<T, N>& a) {
    return combine<BasicVector<T, N>>(a, a, [](T s, T) { return -s; });
}
template <class T, int N>
constexpr BasicVector<T, N> operator*(const BasicVector<T, N>& a, std::type_identity_t<T> factor) {
    return combine<BasicVector<T, N>>(a, a, [factor](T s, T) { return s * factor; });
}
template <class T, int N>
constexpr BasicVector<T, N> operator*(std::type_identity_t<T> factor, const BasicVector<T, N>& a) {
    return a * factor;
}
template <class T, int N>
constexpr BasicVector<T, N> operator/(const BasicVector<T, N>& a, std::type_identity_t<T> divisor) {
    return combine<BasicVector<T, N>>(a, a, [divisor](T s, T) { return s / divisor; });
}

template <class T, int N>
constexpr BasicVector<T, N> operator-(const BasicPoint<T, N>& a, const BasicPoint<T, N>& b) {
    return combine<BasicVector<T, N>>(a, b, [](T s, T t) { return s - t; });
}
template <class T, int N>
constexpr BasicPoint<T, N> operator+(const BasicPoint<T, N>& p, const BasicVector<T, N>& v) {
    return combine<BasicPoint<T, N>>(p, v, [](T s, T t) { return s + t; });
}
template <class T, int N>
constexpr BasicPoint<T, N> operator-(const BasicPoint<T, N>& p, const BasicVector<T, N>& v) {
    return combine<BasicPoint<T, N>>(p, v, [](T s, T t) { return s - t; });
}

template <class T, int N>
constexpr T dot(const BasicVector<T, N>& a, const BasicVector<T, N>& b) {
    if constexpr (N == 2)
        return a[0] * b[0] + a[1] * b[1];
    else
        return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}
template <class T>
constexpr BasicVector<T, 3> cross(const BasicVector<T, 3>& a, const BasicVector<T, 3>& b) {
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}
/// Positive when b lies to the left of a.
template <class T>
constexpr T cross(const BasicVector<T, 2>& a, const BasicVector<T, 2>& b) {
    return a[0] * b[1] - a[1] * b[0];
}

// Measures

template <class T, int N>
constexpr T distance2(const BasicPoint<T, N>& a, const BasicPoint<T, N>& b) {
    return (a - b).length2();
}
template <class T, int N>
T distance(const BasicPoint<T, N>& a, const BasicPoint<T, N>& b) {
    return (a - b).length();
}

/// Radians from 0 to pi, exact for the smallest angles too; 0 when a vector has no length.
template <class T>
T angle(const BasicVector<T, 3>& a, const BasicVector<T, 3>& b) {
    return std::atan2(cross(a, b).length(), dot(a, b));
}
template <class T>
T angle(const BasicVector<T, 2>& a, const BasicVector<T, 2>& b) {
    return std::atan2(std::abs(cross(a, b)), dot(a, b));
}

/// The difference has to stay below the tolerance: one of exactly the tolerance is too much, and so is a NaN.
constexpr bool equivalent(double a, double b, double tolerance) {
    return (a < b ? b - a : a - b) < tolerance;
}
/// Points with points, vectors with vectors: coordinate by coordinate.
template <class T, int N>
constexpr bool equivalent(const Tuple<T, N>& a, const Tuple<T, N>& b, double tolerance) {
    for (int i = 0; i < N; ++i)
        if (!equivalent(a[i], b[i], tolerance)) return false;
    return true;
}

/// Along one line, whichever way each points. The tolerance is a cosine.
inline bool isParallel(const Normal& a, const Normal& b, double cosine = parallelTol) {
    return std::abs(dot(a, b)) >= cosine;
}

/// The part of the vector that runs along the direction.
template <class T>
constexpr BasicVector<T, 3> project(const BasicVector<T, 3>& v, const BasicNormal<T>& direction) {
    return direction * dot(v, direction);
}
/// Turned about the axis, right-handed, by an angle in radians.
template <class T>
BasicVector<T, 3> rotate(const BasicVector<T, 3>& v, const BasicNormal<T>& axis,
                         std::type_identity_t<T> angle) {
    const BasicVector<T, 3> along = project(v, axis);
    return along + (v - along) * std::cos(angle) + cross(axis, v) * std::sin(angle);
}

// Definitions

template <class T, int N>
constexpr BasicVector<T, N>::BasicVector(const BasicPoint<T, N>& p) : Tuple<T, N>(p) {}

template <class T, int N>
constexpr BasicVector<T, N> BasicVector<T, N>::axis(int i) {
    BasicVector result;
    result[i] = 1;
    return result;
}
template <class T, int N>
constexpr BasicVector<T, N> BasicVector<T, N>::xAxis = axis(0);
template <class T, int N>
constexpr BasicVector<T, N> BasicVector<T, N>::yAxis = axis(1);
template <class T, int N>
constexpr BasicVector<T, N> BasicVector<T, N>::zAxis = axis(2);
template <class T, int N>
constexpr BasicPoint<T, N> BasicPoint<T, N>::origin{};
template <class T>
constexpr BasicNormal<T> BasicNormal<T>::xAxis = axis(0);
template <class T>
constexpr BasicNormal<T> BasicNormal<T>::yAxis = axis(1);
template <class T>
constexpr BasicNormal<T> BasicNormal<T>::zAxis = axis(2);

template <class T, int N>
bool BasicVector<T, N>::normalize() {
    const T square = length2();
    // Beyond these the square has lost its digits or overflowed.
    if (!(square > std::numeric_limits<T>::min() && square <= std::numeric_limits<T>::max())) return false;
    *this /= std::sqrt(square);
    return true;
}

template <class T, int N>
BasicVector<T, N> BasicVector<T, N>::orthogonalVector() const requires(N == 3) {
    // Were roundings to decide between axes that stand across it alike, all that hangs on the result would jump by a quarter turn
    // when a shape moves.
    constexpr T kAlike = std::max(static_cast<T>(qx::kNothing), 16 * std::numeric_limits<T>::epsilon());
    const BasicNormal<T> n(*this);
    int flattest = 0;
    for (int i = 1; i < 3; ++i)
        if (std::abs(n[i]) < std::abs(n[flattest]) - kAlike) flattest = i;
    BasicVector result = axis(flattest);
    result -= project(result, n);
    result.normalize();
    return result;
}

template <class T>
bool BasicNormal<T>::set(const Base& v) {
    Base& self = *this;
    self = v;
    if (std::abs(v.length2() - 1) <= 4 * std::numeric_limits<T>::epsilon() || self.normalize()) return true;
    self = Base();
    return false;
}

}  // namespace qxLinear
