// Least squares on given knots (numbers/normal_equations.h), with parameters that move to where the curve comes nearest ("The
// NURBS Book", chapter 9), and a search for the fewest spans that keep the tolerance (numbers/span_search.h). Long chains
// are fitted through some of their points first.
#include "nurbs/fitting/fit.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/finite.h"
#include "nurbs/build.h"
#include "nurbs/curves/algebra.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/polynomials.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

using namespace nurbs;

namespace {

/// A whole cubic as a spline.
zq_spline* asSpline(Polygon&& p, int dim, bool periodic) {
    zq_spline* s =
        zq_bld_bs(dim, nullptr, nullptr, 0, p.degree, p.spans, 0, periodic ? ZQ_FORM_PERIODIC : ZQ_FORM_OPEN);
    if (!s) return nullptr;
    setPolygon(*s, std::move(p));
    if (!periodic) zq_set_form_bs(s);
    return s;
}

// Points

/// Points that are told apart, with the chords' lengths up to each.
struct Chain {
    zq_cpl points;
    std::vector<double> lengths{0.0};
};

/// Fits splines to points. Each point's parameter moves along to where the curve comes nearest, so that only distances
/// count and not how fast the curve runs.
class PointSearch final : public SpanSearch {
 public:
    PointSearch(const Chain& chain, double length, double tolerance, bool periodic, int degree = 3)
        : SpanSearch(0, length, chain.points.dim, periodic, {}, degree),
          m_points(chain.points),
          m_chordal(chain.lengths),
          m_tolerance(tolerance),
          m_parameters(chain.lengths) {}

    const double* startDirection = nullptr;
    const double* endDirection = nullptr;

    /// Where the parameters moved to, over the chords' lengths.
    struct Course {
        std::vector<double> lengths, parameters;
    };
    Course course() const { return {m_chordal, m_parameters}; }
    /// Starts with what a search among fewer points of the same chain came to.
    void follow(const Course& course) {
        const std::vector<double>&from = course.lengths, &to = course.parameters;
        size_t next = 1;
        for (size_t i = 0; i < m_chordal.size(); ++i) {
            while (next + 1 < from.size() && from[next] < m_chordal[i]) ++next;
            const double share = (m_chordal[i] - from[next - 1]) / (from[next] - from[next - 1]);
            m_parameters[i] = std::lerp(to[next - 1], to[next], share);
        }
    }

    /// The spline through all points, each with a control point of its own: knots are means of neighbouring parameters ("The
    /// NURBS Book", 9.2.1). In higher degrees it may stray far between points that are spaced unevenly.
    std::optional<Polygon> through() {
        std::vector<double> places = m_chordal;
        if (startDirection) places.insert(places.begin(), m_from);
        if (endDirection) places.push_back(m_to);
        std::vector<double> bounds{m_from};
        for (size_t i = 1; i + m_degree < places.size(); ++i)
            bounds.push_back(std::accumulate(&places[i], &places[i] + m_degree, 0.0) / m_degree);
        bounds.push_back(m_to);
        Polygon spline = polygonOver(bounds, m_degree, m_size, false);
        if (!solve(spline, m_chordal)) return std::nullopt;
        return spline;
    }

    /// How far the farthest point is off, in tolerances.
    double farthest(const Polygon& spline) const {
        std::vector<double> parameters = m_parameters, errors(spline.spans);
        return measure(spline, parameters, errors);
    }

    /// True when the spline leaves the way from one point to the next by more than its length: nothing held it there.
    bool strays(const Polygon& spline) const {
        std::vector<double> parameters = m_parameters, errors(spline.spans);
        measure(spline, parameters, errors);
        const Polynomials polynomials(spline);
        std::vector<double> at(3 * static_cast<size_t>(m_size)), middle(m_size);
        for (int i = 1, span = 0; i < m_points.count(); ++i) {
            const double *from = m_points.point(i - 1), *to = m_points.point(i);
            span = polynomials.at((parameters[i - 1] + parameters[i]) / 2, at.data(), span);
            zq_V_aApbB(0.5, from, 0.5, to, middle.data(), m_size);
            if (zq_v_dist(at.data(), middle.data(), m_size) > zq_v_dist(from, to, m_size) + 2 * m_tolerance)
                return true;
        }
        return false;
    }

