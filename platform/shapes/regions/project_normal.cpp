// Curves brought onto a surface along its normals.
#include "shapes/regions/project.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/closest/unrolled.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/even_sheet.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/uv_domain.h"
#include "shapes/reading/curvature.h"
#include "shapes/regions/insides.h"
#include "shapes/regions/led_by_curve.h"
#include "shapes/regions/near_origin.h"
#include "shapes/regions/uv_clip.h"
#include "shapes/splines.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// The nearest place of the surface. Where that is an edge and not the foot of a perpendicular, the curve misses.
struct Foot {
    double t;
    bool hits;
    bool isInside;  ///< it hits, and not only as it is so near
    Point from, place;
    double uv[2];
};

/// The share of a curve on which a foot that goes somewhere else leaps. Around a centre of curvature it runs as fast as one likes, and
/// where it is within rounding, all directions are as near.
constexpr double kLeap = 1e-7;

/// Finds the stretches of a curve on which the foot moves without a leap: over a valley it goes from one side to the other at
/// once.
class Normals {
 public:
    struct Stretch {
        double from, to;
        double uv[2];  ///< the first foot
        Point first;
        /// How far others are away from that: from the centre of a ball a line leads to one place.
        double reach;
    };

    Normals(const zq_spline& curve, const zq_surface& surface, double tolerance, SearchEffort& effort)
        : m_curve(curve),
          m_surface(surface),
          m_unrolled(surface),
          m_search(&surface),
          m_tolerance(tolerance),
          m_near(std::min(10 * tolerance, kNear)),
          m_range(curve.end() - curve.start()),
          m_effort(effort) {}

    /// On the axis of a round hill so many places are about as near that samples alone would spend the effort. A look at a few tells.
    bool isHopeless(int samples) const {
        constexpr int kLooks = 10;
        const long before = m_effort.spent;
        for (int i = 0; i < kLooks; ++i)
            at(std::lerp(m_curve.start(), m_curve.end(), (i + 0.5) / kLooks), nullptr);
        return (m_effort.spent - before) / kLooks * samples > m_effort.most;
    }

    /// Leaps that are no longer than a few steps from sample to sample may stay unseen.
    std::vector<Stretch> stretches(const Stretch& part, int samples) {
        m_found.clear();
        Foot last = at(part.from, part.uv);
        begin(last);
        for (int i = 1; i <= samples; ++i)
            last = follow(last, at(std::lerp(part.from, part.to, static_cast<double>(i) / samples), last.uv));
        end(last);
        for (Stretch& found : m_found) leaveWaits(found);
        return m_found;
    }

 private:
    /// Where the surface lies on itself, the search stays on the sheet on which it starts.
    Foot at(double t, const double* start) const {
        double point[4], place[4], normal[4];
        zq_eval1_0(t, &m_curve, point);
        Foot foot{t, false, false, Point(point), {}, {}};
        nurbs::SurfacePoint nearest;
        if (m_effort.isSpent() || !m_search.closest(point, nearest, HUGE_VAL, start)) return foot;
        m_effort.add(nearest.patches);
        foot.uv[0] = nearest.u, foot.uv[1] = nearest.v;
        zq_eval2_0normal(nearest.u, nearest.v, &m_surface, place, normal);
        foot.place = Point(place);
        const Vector way = foot.from - foot.place;
        const double length = way.length();
        // Beyond an edge the nearest place stays there, and the way to it leans more and more.
        constexpr double kRounding = 1e-8;
        const double inside = 0.1 * m_tolerance, height = dot(way, Vector(normal)),
                     aside = cross(way, Vector(normal)).length();
        foot.isInside = length <= inside || (aside <= inside + kRounding * length && !isCentre(foot, height));
        foot.hits = foot.isInside || (length <= m_near && !isCentre(foot, height));
        return foot;
    }

