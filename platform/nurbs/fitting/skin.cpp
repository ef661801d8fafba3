/*
 * Builds surfaces from a row of section curves by treating each section's whole list of control
 * points as one point of many dimensions. `rowsOf` checks that the sections match, stacks these
 * rows and spaces them from 0 to 1. A polygon across them, made of lines, interpolating cubics or
 * fitted cubics, gives the v direction, and `surfaceOf` joins it with the u direction of the first
 * section. This works because the sections share their basis functions: what combines rows
 * linearly combines the curves in the same way.
 */
#include "nurbs/fitting/skin.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>

#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/pole_way.h"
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

/// Whatever is measured between sections goes by their shapes alone, with however many knots they were drawn.
std::vector<double> spansOf(const zq_spline& section) {
    // Leaves out the further copies at clamped ends: a cubic's 0 0 0 1 2 2 2 gives 0 1 2.
    return {section.knots.begin() + section.degree - 1, section.knots.end() - section.degree + 1};
}

/// On the whole.
double between(const zq_spline& section, const zq_spline& next) {
    std::vector<double> bounds;  // what is apart by a root bends within long spans
    for (const double knot : spansOf(section)) {
        // Halves each span, so 0 1 2 becomes 0 0.5 1 1.5 2.
        if (!bounds.empty() && knot > bounds.back()) bounds.push_back(std::midpoint(bounds.back(), knot));
        bounds.push_back(knot);
    }
    const SplineView views[] = {SplineView(section), SplineView(next)};
    double length = 0, sum = 0;
    forPlacesBetween(bounds, [&](double t, double weight) {
        double its[2 * 5], others[2 * 5];
        evaluate(views[0], t, 1, its), evaluate(views[1], t, 1, others);
        const int dim = section.dim;
        // Distances are taken at equal parameters and weighted by how fast both curves run there,
        // so a stretch counts by its length and not by its share of the parameters. If one section
        // is a point, the other still gives the weight.
        const double speed = weight * (zq_v_len(its + dim, dim) + zq_v_len(others + dim, dim));
        length += speed, sum += speed * zq_v_dist(its, others, dim);
    });
    // Two sections that are both points have no length to weigh by, so their distance is taken
    // directly.
    return length > 0 ? sum / length
                      : distance(pointAt(section, section.start()), pointAt(next, next.start()));
}

std::optional<Rows> rowsOf(std::span<const zq_spline* const> sections, bool closed, bool uniform) {
    if (sections.size() < (closed ? 3 : 2) || !isSound(sections[0])) return std::nullopt;
    const zq_spline& first = *sections[0];
    // Compares degree, dimension, weights and number of spans, not the knots' values. Equal knots
    // are up to the caller, and the surface takes those of the first section.
    for (const zq_spline* s : sections)
        if (!isSound(s) || s->degree != first.degree || s->dim != first.dim ||
            s->rational != first.rational || s->spans != first.spans)
            return std::nullopt;

    Rows rows;
    // One point is a whole section: 6 control points of 4 numbers each make a point of 24.
    rows.points.dim = first.cvCount() * first.stride();
    // When closed, the first section comes once more at the end: three sections give four rows,
    // and the last distance leads back to the start.
    for (size_t i = 0; i < sections.size() + closed; ++i) {
        const zq_spline& section = *sections[i % sections.size()];
        rows.points.values.insert(rows.points.values.end(), section.cvs.begin(), section.cvs.end());
        if (i == 0) continue;
        const double distance = uniform ? 1 : between(*sections[i - 1], section);
        // Neighbours in one place would get equal parameters, by whose difference `slopeShares`
        // divides. Written this way round, the test refuses NaN, too.
        if (!(distance > ZQ_tol_dist)) return std::nullopt;
        rows.places.push_back(rows.places.back() + distance);
    }
    // The divisor is the last place, which is itself divided last, so the others still see the
    // full length: 0, 2, 5, 10 become 0, 0.2, 0.5, 1.
    for (double& place : rows.places) place /= rows.places.back();
    return rows;
}