    /// The widest gap between points, in shares of the spans it lies in.
    double widestGap(const Polygon& spline) const {
        double widest = 0;
        const double* bound = &spline.knots[m_degree];  // where the span of the point before ends
        for (size_t i = 1; i < m_parameters.size(); ++i) {
            const double apart = m_parameters[i] - m_parameters[i - 1];
            double shortest = *bound - bound[-1];
            for (; *bound < m_parameters[i]; ++bound) shortest = std::min(shortest, bound[1] - bound[0]);
            widest = std::max(widest, apart / shortest);
        }
        return widest;
    }

 private:
    bool fit(Polygon& spline, std::vector<double>& errors) override {
        constexpr int kRounds = 8;
        constexpr double kHopeless = 30;  // moving parameters gains no more than that
        constexpr double kSettled =
            0.98;  // and once it gains as little as that, the next splines needn't try again
        if (startDirection && endDirection && spline.cvCount() < 4) {  // too few to hold both
            std::fill(errors.begin(), errors.end(), 2.0);
            return true;
        }
        std::vector<double> parameters = m_parameters;
        double worst = 0, before = HUGE_VAL;
        for (int round = 0; round < kRounds; ++round, before = worst) {
            if (!solve(spline, parameters)) return false;
            worst = measure(spline, parameters, errors);
            m_isSettled = m_isSettled || worst > kSettled * before;
            if (worst <= 1 || worst > kHopeless || worst > 0.9 * before || m_isSettled) break;
        }
        // The next spline has other knots, but runs much the same way.
        if (worst <= kHopeless)
            for (size_t i = 1; i < parameters.size(); ++i)
                m_parameters[i] = std::max(parameters[i], m_parameters[i - 1]);
        return true;
    }

    bool solve(Polygon& spline, const std::vector<double>& parameters) {
        NormalEquations equations(spline, m_periodic);
        const int count = m_points.count(), last = spline.cvCount() - 1;
        for (int i = 0; i < count; ++i) equations.add(parameters[i], 0, m_points.point(i), 1.0 / count);
        if (!m_periodic) {
            std::copy_n(m_points.point(0), m_size, spline.cv(0));
            std::copy_n(m_points.point(count - 1), m_size, spline.cv(last));
            equations.hold(0), equations.hold(last);
            if (startDirection) {
                const double span = spline.knots[m_degree] - spline.knots[m_degree - 1];
                zq_V_ApbB(spline.cv(0), span / m_degree, startDirection, spline.cv(1), m_size);
                equations.hold(1);
            }
            if (endDirection) {
                const double* end = &spline.knots[spline.spans + m_degree - 1];
                zq_V_AmbB(spline.cv(last), (end[0] - end[-1]) / m_degree, endDirection, spline.cv(last - 1),
                          m_size);
                equations.hold(last - 1);
            }
        }
        return equations.solve(spline);
    }

    /// The largest distance, after each parameter has taken a step or two towards the nearest place.
    double measure(const Polygon& spline, std::vector<double>& parameters,
                   std::vector<double>& errors) const {
        return m_size == 3 ? measureIn<3>(spline, parameters, errors)
                           : measureIn<0>(spline, parameters, errors);
    }
    /// With a number of coordinates that is known beforehand it takes half the time.
    template <int Size>
    double measureIn(const Polygon& spline, std::vector<double>& parameters,
                     std::vector<double>& errors) const {
        const int size = Size > 0 ? Size : m_size;
        constexpr double kNearEnough = 0.3;
        std::fill(errors.begin(), errors.end(), 0.0);
        const Polynomials polynomials(spline);
        const int last = m_points.count() - 1;
        std::vector<double> at(3 * static_cast<size_t>(size)), away(size);
        for (int i = 0, span = 0; i <= last; ++i) {
            double t = parameters[i], nearest = HUGE_VAL;
            for (const bool isLastStep : {false, true}) {
                const int there = polynomials.at(t, at.data(), span);
                zq_V_AmB(m_points.point(i), at.data(), away.data(), size);
                const double distance = zq_v_len(away.data(), size) / m_tolerance;
                if (!(distance < nearest)) break;  // a step too far
                nearest = distance, parameters[i] = t, span = there;
                if (isLastStep || distance <= errors[span])
                    break;  // others are off by more, so that it doesn't count
                if (distance < kNearEnough || !(m_periodic || (i > 0 && i < last))) break;
                const double* first = at.data() + size;
                const double along = zq_v_dot(away.data(), first, size),
                             speed2 = zq_v_dot(first, first, size);
                const double bend = speed2 - zq_v_dot(away.data(), first + size, size);
                t = std::clamp(t + along / std::max(bend, speed2 / 2), m_from, m_to);
                if (!(std::abs(t - parameters[i]) > kSameParameter * (m_to - m_from))) break;
            }
            errors[span] = std::max(errors[span], nearest);
        }
        return *std::max_element(errors.begin(), errors.end());
    }

