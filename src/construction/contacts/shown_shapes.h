// The curves and surfaces that the scene shows, by the places of their ends and corners.
#pragma once
#include <vector>

#include "base/box_tree.h"
#include "base/linear/points.h"
#include "scene/places/instance.h"

class ShownShapes {
 public:
    /// Templates are left out, and what symmetry shows a second time.
    ShownShapes();
    /// Those that have an end or a corner there, within the continuity gap. In the order of the scene.
    std::vector<const DagNodeInstance*> at(const qxLinear::Point& place) const;

 private:
    struct Corner {
        qxLinear::Point place;
        size_t shape;
    };
    std::vector<DagNodeInstance> m_shapes;
    std::vector<Corner> m_corners;
    qx::BoxTree m_tree;
};

/// In the world: a curve's two ends, or a surface's corners, those at the lowest v first.
std::vector<qxLinear::Point> MO_corners_of(const DagNodeInstance& shape);
