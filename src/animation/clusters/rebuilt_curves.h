// Curves that an edit gives other vertices, none of which has to do with a former one. Clusters go on with them: by how much they moved a
// stretch of the curve before tells how much they move it now.
#pragma once
#include <utility>
#include <vector>

#include "animation/clusters/passing.h"
#include "nurbs/build.h"

struct Cl_Grid;
struct Cl_Shape;

/// A curve before an edit, and who moved its vertices.
struct Cl_FormerCurve {
    struct Mover {
        Cl_Cluster* cluster;
        bool hadVertices;                 ///< by themselves, not by way of a node or another cluster
        std::vector<double> percentages;  ///< of all vertices; 0 for those that it didn't move
    };
    ZqOwned<zq_spline> curve;
    std::vector<Mover> movers;
};

std::vector<Cl_FormerCurve> CL_former_curves(const Cl_Shape& shape, const std::vector<Cl_Grid>& grids);
/// What the vertices are to follow. Nothing for curves that have some of their former ones.
std::vector<std::pair<void*, std::vector<CL_Following>>> CL_followed_by_rebuilt(
    const Cl_Shape& shape, const std::vector<Cl_FormerCurve>& before, const std::vector<Cl_Grid>& grids);
