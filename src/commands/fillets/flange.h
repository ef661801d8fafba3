// Panel edges that roll over, stand up, or face another panel across a gap. All run along picked chains of contacts.
#pragma once
#include <array>
#include <optional>
#include <vector>

#include "commands/command.h"
#include "commands/fillets/settings.h"
#include "shapes/curves/value_law.h"
#include "shapes/fillets/flanges.h"

/// A direction that users pick, or give as numbers.
struct PickedDirection {
    std::array<double, 3> numbers = {0, 0, 1};
    template <class Io>
    void fields(Io& io) {
        io("numbers", numbers);
    }
    /// That of a vector, or the normal of a plane; the numbers without either.
    qxLinear::Vector value(const std::optional<Input<VO_Displayable*>>& picked) const;
};

/// An edge that rolls over with a radius, and a sheet that goes on from there.
struct TubeFlange final : CommandOf<TubeFlange> {
    static constexpr int kNumber = 43;

    std::vector<Input<MoContact>> edges;
    std::optional<Input<VO_Displayable*>> direction;
    Output<Dag_node*> roll, sheet, group;
    MO_ValueLaw radius, angle, length;  ///< over 0 to 1; angles in degrees
    bool isTurned = false;              ///< it rolls to the side of the normals
    bool makesSheet = true;
    bool goesByDirection = false;  ///< the angle is what is left between sheet and direction
    PickedDirection partingLine;
    bool hasRange = false;
    double from = 0, to = 1;

    template <class Io>
    void fields(Io& io) {
        io("edges", edges);
        io("direction", direction);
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
    }
    int validate() const override;
    int run() override;
};

/// A wall along the edge with a fillet at its foot.
struct FilletFlange final : CommandOf<FilletFlange> {
    static constexpr int kNumber = 44;

    std::vector<Input<MoContact>> edges;
    std::optional<Input<VO_Displayable*>> direction;
    Output<Dag_node*> fillet, flange, wall, group;
    std::vector<Output<MO_Curve_on_Surface*>> onPanel;
    FilletSettings settings;
    MO_ValueLaw length;
    bool standsOnSurface = false;  ///< the angle is that to the normals, else to the pull direction
    double angle = 0;              ///< degrees
    PickedDirection pull;
    bool isTurned = false;  ///< it stands on the other side of the surfaces
    bool makesFlange = true, showsWall = false;

    template <class Io>
    void fields(Io& io) {
        io("edges", edges);
        io("direction", direction);
        io("fillet", fillet);
        io("flange", flange);
        io("wall", wall);
        io("group", group);
        io("onPanel", onPanel);
        io("settings", settings);
        io("length", length);
        io("standsOnSurface", standsOnSurface);
        io("angle", angle, Range(-90., 90.));
        io("pull", pull);
        io("isTurned", isTurned);
        io("makesFlange", makesFlange);
        io("showsWall", showsWall);
    }
    int validate() const override;
    int run() override;
};

/// Tubes beside an edge, as for seals and beading.
struct TubularOffset final : CommandOf<TubularOffset> {
    static constexpr int kNumber = 30;

    std::vector<Input<MoContact>> edges;
    std::vector<Output<Dag_node*>> tubes;
    Output<Dag_node*> group;
    MO_ValueLaw radius;
    double aside = 0, above = 0;  ///< radii, off the surface and over it
    bool isFlipped = false;

    template <class Io>
    void fields(Io& io) {
        io("edges", edges);
        io("tubes", tubes);
        io("group", group);
        io("radius", radius);
        io("aside", aside, Range(-1., 1.));
        io("above", above, Range(-1., 1.));
        io("isFlipped", isFlipped);
    }
    int validate() const override;
    int run() override;
};

/// Walls at a draft angle, along chains or up to other surfaces, on one side or both.
struct Draft final : CommandOf<Draft> {
    static constexpr int kNumber = 46;

