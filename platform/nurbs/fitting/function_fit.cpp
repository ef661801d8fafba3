#include "nurbs/fitting/function_fit.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "base/finite.h"
#include "nurbs/fitting/function_breaks.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/quick_basis.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/span_search.h"
#include "nurbs/numbers/vectors.h"

namespace nurbs {
namespace {

constexpr int kHoldsBends = 5;  ///< the least degree

/// A spline put together from spans of others, which have the knots and points in common where they meet.
struct Mended {
    Polygon spline;
    std::vector<double> errors;

    explicit Mended(const Polygon& like) {
        spline.degree = like.degree, spline.size = like.size;
        spline.knots.assign(like.knots.begin(), like.knots.begin() + like.degree - 1);
    }
    /// Each span brings the knot that it starts at and its first point; the last one of all also what lies behind.
    void append(const Polygon& from, const std::vector<double>& itsErrors, int first, int end, bool isLast) {
        const auto knot = from.knots.begin() + from.degree - 1;
        spline.knots.insert(spline.knots.end(), knot + first, isLast ? from.knots.end() : knot + end);
        spline.cvs.insert(spline.cvs.end(), from.cv(first), from.cv(isLast ? from.cvCount() : end));
        errors.insert(errors.end(), itsErrors.begin() + first, itsErrors.begin() + end);
        spline.spans += end - first;
    }
};

/// The search for few spans. How the function bends tells nearly right where they have to end. Where some fail others take
/// their place, and only what lies around them is fitted anew.
class FunctionSearch {
 public:
    FunctionSearch(const FittedFunction& f, double tolerance, int mostSpans)
        : m_f(f),
          m_tolerance(tolerance),
          m_mostSpans(std::min(mostSpans, 1 << 20)),  // multiples of it have to be numbers, too
          m_degree(f.degree),
          m_size(f.size),
          m_breaks(breaksOf(f, tolerance)) {
        readCorners();
    }

    std::optional<Polygon> run() {
        // Where the guess is too many, somewhat fewer may do.
        std::vector<double> knots = guess(m_tolerance);
        const double share = (static_cast<double>(knots.size()) - 1) / m_mostSpans;
        if (share > 1 && share < 1.5) knots = guess(m_tolerance * std::pow(share, m_degree + 1));

        // Spans that are spread anew may fail elsewhere, round after round, unless there are ever more of them.
        constexpr int kRounds = 24, kRoundsToShrink = 6;
        if (knots.empty() || !fitOver(knots)) return std::nullopt;
        for (int round = 0; worst() > 1; ++round)
            if (round == kRounds || !mend(spansWanted(true, round < kRoundsToShrink))) return std::nullopt;
        if (m_f.alsoAsked) refine();
        return std::move(m_spline);
    }

    /// Of the spline that was found, how far it is off at most.
    double deviation() const { return m_tolerance * worst(); }

 private:
    double worst() const { return *std::ranges::max_element(m_errors); }
    double shortest() const { return kSameParameter * (m_f.to - m_f.from); }

    /// Until all that is asked is met, or else up to the last one that was within the tolerance.
    void refine() {
        constexpr int kRounds = 8;
        Polygon within;
        std::vector<double> errors;
        for (int round = 0; round < kRounds; ++round) {
            if (worst() <= 1) {
                within = m_spline, errors = m_errors;
                m_f.alsoAsked(m_spline, m_errors);
            }
            if (worst() <= 1 || !mend(spansWanted(false))) break;
        }
        m_spline = std::move(within), m_errors = std::move(errors);
    }

    /// Knots that are about right for a tolerance. None where the function has no value, or far too many are needed.
    std::vector<double> guess(double tolerance) {
        std::vector<double> knots{m_f.from};
        for (const Break& b : m_breaks) {
            if (!follow(b.t, tolerance, knots)) return {};
            knots.insert(knots.end(), b.copies(m_degree), b.t);
        }
        if (!follow(m_f.to, tolerance, knots)) return {};
        knots.push_back(m_f.to);
        return knots;
    }

