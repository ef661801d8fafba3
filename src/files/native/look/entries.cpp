// Shaders, textures, environments and what the list of shaders has of lights. A record's packet is its list of fields, with its
// textures in it. Behind that stand the textures' places in space, and the names by which others refer to the entries.
#include "files/native/look/file_names.h"
#include "files/native/model/hangers.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "files/native/sub_packets.h"
#include "scene/contents.h"
#include "scene/hanging/hangers.h"
#include "scene/places/transform.h"
#include "shading/records.h"
#include "universe/universe.h"

namespace {

// ---- Entries. They come into being when their record is filed, and get then what was read for them.

struct EntryRead {
    AR_TextureInfo* texture = nullptr;  ///< null for the record itself
    uint32_t id = 0;
    Hanger* hangers = nullptr;
};

void writeEntry(hpfWriteInterface& out, const IR_ShaderEntry& entry) {
    out.io.writeReference(&entry, true);
    writeHangers(out, entry.hangers);
}
EntryRead readEntry(hpfReadInterface& read, AR_TextureInfo* texture) {
    EntryRead entry{texture, read.io.readReferenceId()};
    readHangers(read, entry.hangers);
    return entry;
}
void complete(hpfReadInterface& read, IR_ShaderEntry* entry, EntryRead& from) {
    // Hangers have one owner. If there is no entry, or it has hangers already, those from the file
    // are freed and the number stays undefined.
    if (!entry || entry->hangers) return free_hanger_list(from.hangers);
    entry->hangers = from.hangers;
    if (from.id) read.io.definePartReferenceId(from.id, entry);
}

// ---- Places in space. The node tells, if the file has it.

void writePlace(hpfWriteInterface& out, const AR_TextureInfo& texture) {
    // readPlace makes the same test, so a texture that isn't in space takes no room in the packet.
    // Both rely on the record's fields having gone through first.
    if (!texture.isInSpace()) return;
    // A node that this store leaves out counts as none. A null reference then tells the reader
    // that the transform itself follows.
    const Dag_node* node = texture.node && out.stores(texture.node) ? texture.node : nullptr;
    out.io.writeReference(node);
    if (node) return;
    DagTransform place = texture.node ? DAG_transform_get(texture.node) : texture.placement;
    transformFields(out.io, place);
}

void readPlace(hpfReadInterface& read, AR_TextureInfo& texture) {
    if (!texture.isInSpace()) return;
    const uint32_t id = read.io.readReferenceId();
    // Zero means that the transform stands here. With a number nothing more follows, even if the
    // file lacks the node.
    if (!id) return transformFields(read.io, texture.placement);
    auto* node = read.io.getReferenceDefinition<Dag_node>(id);
    // The texture is going to hang in `down`, so the node must have nothing there, be no instance
    // and not be the world. A texture that has a node keeps it.
    const bool isFree = node && node != read.universe().world && !node->down && !node->prevInstance &&
                        !node->nextInstance && !texture.node;
    if (!isFree) return;
    // The type is replaced as a whole; of the old word only the template bit survives.
    node->typeWord = DAG_TEXTURE | (node->typeWord & DAG_TEMPLATE_BIT);
    // Node and texture point at each other. Whoever parts them has to clear both, as leavePlace
    // does.
    node->down = &texture;
    texture.node = node;
}

/// Of a texture that found no place in the list: nobody would know the node when the texture goes.
void leavePlace(AR_TextureInfo& texture) {
    Dag_node* node = std::exchange(texture.node, nullptr);
    if (!node) return;
    node->typeWord = DAG_GROUP_EMPTY;
    node->down = nullptr;
}

// ---- Records

template <class Record>
constexpr bool isCombined =
    std::is_same_v<Record, AR_LayeredShaderInfo> || std::is_same_v<Record, AR_SwitchShaderInfo>;

/// That place is the default shader's.
bool isSecond(const IR_ShaderEntry& entry) {
    // Members don't count: the entry stands in the list itself, and the one before it is the
    // first.
    return !entry.parent && entry.prev && !entry.prev->prev;
}

// readTail takes these steps in the same order, so a change here needs its match there. Each
// member stands behind a true and a false ends them: two members give true, member, true, member,
// false.
template <class Record>
void writeTail(hpfWriteInterface& out, const IR_ShaderEntry& entry, Record& record) {
    if constexpr (isCombined<Record>) out.io(record.plugins);
    if constexpr (std::is_same_v<Record, AR_SwitchShaderInfo>) out.io(record.uuid.get());
    if constexpr (std::is_same_v<Record, AR_TextureInfo>) writePlace(out, record);
    writeEntry(out, entry);
    for (TiteratorShaderList each(entry.members, true); each.notAtEnd(); each.next()) {
        out.io(true);
        out.io.writeReference(each.texture());
        writePlace(out, *each.texture());
        writeEntry(out, *each.current());
    }
    out.io(false);
    if constexpr (std::is_same_v<Record, AR_ShaderInfo>) {
        // A chunk of its own lets the reader ask whether the answer is there at all, and go by the
        // name if not.
        out.io.chunk();
        out.io(isSecond(entry));
    }
}

/// Reads what stands behind the record, files the record with `file`, and completes the entries.
template <class Record, class File>
void readTail(hpfReadInterface& read, Record& record, File file) {
    if constexpr (isCombined<Record>) read.io(record.plugins);
    if constexpr (std::is_same_v<Record, AR_SwitchShaderInfo>) {
        std::array<uint32_t, 4> uuid{};
        read.io(uuid);
        record.uuid = qxOS::Uuid(uuid);
    }
    if constexpr (std::is_same_v<Record, AR_TextureInfo>) readPlace(read, record);
    // The first one belongs to the record itself. All are kept aside, because the record isn't
    // filed until the packet has been read to its end.
    std::vector<EntryRead> entries = {readEntry(read, nullptr)};
    while (read.io.getBool()) {
        // Member textures were read with the record's fields, so their references can be resolved
        // here.
        auto* texture = read.io.lookAtReference<AR_TextureInfo>();
        // Whether a place follows depends on the texture; without it the rest of the packet can't
        // be read.
        if (!texture) {
            read.io.rejectPacket();
            break;
        }
        readPlace(read, *texture);
        entries.push_back(readEntry(read, texture));
    }
    if constexpr (std::is_same_v<Record, AR_ShaderInfo>) {
        bool isDefault = record.name.starts_with("DefaultShader");  // older files don't tell
        if (read.io.chunk()) read.io(isDefault);
        if (!isDefault) Ir_get_default_shader();  // else this one would become it
    }
    // The entries of the record and of its textures are looked at only after this call, since
    // filing is what makes them.
    IR_ShaderEntry* entry = file();
    for (EntryRead& each : entries) {
        complete(read, each.texture ? each.texture->entry : entry, each);
        // A texture that got no entry gives back the node which readPlace may have taken for it.
        if (each.texture && !each.texture->entry) leavePlace(*each.texture);
    }
    if (entry) findFilesOf(read, *entry);
}

// Reader and writer of one type of record under one packet name. The record's list of fields makes
// the difference between the types; what stands behind the fields is the work of writeTail and
// readTail.
template <class Record>
struct RecordKind : hpfPacketKind {
    explicit RecordKind(const char* name) : hpfPacketKind(name, read) {}

