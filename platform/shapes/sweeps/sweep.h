// Surfaces swept by one or more profiles along one rail or two.
#pragma once
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "shapes/joints/joints.h"
#include "shapes/sweeps/construction_messages.h"

/// What leads a section. On two rails the first four tell which of their places belong together.
enum class SweepMode : int32_t {
    Parameters = 1,  ///< the same parameters, unless a rail's own leap, as at joints
    Lengths = 2,     ///< the same shares of the way
    Direction = 3,   ///< sections stand upright to a view direction
    Spine = 4,       ///< sections stand across another curve
    Rail = 5,        ///< turns with the rail, and about it as little as possible
    Parallel = 6,    ///< every section is parallel to the profile
    Ground = 7,      ///< stands on the surfaces that one rail lies on
};

/// How a profile is fitted in.
enum class SweepFit : int32_t {
    Scaled = 8,        ///< grows with the distance between the rails. One rail: it moves to the profile
    ScaledAcross = 9,  ///< only along that distance; heights stay. One rail: the profile moves to it
    Turned =
        10,  ///< keeps its size, and turns about the first rail until it reaches the second one. One rail: none moves
    TurnedAndCut = 11,  ///< the same, and ends there
};

struct SweepOptions {
    SweepMode mode = SweepMode::Rail;
    SweepFit fit = SweepFit::Scaled;
    qxLinear::Vector direction = {};
    double twist = 0;  ///< degrees from end to end, of a lone profile on one rail
    double scale = 1;  ///< the same one's size at the far end
    double middle =
        0.5;  ///< between two neighbouring profiles: the share of the way at which both count alike
    int32_t maxSpans = 0;        ///< along the rail; 0 for no limit
    bool twistHasSpans = false;  ///< the limit rises to what a twist needs

    /// Rails and profiles are made anew first, with degrees and even spans as given.
    bool isExplicit = false;
    int32_t railDegree = 3, railSpans = 1, profileDegree = 3, profileSpans = 1;
};

/// What a place of the profile touches all along one rail.
struct SweepTarget {
    enum Way : int32_t {
        Turn,  ///< the section turns about the rail until it does. Where the target is a curve, it grows as well
        Grow,        ///< it grows, or shrinks
        GrowAcross,  ///< the same, only along the way to the target
    };
    Way way = Turn;
    double place = 1;  ///< a share of the profile's parameters
    std::vector<const zq_surface*> surfaces = {};
    const zq_spline* curve = nullptr;

    bool isGiven() const { return curve || !surfaces.empty(); }
};

/// A lone profile's other sizes and turns along one rail. Its own place counts only without any.
struct SweepStation {
    double at = 0;                 ///< a share of the rail's parameters
    double width = 1, height = 1;  ///< along the way from its start to its end, and across
    double turn = 0;               ///< degrees, about the rail
    bool operator==(const SweepStation&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("at", at);
        io("width", width);
        io("height", height);
        io("turn", turn);
    }
};

struct SweepCurves {
    struct Profile {
        const zq_spline* curve;
        bool isRebuilt = true;   ///< may get other knots, and loses its weights, to go with the others
        bool isThinned = false;  ///< does so in any case, and has as few spans as the tolerance needs
        /// Which part of it is seen, as shares of its parameters: of a lone one that turns between two rails. Others run from rail to rail.
        double from = 0, to = 1;
        /// The share of its parameters at which it was picked. It chooses the arc of a closed curve, and what comes to a lone rail that the
        /// profile doesn't touch. Below 0: none.
        double picked = -1;
        bool isHeldByMiddle = false;  ///< on a lone rail: a ring that was drawn beside it goes round it
    };
    std::vector<Profile> profiles = {};
    std::vector<const zq_spline*> rails = {};  ///< one or two
    const zq_spline* spine = nullptr;
    std::vector<const zq_surface*> ground = {};  ///< for that mode
    SweepTarget target = {};
    std::vector<SweepStation> stations = {};
    std::array<bool, 2> rebuildsRail{};
    std::array<double, 2> pickedRail{
        -1, -1};  ///< where rails were picked: the arc of a closed one between two profiles
    double tolerance = 1e-3;
    double reach = 1e-3;  ///< curves that come as near to each other meet
};

struct Swept {
    /// u along the first rail from the first profile to the last, v from that rail to the second, both from 0 to 1.
    ZqOwned<zq_surface> surface;
    /// The first rail as the surface has it, from 0 to 1: turned round and begun elsewhere as its profiles ask.
    ZqOwned<zq_spline> way;
    double deviation = 0;
    ConstructionMessage message;  ///< also a warning beside a surface
};
Swept MO_sweep(const SweepCurves& curves, const SweepOptions& options);

/// Brings edges of a swept surface to their neighbours; its inside stays. Edges that face each other get rows of their own, and however
/// many knots the surface has, what changes reaches equally far. `room`: which share of v may change at its start and its end, as where a
/// section lies next. Without any, what changes is calm.
JointAlignment MO_join_sweep(zq_surface& surface, std::span<const JointTask> tasks,
                             const JointDeviation& tolerances, int mostSpans,
                             const std::optional<std::array<double, 2>>& room = {});
