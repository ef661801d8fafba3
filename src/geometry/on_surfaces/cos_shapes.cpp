/*
 * Brings curves that live in a surface's parameters into space, as polylines, fitted curves,
 * frames, ends and lengths, and creates new ones on a node. Most of it works in two steps: the
 * parameter curve is first clipped, to the domain or to the node's faces, and what is left is then
 * evaluated or fitted on the surface. Where lengths or tolerances are the world's, this is done on
 * a transformed copy of the surface. The last functions find parameters on curves, at knots, span
 * middles or key points, and copy splines along with their attributes.
 */
#include "geometry/on_surfaces/cos_shapes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "application/tolerances.h"
#include "geometry/transforms.h"
#include "geometry/trims/trim_curves.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "scene/asks.h"
#include "scene/described/curve_attributes.h"
#include "scene/places/instance.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/chains/pieces.h"
#include "shapes/curves/picked_places.h"
#include "shapes/curves/segments.h"
#include "shapes/regions/curves_on_surface.h"
#include "shapes/regions/loops.h"
#include "shapes/splines.h"

using qxLinear::Vector;

namespace {

const zq_surface* surfaceOf(const MO_Curve_on_Surface* curve) {
    return curve ? DAG_get_zq_surface(curve->surfaceNode) : nullptr;
}

/// The pieces in space, at least cubic and rational.
ZqOwned<zq_curve> drawn(const zq_spline* uvCurve, const zq_surface* surface, double tolerance) {
    // Works on a copy, so the caller's curve isn't touched. The result is null where the fit
    // fails.
    const ZqOwned<zq_spline> flat(MC_copy_to_xy(uvCurve));
    ZqOwned<zq_curve> inSpace(zq_crv_fit_bs_uv(flat.get(), surface, tolerance));
    if (inSpace)
        zq_for_ring(inSpace->first, [](zq_spline* piece) {
            // Lower degrees are raised to 3, higher ones stay.
            if (piece->degree < 3) zq_set_deg_bs(piece, 3);
            zq_bs_make_rat(piece);
        });
    return inSpace;
}

/// Of what the surface shows of it.
std::vector<CurveStretch> spansOf(const MO_Curve_on_Surface* curve) {
    // They come from the clipped pieces, so a place where the domain cuts the curve off is the end
    // of a span too. Trims play no part in this. The list is empty for a null curve or when
    // nothing is left.
    std::vector<CurveStretch> spans;
    const auto shown = curve ? MO_clip_uv_curve_to_domain(curve->spline, surfaceOf(curve), true) : nullptr;
    if (shown)
        zq_for_ring(shown->first, [&](const zq_spline* piece) {
            const auto some = MC_spans(piece);
            spans.insert(spans.end(), some.begin(), some.end());
        });
    return spans;
}

}  // namespace

std::vector<zq_cpl> MO_cos_3d_polyline(const MO_Curve_on_Surface* curve, const UvSampling& sampling) {
    std::vector<zq_cpl> runs;
    for (const UvRun& run : MO_cos_to_uv_polyline(curve, sampling)) {
        // Four numbers for each point: its place, then the curve's parameter.
        zq_cpl points{4, {}};
        for (const UvSample& sample : run) {
            double* point = zq_cpl_app_pt(&points, nullptr);
            zq_eval_srf_0(sample.u, sample.v, surfaceOf(curve), point);
            // Has to follow the evaluation, so that the fourth number is the parameter whatever
            // the evaluation leaves there.
            point[3] = sample.t;
        }
        runs.push_back(std::move(points));
    }
    return runs;
}

