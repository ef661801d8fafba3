// What a divided surface or patchwork has, beside the copy of it that a piece has: both stay alike.
#pragma once
#include <algorithm>
#include <vector>

#include "commands/inputs.h"

template <class Record>
struct Copied {
    Input<Record*> original;
    Output<Record*> copy;

    bool isLost() const { return !original.value || !copy.value; }
    bool operator==(const Copied&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("original", original);
        io("copy", copy);
    }
};

/// For files in which they stood in two lists.
template <class Record>
std::vector<Copied<Record>> copiedInPairs(const std::vector<Input<Record*>>& originals,
                                          const std::vector<Output<Record*>>& copies) {
    std::vector<Copied<Record>> all;
    for (size_t i = 0; i < std::min(originals.size(), copies.size()); ++i)
        all.push_back({originals[i], copies[i]});
    return all;
}
