#include "shapes/joints/corner_patch.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "base/os/system.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/hermite.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/corner_net.h"

using Eigen::Vector3d;

namespace {
/// A joint as a curve on the neighbour.
struct JointCurve {
    JointNeighbour joint;

    Vector3d at(double share) const {
        double uv[2];
        Vector3d P = Vector3d::Constant(NAN);
        joint.at(share, uv);
        zq_eval2_0(uv[0], uv[1], joint.surface, P.data());
        return P;
    }
    Vector3d speed(double share) const {
        constexpr double step = 1e-5;
        const double from = std::max(share - step, 0.0), to = std::min(share + step, 1.0);
        return (at(to) - at(from)) / (to - from);
    }
    /// Downhill from a guess.
    double nearest(const Vector3d& point, double share) const {
        for (int pass = 0; pass < 10; ++pass) {
            const Vector3d way = speed(share);
            const double next =
                std::clamp(share + (point - at(share)).dot(way) / way.squaredNorm(), 0.0, 1.0);
            if (!std::isfinite(next)) break;
            const bool found = std::abs(next - share) < 1e-10;
            share = next;
            if (found) break;
        }
        return share;
    }
};

/// The joint in the direction of the patch's edge.
JointNeighbour turned(const JointNeighbour& joint, const zq_surface& patch, int number) {
    if (!joint.surface) return joint;
    const ZqOwned<zq_spline> edge(zq_bs_srf_e(&patch, number));
    Vector3d start = Vector3d::Zero(), end = start;
    zq_eval_bs_0(edge->start(), edge.get(), start.data());
    zq_eval_bs_0(edge->end(), edge.get(), end.data());
    const JointCurve curve{joint};
    const Vector3d first = curve.at(0), last = curve.at(1);
    if ((first - start).norm() + (last - end).norm() <= (first - end).norm() + (last - start).norm())
        return joint;
    return {joint.surface, [joint](double share, double* uv) { joint.at(1 - share, uv); }};
}

/// The same joint for an edge whose parameters run differently: each place of the edge meets the nearest one.
JointNeighbour nearest(const JointNeighbour& joint, const zq_surface& patch, int number) {
    if (!joint.surface) return joint;
    const std::shared_ptr<const zq_spline> edge(zq_bs_srf_e(&patch, number), ZqDelete());
    return {joint.surface, [curve = JointCurve{joint}, edge](double share, double* uv) {
                Vector3d own = Vector3d::Zero();
                zq_eval_bs_0(edge->start() + share * (edge->end() - edge->start()), edge.get(), own.data());
                const bool corner = share <= 0 || share >= 1;
                curve.joint.at(corner ? share : curve.nearest(own, share), uv);
            }};
}

/// The same joint with its length as the parameter, which few control points suffice for.
JointNeighbour byLength(const JointNeighbour& joint) {
    constexpr int steps = 256;
    const JointCurve curve{joint};
    std::vector<nurbs::HermiteNode> nodes(steps + 1);
    double length = 0, last = curve.speed(0).norm();
    for (int k = 0; k <= steps; ++k) {
        const double share = double(k) / steps, speed = curve.speed(share).norm();
        if (k > 0) length += (last + 4 * curve.speed(share - 0.5 / steps).norm() + speed) / (6 * steps);
        if (!(speed > 0)) return joint;
        nodes[k].t = length, nodes[k].place[0] = share, nodes[k].before[0] = nodes[k].after[0] = 1 / speed;
        last = speed;
    }
    const std::shared_ptr<const zq_spline> shares(nurbs::hermiteSpline(nodes, 1), ZqDelete());
    if (!shares) return joint;
    return {joint.surface, [joint, shares](double share, double* uv) {
                double at = share;
                if (share > 0 && share < 1) zq_eval_bs_0(share * shares->end(), shares.get(), &at);
                joint.at(at, uv);
            }};
}

/// The inner vertices follow the edges, as a surface between four curves would.
void follow(zq_surface& patch, zq_surface& before) {
    for (const bool v : {false, true}) nurbs::makeCompatible(patch, before, v);
    const int columns = patch.u.cvCount(), rows = patch.v.cvCount();
    const auto moved = [&](int i, int j) -> Vector3d {
        const Eigen::Map<const Vector3d> now(patch.cv(i, j)), then(before.cv(i, j));
        return (now - then) / patch.weight(i, j);
    };
    const auto share = [](const zq_surface::Direction& d, int i) {
        double sum = 0;
        for (int k = 0; k < d.degree; ++k) sum += d.knots[i + k];
        return (sum / d.degree - d.start()) / (d.end() - d.start());
    };
    const int right = columns - 1, top = rows - 1;
    for (int j = 1; j < top; ++j)
        for (int i = 1; i < right; ++i) {
            const double s = share(patch.u, i), t = share(patch.v, j);
            const Vector3d shift = (1 - s) * moved(0, j) + s * moved(right, j) + (1 - t) * moved(i, 0) +
                                   t * moved(i, top) - (1 - s) * (1 - t) * moved(0, 0) -
                                   s * (1 - t) * moved(right, 0) - (1 - s) * t * moved(0, top) -
                                   s * t * moved(right, top);
            // Knots that came in after an edge had moved mixed its row with the next one.
            Eigen::Map<Vector3d>(patch.cv(i, j)) =
                Eigen::Map<const Vector3d>(before.cv(i, j)) + shift * patch.weight(i, j);
        }
}

void fitEdges(zq_surface& patch, const PatchTask& task) {
    const ZqOwned<zq_surface> before(zq_srf_copy(&patch));
    bool moved = false;
    for (int edge = 0; edge < 4; ++edge) {
        const JointNeighbour& joint = task.neighbours[edge].joint;
        if (!joint.surface) continue;
        const ZqOwned<zq_spline> own(zq_bs_srf_e(&patch, edge));
        const double length = zq_len_bs(own.get(), 0);
        JointDeviation tolerances = task.tolerances;
        // An edge that swings about its neighbour's leaves the tangent planes.
        if (task.neighbours[edge].order > JointOrder::Position && length > tolerances.gap)
            tolerances.gap = std::min(tolerances.gap, 0.01 * tolerances.angle * length);
        if (measureJoint(patch, patchEdge(edge), nearest(joint, patch, edge)).gap <= tolerances.gap) continue;
        alignEdge(patch, patchEdge(edge), byLength(joint), JointOrder::Position, tolerances, task.mostSpans);
        moved = true;
    }
    if (moved) follow(patch, *before);
}

/// Each joint needs rows of its own.
bool makeRoom(zq_surface& patch, const PatchTask& task) {
    int degree[2];
    for (const bool v : {false, true}) {
        const auto rows = [&](int edge) {
            const PatchNeighbour& n = task.neighbours[edge];
            return n.joint.surface ? static_cast<int>(n.order) + 1 : 1;
        };
        const auto& d = nurbs::directionOf(patch, v);
        const int needed = std::max(3, v ? rows(0) + rows(2) : rows(1) + rows(3));
        degree[v] = d.degree + std::max(0, needed - d.cvCount());
    }
    return zq_srf_mek(&patch, 0, 0) == 0 && zq_srf_up_mu_mv(&patch, degree[0], degree[1]) == 0;
}

double larger(const JointDeviation& d, const JointDeviation& tolerances, JointOrder order) {
    double worst = d.gap / tolerances.gap;
    if (order >= JointOrder::Tangent) worst = std::max(worst, d.angle / tolerances.angle);
    if (order >= JointOrder::Curvature) worst = std::max(worst, d.curvature / tolerances.curvature);
    return worst;
}

/// By how many tolerances the joints along u (v) are off.
double worstAlong(bool v, const CornerPatch& patch, const PatchTask& task) {
    double worst = 0;
    for (const int edge : {v ? 1 : 0, v ? 3 : 2})
        if (task.neighbours[edge].joint.surface)
            worst = std::max(worst, larger(patch.joints[edge], task.tolerances, task.neighbours[edge].order));
    return worst;
}

void halveSpans(zq_surface& patch, bool v) {
    const auto& d = nurbs::directionOf(patch, v);
    std::vector<double> middles;
    for (int i = 0; i < d.spans; ++i)
        if (d.knots[d.degree + i] > d.knots[d.degree - 1 + i])
            middles.push_back((d.knots[d.degree + i] + d.knots[d.degree - 1 + i]) / 2);
    for (const double t : middles) zq_srf_add_kn(t, 1, v, &patch, 1e-9);
}
}  // namespace

