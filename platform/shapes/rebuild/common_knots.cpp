// All curves together are one function, whose point has as many numbers as theirs have: knots go where any of them needs one.
#include "shapes/rebuild/common_knots.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/finite.h"
#include "base/linear/points.h"
#include "base/os/tasks.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/quick_basis.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/chains/paired_corners.h"
#include "shapes/curves/even_speed.h"
#include "shapes/curves/rail_ways.h"
#include "shapes/curves/samples.h"
#include "shapes/rebuild/curve_rebuild.h"
#include "shapes/rebuild/refit.h"

namespace {

// Stands in where the caller sets no limit on the spans, so that the splitting ends even when the
// tolerance can't be reached.
constexpr int kNoLimit = 4000;
constexpr double kSeen = M_PI / 180;  ///< how much a corner turns

/// Ascending shares of a way: 0, those at which it has corners that are seen, and 1.
using Stops = std::vector<double>;

/// The share that lies between the same stops of another way.
double shareBetween(double share, const Stops& from, const Stops& to) {
    // Searches the inner stops alone, so that 0 and 1 fall into the first and the last interval.
    // From {0, 0.5, 1} to {0, 0.2, 1}, the share 0.75 is halfway through the second interval and
    // becomes 0.6. Stops have to ascend strictly, or the division is by 0.
    const size_t next = std::upper_bound(from.begin() + 1, from.end() - 1, share) - from.begin();
    return std::lerp(to[next - 1], to[next], (share - from[next - 1]) / (from[next] - from[next - 1]));
}

/// What a curve's places are by the way along it.
struct Runner {
    explicit Runner(const zq_spline& curve) : view(curve), speed(curve) {}

    // Goes by the length of the way and not by the curve's own parameter, so curves with different
    // parameters can be compared at the same share.
    void place(double share, double* out) const {
        nurbs::evaluate(view, speed.parameterAt(share * speed.length()), 0, out);
    }
    /// Shares of the way.
    std::vector<double> corners(const zq_spline& curve, double cosine) const {
        std::vector<double> corners;
        const std::vector<double> kinks = nurbs::kinks(&curve, cosine);
        const double* knot = curve.knots.data() + curve.degree - 1;
        size_t joint = 0;
        for (int i = 1; i < curve.spans && joint < speed.joints().size(); ++i) {
            // Equal knots share one joint, so `joint` moves on just where a knot lies further than
            // the one before it.
            if (!(knot[i] > knot[i - 1])) continue;
            const double way = speed.joints()[joint++];
            // The kinks are compared with the knots exactly, without a tolerance.
            if (std::ranges::count(kinks, knot[i])) corners.push_back(way / speed.length());
        }
        return corners;
    }
    Stops stops(const zq_spline& curve) const {
        Stops stops = corners(curve, std::cos(kSeen));
        stops.insert(stops.begin(), 0), stops.push_back(1);
        return stops;
    }
    const nurbs::SplineView view;
    const EvenSpeed speed;
};

/// Places by a common parameter from 0 to 1.
class Together {
 public:
    /// Its own corners tell where those of the others go, if there is a leader.
    Together(std::span<const zq_spline* const> curves, const CommonKnots& how,
             const zq_spline* leader = nullptr) {
        // With the space reserved, no runner is copied to another place while the vector grows.
        m_runners.reserve(curves.size());
        for (const zq_spline* curve : curves) {
            if (!nurbs::isSound(curve) || curve->dim != curves[0]->dim) continue;
            m_runners.emplace_back(*curve);
            if (!(m_runners.back().speed.length() > 0)) m_runners.pop_back();
        }
        // One curve that was left out, be it damaged, of another dimension or without length,
        // makes the whole unsound. Past this check the runner i belongs to the curve i, on which
        // the loops below rely.
        m_isSound = !curves.empty() && m_runners.size() == curves.size();
        if (!m_isSound) return;
        m_dim = curves[0]->dim;
        // Stops 0 and 1 for each curve mean that the common parameter is the share of the way
        // itself. This stays so if no pairing is asked for or none succeeds.
        m_stops.assign(curves.size(), m_common);
        if (!how.paired.empty())
            pairPlaces(curves, how.paired);
        else if (how.pairsCorners)
            pairCorners(curves, leader, how.keepsPlaces);
        // Each curve's corners, translated into the common parameter. They are appended curve by
        // curve, so the list is neither sorted nor free of duplicates. The limit for a corner is
        // the kernel's here, not `kSeen`.
        for (size_t i = 0; i < curves.size(); ++i)
            for (const double share : m_runners[i].corners(*curves[i], ZQ_tol_parall))
                m_corners.push_back(shareBetween(share, m_stops[i], m_common));
        for (size_t i = 0; i < curves.size(); ++i)
            for (const double way : m_runners[i].speed.joints())
                m_joints.push_back(shareBetween(way / m_runners[i].speed.length(), m_stops[i], m_common));
    }

