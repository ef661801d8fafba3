#include "nurbs/fitting/skin.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/span_search.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_forms.h"

using namespace nurbs;

namespace {

/// The sections' control points, a row for each, and where along v they lie.
struct Rows {
    zq_cpl points;
    std::vector<double> places{0.0};
};

/// Takes away the knots and the degree that a shape doesn't need. False where it needs them all.
bool simplify(Polygon& p, const zq_spline& like) {
    const int degree = p.degree, spans = p.spans;
    const RemovalBound bound(p.cvs, {like.dim, like.stride(), like.rational > 0}, ZQ_tol_dist);
    bound.enter(p);
    if (like.form == ZQ_FORM_PERIODIC) {
        int gone = 0;
        for (const double t : innerKnots(p, 0))
            while (removeCopy(p, true, t, bound.allowed(), &gone) >= 0) {
            }
    } else {
        while (std::optional<Polygon> lower = lowered(p, bound.allowed())) p = std::move(*lower);
        removeRedundant(p, bound.allowed());
    }
    bound.leave(p);
    return p.degree != degree || p.spans != spans;
}

/// All sections as one curve in a space of many dimensions, without what none of them needs: how far they are apart goes by their shapes
/// then.
Polygon simplest(std::span<const zq_spline* const> sections) {
    const zq_spline& first = *sections[0];
    const int stride = first.stride(), size = static_cast<int>(sections.size()) * stride;
    Polygon all{first.degree, first.spans, size, first.knots, {}};
    all.cvs.reserve(static_cast<size_t>(all.cvCount()) * size);
    for (int i = 0; i < first.cvCount(); ++i)
        for (const zq_spline* section : sections)
            all.cvs.insert(all.cvs.end(), section->cv(i), section->cv(i) + stride);
    // What the first one needs stays anyway.
    Polygon alone{first.degree, first.spans, stride, first.knots, first.cvs};
    if (sections.size() > 2 && simplify(alone, first)) simplify(all, first);
    return all;
}

/// Rings end in the point in which they begin: wherever that is, it counts once.
double between(const Polygon& sections, const zq_spline& first, size_t a, size_t b) {
    const auto isRing = [&](size_t section) {
        const double *start = sections.cv(0), *end = sections.cv(sections.cvCount() - 1);
        const size_t at = section * first.stride();
        return zq_q_dist(start + at, end + at, ZQ_tol_dist, first.dim) != 0;
    };
    const int count = sections.cvCount() - (isRing(a) && isRing(b));
    double sum = 0;
    std::vector<double> P(first.dim), Q(first.dim);
    for (int i = 0; i < count; ++i) {
        const double *p = sections.cv(i) + a * first.stride(), *q = sections.cv(i) + b * first.stride();
        const bool isWeighted = first.rational > 0;
        zq_V_aA(isWeighted ? 1 / p[first.dim] : 1, p, P.data(), first.dim);
        zq_V_aA(isWeighted ? 1 / q[first.dim] : 1, q, Q.data(), first.dim);
        sum += zq_v_dist(P.data(), Q.data(), first.dim);
    }
    return sum / count;
}

std::optional<Rows> rowsOf(std::span<const zq_spline* const> sections, bool closed, bool uniform) {
    if (sections.size() < (closed ? 3 : 2) || !isSound(sections[0])) return std::nullopt;
    const zq_spline& first = *sections[0];
    for (const zq_spline* s : sections)
        if (!isSound(s) || s->degree != first.degree || s->dim != first.dim ||
            s->rational != first.rational || s->spans != first.spans)
            return std::nullopt;

    const Polygon simple = uniform ? Polygon{} : simplest(sections);
    Rows rows;
    rows.points.dim = first.cvCount() * first.stride();
    for (size_t i = 0; i < sections.size() + closed; ++i) {
        const zq_spline& section = *sections[i % sections.size()];
        rows.points.values.insert(rows.points.values.end(), section.cvs.begin(), section.cvs.end());
        if (i == 0) continue;
        const double distance = uniform ? 1 : between(simple, first, i % sections.size(), i - 1);
        if (!(distance > ZQ_tol_dist)) return std::nullopt;
        rows.places.push_back(rows.places.back() + distance);
    }
    for (double& place : rows.places) place /= rows.places.back();
    return rows;
}

/// `across` has whole rows as its points.
zq_surface* surfaceOf(const zq_spline& section, Polygon&& across, ZqForm form) {
    zq_surface* s = zq_bld_srf(section.dim, section.degree, across.degree, section.spans, across.spans,
                               section.rational, section.form, form);
    if (!s) return nullptr;
    s->u.knots = section.knots;
    s->v.knots = std::move(across.knots);
    s->cvs = std::move(across.cvs);
    if (form != ZQ_FORM_PERIODIC) zq_set_formuv(s);
    zq_set_poleuv(s);
    return s;
}

}  // namespace

