/*
 * Carries what is kept in a surface's parameters, its curves on surface and its trims, through one
 * affine map of u and v. The map comes from a UvChange or from two parameter boxes, and
 * MO_remap_uv applies it to the curves, then to the trim record and its faces. Where it mirrors,
 * left and right change places: trim boundaries are turned round, while curves on surface keep
 * their direction and exchange their sides.
 */
#include "geometry/edits/uv_remap.h"

#include "geometry/asks.h"
#include "geometry/transforms.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/faces/faces.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"
#include "scene/shapes/surface_curves.h"

using qxLinear::AffineMatrix;

namespace {

struct Matrix {
    double m[4][4];
    explicit Matrix(const AffineMatrix& matrix) { matrix.get(m); }
    // True for a negative determinant of the u, v part: an exchange gives 0 < 1, one reversal -1 <
    // 0, but reversing both gives 1 < 0 and doesn't mirror.
    bool mirrors() const { return m[0][0] * m[1][1] < m[0][1] * m[1][0]; }
};

}  // namespace

AffineMatrix MO_uv_change_matrix(UvChange change, double sumU, double sumV) {
    double m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    if (change == UvChange::Swap) {
        m[0][0] = m[1][1] = 0;
        m[0][1] = m[1][0] = 1;
    }
    // Points are rows, so the shift stands in the last one. With u from 2 to 5 the sum is 7, and 2
    // goes to 7 - 2 = 5.
    if (change == UvChange::ReverseBoth || change == UvChange::ReverseU) m[0][0] = -1, m[3][0] = sumU;
    if (change == UvChange::ReverseBoth || change == UvChange::ReverseV) m[1][1] = -1, m[3][1] = sumV;
    return AffineMatrix(m);
}

void MO_trim_faces_remap_uv(zq_face* faces, const AffineMatrix& map) {
    const Matrix matrix(map);
    geometryAsks.edgesRemapped(faces);
    MO_transform_face_list_curves(matrix.m, faces, false);
    if (matrix.mirrors())
        zq_for_ring(faces, [](const zq_face* face) { zq_for_ring(face->outer, zq_bnd_rev_dir); });
}

void MO_cos_list_remap_uv(MO_Curve_on_Surface* first, const AffineMatrix& map, const void* ownerKey) {
    const Matrix matrix(map);
    for (MO_Curve_on_Surface* curve = first; curve; curve = curve->next) {
        if (ownerKey && curve->ownerKey != ownerKey) continue;
        MO_transform_zq_spline(matrix.m, curve->spline);
        const qxLinear::Point moved = qxLinear::Point(curve->uvPoint[0], curve->uvPoint[1], 0) * map;
        curve->uvPoint[0] = moved[0], curve->uvPoint[1] = moved[1];
        curve->flags |= COS_CHANGED;
        if (!matrix.mirrors()) continue;
        const CosSides before = MO_cos_sides(curve);
        MO_cos_set_sides(curve, {MO_other_side(before.inside), MO_other_wall(before.wall)});
    }
}

void MO_remap_uv(Spline_surface* record, const AffineMatrix& map) {
    MO_cos_list_remap_uv(record->curvesOnSurface, map);
    Trim_info* trims = record->trimInfo.get();
    // A surface without trims can still have curves, so those went first.
    if (!trims) return;
    MO_trim_record_transform_uv(trims, Matrix(map).m);
    MO_trim_faces_remap_uv(trims->face, map);
}

bool MO_map_uv_box(Spline_surface* record, const double from[4], const double to[4]) {
    const double low[] = {from[0], from[1], 0}, high[] = {from[2], from[3], 0};
    const double toLow[] = {to[0], to[1], 0}, toHigh[] = {to[2], to[3], 0};
    double m[4][4];
    // Nothing has been moved yet when this fails.
    if (!MO_box_map_matrix(m, low, high, toLow, toHigh)) return false;
    MO_remap_uv(record, AffineMatrix(m));
    return true;
}
