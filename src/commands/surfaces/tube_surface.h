// A round tube along a chain of curves, of one radius or a changing one.
#pragma once
#include "application/tolerances.h"
#include "commands/command.h"
#include "commands/hand.h"
#include "commands/picked_lines.h"
#include "shapes/curves/value_law.h"

struct TubeSurface final : WithHand<CommandOf<TubeSurface>>, GoesAlongLines {
    static constexpr int kNumber = 58;
    enum Status : int {
        NoRail = 1,
        NoTube = 2,
        StaysOff =
            3  ///< by more than the tolerance, as one span doesn't suffice; it is as near as that comes
    };

    std::vector<Input<MoContact>> rail;  ///< in whatever order they were picked
    MO_ValueLaw radius;                  ///< by shares of the rail's length
    bool isSingleSpan = false;
    double tolerance = get_crv_fit_tolerance();
    Output<Dag_node*> surface;

    template <class Io>
    void fields(Io& io) {
        io("rail", rail);
        io("radius", radius);
        io("isSingleSpan", isSingleSpan);
        io("tolerance", tolerance, FitTolerance);
        io("surface", surface);
        io("hand", hand, Range(Hand::Unknown, Hand::AsSeen), Since(2));
    }
    int validate() const override { return rail.empty() ? -1 : CommandOf::validate(); }
    int run() override;
    void eachLine(const VisitLine& visit) override { visit(LineOf(rail)); }
    bool makesOneOfEachLine() const override { return true; }

 protected:
    /// Its seam would lie elsewhere.
    bool wouldChangeSides() const override;
};
extern template class CommandOf<TubeSurface>;