/// The derivative at `t[0]` of the polynomial through the points at the first `count` parameters, as shares of these.
std::array<double, 4> slopeShares(const std::array<double, 4>& t, int count) {
    // These are derivatives of Lagrange's polynomials: parameters 0, 1, 2 give the shares -1.5, 2,
    // -0.5. They add up to 0, so shifting all points alike changes nothing. The first `count`
    // parameters have to differ.
    std::array<double, 4> shares{};
    for (int k = 1; k < count; ++k) {
        shares[k] = 1 / (t[k] - t[0]);
        for (int j = 1; j < count; ++j)
            if (j != k) shares[k] *= (t[0] - t[j]) / (t[k] - t[j]);
        shares[0] -= shares[k];
    }
    return shares;
}

/// The sections at an end, from there on, and how far behind it they lie.
struct EndSections {
    std::vector<const zq_spline*> sections;
    std::array<double, 4> t{};

    EndSections(const Rows& rows, std::span<const zq_spline* const> all, bool atEnd) {
        for (size_t k = 0; k < std::min(t.size(), all.size()); ++k) {
            const size_t number = atEnd ? all.size() - 1 - k : k;
            sections.push_back(all[number]);
            // Measured inwards from either end, so derivatives by `t` point into the surface. With
            // fewer than four sections the rest of `t` stays 0 and mustn't be used.
            t[k] = std::abs(rows.places[number] - rows.places[atEnd ? all.size() - 1 : 0]);
        }
    }
};

/// As the cubic through the four sections there. Where they are spaced too unevenly for that, what makes it a cubic counts no more than what
/// makes it a parabola; three sections have nothing else.
std::array<double, 4> sharesAtEnd(const EndSections& end) {
    const auto& [sections, t] = end;
    // The parabola needs three sections, which `wayFromEnd` has made sure of.
    const std::array chord = slopeShares(t, 2), parabola = slopeShares(t, 3);
    if (sections.size() < 4) return parabola;
    const std::array cubic = slopeShares(t, 4);
    const std::array<SplineView, 4> views{SplineView(*sections[0]), SplineView(*sections[1]),
                                          SplineView(*sections[2]), SplineView(*sections[3])};
    // `second` sums the squares of what the parabola adds to the chord's slope, `third` of what
    // the cubic adds to the parabola's, both along the sections.
    double second = 0, third = 0;
    forPlacesBetween(spansOf(*sections[0]), [&](double at, double weight) {
        qxLinear::Vector bend, turn;
        double speed = 0;
        for (int k = 0; k < 4; ++k) {
            double place[2 * 5] = {};
            evaluate(views[k], at, 1, place);
            speed += zq_v_len(place + sections[0]->dim, sections[0]->dim);
            bend += qxLinear::Vector(place) * (parabola[k] - chord[k]);
            turn += qxLinear::Vector(place) * (cubic[k] - parabola[k]);
        }
        second += weight * speed * dot(bend, bend), third += weight * speed * dot(turn, turn);
    });
    // The sums are of squares, hence the root: with 1 and 4, half of the cubic's addition is
    // taken, which makes it as large as the parabola's. If it is no larger anyway it counts in
    // full, and 0 is never divided by 0.
    const double share = third > second ? std::sqrt(second / third) : 1;
    std::array<double, 4> shares{};
    for (int k = 0; k < 4; ++k) shares[k] = std::lerp(parabola[k], cubic[k], share);
    return shares;
}

/// How the surface leaves an end. Empty where there are too few sections to tell.
std::vector<double> wayFromEnd(const Rows& rows, std::span<const zq_spline* const> all, bool atEnd) {
    const EndSections end(rows, all, atEnd);
    const auto& sections = end.sections;
    const bool isPole = sections[0]->dim == 3 && isPoint(*sections[0]);
    // A pole makes do with three sections, other ends need four. The caller passes an empty result
    // on as a null pointer.
    if (sections.size() < (isPole ? 3 : 4)) return {};
    const std::array<double, 4> shares = sharesAtEnd(end);
    std::vector<double> way(rows.points.dim);
    // At a pole the way is built from the derivative in space, as a function of the place along
    // the sections. Other ends apply the same shares straight to the control points.
    if (isPole)
        way = wayFromPole(*sections[1], [&](double t) {
            qxLinear::Vector out;
            for (size_t k = 0; k < sections.size(); ++k)
                out += shares[k] * (pointAt(*sections[k], t) - qxLinear::Point());
            return out;
        });
    else
        for (size_t k = 0; k < sections.size(); ++k)
            zq_V_ApbB(way.data(), shares[k], sections[k]->cvs.data(), way.data(), rows.points.dim);
    // The shares count inwards, but at the far end v rises outwards, so the sign turns.
    if (atEnd)
        for (double& number : way) number = -number;
    return way;
}