    bool isSound() const { return m_isSound; }
    int size() const { return m_dim * static_cast<int>(m_runners.size()); }
    int dim() const { return m_dim; }
    const std::vector<double>& corners() const { return m_corners; }
    const std::vector<double>& joints() const { return m_joints; }

    // Writes the places of all curves one behind the other: three curves in space fill 9 numbers.
    // `takeApart` later separates the control points in the same order.
    void at(double share, double* out) const {
        for (size_t i = 0; i < m_runners.size(); ++i, out += m_dim)
            m_runners[i].place(shareBetween(share, m_common, m_stops[i]), out);
    }
    /// By the parameter. False where a curve rests at its end.
    bool endDerivative(bool atEnd, double* out) const {
        const auto ahead = [&](const Stops& stops) { return atEnd ? 1 - stops[stops.size() - 2] : stops[1]; };
        for (size_t i = 0; i < m_runners.size(); ++i) {
            const Runner& runner = m_runners[i];
            // How fast the curve is run by the common parameter at this end. With a length of 200,
            // and the own first stop at 0.25 where the common one is at 0.5, that is 200 * 0.25 /
            // 0.5 = 100.
            const double speed = runner.speed.length() * ahead(m_stops[i]) / ahead(m_common);
            double d[2 * 5];
            const double* knot = runner.view.knots + runner.view.degree - 1;
            // The side is the one inside the curve, as there is no span beyond its end.
            nurbs::evaluate(runner.view, knot[atEnd ? runner.view.spans : 0], 1, d,
                            atEnd ? nurbs::Side::Left : nurbs::Side::Right);
            // A derivative of length 0 has no direction. The callers then fit without any end
            // tangents, so what was written to `out` so far isn't used.
            if (zq_V_unit_eps(d + m_dim, m_dim, 0) != 0) return false;
            for (int c = 0; c < m_dim; ++c) *out++ = d[m_dim + c] * speed;
        }
        return true;
    }

 private:
    void pairPlaces(std::span<const zq_spline* const> curves, const std::vector<double>& places) {
        // The places are shares of each curve's parameter range, and become its stops as shares of
        // its way. If a curve from 0 to 10 has covered 0.3 of its way at 5, the place 0.5 leads
        // there to 0.3. They have to ascend and lie between 0 and 1.
        m_common = {0};
        m_common.insert(m_common.end(), places.begin(), places.end());
        m_common.push_back(1);
        for (size_t i = 0; i < curves.size(); ++i) {
            const RailWays ways(*curves[i]);
            m_stops[i].clear();
            for (const double share : m_common)
                m_stops[i].push_back(ways.shareAt(std::lerp(curves[i]->start(), curves[i]->end(), share)));
        }
        // The pace along a curve may change at a stop, so the fit may have a corner there even
        // where the curve itself is smooth.
        m_corners = places;
    }

