/*
 * Turns the display precision of a surface record into a rising list of parameters and answers
 * questions against it: the nearest sample, the middle of an interval, the trim edge or sample
 * line under a place. That list is computed anew on each call, so a changed record needs no
 * invalidation here. The flat surface takes the list for its knots and evaluates the real surface
 * at them. Apart from this stand the search for a curve's control point nearest to a surface and
 * the change of power-basis pieces, row by row.
 */
#include "geometry/meshes/sampling.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/node.h"
#include "shapes/drawn/polylines.h"

using nurbs::directionOf;

// ---- Places

std::vector<double> MS_sample_parameters(const Spline_surface* record, bool alongV) {
    const zq_surface* surface = DAG_ss_get_zq_surface(record);
    if (!nurbs::isSound(surface)) return {};
    const zq_surface::Direction& d = directionOf(*surface, alongV);
    // Precision counts the points of a span with both its ends: 5 gives 4 steps, while 0 and 1
    // still give one.
    const int steps = std::max(1, (alongV ? record->precisionV : record->precisionU) - 1);
    std::vector<double> samples;
    for (int span = 0; span < d.spans; ++span) {
        // The knots have no extra one at either end, so a cubic's first span runs from knots[2] to
        // knots[3].
        const double from = d.knots[d.degree - 1 + span], to = d.knots[d.degree + span];
        // Repeated knots would put the same sample in twice.
        if (!(to > from)) continue;
        // The end of a span is left to the next one, or to the line after the loop: spans 0 to 1
        // and 1 to 2 at precision 3 give 0, 0.5, 1, 1.5, 2.
        for (int i = 0; i < steps; ++i)
            samples.push_back(std::lerp(from, to, static_cast<double>(i) / steps));
    }
    samples.push_back(d.end());
    return samples;
}

double MS_snap_param_to_sample(const Spline_surface* record, bool alongV, double t) {
    const std::vector<double> samples = MS_sample_parameters(record, alongV);
    if (samples.empty() || std::isnan(t)) return t;
    const auto above = std::ranges::lower_bound(samples, t);
    if (above == samples.begin()) return *above;
    if (above == samples.end()) return samples.back();
    // Halfway goes to the lower sample: among 0, 0.5 and 1, 0.25 becomes 0.
    return t - above[-1] <= *above - t ? above[-1] : *above;
}

double MS_sample_interval_mid(const Spline_surface* record, bool alongV, double t) {
    const std::vector<double> samples = MS_sample_parameters(record, alongV);
    if (samples.size() < 2 || std::isnan(t)) return t;
    // Clamped so that both neighbours exist; places outside the domain get the first or last
    // interval. A parameter on a sample counts to the interval below: among 0, 0.5 and 1, 0.5
    // gives 0.25.
    const auto above =
        std::clamp(std::ranges::lower_bound(samples, t), samples.begin() + 1, samples.end() - 1);
    return std::midpoint(above[-1], *above);
}

// ---- Flat pieces

