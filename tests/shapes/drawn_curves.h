// Curves as designers draw them.
#pragma once
#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <utility>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"

namespace shapes_test {

inline zq_spline* polyline(const std::vector<qxLinear::Point>& corners) {
    zq_spline* made = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, int(corners.size()) - 1, 0, ZQ_FORM_OPEN, 1);
    for (size_t i = 0; i < corners.size(); ++i) std::copy_n(corners[i].data(), 3, made->cv(int(i)));
    return made;
}
/// A single span with these control points.
inline zq_spline* bezier(const std::vector<qxLinear::Point>& points) {
    zq_spline* made = zq_bld_bs_kn(3, nullptr, nullptr, 0, int(points.size()) - 1, 1, 0, ZQ_FORM_OPEN, 1);
    for (size_t i = 0; i < points.size(); ++i) std::copy_n(points[i].data(), 3, made->cv(int(i)));
    return made;
}
inline zq_spline* arc(const qxLinear::Point& a, const qxLinear::Point& b, const qxLinear::Point& c) {
    return zq_bs_carc_3pt(a.data(), b.data(), c.data());
}
inline zq_spline* circle(const qxLinear::Point& centre, double radius, const qxLinear::Vector& normal) {
    return zq_bs_cir_CrN(centre.data(), radius, normal.data());
}
/// Curves that continue each other, as one.
inline zq_spline* joined(std::initializer_list<zq_spline*> parts) {
    zq_spline* whole = nullptr;
    for (zq_spline* part : parts) {
        if (whole)
            zq_bs_merge(whole, &part);
        else
            whole = part;
    }
    return whole;
}
/// Lines from corner to corner, with arcs between them.
inline zq_spline* rounded(const std::vector<qxLinear::Point>& corners, double radius) {
    zq_spline* whole = nullptr;
    qxLinear::Point from = corners[0];
    for (size_t i = 1; i + 1 < corners.size(); ++i) {
        qxLinear::Vector in = corners[i] - corners[i - 1], out = corners[i + 1] - corners[i];
        in.normalize(), out.normalize();
        const double half = angle(in, out) / 2, cut = radius * std::tan(half);
        qxLinear::Vector inside = out - in;
        inside.normalize();
        const qxLinear::Point start = corners[i] - in * cut, end = corners[i] + out * cut,
                              middle = corners[i] + inside * (radius / std::cos(half) - radius);
        zq_spline* const side = polyline({from, start});
        whole = joined({whole ? joined({whole, side}) : side, arc(start, middle, end)});
        from = end;
    }
    return joined({whole, polyline({from, corners.back()})});
}
/// A line, a quarter of a circle to the left, and a line.
inline zq_spline* bend(double y, double x, double radius, double end) {
    return rounded({{0, y, 0}, {x, y, 0}, {x, end, 0}}, radius);
}
/// With round corners, from the middle of one side on.
inline zq_spline* roundSquare(double half, double corner, double z) {
    const double in = half - corner, bow = in + corner * std::sqrt(0.5);
    zq_spline* whole = polyline({{0, -half, z}, {in, -half, z}});
    for (int turn = 0; turn < 4; ++turn) {
        const auto at = [&](double x, double y) {
            for (int i = 0; i < turn; ++i) x = -std::exchange(y, x);
            return qxLinear::Point(x, y, z);
        };
        whole = joined({whole, arc(at(in, -half), at(bow, -bow), at(half, -in)),
                        polyline({at(half, -in), at(half, turn < 3 ? in : 0)})});
    }
    return whole;
}

}  // namespace shapes_test
