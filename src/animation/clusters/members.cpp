// Who is in a cluster, and by what percentage it follows.
#include <algorithm>
#include <cmath>
#include <set>

#include "animation/channels.h"
#include "animation/clusters/changes.h"
#include "animation/clusters/moved_shapes.h"
#include "base/os/memory.h"
#include "events/deletions.h"
#include "events/events.h"
#include "geometry/control_vertices.h"
#include "scene/asks.h"
#include "scene/flags.h"
#include "scene/hanging/hangers.h"
#include "scene/leaf_nodes.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/vertices.h"
#include "system/nesting.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::runCommand;
using qxHearthBase::TouchedAll;

using Clusters = std::vector<Cl_Cluster*>;

// ---- Questions

namespace {

/// Clusters that a search finds, each once. One search has to end before the next begins.
class Found {
 public:
    void add(Cl_Cluster* cluster) {
        if (std::exchange(cluster->search, m_number) != m_number) all.push_back(cluster);
    }
    Clusters all;

 private:
    static inline uint64_t s_last = 0;
    const uint64_t m_number = ++s_last;
};

void sort(Clusters& clusters) {
    const auto isNewer = [](const Cl_Cluster* a, const Cl_Cluster* b) { return a->age > b->age; };
    if (!std::ranges::is_sorted(clusters, isNewer)) std::ranges::sort(clusters, isNewer);
}

Dag_node* nodeOf(int kind, const void* item) {
    return kind == ITEM_NODE ? static_cast<Dag_node*>(const_cast<void*>(item))
                             : MO_get_item_dag_node(kind, item);
}

}  // namespace

void* CL_canonical_item(int kind, void* item) {
    if (kind == ITEM_NODE) return item;
    if (!item || (kind != ITEM_CURVE_CV && kind != ITEM_SURFACE_CV)) return nullptr;
    const Dag_node* node = MO_get_item_dag_node(kind, item);
    return CL_can_move(node) ? MO_cv_canonical_item(kind, item, node) : nullptr;
}

Clusters CL_clusters_of_item(int kind, const void* item) {
    Clusters clusters;
    for (const Cl_Cluster_node* member = CL_item_memberships(kind, item); member; member = member->nextOfItem)
        if (member->cluster->isListed && !member->isResting) clusters.push_back(member->cluster);
    sort(clusters);
    return clusters;
}

Cl_Cluster_node* CL_find_member(const Cl_Cluster* cluster, int kind, const void* item) {
    Cl_Cluster_node* member = cluster ? CL_item_memberships(kind, item) : nullptr;
    while (member && member->cluster != cluster) member = member->nextOfItem;
    return member;
}

Clusters CL_clusters_over(const Dag_node* node) {
    Found clusters;
    const auto addThoseOver = [&](const Dag_node* lowest) {
        for (const Dag_node* each = lowest; each; each = each->parent)
            for (const Dag_node* one = DAG_get_first_instance(const_cast<Dag_node*>(each)); one;
                 one = one->nextInstance)
                if (one->hangers)
                    for (Cl_Cluster* cluster : CL_clusters_of_item(ITEM_NODE, one)) clusters.add(cluster);
    };
    addThoseOver(node);
    for (size_t i = 0; i < clusters.all.size(); ++i) addThoseOver(clusters.all[i]->node);
    sort(clusters.all);
    return std::move(clusters.all);
}

Clusters CL_clusters_in_branch(Dag_node* top) {
    Clusters clusters;
    if (top)
        DAG_for_each_below(top, [&](const Dag_node* node) {
            if (Cl_Cluster* cluster = DAG_get_cluster(node)) clusters.push_back(cluster);
        });
    return clusters;
}

// ---- Who can come in

