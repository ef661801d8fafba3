// Curves in space that follow a chain of curves on surfaces.
#pragma once
#include "commands/construction/chains.h"
#include "commands/picked_lines.h"

struct CurveOnSurfaceApprox final : CommandOf<CurveOnSurfaceApprox>, GoesAlongLines {
    static constexpr int kNumber = 85;
    enum Status : int {
        NoChain = 1,
        NoCurve = 2,
        StaysOff = 3,  ///< by more than the tolerance, as the spans don't suffice; it is as near as it comes
    };

    std::vector<Input<MoContact>> chain;
    std::vector<Output<Dag_node*>> curves;  ///< one from corner to corner
    int32_t degree = 3, maxSpans = 0;       ///< 0: as many as the tolerance needs
    double tolerance = 0.01;
    double deviation = 0;  ///< of the last run, at most

    template <class Io>
    void fields(Io& io) {
        io("chain", chain);
        io("curves", curves);
        io("degree", degree, Range(1, 9));
        io("maxSpans", maxSpans, Range(0, 10000));
        io("tolerance", tolerance, FitTolerance);
        io("deviation", deviation, NotCopied);
    }
    int run() override;
    void eachLine(const VisitLine& visit) override { visit(LineOf(chain)); }
};
extern template class CommandOf<CurveOnSurfaceApprox>;
