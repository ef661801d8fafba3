#include "nurbs/fitting/skin.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/integrate.h"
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

/// On the whole: by their shapes alone, with however many points they were drawn, and wherever these lie.
double between(const zq_spline& section, const zq_spline& next) {
    const auto apart = [&](double t) { return distance(pointAt(section, t), pointAt(next, t)); };
    const auto speed = [&](double t) { return wayAt(section, t).length() + wayAt(next, t).length(); };
    const std::vector<double> spans(section.knots.begin() + section.degree - 1,
                                    section.knots.end() - section.degree + 1);
    const double length = sumBetween(spans, speed);
    if (!(length > 0)) return apart(section.start());
    return sumBetween(spans, [&](double t) { return apart(t) * speed(t); }) / length;
}

std::optional<Rows> rowsOf(std::span<const zq_spline* const> sections, bool closed, bool uniform) {
    if (sections.size() < (closed ? 3 : 2) || !isSound(sections[0])) return std::nullopt;
    const zq_spline& first = *sections[0];
    for (const zq_spline* s : sections)
        if (!isSound(s) || s->degree != first.degree || s->dim != first.dim ||
            s->rational != first.rational || s->spans != first.spans)
            return std::nullopt;

    Rows rows;
    rows.points.dim = first.cvCount() * first.stride();
    for (size_t i = 0; i < sections.size() + closed; ++i) {
        const zq_spline& section = *sections[i % sections.size()];
        rows.points.values.insert(rows.points.values.end(), section.cvs.begin(), section.cvs.end());
        if (i == 0) continue;
        const double distance = uniform ? 1 : between(*sections[i - 1], section);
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
