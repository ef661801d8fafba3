// Surfaces that leave others along a chain of curves on them, and bend away more and more. The others can end there.
#pragma once
#include "commands/fillets/chain_results.h"
#include "commands/hand.h"
#include "commands/tolerances.h"
#include "commands/trim/ends.h"
#include "commands/trim/switched_trims.h"

struct AcceleratedSurface final : AlongCurves<WithHand<CommandOf<AcceleratedSurface>>>, SwitchesTrims {
    static constexpr int kNumber = 93;
    enum Status : int {
        NoCurves = 1,
        NoSurface = 2,
        NoRoom = 3,
        HasTooManySpans = 4,
        IsNotTrimmed = 5,  ///< a surface goes on beyond where they leave it, as round the corners of a line
        Folds = 6  ///< sections cross, as off a corner that is narrower than they are long; it is shown
    };

    std::vector<Input<MoContact>> contacts;  ///< on surfaces, in whatever order they were picked
    std::vector<Input<Dag_node*>> others;    ///< surfaces that theirs run on into: a setback may lead there
    double setback = 0;                      ///< the new surfaces leave so far before the curves
    double length = 10;
    double turn = 20;       ///< in degrees, by how much more than the ground
    bool isTurned = false;  ///< to the other side of the curves: back over a surface that ends there
    /// Of lines inside surfaces, as the normals are now. Else to the left.
    bool leavesRight = false;
    /// Where they leave before the curves. Once a user has untrimmed one of the others, only curves are left.
    EndTrim trim = EndTrim::None;
    Tolerances tolerances;

    Output<Dag_node*> group;
    std::vector<Output<Dag_node*>> surfaces;
    std::vector<Output<MO_Curve_on_Surface*>> starts;
    bool hasTrimmed = false;  ///< the last run did

    template <class Io>
    void fields(Io& io) {
        io("contacts", contacts);
        io("setback", setback, AtLeast(0));
        io("length", length, AtLeast(1e-6));
        io("turn", turn, SideOf(contacts), Range(-170., 170.));
        io("isTurned", isTurned);
        io("trim", trim, Range(EndTrim::None, EndTrim::Surfaces));
        io("tolerance", tolerances.gap, FitTolerance);
        io("group", group);
        io("surfaces", surfaces);
        io("starts", starts);
        io("others", others, Since(2));
        io("hasTrimmed", hasTrimmed, NotCopied, Since(2));
        io("tolerances", tolerances, Since(3));
        io("leavesRight", leavesRight, SideOf(contacts), NotCopied, Since(4));
        io("hand", hand, Range(Hand::Unknown, Hand::AsSeen), Since(5));
        io("along", along, NotCopied, Since(6));
    }
    int validate() const override { return contacts.empty() ? -1 : CommandOf::validate(); }
    int run() override;
    bool trimsAlongLines() const override { return true; }
    bool isToTrim() const override { return setback > 0 && trim == EndTrim::Surfaces; }
};
extern template class CommandOf<AcceleratedSurface>;
