/*
 * Puts surfaces on other knots by fitting them anew: those of another surface, even ones, or their
 * own with repeats taken out. The public functions check the input and choose the knots of both
 * directions, then rebuild does the work. It makes a pattern with these knots, fits it without
 * weights and perhaps again with weights, and keeps the nearer result. The seams come last, since
 * straightening them moves control points that a fit would set again.
 */
#include "shapes/rebuild/surface_rebuild.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/linear/points.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/weights.h"

using Direction = zq_surface::Direction;
using qxLinear::Vector;

namespace {

/// Weights are a function over the surface like any coordinate. False where they can't be had without some that are 0 or less.
bool giveWeights(zq_surface& to, const zq_surface& from) {
    // The copy becomes a surface without weights whose x is the old weight: the number at index 7
    // goes to index 3. `from` needs four numbers for each control point, so the caller has to ask
    // first whether it is rational.
    const ZqOwned<zq_surface> weights(zq_srf_copy(&from));
    weights->rational = 0;
    weights->cvs.assign(weights->cvs.size() / 4 * 3, 0.0);
    for (size_t i = 0; 4 * i < from.cvs.size(); ++i) weights->cvs[3 * i] = from.cvs[4 * i + 3];
    double off = 0;
    const ZqOwned<zq_surface> fit = nurbs::fitLike(to, nurbs::functionOf(*weights), off);
    constexpr double kLeast = 1e-3;
    // Negated, so that NaN is turned down as well. All weights are looked at before `to` is
    // touched, so it stays as it was on false.
    for (size_t i = 0; fit && i < fit->cvs.size(); i += 3)
        if (!(fit->cvs[i] > kLeast)) return false;
    if (!fit) return false;
    zq_srf_to_rat(&to);
    for (size_t i = 0; 4 * i < to.cvs.size(); ++i) to.cvs[4 * i + 3] = fit->cvs[3 * i];
    return true;
}

/// The slopes of the edges stay, for neighbours to stay joined, unless the inside suffers from that: a few spans can't follow both.
ZqOwned<zq_surface> nearest(const zq_surface& like, const zq_surface& surface, double tolerance,
                            double& off) {
    ZqOwned<zq_surface> joined = nurbs::fitLike(like, nurbs::functionOf(surface), off);
    if (!joined || off <= tolerance) return joined;
    constexpr double kSuffers = 1.5;
    double freeOff = 0;
    ZqOwned<zq_surface> free = nurbs::fitLike(like, nurbs::functionOf(surface), freeOff, false);
    // With 0.03 off while the slopes are kept, a free fit at 0.01 is taken, as 0.015 is less. One
    // at 0.025 is not, as 0.0375 is more.
    if (!free || kSuffers * freeOff > off) return joined;
    off = freeOff;
    return free;
}

ZqOwned<zq_surface> rebuild(const zq_surface& surface, const Direction& u, const Direction& v,
                            double tolerance, double* deviation, Weights weights = Weights::WhereTheyHelp) {
    if ((surface.u.form > ZQ_FORM_OPEN && !nurbs::canGoRound(u)) ||
        (surface.v.form > ZQ_FORM_OPEN && !nurbs::canGoRound(v)))
        return nullptr;
    // Only a pattern for the fits: its knots are overwritten below, and it is never the result
    // itself, but weights put into it shape the second fit.
    const ZqOwned<zq_surface> like(zq_bld_srf(3, u.degree, v.degree, u.spans, v.spans, 0, u.form, v.form));
    if (!like) return nullptr;
    like->u.knots = u.knots, like->v.knots = v.knots;
    double off = 0;
    // Without weights, only rings of few spans suffer so much from their slopes that another fit is worth its time.
    constexpr int kFewSpans = 8;
    const auto isShortRing = [](const Direction& own, const Direction& wanted) {
        return own.form > ZQ_FORM_OPEN && wanted.spans < kFewSpans;
    };
    const bool mayHaveWeights = weights == Weights::WhereTheyHelp;
    const bool keepsSlopes = !mayHaveWeights && !isShortRing(surface.u, u) && !isShortRing(surface.v, v);
    // An endless tolerance makes nearest return its first fit at once. Without weights, a ring
    // that is to have 6 spans may still give up its slopes; one with 8 no longer counts as short.
    ZqOwned<zq_surface> result = nearest(*like, surface, keepsSlopes ? HUGE_VAL : tolerance, off);
    if (!result) return nullptr;
    // Weights are worth their while where they come nearer.
    constexpr double kSame = 1e-12;
    // giveWeights changes the pattern itself, so the fit without weights has to be done by now. If
    // it fails, that first result stands.
    if (mayHaveWeights && MS_query_rational(&surface, kSame) && giveWeights(*like, surface)) {
        double weightedOff = 0;
        ZqOwned<zq_surface> weighted = nearest(*like, surface, tolerance, weightedOff);
        if (weighted && weightedOff < off) off = weightedOff, result = std::move(weighted);
    }
    if (mayHaveWeights && surface.rational) zq_srf_to_rat(result.get());
    MS_smooth_seams(*result, surface);
    zq_set_formuv(result.get());
    if (deviation) *deviation = off;
    return result;
}

/// Between the ends of u, or of v.
bool isSmoothRing(const zq_surface& surface, bool v) {
    constexpr int kPlaces = 16;
    constexpr double kSameWay = 1e-6;  // 1 less the cosine: a twelfth of a degree
    const Direction &across = nurbs::directionOf(surface, v), &along = nurbs::directionOf(surface, !v);
    for (int i = 0; i <= kPlaces; ++i) {
        const double t = std::lerp(along.start(), along.end(), double(i) / kPlaces);
        Vector places[2], ways[2], aside;
        for (const int atEnd : {0, 1}) {
            const double end = atEnd ? across.end() : across.start();
            // For v the fixed end is the second parameter, and the slope across the seam is the
            // one by that parameter, so both pairs swap together.
            if (zq_eval2_1(v ? t : end, v ? end : t, &surface, places[atEnd].data(),
                           (v ? aside : ways[atEnd]).data(), (v ? ways[atEnd] : aside).data()) != 0)
                return false;
        }
        if ((places[0] - places[1]).length() > ZQ_tol_dist) return false;
        const double lengths = ways[0].length() * ways[1].length();  // next to nothing in a pole
        // Multiplying by the lengths avoids a division by 0. With slopes of length 2 and 3 the dot
        // product has to reach 5.999994.
        if (dot(ways[0], ways[1]) < (1 - kSameWay) * lengths && lengths > ZQ_tol_dist * ZQ_tol_dist)
            return false;
    }
    return true;
}

bool isUsable(const zq_surface* surface) {
    return nurbs::isSound(surface) && surface->dim == 3 && surface->rational >= 0;
}

}  // namespace