    std::vector<Input<MoContact>> curves;
    std::vector<Input<Dag_node*>> targets;
    std::optional<Input<VO_Displayable*>> direction;
    std::vector<Output<Dag_node*>> walls;
    Output<Dag_node*> group;
    MO_ValueLaw angle, height;  ///< angles in degrees
    bool standsOnSurface = false, isFlipped = false, isDoubleSided = false, reachesTargets = false;
    PickedDirection pull;
    bool hasCrown = false;                                                  ///< the walls bulge
    double crownShare = 0, crownHeight = 0, crownShape = 1, crownBias = 0;  ///< see SectionCrown
    bool hasRange = false;  ///< of each stretch only a part has a wall
    double from = 0, to = 1;

    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("targets", targets);
        io("direction", direction);
        io("walls", walls);
        io("group", group);
        io("angle", angle);
        io("height", height);
        io("standsOnSurface", standsOnSurface);
        io("isFlipped", isFlipped);
        io("isDoubleSided", isDoubleSided);
        io("reachesTargets", reachesTargets);
        io("pull", pull);
        io("hasCrown", hasCrown);
        io("crownShare", crownShare, Range(-1., 1.));
        io("crownHeight", crownHeight, Range(-10., 10.));
        io("crownShape", crownShape, Range(0., 1.5));
        io("crownBias", crownBias, Range(-1., 1.));
        io("hasRange", hasRange);
        io("from", from, Range(0., 1.));
        io("to", to, Range(0., 1.));
    }
    int validate() const override;
    int run() override;
};

/// Two panels whose edges turn down with a gap between them.
struct PanelGap final : CommandOf<PanelGap> {
    static constexpr int kNumber = 64;

    std::vector<Input<MoContact>> edges;  ///< of the first panel
    std::vector<Input<Dag_node*>> second;
    std::optional<Input<VO_Displayable*>> direction;
    Output<Dag_node*> firstFillet, secondFillet, firstFlange, secondFlange, closeout, group;
    std::vector<Output<MO_Curve_on_Surface*>> onFirst, onSecond;
    FilletSettings settings;  ///< of the first fillet
    double secondRadius = 1;
    double gap = 0.5;
    MO_ValueLaw gapAlong;  ///< in its place, where there are several values
    double angle = 0;      ///< of the wall, in degrees
    bool goesByDirection = false;
    PickedDirection pull;
    double firstLength = 1, secondLength = 1;  ///< of the flanges
    bool isTurned = true;                      ///< the panels turn against their normals
    bool isSecondFlipped = false;
    bool makesCloseout = false;
    int32_t checks = 0;  ///< at so many places it is measured afterwards

    template <class Io>
    void fields(Io& io) {
        io("edges", edges);
        io("second", second);
        io("direction", direction);
        io("firstFillet", firstFillet);
        io("secondFillet", secondFillet);
        io("firstFlange", firstFlange);
        io("secondFlange", secondFlange);
        io("closeout", closeout);
        io("group", group);
        io("onFirst", onFirst);
        io("onSecond", onSecond);
        io("settings", settings);
        io("secondRadius", secondRadius, Range(0.001, 1000.));
        io("gap", gap, AtLeast(0.));
        io("gapAlong", gapAlong);
        io("angle", angle, Range(-90., 90.));
        io("goesByDirection", goesByDirection);
        io("pull", pull);
        io("firstLength", firstLength, AtLeast(0.));
        io("secondLength", secondLength, AtLeast(0.));
        io("isTurned", isTurned);
        io("isSecondFlipped", isSecondFlipped);
        io("makesCloseout", makesCloseout);
        io("checks", checks, Range(0, 10000));
    }
    struct GapCheck {
        qxLinear::Point at;  ///< on the first panel's flange
        double share;        ///< of the way along
        double found, asked;
    };
    std::vector<GapCheck> checked;  ///< by the last run
    enum Status : int {
        PanelParts = 4,
        ChainParts = 5,
        HasNoWall = 7,
        HasNoFirstFillet = 8,
        HasNoSecondFillet = 10
    };
    int validate() const override;
    int run() override;

 private:
    void measure(const zq_surface& wall, const zq_surface& nearFlange, const zq_surface& farFlange,
                 const FlangeLaw& asked);
};
