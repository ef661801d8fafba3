// Edit points of a curve where it meets another shape, or itself. They go along with it.
#pragma once
#include <vector>

#include "commands/command.h"

/// Knots that a command has put into a curve. Users may have moved its points since: those stay.
struct AddedKnots {
    Dag_node* whose = nullptr;
    std::vector<double> knots;

    /// The curve without them.
    ZqOwned<zq_spline> takeOver() const;
    /// The same curve with others.
    void put(ZqOwned<zq_spline> without, std::vector<double> others);
    void restore();
    bool isChanged() const { return !knots.empty(); }
    void follow(const NewParameters& now);

    bool operator==(const AddedKnots&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("knots", knots);
    }
};

struct MeetingPoints final : CommandOf<MeetingPoints> {
    static constexpr int kNumber = 23;

    Input<Dag_node*> curve;
    std::optional<Input<Dag_node*>> other;  ///< a curve or a surface; without any, the curve itself
    bool onBoth = false;                    ///< the other curve gets them too
    double tolerance = 0.01;

    Changed<AddedKnots> added;

    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        io("other", other);
        io("onBoth", onBoth);
        io("tolerance", tolerance, FitTolerance);
        io("added", added);
    }
    int run() override;
};
extern template class CommandOf<MeetingPoints>;
void readFormerList(ioReadContext& io, MeetingPoints& points);
