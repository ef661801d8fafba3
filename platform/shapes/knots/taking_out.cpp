/*
 * Takes control points, whole rows of them, or edit points out of curves and surfaces. For control
 * points, takeOut changes knots, spans and degree and answers which old points stay; the caller
 * then gathers those from a copy of the old array. For an edit point inside the curve, its knot is
 * removed whatever that does to the shape, and keepPlaces then shifts the remaining points to
 * bring the curve back at the other knots.
 */
#include "shapes/knots/taking_out.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/knot_removal.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/curves/seams.h"

namespace {

/// For each point that is left its former number. `Row` is a spline, or a direction of a surface.
template <class Row>
std::optional<std::vector<int>> takeOut(Row& row, int point) {
    constexpr int kFewestInRing = 3;
    const int count = row.spans + row.degree,
              lean = (row.degree - 1) / 2;  // a point's stretch begins so much before it
    std::vector<int> left;
    if (row.form == ZQ_FORM_PERIODIC) {
        const int ring = row.spans;
        if (ring <= kFewestInRing) return std::nullopt;
        point %= ring;
        std::vector<double> inside(row.knots.begin() + row.degree - 1, row.knots.begin() + row.degree + ring);
        // The clamp spares both ends of the domain. In a cubic ring of 4, point 1 gives (1 - 1 +
        // 4) % 4 = 0, raised to 1, so the first inner knot goes.
        inside.erase(inside.begin() + std::clamp((point - lean + ring) % ring, 1, ring - 1));
        row.spans = ring - 1, row.degree = std::min(row.degree, row.spans);
        row.knots.assign(row.spans + 2 * row.degree - 1, 0);
        std::ranges::copy(inside, row.knots.begin() + row.degree - 1);
        nurbs::repeatKnots(row.knots, row.degree, row.spans);
        for (int i = 0; i < row.spans + row.degree; ++i) {
            // Points past the ring repeat its first ones: without point 1, a cubic ring of 4 keeps
            // 0 2 3 0 2 3.
            const int own = i % row.spans;
            left.push_back(own + (own >= point));
        }
        return left;
    }
    if (count <= 2) return std::nullopt;
    for (int i = 0; i < count; ++i)
        if (i != point) left.push_back(i);
    if (row.spans > 1) {
        // Inner knots run from index degree to degree + spans - 2, and the clamp stays among them.
        // A cubic on 0 0 0 1 2 3 4 4 4 loses knot 2 with point 3, and knot 1 with point 0.
        row.knots.erase(row.knots.begin() + std::clamp(point + lean, row.degree, row.degree + row.spans - 2));
        --row.spans;
    } else {
        // There is no inner knot to give, so one goes at each end: 0 0 0 1 1 1 of a cubic becomes
        // 0 0 1 1 of a quadratic.
        row.knots.erase(row.knots.end() - 1), row.knots.erase(row.knots.begin());
        --row.degree;
    }
    return left;
}

/// Homogeneous: values and first derivatives of the polygon's coordinates.
struct Equations {
    Eigen::MatrixXd factors, values;

    Equations(const nurbs::Polygon& p, int points, bool periodic,
              const std::vector<std::pair<double, int>>& places)
        : factors(Eigen::MatrixXd::Zero(places.size(), points)) {
        double table[2 * (nurbs::kMaxDegree + 1)];
        for (size_t i = 0; i < places.size(); ++i) {
            const auto [t, order] = places[i];
            const int span = nurbs::findSpan(p.knots.data(), p.degree, p.spans, t);
            nurbs::basisDerivatives(p.knots.data(), p.degree, span, t, 1, table);
            for (int k = 0; k <= p.degree; ++k) {
                const int point = span + k;
                // Added, not assigned, since a short ring can meet a point twice in one span: in a
                // cubic ring of 3, points 0 and 3 are the same.
                factors(i, periodic ? point % points : point) += table[order * (p.degree + 1) + k];
            }
        }
        values = factors * pointsOf(p, points);
    }
    static Eigen::MatrixXd pointsOf(const nurbs::Polygon& p, int points) {
        return Eigen::Map<const Eigen::Matrix<double, -1, -1, Eigen::RowMajor>>(p.cvs.data(), points, p.size);
    }
};

/// Points move as little as they can until the places are what they were.
void keepPlaces(nurbs::Polygon& now, const nurbs::Polygon& before, bool periodic) {
    std::vector<std::pair<double, int>> places;
    for (const double t : nurbs::innerKnots(now, ZQ_tol_knot)) places.emplace_back(t, 0);
    places.emplace_back(now.start(), 0);
    if (!periodic) places.emplace_back(now.end(), 0);
    // A cubic with 4 spans and single inner knots has 7 points for 3 inner knots, 2 ends and these
    // 2 derivatives. A quadratic has only 6, too few for all 7 conditions.
    if (!periodic && now.degree > 2) places.emplace_back(now.start(), 1), places.emplace_back(now.end(), 1);
    const int points = periodic ? now.spans : now.cvCount();
    const Equations wanted(before, periodic ? before.spans : before.cvCount(), periodic, places),
        have(now, points, periodic, places);
    // Solving for the moves, not the points, is what makes the smallest solution the smallest
    // change.
    const Eigen::MatrixXd moves =
        have.factors.completeOrthogonalDecomposition().solve(wanted.values - have.values);
    for (int i = 0; i < now.cvCount(); ++i)
        for (int c = 0; c < now.size; ++c) now.cv(i)[c] += moves(periodic ? i % points : i, c);
}

void closeBoundary(zq_spline& s) {
    std::copy_n(s.cv(0), s.stride(), s.cv(s.cvCount() - 1));
    zq_boxdel(&s);
}

}  // namespace

