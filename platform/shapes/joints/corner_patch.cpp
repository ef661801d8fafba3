/*
 * Fits a copy of a start surface to its neighbours by turning each given neighbour into a joint
 * task for closeJoints, then sorts the measured deviations back by edge number. An unusable start
 * returns early with a null surface.
 */
#include "shapes/joints/corner_patch.h"

#include <algorithm>
#include <cmath>

#include "base/os/system.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

SurfaceEdge MS_patch_edge(int number) {
    return {number % 2 == 0, number == 1 || number == 2};
}

CornerPatch MS_fit_corner_patch(const zq_surface* start, const PatchTask& task) {
    CornerPatch result;
    if (!nurbs::isSound(start) || start->rational < 0 || start->dim != 3) return result;
    result.surface.reset(zq_srf_copy(start));
    std::vector<JointTask> tasks;
    std::vector<int> edges;
    for (int edge = 0; edge < 4; ++edge) {
        const PatchNeighbour& neighbour = task.neighbours[edge];
        if (!neighbour.joint) continue;
        JointManner manner;
        manner.leans = neighbour.leans;
        tasks.push_back({MS_patch_edge(edge),
                         jointBeside(neighbour.joint, *start, MS_patch_edge(edge), JointFit::Whole),
                         neighbour.order, manner});
        // Tasks are numbered without the free edges: with neighbours at 1 and 3 only, the second
        // result belongs to edge 3.
        edges.push_back(edge);
    }
    // Setting this environment variable, to whatever makes GetEnv answer true, turns planar rows
    // off even where the task asks for them.
    const bool planarRows = task.planarRows && !qxOS::GetEnv("VOREL_BALLCORNER_DISABLE_PLANARIZE_INTERIOR");
    const JointAlignment joints =
        closeJoints(*result.surface, tasks, task.tolerances, task.mostSpans, planarRows);
    constexpr double kFolded = 1.6;  // radians: above a right angle
    for (size_t i = 0; i < edges.size(); ++i) {
        result.joints[edges[i]] = joints.each[i];
        result.folded[edges[i]] = joints.each[i].angle > kFolded;
    }
    result.closed = joints.reached;
    result.lacksSpans = joints.lacksSpans;
    return result;
}
