// Areas of trimmed faces, as integrals along their boundaries.
#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "base/linear.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "nurbs/faces/seams.h"
#include "nurbs/numbers/integrate.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"

using namespace nurbs;
using qxLinear::Vector;

namespace {

/// The area of a strip of the surface that is as thin as a line of constant v, from the domain's start to u.
class Strip {
    auto speedAt(double v) const {
        return [this, v](double u) {
            double values[9];
            evaluate(m_view, u, v, 1, values);
            return cross(Vector(values + 3), Vector(values + 6)).length();
        };
    }

 public:
    Strip(const zq_surface& surface, double tolerance) : m_view(surface) {
        const zq_surface::Direction &u = surface.u, &v = surface.v;
        const double allowed = tolerance / ((v.end() - v.start()) * u.spans);
        m_bounds = {u.start()};
        for (int i = 0; i < u.spans; ++i) {
            const double to = u.knots[u.degree + i];
            if (m_bounds.back() < to) addBounds(v, m_bounds.back(), to, allowed, 6);
        }
        const double farthest = std::max(std::abs(v.start()), std::abs(v.end()));
        m_rounding = 1e-14 * farthest * upTo(u.end(), std::midpoint(v.start(), v.end()));
    }

    double upTo(double u, double v) const {
        const auto speed = speedAt(v);
        double sum = 0, from = m_bounds.front();
        for (size_t i = 1; i < m_bounds.size() && m_bounds[i] < u; from = m_bounds[i++])
            if (from < m_bounds[i]) sum += gauss16(speed, from, m_bounds[i]);
        return sum + gauss16(speed, from, u);
    }

    /// What the rounding of parameters adds to an area. Along a line of constant v there is nothing else.
    double rounding() const { return m_rounding; }

 private:
    /// Between two bounds sixteen places have to be enough, which they aren't for a whole span of a high degree.
    void addBounds(const zq_surface::Direction& v, double from, double to, double allowed, int depth) {
        constexpr double kRounding = 1e-12;
        const double middle = (from + to) / 2;
        const auto isEnough = [&](double share) {
            const auto speed = speedAt(std::lerp(v.start(), v.end(), share));
            const double whole = gauss16(speed, from, to),
                         halves = gauss16(speed, from, middle) + gauss16(speed, middle, to);
            return std::abs(whole - halves) <= std::max(allowed, kRounding * whole);
        };
        if (depth > 0 && !(isEnough(0.07) && isEnough(0.31) && isEnough(0.52) && isEnough(0.83))) {
            addBounds(v, from, middle, allowed / 2, depth - 1);
            addBounds(v, middle, to, allowed / 2, depth - 1);
        } else {
            m_bounds.push_back(to);
        }
    }

    SurfaceView m_view;
    std::vector<double> m_bounds;
    double m_rounding;
};

/// How the area inside a boundary grows along it, after Green.
auto growthAlong(const zq_spline* spline, const Strip& strip) {
    return [spline, &strip](double t) {
        double uv[3], step[3];
        if (zq_eval_bs_1(t, spline, uv, step) != 0 || step[1] == 0) return 0.0;
        return strip.upTo(uv[0], uv[1]) * step[1];
    };
}

struct Stretch {
    Stretch(const zq_spline* on, double start, double end, const Strip& strip)
        : spline(on), from(start), to(end) {
        const auto growth = growthAlong(spline, strip);
        const auto both = [&](double t) {
            const double grown = growth(t);
            return Vector(grown, std::abs(grown), 0);
        };
        const Vector sums = gauss16(both, from, to);
        estimate = sums[0], swept = sums[1];
    }

    const zq_spline* spline;
    double from, to;
    double estimate;
    double swept;  ///< There and back again counts twice.
};

std::vector<Stretch> stretchesOf(const std::vector<const zq_tedge*>& loop, const Strip& strip) {
    std::vector<Stretch> stretches;
    for (const zq_tedge* edge : loop) {
        if (!edge->pedge) continue;
        zq_for_ring(edge->pedge->first, [&](const zq_spline* piece) {
            for (int i = piece->degree; i < piece->degree + piece->spans; ++i) {
                const double from = piece->knots[i - 1], to = piece->knots[i];
                if (from < to) stretches.emplace_back(piece, from, to, strip);
            }
        });
    }
    return stretches;
}

}  // namespace

double zq_mp_area_fac(const zq_face* face, double tolerance, int* error, const zq_surface* moved) {
    const zq_surface* surface = moved || !face ? moved : face->surface;
    if (!face || !face->outer) return zq_area_srf(face ? surface : nullptr, tolerance, error);
    const bool usable = isSound(surface) && surface->dim == 3 && surface->rational >= 0;
    if (error) *error = usable ? 0 : -1;
    if (!usable) return 0;

    const Strip strip(*surface, tolerance);
    const FaceLoops loops(face);
    std::vector<std::vector<Stretch>> all;
    // A hole that is next to nothing, beside all the rest, isn't worth the last digits of its own size.
    double size = 0, count = 0;
    for (const auto& loop : loops.all()) {
        all.push_back(stretchesOf(loop, strip));
        for (const Stretch& s : all.back()) size += s.swept;
        count += static_cast<double>(all.back().size());
    }
    const double allowed = std::max(worthMeasuring(tolerance, size) / std::sqrt(count), strip.rounding());

    double sum = 0;
    const std::vector<bool> holes = holesAmong(loops);  // whichever way round each of them runs
    for (size_t i = 0; i < holes.size(); ++i) {
        double area = 0;
        int halvings = 4096 * static_cast<int>(all[i].size());
        for (const Stretch& s : all[i])
            area +=
                integrate(growthAlong(s.spline, strip), s.from, s.to, s.estimate, allowed, 0, 12, halvings);
        sum += holes[i] ? -std::abs(area) : std::abs(area);
    }
    return sum;
}
