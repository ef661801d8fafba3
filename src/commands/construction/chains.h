// Inputs of commands that take several curves, each picked piece by piece.
#pragma once
#include <vector>

#include "commands/command.h"
#include "construction/contacts/contact_chain.h"

/// The contacts of all chains lie one after the other; `counts` tells how many each chain has. Those behind the last one are a chain each.
inline std::vector<MoMultiContact> chainsOf(const std::vector<Input<MoContact>>& contacts,
                                            const std::vector<int32_t>& counts) {
    std::vector<MoMultiContact> chains;
    size_t from = 0;
    for (size_t i = 0; from < contacts.size(); ++i) {
        const size_t count = i < counts.size() ? std::max(counts[i], 1) : 1;
        const size_t to = std::min(from + count, contacts.size());
        chains.emplace_back(std::vector<MoContact>(contacts.begin() + from, contacts.begin() + to));
        from = to;
    }
    return chains;
}
