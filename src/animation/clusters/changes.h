// What this room's files share: how members come and go, and how others hear of vertices that have moved by that.
#pragma once
#include <array>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "animation/clusters/moved_shapes.h"
#include "base/in_order.h"
#include "base/linear/matrix.h"
#include "scene/flags.h"
#include "scene/leaf_nodes.h"

namespace cl {

/// Notes which vertices other clusters move now, or which clusters have moved. When it ends, all are in their places, and
/// "dag_modified_geometry" is sent once for each node.
class Changes {
 public:
    Changes() = default;
    ~Changes();
    Changes(const Changes&) = delete;
    Changes& operator=(const Changes&) = delete;

    /// The cluster has another transform, or works in another way.
    void moved(const Cl_Cluster* cluster);
    /// It came into the scene, left it, or is at another place there.
    void foundMoversOf(const Cl_Cluster* cluster);
    /// The same for many: a shape that several of them move is looked at once.
    void foundMoversOf(std::span<Cl_Cluster* const> clusters);
    /// It has become a member, or is none any more: a vertex, or all below a node.
    void foundMoversOf(int kind, void* item);
    /// The node is at another place.
    void foundMovers(Dag_node* node);
    /// Other numbers are to be applied to vertices, of a node or alone.
    void placed(Dag_node* node) { m_nodes.insert(node); }
    void placed(int kind, void* vertex);

    /// Whether what is heard of the node was just sent from here. Handlers that come later may edit it.
    static bool hasTold(const Dag_node* node) { return s_told == node && std::exchange(s_told, nullptr); }
    /// While one lives, changes are part of what others are hearing of just now.
    struct Answer {
        Answer() : outer(std::exchange(s_answering, true)) {}
        ~Answer() { s_answering = outer; }
        const bool outer;
    };

 private:
    SetInOrder<Dag_node*> m_nodes;          ///< to be evaluated
    SetInOrder<Dag_node*> m_verticesMoved;  ///< single ones, by now
    static inline const Dag_node* s_told = nullptr;
    static inline bool s_answering = false;
};

// ---- Members, without undo

/// Makes the record a member of its cluster, and of the item's clusters; and the way back.
void hang(Cl_Cluster_node* member);
void unhang(Cl_Cluster_node* member);
void freeMember(Cl_Cluster_node* member);
/// Undoable. Nobody is asked whether they can come in: cluster, kind and item count.
void addMembers(const std::vector<Cl_Cluster_node>& wanted);
/// Items that leave the scene wait in their clusters for their return.
void restMembersOf(Dag_node* node, bool rest);
void restMembersOf(int kind, const void* vertex, bool rest);

// ---- What is kept for vertices and nodes. Undoable

struct Vertex {
    int kind;
    void* vertex;
};
template <class Visit>
void eachRecord(const Vertex& each, Visit visit) {
    visit(each.vertex);
}
/// Calls `visit(kind, vertex)` for a vertex, or for all below a node that clusters know. Of a cluster's node these are those that the
/// cluster moves. Each comes once.
template <class Visit>
void forEachVertexOf(int kind, void* item, Visit visit) {
    if (kind != ITEM_NODE) return visit(kind, item);
    std::set<const void*> seen;
    bool isMixed = false;  // only then can one come twice
    DAG_for_each_below(static_cast<Dag_node*>(item),
                       [&](const Dag_node* node) { isMixed = isMixed || DAG_get_cluster(node); });
    const auto visitOnce = [&](int vertexKind, void* vertex) {
        if (!isMixed || seen.insert(vertex).second) visit(vertexKind, vertex);
    };
    DAG_for_each_below(static_cast<Dag_node*>(item), [&](const Dag_node* node) {
        if (CL_get_shape(node)) CL_for_each_vertex(node, visitOnce);
        const Cl_Cluster* cluster = DAG_get_cluster(node);
        if (!cluster) return;
        for (const auto& [age, shape] : cluster->shapes) {
            if (DAG_is_deleted(shape->node)) continue;
            CL_for_each_vertex(shape->node, [&](int vertexKind, void* vertex) {
                const Cl_Share* share = CL_find_share(CL_get_percent(vertexKind, vertex), cluster);
                if (share && share->acts) visitOnce(vertexKind, vertex);
            });
        }
    });
}

void setPercentages(Cl_Cluster* cluster, std::vector<Vertex> vertices, std::vector<double> percentages);
/// Where they are without clusters.
void setUnmoved(std::vector<Vertex> vertices, std::vector<std::array<double, 4>> places);

/// Where a node stood when a cluster came to it.
struct Frame {
    Dag_node* node;
    Cl_Cluster* cluster;
    qxLinear::AffineMatrix matrix;
};
template <class Visit>
void eachRecord(const Frame& frame, Visit visit) {
    visit(frame.node);
    visit(frame.cluster);
}
void setFrames(std::vector<Frame> frames);

}  // namespace cl

/// Copies of members become members: copies.cpp.
void CL_connect_copies();
