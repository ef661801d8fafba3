// Chains of curves at a distance, on one side or both: in space, or on the surface that a chain lies on.
#pragma once
#include "commands/construction/chains.h"
#include "commands/construction/offset_command.h"
#include "geometry/on_surfaces/offset_on_surface.h"
#include "shapes/offsets/offset_sides.h"

struct CurveOffsetTool final : OffsetCommand<CurveOffsetTool> {
    static constexpr int kNumber = 83;
    enum Status : int { NoChains = 1, NotAllMade = 2 };

    std::vector<Input<MoContact>> curves;  ///< see `chainsOf`
    std::vector<int32_t> curveCounts;
    std::vector<Output<Dag_node*>> results;
    std::vector<Output<MO_Curve_on_Surface*>> onSurfaces;

    double distance = 1;
    bool bothSides = false;
    std::vector<uint8_t> flips;  ///< of chains whose first side is the other one
    qxLinear::Vector normal{0, 0, 1};
    bool findsPlane = true;  ///< flat chains have their own, on the side of the normal
    double tolerance = 0.01;
    MO_Connection connection = CONNECT_STRAIGHT;
    bool cutLoops = true;
    double cornerRadius = 0;  ///< where loops were

    std::vector<int32_t> resultsOf,
        onSurfacesOf;      ///< twice the number of the chain, and 1 more for the second side
    OffsetSides sides;     ///< of the chains
    double deviation = 0;  ///< of the last run, at most

    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("curveCounts", curveCounts, NotCopied);
        io("results", results);
        io("onSurfaces", onSurfaces);
        io("group", group);
        io("distance", distance);
        io("bothSides", bothSides);
        io("flips", flips, NotCopied);
        io("normal", normal);
        io("findsPlane", findsPlane);
        io("tolerance", tolerance, FitTolerance);
        io("connection", connection, Range(CONNECT_DIRECTLY, CONNECT_ROUND));
        io("cutLoops", cutLoops);
        io("cornerRadius", cornerRadius, AtLeast(0));
        io("resultsOf", resultsOf, NotCopied);
        io("onSurfacesOf", onSurfacesOf, NotCopied);
        io("sides", sides, Since(2), NotCopied);
        io("firstSide", firstSide, Since(3));
        io("secondSide", secondSide, Since(3));
        io("deviation", deviation, Since(3), NotCopied);
    }
    int run() override;

 private:
    bool offset(const MoMultiContact& chain, int32_t key, double by);
    void removeOthers(int32_t keys);
};
