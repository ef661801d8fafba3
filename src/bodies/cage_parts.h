// Vertices, edges and faces of a subdivision body's cage, as commands and sets hold them.
#pragma once
#include <cstdint>
#include <vector>

struct Dag_node;

namespace qxDMD {

class SubdivRemapping;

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
