// Panel edges that roll over, stand up, or carry a tube. All run along picked chains of contacts.
#pragma once
#include <vector>

#include "commands/fillets/chain_results.h"
#include "commands/fillets/flange_direction.h"
#include "commands/fillets/settings.h"
#include "commands/hand.h"
#include "commands/made_of.h"
#include "commands/trim/rims_read.h"
#include "commands/trim/switched_trims.h"
#include "commands/turned_grounds.h"
#include "shapes/curves/value_law.h"

/// An edge that rolls over with a radius, and a sheet that goes on from there.
struct TubeFlange final : AlongCurves<WithHand<OnSeveralGrounds<DirectedCommand<TubeFlange>>>>, ReadsRims {
    static constexpr int kNumber = 43;

    std::vector<Input<MoContact>> edges;
    Output<Dag_node*> roll, sheet, group;
    MO_ValueLaw radius, angle, length;  ///< over 0 to 1; angles in degrees
    bool isTurned = false;              ///< it rolls to the side of the normals
    bool makesSheet = true;
    bool goesByDirection = false;  ///< the angle is what is left between sheet and direction
    FlangeDirection partingLine;
    bool hasRange = false;
    double from = 0, to = 1;
    SheetControl control;
    SectionForm form;
    bool isFlipped = false;  ///< along a line inside a surface: it leaves that to the other side
    std::vector<Output<Dag_node*>> pieces;  ///< with a surface for each span: those behind the first ones

    Tolerances tolerances;
    MadeOf rims;  ///< that the last run has gone along

    enum Status : int {
        HasNoRoll = 1,
        IsNotSmooth = 7,  ///< it has a crease, as where the line leaves a rounded edge at a slant
        HasTooManySpans = 8,
        HasNoFlange = 23  ///< the sheet has no room; the roll is there
    };
    template <class Io>
    void fields(Io& io) {
        io("edges", edges, MayGo);
        io("picked", picked);
        io("roll", roll);
        io("sheet", sheet);
        io("group", group);
        io("radius", radius);
        io("angle", angle);
        io("length", length);
        io("isTurned", isTurned);
        io("makesSheet", makesSheet);
        io("goesByDirection", goesByDirection);
        io("partingLine", partingLine);
        io("hasRange", hasRange);
        io("from", from, Range(0., 1.));
        io("to", to, Range(0., 1.));
        io("control", control);
        io("form", form, Since(2));
        io("isFlipped", isFlipped, Since(2));
        io("pieces", pieces, Since(3));
        io("tolerances", tolerances, NotCopied, Since(4));
        io("hand", hand, Range(Hand::Unknown, Hand::AsSeen), Since(5));
        io("turnedGrounds", turnedGrounds, NotCopied, Since(6));
        io("along", along, NotCopied, Since(7));
        io("rims", rims, ByHand);
    }
    int validate() const override;
    bool isSameAnywhere() const override { return !goesByDirection; }
    int run() override;
    bool areRimsStill() const override;

 private:
    std::vector<Output<Dag_node*>> surfacesMade() const;
    struct Made;
    bool build(const std::vector<Input<MoContact>>& line, Made& made);
};
extern template class CommandOf<TubeFlange>;

