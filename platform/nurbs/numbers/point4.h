// Three coordinates and a weight at once, for loops that have to be fast.
#pragma once

namespace nurbs {

// Does arithmetic on four doubles as two pairs, x and y in one and z and w in the other, so that
// one operation handles two numbers. The weight is treated like a coordinate: nothing here divides
// by it.
struct Point4 {
    // Aligned to 8 bytes instead of 16, so that a pair may lie where a plain double may.
    typedef double Pair __attribute__((vector_size(16), aligned(8)));
    Pair a = {}, b = {};

    Point4() = default;
    Point4(Pair first, Pair second) : a(first), b(second) {}
    Point4(double x, double y, double z, double w) : a{x, y}, b{z, w} {}

    double operator[](int i) const { return i < 2 ? a[i] : b[i - 2]; }
    void set(int i, double value) { i < 2 ? a[i] = value : b[i - 2] = value; }

    friend Point4 operator+(const Point4& p, const Point4& q) { return {p.a + q.a, p.b + q.b}; }
    friend Point4 operator-(const Point4& p, const Point4& q) { return {p.a - q.a, p.b - q.b}; }
    friend Point4 operator*(double f, const Point4& p) { return {f * p.a, f * p.b}; }
    Point4& operator+=(const Point4& p) {
        a += p.a, b += p.b;
        return *this;
    }

    friend Point4 lower(const Point4& p, const Point4& q) {
        return {p.a < q.a ? p.a : q.a, p.b < q.b ? p.b : q.b};
    }
    friend Point4 upper(const Point4& p, const Point4& q) {
        return {p.a > q.a ? p.a : q.a, p.b > q.b ? p.b : q.b};
    }
};

}  // namespace nurbs