    /// Every part has to hold points, or nothing would tell it where to go.
    std::vector<double> cuts(double from, double to, int parts) const override {
        const auto at = [this](double t) { return std::upper_bound(m_chordal.begin(), m_chordal.end(), t); };
        const auto first = at(from), end = std::lower_bound(first, m_chordal.end(), to);
        if (end - first < 2) return {};
        std::vector<double> even = SpanSearch::cuts(from, to, parts);
        auto before = first;
        for (const double t : even) {
            const auto next = at(t);
            if (next == before || next == end) {
                const auto middle = first + (end - first) / 2;
                return {(middle[-1] + middle[0]) / 2};
            }
            before = next;
        }
        return even;
    }

    const zq_cpl& m_points;  ///< has to live as long
    const std::vector<double> m_chordal;
    const double m_tolerance;
    std::vector<double> m_parameters;  ///< ascending
    bool m_isSettled = false;
};

/// Where the spans start and end.
std::vector<double> boundsOf(const Polygon& spline) {
    const auto first = spline.knots.begin() + spline.degree - 1;
    return {first, first + spline.spans + 1};
}

Chain chainOf(const zq_cpl* points, double apart) {
    Chain chain{distinctPoints(points, apart)};
    if (chain.points.count() < 3)
        chain.points = distinctPoints(points);  // small beside the tolerance, but a curve
    for (int i = 1; i < chain.points.count(); ++i)
        chain.lengths.push_back(chain.lengths.back() +
                                zq_v_dist(chain.points.point(i), chain.points.point(i - 1), points->dim));
    return chain;
}

/// The same with points between them, from the spline through all.
Chain denser(const Chain& chain, const Polygon& through) {
    Chain dense;
    dense.lengths.clear();
    dense.points.dim = chain.points.dim;
    const Polynomials polynomials(through);
    std::vector<double> between(3 * static_cast<size_t>(chain.points.dim));
    for (int i = 0; i < chain.points.count(); ++i) {
        if (i > 0)
            for (const double share : {1 / 3.0, 2 / 3.0}) {
                const double t = chain.lengths[i - 1] + share * (chain.lengths[i] - chain.lengths[i - 1]);
                polynomials.at(t, between.data(), i - 1);
                zq_cpl_app_pt(&dense.points, between.data());
                dense.lengths.push_back(t);
            }
        zq_cpl_app_pt(&dense.points, chain.points.point(i));
        dense.lengths.push_back(chain.lengths[i]);
    }
    return dense;
}

/// Every so many of them, and the last one.
Chain thinned(const Chain& chain, int step) {
    Chain thin;
    thin.points.dim = chain.points.dim;
    thin.lengths.clear();
    const int last = chain.points.count() - 1;
    for (int i = 0; i <= last; i = i < last ? std::min(i + step, last) : last + 1) {
        zq_cpl_app_pt(&thin.points, chain.points.point(i));
        thin.lengths.push_back(chain.lengths[i]);
    }
    return thin;
}

/// Points nearer to each other than this share of the tolerance count as one; the fit has the rest.
constexpr double kShareForNeighbours = 0.05;

/// Fits a spline to few points of a chain, and goes on with more of them from what it found.
class ChainFit {
 public:
    ChainFit(int degree, double tolerance, int dim, const double* startDirection, const double* endDirection)
        : m_degree(degree),
          m_tolerance(tolerance),
          m_start(unitOf(startDirection, dim)),
          m_end(unitOf(endDirection, dim)) {}

