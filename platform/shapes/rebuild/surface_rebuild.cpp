#include "shapes/rebuild/surface_rebuild.h"

#include <algorithm>
#include <utility>

#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/weights.h"

using Direction = zq_surface::Direction;

namespace {

/// Weights are a function over the surface like any coordinate. False where they can't be had without some that are 0 or less.
bool giveWeights(zq_surface& to, const zq_surface& from) {
    const ZqOwned<zq_surface> weights(zq_srf_copy(&from));
    weights->rational = 0;
    weights->cvs.assign(weights->cvs.size() / 4 * 3, 0.0);
    for (size_t i = 0; 4 * i < from.cvs.size(); ++i) weights->cvs[3 * i] = from.cvs[4 * i + 3];
    double off = 0;
    const ZqOwned<zq_surface> fit = nurbs::fitLike(to, nurbs::functionOf(*weights), off);
    constexpr double kLeast = 1e-3;
    for (size_t i = 0; fit && i < fit->cvs.size(); i += 3)
        if (!(fit->cvs[i] > kLeast)) return false;
    if (!fit) return false;
    zq_srf_to_rat(&to);
    for (size_t i = 0; 4 * i < to.cvs.size(); ++i) to.cvs[4 * i + 3] = fit->cvs[3 * i];
    return true;
}

ZqOwned<zq_surface> rebuild(const zq_surface& surface, const Direction& u, const Direction& v,
                            double* deviation) {
    const ZqOwned<zq_surface> like(zq_bld_srf(3, u.degree, v.degree, u.spans, v.spans, 0, u.form, v.form));
    if (!like) return nullptr;
    like->u.knots = u.knots, like->v.knots = v.knots;
    double off = 0;
    ZqOwned<zq_surface> result = nurbs::fitLike(*like, nurbs::functionOf(surface), off);
    if (!result) return nullptr;
    // Weights are worth their while where they come nearer.
    constexpr double kSame = 1e-12;
    if (MS_query_rational(&surface, kSame) && giveWeights(*like, surface)) {
        double weightedOff = 0;
        ZqOwned<zq_surface> weighted = nurbs::fitLike(*like, nurbs::functionOf(surface), weightedOff);
        if (weighted && weightedOff < off) off = weightedOff, result = std::move(weighted);
    }
    if (surface.rational) zq_srf_to_rat(result.get());
    zq_set_formuv(result.get());
    if (deviation) *deviation = off;
    return result;
}

bool isUsable(const zq_surface* surface) {
    return nurbs::isSound(surface) && surface->dim == 3 && surface->rational >= 0;
}

}  // namespace

ZqOwned<zq_surface> MS_rebuild_srf_match(const zq_surface* surface, const zq_surface* other,
                                         double* deviation) {
    if (!isUsable(surface) || !isUsable(other)) return nullptr;
    const ZqOwned<zq_surface> moved(zq_srf_copy(surface));
    zq_srf_chv_lnu(moved.get(), other->u.start(), other->u.end());
    zq_srf_chv_lnv(moved.get(), other->v.start(), other->v.end());
    // A surface that doesn't run on into itself can't do so on the other's knots either.
    const auto directionFor = [](const Direction& own, Direction wanted) {
        if (wanted.form == ZQ_FORM_PERIODIC && own.form != ZQ_FORM_PERIODIC) wanted.form = ZQ_FORM_OPEN;
        return wanted;
    };
    return rebuild(*moved, directionFor(surface->u, other->u), directionFor(surface->v, other->v), deviation);
}

ZqOwned<zq_surface> MS_rebuild_srf_uniform(const zq_surface* surface, nurbs::EvenSpans u, nurbs::EvenSpans v,
                                           double* deviation) {
    if (!isUsable(surface)) return nullptr;
    return rebuild(*surface, nurbs::spacedEvenly(surface->u, u), nurbs::spacedEvenly(surface->v, v),
                   deviation);
}

ZqOwned<zq_surface> MS_remove_multiknots(const zq_surface* surface, bool inU, bool inV, double* deviation) {
    if (!isUsable(surface)) return nullptr;
    bool isSimple = true;
    const auto simple = [&](Direction d, bool wanted) {
        if (!wanted) return d;
        const auto first = d.knots.begin() + d.degree, last = d.knots.end() - d.degree;
        const auto end = std::unique(first, last);
        d.spans -= static_cast<int>(last - end);
        isSimple &= end == last;
        d.knots.erase(end, last);
        if (d.form == ZQ_FORM_PERIODIC) nurbs::repeatKnots(d.knots, d.degree, d.spans);
        return d;
    };
    const Direction u = simple(surface->u, inU), v = simple(surface->v, inV);
    if (deviation) *deviation = 0;
    return isSimple ? ZqOwned<zq_surface>(zq_srf_copy(surface)) : rebuild(*surface, u, v, deviation);
}
