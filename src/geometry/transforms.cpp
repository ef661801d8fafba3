#include "geometry/transforms.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "base/linear.h"
#include "base/rounding.h"
#include "geometry/asks.h"
#include "nurbs/build.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/transform.h"
#include "scene/described/curve_attributes.h"
#include "scene/node.h"

namespace {

using Matrix = const double (*)[4];

constexpr int kCurveNode = 69;
constexpr int kSurfaceNode = 70;

void moveRemembered(Matrix m, int kind, void* controlNode) {
    double* position = geometryAsks.unmovedPosition(kind, controlNode);
    if (!position) return;
    const auto moved = qxLinear::HPoint(position) * qxLinear::ProjMatrix(m);
    std::copy_n(moved.data(), 4, position);
}

}  // namespace

void MO_transform_zq_spline_cvs(Matrix m, zq_spline* spline) {
    if (spline && spline->dim <= 3) zq_transform(spline, m);
}

void MO_transform_zq_spline(Matrix m, zq_spline* spline) {
    if (!spline) return;
    MO_transform_zq_spline_cvs(m, spline);
    // Only nodes that somebody asked for can have anything hanging on them.
    if (spline->nodes && spline->dim == 3)
        for (int i = 0; i < spline->cvCount(); ++i) moveRemembered(m, kCurveNode, zq_cv_node(spline, i));
    MO_transform_attribute_list(MO_spline_first_attribute(spline), m);
}

void MO_transform_zq_curve(Matrix m, zq_curve* curve) {
    if (!curve) return;
    zq_for_ring(curve->first, [m](zq_spline* piece) { MO_transform_zq_spline(m, piece); });
    zq_boxdel(curve);
}

void MO_transform_cos_list(Matrix m, MO_Curve_on_Surface* first) {
    for (MO_Curve_on_Surface* cos = first; cos; cos = cos->next) MO_transform_zq_spline(m, cos->spline);
}

void MO_transform_zq_surface(Matrix m, zq_surface* surface) {
    if (!surface) return;
    zq_srf_to_rat(surface);
    zq_transform(surface, m);
    if (surface->nodes)
        for (int j = 0; j < surface->v.cvCount(); ++j)
            for (int i = 0; i < surface->u.cvCount(); ++i)
                moveRemembered(m, kSurfaceNode, zq_cv_node(surface, i, j));
    MO_transform_attribute_list(MO_surface_first_attribute(surface), m);
}

void MO_transform_face_list_curves(Matrix m, zq_face* first, bool inSpace) {
    zq_for_ring(first, [=](zq_face* face) {
        zq_for_ring(face->outer, [=](zq_boundary* loop) {
            zq_for_ring(loop->first, [=](zq_tedge* edge) {
                MO_transform_zq_curve(m, inSpace ? edge->edge : edge->pedge);
            });
            if (!inSpace) zq_boxdel(loop);
        });
        if (inSpace) zq_boxdel(face);
    });
}

void MO_transform_zq_shell(Matrix m, zq_shell* shell) {
    if (!shell || !shell->first) return;
    std::vector<zq_surface*> moved;  // faces may share one
    zq_for_ring(shell->first, [&](zq_face* face) {
        if (std::find(moved.begin(), moved.end(), face->surface) != moved.end()) return;
        moved.push_back(face->surface);
        MO_transform_zq_surface(m, face->surface);
    });
    MO_transform_face_list_curves(m, shell->first, true);
    zq_boxdel(shell);
    zq_box(shell);
}

void MO_transform_ss_shell(Matrix m, Spline_surface* ss) {
    MO_transform_zq_shell(m, DAG_ss_get_zq_shell(ss));
}

void MO_transform_ss_surface(Matrix m, Spline_surface* ss) {
    zq_surface* surface = DAG_ss_get_zq_surface(ss);
    if (!surface) return;
    MO_transform_zq_surface(m, surface);
    MO_transform_face_list_curves(m, DAG_ss_get_first_trim_region(ss), true);
}

bool MO_box_map_matrix(double (*matrix)[4], const double* min1, const double* max1, const double* min2,
                       const double* max2) {
    qxLinear::AffineMatrix().get(matrix);
    bool same = true;
    for (int i = 0; i < 3; ++i)
        same = same && std::abs(min1[i] - min2[i]) <= qx::kNothing &&
               std::abs(max1[i] - max2[i]) <= qx::kNothing;
    if (same) return false;
    for (int i = 0; i < 3; ++i) {
        const double extent = max1[i] - min1[i];
        if (std::abs(extent) <= qx::kNothing) continue;
        matrix[i][i] = (max2[i] - min2[i]) / extent;
        matrix[3][i] = min2[i] - matrix[i][i] * min1[i];
    }
    return true;
}
