// Curves laid onto a surface as onto a map, which follow it and the curves.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/common_move.h"
#include "commands/drawn_sources.h"
#include "commands/former_arrangements.h"
#include "shapes/regions/surface_mapping.h"

struct MapCurves final : CommandOf<MapCurves>, MappedBox, DrawsFromSources {
    static constexpr int kNumber = 4;

    std::vector<Input<MoContact>> curves;
    Input<Dag_node*> surface;
    std::vector<Output<MO_Curve_on_Surface*>> results;
    bool byLength = false;  ///< shares of the box are measured by the length of the surface's lines
    double tolerance = 1e-3;
    DrawnSources drawnFrom;           ///< the curves
    std::vector<int32_t> partCounts;  ///< so many of the results come from each of these
    std::vector<ThingPlace> places;   ///< of all that it reads, in the last run
    FormerArrangements<ThingPlace> formerPlaces;
    qxLinear::AffineMatrix space;  ///< what has moved all of it since the box was drawn, which goes along

    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("surface", surface);
        io("results", results);
        io("axisU", axisU, Range(0, 2));
        io("axisV", axisV, Range(0, 2));
        io("minU", minU);
        io("maxU", maxU);
        io("minV", minV);
        io("maxV", maxV);
        io("byLength", byLength);
        io("tolerance", tolerance, FitTolerance);
        io("partCounts", partCounts, NotCopied, Since(2));
        io("drawnFrom", drawnFrom, NotCopied, Since(3));
        io("places", places, NotCopied, Since(4));
        io("formerPlaces", formerPlaces, NotCopied, Since(4));
        io("space", space, Since(4));
    }
    int validate() const override { return curves.empty() ? -2 : CommandOf::validate(); }
    int run() override;
    void read(ioReadContext& io) override;
    SourceOfCurve sourcesOfCurves() const override;
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;

 private:
    void goAlongWithAll();
};
extern template class CommandOf<MapCurves>;
