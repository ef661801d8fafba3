#include "shapes/drawn/two_drawings.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "base/linear/points.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/meeting/sections.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/transform.h"
#include "shapes/chains/curve_ends.h"
#include "shapes/rebuild/curvature_rebuild.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

/// A stretch of a drawing. Where it runs level, that is all that it does.
struct Part {
    ZqOwned<zq_spline> curve;
    std::optional<double> level;
    double low, high;  ///< its heights
};

class Drawings {
 public:
    Drawings(const zq_spline& a, int axisA, const zq_spline& b, int axisB, double tolerance)
        : m_axes{axisA, axisB}, m_up(3 - axisA - axisB), m_tolerance(tolerance) {
        // Near the origin numbers are finer.
        const zq_mmbox *boxA = zq_box(&a), *boxB = zq_box(&b);
        m_shift[m_up] = -std::midpoint(boxA->min[m_up], boxA->max[m_up]);
        m_shift[axisB] = -std::midpoint(boxA->min[axisB], boxA->max[axisB]);
        m_shift[axisA] = -std::midpoint(boxB->min[axisA], boxB->max[axisA]);
        m_reach[0] = (boxB->max[axisA] - boxB->min[axisA]) / 2;
        m_reach[1] = (boxA->max[axisB] - boxA->min[axisB]) / 2;
        m_drawn[0] = flat(a, 0), m_drawn[1] = flat(b, 1);
    }

    std::vector<ZqOwned<zq_spline>> combined() {
        std::vector<Part> parts[2];
        for (const int i : {0, 1}) parts[i] = split(*m_drawn[i]);
        const bool meetLevel = std::ranges::any_of(parts[0], [&](const Part& a) {
            return std::ranges::any_of(parts[1], [&](const Part& b) { return isLevelPair(a, b); });
        });
        if (!meetLevel) {
            meet(*m_drawn[0], *m_drawn[1]);
        } else {
            for (const Part& a : parts[0])
                for (const Part& b : parts[1])
                    if (!isLevelPair(a, b) && crosses(a, b) && crosses(b, a)) meet(*a.curve, *b.curve);
            for (const Part& a : parts[0])
                for (const Part& b : parts[1])
                    if (isLevelPair(a, b)) joinAcross(*a.curve, *b.curve);
        }
        return chained();
    }

 private:
    /// On the plane through the origin.
    ZqOwned<zq_spline> flat(const zq_spline& drawing, int which) const {
        ZqOwned<zq_spline> curve(zq_bs_copy(&drawing));
        if (curve->form == ZQ_FORM_PERIODIC) zq_bs_mek(curve.get());
        for (int i = 0; i < curve->cvCount(); ++i) {
            double* cv = curve->cv(i);
            const double weight = curve->weightOf(cv);
            for (int c = 0; c < 3; ++c) cv[c] = c == m_axes[which] ? 0 : cv[c] + m_shift[c] * weight;
        }
        zq_boxdel(curve.get());
        return curve;
    }

    /// Between its level stretches.
    std::vector<Part> split(const zq_spline& curve) const {
        std::vector<Part> parts;
        const auto add = [&](double from, double to, std::optional<double> level) {
            Part part{ZqOwned<zq_spline>(zq_bs_trim(from, to, &curve)), level, 0, 0};
            if (!part.curve) return;
            const zq_mmbox* box = zq_box(part.curve.get());
            part.low = box->min[m_up], part.high = box->max[m_up];
            parts.push_back(std::move(part));
        };
        double from = curve.start();
        std::optional<double> level;
        for (int i = 0; i < curve.spans; ++i) {
            const double t = curve.knots[curve.degree - 1 + i];
            if (!(curve.knots[curve.degree + i] > t)) continue;
            std::optional<double> its = heightOf(curve, i);
            for (int k = i + 1; k <= i + curve.degree && its; ++k)
                if (std::abs(*heightOf(curve, k) - *its) > kLevel * m_tolerance) its.reset();
            if (its.has_value() == level.has_value()) continue;
            if (t > from) add(from, t, level);
            from = t, level = its;
        }
        add(from, curve.end(), level);
        return parts;
    }
    std::optional<double> heightOf(const zq_spline& curve, int cv) const {
        return curve.cv(cv)[m_up] / curve.weightOf(curve.cv(cv));
    }
    bool isLevelPair(const Part& a, const Part& b) const {
        return a.level && b.level && std::abs(*a.level - *b.level) <= m_tolerance;
    }
    /// A level part has to lie between the heights of the other one: at its ends they only touch.
    bool crosses(const Part& part, const Part& other) const {
        return !part.level ||
               (*part.level > other.low + m_tolerance && *part.level < other.high - m_tolerance);
    }

