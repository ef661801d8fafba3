/*
 * Cuts curves into stretches that can be compared by their bounds alone. A CurveView checks a
 * curve and keeps its splines as pieces; arcs() makes an Arc with Bezier points, a box and a cone
 * of directions from every span that isn't empty, and halves() refines it. An ArcTree stacks boxes
 * over such arcs to find those near another one. Arcs point into the view's pieces and the tree
 * into the vector of arcs, so each has to outlive what is built on it.
 */
#include "nurbs/meeting/arcs.h"

#include <algorithm>
#include <numbers>

#include "nurbs/closest/closest_search.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/bezier_weights.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"

namespace nurbs {

Vector3 unit(const Vector3& a) {
    const double size = length(a);
    return size > 0 ? 1 / size * a : Vector3{};
}

// The axis is the direction of the sum, so longer directions pull it more. Without directions, or
// when they cancel out, there is no axis and the angle is pi. For (1,0,0) and (0,1,0) the axis
// halves the right angle and the angle is pi/4.
Cone coneOf(std::span<const Vector3> directions) {
    Vector3 sum = {};
    for (const Vector3& d : directions) sum = sum + d;
    const Vector3 axis = unit(sum);
    if (axis == Vector3{}) return {{}, std::numbers::pi};
    // The widest by its sine and cosine: a single angle has to be found for it.
    double sine = 0, cosine = 1;
    for (const Vector3& d : directions) {
        // turn has the sign of the sine of the angle by which d is wider than the widest so far,
        // whatever the lengths. It is 0 for a d of no length, which changes nothing, and for one
        // straight against the axis, which along < 0 catches.
        const double away = length(cross(axis, d)), along = dot(axis, d), turn = away * cosine - along * sine;
        if (turn > 0 || (turn == 0 && along < 0)) sine = away, cosine = along;
    }
    return {axis, std::atan2(sine, cosine)};
}

Arc::Arc(const SplineView& s, int number, double start, double end)
    : spline(&s), span(number), from(start), to(end) {
    const int order = s.degree + 1;
    double weights[(kMaxDegree + 1) * (kMaxDegree + 1)];
    bezierWeights(s.knots, s.degree, span, from, to, weights);
    points.resize(order);
    for (int j = 0; j < order; ++j) {
        double sum[4] = {};
        const double* cv = s.cvs + static_cast<size_t>(span) * s.stride;
        for (int i = 0; i < order; ++i, cv += s.stride)
            for (int c = 0; c < s.stride; ++c) sum[c] += weights[j * order + i] * cv[c];
        const double weight = s.stride > s.dim ? sum[s.dim] : 1;
        for (int c = 0; c < 3; ++c) points[j][c] = c < s.dim ? sum[c] / weight : 0;
    }
    min = max = points[0];
    Vector3 steps[kMaxDegree];
    for (int j = 1; j < order; ++j) {
        steps[j - 1] = points[j] - points[j - 1];
        for (int c = 0; c < 3; ++c) {
            min[c] = std::min(min[c], points[j][c]);
            max[c] = std::max(max[c], points[j][c]);
        }
    }
    // With positive weights the tangent is a mix of these steps without negative shares, so a cone
    // around them that is narrower than a right angle holds the tangents too.
    directions = coneOf({steps, points.size() - 1});
}

Vector3 Arc::at(double t, int derivative) const {
    double values[3 * 3] = {};
    Vector3 result = {};
    // At its end the arc looks left, or a knot there would give the next span's derivatives. There
    // is room for derivatives up to the second.
    if (evaluate(*spline, t, derivative, values, t >= to ? Side::Left : Side::Right))
        std::copy_n(values + derivative * spline->dim, spline->dim, result.begin());
    return result;
}

// Both are built from the spline again, not from the points, so rounding doesn't add up from one
// halving to the next.
std::array<Arc, 2> Arc::halves() const {
    const double middle = 0.5 * (from + to);
    return {Arc(*spline, span, from, middle), Arc(*spline, span, middle, to)};
}

CurveView::CurveView(const zq_spline* spline) {
    if (!isSound(spline) || spline->rational < 0 || spline->dim < 2 || spline->dim > 3) return;
    for (const double c : spline->cvs)
        if (std::abs(c) > kFarthest) return;
    if (spline->rational)
        for (int i = 0; i < spline->cvCount(); ++i)
            if (!(spline->cv(i)[spline->dim] > 0)) return;
    pieces.emplace_back(*spline);
}

CurveView::CurveView(const zq_curve* curve) {
    if (!curve || !curve->first) return;
    bool usable = true;
    // One unusable piece, or one of another dimension than the first, empties the whole view:
    // usable can't become true again.
    zq_for_ring(curve->first, [&](const zq_spline* spline) {
        const CurveView piece(spline);
        usable = usable && !piece.isEmpty() && (isEmpty() || dim() == piece.dim());
        if (usable) pieces.push_back(piece.pieces[0]);
    });
    if (!usable) pieces.clear();
}

double CurveView::start() const {
    return pieces.front().knots[pieces.front().degree - 1];
}
double CurveView::end() const {
    const SplineView& last = pieces.back();
    return last.knots[last.degree - 1 + last.spans];
}

Vector3 CurveView::at(double t, int derivative) const {
    // The first piece that ends at t or later; the last one also takes what lies beyond it. With
    // pieces ending at 1 and 2, t = 1 goes to the first, 1.5 and 5 to the second.
    const auto piece = std::partition_point(pieces.begin(), pieces.end() - 1, [&](const SplineView& p) {
        return p.knots[p.degree - 1 + p.spans] < t;
    });
    double values[3 * 3] = {};
    Vector3 result = {};
    if (evaluate(*piece, t, derivative, values, t >= end() ? Side::Left : Side::Right))
        std::copy_n(values + derivative * piece->dim, piece->dim, result.begin());
    return result;
}

bool CurveView::comesNearer(const Vector3& point, double from, double to, CurvePoint& known) const {
    bool isNearer = false;
    auto piece = std::partition_point(pieces.begin(), pieces.end(), [&](const SplineView& p) {
        return p.knots[p.degree - 1 + p.spans] < from;
    });
    for (; piece != pieces.end() && piece->knots[piece->degree - 1] <= to; ++piece)
        isNearer = closestOnSpline(*piece, point.data(), known, known.distance, from, to) || isNearer;
    return isNearer;
}

bool CurveView::isClosed(double tolerance) const {
    const Vector3 joint = at(start());
    if (length(at(end()) - joint) > tolerance) return false;
    // A curve of even parts may pass its joint at even fractions.
    for (const double run : {0.5, 0.31, 0.73})
        if (length(at(start() + run * (end() - start())) - joint) > 4 * tolerance) return true;
    return false;
}

double CurveView::withinReach(double tolerance) const {
    double largest = 0;
    for (const SplineView& piece : pieces) {
        const double* cv = piece.cvs;
        for (int i = 0; i < piece.spans + piece.degree; ++i, cv += piece.stride)
            for (int c = 0; c < piece.dim; ++c)
                largest = std::max(largest, std::abs(cv[c]) / (piece.stride > piece.dim ? cv[piece.dim] : 1));
    }
    // A largest coordinate of 1e6 gives 1e-7, which replaces a tolerance of 1e-9.
    return nurbs::withinReach(tolerance, {largest}, {largest});
}

std::vector<Arc> CurveView::arcs() const {
    size_t most = 0;
    for (const SplineView& piece : pieces) most += piece.spans;
    std::vector<Arc> arcs;
    arcs.reserve(most);
    for (const SplineView& piece : pieces) {
        const double* t = piece.knots + piece.degree - 1;
        // Repeated knots make empty spans. They get no arc but still count, as the span's number
        // leads to its control points.
        for (int span = 0; span < piece.spans; ++span)
            if (t[span] < t[span + 1]) arcs.emplace_back(piece, span, t[span], t[span + 1]);
    }
    return arcs;
}

namespace {

template <class A, class B>
bool areApart(const A& a, const B& b, double reach) {
    for (int c = 0; c < 3; ++c)
        if (a.min[c] - b.max[c] > reach || b.min[c] - a.max[c] > reach) return true;
    return false;
}

}  // namespace

// Five arcs get levels of 3, 2 and 1 boxes; an odd one out has a box to itself. Without arcs one
// empty level remains, which near() checks for.
ArcTree::ArcTree(const std::vector<Arc>& arcs) : m_arcs(arcs) {
    const auto around = [](const auto& below) {
        std::vector<Box> level((below.size() + 1) / 2);
        for (size_t i = 0; i < below.size(); ++i) {
            Box& box = level[i / 2];
            if (i % 2 == 0) box = {below[i].min, below[i].max};
            for (int c = 0; c < 3; ++c) {
                box.min[c] = std::min(box.min[c], below[i].min[c]);
                box.max[c] = std::max(box.max[c], below[i].max[c]);
            }
        }
        return level;
    };
    m_levels.push_back(around(arcs));
    while (m_levels.back().size() > 1) m_levels.push_back(around(m_levels.back()));
}

std::vector<const Arc*> ArcTree::near(const Arc& arc, double reach, size_t first, size_t last) const {
    std::vector<const Arc*> found;
    if (first < last && !m_levels.back().empty())
        collect(m_levels.size(), 0, arc, reach, first, std::min(last, m_arcs.size()), found);
    return found;
}

/// Level 0 are the arcs themselves.
void ArcTree::collect(size_t level, size_t i, const Arc& arc, double reach, size_t first, size_t last,
                      std::vector<const Arc*>& found) const {
    // Node i stands for the arcs from i << level to before (i + 1) << level. The test has to come
    // before any access, and needs the last that near() has clipped: of 5 arcs, node 3 on level 1
    // would start at arc 6 and has no box.
    if (i << level >= last || (i + 1) << level <= first) return;
    if (level == 0) {
        if (!areApart(m_arcs[i], arc, reach)) found.push_back(&m_arcs[i]);
        return;
    }
    if (areApart(m_levels[level - 1][i], arc, reach)) return;
    collect(level - 1, 2 * i, arc, reach, first, last, found);
    collect(level - 1, 2 * i + 1, arc, reach, first, last, found);
}

// Heights of 0 to 2 against 5 to 6 give max(5 - 2, 0 - 6) = 3. If either set is empty the gap is
// infinite.
double gapAlong(const Vector3& axis, const std::vector<Vector3>& a, const std::vector<Vector3>& b) {
    double low[2] = {HUGE_VAL, HUGE_VAL}, high[2] = {-HUGE_VAL, -HUGE_VAL};
    for (int i = 0; i < 2; ++i)
        for (const Vector3& p : i ? b : a) {
            const double height = dot(axis, p);
            low[i] = std::min(low[i], height), high[i] = std::max(high[i], height);
        }
    return std::max(low[1] - high[0], low[0] - high[1]);
}

}  // namespace nurbs
