#include "nurbs/meeting/zero_lines.h"

#include <algorithm>
#include <cmath>

#include "base/progress.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/fitting/hermite.h"
#include "nurbs/meeting/patches.h"
#include "nurbs/meeting/sign_net.h"
#include "nurbs/meeting/surroundings.h"

namespace nurbs {
namespace {

/// How a line runs on from a place: its change by the length run, in the parameters and in space.
struct Course {
    UvPoint slope = {};
    Vector3 direction = {};  ///< nothing where the function tells none
};

/// A place on a line. Across a knot the line may have a corner.
struct Station {
    UvPoint at;
    Vector3 place;
    Course before, after;
    double length = 0;  ///< of the chords up to here
};

/// Makes cubics of one line's places: as few as keep within the tolerance of it.
class LineFitter {
 public:
    LineFitter(const ZeroLineTask& task, const SignNet& net)
        : m_task(task), m_net(net), m_surface(*task.surface) {}

    zq_spline* fit(const std::vector<UvPoint>& line) {
        m_stations.clear();
        for (const UvPoint& at : line) {
            m_stations.push_back(stationAt(at));
            if (m_stations.size() > 1) {
                Station &last = m_stations[m_stations.size() - 2], &here = m_stations.back();
                here.length = last.length + length(here.place - last.place);
            }
        }
        m_nodes.assign(1, {});
        std::copy_n(line.front().data(), 2, m_nodes.front().place);
        span(0, m_stations.size() - 1);
        zq_spline* spline = hermiteSpline(m_nodes, 2);
        if (spline) zq_set_form_bs(spline);
        return spline;
    }

 private:
    Station stationAt(const UvPoint& at) const {
        Station s;
        s.at = at;
        evaluate(m_surface, at[0], at[1], 0, s.place.data());
        s.after = courseAt(at, nullptr);
        s.before = s.after;
        if (!isOnKnot(at) || s.after.direction == Vector3{}) return s;
        // The function may change its slope here: each side is asked for itself.
        UvPoint back;
        for (int k = 0; k < 2; ++k) back[k] = -s.after.slope[k];
        const Course before = courseAt(at, back.data()), after = courseAt(at, s.after.slope.data());
        if (dot(before.direction, after.direction) < 1 - 1e-8) s.before = before, s.after = after;
        return s;
    }

    bool isOnKnot(const UvPoint& at) const {
        const double *u = m_surface.knotsU + m_surface.degreeU - 1,
                     *v = m_surface.knotsV + m_surface.degreeV - 1;
        return std::binary_search(u, u + m_surface.spansU + 1, at[0]) ||
               std::binary_search(v, v + m_surface.spansV + 1, at[1]);
    }

    /// The function's slope by differences, on both sides or only towards a place. The line leaves it to the right.
    Course courseAt(const UvPoint& at, const double* towards) const {
        double rise[2];
        const Window& domain = m_net.domain();
        const int spans[2] = {m_surface.spansU, m_surface.spansV};
        for (int k = 0; k < 2; ++k) {
            const double from = domain.from[k], to = domain.to[k], step = 1e-4 * (to - from) / spans[k];
            const auto valueAt = [&](double by) {
                UvPoint next = at;
                next[k] += by;
                return m_net.valueAt(next);
            };
            if (!towards && at[k] - step >= from && at[k] + step <= to) {
                rise[k] = (valueAt(step) - valueAt(-step)) / (2 * step);
                continue;
            }
            const bool isDown =
                at[k] + 2 * step > to || (towards && towards[k] < 0 && at[k] - 2 * step >= from);
            const double way = isDown ? -step : step;
            rise[k] = (4 * valueAt(way) - valueAt(2 * way) - 3 * valueAt(0)) / (2 * way);
        }
        Vector3 d[3];
        evaluate(m_surface, at[0], at[1], 1, d[0].data());
        const Vector3 way = rise[1] * d[1] - rise[0] * d[2];
        const double speed = length(way);
        const double most = std::max(std::abs(rise[1]) * length(d[1]), std::abs(rise[0]) * length(d[2]));
        if (!(speed > 1e-6 * most)) return {};
        return {{rise[1] / speed, -rise[0] / speed}, 1 / speed * way};
    }

    /// A cubic in the parameters, over so much of the line's length.
    struct Piece {
        UvPoint from, to, slopeFrom, slopeTo;
        double run;
    };

    /// One cubic for a whole stretch where that is close enough, else its halves.
    void span(size_t i, size_t j) {
        const Station &a = m_stations[i], &b = m_stations[j];
        if (j == i + 1) return bridge(a, b, 0);
        Piece piece;
        if (makeArc(a, b, b.length - a.length, piece) && isClose(piece, 2 * static_cast<int>(j - i)))
            return append(piece);
        const size_t middle = (i + j) / 2;
        span(i, middle), span(middle, j);
    }

    /// Between neighbours more places are looked for where they are needed.
    void bridge(const Station& a, const Station& b, int depth) {
        constexpr int kMostHalvings = 12, kChecks = 4;
        const double chord = length(b.place - a.place);
        Piece piece;
        if (makeArc(a, b, chord, piece) && isClose(piece, kChecks)) return append(piece);
        // Where lines touch or cross the function hardly tells their directions.
        piece = straight(a, b, std::max(chord, 1e-9 * m_task.tolerance));
        UvPoint middle;
        if (depth == kMostHalvings || chord <= m_task.tolerance || isClose(piece, kChecks) ||
            !findMiddle(a, b, middle))
            return append(piece);
        const Station station = stationAt(middle);
        bridge(a, station, depth + 1), bridge(station, b, depth + 1);
    }

