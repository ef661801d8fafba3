#include "shapes/regions/planar_face.h"

#include <algorithm>
#include <memory>
#include <numbers>
#include <ranges>

#include "base/linear/matrix.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/transform.h"
#include "shapes/curves/samples.h"
#include "shapes/regions/flat_regions.h"
#include "shapes/splines.h"

namespace {

using Spline = std::unique_ptr<zq_spline>;

qxLinear::Point endOf(const zq_spline& spline, int end) {
    double point[5] = {};
    zq_set_pt_soe_bs(&spline, end, point);
    return qxLinear::Point(point);
}

void moveEnd(zq_spline& spline, int end, const qxLinear::Point& to) {
    double* const cv = spline.cv(end ? spline.cvCount() - 1 : 0);
    for (int c = 0; c < 3; ++c) cv[c] = to[c] * spline.weightOf(cv);
    zq_boxdel(&spline);
}

}  // namespace

std::vector<Spline> MO_closed_loops(const std::vector<const zq_spline*>& curves, double gap) {
    const auto meet = [=](const qxLinear::Point& a, const qxLinear::Point& b) {
        return distance(a, b) <= gap;
    };
    std::vector<Spline> loops;
    bool isOpen = false;
    for (const zq_spline* curve : curves) {
        Spline piece(zq_bs_copy(curve));
        if (isOpen) {
            const qxLinear::Point end = endOf(*loops.back(), 1);
            if (distance(end, endOf(*piece, 1)) < distance(end, endOf(*piece, 0))) zq_bs_dir_rev(piece.get());
            zq_spline* joined = piece.release();
            const bool areJoined = meet(end, endOf(*joined, 0));
            if (areJoined && distance(end, endOf(*joined, 0)) > ZQ_tol_dist) moveEnd(*joined, 0, end);
            if (!areJoined || zq_bs_merge(loops.back().get(), &joined) != 0) {
                zq_delete(&joined);
                return {};
            }
        } else {
            loops.push_back(std::move(piece));
        }
        const qxLinear::Point start = endOf(*loops.back(), 0), last = endOf(*loops.back(), 1);
        isOpen = !meet(start, last);
        if (!isOpen && distance(start, last) > ZQ_tol_dist) moveEnd(*loops.back(), 1, start);
    }
    if (isOpen) loops.clear();
    return loops;
}

