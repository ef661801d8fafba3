/*
 * Stores the scene graph in two passes and builds it again from them. The first writes the shape:
 * each entry names a new node and the one it is linked to, and readShape allocates and links them.
 * The second writes a packet for each stored node, which readNode uses to fill in a node that the
 * shape has made, so the shape must come first. What leaves hold goes through a table by type,
 * which static hpfNodeContents objects fill. Contents are written for nodes without an earlier
 * instance, and giveNodeContents hands them on to the later ones.
 */
#include "files/native/model/nodes.h"

#include <algorithm>
#include <array>
#include <utility>

#include "files/native/model/hangers.h"
#include "files/native/model/surface_curves.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "files/native/sub_packets.h"
#include "scene/asks.h"
#include "scene/contents.h"
#include "scene/flags.h"
#include "scene/hanging/hangers.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "scene/places/matrices.h"
#include "scene/places/transform.h"
#include "scene/shapes/surface_curves.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

namespace {

struct Contents {
    hpfNodeContents::Writer write = nullptr;
    hpfNodeContents::Taker take = nullptr;
};
// constinit makes the table ready before any constructor runs, so the static objects that register
// themselves can do so in any order.
constinit std::array<Contents, 256>
    contents;  ///< by DagType: more than there are, so that it needn't grow with them

Contents* contentsOf(uint32_t type) {
    // A type from a file can be any number, so the range is checked before the table is looked at.
    // Unknown types give null like those without an entry.
    return type < contents.size() && contents[type].take ? &contents[type] : nullptr;
}

// ---- The shape. Every node but the first comes with one that is there already, and is linked to it.

enum class Link : int8_t { First, Beside, Below, Instance };

constexpr int kEntriesEach = 1000;

void writeEntry(hpfWriteInterface& out, Link link, const Dag_node* node, const Dag_node* related) {
    out.io(true);
    out.io.writeReference(node, true);
    out.io(link);
    out.io.writeReference(related);
}

/// Puts a new node at the end of its siblings, or of its siblings and instances.
bool linkNode(Link link, Dag_node* node, Dag_node* related) {
    if (!related) return false;
    if (link == Link::Below) {
        // Below is for the first child; later ones come beside the last. A group that already has
        // instances is refused, because each instance keeps its own copy of `down` and wouldn't
        // see the new child.
        if (related->down || related->prevInstance || related->nextInstance) return false;
        related->typeWord = DAG_GROUP;
        related->down = related->lastChild = node;
        node->parent = related;
        return true;
    }
    const bool isHead = !related->prev && !related->parent;  // the world root: there is one
    // Nodes can only be added behind the last sibling. Any other link ends here too, such as a
    // second First or a number outside the enumeration.
    if (related->next || (link != Link::Beside && (link != Link::Instance || isHead))) return false;
    related->next = node;
    node->prev = related;
    node->parent = related->parent;
    if (node->parent) node->parent->lastChild = node;
    if (link == Link::Instance) {
        related->nextInstance = node;
        node->prevInstance = related;
        node->typeWord = related->typeWord;
        // The children of a group are complete by now and are shared at once. For a leaf this is
        // still null, until giveNodeContents goes along the instances.
        node->down = related->down;
    }
    return true;
}

void readShape(hpfReadInterface& read) {
    while (read.io.getBool()) {
        const uint32_t id = read.io.readReferenceId();
        Link link = Link::First;
        read.io(link);
        auto* related = read.io.getReference<Dag_node>();
        Dag_node* node = DAG_alloc();
        Dag_node*& world = read.universe().world;
        const bool isFirst = link == Link::First && !world;
        if (isFirst) world = node;
        if (!isFirst && !linkNode(link, node, related)) {
            // The refused node isn't linked to anything, so it is freed here. Nodes of earlier
            // entries stay in the graph.
            DAG_free(node);
            return read.io.rejectPacket();
        }
        read.io.definePartReferenceId(id, node);
    }
}
const hpfPacketKind shape("qx.ht.dagnodeTopology", readShape);

/// The instance before it in the file, if any: the first one there brings what they share.
const Dag_node* storedBefore(const hpfWriteInterface& out, const Dag_node* node) {
    // With instances A, B and C of which B isn't stored, C goes back to A.
    const Dag_node* each = node->prevInstance;
    while (each && !out.stores(each)) each = each->prevInstance;
    return each;
}

void writeShape(hpfWriteInterface& out, Dag_node* first) {
    // Holds the last node written at each depth, down to the current one. Say the world is at 0
    // and a group at 1: a child at 2 finds two entries and goes below the group. The next child
    // finds three and goes beside the first.
    std::vector<const Dag_node*> lastAtDepth;
    int entries = 0;
    const auto endPacket = [&] {
        out.io(false);
        out.io.endPacket();
    };
    for (DagWalker walker(first, true); walker.notAtEnd(); walker.next()) {
        const Dag_node* node = walker.current();
        if (!out.stores(node)) {
            // What lies below a node that isn't stored is left out with it.
            walker.prune();
            continue;
        }
        const auto depth = static_cast<size_t>(walker.depth());
        // With 2500 nodes, packets start at entries 0, 1000 and 2000. The count has already gone
        // up when the next line asks, so the first node doesn't end a packet that was never
        // started.
        if (entries++ % kEntriesEach == 0) {
            if (entries > 1) endPacket();
            out.io.startPacket(shape.name, nullptr);
        }
        const bool goesDown = lastAtDepth.size() <= depth;
        const Dag_node* related = lastAtDepth.empty() ? nullptr : lastAtDepth[goesDown ? depth - 1 : depth];
        const Dag_node* sharer = storedBefore(out, node);
        writeEntry(out,
                   !related            ? Link::First
                   : goesDown          ? Link::Below
                   : related == sharer ? Link::Instance
                                       : Link::Beside,
                   node, related);
        // Drops what was deeper, so that a later node can't be linked to one in a branch that is
        // finished.
        lastAtDepth.resize(depth);
        lastAtDepth.push_back(node);
        // The first stored instance has brought the nodes below; a second visit would give them
        // two entries.
        if (sharer) walker.prune();
    }
    if (entries) endPacket();
}

// ---- The nodes

// What only holds while the scene is in memory.
constexpr uint32_t kFreshlyRead = 0x200000;
constexpr uint32_t kDisplayOfSession = 0x400 | kFreshlyRead;
constexpr uint32_t kStateOfSession = DAG_STATE_DOOMED | DAG_STATE_DELETED | DAG_STATE_PICK_CHANGED;
// Constraints set these two when they are read.
constexpr uint32_t kExtraConstrained = 0x2, kStateConstraintTarget = 0x1;
constexpr uint32_t kExtraJoint = 0x1;  // not without its record

/// There are two types for curves: files know one.
uint32_t storedTypeWord(const Dag_node* node) {
    // The type changes, but the template bit is kept.
    return DAG_get_type(node) == DAG_CURVE_2 ? (node->typeWord & DAG_TEMPLATE_BIT) | DAG_CURVE
                                             : node->typeWord;
}

void readNode(hpfReadInterface& read);
const hpfPacketKind nodes("qx.ht.dagnode", readNode);

void writeNode(hpfWriteInterface& out, Dag_node* node) {
    const Contents* const held = node->prevInstance ? nullptr : contentsOf(DAG_get_type(node));
    // Contents write their own packets, which must be finished before the node's packet starts.
    // They stand in front of it, so the reference to node->down can be resolved when the node is
    // read.
    if (held) held->write(out, node);
    DAG_set_version(node);

    ioWriteContext& io = out.io;
    io.startPacket(nodes.name, nullptr);
    io.writeReference(node);
    io(storedTypeWord(node), node->name);
    io.writeReference(held ? node->down : nullptr);
    DagTransform transform = DAG_transform_get(node);
    transformFields(io, transform);
    io(node->layer, node->extraFlags, node->displayFlags & ~kDisplayOfSession,
       node->state & ~kStateOfSession);
    io(node->version, node->uuid.get());
    io(node->colour != nullptr);
    if (node->colour) colourFields(io, *node->colour);
    writeHangers(out, node->hangers);
    io.endPacket();
}

/// The type goes with what the node turns out to hold.
void readContents(hpfReadInterface& read, Dag_node* node, uint32_t typeWord) {
    const uint32_t type = typeWord & ~DAG_TEMPLATE_BIT;
    // A node with children from the shape is a group and can't take contents as well. A later
    // instance gets them from the first.
    const bool isFree = !node->down && !node->prevInstance;
    if (const Contents* const held = isFree ? contentsOf(type) : nullptr) {
        node->typeWord = type;  // the contents may ask for it
        void* const taken = held->take(read, node);
        // When nothing was taken, the node becomes an empty group instead of keeping a type whose
        // contents it lacks.
        giveNodeContents(node, taken ? type : DAG_GROUP_EMPTY, taken);
    } else {
        // The reference is consumed even without a use for it, or the transform would be read from
        // the wrong place.
        read.io.readReferenceId();
    }
    // The type is the one settled here or by the shape; the file's word adds just the template
    // bit.
    node->typeWord = DAG_get_type(node) | (typeWord & DAG_TEMPLATE_BIT);
}

void readNode(hpfReadInterface& read) {
    ioReadContext& io = read.io;
    auto* node = io.getReference<Dag_node>();
    if (!node) return;
    if (node->displayFlags & kFreshlyRead) return io.rejectPacket();  // once is enough
    uint32_t typeWord = 0;
    io(typeWord, node->name);
    readContents(read, node, typeWord);
    DagTransform transform;
    transformFields(io, transform);
    DAG_transform_put(node, transform);
    io(node->layer, node->extraFlags, node->displayFlags, node->state, node->version);
    std::array<uint32_t, 4> uuid{};
    io(uuid);
    if (io.getBool()) {
        node->colour = std::make_unique<DagColourInfo>();
        colourFields(io, *node->colour);
    }
    readHangers(read, node->hangers);
    // This needs the hangers, so it comes after them. Flags of 0x3 become 0x1 when there is a
    // joint record and 0 when there is none.
    node->extraFlags &=
        ~(DAG_find_hanger(node, HL_JOINT) ? kExtraConstrained : kExtraConstrained | kExtraJoint);
    io.chunk();  // older files: it stands with the object's look now
    if (AR_ObjectInfo* info = io.getBool() ? DAG_get_render_info(node, true) : nullptr)
        *sceneAsks.orientationIn(info) = true;

    if (!read.options.layers) node->layer = 0;
    node->displayFlags &= ~kDisplayOfSession;
    node->state &= ~(kStateOfSession | kStateConstraintTarget);
    if (qxOS::Uuid(uuid).valid()) node->uuid = qxOS::Uuid(uuid);
    MO_update_node_float_matrices(node);
    // The flags from the file have replaced the node's own, so the mark is set after the masking.
    // It is what makes readNode reject a second packet for this node.
    node->displayFlags |= kFreshlyRead;  // nobody looks at the node yet: there is nothing to announce
    // Comes last, when the node has its contents, transform, flags and hangers.
    if (read.nodeFunction) read.nodeFunction(node);
}

}  // namespace

