// View bookmarks, behind their groups.
#include "display/views/bookmarks.h"

#include <algorithm>
#include <type_traits>

#include "files/native/order.h"
#include "files/native/registry.h"
#include "universe/universe.h"

namespace {

using Id = ViewBookMark::Id;

/// Files hold a list of pairs as two lists.
template <class First, class Second>
struct Columns {
    std::vector<First> first;
    std::vector<Second> second;

    explicit Columns(const std::vector<std::pair<First, Second>>& pairs) {
        for (const auto& [one, other] : pairs) first.push_back(one), second.push_back(other);
    }
    std::vector<std::pair<First, Second>> pairs() const {
        std::vector<std::pair<First, Second>> pairs;
        for (size_t i = 0; i < std::min(first.size(), second.size()); ++i)
            pairs.emplace_back(first[i], second[i]);
        return pairs;
    }
};

template <class Io, class First, class Second>
void walk(Io& io, std::vector<std::pair<First, Second>>& pairs) {
    Columns columns(pairs);
    if constexpr (std::is_same_v<First, ViewBookMark::File>)
        walk(io, columns.first);
    else
        io(columns.first);
    io(columns.second);
    if constexpr (Io::isReading) pairs = columns.pairs();
}
template <class Io, class Element>
void walk(Io& io, std::vector<Element>& list) {
    io(list);
}

/// The same for both ways.
template <class Io>
void walk(Io& io, ViewBookMark& b) {
    io(b.name, b.tabName, b.perspective, b.eye, b.view, b.up, b.nearPlane, b.farPlane, b.min, b.max);
    io(b.windowAspectRatio, b.fov, b.perspGain, b.oDistance, b.fDistance, b.drawModes);
    const auto shown = [&io](auto& lists) {
        walk(io, lists.visible);
        walk(io, lists.invisible);
    };
    shown(b.nodes), shown(b.entities), shown(b.layers), shown(b.categories);
    shown(b.fileSets), shown(b.files), shown(b.fileLayers);
    io(b.symmetryOn, b.symmetryOff);
    walk(io, b.shaderChoices);
}

const hpfPacketKind groups("qx.ht.viewBookMarkGroup", [](hpfReadInterface& read) {
    auto group = std::make_shared<ViewBookMarkGroup>();
    Id uuid{};
    read.io(group->name, group->mask, uuid);
    group->uuid = qxOS::Uuid(uuid);
    read.universe().bookmarkGroups.push_back(std::move(group));
});

const hpfPacketKind bookmarks("qx.ht.viewBookMark", [](hpfReadInterface& read) {
    auto bookmark = std::make_shared<ViewBookMark>();
    Id group{};
    walk(read.io, *bookmark);
    read.io(group);
    for (const auto& each : read.universe().bookmarkGroups)
        if (each->uuid.get() == group) bookmark->group = each;
    read.universe().bookmarks.push_back(std::move(bookmark));
});

}  // namespace

void hpfStoreBookmarkGroups(hpfWriteInterface& out, VO_Universe& universe) {
    for (const auto& group : universe.bookmarkGroups) {
        out.io.startPacket(groups.name, nullptr);
        out.io(group->name, group->mask, group->uuid.get());
        out.io.endPacket();
    }
}

void hpfStoreBookmarks(hpfWriteInterface& out, VO_Universe& universe) {
    for (const auto& bookmark : universe.bookmarks) {
        const auto group = bookmark->group.lock();
        out.io.startPacket(bookmarks.name, nullptr);
        walk(out.io, *bookmark);
        out.io(group ? group->uuid.get() : Id());
        out.io.endPacket();
    }
}
