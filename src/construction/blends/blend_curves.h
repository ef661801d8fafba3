// Blend curves: curves through a row of points, built anew in the update cycle whenever a point, or what it lies on, has changed.
//
//     MO_Blend_Curve* curve = MO_blend_curve_create();
//     MO_Blend_Curve_Pt* start = MO_blend_curve_append(curve, {0, 0, 0});
//     MO_blend_curve_append(curve, {500, 0, 100});
//     MO_blend_point_attach(start, new qxDMD::SurfacePoint(DagNodeInstance(bonnet), u, v));
//     change(start, &MO_Blend_Curve_Pt::continuity, 2);
//
// All of it can be undone. The scene shows the curve by an ordinary node. Who edits that node's shape by hand ends the blend
// curve, and so does who deletes what a point lies on; the node stays as it is then.
#pragma once
#include <cstdint>
#include <forward_list>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "application/change.h"
#include "base/counting.h"
#include "base/linear/matrix.h"
#include "construction/dependence.h"
#include "construction/points/points.h"
#include "geometry/frames.h"

class DISP_GroundLinks;
struct MO_Blend_Curve;
struct VO_Displayable;
struct VO_Universe;

struct MO_Blend_Curve_Pt : qx::ReferenceCount {
    /// How the curve passes. Files and programs know the numbers.
    enum Kind : int32_t {
        Through = 2,      ///< in the direction that it likes
        InDirection = 3,  ///< in one of the world
        OnGround = 4,     ///< in one that turns with what the point lies on
        Near = 5,         ///< it is only drawn to the point
    };

    MO_Blend_Curve_Pt(MO_Blend_Curve* owner, qx::Reference<qxDMD::Point> where);
    ~MO_Blend_Curve_Pt() override;

    MO_Blend_Curve* const curve;
    const qx::Reference<qxDMD::Point> place;  ///< by its base it is free, or lies on a shape of the scene

    Kind kind = Through;
    int32_t continuity = 0;          ///< with what it lies on: 1 the tangent, 2 the curvature, 3 its change
    bool isRay = false;              ///< the direction may not be turned round
    bool followsParameters = false;  ///< of a surface, not its shape alone
    bool keepsToEdge = false;        ///< the curve leaves a surface's corner along one of its edges
    bool keepsToEnd = false;         ///< of a curve on surface, or of the trim edge that runs along it
    /// Of an untrimmed surface's side, and so to its corner. The parameter that is constant there.
    enum Side : int32_t { NoSide, AtU, AtV };
    Side keepsToCorner = NoSide;
    double derivatives[3] = {1, 1, 1};  ///< how large they are along the direction; 1 is as usual
    double weight = 0;                  ///< of a point that the curve is drawn to
    MO_Frame frame;                     ///< its angles give the direction. See MO_blend_point_frame

    // Where it came to lie on the curve; below 0 until then
    double parameter = -1;
    qxLinear::Point onCurve;
    qxLinear::Point
        inNode;  ///< a free one's position in the coordinates of the curve's node, with which it moves
    qxLinear::Vector wayInNode;  ///< the same of a direction in the world

    bool isListed = false;  ///< it is one of the curve's
    size_t number = 0;      ///< which one, from 0
    /// Tells the curve what it lies on. False where that is the same thing as before.
    bool declare();
    void noteInNode();
    void noteWayInNode();
    /// Goes to the end that it keeps to.
    void followEnd();

    struct Links {
        std::forward_list<DependenceLink> all;
        qx::Reference<qxDMD::PointBase> base;  ///< for which they were made, and its node
        const Dag_node* node = nullptr;
        qxRTB::SignalClient client;
    } links;
};

struct MO_Blend_Curve final : Dependent, qx::ReferenceCount {
    MO_Blend_Curve() = default;
    ~MO_Blend_Curve() override;

    std::vector<qx::Reference<MO_Blend_Curve_Pt>> points;
    Dag_node* node = nullptr;  ///< what shows it, once it had two points

    int32_t degree = 5;
    bool isEven = false;  ///< its parameter is spaced by number, not by distance
    double tension = 0.01, stiffness = 0.01, flow = 1;  ///< how its first three derivatives count

