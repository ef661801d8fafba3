/*
 * Evaluates, compares, cuts and joins single splines. The snapped evaluations share one helper
 * that clamps the parameter, and a frame builds on the guarded Frenet evaluation, with a
 * substitute normal where the spline has no bend. Both ways of cutting collect parameters first
 * and then halve a copy again and again, so the spline passed in stays whole. Control points are
 * stored multiplied by their weights, so places are divided by the weight before they are compared
 * and multiplied again when written back.
 */
#include "shapes/splines.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/rounding.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/standstills.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "shapes/weights.h"

zq_spline* MC_line_spline(const double* from, const double* to, int dim) {
    return from && to && dim > 0 ? zq_bs_line_2pt(from, to, dim) : nullptr;
}

zq_spline* MC_copy_to_xy(const zq_spline* spline) {
    if (!spline || spline->dim < 2) return nullptr;
    zq_spline* flat = zq_bs_copy(spline);
    zq_bs_dim_down(flat, 2);
    return flat;
}

zq_spline* MC_copy_cvs_and_knots(const zq_spline* from, zq_spline* to) {
    if (!from || !to || from->degree != to->degree || from->spans != to->spans || from->dim != to->dim ||
        from->rational != to->rational)
        return nullptr;
    // Form and type of the target stay as they were, since only these two arrays are taken over.
    to->cvs = from->cvs;
    to->knots = from->knots;
    zq_boxdel(to);
    return to;
}

// Indices must lie below `dim`, which keeps the weight of a rational spline out of the exchange.
// Both coordinates carry the same weight as a factor, so the stored values can be swapped without
// dividing.
void MC_swap_cv_coordinates(zq_spline* spline, int i, int j) {
    if (!spline || std::min(i, j) < 0 || std::max(i, j) >= spline->dim) return;
    for (int k = 0; k < spline->cvCount(); ++k) std::swap(spline->cv(k)[i], spline->cv(k)[j]);
    zq_boxdel(spline);
}

// Points

namespace {

int evaluateSnapped(double t, const zq_spline* spline, int order, double* const (&out)[3]) {
    if (!spline) return 0;
    // Without a span there is nothing to evaluate: the first control point is written as the
    // place, derivatives stay untouched, and the answer is still 0.
    if (spline->spans < 1) {
        if (!spline->cvs.empty() && out[0]) {
            const double weight = spline->weight(0);
            for (int c = 0; c < spline->dim; ++c) out[0][c] = spline->cvs[c] / weight;
        }
        return 0;
    }
    // On [0, 1] a parameter of 1.0000001 becomes 1. A periodic spline gets its parameter
    // unchanged, as it has no end to snap to.
    if (spline->form != ZQ_FORM_PERIODIC) t = std::clamp(t, spline->start(), spline->end());
    // A status from 0 up counts as success here, while `constantCoordinate` accepts 0 alone.
    if (order == 0) return zq_eval_bs_0(t, spline, out[0]) >= 0;
    if (order == 1) return zq_eval_bs_1(t, spline, out[0], out[1]) >= 0;
    return zq_eval_bs_2(t, spline, out[0], out[1], out[2]) >= 0;
}

}  // namespace

int MC_eval_snapped(double t, const zq_spline* spline, double* P) {
    return evaluateSnapped(t, spline, 0, {P, nullptr, nullptr});
}
int MC_eval_snapped_deriv(double t, const zq_spline* spline, double* P, double* P1) {
    return evaluateSnapped(t, spline, 1, {P, P1, nullptr});
}
int MC_eval_snapped_deriv2(double t, const zq_spline* spline, double* P, double* P1, double* P2) {
    return evaluateSnapped(t, spline, 2, {P, P1, P2});
}

bool MC_unit_tangent_at(const zq_spline* spline, double t, int side, double* P, double* tangent) {
    return nurbs::isSound(spline) &&
           nurbs::unitTangent(*spline, t, side != 0 ? nurbs::Side::Right : nurbs::Side::Left, P, tangent);
}

