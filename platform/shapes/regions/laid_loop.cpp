/*
 * Draws a loop of space curves in the parameters of a surface, one behind the other, also along
 * seams and through poles, where one place has several parameters. A curve off the seams goes
 * first, if there is one, as it shows on which side of them the loop lies. The layer remembers the
 * last end and the passes along seams, so it serves one loop, and its curves have to be laid in
 * their order. Lines of constant u or v are drawn straight, others fitted within the tolerance.
 * The finished loop is moved by whole turns, and one failure leaves an empty result.
 */
#include "shapes/regions/laid_loop.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "nurbs/closest/closest.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/transform.h"

namespace {

using Spline = ZqOwned<zq_spline>;
using Uv = std::array<double, 2>;

constexpr double kOnSeam = 1e-6, kStraight = 1e-7, kAtPole = 1e-5;  // shares of the domain

class LoopLayer {
 public:
    // The layer refers to the surface without owning it, so the surface has to outlive it.
    LoopLayer(const zq_surface& surface, double tolerance)
        : m_surface(surface), m_search(&surface), m_tolerance(tolerance) {
        double domain[4];
        zq_domain(&surface, domain);
        const zq_surface::Direction* const directions[] = {&surface.u, &surface.v};
        for (const int k : {0, 1})
            m_axes[k] = {domain[k], domain[k + 2] - domain[k], directions[k]->form > ZQ_FORM_OPEN,
                         directions[k]->pole};
    }

    /// The direction across the seam that a curve runs along; -1 for none.
    int seamOf(const zq_spline& curve) const {
        for (const int k : {0, 1}) {
            if (!m_axes[k].isClosed) continue;
            // Three places have to lie on the seam, so a curve that merely crosses it doesn't
            // count. In a domain from 0 to 1, a foot at 0.9999995 is 5e-7 away from the end and is
            // on it.
            const auto isOn = [&](double share) {
                return m_axes[k].shareFromEnds(foot(curve, share)[k]) < kOnSeam;
            };
            if (isOn(0.2) && isOn(0.5) && isOn(0.7)) return k;
        }
        return -1;
    }

    /// Whole turns that take a loop back to the domain.
    void turnBack(std::vector<Spline>& loop) const {
        double move[3] = {};
        for (const int k : {0, 1}) {
            double low = HUGE_VAL, high = -HUGE_VAL;
            for (const Spline& curve : loop) {
                const zq_mmbox* const box = zq_box(curve.get());
                low = std::min(low, box->min[k]);
                high = std::max(high, box->max[k]);
            }
            const double middle = m_axes[k].start + m_axes[k].period / 2, from = (low + high) / 2;
            // The middle of the loop's box decides. In a closed domain from 0 to 1, a loop from
            // 1.1 to 1.5 has its middle at 1.3 and moves by -1, to 0.1 up to 0.5. One across the
            // seam may still reach over a side.
            move[k] = m_axes[k].near(from, middle) - from;
        }
        if (move[0] == 0 && move[1] == 0) return;
        for (const Spline& curve : loop) zq_tr_bs_trn(curve.get(), move);
    }

    /// Behind the one that was laid down last.
    Spline lay(const zq_spline& curve, int seam) {
        // The order counts: a pole overrules the last end, because the parameter round it is free
        // there, and the seam comes last, as it shifts whichever start was found. The loop's first
        // curve has no start unless it begins at a pole.
        std::optional<Uv> start = m_end ? std::optional(startBehind(curve)) : std::nullopt;
        if (const auto pole = startAtPole(curve)) start = pole;
        const double way = seam < 0 ? 0 : wayAlong(curve, 1 - seam);
        if (seam >= 0 && m_end) start = startOnSeam(*start, seam, way);

        Spline laid(straight(curve, start));
        if (!laid) {
            constexpr int kMostSpans = 1000;
            zq_spline* drawn = nullptr;
            if (rma_pullback(&m_surface, &curve, curve.start(), start ? start->data() : nullptr, nullptr,
                             curve.end(), nullptr, nullptr, m_tolerance, kMostSpans, &drawn) != 0)
                return nullptr;
            laid.reset(drawn);
        }
        double first[5], last[5], middle[5];
        if (!laid || zq_set_pt_soe_bs(laid.get(), 0, first) != 0 ||
            zq_set_pt_soe_bs(laid.get(), 1, last) != 0)
            return nullptr;
        // The middle of the first curve later tells on which side of a seam the loop lies. If this
        // curve runs along a seam itself, `startOnSeam` wasn't asked, so its pass is noted here.
        if (!m_end) {
            zq_eval_bs_0((laid->start() + laid->end()) / 2, laid.get(), middle);
            m_firstMiddle = {middle[0], middle[1]};
            if (seam >= 0) {
                m_nearSide[seam] = first[seam];
                m_passed.push_back({seam, first[seam], last[1 - seam] > first[1 - seam] ? 1.0 : -1.0});
            }
        }
        // Taken from the curve as it was drawn, so the next one joins what is really there.
        m_end = Uv{last[0], last[1]};
        return laid;
    }

