/*
 * Pulls the surfaces of a patchwork onto curves. Places along each curve are paired with their
 * nearest feet on the surfaces, curves within reach of each other are joined into groups, and each
 * group bulges the surfaces near it. Then the remaining distance is measured afresh and returned,
 * or -1 if nothing moved and the curves aren't met. The given surfaces are changed in place, and
 * copies let a first attempt that keeps mirrors be taken back. A separate function makes a curve
 * that pulls less strongly.
 */
#include "shapes/networks/sculpt.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <vector>

#include "base/box_tree.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/networks/bulge.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// The nearest place of many surfaces.
class PatchworkSearch {
 public:
    // Boxes are taken here and each surface's search at its first use, both from the shape at that
    // time. After the surfaces have moved, a new PatchworkSearch is needed, as farthest() makes
    // one.
    explicit PatchworkSearch(std::span<zq_surface* const> surfaces)
        : m_surfaces(surfaces),
          m_searches(surfaces.size()),
          m_boxes(surfaces.size(), [&](int32_t i) { return boxOf(*surfaces[i]); }) {}

    struct Foot {
        int surface = -1;
        double u = 0, v = 0, distance = 0;
    };
    /// Nothing where none is as near as `within`.
    std::optional<Foot> closest(const Point& point, double within) {
        Foot foot;
        double most2 = within * within;
        m_boxes.nearest(point, most2, [&](int32_t i) {
            if (!m_searches[i]) m_searches[i].emplace(m_surfaces[i]);
            nurbs::SurfacePoint found;
            if (!m_searches[i]->closest(point.data(), found, within)) return HUGE_VAL;
            if (foot.surface < 0 || found.distance < foot.distance)
                foot = {i, found.u, found.v, found.distance};
            return found.distance * found.distance;
        });
        return foot.surface < 0 ? std::nullopt : std::optional(foot);
    }

 private:
    std::span<zq_surface* const> m_surfaces;
    std::vector<std::optional<nurbs::SurfaceSearch>> m_searches;
    qx::BoxTree m_boxes;
};

/// Points of a curve by its length, denser towards its ends: there the surface leaves it.
std::vector<Point> pointsAlong(const zq_spline& curve, double step, double least) {
    // Lengths are summed over at least 400 short chords, then places are picked by length. The
    // mean of an even and a cosine spacing makes steps at the ends about half as long: a tenth of
    // the way through the count lies at 0.062 of the length. If the curve can't be evaluated, the
    // list is empty.
    const int fine = std::max(400, 16 * curve.spans);
    std::vector<Point> points;
    std::vector<double> lengths;
    for (int i = 0; i <= fine; ++i) {
        Point point;
        if (zq_eval_bs_0(std::lerp(curve.start(), curve.end(), double(i) / fine), &curve, point.data()) != 0)
            return {};
        lengths.push_back(points.empty() ? 0 : lengths.back() + distance(points.back(), point));
        points.push_back(point);
    }
    constexpr double kMost = 1000;
    const int count = static_cast<int>(std::clamp(lengths.back() / step, least, kMost));
    std::vector<Point> result;
    for (int i = 0; i <= count; ++i) {
        const double even = double(i) / count, dense = (1 - std::cos(std::numbers::pi * even)) / 2,
                     length = (even + dense) / 2 * lengths.back();
        const auto next = std::ranges::lower_bound(lengths, length);
        const size_t at = std::clamp<size_t>(next - lengths.begin(), 1, lengths.size() - 1);
        // Finds the share within one chord: for lengths 0, 2, 4 a length of 3 lies at 1.5 fine
        // steps. The tiny divisor serves chords without length.
        const double share =
            std::clamp((length - lengths[at - 1]) / std::max(lengths[at] - lengths[at - 1], 1e-300), 0., 1.);
        Point point;
        zq_eval_bs_0(std::lerp(curve.start(), curve.end(), (static_cast<double>(at) - 1 + share) / fine),
                     &curve, point.data());
        result.push_back(point);
    }
    return result;
}

/// Beside the surfaces, further than it lies above them: the patchwork ends before.
bool isBeyond(const Point& point, const zq_surface& surface, const PatchworkSearch::Foot& foot, double gap) {
    // A foot inside a surface has the point straight above it, so hardly anything is left beside.
    // At an edge the point may lie off to the side: 2 beside and 1 above is beyond, 1 beside and 2
    // above is not.
    const Vector way = point - nurbs::pointAt(surface, foot.u, foot.v),
                 normal = nurbs::normalAt(surface, foot.u, foot.v);
    const double above = std::abs(dot(way, normal)), beside = cross(way, normal).length();
    return beside > std::max(above, gap);
}

