// Shapes that follow others, live: drivers that move, lattices, an axis that they bend along or twist about, surfaces that they
// lie down on, and curves that copies of them stand along.
//
// Each rig is one function from its inputs to a warp of space. What is common to all stands in deform.cpp: fetching the targets,
// fitting them to the warp on all cores (fitted.h), and showing the results. A target that was there before its result does is left
// as it is.
#pragma once
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "bodies/subdiv_edits.h"
#include "commands/command.h"
#include "commands/common_move.h"
#include "commands/deform/bearing.h"
#include "commands/deform/drivers.h"
#include "commands/deform/fitted.h"
#include "commands/deform/settings.h"
#include "commands/former_arrangements.h"
#include "commands/former_ways.h"
#include "commands/subdiv/cage_command.h"
#include "nurbs/fitting/warp.h"
#include "warps/rest_box.h"

enum class DeformRig : int32_t { Drivers, Lattice, Bend, Twist, Conform, Snap, Place };

namespace qxUtil {
class Progress;
}

struct DeformTarget {
    Input<DagNodeInstance> node;
    int32_t rigidGroup = 0;  ///< those of one number, not 0, move as one piece; bodies with them
    std::vector<Output<Dag_node*>> results;  ///< one for each place, behind them some that wait
    /// For each result: it was turned over, and shows its other side. Older files don't tell, and show what their users saw.
    enum class Over : int32_t { Unknown, No, Yes };
    std::vector<Over> areOver = {};

    DeformTarget() = default;
    DeformTarget(DagNodeInstance shape) : node(std::move(shape)) {}
    bool operator==(const DeformTarget&) const = default;

    template <class Io>
    void fields(Io& io) {
        io("node", node);
        io("rigidGroup", rigidGroup);
        io("results", results);
        io("areOver", areOver, Since(2));
    }
};

/// A subdivision body changes in place: this is how its cage was at rest, in its own space.
struct DeformBody {
    Input<Dag_node*> node;
    int32_t rigidGroup = 0;
    std::vector<int32_t> vertices = {};  ///< that move
    std::vector<qxLinear::Point> rest = {};
    /// Where the last run wanted them. Others may have gone on from there, such as who keeps the cage symmetric: only what comes out
    /// otherwise now is put into the cage.
    std::vector<qxLinear::Point> made = {};
    bool operator==(const DeformBody&) const = default;

    template <class Io>
    void fields(Io& io) {
        io("node", node);
        io("rigidGroup", rigidGroup);
        io("vertices", vertices, OfThisOne);
        io("rest", rest, OfThisOne);
        io("made", made, OfThisOne);
    }
};

/// Results that go elsewhere lie in groups like those of their targets: one such group for each place.
struct DeformGroup {
    std::vector<Output<Dag_node*>> copies = {};
    bool operator==(const DeformGroup&) const = default;

    template <class Io>
    void fields(Io& io) {
        io("copies", copies);
    }
};

/// All targets go that way. Where they have several results, there is one move for each, and bodies go with the first.
struct DeformMove {
    nurbs::Warp warp;
    std::optional<qxLinear::AffineMatrix> rigid = {};  ///< in place of the warp
    std::vector<nurbs::WarpFocus> foci = {};           ///< where it may do what large targets would miss
    bool turnsOver = false;                            ///< what was above comes to lie below
};

// By the numbers of rigid groups
using DeformRigidMoves = std::map<int32_t, qxLinear::AffineMatrix>;
using DeformPlaces = std::map<int32_t, std::vector<qxLinear::Point>>;

