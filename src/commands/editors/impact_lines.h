// Where a tape from the ground round the front of a vehicle has given lengths: the areas between are those that pedestrians' heads hit.
#pragma once
#include <vector>

#include "commands/command.h"

struct ImpactLines final : CommandOf<ImpactLines> {
    static constexpr int kNumber = 65;
    enum Status : int {
        HasNoLines = 1,
        IsIncomplete = 2  ///< parts of the skin can't be cut, so lines may be elsewhere
    };

    std::vector<Input<DagNodeInstance>> nodes;  ///< the vehicle's outer skin, without groups
    std::vector<Output<Dag_node*>> lines;
    std::vector<int32_t> linesOf;  ///< the length of each, by its number
    Output<Dag_node*> group;

    std::vector<double> lengths = {100, 170, 210};  ///< in centimetres, as UN Regulation 127 has them
    qxLinear::Point ground;
    qxLinear::Vector up{0, 0, 1}, rearwards{1, 0, 0};
    double spacing = 1;  ///< of the planes in which the tape is held
    double tolerance = 0.01;
    std::string label;  ///< what stands at the start of the first line
    Output<VO_Displayable*> marker;

    template <class Io>
    void fields(Io& io) {
        io("nodes", nodes);
        io("lines", lines);
        io("linesOf", linesOf, NotCopied);
        io("group", group);
        io("lengths", lengths);
        io("ground", ground);
        io("up", up);
        io("rearwards", rearwards);
        io("spacing", spacing, AtLeast(1e-3));
        io("tolerance", tolerance, FitTolerance);
        io("label", label, Since(2));
        io("marker", marker, Since(2));
    }
    int validate() const override;
    int run() override;

 private:
    void showLabel();
    void removeLabel();
    const Dag_node* labelled() const;  ///< the line that it lies on
};
extern template class CommandOf<ImpactLines>;