bool MC_take_out_cv(zq_spline& s, int vertex, bool endsInFirst) {
    if (!nurbs::isSound(&s) || vertex < 0 || vertex >= s.cvCount()) return false;
    constexpr int kFewestInBoundary = 4;  // three, and the first again
    if (endsInFirst && s.cvCount() <= kFewestInBoundary) return false;
    // The last vertex repeats the first, so the first goes instead: A B C D A becomes B C D A and,
    // once closed, B C D B.
    if (endsInFirst && vertex == s.cvCount() - 1) vertex = 0;
    const std::vector<double> cvs = s.cvs;
    const auto left = takeOut(s, vertex);
    if (!left) return false;
    const int stride = s.stride();
    s.cvs.resize(left->size() * stride);
    for (size_t i = 0; i < left->size(); ++i)
        std::copy_n(cvs.begin() + (*left)[i] * stride, stride, s.cvs.begin() + i * stride);
    zq_boxdel(&s);
    if (endsInFirst) closeBoundary(s);
    return true;
}

bool MS_take_out_row(zq_surface& s, bool inV, int row) {
    if (!nurbs::isSound(&s)) return false;
    zq_surface::Direction& across = inV ? s.v : s.u;
    const int width = s.u.cvCount(), stride = s.stride();
    if (row < 0 || row >= across.cvCount()) return false;
    const std::vector<double> cvs = s.cvs;
    const bool isFirst = row == 0, isLast = row == across.cvCount() - 1;
    const auto left = takeOut(across, row);
    if (!left) return false;
    if (isFirst || isLast) across.pole &= ~(isFirst ? 1 : 2);  // the point it was is gone
    s.cvs.resize(size_t(s.u.cvCount()) * s.v.cvCount() * stride);
    for (int j = 0; j < s.v.cvCount(); ++j)
        for (int i = 0; i < s.u.cvCount(); ++i) {
            // The width is the old one, read before takeOut could lower it. With width 5 and
            // column 2 gone, new point (2, 1) comes from 1 * 5 + 3 = 8.
            const size_t from = (inV ? (*left)[j] : j) * size_t(width) + (inV ? i : (*left)[i]);
            std::copy_n(cvs.begin() + from * stride, stride, s.cv(i, j));
        }
    zq_boxdel(&s);
    return true;
}

bool MC_take_out_edit_point(zq_spline& s, double t, bool endsInFirst) {
    if (!nurbs::isSound(&s)) return false;
    const bool periodic = s.form == ZQ_FORM_PERIODIC;
    const auto isAt = [&](double knot) { return std::abs(t - knot) <= ZQ_tol_knot; };
    const double start = s.start(), end = s.end();
    nurbs::Polygon before = nurbs::polygonOf(s);
    const std::vector<double> inner = nurbs::innerKnots(before, ZQ_tol_knot);
    const bool isEnd = isAt(start) || isAt(end);
    if (!isEnd && std::ranges::none_of(inner, isAt)) return true;
    if (s.degree == 1 && !periodic) {  // its edit points are its vertices
        // At degree 1 there is one knot for each vertex, so the knot's index is the vertex number.
        const auto knot = std::ranges::find_if(s.knots, isAt);
        return knot == s.knots.end() || MC_take_out_cv(s, int(knot - s.knots.begin()), endsInFirst);
    }
    if (periodic) {
        constexpr size_t kFewestInRing = 3;
        if (inner.size() + 1 <= kFewestInRing) return false;
        // The seam moves on so that the point comes to lie inside: a domain of 0 to 5 with its
        // first inner knot at 1 becomes 1 to 6, and the point is then at 5.
        if (isEnd) {
            MO_bs_move_seam(&s, inner.front());
            before = nurbs::polygonOf(s);
            t = end;
        }
    } else if (isEnd) {
        if (inner.empty()) return false;
        if (!nurbs::cutDown(before, false, isAt(start) ? inner.front() : start,
                            isAt(end) ? inner.back() : end, ZQ_tol_knot))
            return false;
        nurbs::setPolygon(s, std::move(before));
        if (endsInFirst) closeBoundary(s);
        return true;
    }
    nurbs::Polygon now = before;
    // Every copy has to go, or the edit point would remain. The error limit is infinite because
    // keepPlaces corrects the places afterwards.
    for (int copies = nurbs::multiplicity(now, t, ZQ_tol_knot); copies > 0; --copies) {
        int point = 0;
        if (nurbs::removeCopy(now, periodic, t, HUGE_VAL, &point) < 0) return false;
    }
    keepPlaces(now, before, periodic);
    nurbs::setPolygon(s, std::move(now));
    return true;
}
