// Curves as designers draw them.
#pragma once
#include <algorithm>
#include <initializer_list>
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

}  // namespace shapes_test