    /// Nothing when it takes more spans than that; what was found before then stays. The first search begins with spans as a
    /// shape like the one to be found has them.
    std::optional<Polygon> search(const Chain& points, int mostSpans, const std::optional<Polygon>& shape) {
        PointSearch search = searchAmong(points);
        std::optional<Polygon> spline = m_found;
        if (!m_found) {
            spline = m_degree == shape->degree ? search.runLike(*shape, m_tolerance, mostSpans)
                                               : search.run(mostSpans);
        } else {
            search.follow(m_course);
            if (search.farthest(*m_found) > 1)
                spline = search.run(mostSpans, boundsOf(*m_found), m_found->spans);
        }
        if (!spline) return spline;
        const bool isSure = search.widestGap(*spline) <= 1.0 / (2 * m_degree + 2);
        if (!isSure && search.strays(*spline)) return std::nullopt;
        m_found = spline;
        m_course = search.course();
        m_isSure = isSure;
        return spline;
    }

    /// The points tell where the last spline found has to be all along: a polynomial can't stray between them.
    bool isSure() const { return m_isSure; }
    bool hasFound() const { return m_found.has_value(); }
    void forget() { m_found.reset(); }

    Polygon cubicThrough(const Chain& points) const {
        return nurbs::cubicThrough(points.lengths, points.points, false, orNull(m_start), orNull(m_end));
    }
    /// A spline through all points that runs much like the cubic through them; there are more points of that in `dense`.
    std::optional<Polygon> passAll(const Chain& points, const Chain& dense) const {
        PointSearch search = searchAmong(points);
        std::optional<Polygon> spline;
        if (m_degree != 3) spline = search.through();
        const double mayStray = 0.05 * points.lengths.back() / points.points.count();
        if (!spline || (m_degree > 3 && m_tolerance * searchAmong(dense).farthest(*spline) > mayStray)) {
            spline = cubicThrough(points);
            while (spline->degree < m_degree) spline = raised(*spline);
        }
        // Some knots it can do without, but for those that keep the directions.
        if (m_start.empty() && m_end.empty()) removeRedundant(*spline, m_tolerance);
        if (search.farthest(*spline) > 1) spline.reset();
        return spline;
    }

 private:
    static std::vector<double> unitOf(const double* direction, int dim) {
        if (!direction) return {};
        std::vector<double> unit(direction, direction + dim);
        if (zq_V_unit_eps(unit.data(), dim, 0) != 0) unit.clear();
        return unit;
    }
    static const double* orNull(const std::vector<double>& unit) {
        return unit.empty() ? nullptr : unit.data();
    }
    PointSearch searchAmong(const Chain& points) const {
        PointSearch search(points, points.lengths.back(), m_tolerance, false, m_degree);
        search.startDirection = orNull(m_start), search.endDirection = orNull(m_end);
        return search;
    }

    const int m_degree;
    const double m_tolerance;
    const std::vector<double> m_start, m_end;  ///< empty where the end is free
    std::optional<Polygon> m_found;
    PointSearch::Course m_course;
    bool m_isSure = false;
};

}  // namespace

zq_spline* zq_bs_cub_fit_cpl(const zq_cpl* points, double tolerance, const double* startDirection,
                             const double* endDirection) {
    return zq_bs_fit_cpl(points, 3, 0, tolerance, startDirection, endDirection);
}

