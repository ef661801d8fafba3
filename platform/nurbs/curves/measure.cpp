// Arc lengths by Gauss's rule, halved where it isn't sure, span by span: the speed is smooth within each. The lengths of spans
// are kept with the spline, so that a parameter at a length costs one search among them and a few Newton steps.
#include "nurbs/curves/measure.h"

#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"

using namespace nurbs;

namespace {

using Lengths = std::vector<double>;

/// Far from the origin the speed is a small difference of large numbers: no length in the span is known any better.
double noiseIn(const SplineView& s, int span) {
    // Degree + 1 control points shape a span, and `reach` becomes the largest coordinate among
    // them in real space, so the weight is divided out. A weight of 0 counts as 1, which keeps the
    // division finite.
    double reach = 0;
    for (int i = span; i <= span + s.degree; ++i) {
        const double* cv = s.cvs + static_cast<size_t>(i) * s.stride;
        const double weight = s.stride > s.dim && cv[s.dim] != 0 ? std::abs(cv[s.dim]) : 1;
        for (int c = 0; c < s.dim; ++c) reach = std::max(reach, std::abs(cv[c]) / weight);
    }
    // Degree 3 with coordinates up to 1000 gives 1e-15 * 3 * 1000 = 3e-12, an absolute length that
    // serves as the tolerance below.
    constexpr double kNoise = 1e-15;
    return kNoise * s.degree * reach;
}

/// The length within one span.
double lengthIn(const SplineView& s, double a, double b) {
    // Spans between coinciding knots end here with 0, and so does a NaN bound, since the
    // comparison is negated.
    if (!(a < b)) return 0;
    // The span doesn't change on the way: its end belongs to it.
    const auto speed = [&](double t) {
        // The point comes first and the derivative behind it, `dim` numbers each, so there is room
        // for 5 dimensions. The derivative starts at values[s.dim].
        double values[2 * 5];
        evaluate(s, t, 1, values, Side::Right);
        double sum = 0;
        for (int c = 0; c < s.dim; ++c) sum += values[s.dim + c] * values[s.dim + c];
        return std::sqrt(sum);
    };
    // Looked up in the middle, because a and b may be knots, where two spans meet. Both must
    // belong to the same span.
    const int span = findSpan(s.knots, s.degree, s.spans, 0.5 * (a + b));
    // The first control point replaces the starting values, otherwise a 1 that no weight has would
    // take part in the ratio.
    double least = 1, most = 1;
    for (int i = span; i <= span + s.degree; ++i) {
        const double* cv = s.cvs + static_cast<size_t>(i) * s.stride;
        const double weight = s.stride > s.dim && cv[s.dim] != 0 ? std::abs(cv[s.dim]) : 1;
        least = i == span ? weight : std::min(least, weight),
        most = i == span ? weight : std::max(most, weight);
    }
    const double tolerance = noiseIn(s, span);
    // Up to a ratio of 100 the adaptive rule is left to cope alone, in one call.
    if (most <= 100 * least) return integrate(speed, a, b, tolerance);

    // Weights of very different size squeeze most of the way into a tiny part of the span, near one of its ends, where no
    // sample would find it. Pieces that shrink towards both ends do.
    const double start = s.knots[s.degree - 1 + span], end = s.knots[s.degree + span];
    // One step for each factor of 4 in the ratio, and two to spare: for 1000 that is 2 + 4 = 6,
    // for breaks from i = -6 to 6 and a last piece up to b. The cap at 1e15 holds the steps to 26.
    const int steps = 2 + static_cast<int>(std::log(std::min(most / least, 1e15)) / std::log(4));
    double sum = 0, from = a;
    for (int i = -steps; i <= steps + 1; ++i) {
        // Breaks lie at the share odds / (1 + odds) of the whole span: 0.2 for i = -1, 0.5 for 0,
        // 0.8 for 1, ever denser towards both ends. They are laid from the span's ends and not
        // from a and b, since the crowding belongs to the span, whichever part of it is measured.
        const double odds = std::pow(4.0, i),
                     to = i > steps ? b : std::min(b, start + (end - start) * odds / (1 + odds));
        // Breaks before a are passed over, as is whatever follows once b is reached.
        if (to <= from) continue;
        sum += integrate(speed, from, to, tolerance);
        from = to;
    }
    return sum;
}

// The first span starts at knot degree - 1, as ends carry `degree` equal knots and not one more.
// Passing `spans` itself is allowed and gives the end of the last span, which callers use for span
// + 1.
double spanStart(const zq_spline& s, int span) {
    return s.knots[s.degree - 1 + span];
}

/// Measured once and kept. Two threads may measure at once; the first result stays.
const Lengths* lengthsOf(const zq_spline* s) {
    // Null is how callers learn that a spline can't be measured; they turn it into their error.
    if (!isSound(s)) return nullptr;
    if (const Lengths* kept = s->spanLengths.load(std::memory_order_acquire)) return kept;
    // Filled completely before it is published below, so that another thread sees either nothing
    // or all lengths.
    auto made = std::make_unique<Lengths>(s->spans);
    const SplineView view(*s);
    for (int i = 0; i < s->spans; ++i) (*made)[i] = lengthIn(view, spanStart(*s, i), spanStart(*s, i + 1));
    Lengths* first = nullptr;
    // If another thread was first, the exchange fails and puts that thread's vector into `first`,
    // while `made` frees its own. Ownership passes to the spline only on success; the result is
    // valid until zq_sub_str_clr drops it.
    return s->spanLengths.compare_exchange_strong(first, made.get()) ? made.release() : first;
}

double total(const Lengths& lengths) {
    double sum = 0;
    for (const double length : lengths) sum += length;
    return sum;
}

/// The parameter at a length from the start of a span: Newton's steps, kept between bounds that close in.
double parameterIn(const zq_spline& s, int span, double length, double spanLength) {
    const SplineView view(s);
    double low = spanStart(s, span), high = spanStart(s, span + 1);
    // Clamping first means that the steps below start with a length strictly inside a span that
    // isn't empty, so the division by spanLength is sound.
    if (length <= 0 || !(low < high)) return low;
    if (length >= spanLength) return high;
    // A miss below this is rounding in the measurement itself; asking for less would make the
    // steps chase noise.
    const double near = std::max(kLastDigit * spanLength, noiseIn(view, span));
    // The first guess takes the speed for constant: in a span from 2 to 4 of length 10, a length
    // of 2.5 starts at 2 + 2 * 0.25 = 2.5. `measured` is kept equal to the length from the span's
    // start to measuredTo.
    double t = low + (high - low) * (length / spanLength), measuredTo = low, measured = 0;
    // Even if every step had to halve, 60 of them would narrow the bounds by a factor of about
    // 1e18, more than a double can tell apart.
    for (int i = 0; i < 60; ++i) {
        // Only the stretch between the last two parameters is integrated, added when going forward
        // and taken off when going back.
        measured += t > measuredTo ? lengthIn(view, measuredTo, t) : -lengthIn(view, t, measuredTo);
        measuredTo = t;
        const double miss = measured - length;
        // Length never falls as t grows, so a t that measures too much bounds the answer from
        // above, and one that measures too little from below.
        if (std::abs(miss) <= near) break;
        (miss > 0 ? high : low) = t;
        double values[2 * 5], speed = 0;
        evaluate(view, t, 1, values);
        for (int c = 0; c < view.dim; ++c) speed = std::hypot(speed, values[view.dim + c]);
        // The derivative of the length is the speed, hence the division. Where the curve stands
        // still, `low` is taken, which isn't strictly between the bounds and so leads to halving
        // in the next line.
        double next = speed > 0 ? t - miss / speed : low;
        if (!(next > low && next < high)) next = (low + high) / 2;
        const bool isSame = std::abs(next - t) <= kLastDigit * std::abs(t);  // but for the last digit
        t = next;
        if (isSame) break;
    }
    return t;
}

/// Where a length from the start of a spline, or of the whole chain it begins, leads.
struct Place {
    const zq_spline* spline = nullptr;  ///< null: nothing to measure
    double t = 0;
    int end = 0;  ///< -1 at the start, 1 at the end