struct Deform final : CommandOf<Deform>,
                      DeformDrivers,
                      DeformAxis,
                      DeformGround,
                      DeformCopies,
                      DeformFitting {
    static constexpr int kNumber = 49;

    DeformRig rig = DeformRig::Drivers;
    std::vector<DeformTarget> targets;
    std::vector<DeformBody> bodies;   ///< call `addBody`
    std::vector<DeformGroup> groups;  ///< for those of the targets, see `groupsOfTargets`
    Output<Dag_node*> group;          ///< of several results that don't lie beside their targets
    qxWarp::Placement placement;
    bool makesMeshes = false;  ///< of surfaces
    bool showsTargets = false;
    bool showsBoth = false;
    std::vector<ThingPlace> places;  ///< of all that it reads, and of bodies: see `goAlong`
    FormerArrangements<ThingPlace> formerPlaces;
    FormerWaysOf formerWays;  ///< of surfaces that targets are snapped from and onto
    DeformBearing bearing;    ///< of those that lie down on the ground

    template <class Io>
    void fields(Io& io) {
        io("rig", rig, Range(DeformRig::Drivers, DeformRig::Place));
        io("targets", targets, MayGo);
        io("bodies", bodies, MayGo);
        io("groups", groups, MayGo);
        io("group", group);
        io("places", places, NotCopied);
        ::fields(io, static_cast<DeformAxis&>(*this));
        ::fields(io, static_cast<DeformGround&>(*this));
        ::fields(io, static_cast<DeformCopies&>(*this));
        io("placement", placement);
        ::fields(io, static_cast<DeformFitting&>(*this));
        ::fields(io, static_cast<DeformDrivers&>(*this));
        io("makesMeshes", makesMeshes);
        io("showsTargets", showsTargets);
        io("showsBoth", showsBoth);
        io("cache", cache, ByHand);
        io("formerWays", formerWays, NotCopied, Since(2));
        io("bearing", bearing, NotCopied, Since(3));
        io("formerPlaces", formerPlaces, NotCopied, Since(4));
    }

    int validate() const override;
    void declare() override;
    int run() override;
    int undo() override;
    void onLeaving() override;
    bool onDagDeleted(Dag_node* node) override;
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    bool takeOut(const CommandThing& input) override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;
    void forget(const void* record) override;

    /// All that it has made of the targets: one of each for the first place, then those for the next.
    std::vector<Dag_node*> results() const;

    // The end of a rig, undoably. The command may be gone afterwards.
    void keepResults();  ///< they take the place of their targets
    void keepTargets();  ///< as they were, without results

    /// Lines of its targets, moved as the rig moves these now: what can be shown while somebody drags a driver, before anything is fitted.
    /// Of many targets there are fewer. Where there are several places, in the first one. Empty where the rig has no warp.
    std::vector<std::vector<qxLinear::Point>> preview();

    /// What users see: the results in place of their targets, the targets in place of them, or both. Undoable.
    void setShown(bool targets, bool both);

    /// What moves later moves its targets. False for what has no shape, and for its own results; for an edge of one, that of the target
    /// drives. A pair's sources and goals may be several curves each: those that join are one.
    bool addDriver(const MoContact& curve, DeformDriver driver);
    bool addDriver(const qx::Reference<qxDMD::Point>& point, DeformDriver driver);
    bool addDriver(VO_Displayable* point, DeformDriver driver);
    bool addDriver(const DagNodeInstance& surface, DeformDriver driver);
    /// A subdivision body as a target: all of its cage, or these vertices. False for other nodes.
    bool addBody(Dag_node* node, std::vector<int32_t> vertices = {});

    /// What the node holds has moved in the node's own space.
    void onContentsMoved(const Dag_node* node, const qxLinear::AffineMatrix& move);
    /// What a body is made from has taken its vertices along.
    void takeVertices(const Dag_node* body, const VertexMove& move);
    /// Parts of a body have other numbers, or have become bodies of their own.
    void follow(const qxDMD::SubdivRemapping& remapping);

 private:
    struct Cache;
    std::shared_ptr<Cache> cache;  ///< of what drivers at rest say

    /// What was at rest goes along where targets and all that leads them have moved as one: nobody means to bend them by that.
    void goAlong();
    void moveRest(const qxLinear::AffineMatrix& move);
    void settleDrivers();
    void spreadDrivers(const CommandThing& along);
    size_t sampleStep() const;
    std::vector<DeformDriver> thinnedSurfaces() const;

    // Nothing where the rig has no warp; the text says why.
    std::vector<DeformMove> moves(std::string& problem);
    std::vector<DeformMove> driven(std::string& problem);
    std::vector<DeformMove> bent(std::string& problem);
    std::vector<DeformMove> twisted(std::string& problem);
    std::vector<DeformMove> conformed(std::string& problem);
    std::vector<DeformMove> snapped(std::string& problem);
    std::vector<DeformMove> placed(std::string& problem);
    nurbs::Warp latticesWarp() const;  ///< null without any
    DagNodeInstance firstInScene() const;
    std::optional<qxWarp::RestBox> restBox() const;
    bool findRestPlane();
    std::optional<qxLinear::Point> placeOfSpot() const;
    /// As it is meant where the targets go: on mirror images, everything is.
    qxWarp::Placement placementOn(const DagNodeInstance& goal) const;
    double tolerance() const;
    int leastSpans() const;
    const DeformTarget* targetOf(const Dag_node* result) const;
    /// Of targets and bodies, seen from a frame; without what was cut off, or as wholes.
    qxLinear::Range3d reachInSight(const qxLinear::AffineMatrix& toFrame) const;
    qxLinear::Range3d reach(const qxLinear::AffineMatrix& toFrame) const;
    std::vector<DeformShape> shapes() const;
    std::vector<DeformShape> shapesInSight() const;
    /// On targets and bodies, in the world.
    std::vector<qxLinear::Point> placesOfAll() const;
    std::vector<qxLinear::Point> cornersOfBodies() const;
    std::vector<qxLinear::Point> placesOfBodies() const;
    DeformPlaces placesOfRigidBodies() const;
    bool moveGroups(const DeformMove& move, const std::vector<DeformShape>& shapes,
                    DeformRigidMoves& groups) const;
    std::vector<DeformShape> moved(const std::vector<DeformShape>& shapes, const DeformMove& move,
                                   const DeformRigidMoves& groups, qxUtil::Progress& progress) const;
    void showSide(DeformTarget& target, size_t place, bool isNew, bool isOver);
    bool showResult(Output<Dag_node*>& result, const DagNodeInstance& target, DeformShape shape,
                    const DeformMove& move);
    size_t placesThere() const;  ///< with those where results wait
    std::vector<Dag_node*> groupsOfTargets() const;
    Dag_node* groupAt(size_t place, Dag_node* like, const std::vector<Dag_node*>& all);
    void gatherResults();
    void showTargetsOrResults();
    void showFormer(const CommandThing& input);
    bool moveBodies(const DeformMove& move, const DeformRigidMoves& groups);
    void restBodiesAgain();
};
extern template class CommandOf<Deform>;

void readFormerList(ioReadContext& io, Deform& deform);