    /// In their order, where all have as many.
    void pairCorners(std::span<const zq_spline* const> curves, const zq_spline* leader, bool keepsPlaces) {
        std::vector<Stops> stops;
        for (size_t i = 0; i < curves.size(); ++i) stops.push_back(m_runners[i].stops(*curves[i]));
        // Without a leader these are zeros, to which the mean is added below.
        Stops common = leader ? Runner(*leader).stops(*leader) : Stops(stops[0].size());
        const auto hasAsMany = [&](const Stops& its) { return its.size() == common.size(); };
        const auto beginsLikeFirst = [&](const zq_spline* curve) {  // in a corner, or between them
            return zq_q_bs_clsd(curve) == 0 || MC_begins_at_corner(*curve) == MC_begins_at_corner(*curves[0]);
        };
        // Corners can be paired by their order if all curves have as many and closed ones begin
        // alike. Otherwise stops are made at the corners of all, but just where equal parameters
        // are to be kept or all curves are closed.
        if (!leader &&
            !(std::ranges::all_of(stops, hasAsMany) && std::ranges::all_of(curves, beginsLikeFirst))) {
            const auto isRing = [](const zq_spline* curve) { return zq_q_bs_clsd(curve) != 0; };
            if (keepsPlaces || std::ranges::all_of(curves, isRing)) stopAtAll(curves, stops);
            common.resize(stops[0].size());
        }
        // Numbers that still differ leave the stops at 0 and 1, and the curves run evenly without
        // pairing.
        if (!std::ranges::all_of(stops, hasAsMany)) return;
        // The common stop is the mean: corners at 0.4 and 0.6 of two ways meet at 0.5. With a
        // leader, its own stops stay.
        for (size_t k = 0; !leader && k < common.size(); ++k)
            for (const Stops& its : stops) common[k] += its[k] / static_cast<double>(stops.size());
        // The sum of the parts may miss 1 by rounding, and the end has to be met exactly.
        common.back() = 1;
        m_common = std::move(common), m_stops = std::move(stops);
    }

    /// With other corners than their neighbours: places that belong together were given the same parameters.
    static void stopAtAll(std::span<const zq_spline* const> curves, std::vector<Stops>& stops) {
        // As a share of the parameter range. Corners of several curves that are nearer than this
        // are one.
        constexpr double kSame = 1e-6;
        std::vector<std::vector<double>> corners;
        std::vector<double> all;
        for (const zq_spline* curve : curves)
            for (double& t : corners.emplace_back(nurbs::kinks(curve, std::cos(kSeen))))
                t = (t - curve->start()) / (curve->end() - curve->start()), all.push_back(t);
        std::ranges::sort(all);
        const auto rest = std::ranges::unique(all, [=](double a, double b) { return b - a < kSame; });
        all.erase(rest.begin(), rest.end());
        for (size_t i = 0; i < stops.size(); ++i) {
            // Own corners and own stops go by the same index, so their numbers have to fit: two
            // corners belong with four stops, as 0 and 1 are among these.
            if (corners[i].size() + 2 != stops[i].size()) return;
            const RailWays ways(*curves[i]);
            Stops its{0};
            // With corners at 0.3 on one curve and at 0.3 and 0.7 on another, both stop at both.
            // The first has no corner at 0.7 and takes the share of its way that it has covered at
            // this parameter.
            for (const double share : all) {
                const size_t own =
                    std::ranges::find_if(corners[i], [=](double t) { return std::abs(t - share) < kSame; }) -
                    corners[i].begin();
                its.push_back(own < corners[i].size()
                                  ? stops[i][own + 1]
                                  : ways.shareAt(std::lerp(curves[i]->start(), curves[i]->end(), share)));
            }
            its.push_back(1);
            stops[i] = std::move(its);
        }
    }