zq_surface* zq_srf_lin_cmp_bs(std::span<const zq_spline* const> sections) {
    auto rows = rowsOf(sections, false, false);
    if (!rows) return nullptr;
    Polygon across{1, static_cast<int>(sections.size()) - 1, rows->points.dim, std::move(rows->places),
                   std::move(rows->points.values)};
    return surfaceOf(*sections[0], std::move(across), ZQ_FORM_OPEN);
}

zq_surface* zq_srf_cub_cmp_bs(std::span<const zq_spline* const> sections, bool closed, bool uniform) {
    const auto rows = rowsOf(sections, closed, uniform);
    if (!rows) return nullptr;
    return surfaceOf(*sections[0], cubicThrough(rows->places, rows->points, closed),
                     closed ? ZQ_FORM_PERIODIC : ZQ_FORM_OPEN);
}

zq_surface* zq_srf_cub_cmp_bs_lsq(std::span<const zq_spline* const> sections, double tolerance,
                                  bool uniform) {
    const auto rows = rowsOf(sections, false, uniform);
    if (!rows || !(tolerance > 0)) return nullptr;
    const zq_spline& first = *sections[0];
    const int count = static_cast<int>(sections.size()), size = rows->points.dim;
    std::vector<double> row(size);
    for (int spans = 1; spans < count - 1; ++spans) {
        Polygon across;
        across.degree = 3, across.spans = spans, across.size = size;
        // As many sections in every span
        for (int i = -2; i <= spans + 2; ++i) {
            const double at = std::clamp(static_cast<double>(i) / spans, 0.0, 1.0) * (count - 1);
            const int before = std::min(static_cast<int>(at), count - 2);
            across.knots.push_back(std::lerp(rows->places[before], rows->places[before + 1], at - before));
        }
        across.cvs.resize(static_cast<size_t>(across.cvCount()) * size);
        std::copy_n(rows->points.point(0), size, across.cv(0));
        std::copy_n(rows->points.point(count - 1), size, across.cv(across.cvCount() - 1));
        NormalEquations equations(across, false);
        equations.hold(0), equations.hold(across.cvCount() - 1);
        for (int i = 0; i < count; ++i) equations.add(rows->places[i], 0, rows->points.point(i), 1);
        if (!equations.solve(across)) return nullptr;

        const auto passes = [&](int i) {
            evaluatePolygon(across, rows->places[i], row.data());
            const double* wanted = rows->points.point(i);
            for (int c = 0; c < size; c += first.stride()) {
                const double isWeight = first.rational > 0 ? row[c + first.dim] : 1;
                const double weight = first.rational > 0 ? wanted[c + first.dim] : 1;
                double square = 0;
                for (int k = 0; k < first.dim; ++k) {
                    const double off = row[c + k] / isWeight - wanted[c + k] / weight;
                    square += off * off;
                }
                if (!(square <= tolerance * tolerance)) return false;
            }
            return true;
        };
        int section = 0;
        while (section < count && passes(section)) ++section;
        if (section == count) return surfaceOf(first, std::move(across), ZQ_FORM_OPEN);
    }
    return nullptr;
}