/// A wall along the edge with a fillet at its foot.
struct FilletFlange final : AlongCurves<WithHand<OnSeveralGrounds<DirectedCommand<FilletFlange>>>>,
                            SwitchesTrims {
    static constexpr int kNumber = 44;
    enum Status : int {
        IsIncomplete = 1,  ///< there is no line to go along, or the fillet has room on a part of it alone
        IsNotSmooth =
            7,  ///< it has a crease, as a flange that leans where a line goes on into an arc on a panel that twists there
        HasTooManySpans = 8,
        IsNotTrimmed = 11,
        HasNoWall = 20,  ///< none has that angle to the pull direction; one may stand across the edge instead
        HasNoFillet = 21,
        HasNoFlange = 23  ///< the fillet may still be there
    };

    std::vector<Input<MoContact>> edges;
    Output<Dag_node*> fillet, flange, wall, group;
    std::vector<Output<MO_Curve_on_Surface*>> onPanel;
    FilletSettings settings;
    MO_ValueLaw radius;  ///< along the edge, in place of the settings' one
    MO_ValueLaw length;
    bool standsOnSurface = false;  ///< the angle is that to the normals, else to the pull direction
    double angle = 0;              ///< degrees
    FlangeDirection pull;
    bool isTurned =
        false;  ///< it stands on the other side of the surfaces, or goes against the pull direction
    bool makesFlange = true, showsWall = false;
    bool hasOwnWay = false;  ///< the flange doesn't follow the wall, but leaves the fillet in this way
    FlangeStand way;
    MO_ValueLaw wayAngle;                   ///< along the edge, in place of the way's one
    bool isFlipped = false;                 ///< along a line inside a surface: which side of it is the panel
    std::vector<Output<Dag_node*>> pieces;  ///< with a surface for each span: those behind the first ones
    Hand handOfEnds = Hand::AsDrawn;  ///< where clips and flows begin: older files tell left and right alone

    template <class Io>
    void fields(Io& io) {
        io("edges", edges, MayGo);
        io("picked", picked);
        io("fillet", fillet);
        io("flange", flange);
        io("wall", wall);
        io("group", group);
        io("onPanel", onPanel);
        io("settings", settings);
        io("radius", radius);
        io("length", length);
        io("standsOnSurface", standsOnSurface);
        io("angle", angle, Range(-90., 90.));
        io("pull", pull);
        io("isTurned", isTurned);
        io("makesFlange", makesFlange);
        io("showsWall", showsWall);
        io("hasOwnWay", hasOwnWay);
        io("way", way);
        io("wayAngle", wayAngle, Since(2));
        io("isFlipped", isFlipped, Since(2));
        io("pieces", pieces, Since(3));
        io("hand", hand, Range(Hand::Unknown, Hand::AsSeen), Since(4));
        io("turnedGrounds", turnedGrounds, NotCopied, Since(5));
        io("handOfEnds", handOfEnds, Range(Hand::Unknown, Hand::AsSeen), Since(6));
        io("along", along, NotCopied, Since(7));
    }
    int validate() const override;
    void read(ioReadContext& io) override;
    int run() override;
    bool trimsAlongLines() const override { return true; }
    bool isToTrim() const override { return settings.trim == EndTrim::Surfaces; }

 private:
    bool runsBack() const;
    struct Made;
    int build(const std::vector<Input<MoContact>>& line, Made& made);
};
extern template class CommandOf<FilletFlange>;

/// Tubes beside an edge, as for seals and beading. Surfaces can end where they meet them.
struct TubularOffset final : AlongCurves<WithHand<OnSeveralGrounds<CommandOf<TubularOffset>>>>,
                             SwitchesTrims {
    static constexpr int kNumber = 30;
    enum class Shown : int32_t {
        None = 0,  ///< surfaces end there, and that is all
        Part = 1,  ///< what lies on one side of the surfaces that meet there
        Whole = 2
    };

    std::vector<Input<MoContact>> edges;
    std::vector<Input<Dag_node*>> others;  ///< beside those that the edges lie on
    std::vector<Output<Dag_node*>> tubes;
    Output<Dag_node*> group;
    std::vector<Output<MO_Curve_on_Surface*>> onSurfaces;
    MO_ValueLaw radius;
    double aside = 0, above = 0;  ///< radii, off the surface and over it
    bool isFlipped = false;       ///< all of it on the other side of the surface
    EndTrim trim = EndTrim::None;
    SheetControl control;
    Shown shown = Shown::Whole;
    int degreeRound = 5, spansRound = 8;  ///< of its circles
    double seam = 0;                      ///< degrees by which they are turned
    Tolerances tolerances;
    enum Status : int {
        HasNoTube = 1,
        HasTooManySpans = 8,
        IsNotTrimmed = 11,  ///< a surface goes on beyond where the tube meets it
        HasOpenCorner = 12  ///< two tubes don't meet there
    };

    template <class Io>
    void fields(Io& io) {
        io("edges", edges, MayGo);
        io("others", others);
        io("tubes", tubes);
        io("group", group);
        io("onSurfaces", onSurfaces);
        io("radius", radius);
        io("aside", aside, Range(-1., 1.));
        io("above", above, Range(-1., 1.));
        io("isFlipped", isFlipped);
        io("trim", trim, Range(EndTrim::None, EndTrim::Surfaces));
        io("control", control);
        io("shown", shown, Range(Shown::None, Shown::Whole), Since(2));
        io("degreeRound", degreeRound, Range(3, 7), Since(2), NotCopied);
        io("spansRound", spansRound, Range(3, 16), Since(2), NotCopied);
        io("seam", seam, Range(-180., 180.), Since(2), NotCopied);
        io("turnedGrounds", turnedGrounds, NotCopied, Since(3));
        io("tolerances", tolerances, NotCopied, Since(3));
        io("hand", hand, Range(Hand::Unknown, Hand::AsSeen), Since(4));
        io("along", along, NotCopied, Since(5));
    }
    int validate() const override;
    bool isSameAnywhere() const override { return true; }
    int run() override;
    bool trimsAlongLines() const override { return true; }
    bool isToTrim() const override { return trim == EndTrim::Surfaces; }

 private:
    struct Made;
    bool build(const std::vector<Input<MoContact>>& chain, Made& made);
};
extern template class CommandOf<TubularOffset>;