    /// The walls that two drawings stand for meet in what both show.
    void meet(const zq_spline& a, const zq_spline& b) {
        const ZqOwned<zq_surface> walls[] = {wall(a, 0), wall(b, 1)};
        if (!walls[0] || !walls[1]) return;
        constexpr double kShare = 0.2;  // of the tolerance; the rest is for rebuilding
        const auto meeting = zq_bld_ssxh(walls[0].get(), walls[1].get(), kShare * m_tolerance);
        if (!meeting || zq_x_srf_srf_eps(meeting.get()) != ZQ_SECTION_DONE) return;
        for (const zq_xseg& segment : meeting->segments) {
            if (!segment.space) continue;
            zq_for_ring(segment.space->first, [&](const zq_spline* piece) {
                ZqOwned<zq_spline> copy(zq_bs_copy(piece));
                // What two polylines show is one as well.
                const int degree = std::max(m_drawn[0]->degree, m_drawn[1]->degree);
                AM_rebuild_curve(copy.get(), {.degree = degree, .tolerance = 0.5 * m_tolerance});
                m_found.push_back(std::move(copy));
            });
        }
    }
    ZqOwned<zq_surface> wall(const zq_spline& drawing, int which) const {
        const double reach = 1.1 * m_reach[which] + 10 * m_tolerance;
        const ZqOwned<zq_spline> start(zq_bs_copy(&drawing));
        const Vector along = Vector::axis(m_axes[which]), back = -reach * along;
        zq_tr_bs_trn(start.get(), back.data());
        return ZqOwned<zq_surface>(zq_srf_extr_bs(start.get(), along.data(), 2 * reach, 0, 1));
    }

    /// Both run level: from the curve that ends at one corner of the rectangle between them to the one that ends at another.
    void joinAcross(const zq_spline& a, const zq_spline& b) {
        std::vector<Point> ends;
        for (const Point& endA : MC_ends_of(&a))
            for (const Point& endB : MC_ends_of(&b)) {
                Point corner = endA;
                corner[m_axes[0]] = endB[m_axes[0]];
                const auto endsThere = [&](const ZqOwned<zq_spline>& curve) {
                    const MC_CurveEnds its = MC_ends_of(curve.get());
                    return std::min(distance(its[0], corner), distance(its[1], corner)) <= 3 * m_tolerance;
                };
                if (std::ranges::any_of(m_found, endsThere)) ends.push_back(corner);
            }
        if (ends.size() == 2) m_found.emplace_back(zq_bs_line_2pt(ends[0].data(), ends[1].data()));
    }

    std::vector<ZqOwned<zq_spline>> chained() {
        std::vector<MC_CurveEnds> ends;
        for (const auto& curve : m_found) ends.push_back(MC_ends_of(curve.get()));
        std::vector<ZqOwned<zq_spline>> whole;
        for (const MC_Chain& chain : MC_find_chains(ends, 3 * m_tolerance, true)) {
            ZqOwned<zq_spline> all;
            for (const MC_Link& link : chain) {
                ZqOwned<zq_spline> piece = std::move(m_found[link.piece]);
                if (link.reversed) zq_bs_rev_dir(piece.get());
                if (!all) {
                    all = std::move(piece);
                    continue;
                }
                zq_spline* next = piece.release();
                zq_bs_merge(all.get(), &next);
            }
            zq_tr_bs_trn(all.get(), (-m_shift).data());
            zq_set_form_bs(all.get());
            whole.push_back(std::move(all));
        }
        return whole;
    }

    static constexpr double kLevel = 1e-3;  ///< of the tolerance
    const int m_axes[2], m_up;
    const double m_tolerance;
    Vector m_shift;
    double m_reach[2];  ///< along its axis, that a drawing's wall has to cover
    ZqOwned<zq_spline> m_drawn[2];
    std::vector<ZqOwned<zq_spline>> m_found;
};

}  // namespace

std::vector<ZqOwned<zq_spline>> MC_combine_drawings(const zq_spline& a, int axisA, const zq_spline& b,
                                                    int axisB, double tolerance) {
    const auto isAxis = [](int axis) { return axis >= 0 && axis <= 2; };
    if (!nurbs::isSound(&a) || !nurbs::isSound(&b) || a.dim != 3 || b.dim != 3 || !isAxis(axisA) ||
        !isAxis(axisB) || axisA == axisB || !(tolerance > 0))
        return {};
    return Drawings(a, axisA, b, axisB, tolerance).combined();
}
