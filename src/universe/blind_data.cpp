#include "universe/blind_data.h"

#include "base/os/memory.h"
#include "scene/hanging/hangers.h"
#include "universe/universe.h"

Hanger* VO_findUniverseHanger(Hanger* list, int32_t type, int32_t index, int occurrence) {
    Hanger* hanger = MO_find_data_block(list, type, index);
    while (hanger && occurrence-- > 0) hanger = MO_find_data_block(hanger->next, type, index);
    return hanger;
}

void VO_getUniverseHanger(int32_t type, int32_t index, int occurrence, int32_t* size, void** data) {
    const VO_Universe* universe = VO_getUniverse();
    const Hanger* hanger =
        universe ? VO_findUniverseHanger(universe->hangers, type, index, occurrence) : nullptr;
    const auto* block = hanger ? static_cast<const Data_block*>(hanger->data) : nullptr;
    *size = block ? block->size : 0;
    *data = block ? block->data : nullptr;
}

void VO_getUniverseBlindData(int32_t index, int32_t* size, void** data) {
    VO_getUniverseHanger(HL_BLIND_DATA, index, 0, size, data);
}

bool VO_setUniverseHanger(int32_t type, int32_t index, int32_t size, void* data) {
    VO_Universe* universe = VO_getUniverse();
    if (!universe) return true;
    if (size <= 0) {
        while (VO_removeUniverseHanger(type, index, 0)) {
        }
        return true;
    }
    const Hanger* hanger = MO_find_data_block(universe->hangers, type, index);
    auto* block = hanger ? static_cast<Data_block*>(hanger->data) : qx::newRecord<Data_block>();
    if (!hanger) universe->hangers = insert_hanger(universe->hangers, type, index, block);
    *block = {type, size, data};
    return true;
}

bool VO_removeUniverseHanger(int32_t type, int32_t index, int occurrence) {
    VO_Universe* universe = VO_getUniverse();
    Hanger* hanger = universe ? VO_findUniverseHanger(universe->hangers, type, index, occurrence) : nullptr;
    if (!hanger) return false;
    qx::freeRecord(static_cast<Data_block*>(hanger->data));
    hanger->data = nullptr;
    universe->hangers = MO_remove_hanger(universe->hangers, hanger);
    return true;
}