    /// Adds those between the last knot and another place: each span gets the same share of what the function bends.
    bool follow(double to, double tolerance, std::vector<double>& knots) {
        // With fewer than one more than its degree a periodic spline meets its own end within a span.
        const int fewest = m_f.periodic ? 1 + m_degree / (static_cast<int>(m_breaks.size()) + 1) : 1;
        const double from = knots.back();
        std::optional<SpansUpTo> spans = spansBetween(from, to, fewest, tolerance);
        if (!spans) return false;
        if (m_f.isSameBackwards) {
            const std::optional<SpansUpTo> back = spansBetween(to, from, fewest, tolerance);
            if (!back) return false;
            spans = meanOf(*spans, *back);
        }
        const int count = std::max(fewest, static_cast<int>(std::ceil(spans->sums.back())));
        if (count > 2 * m_mostSpans) return false;
        addEvenly(spans->places.data(), spans->sums, count, knots);
        return true;
    }

    /// How many spans the function takes up to each place.
    struct SpansUpTo {
        std::vector<double> places, sums{0.0};

        double at(double place) const {
            const size_t i = std::clamp<size_t>(std::ranges::upper_bound(places, place) - places.begin(), 1,
                                                places.size() - 1);
            return std::lerp(sums[i - 1], sums[i], (place - places[i - 1]) / (places[i] - places[i - 1]));
        }
    };
    /// Also from a place to one before it. Nothing where the function has no value, or far too many are needed.
    std::optional<SpansUpTo> spansBetween(double start, double end, int fewest, double tolerance) {
        const double all = std::abs(end - start), longest = all / fewest, sign = end < start ? -1 : 1;
        const double tooMany =
            (m_f.isSameBackwards ? 4. : 2.) * m_mostSpans;  // what is found backwards counts half
        SpansUpTo found{{start}};
        for (double length = longest; found.places.back() != end;) {
            const double from = found.places.back(), left = std::abs(end - from);
            length = std::clamp(length, shortest(), longest);
            const double error = awayFromPolynomial(from, sign * std::min(length, left));
            if (!(error < HUGE_VAL) || found.sums.back() > tooMany ||
                static_cast<int>(found.places.size()) > 8 * m_mostSpans + 8)
                return std::nullopt;
            // Rounding alone would tell where knots lie on straight parts, and that isn't the same backwards.
            const double straight = m_f.isSameBackwards ? 0.05 : 1e-6;
            const double here = std::max(straight, std::pow(error / tolerance, 1.0 / (m_degree + 1)));
            // Where it takes several, there may be more to see.
            constexpr double kSeveral = 2;
            if (here >= kSeveral && length <= shortest() && !m_f.mayLeap &&
                leaps(std::min(from, from + sign * length), std::max(from, from + sign * length)))
                return std::nullopt;
            if (here < kSeveral || length <= shortest()) {
                // What rounding leaves is no span of its own.
                found.places.push_back(left - length > shortest() ? from + sign * length : end);
                found.sums.push_back(found.sums.back() + here);
            }
            length = std::min(length, left) / std::clamp(here, 0.5, 20.0);
        }
        return found;
    }
    /// Of those found on the way there, and on the way back.
    static SpansUpTo meanOf(const SpansUpTo& there, SpansUpTo back) {
        std::ranges::reverse(back.places), std::ranges::reverse(back.sums);
        const double all = back.sums.front();
        for (double& sum : back.sums) sum = all - sum;
        SpansUpTo mean;
        std::ranges::set_union(there.places, back.places, std::back_inserter(mean.places));
        mean.sums.clear();
        for (const double place : mean.places) mean.sums.push_back((there.at(place) + back.at(place)) / 2);
        return mean;
    }

    /// Adds the places where the sum reaches even parts of the whole, but for its ends.
    static void addEvenly(const double* places, const std::vector<double>& sums, int parts,
                          std::vector<double>& knots) {
        for (int k = 1, i = 1; k < parts; ++k) {
            const double sum = sums.back() * k / parts;
            while (sums[i] < sum) ++i;
            knots.push_back(
                std::lerp(places[i - 1], places[i], (sum - sums[i - 1]) / (sums[i] - sums[i - 1])));
        }
    }

