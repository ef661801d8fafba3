/*
 * Moves NURBS surfaces along a displacement field while their held borders keep their control
 * points. A bent copy of each moving surface is fitted in parallel first, and the surfaces
 * themselves change only once no fit has failed. Each then takes on the degrees and knots of its
 * copy, which makes both grids correspond point by point, so that old border rows can go back into
 * the bent grid before the two are swapped.
 */
#include "shapes/networks/bent_patchwork.h"

#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/warp.h"
#include "nurbs/surfaces/surface_knots.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Gives the surface the degrees and knots of another one that has at least its own. False where that can't be.
bool divideLike(const zq_surface& other, zq_surface& surface) {
    zq_srf_up_mu_mv(&surface, other.u.degree, other.v.degree);
    for (const bool v : {false, true}) {
        const zq_surface::Direction& d = nurbs::directionOf(other, v);
        // Visits inner knots only, a multiple one once with its count: degree 5 with 2 spans gives
        // index 5 alone.
        for (int i = d.degree, count; i < d.degree + d.spans - 1; i += count) {
            count = 1;
            while (d.knots[i + count] == d.knots[i]) ++count;
            zq_srf_add_kn(d.knots[i], count, v, &surface, 1e-12 * (d.end() - d.start()));
        }
    }
    // A knot that only the surface has can't be taken out, and shows as a surplus: degree 5 with
    // one inner knot has 7 control points, with a second one 8.
    return surface.u.cvCount() == other.u.cvCount() && surface.v.cvCount() == other.v.cvCount();
}

/// The surface takes over the other one's control points, but for those of its borders: these stay to the last digit.
void follow(zq_surface& surface, zq_surface& bent, int number, std::span<const HeldEdge> held) {
    divideLike(bent, surface);
    for (const auto& [part, isSmooth] : held) {
        if (part.surface != number) continue;
        const bool constantV = part.edge.constantV;
        const zq_surface::Direction &along = constantV ? bent.u : bent.v,
                                    &across = constantV ? bent.v : bent.u;
        const auto [low, high] = std::minmax(part.from, part.to);
        const double same = 1e-6 * (along.end() - along.start());
        for (int i = 0; i < along.cvCount(); ++i) {
            // From where to where it has a say
            const double from = along.knots[std::max(i - 1, along.degree - 1)],
                         to = along.knots[std::min(i + along.degree, along.degree - 1 + along.spans)];
            // A point stays only if all it influences is held. With degree 5, a single knot at 0.5
            // and 0 to 0.5 held, point 0 acts on 0 to 0.5 and stays, while point 1 acts on 0 to 1
            // and moves.
            if (from < low - same || to > high + same) continue;
            // The border row fixes position, the next one the tangent planes, the third the
            // curvature.
            for (int row = 0; row < (isSmooth ? 3 : 1); ++row) {
                const int j = part.edge.atEnd ? across.cvCount() - 1 - row : row;
                const double* stays = constantV ? surface.cv(i, j) : surface.cv(j, i);
                std::copy_n(stays, bent.stride(), constantV ? bent.cv(i, j) : bent.cv(j, i));
            }
        }
    }
    surface.cvs.swap(bent.cvs);
    zq_boxdel(&surface);
}

}  // namespace

double largestOn(const zq_surface& s, const std::function<double(const Point&)>& value) {
    constexpr int kSteps = 12;
    // Starting at zero means that negative values never show in the result.
    double most = 0;
    for (int i = 0; i <= kSteps; ++i)
        for (int j = 0; j <= kSteps; ++j) {
            Point at;
            zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), double(i) / kSteps),
                          std::lerp(s.v.start(), s.v.end(), double(j) / kSteps), &s, at.data());
            most = std::max(most, value(at));
        }
    return most;
}

bool bendPatchwork(std::span<zq_surface* const> surfaces, std::span<const int> moving,
                   std::span<const HeldEdge> held, const std::function<Vector(const Point&)>& wayAt,
                   double tolerance) {
    std::vector<ZqOwned<zq_surface>> bent(moving.size());
    enum : char { Stays, Follows, Fails };
    std::vector<char> results(moving.size(), Stays);
    // Tasks share no slot and only read the surfaces, but wayAt is called from several threads at
    // once.
    qxUtil::parallelFor(moving.size(), 1, [&](size_t i) {
        const zq_surface& surface = *surfaces[moving[i]];
        if (largestOn(surface, [&](const Point& at) { return wayAt(at).length(); }) < tolerance) return;
        constexpr int kDegree = 5;
        const ZqOwned<zq_surface> raised(zq_copy(&surface));
        zq_srf_up_mu_mv(raised.get(), std::max(kDegree, surface.u.degree),
                        std::max(kDegree, surface.v.degree));
        const nurbs::Warp warp = [&](std::span<Point> points) {
            for (Point& point : points) point += wayAt(point);
            return true;
        };
        double off;
        bent[i] = nurbs::fitWarped(*raised, warp, nurbs::WarpKnots::AsNeeded, tolerance, off);
        constexpr double kBad = 100;
        // A fit may miss by up to 100 tolerances. Knots are tried on the raised copy, so a
        // mismatch shows while the original is still untouched.
        results[i] = bent[i] && off < kBad * tolerance && divideLike(*bent[i], *raised) ? Follows : Fails;
    });
    if (std::ranges::find(results, Fails) != results.end()) return false;
    for (size_t i = 0; i < bent.size(); ++i)
        if (bent[i]) follow(*surfaces[moving[i]], *bent[i], moving[i], held);
    return std::ranges::find(results, Follows) != results.end();
}
