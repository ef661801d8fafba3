// Control nodes. They are made for a whole record at once, the first time somebody asks for one, and brought up to
// date whenever the list is entered: the arrays of the record may have been edited, or moved, since.
#include <algorithm>
#include <mutex>
#include <unordered_set>

#include "nurbs/build.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/surfaces.h"

ZqNodeHooks zq_node_hooks;

namespace {

/// Nodes in blocks, so that they keep their address; `order` is the list, `spare` what edits gave back.
template <class Node>
struct NodeStore {
    std::vector<std::unique_ptr<Node[]>> blocks;
    std::vector<Node*> order;
    std::vector<Node*> spare;

    void provide(size_t count) {
        if (spare.size() >= count) return;
        const size_t missing = count - spare.size();
        blocks.push_back(std::make_unique<Node[]>(missing));
        for (size_t i = missing; i-- > 0;) spare.push_back(&blocks.back()[i]);
    }
    Node* take() {
        Node* node = spare.back();
        spare.pop_back();
        *node = Node{};
        return node;
    }
};

thread_local int quiet = 0;  // how many computations have asked for it

void report(zq_cnode* node) {
    if (quiet == 0 && zq_node_hooks.curveNodeDeleted) zq_node_hooks.curveNodeDeleted(node);
    if (zq_node_hooks.curveNodeFreed) zq_node_hooks.curveNodeFreed(node);
}
void report(zq_snode* node) {
    if (quiet == 0 && zq_node_hooks.surfaceNodeDeleted) zq_node_hooks.surfaceNodeDeleted(node);
    if (zq_node_hooks.surfaceNodeFreed) zq_node_hooks.surfaceNodeFreed(node);
}

/// Where each knot's value is kept: neighbours within the knot tolerance share the first one's.
std::vector<const double*> sharedKnots(const std::vector<double>& knots) {
    std::vector<const double*> shared(knots.size());
    for (size_t i = 0; i < knots.size(); ++i)
        shared[i] = i > 0 && knots[i] - *shared[i - 1] <= ZQ_tol_knot ? shared[i - 1] : &knots[i];
    return shared;
}

}  // namespace

void vo_zq_clear_callbacks() {
    ++quiet;
}
void vo_zq_set_callbacks() {
    if (quiet > 0) --quiet;
}

struct zq_cnodes : NodeStore<zq_cnode> {
    std::vector<double> knots;  ///< as the nodes last saw them
    const double* knotData = nullptr;
    const double* cvData = nullptr;
    int degree = 0, stride = 0;

    explicit zq_cnodes(zq_spline& s) { fit(s); }

    void insert(int at, int count) {
        provide(count);
        for (int i = 0; i < count; ++i) order.insert(order.begin() + at + i, take());
    }
    void remove(int at, int count) {
        for (int i = at; i < at + count; ++i) {
            report(order[i]);
            spare.push_back(order[i]);
        }
        order.erase(order.begin() + at, order.begin() + at + count);
    }
    void restore(const std::vector<zq_cnode*>& former) {
        const std::unordered_set<zq_cnode*> staying(former.begin(), former.end());
        const std::unordered_set<zq_cnode*> present(order.begin(), order.end());
        for (zq_cnode* node : order) {
            if (staying.contains(node)) continue;
            report(node);
            spare.push_back(node);
        }
        std::erase_if(spare, [&](zq_cnode* node) { return staying.contains(node); });
        for (zq_cnode* node : former)
            if (!present.contains(node)) *node = zq_cnode{};
        order = former;
    }
    void fit(zq_spline& s) {
        const bool current = order.size() == s.knots.size() && knotData == s.knots.data() &&
                             cvData == s.cvs.data() && degree == s.degree && stride == s.stride() &&
                             knots == s.knots;
        if (current) return;
        // Another degree shifts which node stands for which point.
        const int before = degree ? s.degree - degree : 0;
        if (before > 0) insert(0, before);
        if (before < 0) remove(0, std::min<int>(-before, order.size()));
        const int missing = static_cast<int>(s.knots.size()) - static_cast<int>(order.size());
        if (missing > 0) insert(order.size(), missing);
        if (missing < 0) remove(s.knots.size(), -missing);
        link(s);
    }
    void link(zq_spline& s) {
        const auto shared = sharedKnots(s.knots);
        for (size_t i = 0; i < order.size(); ++i) {
            zq_cnode& node = *order[i];
            node.prev = i > 0 ? order[i - 1] : nullptr;
            node.next = i + 1 < order.size() ? order[i + 1] : nullptr;
            node.knot = shared[i];
            node.spline = &s;
            const int point = static_cast<int>(i) - (s.degree - 1);
            node.Pw = point >= 0 && point < s.cvCount() ? s.cv(point) : nullptr;
        }
        knots = s.knots;
        knotData = s.knots.data();
        cvData = s.cvs.data();
        degree = s.degree, stride = s.stride();
    }
};