    /// How far a spline with spans of that length is off, by the difference of the function that polynomials don't have.
    double awayFromPolynomial(double t, double length) {
        const int order = m_degree + 1;
        m_values.assign(2 * static_cast<size_t>(m_size), 0.0);
        if (m_f.expect) {
            m_expected.clear();
            for (int i = 0; i <= order; ++i) m_expected.push_back(t + length * i / order);
            m_f.expect(m_expected);
        }
        double *difference = m_values.data(), *value = difference + m_size, share = 1, size = 0;
        for (int i = 0; i <= order; share = -share * (order - i) / (i + 1), ++i) {
            if (!valueAt(t + length * i / order, value)) return HUGE_VAL;
            zq_V_ApbB(difference, share, value, difference, m_size);
            size = std::max(size, zq_v_len(value, m_size));
        }
        double worst = 0;
        for (int c = 0; c < m_size; c += m_f.dim)
            worst = std::max(worst, zq_v_dot(&difference[c], &difference[c], m_f.dim));
        const double rounding = m_f.isSameBackwards ? kRounding * size : 0;  // which isn't the same backwards
        return m_perDifference * std::max(0., std::sqrt(worst) - rounding);
    }

    /// Somewhere between two places, it isn't the same before and behind by more than a spline may be off.
    bool leaps(double low, double high) {
        std::vector<double> before(m_size), behind(m_size), middle(m_size);
        if (!valueAt(low, before.data()) || !valueAt(high, behind.data())) return true;
        while (true) {
            const double t = std::midpoint(low, high);
            if (!(t > low && t < high)) break;
            if (!valueAt(t, middle.data())) return true;
            const bool isBefore = zq_v_dist(before.data(), middle.data(), m_size) >
                                  zq_v_dist(middle.data(), behind.data(), m_size);
            (isBefore ? high : low) = t, (isBefore ? behind : before) = middle;
        }
        return zq_v_dist(before.data(), behind.data(), m_size) > 2 * m_tolerance;
    }

    void readCorners() {
        for (const Break& b : m_breaks) {
            if (!m_f.slopeBeside || b.derivative > 1 || m_degree < 3) continue;
            Corner corner{b.t, {}};
            for (const int side : {0, 1}) {
                std::vector<double>& slope = corner.slopes[side];
                slope.resize(m_size);
                if (!m_f.slopeBeside(b.t, side == 1, slope.data())) slope.clear();
            }
            m_corners.push_back(std::move(corner));
        }
    }

    bool fitOver(const std::vector<double>& knots) {
        if (static_cast<int>(knots.size()) - 1 > m_mostSpans) return false;
        m_spline = polygonOver(knots, m_degree, m_size, m_f.periodic);
        return fit(m_spline, true, true, m_errors);
    }

    /// Other spans take the place of those that fail and their neighbours. What lies a little further away stays as it is: there
    /// a spline hardly feels what is done to it here.
    bool mend(const std::vector<double>& wanted) {
        const int count = m_spline.spans, margin = 2 * m_degree + 2;
        std::vector<int> failing{0};  // before each span
        for (const double error : m_errors) failing.push_back(failing.back() + (error > 1));
        std::vector<char> isNear;
        for (int i = 0; i < count; ++i)
            isNear.push_back(failing[std::min(i + margin + 1, count)] > failing[std::max(i - margin, 0)]);
        // What a periodic one has beside its seam comes twice.
        const bool isAtSeam = m_f.periodic && (isNear.front() || isNear.back());
        if (!isAtSeam && 2 * std::ranges::count(isNear, 1) <= count) return mendParts(isNear);
        std::vector<double> knots{m_f.from};
        spread(0, count, wanted, knots);
        return fitOver(knots);
    }

    /// What is near a failing span is fitted anew, with its neighbours held.
    bool mendParts(const std::vector<char>& isNear) {
        const std::vector<double> wanted = spansWanted(false);
        const int count = m_spline.spans;
        Mended mended(m_spline);
        for (int first = 0, end = 0; first < count; first = end) {
            while (end < count && isNear[end] == isNear[first]) ++end;
            if (!isNear[first]) {
                mended.append(m_spline, m_errors, first, end, end == count);
                continue;
            }
            Polygon part = partBetween(first, end, wanted);
            std::vector<double> itsErrors;
            if (!fit(part, first == 0, end == count, itsErrors)) return false;
            mended.append(part, itsErrors, 0, part.spans, end == count);
        }
        m_spline = std::move(mended.spline), m_errors = std::move(mended.errors);
        return m_spline.spans <= m_mostSpans;
    }

