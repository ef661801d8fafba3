/*
 * Replaces curves by ones with equally long spans where these stay within a tolerance. spreadKnots
 * cuts a curve at its breaks, tries fitEvenly on each piece with more and more spans, and joins
 * the pieces again. fitEvenly fixes three points at each end through holdEnd and finds those
 * between by least squares. Since the ends keep two derivatives, pieces fitted apart still join as
 * the curve did, up to the second.
 */
#include "shapes/networks/even_curves.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/basis.h"
#include "shapes/curves/segments.h"
#include "shapes/networks/graph.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

/// From the ends inwards: three points that give it the curve's place and first two derivatives there.
void holdEnd(const zq_spline& curve, bool atEnd, int degree, int spans, std::vector<Vector>& points) {
    const auto d = derivativesAt(curve, atEnd ? curve.end() : curve.start());
    const double length = curve.end() - curve.start(), step = (atEnd ? -1 : 1) * length / spans,
                 reach = std::min(spans, 2);  // in spans, of what the second derivative comes from
    const auto point = [&](size_t i) -> Vector& { return points[atEnd ? points.size() - 1 - i : i]; };
    const Vector first = step / degree * d[1];
    point(0) = d[0], point(1) = d[0] + first;
    // Solves the end derivatives of a clamped spline for its points. With degree 5 and 4 spans
    // over a length of 1, the step is 0.25, so point 1 is 0.05 d[1] further and point 2 another 2
    // * (0.05 d[1] + 0.003125 d[2]).
    point(2) = point(1) + reach * (first + step * step / (degree * (degree - 1)) * d[2]);
}

}  // namespace

double fitEvenly(const zq_spline& curve, int degree, int spans, ZqOwned<zq_spline>& even) {
    const double start = curve.start(), length = curve.end() - start;
    const auto at = [&](double share) { return derivativesAt(curve, start + share * length); };
    even.reset(zq_bld_bs(3, nullptr, nullptr, 0, degree, spans, 0, ZQ_FORM_OPEN));
    // The first `degree` knots lie at the start and as many at the end. With degree 5 and 2 spans,
    // knots 0 to 4 are the start, 5 the middle, the rest the end.
    for (int i = 0; i < even->knotCount(); ++i)
        even->knots[i] = start + length * std::clamp(i - degree + 1, 0, spans) / spans;
    std::vector<Vector> points(even->cvCount());
    for (const bool atEnd : {false, true}) holdEnd(curve, atEnd, degree, spans, points);
    constexpr int kHeld = 3;
    const int count = even->cvCount();
    // Six points are held, so degree 5 with a single span leaves none to fit and the ends alone
    // shape the curve.
    if (const int free = count - 2 * kHeld; free > 0) {
        const int places = 60 * spans;
        Eigen::MatrixXd factors = Eigen::MatrixXd::Zero(places, free), wanted(places, 3);
        for (int k = 0; k < places; ++k) {
            const double share = (k + 0.5) / places, t = start + share * length;
            const int span = nurbs::findSpan(even->knots.data(), degree, spans, t);
            double basis[nurbs::kMaxDegree + 1];
            nurbs::basisValues(even->knots.data(), degree, span, t, basis);
            // What the held points contribute is taken off the wanted place, so that only the free
            // ones are unknown.
            Vector rest = at(share)[0];
            for (int i = 0; i <= degree; ++i) {
                const int point = span + i;
                if (point >= kHeld && point < count - kHeld)
                    factors(k, point - kHeld) = basis[i];
                else
                    rest -= basis[i] * points[point];
            }
            for (int c = 0; c < 3; ++c) wanted(k, c) = rest[c];
        }
        const Eigen::MatrixXd found = factors.colPivHouseholderQr().solve(wanted);
        for (int i = 0; i < free; ++i) points[kHeld + i] = Vector(found(i, 0), found(i, 1), found(i, 2));
    }
    for (int i = 0; i < count; ++i) std::copy_n(points[i].data(), 3, even->cv(i));
    double off = 0;
    constexpr int kChecks = 200;
    for (int k = 0; k <= kChecks; ++k) {
        const auto there = at(double(k) / kChecks);
        // Only the distance sideways counts; a place that is merely ahead or behind along the
        // curve is no deviation.
        const Vector away = derivativesAt(*even, start + length * k / kChecks)[0] - there[0];
        off = std::max(off, (away - dot(away, there[1]) / there[1].length2() * there[1]).length());
    }
    return off;
}

void spreadKnots(ZqOwned<zq_spline>& curve, double tolerance) {
    constexpr int kLeastDegree = 5;  // both ends have three points then
    if (curve->degree < kLeastDegree || curve->spans < 2) return;
    std::vector<double> ends{curve->start()};
    for (const Crossing& its : breaksOf(*curve))
        ends.push_back(std::lerp(curve->start(), curve->end(), its.share));
    ends.push_back(curve->end());
    ZqOwned<zq_spline> whole;
    for (size_t i = 0; i + 1 < ends.size(); ++i) {
        ZqOwned<zq_spline> piece(MC_bs_segment(ends[i], ends[i + 1], curve.get()));
        if (!piece) return;
        // The fewest spans that follow the piece win. If even its own number doesn't do, the piece
        // stays as it was cut.
        for (int spans = 1; spans <= piece->spans; ++spans) {
            ZqOwned<zq_spline> even;
            if (fitEvenly(*piece, piece->degree, spans, even) > tolerance) continue;
            piece = std::move(even);
            break;
        }
        if (!whole)
            whole = std::move(piece);
        else if (zq_bs_tmerge(whole.get(), piece.get()) != 0)
            return;
    }
    constexpr double kNothing = 1e-6;
    if (ends.size() > 2) zq_bs_rem_kn_red(whole.get(), kNothing);  // it is as smooth there as before
    // Only here does the caller's curve change; where cutting or joining fails, it is left as it
    // was.
    curve = std::move(whole);
}

}  // namespace curvenet
