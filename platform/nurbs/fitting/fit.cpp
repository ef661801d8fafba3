// Long chains are fitted through some of their points first, and where there are few points, the cubic through them tells
// what lies between.
#include "nurbs/fitting/fit.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/fitting/point_search.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/span_needs.h"
#include "nurbs/numbers/vectors.h"

using namespace nurbs;

zq_spline* nurbs::asSpline(Polygon&& p, bool periodic) {
    zq_spline* s = zq_bld_bs(p.size, nullptr, nullptr, 0, p.degree, p.spans, 0,
                             periodic ? ZQ_FORM_PERIODIC : ZQ_FORM_OPEN);
    if (!s) return nullptr;
    setPolygon(*s, std::move(p));
    if (!periodic) zq_set_form_bs(s);
    return s;
}

// Points

namespace {

/// Points nearer to each other than this share of the tolerance count as one; the fit has the rest.
constexpr double kShareForNeighbours = 0.05;

/// What is asked of a fit.
struct Request {
    int degree = 3, mostSpans = 0;  ///< 0 sets no limit
    double tolerance = 0;
    std::vector<double> start = {}, end = {};  ///< directions of length 1, empty where an end is free
    bool roundsCorners = true;
};

std::vector<double> unitOf(const double* direction, int dim) {
    if (!direction) return {};
    std::vector<double> unit(direction, direction + dim);
    if (zq_V_unit_eps(unit.data(), dim, 0) != 0) unit.clear();
    return unit;
}
const double* orNull(const std::vector<double>& unit) {
    return unit.empty() ? nullptr : unit.data();
}

/// A spline through some points, which tells about how others run that pass them.
struct Guide {
    Chain points;
    Polygon spline;
    std::vector<double> roundings;  ///< knots that shape its corners
    SpanNeeds needs;
};

/// Fits a spline to few points of a chain, and goes on with more of them from what it found.
class ChainFit {
 public:
    explicit ChainFit(const Request& request) : m_asked(request) {}

    /// Nothing when it takes more spans than that; what was found before then stays. The first search begins with spans as the
    /// guide needs them.
    std::optional<Polygon> search(const Chain& points, int mostSpans, const Guide& guide) {
        PointSearch search = searchAmong(points, guide.roundings);
        std::optional<Polygon> spline = m_found;
        if (!m_found || !guide.roundings.empty()) {
            spline = m_asked.degree == guide.spline.degree
                         ? search.runLike(guide.needs, m_asked.tolerance, mostSpans)
                         : search.run(mostSpans);
        } else {
            search.follow(m_course);
            if (search.farthest(*m_found) > 1)
                spline = search.run(mostSpans, boundsOf(*m_found), m_found->spans);
        }
        if (!spline) return spline;
        const double gap = search.widestGap(*spline);
        if (gap > kHeld && search.strays(*spline)) return std::nullopt;
        m_found = spline;
        m_course = search.course();
        m_widestGap = gap;
        return spline;
    }

    /// How far a spline is off other points of the chain at most, in tolerances; infinite without one.
    double farthest(const std::optional<Polygon>& spline, const Chain& points) const {
        PointSearch search = searchAmong(points);
        if (m_found) search.follow(m_course);
        return spline ? search.farthest(*spline) : HUGE_VAL;
    }
    /// The points tell where the last spline found has to be all along: a polynomial can't stray between them.
    bool isSure() const { return m_widestGap <= 1.0 / (2 * m_asked.degree + 2); }
    /// There are a few in each span.
    bool isHeld() const { return m_widestGap <= kHeld; }
    void forget() { m_found.reset(); }

    /// A spline through all points that doesn't stray between them.
    Polygon through(const Chain& points) const {
        Polygon cubic = cubicThrough(points.lengths, points.points, points.isPeriodic, orNull(m_asked.start),
                                     orNull(m_asked.end));
        if (m_asked.degree <= 3) return cubic;
        const Chain dense = denser(points, cubic, 0);
        const double mayStray = 0.002 * points.lengths.back() / points.count();
        PointSearch search = searchAmong(points);
        std::optional<Polygon> spline = search.through();
        if (!spline || searchAmong(dense).farthest(*spline) * m_asked.tolerance > mayStray)
            spline = search.throughAlong(dense);
        if (spline && search.farthest(*spline) < 0.5) return *spline;
        // Points may jump about too closely for it.
        while (cubic.degree < m_asked.degree) cubic = raised(cubic);
        return cubic;
    }

