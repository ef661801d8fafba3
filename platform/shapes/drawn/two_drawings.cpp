/*
 * Finds the space curves that two flat drawings show from different axes. Both drawings are first
 * moved near the origin and flattened, then either met whole or, if they run level at a common
 * height, cut into level and other parts that meet pair by pair. The pieces gather in m_found;
 * straight lines across level pairs come after the meetings, because they look for ends that are
 * there already. At last the pieces are chained, rebuilt with fewer demands on the tolerance left,
 * and moved back.
 */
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
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/transform.h"
#include "shapes/chains/curve_ends.h"
#include "shapes/drawn/rising_parts.h"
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
        // A drawing tells nothing along its own axis, so the shift along axisA comes from b and
        // the one along axisB from a. Heights must keep matching, so both get the shift from a's
        // box: heights from 100 to 104 there give -102.
        m_shift[m_up] = -std::midpoint(boxA->min[m_up], boxA->max[m_up]);
        m_shift[axisB] = -std::midpoint(boxA->min[axisB], boxA->max[axisB]);
        m_shift[axisA] = -std::midpoint(boxB->min[axisA], boxB->max[axisA]);
        // Comes last, since flat() reads the shift.
        m_drawn[0] = flat(a, 0), m_drawn[1] = flat(b, 1);
    }

    std::vector<ZqOwned<zq_spline>> combined() {
        std::vector<Part> parts[2];
        for (const int i : {0, 1}) parts[i] = split(*m_drawn[i]);
        const bool meetLevel = std::ranges::any_of(parts[0], [&](const Part& a) {
            return std::ranges::any_of(parts[1], [&](const Part& b) { return isLevelPair(a, b); });
        });
        // Without a level pair no cuts are needed, and the drawings meet as they are.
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
            // Coordinates are stored times their weight, and so the shift is multiplied too: 5
            // with weight 2 is stored as 10, and a shift of -5 takes off 10.
            for (int c = 0; c < 3; ++c) cv[c] = c == m_axes[which] ? 0 : cv[c] + m_shift[c] * weight;
        }
        // A box from before the move would be wrong, and split() reads heights from boxes.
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
            // A span depends on the control points i to i + degree. It is level if their heights
            // agree, and the first one's height stands for it.
            std::optional<double> its = heightOf(curve, i);
            for (int k = i + 1; k <= i + curve.degree && its; ++k)
                if (std::abs(*heightOf(curve, k) - *its) > kLevel * m_tolerance) its.reset();
            // Neighbouring spans of the same kind stay in one part; a cut comes only where level
            // and not level change.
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
        // With a tolerance of 0.01, a level part at 5 doesn't cross one that climbs from 0 to 5,
        // as 5 isn't below 4.99.
        return !part.level ||
               (*part.level > other.low + m_tolerance && *part.level < other.high - m_tolerance);
    }

    /// Where both are as high.
    void meet(const zq_spline& a, const zq_spline& b) {
        const std::vector<RisingPart> parts[] = {MC_rising_parts(a, m_up), MC_rising_parts(b, m_up)};
        constexpr double kShare = 0.02;  // of the tolerance; the rest is for rebuilding
        // Each rising stretch of one is tried against each of the other, as a drawing may come
        // back to a height. The side handed over with a stretch is the other drawing's axis.
        for (const RisingPart& partA : parts[0])
            for (const RisingPart& partB : parts[1])
                if (ZqOwned<zq_spline> made = MC_between_drawings(
                        partA, m_axes[1], partB, m_axes[0], areStraight() ? 1 : 5, kShare * m_tolerance))
                    m_found.push_back(std::move(made));
    }
    /// What two polylines show is one as well.
    bool areStraight() const { return m_drawn[0]->degree == 1 && m_drawn[1]->degree == 1; }

    /// Both run level: from the curve that ends at one corner of the rectangle between them to the one that ends at another.
    void joinAcross(const zq_spline& a, const zq_spline& b) {
        std::vector<Point> ends;
        for (const Point& endA : MC_ends_of(&a))
            for (const Point& endB : MC_ends_of(&b)) {
                // Height and one coordinate come from a's end, the other from b's. If a runs level
                // over y from 0 to 4 and b over x from 0 to 3, the corners are (0, 0), (3, 0), (0,
                // 4) and (3, 4). Found curves that end at (0, 0) and (3, 4) get the diagonal. With
                // any other number of corners than two it isn't clear what to join, and nothing is
                // added.
                Point corner = endA;
                corner[m_axes[0]] = endB[m_axes[0]];
                const auto endsThere = [&](const ZqOwned<zq_spline>& curve) {
                    const MC_CurveEnds its = MC_ends_of(curve.get());
                    return std::min(distance(its[0], corner), distance(its[1], corner)) <= m_tolerance;
                };
                if (std::ranges::any_of(m_found, endsThere)) ends.push_back(corner);
            }
        if (ends.size() == 2) m_found.emplace_back(zq_bs_line_2pt(ends[0].data(), ends[1].data()));
    }

    /// Where more than two curves come together, each goes on into the one that is straight ahead.
    MC_MayMeet goingOn(const std::vector<MC_CurveEnds>& ends) const {
        std::vector<std::array<Vector, 2>> outward;
        for (const auto& curve : m_found) {
            std::array<Vector, 2>& its = outward.emplace_back();
            double place[5], way[5];
            // Both directions point out of the curve, so the one at the start is turned round. Two
            // curves run straight on into each other where these are opposite, with a dot product
            // near -1.
            zq_eval1_0tk(curve->start(), curve.get(), 1, place, way), its[0] = Vector(way) * -1;
            zq_eval1_0tk(curve->end(), curve.get(), -1, place, way), its[1] = Vector(way);
            for (Vector& v : its) v.normalize();
        }
        const auto isAhead = [outward](int piece, int end, int other, int otherEnd) {
            constexpr double kStraight = -0.9998;  // about a degree
            return dot(outward[piece][end], outward[other][otherEnd]) < kStraight;
        };
        // An end that has a partner straight ahead may join only such a one. Those without may
        // join each other, which lets two curves meet in a corner. Starting k at i also lets a
        // curve's own two ends count.
        std::vector<std::array<bool, 2>> hasAhead(ends.size());
        for (size_t i = 0; i < ends.size(); ++i)
            for (size_t k = i; k < ends.size(); ++k)
                for (const int end : {0, 1})
                    for (const int other : {0, 1})
                        if ((i != k || end != other) &&
                            distance(ends[i][end], ends[k][other]) <= m_tolerance &&
                            isAhead(int(i), end, int(k), other))
                            hasAhead[i][end] = hasAhead[k][other] = true;
        // Captures copies, since the function is used after the locals here are gone.
        return [isAhead, hasAhead](int piece, int end, int other, int otherEnd) {
            return isAhead(piece, end, other, otherEnd) ||
                   (!hasAhead[piece][end] && !hasAhead[other][otherEnd]);
        };
    }

    std::vector<ZqOwned<zq_spline>> chained() {
        std::vector<MC_CurveEnds> ends;
        for (const auto& curve : m_found) ends.push_back(MC_ends_of(curve.get()));
        const int degree = std::max(m_drawn[0]->degree, m_drawn[1]->degree);
        std::vector<ZqOwned<zq_spline>> whole;
        for (const MC_Chain& chain : MC_find_chains(ends, m_tolerance, true, goingOn(ends))) {
            ZqOwned<zq_spline> all;
            for (const MC_Link& link : chain) {
                // Links number the pieces as ends does, so m_found keeps its places and only its
                // contents move out. The directions for goingOn() have been read by then.
                ZqOwned<zq_spline> piece = std::move(m_found[link.piece]);
                if (link.reversed) zq_bs_rev_dir(piece.get());
                if (!all) {
                    all = std::move(piece);
                    continue;
                }
                zq_spline* next = piece.release();
                zq_bs_merge(all.get(), &next);
            }
            // Half the tolerance goes here and 0.02 of it went into the fit, so both together stay
            // at 0.52. It happens before the shift back, while the numbers are still small.
            AM_rebuild_curve(all.get(), {.degree = degree, .tolerance = 0.5 * m_tolerance});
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
    ZqOwned<zq_spline> m_drawn[2];
    std::vector<ZqOwned<zq_spline>> m_found;
};

}  // namespace

std::vector<ZqOwned<zq_spline>> MC_combine_drawings(const zq_spline& a, int axisA, const zq_spline& b,
                                                    int axisB, double tolerance) {
    const auto isAxis = [](int axis) { return axis >= 0 && axis <= 2; };
    // Equal axes would give a wrong third one: 1 and 1 leave 1. The negated comparison also turns
    // away a tolerance that isn't a number.
    if (!nurbs::isSound(&a) || !nurbs::isSound(&b) || a.dim != 3 || b.dim != 3 || !isAxis(axisA) ||
        !isAxis(axisB) || axisA == axisB || !(tolerance > 0))
        return {};
    return Drawings(a, axisA, b, axisB, tolerance).combined();
}
