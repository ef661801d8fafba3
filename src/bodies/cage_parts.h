// Vertices, edges and faces of a subdivision body's cage, as commands and sets hold them.
#pragma once
#include <cstdint>
#include <vector>

#include "scene/item_kinds.h"

struct Dag_node;

namespace qxDMD {

class SubdivRemapping;

/// One of them, as picks and sets name it: by its kind, its body, and its number counted from 1 in place of an address.
struct CagePart {
    int32_t kind;  ///< ITEM_SUBDIV_VERTEX, ..._EDGE or ..._FACE
    Dag_node* body;
    int32_t number;

    static bool isKind(int kind) { return kind >= ITEM_SUBDIV_VERTEX && kind <= ITEM_SUBDIV_FACE; }
    static CagePart of(int kind, const void* item, Dag_node* body) {
        return {kind, body, static_cast<int32_t>(reinterpret_cast<intptr_t>(item)) - 1};
    }
    void* item() const { return reinterpret_cast<void*>(static_cast<intptr_t>(number) + 1); }
    bool isThere() const;
    /// Where it is from now on.
    CagePart after(const SubdivRemapping& remapping) const;
    bool operator==(const CagePart&) const = default;
};

struct CageParts {
    Dag_node* body = nullptr;
    std::vector<int32_t> vertices, edges, faces;
    bool operator==(const CageParts&) const = default;

    /// To the numbers that they have from now on, and the body that they are in. False, with nothing changed, when they have parted.
    bool follow(const SubdivRemapping& remapping);
    /// The cage as a thing that others read or change, apart from its surfaces. Null without one.
    const void* cage() const;
};

template <class Io>
void fields(Io& io, CageParts& parts) {
    io(parts.body, parts.vertices, parts.edges, parts.faces);
}

}  // namespace qxDMD