namespace {

/// All that move the item or something below it.
Clusters clustersAround(int kind, void* item) {
    const Clusters over = CL_clusters_over(nodeOf(kind, item));
    Found clusters;
    for (Cl_Cluster* cluster : over) clusters.add(cluster);
    if (kind != ITEM_NODE) {
        if (const Cl_Percent* percent = CL_get_percent(kind, item); percent && percent->mix)
            for (const Cl_Share& share : percent->mix->shares)
                if (share.acts) clusters.add(share.cluster);
        return std::move(clusters.all);
    }
    DAG_for_each_below(static_cast<Dag_node*>(item), [&](const Dag_node* node) {
        if (node->hangers) {
            for (Cl_Cluster* cluster : CL_clusters_of_item(ITEM_NODE, node)) clusters.add(cluster);
            if (const Cl_Shape* shape = CL_get_shape(node))
                for (const Cl_Pre_tm& frame : shape->frames)
                    if (frame.vertices) clusters.add(frame.cluster);
        }
        if (!DAG_get_cluster(node)) return;
        cl::forEachVertexOf(ITEM_NODE, const_cast<Dag_node*>(node), [&](int vertexKind, void* vertex) {
            for (const Cl_Share& share : CL_get_percent(vertexKind, vertex)->mix->shares)
                if (share.acts) clusters.add(share.cluster);
        });
    });
    return std::move(clusters.all);
}

/// Whether what moves the node moves one of the clusters' nodes.
bool leadsTo(Dag_node* node, const Clusters& clusters) {
    std::vector<Dag_node*> open = {node};
    std::set<const Cl_Cluster*> seen;
    while (!open.empty()) {
        Dag_node* top = open.back();
        open.pop_back();
        for (const Cl_Cluster* cluster : CL_clusters_in_branch(top)) {
            if (std::ranges::find(clusters, cluster) != clusters.end()) return true;
            if (!seen.insert(cluster).second) continue;
            for (const Cl_Cluster_node* member = cluster->members; member; member = member->next)
                if (member->kind == ITEM_NODE) open.push_back(static_cast<Dag_node*>(member->item));
        }
    }
    return false;
}

bool holds(Dag_node* top, DagType type) {
    bool found = false;
    DAG_for_each_below(top, [&](const Dag_node* node) { found = found || DAG_get_type(node) == type; });
    return found;
}

}  // namespace

CL_Refusal CL_refuses(const Cl_Cluster* cluster, int kind, void* wanted) {
    void* item = cluster ? CL_canonical_item(kind, wanted) : nullptr;
    Dag_node* node = item ? nodeOf(kind, item) : nullptr;
    if (!node || DAG_is_deleted(node) || holds(node, DAG_CURVE_2)) return CL_Refusal::Kind;
    if (sceneAsks.hasHistory(node)) return CL_Refusal::History;

    if (kind == ITEM_NODE && leadsTo(node, {const_cast<Cl_Cluster*>(cluster)})) return CL_Refusal::Circle;
    const Clusters present = clustersAround(kind, item);
    Clusters enclosing = CL_clusters_over(cluster->node);
    enclosing.push_back(const_cast<Cl_Cluster*>(cluster));
    if (std::ranges::find_first_of(present, enclosing) != present.end()) return CL_Refusal::IsMoved;
    const bool isTaken =
        cluster->isExclusive ? !present.empty() : std::ranges::any_of(present, &Cl_Cluster::isExclusive);
    return isTaken ? CL_Refusal::Exclusive : CL_Refusal::None;
}

bool CL_new_hierarchy_causes_cycle(const Dag_node* group, Dag_node* node) {
    if (!group || !node || CL_clusters_in_branch(node).empty()) return false;
    return leadsTo(node, CL_clusters_over(group));
}

// ---- Coming and going

namespace {

/// A member with what else has to be there for it.
struct Membership {
    Cl_Cluster_node* member;
};
template <class Visit>
void eachRecord(const Membership& each, Visit visit) {
    visit(each.member);
    visit(each.member->cluster);
    if (each.member->kind == ITEM_NODE)
        visit(static_cast<Dag_node*>(each.member->item));
    else
        visit(each.member->item);
}

class MembersCommand final : public ModelCommand<MembersCommand> {
 public:
    MembersCommand(qxUndo::Group* group, std::vector<Membership> members, bool adds)
        : ModelCommand(group), m_members(this, std::move(members)), m_adds(adds) {}
    ~MembersCommand() override {
        if (m_adds ? !lastWasUndoIt() : !lastWasDoIt()) return;
        for (const Membership& each : *m_members) cl::freeMember(each.member);
    }
    bool apply() override { return change(m_adds); }
    bool undo() override { return change(!m_adds); }
    size_t getNumBytesUsed() const override {
        return sizeof(*this) + m_members->size() * (sizeof(Membership) + sizeof(Cl_Cluster_node));
    }

 private:
    bool change(bool add) {
        {
            cl::Changes changes;
            for (const auto& [member] : *m_members) {
                if (!add) api_notify_cluster_member_deleted(member);
                add ? cl::hang(member) : cl::unhang(member);
                changes.foundMoversOf(member->kind, member->item);
            }
        }
        const Cl_Cluster* told = nullptr;
        for (const auto& [member] : *m_members)
            if (const Cl_Cluster* cluster = member->cluster; std::exchange(told, cluster) != cluster)
                MSG_send_cl_member_modified(cluster->node);
        return true;
    }

