// A surface between four sides.
#pragma once
#include <array>
#include <vector>

#include "commands/command.h"
#include "commands/hand.h"
#include "commands/tolerances.h"
#include "commands/turned_grounds.h"
#include "shapes/networks/square.h"

struct Square final : WithHand<OnSeveralGrounds<CommandOf<Square>>>, SquareShape {
    static constexpr int kNumber = 18;

    std::vector<Input<MoContact>> sides;  ///< in their order round it
    /// Straight sides in place of those that are missing: one between two points, two from a point to the curves beside it, three from
    /// a curve over two points, or four.
    std::vector<Input<qx::Reference<qxDMD::Point>>> corners;
    Output<Dag_node*> surface;
    /// With what each side lies on: 0 position, 1 tangent, 2 curvature. With 0 a free curve stays as it is. Else its ends turn where the
    /// surface couldn't be smooth beside the next side.
    std::array<int, 4> continuity = {1, 1, 1, 1};
    /// Free curves beside such a side leave what that lies on at these angles, in degrees. Each side has two: at its start, and at its end.
    std::array<bool, 4> keepsAngles = {};
    std::array<double, 8> angles = {};
    int mostSpans = 16;
    /// Where users picked closed curves, as shares of their parameters: the arc from corner to corner that goes through there is the side.
    /// Below 0, the shorter one.
    std::array<double, 4> picked = {-1, -1, -1, -1};
    Tolerances tolerances;

    template <class Io>
    void fields(Io& io) {
        io("sides", sides);
        io("corners", corners);
        io("surface", surface);
        io("continuity", continuity);
        io("mostSpans", mostSpans, Range(1, 100));
        io("keepsAngles", keepsAngles, Since(2));
        io("angles", angles, Since(2));
        io("halfway", halfway, Since(3));
        io("mayChange", mayChange, Since(3));
        io("isFromSides", isFromSides, Since(3));
        io("reaches", reaches, Since(3));
        io("weights", weights, Since(3));
        io("picked", picked, NotCopied, Since(4));
        io("tolerances", tolerances, Since(5));
        io("leftOfFirst", left[0], NotCopied, Since(6));
        io("leftOfSecond", left[1], NotCopied, Since(6));
        io("leftOfThird", left[2], NotCopied, Since(6));
        io("leftOfFourth", left[3], NotCopied, Since(6));
        io("turnedGrounds", turnedGrounds, NotCopied, Since(7));
        io("hand", hand, NotCopied, Range(Hand::Unknown, Hand::AsSeen), Since(7));
    }
    /// Takes them as they are now; 0 where there is nothing to measure.
    void measureAngles();

    /// What a run answers, beside 0. The surface is built all the same where that is above 0, as over a corner that turns inwards.
    enum Status : int {
        HasNoCurve = -2,
        SidesDontMeet = -3,
        IsNotSmooth = 1,
        FoldsBack = 2,
        /// To be smooth beside free curves that lead elsewhere, it runs far from them: `left` tells how far.
        LeavesCurves = 3
    };
    int validate() const override;
    bool isSameAnywhere() const override { return true; }
    int run() override;

    /// By the last run: how far it is on each side from what lies there, or from the free curve.
    std::array<JointDeviation, 4> left;

 protected:
    bool wouldChangeSides() const override;
};
extern template class CommandOf<Square>;
