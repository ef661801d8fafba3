// Edges of bodies rounded: a fillet along each, and the corners in which they meet.
#pragma once
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/faces/faces.h"
#include "shapes/fillets/surface_fillets.h"

struct RoundEdge {
    int faces[2] = {0, 0};             ///< numbers of those that meet there
    const zq_spline* curve = nullptr;  ///< the edge in space
    double radius = 1;
    std::function<double(double share)> law = {};  ///< multiplies the radius along the curve
    double runsOn = 0;  ///< so far its fillet goes on beyond ends of the edge where it meets no other
};

enum class RoundStatus : int {
    Done,
    HasNoRoom,    ///< no ball of that radius lies on both faces there
    IsTangent,    ///< the faces run on into each other: there is nothing to round
    OpenAtCorner  ///< its fillet ends with its faces: those that meet there can't be joined
};

/// Where a fillet ends on a face that it doesn't lean on, as that of an upright edge on a body's top.
struct RoundCap {
    const zq_surface* surface = nullptr;
    ZqOwned<zq_spline> line;           ///< in its parameters
    std::pair<double, double> behind;  ///< a place of what stays
};

struct Rounds {
    struct Edge {
        RoundStatus status = RoundStatus::Done;
        /// Cut back to its corners. No surface without one, and where the fillet of an earlier edge runs on along this one, too.
        SurfaceFillet fillet;
        /// What is left of it where it ends on a narrower one. Null for all of it.
        ZqOwnedFaces rest;
        bool isInside[2] = {};  ///< it lies behind the faces, as at an edge that stands out
        std::vector<RoundCap> caps;
    };
    struct Corner {
        qxLinear::Point at;
        std::vector<int> edges;       ///< in their order round it
        ZqOwned<zq_surface> surface;  ///< null where two fillets meet in a mitre, and where it is open
        /// Over a tip of four edges that is longer than a ball: between two of its faces, from the first two edges to the others, where a
        /// patch of its own closes it.
        SurfaceFillet ridge;
        ZqOwned<zq_surface> beyondRidge;
        bool isOpen = false;  ///< they can't be joined
        JointDeviation left;
    };
    std::vector<Edge> edges;  ///< in the order of the task
    std::vector<Corner> corners;
    /// What faces lack beside fillets that end beyond them, as at the top of an inner upright edge.
    std::vector<ZqOwnedFaces> patches;
    std::vector<int> goneFaces;  ///< nothing is left of them, and no fillet ends there
};

/// Radius and law of the options don't count. Faces keep whole surfaces, however they are trimmed: what the fillets leave of them is for
/// the caller to cut, along `SurfaceFillet::contacts` and the caps' lines.
Rounds MS_round_edges(std::span<const zq_face* const> faces, std::span<const RoundEdge> edges,
                      const FilletOptions& options);