    TouchedAll<std::vector<Membership>> m_members;
    bool m_adds;
};

/// The cluster was here before: it comes anew, to where things stand now.
void refreshFrames(Cl_Cluster* cluster, int kind, void* item) {
    std::vector<cl::Frame> frames;
    const auto add = [&](Dag_node* node) {
        const Cl_Pre_tm* frame = CL_find_frame(CL_get_shape(node), cluster);
        if (frame && !frame->vertices) frames.push_back({node, cluster, MO_true_global_affine(node, true)});
    };
    if (kind == ITEM_NODE)
        DAG_for_each_below(static_cast<Dag_node*>(item), add);
    else
        add(nodeOf(kind, item));
    cl::setFrames(std::move(frames));
}

}  // namespace

void cl::addMembers(const std::vector<Cl_Cluster_node>& wanted) {
    std::vector<Membership> members;
    for (const Cl_Cluster_node& each : wanted) {
        auto* member = qx::newRecord<Cl_Cluster_node>();
        member->cluster = each.cluster, member->kind = each.kind, member->item = each.item;
        members.push_back({member});
    }
    if (!members.empty()) runCommand<MembersCommand>(std::move(members), true);
}

Cl_Cluster_node* CL_add_item_to_cluster(Cl_Cluster* cluster, int kind, void* wanted, double percentage) {
    if (CL_refuses(cluster, kind, wanted) != CL_Refusal::None) return nullptr;
    const qxHearthBase::RecordsStay stay;
    void* item = CL_canonical_item(kind, wanted);
    refreshFrames(cluster, kind, item);
    std::vector<Cl_Cluster_node> members = {{.cluster = cluster, .kind = kind, .item = item}};
    if (kind == ITEM_NODE && DAG_is_instanced(static_cast<Dag_node*>(item))) {
        members.clear();
        for (Dag_node* node = DAG_get_first_instance(static_cast<Dag_node*>(item)); node;
             node = node->nextInstance)
            members.push_back({.cluster = cluster, .kind = kind, .item = node});
    }
    cl::addMembers(members);
    CL_set_item_percent(cluster, kind, item, percentage);
    return CL_find_member(cluster, kind, item);
}

namespace {

/// The vertices of an item will be where they are now when the cluster has let go of it. Clusters that reach one in another way, too, go
/// on moving it.
void bake(Cl_Cluster* cluster, int kind, void* item, const std::vector<Membership>& ending) {
    Clusters reaching = CL_clusters_over(cluster->node);
    reaching.push_back(cluster);
    std::vector<cl::Vertex> vertices;
    std::vector<Cl_Place> places;
    std::vector<bool> rested;
    for (const Membership& each : ending) rested.push_back(std::exchange(each.member->isResting, true));
    const Dag_node* node = nullptr;
    Clusters over;
    cl::forEachVertexOf(kind, item, [&](int vertexKind, void* vertex) {
        const Cl_Percent* percent = CL_get_percent(vertexKind, vertex);
        if (!CL_find_share(percent, cluster)) return;
        if (const Dag_node* its = nodeOf(vertexKind, vertex); std::exchange(node, its) != its)
            over = CL_clusters_over(its);
        Clusters leaving = reaching;
        for (const Cl_Cluster* staying : CL_movers_of(vertexKind, vertex, over)) std::erase(leaving, staying);
        const auto back = CL_matrix_without(vertexKind, vertex, leaving).inverse();
        if (!back) return;
        vertices.push_back({vertexKind, vertex});
        places.push_back(CL_moved(percent->placed, *back));
    });
    for (size_t i = 0; i < ending.size(); ++i) ending[i].member->isResting = rested[i];
    cl::setUnmoved(std::move(vertices), std::move(places));
}

}  // namespace

bool CL_remove_item_from_cluster(Cl_Cluster* cluster, int kind, void* wanted, bool bakes) {
    void* item = CL_canonical_item(kind, wanted);
    if (!CL_find_member(cluster, kind, item)) return false;
    const nesting::Postponed messages;
    std::vector<Membership> members;
    if (kind == ITEM_NODE)
        for (Dag_node* node = DAG_get_first_instance(static_cast<Dag_node*>(item)); node;
             node = node->nextInstance) {
            if (Cl_Cluster_node* member = CL_find_member(cluster, kind, node)) members.push_back({member});
        }
    else
        members.push_back({CL_find_member(cluster, kind, item)});
    if (bakes) bake(cluster, kind, item, members);
    return runCommand<MembersCommand>(std::move(members), false);
}

