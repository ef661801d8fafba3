// Clusters: first each with its members, then the shapes that they move, and the skins that they make up. They stand behind the
// scene graph, the eldest first.
#include "animation/clusters/clusters.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "animation/clusters/attachments.h"
#include "animation/clusters/frame_links.h"
#include "animation/clusters/moved_shapes.h"
#include "base/finite.h"
#include "files/native/model/items.h"
#include "files/native/model/nodes.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "scene/shapes/vertices.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

namespace {

bool canBeMember(const Cl_Cluster* cluster, const SetItem& item) {
    return item.item && item.item != cluster->node && CL_canonical_item(item.type, item.item) == item.item &&
           !CL_find_member(cluster, item.type, item.item);
}

/// Other items have no place for links.
bool hasFrame(int kind) {
    return kind == ITEM_NODE || kind == ITEM_CURVE_CV || kind == ITEM_SURFACE_CV || kind == ITEM_MESH_VERTEX;
}

SetItem itemOf(int kind, void* item) {
    return {kind == ITEM_NODE ? nullptr : MO_get_item_dag_node(kind, item), item, kind};
}

void readCluster(hpfReadInterface& read) {
    auto* node = read.io.getReference<Dag_node>();
    if (!isNodeWithoutContents(node)) return read.io.rejectPacket();
    Cl_Cluster* cluster = CL_new_record();
    giveNodeContents(node, DAG_CLUSTER, cluster);
    read.io.definePartReferenceId(read.io.getPacketReference(), cluster);
    read.io(*cluster);
    while (read.io.getBool()) {
        const uint32_t id = read.io.readReferenceId();
        const SetItem item = readItem(read);
        if (canBeMember(cluster, item))
            read.io.definePartReferenceId(id, CL_insert_member(cluster, item.type, item.item));
    }
    while (read.io.getBool()) {
        const SetItem item = readItem(read);
        if (hasFrame(item.type)) DF_link_frames({item.type, item.item}, {ITEM_NODE, node});
    }
}
const hpfPacketKind clusters("qx.ht.cluster", readCluster);

/// Animation refers to members by themselves. The newest stands first in memory.
void writeCluster(hpfWriteInterface& out, const Cl_Cluster& cluster) {
    out.io.startPacket(clusters.name, &cluster);
    out.io.writeReference(cluster.node);
    out.io(cluster);
    const Cl_Cluster_node* member = cluster.members;
    while (member && member->next) member = member->next;
    for (; member; member = member->prev) {
        const SetItem item = itemOf(member->kind, member->item);
        if (!canWriteItem(item) || !out.stores(item.node ? item.node : item.item)) continue;
        out.io(true);
        out.io.writeReference(member, true);
        writeItem(out, item);
    }
    out.io(false);
    for (const DF_Frame& frame : DF_linked_frames({ITEM_NODE, cluster.node})) {
        const SetItem item = itemOf(frame.kind, frame.item);
        if (!canWriteItem(item)) continue;
        out.io(true);
        writeItem(out, item);
    }
    out.io(false);
    out.io.endPacket();
}

// ---- What clusters keep for a shape: where it was when they came, where its vertices are without them, and by what percentages
// they follow.

/// Vertices that clusters move alike.
std::vector<Cl_Share> readShares(hpfReadInterface& read) {
    std::vector<Cl_Share> shares;
    while (read.io.getBool()) {
        auto* cluster = read.io.lookAtReference<Cl_Cluster>();
        const double percentage = read.io.getDouble();
        if (cluster && std::isfinite(percentage) &&
            std::ranges::find(shares, cluster, &Cl_Share::cluster) == shares.end())
            shares.push_back({cluster, percentage, false});
    }
    return shares;
}

void readShape(hpfReadInterface& read) {
    auto* node = read.io.getReference<Dag_node>();
    if (!CL_can_move(node) || CL_get_shape(node)) return read.io.rejectPacket();
    while (read.io.getBool()) {
        auto* cluster = read.io.lookAtReference<Cl_Cluster>();
        double matrix[4][4] = {};
        read.io(matrix);
        if (qx::areFinite(matrix[0], 16)) CL_restore_frame(node, cluster, qxLinear::AffineMatrix(matrix));
    }
    std::vector<std::vector<Cl_Share>> mixes;
    while (read.io.getBool()) mixes.push_back(readShares(read));
    std::vector<int32_t> mixOf;  // -1 for vertices that don't move
    std::vector<Cl_Place> unmoved;
    read.io(mixOf, unmoved);
    size_t at = 0, moved = 0;
    CL_for_each_vertex(node, [&](int kind, void* vertex) {
        const int32_t mix = at < mixOf.size() ? mixOf[at++] : -1;
        if (mix < 0 || moved >= unmoved.size()) return;
        const Cl_Place& place = unmoved[moved++];
        if (static_cast<size_t>(mix) < mixes.size() && qx::areFinite(place))
            CL_restore_percent(kind, vertex, place, mixes[mix]);
    });
}
const hpfPacketKind shapes("qx.ht.clusterShape", readShape);

void writeShape(hpfWriteInterface& out, const Cl_Shape& shape) {
    out.io.startPacket(shapes.name, nullptr);
    out.io.writeReference(shape.node);
    for (const Cl_Pre_tm& frame : shape.frames) {
        if (!frame.vertices) continue;
        double matrix[4][4];
        frame.matrix.get(matrix);
        out.io(true);
        out.io.writeReference(frame.cluster);
        out.io(matrix);
    }
    out.io(false);

    std::unordered_map<const Cl_Mix*, int32_t> numbers;
    std::vector<int32_t> mixOf;
    std::vector<Cl_Place> unmoved;
    CL_for_each_vertex(shape.node, [&](int kind, const void* vertex) {
        const Cl_Percent* percent = CL_get_percent(kind, vertex);
        if (!percent || !percent->isMoved()) return mixOf.push_back(-1);
        const auto [known, isNew] = numbers.emplace(percent->mix.get(), static_cast<int32_t>(numbers.size()));
        mixOf.push_back(known->second);
        unmoved.push_back(percent->unmoved);
        if (!isNew) return;
        out.io(true);
        for (const Cl_Share& share : percent->mix->shares) {
            if (!share.acts) continue;
            out.io(true);
            out.io.writeReference(share.cluster);
            out.io(share.percentage);
        }
        out.io(false);
    });
    out.io(false, mixOf, unmoved);
    out.io.endPacket();
}

// ---- From here on they move what is theirs.

void readList(hpfReadInterface& read) {
    std::vector<Cl_Cluster*> all;
    while (read.io.getBool())
        if (auto* cluster = read.io.lookAtReference<Cl_Cluster>()) all.push_back(cluster);
    CL_register_clusters(all);
}
const hpfPacketKind lists("qx.ht.clusterList", readList);

// ---- Skins

void readAttachment(hpfReadInterface& read) {
    DF_Attachment attachment;
    while (read.io.getBool()) {
        DF_JointCluster joint{.cluster = read.io.lookAtReference<Cl_Cluster>()};
        read.io(joint.matrix.array());
        for (auto& triple : joint.triples) read.io(triple);
        while (read.io.getBool())
            if (auto* bulge = read.io.lookAtReference<Cl_Cluster>()) joint.bulges.push_back(bulge);
        if (joint.cluster) attachment.joints.push_back(std::move(joint));
    }
    if (attachment.joints.empty()) return;
    if (DF_Attachment* made = DF_new_attachment()) *made = std::move(attachment);
}
const hpfPacketKind attachments("qx.ht.clusterDeform", readAttachment);

void writeAttachment(hpfWriteInterface& out, const DF_Attachment& attachment) {
    const std::vector<const DF_JointCluster*> listed = DF_joint_list(&attachment);
    if (std::ranges::none_of(listed, [&](const auto* joint) { return out.stores(joint->cluster->node); }))
        return;
    out.io.startPacket(attachments.name, nullptr);
    for (const DF_JointCluster& joint : attachment.joints) {
        if (!joint.cluster->isListed) continue;
        out.io(true);
        out.io.writeReference(joint.cluster);
        out.io(joint.matrix.array());
        for (const auto& triple : joint.triples) out.io(triple);
        for (const Cl_Cluster* bulge : joint.bulges) {
            out.io(true);
            out.io.writeReference(bulge);
        }
        out.io(false);
    }
    out.io(false);
    out.io.endPacket();
}

}  // namespace