void hpfStoreSceneGraph(hpfWriteInterface& out, VO_Universe& universe) {
    writeShape(out, universe.world);
    for (DagWalker walker(universe.world, true); walker.notAtEnd(); walker.next()) {
        Dag_node* node = walker.current();
        if (out.stores(node)) writeNode(out, node);
        // Must prune as writeShape does: a node without an entry in the shape would get a packet
        // that refers to nothing. An instance still gets its own packet, since its name, transform
        // and layer are its own.
        if (!out.stores(node) || storedBefore(out, node)) walker.prune();
    }
}

bool isNodeWithoutContents(const Dag_node* node) {
    // The world root of an empty scene looks like such a node too, but it must stay a group.
    const bool isWorld = node && !node->prev && !node->parent;
    return node && !isWorld && !node->down && !node->prevInstance && DAG_get_type(node) == DAG_GROUP_EMPTY;
}

void giveNodeContents(Dag_node* node, uint32_t type, void* contents) {
    // Goes forward only, so it has to be called with the first instance. Each one keeps its own
    // template bit.
    for (Dag_node* instance = node; instance; instance = instance->nextInstance) {
        instance->down = contents;
        instance->typeWord = type | (instance->typeWord & DAG_TEMPLATE_BIT);
    }
    DAG_own_contents(node);
}

hpfNodeContents::hpfNodeContents(std::initializer_list<uint32_t> types, Writer writer, Taker taker) {
    for (const uint32_t type : types) {
        // at() throws for types beyond the table, so the plain index below is in range. A type
        // that has a writer already isn't replaced silently.
        if (contents.at(type).write) hpfStopForSecond("what a type of node holds");
        contents[type] = {writer, taker};
    }
}