class Sculpting {
 public:
    Sculpting(std::span<zq_surface* const> surfaces, std::span<const zq_surface* const> neighbours,
              std::span<const double> reaches, double gap)
        : m_all(surfaces), m_neighbours(neighbours), m_reaches(reaches), m_gap(gap) {
        for (const zq_surface* surface : surfaces) {
            const qx::Box box = boxOf(*surface);
            const double size = distance(box.min(), box.max());
            m_largest = std::max(m_largest, size), m_mean += size / static_cast<double>(surfaces.size());
        }
    }

    /// Which surfaces the curves lie on, as far as they lie near any.
    std::vector<char> touched(std::span<const zq_spline* const> curves) const {
        std::vector<char> touched(m_all.size());
        PatchworkSearch search(m_all);
        for (size_t i = 0; i < curves.size(); ++i)
            for (const BulgePull& pull : pullsOf(*curves[i], static_cast<int>(i), search).pulls)
                touched[pull.from.surface] = true;
        return touched;
    }

    /// Halves stay smooth in their mirror unless that keeps them off the curves.
    double run(std::span<const zq_spline* const> curves) {
        // A result of -1 doesn't count as met. With a gap of 0.01, a mirrored pull that stays 0.05
        // off is replaced by a free one that gets to 0.008, but not by one that gets to 0.03: then
        // the mirrored surfaces are put back, though they lie further off.
        const auto isMet = [&](double off) { return off >= 0 && off <= m_gap; };
        std::vector<Surface> before = copies();
        const double smooth = pull(curves, true);
        if (!m_hasMirrors || isMet(smooth)) return smooth;
        std::vector<Surface> kept = copies();
        restore(before);
        const double free = pull(curves, false);
        if (isMet(free) || smooth < 0) return free;
        restore(kept);
        return smooth;
    }

 private:
    using Surface = ZqOwned<zq_surface>;
    std::vector<Surface> copies() const {
        std::vector<Surface> all;
        for (const zq_surface* surface : m_all) all.emplace_back(zq_copy(surface));
        return all;
    }
    // The shapes go into the caller's own surfaces, whose pointers stay valid. That uses the
    // copies up, so one set can be restored only once.
    void restore(std::vector<Surface>& all) const {
        for (size_t i = 0; i < all.size(); ++i) {
            zq_surface* copy = all[i].release();
            zq_srf_transfer(&copy, m_all[i]);
        }
    }

    double pull(std::span<const zq_spline* const> curves, bool keepsMirrors) {
        std::vector<Group> groups;
        PatchworkSearch search(m_all);
        for (size_t i = 0; i < curves.size(); ++i)
            if (Group group = pullsOf(*curves[i], static_cast<int>(i), search); !group.pulls.empty())
                groups.push_back(std::move(group));
        // From here on pulls are numbered by `near`, no longer by m_all. Edges, ways and mirrors
        // are made from the same list, so this has to come before them and before joined().
        const std::vector<zq_surface*> near = surfacesNear(groups);
        const PatchworkEdges edges = edgesOf(near, m_gap);
        const PatchworkWays ways(near, edges);
        std::vector<MirrorPlane> mirrors;
        if (keepsMirrors) mirrors = mirrorsOf(near, edges);
        m_hasMirrors = !mirrors.empty();
        const BulgeTask task{near, edges, ways, m_neighbours, mirrors, m_gap};
        bool moves = false;
        for (const Group& group : joined(std::move(groups), ways))
            moves = bulge(task, group.pulls, group.width) || moves;
        const double off = farthest(curves);
        return moves || off <= m_gap ? off : -1;
    }

    struct Group {
        std::vector<BulgePull> pulls;
        qx::Box box;
        double width = 0;  ///< of the surfaces across the curves

        double reach() const { return bulgeReach(width); }
    };

