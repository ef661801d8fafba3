// Shapes that follow others, live: drivers that move, a lattice, an axis that they bend along or twist about, surfaces that they
// lie down on, and curves that copies of them stand along.
//
// Each rig is one function from its inputs to a warp of space. What is common to all stands in deform.cpp: fetching the targets,
// fitting them to the warp on all cores, and showing the results. A target that was there before its result does is left as it is.
#pragma once
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "commands/command.h"
#include "commands/common_move.h"
#include "nurbs/fitting/warp.h"
#include "warps/axis.h"
#include "warps/lattice.h"
#include "warps/rest_box.h"

enum class DeformRig : int32_t { Drivers, Lattice, Bend, Twist, Conform, Snap, Place };

/// What a driving shape is there for, and where it was at rest.
struct DeformDriver {
    enum class Role : int32_t {
        Held,   ///< space stays on it, wherever it is now
        Moved,  ///< space follows it
        Source,
        Goal  ///< the sources of a pair go where its goals are
    };
    Role role = Role::Moved;
    int32_t pair = 0;                 ///< which one, for sources and goals
    bool isStiff = true;              ///< space beside it turns with it, and not across it
    std::vector<double> shares = {};  ///< of its domain: u alone for curves, u and v for surfaces
    std::vector<qxLinear::Point> rest = {};
};

template <class Io>
void fields(Io& io, DeformDriver& driver) {
    using enum DeformDriver::Role;
    io("role", driver.role, Range(Held, Goal));
    io("pair", driver.pair);
    io("isStiff", driver.isStiff);
    io("shares", driver.shares);
    io("rest", driver.rest);
}

/// A subdivision body changes in place: this is how its cage was at rest, in its own space.
struct DeformBody {
    std::vector<int32_t> vertices = {};  ///< that move
    std::vector<qxLinear::Point> rest = {};
    bool operator==(const DeformBody&) const = default;
};

template <class Io>
void fields(Io& io, DeformBody& body) {
    io("vertices", body.vertices);
    io("rest", body.rest);
}

/// How much a twist has turned at a share of the axis, in radians.
struct DeformTurn {
    double share = 0, angle = 0;
    bool operator==(const DeformTurn&) const = default;
};

template <class Io>
void fields(Io& io, DeformTurn& turn) {
    io("share", turn.share, Range(0., 1.));
    io("angle", turn.angle);
}

/// Where there are several results for each target, all of the first place come first.
struct DeformMove {
    nurbs::Warp warp;
    std::optional<qxLinear::AffineMatrix> rigid = {};  ///< in place of the warp
};

struct DeformShape;

struct Deform final : CommandOf<Deform> {
    static constexpr int kNumber = 49;

    DeformRig rig = DeformRig::Drivers;
    std::vector<Input<DagNodeInstance>> targets;
    std::vector<int32_t> rigidGroups;  ///< of the targets: those of one number, not 0, move as one piece
    std::vector<Output<Dag_node*>> results;
    std::vector<Output<Dag_node*>> bodies;  ///< call `addBody`
    std::vector<DeformBody> restBodies;
    Output<Dag_node*> group;  ///< of several results that don't lie beside their targets

    // What drives them. Call `addDriver`, which notes the state at rest.
    std::vector<Input<MoContact>> curves;
    std::vector<DeformDriver> curveDrivers;
    std::vector<Input<qx::Reference<qxDMD::Point>>> points;
    std::vector<DeformDriver> pointDrivers;
    std::vector<Input<DagNodeInstance>> surfaces;
    std::vector<DeformDriver> surfaceDrivers;
    qxWarp::Lattice lattice;

    // An axis, piece by piece; for copies any number of curves that they stand along
    std::vector<Input<MoContact>> axis;
    bool followsSurfaces = false;  ///< frames stand on the surfaces that the axis lies on
    OwnShape<zq_spline>
        restAxis;  ///< what is bent lay along it. Without any, along the longest side of the targets
    bool scalesToLength = false;
    std::vector<DeformTurn> twist;

    // What targets lie down on: surfaces that meet, or a mesh. For snaps, one result for each
    std::vector<Input<DagNodeInstance>> onto;
    std::optional<Input<DagNodeInstance>> snapFrom;  ///< the surface that stays below the targets
    std::optional<Input<VO_Displayable*>>
        spot;  ///< a point on a surface, where the middle of the targets goes
    std::optional<Input<VO_Displayable*>>
        footLine;  ///< a vector: snapped targets stand on `snapFrom` along it, not along its normals
    /// What targets lie on at rest: x and y span the plane. Without any, it is the flattest side of their box.
    qxLinear::AffineMatrix restPlane = qxLinear::AffineMatrix(0.);
    bool isFlipped = false;  ///< they lie on the other side
    double influence = 0;    ///< how far heights stay parallel

    // Copies along the axis, and at points on surfaces
    std::vector<Input<VO_Displayable*>> spots;
    int32_t copies = 3;   ///< along each curve; with a spacing, at most
    double spacing = -1;  ///< negative: spread evenly
    bool keepsOrientation = false;

    // Settings
    qxWarp::Placement placement;
    double effort = 3;  ///< results are within 10 to the power of 3 less this, times the continuity gap
    bool addsKnots = true;
    bool fitsEdges = false;  ///< without new knots inside, edges still get those that they need
    int32_t degree = 5;
    int32_t spans = 1;         ///< at least, each way, where none are added as needed
    bool endsAtTrims = false;  ///< trimmed surfaces go without what lies beyond the box of their trims
    double density = 1;        ///< of samples on drivers
    int32_t mostSamples = 5000;
    bool makesMeshes = false;  ///< of surfaces
    bool showsTargets = false;
    bool showsBoth = false;

