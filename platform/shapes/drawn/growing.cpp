#include "shapes/drawn/growing.h"

#include <Eigen/SparseLU>
#include <algorithm>
#include <cmath>
#include <vector>

#include "application/tolerances.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/knots/spline_knots.h"
#include "shapes/weights.h"

namespace {

/// A lone point can grow as well.
bool canGrow(const zq_spline* spline) {
    if (!spline || spline->dim != 3 || spline->rational != 1 || spline->form == ZQ_FORM_PERIODIC)
        return false;
    return spline->spans == 0 ? !spline->cvs.empty() && !spline->knots.empty() : nurbs::isSound(spline);
}

void outOfWeight(const double* weighted, double* point) {
    zq_V_aA(1 / weighted[3], weighted, point, 3);
}

/// The mean distance between the last control vertices, the new one included.
double meanChord(const zq_spline& spline, const double* point) {
    const int steps = std::min(spline.degree, spline.cvCount());
    double sum = 0, from[3], to[3];
    outOfWeight(point, to);
    for (int i = 1; i <= steps; ++i) {
        outOfWeight(spline.cv(spline.cvCount() - i), from);
        sum += zq_v_dist(from, to, 3);
        zq_V_copy(from, to, 3);
    }
    return sum / steps;
}

double lastSpan(const zq_spline& spline) {
    return spline.spans == 0 ? 1 : (spline.end() - spline.start()) / spline.spans;
}

bool isEven(const zq_spline* spline) {
    return spline->spans <= 1 || MC_query_knot_uniform(spline);
}

}  // namespace

bool MC_append_cv(zq_spline* spline, const double* point) {
    if (!canGrow(spline) || !point || !(point[3] > ZQ_tol_dist)) return false;
    const double chord = meanChord(*spline, point);
    if (!std::isfinite(chord) || chord < get_bspline_tolerance()) return false;
    const double step = isEven(spline) ? lastSpan(*spline) : chord;

    // The former end becomes a simple knot, the new one is clamped.
    std::vector<double>& knots = spline->knots;
    const double end = knots.back();
    knots.resize(knots.size() - spline->degree);
    knots.push_back(end);
    knots.insert(knots.end(), spline->degree, end + step);
    spline->cvs.insert(spline->cvs.end(), point, point + spline->stride());
    ++spline->spans;
    nurbs::pointsInserted(*spline, spline->cvCount() - 1, 1);
    zq_boxdel(spline);
    return true;
}