    /// With as many spans as are wanted, and the points that it shares with what lies before and behind.
    Polygon partBetween(int first, int end, const std::vector<double>& wanted) const {
        const auto knot = m_spline.knots.begin() + m_degree - 1;
        Polygon part;
        part.degree = m_degree, part.size = m_size;
        part.knots.assign(knot + first - m_degree + 1, knot + first + 1);
        spread(first, end, wanted, part.knots);
        part.spans = static_cast<int>(part.knots.size()) - m_degree;
        part.knots.insert(part.knots.end(), knot + end + 1, knot + end + m_degree);
        part.cvs.resize(static_cast<size_t>(part.cvCount()) * m_size);
        std::copy(m_spline.cv(first), m_spline.cv(first + m_degree), part.cv(0));
        std::copy(m_spline.cv(end), m_spline.cv(end + m_degree), part.cv(part.spans));
        return part;
    }

    /// How many spans should take the place of each, by its error.
    std::vector<double> spansWanted(bool ofWhole, bool mayShrink = false) const {
        // Aiming at the tolerance itself would leave every other one just above it.
        constexpr double kAim = 0.7, kMost = 6;
        const double fewest = mayShrink ? 0.8 : 1;
        std::vector<double> wanted;
        for (const double error : m_errors)
            wanted.push_back(!ofWhole && error <= 1
                                 ? 1
                                 : std::clamp(std::pow(error / kAim, 1.0 / (m_degree + 1)), fewest, kMost));
        if (ofWhole) return wanted;
        // A span suffers from a much shorter one beside it: lengths change little by little.
        const auto follow = [](double& next, double last) {
            const double more = (last - 1) / 2;
            if (more > 0.01) next = std::max(next, 1 + more);
        };
        for (size_t i = 1; i < wanted.size(); ++i) follow(wanted[i], wanted[i - 1]);
        for (size_t i = wanted.size() - 1; i > 0; --i) follow(wanted[i - 1], wanted[i]);
        return wanted;
    }

    /// Adds the ends of spans that take the place of others. Breaks stay, and so do spans of which just one is wanted.
    void spread(int first, int end, const std::vector<double>& wanted, std::vector<double>& knots) const {
        const double* knot = m_spline.knots.data() + m_degree - 1;
        const auto isBreak = [&](double t) { return std::ranges::binary_search(m_breaks, t, {}, &Break::t); };
        for (int i = first; i < end; knots.push_back(knot[i])) {
            const int start = i;
            std::vector<double> sums{0.0};
            while (i < end && knot[i] < knot[i + 1] && wanted[i] != 1 && (i == start || !isBreak(knot[i])))
                sums.push_back(sums.back() + wanted[i++]);
            if (i == start) ++i;
            addEvenly(knot + start, sums, static_cast<int>(std::ceil(sums.back())), knots);
        }
    }

    /// Fills the points, and each span's error in units of the tolerance. Where a part of the whole starts or ends in between, it
    /// goes on from there as before. False when there is no such spline.
    bool fit(Polygon& spline, bool isStart, bool isEnd, std::vector<double>& errors) {
        // Between the places that are looked at the error may be a little larger. A part is looked at twice as closely: else spans
        // that only just passed would fail for what is done beside them, and then those beside them.
        const bool isPart = !isStart || !isEnd;
        const int steps = samplesFor(spline) * (isPart ? 2 : 1);
        const double unseen = isPart ? 1.03 : 1.12;
        // The values serve twice; what else belongs to a place is made again sooner than it is fetched.
        m_values.resize((static_cast<size_t>(spline.spans) * steps + 1) * m_size);
        const bool isPeriodic = m_f.periodic && !isPart;
        NormalEquations equations(spline, isPeriodic);
        double* value = m_values.data();
        const auto add = [&](int span, double t, const double* basis) {
            if (!valueAt(t, value)) return false;
            equations.add(span, basis, value, 1);
            value += m_size;
            return true;
        };
        expectPlaces(spline, steps, 0, [](int) { return true; });
        if (!forPlaces(spline, steps, 0, add)) return false;
        if (!isPeriodic &&
            !(holdEnd(spline, equations, false, isStart) && holdEnd(spline, equations, true, isEnd)))
            return false;
        if (!holdCorners(spline, equations, isPeriodic) || !equations.solve(spline)) return false;

        errors.assign(spline.spans, 0.0);
        value = m_values.data();
        forPlaces(spline, steps, 0, [&](int span, double t, const double* basis) {
            const double error = error2(spline, span, basis, value);
            errors[span] = std::max(errors[span], error);
            if (m_f.isSameBackwards && span > 0 && t == spline.knots[m_degree - 1 + span])
                errors[span - 1] = std::max(errors[span - 1], error);
            value += m_size;
            return true;
        });
        // What slips through there is caught halfway between.
        const double most = std::pow(m_tolerance / unseen, 2);
        const auto mayPass = [&](int span) { return errors[span] <= most || m_f.isSameBackwards; };
        std::vector<double> there(m_size);
        const auto look = [&](int span, double t, const double* basis) {
            if (!mayPass(span)) return true;
            if (!valueAt(t, there.data())) return false;
            errors[span] = std::max(errors[span], error2(spline, span, basis, there.data()));
            return true;
        };
        expectPlaces(spline, steps, 0.5, mayPass);
        if (!forPlaces(spline, steps, 0.5, look)) return false;
        for (double& error : errors) error = unseen * std::sqrt(error) / m_tolerance;
        return true;
    }

