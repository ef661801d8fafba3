// A flat surface between curves, which follows them.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/surfaces/flat_faces.h"
#include "commands/tolerances.h"

struct SetFace final : CommandOf<SetFace> {
    static constexpr int kNumber = 10;

    std::vector<Input<MoContact>> curves;  ///< in any order. A ring inside another one is a hole
    Output<Dag_node*> surface;
    Tolerances tolerances;
    FlatSide side;

    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("surface", surface);
        io("tolerances", tolerances, Since(2));
        io("side", side, OfThisOne, NotCopied, Since(3));
    }
    int validate() const override { return curves.empty() ? -2 : CommandOf::validate(); }
    int run() override;
};
extern template class CommandOf<SetFace>;