namespace {

/// Through all edit points and the new one, leaving as it does now.
bool interpolateOn(zq_spline* spline, const double* point, double step) {
    if (spline->degree != 3 || MC_is_rational(spline, ZQ_tol_mach)) return false;
    zq_cpl points;
    double P[3], direction[3];
    const double* knots = spline->knots.data() + spline->degree - 1;
    for (int i = 0; i <= spline->spans; ++i) {
        if (i > 0 && knots[i] - knots[i - 1] <= ZQ_tol_knot) return false;
        zq_eval_bs_0(knots[i], spline, P);
        points.values.insert(points.values.end(), P, P + 3);
    }
    points.values.insert(points.values.end(), point, point + 3);
    zq_eval_bs_1(spline->start(), spline, nullptr, direction);
    // A curve that has been a line until now has no direction of its own yet.
    const bool held = spline->spans > 1;

    const double end = spline->end() + step;
    if (zq_bs_xtd_right(spline, end) != 0 || zq_bs_add_kn(end - step, 1, spline) != 0) return false;
    return zq_bs_cub_intp_kn(&points, spline, held ? direction : nullptr) == 0;
}

/// Even degrees can swing to and fro between their edit points, all along: of the solutions, which differ by multiples of one, the one that
/// does so least.
void calm(Eigen::MatrixX3d& points, const Eigen::VectorXd& swing) {
    const auto leap = [](const auto& values, int i) {
        return values(i + 3) - 3 * values(i + 2) + 3 * values(i + 1) - values(i);
    };
    for (int c = 0; c < 3; ++c) {
        double along = 0, square = 0;
        for (int i = 0; i + 3 < swing.size(); ++i) {
            const double step = leap(swing, i);
            along += leap(points.col(c), i) * step, square += step * step;
        }
        if (square > 0) points.col(c) -= along / square * swing;
    }
}

/// The same in other degrees. What isn't asked for at the ends bends as little as it can: their highest derivatives are 0.
bool bendOn(zq_spline* spline, const double* point, double step) {
    const int degree = spline->degree;
    if (degree < 2 || degree == 3 || MC_is_rational(spline, ZQ_tol_mach)) return false;
    std::vector<double> places(spline->knots.begin() + degree - 1, spline->knots.end() - degree + 1);
    for (size_t i = 1; i < places.size(); ++i)
        if (places[i] - places[i - 1] <= ZQ_tol_knot) return false;
    places.push_back(spline->end() + step);

    std::vector<double> knots = spline->knots;  // the former end becomes a simple knot
    knots.resize(knots.size() - degree + 1);
    knots.insert(knots.end(), degree, places.back());
    const int count = spline->cvCount() + 1, spans = spline->spans + 1;
    std::vector<Eigen::Triplet<double>> entries;
    Eigen::MatrixX3d right = Eigen::MatrixX3d::Zero(count, 3);
    std::vector<double> table((degree + 1) * degree);
    int row = 0;
    const auto require = [&](double t, int order, const double* value) {
        const int span = nurbs::findSpan(knots.data(), degree, spans, t);
        nurbs::basisDerivatives(knots.data(), degree, span, t, order, table.data());
        const double* shares = table.data() + order * (degree + 1);
        const double scale = std::abs(*std::max_element(
            shares, shares + degree + 1, [](double a, double b) { return std::abs(a) < std::abs(b); }));
        for (int i = 0; i <= degree; ++i) entries.emplace_back(row, span + i, shares[i] / scale);
        for (int c = 0; value && c < 3; ++c) right(row, c) = value[c] / scale;
        ++row;
    };
    double P[3];
    for (size_t i = 0; i + 1 < places.size(); ++i) {
        zq_eval_bs_0(places[i], spline, P);
        require(places[i], 0, P);
    }
    require(places.back(), 0, point);
    const int atStart = degree / 2, atEnd = degree - 1 - atStart;
    for (int i = 1; i <= atEnd; ++i) require(places.back(), degree - i, nullptr);
    for (int i = 1; i <= atStart; ++i) require(places.front(), degree - i, nullptr);

    Eigen::SparseMatrix<double> matrix(count, count);
    matrix.setFromTriplets(entries.begin(), entries.end());
    const Eigen::SparseLU<Eigen::SparseMatrix<double>> solver(matrix);
    if (solver.info() != Eigen::Success) return false;
    Eigen::MatrixX3d found = solver.solve(right);
    if (degree % 2 == 0) calm(found, solver.solve(Eigen::VectorXd::Unit(count, count - 1)));
    if (!found.allFinite()) return false;
    spline->knots = std::move(knots);
    spline->cvs.resize(size_t(count) * spline->stride());
    ++spline->spans;
    for (int i = 0; i < count; ++i) {
        for (int c = 0; c < 3; ++c) spline->cv(i)[c] = found(i, c);
        spline->cv(i)[3] = 1;
    }
    nurbs::pointsInserted(*spline, count - 1, 1);
    zq_boxdel(spline);
    return true;
}

/// A parabola that leaves the end along the tangent; a line where there is no tangent or the degree is 1.
zq_spline* nextPiece(const zq_spline& spline, const double* point, double step) {
    const double knots[] = {spline.end(), spline.end() + step};
    double points[9], tangent[3];
    zq_eval_bs_1(spline.end(), &spline, points, tangent);
    if (spline.degree == 1 || zq_V_unit(tangent, 3) != 0) {
        zq_V_copy(point, points + 3, 3);
        return zq_bs_data(3, 1, 1, 0, knots, points);
    }
    zq_V_ApbB(points, zq_v_dist(points, point, 3) / 2, tangent, points + 3, 3);
    zq_V_copy(point, points + 6, 3);
    return zq_bs_data(3, 2, 1, 0, knots, points);
}

}  // namespace

bool MC_append_edit_point(zq_spline* spline, const double* weighted) {
    if (!canGrow(spline) || !weighted || !(weighted[3] > ZQ_tol_dist)) return false;
    double point[3], end[3];
    outOfWeight(weighted, point);
    outOfWeight(spline->cv(spline->cvCount() - 1), end);
    const double chord = zq_v_dist(end, point, 3);
    if (!std::isfinite(chord) || chord < get_bspline_tolerance()) return false;
    if (spline->spans == 0) return MC_append_cv(spline, weighted);

    const double step = isEven(spline) ? lastSpan(*spline) : chord;
    if (interpolateOn(spline, point, step) || bendOn(spline, point, step)) return true;
    zq_spline* piece = nextPiece(*spline, point, step);
    const bool done = zq_bs_merge(spline, &piece) == 0;
    zq_delete(&piece);
    return done;
}

bool MC_insert_edit_point(zq_spline* spline, double t) {
    const int added = zq_bs_add_kn(t, 1, spline);
    if (added == 1) return zq_bs_add_kn(t, spline->degree, spline) >= 0;
    return added == 0;
}