    Group pullsOf(const zq_spline& curve, int number, PatchworkSearch& search) const {
        // A curve without an entry of its own in the reaches counts as 1. A smaller reach narrows
        // the width and also brings the places closer together, though not closer than the gap
        // asks for.
        constexpr double kNear = 0.5;  // of the largest surface: beyond that it would have to stand up
        const double reach = static_cast<size_t>(number) < m_reaches.size() ? m_reaches[number] : 1;
        Group group;
        const std::vector<Point> points = pointsAlong(curve, std::max(reach * m_mean / 20, m_gap), 24);
        for (size_t i = 0; i < points.size(); ++i) {
            const auto foot = search.closest(points[i], kNear * m_largest);
            if (!foot) continue;
            const zq_surface& s = *m_all[foot->surface];
            if (isBeyond(points[i], s, *foot, m_gap)) continue;
            BulgePull pull{{foot->surface, {}}, points[i], number};
            Vector u, v;
            if (zq_eval2_1(foot->u, foot->v, &s, pull.from.at.data(), u.data(), v.data()) != 0) continue;
            const Vector along = points[std::min(i + 1, points.size() - 1)] - points[i > 0 ? i - 1 : 0];
            // The direction in the tangent plane at a right angle to the curve. Where the curve
            // runs along v, at a right angle to u, only the extent along u counts. At a pole or
            // for a curve that stands still it has no length, and the place is left out.
            Vector across = cross(cross(u, v), along);
            if (!u.normalize() || !v.normalize() || !across.normalize()) continue;
            group.width += std::abs(dot(u, across)) * extentOf(s, foot->u, foot->v, false) +
                           std::abs(dot(v, across)) * extentOf(s, foot->u, foot->v, true);
            group.pulls.push_back(pull);
            group.box.include(pull.from.at);
        }
        // The sum becomes a mean, scaled by the curve's reach: 300 over 30 pulls with a reach of
        // 0.5 gives 5.
        if (!group.pulls.empty()) group.width *= reach / static_cast<double>(group.pulls.size());
        return group;
    }

    /// How far a line of the surface gets: round a tube, to its other side.
    static double extentOf(const zq_surface& s, double u, double v, bool alongV) {
        // The largest distance between any two of five places, not that between the ends, which is
        // 0 on a closed line. Round a tube of radius 1 with even parameters it is 2.
        constexpr int kSteps = 4;
        const zq_surface::Direction& d = nurbs::directionOf(s, alongV);
        Point points[kSteps + 1];
        double most = 0;
        for (int i = 0; i <= kSteps; ++i) {
            (alongV ? v : u) = std::lerp(d.start(), d.end(), double(i) / kSteps);
            zq_eval_srf_0(u, v, &s, points[i].data());
            for (int j = 0; j < i; ++j) most = std::max(most, distance(points[i], points[j]));
        }
        return most;
    }

    /// Pulls lie on these from now on.
    std::vector<zq_surface*> surfacesNear(std::vector<Group>& groups) const {
        double reach = 0;
        for (const Group& group : groups) reach = std::max(reach, group.reach());
        std::vector<zq_surface*> near;
        std::vector<int> numbers(m_all.size());
        for (size_t i = 0; i < m_all.size(); ++i) {
            // The place this surface will have if it is kept. For one that is left out the number
            // means nothing, but no pull asks for it: with a positive reach, a surface that holds
            // a foot is near, since its box touches that of the group.
            numbers[i] = static_cast<int>(near.size());
            const qx::Box own = boxOf(*m_all[i]);
            if (std::ranges::any_of(groups, [&](const Group& group) {
                    return distance2(own, group.box) < 4 * reach * reach;
                }))
                near.push_back(m_all[i]);
        }
        for (Group& group : groups)
            for (BulgePull& pull : group.pulls) pull.from.surface = numbers[pull.from.surface];
        return near;
    }

