/*
 * Makes a trimmed planar face out of curves given in order. Copies of the curves are joined end to
 * end into loops, the loops are turned into the plane of x and y, and a flat patch as large as
 * their common box is built under them. There a position and a surface parameter are the same pair
 * of numbers, so the loops serve directly as parameter curves. At the end the patch is moved back
 * to where the curves lay.
 */
#include "geometry/planar_face.h"

#include <algorithm>
#include <memory>

#include "base/linear/matrix.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/transform.h"

namespace {

using Spline = std::unique_ptr<zq_spline>;

qxLinear::Point endOf(const zq_spline& spline, int end) {
    double point[5] = {};
    zq_set_pt_soe_bs(&spline, end, point);
    return qxLinear::Point(point);
}

bool meet(const qxLinear::Point& a, const qxLinear::Point& b) {
    return (a - b).length() <= ZQ_tol_dist;
}

/// Empty when a loop stays open.
std::vector<Spline> joinLoops(const std::vector<const zq_spline*>& curves) {
    std::vector<Spline> loops;
    bool isOpen = false;
    for (const zq_spline* curve : curves) {
        Spline piece(zq_bs_copy(curve));
        if (isOpen) {
            const qxLinear::Point end = endOf(*loops.back(), 1);
            // A piece given backwards is turned round, so that its start comes to lie at the
            // loop's open end.
            if (meet(end, endOf(*piece, 1))) zq_bs_dir_rev(piece.get());
            zq_spline* joined = piece.release();
            // After a successful merge the piece is no longer deleted here; in the other cases it
            // still has to be.
            if (!meet(end, endOf(*joined, 0)) || zq_bs_merge(loops.back().get(), &joined) != 0) {
                zq_delete(&joined);
                return {};
            }
        } else {
            loops.push_back(std::move(piece));
        }
        // A curve that is closed by itself is a loop at once, and the next curve then starts
        // another.
        isOpen = !meet(endOf(*loops.back(), 0), endOf(*loops.back(), 1));
    }
    if (isOpen) loops.clear();
    return loops;
}

/// Turns the loops so that their plane is the one of x and y, and answers the way back.
bool layDown(const std::vector<Spline>& loops, qxLinear::AffineMatrix& back) {
    double direction[3];
    if (loops.empty() || zq_q_bs_planar(loops[0].get(), direction) != 1) return false;
    const qxLinear::Normal normal(direction);
    const qxLinear::Vector x = normal.orthogonalVector();
    // The frame has the normal as its third axis, so `back` leads from the plane to space and its
    // inverse lays the loops down.
    back.setFrame(endOf(*loops[0], 0), x, cross(normal, x), normal);
    double matrix[4][4];
    back.inverse()->get(matrix);
    for (const Spline& loop : loops) {
        zq_transform(loop.get(), matrix);
        for (int i = 0; i < loop->cvCount(); ++i) {
            double& height = loop->cv(i)[2];
            // The planarity test above saw the first loop alone, so the others are caught here
            // when they leave its plane.
            if (std::abs(height) > ZQ_tol_dist) return false;
            height = 0;
        }
        zq_boxdel(loop.get());
    }
    return true;
}

/// The part of the plane that holds the loops. Its parameters are the places in the plane.
zq_surface* newPlane(const std::vector<Spline>& loops) {
    zq_mmbox all = *zq_box(loops[0].get());
    for (const Spline& loop : loops) {
        const zq_mmbox* box = zq_box(loop.get());
        for (int k = 0; k < 2; ++k) {
            all.min[k] = std::min(all.min[k], box->min[k]);
            all.max[k] = std::max(all.max[k], box->max[k]);
        }
    }
    zq_surface* plane = zq_bld_srf(3, 1, 1, 1, 1, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    // With a box from 0 to 4 in x and 1 to 3 in y, the vertex at u = 4, v = 3 is (4, 3, 0).
    plane->u.knots = {all.min[0], all.max[0]};
    plane->v.knots = {all.min[1], all.max[1]};
    for (const int i : {0, 1})
        for (const int j : {0, 1}) {
            const double corner[4] = {plane->u.knots[i], plane->v.knots[j], 0, 1};
            std::copy_n(corner, 4, plane->cv(i, j));
        }
    return plane;
}

}  // namespace

zq_face* MO_new_planar_face(const std::vector<const zq_spline*>& curves) {
    std::vector<Spline> loops = joinLoops(curves);
    qxLinear::AffineMatrix back;
    if (!layDown(loops, back)) return nullptr;
    zq_surface* plane = newPlane(loops);
    std::vector<zq_curve*> boundaries;
    for (Spline& loop : loops) boundaries.push_back(zq_crv_bs(loop.release()));
    zq_face* face = zq_face_crv_uv_arr_t(plane, static_cast<int>(boundaries.size()), boundaries.data(),
                                         ZQ_tol_dist, nullptr);
    // Without a face the boundary curves still belong to this function.
    if (!face)
        for (zq_curve*& boundary : boundaries) zq_delete(&boundary);
    double matrix[4][4];
    back.get(matrix);
    zq_transform(plane, matrix);
    zq_db_srf(&plane);  // the face has a share of its own
    return face;
}