    // The point is evaluated only when asked for, and a failure there counts as not found. 0 is
    // returned for a place inside as well as for a failure: `error` alone tells them apart, and
    // `parameter` is left untouched then.
    int answer(double* point, double* parameter, int* error) const {
        const bool found = spline && (!point || zq_eval_bs_0(t, spline, point) == 0);
        if (error) *error = found ? 0 : -1;
        if (found && parameter) *parameter = t;
        return found ? end : 0;
    }
};

// Walks the spans and takes off their lengths until what is left fits into one; with `chain` it
// goes on through the following pieces up to the last before `first`.
Place placeAt(const zq_spline* first, bool chain, double length) {
    // NaN is less than no span's length, so it would run through and come out as the end.
    if (std::isnan(length)) return {};
    const zq_spline* piece = first;
    do {
        const Lengths* lengths = lengthsOf(piece);
        if (!lengths) return {};
        // Tested on the first piece only: further on, a remainder of 0 means a joint, which is
        // inside the chain and not its start.
        if (piece == first && length <= 0) return {piece, piece->start(), -1};
        // With spans of length 3 and 4, a length of 5 doesn't fit the first, leaves 2 and lands in
        // the second. A length of exactly 3 leaves 0 and gives the start of the second.
        for (int i = 0; i < piece->spans; length -= (*lengths)[i++])
            if (length < (*lengths)[i]) return {piece, parameterIn(*piece, i, length, (*lengths)[i]), 0};
        if (!chain || piece->next == first) return {piece, piece->end(), 1};
        piece = piece->next;
    } while (true);
}

}  // namespace

