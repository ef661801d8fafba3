// Points without the library's own types, comparing them, and taking matrices apart.
#pragma once
#include <tuple>
#include <vector>

#include "vorel/export.h"

class VOREL_API VoLinearExt {
 public:
    VoLinearExt() = delete;

    /// All coordinates are 0 at first. An index has to be below the number of them.
    template <int N>
    class Coordinates {
     public:
        double operator[](int i) const { return m_values[i]; }
        operator double*() { return m_values; }
        operator const double*() const { return m_values; }
        void set(const double* values) {
            for (int i = 0; i < N; ++i) m_values[i] = values[i];
        }

     protected:
        double m_values[N] = {};
    };
    class Point : public Coordinates<3> {
     public:
        Point() = default;
        Point(double x, double y, double z) { set(x, y, z); }
        using Coordinates::set;
        void set(double x, double y, double z) { m_values[0] = x, m_values[1] = y, m_values[2] = z; }
    };
    class Point2 : public Coordinates<2> {
     public:
        Point2() = default;
        Point2(double x, double y) { set(x, y); }
        using Coordinates::set;
        void set(double x, double y) { m_values[0] = x, m_values[1] = y; }
    };

    /// Every coordinate differs by less than the tolerance.
    static bool equivalent(const Point2& a, const Point2& b, double tolerance);
    static bool equivalent(const Point& a, const Point& b, double tolerance);
    static bool equivalent(double a, double b, double tolerance);

    /// Translation, scale and rotation (degrees about x, then y, then z) that make up the matrix. Here points are columns, and
    /// the translation is the last column. False first where there are none; the others are then all 0.
    static std::tuple<bool, std::vector<double>, std::vector<double>, std::vector<double>> decompose(
        double m[4][4]);
};