    Guide guide(Chain&& points) const {
        const std::vector<int> corners =
            m_asked.roundsCorners && m_asked.degree == 3 ? cornersOf(points) : std::vector<int>();
        std::vector<double> roundings;
        Polygon spline = corners.empty()
                             ? through(points)
                             : cubicAroundCorners(points.lengths, points.points, corners,
                                                  orNull(m_asked.start), orNull(m_asked.end), roundings);
        SpanNeeds needs(spline, roundings);
        return {std::move(points), std::move(spline), std::move(roundings), std::move(needs)};
    }

    /// The same with fewer knots, as far as the tolerance allows. Nothing where the points are too near for it.
    std::optional<Polygon> passAll(const Chain& points) const {
        PointSearch search = searchAmong(points);
        std::optional<Polygon> spline = m_asked.degree == 2 ? search.through() : through(points);
        if (!spline) return spline;
        // Those that keep the directions stay.
        if (!points.isPeriodic && m_asked.start.empty() && m_asked.end.empty())
            removeRedundant(*spline, m_asked.tolerance);
        if (search.farthest(*spline) > 1) spline.reset();
        return spline;
    }

 private:
    static constexpr double kHeld = 0.5;

    /// Where the spans start and end.
    static std::vector<double> boundsOf(const Polygon& spline) {
        const auto first = spline.knots.begin() + spline.degree - 1;
        return {first, first + spline.spans + 1};
    }
    PointSearch searchAmong(const Chain& points, std::vector<double> fixedKnots = {}) const {
        PointSearch search(points, m_asked.tolerance, m_asked.degree, std::move(fixedKnots));
        search.startDirection = orNull(m_asked.start), search.endDirection = orNull(m_asked.end);
        return search;
    }