    /// Steps in each span. Few spans have to be looked at closely, for many their neighbours tell.
    int samplesFor(const Polygon& spline) const {
        constexpr int kMany = 12;
        return spline.spans < kMany ? std::max(10, 2 * m_degree + 2) : m_degree + 3;
    }

    /// Calls `visit` for places at even steps in each span, that far into the step, until it answers false. Those at the
    /// starts of spans end with one at the end.
    template <class Visit>
    bool forPlaces(const Polygon& spline, int steps, double into, Visit visit) const {
        const double* knot = spline.knots.data() + m_degree - 1;
        double basis[kMaxDegree + 1];
        const auto at = [&](int span, double t) {
            quickBasisValues(spline.knots.data(), m_degree, span, t, basis);
            return visit(span, t, basis);
        };
        int last = 0;
        for (int i = 0; i < spline.spans; ++i) {
            if (!(knot[i + 1] > knot[i])) continue;
            last = i;
            for (int k = 0; k < steps; ++k)
                if (!at(i, knot[i] + (knot[i + 1] - knot[i]) * (k + into) / steps)) return false;
        }
        return into > 0 || at(last, knot[spline.spans]);
    }

    /// Those that `forPlaces` comes to, in the spans that are asked about.
    template <class IsAsked>
    void expectPlaces(const Polygon& spline, int steps, double into, IsAsked isAsked) {
        if (!m_f.expect) return;
        m_expected.clear();
        forPlaces(spline, steps, into, [&](int span, double t, const double*) {
            if (isAsked(span)) m_expected.push_back(t);
            return true;
        });
        m_f.expect(m_expected);
    }

    /// The end of the whole lies where the function's does, and runs the way that was asked for.
    bool holdEnd(Polygon& p, NormalEquations& equations, bool atEnd, bool isWhole) const {
        const int last = atEnd ? p.cvCount() - 1 : 0, step = atEnd ? -1 : 1;
        if (!isWhole) {
            for (int i = 0; i < m_degree; ++i) equations.hold(last + i * step);
            return true;
        }
        equations.hold(last);
        if (!valueAt(atEnd ? m_f.to : m_f.from, p.cv(last))) return false;
        const double* derivative = atEnd ? m_f.endDerivative : m_f.startDerivative;
        if (!derivative) return true;
        const double* bend = m_degree < kHoldsBends ? nullptr : atEnd ? m_f.endBend : m_f.startBend;
        leadEnd(p, atEnd, derivative, bend);
        equations.hold(last + step);
        if (bend) equations.hold(last + 2 * step);
        return true;
    }

    bool holdCorners(Polygon& p, NormalEquations& equations, bool isPeriodic) const {
        const auto hold = [&](int i) {
            equations.hold(i);
            const int again = i < m_degree ? i + p.spans : i - p.spans;
            if (!isPeriodic || again < 0) return;
            std::copy_n(p.cv(i), m_size, p.cv(again)), equations.hold(again);
        };
        for (const Corner& corner : m_corners) {
            const int at = static_cast<int>(std::ranges::lower_bound(p.knots, corner.t) - p.knots.begin());
            if (at + 1 < m_degree || at > p.spans)
                continue;  // a part that begins or ends there feels it, too
            if (!valueAt(corner.t, p.cv(at))) return false;
            hold(at);
            for (const int side : {0, 1}) {
                const int beside = at + (side ? 1 : -1);
                if (corner.slopes[side].empty()) continue;
                const double step = side ? p.knots[at + m_degree] - corner.t : p.knots[at - 1] - corner.t;
                zq_V_ApbB(p.cv(at), step / m_degree, corner.slopes[side].data(), p.cv(beside), m_size);
                hold(beside);
            }
        }
        return true;
    }

