#include "scene/hanging/hangers.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>
#include <new>

#include "application/lists.h"
#include "application/undo.h"
#include "base/os/memory.h"
#include "base/report.h"
#include "meshes/polyset.h"
#include "nurbs/records.h"
#include "scene/hanging/rules.h"
#include "scene/item_kinds.h"
#include "scene/node.h"
#include "scene/records.h"
#include "scene/viewing/lights.h"
#include "shading/shader_entries.h"

// ---- Lists

namespace {

void freeRecord(Hanger* hanger) {
    qxHearthBase::undoForget(hanger);
    qx::freeRecord(hanger);
}

}  // namespace

Hanger* alloc_hanger() {
    return qx::newRecord<Hanger>();
}

Hanger* insert_hanger(Hanger* list, int32_t type, int32_t index, void* data) {
    Hanger* hanger = alloc_hanger();
    hanger->type = type;
    hanger->index = index;
    hanger->data = data;
    return MO_hanger_insert_sorted(list, hanger);
}

Hanger* MO_hanger_insert_sorted(Hanger* list, Hanger* hanger) {
    const auto inRun = [&](const Hanger* other) { return other && other->type == hanger->type; };
    Hanger* before = list;
    while (before && before->type < hanger->type) before = before->next;
    if (hanger->index == -1) {
        if (inRun(before) && before->index == -1) before = before->next;
    } else {
        while (inRun(before) && before->index < hanger->index) before = before->next;
    }
    VO_ll_insert(list, hanger, before);
    return list;
}

Hanger* MO_find_hanger(Hanger* list, int32_t type, int32_t index) {
    while (list && list->type < type) list = list->next;
    if (index != -1)
        while (list && list->type == type && list->index < index) list = list->next;
    return list && list->type == type && (index == -1 || list->index == index) ? list : nullptr;
}

Hanger* MO_find_next_hanger(Hanger* hanger, int32_t type, int32_t index) {
    return hanger ? MO_find_hanger(hanger->next, type, index) : nullptr;
}

Hanger* MO_find_hanger_by_data(Hanger* list, const void* data) {
    while (list && list->data != data) list = list->next;
    return list;
}

Hanger* MO_unlink_hanger(Hanger* list, Hanger* hanger) {
    VO_ll_remove(list, hanger);
    return list;
}

Hanger* MO_remove_hanger(Hanger* list, Hanger* hanger) {
    list = MO_unlink_hanger(list, hanger);
    free_hanger(hanger);
    return list;
}

Hanger* MO_delete_hangers(Hanger* list, int32_t type, int32_t index, bool all) {
    while (Hanger* hanger = MO_find_hanger(list, type, index)) {
        list = MO_unlink_hanger(list, hanger);
        MA_free(hanger->data);
        freeRecord(hanger);
        if (!all) break;
    }
    return list;
}

// ---- Release by type

static const HangerRule* findRule(int32_t type) {
    const auto rule = std::ranges::lower_bound(MO_hangerRules, type, {}, &HangerRule::type);
    return rule != MO_hangerRules.end() && rule->type == type ? &*rule : nullptr;
}

void MO_release_memory(Hanger* hanger) {
    MA_free(hanger->data);
}
void MO_release_block(Hanger* hanger) {
    qx::freeRecord(static_cast<Data_block*>(hanger->data));
}

void free_hanger(Hanger* hanger) {
    if (!hanger) return;
    if (hanger->data)
        if (const HangerRule* rule = findRule(hanger->type); rule && rule->release) rule->release(hanger);
    freeRecord(hanger);
}

void free_hanger_list(Hanger* list) {
    for (Hanger* hanger : VO_ll_items(list)) free_hanger(hanger);
}

Hanger* MO_copy_hangers(const Hanger* from, Hanger* to) {
    for (; from; from = from->next) {
        const HangerRule* rule = findRule(from->type);
        void* copy = rule && rule->copy && from->data ? rule->copy(from) : nullptr;
        if (copy) to = insert_hanger(to, from->type, from->index, copy);
    }
    return to;
}

// ---- Items

