// The corner where three fillets meet over a base, closed by one surface that two of them reach only after they have left the base.
#pragma once
#include <vector>

#include "commands/construction/shortened_surface.h"
#include "commands/hand.h"
#include "commands/tolerances.h"
#include "commands/trim/ends.h"
#include "commands/trim/switched_trims.h"

struct BallCorner final : WithHand<CommandOf<BallCorner>>, SwitchesTrims {
    static constexpr int kNumber = 55;
    enum Status : int {
        HasNoCorner = 1,
        HasNoPatch = 2,
        IsNotSmooth = 3,
        HasTooManySpans = 4,
        IsNotTrimmed = 5
    };

    Input<Dag_node*> first, middle, second;  ///< both sides, and what both of them cross away from the base
    Input<Dag_node*> base;
    /// How far from the corner the surface leaves the sides' edges on the base, as shares of what an even corner takes.
    double firstSetback = 1, secondSetback = 1;
    int32_t continuity =
        1;  ///< 0 to 2, or 3 for as much as the middle one goes on: curvature from degree 5 on, else tangent
    EndTrim trim = EndTrim::Curves;
    int32_t mostSpans = 16;
    bool pushesCentre = false;
    double push = 0;  ///< along its normal, as that was before the panels were mirrored
    bool keepsCurves = false;
    int32_t degreeU = 0, degreeV = 0;  ///< of its surface; 0 as the joints take it
    Tolerances tolerances;

    Output<Dag_node*> corner;
    std::vector<Output<MO_Curve_on_Surface*>> cuts;
    std::vector<Output<Dag_node*>> curves;  ///< its border in space
    /// Fillets that end a little before the corner, where others have trimmed their walls, grow up to it.
    Changed<ShortenedSurface> grown;

    template <class Io>
    void fields(Io& io) {
        io("first", first);
        io("middle", middle);
        io("second", second);
        io("base", base);
        io("firstSetback", firstSetback, Range(0.01, 100.));
        io("secondSetback", secondSetback, Range(0.01, 100.));
        io("continuity", continuity, Range(0, 3));
        io("trim", trim, Range(EndTrim::None, EndTrim::Surfaces));
        io("mostSpans", mostSpans, Range(1, 100));
        io("pushesCentre", pushesCentre);
        io("push", push);
        io("keepsCurves", keepsCurves);
        io("corner", corner);
        io("cuts", cuts);
        io("curves", curves);
        io("degreeU", degreeU, Range(0, 9), Since(2));
        io("degreeV", degreeV, Range(0, 9), Since(2));
        io("tolerances", tolerances, NotCopied, Since(3));
        io("grown", grown, Since(4));
        io("hand", hand, Range(Hand::Unknown, Hand::AsSeen), Since(5));
    }
    int run() override;
    bool isToTrim() const override { return trim == EndTrim::Surfaces; }
    /// One that has changed fillets leaves, or it would do so again when they are edited.
    int undo() override;
};
extern template class CommandOf<BallCorner>;