// First one thread walks the curve and assigns lengths to spans, then the Newton steps, the costly
// part, run in parallel.
std::vector<LengthPlace> nurbs::placesAtLengths(const zq_curve* curve, std::span<const double> lengths) {
    struct InSpan {
        int span;
        double length, whole;
    };
    std::vector<LengthPlace> places;
    // Grows together with `places`, so found[i] describes places[i]. Places at the end of the
    // curve have no entry here.
    std::vector<InSpan> found;
    const zq_spline* piece = curve ? curve->first : nullptr;
    // The length of all spans already behind.
    double passed = 0;
    while (piece && places.size() < lengths.size()) {
        const Lengths* spans = lengthsOf(piece);
        if (!spans) return {};
        const bool isLast = piece->next == curve->first;
        // As the lengths ascend, the walk never has to go back. A length below 0 falls into the
        // first span with a negative remainder, which parameterIn turns into the span's start.
        for (int i = 0; i < piece->spans; passed += (*spans)[i++])
            while (places.size() < lengths.size() && lengths[places.size()] - passed < (*spans)[i]) {
                found.push_back({i, lengths[places.size()] - passed, (*spans)[i]});
                places.push_back({piece, 0});
            }
        // What is left lies at or beyond the end. Filling up here also ends the loop.
        if (isLast) places.resize(lengths.size(), {piece, piece->end()});
        piece = piece->next;
    }
    constexpr size_t kGrain = 16;
    // Needs no lock: each call writes its own element, and the vectors no longer grow.
    qxUtil::parallelFor(found.size(), kGrain, [&](size_t i) {
        places[i].t = parameterIn(*places[i].piece, found[i].span, found[i].length, found[i].whole);
    });
    return places;
}

namespace {

// Callers may pass a pointer for `measured`: null then means failure.
double answer(double length, bool measured, int* error) {
    if (error) *error = measured ? 0 : -1;
    return measured ? length : 0;
}

/// From the start of a sound spline to t.
double lengthTo(const zq_spline& s, const Lengths& lengths, double t) {
    // Spans that end by t come from the kept lengths, and just the one that t cuts is integrated.
    // A t before the start gives 0, one beyond the end the whole length.
    double sum = 0;
    for (int i = 0; i < s.spans && spanStart(s, i) < t; ++i)
        sum += spanStart(s, i + 1) <= t ? lengths[i] : lengthIn(SplineView(s), spanStart(s, i), t);
    return sum;
}

}  // namespace

