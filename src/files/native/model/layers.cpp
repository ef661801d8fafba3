// The layers of a scene, one after the other as the tree has them. Folders stand before what lies in them.
#include <algorithm>

#include "application/undo.h"
#include "base/os/system.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "scene/layers/table.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

template <class Io>
void fields(Io& io, LayerPlane& plane) {
    io("origin", plane.origin);
    io("normal", plane.normal);
}
template <class Io>
void fields(Io& io, MO_Layer& layer) {
    io("flags", layer.flags);
    io("symmetryPlane", layer.symmetryPlane);
    io("length", layer.length);
    io("colour", layer.colour);
}

namespace {

/// Marks of work under way, and what the user has picked.
constexpr uint32_t kOfSession = LY_SELECTED | LY_SYMMETRY_OFF_MARK | LY_SYMMETRY_ON_MARK;

void readLayers(hpfReadInterface& read) {
    // The table then stays as it was. readNode asks the same option and puts its nodes on layer 0,
    // so that they don't name layers that weren't read.
    if (!read.options.layers) return;
    auto& universe = read.universe();
    if (universe.layers) return read.io.rejectPacket();  // a table can be much larger than its packet
    const qxHearthBase::Unrecorded unrecorded;
    universe.layers = std::make_shared<LayerTable>();
    LayerTable& table = *universe.layers;
    layer_table_init_default(table);
    // The mark is on while layers are made, named and moved, and goes off once the creation layer
    // and the next number are settled.
    table.loading = true;
    int32_t creationLayer = 0, nextNumber = 0;
    read.io(creationLayer, nextNumber);
    while (read.io.getBool()) {
        int32_t number = LY_NONE, folder = 0;
        std::string name;
        read.io(number, folder, name);
        MO_Layer values;
        read.io(values);
        std::array<uint32_t, 4> uuid{};
        read.io(uuid);

        // Number 0 is the root, which the default table already has. For other numbers the table
        // may answer null; the entry's fields have been read by then, so the loop can go on with
        // the next one.
        MO_Layer* layer = number == 0 ? table.root : layer_table_get_or_create(table, number);
        if (!layer) continue;
        // A normal of (0, 0, 0) becomes (0, 1, 0).
        if (std::ranges::all_of(values.symmetryPlane.normal, [](double x) { return x == 0; }))
            values.symmetryPlane.normal[1] = 1;  // no plane has none
        layer->symmetryPlane = values.symmetryPlane;
        layer->length = values.length;
        layer->colour = values.colour;
        if (number == 0) {  // it is always there to be seen and picked
            // Of the root's flags just this one is taken over. Its stored name, folder and uuid
            // are read but not used.
            layer->put(LY_SYMMETRIC, values.has(LY_SYMMETRIC));
            continue;
        }
        layer->flags = values.flags & ~(kOfSession | LY_CONSTRUCTION);
        if (qxOS::Uuid(uuid).valid()) layer->uuid = qxOS::Uuid(uuid);
        layer_set_name(table, *layer, name);
        // Folder 0 needs no move. Others are looked up among the layers read so far, which is why
        // the order in the packet matters.
        if (folder) layer_table_move_under(table, layer_table_find(table, folder), layer);
    }
    // The creation layer can only be checked now that the layers are in the table; one that isn't
    // found gives way to 0.
    layer_table_set_creation_layer(table, layer_table_find(table, creationLayer) ? creationLayer : 0);
    table.nextNumber = layer_table_valid_number(nextNumber) ? nextNumber : 0;
    if (!table.nextNumber) layer_table_next_number(table);
    table.loading = false;
}
const hpfPacketKind layers("qx.ht.layers", readLayers);

}  // namespace

void hpfStoreLayers(hpfWriteInterface& out, VO_Universe& universe) {
    if (!universe.layers) return;
    const LayerTable& table = *universe.layers;
    const bool all = qxOS::GetEnv("VOREL_VIEW_BOOKMARK_PUBLISHING");
    // The root passes whatever the options say, since the reader takes its symmetry, length and
    // colour from an entry of its own.
    const auto isStored = [&](const MO_Layer* layer) {
        return layer == table.root || all || out.stores(layer);
    };
    const MO_Layer* const current = layer_table_find(table, table.creationLayer);
    out.io.startPacket(layers.name, nullptr);
    // A creation layer that stays out of the file is written as 0, so the header doesn't name a
    // layer without an entry.
    out.io(current && isStored(current) ? table.creationLayer : 0, table.nextNumber);
    for (LayerWalker walker(table.root, true); walker.notAtEnd(); walker.next()) {
        MO_Layer& layer = *walker.current();
        if (!isStored(&layer)) continue;
        // The leading true keeps the reader's loop going and the false behind the loop ends it.
        // The fields must stay in the order in which readLayers takes them.
        out.io(true, layer.number, layer.parent ? layer.parent->number : 0, layer.name, layer,
               layer.uuid.get());
    }
    out.io(false);
    out.io.endPacket();
}
