#include "animation/clusters/passing.h"

#include <algorithm>

#include "animation/clusters/changes.h"
#include "geometry/control_vertices.h"
#include "scene/flags.h"
#include "scene/leaf_nodes.h"
#include "system/nesting.h"

namespace {

/// The percentages of all vertices of an item.
struct Percentages {
    Percentages(const Cl_Cluster* cluster, int kind, void* item) {
        cl::forEachVertexOf(kind, item, [&](int vertexKind, void* vertex) {
            const Cl_Share* share = CL_find_share(CL_get_percent(vertexKind, vertex), cluster);
            if (!share || share->percentage == 1) return;
            vertices.push_back({vertexKind, vertex});
            values.push_back(share->percentage);
        });
    }
    std::vector<cl::Vertex> vertices;
    std::vector<double> values;
};

}  // namespace

int CL_move_members(Cl_Cluster* from, Cl_Cluster* to, std::span<Cl_Cluster_node* const> members) {
    if (!from || !to || from == to) return static_cast<int>(members.size());
    std::vector<cl::Vertex> items;
    for (const Cl_Cluster_node* member : members) items.push_back({member->kind, member->item});
    const nesting::Postponed messages;
    int staying = 0;
    for (const auto& [kind, item] : items) {
        if (!CL_find_member(from, kind, item)) continue;  // went with another instance
        Percentages percentages(from, kind, item);
        CL_remove_item_from_cluster(from, kind, item);
        const bool hasMoved = CL_add_item_to_cluster(to, kind, item);
        if (!hasMoved) CL_add_item_to_cluster(from, kind, item), ++staying;
        cl::setPercentages(hasMoved ? to : from, std::move(percentages.vertices),
                           std::move(percentages.values));
    }
    return staying;
}

/// A vertex that clusters were given to, or others than before, is back where it was.
static void stayAt(const Cl_Place& place, int kind, void* vertex) {
    if (const auto back = CL_item_cluster_matrix(kind, vertex).inverse())
        cl::setUnmoved({{kind, vertex}}, {CL_moved(place, *back)});
}

std::function<bool(int, void*)> CL_legacy_of(int ownKind, void* own) {
    std::vector<std::pair<Cl_Cluster*, double>> clusters;
    for (Cl_Cluster* cluster : CL_clusters_of_item(ownKind, CL_canonical_item(ownKind, own)))
        clusters.emplace_back(cluster, CL_get_item_percent(cluster, ownKind, own));
    if (clusters.empty()) return {};
    return [clusters](int kind, void* wanted) {
        void* item = CL_canonical_item(kind, wanted);
        if (!item) return false;
        const nesting::Postponed messages;
        Cl_Place place;
        const bool isVertex = MO_get_cv_hpos(item, kind, place.data());
        bool isIn = false;
        for (const auto& [cluster, percentage] : clusters)
            isIn |= CL_add_item_to_cluster(cluster, kind, item, isVertex ? percentage : 1) != nullptr;
        if (isIn && isVertex) stayAt(place, kind, item);
        return isIn;
    };
}

bool CL_join_clusters_of(int kind, void* item, int neighbourKind, void* neighbour) {
    const auto join = item && neighbour ? CL_legacy_of(neighbourKind, neighbour) : nullptr;
    return join && join(kind, item);
}

void CL_follow(int kind, void* vertex, std::span<const CL_Following> clusters) {
    const nesting::Postponed messages;
    Cl_Place place;
    if (!MO_get_cv_hpos(vertex, kind, place.data())) return;
    bool isMoved = false;
    for (const auto& [cluster, percentage, asMember] : clusters)
        if (CL_find_share(CL_get_percent(kind, vertex), cluster))
            isMoved |= CL_set_item_percent(cluster, kind, vertex, percentage);
        else if (asMember && percentage != 0)
            isMoved |= CL_add_item_to_cluster(cluster, kind, vertex, percentage) != nullptr;
    if (isMoved) stayAt(place, kind, vertex);
}

// ---- What members hold

namespace {

std::vector<cl::Vertex> partsOf(Dag_node* node) {
    std::vector<cl::Vertex> parts;
    if (const Cl_Cluster* inner = DAG_get_cluster(node))
        for (const Cl_Cluster_node* each = inner->members; each; each = each->next)
            parts.push_back({each->kind, each->item});
    for (Dag_node* child = DAG_get_first_child(node); child; child = child->next)
        parts.push_back({ITEM_NODE, child});
    if (CL_can_move(node))
        CL_for_each_vertex(node, [&](int kind, void* vertex) { parts.push_back({kind, vertex}); });
    return parts;
}

void enter(Cl_Cluster* cluster, const std::vector<cl::Vertex>& items) {
    std::vector<Cl_Cluster_node> members;
    for (const auto& [kind, item] : items)
        members.push_back({.cluster = cluster, .kind = kind, .item = item});
    cl::addMembers(members);
}

}  // namespace

bool CL_expand_member(Cl_Cluster_node* member) {
    if (!member || member->kind != ITEM_NODE) return false;
    auto* node = static_cast<Dag_node*>(member->item);
    Cl_Cluster* cluster = member->cluster;
    const std::vector<cl::Vertex> parts = partsOf(node);
    if (parts.empty()) return false;
    const nesting::Postponed messages;
    CL_remove_item_from_cluster(cluster, ITEM_NODE, node);
    enter(cluster, parts);
    return true;
}

bool CL_contract_members(Cl_Cluster* cluster, Dag_node* parent) {
    const std::vector<cl::Vertex> parts = partsOf(parent);
    const auto isMember = [=](const cl::Vertex& part) {
        return CL_find_member(cluster, part.kind, part.vertex) != nullptr;
    };
    if (!cluster || parts.empty() || !std::ranges::all_of(parts, isMember)) return false;
    const nesting::Postponed messages;
    for (const auto& [kind, item] : parts) CL_remove_item_from_cluster(cluster, kind, item);
    std::vector<cl::Vertex> instances;
    for (Dag_node* node = DAG_get_first_instance(parent); node; node = node->nextInstance)
        instances.push_back({ITEM_NODE, node});
    enter(cluster, instances);
    return true;
}