 private:
    struct Axis {
        double start = 0, period = 1;
        bool isClosed = false;
        int pole = 0;

        double shareFromEnds(double t) const { return std::min(t - start, start + period - t) / period; }
        // Bit 1 of `pole` stands for one at the start of the domain, bit 2 for one at its end.
        bool isAtPole(double t) const {
            return ((pole & 1) && t - start < kAtPole * period) ||
                   ((pole & 2) && start + period - t < kAtPole * period);
        }
        /// What lies next to a side of the domain lies on it, also whole turns away.
        double onSide(double t) const {
            // With a domain from 0 to 1, 0.9999999 becomes 1. In a closed direction 2.0000001
            // becomes 2 as well, but an open one has no sides beyond 0 and 1.
            const double turns = std::round((t - start) / period), side = start + turns * period;
            const bool isSide = isClosed || turns == 0 || turns == 1;
            return isSide && std::abs(t - side) < kOnSeam * period ? side : t;
        }
        /// The same place, as near as possible to another parameter.
        double near(double t, double other) const {
            // With a period of 1, 0.1 near 0.9 is 1.1. Open directions have no turns to add.
            return isClosed ? t + period * std::round((other - t) / period) : t;
        }
    };
    // `at` is the parameter across the seam, and `way` is 1 or -1 for the direction along it.
    struct Passage {
        int seam;
        double at, way;
    };

    Uv foot(const zq_spline& curve, double share) const {
        double point[5];
        nurbs::SurfacePoint found;
        zq_eval_bs_0(std::lerp(curve.start(), curve.end(), share), &curve, point);
        m_search.closest(point, found);
        return {found.u, found.v};
    }

    double wayAlong(const zq_spline& curve, int axis) const {
        // Asked a little way in from the ends, since these may lie on the other seam, where a foot
        // can come out at either side.
        return foot(curve, 0.9)[axis] > foot(curve, 0.1)[axis] ? 1 : -1;
    }

    /// Where the last curve ended, unless they lie too far apart for this one to begin there.
    Uv startBehind(const zq_spline& curve) const {
        constexpr double kSame = 0.1;  // of the tolerance, or the start would take it all
        double start[5], end[3];
        zq_set_pt_soe_bs(&curve, 0, start);
        nurbs::evaluate(nurbs::SurfaceView(m_surface), (*m_end)[0], (*m_end)[1], 0, end);
        if (std::hypot(start[0] - end[0], start[1] - end[1], start[2] - end[2]) <= kSame * m_tolerance)
            return *m_end;
        // The curve's own foot is used then, in the turn that is nearest to the last end.
        const Uv own = foot(curve, 0);
        return {m_axes[0].near(own[0], (*m_end)[0]), m_axes[1].near(own[1], (*m_end)[1])};
    }

    /// All parameters are right at a pole: the one further on counts.
    std::optional<Uv> startAtPole(const zq_spline& curve) const {
        std::optional<Uv> start;
        const Uv first = foot(curve, 0);
        for (const int k : {0, 1}) {
            if (!m_axes[k].isAtPole(first[k])) continue;
            const int free = 1 - k;
            start = {m_axes[0].onSide(first[0]), m_axes[1].onSide(first[1])};
            // The parameter round the pole is read a hundredth along the curve, where it has a
            // meaning again. The loop may thus jump along the pole, which is still one place.
            const double next = m_axes[free].onSide(foot(curve, 0.01)[free]);
            (*start)[free] = m_end ? m_axes[free].near(next, (*m_end)[free]) : next;
        }
        return start;
    }

