// Selection sets. They stand behind everything that can be in one.
#include <algorithm>

#include "files/native/model/items.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "universe/universe.h"

namespace {

void readSets(hpfReadInterface& read) {
    auto& list = read.universe().sets;
    list = std::make_shared<SetList>();
    while (read.io.getBool()) {
        list->sets.push_back(std::make_unique<Set>());
        Set& set = *list->sets.back();
        double pivot[4][4];
        set.pivot.get(pivot);
        read.io(set.name, set.exclusive, pivot);
        set.pivot = qxLinear::AffineMatrix(pivot);
        while (read.io.getBool()) {
            if (const SetItem member = readItem(read); member.item) ST_insertMember(set, member);
        }
    }
    std::ranges::sort(list->sets, {}, [](const auto& set) -> const std::string& { return set->name; });
}
const hpfPacketKind sets("qx.ht.setList", readSets);

}  // namespace

void hpfStoreSets(hpfWriteInterface& out, VO_Universe& universe) {
    if (!universe.sets || universe.sets->sets.empty()) return;
    const auto isStored = [&](const SetItem& member) {
        return out.stores(member.node ? static_cast<const void*>(member.node) : member.item);
    };
    out.io.startPacket(sets.name, nullptr);
    for (const auto& set : universe.sets->sets) {
        if (out.options.activeOnly && std::ranges::none_of(set->items, isStored)) continue;
        double pivot[4][4];
        set->pivot.get(pivot);
        out.io(true, set->name, set->exclusive, pivot);
        for (const SetItem& member : set->items) {
            if (!canWriteItem(member) || !isStored(member)) continue;
            out.io(true);
            writeItem(out, member);
        }
        out.io(false);
    }
    out.io(false);
    out.io.endPacket();
}
