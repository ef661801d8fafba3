/*
 * Finds the place on a curve nearest to a point without trying each span. Construction gathers the
 * usable pieces, cuts them into spans with a chord and a width around it, and stacks boxes over
 * these in a binary tree. A query goes down that tree, nearer side first, and skips what can't
 * beat the best distance so far. Queries only read what the build left behind.
 */
#include <algorithm>
#include <bit>
#include <cmath>
#include <vector>

#include "nurbs/closest/closest_search.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/bezier_weights.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"

namespace nurbs {
namespace {

// Sizes the fixed arrays below. The constructors turn away larger dimensions, so that loops over
// dim stay inside them.
constexpr int kMostDim = 5;

struct Box {
    double min[kMostDim], max[kMostDim];

    // Starts inside out: the first box added replaces it, and an empty one is infinitely far from
    // a finite point.
    Box() { std::ranges::fill(min, HUGE_VAL), std::ranges::fill(max, -HUGE_VAL); }
    void add(const Box& other) {
        for (int c = 0; c < kMostDim; ++c) {
            min[c] = std::min(min[c], other.min[c]);
            max[c] = std::max(max[c], other.max[c]);
        }
    }
    double distance(const double* point, int dim) const {
        double gaps[kMostDim];
        for (int c = 0; c < dim; ++c) gaps[c] = std::max({0.0, min[c] - point[c], point[c] - max[c]});
        return zq_v_len(gaps, dim);
    }
};

/// One span, which lies within a distance from the line between its ends.
struct Span {
    // Points into Data::pieces, which must not grow once there are spans.
    const SplineView* piece;
    double from, to;
    double start[kMostDim], way[kMostDim];
    double width;

    /// No place of it is nearer.
    double distance(const double* point) const {
        const int dim = piece->dim;
        double along = 0, length2 = 0;
        for (int c = 0; c < dim; ++c) along += (point[c] - start[c]) * way[c], length2 += way[c] * way[c];
        // Where both ends coincide the chord has no direction, and the distance is taken from the
        // start.
        const double share = length2 > 0 ? std::clamp(along / length2, 0.0, 1.0) : 0;
        double square = 0;
        for (int c = 0; c < dim; ++c) {
            const double gap = start[c] + share * way[c] - point[c];
            square += gap * gap;
        }
        // Negative for a point within the width, and minus infinity for an unlimited width, so
        // that such a span is never skipped by its own bound.
        return std::sqrt(square) - width;
    }
};

}  // namespace

/// The spans, and above them a tree of boxes: node i lies over 2 i and 2 i + 1, the spans come last.
struct CurveSearch::Data {
    std::vector<SplineView> pieces;
    std::vector<Span> spans;
    std::vector<Box> boxes;
    size_t firstSpan = 1;

    /// Its own control points lie closer to a span than those that it shares with its neighbours.
    void add(const SplineView& piece, int index) {
        const int dim = piece.dim, order = piece.degree + 1;
        // With degree 3, span 0 runs from knots[2] to knots[3]. Repeated knots make spans without
        // length, which are dropped.
        const double* knots = piece.knots + piece.degree - 1 + index;
        if (!(knots[0] < knots[1])) return;
        double weights[(kMaxDegree + 1) * (kMaxDegree + 1)], points[(kMaxDegree + 1) * kMostDim];
        // Row j mixes the span's control points into its Bézier point j. With positive weights the
        // curve between the two knots lies in the hull of these points.
        bezierWeights(piece.knots, piece.degree, index, knots[0], knots[1], weights);
        bool isBetween = true;
        for (int j = 0; j < order; ++j) {
            double point[kMostDim + 1] = {};
            const double* cv = piece.cvs + static_cast<size_t>(index) * piece.stride;
            for (int i = 0; i < order; ++i, cv += piece.stride)
                for (int c = 0; c < piece.stride; ++c) point[c] += weights[j * order + i] * cv[c];
            const double weight = piece.stride > dim ? point[dim] : 1;
            isBetween &= weight > 0;
            for (int c = 0; c < dim; ++c) points[j * dim + c] = point[c] / (weight > 0 ? weight : 1);
        }
        // The width is still zero here, so that distance() below measures the bare distance from
        // the chord.
        Span& span = spans.emplace_back(&piece, knots[0], knots[1]);
        const double* last = points + piece.degree * dim;
        for (int c = 0; c < dim; ++c) span.start[c] = points[c], span.way[c] = last[c] - points[c];
        double width = 0;
        for (int j = 1; j < piece.degree; ++j) width = std::max(width, span.distance(points + j * dim));
        // Points of no or negative weight don't hold the curve between them.
        span.width = isBetween ? width : HUGE_VAL;
    }

