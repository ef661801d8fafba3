// A curve in space from two drawings of it, which follows both.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/group_moves.h"

struct CombineCurves final : LedByGroups<CommandOf<CombineCurves>> {
    static constexpr int kNumber = 21;

    Input<MoContact> first, second;
    // Along which of the world's axes each of them is seen
    int32_t firstAxis = 0, secondAxis = 1;
    NamedAxes axes;  ///< which go along where both drawings are moved as one
    std::vector<Output<Dag_node*>> results;
    Output<Dag_node*> group;
    double tolerance = 0.01;

    template <class Io>
    void fields(Io& io) {
        io("first", first);
        io("second", second);
        io("firstAxis", firstAxis, Range(0, 2));
        io("secondAxis", secondAxis, Range(0, 2));
        io("results", results);
        io("group", group);
        io("tolerance", tolerance, FitTolerance);
        io("axes", axes, NotCopied, Since(2));
        io("moves", groupMoves, NotCopied, Since(2));
    }
    int validate() const override { return firstAxis == secondAxis ? -3 : CommandOf::validate(); }
    int run() override;
};
extern template class CommandOf<CombineCurves>;
