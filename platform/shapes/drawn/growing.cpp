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
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/vectors.h"
#include "shapes/curves/seams.h"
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

/// The places at the knots, where each knot is a simple one; else empty.
zq_cpl editPoints(const zq_spline& spline) {
    zq_cpl points;
    const double* knots = spline.knots.data() + spline.degree - 1;
    for (int i = 0; i <= spline.spans; ++i) {
        if (i > 0 && knots[i] - knots[i - 1] <= ZQ_tol_knot) return {};
        double P[3];
        zq_eval_bs_0(knots[i], &spline, P);
        points.values.insert(points.values.end(), P, P + 3);
    }
    return points;
}

/// Moves the control points of a spline, whose last span is new, so that it has these points at its knots. Of all such curves it
/// takes the one that bends least anew: in the former spans that is a change of the derivative that splines of this degree keep
/// low, in the new one the derivative itself. A curve that has grown this way is the calmest one through all its points, and any
/// other keeps its shape away from its end. What begins at a break goes on to leave it as it does now.
bool passCalmly(zq_spline& spline, const zq_cpl& points, bool leavesBreak) {
    // A change fades by half from span to span: what lies further back stays as it is. The first points behind that stay by
    // themselves; held as well they would leave the curve no choice, and it would swing.
    constexpr int kReach = 64;
    const int degree = spline.degree, count = spline.cvCount(), spans = spline.spans;
    const int first = std::max(0, spans - kReach), atBreak = leavesBreak ? 2 : 0,
              held = first > 0 ? first + degree : atBreak, firstPoint = first > 0 ? held : int(leavesBreak);
    const int unknowns = count - held, size = unknowns + points.count() - firstPoint;
    const int order = std::min(degree / 2 + 1, spans + 1);
    const double* knots = spline.knots.data();
    const double* spanStarts = knots + degree - 1;
    const double mean = (spline.end() - spanStarts[first]) / (spans - first),
                 scale = std::pow(mean, 2 * order - 1);
    for (int i = 0; i < count; ++i) {
        const double weight = spline.weight(i);
        for (int k = 0; k < spline.stride(); ++k) spline.cv(i)[k] /= weight;
    }
    const auto placeOf = [&](int i) { return Eigen::Map<const Eigen::RowVector3d>(spline.cv(i)); };

    std::vector<Eigen::Triplet<double>> entries;
    Eigen::MatrixX3d right = Eigen::MatrixX3d::Zero(size, 3);
    const auto add = [&](int row, int i, double factor) {
        if (i < held)
            right.row(row) -= factor * placeOf(i);
        else
            entries.emplace_back(row, i - held, factor);
    };
    std::vector<double> table(static_cast<size_t>(order + 1) * (degree + 1));
    const std::vector<nurbs::GaussPoint> places = nurbs::gaussPoints(degree);
    for (int span = first; span < spans; ++span) {
        const double length = spanStarts[span + 1] - spanStarts[span];
        for (const nurbs::GaussPoint& place : places) {
            const double t = spanStarts[span] + place.at * length, weight = place.weight * length * scale;
            nurbs::basisDerivatives(knots, degree, span, t, order, table.data());
            const double* bend = &table[static_cast<size_t>(order) * (degree + 1)];
            Eigen::RowVector3d now = Eigen::RowVector3d::Zero();
            for (int i = 0; i <= degree && span < spans - 1; ++i) now += bend[i] * placeOf(span + i);
            for (int i = std::max(0, held - span); i <= degree; ++i) {
                const int row = span + i - held;
                right.row(row) += weight * bend[i] * now;
                for (int j = 0; j <= degree; ++j) add(row, span + j, weight * bend[i] * bend[j]);
            }
        }
    }
    for (int i = firstPoint; i < points.count(); ++i) {
        const int span = std::min(i, spans - 1), row = unknowns + i - firstPoint;
        nurbs::basisValues(knots, degree, span, spanStarts[i], table.data());
        right.row(row) += Eigen::Map<const Eigen::RowVector3d>(points.point(i));
        for (int k = 0; k <= degree; ++k) {
            add(row, span + k, table[k]);
            if (span + k >= held) entries.emplace_back(span + k - held, row, table[k]);
        }
    }
    Eigen::SparseMatrix<double> system(size, size);
    system.setFromTriplets(entries.begin(), entries.end());
    const Eigen::SparseLU<Eigen::SparseMatrix<double>> solver(system);
    if (solver.info() != Eigen::Success) return false;
    const Eigen::MatrixX3d solution = solver.solve(right);
    const double missed = (system * solution - right).bottomRows(size - unknowns).norm();
    if (!solution.allFinite() || missed > ZQ_tol_dist) return false;
    for (int i = held; i < count; ++i)
        for (int k = 0; k < 3; ++k) spline.cv(i)[k] = solution(i - held, k);
    return true;
}

