/*
 * Moves surfaces, their trims and lines on them between the parameters they were given in and
 * those of a SteadySurface. Lines go through straightLine() first and are fitted only if that
 * fails; redraw() does this for all trims of a ring of faces. Where isLeft() holds, the given
 * parameters stay in use, so lines and pieces must agree on that test. The plane functions treat
 * flat surfaces that end in a point: MS_piece_on_plane() lays them on a plane, and
 * MS_line_on_plane() takes lines over to its offset.
 */
#include "shapes/offsets/steady_pieces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/meeting/given_parameters.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "shapes/faces.h"
#include "shapes/regions/planar_face.h"
#include "shapes/sweeps/skin.h"

using nurbs::SteadySurface;

namespace {

// Periodic in at least one direction.
bool isRing(const zq_surface& surface) {
    return surface.u.form == ZQ_FORM_PERIODIC || surface.v.form == ZQ_FORM_PERIODIC;
}

/// Trims of rings may run on over their seam.
bool isLeft(const SteadySurface& steady, bool isTrimmed) {
    return steady.isGiven() || (isTrimmed && isRing(steady.given()));
}

/// A line of constant u or v is one in the other parameters, too: `moved` leads to these.
template <class Moved>
ZqOwned<zq_spline> straightLine(const zq_spline& line, Moved moved) {
    // Looks at control points alone: if they keep one parameter and never turn back in the other,
    // so does the curve. Only the ends are converted, so parameters along the line need not match
    // the old ones. Null for rational or other lines.
    const double *first = line.cv(0), *last = line.cv(line.cvCount() - 1);
    for (const int constant : {0, 1}) {
        const int along = 1 - constant;
        bool isStraight = !line.rational;
        for (int i = 0; i < line.cvCount() && isStraight; ++i) {
            const double* const cv = line.cv(i);
            const double before = i > 0 ? line.cv(i - 1)[along] : first[along];
            isStraight = std::abs(cv[constant] - first[constant]) <= ZQ_tol_knot &&
                         (cv[along] - before) * (last[along] - first[along]) >= 0;
        }
        if (!isStraight) continue;
        double ends[2][2];
        for (const int v : {0, 1}) ends[0][v] = moved(v, first[v]), ends[1][v] = moved(v, last[v]);
        // Copied, so that the constant parameter is exactly the same at both ends.
        ends[1][constant] = ends[0][constant];
        return ZqOwned<zq_spline>(zq_bs_line_2pt(ends[0], ends[1], 2));
    }
    return nullptr;
}

// Replaces the trims in place, edge by edge. After false, some are already in the new parameters
// while others are incomplete, so callers have to discard the faces.
bool redraw(const SteadySurface& steady, zq_face& ring, double tolerance) {
    bool isDrawn = true;
    zq_for_ring(&ring, [&](zq_face* face) {
        zq_for_ring(face->outer, [&](zq_boundary* boundary) {
            zq_for_ring(boundary->first, [&](zq_tedge* edge) {
                if (!edge->pedge) return;
                ZqOwned<zq_curve> drawn(zq_bld_crv(2, edge->pedge->form));
                zq_for_ring(edge->pedge->first, [&](const zq_spline* piece) {
                    ZqOwned<zq_spline> its = MS_line_on_steady(steady, *piece, tolerance);
                    isDrawn &= its && zq_crv_app_bs(drawn.get(), its.release()) == 0;
                });
                // The old curve can go only now, since its pieces were read just above.
                zq_delete(&edge->pedge);
                edge->pedge = drawn.release();
            });
        });
    });
    return isDrawn;
}

}  // namespace

// Straight lines are converted exactly from their ends; the tolerance matters only for the others.
ZqOwned<zq_spline> MS_line_on_steady(const SteadySurface& steady, const zq_spline& line, double tolerance) {
    const auto moved = [&](bool v, double t) { return steady.steadyAt(v, t); };
    if (ZqOwned<zq_spline> straight = straightLine(line, moved)) return straight;
    return toSteadyParameters(steady, line, tolerance);
}