void hpfStoreClusters(hpfWriteInterface& out, VO_Universe& universe) {
    std::vector<const Cl_Cluster*> stored;
    if (universe.clusters)
        for (const auto& [age, cluster] : universe.clusters->byAge)
            if (out.stores(cluster->node)) stored.push_back(cluster);
    if (stored.empty()) return;
    std::ranges::reverse(stored);
    for (const Cl_Cluster* cluster : stored) writeCluster(out, *cluster);
    for (DagEachNodeOnceWalker walker(universe.world, true); walker.notAtEnd(); walker.nextSkipInstances()) {
        const Cl_Shape* shape = out.stores(walker.current()) ? CL_get_shape(walker.current()) : nullptr;
        if (shape && std::ranges::any_of(shape->frames, &Cl_Pre_tm::vertices)) writeShape(out, *shape);
    }
    out.io.startPacket(lists.name, nullptr);
    for (const Cl_Cluster* cluster : stored) {
        out.io(true);
        out.io.writeReference(cluster);
    }
    out.io(false);
    out.io.endPacket();
}

void hpfStoreAttachments(hpfWriteInterface& out, VO_Universe& universe) {
    if (!universe.attachments) return;
    for (const auto& attachment : universe.attachments->all()) writeAttachment(out, *attachment);
}