ZqOwned<zq_curve> MO_cos_build_3d_curve(const MO_Curve_on_Surface* curve, double tolerance,
                                        const qxLinear::AffineMatrix& matrix) {
    const zq_surface* own = surfaceOf(curve);
    if (!own) return nullptr;
    const auto parts = MO_clip_uv_curve_to_domain(curve->spline, own, true);
    if (!parts) return nullptr;
    // The surface is transformed before the fit, not the curve after it. That way the tolerance
    // holds in the space where the matrix leads: had a curve fitted to 0.01 been scaled by 10
    // afterwards, it could be off by 0.1.
    const ZqOwned<zq_surface> surface(zq_copy(own));
    double m[4][4];
    matrix.get(m);
    MO_transform_zq_surface(m, surface.get());
    ZqOwned<zq_curve> whole(zq_bld_crv(3));
    zq_for_ring(parts->first, [&](const zq_spline* part) {
        // A part that can't be fitted is left out and the others go on. The answer is null when
        // none is left.
        if (const auto inSpace = drawn(part, surface.get(), tolerance))
            zq_crv_app_bs(whole.get(), zq_bs_crv(inSpace.get()));
    });
    if (!whole->first) return nullptr;
    return whole;
}

ZqOwned<zq_spline> MO_cos_piece_3d_at_param(const MO_Curve_on_Surface* curve, double t, bool inWorld,
                                            const Dag_path* path) {
    const zq_surface* own = surfaceOf(curve);
    if (!own) return nullptr;
    const auto parts = MO_clip_uv_curve_to_domain(curve->spline, own, true);
    // Clipping can leave several parts. The one at `t` is taken, and without one there is no
    // answer.
    const auto part = MC_spline_at_param(parts.get(), t);
    if (!part) return nullptr;
    // Made just for the world, where the tolerance then counts in world lengths. The path tells
    // which appearance of the node is meant.
    const auto inTheWorld = inWorld ? MO_copy_world_surface(curve->surfaceNode, path) : nullptr;
    const auto inSpace = drawn(part.get(), inWorld ? inTheWorld.get() : own, get_crv_fit_tolerance());
    // The fit may come in several pieces, while the caller is promised a single spline.
    return ZqOwned<zq_spline>(MC_merge_to_single_bspline(inSpace.get()));
}

std::optional<MO_CurveFrame> MO_cos_frame_at(const MO_Curve_on_Surface* curve, double t,
                                             const zq_surface* surface) {
    // The caller may bring another surface with the same parameters, such as a copy in the world;
    // the frame is then in that one's space.
    if (!surface) surface = surfaceOf(curve);
    double uv[3], duv[3], P[3], Su[3], Sv[3], N[3];
    if (!surface || !MC_eval_snapped_deriv(t, curve->spline, uv, duv) ||
        zq_eval2_1normal(uv[0], uv[1], surface, ZQ_AFTER, P, Su, Sv, N) != 0)
        return std::nullopt;
    double T[3];
    // The chain rule: a curve that moves by (2, 0) in the parameters moves by twice `Su` in space,
    // whatever `Sv` is.
    zq_V_aApbB(duv[0], Su, duv[1], Sv, T, 3);
    // There is no direction where the curve stands still, or where the surface shrinks to a point
    // along it, as at a pole.
    if (zq_V_unit_eps(T, 3, 0) != 0) return std::nullopt;
    const Vector normal(N), tangent(T);
    // The last axis lies across the curve in the tangent plane. With the tangent along x and the
    // normal along z it points along -y.
    return MO_CurveFrame{qxLinear::Point(P), normal, tangent, cross(tangent, normal)};
}

// The middle of the curve's box in the parameters, carried to the surface. It needn't lie on the
// curve: for a closed loop it is somewhere inside. The curve must have a spline and a surface, as
// neither is tested.
qxLinear::Point MO_middle_in_world(const MO_Curve_on_Surface* curve) {
    const zq_mmbox& box = *zq_box(curve->spline);
    double at[4] = {};
    zq_eval_srf_0(std::midpoint(box.min[0], box.max[0]), std::midpoint(box.min[1], box.max[1]),
                  DAG_get_zq_surface(curve->surfaceNode), at);
    return qxLinear::Point(at) * DagNodeInstance(curve->surfaceNode).worldMatrix();
}
double MO_cos_length(const MO_Curve_on_Surface* curve, const Dag_path* path) {
    if (!surfaceOf(curve) || !nurbs::isSound(curve->spline)) return 0;
    // Measured on the surface in the world, so that the scale of the node and its groups counts.
    const auto surface = MO_copy_world_surface(curve->surfaceNode, path);
    return MO_uv_curve_length(curve->spline, surface.get(), curve->spline->start(), curve->spline->end());
}

