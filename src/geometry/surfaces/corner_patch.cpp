/*
 * Closes a patch against up to four neighbours by moving its inner control vertices, while the
 * outer ones stay. Each round linearizes the tangent and curvature conditions at places along the
 * joints, solves them together by least squares several times over, and then measures the joints
 * on a denser row of places. If the patch isn't closed yet, its spans are halved and the next
 * round starts from the best result so far. The same comparison with a neighbour serves both the
 * solving and the measuring.
 */
#include "geometry/surfaces/corner_patch.h"

#include <Eigen/Dense>
#include <algorithm>
#include <numbers>
#include <vector>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/surfaces.h"

using Eigen::Matrix3d;
using Eigen::Vector3d;

namespace {
/// A place on a joint: the patch's derivatives across it, and what the neighbour is like there.
struct Place {
    double u, v;
    double gap;
    Vector3d across, across2;
    Vector3d own;      ///< the patch's normal
    Vector3d normal;   ///< the neighbour's
    Matrix3d bending;  ///< the neighbour's second fundamental form, for vectors in space

    // The sine of the angle by which the patch's derivative across the joint leaves the
    // neighbour's tangent plane; 0 when it lies in it.
    double tilt() const { return normal.dot(across) / across.norm(); }
    // The patch's normal curvature across the joint minus the neighbour's in the same direction.
    // Both use the neighbour's normal, so reversing that normal changes the sign and not the size.
    double curvatureOff() const {
        return (normal.dot(across2) - across.dot(bending * across)) / across.squaredNorm();
    }
};

// Compares the patch at a share from 0 to 1 of an edge with the closest point of the neighbour.
// False when an evaluation or the search fails, when the neighbour has no normal there, or when
// the patch's derivative across the edge is zero, as the later divisions need it.
bool placeAt(const zq_surface& patch, const zq_surface& neighbour, int edge, double share, Place& place) {
    const auto along = [&](const zq_surface::Direction& d) {
        return d.start() + share * (d.end() - d.start());
    };
    const bool alongU = edge % 2 == 0;
    place.u = alongU ? along(patch.u) : edge == 1 ? patch.u.end() : patch.u.start();
    place.v = !alongU ? along(patch.v) : edge == 2 ? patch.v.end() : patch.v.start();
    Vector3d P, Pu, Pv, Puu, Puv, Pvv, Q, Qs, Qt, Qss, Qst, Qtt;
    if (zq_eval2_2(place.u, place.v, &patch, P.data(), Pu.data(), Pv.data(), Puu.data(), Puv.data(),
                   Pvv.data()))
        return false;
    place.across = alongU ? Pv : Pu;
    place.across2 = alongU ? Pvv : Puu;
    double st[2];
    if (!zq_cls_pt_srf(&neighbour, P.data(), st)) return false;
    if (zq_eval2_2(st[0], st[1], &neighbour, Q.data(), Qs.data(), Qt.data(), Qss.data(), Qst.data(),
                   Qtt.data()))
        return false;
    place.gap = (P - Q).norm();
    place.own = Pu.cross(Pv).normalized();
    place.normal = Qs.cross(Qt);
    if (!(place.normal.norm() > 1e-12 * Qs.norm() * Qt.norm()) || !(place.across.norm() > 0)) return false;
    place.normal.normalize();
    Eigen::Matrix<double, 3, 2> tangents;
    tangents << Qs, Qt;
    // The pseudo-inverse of the neighbour's tangents turns a vector in space into speeds in its
    // two parameters and drops any part along the normal. With it on both sides, the form for
    // parameters becomes one for vectors in space, so the patch's own derivatives can be put in
    // directly.
    const Eigen::Matrix<double, 2, 3> toParameters =
        (tangents.transpose() * tangents).inverse() * tangents.transpose();
    Eigen::Matrix2d form;
    form << place.normal.dot(Qss), place.normal.dot(Qst), place.normal.dot(Qst), place.normal.dot(Qtt);
    place.bending = toParameters.transpose() * form * toParameters;
    return true;
}

// The longer diagonal between the corner vertices. Curvatures times this length no longer depend
// on the scale of the model.
double sizeOf(const zq_surface& s) {
    const auto corner = [&](int i, int j) { return Vector3d(s.cv(i, j)); };
    const int i = s.u.cvCount() - 1, j = s.v.cvCount() - 1;
    return std::max((corner(i, j) - corner(0, 0)).norm(), (corner(i, 0) - corner(0, j)).norm());
}

// Records the largest deviations of each joint at 101 places and decides whether the patch is
// closed. Gaps count for every neighbour, angles from continuity 1 and curvatures from continuity
// 2. False when a place can't be compared.
bool measure(CornerPatch& patch, const PatchTask& task) {
    constexpr int steps = 100;
    const double size = sizeOf(*patch.surface);
    patch.closed = true;
    for (int edge = 0; edge < 4; ++edge) {
        const PatchNeighbour& neighbour = task.neighbours[edge];
        PatchJoint& worst = patch.joints[edge] = {};
        if (!neighbour.surface) continue;
        for (int k = 0; k <= steps; ++k) {
            Place place;
            if (!placeAt(*patch.surface, *neighbour.surface, edge, double(k) / steps, place)) return false;
            const double angle =
                std::asin(std::min(1.0, place.own.cross(place.normal).norm())) * 180 / std::numbers::pi;
            worst.gap = std::max(worst.gap, place.gap);
            worst.angle = std::max(worst.angle, angle);
            worst.curvature = std::max(worst.curvature, std::abs(place.curvatureOff()) * size);
        }
        if (worst.gap > ZQ_tol_dist) patch.closed = false;
        if (neighbour.continuity > 0 && worst.angle > task.angle) patch.closed = false;
        if (neighbour.continuity > 1 && worst.curvature > task.curvature) patch.closed = false;
    }
    return true;
}

/// One step towards the conditions of all joints at once. They say nothing about how vertices move within the tangent
/// planes; there the movement is as even as can be.
bool improve(zq_surface& patch, const PatchTask& task) {
    constexpr double evenness = 1e-4;
    const int rows = patch.v.cvCount() - 2, columns = patch.u.cvCount() - 2, unknowns = 3 * rows * columns;
    const double size = sizeOf(patch);
    std::vector<Eigen::VectorXd> equations;
    std::vector<double> targets;
    const auto inside = [&](int i, int j) { return i > 0 && j > 0 && i <= columns && j <= rows; };
    // Each inner vertex has three unknowns in a row. In a net of 4 by 4 vertices there are 12, and
    // those of vertex (2, 1) begin at 3.
    const auto unknown = [&](int i, int j) { return 3 * ((j - 1) * columns + i - 1); };

    for (int edge = 0; edge < 4; ++edge) {
        const PatchNeighbour& neighbour = task.neighbours[edge];
        if (!neighbour.surface || neighbour.continuity < 1) continue;
        const bool alongU = edge % 2 == 0;
        const auto& along = alongU ? patch.u : patch.v;
        // More places than vertices along the edge, so that a condition can't be met at the places
        // and missed between them unnoticed: a single cubic span gets 13.
        const int count = 3 * (along.degree + 1) * along.spans;
        for (int k = 0; k <= count; ++k) {
            Place place;
            // The edge itself doesn't move, so the neighbour's data at this place stay valid
            // throughout the step.
            if (!placeAt(patch, *neighbour.surface, edge, double(k) / count, place)) return false;
            double tableU[3 * (nurbs::kMaxDegree + 1)], tableV[3 * (nurbs::kMaxDegree + 1)];
            const int nu = patch.u.degree + 1, nv = patch.v.degree + 1;
            const int spanU = nurbs::findSpan(patch.u.knots.data(), patch.u.degree, patch.u.spans, place.u);
            const int spanV = nurbs::findSpan(patch.v.knots.data(), patch.v.degree, patch.v.spans, place.v);
            nurbs::basisDerivatives(patch.u.knots.data(), patch.u.degree, spanU, place.u, 2, tableU);
            nurbs::basisDerivatives(patch.v.knots.data(), patch.v.degree, spanV, place.v, 2, tableV);
            // How a condition changes with the first and the second derivative across the joint.
            const auto demand = [&](const Vector3d& byFirst, const Vector3d& bySecond, double target) {
                Eigen::VectorXd equation = Eigen::VectorXd::Zero(unknowns);
                for (int j = 0; j < nv; ++j)
                    for (int i = 0; i < nu; ++i) {
                        // Vertices on the border are fixed and have no unknowns; their share is
                        // already contained in the current derivatives.
                        if (!inside(spanU + i, spanV + j)) continue;
                        // The tables hold the values first, then the first and the second
                        // derivatives, with one entry per basis function in each row. The
                        // derivative is taken in the direction across the edge.
                        const double first = alongU ? tableU[i] * tableV[nv + j] : tableU[nu + i] * tableV[j];
                        const double second =
                            alongU ? tableU[i] * tableV[2 * nv + j] : tableU[2 * nu + i] * tableV[j];
                        equation.segment<3>(unknown(spanU + i, spanV + j)) =
                            first * byFirst + second * bySecond;
                    }
                equations.push_back(std::move(equation));
                targets.push_back(target);
            };
            // The change of the tilt has to cancel the present one. The length of the derivative
            // is treated as constant, which is one reason why the step is repeated.
            demand(place.normal / place.across.norm(), Vector3d::Zero(), -place.tilt());
            if (neighbour.continuity < 2) continue;
            const double scale = size / place.across.squaredNorm();
            // The curvature term is quadratic in the first derivative, hence the factor 2. The
            // size makes this equation a pure number like the one for the tilt.
            demand(-2 * scale * place.bending * place.across, scale * place.normal,
                   -size * place.curvatureOff());
        }
    }
    for (int j = 1; j <= rows; ++j)
        for (int i = 1; i <= columns; ++i)
            for (const auto& [di, dj] : {std::pair(1, 0), std::pair(0, 1)})
                for (int c = 0; c < 3; ++c) {
                    Eigen::VectorXd equation = Eigen::VectorXd::Zero(unknowns);
                    // Asks that a vertex moves like the mean of its two neighbours, where the
                    // border counts as not moving. The small weight lets the joints prevail, yet
                    // these equations determine every unknown, so the system below keeps full
                    // rank.
                    equation[unknown(i, j) + c] = 2 * evenness / size;
                    for (const int side : {-1, 1})
                        if (inside(i + side * di, j + side * dj))
                            equation[unknown(i + side * di, j + side * dj) + c] = -evenness / size;
                    equations.push_back(std::move(equation));
                    targets.push_back(0);
                }

    Eigen::MatrixXd matrix(equations.size(), unknowns);
    for (size_t k = 0; k < equations.size(); ++k) matrix.row(k) = equations[k];
    const Eigen::VectorXd moves =
        matrix.householderQr().solve(Eigen::Map<Eigen::VectorXd>(targets.data(), targets.size()));
    if (!moves.allFinite()) return false;
    for (int j = 1; j <= rows; ++j)
        for (int i = 1; i <= columns; ++i)
            for (int c = 0; c < 3; ++c) patch.cv(i, j)[c] += moves[unknown(i, j) + c];
    zq_boxdel(&patch);
    return true;
}

// The largest deviation in units of its tolerance: an angle of 0.02 against 0.01 gives 2. Gaps are
// left out because moving inner vertices can't change them.
double worstOf(const CornerPatch& patch, const PatchTask& task) {
    double worst = 0;
    for (int edge = 0; edge < 4; ++edge) {
        const int continuity = task.neighbours[edge].continuity;
        if (continuity > 0) worst = std::max(worst, patch.joints[edge].angle / task.angle);
        if (continuity > 1) worst = std::max(worst, patch.joints[edge].curvature / task.curvature);
    }
    return worst;
}
}  // namespace