/// `across` has whole rows as its points.
zq_surface* surfaceOf(const zq_spline& section, Polygon&& across, ZqForm form) {
    zq_surface* s = zq_bld_srf(section.dim, section.degree, across.degree, section.spans, across.spans,
                               section.rational, section.form, form);
    if (!s) return nullptr;
    // Knots and control points go in before the calls below that set forms and poles on the
    // surface. The rows already follow each other along v, so nothing is reordered.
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
    // With degree 1 the places themselves are the knots and the rows the control points: 4
    // sections make 3 spans and 4 knots.
    Polygon across{1, static_cast<int>(sections.size()) - 1, rows->points.dim, std::move(rows->places),
                   std::move(rows->points.values)};
    return surfaceOf(*sections[0], std::move(across), ZQ_FORM_OPEN);
}

zq_surface* zq_srf_cub_cmp_bs(std::span<const zq_spline* const> sections, bool closed, bool uniform) {
    const auto rows = rowsOf(sections, closed, uniform);
    if (!rows) return nullptr;
    if (closed)
        return surfaceOf(*sections[0], cubicThrough(rows->places, rows->points, true), ZQ_FORM_PERIODIC);
    // Named vectors, as `cubicThrough` gets just pointers to their numbers and these have to last
    // until it returns.
    const std::vector<double> start = wayFromEnd(*rows, sections, false),
                              end = wayFromEnd(*rows, sections, true);
    return surfaceOf(*sections[0],
                     cubicThrough(rows->places, rows->points, false, start.empty() ? nullptr : start.data(),
                                  end.empty() ? nullptr : end.data()),
                     ZQ_FORM_OPEN);
}

zq_surface* zq_srf_cub_cmp_bs_lsq(std::span<const zq_spline* const> sections, double tolerance,
                                  bool uniform) {
    const auto rows = rowsOf(sections, false, uniform);
    if (!rows || !(tolerance > 0)) return nullptr;
    const zq_spline& first = *sections[0];
    const int count = static_cast<int>(sections.size()), size = rows->points.dim;
    std::vector<double> row(size);
    // Tries few spans first, so the first success has the fewest. With two sections the loop
    // doesn't run, and the result is null.
    for (int spans = 1; spans < count - 1; ++spans) {
        Polygon across;
        across.degree = 3, across.spans = spans, across.size = size;
        // As many sections in every span
        for (int i = -2; i <= spans + 2; ++i) {
            const double at = std::clamp(static_cast<double>(i) / spans, 0.0, 1.0) * (count - 1);
            // Stops at the last section but one so that `before + 1` exists; the last knot then
            // comes out with a share of 1.
            const int before = std::min(static_cast<int>(at), count - 2);
            across.knots.push_back(std::lerp(rows->places[before], rows->places[before + 1], at - before));
        }
        across.cvs.resize(static_cast<size_t>(across.cvCount()) * size);
        // The end sections are met exactly: their rows are copied and held, and the rest is fitted
        // between them.
        std::copy_n(rows->points.point(0), size, across.cv(0));
        std::copy_n(rows->points.point(count - 1), size, across.cv(across.cvCount() - 1));
        NormalEquations equations(across, false);
        equations.hold(0), equations.hold(across.cvCount() - 1);
        for (int i = 0; i < count; ++i) equations.add(rows->places[i], 0, rows->points.point(i), 1);
        // A failed solve ends the search; larger numbers of spans aren't tried after it.
        if (!equations.solve(across)) return nullptr;

        // Compares control points instead of places on the curves. Without weights this bounds the
        // curves as well, since each of their points is a mean of control points whose shares
        // aren't negative and add up to 1.
        const auto passes = [&](int i) {
            evaluatePolygon(across, rows->places[i], row.data());
            const double* wanted = rows->points.point(i);
            for (int c = 0; c < size; c += first.stride()) {
                // Rational control points are stored multiplied by their weights, so both sides
                // are divided by their own before they are compared.
                const double isWeight = first.rational > 0 ? row[c + first.dim] : 1;
                const double weight = first.rational > 0 ? wanted[c + first.dim] : 1;
                double square = 0;
                for (int k = 0; k < first.dim; ++k) {
                    const double off = row[c + k] / isWeight - wanted[c + k] / weight;
                    square += off * off;
                }
                // Turned round like this, the test fails for NaN as well.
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