    std::vector<ThingPlace> places;  ///< of all that it reads, and of bodies: see `goAlong`
    /// From the space that drivers are at rest in: that of the first target, as it was drawn.
    qxLinear::AffineMatrix driverSpace;

    template <class Io>
    void fields(Io& io) {
        io("rig", rig, Range(DeformRig::Drivers, DeformRig::Place));
        io("targets", targets);
        io("rigidGroups", rigidGroups, NotCopied);
        io("results", results);
        io("bodies", bodies);
        io("restBodies", restBodies, NotCopied);
        io("group", group);
        io("curves", curves);
        io("curveDrivers", curveDrivers, NotCopied);
        io("points", points);
        io("pointDrivers", pointDrivers, NotCopied);
        io("surfaces", surfaces);
        io("surfaceDrivers", surfaceDrivers, NotCopied);
        io("lattice", lattice, NotCopied);
        io("axis", axis);
        io("followsSurfaces", followsSurfaces);
        io("restAxis", restAxis, NotCopied);
        io("scalesToLength", scalesToLength);
        io("twist", twist);
        io("onto", onto);
        io("snapFrom", snapFrom);
        io("spot", spot);
        io("restPlane", restPlane, NotCopied);
        io("isFlipped", isFlipped);
        io("influence", influence, Range(0., 1.));
        io("spots", spots);
        io("copies", copies, Range(1, 9999));
        io("spacing", spacing);
        io("keepsOrientation", keepsOrientation);
        io("placement", placement);
        io("effort", effort, Range(0., 6.));
        io("addsKnots", addsKnots);
        io("fitsEdges", fitsEdges);
        io("degree", degree, Range(3, 9));
        io("density", density, Range(0.05, 2.));
        io("mostSamples", mostSamples, Range(100, 5000));
        io("makesMeshes", makesMeshes);
        io("showsTargets", showsTargets);
        io("showsBoth", showsBoth);
        io("places", places, NotCopied, Since(2));
        io("driverSpace", driverSpace, NotCopied, Since(2));
        io("footLine", footLine, Since(3));
        io("spans", spans, Range(1, 26), Since(3));
        io("endsAtTrims", endsAtTrims, Since(3));
        io("cache", cache, ByHand);
    }

    int validate() const override;
    int run() override;
    int undo() override;
    void onLeaving() override;
    bool onDagDeleted(Dag_node* node) override;
    bool onDisplayableDeleted(VO_Displayable* displayable) override;

    // The end of a rig, undoably. The command may be gone afterwards.
    void keepResults();  ///< they take the place of their targets
    void keepTargets();  ///< as they were, without results

    /// What users see: the results in place of their targets, the targets in place of them, or both. Undoable.
    void setShown(bool targets, bool both);

    /// What moves later moves its targets. False for what has no shape, and for its own results. A pair's sources and goals may be
    /// several curves each.
    bool addDriver(const MoContact& curve, DeformDriver driver);
    bool addDriver(const qx::Reference<qxDMD::Point>& point, DeformDriver driver);
    bool addDriver(const DagNodeInstance& surface, DeformDriver driver);
    /// A subdivision body as a target: all of its cage, or these vertices. False for other nodes.
    bool addBody(Dag_node* node, std::vector<int32_t> vertices = {});

    /// What the node holds has moved in the node's own space.
    void onContentsMoved(const Dag_node* node, const qxLinear::AffineMatrix& move);

 private:
    struct Cache;
    std::shared_ptr<Cache> cache;  ///< of what drivers at rest say

    /// What was at rest goes along where targets and all that leads them have moved as one: nobody means to bend them by that.
    void goAlong();
    void moveRest(const qxLinear::AffineMatrix& move);
    void settleDrivers();

    // Nothing where the rig has no warp; the text says why.
    std::vector<DeformMove> moves(std::string& problem);
    std::vector<DeformMove> driven(std::string& problem);
    std::vector<DeformMove> bent(std::string& problem);
    std::vector<DeformMove> twisted(std::string& problem);
    std::vector<DeformMove> conformed(std::string& problem);
    std::vector<DeformMove> snapped(std::string& problem);
    std::vector<DeformMove> placed(std::string& problem);
    std::optional<qxWarp::RestBox> restBox() const;
    bool findRestPlane();
    /// As it is meant where the targets go: on mirror images, everything is.
    qxWarp::Placement placementOn(const DagNodeInstance& goal) const;
    bool isRigid(size_t target) const { return target < rigidGroups.size() && rigidGroups[target] != 0; }
    double tolerance() const;
    int leastSpans() const;
    bool makes(const Dag_node* node) const;
    /// Of the targets, seen from a frame.
    qxLinear::Range3d reach(const qxLinear::AffineMatrix& toFrame) const;
    std::vector<DeformShape> shapes() const;
    bool moveGroups(const DeformMove& move, const std::vector<DeformShape>& shapes,
                    std::map<int32_t, qxLinear::AffineMatrix>& groups) const;
    std::vector<DeformShape> moved(const std::vector<DeformShape>& shapes, const DeformMove& move) const;
    bool showResult(Output<Dag_node*>& result, const DagNodeInstance& target, DeformShape shape);
    bool drop(const Dag_node* node);
    void showTargetsOrResults();
    bool moveBodies(const DeformMove& move);
    void restBodiesAgain();
};
extern template class CommandOf<Deform>;
