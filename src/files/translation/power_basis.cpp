#include "files/translation/power_basis.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "nurbs/build.h"
#include "nurbs/curves/bezier.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/binomials.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

using nurbs::binomial;

namespace {

constexpr int kHighestDegree = 32;

/// One polynomial in space among others: its terms, or its Bezier points, lie `step` numbers apart.
struct Terms {
    double* first;
    int degree, step;
    double* operator[](int k) const { return first + static_cast<ptrdiff_t>(k) * step; }
};

/// Bezier points become powers over a range of this length, counted from its start.
void toPowers(const Terms& terms, double length) {
    for (int c = 0; c < 3; ++c) {
        // Differences of differences, in place
        for (int level = 1; level <= terms.degree; ++level)
            for (int k = terms.degree; k >= level; --k) terms[k][c] -= terms[k - 1][c];
        for (int k = 1; k <= terms.degree; ++k)
            terms[k][c] *= binomial(terms.degree, k) / std::pow(length, k);
    }
}

void toBezier(const Terms& terms, double length) {
    for (int c = 0; c < 3; ++c) {
        for (int k = 1; k <= terms.degree; ++k)
            terms[k][c] *= std::pow(length, k) / binomial(terms.degree, k);
        for (int level = terms.degree; level >= 1; --level)
            for (int k = level; k <= terms.degree; ++k) terms[k][c] += terms[k - 1][c];
    }
}

void rescale(const Terms& terms, double factor) {
    for (int k = 1; k <= terms.degree; ++k)
        for (int c = 0; c < 3; ++c) terms[k][c] *= std::pow(factor, k);
}

Terms pieceOf(DT_PowerCurve& curve, int piece) {
    return {curve.at(piece, 0), curve.degree, 3};
}
/// Visits the polynomials of every patch in one direction, with the length of the patch there.
template <class Visit>
void forTerms(DT_PowerSurface& s, bool v, Visit visit) {
    for (int i = 0; i < s.piecesU(); ++i)
        for (int j = 0; j < s.piecesV(); ++j)
            if (v) {
                for (int k = 0; k <= s.degreeU; ++k)
                    visit(Terms{s.at(i, j, k, 0), s.degreeV, 3 * (s.degreeU + 1)},
                          s.breaksV[j + 1] - s.breaksV[j]);
            } else {
                for (int k = 0; k <= s.degreeV; ++k)
                    visit(Terms{s.at(i, j, 0, k), s.degreeU, 3}, s.breaksU[i + 1] - s.breaksU[i]);
            }
}

bool isSound(int degree, const std::vector<double>& breaks) {
    return degree >= 1 && degree <= kHighestDegree && breaks.size() >= 2 && qx::areFinite(breaks) &&
           std::ranges::adjacent_find(breaks, std::greater_equal()) == breaks.end();
}

/// The piece that a parameter lies in.
int pieceAt(const std::vector<double>& breaks, double t) {
    const auto inner = std::upper_bound(breaks.begin() + 1, breaks.end() - 1, t);
    return static_cast<int>(inner - breaks.begin()) - 1;
}

/// The r-th derivative of t^k.
double derivativeOfPower(double t, int k, int r) {
    double value = std::pow(t, k - r);
    for (int i = 0; i < r; ++i) value *= k - i;
    return value;
}

/// Every break as often as the degree.
void setFullKnots(std::vector<double>& knots, const std::vector<double>& breaks, int degree) {
    for (size_t i = 0; i < knots.size(); ++i) knots[i] = breaks[i / static_cast<size_t>(degree)];
}

/// Where the polynomials lead at the very end, as the terms of one more piece.
void addEnd(DT_PowerCurve& curve, double length) {
    const int last = curve.pieces() - 1;
    curve.coefficients.resize(curve.coefficients.size() + 3 * static_cast<size_t>(curve.degree + 1));
    for (int r = 0; r <= curve.degree; ++r)
        for (int k = r; k <= curve.degree; ++k)
            for (int c = 0; c < 3; ++c)
                curve.at(last + 1, r)[c] += binomial(k, r) * std::pow(length, k - r) * curve.at(last, k)[c];
}

void copyPoint(const double* cv, int dim, bool rational, double* out) {
    const double weight = rational ? cv[dim] : 1;
    for (int c = 0; c < std::min(dim, 3); ++c) out[c] = cv[c] / weight;
}

}  // namespace

