// Curves and surfaces at a distance from others, which follow them.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/group_moves.h"
#include "commands/made_of.h"
#include "commands/picked_lines.h"
#include "geometry/on_surfaces/offset_on_surface.h"
#include "shapes/offsets/offset_pieces.h"
#include "shapes/offsets/offset_side.h"

/// What it knows of each input.
struct OffsetOf {
    double distance = 0;  ///< its own; 0 for the common one
    std::vector<Output<Dag_node*>> results;
    MadeOf made;

    template <class Io>
    void fields(Io& io) {
        io("distance", distance);
        io("results", results);
        io("made", made, ByHand);
    }
    bool operator==(const OffsetOf&) const = default;
};

struct CurveToOffset : OffsetOf {
    Input<MoContact> curve;  ///< one on a surface has its offsets there
    std::vector<Output<MO_Curve_on_Surface*>> onSurface;
    OffsetSide side;
    bool isTurned = false;  ///< the normals of the surface that it lies on were to the other side once

    CurveToOffset() = default;
    CurveToOffset(MoContact c) : curve(std::move(c)) {}
    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        OffsetOf::fields(io);
        io("onSurface", onSurface);
        io("side", side, OfThisOne);
        io("isTurned", isTurned, SideOf(curve), Since(2));
    }
    bool operator==(const CurveToOffset&) const = default;

    MoContact& contact() { return curve.value; }
    CurveToOffset alongToo(MoContact other) const;
    /// The next run makes one of them.
    void takeResults(const CurveToOffset& former);
};

struct SurfaceToOffset : OffsetOf {
    Input<Dag_node*> surface;
    bool isTurned = false;  ///< its normals were to the other side once

    SurfaceToOffset() = default;
    SurfaceToOffset(Dag_node* s) : surface(s) {}
    template <class Io>
    void fields(Io& io) {
        io("surface", surface);
        OffsetOf::fields(io);
        io("isTurned", isTurned, SideOf(surface));
    }
    bool operator==(const SurfaceToOffset&) const = default;
};

struct Offset final : LedByGroups<CommandOf<Offset>>, GoesAlongLines {
    static constexpr int kNumber = 39;

    std::vector<CurveToOffset> curves;
    std::vector<SurfaceToOffset> surfaces;
    Output<Dag_node*> group;  ///< of several nodes

    /// To the left of curves, seen from where the normal points to, and towards the normals of surfaces.
    double distance = 1;
    qxLinear::Vector normal{0, 0, 1};  ///< of the plane that curves in space run along
    bool findsPlane = true;            ///< flat curves have their own, on the side of the normal

    double tolerance = 1e-3;
    double spanFactor = 5;  ///< how many times the spans of its input a result may have
    MO_Connection connection = CONNECT_STRAIGHT;
    bool cutLoops = true;
    double cornerRadius = 0;  ///< where loops were
    MO_CosOffset::Way way = MO_CosOffset::Straight;
    bool cutCreases = true, cutFacets = false;

    template <class Io>
    void fields(Io& io) {
        io("curves", curves, MayGo);
        io("surfaces", surfaces, MayGo);
        io("group", group);
        io("distance", distance);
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
        io("groupMoves", groupMoves, NotCopied, Since(2));
    }
    /// Those that are nodes: of the curves, then of the surfaces.
    std::vector<Dag_node*> results() const;

    enum Status : int {
        NotAllMade = 1,
        StaysOff = 2,  ///< by more than the tolerance; the results are shown all the same
    };
    int validate() const override;
    int run() override;
    void eachLine(const VisitLine& visit) override;
    /// All inputs take the other's distance, each on its own side. Nothing where only one of them finds planes by itself.
    bool copySettings(const BaseCommand& from) override;

 private:
    bool offsetInSpace(CurveToOffset& its);
    bool offsetOnSurface(CurveToOffset& its);
    bool offsetSurface(SurfaceToOffset& its);
    double distanceOf(const OffsetOf& its) const { return its.distance != 0 ? its.distance : distance; }
};
extern template class CommandOf<Offset>;
void readFormerList(ioReadContext& io, Offset& offset);
