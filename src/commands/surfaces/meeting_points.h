// Edit points of a curve where it meets another shape, or itself. They go along with it.
#pragma once
#include <vector>

#include "commands/command.h"

struct MeetingPoints final : CommandOf<MeetingPoints> {
    static constexpr int kNumber = 23;

    Input<Dag_node*> curve;
    std::optional<Input<Dag_node*>> other;  ///< a curve or a surface; without any, the curve itself
    bool onBoth = false;                    ///< the other curve gets them too
    double tolerance = 0.01;

    /// A curve that it has changed in place.
    Output<Dag_node*> changed, otherChanged;
    std::vector<double> added, addedToOther;  ///< the knots that it has put in

    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        io("other", other);
        io("onBoth", onBoth);
        io("tolerance", tolerance, FitTolerance);
        io("changed", changed);
        io("otherChanged", otherChanged);
        io("added", added, NotCopied);
        io("addedToOther", addedToOther, NotCopied);
    }
    int run() override;
    /// The curves are users' own: they stay, without the points.
    int undo() override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;
};
