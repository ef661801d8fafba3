// Seams that close the gap between two sides along a rail, and faces that close the groove at its ends.
#pragma once
#include <array>

#include "commands/command.h"
#include "commands/picked_lines.h"
#include "commands/tolerances.h"
#include "commands/trim/ends.h"
#include "commands/trim/switched_trims.h"

struct AutoStitch final : CommandOf<AutoStitch>, GoesAlongLines, SwitchesTrims {
    static constexpr int kNumber = 75;
    enum Status : int {
        NoSide = 1,
        RailHasGaps = 2,
        NoSeam = 9,
        BadRail = 10,
        HasTooManySpans = 11,
        IsNotTrimmed = 12,  ///< something of a side is left in front of its seam
        IsNotSmooth = 13    ///< a seam doesn't leave its side as asked, or its side crosses the rail
    };

    std::vector<Input<MoContact>>
        rail;  ///< in the gap, along an edge of the first side, or on a side: that ends there
    std::vector<Input<Dag_node*>> first, last;  ///< the sides
    double setback = 0;                         ///< how far before its edge, or a rail on it, a side ends
    int32_t continuity = 1;                     ///< with which seams leave the sides
    std::array<bool, 2> closesEnds = {true,
                                      true};  ///< of the groove, where the rail starts and where it ends
    EndTrim trim = EndTrim::Surfaces;         ///< of the sides, where they end before their edges
    Tolerances tolerances;
    bool staysInGap =
        true;  ///< seams don't run through each other on their way to a deep rail; those of older files do

    std::vector<Output<Dag_node*>> seams;     ///< none for a side that reaches the rail
    std::vector<Output<Dag_node*>> stitches;  ///< the faces at the ends
    Output<Dag_node*> group;
    std::vector<Output<MO_Curve_on_Surface*>> onFirst, onLast;

    template <class Io>
    void fields(Io& io) {
        io("rail", rail);
        io("first", first);
        io("last", last);
        io("setback", setback, AtLeast(0));
        io("continuity", continuity, Range(0, 3));
        io("closesEnds", closesEnds);
        io("trim", trim, Range(EndTrim::None, EndTrim::Surfaces));
        io("tolerance", tolerances.gap, FitTolerance);
        io("seams", seams);
        io("stitches", stitches);
        io("group", group);
        io("onFirst", onFirst);
        io("onLast", onLast);
        io("tolerances", tolerances, Since(2));
        io("staysInGap", staysInGap, Since(3));
    }
    void read(ioReadContext& io) override { staysInGap = false, CommandOf::read(io); }
    void readFormer(ioReadContext& io, int list) override {
        staysInGap = false, CommandOf::readFormer(io, list);
    }
    int validate() const override { return rail.empty() || last.empty() ? -1 : CommandOf::validate(); }
    int run() override;
    bool isToTrim() const override { return trim == EndTrim::Surfaces; }
    void eachLine(const VisitLine& visit) override { visit(LineOf(rail)); }
};
extern template class CommandOf<AutoStitch>;
