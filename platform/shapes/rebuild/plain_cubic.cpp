/*
 * Replaces a surface by a cubic one without weights, within a distance and an angle.
 * `MS_rebuild_nonrat_cubic` is done early where only equal weights have to go; else it fits by
 * least squares or runs a `HermiteRebuild`. That one goes in rounds: it puts knots into a copy,
 * rebuilds from it, measures the error of the spans and divides those that fail. `Spans` carries
 * the errors and the knots to add from one round to the next, once for u and once for v.
 */
#include "shapes/rebuild/plain_cubic.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "application/tolerances.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/rebuild/surface_rebuild.h"
#include "shapes/weights.h"

namespace {

/// A direction's spans, and how many knots to put inside each.
struct Spans {
    // Takes the knots of the domain only, and each once, so that no span is empty.
    explicit Spans(const zq_surface::Direction& d)
        : bounds(d.knots.begin() + d.degree - 1, d.knots.end() - d.degree + 1), degree(d.degree) {
        bounds.erase(std::unique(bounds.begin(), bounds.end()), bounds.end());
        added.resize(bounds.size() - 1);
        errors.resize(added.size());
    }
    size_t count() const { return added.size(); }
    double at(size_t span, double share) const { return std::lerp(bounds[span], bounds[span + 1], share); }

    // `added` counts from the original's knots: 3 of them go to 1/4, 1/2 and 3/4 of the span.
    void refine(zq_surface& surface, bool v) const {
        for (size_t i = 0; i < count(); ++i)
            for (int k = 1; k <= added[i]; ++k)
                zq_srf_add_kn(at(i, k / (added[i] + 1.0)), 1, v, &surface, 1e-10);
    }
    /// The error of a cubic falls with the fourth power of its length.
    void divideFailing() {
        constexpr double kMostAtOnce = 2;
        constexpr int kMost = 15;
        for (size_t i = 0; i < count(); ++i) {
            if (errors[i] <= 1) continue;
            // An error of 16 or more doubles the parts, a smaller one adds fewer: from 3 knots
            // inside, an error of 100 leads to 7, and one of 2 to 4. A failing span gets at least
            // one more, up to 15.
            const double parts = (added[i] + 1) * std::min(kMostAtOnce, std::pow(errors[i], 0.25));
            added[i] = std::min(kMost, std::max(added[i] + 1, static_cast<int>(parts) - 1));
        }
        // `check` only raises the errors, so each round has to start from zero.
        std::ranges::fill(errors, 0);
    }

    std::vector<double> bounds, errors;  ///< errors in units of the tolerance
    std::vector<int> added;
    int degree;
};

class HermiteRebuild {
 public:
    HermiteRebuild(const zq_surface& surface, bool isFillet, const PlainCubicTask& task)
        : m_surface(surface), m_isFillet(isFillet), m_task(task), m_u(surface.u), m_v(surface.v) {}

    // `holds` tells whether the last round kept to what is allowed. If no round does, the last
    // surface comes back all the same; null means that the rebuilding itself failed.
    ZqOwned<zq_surface> run(bool& holds) {
        constexpr int kRounds = 10;
        ZqOwned<zq_surface> rebuilt;
        holds = false;
        for (int round = 0; round < kRounds && !holds; ++round) {
            // Each round starts from the original again, since `added` holds totals and not what
            // is new.
            const ZqOwned<zq_surface> refined(zq_srf_copy(&m_surface));
            m_u.refine(*refined, false), m_v.refine(*refined, true);
            rebuilt.reset(zq_srf_hrm_knot(refined.get()));
            if (!rebuilt) return nullptr;
            holds = check(*rebuilt);
            m_u.divideFailing(), m_v.divideFailing();
        }
        return rebuilt;
    }

 private:
    /// In units of what is allowed.
    double errorAt(const zq_surface& rebuilt, double u, double v, bool withNormal) const {
        double P[3], Q[3], M[3], N[3];
        if (zq_eval_srf_0(u, v, &m_surface, P) != 0 || zq_eval_srf_0(u, v, &rebuilt, Q) != 0) return HUGE_VAL;
        const double error = zq_v_dist(P, Q, 3) / m_task.tolerance;
        // An angle of pi or more lets any normal pass. Where a normal can't be had, the distance
        // alone counts.
        if (!withNormal || m_task.angle >= std::numbers::pi || zq_eval_srf_n(u, v, &m_surface, M) != 0 ||
            zq_eval_srf_n(u, v, &rebuilt, N) != 0)
            return error;
        // The distance between the tips of two unit normals gives their angle: 1 means 60 degrees,
        // an error of 2 where 30 are allowed. The minimum keeps rounding from leaving the range of
        // asin.
        return std::max(error, 2 * std::asin(std::min(1.0, zq_v_dist(M, N, 3) / 2)) / m_task.angle);
    }