ZqOwned<zq_surface> MS_bilinear_sample_surface(const Spline_surface* record) {
    const zq_surface* surface = DAG_ss_get_zq_surface(record);
    if (!nurbs::isSound(surface) || (surface->u.degree == 1 && surface->v.degree == 1)) return nullptr;
    const std::vector<double> u = MS_sample_parameters(record, false), v = MS_sample_parameters(record, true);
    ZqOwned<zq_surface> flat(zq_bld_srf(3, 1, 1, static_cast<int>(u.size()) - 1,
                                        static_cast<int>(v.size()) - 1, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    flat->u.knots = u, flat->v.knots = v;
    for (size_t j = 0; j < v.size(); ++j)
        for (size_t i = 0; i < u.size(); ++i) {
            double* cv = flat->cv(static_cast<int>(i), static_cast<int>(j));
            if (zq_eval_srf_0(u[i], v[j], surface, cv) != 0) return nullptr;
            // The surface is rational; weight 1 leaves the point where the evaluation put it.
            cv[3] = 1;
        }
    zq_set_formuv(flat.get());
    zq_set_poleuv(flat.get());
    return flat;
}

// ---- What lies where

std::optional<UvLandmark> MS_classify_uv_point(const Spline_surface* record, zq_face* faces,
                                               const double uv[2], double tolerance) {
    std::optional<UvLandmark> found;
    int face = 0;
    zq_for_ring(faces, [&](const zq_face* eachFace) {
        int loop = 0;
        zq_for_ring(eachFace->outer, [&](const zq_boundary* eachLoop) {
            int number = 0;
            // The walk isn't left at a hit, so `found` guards the first one: the first edge within
            // tolerance wins, not the nearest. The tolerance is in units of the parameters.
            zq_for_ring(eachLoop->first, [&](zq_tedge* edge) {
                double t = 0, near[3];
                if (!found && edge->pedge && rma_clspt_crv(edge->pedge, uv, &t) == 0 &&
                    zq_eval1_0(t, edge->pedge, near) == 0 &&
                    std::hypot(near[0] - uv[0], near[1] - uv[1]) < tolerance)
                    found = UvLandmark{edge, face, loop, number, t};
                ++number;
            });
            ++loop;
        });
        ++face;
    });
    if (found) return found;
    for (const bool isV : {false, true}) {
        // Written as a negation so that NaN is passed over, too.
        if (!(std::abs(MS_snap_param_to_sample(record, isV, uv[isV]) - uv[isV]) < tolerance)) continue;
        if (!DAG_ss_get_zq_surface(record)) continue;
        UvLandmark line;
        // A sample hit in u means a line of constant u: (0.5, 0.3) with a sample at u = 0.5 gives
        // `alongU` false and `value` 0.5.
        line.alongU = isV, line.value = uv[isV];
        return line;
    }
    return std::nullopt;
}

std::optional<NearestCv> MS_cv_closest_to_surface(const zq_spline* curve, const zq_surface* surface) {
    if (!curve || curve->dim != 3) return std::nullopt;
    const nurbs::SurfaceSearch search(surface);
    if (!search.isUsable()) return std::nullopt;
    std::optional<NearestCv> nearest;
    for (int i = 0; i < curve->cvCount(); ++i) {
        const double* cv = curve->cv(i);
        // Coordinates are stored multiplied by their weight: (2, 4, 6) with weight 2 is the point
        // (1, 2, 3). A weight of 0 is taken as 1 to avoid the division.
        const double weight = curve->rational > 0 && cv[3] != 0 ? cv[3] : 1;
        const double point[3] = {cv[0] / weight, cv[1] / weight, cv[2] / weight};
        nurbs::SurfacePoint place;
        // The best distance so far is the limit of the next search; whatever comes back replaces
        // the nearest without another comparison.
        if (!search.closest(point, place, nearest ? nearest->distance : 1e300)) continue;
        nearest = NearestCv{i, {point[0], point[1], point[2]}, {}, {place.u, place.v}, place.distance};
    }
    if (nearest) zq_eval_srf_0(nearest->uv[0], nearest->uv[1], surface, nearest->onSurface);
    return nearest;
}

// ---- Power basis

namespace {

using ChangePiece = void (*)(zq_spline*, double, double);

// Copies each row into a spline of one span, lets `change` work on that and copies it back. Null,
// or a surface with more than one span in a direction, is left as it is.
void changeRows(zq_surface* piece, bool alongV, ChangePiece change, double from, double to) {
    if (!piece || piece->u.spans != 1 || piece->v.spans != 1) return;
    const int points = directionOf(*piece, alongV).cvCount(), rows = directionOf(*piece, !alongV).cvCount();
    const auto stride = static_cast<size_t>(piece->stride());
    const ZqOwned<zq_spline> row(
        zq_bld_bs(piece->dim, nullptr, nullptr, 0, points - 1, 1, piece->rational, ZQ_FORM_OPEN));
    const auto at = [&](int line, int i) { return alongV ? piece->cv(line, i) : piece->cv(i, line); };
    for (int line = 0; line < rows; ++line) {
        for (int i = 0; i < points; ++i) std::copy_n(at(line, i), stride, row->cv(i));
        change(row.get(), from, to);
        for (int i = 0; i < points; ++i) std::copy_n(row->cv(i), stride, at(line, i));
    }
    // A box kept from the old coefficients would no longer fit.
    zq_boxdel(piece);
}

}  // namespace

void MS_power_basis_to_unit(zq_surface* piece, bool alongV, double from, double to) {
    changeRows(piece, alongV, MC_power_basis_to_unit, from, to);
}
void MS_power_basis_to_range(zq_surface* piece, bool alongV, double from, double to) {
    changeRows(piece, alongV, MC_power_basis_to_range, from, to);
}
