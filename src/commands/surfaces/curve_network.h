// A patchwork through curves that cross.
#pragma once
#include <vector>

#include "commands/command.h"

struct CurveNet final : CommandOf<CurveNet> {
    static constexpr int kNumber = 51;

    std::vector<Input<MoContact>> curves;
    std::vector<Input<MoContact>> creases;      ///< curves along which it may fold
    std::vector<Input<MoContact>> shapeCurves;  ///< it is pulled through these, as far as they lie near it
    std::vector<Output<Dag_node*>> surfaces;
    Output<Dag_node*> group;
    bool meetsNeighbours = true;  ///< curves on other surfaces run on into these
    double tolerance = 0.01;      ///< so near curves cross

    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("creases", creases);
        io("shapeCurves", shapeCurves);
        io("surfaces", surfaces);
        io("group", group);
        io("meetsNeighbours", meetsNeighbours);
        io("tolerance", tolerance, FitTolerance);
    }
    /// What a run answers, beside 0. Surfaces are built all the same for `MissesShapeCurves`.
    enum Status : int { HasNoSurface = 1, MissesShapeCurves = 2 };
    int validate() const override;
    int run() override;
};
