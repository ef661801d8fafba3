// Curves that turn about an axis, and the surfaces that they leave behind.
#pragma once
#include <vector>

#include "commands/command.h"
#include "geometry/engines/revolve.h"

struct Revolve final : CommandOf<Revolve> {
    static constexpr int kNumber = 12;

    std::vector<Input<MoContact>> profiles;
    std::vector<Output<Dag_node*>> surfaces;  ///< the pieces of the first profile, then those of the next
    double point[3] = {0, 0, 0};              ///< on the axis
    double direction[3] = {0, 0, 1};
    RevolveSweep sweep;
    int32_t pieces = 1;  ///< equal ones, for each profile
    double tolerance = 0.001;

    template <class Io>
    void fields(Io& io) {
        io("profiles", profiles);
        io("surfaces", surfaces);
        io("point", point);
        io("direction", direction);
        io("from", sweep.from);
        io("to", sweep.to);
        io("pitch", sweep.pitch);
        io("degree", sweep.degree, Range(2, 7));
        io("pieces", pieces, Range(1, 100));
        io("tolerance", tolerance, AtLeast(0));
    }

    int validate() const override;
    int run() override;
};