double zq_len_bs(const zq_spline* spline, double, int* error) {
    const Lengths* lengths = lengthsOf(spline);
    return answer(lengths ? total(*lengths) : 0, lengths, error);
}

double zq_len_crv(const zq_curve* curve, double, int* error) {
    const zq_spline* first = curve ? curve->first : nullptr;
    double sum = 0;
    for (const zq_spline* piece = first; piece; piece = piece->next == first ? nullptr : piece->next) {
        const Lengths* lengths = lengthsOf(piece);
        // One unusable piece fails the whole curve, so that no partial sum is taken for its
        // length.
        if (!lengths) return answer(0, false, error);
        sum += total(*lengths);
    }
    return answer(sum, first, error);
}

double zq_area_crv(const zq_curve* curve, const double* normal, double tolerance, int* error) {
    double origin[5] = {}, end[5];
    // The ends must meet within ZQ_tol_dist, for only then do the triangles swept from the start
    // add up to the enclosed area.
    const bool isClosed = curve && curve->dim == 3 && normal && zq_set_pt_soe_crv(curve, 0, origin) == 0 &&
                          zq_set_pt_soe_crv(curve, 1, end) == 0 && zq_q_dist(origin, end, ZQ_tol_dist, 3);
    if (!isClosed) return answer(0, false, error);
    double area = 0;
    const zq_spline* piece = curve->first;
    do {
        if (!isSound(piece)) return answer(0, false, error);
        const SplineView view(*piece);
        // What the line from the origin sweeps over
        const auto sweep = [&](double t) {
            // Half the cross product of the arm and the derivative is the rate at which area is
            // swept: an arm (1, 0, 0) and a derivative (0, 2, 0) give 1 about the z axis.
            double values[2 * 5], arm[3], cross[3];
            evaluate(view, t, 1, values);
            zq_V_AmB(values, origin, arm, 3);
            zq_V_AxB(arm, values + 3, cross);
            return zq_v_dot(cross, normal, 3) / 2;
        };
        // The tolerance is shared out among the spans of a piece, not among the pieces.
        for (int i = 0; i < piece->spans; ++i)
            if (spanStart(*piece, i) < spanStart(*piece, i + 1))
                area += integrate(sweep, spanStart(*piece, i), spanStart(*piece, i + 1),
                                  tolerance / piece->spans);
        piece = piece->next;
    } while (piece && piece != curve->first);
    // A curve that runs clockwise about the normal sums to a negative area.
    return answer(std::abs(area), true, error);
}

// Measures afresh, without reading or filling the kept lengths of the spline.
double zq_len_sp(const zq_spline* spline, int span, double, int* error) {
    if (!isSound(spline) || span < 0 || span >= spline->spans) return answer(0, false, error);
    return answer(lengthIn(SplineView(*spline), spanStart(*spline, span), spanStart(*spline, span + 1)), true,
                  error);
}

double zq_len_seg_Rom(const zq_spline* spline, double t0, double t1, double) {
    const Lengths* lengths = lengthsOf(spline);
    return lengths ? std::abs(lengthTo(*spline, *lengths, t1) - lengthTo(*spline, *lengths, t0)) : 0;
}

double zq_crvd_fs_bs(const zq_spline* spline, double t, double, int* error) {
    // With a NaN, lengthTo would stop at once and its 0 would look like a valid length.
    const Lengths* lengths = std::isnan(t) ? nullptr : lengthsOf(spline);
    return answer(lengths ? lengthTo(*spline, *lengths, t) : 0, lengths, error);
}

double zq_crvd_fs_crv(const zq_curve* curve, double t, double, int* error) {
    const zq_spline* first = curve ? curve->first : nullptr;
    double sum = 0;
    for (const zq_spline* piece = first; piece; piece = piece->next == first ? nullptr : piece->next) {
        const Lengths* lengths = std::isnan(t) ? nullptr : lengthsOf(piece);
        if (!lengths) return answer(0, false, error);
        sum += lengthTo(*piece, *lengths, t);
        // Pieces that end before t count in full. This takes the parameters to go on ascending
        // from piece to piece.
        if (t <= piece->end()) break;
    }
    return answer(sum, first, error);
}

