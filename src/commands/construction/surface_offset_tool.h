// Surfaces at a distance from others that hang together, on one side or both, with walls between.
#pragma once
#include <optional>

#include "commands/construction/offset_command.h"
#include "commands/fillets/chain_results.h"
#include "commands/fillets/reads_whole_posts.h"
#include "commands/made_of.h"
#include "commands/remembered.h"
#include "commands/tolerances.h"
#include "commands/trim/counted_stages.h"
#include "scene/places/instance.h"
#include "shapes/offsets/offset_shell.h"

/// An edge that a wall stands on is known again by its middle.
struct EdgeBelowWall {
    uint64_t number = 0;
    std::array<double, 2> uv{};

    template <class Io>
    void fields(Io& io) {
        io("number", number);
        io("uv", uv);
    }
    bool operator==(const EdgeBelowWall&) const = default;
};

struct PlacesOn : PlaceOn {
    using PlaceOn::PlaceOn;
    void follow(const NewParameters& now, std::vector<EdgeBelowWall>& edges) const {
        for (EdgeBelowWall& edge : edges) PlaceOn::follow(now, edge.uv);
    }
};

struct SurfaceInShell {
    Input<DagNodeInstance> surface;
    bool isTurned = false;         ///< its normals were to the other side once
    std::optional<int32_t> stage;  ///< of its trims, when it was picked: what is cut off later doesn't count
    std::vector<Input<MO_Curve_on_Surface*>> curves;  ///< on it, as the last run found them
    struct Results {
        std::vector<Output<Dag_node*>> nodes;
        std::vector<Output<MO_Curve_on_Surface*>> curves;
        MadeOf made;

        template <class Io>
        void fields(Io& io) {
            io("nodes", nodes);
            io("curves", curves, MayGo);
            io("made", made, ByHand);
        }
        bool operator==(const Results&) const = default;
    } first, second;  ///< on each side
    std::vector<EdgeBelowWall> edges;

    SurfaceInShell() = default;
    SurfaceInShell(DagNodeInstance s) : surface(std::move(s)) {}
    SurfaceInShell(Dag_node* s) : surface(DagNodeInstance(s)) {}
    template <class Io>
    void fields(Io& io) {
        io("surface", surface);
        io("isTurned", isTurned, SideOf(surface));
        io("stage", stage, OfThisOne);
        io("curves", curves, MayGo);
        io("first", first);
        io("second", second);
        io("edges", edges, PlacesOn(surface), Since(2));
    }
    bool operator==(const SurfaceInShell&) const = default;
};

struct SurfaceOffsetTool final : OffsetCommand<SurfaceOffsetTool>, CountsStages, ReadsWholePosts {
    static constexpr int kNumber = 82;
    enum Status : int {
        NoSurfaces = 1,
        NotAllMade = 2,
        StaysOff = 3,   ///< by more than the tolerance; the results are shown all the same
        StaysOpen = 4,  ///< somewhere between both sides and the walls; the same
        Overlaps = 5,   ///< there is no room for the thickness: it runs into itself; the same
    };

    std::vector<SurfaceInShell> surfaces;
    std::vector<Output<Dag_node*>> walls;
    Output<Dag_node*> wallGroup;

    double distance = 1;  ///< towards the first one's normal; the others go to the same side
    bool bothSides = false;
    bool makesWalls = false;
    bool takesCurves = true;  ///< those on the surfaces are there on the results, too
    double tolerance = 1e-3;
    double spanFactor = 5;  ///< how many times the spans of its surface a result may have
    double deviation = 0;   ///< of the last run, at most
    /// So many surfaces enclosed a body in the last run in which they did. Where the same ones don't any more, one of its faces is missing.
    int32_t countOfBody = 0;
    Tolerances tolerances;
    ResultsOverCurves wallsOver;
    uint64_t lastEdge = 0;  ///< the highest number that one has got
    struct WallsMade {
        std::vector<ShellWall> walls;
        bool areOpen = false, doOverlap = false, areOfBody = false;
    };
    Remembered<WallsMade> wallsBefore;

    template <class Io>
    void fields(Io& io) {
        io("surfaces", surfaces, MayGo);
        io("walls", walls);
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
        io("wallsBefore", wallsBefore, ByHand);
        io("tolerances", tolerances, Since(2));
        io("countOfBody", countOfBody, NotCopied, Since(3));
        io("wallsOver", wallsOver, NotCopied, Since(4));
        io("lastEdge", lastEdge, NotCopied, Since(4));
    }
    int run() override;
    std::vector<Dag_node*> resultsOn(int side) const;
    std::vector<int32_t*> stagesCounted(const Dag_node* surface) override;
    bool takeWall(Dag_node* wall, std::span<Dag_node* const> beside) override;

 private:
    struct Together;
    bool isStill(const Together& its) const;
    bool showTogether(Together& its);
    CurvesBelow edgesBelow(const ShellWall& wall, std::span<const size_t> members,
                           std::span<const ZqOwned<zq_surface>> shapes);
    void showWalls(std::vector<ZqOwned<zq_surface>> made, const std::vector<CurvesBelow>& below);
    void showCurves(SurfaceInShell& its, const zq_surface* shape, bool isTrimmed);
};
extern template class CommandOf<SurfaceOffsetTool>;
void readFormerList(ioReadContext& io, SurfaceOffsetTool& tool);
