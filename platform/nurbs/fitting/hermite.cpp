/*
 * Fits a cubic spline to a place and its derivatives that can be asked for at each parameter.
 * hermiteFit goes from break to break: it checks the cubic between the last accepted node and the
 * next waiting one, accepts it if it is close enough at a few samples, and otherwise puts a node
 * halfway and tries the nearer half first. hermiteSpline then turns the accepted nodes into knots
 * and control points. A node carries two derivatives, so that the spans on either side can be
 * changed independently.
 */
#include "nurbs/fitting/hermite.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/vectors.h"

namespace nurbs {
namespace {

// Needs b.t > a.t, since the share s is a quotient by their distance. Halfway, s and r are 0.5, so
// both places count one half and the derivatives add length / 8 * (a.after - b.before).
void cubicAt(const HermiteNode& a, const HermiteNode& b, double t, int dim, double* out) {
    const double length = b.t - a.t, s = (t - a.t) / length, r = 1 - s;
    const double atA = r * r * (1 + 2 * s), atB = s * s * (1 + 2 * r);
    for (int c = 0; c < dim; ++c)
        out[c] = atA * a.place[c] + atB * b.place[c] + length * s * r * (r * a.after[c] - s * b.before[c]);
}

/// Where a place runs infinitely fast for a moment, its derivatives next to that lead anywhere.
void straighten(HermiteNode& a, HermiteNode& b, int dim) {
    for (int c = 0; c < dim; ++c) a.after[c] = b.before[c] = (b.place[c] - a.place[c]) / (b.t - a.t);
}

/// Where a place leaves an end so fast that the cubic would run beyond the other one, and back. Directions stay.
void slowDown(HermiteNode& a, HermiteNode& b, int dim) {
    // An inner control point lies a third of the span times the derivative away from its end, so
    // this limit keeps it no farther off than the other end. Places 2 apart over a span of 0.5
    // allow a speed of 12; a derivative of length 24 is halved. Coinciding places allow none, and
    // both derivatives become zero.
    const double most = 3 * zq_v_dist(a.place, b.place, dim) / (b.t - a.t);
    for (double* const way : {a.after, b.before})
        if (const double speed = zq_v_len(way, dim); speed > most)
            for (int c = 0; c < dim; ++c) way[c] *= most / speed;
}

/// Of the derivatives' length: those of smooth functions agree better on both sides.
constexpr double kSameDirection = 1e-9;

bool isCorner(const HermiteNode& node, int dim) {
    double off = 0, size = 0;
    for (int c = 0; c < dim; ++c) {
        off = std::max(off, std::abs(node.after[c] - node.before[c]));
        size = std::max({size, std::abs(node.after[c]), std::abs(node.before[c])});
    }
    return off > kSameDirection * size;
}

}  // namespace

zq_spline* hermiteSpline(const std::vector<HermiteNode>& nodes, int dim) {
    if (nodes.size() < 2) return nullptr;
    std::vector<double> knots(3, nodes.front().t), cvs(nodes.front().place, nodes.front().place + dim);
    for (size_t i = 1; i < nodes.size(); ++i) {
        const HermiteNode &a = nodes[i - 1], &b = nodes[i];
        const double third = (b.t - a.t) / 3;
        for (int c = 0; c < dim; ++c) cvs.push_back(a.place[c] + third * a.after[c]);
        for (int c = 0; c < dim; ++c) cvs.push_back(b.place[c] - third * b.before[c]);
        // At a smooth node the place lies between its two neighbouring control points in the ratio
        // of the spans, so a double knot implies it. A corner has to store it and takes a triple
        // knot. Three smooth nodes give 6 control points, 8 knots and 3 spans, one of them empty.
        const bool isLast = i + 1 == nodes.size(), hasPlace = isLast || isCorner(b, dim);
        if (hasPlace) cvs.insert(cvs.end(), b.place, b.place + dim);
        knots.insert(knots.end(), hasPlace ? 3 : 2, b.t);
    }
    const int spans = static_cast<int>(cvs.size()) / dim - 3;
    zq_spline* spline = zq_bld_bs(dim, nullptr, nullptr, 0, 3, spans, 0, ZQ_FORM_OPEN);
    if (spline) spline->knots = std::move(knots), spline->cvs = std::move(cvs);
    return spline;
}

zq_spline* hermiteFit(const HermiteTask& task, double* reached) {
    constexpr size_t kMostNodes = 20000;
    if (task.breaks.size() < 2) return nullptr;
    const size_t most = task.spans > 0 ? std::min<size_t>(task.spans + 1, kMostNodes) : kMostNodes;
    const double shortest = kSameParameter * (task.breaks.back() - task.breaks.front());

    // Close enough together to see a bend in the middle of nowhere, as where a foot passes a knot of its surface
    constexpr std::array kShares = {0.5, 0.35, 0.65, 0.2, 0.8};
    const auto isClose = [&](const HermiteNode& a, const HermiteNode& b) {
        return std::ranges::all_of(kShares, [&](double share) {
            double place[3];
            const double t = a.t + share * (b.t - a.t);
            cubicAt(a, b, t, task.dim, place);
            return task.off(t, place) <= task.tolerance;
        });
    };

    // Accepted nodes ascend in `nodes`; `waiting` is a stack with the nearest one on top, so a
    // halved span is finished before anything behind it is looked at.
    std::vector<HermiteNode> nodes(1), waiting;
    const auto giveUp = [&] {
        if (reached) *reached = nodes.back().t;
        return nullptr;
    };
    nodes[0].t = task.breaks[0];
    if (!task.at(task.breaks[0], nullptr, nodes[0])) return giveUp();
    for (size_t next = 1; next < task.breaks.size() || !waiting.empty();) {
        if (waiting.empty()) {
            waiting.emplace_back();
            if (!task.at(task.breaks[next++], nodes.back().place, waiting.back())) return giveUp();
        }
        // Copies, because slowing down depends on the span: when it is halved, the shorter one
        // must start from the derivatives as given.
        HermiteNode a = nodes.back(), b = waiting.back();
        if (task.runsOn) slowDown(a, b, task.dim);
        if (b.t - a.t < shortest && !isClose(a, b)) {
            straighten(a, b, task.dim);
            if (!isClose(a, b)) return giveUp();
        }
        if (isClose(a, b)) {
            if (nodes.size() >= most) return giveUp();
            nodes.back() = a, nodes.push_back(b);
            waiting.pop_back();
            continue;
        }
        HermiteNode middle;
        double place[3];
        const double t = 0.5 * (a.t + b.t);
        cubicAt(a, b, t, task.dim, place);
        // Each waiting node will be accepted in the end, so both lists count towards the limit
        // before another one is added.
        if (nodes.size() + waiting.size() >= most || !task.at(t, place, middle)) return giveUp();
        waiting.push_back(middle);
    }
    return hermiteSpline(nodes, task.dim);
}

}  // namespace nurbs