ZqOwned<zq_surface> MS_rebuild_srf_match(const zq_surface* surface, const zq_surface* other, double tolerance,
                                         double* deviation) {
    if (!isUsable(surface) || !isUsable(other)) return nullptr;
    // Fits compare at equal parameters, so a copy first takes the domain of the other surface:
    // from 0 to 1 onto 0 to 10, what was at 0.5 comes to lie at 5.
    const ZqOwned<zq_surface> moved(zq_srf_copy(surface));
    zq_srf_chv_lnu(moved.get(), other->u.start(), other->u.end());
    zq_srf_chv_lnv(moved.get(), other->v.start(), other->v.end());
    // A surface that doesn't run on into itself can't do so on the other's knots either.
    const auto directionFor = [](const Direction& own, Direction wanted) {
        if (wanted.form == ZQ_FORM_PERIODIC && own.form != ZQ_FORM_PERIODIC) wanted.form = ZQ_FORM_OPEN;
        return wanted;
    };
    return rebuild(*moved, directionFor(surface->u, other->u), directionFor(surface->v, other->v), tolerance,
                   deviation);
}

ZqOwned<zq_surface> MS_rebuild_srf_uniform(const zq_surface* surface, nurbs::EvenSpans u, nurbs::EvenSpans v,
                                           double tolerance, double* deviation, Weights weights) {
    if (!isUsable(surface)) return nullptr;
    return rebuild(*surface, nurbs::spacedEvenly(surface->u, u), nurbs::spacedEvenly(surface->v, v),
                   tolerance, deviation, weights);
}

