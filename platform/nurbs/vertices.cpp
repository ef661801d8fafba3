#include "nurbs/vertices.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <unordered_set>

#include "nurbs/build.h"
#include "nurbs/node_store.h"
#include "nurbs/numbers/tolerances.h"

namespace nurbs {

// ---- One direction

namespace {

/// A vertex, and the parameter around which it shapes the curve: the mean of its knots.
struct Weight {
    double at;
    int vertex;
};

std::pair<double, double> domainOf(const KnotRow& row) {
    return {row.knots[row.degree - 1], row.knots[row.degree - 1 + row.spans()]};
}

/// Each vertex once, in the order of the parameters.
std::vector<Weight> weightsOf(const KnotRow& row) {
    const int spans = row.spans(), count = row.isPeriodic ? std::min(spans, row.points()) : row.points();
    const auto [start, end] = domainOf(row);
    std::vector<Weight> weights(count);
    for (int i = 0; i < count; ++i) {
        double at = std::accumulate(&row.knots[i], &row.knots[i] + row.degree, 0.0) / row.degree;
        if (row.isPeriodic && at < start) at += end - start;
        weights[i] = {at, i};
    }
    if (!std::ranges::is_sorted(weights, {}, &Weight::at)) std::ranges::stable_sort(weights, {}, &Weight::at);
    return weights;
}

/// The nearest vertex for each of many places, which ascend. Of those at one place it is the first.
class Nearest {
 public:
    explicit Nearest(const std::vector<Weight>& weights) : m_weights(weights) {}
    size_t operator()(double at) {
        for (; m_next < m_weights.size() && m_weights[m_next].at < at; ++m_next)
            if (m_next == 0 || m_weights[m_next].at != m_weights[m_before].at) m_before = m_next;
        if (m_next == m_weights.size()) return m_next - 1;
        const bool before = m_next && at - m_weights[m_before].at < m_weights[m_next].at - at;
        return before ? m_before : m_next;
    }