CornerPatch MS_fit_corner_patch(const zq_surface* start, const PatchTask& task) {
    CornerPatch best;
    if (!nurbs::isSound(start) || start->rational < 0 || start->dim != 3) return best;
    for (const PatchNeighbour& n : task.neighbours)
        if (n.joint.surface && (!nurbs::isSound(n.joint.surface) || n.joint.surface->dim != 3 || !n.joint.at))
            return best;
    ZqOwned<zq_surface> patch(zq_srf_copy(start));
    if (!makeRoom(*patch, task)) return best;
    PatchTask near = task;
    near.planarRows = task.planarRows && !qxOS::GetEnv("VOREL_BALLCORNER_DISABLE_PLANARIZE_INTERIOR");
    for (int edge = 0; edge < 4; ++edge)
        near.neighbours[edge].joint = turned(task.neighbours[edge].joint, *patch, edge);
    fitEdges(*patch, near);
    for (int edge = 0; edge < 4; ++edge)
        near.neighbours[edge].joint = nearest(near.neighbours[edge].joint, *patch, edge);
    for (;;) {
        CornerPatch next;
        next.surface.reset(zq_srf_copy(patch.get()));
        if (!closeJoints(*next.surface, near, next.folded)) return best;
        for (int edge = 0; edge < 4; ++edge)
            if (const JointNeighbour& joint = near.neighbours[edge].joint; joint.surface)
                next.joints[edge] = measureJoint(*next.surface, patchEdge(edge), joint);
        const double off[] = {worstAlong(false, next, task), worstAlong(true, next, task)};
        const double worst = std::max(off[0], off[1]);
        next.closed = worst <= 1 && std::none_of(next.folded, next.folded + 4, [](bool f) { return f; });
        // More control vertices have to be worth it.
        if (best.surface && worst > 1 &&
            worst > 0.5 * std::max(worstAlong(false, best, task), worstAlong(true, best, task)))
            return best;
        best = std::move(next);
        if (worst <= 1) return best;
        for (const bool v : {false, true})
            if (off[v] > 1) halveSpans(*patch, v);
        best.lacksSpans = std::max(patch->u.spans, patch->v.spans) > task.mostSpans;
        if (best.lacksSpans) return best;
    }
}