int MC_eval_frenet_guarded(double t, const zq_spline* spline, double* tangent, double* curvature,
                           double* normal, double* binormal, double* torsion) {
    // A local takes the curvature, so that the test for straightness works when the caller passes
    // null. With a status other than 0 the caller's curvature isn't written.
    double bend = 0;
    const int status = zq_eval_bs_frenet(t, spline, tangent, &bend, normal, binormal, torsion);
    if (status == 0 && curvature) *curvature = bend;
    return status == 0 && std::abs(bend) < qx::kNothing ? 1 : status;
}

namespace {

/// A place of a spline with its derivatives. Bends are told as the angle that they would turn it by on its whole way, which
/// rounding of its control points makes some of, far from the origin above all.
struct Place {
    double P[5] = {}, P1[5] = {}, P2[5] = {}, P3[5] = {};
    double length, way, size = 0;
    int knots;

    Place(double t, const zq_spline& spline)
        : length(spline.end() - spline.start()), knots(spline.degree * spline.spans) {
        zq_eval1_3(t, &spline, P, P1, P2, P3);
        // The way that the spline would cover at its present speed over the whole parameter range:
        // speed 5 on a range of length 2 gives 10.
        way = zq_v_len(P1, 3) * length;
        // Where it stands still, it leaves by the next derivative.
        constexpr double kAtRest = 1e-9;
        // Each order is multiplied by the range once more, which turns all derivatives into
        // lengths that can be compared with `way`, whatever the parametrization.
        const double next = std::max(zq_v_len(P2, 3) * length, zq_v_len(P3, 3) * length * length) * length;
        if (way <= kAtRest * next) way = next;
        for (int c = 0; c < 3; ++c) size = std::max(size, std::abs(P[c]));
    }
    // An error of epsilon times `size` may grow by twice `knots` with each derivative, and
    // dividing by `way` makes an angle of it. Degree 3 with one span, size 1000 and way 1 give 6 *
    // 6 * 2.2e-16 * 1000, about 8e-12, for order 2.
    double rounding(int order) const {
        return std::pow(2.0 * knots, order) * std::numeric_limits<double>::epsilon() * size / way;
    }
};

/// A unit vector at right angles to the tangent where the spline doesn't bend.
void normalWithoutBend(const Place& at, const double* T, double* N) {
    // At a turning point the spline still lies in a plane: that of its third derivative.
    constexpr double kNoTurn = 1e-6;
    // Takes the part along T out of the third derivative, so that what remains is at right angles
    // to the tangent.
    zq_V_AmbB(at.P3, zq_v_dot(at.P3, T, 3), T, N, 3);
    if (zq_v_len(N, 3) * std::pow(at.length, 3) / at.way > kNoTurn + at.rounding(3)) {
        // Negated like the Frenet normal in `MC_eval_frame`: it points away from the side to which
        // the spline bends beyond the turning point.
        zq_V_neg(N, 3);
    } else {
        // Any direction will do that isn't the tangent's. Lines next to each other get the same one.
        constexpr double kNearlyParallel = 1e-3;
        // Two candidates suffice: a tangent along (1, 1, 1) makes the first product vanish, but
        // its product with (1, 1, -1) is far from zero.
        const double up[] = {1, 1, 1}, otherUp[] = {1, 1, -1};
        zq_V_AxB(T, up, N);
        if (zq_v_len(N, 3) < kNearlyParallel) zq_V_AxB(T, otherUp, N);
    }
    zq_V_unit_eps(N, 3, 0);
}

}  // namespace

