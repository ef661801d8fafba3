/*
 * Reads the curvatures of a surface at a place, and follows the lines along which one of them has
 * a given value. Everything starts from the two principal curvatures, the larger one first. Values
 * and contours read these at parameters kept off the poles, while the query for principal
 * directions reads at the very place and may fail there. Contours hand the difference from the
 * value to a tracer of zero lines; for least and most, both principal curvatures are traced and
 * their lines cut to the parts that count.
 */
#include "shapes/reading/curvature.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/meeting/zero_lines.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_measure.h"

namespace {

/// The parameters from which the curvatures of a place are read. On a pole itself there are none.
class AwayFromPoles {
 public:
    explicit AwayFromPoles(const zq_surface& s)
        : m_from{s.u.start(), s.v.start()}, m_to{s.u.end(), s.v.end()} {
        // Row k has the edges at the start and the end of parameter k. Only singular ends move, by
        // a thousandth of the range: 0 to 2 with a pole at 0 becomes 0.002 to 2.
        constexpr int kEdges[2][2] = {{3, 1}, {0, 2}};
        for (int k = 0; k < 2; ++k) {
            const double inwards = 1e-3 * (m_to[k] - m_from[k]);
            if (zq_q_srf_sing(&s, kEdges[k][0])) m_from[k] += inwards;
            if (zq_q_srf_sing(&s, kEdges[k][1])) m_to[k] -= inwards;
        }
    }
    double u(double u) const { return std::clamp(u, m_from[0], m_to[0]); }
    double v(double v) const { return std::clamp(v, m_from[1], m_to[1]); }

 private:
    double m_from[2], m_to[2];
};

// For 2 and -3 the mean is -0.5, the Gaussian -6, the least 2 and the most -3: size decides, but
// the sign is kept.
double curvatureOf(CurvatureKind kind, double k1, double k2) {
    switch (kind) {
        case CurvatureKind::Mean:
            return (k1 + k2) / 2;
        case CurvatureKind::Gaussian:
            return k1 * k2;
        case CurvatureKind::Least:
            return std::abs(k2) > std::abs(k1) ? k1 : k2;
        case CurvatureKind::Most:
            return std::abs(k2) > std::abs(k1) ? k2 : k1;
    }
    return 0;
}

/// The unit direction in space at an angle to the first principal one.
SurfaceDirection directionAt(const zq_surface* surface, double u, double v, const double* first,
                             const double* second, double cosine, double sine) {
    SurfaceDirection result;
    for (int c = 0; c < 3; ++c) result.space[c] = cosine * first[c] + sine * second[c];
    zq_srf_dV_map_duv(u, v, surface, result.space, result.uv);
    return result;
}

}  // namespace

SurfaceCurvatures MS_curvatures_at(const zq_surface* surface, double u, double v) {
    SurfaceCurvatures result;
    // The point is that of the place itself, also where the curvatures come from a little inside.
    if (zq_eval2_0(u, v, surface, result.point) != 0) return result;
    const AwayFromPoles inside(*surface);
    double k1, k2;
    if (zq_curva_srf(inside.u(u), inside.v(v), surface, &k1, &k2) != 0) return result;
    for (int kind = 0; kind < 4; ++kind)
        result.values[kind] = curvatureOf(static_cast<CurvatureKind>(kind), k1, k2);
    return result;
}

bool MS_principal_curvatures_at_uv(const zq_surface* surface, double u, double v,
                                   PrincipalCurvatures& found) {
    found = {};
    double first[3], second[3], *k = found.values;
    if (zq_eval2_0(u, v, surface, found.point) != 0 ||
        zq_curva_srf(u, v, surface, &k[0], &k[1], first, second) != 0)
        return false;
    // What second derivatives leave of nothing, for the size of the surface.
    zq_mmbox box;
    // Curvature times length has no unit: at a size of 100, what is below 1e-10 becomes 0. The
    // shape and the number of asymptotes rely on an exact 0.
    const double size = zq_box_get(surface, &box) == 0 ? zq_v_dist(box.min, box.max, 3) : 0;
    for (int i = 0; i < 2; ++i)
        if (std::abs(k[i]) * size < 1e-8) k[i] = 0;
    found.directions[0] = directionAt(surface, u, v, first, second, 1, 0);
    found.directions[1] = directionAt(surface, u, v, first, second, 0, 1);

    // Euler: the curvature at an angle is k1 cos² + k2 sin².
    const double product = k[0] * k[1];
    found.shape = product > 0 ? BendShape::Dome : product < 0 ? BendShape::Saddle : BendShape::Flat;
    if (product > 0 || (k[0] == 0 && k[1] == 0)) return true;
    // Setting the formula to 0 gives cos² = -k2 / (k1 - k2) and sin² = k1 / (k1 - k2). Here k1 >=
    // 0 >= k2, so both roots exist: 3 and -1 give 1/4 and 3/4.
    const double sum = k[0] - k[1], cosine = std::sqrt(-k[1] / sum), sine = std::sqrt(k[0] / sum);
    // On a cylinder the cosine or the sine is 0, so both signs would give the same line.
    found.asymptoteCount = product < 0 ? 2 : 1;
    for (int i = 0; i < found.asymptoteCount; ++i)
        found.asymptotes[i] = directionAt(surface, u, v, first, second, cosine, i == 0 ? sine : -sine);
    return true;
}