    /// Whoever runs back along a seam is on its other side: the one where the loop's first curve lies.
    Uv startOnSeam(Uv start, int k, double way) {
        const double at = start[k], period = m_axes[k].period;
        const auto isSame = [&](double a, double b) { return std::abs(a - b) < kOnSeam * period; };
        if (!m_nearSide[k]) {
            m_nearSide[k] = at;
            m_towardsFirst[k] = m_firstMiddle[k] < at ? -1 : 1;
        }
        // On a cone from 0 to 1 in u, the base runs from 0 to 1 with its middle at 0.5, and the
        // seam goes up at 1: that is the near side, and the first curve lies towards -1. Coming
        // down from the tip the start is 1 again, but the way is opposite, so it moves to 1 - 1 =
        // 0, where the base began.
        const bool runsBack = std::ranges::any_of(m_passed, [&](const Passage& passage) {
            return passage.seam == k && isSame(passage.at, at) && passage.way != way;
        });
        if (runsBack)
            start[k] = isSame(at, *m_nearSide[k]) ? at + m_towardsFirst[k] * period : *m_nearSide[k];
        else
            m_passed.push_back({k, at, way});
        return start;
    }

    /// Lines of constant u or v are just that. Null for others.
    zq_spline* straight(const zq_spline& curve, const std::optional<Uv>& start) const {
        constexpr double kShares[] = {0.15, 0.37, 0.5, 0.71, 0.9};
        Uv feet[std::size(kShares)];
        std::ranges::transform(kShares, feet, [&](double share) { return foot(curve, share); });
        for (const int k : {0, 1}) {
            const Axis &constant = m_axes[k], &running = m_axes[1 - k];
            const bool isConstant = std::ranges::all_of(feet, [&](const Uv& uv) {
                return std::abs(constant.near(uv[k], feet[0][k]) - feet[0][k]) < kStraight * constant.period;
            });
            if (!isConstant) continue;
            // A given start also fixes the constant parameter, so the side chosen for a seam holds
            // for the whole line.
            Uv from = start.value_or(foot(curve, 0));
            if (!start) {
                from[k] = constant.onSide(feet[2][k]);
                from[1 - k] = running.onSide(from[1 - k]);
            }
            double along = from[1 - k];
            // Following the feet one by one keeps count of the turn. For a full circle from 0 they
            // reach 0.9, and the last foot, found at 0, becomes 1 as the nearest to that;
            // otherwise the line would have no length.
            for (const Uv& uv : feet) along = running.near(uv[1 - k], along);
            Uv to = from;
            to[1 - k] = running.near(running.onSide(foot(curve, 1)[1 - k]), along);
            return zq_bs_line_2pt(from.data(), to.data(), 2);
        }
        return nullptr;
    }

    const zq_surface& m_surface;
    const nurbs::SurfaceSearch m_search;
    const double m_tolerance;
    Axis m_axes[2];

    std::optional<Uv> m_end;  ///< of the last curve
    Uv m_firstMiddle{};
    std::optional<double> m_nearSide[2];  ///< of each seam, where the loop came to it first
    double m_towardsFirst[2] = {1, 1};
    std::vector<Passage> m_passed;
};

}  // namespace

std::vector<Spline> loopOnSurface(const zq_surface& surface, std::vector<Spline> inSpace, double tolerance) {
    LoopLayer layer(surface, tolerance);
    std::vector<int> seams;
    for (const Spline& curve : inSpace) seams.push_back(layer.seamOf(*curve));
    // One off the seams tells on which side of them the others lie.
    const auto first = std::ranges::find(seams, -1) - seams.begin();
    // With the first curve off the seams at 2 of 4, the order is 2, 3, 0, 1, and the result keeps
    // it. When there is none, `first` equals the count and the remainder begins at 0.
    const auto count = static_cast<ptrdiff_t>(seams.size());
    std::vector<Spline> laid;
    for (ptrdiff_t i = 0; i < count; ++i) {
        const auto at = static_cast<size_t>((first + i) % count);
        laid.push_back(layer.lay(*inSpace[at], seams[at]));
        if (!laid.back()) return {};
    }
    // This has to wait for the last curve: the remembered end and sides hold for the loop where it
    // was laid.
    layer.turnBack(laid);
    return laid;
}