    const Request& m_asked;
    std::optional<Polygon> m_found;
    PointSearch::Course m_course;
    double m_widestGap = HUGE_VAL;  ///< between points, in shares of its spans
};

/// What was found among the points alone, and what tells of the way between them.
struct Draft {
    std::optional<Polygon> spline;
    std::optional<Guide> guide;
};

/// Of many points a few tell about where the spans have to be. Where there are few in a span they tell nothing.
Draft draftAmong(const Chain& chain, double apart, int mostSpans, ChainFit& fit) {
    constexpr int kFew = 64, kMore = 4, kInSpan = 4;
    const int count = chain.count();
    int step = 1;
    while (count / (step * kMore) >= kFew) step *= kMore;
    Draft draft;
    for (; step > 0; step /= kMore) {
        const Chain thin = step > 1 ? thinned(chain, step) : Chain();
        const Chain& some = step > 1 ? thin : chain;
        const bool isGuided = draft.spline && draft.guide->roundings.empty();
        if (!isGuided) draft.guide = fit.guide(spaced(some, apart));
        draft.spline = fit.search(some, std::min(count / step / kInSpan, mostSpans), *draft.guide);
    }
    if (count >= kFew * kMore && !fit.isSure()) draft.guide = fit.guide(spaced(chain, apart));
    return draft;
}

/// Between the points it should run like a cubic through them. Nothing where that takes too many spans.
std::optional<Polygon> heldBetween(const Chain& chain, const Draft& draft, double apart, int mostSpans,
                                   double tolerance, ChainFit& fit) {
    const Polygon& guide = draft.guide->spline;
    const Chain dense = denser(chain, guide, apart);
    if (!draft.spline) fit.forget();
    // Where the points jump about within the tolerance it would take many more spans.
    constexpr double kJumping = 8;
    const bool isNear = fit.farthest(draft.spline, dense) < kJumping;
    const int count = chain.count(), spans = draft.spline ? draft.spline->spans : 0;
    const int mostBetween = std::min(isNear ? spans + spans / 3 + 4 : 3 * count / 4, mostSpans);
    const std::optional<Polygon> closer = fit.search(dense, mostBetween, *draft.guide);
    if (!closer || fit.isHeld()) return closer || !isNear ? closer : draft.spline;
    // With spans between two points it may stray there. A little is better than a span for each point.
    const double mayStray = std::max(kJumping, 0.1 * chain.lengths.back() / count / tolerance);
    if (fit.farthest(closer, denser(dense, guide, 0)) < mayStray) return closer;
    return isNear ? draft.spline : std::nullopt;
}

std::optional<Polygon> fitChain(Chain chain, const Request& request) {
    const int most = request.mostSpans > 0 ? request.mostSpans : chain.count();
    // Neighbours that are hardly told apart jump about. Their way counts for nothing, and no curve is drawn from one to the next.
    const double apart = 4 * request.tolerance;
    const std::vector<double> chordal = chain.lengths;
    calmDown(chain, apart);

    ChainFit fit(request);
    const Draft draft = draftAmong(chain, apart, most, fit);
    if (draft.spline && fit.isSure()) return draft.spline;
    if (auto held = heldBetween(chain, draft, apart, most, request.tolerance, fit)) return held;
    if (!draft.guide->roundings.empty()) {
        Request without = request;
        without.roundsCorners = false;
        chain.lengths = chordal;
        return fitChain(std::move(chain), without);
    }
    std::optional<Polygon> all = fit.passAll(draft.guide->points);
    if (fit.farthest(all, chain) <= 1) return all;
    chain.lengths = chordal;
    return fit.passAll(chain);
}

/// Far out numbers can't hold what a smaller tolerance asks for.
double whatCanBeKept(const Chain& chain, double tolerance) {
    constexpr double kResolved = 10 * kRounding;
    double farthestOut = 0;
    for (const double x : chain.points.values) farthestOut = std::max(farthestOut, std::abs(x));
    return std::max((1 - kShareForNeighbours) * tolerance, kResolved * farthestOut);
}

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
    Chain chain = chainOf(points, kShareForNeighbours * tolerance);
    const int dim = chain.points.dim;
    if (chain.count() < 2 || !(chain.lengths.back() > 0)) return nullptr;
    const Request request{degree, mostSpans, whatCanBeKept(chain, tolerance), unitOf(startDirection, dim),
                          unitOf(endDirection, dim)};
    std::optional<Polygon> spline = fitChain(std::move(chain), request);
    if (!spline || (mostSpans > 0 && spline->spans > mostSpans)) return nullptr;
    return asSpline(std::move(*spline));
}

zq_spline* zq_bsp_cub_fit_cpl(const zq_cpl* points, double tolerance) {
    if (!(tolerance > 0)) {
        const Chain chain = periodicChainOf(points, 0, 0);
        return chain.count() > 3 ? asSpline(cubicThrough(chain.lengths, chain.points, true), true) : nullptr;
    }
    // Measured points rarely end just where they began. A last one that is near enough counts as the first, if the fit then passes
    // it as well.
    const double apart = kShareForNeighbours * tolerance;
    for (const double closing : {tolerance, apart}) {
        Chain chain = periodicChainOf(points, apart, closing);
        if (chain.count() <= 3) continue;
        const Request request{.tolerance = whatCanBeKept(chain, tolerance)};
        std::optional<Polygon> found = fitChain(std::move(chain), request);
        zq_spline* spline = found ? asSpline(std::move(*found), true) : nullptr;
        double t;
        if (closing == apart || zq_pt_on_bs(points->point(points->count() - 1), spline, tolerance, &t) == 1)
            return spline;
        zq_delete(&spline);
    }
    return nullptr;
}

zq_curve* zq_crv_cub_fit_cpl(const zq_cpl* points, double tolerance) {
    return zq_crv_bs(zq_bs_cub_fit_cpl(points, tolerance));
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

    if (spline->rational) {
        std::vector<double> weighted;
        weighted.reserve(static_cast<size_t>(p.cvCount()) * (dim + 1));
        for (int i = 0; i <= last; ++i) {
            weighted.insert(weighted.end(), p.cv(i), p.cv(i) + dim);
            weighted.push_back(1);
        }
        p.cvs = std::move(weighted);
    }
    p.size = spline->stride();
    setPolygon(*spline, std::move(p));
    return 0;
}