struct zq_snodes : NodeStore<zq_snode> {
    std::vector<double> knotsU, knotsV;
    const double* knotDataU = nullptr;
    const double* knotDataV = nullptr;
    const double* cvData = nullptr;
    int degreeU = 0, degreeV = 0, stride = 0;
    int columns = 0, rows = 0;  ///< `order` goes along u first

    explicit zq_snodes(zq_surface& s) { fit(s); }

    void insert(bool alongV, int at, int count) {
        const int newColumns = columns + (alongV ? 0 : count), newRows = rows + (alongV ? count : 0);
        provide(static_cast<size_t>(newColumns) * newRows - order.size());
        std::vector<zq_snode*> grid;
        grid.reserve(static_cast<size_t>(newColumns) * newRows);
        for (int j = 0; j < newRows; ++j)
            for (int i = 0; i < newColumns; ++i) {
                const int k = alongV ? j : i;
                const bool added = k >= at && k < at + count;
                const int shift = k >= at + count ? count : 0;
                const int oldI = alongV ? i : i - shift, oldJ = alongV ? j - shift : j;
                grid.push_back(added ? take() : order[static_cast<size_t>(oldJ) * columns + oldI]);
            }
        order.swap(grid), columns = newColumns, rows = newRows;
    }
    void remove(bool alongV, int at, int count) {
        std::vector<zq_snode*> grid;
        for (int j = 0; j < rows; ++j)
            for (int i = 0; i < columns; ++i) {
                const int k = alongV ? j : i;
                zq_snode* node = order[static_cast<size_t>(j) * columns + i];
                if (k < at || k >= at + count) {
                    grid.push_back(node);
                    continue;
                }
                report(node);
                spare.push_back(node);
            }
        order.swap(grid);
        (alongV ? rows : columns) -= count;
    }
    void exchangeDirections() {
        std::vector<zq_snode*> grid;
        grid.reserve(order.size());
        for (int i = 0; i < columns; ++i)
            for (int j = 0; j < rows; ++j) grid.push_back(order[static_cast<size_t>(j) * columns + i]);
        order.swap(grid);
        std::swap(columns, rows);
        std::swap(degreeU, degreeV);
    }
    void fitDirection(bool alongV, int oldDegree, const zq_surface::Direction& d) {
        int& size = alongV ? rows : columns;
        const int before = oldDegree ? d.degree - oldDegree : 0;
        if (before > 0) insert(alongV, 0, before);
        if (before < 0) remove(alongV, 0, std::min(-before, size));
        const int missing = static_cast<int>(d.knots.size()) - size;
        if (missing > 0) insert(alongV, size, missing);
        if (missing < 0) remove(alongV, static_cast<int>(d.knots.size()), -missing);
    }
    void fit(zq_surface& s) {
        const bool current = columns == static_cast<int>(s.u.knots.size()) &&
                             rows == static_cast<int>(s.v.knots.size()) && knotDataU == s.u.knots.data() &&
                             knotDataV == s.v.knots.data() && cvData == s.cvs.data() &&
                             degreeU == s.u.degree && degreeV == s.v.degree && stride == s.stride() &&
                             knotsU == s.u.knots && knotsV == s.v.knots;
        if (current) return;
        fitDirection(false, degreeU, s.u);
        fitDirection(true, degreeV, s.v);
        link(s);
    }
    void link(zq_surface& s) {
        const auto sharedU = sharedKnots(s.u.knots), sharedV = sharedKnots(s.v.knots);
        auto at = [&](int i, int j) -> zq_snode* {
            return i < 0 || j < 0 || i >= columns || j >= rows ? nullptr
                                                               : order[static_cast<size_t>(j) * columns + i];
        };
        for (int j = 0; j < rows; ++j)
            for (int i = 0; i < columns; ++i) {
                zq_snode& node = *at(i, j);
                node.prevu = at(i - 1, j), node.nextu = at(i + 1, j);
                node.prevv = at(i, j - 1), node.nextv = at(i, j + 1);
                node.knotu = sharedU[i], node.knotv = sharedV[j];
                node.surface = &s;
                const int u = i - (s.u.degree - 1), v = j - (s.v.degree - 1);
                const bool point = u >= 0 && v >= 0 && u < s.u.cvCount() && v < s.v.cvCount();
                node.Pw = point ? s.cv(u, v) : nullptr;
            }
        knotsU = s.u.knots, knotsV = s.v.knots;
        knotDataU = s.u.knots.data(), knotDataV = s.v.knots.data(), cvData = s.cvs.data();
        degreeU = s.u.degree, degreeV = s.v.degree, stride = s.stride();
    }
};

