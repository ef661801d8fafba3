#include "shapes/regions/uv_polylines.h"

#include <algorithm>
#include <cmath>

#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"

namespace {

UvSample between(const UvSample& a, const UvSample& b, double share) {
    return {std::lerp(a.u, b.u, share), std::lerp(a.v, b.v, share), std::lerp(a.t, b.t, share)};
}

UvRun sample(const zq_spline& curve, int inSpan) {
    UvRun run;
    const double* knots = curve.knots.data() + curve.degree - 1;
    const auto add = [&](double t) {
        double uv[3];
        if (zq_eval_bs_0(t, &curve, uv) == 0) run.push_back({uv[0], uv[1], t});
    };
    for (int span = 0; span < curve.spans; ++span)
        for (int i = 0; knots[span] < knots[span + 1] && i < inSpan; ++i)
            add(std::lerp(knots[span], knots[span + 1], static_cast<double>(i) / inSpan));
    add(curve.end());
    return run;
}

/// Collects segments: one that begins where the last one ended goes on with its run.
class Runs {
 public:
    void add(const UvSample& from, const UvSample& to) {
        const bool goesOn = !m_runs.empty() && m_runs.back().back().t == from.t &&
                            m_runs.back().back().u == from.u && m_runs.back().back().v == from.v;
        if (!goesOn) m_runs.push_back({from});
        m_runs.back().push_back(to);
    }
    std::vector<UvRun> take() { return std::move(m_runs); }

 private:
    std::vector<UvRun> m_runs;
};

/// A direction of the parameter plane, as clipping and cutting see it.
struct Side {
    double UvSample::*coordinate;
    double start, end;
    bool repeats;
};
struct Sides {
    Side u, v;
    explicit Sides(const zq_surface& s)
        : u{&UvSample::u, s.u.start(), s.u.end(), nurbs::SurfaceView(s).periodicU},
          v{&UvSample::v, s.v.start(), s.v.end(), nurbs::SurfaceView(s).periodicV} {}
};

/// The shares of a segment at which it crosses the seams of a direction.
void addSeams(const Side& side, const UvSample& a, const UvSample& b, std::vector<double>& cuts) {
    if (!side.repeats) return;
    const double period = side.end - side.start;
    const double from = (a.*side.coordinate - side.start) / period,
                 to = (b.*side.coordinate - side.start) / period;
    constexpr double kMostPeriods = 1e4;  // what runs on further than that is damage
    if (from == to || !(std::max(std::abs(from), std::abs(to)) < kMostPeriods)) return;
    for (double seam = std::ceil(std::min(from, to)); seam <= std::max(from, to); ++seam)
        cuts.push_back((seam - from) / (to - from));
}

/// Both ends of a segment that lies within one period, in the surface's own.
void bringHome(const Side& side, UvSample& a, UvSample& b) {
    if (!side.repeats) return;
    constexpr double kRounding = 1e-12;  // what runs along a seam belongs to one side of it
    double UvSample::*const c = side.coordinate;
    const double period = side.end - side.start;
    const double turns = std::floor(((a.*c + b.*c) / 2 - side.start) / period + kRounding);
    for (UvSample* end : {&a, &b}) end->*c = std::clamp(end->*c - turns * period, side.start, side.end);
}

std::vector<UvRun> cutAtSeams(const UvRun& run, const zq_surface& surface) {
    const Sides sides(surface);
    Runs runs;
    for (size_t i = 1; i < run.size(); ++i) {
        std::vector<double> cuts{0, 1};
        addSeams(sides.u, run[i - 1], run[i], cuts);
        addSeams(sides.v, run[i - 1], run[i], cuts);
        std::sort(cuts.begin(), cuts.end());
        for (size_t k = 1; k < cuts.size(); ++k) {
            if (!(cuts[k] > cuts[k - 1])) continue;
            UvSample from = between(run[i - 1], run[i], cuts[k - 1]),
                     to = between(run[i - 1], run[i], cuts[k]);
            bringHome(sides.u, from, to);
            bringHome(sides.v, from, to);
            runs.add(from, to);
        }
    }
    return runs.take();
}

/// Narrows the part of a segment, given in shares of it, to what lies between the direction's ends.
void narrow(const Side& side, const UvSample& a, const UvSample& b, double& from, double& to) {
    if (side.repeats) return;
    const double start = a.*side.coordinate, way = b.*side.coordinate - start;
    // So much room is left at the segment's start, and so much of it used up on the way.
    const auto cut = [&](double room, double step) {
        if (step > room) to = std::min(to, room / step);
        if (room < 0) from = std::max(from, step < 0 ? room / step : HUGE_VAL);
    };
    cut(side.end - start, way);
    cut(start - side.start, -way);
}

void clamp(const Side& side, UvRun& run) {
    for (UvSample& each : run)
        each.*side.coordinate = std::clamp(each.*side.coordinate, side.start, side.end);
}

}  // namespace

std::vector<UvRun> MO_uv_polyline_clip_to_domain(const zq_surface* surface, const UvRun& run) {
    if (!surface) return {};
    const Sides sides(*surface);
    Runs runs;
    for (size_t i = 1; i < run.size(); ++i) {
        double from = 0, to = 1;
        narrow(sides.u, run[i - 1], run[i], from, to);
        narrow(sides.v, run[i - 1], run[i], from, to);
        if (!(from < to)) continue;
        runs.add(from == 0 ? run[i - 1] : between(run[i - 1], run[i], from),
                 to == 1 ? run[i] : between(run[i - 1], run[i], to));
    }
    return runs.take();
}

std::vector<UvRun> MO_uv_polyline(const zq_spline* uvCurve, const zq_surface* surface,
                                  const UvSampling& sampling) {
    if (!nurbs::isSound(uvCurve) || uvCurve->dim < 2 || uvCurve->dim > 3 || !surface || sampling.inSpan < 1)
        return {};
    std::vector<UvRun> runs{sample(*uvCurve, sampling.inSpan)};
    if (!sampling.acrossSeams) runs = cutAtSeams(runs[0], *surface);
    if (sampling.outside == UvSampling::Stay) return runs;
    if (sampling.outside == UvSampling::Clamp) {
        const Sides sides(*surface);
        for (UvRun& run : runs)
            for (const Side& side : {sides.u, sides.v}) clamp(side, run);
        return runs;
    }
    std::vector<UvRun> inside;
    for (const UvRun& run : runs)
        for (UvRun& part : MO_uv_polyline_clip_to_domain(surface, run)) inside.push_back(std::move(part));
    return inside;
}

double MO_periodic_nearest(double start, double end, double target, double value) {
    const double period = end - start;
    if (!(period > 0)) return value;
    const double turns = (target - value) / period;
    // Halfway between two places the nearer to the value is taken.
    return value + std::copysign(std::ceil(std::abs(turns) - 0.5), turns) * period;
}