    VO_Displayable* plane = nullptr;     ///< in which it stays. See blend_planes.h
    qxLinear::AffineMatrix planeBefore;  ///< where that was when the curve followed it last
    void planeChanged();
    void linkPlane();
    struct PlaneLinks {
        std::unique_ptr<DependenceLink> reads;
        std::shared_ptr<DISP_GroundLinks> grounds;
    } planeLinks;

    bool isListed = false;  ///< else it waits for an undo
    bool isThere() const override { return isListed; }

    std::unique_ptr<DependenceLink> made;  ///< the node
    /// It is another one now.
    void nodeChanged();

 private:
    bool mayRun() const override;
    void run() override;
    void forget(const void* record) override;
};

/// After `change`: the curve is built anew in the next update cycle.
void announceChange(MO_Blend_Curve* curve);
void announceChange(MO_Blend_Curve_Pt* point);
/// What a build has found out tells nobody.
inline void announceNothing(MO_Blend_Curve_Pt*) {}

template <class Io>
void fields(Io& io, MO_Blend_Curve& curve) {
    io("points", curve.points, ByHand);
    io("node", curve.node, NotCopied, NotStored, Announce<MO_Blend_Curve>([](auto* c) { c->nodeChanged(); }));
    io("degree", curve.degree, Range(1, 7));
    io("isEven", curve.isEven);
    io("tension", curve.tension, AtLeast(0));
    io("stiffness", curve.stiffness, AtLeast(0));
    io("flow", curve.flow, AtLeast(0));
    io("isListed", curve.isListed, ByHand);
    io("made", curve.made, ByHand);
    io("plane", curve.plane, ByHand);
    io("planeLinks", curve.planeLinks, ByHand);
    io("planeBefore", curve.planeBefore, Since(2));
}

template <class Io>
void fields(Io& io, MO_Blend_Curve_Pt& point) {
    constexpr Announce<MO_Blend_Curve_Pt> kQuietly(announceNothing);
    io("curve", point.curve, ByHand);
    io("place", point.place, ByHand);
    constexpr Announce<MO_Blend_Curve_Pt> kWithWay([](MO_Blend_Curve_Pt* its) {
        its->noteWayInNode();
        announceChange(its);
    });
    io("kind", point.kind, Range(MO_Blend_Curve_Pt::Through, MO_Blend_Curve_Pt::Near), kWithWay);
    io("continuity", point.continuity, Range(0, 3));
    io("isRay", point.isRay);
    io("followsParameters", point.followsParameters);
    io("keepsToEdge", point.keepsToEdge);
    io("keepsToEnd", point.keepsToEnd);
    io("derivatives", point.derivatives);
    io("weight", point.weight, AtLeast(0));
    io("frame", point.frame, kWithWay);
    io("parameter", point.parameter, kQuietly);
    io("onCurve", point.onCurve, kQuietly);
    io("inNode", point.inNode, kQuietly, NotStored);
    io("wayInNode", point.wayInNode, kQuietly, NotStored);
    io("isListed", point.isListed, ByHand);
    io("number", point.number, ByHand);
    io("links", point.links, ByHand);
    io("keepsToCorner", point.keepsToCorner, Range(MO_Blend_Curve_Pt::NoSide, MO_Blend_Curve_Pt::AtV),
       Since(2));
}

/// Those of a scene, the eldest first.
struct MO_Blend_Lists {
    ~MO_Blend_Lists();
    std::map<uint64_t, qx::Reference<MO_Blend_Curve>> curves;
};

// ---- Curves. Null is ignored, here and below.

/// Null without a scene.
MO_Blend_Curve* MO_blend_curve_create();
/// One that was put together elsewhere, points and node and all, such as in a file. It isn't built anew. False when it can't be.
bool MO_blend_curve_install(MO_Blend_Curve* curve);
/// With its node.
void MO_blend_curve_delete(MO_Blend_Curve* curve);
/// The node stays, as an ordinary curve.
void MO_blend_curve_release(MO_Blend_Curve* curve);

