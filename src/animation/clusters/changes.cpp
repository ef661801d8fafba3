/*
 * Gathers the nodes whose vertices clusters now move differently, puts the vertices in place and
 * sends one message for each moved node when a Changes object ends. Beside it stand the lists that
 * join members to clusters and items, and undoable commands that swap percentages, unmoved places
 * and frames. A command swaps first and lets its local Changes evaluate and report after the last
 * swap. A member is in two lists at once, its cluster's active or resting one and a chain that
 * starts at a hanger on its item; hang and unhang keep both in step.
 */
#include "animation/clusters/changes.h"

#include <algorithm>

#include "animation/clusters/frame_links.h"
#include "animation/item_life.h"
#include "base/os/memory.h"
#include "events/deletions.h"
#include "events/events.h"
#include "geometry/control_vertices.h"
#include "scene/flags.h"
#include "scene/hanging/hangers.h"
#include "scene/leaf_nodes.h"
#include "scene/shapes/vertices.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::Touched;
using qxHearthBase::TouchedAll;

namespace cl {

// ---- Vertices

void Changes::moved(const Cl_Cluster* cluster) {
    if (!cluster) return;
    // Relies on a frame for each shape that the cluster lists. Where `vertices` is zero, the shape
    // needs no evaluation.
    for (const auto& [number, shape] : cluster->shapes)
        if (CL_find_frame(shape, cluster)->vertices) m_nodes.insert(shape->node);
}

void Changes::foundMoversOf(const Cl_Cluster* cluster) {
    // Only the span's type asks for a non-const pointer; nothing is written through it.
    auto* one = const_cast<Cl_Cluster*>(cluster);
    if (cluster) foundMoversOf(std::span(&one, 1));
}

void Changes::foundMoversOf(std::span<Cl_Cluster* const> clusters) {
    // Keyed by the shape's number: a shape under two clusters is stored once, and the order
    // doesn't depend on addresses.
    std::map<uint64_t, Dag_node*> nodes;
    for (const Cl_Cluster* cluster : clusters)
        for (const auto& [number, shape] : cluster->shapes) nodes.emplace(number, shape->node);
    for (const auto& [number, node] : nodes)
        if (CL_find_movers(node, CL_Arrival::Moves)) m_nodes.insert(node);
}

void Changes::placed(int kind, void* vertex) {
    Dag_node* node = MO_get_item_dag_node(kind, vertex);
    Cl_Shape* shape = CL_get_shape(node);
    // The vertex gets its place right away, without an evaluation of the whole shape; its node is
    // noted just to be shown and reported at the end.
    if (shape && CL_place_vertex(*shape, kind, vertex)) m_verticesMoved.insert(node);
}

void Changes::foundMovers(Dag_node* node) {
    if (CL_find_movers(node, CL_Arrival::Moves)) m_nodes.insert(node);
}

void Changes::foundMoversOf(int kind, void* item) {
    if (kind != ITEM_NODE) {
        if (CL_find_movers_of_vertex(kind, item, CL_Arrival::Moves)) placed(kind, item);
        return;
    }
    // A cluster below the node can move shapes that hang elsewhere, so its shapes are looked at as
    // well as the nodes themselves.
    DAG_for_each_below(static_cast<Dag_node*>(item), [&](Dag_node* node) {
        foundMovers(node);
        foundMoversOf(DAG_get_cluster(node));
    });
}

Changes::~Changes() {
    std::vector<Dag_node*> moved;
    for (Dag_node* node : m_nodes) {
        Cl_Shape* shape = CL_get_shape(node);
        // An evaluation that moved something covers single vertices too, so the node leaves the
        // other set and is reported once. If it moved nothing, vertices placed earlier still get
        // their message.
        if (shape && CL_evaluate(*shape)) moved.push_back(node), m_verticesMoved.erase(node);
    }
    for (Dag_node* node : m_verticesMoved) {
        CL_show_moved(*CL_get_shape(node));
        moved.push_back(node);
    }
    // During an Answer the vertices have been put in place all the same; only the messages are
    // left out.
    if (moved.empty() || s_answering) return;
    const qxHearthBase::RecordsStay stay;
    for (Dag_node* node : moved) {
        // Asked just before each message, as a handler of an earlier one may have deleted the
        // node.
        if (DAG_is_deleted(node)) continue;
        // Lets hasTold recognize this message. Cleared afterwards in case nobody asked, or a later
        // message about the node would pass for this one.
        s_told = node;
        MSG_send_dag_modified_geometry(node);
        s_told = nullptr;
    }
}

// ---- Members

namespace {

void list(Cl_Cluster_node*& first, Cl_Cluster_node* member) {
    member->prev = nullptr;
    member->next = first;
    if (first) first->prev = member;
    first = member;
}

// The conditional picks the link that leads to the member, its predecessor's or the head, so
// `first` must be the head of the very list it is in.
void unlist(Cl_Cluster_node*& first, Cl_Cluster_node* member) {
    (member->prev ? member->prev->next : first) = member->next;
    if (member->next) member->next->prev = member->prev;
    member->next = member->prev = nullptr;
}

Cl_Cluster_node*& listOf(const Cl_Cluster_node* member) {
    Cl_Cluster& cluster = *member->cluster;
    // Callers are about to change the list, so the flag is reset here for all of them.
    cluster.isTold = false;
    // Goes by isResting as it is now: a member has to leave its list before the flag changes, and
    // enter the other one after.
    return member->isResting ? cluster.resting : cluster.members;
}

Hanger* membershipsOf(int kind, const void* item) {
    return item ? MO_find_hanger(MO_get_hanger_list(kind, const_cast<void*>(item)), HL_CLUSTER_MEMBER)
                : nullptr;
}

}  // namespace

void hang(Cl_Cluster_node* member) {
    Hanger* hanger = membershipsOf(member->kind, member->item);
    // An item's first membership brings the hanger. It is looked up again because insert_hanger
    // gives back the whole list.
    if (!hanger) {
        Hanger* all = MO_get_hanger_list(member->kind, member->item);
        MO_set_hanger_list(insert_hanger(all, HL_CLUSTER_MEMBER, -1, nullptr), member->item, member->kind);
        hanger = membershipsOf(member->kind, member->item);
    }
    // New members go to the front: an item that joins A and then B has the chain B, A.
    member->nextOfItem = static_cast<Cl_Cluster_node*>(hanger->data);
    hanger->data = member;
    list(listOf(member), member);
    if (member->hadFrame) DF_link_frames({member->kind, member->item}, {ITEM_NODE, member->cluster->node});
}

void unhang(Cl_Cluster_node* member) {
    // Kept in the record, so that hang links the frames again if the member comes back.
    member->hadFrame = DF_unlink_frames({member->kind, member->item}, {ITEM_NODE, member->cluster->node});
    unlist(listOf(member), member);
    Hanger* hanger = membershipsOf(member->kind, member->item);
    auto* first = static_cast<Cl_Cluster_node*>(hanger->data);
    // Points at links, not records, so the head is no special case. In the chain B, A, removing A
    // ends B's link, and removing B makes A the first. The member must be in the chain, since the
    // loop has no other end.
    Cl_Cluster_node** place = &first;
    while (*place != member) place = &(*place)->nextOfItem;
    *place = std::exchange(member->nextOfItem, nullptr);
    hanger->data = first;
    // The hanger stays while other memberships need it and goes with the last one.
    if (first) return;
    Hanger* all = MO_get_hanger_list(member->kind, member->item);
    MO_set_hanger_list(MO_remove_hanger(all, hanger), member->item, member->kind);
}

// The member must be out of its lists already, as nothing is unlinked here. Others are told while
// the record can still be read.
void freeMember(Cl_Cluster_node* member) {
    api_notify_cluster_member_deleted(member);
    AI_item_gone({ITEM_CLUSTER_PERCENTAGE, member});
    qxHearthBase::undoForget(member);
    qx::freeRecord(member);
}

void restMembersOf(int kind, const void* item, bool rest) {
    for (Cl_Cluster_node* member = CL_item_memberships(kind, item); member; member = member->nextOfItem) {
        // Makes a repeated call harmless. The item's own chain isn't touched, so the walk can go
        // on while members change lists, and resting ones can still be found from the item.
        if (member->isResting == rest) continue;
        // Sent while the member is still in the active list; a return from rest sends nothing
        // here.
        if (rest) api_notify_cluster_member_deleted(member);
        unlist(listOf(member), member);
        member->isResting = rest;
        list(listOf(member), member);
    }
}

void restMembersOf(Dag_node* node, bool rest) {
    restMembersOf(ITEM_NODE, node, rest);
    if (CL_get_shape(node))
        CL_for_each_vertex(node, [=](int kind, void* vertex) { restMembersOf(kind, vertex, rest); });
}

// ---- What is kept for vertices and nodes

namespace {

/// What clusters keep for vertices is exchanged for something else.
template <class Value, class Exchange>
class VerticesCommand final : public ModelCommand<VerticesCommand<Value, Exchange>> {
 public:
    VerticesCommand(qxUndo::Group* group, std::vector<Vertex> vertices, std::vector<Value> values,
                    Cl_Cluster* cluster)
        : ModelCommand<VerticesCommand>(group),
          m_vertices(this, std::move(vertices)),
          m_others(std::move(values)),
          m_cluster(this, cluster) {}
    // Each run puts the kept values in place and keeps the former ones, so a second run restores
    // the first state and undo is the same call. Values and vertices are walked side by side, so
    // there must be one value for each vertex, in the same order.
    bool apply() override {
        Changes changes;
        auto other = m_others.begin();
        for (const Vertex& each : *m_vertices) Exchange()(each, *other++, m_cluster);
        // A lone vertex is placed by itself; for several, their nodes are evaluated whole, each
        // once.
        if (m_vertices->size() == 1)
            return changes.placed(m_vertices->front().kind, m_vertices->front().vertex), true;
        for (const Vertex& each : *m_vertices) changes.placed(MO_get_item_dag_node(each.kind, each.vertex));
        return true;
    }
    bool undo() override { return apply(); }
    size_t getNumBytesUsed() const override {
        // With 8-byte pointers a Vertex takes 16 bytes, so a percentage costs 24 bytes for each
        // vertex and a place of four doubles 48.
        return sizeof(*this) + m_others.size() * (sizeof(Vertex) + sizeof(Value));
    }