// The ends are in the space of `ground`, first the start, then the end. The curve is taken as it
// is, without clipping.
std::array<qxLinear::Point, 2> MO_ends_in_space(const zq_surface& ground, const zq_spline& uvCurve) {
    std::array<qxLinear::Point, 2> ends;
    for (const int i : {0, 1}) {
        double uv[4] = {}, place[4] = {};
        zq_eval_bs_0(i ? uvCurve.end() : uvCurve.start(), &uvCurve, uv);
        zq_eval_srf_0(uv[0], uv[1], &ground, place);
        ends[i] = qxLinear::Point(place);
    }
    return ends;
}
bool MO_do_ends_meet(const zq_surface& ground, const zq_spline& a, const zq_spline& b, double near) {
    const zq_mmbox& box = *zq_box(&ground);
    // `near` is a share of the surface's size: with 0.01 and a box whose diagonal is 5, ends may
    // be 0.05 apart. Distances are taken in space, so ends on both sides of a closed surface's
    // seam meet, though their parameters are far apart.
    const double room = near * distance(qxLinear::Point(box.min), qxLinear::Point(box.max));
    const auto others = MO_ends_in_space(ground, b);
    // Either end of one curve may meet either end of the other, so the directions of the curves
    // don't matter.
    return std::ranges::any_of(MO_ends_in_space(ground, a), [&](const qxLinear::Point& end) {
        return distance(end, others[0]) <= room || distance(end, others[1]) <= room;
    });
}

int MO_cos_on_domain_side(const MO_Curve_on_Surface* curve, double tolerance) {
    return curve ? MO_uv_bs_on_domain_side(curve->spline, surfaceOf(curve), tolerance) : 0;
}

std::vector<MO_Curve_on_Surface*> MO_cos_iso_curve_create(Dag_node* node, double value, bool constantV) {
    const zq_surface* surface = DAG_get_zq_surface(node);
    if (!surface) return {};
    // A knot for each of the surface's: the curve is drawn as finely as the surface is.
    const zq_surface::Direction& along = constantV ? surface->u : surface->v;
    // The knots within the domain, each one once. Degree 3 with 0, 0, 0, 1, 2, 2, 2 gives 0, 1, 2,
    // and so a line of two spans through three points. Its parameter equals the surface's own
    // along it.
    std::vector<double> knots(along.knots.begin() + along.degree - 1, along.knots.end() - along.degree + 1);
    knots.erase(std::unique(knots.begin(), knots.end()), knots.end());
    std::vector<double> points;
    for (const double knot : knots)
        points.insert(points.end(), {constantV ? knot : value, constantV ? value : knot});
    const ZqOwned<zq_spline> line(
        zq_bs_data(2, 1, static_cast<int>(knots.size()) - 1, 0, knots.data(), points.data()));
    // The line is clipped to what the node shows, so a hole in its way makes two curves of it, and
    // a line outside gives none.
    const auto made = MO_cos_create_from_uv_curve(node, line.get());
    sceneAsks.drawCurvesOnSurface(node);
    DAG_update_trim_info(node);
    return made;
}

std::vector<UvRun> MO_cos_to_uv_polyline(const MO_Curve_on_Surface* curve, const UvSampling& sampling) {
    if (!curve) return {};
    return MO_uv_polyline(curve->spline, DAG_get_zq_surface(curve->surfaceNode), sampling);
}