    /// The square of the largest distance of a point from where it should be. `value` is used up.
    double error2(const Polygon& spline, int span, const double* basis, double* value) const {
        for (int k = 0; k <= m_degree; ++k) {
            const double* cv = spline.cv(span + k);
            for (int c = 0; c < m_size; ++c) value[c] -= basis[k] * cv[c];
        }
        double worst = 0;
        for (int c = 0; c < m_size; c += m_f.dim)
            worst = std::max(worst, zq_v_dot(&value[c], &value[c], m_f.dim));
        return worst;
    }

    bool valueAt(double t, double* out) const { return m_f.value(t, out) && qx::areFinite(out, m_size); }

    const FittedFunction& m_f;
    const double m_tolerance;
    const int m_mostSpans, m_degree, m_size;
    const std::vector<Break> m_breaks;  ///< ascending
    struct Corner {
        double t;
        std::vector<double> slopes[2];  ///< before it and behind it
    };
    std::vector<Corner> m_corners;
    /// How far the nearest spline with even spans is off, where the difference over one of them is 1.
    const double m_perDifference = 5 * std::pow((m_degree + 1) / (2 * std::numbers::pi), m_degree + 1);
    Polygon m_spline;
    std::vector<double> m_errors;  ///< of its spans
    std::vector<double> m_values;  ///< at the places looked at
    std::vector<double> m_expected;
};

}  // namespace

void leadEnd(Polygon& spline, bool atEnd, const double* first, const double* second) {
    const int degree = spline.degree, last = atEnd ? spline.cvCount() - 1 : 0, step = atEnd ? -1 : 1;
    const double* const knot = &spline.knots[degree - 1 + (atEnd ? spline.spans : 0)];
    const double near = knot[step] - knot[0];
    double *const end = spline.cv(last), *const beside = spline.cv(last + step);
    zq_V_ApbB(end, near / degree, first, beside, spline.size);
    if (!second) return;
    const double far = knot[2 * step] - knot[0];
    double* const next = spline.cv(last + 2 * step);
    for (int i = 0; i < spline.size; ++i)
        next[i] = beside[i] + far / degree * (first[i] + near / (degree - 1) * second[i]);
}

void alignCorners(Polygon& spline, const FittedFunction& function, const SlopeBeside& slope) {
    const int degree = spline.degree;
    std::vector<double> way(spline.size);
    for (int corner = degree; corner + degree < spline.cvCount(); ++corner) {
        const double* knot = &spline.knots[corner];  // the first of those that meet in this point
        if (knot[0] != knot[degree - 1] || !function.value(knot[0], way.data())) continue;
        std::ranges::copy(way, spline.cv(corner));
        for (const bool isBehind : {false, true}) {
            const double step = isBehind ? knot[degree] - knot[0] : knot[-1] - knot[0];
            if (step != 0 && slope(knot[0], isBehind, way.data()))
                zq_V_ApbB(spline.cv(corner), step / degree, way.data(),
                          spline.cv(corner + (isBehind ? 1 : -1)), spline.size);
        }
    }
}

std::vector<double> softKnots(std::span<const double> knots, int degree, double from, double to) {
    std::vector<double> found;
    for (auto i = std::upper_bound(knots.begin(), knots.end(), from); i != knots.end() && *i < to;) {
        const auto next = std::upper_bound(i, knots.end(), *i);
        if (degree - (next - i) < 2) found.push_back(*i);
        i = next;
    }
    return found;
}

std::optional<Polygon> fitFunction(const FittedFunction& function, double tolerance, int mostSpans,
                                   double* deviation) {
    if (!(function.to > function.from) || !(tolerance > 0)) return std::nullopt;
    FunctionSearch search(function, tolerance, mostSpans);
    std::optional<Polygon> spline = search.run();
    if (deviation && spline) *deviation = search.deviation();
    return spline;
}

}  // namespace nurbs
