// What the rigs are told, by what it is about.
#pragma once
#include <optional>
#include <vector>

#include "application/tolerances.h"
#include "commands/following.h"
#include "commands/input_walks.h"
#include "commands/own_shape.h"
#include "warps/axis.h"

/// How shapes are fitted to a warp.
struct DeformFitting {
    double effort = 3;  ///< results are within 10 to the power of 3 less this, times the gap
    double gap = get_max_continuity_gap();
    int32_t mostSpans = get_max_surf_spans();  ///< each way; what has more of its own keeps them
    bool addsKnots = true;
    bool fitsEdges = false;  ///< without new knots inside, edges still get those that they need
    int32_t degree = 5;
    int32_t spans = 1;         ///< at least, each way, where none are added as needed
    bool endsAtTrims = false;  ///< trimmed surfaces go without what lies beyond the box of their trims
};

template <class Io>
void fields(Io& io, DeformFitting& fitting) {
    io("effort", fitting.effort, Range(0., 6.));
    io("gap", fitting.gap, AtLeast(1e-9));
    io("mostSpans", fitting.mostSpans, AtLeast(1));
    io("addsKnots", fitting.addsKnots);
    io("fitsEdges", fitting.fitsEdges);
    io("degree", fitting.degree, Range(3, 9));
    io("spans", fitting.spans, Range(1, 26));
    io("endsAtTrims", fitting.endsAtTrims);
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

/// An axis that targets bend along or twist about, piece by piece; for copies any number of curves that they stand along.
struct DeformAxis {
    std::vector<Input<MoContact>> axis;
    bool followsSurfaces = false;  ///< frames stand on the surfaces that the axis lies on
    /// What is bent lay along it. Without any, along the longest side of the targets.
    OwnShape<zq_spline> restAxis;
    bool scalesToLength = false;
    std::vector<DeformTurn> twist;
};

template <class Io>
void fields(Io& io, DeformAxis& axis) {
    io("axis", axis.axis);
    io("followsSurfaces", axis.followsSurfaces);
    io("restAxis", axis.restAxis, NotCopied);
    io("scalesToLength", axis.scalesToLength);
    io("twist", axis.twist);
}

/// What targets lie down on: surfaces that meet, or a mesh. For snaps, one result for each.
struct DeformGround {
    std::vector<Input<DagNodeInstance>> onto;
    std::optional<Input<DagNodeInstance>> snapFrom;  ///< the surface that stays below the targets
    /// The middle of the targets goes to a point on a surface, or to this share of a curve that lies there.
    std::optional<Input<VO_Displayable*>> spot;
    std::optional<Input<MoContact>> spotCurve;
    double spotShare = 0.5;
    /// A vector: snapped targets stand on `snapFrom` along it, not along its normals.
    std::optional<Input<VO_Displayable*>> footLine;
    /// What targets lie on at rest: x and y span the plane. Without any, it is the flattest side of their box.
    qxLinear::AffineMatrix restPlane = qxLinear::AffineMatrix(0.);
    bool isFlipped = false;  ///< they lie on the other side
    double influence = 0;    ///< how far heights stay parallel
};

template <class Io>
void fields(Io& io, DeformGround& ground) {
    io("onto", ground.onto);
    io("snapFrom", ground.snapFrom);
    io("spot", ground.spot);
    io("spotCurve", ground.spotCurve);
    io("spotShare", ground.spotShare, Range(0., 1.));
    io("footLine", ground.footLine, MayGo);
    io("restPlane", ground.restPlane, NotCopied);
    io("isFlipped", ground.isFlipped, SideOf(ground.onto));
    io("influence", ground.influence, Range(0., 1.));
}

/// Copies along the axis, and at points on surfaces.
struct DeformCopies {
    std::vector<Input<VO_Displayable*>> spots;
    int32_t copies = 3;   ///< along each curve; with a spacing, at most
    double spacing = -1;  ///< negative: spread evenly
    bool keepsOrientation = false;
};

template <class Io>
void fields(Io& io, DeformCopies& copies) {
    io("spots", copies.spots);
    io("copies", copies.copies, Range(1, 9999));
    io("spacing", copies.spacing);
    io("keepsOrientation", copies.keepsOrientation);
}
