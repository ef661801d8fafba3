#include "nurbs/meeting/surface_seeds.h"

#include <algorithm>
#include <unordered_set>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/meeting/patches.h"
#include "nurbs/meeting/scouts.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/surfaces.h"

namespace nurbs {
namespace {

/// Only surfaces that keep the tolerance's distance over an area need more steps than this.
constexpr int kMostSteps = 400000;
/// Normals of a patch that turn by less than this let one walk find the crossing.
constexpr double kFlat = 0.35;

class SeedSearch {
 public:
    SeedSearch(const zq_surface& a, const zq_surface& b, const SurfacePair& pair, Seeds& seeds)
        : m_pair(pair), m_searchA(&a), m_searchB(&b), m_scouts(pair), m_seeds(seeds) {}

    void run() {
        const std::vector<Patch> a = patches(m_searchA, 0), b = patches(m_searchB, 1);
        for (const Patch& p : a)
            for (const Patch& q : b)
                if (!m_seeds.coincident) meet(p, q);
        m_seeds.complete = m_steps < kMostSteps;
    }

    /// Where the edges of one surface meet the other: the ends of all branches that have any.
    void addEdges(const zq_surface& edged, const zq_surface& other, bool swapped) {
        for (int edge = 0; edge < 4; ++edge) {
            zq_spline* spline = zq_bs_srf_e(&edged, edge);
            zq_csxh header;
            header.tolerance = m_pair.tolerance();
            if (zq_x_bs_srf_spec_eps(spline, &other, &header) == 0)
                for (const zq_csxd& hit : header.hits) {
                    PairPlace x;
                    if (hit.overlap)
                        addEdge(edged, *spline, edge, hit, swapped);
                    else if (placeAt(edged, edge, hit.t, swapped, x))
                        add(x);
                }
            zq_delete(&spline);
        }
    }

 private:
    /// The place of an edge and the one under it on the other surface.
    bool placeAt(const zq_surface& edged, int edge, double t, bool swapped, PairPlace& x) const {
        const double u = edge == 1 ? edged.u.end() : edge == 3 ? edged.u.start() : t;
        const double v = edge == 0 ? edged.v.start() : edge == 2 ? edged.v.end() : t;
        double place[3];
        SurfacePoint foot;
        if (zq_eval_srf_0(u, v, &edged, place) != 0 ||
            !(swapped ? m_searchA : m_searchB).closest(place, foot))
            return false;
        x = swapped ? PairPlace{foot.u, foot.v, u, v} : PairPlace{u, v, foot.u, foot.v};
        return true;
    }

    /// A branch ends where it crosses the other surface's seam, and the next one starts there.
    void addEdge(const zq_surface& edged, const zq_spline& spline, int edge, const zq_csxd& hit,
                 bool swapped) {
        constexpr int kPoints = 16;
        const PairPlace &from = m_pair.from(), &to = m_pair.to();
        zq_xseg branch;
        const auto append = [&](double t, const PairPlace& x) {
            double place[3];
            Vector3 direction;
            if (zq_eval_bs_1(t, &spline, place, direction.data()) != 0 || length(direction) == 0)
                return false;  // a pole
            branch.points.push_back(m_pair.pointAt(m_pair.frameAt(x), unit(direction)));
            return true;
        };
        const auto finish = [&](double length) {
            if (branch.points.size() > 1 && length > 0) m_seeds.edges.push_back(std::move(branch));
            branch = {};
        };
        const auto isAcrossSeam = [&](const PairPlace& a, const PairPlace& b) {
            for (int i = 0; i < 4; ++i)
                if (std::abs(a[i] - b[i]) > 0.5 * (to[i] - from[i])) return true;
            return false;
        };
        PairPlace last;
        double lastT = hit.t, start = hit.t;
        if (!placeAt(edged, edge, hit.t, swapped, last) || !append(hit.t, last)) return;
        for (int i = 1; i <= kPoints; ++i) {
            const double t = i == kPoints ? hit.end : hit.t + (hit.end - hit.t) * i / kPoints;
            PairPlace x;
            if (!placeAt(edged, edge, t, swapped, x)) return;
            if (isAcrossSeam(last, x)) {
                double low = lastT, high = t;
                PairPlace before = last, after = x, middle;
                while (high - low > 1e-12 * (hit.end - hit.t)) {
                    const double half = 0.5 * (low + high);
                    if (half <= low || half >= high || !placeAt(edged, edge, half, swapped, middle)) break;
                    if (isAcrossSeam(last, middle))
                        high = half, after = middle;
                    else
                        low = half, before = middle;
                }
                for (int k = 0; k < 4; ++k) {
                    if (std::abs(last[k] - x[k]) <= 0.5 * (to[k] - from[k])) continue;
                    const bool upwards = last[k] > x[k];
                    before[k] = upwards ? to[k] : from[k], after[k] = upwards ? from[k] : to[k];
                }
                if (low > lastT && !append(low, before)) return;
                finish(low - start);
                if (!append(high, after)) return;
                start = high;
            }
            if (t > start && !append(t, x)) return;
            last = x, lastT = t;
        }
        finish(hit.end - start);
    }

    /// Edges are searched for themselves: what is left near them is too small to look at.
    bool isLeftToEdges(const Patch& a, const Patch& b) const {
        const PairPlace &from = m_pair.from(), &to = m_pair.to();
        for (int i = 0; i < 4; ++i) {
            const Window& w = i < 2 ? a.window : b.window;
            if (w.from[i % 2] == from[i] || w.to[i % 2] == to[i])
                return std::max(a.size(), b.size()) <= 64 * m_pair.tolerance();
        }
        return false;
    }

