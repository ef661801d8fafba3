// Sections that a tool draws through objects. The command keeps them together; what it draws is the tool's.
#pragma once
#include <array>

#include "base/linear/shapes.h"
#include "commands/command.h"

struct DynamicSection final : CommandOf<DynamicSection> {
    static constexpr int kNumber = 73;

    std::vector<Input<Dag_node*>> objects;
    std::optional<Input<VO_Displayable*>> display;  ///< shows the sections
    qxLinear::ParamLine plane{{0., 0., 0.}, qxLinear::Vector(0., 0., 1.)};
    int32_t toolMode = 1, toolCount = 50, toolFlag = 0;
    std::array<double, 3> toolValues{1, 0, 1};

    template <class Io>
    void fields(Io& io) {
        io("objects", objects);
        io("display", display);
        io("plane", plane);
        io("toolMode", toolMode);
        io("toolCount", toolCount);
        io("toolFlag", toolFlag);
        io("toolValues", toolValues);
    }
    int run() override { return 0; }
};
extern template class CommandOf<DynamicSection>;
