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

/// Vertices that clusters were given to, or others than before, are back where they were.
static void stayAt(std::vector<Cl_Place> places, std::vector<cl::Vertex> vertices) {
    for (size_t i = 0; i < vertices.size(); ++i) {
        const auto back = CL_item_cluster_matrix(vertices[i].kind, vertices[i].vertex).inverse();
        if (!back) return;
        places[i] = CL_moved(places[i], *back);
    }
    cl::setUnmoved(std::move(vertices), std::move(places));
}

std::function<bool(int, void*)> CL_legacy_of(int ownKind, void* own) {
    std::vector<CL_Following> clusters;
    for (Cl_Cluster* cluster : CL_clusters_of_item(ownKind, CL_canonical_item(ownKind, own)))
        clusters.push_back({cluster, CL_get_item_percent(cluster, ownKind, own), true});
    // Those that hold its node may move a vertex by less than the others.
    if (const Cl_Percent* percent = ownKind == ITEM_NODE ? nullptr : CL_get_percent(ownKind, own);
        percent && percent->isMoved())
        for (const Cl_Share& share : percent->mix->shares)
            if (share.acts && share.percentage != 1 &&
                std::ranges::find(clusters, share.cluster, &CL_Following::cluster) == clusters.end())
                clusters.push_back({share.cluster, share.percentage, false});
    if (clusters.empty()) return {};
    return [clusters](int kind, void* wanted) {
        void* item = CL_canonical_item(kind, wanted);
        if (!item) return false;
        const nesting::Postponed messages;
        std::vector<cl::Vertex> vertices;
        std::vector<Cl_Place> places;
        const auto note = [&](int vertexKind, void* vertex) {
            Cl_Place place;
            if (!MO_get_cv_hpos(vertex, vertexKind, place.data())) return;
            vertices.push_back({vertexKind, vertex}), places.push_back(place);
        };
        kind == ITEM_NODE ? CL_for_each_vertex(static_cast<Dag_node*>(item), note) : note(kind, item);
        bool isIn = false;
        for (const auto& [cluster, percentage, asMember] : clusters)
            isIn |= asMember ? CL_add_item_to_cluster(cluster, kind, item,
                                                      kind == ITEM_NODE ? 1 : percentage) != nullptr
                             : CL_set_item_percent(cluster, kind, item, percentage);
        if (isIn) stayAt(std::move(places), std::move(vertices));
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
    if (isMoved) stayAt({place}, {{kind, vertex}});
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
