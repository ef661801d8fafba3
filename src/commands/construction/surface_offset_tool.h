// Surfaces at a distance from others that hang together, on one side or both, with walls between.
#pragma once
#include "commands/construction/offset_command.h"
#include "scene/places/instance.h"
#include "shapes/offsets/offset_shell.h"

struct SurfaceOffsetTool final : OffsetCommand<SurfaceOffsetTool> {
    static constexpr int kNumber = 82;
    enum Status : int { NoSurfaces = 1, NotAllMade = 2 };

    std::vector<Input<DagNodeInstance>> surfaces;
    std::vector<int32_t>
        stages;  ///< of their trims, when each was picked: what is cut off later doesn't count
    std::vector<Input<MO_Curve_on_Surface*>> curves;  ///< on them, as the last run found them
    std::vector<Output<Dag_node*>> results, walls;
    std::vector<Output<MO_Curve_on_Surface*>> onResults;
    Output<Dag_node*> wallGroup;  ///< of several

    double distance = 1;  ///< towards the first one's normal; the others go to the same side
    bool bothSides = false;
    bool makesWalls = false;
    bool takesCurves = true;  ///< those on the surfaces are there on the results, too
    double tolerance = 1e-3;
    double spanFactor = 5;  ///< how many times the spans of its surface a result may have

    double deviation = 0;            ///< of the last run, at most
    std::vector<int32_t> resultsOf;  ///< twice the number of the surface, and 1 more for the second side

    template <class Io>
    void fields(Io& io) {
        io("surfaces", surfaces);
        io("stages", stages, NotCopied);
        io("curves", curves);
        io("results", results);
        io("walls", walls);
        io("onResults", onResults);
        io("group", group);
        io("firstSide", firstSide);
        io("secondSide", secondSide);
        io("wallGroup", wallGroup);
        io("distance", distance);
        io("bothSides", bothSides);
        io("makesWalls", makesWalls);
        io("takesCurves", takesCurves);
        io("tolerance", tolerance, FitTolerance);
        io("spanFactor", spanFactor, Range(1, 1000));
        io("deviation", deviation, NotCopied);
        io("resultsOf", resultsOf, NotCopied);
    }
    int run() override;
    std::vector<Dag_node*> resultsOn(int side) const;
    /// Without a surface it goes on with the others.
    bool onDagDeleted(Dag_node* node) override;
    bool onCosDeleted(MO_Curve_on_Surface* curve) override;

 private:
    bool showSide(int side, std::vector<ShellPiece>& pieces);
    void removeOthers();
    void findCurves();
    void showCurves();
};