// The way back from MS_line_on_steady(), with the same preference for straight lines.
ZqOwned<zq_spline> MS_line_on_given(const SteadySurface& steady, const zq_spline& line, double tolerance) {
    const auto moved = [&](bool v, double t) { return steady.givenAt(v, t).t; };
    if (ZqOwned<zq_spline> straight = straightLine(line, moved)) return straight;
    return toGivenParameters(steady, line, tolerance);
}

/// One of its sides does.
static bool endsInPoint(const zq_surface& surface) {
    return std::ranges::any_of(std::array{0, 1, 2, 3},
                               [&](int side) { return zq_q_srf_sing(&surface, side) == 1; });
}

ZqOwnedFaces MS_steady_faces(const SteadySurface& steady, const zq_face* faces, double tolerance) {
    // Null means that the caller's own faces remain valid as they are, or, below, that a trim
    // could not be redrawn.
    if (isLeft(steady, faces->outer)) return nullptr;
    ZqOwnedFaces made(TR_face_list_copy(const_cast<zq_face*>(faces)));
    if (!redraw(steady, *made, tolerance)) return nullptr;
    const ZqOwned<zq_surface> surface(zq_srf_copy(&steady.surface()));
    TR_setFaceSurface(made.get(), surface.get());
    return made;
}

// Null for surfaces that are not periodic, which need no such change here.
ZqOwned<zq_surface> MS_steady_ring(const zq_surface& surface) {
    return isRing(surface) ? SteadySurface(surface, ZQ_tol_dist).take() : nullptr;
}

std::vector<SurfacePiece> MS_steady_pieces(const zq_surface& surface, zq_face* faces,
                                           const std::vector<double> (&cuts)[2], double tolerance) {
    // Cuts in the given parameters, as that is what `cuts` and the trims refer to. The pieces are
    // converted afterwards.
    std::vector<SurfacePiece> pieces = MS_cut_along_lines(surface, faces, cuts);
    const SteadySurface steady(surface, ZQ_tol_dist);
    if (isLeft(steady, faces)) return pieces;
    for (SurfacePiece& piece : pieces) {
        ZqOwned<zq_surface> its(zq_srf_copy(&steady.surface()));
        for (const bool v : {false, true}) {
            // Each piece is the steady surface cut down to the piece's own range, with both limits
            // converted. The range is read before piece.surface is replaced.
            const zq_surface::Direction& d = nurbs::directionOf(*piece.surface, v);
            nurbs::partIn(*its, v, steady.steadyAt(v, d.start()), steady.steadyAt(v, d.end()));
        }
        if (piece.faces && !redraw(steady, *piece.faces, tolerance))
            return MS_cut_along_lines(surface, faces, cuts);
        piece.surface = std::move(its);
    }
    return pieces;
}

SurfacePiece MS_piece_on_plane(const SurfacePiece& piece, double tolerance) {
    const zq_surface& surface = *piece.surface;
    qxLinear::Point point;
    qxLinear::Vector normal;
    // Only flat surfaces with a side shrunk to a point are taken; for others the returned piece is
    // empty.
    if (!endsInPoint(surface) || zq_q_srf_plnr(&surface, tolerance, point.data(), normal.data()) != 1)
        return {};
    std::vector<ZqOwned<zq_curve>> outlines;
    const auto add = [&](const zq_spline& line) {
        ZqOwned<zq_curve> its(zq_crv_fit_bs_uv(&line, &surface, tolerance));
        // A side that has shrunk to a point gives a curve without length, which cannot be part of
        // an outline.
        if (its && !MO_is_point(*its->first)) outlines.push_back(std::move(its));
    };
    // An untrimmed piece gets a temporary face, with the surface's own border as its boundary if
    // it has none, so that both cases run through the same loop.
    const ZqOwnedFaces whole(piece.faces ? nullptr : zq_face_srf(&surface));
    if (whole && !whole->outer && (whole->outer = zq_bld_srf_bnd(&surface, 0)))
        whole->outer->face = whole.get();
    zq_for_ring_edges(piece.faces ? piece.faces.get() : whole.get(), [&](const zq_tedge* edge) {
        if (edge->pedge) zq_for_ring(edge->pedge->first, [&](const zq_spline* line) { add(*line); });
    });
    std::vector<const zq_spline*> curves;
    // Borrowed pointers: `outlines` has to stay alive until the faces are made.
    for (const auto& outline : outlines) curves.push_back(outline->first);
    // Each curve may be off by the tolerance, so the ends of neighbours may be twice that apart.
    ZqOwnedFaces faces = MO_new_planar_faces(curves, 2 * tolerance, {}, &normal);
    if (!faces) return {};
    // The plane is copied before the faces let go of theirs, as the piece holds surface and trims
    // separately.
    ZqOwned<zq_surface> plane(zq_srf_copy(faces->surface));
    TR_setFaceSurface(faces.get(), nullptr);
    return {std::move(plane), std::move(faces)};
}

