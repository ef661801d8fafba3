// Edges of sweeps are brought to their neighbours by the rows of control points beside them. Where these lie follows from the curves'
// degrees and knots, and says nothing about the shape: what the rows have changed is told anew by rows that always lie in the same places.
#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "nurbs/numbers/polygon.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/edge_rows.h"
#include "shapes/sweeps/sweep.h"

using Eigen::MatrixXd;

namespace {

/// Where rows lie across the joints of one direction.
struct Rows {
    std::vector<double> knots;  ///< between its ends, in ascending order
    int moving[2] = {};         ///< so many of them beside its start and its end
    double leastStep = 1;       ///< from one to the next

    void add(const JointTask& task, const std::optional<std::array<double, 2>>& room) {
        // A row reaches over one knot more than the one before it.
        const int count = room && task.edge.constantV ? 1 + static_cast<int>(task.order) : 2;
        const double step = room && task.edge.constantV ? (*room)[task.edge.atEnd] / count : 0.125;
        for (int i = 1; i <= count; ++i) knots.push_back(task.edge.atEnd ? 1 - i * step : i * step);
        std::ranges::sort(knots);
        leastStep = std::min(leastStep, step);
        moving[task.edge.atEnd] = 1 + static_cast<int>(task.order);
    }

    /// Gives a direction their knots, or takes its own where these are next to them.
    void addTo(zq_surface& surface, bool v) {
        const double same = std::min(0.005, leastStep / 4);  // a row at the edge itself would tell nothing
        const zq_surface::Direction& across = nurbs::directionOf(surface, v);
        for (double& knot : knots) {
            knot = nurbs::snapToKnot(across.knots, std::lerp(across.start(), across.end(), knot),
                                     same * (across.end() - across.start()));
            zq_srf_add_kn(knot, 1, v, &surface, 0);
        }
        knots.erase(std::ranges::unique(knots).begin(), knots.end());
    }

    /// Takes moves of the control points beside the edges to those of all, by which these rows tell the same: edges and derivatives across
    /// them are equal.
    MatrixXd spread(const zq_surface::Direction& across) const {
        const int degree = across.degree, size = static_cast<int>(knots.size()) + degree + 1;
        nurbs::Polygon own{degree, static_cast<int>(knots.size()) + 1, size, {}, {}};
        own.knots.assign(degree, across.start());
        own.knots.insert(own.knots.end(), knots.begin(), knots.end());
        own.knots.insert(own.knots.end(), degree, across.end());
        own.cvs.assign(static_cast<size_t>(size) * size, 0);
        for (int i = 0; i < size; ++i) own.cv(i)[i] = 1;
        const nurbs::Polygon told = nurbs::onKnots(own, degree, across.knots);
        const int count = across.cvCount();
        const MatrixXd all = Eigen::Map<const MatrixXd>(told.cvs.data(), size, count).transpose();
        MatrixXd moves = MatrixXd::Zero(count, count);
        for (const bool atEnd : {false, true}) {
            const int n = moving[atEnd], row = atEnd ? count - n : 0, column = atEnd ? size - n : 0;
            if (n == 0) continue;
            moves.middleCols(row, n) +=
                all.middleCols(column, n) * all.block(row, column, n, n).partialPivLu().inverse();
        }
        return moves;
    }
};

/// A section that all but lies in the edge leaves nothing that could turn.
bool hasRoom(const JointTask& task, const std::optional<std::array<double, 2>>& room) {
    constexpr double kLeast = 1e-4;
    return !room || !task.edge.constantV || (*room)[task.edge.atEnd] > kLeast;
}

JointAlignment asItIs(const zq_surface& surface, std::span<const JointTask> tasks) {
    JointAlignment its;
    for (const JointTask& task : tasks) its.each.push_back(measureJoint(surface, task.edge, task.joint));
    its.left = largest(its.each);
    return its;
}

}  // namespace

JointAlignment MO_join_sweep(zq_surface& surface, std::span<const JointTask> tasks,
                             const JointDeviation& tolerances, int mostSpans,
                             const std::optional<std::array<double, 2>>& room) {
    if (!std::ranges::all_of(tasks, [&](const JointTask& task) { return hasRoom(task, room); }))
        return asItIs(surface, tasks);
    Rows rows[2];  // across edges of constant u, and of constant v
    for (const JointTask& task : tasks)
        if (const bool v = task.edge.constantV; nurbs::directionOf(surface, v).form != ZQ_FORM_PERIODIC)
            rows[v].add(task, room);
    for (const bool v : {false, true}) {
        if (rows[v].knots.empty()) continue;
        if (nurbs::directionOf(surface, v).degree < 3)
            zq_srf_up_mu_mv(&surface, v ? surface.u.degree : 3, v ? 3 : surface.v.degree);
        rows[v].addTo(surface, v);
    }
    const ZqOwned<zq_surface> before(zq_srf_copy(&surface));
    const JointAlignment joined = alignEdges(surface, tasks, tolerances, mostSpans);
    MatrixXd others[2];  // what moves would miss if they were spread in one direction alone
    for (const bool v : {false, true}) {
        const zq_surface::Direction& now = nurbs::directionOf(surface, v);
        if (nurbs::directionOf(*before, v).knots != now.knots)
            nurbs::setPolygon(*before, v,
                              nurbs::onKnots(nurbs::polygonOf(*before, v), now.degree, now.knots));
        others[v] = MatrixXd::Identity(now.cvCount(), now.cvCount());
        if (!rows[v].knots.empty()) others[v] -= rows[v].spread(now);
    }
    using Steps = Eigen::Stride<Eigen::Dynamic, Eigen::Dynamic>;
    const int columns = surface.u.cvCount(), count = surface.v.cvCount();
    const Steps steps(static_cast<Eigen::Index>(columns) * surface.stride(), surface.stride());
    for (int c = 0; c < surface.dim; ++c) {
        Eigen::Map<MatrixXd, 0, Steps> now(surface.cvs.data() + c, columns, count, steps),
            was(before->cvs.data() + c, columns, count, steps);
        now -= others[0] * (now - was) * others[1].transpose();
    }
    zq_boxdel(&surface);
    return joined;
}
