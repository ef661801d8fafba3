// A surface through a row of curves, which follows them.
#pragma once
#include <vector>

#include "commands/command.h"
#include "shapes/sweeps/skin.h"

struct Skin final : CommandOf<Skin>, SkinOptions {
    static constexpr int kNumber = 9;
    static constexpr int kBetweenTwo = 13;  ///< the same kind, for exactly two curves

    std::vector<Input<MoContact>> sections;
    Output<Dag_node*> surface;

    template <class Io>
    void fields(Io& io) {
        io("sections", sections);
        io("surface", surface);
        io("linear", isLinear);
        io("closed", isClosed);
        io("even", isEven);
        io("matchesFirst", matchesFirst);
        io("followsLength", followsLength);
        io("tolerance", tolerance, AtLeast(0));
        io("subdivisions", subdivisions, Range(1, 1000));
    }

    /// What a run answers, beside 0. The surface is shown all the same where it turns over.
    enum Status : int { HasTooFewSections = -2, NoSurface = 1, FoldsBack = 2 };
    int validate() const override;
    bool isSameAnywhere() const override { return true; }
    int run() override;
};
extern template class CommandOf<Skin>;
