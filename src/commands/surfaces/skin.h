// A surface through a row of curves, which follows them.
#pragma once
#include <vector>

#include "commands/command.h"
#include "geometry/engines/skin.h"

struct Skin final : CommandOf<Skin> {
    static constexpr int kNumber = 9;

    std::vector<Input<MoContact>> sections;
    Output<Dag_node*> surface;
    SkinOptions options;

    template <class Io>
    void fields(Io& io) {
        io("sections", sections);
        io("surface", surface);
        io("linear", options.isLinear);
        io("closed", options.isClosed);
        io("even", options.isEven);
        io("tolerance", options.tolerance, AtLeast(0));
        io("subdivisions", options.subdivisions, Range(1, 1000));
    }

    int validate() const override;
    int run() override;
    bool replace(const CommandThing& input, const CommandThing& replacement) override;

    /// Has every section run as the first one does, so that the surface isn't twisted.
    void align();
};
