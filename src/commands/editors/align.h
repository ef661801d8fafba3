// One shape kept to others: the ends of a curve, or the edges of a surface, meet them in position, tangent, curvature or its change, and
// still do when either was edited. All other control vertices stay in the user's hand.
#pragma once
#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "commands/command.h"
#include "commands/editors/kept_rows.h"
#include "commands/group_moves.h"
#include "commands/moved_results.h"
#include "commands/tolerances.h"
#include "construction/vector_placement.h"
#include "shapes/joints/joined_rows.h"

/// One of the places where the slave is joined.
struct AlignSide {
    enum class Way : int32_t {
        Plain,      ///< tangents turn towards the master, and keep their length
        Along,      ///< control vertices move only along the direction
        Projected,  ///< the slave's own edge is thrown onto the master along the direction, and meets it there
    };
    /// Counted round a surface: v start, u end, v end, u start. Of a curve its start and its end. -1: it isn't joined.
    int32_t boundary = -1;
    JointOrder order = JointOrder::Position;
    std::vector<Input<MoContact>> masters;  ///< one, or a chain
    Way way = Way::Plain;
    MO_VectorPlacement direction;  ///< with the preset `Normal`, that of the master's normals
    std::optional<Input<VO_Displayable*>>
        picked;               ///< a construction vector or plane, which gives the direction
    int32_t calmRows = 0;     ///< so many rows behind the joint's make room for it
    bool drawsCurves = true;  ///< what is thrown onto surfaces stays there as curves
    std::vector<Output<MO_Curve_on_Surface*>> drawn;

    /// The master's part that the edge lies on, as shares of it. A closed master's part is found by the edge's ends.
    double from = 0, to = 1;
    double place = 0;  ///< where a curve ends on it, as a share
    GroupMoves moves;  ///< the direction goes along where the slave and its masters are moved as one

    /// The legs beside the edge are as long as those of the master, times these: of tangent, curvature and its change.
    bool takesMasterLegs = false;
    std::array<double, 3> legFactors = {1, 1, 1};

    bool operator==(const AlignSide&) const = default;
    bool isUsed() const { return boundary >= 0; }
    bool isComplete() const { return isUsed() && !masters.empty(); }
    template <class Io>
    void fields(Io& io) {
        io("boundary", boundary, Range(-1, 3));
        io("order", order, Range(JointOrder::Position, JointOrder::Change));
        io("masters", masters);
        io("way", way, Range(Way::Plain, Way::Projected));
        io("direction", direction);
        io("picked", picked, MayGo);
        io("calmRows", calmRows, Range(0, 100));
        io("drawsCurves", drawsCurves);
        io("drawn", drawn, MayGo);
        io("from", from);
        io("to", to);
        io("place", place, Range(0., 1.));
        io("takesMasterLegs", takesMasterLegs);
        io("legFactors", legFactors);
        io("moves", moves, Since(2));
    }
};

/// What the slave is like by itself. Curves are kept as sheets.
struct AlignShapes {
    OwnShape<zq_surface> original;  ///< before the first joint
    OwnShape<zq_surface> free;      ///< as it would be without joints, with all that users have done since
    OwnShape<zq_surface> joined;    ///< as the last run left it
    /// What `free` was before it got fewer vertices, unless users have edited it since
    OwnShape<zq_surface> finest;
    KeptPulls pulls;  ///< what users have done to legs since anything else has changed them
    bool operator==(const AlignShapes&) const = default;
    void follow(const NewParameters& now, bool isCurve);
};
template <class Io>
void fields(Io& io, AlignShapes& shapes) {
    io("original", shapes.original);
    io("free", shapes.free);
    io("joined", shapes.joined);
    io("finest", shapes.finest, Since(2));
    io("pulls", shapes.pulls, Since(3));
}

/// The slave has been changed in place.
struct Aligned : AlignShapes {
    DagNodeInstance whose;