MO_Blend_Curve* MO_blend_curve_first();
MO_Blend_Curve* MO_blend_curve_next(const MO_Blend_Curve* curve);
MO_Blend_Curve* MO_blend_curve_prev(const MO_Blend_Curve* curve);
/// The one that the node shows.
MO_Blend_Curve* MO_blend_curve_of_node(const Dag_node* node);
/// The node shows one, or a point of one lies on it.
bool MO_blend_node_has_history(const Dag_node* node);
/// Releases all these.
void MO_blend_delete_history(const Dag_node* node);
bool MO_blend_curve_needs_update(const MO_Blend_Curve* curve);

/// How it swings between its points: 0 with an even change of curvature, as new ones do, 1 with as little curvature as it can; -1
/// when it was given other weights.
int MO_blend_curve_shape_preset(const MO_Blend_Curve* curve);
/// False when it is so already, and for a number without a preset.
bool MO_blend_curve_set_shape_preset(MO_Blend_Curve* curve, int preset);

// What it rests on

/// The blend curves that its points lie on, one for each such point.
std::vector<MO_Blend_Curve*> MO_blend_curve_grounds(const MO_Blend_Curve* curve);
/// The way from the curve, or from one that it rests on, back to the same one. Empty where there is none.
std::vector<MO_Blend_Curve*> MO_blend_curve_cycle(MO_Blend_Curve* curve);

/// Which curves are rebuilt while animation plays is up to the user.
void MO_blend_set_enabled(bool enabled);

// ---- Points

enum class BlendEnd { Start, Last, Nearer };
MO_Blend_Curve_Pt* MO_blend_curve_append(MO_Blend_Curve* curve, const qxLinear::Point& position,
                                         BlendEnd end = BlendEnd::Last);
/// Before the point with that number, from 0. Null when there is none.
MO_Blend_Curve_Pt* MO_blend_curve_insert(MO_Blend_Curve* curve, int before, const qxLinear::Point& position);
/// On the curve as it is, at a parameter. Null without a curve there.
MO_Blend_Curve_Pt* MO_blend_curve_insert_at(MO_Blend_Curve* curve, double t);
/// Nothing is left of a curve that would have a single point.
void MO_blend_point_delete(MO_Blend_Curve_Pt* point);

/// Lays the point onto something: see construction/points/points_on_nodes.h. False for what is on the curve itself, and for what is
/// made from it by commands.
bool MO_blend_point_attach(MO_Blend_Curve_Pt* point, const qx::Reference<qxDMD::PointBase>& base);
/// It stays where it is. False for a free one.
bool MO_blend_point_detach(MO_Blend_Curve_Pt* point);
bool MO_blend_point_is_attached(const MO_Blend_Curve_Pt* point);
/// On what it lies on, the nearest place. False when that changes nothing.
bool MO_blend_point_set_position(MO_Blend_Curve_Pt* point, const qxLinear::Point& position);

/// False when it is so already, and for a direction of the ground where there is none. The curve goes on as it did.
bool MO_blend_point_set_kind(MO_Blend_Curve_Pt* point, MO_Blend_Curve_Pt::Kind kind);
/// A direction of the ground turns to where the curve can go on smoothly. False when it is so already.
bool MO_blend_point_set_continuity(MO_Blend_Curve_Pt* point, int continuity);
/// False for a point without a direction of its own.
bool MO_blend_point_set_tangent(MO_Blend_Curve_Pt* point, const qxLinear::Vector& direction);
/// Its own direction, or the curve's. Nothing before there is a curve.
std::optional<qxLinear::Normal> MO_blend_point_tangent(const MO_Blend_Curve_Pt* point);
/// As it stands in the world: with a direction of the ground, on the ground.
MO_Frame MO_blend_point_frame(const MO_Blend_Curve_Pt* point);

/// The blend curve that it lies on, and so follows.
MO_Blend_Curve* MO_blend_point_master(const MO_Blend_Curve_Pt* point);
/// Lays the other curve's free point, which is in the same place, onto this one's curve instead. False when there is none.
bool MO_blend_point_make_master(MO_Blend_Curve_Pt* point);
