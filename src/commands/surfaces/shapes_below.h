// What a node stands for when users draw on it, or with it: itself, or all that lies below a group, a patchwork or a subdivision body.
#pragma once
#include <vector>

#include "nurbs/build.h"

class DagNodeInstance;
struct Dag_node;
struct MO_Curve_on_Surface;
struct ToolStages;
template <class T>
struct Output;

struct SurfaceInWorld {
    Dag_node* node;
    ZqOwned<zq_surface> surface;
    bool isMirrored = false;  ///< its normals lead to its other side
};
/// Each surface once, where the walk meets it first. One below it that trims have left nothing of counts only while something of it may
/// come back: they were made along these curves, or `areCutByOthers`. So does one that has cut others before: `tools` know that.
std::vector<SurfaceInWorld> MO_surfaces_below(const DagNodeInstance& whole,
                                              const std::vector<Output<MO_Curve_on_Surface*>>& drawn,
                                              bool areCutByOthers = false, const ToolStages* tools = nullptr);

/// Each curve, or surface, in every place where it appears.
std::vector<DagNodeInstance> MO_curve_nodes_below(const DagNodeInstance& whole);
std::vector<DagNodeInstance> MO_surface_nodes_below(const DagNodeInstance& whole);
/// Meshes and curves
std::vector<DagNodeInstance> MO_scans_below(const DagNodeInstance& whole);
/// All outlines of a text, which is one node.
std::vector<ZqOwned<zq_spline>> MO_curves_below(const DagNodeInstance& whole);