int MC_eval_frame(double t, const zq_spline* spline, double* P, double* tangent, double* normal,
                  double* binormal) {
    double T[3], N[3], curvature = 0;
    const int status = MC_eval_frenet_guarded(t, spline, T, &curvature, N, nullptr, nullptr);
    if (status < 0) return -1;
    const Place at(t, *spline);
    // Curvature times way is the angle turned on the whole way: radius 10 and way 62.8 give 6.28.
    // A bend no larger than rounding could cause would give a random normal, so it is treated as
    // none.
    if (status == 0 && curvature * at.way > at.rounding(2))
        zq_V_neg(N, 3);
    else
        normalWithoutBend(at, T, N);
    zq_V_copy(at.P, P, spline->dim);
    zq_V_copy(T, tangent, 3);
    zq_V_copy(N, normal, 3);
    // N and T are unit vectors at right angles, so their product has length 1 without scaling.
    zq_V_AxB(N, T, binormal);
    return 0;
}

namespace {

int constantCoordinate(const zq_spline* spline, int coordinate, double tolerance, double* value, double* from,
                       double* to) {
    if (!nurbs::isSound(spline) || spline->dim < 2) return 0;
    const auto at = [&](int i, int c) { return spline->cv(i)[c] / spline->weight(i); };
    // With positive weights a spline stays within the range of its control points, so that range
    // decides without sampling. Values 0.5, 0.504 and 0.498 spread by 0.006; a tolerance of 0.01
    // accepts them and the answer is their middle, 0.501.
    double low = at(0, coordinate), high = low;
    for (int i = 1; i < spline->cvCount(); ++i) {
        low = std::min(low, at(i, coordinate));
        high = std::max(high, at(i, coordinate));
    }
    // Written as a negation so that a tolerance that is NaN is refused.
    if (!(high - low <= tolerance)) return 0;
    // The ends are evaluated, since the first and last control points of a spline that isn't
    // clamped don't lie on them.
    double start[5], end[5];
    if (zq_eval_bs_0(spline->start(), spline, start) != 0 || zq_eval_bs_0(spline->end(), spline, end) != 0)
        return 0;
    if (value) *value = (low + high) / 2;
    // The other coordinate, in the direction of the curve: `from` is larger than `to` when it runs
    // backwards.
    if (from) *from = start[1 - coordinate];
    if (to) *to = end[1 - coordinate];
    return 1;
}

}  // namespace

int MC_query_iso_u(const zq_spline* spline, double tolerance, double* u, double* fromV, double* toV) {
    return constantCoordinate(spline, 0, tolerance, u, fromV, toV);
}
int MC_query_iso_v(const zq_spline* spline, double tolerance, double* v, double* fromU, double* toU) {
    return constantCoordinate(spline, 1, tolerance, v, fromU, toU);
}

// Pieces

namespace {

/// Halves are cut again, which copies less than a piece at a time from the whole.
void cutAt(ZqOwned<zq_spline> spline, std::span<const double> parameters, zq_curve& pieces) {
    // Parameters must ascend. For {1, 2, 3} the first cut is at 2, then {1} goes to the front and
    // {3} to the part behind. The front is finished first, which appends the pieces in their order
    // along the spline.
    if (parameters.empty()) {
        zq_crv_app_bs(&pieces, spline.release());
        return;
    }
    const size_t middle = parameters.size() / 2;
    // `spline` keeps what lies before the parameter, and the part behind comes back as a new
    // spline.
    ZqOwned<zq_spline> behind(zq_bs_split_keep(spline.get(), parameters[middle]));
    cutAt(std::move(spline), parameters.first(middle), pieces);
    if (behind) cutAt(std::move(behind), parameters.subspan(middle + 1), pieces);
}

zq_curve* cutAt(const zq_spline* spline, const std::vector<double>& parameters) {
    zq_curve* pieces = zq_bld_crv(spline->dim);
    cutAt(ZqOwned<zq_spline>(zq_bs_copy(spline)), parameters, *pieces);
    zq_set_form_crv(pieces);
    return pieces;
}

}  // namespace

zq_curve* MC_break_at_multi_knots(const zq_spline* spline) {
    if (!nurbs::isSound(spline)) return nullptr;
    const nurbs::Polygon polygon = nurbs::polygonOf(*spline);
    std::vector<double> knots = nurbs::innerKnots(polygon, ZQ_tol_knot);
    // Without a multiple knot the list is empty, and the result is a curve of one piece, a copy of
    // the whole.
    std::erase_if(knots, [&](double t) { return nurbs::multiplicity(polygon, t, ZQ_tol_knot) < 2; });
    return cutAt(spline, knots);
}

