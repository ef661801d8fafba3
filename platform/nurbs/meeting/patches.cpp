/*
 * Cuts one span of a surface down to a window, as a net of Bezier points, and bounds what it does
 * there by a box, lengths, turns and a cone of normals. The constructor needs that order: points
 * give the chords, and the chords of both directions give the cone. Halving builds smaller patches
 * from the surface anew and keeps them. The two functions at the end check that a surface suits
 * this, and bring a curve and a surface together from a first guess.
 */
#include "nurbs/meeting/patches.h"

#include <algorithm>
#include <numbers>

#include "nurbs/numbers/approach.h"
#include "nurbs/numbers/bezier_weights.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/surface_knots.h"

namespace nurbs {
namespace {

/// The steps from row to row of points: every chord of the patch in that direction is made of them.
struct Chords {
    std::vector<Vector3> steps;
    double length = 0, turn = 0;
    /// In a rational patch rows mix with weights of their own, which turns chords a little: the sine of the angle.
    double turned = 0;
};

/// Steps no longer than `nothing` are what rounding leaves of a pole, and have no direction.
Chords chords(const std::vector<Vector3>& points, const std::vector<double>& weights, double nothing,
              int count, int step, int rows, int rowStep) {
    // One function serves both directions by strides: `step` leads along a row, `rowStep` to the
    // next row. Steps with the same i are stored together, so the first `rows` entries are where
    // the rows begin.
    Chords result;
    std::vector<double> runs(rows);
    for (int i = 0; i + 1 < count; ++i) {
        double least = HUGE_VAL, most = 0, longest = 0, extent = 0;
        for (int j = 0; j < rows; ++j) {
            const int k = i * step + j * rowStep;
            const Vector3 way = points[k + step] - points[k];
            // A step without direction keeps its slot as zero, because rows are found by position
            // below. It adds no turn, as atan2(0, 0) is 0.
            result.steps.push_back(length(way) > nothing ? way : Vector3{});
            const double run = length(way), ratio = weights[k + step] / weights[k];
            runs[j] += run, longest = std::max(longest, run);
            least = std::min(least, ratio), most = std::max(most, ratio);
            extent = std::max(extent, length(points[k] - points[i * step]));
        }
        // A weight ratio that is the same in all rows turns nothing, only its spread does. Ratios
        // of 1 and 1.1 with an extent of 2 and a longest step of 1 give 0.2.
        if (most > least * (1 + 1e-12))
            result.turned = std::max(result.turned, (most / least - 1) * extent / longest);
    }
    result.length = *std::max_element(runs.begin(), runs.end());
    for (size_t k = rows; k < result.steps.size(); ++k) {
        const Vector3 &first = result.steps[k % rows], &step = result.steps[k];
        result.turn =
            std::max(result.turn, std::atan2(::nurbs::length(cross(first, step)), dot(first, step)));
    }
    return result;
}

/// Around the cross products of all steps: the normal of any two chords lies among them, at poles too.
Cone normalsOf(const Chords& u, const Chords& v) {
    const auto forAll = [&](auto visit) {
        for (const Vector3& a : u.steps)
            for (const Vector3& b : v.steps) visit(cross(a, b));
    };
    Vector3 sum = {};
    forAll([&](const Vector3& normal) { sum = sum + normal; });
    // Half an angle of pi excludes no direction, so this is the answer wherever no bound can be
    // had. The negated comparison catches NaN as well.
    const Cone unknown = {unit(sum), std::numbers::pi};
    if (unknown.axis == Vector3{} || !(u.turned + v.turned < 0.5)) return unknown;
    const double nothing = 1e-14 * u.length * v.length;
    double least = 1;
    forAll([&](const Vector3& normal) {
        const double size = length(normal);
        if (size > nothing) least = std::min(least, dot(normal, unknown.axis) / size);
    });
    if (least <= 0) return unknown;  // what lies among them needn't lie in a cone that is so wide
    // The sines are added as if they were angles, and the factor makes up for it: the arcsine of
    // 0.5 is 0.524, still below 1.1 * 0.5 = 0.55.
    return {unknown.axis, std::acos(std::max(-1.0, least)) + 1.1 * (u.turned + v.turned)};
}

}  // namespace

Patch::Patch(const SurfaceView& s, int numberU, int numberV, const Window& part)
    : surface(&s), spanU(numberU), spanV(numberV), window(part) {
    const int n = s.degreeU + 1, m = s.degreeV + 1;
    std::vector<double> weightsU(n * n), weightsV(m * m), rows(4 * n * m), weights(n * m);
    // The change to Bezier form goes one direction at a time: first u within each of the m rows of
    // control points, then v across the results. `rows` holds four numbers a point, whatever the
    // stride.
    bezierWeights(s.knotsU, n - 1, spanU, window.from[0], window.to[0], weightsU.data());
    bezierWeights(s.knotsV, m - 1, spanV, window.from[1], window.to[1], weightsV.data());
    for (int r = 0; r < m; ++r) {
        // Here u runs fastest, with spansU + degreeU control points to a row; in `points` it is v.
        const double* cv =
            s.cvs + (static_cast<size_t>(spanV + r) * (s.spansU + s.degreeU) + spanU) * s.stride;
        for (int i = 0; i < n; ++i)
            for (int k = 0; k < n; ++k)
                for (int c = 0; c < s.stride; ++c)
                    rows[4 * (i * m + r) + c] += weightsU[i * n + k] * cv[k * s.stride + c];
    }
    points.resize(n * m);
    for (int i = 0; i < n; ++i)
        for (int j = 0; j < m; ++j) {
            double sum[4] = {};
            for (int k = 0; k < m; ++k)
                for (int c = 0; c < s.stride; ++c) sum[c] += weightsV[j * m + k] * rows[4 * (i * m + k) + c];
            // The sums still contain the weight, so it is divided out. That takes weights above
            // zero, which isMeetable ensures.
            const double weight = weights[i * m + j] = s.stride > 3 ? sum[3] : 1;
            points[i * m + j] = {sum[0] / weight, sum[1] / weight, sum[2] / weight};
        }
    min = max = points[0];
    for (const Vector3& p : points)
        for (int c = 0; c < 3; ++c) min[c] = std::min(min[c], p[c]), max[c] = std::max(max[c], p[c]);
    // Rounding grows with the distance from the origin, not with the size of the patch.
    const double nothing = 1e-14 * std::max(length(min), length(max));
    const Chords alongU = chords(points, weights, nothing, n, m, m, 1),
                 alongV = chords(points, weights, nothing, m, 1, n, m);
    lengthU = alongU.length, lengthV = alongV.length;
    turnU = alongU.turn, turnV = alongV.turn;
    normals = normalsOf(alongU, alongV);
}

bool Patch::canHalve() const {
    // The domain starts at knot degree - 1: for degree 3 it runs from knot 2 to knot 2 + spans.
    const double *u = surface->knotsU + surface->degreeU - 1, *v = surface->knotsV + surface->degreeV - 1;
    constexpr double kLeast = 1e-12;
    return window.to[0] - window.from[0] > roundingBetween(u[0], u[surface->spansU], kLeast) &&
           window.to[1] - window.from[1] > roundingBetween(v[0], v[surface->spansV], kLeast);
}

const std::vector<Patch>& Patch::halves() const {
    if (!m_halves) {
        // Long thin parts of cones and wires would otherwise fall into a heap of short ones that bend as much.
        constexpr double kFlat = 0.35;
        // With turns of 0.6 in u and 0.1 in v and a wide cone, u is halved even where v is longer.
        // Once the cone is down to kFlat, length decides.
        const bool bendsOneWay =
            normals.angle > kFlat && std::max(turnU, turnV) > kFlat && std::min(turnU, turnV) < 0.5 * kFlat;
        const int direction = (bendsOneWay ? turnU >= turnV : lengthU >= lengthV) ? 0 : 1;
        Window first = window, second = window;
        first.to[direction] = second.from[direction] = 0.5 * (window.from[direction] + window.to[direction]);
        // Copies made after this share the halves. These point to the same surface, which has to
        // outlive them.
        m_halves = std::make_shared<const std::vector<Patch>>(
            std::vector<Patch>{Patch(*surface, spanU, spanV, first), Patch(*surface, spanU, spanV, second)});
    }
    return *m_halves;
}

bool isMeetable(const zq_surface* s) {
    if (!isSound(s) || s->dim != 3 || s->rational < 0) return false;
    for (const double c : s->cvs)
        if (std::abs(c) > kFarthest) return false;
    // Every fourth number is a weight. The comparison is negated so that NaN fails too.
    if (s->rational)
        for (size_t i = 3; i < s->cvs.size(); i += 4)
            if (!(s->cvs[i] > 0)) return false;
    return true;
}

double approachSurface(const SplineView& curve, const SurfaceView& surface, const double* from,
                       const double* to, double* x) {
    const auto difference = [&](const double* at, double* r, double(*columns)[3]) {
        double p[2 * 3], s[3 * 3];
        // At the upper end of a range the derivatives are taken from the left, so that at a knot
        // they belong to the piece within the range.
        if (!evaluate(curve, at[0], 1, p, at[0] >= to[0] ? Side::Left : Side::Right) ||
            !evaluate(surface, at[1], at[2], 1, s, at[1] >= to[1] ? Side::Left : Side::Right,
                      at[2] >= to[2] ? Side::Left : Side::Right))
            return false;
        for (int c = 0; c < 3; ++c) {
            r[c] = p[c] - s[c];
            // Derivatives of curve minus surface by t, u and v, hence the minus signs for the
            // surface.
            columns[0][c] = p[3 + c], columns[1][c] = -s[3 + c], columns[2][c] = -s[6 + c];
        }
        return true;
    };
    return approach<3>(difference, from, to, x);
}

}  // namespace nurbs