    void restore();
    bool isChanged() const { return static_cast<bool>(joined); }
    void follow(const NewParameters& now) { AlignShapes::follow(now, !whose.isSurface()); }
    bool operator==(const Aligned&) const = default;
    template <class Io>
    void fields(Io& io) {
        ::fields(io, static_cast<AlignShapes&>(*this));
    }
};

/// Degrees and spans that the slave keeps, or gets. Of a curve, those of u.
struct AlignStructure {
    bool isFixed = true;  ///< else joints may add knots, and raise degrees
    int32_t degreeU = 3, degreeV = 3, spansU = 1, spansV = 1;
    bool operator==(const AlignStructure&) const = default;
};
template <class Io>
void fields(Io& io, AlignStructure& structure) {
    io("isFixed", structure.isFixed);
    io("degreeU", structure.degreeU, Range(1, 31));
    io("degreeV", structure.degreeV, Range(1, 31));
    io("spansU", structure.spansU, Range(1, 10000));
    io("spansV", structure.spansV, Range(1, 10000));
}

/// How it was when the user went on from there.
struct AlignCheckpoint {
    std::vector<AlignSide> sides;
    AlignShapes shapes;
    AlignStructure structure;
    /// What each side had drawn, which are curves like others from then on.
    struct Drawn {
        std::vector<Input<MO_Curve_on_Surface*>> curves;
        bool operator==(const Drawn&) const = default;
        template <class Io>
        void fields(Io& io) {
            io("curves", curves, MayGo);
        }
    };
    std::vector<Drawn> drawn;

    bool operator==(const AlignCheckpoint&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("sides", sides);
        io("shapes", shapes);
        io("structure", structure);
        io("drawn", drawn);
    }
};

enum AlignStatus : int {
    Done = 0,
    CannotStart = 1,  ///< no slave, no master, or no direction
    NoStretch = 5,    ///< the part of the master has no length
    NoMaster = 6,     ///< it has no shape, or the slave's edge doesn't land on it
    Missed = 7,       ///< the master can't be met there
    TooFewRowsForTwo = 9,
    TooFewRows = 11,
    /// Its vertices, or the spans that it may get, can't follow the master, or are too few for the orders asked for, or only by opening what
    /// an elder command has joined. It is shown all the same, as near as it comes, and `left` tells how near that is.
    StaysOff = 12,
    /// It folds back over itself beside the joint, mostly as the joint's rows have gone past those behind them. It is shown all the same.
    /// Calm rows make room.
    FoldsBack = 13,
};

/// Joints are closer than curves have to be.
inline Tolerances MO_align_tolerances() {
    return {.gap = std::min(get_max_continuity_gap(), get_trim_crv_fit_tolerance())};
}

/// What both kinds have in common.
template <class Kind>
struct AlignOf : CommandOf<Kind>, ChangesResults, KeepsRows {
    using CommandOf<Kind>::command;

    std::optional<Input<DagNodeInstance>> slave;
    std::vector<AlignSide> sides = std::vector<AlignSide>(Kind::kSides);
    Changed<Aligned> changed;
    AlignStructure structure;
    std::vector<AlignCheckpoint> checkpoints;
    Tolerances tolerances = MO_align_tolerances();
    /// Gap, angle, curvature and its change, side by side, as the last run left them. Of surfaces alone.
    std::vector<double> left;

    template <class Io>
    void fields(Io& io) {
        io("slave", slave);
        io("sides", sides);
        io("changed", changed);
        io("structure", structure);
        io("checkpoints", checkpoints, MayGo);
        io("left", left, NotCopied);
        io("tolerances", tolerances, Since(2));
    }

    // ---- To set it up

    /// The next boundary of this node. Answers its side, also when that is there already. -1 for another node than the first one, for
    /// what has no such boundary, and when both sides are taken.
    int setSlave(const DagNodeInstance& node, int boundary);
    /// Curves, edges, lines and trims that follow each other. False for none, for a side that isn't used, and for the slave itself.
    bool setMasters(int side, const std::vector<MoContact>& chain);
    bool setDirection(int side, AlignSide::Way way, const MO_VectorPlacement& direction,
                      VO_Displayable* pickedThing = nullptr);
    /// Rows that are to be calm give way where there are too few.
    void setOrder(int side, JointOrder order);
    void setCalmRows(int side, int rows);
    /// The orders that the slave's rows allow beside its elder joints, and how many rows they leave across u, or across v.
    std::vector<JointOrder> orders() const;
    int freeRows(bool acrossV) const;