    std::vector<Patch> patches(const SurfaceSearch& search, int i) const {
        std::vector<Patch> result;
        const SurfaceView& s = m_pair.surface(i);
        const double *u = s.knotsU + s.degreeU - 1, *v = s.knotsV + s.degreeV - 1;
        const double low[3] = {-1e300, -1e300, -1e300}, high[3] = {1e300, 1e300, 1e300};
        search.forSpansNear(low, high, 0, [&](int k, int l) {
            result.emplace_back(s, k, l, Window{{u[k], v[l]}, {u[k + 1], v[l + 1]}});
        });
        return result;
    }

    void meet(const Patch& a, const Patch& b) {
        const double tolerance = m_pair.tolerance();
        for (int c = 0; c < 3; ++c)
            if (a.min[c] - b.max[c] > tolerance || b.min[c] - a.max[c] > tolerance) return;
        if (++m_steps >= kMostSteps || m_seeds.coincident || m_touching.contains(&a)) return;
        for (const Patch* p : {&a, &b})
            if (gapAlong(p->normals.axis, a.points, b.points) > tolerance) return;

        const Vector3 &n = a.normals.axis, &m = b.normals.axis;
        const double between = std::atan2(length(cross(n, m)), std::abs(dot(n, m)));
        if (a.normals.angle + b.normals.angle < between) {
            if (a.normals.angle < kFlat && b.normals.angle < kFlat) return solve(a, b);
        } else if (touches(a, b) || m_scouts.explain(a, b, m_seeds)) {
            return;
        }
        const double size = std::max(a.size(), b.size());
        if (size <= 0.25 * tolerance || isLeftToEdges(a, b)) return;
        if (a.size() >= b.size()) {
            for (const Patch& half : a.halves()) meet(half, b);
        } else {
            for (const Patch& half : b.halves()) meet(a, half);
        }
    }

    void solve(const Patch& a, const Patch& b) {
        const Window &p = a.window, &q = b.window;
        const PairPlace from = {p.from[0], p.from[1], q.from[0], q.from[1]},
                        to = {p.to[0], p.to[1], q.to[0], q.to[1]};
        PairPlace x;
        for (int i = 0; i < 4; ++i) x[i] = 0.5 * (from[i] + to[i]);
        // Where surfaces cross nothing is left between them. Edges that only come close are looked at for themselves.
        if (m_pair.join(x, from, to) <= std::max(1e-6 * m_pair.tolerance(), 1e-12 * m_pair.size())) add(x);
    }

    void add(const PairPlace& x) {
        const bool isTouch = m_pair.frameAt(x).sine < 1e-5;
        (isTouch ? m_seeds.touches : m_seeds.crossings).push_back(x);
    }

    /// Whether the first patch keeps within the tolerance of the other surface. Then it is noted how: as a touch, where the
    /// surfaces part, or as an area.
    bool touches(const Patch& a, const Patch& b) {
        const double tolerance = m_pair.tolerance();
        double least = HUGE_VAL, low = HUGE_VAL, high = -HUGE_VAL;
        const Window &w = a.window, &start = b.window;
        const PairPlace &from = m_pair.from(), &to = m_pair.to();
        const Window all = {{from[2], from[3]}, {to[2], to[3]}};
        PairPlace nearest = {0, 0, 0.5 * (start.from[0] + start.to[0]), 0.5 * (start.from[1] + start.to[1])};
        // The middle, then the corners: they fail first.
        static constexpr double kGrid[9][2] = {{.5, .5}, {0, 0},  {1, 1},  {0, 1}, {1, 0},
                                               {.5, 0},  {0, .5}, {1, .5}, {.5, 1}};
        for (const auto& [s, t] : kGrid) {
            const double u = w.from[0] + s * (w.to[0] - w.from[0]), v = w.from[1] + t * (w.to[1] - w.from[1]);
            Vector3 place;
            evaluate(m_pair.surface(0), u, v, 0, place.data());
            const SurfacePoint foot =
                walkDown(m_pair.surface(1), place.data(), all, nearest[2], nearest[3], 1e-3 * tolerance);
            if (!(foot.distance <= tolerance)) return false;
            Vector3 other;
            evaluate(m_pair.surface(1), foot.u, foot.v, 0, other.data());
            const double height = dot(place - other, b.normals.axis);
            low = std::min(low, height), high = std::max(high, height);
            if (foot.distance < least) least = foot.distance, nearest = {u, v, foot.u, foot.v};
        }
        m_touching.insert(&a);
        m_seeds.touches.push_back(nearest);
        // Surfaces that keep together this far do more than touch.
        m_seeds.coincident = a.size() > 64 * tolerance && high - low < tolerance / 50 &&
                             m_pair.reach(m_pair.frameAt(nearest)) > 0.1 * m_pair.size();
        return true;
    }

    const SurfacePair& m_pair;
    const SurfaceSearch m_searchA, m_searchB;
    Scouts m_scouts;
    Seeds& m_seeds;
    std::unordered_set<const Patch*> m_touching;  ///< the other surface is within the tolerance all over them
    int m_steps = 0;
};

}  // namespace

Seeds findSeeds(const zq_surface& a, const zq_surface& b, const SurfacePair& pair) {
    Seeds seeds;
    SeedSearch search(a, b, pair, seeds);
    search.run();
    if (seeds.coincident) return seeds;
    std::vector<PairPlace> inside;
    inside.swap(seeds.crossings);
    search.addEdges(a, b, false);
    search.addEdges(b, a, true);
    seeds.crossings.insert(seeds.crossings.end(), inside.begin(), inside.end());
    return seeds;
}

}  // namespace nurbs
