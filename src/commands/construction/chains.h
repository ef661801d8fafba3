// Inputs of commands that take several curves, each picked piece by piece.
#pragma once
#include <vector>

#include "commands/command.h"
#include "construction/contacts/contact_chain.h"

struct CurveChain {
    std::vector<Input<MoContact>> curves;

    CurveChain() = default;
    CurveChain(MoContact curve) : curves{std::move(curve)} {}
    CurveChain(std::vector<Input<MoContact>> pieces) : curves(std::move(pieces)) {}
    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
    }
    bool operator==(const CurveChain&) const = default;
};

inline std::vector<MoMultiContact> chainsOf(const std::vector<CurveChain>& chains) {
    std::vector<MoMultiContact> all;
    for (const CurveChain& chain : chains)
        all.emplace_back(std::vector<MoContact>(chain.curves.begin(), chain.curves.end()));
    return all;
}