int CL_remove_from_all_clusters(int kind, void* item, bool bakes) {
    int count = 0;
    for (Cl_Cluster* cluster : CL_clusters_of_item(kind, CL_canonical_item(kind, item)))
        count += CL_remove_item_from_cluster(cluster, kind, item, bakes);
    return count;
}

// ---- Percentages

bool CL_set_item_percent(Cl_Cluster* cluster, int kind, void* wanted, double percentage) {
    void* item = CL_canonical_item(kind, wanted);
    if (!cluster || !item || !std::isfinite(percentage)) return false;
    std::vector<cl::Vertex> vertices;
    bool isMoved = false;
    cl::forEachVertexOf(kind, item, [&](int vertexKind, void* vertex) {
        const Cl_Share* share = CL_find_share(CL_get_percent(vertexKind, vertex), cluster);
        isMoved = isMoved || share;
        if (share && share->percentage != percentage) vertices.push_back({vertexKind, vertex});
    });
    if (vertices.empty()) return isMoved;
    std::vector<double> percentages(vertices.size(), percentage);
    cl::setPercentages(cluster, std::move(vertices), std::move(percentages));
    return true;
}

double CL_get_item_percent(const Cl_Cluster* cluster, int kind, const void* wanted) {
    void* item = CL_canonical_item(kind, const_cast<void*>(wanted));
    if (!item) return 0;
    const Cl_Share* found = nullptr;
    cl::forEachVertexOf(kind, item, [&](int vertexKind, void* vertex) {
        if (!found) found = CL_find_share(CL_get_percent(vertexKind, vertex), cluster);
    });
    return found ? found->percentage : 0;
}

// ---- For other rooms

bool CL_is_item_in_animated_cluster(int kind, void* item) {
    return std::ranges::any_of(clustersAround(kind, CL_canonical_item(kind, item)),
                               [](const Cl_Cluster* cluster) {
                                   return AI_anim_node({ITEM_NODE, cluster->node}) != nullptr;
                               });
}

void Cl_walk_cluster_leafs(Dag_node* clusterNode, void (*visit)(Dag_node* node, void* data), void* data) {
    const Cl_Cluster* cluster = DAG_get_cluster(clusterNode);
    if (!cluster) return;
    std::vector<Dag_node*> nodes;
    for (const auto& [number, shape] : cluster->shapes)
        if (CL_find_frame(shape, cluster)->vertices && !DAG_is_deleted(shape->node))
            nodes.push_back(shape->node);
    for (Dag_node* node : nodes) visit(node, data);
}

std::span<const DAG_ClusterMember> CL_members_of_node(const Dag_node* clusterNode) {
    Cl_Cluster* cluster = DAG_get_cluster(clusterNode);
    if (!cluster) return {};
    if (cluster->isTold) {
        // A shape goes over to another instance when its node is freed.
        for (DAG_ClusterMember& each : cluster->told)
            if (each.kind != ITEM_NODE) each.node = nodeOf(each.kind, each.items.front());
        return cluster->told;
    }
    std::map<std::pair<int, Dag_node*>, size_t> places;
    cluster->told.clear();
    for (const Cl_Cluster_node* member = cluster->members; member; member = member->next) {
        Dag_node* node = member->kind == ITEM_NODE ? nullptr : nodeOf(member->kind, member->item);
        const auto [place, isNew] = places.emplace(std::pair(member->kind, node), cluster->told.size());
        if (isNew) cluster->told.push_back({member->kind, node, {}});
        cluster->told[place->second].items.push_back(member->item);
    }
    cluster->isTold = true;
    return cluster->told;
}

void CL_exchange_items(int kind, void* a, void* b) {
    for (const HangerType type : {HL_CLUSTER_MEMBER, HL_CLUSTER_PERCENT}) {
        Hanger *ofA = MO_find_hanger(MO_get_hanger_list(kind, a), type),
               *ofB = MO_find_hanger(MO_get_hanger_list(kind, b), type);
        const auto pass = [=](Hanger* hanger, void* from, void* to) {
            if (!hanger) return;
            MO_set_hanger_list(MO_unlink_hanger(MO_get_hanger_list(kind, from), hanger), from, kind);
            MO_set_hanger_list(MO_hanger_insert_sorted(MO_get_hanger_list(kind, to), hanger), to, kind);
        };
        pass(ofA, a, b);
        pass(ofB, b, a);
    }
    for (void* item : {a, b})
        for (Cl_Cluster_node* each = CL_item_memberships(kind, item); each; each = each->nextOfItem) {
            each->item = item;
            each->cluster->isTold = false;
        }
    for (void* item : {a, b})
        if (Cl_Shape* shape = CL_get_shape(nodeOf(kind, item))) shape->isStale = true;
}