zq_spline* zq_bs_fit_cpl(const zq_cpl* points, int degree, int mostSpans, double tolerance,
                         const double* startDirection, const double* endDirection) {
    if (degree < 2 || degree > kMaxDegree) return nullptr;
    if (!(tolerance > 0) && degree == 3 && mostSpans <= 0)
        return zq_bs_cub_intp_cpl(points, startDirection, endDirection);
    const Chain chain = chainOf(points, kShareForNeighbours * tolerance);
    const int count = chain.points.count(), dim = chain.points.dim;
    if (count < 2 || !(chain.lengths.back() > 0)) return nullptr;
    // Far out numbers can't hold what a smaller tolerance asks for.
    constexpr double kResolved = 10 * kRounding;
    double farthestOut = 0;
    for (const double x : chain.points.values) farthestOut = std::max(farthestOut, std::abs(x));
    const double kept = std::max((1 - kShareForNeighbours) * tolerance, kResolved * farthestOut);
    if (count == 2) {
        zq_spline* line = zq_bs_cub_intp_cpl(&chain.points, startDirection, endDirection);
        if (degree > 3) zq_set_deg_bs(line, degree);
        return line;
    }
    const int most = mostSpans > 0 ? mostSpans : count;
    const auto answer = [&](std::optional<Polygon>& spline) {
        const bool fits = spline && (mostSpans <= 0 || spline->spans <= mostSpans);
        return fits ? asSpline(std::move(*spline), dim, false) : nullptr;
    };

    // Of many points a few tell about where the spans have to be. Where there are few in a span they tell nothing.
    constexpr int kFew = 64, kMore = 4, kInSpan = 4;
    ChainFit fit(degree, kept, dim, startDirection, endDirection);
    int step = 1;
    while (count / (step * kMore) >= kFew) step *= kMore;
    std::optional<Polygon> through, found;
    for (; step > 0; step /= kMore) {
        const Chain thin = step > 1 ? thinned(chain, step) : Chain();
        const Chain& some = step > 1 ? thin : chain;
        if (!fit.hasFound()) through = fit.cubicThrough(some);
        found = fit.search(some, std::min(count / step / kInSpan, most), through);
    }
    if (found && fit.isSure()) return answer(found);

    // Between the points it should run like a cubic through all of them. Only points that jump about prevent that: they would
    // take many more spans.
    if (count > kFew * kMore) through = fit.cubicThrough(chain);
    const Chain dense = denser(chain, *through);
    if (!found) fit.forget();
    const int mostBetween = found ? found->spans + found->spans / 3 + 4 : 3 * count / 4;
    if (std::optional<Polygon> closer = fit.search(dense, std::min(mostBetween, most), through))
        return answer(closer);
    if (found) return answer(found);
    std::optional<Polygon> all = fit.passAll(chain, dense);
    return answer(all);
}

zq_spline* zq_bsp_cub_fit_cpl(const zq_cpl* points, double tolerance) {
    Chain chain = chainOf(points, std::max(0.0, kShareForNeighbours * tolerance));
    if (chain.points.count() < 3) return nullptr;
    const int dim = chain.points.dim;
    // The way back to the first point closes the curve.
    const double gap = zq_v_dist(chain.points.point(chain.points.count() - 1), chain.points.point(0), dim);
    if (gap <= std::max(kShareForNeighbours * tolerance, kRounding * chain.lengths.back())) {
        zq_cpl_set_n(&chain.points, chain.points.count() - 1);
        chain.lengths.pop_back();
    }
    const int count = chain.points.count();
    if (count < 3) return nullptr;
    const double length =
        chain.lengths.back() + zq_v_dist(chain.points.point(count - 1), chain.points.point(0), dim);
    if (tolerance > 0) {
        PointSearch search(chain, length, (1 - kShareForNeighbours) * tolerance, true);
        if (std::optional<Polygon> cubic = search.run(count); cubic && !search.strays(*cubic))
            return asSpline(std::move(*cubic), dim, true);
    }
    zq_spline* spline = zq_bld_bs(dim, nullptr, nullptr, 0, 3, count, 0, ZQ_FORM_PERIODIC);
    if (!spline) return nullptr;
    std::copy(chain.lengths.begin(), chain.lengths.end(), spline->knots.begin() + 2);
    std::fill(spline->knots.begin() + count + 2, spline->knots.end(), length);
    zq_bsp_end_kn(spline);
    if (zq_bsp_cub_coef(&chain.points, spline) != 0) zq_delete(&spline);
    return spline;
}