ZqOwned<zq_surface> MS_remove_multiknots(const zq_surface* surface, bool inU, bool inV, double tolerance,
                                         double* deviation) {
    if (!isUsable(surface)) return nullptr;
    bool isSimple = true;
    const auto simple = [&](Direction d, bool wanted) {
        if (!wanted) return d;
        // Only knots between the ends are thinned; the repeats at the ends belong there. With
        // degree 3, 0 0 0 1 1 2 3 3 3 becomes 0 0 0 1 2 3 3 3, one span less.
        const auto first = d.knots.begin() + d.degree, last = d.knots.end() - d.degree;
        const auto end = std::unique(first, last);
        d.spans -= static_cast<int>(last - end);
        // Has to be asked before erase, which makes `last` invalid.
        isSimple &= end == last;
        d.knots.erase(end, last);
        // Past its ends a periodic direction repeats the spacing from within, which has just
        // changed.
        if (d.form == ZQ_FORM_PERIODIC) nurbs::repeatKnots(d.knots, d.degree, d.spans);
        return d;
    };
    const Direction u = simple(surface->u, inU), v = simple(surface->v, inV);
    if (deviation) *deviation = 0;
    return isSimple ? ZqOwned<zq_surface>(zq_srf_copy(surface))
                    : rebuild(*surface, u, v, tolerance, deviation);
}

void MS_smooth_seams(zq_surface& surface, const zq_surface& like) {
    const auto smooth = [&](bool v) {
        const Direction &across = nurbs::directionOf(surface, v), &along = nurbs::directionOf(surface, !v);
        const int last = across.cvCount() - 1;
        // Rows 1 and last - 1 get moved, and from last = 4 on there is a row between them that
        // stays. A periodic direction already runs on by itself.
        if (across.degree < 2 || last < 4 || across.form == ZQ_FORM_PERIODIC) return;
        const auto cvAt = [&](int row, int i) { return v ? surface.cv(i, row) : surface.cv(row, i); };
        // Control points are kept multiplied by their weights, so lengths and directions need the
        // division; writing back multiplies again.
        const auto placeAt = [&](int row, int i) {
            return Vector(cvAt(row, i)) / surface.weightOf(cvAt(row, i));
        };
        for (int i = 0; i < along.cvCount(); ++i) {
            const Vector start = placeAt(0, i), end = placeAt(last, i);
            const Vector leaving = placeAt(1, i) - start, arriving = end - placeAt(last - 1, i);
            const double lengths[] = {leaving.length(), arriving.length()};
            if (!(std::min(lengths[0], lengths[1]) > ZQ_tol_dist)) continue;
            // Unit vectors add up to the way halfway between both, whatever their lengths. Each
            // neighbour keeps its own distance: leaving by 2 along x and arriving by 1 along y,
            // both go onto the diagonal, 2 after the seam and 1 before it.
            Vector way = leaving / lengths[0] + arriving / lengths[1];
            if (!way.normalize()) continue;
            for (const int atEnd : {0, 1}) {
                const Vector place = atEnd ? end - way * lengths[1] : start + way * lengths[0];
                double* const cv = cvAt(atEnd ? last - 1 : 1, i);
                for (int c = 0; c < 3; ++c) cv[c] = place[c] * surface.weightOf(cv);
            }
        }
    };
    // Asked of `like`, not of the surface that is being changed, and once for all rounds.
    const bool areSmooth[] = {isSmoothRing(like, false), isSmoothRing(like, true)};
    constexpr int kRounds = 3;  // where both are, each moves the other's corners a little
    for (int round = 0; round < kRounds; ++round)
        for (const bool v : {false, true})
            if (areSmooth[v]) smooth(v);
    zq_boxdel(&surface);
}