 private:
    TouchedAll<std::vector<Vertex>> m_vertices;
    std::vector<Value> m_others;
    Touched<Cl_Cluster> m_cluster;
};

struct ExchangePercentage {
    void operator()(const Vertex& at, double& other, const Cl_Cluster* cluster) const {
        const Cl_Share* share = CL_find_share(CL_get_percent(at.kind, at.vertex), cluster);
        if (!share) return;
        // Read before CL_put_percentage changes it. With 1.0 in the share and 0.25 kept, 0.25 is
        // put and 1.0 is kept for the way back.
        const double former = share->percentage;
        CL_put_percentage(at.kind, at.vertex, cluster, std::exchange(other, former));
    }
};
struct ExchangeUnmoved {
    void operator()(const Vertex& at, Cl_Place& other, const Cl_Cluster*) const {
        Cl_Percent* percent = CL_get_percent(at.kind, at.vertex);
        // Skipped vertices leave their kept value as it is, and the caller still steps on to the
        // next.
        if (!percent) return;
        std::swap(percent->unmoved, other);
        MO_get_cv_hpos(at.vertex, at.kind, percent->placed.data());  // so that this place counts
    }
};

class FramesCommand final : public ModelCommand<FramesCommand> {
 public:
    FramesCommand(qxUndo::Group* group, std::vector<Frame> frames)
        : ModelCommand(group), m_frames(this, std::move(frames)) {
        // From here on these copies count, and apply exchanges them; the matrices inside m_frames
        // stay as they came.
        for (const Frame& frame : *m_frames) m_others.push_back(frame.matrix);
    }
    bool apply() override {
        Changes changes;
        auto other = m_others.begin();
        for (const Frame& each : *m_frames) {
            // Looked up anew in each run by node and cluster, so no pointer to a frame is kept
            // between undo and redo.
            Cl_Pre_tm* frame = CL_find_frame(CL_get_shape(each.node), each.cluster);
            // A copy, because the next line overwrites the kept matrix with the frame's former one
            // before this one is put.
            const qxLinear::AffineMatrix matrix = *other;
            if (frame) *other = frame->matrix, CL_put_frame(*frame, matrix);
            changes.placed(each.node);
            // Also without a frame, or the matrices behind would go to the wrong nodes.
            ++other;
        }
        return true;
    }
    bool undo() override { return apply(); }