    /// From the row before to this one, at an end of the edge, as it is now; and as it shall be.
    double leg(int side, int row, bool atEnd) const;
    bool setLeg(int side, int row, bool atEnd, double length);

    // ---- Checkpoints: what is joined now becomes the shape to go on from. Undoable.

    void makeCheckpoint();
    bool restoreCheckpoint();

    int validate() const override;
    int run() override;
    /// The slave gets its own shape back, and the command ends.
    int undo() override;
    bool copySettings(const BaseCommand& from) override;
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    bool onDagDeleted(Dag_node* node) override;
    bool onCosDeleted(MO_Curve_on_Surface* curve) override;
    bool onDisplayableDeleted(VO_Displayable* displayable) override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;
    bool beginAgain(const Dag_node* result) override;
    std::vector<JoinedRows> rowsKept(const Dag_node* node) const override;
    std::vector<JointTask> jointsKept(const Dag_node* node, const zq_surface& inWorld) const override;
    JointDeviation tolerancesKept() const override { return tolerances.joint(); }
    const zq_surface* surfaceLeft(const Dag_node* node) const override {
        const bool isIts = slave && (*slave)->node() == node && !isCurve();
        const Aligned* const its = isIts ? changed.find(*slave) : nullptr;
        return its ? its->joined.get() : nullptr;
    }

 private:
    struct Goal;
    bool isCurve() const;
    SurfaceEdge edgeOf(const AlignSide& side) const;
    int rowsAcross(bool v) const;
    int rowsOfOthers(bool acrossV) const;
    void makeRoomBesideOthers(zq_surface& shape, std::span<const JoinedRows> rows) const;
    std::vector<JoinedRows> joinedRows() const;
    Aligned& takeOver();
    void rebuild(AlignShapes& shapes) const;
    qxLinear::Vector directionOf(const AlignSide& side) const;
    void keepDirection(AlignSide& side) const;
    void leadDirection(AlignSide& side) const;
    std::vector<MoContact> mastersOf(const AlignSide& side) const;
    void findPlace(AlignSide& side, bool keepsEnd) const;
    void shareOutCalmRows();
    int findGoal(const AlignSide& side, const zq_surface& inWorld, Goal& goal) const;
    int project(const AlignSide& side, const zq_surface& inWorld, Goal& goal) const;
    void takeMasterLegs(const AlignSide& side, const JoinedRows& rows, zq_surface& inWorld) const;
    int joinSurface(zq_surface& inWorld, const std::vector<Goal>& goals, std::vector<JoinedRows>& elders);
    bool takesAllRows(const JoinedRows& rows) const;
    int joinCurve(ZqOwned<zq_surface>& sheet, const std::vector<Goal>& goals);
    int joinEnd(zq_spline& curve, const Goal& goal, JointOrder asked) const;
    bool hasOrderAsked(const zq_spline& curve, const Goal& goal) const;
    JointOrder orderAsked(const AlignSide& side) const;
    void drawProjected(std::vector<Goal>& goals);
    bool needs(const void* record) const;
};

/// At up to two places.
struct Align final : AlignOf<Align> {
    static constexpr int kNumber = 60, kSides = 2;
    static constexpr bool kGoesWithDirection = true;  ///< with the vector or plane that leads it
};
extern template class CommandOf<Align>;
void readFormerList(ioReadContext& io, Align& align);

/// All four edges of a surface at once.
struct SurfaceAlign final : AlignOf<SurfaceAlign> {
    static constexpr int kNumber = 78, kSides = 4;
    static constexpr bool kGoesWithDirection = false;
};
extern template class CommandOf<SurfaceAlign>;
void readFormerList(ioReadContext& io, SurfaceAlign& align);
