#include "animation/clusters/frame_links.h"

#include <algorithm>
#include <utility>

#include "base/os/memory.h"
#include "scene/hanging/hangers.h"

namespace {

struct Link {
    DF_Frame to;
    size_t back;  ///< the place of the other end among the links there
};

/// What hangs on an item: itself, and those it is linked with. A cluster can have many links, a vertex has few.
struct Links {
    DF_Frame own;
    std::vector<Link> others;
};

Hanger* hangerOf(const DF_Frame& frame) {
    return frame.item ? MO_find_hanger(MO_get_hanger_list(frame.kind, frame.item), HL_DEFORM_HANDLE)
                      : nullptr;
}
Links* linksOf(const DF_Frame& frame) {
    const Hanger* hanger = hangerOf(frame);
    return hanger ? static_cast<Links*>(hanger->data) : nullptr;
}

Links& makeLinks(const DF_Frame& frame) {
    if (Links* links = linksOf(frame)) return *links;
    auto* links = qx::newRecord<Links>();
    links->own = frame;
    Hanger* list = MO_get_hanger_list(frame.kind, frame.item);
    MO_set_hanger_list(insert_hanger(list, HL_DEFORM_HANDLE, -1, links), frame.item, frame.kind);
    return *links;
}

/// Looked for at the end that has fewer.
const Link* findLink(const DF_Frame& a, const DF_Frame& b) {
    const Links *ofA = linksOf(a), *ofB = linksOf(b);
    if (!ofA || !ofB) return nullptr;
    if (ofA->others.size() > ofB->others.size()) {
        const Link* back = findLink(b, a);
        return back ? &ofA->others[back->back] : nullptr;
    }
    const auto found = std::ranges::find(ofA->others, b, &Link::to);
    return found == ofA->others.end() ? nullptr : &*found;
}

/// The last link takes the place of the one that goes.
void remove(const DF_Frame& from, size_t place) {
    Links& links = *linksOf(from);
    const Link last = links.others.back();
    links.others.pop_back();
    if (place < links.others.size()) {
        links.others[place] = last;
        linksOf(last.to)->others[last.back].back = place;
    }
    if (!links.others.empty()) return;
    Hanger* list = MO_get_hanger_list(from.kind, from.item);
    MO_set_hanger_list(MO_remove_hanger(list, hangerOf(from)), from.item, from.kind);
}

}  // namespace

void CL_release_frame_links(Hanger* hanger) {
    auto* links = static_cast<Links*>(hanger->data);
    for (const Link& link : std::exchange(links->others, {})) remove(link.to, link.back);
    qx::freeRecord(links);
}

void DF_link_frames(const DF_Frame& a, const DF_Frame& b) {
    if (!a.item || !b.item || a == b || findLink(a, b)) return;
    Links &ofA = makeLinks(a), &ofB = makeLinks(b);
    ofA.others.push_back({b, ofB.others.size()});
    ofB.others.push_back({a, ofA.others.size() - 1});
}
bool DF_unlink_frames(const DF_Frame& a, const DF_Frame& b) {
    const Link *there = findLink(a, b), *back = findLink(b, a);
    if (!there || !back) return false;
    const size_t placeAtA = back->back, placeAtB = there->back;
    remove(a, placeAtA);
    remove(b, placeAtB);
    return true;
}
std::vector<DF_Frame> DF_linked_frames(const DF_Frame& frame) {
    std::vector<DF_Frame> frames;
    if (const Links* links = linksOf(frame))
        for (const Link& link : links->others) frames.push_back(link.to);
    return frames;
}