UvRun MO_cos_uv_polyline_run_at(const MO_Curve_on_Surface* curve, double t) {
    if (!curve) return {};
    UvRun nearest;
    double least = HUGE_VAL;
    // The runs are sampled anew on each call, with three times the curve's own precision in each
    // span.
    for (UvRun& run : MO_cos_to_uv_polyline(curve, {.inSpan = 3 * static_cast<int>(curve->precision[0])})) {
        // Zero when `t` lies within the run, else how far it is outside. With runs from 0 to 2 and
        // from 5 to 6, a `t` of 3 is 1 from the first and 2 from the second, so the first is
        // taken. On a tie the earlier one stays.
        const double distance = std::max({0.0, run.front().t - t, t - run.back().t});
        if (distance < least) least = distance, nearest = std::move(run);
    }
    return nearest;
}

std::vector<CurveStretch> MO_meeting_within_faces(const Dag_node* a, const zq_spline& onA, const Dag_node* b,
                                                  const zq_spline& onB) {
    return MO_meeting_within_faces(DAG_get_first_trim_region(a), onA, DAG_get_first_trim_region(b), onB);
}

// Faces take precedence; the plain domain is the limit where the node has no trims.
ZqOwned<zq_curve> MO_clip_uv_curve_for_node(const Dag_node* surface, const zq_spline* uvCurve) {
    if (const zq_face* faces = DAG_get_first_trim_region(surface))
        return MO_clip_uv_curve_to_faces(uvCurve, faces);
    return MO_clip_uv_curve_to_domain(uvCurve, DAG_get_zq_surface(surface));
}

std::vector<MO_Curve_on_Surface*> MO_cos_create_from_uv_curve(Dag_node* surface, const zq_spline* uvCurve,
                                                              bool lowPrecision, void* ownerKey,
                                                              bool ignoreTrims) {
    const ZqOwned<zq_curve> parts = ignoreTrims
                                        ? MO_clip_uv_curve_to_domain(uvCurve, DAG_get_zq_surface(surface))
                                        : MO_clip_uv_curve_for_node(surface, uvCurve);
    std::vector<MO_Curve_on_Surface*> made;
    if (!parts) return made;
    // Comes after the clipping, so a curve of which nothing is left doesn't touch the node, and
    // before the first new curve is added.
    MO_cos_rebuild_from_trims(surface);
    zq_for_ring(parts->first, [&](zq_spline* part) {
        // A part for which no curve can be made is passed over, so there may be fewer curves than
        // parts.
        if (MO_Curve_on_Surface* curve = MO_cos_create(surface, part, true, lowPrecision, ownerKey))
            made.push_back(curve);
    });
    return made;
}

std::vector<MO_Curve_on_Surface*> MO_cos_create_from_uv_pieces(Dag_node* surface, const zq_curve* uvCurve,
                                                               bool lowPrecision, void* ownerKey,
                                                               bool ignoreTrims) {
    std::vector<MO_Curve_on_Surface*> made;
    if (!uvCurve) return made;
    // Each piece is clipped by itself and can give several curves or none. They are returned in
    // the order of the pieces.
    zq_for_ring(uvCurve->first, [&](const zq_spline* piece) {
        const auto some = MO_cos_create_from_uv_curve(surface, piece, lowPrecision, ownerKey, ignoreTrims);
        made.insert(made.end(), some.begin(), some.end());
    });
    return made;
}

double MC_cos_nearest_knot(const MO_Curve_on_Surface* curve, double t) {
    return MC_nearest_knot(spansOf(curve), t);
}

double MC_cos_span_middle(const MO_Curve_on_Surface* curve, double t) {
    return MC_span_middle(spansOf(curve), t);
}