    /// Curves that reach each other pull together, but for those on both sides of a thin wall.
    static std::vector<Group> joined(std::vector<Group> groups, const PatchworkWays& ways) {
        std::vector<Group> result;
        for (Group& own : groups) {
            // The group grows while earlier ones are passed, so one it has taken in can bring it
            // within reach of the next. Widths are averaged by the number of pulls: 10 pulls with
            // 4 and 30 with 8 give 7.
            std::erase_if(result, [&](const Group& other) {
                const double reach = std::max(own.reach(), other.reach());
                if (distance2(own.box, other.box) > reach * reach || isBehind(own, other, ways, reach))
                    return false;
                const auto count = static_cast<double>(own.pulls.size()),
                           its = static_cast<double>(other.pulls.size());
                own.width = (count * own.width + its * other.width) / (count + its);
                own.pulls.insert(own.pulls.end(), other.pulls.begin(), other.pulls.end());
                own.box.include(other.box);
                return true;
            });
            result.push_back(std::move(own));
        }
        return result;
    }
    static bool isBehind(const Group& own, const Group& other, const PatchworkWays& ways, double reach) {
        std::vector<PatchworkPlace> places;
        for (const BulgePull& pull : own.pulls) places.push_back(pull.from);
        const std::vector<char> behind = ways.surfacesBehind(places, reach);
        // One pull on a surface that isn't behind is enough to let the groups join. The numbers
        // must be those that surfacesNear() gave.
        return std::ranges::all_of(other.pulls,
                                   [&](const BulgePull& pull) { return behind[pull.from.surface]; });
    }

    /// Also between the places that pull.
    double farthest(std::span<const zq_spline* const> curves) const {
        PatchworkSearch search(m_all);
        double most = 0;
        for (const zq_spline* curve : curves) {
            // Places beyond the patchwork count only if the curve has no others. With 0.002 and
            // 0.004 over the surfaces and 3 beside them, the curve is 0.004 off; one that lies
            // wholly beside them reports its distance.
            double off = -1, beyond = 0;
            for (const Point& point : pointsAlong(*curve, std::max(m_mean / 50, m_gap), 61))
                if (const auto foot = search.closest(point, HUGE_VAL)) {
                    double& its = isBeyond(point, *m_all[foot->surface], *foot, m_gap) ? beyond : off;
                    its = std::max(its, foot->distance);
                }
            most = std::max(most, off < 0 ? beyond : off);
        }
        return most;
    }

    const std::span<zq_surface* const> m_all;
    const std::span<const zq_surface* const> m_neighbours;
    const std::span<const double> m_reaches;
    const double m_gap;
    double m_largest = 0, m_mean = 0;
    bool m_hasMirrors = false;  ///< the last pull kept some
};

}  // namespace

double MS_sculpt_patchwork(std::span<zq_surface* const> surfaces, std::span<const zq_spline* const> curves,
                           double gap, std::span<const zq_surface* const> neighbours,
                           std::span<const double> reaches, bool onlyTouched) {
    for (const zq_surface* surface : surfaces)
        if (!nurbs::isSound(surface) || surface->dim != 3 || surface->rational) return -1;
    if (surfaces.empty() || curves.empty()) return -1;
    Sculpting all(surfaces, neighbours, reaches, gap);
    if (!onlyTouched) return all.run(curves);
    // A first Sculpting only finds out what the curves touch. The second one is made from the
    // moving surfaces alone, so its sizes, and with them steps and search distances, are theirs,
    // while the untouched ones join the neighbours that it is given.
    const std::vector<char> touched = all.touched(curves);
    std::vector<zq_surface*> moving;
    std::vector<const zq_surface*> still(neighbours.begin(), neighbours.end());
    for (size_t i = 0; i < surfaces.size(); ++i)
        if (touched[i])
            moving.push_back(surfaces[i]);
        else
            still.push_back(surfaces[i]);
    return moving.empty() ? -1 : Sculpting(moving, still, reaches, gap).run(curves);
}

// Each point goes from its foot on the surfaces towards the curve by the strength at its share: 10
// away with 0.3, it ends 3 from the foot. A strength of 1 gives the curve itself, 0 its footprint.
// Null if no fit comes about.
ZqOwned<zq_spline> MS_weakened_pull(std::span<zq_surface* const> surfaces, const zq_spline& curve,
                                    const std::function<double(double share)>& strength, double tolerance) {
    PatchworkSearch search(surfaces);
    nurbs::FittedFunction weakened;
    weakened.value = [&](double share, double* out) {
        const Point to = nurbs::pointAt(curve, std::lerp(curve.start(), curve.end(), share));
        const auto foot = search.closest(to, HUGE_VAL);
        if (!foot) return false;
        const Point from = nurbs::pointAt(*surfaces[foot->surface], foot->u, foot->v);
        std::copy_n((from + strength(share) * (to - from)).data(), 3, out);
        return true;
    };
    auto fitted = nurbs::fitFunction(weakened, tolerance);
    return ZqOwned<zq_spline>(fitted ? nurbs::asSpline(std::move(*fitted), false) : nullptr);
}