zq_curve* zq_crv_cub_fit_cpl(const zq_cpl* points, double tolerance) {
    return zq_crv_bs(zq_bs_cub_fit_cpl(points, tolerance));
}

// Curves on surfaces

namespace {

/// The part of the surface's own line that a straight curve along u or v runs over.
zq_spline* isoparametricLine(const zq_spline& uv, const zq_surface& surface) {
    double start[2], end[2], at[2];
    if (zq_eval_bs_0(uv.start(), &uv, start) != 0 || zq_eval_bs_0(uv.end(), &uv, end) != 0) return nullptr;
    const bool alongV = std::abs(start[0] - end[0]) < std::abs(start[1] - end[1]);
    const double from = start[alongV], to = end[alongV], constant = start[!alongV];
    const zq_surface::Direction &across = directionOf(surface, !alongV),
                                &along = directionOf(surface, alongV);
    if (along.form == ZQ_FORM_PERIODIC || constant < across.start() || constant > across.end() ||
        std::min(from, to) < along.start() || std::max(from, to) > along.end())
        return nullptr;
    const int samples = 4 * uv.cvCount();
    for (int i = 0; i <= samples; ++i) {
        const double share = static_cast<double>(i) / samples;
        zq_eval_bs_0(uv.start() + share * (uv.end() - uv.start()), &uv, at);
        if (std::abs(at[!alongV] - constant) > ZQ_tol_mach10 * (across.end() - across.start()) ||
            std::abs(at[alongV] - from - share * (to - from)) > ZQ_tol_mach10 * (along.end() - along.start()))
            return nullptr;
    }
    zq_spline* line = zq_bs_srf_u_v(!alongV ? 1 : 0, constant, &surface);
    zq_spline* part = line ? zq_bs_trim(std::min(from, to), std::max(from, to), line) : nullptr;
    zq_delete(&line);
    if (!part) return nullptr;
    if (from > to) zq_bs_dir_rev(part);
    zq_bs_chv_ln(part, uv.start(), uv.end());
    return part;
}

/// Where the curve has a knot of its own, or crosses a line of the surface, that leaves room for a corner or a jump of the
/// curvature.
std::vector<double> jointsOf(const zq_spline& uv, const zq_surface& surface) {
    std::vector<double> joints;
    const auto forJoints = [](const std::vector<double>& knots, int degree, double from, double to,
                              auto visit) {
        for (auto i = std::upper_bound(knots.begin(), knots.end(), from); i != knots.end() && *i < to;) {
            const auto next = std::upper_bound(i, knots.end(), *i);
            if (degree - (next - i) < 2) visit(*i);
            i = next;
        }
    };
    forJoints(uv.knots, uv.degree, uv.start(), uv.end(), [&](double t) { joints.push_back(t); });
    for (const bool v : {false, true}) {
        const zq_surface::Direction& d = directionOf(surface, v);
        forJoints(d.knots, d.degree, d.start(), d.end(), [&](double knot) {
            zq_spline* height = zq_bs_copy(&uv);
            const double point[2] = {knot, knot};
            zq_bs_minus_C(height, point);
            for (int i = 0; v && i < height->cvCount(); ++i) height->cv(i)[0] = height->cv(i)[1];
            const auto crossings = zq_zeros_bs_tol(height, 1e-12 * (uv.end() - uv.start()));
            joints.insert(joints.end(), crossings.begin(), crossings.end());
            zq_delete(&height);
        });
    }
    return joints;
}

/// Scenes keep curves on surface with a height, which means nothing.
ZqOwned<zq_spline> withoutHeight(const zq_spline& uv) {
    ZqOwned<zq_spline> flat(zq_bs_copy(&uv));
    flat->dim = 2;
    flat->cvs.clear();
    for (int i = 0; i < uv.cvCount(); ++i) {
        flat->cvs.insert(flat->cvs.end(), uv.cv(i), uv.cv(i) + 2);
        if (uv.rational) flat->cvs.push_back(uv.cv(i)[uv.dim]);
    }
    return flat;
}

zq_spline* imageOf(const zq_spline* uv, const zq_surface* surface, double tolerance) {
    if (!isSound(uv) || !isMesh(surface) || uv->dim < 2 || !(tolerance > 0)) return nullptr;
    if (uv->dim > 2) return imageOf(withoutHeight(*uv).get(), surface, tolerance);
    if (zq_spline* line = isoparametricLine(*uv, *surface)) return line;
    const SplineView curve(*uv);
    const SurfaceView under(*surface);
    FittedFunction image;
    image.from = uv->start(), image.to = uv->end();
    image.size = image.dim = surface->dim;
    image.joints = jointsOf(*uv, *surface);
    image.value = [&](double t, double* out) {
        double place[2];
        return evaluate(curve, t, 0, place) && evaluate(under, place[0], place[1], 0, out);
    };
    std::optional<Polygon> cubic = fitFunction(image, tolerance);
    return cubic ? asSpline(std::move(*cubic), surface->dim, false) : nullptr;
}

}  // namespace

