// A kind of command for the tests: a curve that is made from others.
#pragma once
#include <vector>

#include "commands/commands.h"
#include "nurbs/build.h"
#include "scene/shapes/geometry.h"

namespace commands_test {

/// A copy of the first curve, pushed away by where the others begin. All of it in the world.
struct Push final : CommandOf<Push> {
    static constexpr int kNumber = 120;

    Input<Dag_node*> curve;
    std::vector<Input<Dag_node*>> others;
    Output<Dag_node*> result;
    double factor = 1;
    int runs = 0;
    int failure = 0;                  ///< what it answers in place of running
    void (*atWork)(Push&) = nullptr;  ///< done once, by the next run
    qxLinear::AffineMatrix toResult;  ///< from the world into the result's space, as the last run found it

    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        io("others", others);
        io("result", result);
        io("factor", factor);
        io("runs", runs, ByHand);
        io("failure", failure, ByHand);
        io("atWork", atWork, ByHand);
        io("toResult", toResult, ByHand);
    }

    int run() override;
    /// What `result` has to hold, in its own space. Null where there is nothing to make it from.
    ZqOwned<zq_spline> made() const;
};

/// Installed in the current scene, and not run yet.
Push& newPush(Dag_node* curve, std::vector<Dag_node*> others = {});

}  // namespace commands_test
