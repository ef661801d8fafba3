// The curves and faces that a model check looks at: copies as they lie in the world, so that all cores can read them.
#pragma once
#include <span>
#include <string>
#include <vector>

#include "checks/settings.h"
#include "nurbs/build.h"
#include "nurbs/faces/faces.h"
#include "scene/places/instance.h"

/// A trim edge in space, from corner to corner.
struct McheckEdge {
    const zq_tedge* edge = nullptr;
    int number = 0;  ///< of the node's own edge, which may go on round corners
    ZqOwned<zq_spline> curve;
    double length = 0;
};

/// A curve, a surface, or one region of a trimmed one.
struct McheckShape {
    DagNodeInstance at;  ///< the node, and where it was looked at; while the check runs
    int type = 0;        ///< DAG_CURVE, DAG_SURFACE or DAG_SURFACE_TRIMMED
    int region = 0;
    std::string name;  ///< the node's
    int topology = -1;

    ZqOwned<zq_spline> spline;      ///< of a curve
    ZqOwnedFaces face;              ///< of all others: with boundaries, on a surface of its own
    std::vector<McheckEdge> edges;  ///< but those that are one point
    bool isFlipped = false;         ///< users see the other side of the face

    bool isCurve() const { return spline != nullptr; }
    bool isTrimmed() const { return region > 0 || type == 13; }
    const zq_surface& surface() const { return *face->surface; }
    std::string title() const;  ///< as the report has it
};

/// Regions of a node follow each other. What can't be read is told to the user, and left out.
std::vector<McheckShape> mcheckCollect(const McheckSettings& settings);
