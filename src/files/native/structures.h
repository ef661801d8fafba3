// Data structures as fields of packets. Their elements are records of one type, which stand in packets of their own.
#pragma once
#include <memory>
#include <optional>

#include "application/structures.h"
#include "files/native/interfaces.h"

/// `writeElement` writes an element's packet; what the filter hides travels too, unless `hidden` is off.
template <class T, class WriteElement>
void writeDataStructure(hpfWriteInterface& out, DS_Structure* structure, WriteElement writeElement,
                        bool hidden = true) {
    out.io(structure != nullptr);
    if (!structure) return;
    out.io(structure->kind, DS_get_comparator_index(structure->comparator),
           DS_get_filter_index(structure->filter), structure->word);
    std::optional<DS_FilterScope> unfiltered;
    if (hidden) unfiltered.emplace(structure);
    for (T* element : DS_elements<T>(structure)) {
        writeElement(*element);
        out.io(true);
        out.io.writeReference(element);
    }
    out.io(false);
}

/// The elements come in the order that they were written in, those that the file lacks left out. Null for none.
template <class T>
std::unique_ptr<DS_Structure> readDataStructure(hpfReadInterface& read) {
    if (!read.io.getBool()) return nullptr;
    int32_t kind = 0, comparator = 0, filter = 0, word = 0;
    read.io(kind, comparator, filter, word);
    auto structure = DS_create_type(kind);
    while (read.io.getBool())
        if (T* element = read.io.getReference<T>(); element && structure) DS_insert(structure.get(), element);
    if (!structure) return nullptr;
    structure->word = word;
    DS_set_comparator(structure.get(), DS_get_comparator_function(comparator));
    DS_set_filter(structure.get(), DS_get_filter_function(filter));
    return structure;
}
