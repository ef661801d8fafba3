#include <algorithm>
#include <bit>
#include <cmath>
#include <vector>

#include "nurbs/closest/closest_search.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"

namespace nurbs {
namespace {

constexpr int kMostDim = 5;
constexpr int kSpansInStretch = 8;

struct Box {
    double min[kMostDim], max[kMostDim];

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

struct Stretch {
    const SplineView* piece;
    double from, to;
};

}  // namespace

/// Stretches of a few spans, and above them a tree of boxes: node i lies over 2 i and 2 i + 1, the stretches come last.
struct CurveSearch::Data {
    std::vector<SplineView> pieces;
    std::vector<Stretch> stretches;
    std::vector<Box> boxes;
    size_t firstLeaf = 1;

    void add(const SplineView& piece) {
        const double* knots = piece.knots + piece.degree - 1;
        for (int i = 0; i < piece.spans; i += kSpansInStretch)
            stretches.push_back({&piece, knots[i], knots[std::min(i + kSpansInStretch, piece.spans)]});
    }

    Box boxOf(const SplineView& piece, int firstSpan) const {
        Box box;
        const int points = std::min(kSpansInStretch, piece.spans - firstSpan) + piece.degree;
        const double* cv = piece.cvs + static_cast<size_t>(firstSpan) * piece.stride;
        for (int i = 0; i < points; ++i, cv += piece.stride) {
            const double weight = piece.stride > piece.dim ? cv[piece.dim] : 1;
            for (int c = 0; c < piece.dim; ++c) {
                // Points of no or negative weight don't hold the curve between them.
                box.min[c] = weight > 0 ? std::min(box.min[c], cv[c] / weight) : -HUGE_VAL;
                box.max[c] = weight > 0 ? std::max(box.max[c], cv[c] / weight) : HUGE_VAL;
            }
        }
        return box;
    }

    void build() {
        for (const SplineView& piece : pieces) add(piece);
        firstLeaf = std::bit_ceil(stretches.size());
        boxes.resize(2 * firstLeaf);
        size_t leaf = firstLeaf;
        for (const SplineView& piece : pieces)
            for (int i = 0; i < piece.spans; i += kSpansInStretch) boxes[leaf++] = boxOf(piece, i);
        for (size_t i = firstLeaf - 1; i > 0; --i) {
            boxes[i].add(boxes[2 * i]);
            boxes[i].add(boxes[2 * i + 1]);
        }
    }

    void search(size_t node, const double* point, CurvePoint& best) const {
        if (node >= firstLeaf) {
            const Stretch& stretch = stretches[node - firstLeaf];
            closestOnSpline(*stretch.piece, point, best, best.distance, stretch.from, stretch.to);
            return;
        }
        const int dim = pieces.front().dim;
        size_t near = 2 * node, far = near + 1;
        double nearBound = boxes[near].distance(point, dim), farBound = boxes[far].distance(point, dim);
        if (farBound < nearBound) std::swap(near, far), std::swap(nearBound, farBound);
        if (nearBound < best.distance) search(near, point, best);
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
    if (!m_data || !point) return false;
    for (int c = 0; c < m_data->pieces.front().dim; ++c)
        if (!std::isfinite(point[c])) return false;
    CurvePoint best{0, within};
    m_data->search(1, point, best);
    if (!(best.distance < within)) return false;
    found = best;
    return true;
}

}  // namespace nurbs
