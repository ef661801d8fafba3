// Categories of layers. They stand behind the layers.
#include "scene/layers/categories.h"

#include "files/native/order.h"
#include "files/native/registry.h"
#include "scene/layers/layers.h"
#include "universe/universe.h"

template <class Io>
void fields(Io& io, MO_Category& category) {
    io("name", category.name);
    io("description", category.description);
    io("on", category.on);
    io("picked", category.picked);
}

namespace {

void readCategories(hpfReadInterface& read) {
    if (!read.options.layers) return;
    auto& universe = read.universe();
    universe.categories = std::make_shared<CategoryList>();
    CategoryList& list = *universe.categories;
    while (read.io.getBool()) {
        MO_Category& category = list.insert(list.all.end());
        std::array<uint32_t, 4> uuid{};
        std::vector<int32_t> layers;
        LayerColour colour{};
        read.io(category, uuid);
        if (read.io.getBool()) {
            read.io(colour);
            category.colour = colour;
        }
        read.io(layers);
        category.uuid = qxOS::Uuid(uuid);
        category.added.insert(layers.begin(), layers.end());
    }
}
const hpfPacketKind categories("qx.ht.categories", readCategories);

}  // namespace

void hpfStoreCategories(hpfWriteInterface& out, VO_Universe& universe) {
    if (!universe.categories || universe.categories->all.empty()) return;
    if (out.options.activeOnly && !MO_paste_in_categories()) return;
    out.io.startPacket(categories.name, nullptr);
    for (MO_Category& category : universe.categories->all) {
        std::vector<int32_t> layers;
        if (!MO_category_is_builtin(&category)) layers = MO_category_members(&category);
        std::erase_if(layers, [&](int layer) { return !out.stores(LY_get_layer(layer)); });
        if (out.options.activeOnly && layers.empty()) continue;
        out.io(true, category, category.uuid.get(), category.colour.has_value());
        if (category.colour) out.io(*category.colour);
        out.io(layers);
    }
    out.io(false);
    out.io.endPacket();
}
