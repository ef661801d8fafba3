#include "shapes/patchworks/groove_end.h"

#include <algorithm>
#include <cmath>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Seen along the rail.
class GrooveEnd {
 public:
    GrooveEnd(const zq_surface* const (&seams)[2], const Joint& rail, bool atEnd, double tolerance)
        : m_rail(rail.at(atEnd, JointOrder::Position)->place), m_top(m_rail), m_tolerance(tolerance) {
        constexpr double kStep = 1e-4;
        const auto beside = rail.at(std::abs(atEnd - kStep), JointOrder::Position);
        if (beside) m_along = beside->place - m_rail;
        m_along.normalize();
        for (const int i : {0, 1}) {
            if (seams[i]) m_ends[i].reset(zq_bs_srf_e(seams[i], atEnd ? 2 : 0));
            m_edges[i] = m_ends[i] ? seen(m_ends[i]->cv(0)) : m_rail;
        }
        const Vector mouth = m_edges[1] - m_edges[0];
        const double width2 = mouth.length2(),
                     foot = width2 > 0 ? dot(m_rail - m_edges[0], mouth) / width2 : 0;
        const Vector up = m_edges[0] + mouth * foot - m_rail;
        if (up.length() <= tolerance) return;
        // Seen from the rail, both seams stay on their side of the middle.
        double share = std::clamp(foot, 0., 1.);
        for (const int i : {0, 1})
            forInside(i, [&](const Vector& off) {
                const double high = dot(off, up) / up.length2(),
                             there = foot + dot(off, mouth) / width2 / high;
                if (high > 0) share = i ? std::min(share, there) : std::max(share, there);
            });
        const Point middle = m_edges[0] + mouth * share;
        m_upright = middle - m_rail;
        // A side that rises towards the groove lifts its seam, and the way passes above that.
        double rise = 0;
        m_top = middle;
        for (const int i : {0, 1})
            forInside(i, [&](const Vector& off) {
                constexpr double kNarrow = 0.1;
                const double high = dot(off, up) / up.length2() - 1;
                if (high > 0) rise = std::max(rise, high / std::max(shareFrom(i, m_rail + off), kNarrow));
            });
        m_top += m_upright * rise;
        m_upright.normalize();
    }

    /// Null where there is no groove.
    ZqOwned<zq_surface> faceBeside(int side) const {
        if (!m_ends[side]) return nullptr;
        ZqOwned<zq_spline> way(zq_copy(m_ends[side].get()));
        const bool isUpright = m_upright.length2() > 0;
        double deep = 0, wide = isUpright ? 0 : HUGE_VAL;
        for (int i = 0; i < way->cvCount(); ++i) {
            // Right above the seam: lines between them that slant might cross.
            const Point below = seen(way->cv(i));
            Vector off = m_edges[side] + (m_top - m_edges[side]) * shareFrom(side, below) - below;
            if (isUpright) off = m_upright * dot(off, m_upright);
            deep = std::max(deep, off.length());
            wide = std::max(wide, cross(below - m_rail, m_upright).length());
            for (int c = 0; c < 3; ++c) way->cv(i)[c] += off[c];
        }
        if (deep <= m_tolerance || wide <= m_tolerance) return nullptr;
        return ZqOwned<zq_surface>(zq_srf_rule(m_ends[side].get(), way.get(), 0, 1));
    }

 private:
    /// Of the way from a side's edge to above the rail.
    double shareFrom(int side, const Point& place) const {
        Vector across = m_top - m_edges[side];
        if (m_upright.length2() > 0) across -= m_upright * (dot(across, m_upright) / m_upright.length2());
        const double share = dot(place - m_edges[side], across) / across.length2();
        return std::isfinite(share) ? std::clamp(share, 0., 1.) : 0;
    }
    /// From the rail to the points of a seam's end between that and its side.
    void forInside(int side, const auto& visit) const {
        for (int i = 1; m_ends[side] && i + 1 < m_ends[side]->cvCount(); ++i)
            visit(seen(m_ends[side]->cv(i)) - m_rail);
    }
    Point seen(const double* place) const {
        return Point(place) - m_along * dot(Point(place) - m_rail, m_along);
    }

    ZqOwned<zq_spline> m_ends[2];
    Point m_rail, m_edges[2], m_top;
    Vector m_along;
    const double m_tolerance;
    Vector m_upright;  ///< from the rail; 0 where that lies in the mouth
};

}  // namespace

std::vector<ZqOwned<zq_surface>> MS_close_groove(const zq_surface* const (&seams)[2], const Joint& rail,
                                                 bool atEnd, double tolerance) {
    const GrooveEnd end(seams, rail, atEnd, tolerance);
    std::vector<ZqOwned<zq_surface>> faces;
    for (const int side : {0, 1})
        if (auto face = end.faceBeside(side)) faces.push_back(std::move(face));
    return faces;
}
