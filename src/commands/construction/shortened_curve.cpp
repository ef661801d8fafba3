#include "commands/construction/shortened_curve.h"

#include <algorithm>
#include <cmath>

#include "application/tolerances.h"
#include "geometry/edits/reshape.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/transform.h"
#include "scene/shapes/geometry.h"
#include "shapes/curves/segments.h"

using Spline = ZqOwned<zq_spline>;

namespace {

const zq_spline* curveOf(const MoContact& contact) {
    const zq_spline* curve = DAG_get_spline_n(contact.node(), contact.contact().curveNumber);
    return curve && curve->spans > 0 ? curve : nullptr;
}
/// What others did to the curve meanwhile stays, and who hears of changes hears of none.
void reshape(const MoContact& contact, const zq_spline& shape) {
    const zq_spline* now = curveOf(contact);
    if (now && now->knots == shape.knots && now->cvs == shape.cvs) return;
    const Spline copy(zq_copy(&shape));
    MO_reshape_curve(contact.node(), contact.contact().curveNumber, *copy);
}

/// Whoever joins or turns a curve rounds its parameters.
bool isOneEnd(double a, double b) {
    return std::abs(a - b) < ZQ_tol_knot;
}

/// The same shape wherever both have parameters, whatever their knots are.
bool runTogether(const zq_spline& a, const zq_spline& b) {
    const double from = std::max(a.start(), b.start()), to = std::min(a.end(), b.end());
    constexpr int kPlaces = 10;
    for (int i = 0; i < kPlaces && to > from; ++i) {
        const double t = std::lerp(from, to, (i + 0.5) / kPlaces);
        if (distance(nurbs::pointAt(a, t), nurbs::pointAt(b, t)) > get_crv_fit_tolerance()) return false;
    }
    return true;
}

}  // namespace

void ShortenedCurve::takeOver(double* place) {
    const zq_spline* now = whose.isFreeCurve() ? curveOf(whose) : nullptr;
    if (!now) return;
    if (m_whole && m_trimmed && runTogether(*now, *m_trimmed)) {
        const zq_spline &before = *m_whole, &last = *m_trimmed;
        const bool isStart = m_cut < 0;
        const bool isOurs = isStart ? isOneEnd(now->start(), last.start()) : isOneEnd(now->end(), last.end());
        // What is left of a ring may go on beyond its end.
        if (isOurs && now->start() > std::min(before.start(), last.start()) - ZQ_tol_knot &&
            now->end() < std::max(before.end(), last.end()) + ZQ_tol_knot)
            return;
        if (isOurs) {  // it has been given back more than there was
            Spline joined(isStart ? zq_bs_trim(before.start(), now->start(), &before) : zq_copy(now));
            const Spline rest(isStart ? zq_copy(now) : zq_bs_trim(now->end(), before.end(), &before));
            if (joined && rest && zq_bs_tmerge(joined.get(), rest.get()) == 0) {
                m_whole = std::move(joined);
                return;
            }
        }
    }
    if (place && m_whole && !runTogether(*now, *m_whole))
        *place = std::lerp(now->start(), now->end(),
                           (*place - m_whole->start()) / (m_whole->end() - m_whole->start()));
    m_whole = Spline(zq_copy(now)), m_trimmed = {}, m_cut = 0;
}

Spline ShortenedCurve::inWorld() const {
    if (!whose.isFreeCurve()) return Spline(whose.xyzCurve(true) ? zq_copy(whose.xyzCurve(true)) : nullptr);
    if (!m_whole) return nullptr;
    Spline curve(zq_copy(m_whole.get()));
    double matrix[4][4];
    whose.instance().worldMatrixArray(matrix);
    zq_transform(curve.get(), matrix);
    if (whose.isReversed()) zq_bs_dir_rev(curve.get());
    return curve;
}

/// From the contact's way to that of the node's curve, and back.
void ShortenedCurve::turn(double& t, bool& keepsStart, std::optional<double>& corner) const {
    if (!whose.isReversed()) return;
    t = m_whole->start() + m_whole->end() - t;
    if (corner) corner = m_whole->start() + m_whole->end() - *corner;
    keepsStart = !keepsStart;
}

