// Lists of other packets' objects as packets. The elements are of one type, which the reader names: nothing else gets
// into the list.
//
//     writeItemListPacket(out, command.surfaces);   // before the owner's packet
//     out.io.writeReference(command.surfaces);      // in it
//
//     command.surfaces = readItemList<Dag_node>(read);
#pragma once
#include <cstdint>
#include <vector>

#include "application/lists.h"
#include "files/native/interfaces.h"

/// Nothing for an empty list. What it holds has to be in the file before the owner's packet.
void writeItemListPacket(hpfWriteInterface& out, const VO_List* first);

/// What the file holds of a list: the numbers of its objects.
struct hpfItemNumbers {
    std::vector<uint32_t> numbers;
};

/// A new list, to be called at the place of the reference to it. Objects that the file lacks are left out.
template <class T>
VO_List* readItemList(hpfReadInterface& read) {
    VO_List* list = nullptr;
    VO_List* last = nullptr;
    const auto* items = read.io.lookAtReference<hpfItemNumbers>();
    if (!items) return nullptr;
    for (const uint32_t number : items->numbers)
        if (T* item = read.io.getReferenceDefinition<T>(number))
            last = VO_list_append(last ? last : list, item);
    return list;
}