 private:
    TouchedAll<std::vector<Frame>> m_frames;
    std::vector<qxLinear::AffineMatrix> m_others;
};

}  // namespace

void setPercentages(Cl_Cluster* cluster, std::vector<Vertex> vertices, std::vector<double> percentages) {
    using Command = VerticesCommand<double, ExchangePercentage>;
    // Without vertices no command is run, so no empty step comes about.
    if (!vertices.empty())
        qxHearthBase::runCommand<Command>(std::move(vertices), std::move(percentages), cluster);
}

void setUnmoved(std::vector<Vertex> vertices, std::vector<Cl_Place> places) {
    using Command = VerticesCommand<Cl_Place, ExchangeUnmoved>;
    // Places belong to a vertex and not to one cluster, hence no cluster here.
    if (!vertices.empty()) qxHearthBase::runCommand<Command>(std::move(vertices), std::move(places), nullptr);
}

void setFrames(std::vector<Frame> frames) {
    if (!frames.empty()) qxHearthBase::runCommand<FramesCommand>(std::move(frames));
}

}  // namespace cl

// The first of a chain to follow by nextOfItem, resting members included; null for an item in no
// cluster.
Cl_Cluster_node* CL_item_memberships(int kind, const void* item) {
    const Hanger* hanger = cl::membershipsOf(kind, item);
    return hanger ? static_cast<Cl_Cluster_node*>(hanger->data) : nullptr;
}

// Doesn't look for an existing membership: a second call with the same item makes a second record.
Cl_Cluster_node* CL_insert_member(Cl_Cluster* cluster, int kind, void* item) {
    auto* member = qx::newRecord<Cl_Cluster_node>();
    member->cluster = cluster;
    member->kind = kind;
    member->item = item;
    cl::hang(member);
    return member;
}

// Leaves the hanger itself, and its pointer to the freed records, to the caller.
void CL_release_memberships(Hanger* hanger) {
    auto* const first = static_cast<Cl_Cluster_node*>(hanger->data);
    // All of them first: old steps can go with a member, and clusters with those.
    for (auto* member = first; member; member = member->nextOfItem) cl::unlist(cl::listOf(member), member);
    // The exchange steps to the next member before this one is freed, as its link can't be read
    // afterwards.
    for (auto* member = first; member;) cl::freeMember(std::exchange(member, member->nextOfItem));
}