namespace {

constexpr int kItemKinds = 92;
using Place = Hanger** (*)(void* item);

template <class Item>
Hanger** placeIn(void* item) {
    return &static_cast<Item*>(item)->hangers;
}

constexpr std::array<Place, kItemKinds> knownPlaces() {
    std::array<Place, kItemKinds> places{};
    for (int kind = 1; kind <= 32; ++kind) places[kind] = placeIn<Dag_node>;
    places[4] = placeIn<zq_face>;
    places[5] = placeIn<AR_LightInfo>;
    places[6] = places[14] = places[15] = places[16] = placeIn<AR_camera_info>;
    places[69] = placeIn<zq_cnode>;
    places[70] = placeIn<zq_snode>;
    places[81] = placeIn<MO_Curve_on_Surface>;
    places[DAG_POLYSET] = placeIn<PS_Polyset>;
    places[ITEM_POLYGON] = placeIn<PS_Polygon>;
    places[ITEM_MESH_VERTEX] = placeIn<PS_Vertex>;
    places[ITEM_SHADER_ENTRY] = placeIn<IR_ShaderEntry>;
    places[26] = nullptr;
    return places;
}

constexpr std::array<Place, kItemKinds> places = knownPlaces();

Hanger** findPlace(int kind, void* item) {
    return item && kind > 0 && kind < kItemKinds && places[kind] ? places[kind](item) : nullptr;
}

}  // namespace

Hanger* MO_get_hanger_list(int kind, void* item) {
    Hanger** place = findPlace(kind, item);
    return place ? *place : nullptr;
}

void MO_set_hanger_list(Hanger* list, void* item, int kind) {
    if (Hanger** place = findPlace(kind, item)) *place = list;
}

// ---- Indices

namespace {
std::array<bool, 51> indexInUse;
}

int get_hanger_index() {
    const auto found = std::find(indexInUse.begin() + 1, indexInUse.end(), false);
    if (found == indexInUse.end()) {
        rptError("Ran out of hanger indicies in get_hanger_index().\n");
        return 0;
    }
    *found = true;
    return static_cast<int>(found - indexInUse.begin());
}

void free_hanger_index(int index) {
    if (index < 1 || index >= static_cast<int>(indexInUse.size()))
        return rptError("Invalid index (%d) passed to free_hanger_index().\n", index);
    indexInUse[index] = false;
}

// ---- Bytes

Data_block* MO_copy_data_block(const Data_block& from) {
    const auto size = static_cast<size_t>(from.size);
    void* memory = MA_malloc(sizeof(Data_block) + size);
    if (!memory) throw std::bad_alloc();
    auto* copy = new (memory) Data_block(from);
    copy->data = copy + 1;
    if (size) std::memcpy(copy->data, from.data, size);
    return copy;
}

Hanger* MO_find_data_block(Hanger* hanger, int32_t type, int32_t index) {
    if (type != HL_BLIND_DATA || index >= 0) return MO_find_hanger(hanger, type, index);
    hanger = MO_find_hanger(hanger, type);
    while (hanger && hanger->index != index) hanger = MO_find_next_hanger(hanger, type);
    return hanger;
}

Data_block MO_get_item_int_hanger(int kind, void* item, int32_t type, int32_t index) {
    const Hanger* hanger = MO_find_data_block(MO_get_hanger_list(kind, item), type, index);
    return hanger && hanger->data ? *static_cast<Data_block*>(hanger->data) : Data_block();
}

bool MO_remove_item_int_hanger(int kind, void* item, int32_t type, int32_t index) {
    Hanger** list = findPlace(kind, item);
    Hanger* hanger = list ? MO_find_data_block(*list, type, index) : nullptr;
    if (hanger) *list = MO_remove_hanger(*list, hanger);
    return hanger != nullptr;
}

bool MO_set_item_int_hanger(int kind, void* item, int32_t type, int32_t index, int32_t size, void* data) {
    Hanger** list = findPlace(kind, item);
    if (!list) return false;
    if (size < 1) {
        while (MO_remove_item_int_hanger(kind, item, type, index)) {
        }
        return true;
    }
    Hanger* hanger = MO_find_data_block(*list, type, index);
    if (!hanger || !hanger->data) {
        auto* block = qx::newRecord<Data_block>();
        block->kind = type;
        if (hanger)
            hanger->data = block;
        else
            *list = insert_hanger(*list, type, index, block);
        hanger = MO_find_hanger_by_data(*list, block);
    }
    auto* block = static_cast<Data_block*>(hanger->data);
    block->size = size;
    block->data = data;
    return true;
}