    /// Whether the surface bends about a place that far above a foot, as a tube does about its axis. All feet around are as near then, and
    /// rounding alone chooses one. Beside a pole that starts sooner: no step in u leads from one to a better one there.
    bool isCentre(const Foot& foot, double height) const {
        constexpr double kRounding = 1e-6, kBesidePole = 2e-4;  // as they make feet move
        // On a huge shape the last digits alone move them by more than the tolerance.
        constexpr double kDigits = 1e-14, kMost = 1e-4;
        double P[3], u[3], v[3], bends[2];
        zq_eval2_1(foot.uv[0], foot.uv[1], &m_surface, P, u, v);
        const double lengths[] = {Vector(u).length() * (m_surface.u.end() - m_surface.u.start()),
                                  Vector(v).length() * (m_surface.v.end() - m_surface.v.start())};
        const bool isBesidePole = std::min(lengths[0], lengths[1]) < 1e-2 * std::max(lengths[0], lengths[1]);
        if (zq_curva_srf(foot.uv[0], foot.uv[1], &m_surface, &bends[0], &bends[1]) != 0) {
            const SurfaceCurvatures beside = MS_curvatures_at(&m_surface, foot.uv[0], foot.uv[1]);  // a pole
            bends[0] = beside.values[static_cast<int>(CurvatureKind::Least)];
            bends[1] = beside.values[static_cast<int>(CurvatureKind::Most)];
        }
        return std::ranges::any_of(bends, [&](double bend) {
            const double huge = std::min(kMost, kDigits / (std::abs(bend) * m_tolerance));
            return std::abs(1 - height * bend) < std::max(isBesidePole ? kBesidePole : kRounding, huge);
        });
    }

    bool areTogether(const Foot& a, const Foot& b) const {
        constexpr double kFast = 4;
        if (a.hits != b.hits || !a.hits) return a.hits == b.hits;
        return m_unrolled.wayBetween(a.uv, b.uv) <= kFast * distance(a.from, b.from) + m_tolerance;
    }

    /// Whether feet run fast, as they do beside a centre of curvature, but evenly: no quarter of the way takes most of it.
    bool isSteady(const Foot& from, const Foot& middle, const Foot& to) const {
        if (!from.hits || !middle.hits || !to.hits) return false;
        constexpr double kMost = 0.4;
        const Foot before = at(std::midpoint(from.t, middle.t), from.uv),
                   behind = at(std::midpoint(middle.t, to.t), middle.uv);
        if (!before.hits || !behind.hits) return false;
        double all = 0, most = 0;
        for (const auto& [a, b] :
             {std::pair(&from, &before), {&before, &middle}, {&middle, &behind}, {&behind, &to}}) {
            const double way = m_unrolled.wayBetween(a->uv, b->uv);
            all += way, most = std::max(most, way);
        }
        return most <= kMost * all;
    }

    /// Notes what happens between two places, and answers the foot at the second one.
    Foot follow(const Foot& from, const Foot& to) {
        if (areTogether(from, to)) return goOn(to);
        if (to.t - from.t > kLeap * m_range) {
            const Foot middle = at(std::midpoint(from.t, to.t), from.uv);
            if (isSteady(from, middle, to)) return goOn(middle), goOn(to);
            return follow(follow(from, middle), to);
        }
        // On a hill's axis its sides are as near, and the search may have fallen to another one.
        if (const Foot same = at(to.t, from.uv); areTogether(from, same)) return goOn(same);
        end(from);
        begin(to);
        return to;
    }
    const Foot& goOn(const Foot& to) {
        if (to.hits)
            m_found.back().reach = std::max(m_found.back().reach, distance(m_found.back().first, to.place));
        return to;
    }
    void begin(const Foot& foot) {
        if (foot.hits) m_found.push_back({foot.t, foot.t, {foot.uv[0], foot.uv[1]}, foot.place, 0});
    }
    void end(const Foot& foot) {
        if (foot.hits) m_found.back().to = foot.t;
    }

    /// A curve that leaves over an edge is near for a little longer, while its foot waits there. What runs along the edge goes on.
    void leaveWaits(Stretch& found) const {
        const Foot first = withoutWait(at(found.from, found.uv), found.to),
                   last = withoutWait(at(found.to, nullptr), found.from);
        if (!(first.t < last.t)) return;
        found.from = first.t, found.to = last.t;
        std::copy_n(first.uv, 2, found.uv);
    }
    Foot withoutWait(const Foot& end, double other) const {
        if (end.isInside) return end;
        const double shortest = kLeap * m_range, side = other > end.t ? 1 : -1;
        Foot inside = end, outside = end;
        for (double step = shortest; !inside.isInside; step *= 2) {
            if (step > std::abs(other - end.t) || distance(inside.from, end.from) > 4 * m_near) return end;
            inside = at(end.t + side * step, end.uv);
        }
        while (std::abs(inside.t - outside.t) > shortest) {
            const Foot middle = at(std::midpoint(inside.t, outside.t), inside.uv);
            (middle.isInside ? inside : outside) = middle;
        }
        constexpr double kWaits = 0.5;
        return distance(inside.place, end.place) < kWaits * distance(inside.from, end.from) ? inside : end;
    }