CornerPatch fitCornerPatch(const zq_surface* start, const PatchTask& task) {
    CornerPatch best;
    if (!nurbs::isSound(start) || start->rational || start->dim != 3) return best;
    // With fewer than three vertices in a direction there is no inner one to move.
    if (start->u.cvCount() < 3 || start->v.cvCount() < 3) return best;
    ZqOwned<zq_surface> net(zq_srf_copy(start));
    if (zq_srf_mek(net.get(), 0, 0)) return best;
    for (;;) {
        CornerPatch next;
        next.surface.reset(zq_srf_copy(net.get()));
        // The conditions are linearized around the current shape, so they are set up afresh in
        // each pass.
        for (int pass = 0; pass < 6; ++pass)
            if (!improve(*next.surface, task)) return best;
        if (!measure(next, task)) return best;
        // More control vertices have to be worth it.
        if (best.surface && !next.closed && worstOf(next, task) > 0.5 * worstOf(best, task)) return best;
        best = std::move(next);
        // Tests the count after halving: with at most 8 spans, 4 may still become 8, but 5 would
        // become 10 and stops here.
        if (best.closed || 2 * std::max(net->u.spans, net->v.spans) > task.mostSpans) return best;
        net.reset(zq_srf_copy(best.surface.get()));
        if (MS_subdivide_spans(net.get()) < 1) return best;
    }
}