    void append(const Piece& piece) {
        HermiteNode &last = m_nodes.back(), next;
        std::copy_n(piece.slopeFrom.data(), 2, last.after);
        next.t = last.t + piece.run;
        std::copy_n(piece.to.data(), 2, next.place);
        std::copy_n(piece.slopeTo.data(), 2, next.before);
        m_nodes.push_back(next);
    }

    /// About as long as an arc that has the line's directions at its ends. False where these don't fit the way, which is about so
    /// long.
    static bool makeArc(const Station& a, const Station& b, double about, Piece& piece) {
        constexpr double kMostTurned = 0.8, kMostOff = 0.15;
        const double chord = length(b.place - a.place);
        const Vector3 way = unit(b.place - a.place), &from = a.after.direction, &to = b.before.direction;
        if (!(dot(from, way) > kMostTurned && dot(to, way) > kMostTurned)) return false;
        // A little more than the arc: so the cubic comes nearest to it.
        const double half = 0.5 * std::acos(std::min(dot(from, to), 1.0));
        const double run = half > 1e-4 ? 2 * chord * std::tan(0.5 * half) / std::sin(half) : chord;
        piece = {a.at, b.at, a.after.slope, b.before.slope, run};
        return std::abs(run - about) <= kMostOff * run;
    }

    static Piece straight(const Station& a, const Station& b, double run) {
        const UvPoint slope = {(b.at[0] - a.at[0]) / run, (b.at[1] - a.at[1]) / run};
        return {a.at, b.at, slope, slope, run};
    }

    /// Whether a piece keeps to the line.
    bool isClose(const Piece& p, int checks) const {
        for (int k = 1; k < checks; ++k) {
            const double f = static_cast<double>(k) / checks, r = 1 - f;
            UvPoint at, slope;
            for (int c = 0; c < 2; ++c) {
                const double by = p.to[c] - p.from[c], start = p.run * p.slopeFrom[c],
                             end = p.run * p.slopeTo[c];
                at[c] = p.from[c] + f * f * (3 - 2 * f) * by + f * r * (r * start - f * end);
                slope[c] = 6 * f * r * by + r * (1 - 3 * f) * start + f * (3 * f - 2) * end;
            }
            if (!isBeside(at, slope)) return false;
        }
        return true;
    }

    /// Whether the function changes its side within the tolerance of a place. Another line may lie within it too, so that a
    /// shorter step tells it.
    bool isBeside(const UvPoint& at, const UvPoint& slope) const {
        Vector3 d[3];
        evaluate(m_surface, at[0], at[1], 1, d[0].data());
        const Vector3 left = unit(cross(cross(d[1], d[2]), slope[0] * d[1] + slope[1] * d[2]));
        const auto step = changeAlong(d[1], d[2], m_task.tolerance * left);
        const auto valueAt = [&](double share) {
            return m_net.valueAt({at[0] + share * step[0], at[1] + share * step[1]});
        };
        for (const double share : {1.0, 0.1, 0.01})
            if (valueAt(share) >= -m_task.nothing && valueAt(-share) <= m_task.nothing) return true;
        return false;
    }

    /// The line's place beside the middle of a chord: to the right where the function is positive.
    bool findMiddle(const Station& a, const Station& b, UvPoint& found) const {
        const Window& domain = m_net.domain();
        UvPoint middle, left;
        for (int k = 0; k < 2; ++k) middle[k] = 0.5 * (a.at[k] + b.at[k]);
        const double value = m_net.valueAt(middle);
        found = middle;
        if (std::abs(value) <= m_task.nothing) return true;
        // Across as the parameters have it, each in terms of its domain.
        const double sizes[2] = {domain.to[0] - domain.from[0], domain.to[1] - domain.from[1]};
        left = {-(b.at[1] - a.at[1]) / sizes[1] * sizes[0], (b.at[0] - a.at[0]) / sizes[0] * sizes[1]};
        UvPoint last = middle;
        for (double share = 1.0 / 64; share <= 1; share *= 2) {
            const double by = value > 0 ? -share : share;
            UvPoint next;
            for (int k = 0; k < 2; ++k)
                next[k] = std::clamp(middle[k] + by * left[k], domain.from[k], domain.to[k]);
            if ((m_net.valueAt(next) > 0) != (value > 0)) {
                const Passage passage = m_net.passageBetween(last, next);
                found = passage.at;
                return !passage.leaps;
            }
            last = next;
        }
        return false;
    }

    const ZeroLineTask& m_task;
    const SignNet& m_net;
    const SurfaceView m_surface;
    std::vector<Station> m_stations;
    std::vector<HermiteNode> m_nodes;
};

}  // namespace
}  // namespace nurbs

using namespace nurbs;

ZqOwned<zq_curve> MS_trace_contour(const ZeroLineTask& task, qxUtil::Progress* progress) {
    if (!task.value || !isMeetable(task.surface) || !(task.tolerance > 0)) return nullptr;
    SignNet net(task);
    LineFitter fitter(task, net);
    ZqOwned<zq_curve> curve;
    const auto lines = net.lines();
    for (const std::vector<UvPoint>& line : lines) {
        if (progress && progress->cancelled()) break;
        if (zq_spline* spline = fitter.fit(line)) {
            if (!curve) curve.reset(zq_bld_crv(2));
            zq_crv_app_bs(curve.get(), spline);
        }
        if (progress) progress->advance(1.0 / static_cast<double>(lines.size()));
    }
    return curve;
}
