/*
 * Builds, edits and thins lists of points, fits planes to them and turns them into polyline
 * splines. A list holds its coordinates in one flat vector, `dim` per point, so any change of size
 * may move them and end pointers into it. Both thinning functions first mark what to keep and then
 * let keepMarked close the gaps. For a polyline, zq_bs_linear sets the knots from the distances
 * between points and then the points themselves as control points.
 */
#include "nurbs/curves/points.h"

#include <Eigen/Dense>
#include <algorithm>
#include <utility>

#include "nurbs/build.h"
#include "nurbs/numbers/vectors.h"

namespace {

/// Marks the points between two kept ones that the straight line between them misses by too much, farthest first.
void keepCorners(const zq_cpl& list, double tolerance, std::vector<char>& kept) {
    // A stack of open stretches in place of recursion, so that a long list can't exhaust the call
    // stack.
    std::vector<std::pair<int, int>> open{{0, list.count() - 1}};
    while (!open.empty()) {
        const auto [first, last] = open.back();
        open.pop_back();
        int farthest = -1;
        double most = tolerance;
        for (int i = first + 1; i < last; ++i) {
            double place = 0;
            double away =
                zq_d_pt_to_ln(list.point(i), list.point(first), list.point(last), list.dim, nullptr, &place);
            // `place` is where the foot of the perpendicular falls, 0 at the first point and 1 at
            // the last. Beyond them the stretch has ended, and the distance to its nearer end
            // counts.
            if (place < 0) away = zq_v_dist(list.point(i), list.point(first), list.dim);
            if (place > 1) away = zq_v_dist(list.point(i), list.point(last), list.dim);
            if (away > most) most = away, farthest = i;
        }
        // `most` began at the tolerance, so no point was farther away than that and the whole
        // stretch may go.
        if (farthest < 0) continue;
        // Splitting at the farthest point leaves two shorter stretches, so the loop comes to an
        // end.
        kept[farthest] = 1;
        open.push_back({first, farthest});
        open.push_back({farthest, last});
    }
}

int keepMarked(zq_cpl& list, const std::vector<char>& kept) {
    // Compacts in place: `count` never gets ahead of i, so no point is overwritten before its
    // turn.
    int count = 0;
    for (int i = 0; i < list.count(); ++i)
        if (kept[i]) std::copy_n(list.point(i), list.dim, list.point(count++));
    const int gone = list.count() - count;
    zq_cpl_set_n(&list, count);
    return gone;
}

}  // namespace

// The caller owns the list and gives it back through zq_db_cpl.
zq_cpl* zq_bld_cpl(int dim, int count) {
    if (dim < 1 || count < 0) return nullptr;
    auto* list = new zq_cpl{dim, {}};
    zq_cpl_set_n(list, count);
    return list;
}

void zq_db_cpl(zq_cpl** list) {
    // The caller's pointer becomes null, so a second call does nothing.
    if (list) delete std::exchange(*list, nullptr);
}

double* zq_cpl_app_pt(zq_cpl* list, const double* point) {
    if (!list) return nullptr;
    zq_cpl_set_n(list, list->count() + 1);
    double* added = list->point(list->count() - 1);
    if (point) std::copy_n(point, list->dim, added);
    return added;
}

double* zq_cpl_ins(zq_cpl* list, const double* point) {
    if (!list || !point) return nullptr;
    // Points with an equal first coordinate stay ahead of the new one: a 2 put into 1, 2, 2, 3
    // lands at index 3. The list has to be in order already.
    int i = 0;
    while (i < list->count() && list->point(i)[0] <= point[0]) ++i;
    list->values.insert(list->values.begin() + static_cast<std::ptrdiff_t>(i) * list->dim, point,
                        point + list->dim);
    return list->point(i);
}

void zq_cpl_set_n(zq_cpl* list, int count) {
    if (list && count >= 0) list->values.resize(static_cast<size_t>(count) * list->dim);
}

int zq_cpl_rem_dup(zq_cpl* list, double tolerance, int coordinates) {
    if (!list || list->count() < 2) return 0;
    const int compared = coordinates > 0 ? std::min(coordinates, list->dim) : list->dim,
              last = list->count() - 1;
    std::vector<char> kept(list->count(), 0);
    kept[0] = 1;
    int before = 0;
    for (int i = 1; i <= last; ++i) {
        // Compared with the last kept point, not with the neighbour: of 0, 0.6, 1.2 and 5 with
        // tolerance 1 only 0.6 goes, whereas a crowded row judged by neighbours could vanish
        // altogether.
        if (zq_q_dist(list->point(i), list->point(before), tolerance, compared)) {
            // The last point pushes out the one kept before it: 0, 5, 5.1 becomes 0, 5.1. If that
            // one is the very first, the first stays and the last goes.
            if (i < last || before == 0) continue;
            kept[before] = 0;
        }
        kept[i] = 1;
        before = i;
    }
    return keepMarked(*list, kept);
}