/// With an end of its own in place of the one that was cut; the other one may be another command's.
Spline ShortenedCurve::partOf(double t, bool keepsStart, std::optional<double> corner) const {
    if (corner) return partOfRing(t, keepsStart, *corner);
    const zq_spline &all = *m_whole, *now = curveOf(whose);
    // A first cut leaves what the same command has just cut off the other end.
    const bool isSameEnd = m_cut == 0 || m_cut == (keepsStart ? 1 : -1);
    const double from = isSameEnd ? std::max(all.start(), now->start()) : all.start(),
                 to = isSameEnd ? std::min(all.end(), now->end()) : all.end();
    // Where two commands meet, as with two arcs that leave nothing between them, it is as short as can be.
    double P[4], way[4];
    const double length = zq_eval_bs_1(t, &all, P, way) == 0 ? qxLinear::Vector(way).length() : 0;
    const double least = length > 0 ? get_crv_fit_tolerance() / length : 0;
    if (keepsStart && t > from - least) t = std::max(t, std::min(from + least, all.end()));
    if (!keepsStart && t < to + least) t = std::min(t, std::max(to - least, all.start()));
    return Spline(keepsStart ? zq_bs_trim(from, t, &all) : zq_bs_trim(t, to, &all));
}

/// Between the place and the corner, or where another command has cut it since.
Spline ShortenedCurve::partOfRing(double t, bool keepsStart, double corner) const {
    const zq_spline* now = curveOf(whose);
    if (m_trimmed && keepsStart && !isOneEnd(now->start(), m_trimmed->start())) corner = now->start();
    if (m_trimmed && !keepsStart && !isOneEnd(now->end(), m_trimmed->end())) corner = now->end();
    const double from = keepsStart ? corner : t, way = (keepsStart ? t : corner) - from,
                 period = m_whole->end() - m_whole->start();
    return Spline(MC_stretch_of(*m_whole, {from, from + way - period * (std::ceil(way / period) - 1)}));
}

bool ShortenedCurve::canShorten(double t, bool keepsStart, std::optional<double> corner) const {
    if (!m_whole || !whose.isFreeCurve()) return false;
    turn(t, keepsStart, corner);
    return partOf(t, keepsStart, corner) != nullptr;
}

bool ShortenedCurve::isSameAs(const ShortenedCurve& other) const {
    return whose.isFreeCurve() && other.whose.isFreeCurve() && whose.node() == other.whose.node() &&
           whose.contact().curveNumber == other.whose.contact().curveNumber;
}

bool ShortenedCurve::leavesOnePart(double t, bool keepsStart, const ShortenedCurve& other, double otherT,
                                   bool otherKeepsStart) const {
    if (!m_whole || !other.m_whole) return false;
    std::optional<double> none;
    turn(t, keepsStart, none), other.turn(otherT, otherKeepsStart, none);
    return keepsStart != otherKeepsStart && (keepsStart ? otherT < t : t < otherT);
}

bool ShortenedCurve::shorten(double t, bool keepsStart, std::optional<double> corner) {
    if (!m_whole || !whose.isFreeCurve()) return false;
    turn(t, keepsStart, corner);
    const Spline own = partOf(t, keepsStart, corner);
    if (!own) return false;
    reshape(whose, *own);
    m_trimmed = Spline(zq_copy(curveOf(whose)));
    m_cut = keepsStart ? 1 : -1;
    return true;
}

void ShortenedCurve::restore() {
    takeOver();
    if (!m_whole || !m_trimmed || !whose.isFreeCurve()) return;
    const bool keepsStart = m_cut > 0;
    const zq_spline *now = curveOf(whose), &last = *m_trimmed;
    const bool isRing = zq_q_bs_clsd(m_whole.get()) == 1;
    if (isRing && isOneEnd(now->start(), last.start()) && isOneEnd(now->end(), last.end())) {
        reshape(whose, *m_whole);
    } else {
        const zq_spline& all = isRing ? last : *m_whole;  // which goes round to where it begins
        const double end = keepsStart != isRing ? all.end() : all.start();
        if (const Spline back = partOf(end, keepsStart, isRing ? std::optional(end) : std::nullopt))
            reshape(whose, *back);
    }
    m_trimmed = {}, m_cut = 0;
}

void ShortenedCurve::follow(const NewParameters& now) {
    m_whole = now.shape(m_whole), m_trimmed = now.shape(m_trimmed);
    if (now.isReversed(false)) m_cut = -m_cut;
}
