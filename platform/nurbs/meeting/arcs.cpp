#include "nurbs/meeting/arcs.h"

#include <algorithm>
#include <numbers>

#include "nurbs/curves/knots.h"
#include "nurbs/numbers/bezier_weights.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"

namespace nurbs {

Vector3 unit(const Vector3& a) {
    const double size = length(a);
    return size > 0 ? 1 / size * a : Vector3{};
}

Cone coneOf(const std::vector<Vector3>& directions) {
    Vector3 sum = {};
    for (const Vector3& d : directions) sum = sum + d;
    Cone cone{unit(sum), 0};
    if (cone.axis == Vector3{}) return {{}, std::numbers::pi};
    for (const Vector3& d : directions)
        if (d != Vector3{})
            cone.angle = std::max(cone.angle, std::atan2(length(cross(cone.axis, d)), dot(cone.axis, d)));
    return cone;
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
    std::vector<Vector3> steps(order - 1);
    for (int j = 1; j < order; ++j) {
        steps[j - 1] = points[j] - points[j - 1];
        for (int c = 0; c < 3; ++c) {
            min[c] = std::min(min[c], points[j][c]);
            max[c] = std::max(max[c], points[j][c]);
        }
    }
    directions = coneOf(steps);
}

Vector3 Arc::at(double t, int derivative) const {
    double values[3 * 3] = {};
    Vector3 result = {};
    if (evaluate(*spline, t, derivative, values, t >= to ? Side::Left : Side::Right))
        std::copy_n(values + derivative * spline->dim, spline->dim, result.begin());
    return result;
}

std::array<Arc, 2> Arc::halves() const {
    const double middle = 0.5 * (from + to);
    return {Arc(*spline, span, from, middle), Arc(*spline, span, middle, to)};
}

std::vector<Arc> arcsOf(const std::vector<SplineView>& pieces) {
    std::vector<Arc> arcs;
    for (const SplineView& piece : pieces) {
        const double* t = piece.knots + piece.degree - 1;
        for (int span = 0; span < piece.spans; ++span)
            if (t[span] < t[span + 1]) arcs.emplace_back(piece, span, t[span], t[span + 1]);
    }
    return arcs;
}

std::vector<SplineView> pieceOf(const zq_spline* spline) {
    if (!isSound(spline) || spline->rational < 0 || spline->dim < 2 || spline->dim > 3) return {};
    for (const double c : spline->cvs)
        if (std::abs(c) > kFarthest) return {};
    const SplineView view(*spline);
    if (spline->rational)
        for (int i = 0; i < spline->cvCount(); ++i)
            if (!(spline->cv(i)[spline->dim] > 0)) return {};
    return {view};
}

std::vector<SplineView> piecesOf(const zq_curve* curve) {
    std::vector<SplineView> pieces;
    bool usable = curve && curve->first;
    if (usable)
        zq_for_ring(curve->first, [&](const zq_spline* spline) {
            const auto piece = pieceOf(spline);
            usable = usable && !piece.empty() && (pieces.empty() || pieces[0].dim == piece[0].dim);
            if (usable) pieces.push_back(piece[0]);
        });
    return usable ? pieces : std::vector<SplineView>();
}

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