    std::vector<Runner> m_runners;
    Stops m_common{0, 1};
    std::vector<Stops> m_stops;     ///< of each curve, as many as common ones
    std::vector<double> m_corners;  ///< of all, where a fit may have some
    std::vector<double> m_joints;   ///< the same for all knots
    int m_dim = 0;
    bool m_isSound = false;
};

/// The nearest spline on given knots, and how far each of its spans is off. Nothing where it can't be solved.
std::optional<nurbs::Polygon> onKnots(const nurbs::FittedFunction& f, const std::vector<double>& knots,
                                      std::vector<double>& errors) {
    nurbs::Polygon made = nurbs::polygonOver(knots, f.degree, f.size, false);
    nurbs::NormalEquations equations(made, false);
    std::vector<double> value(f.size), found(f.size);
    // More places in each span than a span has control points, degree + 1, so that the equations
    // have something to balance.
    const int steps = std::max(6, f.degree + 3);
    // Visits the same number of places in each span, moved by `into` of a step, and passes over
    // spans without length. Ends with false as soon as the function has no value.
    const auto forPlaces = [&](double into, const auto& visit) {
        for (int i = 0; i < made.spans; ++i)
            for (int k = 0; knots[i + 1] > knots[i] && k < steps; ++k) {
                const double t = std::lerp(knots[i], knots[i + 1], (k + into) / steps);
                if (!f.value(t, value.data())) return false;
                visit(i, t);
            }
        return true;
    };
    // Each span has the same number of places, so they are weighted by its length. Else many short
    // spans would draw the fit to themselves.
    if (!forPlaces(0.5, [&](int i, double t) {
            equations.add(t, 0, value.data(), (knots[i + 1] - knots[i]) / (knots.back() - knots.front()));
        }))
        return std::nullopt;
    const int last = made.cvCount() - 1;
    // The end control points are the function's values there and are held, so the curves' ends
    // stay where they are.
    if (!f.value(f.from, made.cv(0)) || !f.value(f.to, made.cv(last))) return std::nullopt;
    equations.hold(0), equations.hold(last);
    // Needs four control points or more: with three, the second from the start and the second from
    // the end would be the same one.
    if (f.startDerivative && f.endDerivative && last > 2) {
        // The derivative at the end of a spline is the degree times its first leg over the first
        // span's length. For degree 3 and a first span of 0.3, the leg is 0.1 times the
        // derivative.
        const double atStart = (made.knots[f.degree] - f.from) / f.degree;
        const double atEnd = (f.to - made.knots[made.spans + f.degree - 2]) / f.degree;
        zq_V_ApbB(made.cv(0), atStart, f.startDerivative, made.cv(1), f.size);
        zq_V_ApbB(made.cv(last), -atEnd, f.endDerivative, made.cv(last - 1), f.size);
        equations.hold(1), equations.hold(last - 1);
    }
    if (!equations.solve(made)) return std::nullopt;
    errors.assign(made.spans, 0.0);
    // Measured between the places of the fit. With 6 steps, the fit looks at 1/12, 3/12 and so on
    // of a span, and this at 1/24, 5/24 and so on.
    forPlaces(0.25, [&](int i, double t) {
        nurbs::evaluatePolygon(made, t, found.data());
        // Each curve is measured by itself and the worst one counts, so the error doesn't grow
        // with the number of curves.
        for (int c = 0; c < f.size; c += f.dim)
            errors[i] = std::max(errors[i], zq_v_dist(&found[c], &value[c], f.dim));
    });
    return made;
}

/// On given knots, and more between them where they don't do.
std::optional<nurbs::Polygon> fromKnots(const nurbs::FittedFunction& f, std::vector<double> knots,
                                        const CommonKnots& how, double& deviation, bool& lacksSpans) {
    // Each round fits on the present knots and divides the spans that are too far off. Given knots
    // stay in all rounds, as new ones go between them.
    const int most = how.mostSpans > 0 ? how.mostSpans : kNoLimit;
    for (;;) {
        std::vector<double> errors, finer{knots.front()};
        std::optional<nurbs::Polygon> made = onKnots(f, knots, errors);
        if (!made) return std::nullopt;
        deviation = *std::ranges::max_element(errors);
        // A fixed number of spans isn't added to: the first fit is returned, and `deviation` tells
        // how good it is.
        if (deviation <= how.tolerance || how.spans > 0) return made;
        for (size_t i = 0; i + 1 < knots.size(); ++i) {
            // The error of a span falls about with the power degree + 1 of its length, and half
            // the tolerance is aimed at. With tolerance 0.01, error 0.08 and degree 3, the share
            // is 16, whose fourth root makes 2 parts. Six at most keep a bad first fit from
            // scattering knots.
            const double share = errors[i] / (0.5 * how.tolerance);
            const int parts = errors[i] > how.tolerance
                                  ? qx::wholeWithin(std::ceil(std::pow(share, 1.0 / (f.degree + 1))), 2, 6)
                                  : 1;
            for (int k = 1; k <= parts; ++k)
                finer.push_back(std::lerp(knots[i], knots[i + 1], static_cast<double>(k) / parts));
        }
        // Tested before the next fit. `deviation` then still tells how far the last one was off.
        lacksSpans = static_cast<int>(finer.size()) - 1 > most;
        if (lacksSpans) return std::nullopt;
        knots = std::move(finer);
    }
}

/// The curves' own parts of what was fitted, from 0 to 1.
void takeApart(const nurbs::Polygon& all, int dim, std::vector<ZqOwned<zq_spline>>& curves) {
    // The numbers from `c` on in each control point are those of one curve. Each gets all knots,
    // which makes them common. The curves are appended, so one that is there already stays in
    // front.
    for (int c = 0; c < all.size; c += dim) {
        ZqOwned<zq_spline> curve(zq_bld_bs(dim, nullptr, nullptr, 0, all.degree, all.spans, 0, ZQ_FORM_OPEN));
        curve->knots = all.knots;
        for (int i = 0; i < all.cvCount(); ++i) std::copy_n(all.cv(i) + c, dim, curve->cv(i));
        zq_bs_chv_ln01(curve.get());
        curves.push_back(std::move(curve));
    }
}

/// The spline leaves its ends in the directions of another one. Through the seam of a smooth ring it goes as fast as it came, so there is
/// no corner between several either.
void takeEndsOf(const zq_spline& other, zq_spline& spline) {
    const int last = other.cvCount() - 1, dim = other.dim;
    double start[4], end[4], both[4];
    // Both legs point inwards, from the end to its neighbour.
    zq_V_AmB(other.cv(1), other.cv(0), start, dim), zq_V_AmB(other.cv(last - 1), other.cv(last), end, dim);
    MC_project_end_legs(&spline, start, end);
    constexpr double kSame = 1e-3;
    const double legs[] = {zq_v_len(start, dim), zq_v_len(end, dim)};
    // In a smooth ring the legs at the seam are opposite, so their unit vectors add up to almost
    // nothing.
    zq_V_aApbB(1 / legs[0], start, 1 / legs[1], end, both, dim);
    // Ends here for open curves and for rings with a corner at the seam. The negated comparison
    // also ends it where a leg has length 0.
    if (zq_v_dist(other.cv(0), other.cv(last), dim) > ZQ_tol_dist || !(zq_v_len(both, dim) < kSame)) return;
    // The mean length goes to both sides of the seam: legs of 2 and 4 both become 3.
    const double leg =
        (zq_v_dist(spline.cv(0), spline.cv(1), dim) + zq_v_dist(spline.cv(last), spline.cv(last - 1), dim)) /
        2;
    zq_V_ApbB(spline.cv(0), leg / legs[0], start, spline.cv(1), dim);
    zq_V_ApbB(spline.cv(last), leg / legs[1], end, spline.cv(last - 1), dim);
}

/// Few spans can't follow the way along a curve and hold its tangents by that. Then only their directions stay, and its places slip: to
/// where its own parameters have them, by which it may even have as few spans, or to where the spline comes nearest.
void comeNearer(ZqOwned<zq_spline>& made, const zq_spline& curve) {
    ZqOwned<zq_spline> drawn(MC_rebuild_curve_uniform(&curve, made->spans, made->degree, true)),
        slipped(zq_bs_copy(made.get()));
    constexpr int kPasses = 30;
    MC_bs_mvls_fit_crv(&curve, slipped.get(), kPasses);
    // `made` may be replaced within the loop, while its first version still gives the knots and
    // the end directions.
    const ZqOwned<zq_spline> first(zq_bs_copy(made.get()));
    double off = MC_apart_at_most(made.get(), &curve);
    for (ZqOwned<zq_spline>* const other : {&drawn, &slipped}) {
        zq_spline* const its = other->get();
        // A rational curve, or one with another number of knots, can't take over the common ones.
        if (!its || its->rational || its->knots.size() != first->knots.size()) continue;
        // Knots and end directions are set before the distance is measured, so that what is
        // compared is the curve that would be kept. The common knots survive whichever wins.
        its->knots = first->knots, its->form = first->form;
        takeEndsOf(*first, *its);
        if (const double now = MC_apart_at_most(its, &curve); now < off) off = now, made = std::move(*other);
    }
}

double deviationOf(std::span<const zq_spline* const> curves, const std::vector<ZqOwned<zq_spline>>& made) {
    std::vector<double> apart(curves.size());
    qxUtil::parallelFor(curves.size(), 1, [&](size_t i) {
        // Counts from the back, as a curve that was kept may stand in front: for two curves and
        // three made ones, the first belongs to index 1.
        apart[i] = MC_apart_at_most(curves[i], made[made.size() - curves.size() + i].get());
    });
    return std::ranges::max(apart);
}

}  // namespace