void DT_evalPowerCurve(const DT_PowerCurve& curve, double t, double* out) {
    std::fill_n(out, 3 * (curve.degree + 1), 0);
    const int piece = pieceAt(curve.breaks, t);
    for (int r = 0; r <= curve.degree; ++r)
        for (int k = r; k <= curve.degree; ++k)
            for (int c = 0; c < 3; ++c)
                out[3 * r + c] += derivativeOfPower(t - curve.breaks[piece], k, r) * curve.at(piece, k)[c];
}

void DT_evalPowerSurface(const DT_PowerSurface& s, double u, double v, double* out) {
    std::fill_n(out, 3 * (s.degreeU + 1) * (s.degreeV + 1), 0);
    const int i = pieceAt(s.breaksU, u), j = pieceAt(s.breaksV, v);
    for (int r = 0; r <= s.degreeU; ++r)
        for (int q = 0; q <= s.degreeV; ++q, out += 3)
            for (int k = r; k <= s.degreeU; ++k)
                for (int l = q; l <= s.degreeV; ++l) {
                    const double factor =
                        derivativeOfPower(u - s.breaksU[i], k, r) * derivativeOfPower(v - s.breaksV[j], l, q);
                    for (int c = 0; c < 3; ++c) out[c] += factor * s.at(i, j, k, l)[c];
                }
}

void DT_uniformSegmentsToLocal(DT_PowerCurve& curve) {
    for (int i = 0; i < curve.pieces(); ++i)
        rescale(pieceOf(curve, i), 1 / (curve.breaks[i + 1] - curve.breaks[i]));
}

void DT_uniformSurfaceToLocal(DT_PowerSurface& surface) {
    for (const bool v : {false, true})
        forTerms(surface, v, [](const Terms& terms, double length) { rescale(terms, 1 / length); });
}

// ---- To splines

zq_spline* DT_powerToBsplineCurve(const DT_PowerCurve& given, bool smooth) {
    if (!isSound(given.degree, given.breaks)) return nullptr;
    const int m = given.degree, pieces = given.pieces();
    if (given.coefficients.size() < 3 * size_t(m + 1) * pieces) return nullptr;
    zq_spline* spline = zq_bld_bs(3, nullptr, nullptr, 0, m, m * (pieces - 1) + 1, 0, ZQ_FORM_INVALID);
    if (!spline) return nullptr;
    setFullKnots(spline->knots, given.breaks, m);
    DT_PowerCurve curve = given;
    for (int i = 0; i < pieces; ++i) {
        const Terms terms = pieceOf(curve, i);
        toBezier(terms, curve.breaks[i + 1] - curve.breaks[i]);
        for (int k = 0; k <= m; ++k) std::copy_n(terms[k], 3, spline->cv(i * m + k));
    }
    if (smooth) zq_bs_rem_kn_mult(spline);
    return spline;
}