/// The last knot inside that is there more than once. Behind one at the end there would be nothing left.
double lastBreak(const zq_spline& spline) {
    for (int i = spline.degree + spline.spans - 2; i > spline.degree; --i)
        if (spline.knots[i] - spline.knots[i - 1] <= ZQ_tol_knot &&
            spline.end() - spline.knots[i] > ZQ_tol_knot)
            return spline.knots[i];
    return spline.start();
}

/// What an edit point changes: all behind the last break, without the copies of knots that mean nothing to its shape.
ZqOwned<zq_spline> partThatGrows(const zq_spline& spline) {
    ZqOwned<zq_spline> part(zq_copy(&spline));
    MC_remove_redundant_knots(part.get(), 1e-3 * ZQ_tol_dist);
    if (const double from = lastBreak(*part); from > part->start())
        nurbs::setPolygon(*part, nurbs::part(nurbs::polygonOf(*part), from, part->end()));
    return part;
}

/// So long is the last span of a part that grows, as the others are for the ways between their ends.
double nextStep(const zq_spline& part, double chord) {
    if (isEven(&part)) return lastSpan(part);
    const double from = part.knots[part.degree + part.spans - 2];
    double P[3], Q[3];
    zq_eval_bs_0(from, &part, P), zq_eval_bs_0(part.end(), &part, Q);
    const double way = zq_v_dist(P, Q, 3);
    return way > ZQ_tol_dist ? chord * (part.end() - from) / way : chord;
}

/// Through all edit points behind the last break, and the new one. A cubic leaves as it does now.
bool interpolateOn(zq_spline* spline, const double* point, double chord) {
    if (spline->degree == 1) return false;
    const ZqOwned<zq_spline> grown = partThatGrows(*spline);
    if (MC_is_rational(grown.get(), ZQ_tol_mach)) return false;
    zq_cpl points = editPoints(*grown);
    if (points.values.empty()) return false;
    points.values.insert(points.values.end(), point, point + 3);
    double P[3], direction[3];
    zq_eval_bs_1(grown->start(), grown.get(), P, direction);
    // A curve that has been a line until now has no direction of its own yet.
    const double from = grown->start();
    const bool held = grown->spans > 1 || from > spline->start();

    const double before = grown->end(), end = before + nextStep(*grown, chord);
    const auto addSpan = [&](zq_spline* s) {
        return zq_bs_xtd_right(s, end) == 0 && zq_bs_add_kn(before, 1, s) == 0;
    };
    if (!addSpan(grown.get())) return false;
    const bool passes = grown->degree == 3
                            ? zq_bs_cub_intp_kn(&points, grown.get(), held ? direction : nullptr) == 0
                            : passCalmly(*grown, points, from > spline->start());
    if (!passes || !addSpan(spline)) return false;
    // The user's knots stay, and a break has room for the corner that it may be.
    if (from > spline->start()) zq_bs_add_kn(from, spline->degree, spline);
    std::vector<double> copies = MC_added_knots(*spline, *grown);
    std::erase_if(copies, [&](double t) { return t <= from; });
    MC_add_knots(grown.get(), copies);
    // Both sides share the point of the break, whose weight is that of what lies before it.
    const double weight = spline->weight(spline->cvCount() - grown->cvCount()) / grown->weight(0);
    if (from > spline->start())
        for (double& c : grown->cvs) c *= weight;
    std::ranges::copy(grown->cvs, spline->cvs.end() - std::ssize(grown->cvs));
    zq_boxdel(spline);
    return true;
}

/// A parabola that leaves the end along the tangent; a line where there is no tangent or the degree is 1.
zq_spline* nextPiece(const zq_spline& spline, const double* point, double step) {
    const double knots[] = {spline.end(), spline.end() + step};
    double points[9], tangent[3];
    zq_eval_bs_0(spline.end(), &spline, points);
    if (spline.degree == 1 || zq_eval1_t(spline.end(), &spline, tangent) != 0) {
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
    if (spline->spans == 0) {
        if (!MC_append_cv(spline, weighted)) return false;
        for (int i = 1; i < spline->degree; ++i)
            for (int k = 0; k < spline->stride(); ++k)
                spline->cv(i)[k] =
                    std::lerp(spline->cv(0)[k], spline->cv(spline->degree)[k], double(i) / spline->degree);
        return true;
    }

    if (interpolateOn(spline, point, chord)) return true;
    const double step = isEven(spline) ? lastSpan(*spline) : chord;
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
