// Curves and surfaces at a distance from others, which follow them.
#pragma once
#include <vector>

#include "commands/command.h"
#include "geometry/on_surfaces/offset_on_surface.h"
#include "shapes/offsets/offset_pieces.h"
#include "shapes/offsets/offset_sides.h"

struct Offset final : CommandOf<Offset> {
    static constexpr int kNumber = 39;

    std::vector<Input<MoContact>> curves;  ///< those on surfaces have their offsets there
    std::vector<Input<Dag_node*>> surfaces;
    std::vector<Output<Dag_node*>> results;
    std::vector<Output<MO_Curve_on_Surface*>> onSurfaces;
    Output<Dag_node*> group;  ///< of several nodes

    /// To the left of curves, seen from where the normal points to, and towards the normals of surfaces.
    double distance = 1;
    /// Of single ones: first the curves, then the surfaces. 0 for those that have the common one.
    std::vector<double> ownDistances;
    qxLinear::Vector normal{0, 0, 1};  ///< of the plane that curves in space run along
    bool findsPlane = true;            ///< flat curves have their own, on the side of the normal

    double tolerance = 1e-3;
    double spanFactor = 5;  ///< how many times the spans of its input a result may have
    MO_Connection connection = CONNECT_STRAIGHT;
    bool cutLoops = true;
    double cornerRadius = 0;  ///< where loops were
    MO_CosOffset::Way way = MO_CosOffset::Straight;
    bool cutCreases = true, cutFacets = false;

    std::vector<int32_t> resultsOf, onSurfacesOf;  ///< the input of each, by the same count
    OffsetSides sides;                             ///< of the curves

    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("surfaces", surfaces);
        io("results", results);
        io("onSurfaces", onSurfaces);
        io("group", group);
        io("distance", distance);
        io("ownDistances", ownDistances, NotCopied);
        io("normal", normal, NotCopied);
        io("findsPlane", findsPlane);
        io("tolerance", tolerance, FitTolerance);
        io("spanFactor", spanFactor, Range(1, 1000));
        io("connection", connection, Range(CONNECT_DIRECTLY, CONNECT_ROUND));
        io("cutLoops", cutLoops);
        io("cornerRadius", cornerRadius, AtLeast(0));
        io("way", way, Range(MO_CosOffset::InParameters, MO_CosOffset::Straight));
        io("cutCreases", cutCreases);
        io("cutFacets", cutFacets);
        io("resultsOf", resultsOf, NotCopied);
        io("onSurfacesOf", onSurfacesOf, NotCopied);
        io("sides", sides, Since(2), NotCopied);
    }
    int validate() const override;
    int run() override;
    /// All inputs take the other's distance, each on its own side. Nothing where only one of them finds planes by itself.
    bool copySettings(const BaseCommand& from) override;
    /// Without an input it goes on with the others.
    bool onDagDeleted(Dag_node* node) override;
    bool onCosDeleted(MO_Curve_on_Surface* curve) override;

 private:
    double distanceOf(size_t input) const;
    template <class Show>
    bool showLike(Dag_node* node, size_t input, Show show);
    bool offsetInSpace(size_t input);
    bool offsetOnSurface(size_t input);
    bool offsetSurface(size_t input);
    void drop(size_t input);
    void pickNew(const std::vector<int32_t>& nodesWereOf, const std::vector<int32_t>& curvesWereOf);
    template <class Record>
    std::optional<size_t> inputOf(const Record* gone, const std::vector<Output<Record*>>& made,
                                  const std::vector<int32_t>& madeOf) const;
    template <class Record>
    bool goOnWithout(const Record* gone, std::vector<Output<Record*>> Offset::*made,
                     std::vector<int32_t> Offset::*madeOf);
};
