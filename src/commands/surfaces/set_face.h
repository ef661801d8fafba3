// A flat surface between curves, which follows them.
#pragma once
#include <vector>

#include "commands/bounded_results.h"
#include "commands/command.h"
#include "commands/drawn_sources.h"
#include "commands/picked_lines.h"
#include "commands/surfaces/flat_faces.h"
#include "commands/tolerances.h"

// Keeps the picked curves with the settings a flat surface is built from, and the numbers that tie
// outlines of the result to their sources. run and boundsOf both start from the same curves and
// group them into chains.
struct SetFace final : CommandOf<SetFace>, DrawsBounds, GoesAlongLines {
    static constexpr int kNumber = 10;

    std::vector<Input<MoContact>> curves;  ///< in any order; `flat_regions.h` tells what is a hole
    Output<Dag_node*> surface;
    Tolerances tolerances;
    FlatSide side;
    NumberedSources drawnFrom;  ///< the curves

    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("surface", surface);
        io("tolerances", tolerances, Since(2));
        io("side", side, OfThisOne, NotCopied, Since(3));
        io("drawnFrom", drawnFrom, NotCopied, Since(4));
    }
    // run takes curves[0] without looking, so an empty list has to be refused here.
    int validate() const override { return curves.empty() ? -2 : CommandOf::validate(); }
    int run() override;
    void eachLine(const VisitLine& visit) override { visit(LineOf(curves)); }
    void read(ioReadContext& io) override;
    std::vector<ResultBound> boundsOf(const Dag_node* result) const override;
};
extern template class CommandOf<SetFace>;
