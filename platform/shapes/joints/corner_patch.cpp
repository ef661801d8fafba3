#include "shapes/joints/corner_patch.h"

#include <algorithm>
#include <cmath>

#include "base/os/system.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

using qxLinear::Point;

namespace {

SurfaceEdge patchEdge(int number) {
    return {number % 2 == 0, number == 1 || number == 2};
}

/// The joint in the direction of the patch's edge.
Joint turned(const Joint& joint, const zq_surface& patch, int number) {
    const ZqOwned<zq_spline> edge(zq_bs_srf_e(&patch, number));
    Point start, end;
    zq_eval_bs_0(edge->start(), edge.get(), start.data());
    zq_eval_bs_0(edge->end(), edge.get(), end.data());
    const auto first = joint.at(0, JointOrder::Position), last = joint.at(1, JointOrder::Position);
    if (!first || !last) return joint;
    const double straight = distance(first->place, start) + distance(last->place, end),
                 reversed = distance(first->place, end) + distance(last->place, start);
    return straight <= reversed ? joint : reversedJoint(joint);
}

}  // namespace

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
        tasks.push_back({patchEdge(edge), turned(neighbour.joint, *start, edge), neighbour.order, manner});
        edges.push_back(edge);
    }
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
