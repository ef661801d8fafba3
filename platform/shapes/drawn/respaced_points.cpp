/*
 * Moves edit points of a curve and gives the spans beside them lengths that suit their new chords.
 * `EditPoints` reads places and slopes from the former curve and works on a copy. Its steps must
 * run in the order move, respace, curve, as the lengths need the new places and the interpolation
 * needs the new knots. The caller's spline is written only after the last step has succeeded.
 */
#include "shapes/drawn/respaced_points.h"

#include <algorithm>
#include <vector>

#include "base/finite.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/drawn/reshaping.h"
#include "shapes/weights.h"

namespace {

class EditPoints {
 public:
    explicit EditPoints(const zq_spline& spline) : m_former(spline), m_curve(zq_bs_copy(&spline)) {
        if (spline.form != ZQ_FORM_PERIODIC) zq_bs_mek(m_curve.get());
        // Spans without length are skipped, so a multiple knot gives one point. Cubic knots 0, 0,
        // 0, 1, 1, 1, 2, 2, 2 have 4 spans, and `m_spans` becomes 0, 3, 4.
        for (int i = 0; i < spline.spans; ++i)
            if (spline.knots[spline.degree + i] - spline.knots[spline.degree - 1 + i] > ZQ_tol_knot)
                m_spans.push_back(i);
        m_spans.push_back(spline.spans);
        m_places.dim = spline.dim;
        for (int k = 0; k <= last(); ++k)
            zq_eval_bs_0(knotOf(spline, k), &spline, zq_cpl_app_pt(&m_places, nullptr));
        m_isMoved.resize(m_spans.size());
        double chords = 0;
        for (int k = 0; k < last(); ++k) chords += chord(k);
        // Chords of 20 in all over a range of 4 give a pace of 5. For a curve without extent it
        // stays 1, which keeps the later division sound.
        if (chords > ZQ_tol_dist) m_pace = chords / (spline.end() - spline.start());
    }

    // A bad entry returns false after earlier ones may have been stored, so the object is of no
    // use then. If a number comes twice, the later place wins.
    bool move(std::span<const MC_MovedEditPoint> moved) {
        for (const auto& [number, to] : moved) {
            if (number < 0 || number > last() || !to || !qx::areFinite(to, m_places.dim)) return false;
            put(number, to);
        }
        // Both ends of a closed curve are one point, so a move of one is copied to the other. If
        // both were moved, the last one wins.
        if (zq_q_bs_clsd(&m_former)) {
            const int from = m_isMoved[last()] ? last() : 0;
            if (m_isMoved[from]) put(last() - from, m_places.point(from));
        }
        return true;
    }

    void respace() {
        constexpr double kShortest = 0.001;
        // Only spans next to a moved point change. At a pace of 5 a chord of 10 gets a length of
        // 2; the lower limit keeps the length above zero when neighbours coincide.
        for (int k = 0; k < last(); ++k)
            if (isRespaced(k))
                MC_set_span_length(m_curve.get(), m_spans[k], std::max(kShortest, chord(k)) / m_pace);
    }

    /// The curve through them. Null where knots leave it no room.
    const zq_spline* curve() {
        if (m_former.degree == 1) {
            // Fewer points than control points mean that there are spans without length, which
            // these places can't fill.
            if (last() != m_former.spans) return nullptr;
            for (int k = 0; k <= last(); ++k) std::copy_n(m_places.point(k), m_places.dim, m_curve->cv(k));
        } else if (m_former.form == ZQ_FORM_PERIODIC) {
            zq_cpl_set_n(&m_places, last());  // the last one is the first one again
            if (zq_bsp_cub_coef(&m_places, m_curve.get()) != 0) return nullptr;
        } else {
            // Splits the curve at knots with as many copies as the degree, where it may have a
            // corner, and solves the stretches separately. With `m_spans` 0, 3, 4 these are 0 to 1
            // and 1 to 2. A double knot in a cubic fits neither case and gives null.
            for (int from = 0, to = 1; from < last(); from = to++) {
                while (to < last() && copiesOf(to) == 1) ++to;
                if (to < last() && copiesOf(to) != m_former.degree) return nullptr;
                passBetweenCorners(from, to);
            }
        }
        return m_curve.get();
    }

 private:
    int last() const { return static_cast<int>(m_spans.size()) - 1; }
    // The curve is a parameter because former and respaced knots differ for the same point.
    double knotOf(const zq_spline& spline, int point) const {
        return spline.knots[spline.degree - 1 + m_spans[point]];
    }
    // Needs a point from 1 on, as it looks at the one before.
    int copiesOf(int point) const { return m_spans[point] - m_spans[point - 1]; }
    double chord(int k) const { return zq_v_dist(m_places.point(k), m_places.point(k + 1), m_places.dim); }
    bool isRespaced(int span) const { return m_isMoved[span] || m_isMoved[span + 1]; }

    void put(int point, const double* to) {
        std::copy_n(to, m_places.dim, m_places.point(point));
        m_isMoved[point] = true;
    }

    // Takes the slope from the side where the stretch lies, since the two sides differ at a
    // corner. Next to a respaced span only the direction is kept and the length becomes the pace,
    // to suit the new parameters; elsewhere the former slope stays whole.
    std::vector<double> slopeAt(int point, bool isEnd) const {
        std::vector<double> slope(m_places.dim);
        zq_eval1_0tk(knotOf(m_former, point), &m_former, isEnd ? -1 : 1, nullptr, slope.data());
        if (isRespaced(isEnd ? point - 1 : point) && zq_V_unit_eps(slope.data(), m_places.dim, 0) == 0)
            zq_V_aA(m_pace, slope.data(), slope.data(), m_places.dim);
        return slope;
    }

    void passBetweenCorners(int from, int to) {
        std::vector<double> parameters;
        zq_cpl places;
        places.dim = m_places.dim;
        for (int k = from; k <= to; ++k) {
            parameters.push_back(knotOf(*m_curve, k));
            zq_cpl_app_pt(&places, m_places.point(k));
        }
        const nurbs::Polygon part = nurbs::cubicThrough(
            parameters, places, false, slopeAt(from, false).data(), slopeAt(to, true).data());
        // Neighbouring stretches share the control point at their corner: with `m_spans` 0, 3, 4
        // they fill 0 to 3 and 3 to 6.
        for (int i = 0; i < part.cvCount(); ++i)
            std::copy_n(part.cv(i), places.dim, m_curve->cv(m_spans[from] + i));
    }

    // Refers to the caller's spline, which must stay unchanged until `curve` has read its slopes.
    const zq_spline& m_former;
    const ZqOwned<zq_spline> m_curve;
    std::vector<int> m_spans;  ///< that begin at the points; behind them the number that would come next
    zq_cpl m_places;
    double m_pace = 1;  ///< as far the curve goes in a parameter of 1
    std::vector<bool> m_isMoved;
};

}  // namespace

bool MC_move_and_respace_edit_points(zq_spline* spline, std::span<const MC_MovedEditPoint> moved) {
    if (!nurbs::isSound(spline) || (spline->degree != 1 && spline->degree != 3) ||
        MC_is_rational(spline, ZQ_tol_mach))
        return false;
    EditPoints points(*spline);
    if (!points.move(moved)) return false;
    points.respace();
    const zq_spline* const curve = points.curve();
    if (!curve) return false;
    spline->knots = curve->knots;
    spline->cvs = curve->cvs;
    zq_boxdel(spline);
    return true;
}