bool MS_is_on_plane(const zq_surface& surface, const zq_surface& made) {
    // Recognises a plane as the counterpart of a surface that ends in a point: one bilinear span
    // whose opposite sides are equal vectors. Corners (0,0), (2,0), (2,1), (0,1) pass; with (3,1)
    // as the third they differ by (1,0). MS_line_on_plane() relies on this, since its single frame
    // holds for the whole plane only then.
    if (made.u.degree != 1 || made.v.degree != 1 || made.u.spans != 1 || made.v.spans != 1) return false;
    const auto at = [&](bool u, bool v) {
        return nurbs::pointAt(made, u ? made.u.end() : made.u.start(), v ? made.v.end() : made.v.start());
    };
    return endsInPoint(surface) && !endsInPoint(made) &&
           ((at(true, true) - at(true, false)) - (at(false, true) - at(false, false))).length() <=
               ZQ_tol_dist;
}

ZqOwned<zq_spline> MS_line_on_plane(const zq_surface& surface, const zq_spline& line, const zq_surface& made,
                                    double distance, double tolerance) {
    const ZqOwned<zq_curve> inSpace(zq_crv_fit_bs_uv(&line, &surface, tolerance));
    const double u = made.u.start(), v = made.v.start();
    qxLinear::Point corner;
    qxLinear::Vector alongU, alongV;
    if (!inSpace || zq_eval2_1(u, v, &made, corner.data(), alongU.data(), alongV.data()) != 0) return nullptr;
    const qxLinear::Vector normal = nurbs::normalAt(made, u, v);
    qxLinear::AffineMatrix plane;
    // The origin is moved back by the start parameters, so that coordinates in this frame are u
    // and v themselves: a corner at u = 2 comes out as 2, not 0. The third one is the height above
    // the plane.
    plane.setFrame(corner - u * alongU - v * alongV, alongU, alongV, normal);
    const auto toPlane = plane.inverse();
    if (!toPlane) return nullptr;
    double matrix[4][4];
    toPlane->get(matrix);
    ZqOwned<zq_spline> laid(zq_bs_copy(inSpace->first));
    zq_transform(laid.get(), matrix);
    for (int i = 0; i < laid->cvCount(); ++i) {
        // Control points carry their weight, which is divided out. The line must lie at the offset
        // distance from the plane, on either side of it; otherwise `made` is not its offset and
        // the result is null.
        const double height = laid->cv(i)[2] / laid->weightOf(laid->cv(i));
        if (std::abs(std::abs(height) - std::abs(distance)) > 2 * tolerance) return nullptr;
    }
    // Dropping the height leaves a curve in u and v.
    return zq_bs_dim_down(laid.get()) == 0 ? std::move(laid) : nullptr;
}

std::vector<ZqOwned<zq_spline>> MS_lines_on_steady_pieces(const zq_surface* surface, bool isTrimmed,
                                                          std::span<const zq_spline* const> lines,
                                                          double tolerance) {
    std::optional<const SteadySurface> steady;
    // Built once for all lines, and not at all without a surface or lines.
    if (surface && !lines.empty()) steady.emplace(*surface, ZQ_tol_dist);
    std::vector<ZqOwned<zq_spline>> drawn;
    for (const zq_spline* line : lines)
        drawn.push_back(steady && !isLeft(*steady, isTrimmed) ? MS_line_on_steady(*steady, *line, tolerance)
                                                              : ZqOwned<zq_spline>(zq_copy(line)));
    return drawn;
}