CurvesOnKnots MC_on_common_knots(std::span<const zq_spline* const> curves, const CommonKnots& how) {
    const Together together(curves, how);
    CurvesOnKnots made;
    // Unusable input gives a result without curves.
    if (!together.isSound() || how.degree < 1) return made;
    nurbs::FittedFunction f;
    f.value = [&](double share, double* out) {
        together.at(share, out);
        return true;
    };
    f.size = together.size(), f.dim = together.dim(), f.degree = how.degree;
    std::vector<double> tangents[2] = {std::vector<double>(f.size), std::vector<double>(f.size)};
    // Below degree 3 the tangents aren't held. If a single curve rests at an end, all go without.
    if (how.degree > 2 && together.endDerivative(false, tangents[0].data()) &&
        together.endDerivative(true, tangents[1].data()))
        f.startDerivative = tangents[0].data(), f.endDerivative = tangents[1].data();

    std::optional<nurbs::Polygon> all;
    // Asked-for spans or places fix the knots to begin with. Otherwise the fit finds its own.
    if (how.spans > 0 || !how.at.empty()) {
        std::vector<double> knots{0};
        // Places at the ends, and those that don't lie beyond the last one taken, are dropped.
        for (const double t : how.at)
            if (t > knots.back() + ZQ_tol_knot && t < 1 - ZQ_tol_knot) knots.push_back(t);
        knots.push_back(1);
        // Those that are still lacking halve the longest spans.
        while (static_cast<int>(knots.size()) <= how.spans && !how.at.empty()) {
            size_t longest = 1;
            // The small factor lets the first of equally long spans win in spite of rounding. For
            // a place at 0.5 and 4 spans, 0.25 is added first and then 0.75.
            for (size_t i = 2; i < knots.size(); ++i)
                if (knots[i] - knots[i - 1] > (knots[longest] - knots[longest - 1]) * (1 + 1e-9)) longest = i;
            knots.insert(knots.begin() + longest, std::midpoint(knots[longest - 1], knots[longest]));
        }
        for (int i = 1; how.at.empty() && i < how.spans; ++i)
            knots.insert(knots.end() - 1, static_cast<double>(i) / how.spans);
        all = fromKnots(f, std::move(knots), how, made.deviation, made.lacksSpans);
    } else {
        // Corners are where the fitted curves may have one, too. Joints are handed on if leaps are
        // to be kept.
        f.joints = together.corners();
        if (how.keepsLeaps) f.leaps = together.joints();
        all = nurbs::fitFunction(f, how.tolerance, how.mostSpans > 0 ? how.mostSpans : kNoLimit,
                                 &made.deviation);
        // Here a fit without a result counts as a lack of spans, whatever the cause.
        made.lacksSpans = !all;
    }
    if (!all) return made;
    takeApart(*all, f.dim, made.curves);
    // Just for evenly spread spans of a fixed number, with held tangents. Each task exchanges its
    // own curve.
    if (how.spans > 0 && how.at.empty() && f.startDerivative && made.deviation > how.tolerance)
        qxUtil::parallelFor(curves.size(), 1, [&](size_t i) { comeNearer(made.curves[i], *curves[i]); });
    // Measured on the finished curves, since `comeNearer` may have replaced some after the fit.
    if (how.isMeasured) made.deviation = deviationOf(curves, made.curves);
    return made;
}

