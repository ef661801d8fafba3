/*
 * Changes a stretch of one surface edge without solving for the rest of the surface. The stretch
 * is cut out as a surface of its own, edited there, and its outer rows of control points are
 * written back into the full surface. Both kinds of edit run through editPart, which hands over
 * the full surface itself when no part was cut. One edit leaves the solving to alignEdges, the
 * other solves for a single row in stretchRow. Writing back relies on both surfaces having the
 * same degrees and knots over the stretch.
 */
#include "shapes/joints/edge_parts.h"

#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/edge_rows.h"
#include "shapes/joints/point_equations.h"

zq_surface* MS_trim_to_edge_range(const zq_surface* surface, SurfaceEdge edge, double from, double to) {
    if (!nurbs::isSound(surface)) return nullptr;
    const auto& d = edge.constantV ? surface->u : surface->v;
    // The tolerance goes with the domain: over 0 to 10 it is 1e-8, so a range from 1e-9 to 10
    // still counts as the full edge.
    const double near = 1e-9 * (d.end() - d.start());
    if (from <= d.start() + near && to >= d.end() - near) return nullptr;
    ZqOwned<zq_surface> part(zq_copy(surface));
    // Cutting happens in the copy, so the given surface stays as it is. A failed cut gives null
    // just as a full range does, and the caller owns what is returned.
    return nurbs::partIn(*part, !edge.constantV, from, to) == 0 ? part.release() : nullptr;
}

namespace {

/// Edits a part with so many rows behind its edge, and puts them back.
template <class Edit>
auto editPart(zq_surface& surface, SurfaceEdge edge, double from, double to, int rows, Edit edit) {
    ZqOwned<zq_surface> part(MS_trim_to_edge_range(&surface, edge, from, to));
    if (!part) return edit(surface);

    const int direction = edge.constantV ? 0 : 1;
    zq_srf_mek(&surface, 0, 0);
    // Knots as multiple as the degree, so that no more than the next span goes along
    for (const double t : {from, to})
        zq_srf_add_kn(t, nurbs::directionOf(surface, direction).degree, direction, &surface, 1e-9);
    part.reset(MS_trim_to_edge_range(&surface, edge, from, to));
    const auto result = edit(*part);

    // The edit may have raised degrees or added knots. The full surface takes over both, so that
    // each control point of the part has its counterpart there; otherwise the copying below would
    // pair unrelated points.
    zq_srf_up_mu_mv(&surface, part->u.degree, part->v.degree);
    const auto& knots = nurbs::directionOf(*part, direction).knots;
    for (auto t = knots.begin(); t != knots.end(); t = std::upper_bound(t, knots.end(), *t))
        zq_srf_add_kn(*t, static_cast<int>(std::ranges::count(knots, *t)), direction, &surface, 1e-9);
    const EdgeRows changed(*part, edge), own(surface, edge);
    const auto& ownKnots = own.along().knots;
    // With a knot as multiple as the degree, the index of its first copy is also that of the
    // control point lying there. For degree 3 and knots 0 0 0 1 1 1 2 2 2, a part from 1 starts at
    // control point 3.
    const int first = static_cast<int>(std::ranges::lower_bound(ownKnots, from - 1e-9) - ownKnots.begin());
    const int stride = surface.stride();
    // Rows further inwards than `rows` are not copied, whatever the edit did to them in the part.
    for (int row = 0; row <= rows; ++row)
        for (int i = 0; i < changed.along().cvCount(); ++i)
            std::copy_n(&part->cvs[static_cast<size_t>(changed.point(row, i)) * stride], stride,
                        &surface.cvs[static_cast<size_t>(own.point(row, first + i)) * stride]);
    zq_boxdel(&surface);
    return result;
}

/// Changes one row so that the derivative of this order grows by multiples of the first one.
bool stretchRow(zq_surface& surface, SurfaceEdge edge, int row, double atStart, double atEnd) {
    const EdgeRows rows(surface, edge);
    const zq_surface::Direction& along = rows.along();
    const int n = along.degree + 1;
    PointEquations equations(along.cvCount(), n - 1);
    // Only the edge's own places and derivatives matter here, so an empty ground is given
    // everywhere just to keep places() from skipping them.
    Joint anywhere;
    anywhere.at = [](double, JointOrder) { return std::optional<JointGround>(std::in_place); };
    for (const EdgePlace& p : rows.places(anywhere, JointOrder::Tangent, 2 * n,
                                          [](const Eigen::Vector3d&, double share) { return share; })) {
        // Just the columns of this row are used. The rows nearer to the edge don't move, and so
        // the lower derivatives stay.
        const Eigen::RowVectorXd basis = rows.basis(p.span, p.t, row).row(row).tail(n);
        const double weight = p.isCorner ? 1e3 : 1;  // other joints end there
        Eigen::MatrixXd changes = Eigen::MatrixXd::Zero(3, 3 * n);
        std::vector<int> points(n);
        for (int i = 0; i < n; ++i) {
            points[i] = p.span + i;
            changes.middleCols<3>(3 * i) = weight * basis[i] * Eigen::Matrix3d::Identity();
        }
        equations.add(points, changes, -weight * std::lerp(atStart, atEnd, p.share) * p.across[1]);
    }
    const Eigen::Matrix3Xd moves = equations.solve();
    if (!moves.allFinite()) return false;
    for (int i = 0; i < along.cvCount(); ++i) {
        const int point = rows.point(row, i);
        // Moves are found for points in space, but the array holds coordinates multiplied by their
        // weight, so each move is multiplied too.
        Eigen::Map<Eigen::Vector3d>(&surface.cvs[static_cast<size_t>(point) * surface.stride()]) +=
            rows.weight(point) * moves.col(i);
    }
    zq_boxdel(&surface);
    return true;
}

}  // namespace

JointAlignment alignEdgePart(zq_surface& surface, double from, double to, const JointTask& task,
                             const JointDeviation& tolerances, int maxSpans) {
    return editPart(surface, task.edge, from, to, static_cast<int>(task.order), [&](zq_surface& part) {
        return alignEdges(part, {&task, 1}, tolerances, maxSpans);
    });
}

bool stretchEdge(zq_surface& surface, SurfaceEdge edge, double from, double to, JointOrder order,
                 double atStart, double atEnd) {
    const int row = static_cast<int>(order);
    const auto& across = edge.constantV ? surface.v : surface.u;
    if (row == 0 || !nurbs::isSound(&surface) || surface.dim != 3 || surface.rational < 0 ||
        across.form == ZQ_FORM_PERIODIC || across.cvCount() <= row || across.degree < row)
        return false;
    zq_srf_mek(&surface, edge.constantV ? -2 : 0, edge.constantV ? 0 : -2);
    // With 3 control points across and row 2, the moving row would be the opposite edge. One
    // degree more gives 4 points, and row 3 holds that edge.
    const int raised = across.degree + std::max(0, row + 2 - across.cvCount());  // the opposite edge stays
    zq_srf_up_mu_mv(&surface, edge.constantV ? surface.u.degree : raised,
                    edge.constantV ? raised : surface.v.degree);
    // Tangents twice as long need one more of themselves, so 2 becomes 1 and a factor of 1 changes
    // nothing. Second derivatives get the full amount.
    const double kept = row == 1 ? 1 : 0;  // a tangent that is there already
    return editPart(surface, edge, from, to, row, [&](zq_surface& part) {
        return stretchRow(part, edge, row, atStart - kept, atEnd - kept);
    });
}
