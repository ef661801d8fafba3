// The surface between three or four curves, which follows them.
#pragma once
#include <vector>

#include "commands/command.h"

struct Boundary final : CommandOf<Boundary> {
    static constexpr int kNumber = 14;

    /// In any order. Three that don't close get a straight side.
    std::vector<Input<MoContact>> curves;
    Output<Dag_node*> surface;

    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("surface", surface);
    }
    int validate() const override;
    int run() override;
};
