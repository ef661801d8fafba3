// Control nodes by their place, for files that name many of them: finding a single one means a look at the whole curve.
#pragma once
#include <unordered_map>
#include <vector>

#include "files/native/interfaces.h"
#include "nurbs/records.h"

inline std::vector<zq_cnode*> controlNodes(zq_spline& spline) {
    std::vector<zq_cnode*> nodes;
    for (zq_cnode* node = zq_first_cv_node(&spline); node && node->Pw; node = node->next)
        nodes.push_back(node);
    return nodes;
}

/// Along u first.
inline std::vector<zq_snode*> controlNodes(zq_surface& surface) {
    std::vector<zq_snode*> nodes;
    for (zq_snode* row = zq_corner_node(&surface); row && row->Pw; row = row->nextv)
        for (zq_snode* node = row; node && node->Pw; node = node->nextu) nodes.push_back(node);
    return nodes;
}

/// Those of the objects in a file that is being read, which nobody edits meanwhile: `read.with<hpfControlNodes>()`.
class hpfControlNodes {
 public:
    explicit hpfControlNodes(hpfReadInterface&) {}

    /// Null for a place that isn't there.
    zq_cnode* at(zq_spline* spline, int i, int) {
        return spline && i >= 0 && i < spline->cvCount() ? find(m_splines, *spline, i) : nullptr;
    }
    zq_snode* at(zq_surface* surface, int i, int j) {
        const bool isThere =
            surface && i >= 0 && j >= 0 && i < surface->u.cvCount() && j < surface->v.cvCount();
        return isThere ? find(m_surfaces, *surface, i + static_cast<size_t>(j) * surface->u.cvCount())
                       : nullptr;
    }

 private:
    template <class Node, class Object>
    static Node* find(std::unordered_map<const Object*, std::vector<Node*>>& known, Object& object,
                      size_t place) {
        std::vector<Node*>& nodes = known[&object];
        if (nodes.empty()) nodes = controlNodes(object);
        return place < nodes.size() ? nodes[place] : nullptr;
    }

    std::unordered_map<const zq_spline*, std::vector<zq_cnode*>> m_splines;
    std::unordered_map<const zq_surface*, std::vector<zq_snode*>> m_surfaces;
};
