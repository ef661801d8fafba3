// A smooth patchwork through curves that cross: docs/networks.md tells how.
#pragma once
#include <algorithm>
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "shapes/joints/joints.h"

struct NetworkCurve {
    const zq_spline* curve = nullptr;
    const zq_surface* neighbour = nullptr;  ///< the curve lies on this one, and the patchwork runs on into it
    bool isCrease = false;                  ///< the patchwork may fold along it
    bool isTangent = false;  ///< tangent planes go on across it, but it may bend otherwise on each side
};

struct NetworkOptions {
    double gap = kCloseJoint.gap;  ///< so near curves cross
    double angle = kCloseJoint.angle;
    double curvature = kCloseJoint.curvature;
    double creaseAngle = 0.35;    ///< faces that meet at a larger one fold there
    bool foldsAlongLines = true;  ///< also at smaller angles, where straight lines leave no smooth way
    int mostSpans = 8;            ///< of a face, in either direction
    bool sharesKnots = false;     ///< faces side by side have the same knots along each other

    /// The least angle of a fold between straight lines.
    double stiffAngle() const {
        constexpr double kLeast = 1e-3;  // less may come from crossings that aren't quite exact
        return foldsAlongLines ? std::max(angle, kLeast) : creaseAngle;
    }
};

/// Of a curve, by shares of it. Where a ring goes on over its seam, `to` is larger than 1.
struct NetworkStretch {
    int curve = 0;
    double from = 0, to = 1;
};

struct NetworkFace {
    ZqOwned<zq_surface> surface;
    int sides = 4;            ///< of the face between the curves; others than four have several surfaces
    int number = 0;           ///< of that face
    std::vector<int> curves;  ///< those round it, in ascending order
    std::vector<NetworkStretch> stretches;  ///< of these, where they bound it
    JointDeviation left;                    ///< how far it is from what the curves ask for
    bool foldsBack = false;                 ///< the curves leave it no other way
    bool hasKink = false;                   ///< it turns sharply between its curves, though they don't
    bool hasDent = false;                   ///< it bends inwards between curves that all bow outwards
};

/// A curve between two crossings, where there are faces beside it.
struct NetworkEdge {
    int curve;  ///< -1: none, but a line that divides a face
    qxLinear::Point from, to;
    bool isJoint = false;   ///< surfaces meet there, be they faces or neighbours. Else it is a border.
    bool isCrease = false;  ///< they may do so at an angle
    /// Between these. A border has only a gap, to the curve.
    JointDeviation left{};
};

/// Faces come in the order in which their first curves do, and all show the same side (`turns.h`). Where curves miss
/// each other there is none; `missed` tells by how much, and is 0 where all meet. `edges` come in the order of the curves. `open`: how many
/// parts of faces have no surface, as the curves leave no room for one. `openEnds`: how many flat outlines the rest leaves at such an angle
/// that they are no faces, as the ends of a tube. `idle`: how many curves bound nothing together with others, as where one was moved away.
std::vector<NetworkFace> MS_curve_network(std::span<const NetworkCurve> curves,
                                          const NetworkOptions& options = {}, double* missed = nullptr,
                                          std::vector<NetworkEdge>* edges = nullptr, int* open = nullptr,
                                          int* openEnds = nullptr, int* idle = nullptr);