zq_surface* DT_powerToBsplineSurface(const DT_PowerSurface& given, bool smooth) {
    if (!isSound(given.degreeU, given.breaksU) || !isSound(given.degreeV, given.breaksV)) return nullptr;
    const int mu = given.degreeU, mv = given.degreeV;
    if (given.coefficients.size() < 3 * size_t(mu + 1) * (mv + 1) * given.piecesU() * given.piecesV())
        return nullptr;
    zq_surface* surface = zq_bld_srf(3, mu, mv, mu * (given.piecesU() - 1) + 1,
                                     mv * (given.piecesV() - 1) + 1, 0, ZQ_FORM_INVALID, ZQ_FORM_INVALID);
    if (!surface) return nullptr;
    setFullKnots(surface->u.knots, given.breaksU, mu);
    setFullKnots(surface->v.knots, given.breaksV, mv);
    DT_PowerSurface s = given;
    for (const bool v : {false, true}) forTerms(s, v, toBezier);
    for (int i = 0; i < s.piecesU(); ++i)
        for (int j = 0; j < s.piecesV(); ++j)
            for (int k = 0; k <= mu; ++k)
                for (int l = 0; l <= mv; ++l)
                    std::copy_n(s.at(i, j, k, l), 3, surface->cv(i * mu + k, j * mv + l));
    if (smooth) zq_srf_rem_kn_red(surface, ZQ_tol_dist, 3);
    return surface;
}

// ---- And back

DT_PowerCurve DT_bsplineToPowerCurve(const zq_spline* spline, bool uniform) {
    DT_PowerCurve curve;
    if (!spline) return curve;
    const int m = curve.degree = spline->degree;
    const ZqOwned<zq_spline> piece(zq_bld_bs_Bez(spline->dim, m, spline->rational));
    double length = 1;
    for (int span = 0; span < spline->spans; ++span) {
        if (zq_bs_sp_to_Bez(spline, span, piece.get()) != 0) continue;
        curve.breaks.push_back(uniform ? static_cast<double>(curve.breaks.size()) : piece->start());
        curve.coefficients.resize(curve.coefficients.size() + 3 * size_t(m + 1));
        double* const terms = &curve.coefficients[curve.coefficients.size() - 3 * size_t(m + 1)];
        for (int k = 0; k <= m; ++k)
            copyPoint(piece->cv(k), piece->dim, piece->rational, terms + 3 * static_cast<ptrdiff_t>(k));
        if (!uniform) length = piece->end() - piece->start();
        toPowers({terms, m, 3}, length);
    }
    if (curve.breaks.empty()) return curve;
    curve.breaks.push_back(uniform ? static_cast<double>(curve.breaks.size()) : spline->end());
    addEnd(curve, length);
    return curve;
}

DT_PowerSurface DT_bsplineToPowerSurface(const zq_surface* surface, bool uniform) {
    DT_PowerSurface s;
    if (!surface) return s;
    s.degreeU = surface->u.degree, s.degreeV = surface->v.degree;
    const auto spansOf = [](const zq_surface::Direction& d, std::vector<double>& breaks) {
        std::vector<int> spans;
        for (int i = 0; i < d.spans; ++i)
            if (d.knots[d.degree - 1 + i] < d.knots[d.degree + i]) {
                spans.push_back(i);
                breaks.push_back(d.knots[d.degree - 1 + i]);
            }
        breaks.push_back(d.end());
        return spans;
    };
    const std::vector<int> spansU = spansOf(surface->u, s.breaksU), spansV = spansOf(surface->v, s.breaksV);
    s.coefficients.resize(3 * spansU.size() * spansV.size() * size_t(s.degreeU + 1) * (s.degreeV + 1));
    const ZqOwned<zq_surface> patch(zq_bld_srf_Bez(surface->dim, s.degreeU, s.degreeV, surface->rational));
    for (size_t i = 0; i < spansU.size(); ++i)
        for (size_t j = 0; j < spansV.size(); ++j) {
            if (zq_srf_sp_to_Bez(surface, spansU[i], spansV[j], patch.get()) != 0) continue;
            for (int k = 0; k <= s.degreeU; ++k)
                for (int l = 0; l <= s.degreeV; ++l)
                    copyPoint(patch->cv(k, l), patch->dim, patch->rational,
                              s.at(static_cast<int>(i), static_cast<int>(j), k, l));
        }
    if (uniform)
        for (auto* breaks : {&s.breaksU, &s.breaksV})
            for (size_t i = 0; i < breaks->size(); ++i) (*breaks)[i] = static_cast<double>(i);
    for (const bool v : {false, true}) forTerms(s, v, toPowers);
    return s;
}