    Box boxOf(size_t node) const {
        Box box;
        if (node < firstSpan) return boxes[node];
        if (node - firstSpan >= spans.size()) return box;
        const Span& span = spans[node - firstSpan];
        for (int c = 0; c < span.piece->dim; ++c) {
            const auto [low, high] = std::minmax({span.start[c], span.start[c] + span.way[c]});
            box.min[c] = low - span.width, box.max[c] = high + span.width;
        }
        return box;
    }

    void build() {
        size_t count = 0;
        for (const SplineView& piece : pieces) count += piece.spans;
        spans.reserve(count);
        for (const SplineView& piece : pieces)
            for (int i = 0; i < piece.spans; ++i) add(piece, i);
        // Five spans give 8: boxes at nodes 1 to 7, spans at 8 to 12, and 13 to 15 stay empty. A
        // single span is itself the root, node 1.
        firstSpan = std::bit_ceil(spans.size());
        boxes.resize(firstSpan);
        // Downwards, because a box is made from its children, which have the higher numbers.
        for (size_t i = firstSpan - 1; i > 0; --i) {
            boxes[i] = boxOf(2 * i);
            boxes[i].add(boxOf(2 * i + 1));
        }
    }

    double distance(size_t node, const double* point) const {
        if (node < firstSpan) return boxes[node].distance(point, pieces.front().dim);
        // Nodes past the last span are infinitely far, and the strict comparisons in search() then
        // never enter them.
        return node - firstSpan < spans.size() ? spans[node - firstSpan].distance(point) : HUGE_VAL;
    }

    void search(size_t node, const double* point, CurvePoint& best) const {
        if (node >= firstSpan) {
            const Span& span = spans[node - firstSpan];
            closestOnSpline(*span.piece, point, best, best.distance, span.from, span.to);
            return;
        }
        size_t near = 2 * node, far = near + 1;
        double nearBound = distance(near, point), farBound = distance(far, point);
        if (farBound < nearBound) std::swap(near, far), std::swap(nearBound, farBound);
        if (nearBound < best.distance) search(near, point, best);
        // Compared only after the nearer side was searched, since the best distance may have
        // shrunk enough by then to rule this side out.
        if (farBound < best.distance) search(far, point, best);
    }
};

CurveSearch::CurveSearch(const zq_spline* spline) {
    if (!isSound(spline) || spline->dim > kMostDim) return;
    auto data = std::make_unique<Data>();
    data->pieces.emplace_back(*spline);
    data->build();
    m_data = std::move(data);
}

CurveSearch::CurveSearch(const zq_curve* curve) {
    if (!curve || !curve->first) return;
    auto data = std::make_unique<Data>();
    // All pieces go in before build(), which takes their addresses. Those of another dimension
    // than the first are left out, as the tree measures in one dimension only.
    zq_for_ring(curve->first, [&](const zq_spline* piece) {
        if (isSound(piece) && piece->dim <= kMostDim && piece->dim == curve->first->dim)
            data->pieces.emplace_back(*piece);
    });
    if (data->pieces.empty()) return;
    data->build();
    m_data = std::move(data);
}

CurveSearch::~CurveSearch() = default;
CurveSearch::CurveSearch(CurveSearch&&) noexcept = default;
CurveSearch& CurveSearch::operator=(CurveSearch&&) noexcept = default;

bool CurveSearch::isUsable() const {
    return m_data != nullptr;
}

bool CurveSearch::closest(const double* point, CurvePoint& found, double within) const {
    if (!m_data || m_data->spans.empty() || !point) return false;
    for (int c = 0; c < m_data->pieces.front().dim; ++c)
        if (!std::isfinite(point[c])) return false;
    // The limit serves as the first best distance: a place exactly `within` away doesn't count,
    // and `found` stays untouched then.
    CurvePoint best{0, within};
    m_data->search(1, point, best);
    if (!(best.distance < within)) return false;
    found = best;
    return true;
}

}  // namespace nurbs