double MC_snap_param_to_knot_or_attribute(zq_spline* spline, double t) {
    // The nearest knot is the answer to begin with, and stays if the spline isn't in space or
    // can't be evaluated.
    double result = MC_nearest_knot(MC_spans(spline), t), place[5], knot[5];
    if (!MC_eval_snapped(t, spline, place) || !MC_eval_snapped(result, spline, knot) || spline->dim != 3)
        return result;
    // From here on nearness is measured in space, from the place at `t`. If the knot is 0.5 away
    // and a key point 0.2, the key point wins, and another one at 0.3 no longer counts.
    double nearest = zq_v_dist(place, knot, 3);
    for (const Attributes* record = MO_spline_first_attribute(spline); record; record = record->next) {
        if (record->kind == ATTRIBUTE_AXIS) continue;  // it lies beside the curve
        for (const Keypoint* key = record->keyPoints; key; key = key->next) {
            const double distance = zq_v_dist(place, key->position, 3);
            // The closest point search writes `result`, so it runs for nearer key points alone.
            // `nearest` shrinks just when the search succeeds.
            if (distance < nearest && zq_cls_pt_bs(spline, key->position, &result)) nearest = distance;
        }
    }
    return result;
}

std::optional<double> MO_attribute_point_param(const Keypoint* keyPoint, const Dag_node* node) {
    const Attributes* record = MO_find_attribute_of_key_point(node, keyPoint);
    zq_spline* spline = DAG_get_zq_spline(node);
    if (!record || !MO_attribute_is_valid(record) || !spline) return std::nullopt;
    // The ends are answered by their role, not by a search: on a closed curve both lie at the same
    // place, and a search couldn't tell start from end.
    const Attributes* first = MO_get_curve_attributes(node);
    if (record == first && MO_find_key_point(record, KEY_START) == keyPoint) return spline->start();
    if (!record->next && MO_find_key_point(record, KEY_END) == keyPoint) return spline->end();

    // Where the curve crosses itself, the pieces before tell which passage is meant.
    double t, place[5];
    constexpr double kSame = 1e-6;
    // Each pair holds the two parameters at which the curve passes the same place.
    for (const CurveStretch& loop : MC_self_intersection_pairs(spline)) {
        if (!MC_eval_snapped(loop.from, spline, place) || zq_v_dist(place, keyPoint->position, 3) > kSame)
            continue;
        for (const Attributes* piece = first; piece; piece = piece->next)
            for (const Keypoint* key = piece->keyPoints; key; key = key->next)
                if (zq_v_dist(place, key->position, 3) <= kSame) {
                    // The first key point found here belongs to the first passage, and so does the
                    // start of the piece behind it. Say the curve crosses itself at 1 and 4, with
                    // pieces 0 to 1, 1 to 4 and 4 to 5: the end of the first and the start of the
                    // second give 1, the end of the second and the start of the third give 4.
                    const Keypoint* next = MO_find_key_point(piece->next, KEY_START);
                    const bool isFirst =
                        key == keyPoint || (next == keyPoint && zq_v_dist(place, next->position, 3) <= kSame);
                    return isFirst ? loop.from : loop.to;
                }
    }
    // Elsewhere the closest point decides, but it has to be within the tolerance: a key point off
    // the curve, such as the centre of an arc, has no parameter.
    if (!zq_cls_pt_bs(spline, keyPoint->position, &t) || !MC_eval_snapped(t, spline, place) ||
        zq_v_dist(place, keyPoint->position, 3) > get_crv_intersect_tolerance())
        return std::nullopt;
    return t;
}

// The attributes are brought over in a step of their own. The copy belongs to the caller.
zq_spline* MC_copy_with_data(zq_spline* spline) {
    zq_spline* copy = zq_bs_copy(spline);
    MO_copy_spline_attributes(spline, copy);
    return copy;
}

zq_spline* MC_bs_segment_or_copy(double a, double b, zq_spline* curve) {
    // The whole range is copied rather than cut, which keeps the attributes with it.
    return MC_is_whole_segment(a, b, curve) ? MC_copy_with_data(curve) : MC_bs_segment(a, b, curve);
}