namespace {

/// Reads both principal curvatures, the larger one first.
class Bends {
 public:
    explicit Bends(const zq_surface* surface) : m_surface(surface), m_inside(*surface) {}
    bool at(double u, double v, double (&k)[2]) const {
        return zq_curva_srf(m_inside.u(u), m_inside.v(v), m_surface, &k[0], &k[1]) == 0;
    }

 private:
    const zq_surface* m_surface;
    const AwayFromPoles m_inside;
};

/// The parts of a line along which a condition is above 0.
void keepWhere(const zq_spline& line, const std::function<double(double t)>& condition, zq_curve& kept) {
    // Four looks in each span: a condition that changes and changes back between two of them goes
    // unnoticed.
    constexpr int kInSpan = 4;
    const auto add = [&](double from, double to) {
        if (zq_spline* part = to > from ? zq_bs_trim(from, to, &line) : nullptr) zq_crv_app_bs(&kept, part);
    };
    double from = line.start(), last = from;
    bool isKept = condition(last) > 0;
    for (int i = 1; i <= kInSpan * line.spans; ++i) {
        // For degree 3 and i = 5 this is the second span, from knot 3 to knot 4, and a quarter of
        // the way along it.
        const double *knot = line.knots.data() + line.degree - 1 + (i - 1) / kInSpan,
                     next = std::lerp(knot[0], knot[1], ((i - 1) % kInSpan + 1.0) / kInSpan);
        if ((condition(next) > 0) != isKept) {
            double low = last, high = next;
            // `low` keeps the old state and `high` the new one. A kept part ends at `low` and
            // starts at `high`, so the condition holds at both of its ends.
            for (int k = 0; k < 50; ++k) {
                const double middle = 0.5 * (low + high);
                ((condition(middle) > 0) == isKept ? low : high) = middle;
            }
            if (isKept) add(from, low);
            from = high, isKept = !isKept;
        }
        last = next;
    }
    if (isKept) add(from, line.end());
}

}  // namespace

/// The least and the most curvature leap where both principal ones have the same size and other signs. So the lines of these
/// are followed, which are smooth there, and cut where they stop being the least or the most.
ZqOwned<zq_curve> MS_curvature_contour(const zq_surface* surface, CurvatureKind kind, double value,
                                       double tolerance, int density, int depth, qxUtil::Progress* progress) {
    zq_mmbox box;
    if (zq_box_get(surface, &box) != 0 || !std::isfinite(value)) return nullptr;
    const Bends bends(surface);
    const double unit = 1 / zq_v_dist(box.min, box.max, 3);
    nurbs::ZeroLineTask task;
    task.surface = surface, task.tolerance = tolerance, task.density = density, task.depth = depth;
    // Gaussian curvature goes with 1 / length², the others with 1 / length. The unit keeps this
    // above 0 for a value of 0: a diagonal of 10 gives 1e-11 for Gaussian and 1e-10 for the
    // others.
    task.nothing = 1e-9 * std::max(std::abs(value), kind == CurvatureKind::Gaussian ? unit * unit : unit);
    const auto trace = [&](auto read) {
        // `read` is captured by copy because the task keeps this function after `trace` has
        // returned.
        task.value = [&bends, value, read](double u, double v) {
            double k[2];
            return bends.at(u, v, k) ? read(k) - value : std::nan("");
        };
        return MS_trace_contour(task, progress);
    };
    // Sum and product don't depend on which principal curvature is the larger, so these lines need
    // no cutting.
    if (kind == CurvatureKind::Mean || kind == CurvatureKind::Gaussian)
        return trace([kind](const double* k) { return curvatureOf(kind, k[0], k[1]); });

    ZqOwned<zq_curve> all(zq_bld_crv(2));
    for (const int i : {0, 1}) {
        const auto lines = trace([i](const double* k) { return k[i]; });
        if (!lines) continue;
        const zq_spline* line = lines->first;
        for (int n = 0; n < lines->pieces; ++n, line = line->next)
            keepWhere(
                *line,
                [&](double t) {
                    double uv[2], k[2];
                    // Places without curvatures are dropped for both kinds, hence a plain -1 that
                    // isn't negated for the most.
                    if (zq_eval_bs_0(t, line, uv) != 0 || !bends.at(uv[0], uv[1], k)) return -1.0;
                    // On the line, curvature i has the value, so only the other one has to be
                    // compared. For a value of 2 with the other at -5, `more` is 3: the line
                    // belongs to the least, not to the most.
                    const double more = std::abs(k[1 - i]) - std::abs(value);
                    return kind == CurvatureKind::Least ? more : -more;
                },
                *all);
    }
    return all->first ? std::move(all) : nullptr;
}
