#include "scene/described/curve_pieces.h"

#include "base/linear.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"
#include "shapes/rebuild/shape_edit.h"

using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

MO_Passage MO_curve_piece_end(const CurveAttributes& piece, MO_PieceEnd end) {
    const zq_spline* spline = piece.spline;
    if (!spline) return {};
    const bool isEnd = end == MO_PIECE_END;
    double place[3], tangent[3];
    if (zq_eval1_0tk(isEnd ? spline->end() : spline->start(), spline, isEnd ? -1 : 1, place, tangent) != 0)
        return {};
    return {Point(place), Vector(Normal(tangent))};
}

namespace {

/// The control points of a spline as seen from one of its ends, which is clamped.
class FromEnd {
 public:
    FromEnd(zq_spline& spline, MO_PieceEnd end) : m_spline(spline), m_isEnd(end == MO_PIECE_END) {}

    double* cv(int i) const { return m_spline.cv(m_isEnd ? m_spline.cvCount() - 1 - i : i); }
    double weight(int i) const { return m_spline.weightOf(cv(i)); }
    Point point(int i) const {
        const double* p = cv(i);
        return Point(p[0] / weight(i), p[1] / weight(i), p[2] / weight(i));
    }
    /// Of the knots that shape a control point, the one with this number, from 0 at this end of the domain to 1 at the other.
    double knot(int i, int number) const {
        const double length = m_spline.end() - m_spline.start();
        const auto& knots = m_spline.knots;
        return m_isEnd ? (m_spline.end() - knots[knots.size() - 1 - (i + number)]) / length
                       : (knots[i + number] - m_spline.start()) / length;
    }

 private:
    zq_spline& m_spline;
    const bool m_isEnd;
};

/// How much a control point takes of s, s^2 and s^3, for the curve to move by that polynomial: the means of the products of
/// its knots.
struct Powers {
    double first = 0, second = 0, third = 0;
};
Powers powersAt(const FromEnd& points, int degree, int i) {
    double sums[4] = {1, 0, 0, 0};  // of the products of none, one, two and three knots
    for (int number = 0; number < degree; ++number)
        for (int k = 3; k > 0; --k) sums[k] += sums[k - 1] * points.knot(i, number);
    const double n = degree;
    return {sums[1] / n, sums[2] / (n * (n - 1) / 2), sums[3] / (n * (n - 1) * (n - 2) / 6)};
}

}  // namespace

bool MO_curve_piece_move_end(CurveAttributes& piece, MO_PieceEnd end, const MO_Passage& passage) {
    zq_spline* spline = piece.spline;
    if (!spline || spline->dim != 3 || spline->rational < 0) return false;
    constexpr int kLowest = 3;  // both ends can be told where to go, and how to get there
    if (zq_bs_end_trim(spline) != 0 || (spline->degree < kLowest && zq_set_deg_bs(spline, kLowest) != 0))
        return false;

    // The weighted points move by a cubic that is nothing at the other end, nor has a slope there.
    const FromEnd points(*spline, end);
    const int degree = spline->degree;
    const Point former = points.point(0), next = points.point(1);
    const Vector move = points.weight(0) * (passage.place - former);
    Vector slope = -1.5 * move;  // the straightest way to fade out
    if (passage.hasDirection()) {
        const Vector away = end == MO_PIECE_START ? passage.direction : -passage.direction;
        const Vector second = points.weight(1) * (passage.place + distance(former, next) * away - next);
        slope = (second - move) / powersAt(points, degree, 1).first;
    }
    for (int i = 0; i < spline->cvCount(); ++i) {
        const Powers s = powersAt(points, degree, i);
        const Vector by =
            (1 - 3 * s.second + 2 * s.third) * move + (s.first - 2 * s.second + s.third) * slope;
        for (int c = 0; c < 3; ++c) points.cv(i)[c] += by[c];
    }
    zq_boxdel(spline);
    zq_set_form_bs(spline);
    return true;
}

bool MO_curve_piece_drag_end(CurveAttributes& piece, MO_PieceEnd end, const Point& place) {
    zq_spline* spline = piece.spline;
    if (!spline || spline->dim != 3 || zq_bs_end_trim(spline) != 0) return false;
    if (!MC_ShapeEdit(spline, 1, end == MO_PIECE_END).moveEnd(place - MO_curve_piece_end(piece, end).place))
        return false;
    zq_set_form_bs(spline);
    return true;
}
