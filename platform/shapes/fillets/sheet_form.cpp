/*
 * Brings a finished spline sheet to the degrees and spans asked for, first along v and then across
 * in u, each step starting from what the last one left. Refitting sees the sheet as a row of
 * control points that moves along v; for u the sheet is turned, fitted by the same code and turned
 * back. Where a fit fails, the surface from before it stays.
 */
#include "shapes/fillets/sheet_form.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/span_search.h"
#include "shapes/fillets/fillet_fit.h"
#include "shapes/surfaces.h"

namespace {

/// The same places with u and v exchanged.
ZqOwned<zq_surface> turned(const zq_surface& s) {
    ZqOwned<zq_surface> made(
        zq_bld_srf(3, s.v.degree, s.u.degree, s.v.spans, s.u.spans, s.rational > 0, s.v.form, s.u.form));
    made->u.knots = s.v.knots, made->v.knots = s.u.knots;
    for (int i = 0; i < s.u.cvCount(); ++i)
        for (int j = 0; j < s.v.cvCount(); ++j) std::copy_n(s.cv(i, j), 3 + (s.rational > 0), made->cv(j, i));
    return made;
}

/// Its rows as functions of v. Nothing where they have other weights along it.
std::optional<nurbs::Polygon> rowsOf(const zq_surface& s, const zq_spline& section) {
    const int count = s.u.cvCount();
    nurbs::Polygon rows{s.v.degree, s.v.spans, 3 * count, s.v.knots, {}};
    for (int j = 0; j < s.v.cvCount(); ++j)
        for (int i = 0; i < count; ++i) {
            const double* cv = s.cv(i, j);
            const double weight = s.rational > 0 ? cv[3] : 1;
            // The section carries the weights already, so they are divided out here. With the same
            // weights in all rows the denominator doesn't depend on v, and the plain points are
            // piecewise polynomials in v.
            if (std::abs(weight - section.weight(i)) > 1e-9 * weight) return std::nullopt;
            for (int c = 0; c < 3; ++c) rows.cvs.push_back(cv[c] / weight);
        }
    return rows;
}

// The knot at `degree - 1` is the start, and the one i places on ends span i: with degree 3 and 4
// spans over 0 to 8, `knots[3]` has to be 2. A repeated inner knot can't pass, since neighbours
// must differ by a whole share.
bool hasEvenSpans(const zq_surface::Direction& along, int spans) {
    if (along.spans != spans) return false;
    constexpr double kNear = 1e-9;
    for (int i = 1; i < spans; ++i)
        if (std::abs((along.knots[along.degree - 1 + i] - along.start()) / (along.end() - along.start()) -
                     double(i) / spans) > kNear)
            return false;
    return true;
}

/// A row across the sheet, of which the places don't matter.
ZqOwned<zq_spline> sectionOf(const zq_surface& s) {
    ZqOwned<zq_spline> section(
        zq_bld_bs(3, nullptr, nullptr, 0, s.u.degree, s.u.spans, s.rational > 0, s.u.form));
    section->knots = s.u.knots;
    for (int i = 0; i < s.u.cvCount(); ++i) std::copy_n(s.cv(i, 0), 3 + (s.rational > 0), section->cv(i));
    return section;
}

/// Along v.
SectionFit fitted(const zq_surface& s, int degree, int spans, const JointDeviation& tolerances,
                  int mostSpans) {
    const auto section = sectionOf(s);
    const auto rows = rowsOf(s, *section);
    if (!rows) return {};
    Sections sections{*section, [&](double t, double* points) {
                          nurbs::evaluatePolygon(*rows, std::clamp(t, rows->start(), rows->end()), points);
                          return true;
                      }};
    sections.from = s.v.start(), sections.to = s.v.end(), sections.closed = s.v.form > ZQ_FORM_OPEN;
    sections.degree = degree;
    for (size_t i = 1; i < s.v.knots.size(); ++i)  // it may turn there
        if (const double t = s.v.knots[i]; t == s.v.knots[i - 1] && t > sections.from && t < sections.to &&
                                           (sections.joints.empty() || t > sections.joints.back()))
            sections.joints.push_back(t);
    // An even rail fixes the number of spans, and `mostSpans` no longer counts. `rail` has to
    // outlive the fit, as `sections` holds a bare pointer to it.
    const auto rail = spans > 0 ? MS_even_rail(sections.from, sections.to, spans, degree) : nullptr;
    sections.rail = rail.get();
    return fitSections(sections, tolerances, rail ? spans : mostSpans);
}

}  // namespace

SheetInForm MS_sheet_in_form(ZqOwned<zq_surface> sheet, const SheetForm& form,
                             const JointDeviation& tolerances, int mostSpans) {
    SheetInForm made{std::move(sheet)};
    if (!made.surface) return made;
    // Deviations add up, since a second fit starts from the result of the first: 0.01 and then
    // 0.0005 leave at most 0.0105.
    const auto keep = [&](SectionFit fit) {
        made.isAsAsked &= fit.surface != nullptr;
        if (fit.surface) made.surface = std::move(fit.surface), made.deviation += fit.deviation;
    };
    const int along = form.degreeAlong > 0 ? form.degreeAlong : made.surface->v.degree;
    if (along != made.surface->v.degree ||
        (form.spansAlong > 0 && !hasEvenSpans(made.surface->v, form.spansAlong)))
        keep(fitted(*made.surface, along, form.spansAlong, tolerances, mostSpans));
    // Still lower here means that the fit failed. Raising the degree changes no shape, so it
    // overrules the mark that `keep` has set, unless a number of spans was asked for as well.
    if (made.surface->v.degree < along)
        made.isAsAsked = MS_raise_degree_V(made.surface.get(), along) == 0 && form.spansAlong == 0;

    const int across = form.degreeAcross > 0 ? form.degreeAcross : made.surface->u.degree;
    if (made.surface->u.degree < across) MS_raise_degree_U(made.surface.get(), across);
    if (made.surface->u.degree > across) {
        // Rows beside its edges turn its joints, so these are held closer.
        constexpr double kCloser = 0.05;
        SectionFit fit =
            fitted(*turned(*made.surface), across, 0, {kCloser * tolerances.gap, 0, 0, 0}, mostSpans);
        if (fit.surface) fit.surface = turned(*fit.surface);
        keep(std::move(fit));
    }
    return made;
}