namespace {

/// Turns the loops so that their plane is the one of x and y. False where one lies further off.
bool layDown(const std::vector<Spline>& loops, const qxLinear::AffineMatrix& back, double farthest) {
    double matrix[4][4];
    back.inverse()->get(matrix);
    for (const Spline& loop : loops) {
        zq_transform(loop.get(), matrix);
        for (int i = 0; i < loop->cvCount(); ++i) {
            double& height = loop->cv(i)[2];
            if (std::abs(height) > farthest) return false;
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
    plane->u.knots = {all.min[0], all.max[0]};
    plane->v.knots = {all.min[1], all.max[1]};
    for (const int i : {0, 1})
        for (const int j : {0, 1}) {
            const double corner[4] = {plane->u.knots[i], plane->v.knots[j], 0, 1};
            std::copy_n(corner, 4, plane->cv(i, j));
        }
    return plane;
}

/// Edges end at corners, so that each has its own neighbour.
void divideAtCorners(zq_face* faces) {
    std::vector<zq_tedge*> edges;
    zq_for_ring_edges(faces, [&](zq_tedge* edge) { edges.push_back(edge); });
    for (zq_tedge* edge : edges)
        for (const double t : std::views::reverse(nurbs::kinks(edge->pedge->first, ZQ_tol_parall)))
            zq_te_divide(edge, t);
}

/// Of loops that were laid down.
ZqOwnedFaces facesBetween(std::vector<Spline>& splines, const qxLinear::AffineMatrix& back, double gap) {
    zq_surface* plane = newPlane(splines);
    std::vector<ZqOwned<zq_curve>> owned;
    std::vector<const zq_curve*> loops;
    for (Spline& spline : splines) loops.push_back(owned.emplace_back(zq_crv_bs(spline.release())).get());
    ZqOwnedFaces faces = MO_flat_regions(*plane, loops, gap);
    divideAtCorners(faces.get());
    double matrix[4][4];
    back.get(matrix);
    zq_transform(plane, matrix);
    zq_db_srf(&plane);  // the faces have shares of their own
    return faces;
}

/// Where pictures on the plane have their x and y. Nearly level and upright planes have those of the exact ones, or a picture would turn
/// over when a corner is lifted.
std::pair<qxLinear::Vector, qxLinear::Vector> pictureAxes(const qxLinear::Vector& normal) {
    constexpr double kStraight = 0.05, kLevel = 0.65;
    static const qxLinear::Vector kX(1, 0, 0), kY(0, 1, 0), kZ(0, 0, 1);
    const auto alongPlane = [&](const qxLinear::Vector& way) {
        qxLinear::Vector along = way - normal * dot(way, normal);
        along.normalize();
        return along;
    };
    const auto isAlong = [&](const qxLinear::Vector& axis) {
        return cross(normal, axis).length() < kStraight;
    };
    const bool isLevel = std::abs(normal[2]) > kLevel;
    const qxLinear::Vector up = alongPlane(isLevel ? kY : kZ);
    const qxLinear::Vector right = cross(up, normal);
    const bool isExact = isAlong(kX) || isAlong(kY) || isAlong(kZ);
    const bool isTurned = isExact && dot(right, isAlong(kX) ? kY : kX) < 0;
    return {isTurned ? -right : right, up};
}

bool areParallel(const std::vector<Spline>& loops, const qxLinear::Vector& normal) {
    constexpr double kParallel = 0.02;  // the sine of the angle between them
    return std::ranges::all_of(loops, [&](const Spline& loop) {
        double own[3];
        return MO_outline_normal(*loop, own) && cross(normal, qxLinear::Vector(own)).length() < kParallel;
    });
}

/// A small hole may lean within the gap, and far from it its plane would miss the outline.
const zq_spline& largestOf(const std::vector<Spline>& loops, double gap) {
    const auto lengthOf = [=](const Spline& loop) { return MC_bs_length(loop.get(), gap); };
    return **std::ranges::max_element(loops, {}, lengthOf);
}

/// On the plane through the start of one of the loops. Null where one lies further off.
ZqOwnedFaces facesAt(const zq_spline& loop, const qxLinear::Vector& up, std::vector<Spline>& loops,
                     double farthest, double gap, const qxLinear::AffineMatrix& space) {
    const qxLinear::Normal normal(up);
    const qxLinear::Vector x = normal.orthogonalVector();
    const qxLinear::Point first = endOf(*loops[0], 0);
    qxLinear::AffineMatrix back;
    back.setFrame(first + normal * dot(endOf(loop, 0) - first, normal), x, cross(normal, x), normal);
    return layDown(loops, back, farthest) ? facesBetween(loops, back * space, gap) : nullptr;
}

}  // namespace

ZqOwnedFaces MO_new_planar_faces(const std::vector<const zq_spline*>& curves, double gap,
                                 const qxLinear::AffineMatrix& space, qxLinear::Vector* facing) {
    std::vector<Spline> loops = MO_closed_loops(curves, gap);
    double intoSpace[4][4];
    space.inverse()->get(intoSpace);
    for (const Spline& loop : loops) zq_transform(loop.get(), intoSpace);
    if (loops.empty()) return nullptr;
    const zq_spline& largest = largestOf(loops, gap);
    qxLinear::Vector up;
    if (MO_bs_plane_normal(&largest, up.data(), gap) != 1) return nullptr;
    if (facing) *facing = up = dot(up, *facing) < 0 ? -up : up;
    // The plane passes a point of that loop, not its middle.
    return facesAt(largest, up, loops, 2 * gap, gap, space);
}

ZqOwnedFaces MO_new_flattened_faces(const std::vector<const zq_spline*>& curves, double gap,
                                    bool isMirrored) {
    std::vector<Spline> loops = MO_closed_loops(curves, gap);
    if (loops.empty()) return nullptr;
    qxLinear::Vector facing, up;
    MO_outline_normal(*loops[0], facing.data());  // one that crosses itself may have none, and shows any side
    if (isMirrored) facing = -facing;
    if (ZqOwnedFaces faces = MO_new_planar_faces(curves, gap, {}, &facing)) return faces;
    const zq_spline& largest = largestOf(loops, gap);
    if (!MO_outline_normal(largest, up.data())) return nullptr;
    constexpr double kFlat = 0.01;
    const double size = MC_bs_length(&largest, gap) / std::numbers::pi;  // of a circle as long around
    return facesAt(largest, dot(up, facing) < 0 ? -up : up, loops, kFlat * size, gap, {});
}

ZqOwnedFaces MO_new_shown_faces(const std::vector<const zq_spline*>& curves, double gap) {
    std::vector<Spline> loops = MO_closed_loops(curves, gap);
    double direction[3];
    if (loops.empty() || !MO_outline_normal(*loops[0], direction)) return nullptr;
    const qxLinear::Vector normal(direction);
    if (!areParallel(loops, normal)) return nullptr;
    const auto [x, y] = pictureAxes(normal);
    const qxLinear::Vector up = cross(x, y);
    qxLinear::AffineMatrix back;
    back.setFrame(endOf(*loops[0], 0), x, y, qxLinear::Normal(up.data()));
    if (!layDown(loops, back, HUGE_VAL)) return nullptr;
    ZqOwnedFaces faces = facesBetween(loops, back, gap);
    zq_for_ring(faces.get(), [&](zq_face* face) { face->flipNormal = dot(up, normal) < 0; });
    return faces;
}

bool MO_outline_normal(const zq_spline& outline, double* normal) {
    if (outline.dim != 3) return false;
    const auto at = [&](int i) {
        const double *cv = outline.cv(i), weight = outline.weightOf(cv);
        return qxLinear::Point(cv[0] / weight, cv[1] / weight, cv[2] / weight);
    };
    const qxLinear::Point first = at(0);
    qxLinear::Vector area;
    double around = 0;
    for (int i = 1; i < outline.cvCount(); ++i) {
        const qxLinear::Vector from = at(i - 1) - first, to = at(i) - first;
        area += cross(from, to);
        around += (to - from).length();
    }
    constexpr double kNoArea = 1e-9;  // of a square as long around
    if (!(area.length() > kNoArea * around * around) || !area.normalize()) return false;
    std::copy_n(area.data(), 3, normal);
    return true;
}