zq_spline::zq_spline() : zq_ob(ZqKind::Spline) {}

zq_spline::~zq_spline() {
    if (next) next->prev = prev;
    if (prev) prev->next = next;
    if (nodes) nodes->remove(0, static_cast<int>(nodes->order.size()));
    delete spanLengths.load();
}

zq_surface::zq_surface() : zq_ob(ZqKind::Surface) {}

zq_surface::~zq_surface() {
    if (nodes) nodes->remove(true, 0, nodes->rows);
}

namespace {

/// The record's nodes as its arrays are now. Null for a record without knots.
zq_cnodes* nodesOf(zq_spline* spline) {
    if (!spline || spline->knots.empty()) return nullptr;
    const ZqKernelLock lock;
    if (spline->nodes)
        spline->nodes->fit(*spline);
    else
        spline->nodes = std::make_unique<zq_cnodes>(*spline);
    return spline->nodes.get();
}

zq_snodes* nodesOf(zq_surface* surface) {
    if (!surface || surface->u.knots.empty() || surface->v.knots.empty()) return nullptr;
    const ZqKernelLock lock;
    if (surface->nodes)
        surface->nodes->fit(*surface);
    else
        surface->nodes = std::make_unique<zq_snodes>(*surface);
    return surface->nodes.get();
}

template <zq_snode* zq_snode::*Link>
zq_snode* endOfLine(zq_snode* node) {
    while (node && node->*Link) node = node->*Link;
    return node;
}

}  // namespace

zq_cnode* startt_node(zq_spline* spline) {
    const zq_cnodes* nodes = nodesOf(spline);
    return nodes ? nodes->order.front() : nullptr;
}

zq_cnode* endt_node(zq_spline* spline) {
    const zq_cnodes* nodes = nodesOf(spline);
    return nodes ? nodes->order.back() : nullptr;
}

zq_cnode* zq_first_cv_node(zq_spline* spline) {
    return zq_cv_node(spline, 0);
}

zq_cnode* zq_cv_node(zq_spline* spline, int i) {
    const zq_cnodes* nodes = nodesOf(spline);
    if (!nodes || i < 0 || i >= spline->cvCount()) return nullptr;
    const size_t place = static_cast<size_t>(i) + spline->degree - 1;
    return place < nodes->order.size() ? nodes->order[place] : nullptr;
}