CurvesOnKnots MC_on_knots_of(const zq_spline& kept, std::span<const zq_spline* const> others,
                             const CommonKnots& how) {
    CurvesOnKnots made;
    ZqOwned<zq_spline> base(nurbs::isSound(&kept) ? zq_bs_copy(&kept) : nullptr);
    if (!base) return made;
    // The leader is read during construction alone, so `base` may be changed afterwards. The other
    // curves have to outlive `together`, whose runners refer to them.
    const Together together(others, how, base.get());
    if (!together.isSound() || together.dim() != kept.dim) return made;
    zq_bs_mek(base.get(), 0), zq_bs_chv_ln01(base.get());
    // A higher degree of the kept curve stays, and the others take it on.
    if (base->degree < how.degree) zq_set_deg_bs(base.get(), how.degree);

    // Shares of the way along the curve that is kept, by its own parameter.
    const double length = zq_len_bs(base.get(), 1e-3 * how.tolerance);
    if (!(length > 0)) return made;
    nurbs::FittedFunction f;
    f.value = [&](double t, double* out) {
        // Turns the kept curve's parameter into the share of its way, so the others follow its
        // pace. Rounding in the two lengths could lead past 1, hence the clamp.
        together.at(std::clamp(zq_crvd_fs_bs(base.get(), t, 1e-3 * how.tolerance) / length, 0.0, 1.0), out);
        return true;
    };
    f.size = together.size(), f.dim = together.dim(), f.degree = base->degree;
    std::vector<double> tangents[2] = {std::vector<double>(f.size), std::vector<double>(f.size)};
    if (f.degree > 2 && together.endDerivative(false, tangents[0].data()) &&
        together.endDerivative(true, tangents[1].data())) {
        for (const int end : {0, 1}) {
            double place[5], way[5];
            zq_eval1_0tk(end, base.get(), end ? -1 : 1, place, way);
            // The tangents are by the share of the way, but the fit goes by the kept curve's
            // parameter. If that curve is 200 long and has speed 100 at this end, the share grows
            // by 0.5 and the tangent is halved.
            for (double& x : tangents[end]) x *= zq_v_len(way, base->dim) / length;
        }
        f.startDerivative = tangents[0].data(), f.endDerivative = tangents[1].data();
    }
    const double* knot = base->knots.data() + base->degree - 1;
    std::optional<nurbs::Polygon> all =
        fromKnots(f, {knot, knot + base->spans + 1}, how, made.deviation, made.lacksSpans);
    if (!all) return made;
    // The kept curve goes first, in front of the fitted ones. `deviationOf` and `MC_make_alike`
    // rely on this.
    made.curves.push_back(std::move(base));
    takeApart(*all, f.dim, made.curves);
    // `fromKnots` may have divided spans, so the kept curve has to get those knots as well.
    for (size_t i = 1; i < made.curves.size(); ++i) zq_bs_compat(made.curves[0].get(), made.curves[i].get());
    if (how.isMeasured) made.deviation = deviationOf(others, made.curves);
    return made;
}

