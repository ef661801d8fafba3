// Walks the control vertices of everything below a root: of curves, faces and surfaces, the vertices of polysets, and what
// the clusters on the way hold. What lies in an instanced group comes once, below the first instance.
#pragma once
#include <span>
#include <vector>

#include "scene/asks.h"
#include "scene/item_kinds.h"
#include "scene/walks/walkers.h"

struct PS_Vertex;

/// It stands on a vertex, or is at its end. The model stays as it is until the next step.
class DagCVWalker {
 public:
    DagCVWalker() = default;
    explicit DagCVWalker(Dag_node* root, bool walkRootSiblings = false, bool skipClusters = false) {
        start(root, walkRootSiblings, skipClusters);
    }
    void start(Dag_node* root, bool walkRootSiblings = false, bool skipClusters = false);
    bool notAtEnd() const { return m_kind != ITEM_NONE; }
    void next();

    /// ITEM_CURVE_CV, ITEM_SURFACE_CV or ITEM_MESH_VERTEX; 0 at the end.
    int32_t currentItemType() const { return m_kind; }
    Dag_node* currentNode() const { return m_node; }
    Spline_surface* currentSplineSurface() const { return m_ss; }
    zq_spline* currentZqSpline() const;
    zq_surface* currentZqSurface() const;
    PS_Polyset* currentPolyset() const { return DAG_get_polyset(m_node); }
    // Null where the current vertex is of another kind
    zq_cnode* currentZqSplineCV() const { return static_cast<zq_cnode*>(vertexOf(ITEM_CURVE_CV)); }
    zq_snode* currentZqSurfaceCV() const { return static_cast<zq_snode*>(vertexOf(ITEM_SURFACE_CV)); }
    PS_Vertex* currentPolysetVertex() const;

 private:
    /// The walk below the root, and one more for each node that a cluster holds.
    struct Frame {
        DagWalker walk;
        bool isDone = false;  ///< the current node has been looked at
        std::span<const DAG_ClusterMember> members = {};
        size_t item = 0;  ///< of the first of them
    };

    void open(Dag_node* node, bool walkRootSiblings);
    void findVertex();
    bool findInCluster(Frame& frame);
    bool enter(Dag_node* node);
    bool enterSpline(Spline_surface* ss);
    void stand(int32_t kind, Dag_node* node, void* vertex);
    void* vertexOf(int32_t kind) const { return m_kind == kind ? m_vertex : nullptr; }

    std::vector<Frame> m_frames;
    bool m_skipClusters = false;

    int32_t m_kind = ITEM_NONE;
    Dag_node* m_node = nullptr;
    Spline_surface* m_ss = nullptr;
    void* m_vertex = nullptr;   ///< null for the vertices of a polyset, which go by their numbers
    zq_snode* m_row = nullptr;  ///< where the row of a surface's vertex begins
    int m_index = 0;
};