int zq_crvp_fs_bs(const zq_spline* spline, double length, double, double* point, double* t, int* error) {
    return placeAt(spline, false, length).answer(point, t, error);
}

int zq_crvp_fs_crv(const zq_curve* curve, double length, double, double* point, double* t, int* error) {
    return placeAt(curve ? curve->first : nullptr, true, length).answer(point, t, error);
}

int zq_crvp_fs_sp(const zq_spline* spline, int span, double length, double, double* point, double* t,
                  int* error) {
    int failed = 0;
    const double whole = zq_len_sp(spline, span, 0, &failed);
    // A Place without a spline reports the failure.
    if (failed || std::isnan(length)) return Place{}.answer(point, t, error);
    // The comparison gives 1 at or behind the end and 0 inside. In an empty span, any length above
    // 0 counts as the end.
    const int end = length <= 0 ? -1 : length >= whole;
    return Place{spline, parameterIn(*spline, span, length, whole), end}.answer(point, t, error);
}

int zq_crvp_fract_bs(const zq_spline* spline, double fraction, double tolerance, double* point, double* t,
                     int* error) {
    // The error of the measuring isn't asked for here: an unusable spline fails again in the outer
    // call, which reports it.
    return zq_crvp_fs_bs(spline, fraction * zq_len_bs(spline, tolerance), tolerance, point, t, error);
}

int zq_crvp_fract_crv(const zq_curve* curve, double fraction, double tolerance, double* point, double* t,
                      int* error) {
    return zq_crvp_fs_crv(curve, fraction * zq_len_crv(curve, tolerance), tolerance, point, t, error);
}

// Looks without measuring. The vector still belongs to the spline.
const std::vector<double>* zq_sub_str_get(const zq_spline* spline) {
    return spline ? spline->spanLengths.load(std::memory_order_acquire) : nullptr;
}

// Pointers that zq_sub_str_get or a measurement gave out dangle afterwards, so nobody may be using
// them at that time.
void zq_sub_str_clr(zq_spline* spline) {
    if (spline) delete spline->spanLengths.exchange(nullptr);
}

int zq_bs_Bez_to_pc_al(zq_spline* spline, double wanted) {
    const Lengths* lengths = lengthsOf(spline);
    if (!lengths || !(wanted > 0) || !zq_q_bs_mek(spline)) return -1;
    const double scale = wanted / total(*lengths);
    // A spline of length 0 makes the scale infinite and is refused.
    if (!std::isfinite(scale)) return -1;
    // The new knots are built aside and swapped in at the end, so a refusal leaves the spline as
    // it was.
    std::vector<double> knots(spline->degree, 0.0);
    for (int i = 0; i < spline->spans; ++i) {
        const double before = spanStart(*spline, i), end = spanStart(*spline, i + 1);
        // Spans may be stretched independently only where at least `degree` knots coincide between
        // them; with fewer, the shape would change. Joints between empty spans are passed over,
        // and the outer end isn't a joint.
        const bool joint = i + 1 < spline->spans && end > before;
        if (joint && std::count(spline->knots.begin(), spline->knots.end(), end) < spline->degree) return -1;
        // Degree 2, lengths 3, 0 and 1, and 8 wanted: the scale is 2 and the knots become 0 0 6 6
        // 8, then one more 8. The empty span repeats its knot, which keeps the multiplicity.
        knots.push_back(knots.back() + (*lengths)[i] * scale);
    }
    // Rounding in the running sum must not leave the last span's end beside the closing knots that
    // follow.
    knots.back() = wanted;
    knots.resize(spline->knots.size(), wanted);
    // The kept span lengths remain right, as only the parameter changes and not the shape.
    spline->knots.swap(knots);
    return 0;
}

double zq_integ_fn(double (*function)(double), double a, double b, double tolerance, int* error) {
    if (!function || !std::isfinite(a) || !std::isfinite(b)) return answer(0, false, error);
    const double result = integrate(function, a, b, tolerance);
    return answer(result, std::isfinite(result), error);
}