zq_curve* MC_split_at_kinks(const zq_spline* spline, double cosine) {
    return nurbs::isSound(spline) ? cutAt(spline, nurbs::kinks(spline, cosine)) : nullptr;
}

zq_curve* MC_merge_tangent_continuous(const zq_curve* curve, double tolerance, bool force) {
    if (!curve || !curve->first) return nullptr;
    constexpr double kSameWeights = 1e-4;
    zq_curve* result = zq_bld_crv(curve->dim);
    zq_spline* current = zq_bs_copy(curve->first);
    // From here on the result owns `current`, which keeps growing within it as pieces are merged.
    zq_crv_app_bs(result, current);
    // Ends at null or back at the first piece. The joint from the last piece to the first isn't
    // examined, so a closed curve keeps its seam.
    for (const zq_spline* piece = curve->first->next; piece && piece != curve->first; piece = piece->next) {
        double P[3], arriving[3], leaving[3];
        const bool smooth = MC_unit_tangent_at(current, current->end(), 0, P, arriving) &&
                            MC_unit_tangent_at(piece, piece->start(), 1, P, leaving) &&
                            zq_v_dist(arriving, leaving, piece->dim) < tolerance;
        zq_spline* copy = zq_bs_copy(piece);
        // The merge comes last because it changes `current`. On success it has taken over the
        // copy; otherwise the copy is still whole and starts the next piece.
        if (smooth &&
            (force || MC_is_rational(current, kSameWeights) == MC_is_rational(piece, kSameWeights)) &&
            zq_bs_merge(current, &copy) == 0)
            continue;
        zq_crv_app_bs(result, copy);
        current = copy;
    }
    zq_set_form_crv(result);
    return result;
}

bool MC_bs_to_line_if_two_points(zq_spline* spline) {
    if (!nurbs::isSound(spline) || spline->degree == 1 || spline->dim != 3) return false;
    double from[3], to[3], next[3];
    const auto place = [&](int i, double* out) { zq_V_aA(1 / spline->weight(i), spline->cv(i), out, 3); };
    place(0, from), place(0, to);
    // Each point is compared with the latest place, which is the start at first. A, A, B, B counts
    // two places, while A, B, A counts three and is refused because the spline turns back.
    int places = 1;
    for (int i = 1; i < spline->cvCount(); ++i) {
        place(i, next);
        if (zq_q_dist(next, to, ZQ_tol_dist, 3)) continue;
        if (++places > 2) return false;
        zq_V_copy(next, to, 3);
    }
    if (places < 2) return false;

    // The parameter range remains, but points between its ends are now passed at even speed. The
    // weights are 1, as the two places have been divided by theirs.
    nurbs::Polygon line{1, 1, spline->stride(), {spline->start(), spline->end()}, {}};
    for (const double* end : {from, to}) {
        line.cvs.insert(line.cvs.end(), end, end + 3);
        if (spline->rational) line.cvs.push_back(1);
    }
    nurbs::setPolygon(*spline, std::move(line));
    spline->form = ZQ_FORM_OPEN;
    spline->type = 1;
    return true;
}

void MC_crv_lines_from_two_point_pieces(zq_curve* curve) {
    if (curve) zq_for_ring(curve->first, MC_bs_to_line_if_two_points);
    zq_boxdel(curve);
}