 private:
    const std::vector<Weight>& m_weights;
    size_t m_next = 0;    ///< the first that isn't in front of the place
    size_t m_before = 0;  ///< the first of those that lie nearest in front of it
};

/// Pairs of vertices that are each other's nearest, and between these the others in their order.
std::vector<int> follow(const KnotRow& before, const KnotRow& after) {
    std::vector<Weight> old = weightsOf(before);
    const std::vector<Weight> now = weightsOf(after);
    std::vector<int> former(after.points(), -1);
    // Without multiple knots at the ends, the first and last vertices lie a little outside of the curve.
    const auto [oldStart, oldEnd] = domainOf(before);
    const auto [start, end] = domainOf(after);
    const double first = std::min(start, now.front().at) - ZQ_tol_knot,
                 last = std::max(end, now.back().at) + ZQ_tol_knot;
    std::erase_if(old, [&](const Weight& each) {
        const double at = std::min(std::max(each.at, oldStart), oldEnd);
        return at < first || at > last;
    });
    if (old.empty()) return former;

    size_t i = 0, j = 0;  // the first of both that have no partner yet
    const auto pairBetween = [&](size_t endI, size_t endJ) {
        for (; i < endI && j < endJ; ++i, ++j) former[now[j].vertex] = old[i].vertex;
    };
    Nearest nearestOld(old), nearestNow(now);
    for (size_t k = 0; k < now.size(); ++k) {
        const size_t partner = nearestOld(now[k].at);
        if (partner < i || nearestNow(old[partner].at) != k) continue;
        pairBetween(partner, k);
        former[now[k].vertex] = old[partner].vertex;
        i = partner + 1, j = k + 1;
    }
    pairBetween(old.size(), now.size());
    return former;
}

/// For each vertex its former number.
std::vector<int> formerVertices(const KnotRow& before, const KnotRow& after, Vertices report, int gone) {
    std::vector<int> former(std::max(after.points(), 0), -1);
    const bool canFollow = before.spans() > 0 && after.spans() > 0;
    if (report == Vertices::Follow && !canFollow) report = Vertices::Keep;  // a lone point has no stretch
    const int count = before.points(), once = before.isPeriodic && canFollow ? before.spans() : count;
    for (int i = 0; i < static_cast<int>(former.size()) && i < count; ++i) {
        if (report == Vertices::Keep) former[i] = gone >= 0 && i >= gone % once ? i + 1 : i;
        if (report == Vertices::Reverse) former[i] = (count - 1 - i) % once;
    }
    if (report == Vertices::Follow) former = follow(before, after);
    if (!after.isPeriodic || !canFollow) return former;
    // The vertices that are repeated at the end
    for (size_t i = after.spans(); i < former.size(); ++i) {
        const int first = former[i - after.spans()], repeated = first + before.spans();
        former[i] = before.isPeriodic && first >= 0 && repeated < count ? repeated : -1;
    }
    return former;
}

}  // namespace

std::vector<int> formerPlaces(const KnotRow& before, const KnotRow& after, Vertices report, int gone) {
    std::vector<int> places(after.knots.size(), -1);
    if (before.knots.empty()) return places;
    // Nodes in front of the first vertex stand for a knot alone.
    const int lead = std::max(after.degree - 1, 0), formerLead = std::max(before.degree - 1, 0);
    for (int i = 0; i < lead; ++i) places[i] = std::max(i - lead + formerLead, -1);
    const std::vector<int> vertices = formerVertices(before, after, report, gone);
    for (size_t i = 0; i < vertices.size() && lead + i < places.size(); ++i)
        if (vertices[i] >= 0) places[lead + i] = formerLead + vertices[i];
    return places;
}

// ---- Edits

template <class Shape>
struct VertexEdit<Shape>::Before {
    std::unique_ptr<typename VertexTypes<Shape>::Store> nodes;
    std::pair<KnotRow, KnotRow> rows;
};

template <class Shape>
VertexEdit<Shape>::VertexEdit(Shape& shape) : m_shape(shape), m_before(std::make_unique<Before>()) {
    const ZqKernelLock lock;
    currentNodes(shape);
    m_before->rows = rowsOf(shape);
    m_before->nodes = std::move(shape.nodes);
}

template <class Shape>
VertexEdit<Shape>::~VertexEdit() {
    if (!m_before) return;
    m_shape.nodes = std::move(m_before->nodes);
    currentNodes(m_shape);  // an edit that failed may have left the points at another place in memory
}

namespace {

bool areInPlace(const std::vector<int>& former, size_t count) {
    if (former.size() != count) return false;
    for (size_t i = 0; i < count; ++i)
        if (former[i] != static_cast<int>(i)) return false;
    return true;
}

SurfaceReport both(CurveReport report) {
    return {report.u, Vertices::Keep, report.gone};
}
SurfaceReport both(SurfaceReport report) {
    return report;
}

}  // namespace

template <class Shape>
OtherNodes<Shape> VertexEdit<Shape>::report(Shape& changed, typename VertexTypes<Shape>::Report what,
                                            bool remembers) {
    const ZqKernelLock lock;
    const std::unique_ptr<Before> before = std::move(m_before);
    auto& nodes = before->nodes;
    const auto& [oldU, oldV] = before->rows;
    const auto [u, v] = rowsOf(changed);
    const std::vector<int> formerU = formerPlaces(oldU, u, both(what).u, both(what).goneU),
                           formerV = formerPlaces(oldV, v, both(what).v, both(what).goneV);
    const bool stay = areInPlace(formerU, oldU.knots.size()) && areInPlace(formerV, oldV.knots.size());
    if (!nodes && !stay && remembers) {
        nodes = std::make_unique<typename VertexTypes<Shape>::Store>();
        nodes->rearrange(std::vector<int>(oldU.knots.size(), -1), std::vector<int>(oldV.knots.size(), -1));
        nodes->u = oldU, nodes->v = oldV;
    }
    changed.nodes = std::move(nodes);
    OtherNodes<Shape> others;
    if (!changed.nodes) return others;
    if (!stay) {
        others.m_pool = changed.nodes->pool;
        others.m_order = changed.nodes->order;
        others.m_waiting = changed.nodes->rearrange(formerU, formerV);
    }
    linkNodes(*changed.nodes, changed);
    return others;
}

// ---- Undo

template <class Shape>
OtherNodes<Shape>::~OtherNodes() {
    if (!m_pool) return;
    const ZqKernelLock lock;
    dropNodes(*m_pool, m_waiting);
    dropNodes(*m_pool, m_between);
}

template <class Shape>
void OtherNodes<Shape>::exchange(Shape& shape) {
    if (m_order.empty()) return;
    const ZqKernelLock lock;
    const auto [u, v] = rowsOf(shape);
    const bool isOther = shape.nodes && shape.nodes->pool != m_pool;
    if (isOther || m_order.size() != u.knots.size() * v.knots.size()) return;  // somebody took the shape away
    if (!shape.nodes) {
        shape.nodes = std::make_unique<typename VertexTypes<Shape>::Store>();
        shape.nodes->pool = m_pool;
    }
    std::vector<Node*> present = std::exchange(shape.nodes->order, std::move(m_order));

    // Changes that nobody recorded may have given nodes back, and another vertex may have taken them: new ones stand in for them.
    std::unordered_set<Node*> known(present.begin(), present.end());
    known.insert(m_waiting.begin(), m_waiting.end());
    std::vector<Node**> lost;
    for (Node*& node : shape.nodes->order)
        if (!known.contains(node)) lost.push_back(&node);
    m_pool->provide(lost.size());
    for (Node** place : lost) *place = m_pool->take();

    const std::unordered_set<Node*> staying(shape.nodes->order.begin(), shape.nodes->order.end());
    m_returned = std::move(m_waiting);
    m_waiting.clear();
    std::ranges::copy_if(present, std::back_inserter(m_waiting),
                         [&](Node* node) { return !staying.contains(node); });
    m_order = std::move(present);
    linkNodes(*shape.nodes, shape);
}

template <class Shape>
void OtherNodes<Shape>::exchange(Shape& shape, Shape& former) {
    shape.nodes = std::move(former.nodes);
    exchange(shape);
    currentNodes(shape);  // also where both states have the same ones, they are the shape's now
}

template <class Shape>
bool OtherNodes<Shape>::goOn(OtherNodes& next) {
    if (next.areTheSame()) return true;
    if (!areTheSame() && m_pool != next.m_pool) return false;
    if (areTheSame()) m_order = std::move(next.m_order);
    m_pool = std::move(next.m_pool);
    if (next.m_waiting.empty()) return true;
    const std::unordered_set<Node*> former(m_order.begin(), m_order.end());
    for (Node* node : next.m_waiting) (former.contains(node) ? m_waiting : m_between).push_back(node);
    return true;
}

template <class Shape>
void OtherNodes<Shape>::announce() {
    for (Node* node : m_waiting) tellDeleted(node);
    for (Node* node : std::exchange(m_returned, {})) tellReturned(node);
}

template class OtherNodes<zq_spline>;
template class OtherNodes<zq_surface>;
template class VertexEdit<zq_spline>;
template class VertexEdit<zq_surface>;

}  // namespace nurbs