zq_curve* zq_crv_fit_bs_uv(const zq_spline* uvSpline, const zq_surface* surface, double tolerance,
                           int* error) {
    zq_curve* curve = zq_crv_bs(imageOf(uvSpline, surface, tolerance));
    if (error) *error = curve ? 0 : -1;
    return curve;
}

zq_curve* zq_crv_fit_bs_uv(const zq_curve* uvCurve, const zq_surface* surface, double tolerance, int* error) {
    zq_curve* curve = uvCurve && uvCurve->first && surface ? zq_bld_crv(surface->dim) : nullptr;
    for (const zq_spline* piece = curve ? uvCurve->first : nullptr; piece;
         piece = piece->next == uvCurve->first ? nullptr : piece->next)
        if (zq_crv_app_bs(curve, imageOf(piece, surface, tolerance)) != 0) {
            zq_delete(&curve);
            break;
        }
    if (curve) zq_set_form_crv(curve);
    if (error) *error = curve ? 0 : -1;
    return curve;
}

// Given knots

int zq_bs_lsq_fit_1(zq_spline* spline, int count, const double* const* points, const double* parameters,
                    const ZqHeldEnds& ends, double bend, double twist) {
    if (!isSound(spline) || count < 1 || !points || !parameters) return -1;
    const int dim = spline->dim;
    Polygon p{spline->degree, spline->spans, dim, spline->knots,
              std::vector<double>(static_cast<size_t>(spline->cvCount()) * dim)};
    const bool periodic = spline->form == ZQ_FORM_PERIODIC;
    if (!periodic && (ends.startPoint || ends.endPoint || ends.startDerivative || ends.endDerivative))
        clampStart(p), clampEnd(p);
    NormalEquations equations(p, periodic);
    for (int i = 0; i < count; ++i) {
        if (!std::isfinite(parameters[i]) || !points[i] || !qx::areFinite(points[i], dim)) return -1;
        equations.add(std::clamp(parameters[i], p.start(), p.end()), 0, points[i], 1.0 / count);
    }
    equations.smooth(2, bend / count);
    equations.smooth(3, twist / count);

    const auto hold = [&](const double* point, const double* derivative, int end, int next, double span) {
        if (point) std::copy_n(point, dim, p.cv(end)), equations.hold(end);
        if (!point || !derivative) return;
        zq_V_ApbB(point, span / p.degree, derivative, p.cv(next), dim);
        equations.hold(next);
    };
    const int last = p.cvCount() - 1;
    if (!periodic) {
        hold(ends.startPoint, ends.startDerivative, 0, 1, p.knots[p.degree] - p.start());
        hold(ends.endPoint, ends.endDerivative, last, last - 1, p.knots[p.degree - 2 + p.spans] - p.end());
    }
    if (!equations.solve(p)) return -1;

    if (spline->rational)
        for (int i = last; i >= 0; --i)
            p.cvs.insert(p.cvs.begin() + static_cast<std::ptrdiff_t>(i + 1) * dim, 1.0);
    p.size = spline->stride();
    setPolygon(*spline, std::move(p));
    return 0;
}