zq_spline* MC_fix_close_cvs(const zq_spline* spline) {
    if (!nurbs::isSound(spline)) return nullptr;
    zq_spline* copy = zq_bs_copy(spline);
    const int last = copy->cvCount() - 1;
    const auto place = [&](int i, double* out) {
        const double weight = copy->weight(i);
        zq_V_aA(1 / weight, copy->cv(i), out, copy->dim);
    };
    std::vector<double> P(copy->dim), Q(copy->dim);
    const auto coincide = [&](int i, int j) {
        place(i, P.data()), place(j, Q.data());
        return zq_q_dist(P.data(), Q.data(), ZQ_tol_dist, copy->dim);
    };
    for (int first = 0; first < last;) {
        // A bunch is measured from its first point, not from neighbour to neighbour, so a long row
        // of tiny steps isn't taken for a single place.
        int end = first;
        while (end < last && coincide(first, end + 1)) ++end;
        if (end == first) {
            ++first;
            continue;
        }
        if (first == 0 && end == last) {
            zq_delete(&copy);
            return nullptr;
        }
        // The ends stay: a bunch spreads towards the next point that differs, the last one towards the point before.
        const bool forward = end < last;
        const int fixed = forward ? first : last, towards = forward ? end + 1 : first - 1;
        place(fixed, P.data()), place(towards, Q.data());
        const double distance = zq_v_dist(P.data(), Q.data(), copy->dim);
        // At most half the distance is used, so the bunch can't reach the point it spreads
        // towards. Three points give shares of 0, 1/2 and 1 of that bound, counted from the fixed
        // one.
        const double step = std::min(ZQ_tol_dist10, distance / 2) / (end - first);
        for (int i = first; i <= end; ++i) {
            const double share = std::abs(i - fixed) * step / distance;
            const double weight = copy->weight(i);
            // P and Q are places without weight, hence the factor: each point moves but keeps its
            // own weight.
            zq_V_aApbB(weight * (1 - share), P.data(), weight * share, Q.data(), copy->cv(i), copy->dim);
        }
        first = end + 1;
    }
    zq_boxdel(copy);
    return copy;
}

// Control polygons

namespace {

/// Twice the area that the closed polygon encloses, along each axis.
void addArea(const zq_spline& spline, double* area) {
    const auto at = [&](int i, int c) { return spline.cv(i)[c] / spline.weight(i); };
    // `before` starts at the last point, which includes the closing edge. The square (0,0), (1,0),
    // (1,1), (0,1) gets only -2 along z, from its top edge: counterclockwise from above means a
    // normal that points down.
    for (int i = 0, before = spline.cvCount() - 1; i < spline.cvCount(); before = i++)
        for (int c = 0; c < 3; ++c) {
            const int y = (c + 1) % 3, z = (c + 2) % 3;
            area[c] += (at(i, z) + at(before, z)) * (at(i, y) - at(before, y));
        }
}

int asNormal(double* area, double* normal) {
    constexpr double kNoArea = 1e-6;  // its square
    // Compares the squared length of twice the area, so an enclosed area below 0.0005 counts as
    // none. A unit square has 4 here.
    if (!(zq_v_dot(area, area, 3) >= kNoArea) || zq_V_unit(area, 3) != 0) return 0;
    zq_V_copy(area, normal, 3);
    return 1;
}

}  // namespace

int MC_cv_polygon_normal(const zq_spline* spline, double* normal) {
    if (!spline || spline->dim != 3) return 0;
    double area[3] = {};
    addArea(*spline, area);
    return asNormal(area, normal);
}

int MC_crv_cv_polygon_normal(const zq_curve* curve, double* normal) {
    if (!curve || !curve->first || curve->first->dim != 3) return 0;
    double area[3] = {};
    const zq_spline* piece = curve->first;
    do addArea(*piece, area);
    while ((piece = piece->next) != curve->first);
    return asNormal(area, normal);
}

std::vector<double> MC_cvs_to_new_array(const zq_spline* spline, int k) {
    std::vector<double> rows;
    if (!spline || k < 1 || k > 4) return rows;
    // Values are copied as stored, not divided by the weight. For a spline in space, k = 4 adds
    // the weight when it is rational and 0 when it isn't.
    for (int i = 0; i < spline->cvCount(); ++i)
        for (int c = 0; c < k; ++c) rows.push_back(c < spline->stride() ? spline->cv(i)[c] : 0);
    return rows;
}