// Brings two curves to common knots, and the result has a first and b second. If neither is kept
// both are fitted, if one is kept the other is fitted to its knots, and if both are kept no fit
// takes place.
CurvesOnKnots MC_make_alike(const zq_spline& a, bool keepsA, const zq_spline& b, bool keepsB,
                            const CommonKnots& how) {
    const zq_spline* const both[] = {&a, &b};
    if (!keepsA && !keepsB) return MC_on_common_knots(both, how);
    if (keepsA != keepsB) {
        CurvesOnKnots made = MC_on_knots_of(keepsA ? a : b, std::span(keepsA ? both + 1 : both, 1), how);
        // The kept curve comes back in front, which is the wrong order if it is b.
        if (keepsB && !made.curves.empty()) std::swap(made.curves[0], made.curves[1]);
        return made;
    }
    CurvesOnKnots made;
    for (const zq_spline* curve : both) {
        if (!nurbs::isSound(curve)) return {};
        made.curves.emplace_back(zq_bs_copy(curve));
        zq_bs_mek(made.curves.back().get(), 0), zq_bs_chv_ln01(made.curves.back().get());
    }
    // Here the knots are joined on copies, and the fit's tolerance and number of spans play no
    // part.
    if (zq_bs_compat(made.curves[0].get(), made.curves[1].get()) != 0) return {};
    return made;
}
