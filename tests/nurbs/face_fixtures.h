// Surfaces with known answers, and curves to trim them with.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"

namespace face_tests {

template <class Object>
struct Deleter {
    void operator()(Object* object) const { zq_delete(&object); }
};
using Surface = std::unique_ptr<zq_surface, Deleter<zq_surface>>;
using Shell = std::unique_ptr<zq_shell, Deleter<zq_shell>>;
struct RingDeleter {
    void operator()(zq_face* face) const { zq_db_face_l(&face); }
};
using Face = std::unique_ptr<zq_face, RingDeleter>;

/// A sheet of bicubic spans over [0, size] x [0, size], its points moved by `height(x, y)`.
template <class Height>
Surface makeSheet(int points, double size, Height height) {
    Surface s(zq_bld_srf(3, 3, 3, points - 3, points - 3, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    for (auto* d : {&s->u, &s->v})
        for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = std::clamp(i - 2, 0, points - 3);
    const auto greville = [&](int i) {
        return size * (s->u.knots[i] + s->u.knots[i + 1] + s->u.knots[i + 2]) / 3 / (points - 3);
    };
    for (int j = 0; j < points; ++j)
        for (int i = 0; i < points; ++i) {
            const double x = greville(i), y = greville(j);
            double* cv = s->cv(i, j);
            cv[0] = x, cv[1] = y, cv[2] = height(x, y);
        }
    return s;
}
inline Surface makePlane(int points = 5, double size = 10) {
    return makeSheet(points, size, [](double, double) { return 0.0; });
}

/// A profile in the x-z plane, turned once about the z axis. u goes round, v along the profile; both exact.
struct Profile {
    std::vector<std::array<double, 3>> points;  ///< x, z, weight; quadratic pieces that share their ends
    ZqForm form;
};
inline Surface revolve(const Profile& profile) {
    const int pieces = (static_cast<int>(profile.points.size()) - 1) / 2;
    Surface s(zq_bld_srf(3, 2, 2, 7, 2 * pieces - 1, 1, ZQ_FORM_CLOSED, profile.form));
    const auto knots = [](zq_surface::Direction& d, int count) {
        for (int i = 0; i < d.knotCount(); ++i) d.knots[i] = std::min(i / 2, count);
    };
    knots(s->u, 4), knots(s->v, pieces);
    static const double ring[9][2] = {{1, 0},   {1, 1},  {0, 1},  {-1, 1}, {-1, 0},
                                      {-1, -1}, {0, -1}, {1, -1}, {1, 0}};
    for (int j = 0; j < s->v.cvCount(); ++j)
        for (int i = 0; i < 9; ++i) {
            const auto& p = profile.points[j];
            const double w = p[2] * (i % 2 ? std::sqrt(0.5) : 1);
            double* cv = s->cv(i, j);
            cv[0] = w * p[0] * ring[i][0], cv[1] = w * p[0] * ring[i][1], cv[2] = w * p[1], cv[3] = w;
        }
    return s;
}
inline Surface makeSphere(double r) {
    const double h = std::sqrt(0.5);
    return revolve({{{0, -r, 1}, {r, -r, h}, {r, 0, 1}, {r, r, h}, {0, r, 1}}, ZQ_FORM_OPEN});
}
inline Surface makeTorus(double R, double r) {
    const double h = std::sqrt(0.5);
    return revolve({{{R + r, 0, 1},
                     {R + r, r, h},
                     {R, r, 1},
                     {R - r, r, h},
                     {R - r, 0, 1},
                     {R - r, -r, h},
                     {R, -r, 1},
                     {R + r, -r, h},
                     {R + r, 0, 1}},
                    ZQ_FORM_CLOSED});
}

/// A closed polygon, or an exact circle, in the parameter plane.
inline zq_curve* makeLoop(const std::vector<std::array<double, 2>>& corners) {
    const int n = static_cast<int>(corners.size());
    zq_spline* s = zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, n, 0, ZQ_FORM_CLOSED, 1);
    for (int i = 0; i <= n; ++i) std::copy_n(corners[i % n].data(), 2, s->cv(i));
    return zq_crv_bs(s);
}
inline zq_curve* makeCircle(double u, double v, double r) {
    zq_spline* s = zq_bld_bs(2, nullptr, nullptr, 0, 2, 7, 1, ZQ_FORM_CLOSED);
    for (int i = 0; i < s->knotCount(); ++i) s->knots[i] = i / 2;
    static const double ring[9][2] = {{1, 0},   {1, 1},  {0, 1},  {-1, 1}, {-1, 0},
                                      {-1, -1}, {0, -1}, {1, -1}, {1, 0}};
    for (int i = 0; i < 9; ++i) {
        const double w = i % 2 ? std::sqrt(0.5) : 1;
        double* cv = s->cv(i);
        cv[0] = w * (u + r * ring[i][0]), cv[1] = w * (v + r * ring[i][1]), cv[2] = w;
    }
    return zq_crv_bs(s);
}
inline Face makeFace(const zq_surface* surface, std::vector<zq_curve*> loops) {
    int error = 0;
    return Face(zq_face_crv_uv_arr_t(surface, static_cast<int>(loops.size()), loops.data(), 1e-9, &error));
}

/// NaN where there is none.
inline qxLinear::Point at(const zq_surface* surface, double u, double v) {
    double p[3] = {};
    return zq_eval_srf_0(u, v, surface, p) == 0 ? qxLinear::Point(p) : qxLinear::Point(NAN, NAN, NAN);
}

/// Between corners in the parameter plane, each side bent by so much of its length: outwards where negative. With `pieces`, sides
/// are cut up.
inline Face makeRegion(const zq_surface* surface, const std::vector<std::array<double, 2>>& corners,
                       double bend = 0, bool inPieces = false) {
    Face face(zq_bld_face(nullptr, nullptr, nullptr, surface, 0, 0));
    face->outer = zq_bld_bnd(nullptr, nullptr, face.get(), 0);
    for (size_t i = 0; i < corners.size(); ++i) {
        const auto &a = corners[i], &b = corners[(i + 1) % corners.size()];
        zq_spline* side = zq_bld_bs_kn(2, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1);
        for (int k = 0; k < 4; ++k) {
            const double aside = k % 3 ? 4 * bend / 3 : 0;
            side->cv(k)[0] = std::lerp(a[0], b[0], k / 3.) - aside * (b[1] - a[1]);
            side->cv(k)[1] = std::lerp(a[1], b[1], k / 3.) + aside * (b[0] - a[0]);
        }
        zq_tedge* edge = zq_bld_te(nullptr, nullptr, face->outer, nullptr, 0, 0, 0, 0, zq_crv_bs(side), 0);
        if (inPieces) zq_te_divide(edge, 0.3 + 0.1 * double(i));
    }
    return face;
}

}  // namespace face_tests

using namespace face_tests;