    void write(hpfWriteInterface& out, const IR_ShaderEntry& entry) const {
        auto& record = *static_cast<Record*>(entry.record);
        writeFilesOf(out, entry);
        out.io.startPacket(name, &record);
        out.io(record);
        writeTail(out, entry, record);
        out.io.endPacket();
    }

 private:
    static void read(hpfReadInterface& read) {
        // Before the record is made, so that a rejected packet leaves nothing to free.
        if (!read.universe().world) return read.io.rejectPacket();
        auto* record = new Record;
        read.io(*record);
        readTail(read, *record, [&] { return Ir_append_shader_entry(record); });
        // The packet's number stands for the record. The entry has another one, which readTail
        // defines, so references to a texture and to its entry stay apart.
        read.io.definePartReferenceId(read.io.getPacketReference(), record);
    }
};
const RecordKind<AR_ShaderInfo> shaders("qx.ht.shader");
const RecordKind<AR_TextureInfo> textures("qx.ht.texture");
const RecordKind<AR_EnvironmentInfo> environments("qx.ht.environment");
const RecordKind<AR_LayeredShaderInfo> layeredShaders("qx.ht.layeredShader");
const RecordKind<AR_SwitchShaderInfo> switchShaders("qx.ht.switchShader");

// ---- Lights stand with their nodes. Here is their place in the list.

const hpfPacketKind lightEntries("qx.ht.lightEntry", [](hpfReadInterface& read) {
    auto* light = read.io.lookAtReference<AR_LightInfo>();
    // The light was made with its node, so it has to be complete by now. One that has an entry
    // already is left as it is, which makes a second packet for it harmless.
    if (!light || !light->node || !light->look || light->look->entry) return;
    readTail(read, *light->look, [&] { return Ir_get_shader_entry_for_light(light); });
});

void writeLightEntry(hpfWriteInterface& out, const IR_ShaderEntry& entry) {
    // The entry of a light holds the light, but what stands in the packet's tail belongs to its
    // look.
    auto* light = static_cast<AR_LightInfo*>(entry.record);
    writeFilesOf(out, entry);
    // Nothing refers to this packet, so no object is named for it; the reference inside tells
    // which light is meant.
    out.io.startPacket(lightEntries.name, nullptr);
    out.io.writeReference(light);
    writeTail(out, entry, *light->look);
    out.io.endPacket();
}

void writeEntryPacket(hpfWriteInterface& out, const IR_ShaderEntry& entry) {
    switch (entry.kind) {
        case IR_RenderInfoType::Shader:
            return shaders.write(out, entry);
        case IR_RenderInfoType::Texture:
            return textures.write(out, entry);
        case IR_RenderInfoType::Environment:
            return environments.write(out, entry);
        case IR_RenderInfoType::LayeredShader:
            return layeredShaders.write(out, entry);
        case IR_RenderInfoType::SwitchShader:
            return switchShaders.write(out, entry);
        case IR_RenderInfoType::Light:
            return writeLightEntry(out, entry);
    }
}

}  // namespace

void hpfStoreShaders(hpfWriteInterface& out, VO_Universe& universe) {
    // A single entry that is a member of another is written by itself, without the one that holds
    // it. The walk over the list is for all other stores.
    if (out.options.entry && out.options.entry->parent) return writeEntryPacket(out, *out.options.entry);
    for (TiteratorShaderList each(universe.shaders.get(), false); each.notAtEnd(); each.next())
        if (out.stores(each.current())) writeEntryPacket(out, *each.current());
}
