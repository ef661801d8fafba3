#include "animation/clusters/frame_links.h"

#include <algorithm>
#include <utility>

#include "base/memory.h"
#include "scene/hanging/hangers.h"

namespace {

/// What hangs on an item: itself, and those it is linked with.
struct Links {
    DF_Frame own;
    std::vector<DF_Frame> others;
};

Hanger* hangerOf(const DF_Frame& frame) {
    return frame.item ? MO_find_hanger(MO_get_hanger_list(frame.kind, frame.item), HL_DEFORM_HANDLE)
                      : nullptr;
}
Links* linksOf(const DF_Frame& frame) {
    const Hanger* hanger = hangerOf(frame);
    return hanger ? static_cast<Links*>(hanger->data) : nullptr;
}

void add(const DF_Frame& to, const DF_Frame& other) {
    Links* links = linksOf(to);
    if (!links) {
        links = qx::newRecord<Links>();
        links->own = to;
        Hanger* list = MO_get_hanger_list(to.kind, to.item);
        MO_set_hanger_list(insert_hanger(list, HL_DEFORM_HANDLE, -1, links), to.item, to.kind);
    }
    links->others.push_back(other);
}

/// A cluster can have many links, a vertex has few.
bool areLinked(const DF_Frame& a, const DF_Frame& b) {
    const Links *ofA = linksOf(a), *ofB = linksOf(b);
    if (!ofA || !ofB) return false;
    return ofA->others.size() < ofB->others.size() ? std::ranges::find(ofA->others, b) != ofA->others.end()
                                                   : std::ranges::find(ofB->others, a) != ofB->others.end();
}

bool remove(const DF_Frame& from, const DF_Frame& other) {
    Links* links = linksOf(from);
    if (!links || !std::erase(links->others, other)) return false;
    if (links->others.empty()) {
        Hanger* list = MO_get_hanger_list(from.kind, from.item);
        MO_set_hanger_list(MO_remove_hanger(list, hangerOf(from)), from.item, from.kind);
    }
    return true;
}

}  // namespace

void CL_release_frame_links(Hanger* hanger) {
    auto* links = static_cast<Links*>(hanger->data);
    for (const DF_Frame& other : std::exchange(links->others, {})) remove(other, links->own);
    qx::freeRecord(links);
}

void DF_link_frames(const DF_Frame& a, const DF_Frame& b) {
    if (!a.item || !b.item || a == b || areLinked(a, b)) return;
    add(a, b);
    add(b, a);
}
bool DF_unlink_frames(const DF_Frame& a, const DF_Frame& b) {
    return remove(a, b) && remove(b, a);
}
std::vector<DF_Frame> DF_linked_frames(const DF_Frame& frame) {
    const Links* links = linksOf(frame);
    return links ? links->others : std::vector<DF_Frame>();
}