    /// What lies so near the surface lies on it, also beside an edge that was fitted to another one.
    static constexpr double kNear = 0.01;

    const zq_spline& m_curve;
    const zq_surface& m_surface;
    const nurbs::Unrolled m_unrolled;
    const nurbs::SurfaceSearch m_search;
    const double m_tolerance, m_near, m_range;
    SearchEffort& m_effort;
    std::vector<Stretch> m_found;
};

/// By how much a way that has gone round in a closed direction has to come back: once for each time that it meets the domain.
std::vector<double> waysBack(const nurbs::UvDomain& domain, int direction, const zq_mmbox& box) {
    if (!domain.closes(direction)) return {0};
    const double start = domain.start(direction), period = domain.size(direction), least = box.min[direction],
                 most = box.max[direction];
    std::vector<double> ways;
    const double last = std::floor((most - start) / period - ZQ_tol_knot);
    for (double k = std::floor((least - start) / period + ZQ_tol_knot); k <= last; ++k)
        ways.push_back(k * period);
    if (ways.empty()) ways.push_back(std::floor((least - start) / period) * period);
    return ways;
}

/// The parts of a way over the seams of a closed surface, each in the domain, and in order.
UvCurves partsBetweenSeams(ZqOwned<zq_spline> way, const zq_surface& surface, double tolerance) {
    // Feet lie on the surface, so what a way leaves it by along an edge, it does so only within the tolerance.
    MO_keep_on_surface(*way, surface, tolerance);
    const zq_mmbox* box = zq_box(way.get());
    const double length = way->end() - way->start();
    UvCurves parts;
    if (!box) return parts;
    const nurbs::UvDomain domain(surface);
    const auto backU = waysBack(domain, 0, *box), backV = waysBack(domain, 1, *box);
    if (backU == std::vector{0.} && backV == std::vector{0.}) {
        parts.push_back({std::move(way)});
        return parts;
    }
    for (const double u : backU)
        for (const double v : backV) {
            const ZqOwned<zq_spline> moved(zq_bs_copy(way.get()));
            const double back[] = {-u, -v, 0};
            zq_tr_bs_trn(moved.get(), back);
            for (const CurveStretch& part : MO_uv_stretches_in_domain(moved.get(), &surface))
                if (ZqOwned<zq_spline> inside{zq_bs_trim(part.from, part.to, moved.get())})
                    parts.push_back({std::move(inside)});
        }
    // The longest ones that begin together come first: what runs along a seam lies on its other side, too.
    std::ranges::sort(
        parts, {}, [](const UvCurve& part) { return std::pair(part.spline->start(), -part.spline->end()); });
    // Where rounding leads it over the seam and back, each side has more of it than the other for a while.
    double reached = -HUGE_VAL;
    std::erase_if(parts, [&, slack = 1e-6 * length](UvCurve& part) {
        const double start = part.spline->start(), end = part.spline->end();
        if (end <= reached + slack) return true;
        if (start < reached - slack) part.spline.reset(zq_bs_trim(reached, end, part.spline.get()));
        reached = end;
        return !part.spline;
    });
    return parts;
}

/// What lies on the surface of ways that were found.
UvCurves partsOf(UvCurves found, const zq_spline& curve, const zq_surface& surface, double least) {
    UvCurves parts;
    for (UvCurve& way : found)
        for (UvCurve& part : partsBetweenSeams(std::move(way.spline), surface, least))
            if (MO_leads_somewhere(*part.spline, surface, least)) parts.push_back(std::move(part));
    qxLinear::Vector across;  // a flat curve lies across the normals, or has no inside there
    if (parts.empty() || !MC_cv_polygon_normal(&curve, across.data())) return parts;
    if (const ZqOwned<zq_spline> ring = MO_enclosing_part(curve, across))
        for (UvCurve& part : parts) part.sides = MO_inside_of_curve(*ring, surface, *part.spline);
    return parts;
}

