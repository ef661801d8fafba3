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
    // Lists of unequal length are cut to the shorter one: three firsts and two seconds give two
    // pairs.
    std::vector<std::pair<First, Second>> pairs() const {
        std::vector<std::pair<First, Second>> pairs;
        for (size_t i = 0; i < std::min(first.size(), second.size()); ++i)
            pairs.emplace_back(first[i], second[i]);
        return pairs;
    }
};

template <class Io, class First, class Second>
void walkPairs(Io& io, std::vector<std::pair<First, Second>>& pairs) {
    // Filled from the pairs when writing. When reading, the columns are what the file fills, and
    // the pairs are made from them at the end.
    Columns columns(pairs);
    // A File is a pair itself, so its column is split once more and such a field takes three lists
    // in the file.
    if constexpr (std::is_same_v<First, ViewBookMark::File>)
        walkPairs(io, columns.first);
    else
        io(columns.first);
    io(columns.second);
    if constexpr (Io::isReading) pairs = columns.pairs();
}

/// Goes through a bookmark's list as its packet does, and sees to what packets can't hold by themselves.
template <class Io>
struct BookmarkIo {
    Io& io;
    std::vector<std::shared_ptr<ViewBookMarkGroup>>& groups;

    template <class T, class... Abouts>
    void operator()(qx::FieldName name, T& field, const Abouts&... abouts) {
        // A weak pointer means nothing in a file, so a group goes by its uuid. Lists of pairs go
        // as columns, and all other fields pass on unchanged with their name and what is told
        // about them.
        if constexpr (std::is_same_v<T, std::weak_ptr<ViewBookMarkGroup>>)
            walkGroup(field);
        else if constexpr (requires { walkPairs(io, field); })
            walkPairs(io, field);
        else
            io(name, field, abouts...);
    }
    void walkGroup(std::weak_ptr<ViewBookMarkGroup>& field) {
        // When reading, the field is still empty here and the uuid gets overwritten by the one in
        // the file. When writing, a bookmark whose group is missing or gone stores an empty Id.
        const auto group = field.lock();
        Id uuid = group ? group->uuid.get() : Id();
        io(uuid);
        // Groups have to be in the scene by now. Without a match the bookmark stays without a
        // group; if several groups had the same uuid, the last would win.
        if constexpr (Io::isReading)
            for (const auto& each : groups)
                if (each->uuid.get() == uuid) field = each;
    }
};
// Lets walkRecord treat the bookmark as one record while its fields take the way through
// BookmarkIo, which needs the groups of the scene. Reading and writing share it, so the order of
// the fields can't drift apart.
struct StoredBookmark {
    ViewBookMark& bookmark;
    VO_Universe& universe;

    template <class Io>
    void fields(Io& io) {
        BookmarkIo<Io> inner{io, universe.bookmarkGroups};
        qx::walkFields(inner, bookmark);
    }
};

const hpfPacketKind groups("qx.ht.viewBookMarkGroup", [](hpfReadInterface& read) {
    auto group = std::make_shared<ViewBookMarkGroup>();
    Id uuid{};
    // The same order as in hpfStoreBookmarkGroups; the uuid comes as a plain Id and is wrapped
    // afterwards.
    read.io(group->name, group->mask, uuid);
    group->uuid = qxOS::Uuid(uuid);
    read.universe().bookmarkGroups.push_back(std::move(group));
});

const hpfPacketKind bookmarks("qx.ht.viewBookMark", [](hpfReadInterface& read) {
    const auto bookmark = std::make_shared<ViewBookMark>();
    StoredBookmark stored{*bookmark, read.universe()};
    read.io.walkRecord(read.io, stored);
    const auto& [width, height, pixels] = bookmark->thumbnail;
    // Counted in 64 bits: in 32 bits, 65536 by 65536 would wrap to 0 and agree with an empty list
    // of pixels. A picture that doesn't fit its size is dropped, and the bookmark stays.
    if (pixels.size() != uint64_t{width} * height) bookmark->thumbnail = {};
    if (bookmark->hardwareShading) bookmark->hardwareShading->validate();
    read.universe().bookmarks.push_back(bookmark);
});

}  // namespace

void hpfStoreBookmarkGroups(hpfWriteInterface& out, VO_Universe& universe) {
    for (const auto& group : universe.bookmarkGroups) {
        // No object is named for the packet, as bookmarks find their group by uuid and not by
        // reference.
        out.io.startPacket(groups.name, nullptr);
        out.io(group->name, group->mask, group->uuid.get());
        out.io.endPacket();
    }
}

void hpfStoreBookmarks(hpfWriteInterface& out, VO_Universe& universe) {
    for (const auto& bookmark : universe.bookmarks) {
        StoredBookmark stored{*bookmark, universe};
        out.io.startPacket(bookmarks.name, nullptr);
        out.io.walkRecord(out.io, stored);
        out.io.endPacket();
    }
}
