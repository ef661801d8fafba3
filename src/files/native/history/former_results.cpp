/*
 * Stores and restores the results that a command remembers while they aren't there, one sub-packet
 * for each. An entry holds its place, then a node record with its plain fields, and behind these
 * the hangers, metadata and look. The templates serve both directions, so that their order of
 * fields can't come apart; what the writer and the reader call by themselves has to be kept in the
 * same order by hand. Both run within the command's packet, behind the trim owner and ahead of the
 * stale flag.
 */
#include "files/native/history/former_results.h"

#include "base/finite.h"
#include "commands/commands.h"
#include "commands/former_results.h"
#include "files/native/interfaces.h"
#include "files/native/look/worn.h"
#include "files/native/model/hangers.h"
#include "files/native/model/nodes.h"
#include "scene/flags.h"
#include "scene/hanging/metadata.h"
#include "scene/look/render_info.h"
#include "scene/node.h"

using qxDMD::DagNodeMetadata, qxOS::Uuid;

namespace {

template <class Io>
void identifier(Io& io, Uuid& its) {
    // Goes through a copy: when writing, the same words are put back, and when reading, those from
    // the file take their place.
    std::array<uint32_t, 4> words = its.get();
    io(words);
    its = Uuid(words);
}

template <class Io>
void placeFields(Io& io, FormerResult& its) {
    io(its.name, its.number, its.place.points, its.place.moved, its.toInput, its.node.sets);
    for (Uuid* each : {&its.node.layer, &its.node.group, &its.node.before, &its.node.behind})
        identifier(io, *each);
}

/// Of nodes that hold nothing.
template <class Io>
void nodeFields(Io& io, Dag_node& node) {
    io(node.name, node.displayFlags, node.state);
    identifier(io, node.uuid);
    // When reading, the file's flag replaces this one, and the colour has to be made before its
    // fields can be filled.
    bool hasColour = node.colour != nullptr;
    io(hasColour);
    if (hasColour && !node.colour) node.colour = std::make_unique<DagColourInfo>();
    if (hasColour) colourFields(io, *node.colour);
    // Nothing in the file tells whether these three follow. The record that is read into has to be
    // of the same type as the one written, which is why the type word goes ahead.
    if (Spline_surface* shape = DAG_get_spline_surface(&node))
        io(shape->precisionU, shape->precisionV, shape->drawFlags);
}

bool areFinite(const std::vector<qxLinear::Point>& points) {
    return std::ranges::all_of(points, [](const auto& point) { return qx::areFinite(point.data(), 3); });
}

}  // namespace

void writeFormerResults(hpfWriteInterface& out, const MO_Command& command) {
    out.io(static_cast<uint64_t>(command.formerResults.size()));
    for (const auto& each : command.formerResults) {
        out.io.startSubPacket();
        // The cast is for the shared template alone: writing leaves every value as it was.
        placeFields(out.io, const_cast<FormerResult&>(*each));
        Dag_node& node = *each->node.record;
        out.io(node.typeWord);
        nodeFields(out.io, node);
        writeHangers(out, node.hangers);
        const DagNodeMetadata* const metadata = DagNodeMetadata::find(&node);
        out.io(metadata != nullptr);
        if (metadata) out.io(*metadata);
        const AR_ObjectInfo* const look = DAG_get_render_info(&node, false);
        out.io(look != nullptr);
        if (look) hpfWriteLook(out, *look);
        out.io.endSubPacket();
    }
}

void readFormerResults(hpfReadInterface& read, MO_Command& command) {
    for (size_t count = read.io.getCount(); count > 0; --count) {
        read.io.startSubPacket();
        const auto its = std::make_shared<FormerResult>();
        placeFields(read.io, *its);
        // One coordinate that isn't finite drops the whole place, but the name, the number and the
        // node's record stay.
        if (!areFinite(its->place.points) || !areFinite(its->place.moved)) its->place = {};
        uint32_t typeWord = 0;
        read.io(typeWord);
        // The record is made from the type without the template bit, which is put back on the next
        // lines.
        its->node.record = FormerNode::newRecord(typeWord & ~DAG_TEMPLATE_BIT);
        Dag_node& node = *its->node.record;
        node.typeWord |= typeWord & DAG_TEMPLATE_BIT;
        nodeFields(read.io, node);
        // Has to come after nodeFields, which overwrites the state with the file's.
        node.state |= DAG_STATE_DELETED;
        readHangers(read, node.hangers);
        if (read.io.getBool()) read.io(*DagNodeMetadata::getOrCreate(&node, {}));
        if (read.io.getBool())
            if (AR_ObjectInfo* look = DAG_get_render_info(&node, true)) hpfReadLook(read, *look);
        read.io.endSubPacket();
        command.formerResults.push_back(its);
    }
}