/// Nothing where the search is given up: what is left out would look like a gap.
std::optional<UvCurves> projectNormal(const zq_spline& curve, const zq_surface& surface, double tolerance) {
    UvCurves found;
    if (curve.spans < 1 || curve.dim != 3) return found;
    if (const auto even = nurbs::evenSheet(surface, 1e-3 * tolerance)) {
        if (ZqOwned<zq_spline> way = even->inParameters(curve)) found.push_back({std::move(way)});
        return partsOf(std::move(found), curve, surface, tolerance);
    }
    const int spans = curve.spans + surface.u.spans + surface.v.spans;
    // Along the axis of a symmetric bump, where it is hard, a tenth of this does.
    SearchEffort effort{5'000'000 + 10'000L * spans};
    Normals normals(curve, surface, tolerance, effort);
    // Far more than a way needs on which feet are sure
    const int mostSpans = 1000 + 8 * spans;
    const auto thrown = [&](double from, const double* uv, double to, double* reached = nullptr) {
        zq_spline* part = nullptr;
        rma_pullback(&surface, &curve, from, uv, nullptr, to, nullptr, nullptr, tolerance, mostSpans, &part,
                     reached, &effort);
        return ZqOwned<zq_spline>(part);
    };
    // Up to where the foot leaps unseen, or where many places are as near, and on from there
    const auto throwInParts = [&](Normals::Stretch part) {
        const double shortest = kLeap * (curve.end() - curve.start());
        // Where nothing can be thrown, as beside a centre, twice as much is left out each time.
        double gap = shortest;
        for (const double* uv = part.uv; part.to - part.from > shortest; uv = nullptr) {
            ZqOwned<zq_spline> longest;
            double end = part.to, reached = end;
            for (double back = shortest; !longest && end - part.from > gap; back *= 2) {
                longest = thrown(part.from, uv, end, &reached);
                if (!longest) end = std::min(reached, end - back);
            }
            if (longest) {
                found.push_back({std::move(longest)});
                part.from = end + shortest, gap = shortest;
            } else {
                part.from += gap, gap *= 2;
            }
        }
    };
    constexpr int kMostSamples = 4096;
    // `isTried` as a whole, in vain
    const auto throwPart = [&](const auto& again, const Normals::Stretch& part, int samples,
                               bool isTried) -> void {
        for (const Normals::Stretch& stretch : normals.stretches(part, samples)) {
            if (!(stretch.to > stretch.from && stretch.reach > tolerance)) continue;
            ZqOwned<zq_spline> whole;
            if (!isTried || stretch.from != part.from || stretch.to != part.to) {
                whole = thrown(stretch.from, stretch.uv, stretch.to);
                // Beside a centre the first foot is no better known than this, and another one may lead on.
                if (!whole) whole = thrown(stretch.from, nullptr, stretch.to);
            }
            if (whole)
                found.push_back({std::move(whole)});
            else if (samples < kMostSamples)
                again(again, stretch, 4 * samples, true);  // there is a leap that wasn't seen
            else
                throwInParts(stretch);
        }
    };
    const int samples = std::clamp(16 * spans, 256, kMostSamples);
    if (normals.isHopeless(samples)) return std::nullopt;
    throwPart(throwPart, {curve.start(), curve.end(), {surface.u.start(), surface.v.start()}, {}, 0}, samples,
              false);
    if (effort.isSpent()) return std::nullopt;
    // Where the way was found, it can be led by the curve
    for (UvCurve& way : found)
        if (auto led = MO_led_by_curve(*way.spline, nullptr, curve, surface, nullptr, tolerance))
            way.spline = std::move(led);
    return partsOf(std::move(found), curve, surface,
                   4 * tolerance);  // beside a centre feet are no better than that
}

}  // namespace

UvCurves MO_project_normal(const zq_spline& curve, const zq_surface& surface, double tolerance,
                           bool* isKnown) {
    return projectNearOrigin(curve, surface, [=](const zq_spline& nearCurve, const zq_surface& nearSurface) {
        std::optional<UvCurves> all = projectNormal(nearCurve, nearSurface, tolerance);
        if (isKnown) *isKnown = all.has_value();
        return all ? std::move(*all) : UvCurves();
    });
}