int zq_cpl_rem_red(zq_cpl* list, double tolerance) {
    if (!list || list->count() < 3) return 0;
    std::vector<char> kept(list->count(), 0);
    // The ends are kept whatever the tolerance, and keepCorners starts from the line between them.
    kept.front() = kept.back() = 1;
    keepCorners(*list, tolerance, kept);
    return keepMarked(*list, kept);
}

int zq_plane_pts(const double* const* points, int count, double* origin, double* normal) {
    if (!points || count < 3) return -1;
    Eigen::Vector3d middle = Eigen::Vector3d::Zero();
    for (int i = 0; i < count; ++i) middle += Eigen::Map<const Eigen::Vector3d>(points[i]);
    middle /= count;
    Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
    for (int i = 0; i < count; ++i) {
        const Eigen::Vector3d d = Eigen::Map<const Eigen::Vector3d>(points[i]) - middle;
        // Sums the squares of the offsets from the middle for all directions at once. The
        // eigenvectors of this matrix are the main directions, and each eigenvalue is the sum of
        // squared offsets along its own.
        spread += d * d.transpose();
    }
    // One NaN or infinite coordinate reaches the matrix and is caught here, before the solver.
    if (!spread.allFinite()) return -1;
    // Ascending: the points hardly spread along the normal, but do so in both directions of the plane.
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> axes(spread);
    constexpr double kLine = 1e-14;  // of squares: a breadth of a ten-millionth of the length is rounding
    // A breadth of 1e-6 of the length has the ratio 1e-12 and passes, one of 1e-8 has 1e-16 and
    // counts as a line. Points all in one place compare 0 with 0 and fail too.
    if (!(axes.eigenvalues()[1] > kLine * axes.eigenvalues()[2])) return -1;
    Eigen::Vector3d across = axes.eigenvectors().col(0);
    // Its sign hangs on the last digits: in planes that users draw in, it is as far from a change as can be.
    const Eigen::Vector3d above(0.3719, 0.2083, 0.9046);
    // A normal (0, 0, -1) gives -0.9046 and is turned to (0, 0, 1).
    if (across.dot(above) < 0) across = -across;
    if (origin) std::copy_n(middle.data(), 3, origin);
    if (normal) std::copy_n(across.data(), 3, normal);
    return 0;
}

// Uses the first three coordinates of each point; what lies behind them plays no part.
int zq_plane_cpl(const zq_cpl* list, double* origin, double* normal) {
    if (!list || list->dim < 3) return -1;
    std::vector<const double*> points(list->count());
    for (int i = 0; i < list->count(); ++i) points[i] = list->point(i);
    return zq_plane_pts(points.data(), list->count(), origin, normal);
}

zq_spline* zq_bs_linear(const zq_cpl* list) {
    if (!list || list->count() < 2) return nullptr;
    // Degree 1 with a span between neighbours: n points make n - 1 spans, and the control points
    // are the corners themselves.
    zq_spline* spline = zq_bld_bs(list->dim, nullptr, nullptr, 0, 1, list->count() - 1, 0, ZQ_FORM_INVALID);
    if (!spline) return nullptr;
    if (zq_set_bs_kn(spline, list, 1) != 0 || zq_set_lin_coef(spline, list) != 0) zq_delete(&spline);
    return spline;
}

int zq_set_bs_kn(zq_spline* spline, const zq_cpl* list, int spaced) {
    if (!spline || !list || spline->spans < 1 || list->count() != spline->spans + 1) return -1;
    std::vector<double> places{0};
    for (int i = 1; i < list->count(); ++i)
        places.push_back(places.back() +
                         (spaced ? zq_v_dist(list->point(i), list->point(i - 1), list->dim) : 1));
    // Points all in one place, or a NaN among them, would give knots without a range.
    if (!(places.back() > 0) || !std::isfinite(places.back())) return -1;
    // The clamp repeats the end values. For degree 3 and 2 spans, i = 0 to 2 take places[0], 3
    // takes places[1], and from 4 on it is places[2].
    for (int i = 0; i < spline->knotCount(); ++i)
        spline->knots[i] = places[std::clamp(i - (spline->degree - 1), 0, spline->spans)];
    return 0;
}

int zq_set_lin_coef(zq_spline* spline, const zq_cpl* list) {
    // The list may have more coordinates than the spline, such as a parameter behind them; the
    // surplus is ignored.
    if (!spline || !list || list->count() != spline->cvCount() || list->dim < spline->dim) return -1;
    for (int i = 0; i < list->count(); ++i) {
        std::copy_n(list->point(i), spline->dim, spline->cv(i));
        if (spline->rational) spline->cv(i)[spline->dim] = 1;
    }
    // The box and span lengths kept with the spline describe the old control points.
    zq_boxdel(spline);
    return 0;
}