    bool check(const zq_surface& rebuilt) {
        double worst = 0;
        const auto note = [&](double error, double& span) {
            span = std::max(span, error), worst = std::max(worst, error);
        };
        // Fillets are measured only along u, on their two borders in v. Their v spans keep errors
        // of zero and so never get knots.
        for (size_t i = 0; !m_isFillet && i < m_u.count(); ++i)
            for (size_t j = 0; j < m_v.count(); ++j) {
                const Cell cell = checkCell(rebuilt, i, j);
                // What is off for one direction's sake isn't mended by the other one.
                constexpr double kHardly = 0.25;
                // With 0.1 in u and 2 in v, only the v span is divided. One of the two conditions
                // holds for any such pair, so a failing patch always has a span to divide.
                if (cell.u >= kHardly * cell.v) note(cell.both, m_u.errors[i]);
                if (cell.v >= kHardly * cell.u) note(cell.both, m_v.errors[j]);
            }
        // Neighbours meet the surface at its edges: there its normals count as well.
        for (const bool v : {false, true}) {
            if (v && m_isFillet) break;
            Spans &along = v ? m_v : m_u, &across = v ? m_u : m_v;
            for (size_t i = 0; i < along.count(); ++i) {
                // More knots need more samples: a cubic direction with 2 inside a span gets at
                // least 3 + 2 * 2 = 7. The ends of the span are left out.
                const int samples = std::max(get_checkpoints(), along.degree + 2 * along.added[i]);
                for (int k = 1; k <= samples; ++k)
                    for (const double edge : {across.bounds.front(), across.bounds.back()}) {
                        const double t = along.at(i, k / (samples + 1.0));
                        note(errorAt(rebuilt, v ? edge : t, v ? t : edge, true), along.errors[i]);
                    }
            }
        }
        return worst <= 1;
    }

    /// How far a patch of the original is off at most, and how far on the lines of the other direction's knots, where each is alone.
    struct Cell {
        double both = 0, u = 0, v = 0;
    };
    Cell checkCell(const zq_surface& rebuilt, size_t i, size_t j) const {
        // Between two knots it is off most in the middle, or where it leaves the middle to both sides.
        constexpr int kInSpan = 4;
        // With one knot inside there are 8 steps, of which 0 and 4 lie on knots. The far edges are
        // left to the next patch or, at the border, to the samples in `check`.
        const int countU = kInSpan * (m_u.added[i] + 1), countV = kInSpan * (m_v.added[j] + 1);
        Cell cell;
        for (int a = 0; a < countU; ++a)
            for (int b = 0; b < countV; ++b) {
                const bool onU = a % kInSpan == 0, onV = b % kInSpan == 0;
                if (onU && onV) continue;  // it meets the surface there
                const double error =
                    errorAt(rebuilt, m_u.at(i, double(a) / countU), m_v.at(j, double(b) / countV), false);
                cell.both = std::max(cell.both, error);
                if (onV) cell.u = std::max(cell.u, error);
                if (onU) cell.v = std::max(cell.v, error);
            }
        return cell;
    }

    // Has to stay unchanged during the run: the copies are made from it, and the errors are
    // measured against it.
    const zq_surface& m_surface;
    const bool m_isFillet;
    const PlainCubicTask m_task;
    Spans m_u, m_v;
};

}  // namespace

int MS_patch_count(const zq_surface* surface) {
    return zq_n_spu_in_srf(surface) * zq_n_spv_in_srf(surface);
}

bool MS_rebuild_nonrat_cubic(zq_surface* surface, PlainCubic how, const PlainCubicTask& task) {
    // Put this way round, the comparisons refuse NaN as well.
    if (!nurbs::isSound(surface) || !(task.tolerance > 0) || !(task.angle > 0)) return false;
    constexpr double kSameWeight = 1e-5;
    if (!MS_query_rational(surface, kSameWeight)) {
        MS_set_weights_to_one(surface);
        // Up to degree 3 nothing is left to do, and the shape needs no rebuilding. Higher degrees
        // go on with their weights at one.
        if (surface->u.degree <= 3 && surface->v.degree <= 3) return true;
    }
    bool holds = true;
    ZqOwned<zq_surface> plain;
    // The fit takes the angle as a cosine, which would rise again beyond pi, hence the limit.
    // `holds` stays true for it: only the rounds of the other way can clear it.
    if (how == PlainCubic::Fit)
        plain.reset(zq_srf_fit_pts_norm_lsq(surface, task.tolerance,
                                            std::cos(std::min(task.angle, std::numbers::pi))));
    else
        plain = HermiteRebuild(*surface, how == PlainCubic::Fillet, task).run(holds);
    if (!plain) return false;
    // This has to come before the transfer, while `surface` is still the original to compare with.
    MS_smooth_seams(*plain, *surface);

    // The caller's pointer stays and gets the new content, even where the tolerance was missed. So
    // false can also come with a changed surface.
    zq_surface* made = plain.release();
    zq_srf_transfer(&made, surface);
    zq_srf_to_rat(surface);
    return holds;
}

bool MS_shell_rebuild_nonrat_cubic(zq_shell* shell, PlainCubic how, const PlainCubicTask& task) {
    // A null or empty shell gives false. A face that fails doesn't keep those after it from being
    // rebuilt.
    bool holds = shell && shell->first;
    zq_for_ring(holds ? shell->first : nullptr,
                [&](zq_face* face) { holds &= MS_rebuild_nonrat_cubic(face->surface, how, task); });
    return holds;
}