int zq_cv_index(const zq_cnode* node) {
    if (!node || !node->Pw || !node->spline) return -1;
    return static_cast<int>((node->Pw - node->spline->cvs.data()) / node->spline->stride());
}

bool zq_cv_place(const zq_snode* node, int& i, int& j) {
    if (!node || !node->Pw || !node->surface) return false;
    const auto place = static_cast<int>((node->Pw - node->surface->cv(0, 0)) / node->surface->stride());
    i = place % node->surface->u.cvCount();
    j = place / node->surface->u.cvCount();
    return true;
}

zq_snode* zq_corner_node(zq_surface* surface) {
    return zq_cv_node(surface, 0, 0);
}

zq_snode* zq_cv_node(zq_surface* surface, int i, int j) {
    const zq_snodes* nodes = nodesOf(surface);
    if (!nodes || i < 0 || j < 0 || i >= surface->u.cvCount() || j >= surface->v.cvCount()) return nullptr;
    const int column = i + surface->u.degree - 1, row = j + surface->v.degree - 1;
    if (column >= nodes->columns || row >= nodes->rows) return nullptr;
    return nodes->order[static_cast<size_t>(row) * nodes->columns + column];
}

zq_snode* startu_node(zq_snode* node) {
    return endOfLine<&zq_snode::prevu>(node);
}
zq_snode* endu_node(zq_snode* node) {
    return endOfLine<&zq_snode::nextu>(node);
}
zq_snode* startv_node(zq_snode* node) {
    return endOfLine<&zq_snode::prevv>(node);
}
zq_snode* endv_node(zq_snode* node) {
    return endOfLine<&zq_snode::nextv>(node);
}

namespace nurbs {

void pointsInserted(zq_spline& spline, int at, int count) {
    if (!spline.nodes || count <= 0) return;
    const ZqKernelLock lock;
    spline.nodes->insert(at + spline.nodes->degree - 1, count);
    spline.nodes->stride = 0;  // the links have changed even where the arrays look the same
    spline.nodes->fit(spline);
}

void pointsRemoved(zq_spline& spline, int at, int count) {
    if (!spline.nodes || count <= 0) return;
    const ZqKernelLock lock;
    spline.nodes->remove(at + spline.nodes->degree - 1, count);
    spline.nodes->stride = 0;  // the links have changed even where the arrays look the same
    spline.nodes->fit(spline);
}

std::vector<zq_cnode*> nodeOrder(zq_spline& spline) {
    const zq_cnodes* nodes = nodesOf(&spline);
    return nodes ? nodes->order : std::vector<zq_cnode*>();
}

void restoreNodeOrder(zq_spline& spline, const std::vector<zq_cnode*>& order) {
    if (!spline.nodes || order.size() != spline.knots.size()) return;
    const ZqKernelLock lock;
    if (spline.nodes->order != order) spline.nodes->restore(order);
    spline.nodes->link(spline);
}

void rowsInserted(zq_surface& surface, bool alongV, int at, int count) {
    if (!surface.nodes || count <= 0) return;
    const ZqKernelLock lock;
    zq_snodes& nodes = *surface.nodes;
    nodes.insert(alongV, at + (alongV ? nodes.degreeV : nodes.degreeU) - 1, count);
    nodes.stride = 0;
    nodes.fit(surface);
}

void directionsExchanged(zq_surface& surface) {
    if (!surface.nodes) return;
    const ZqKernelLock lock;
    surface.nodes->exchangeDirections();
    surface.nodes->stride = 0;
    surface.nodes->fit(surface);
}

void rowsRemoved(zq_surface& surface, bool alongV, int at, int count) {
    if (!surface.nodes || count <= 0) return;
    const ZqKernelLock lock;
    zq_snodes& nodes = *surface.nodes;
    nodes.remove(alongV, at + (alongV ? nodes.degreeV : nodes.degreeU) - 1, count);
    nodes.stride = 0;
    nodes.fit(surface);
}

}  // namespace nurbs
