#include "nurbs/meeting/edge_seeds.h"

#include <cmath>

#include "nurbs/build.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surfaces.h"

namespace nurbs {
namespace {

/// One edge of a surface, met with the other one.
class EdgeSearch {
 public:
    EdgeSearch(const EdgedPair& surfaces, int edge, Seeds& seeds)
        : m_surfaces(surfaces),
          m_pair(surfaces.pair),
          m_edge(edge),
          m_spline(zq_bs_srf_e(&surfaces.edged, edge)),
          m_seeds(seeds) {}

    void run() {
        zq_csxh header;
        header.tolerance = m_pair.tolerance();
        if (zq_x_bs_srf_spec_eps(m_spline.get(), &m_surfaces.other, &header) != 0) return;
        // Both sides of a seam are looked at anyway.
        const bool isEdge = !m_pair.isSeam((m_surfaces.isSwapped ? 2 : 0) + (m_edge % 2 == 0));
        for (size_t i = 0; i < header.hits.size(); ++i) {
            zq_csxd hit = header.hits[i];
            PairPlace x;
            if (hit.overlap && isEdge) {
                // Parts on both sides of a seam meet only near it.
                const double close = 1e-12 * (m_spline->end() - m_spline->start());
                while (i + 1 < header.hits.size() && header.hits[i + 1].overlap &&
                       std::abs(header.hits[i + 1].t - hit.end) <= close)
                    hit.end = header.hits[++i].end;
                follow(hit);
            } else if (placeAt(0.5 * (hit.t + hit.end), x)) {
                m_seeds.places.push_back(x);
            }
        }
    }

 private:
    /// A place on the edge with the parameters of the branches that end and start there.
    struct Station {
        double t;
        PairPlace before, after;
        Vector3 direction;
    };

    /// The place of the edge and the one under it on the other surface: on a seam, on the side where one near it lies.
    bool placeAt(double t, PairPlace& x, const PairPlace* near = nullptr) const {
        const zq_surface& edged = m_surfaces.edged;
        const double u = m_edge == 1 ? edged.u.end() : m_edge == 3 ? edged.u.start() : t;
        const double v = m_edge == 0 ? edged.v.start() : m_edge == 2 ? edged.v.end() : t;
        const double* const start = near ? near->data() + (m_surfaces.isSwapped ? 0 : 2) : nullptr;
        double place[3];
        SurfacePoint foot;
        if (zq_eval_srf_0(u, v, &edged, place) != 0 ||
            !m_surfaces.onOther.closest(place, foot, HUGE_VAL, start))
            return false;
        x = m_surfaces.isSwapped ? PairPlace{foot.u, foot.v, u, v} : PairPlace{u, v, foot.u, foot.v};
        return true;
    }

    /// False on a pole of the edge's own.
    bool stationAt(double t, Station& station, const PairPlace* near = nullptr) const {
        double place[3];
        Vector3 slope;
        PairPlace x;
        if (!placeAt(t, x, near) || zq_eval_bs_1(t, m_spline.get(), place, slope.data()) != 0 ||
            length(slope) == 0)
            return false;
        const Vector3 direction = unit(slope);
        station = {t, m_pair.entered(x, -1 * direction), m_pair.entered(x, direction), direction};
        return true;
    }

    bool leaps(const PairPlace& a, const PairPlace& b) const {
        for (int i = 0; i < 4; ++i)
            if (std::abs(a[i] - b[i]) > 0.4 * (m_pair.to()[i] - m_pair.from()[i])) return true;
        return false;
    }

    /// Whether the edge runs on there beyond an end of the other surface, still within the tolerance. The nearest place stays behind.
    bool isBeyond(double t) const {
        PairPlace x;
        double place[3], nearest[3];
        Vector3 slope;
        if (!placeAt(t, x) || zq_eval_bs_1(t, m_spline.get(), place, slope.data()) != 0) return false;
        const double* const uv = x.data() + (m_surfaces.isSwapped ? 0 : 2);
        if (zq_eval_srf_0(uv[0], uv[1], &m_surfaces.other, nearest) != 0) return false;
        return std::abs(zq_v_difdot(place, nearest, slope.data(), 3)) >
               1e-3 * m_pair.tolerance() * length(slope);
    }
    /// Where it does so, from a place inside to one beyond.
    double lastBefore(double beyond, double inside) const {
        if (!isBeyond(beyond)) return beyond;
        constexpr int kHalvings = 40;
        for (int i = 0; i < kHalvings; ++i) {
            const double middle = 0.5 * (beyond + inside);
            (isBeyond(middle) ? beyond : inside) = middle;
        }
        return inside;
    }

    /// A stretch that keeps to the other surface. A branch ends where it crosses that one's seam or pole, and the next one
    /// starts there.
    void follow(zq_csxd stretch) {
        constexpr int kPoints = 16;
        const double half = 0.5 * (stretch.t + stretch.end);
        stretch.t = lastBefore(stretch.t, half), stretch.end = lastBefore(stretch.end, half);
        const double size = stretch.end - stretch.t;
        m_branch = {};
        Station last;
        if (!stationAt(stretch.t, last)) return;
        append(last.after, last.direction);
        for (int i = 1; i <= kPoints; ++i) {
            Station next;
            if (!stationAt(i == kPoints ? stretch.end : stretch.t + size * i / kPoints, next, &last.after))
                return;
            if (leaps(last.after, next.before)) crossBorder(last, next, 1e-12 * size);
            append(next.before, next.direction);
            if (i < kPoints && leaps(next.before, next.after)) {
                startAnew();
                append(next.after, next.direction);
            }
            last = next;
        }
        startAnew();
    }

    /// Finds the seam or pole between two stations, and ends the branch there.
    void crossBorder(const Station& last, const Station& next, double closely) {
        Station low = last, high = next, middle;
        while (high.t - low.t > closely) {
            const double half = 0.5 * (low.t + high.t);
            if (half <= low.t || half >= high.t || !stationAt(half, middle, &low.after)) break;
            (leaps(last.after, middle.before) ? high : low) = middle;
        }
        PairPlace before = low.t > last.t ? low.before : last.after, after = high.before;
        const PairPlace &from = m_pair.from(), &to = m_pair.to();
        for (int k = 0; k < 4; ++k) {
            // Over a pole it may leap from anywhere.
            if (std::abs(before[k] - after[k]) <= 0.9 * (to[k] - from[k])) continue;
            const bool upwards = before[k] > after[k];
            before[k] = upwards ? to[k] : from[k], after[k] = upwards ? from[k] : to[k];
        }
        if (low.t > last.t) append(before, low.direction);
        if (leaps(before, after)) startAnew();
        if (high.t < next.t) append(after, high.direction);
    }

    void append(const PairPlace& x, const Vector3& direction) {
        m_branch.points.push_back(m_pair.pointAt(m_pair.frameAt(x), direction));
    }
    void startAnew() {
        if (m_branch.points.size() > 1) m_seeds.edges.push_back(std::move(m_branch));
        m_branch = {};
    }

    const EdgedPair& m_surfaces;
    const SurfacePair& m_pair;
    const int m_edge;
    const ZqOwned<zq_spline> m_spline;
    Seeds& m_seeds;
    zq_xseg m_branch;
};

}  // namespace

void addEdgeSeeds(const EdgedPair& surfaces, Seeds& seeds) {
    for (int edge = 0; edge < 4; ++edge) EdgeSearch(surfaces, edge, seeds).run();
}

}  // namespace nurbs
