// Chains of curves at a distance, on one side or both: on the surface that all of a chain lies on, or else in space.
#pragma once
#include "commands/construction/offset_command.h"
#include "commands/group_moves.h"
#include "commands/made_of.h"
#include "commands/picked_lines.h"
#include "construction/contacts/contact_chain.h"
#include "geometry/on_surfaces/offset_on_surface.h"
#include "shapes/offsets/offset_side.h"

/// Curves that are offset as one, picked piece by piece.
struct ChainToOffset {
    std::vector<Input<MoContact>> curves;
    bool isFlipped = false;  ///< its first side is the other one
    OffsetSide side;
    bool isTurned = false;  ///< the normals of the surface that it lies on were to the other side once
    struct Results {
        std::vector<Output<Dag_node*>> nodes;
        std::vector<Output<MO_Curve_on_Surface*>> onSurface;
        MadeOf made;
        double deviation = 0;  ///< at most

        template <class Io>
        void fields(Io& io) {
            io("nodes", nodes);
            io("onSurface", onSurface);
            io("made", made, ByHand);
            io("deviation", deviation);
        }
        bool operator==(const Results&) const = default;
    } first, second;  ///< on each side

    ChainToOffset() = default;
    ChainToOffset(MoContact curve) : curves{std::move(curve)} {}
    ChainToOffset(std::vector<Input<MoContact>> pieces) : curves(std::move(pieces)) {}
    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("isFlipped", isFlipped);
        io("side", side, OfThisOne);
        io("first", first);
        io("second", second);
        io("isTurned", isTurned, SideOf(curves), Since(2));
    }
    bool operator==(const ChainToOffset&) const = default;
};

struct CurveOffsetTool final : LedByGroups<OffsetCommand<CurveOffsetTool>>, GoesAlongLines {
    static constexpr int kNumber = 83;
    enum Status : int {
        NoChains = 1,
        NotAllMade = 2,
        StaysOff = 3,  ///< by more than the tolerance; the results are shown all the same
    };

    std::vector<ChainToOffset> chains;

    double distance = 1;
    bool bothSides = false;
    qxLinear::Vector normal{0, 0, 1};
    bool findsPlane = true;  ///< flat chains have their own, on the side of the normal
    double tolerance = 0.01;
    MO_Connection connection = CONNECT_STRAIGHT;
    bool cutLoops = true;
    double cornerRadius = 0;  ///< where loops were
    double deviation = 0;     ///< of the last run, at most

    template <class Io>
    void fields(Io& io) {
        io("chains", chains, MayGo);
        io("group", group);
        io("firstSide", firstSide);
        io("secondSide", secondSide);
        io("distance", distance);
        io("bothSides", bothSides);
        io("normal", normal);
        io("findsPlane", findsPlane);
        io("tolerance", tolerance, FitTolerance);
        io("connection", connection, Range(CONNECT_DIRECTLY, CONNECT_ROUND));
        io("cutLoops", cutLoops);
        io("cornerRadius", cornerRadius, AtLeast(0));
        io("deviation", deviation, NotCopied);
        io("groupMoves", groupMoves, NotCopied, Since(2));
    }
    int run() override;
    void eachLine(const VisitLine& visit) override;
    bool makesOneOfEachLine() const override { return true; }
    std::vector<Dag_node*> resultsOn(int side) const;

 private:
    bool offset(ChainToOffset& its, const MoMultiContact& chain, bool isSecond);
};
extern template class CommandOf<CurveOffsetTool>;
void readFormerList(ioReadContext& io, CurveOffsetTool& tool);
