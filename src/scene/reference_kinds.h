// Picked things of scenes that this one shows. Their numbers go with those of item_kinds.h.
#pragma once
#include <cstdint>

enum ReferenceKind : int32_t {
    ITEM_REF_OBJECT = 99,
    ITEM_REF_LAYER = 100,
    ITEM_REF_FILE = 101,
    ITEM_REF_FILESET = 102,
};

constexpr bool isOfReferences(int32_t kind) {
    return kind >= ITEM_REF_OBJECT && kind <= ITEM_REF_FILESET;
}
