#include "shapes/regions/project.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <numeric>

#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/closest/unrolled.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/meeting/far_shapes.h"
#include "nurbs/meeting/sections.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/transform.h"
#include "shapes/curves/pieces.h"
#include "shapes/curves/refit.h"
#include "shapes/reading/curvature.h"
#include "shapes/regions/insides.h"
#include "shapes/regions/uv_clip.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// No longer than what joins the two at their farthest.
double reach(const zq_spline& curve, const zq_surface& surface) {
    const zq_mmbox* a = zq_box(&curve);
    const zq_mmbox* b = zq_box(&surface);
    double length = 0;
    for (int i = 0; i < 3; ++i) {
        const double side = std::max(a->max[i], b->max[i]) - std::min(a->min[i], b->min[i]);
        length += side * side;
    }
    return std::sqrt(length);
}

// ---- Along normals

/// The nearest place of the surface. Where that is an edge and not the foot of a perpendicular, the curve misses.
struct Foot {
    double t;
    bool hits;
    Point from, place;
    double uv[2];
};

/// The share of a curve on which a foot that goes somewhere else leaps. Around a centre of curvature it runs as fast as one likes, and where it
/// is within rounding, all directions are as near.
constexpr double kLeap = 1e-7;

/// Finds the stretches of a curve on which the foot moves without a leap: over a valley it goes from one side to the other at
/// once.
class Normals {
 public:
    struct Stretch {
        double from, to;
        double uv[2];  ///< the first foot
        Point first;
        double
            reach;  ///< how far others are away from that: from the centre of a ball a line leads to one place
    };

    Normals(const zq_spline& curve, const zq_surface& surface, double tolerance)
        : m_curve(curve),
          m_surface(surface),
          m_unrolled(surface),
          m_search(&surface),
          m_tolerance(tolerance),
          m_range(curve.end() - curve.start()) {}

    /// Leaps that are no longer than a few steps from sample to sample may stay unseen.
    std::vector<Stretch> stretches(const Stretch& part, int samples) {
        m_found.clear();
        Foot last = at(part.from, part.uv);
        begin(last);
        for (int i = 1; i <= samples; ++i) {
            const Foot next = at(std::lerp(part.from, part.to, static_cast<double>(i) / samples), last.uv);
            follow(last, next);
            last = next;
        }
        end(last);
        return m_found;
    }

 private:
    /// Where the surface lies on itself, the search stays on the sheet on which it starts.
    Foot at(double t, const double* start) const {
        double point[4], place[4], normal[4];
        zq_eval1_0(t, &m_curve, point);
        Foot foot{t, false, Point(point), {}, {}};
        nurbs::SurfacePoint nearest;
        if (!m_search.closest(point, nearest, HUGE_VAL, start)) return foot;
        foot.uv[0] = nearest.u, foot.uv[1] = nearest.v;
        zq_eval2_0normal(nearest.u, nearest.v, &m_surface, place, normal);
        foot.place = Point(place);
        const Vector way = foot.from - foot.place;
        const double length = way.length();
        // Beyond an edge the nearest place stays there, and the way to it leans more and more.
        constexpr double kRounding = 1e-8;
        const double near = 0.1 * m_tolerance, height = dot(way, Vector(normal)),
                     aside = cross(way, Vector(normal)).length();
        foot.hits = length <= near || (aside <= near + kRounding * length && !isCentre(foot, height));
        return foot;
    }

    /// Whether the surface bends about a place that far above a foot, as a tube does about its axis. All feet around are as near then, and
    /// rounding alone chooses one.
    bool isCentre(const Foot& foot, double height) const {
        constexpr double kRounding = 1e-6;  // as it makes feet move
        double bends[2];
        if (zq_curva_srf(foot.uv[0], foot.uv[1], &m_surface, &bends[0], &bends[1]) != 0) {
            const SurfaceCurvatures beside = MS_curvatures_at(&m_surface, foot.uv[0], foot.uv[1]);  // a pole
            bends[0] = beside.values[static_cast<int>(CurvatureKind::Least)];
            bends[1] = beside.values[static_cast<int>(CurvatureKind::Most)];
        }
        return std::ranges::any_of(bends,
                                   [&](double bend) { return std::abs(1 - height * bend) < kRounding; });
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

    /// Notes what happens between two places.
    void follow(const Foot& from, const Foot& to) {
        if (areTogether(from, to)) return goOn(to);
        if (to.t - from.t > kLeap * m_range) {
            const Foot middle = at(std::midpoint(from.t, to.t), from.uv);
            if (isSteady(from, middle, to)) return goOn(middle), goOn(to);
            follow(from, middle);
            follow(middle, to);
        } else {
            end(from);
            begin(to);
        }
    }
    void goOn(const Foot& to) {
        if (to.hits)
            m_found.back().reach = std::max(m_found.back().reach, distance(m_found.back().first, to.place));
    }
    void begin(const Foot& foot) {
        if (foot.hits) m_found.push_back({foot.t, foot.t, {foot.uv[0], foot.uv[1]}, foot.place, 0});
    }
    void end(const Foot& foot) {
        if (foot.hits) m_found.back().to = foot.t;
    }

    const zq_spline& m_curve;
    const zq_surface& m_surface;
    const nurbs::Unrolled m_unrolled;
    const nurbs::SurfaceSearch m_search;
    const double m_tolerance, m_range;
    std::vector<Stretch> m_found;
};

// ---- Along a direction

/// By where they begin on the sheet that the curve leaves behind, and those that begin there together by how far it has come then. The
/// search for them went by the parameters of the other surface.
UvCurves inOrder(UvCurves parts, const UvCurves& onSheet) {
    const auto beginning = [&](size_t i) {
        constexpr double kTogether = 1e-6;
        return std::pair(std::round(onSheet[i].spline->cv(0)[0] / kTogether), onSheet[i].spline->cv(0)[1]);
    };
    std::vector<size_t> order(parts.size());
    std::iota(order.begin(), order.end(), size_t(0));
    std::ranges::sort(order, {}, beginning);
    UvCurves sorted;
    for (const size_t i : order) sorted.push_back(std::move(parts[i]));
    return sorted;
}

/// By how much a curve leaves a direction at a place, as a sine. Below `kAlong` it runs along it.
constexpr double kAlong = 1e-5;
double leaving(const zq_spline& curve, const Vector& way, double t) {
    double at[4], along[4];
    zq_eval_bs_1(t, &curve, at, along);
    Vector tangent(along);
    return tangent.normalize() ? cross(tangent, way).length() : 0;
}

struct Stretch {
    double from, to;
};

/// The parts of a curve between the places where it runs along a direction. There the sheet that it leaves behind folds, or has no width.
std::vector<Stretch> stretchesAcross(const zq_spline& curve, const Vector& way) {
    constexpr int kSamples = 32;
    constexpr double kInside = 1e-9;  // next to a corner's knot, where one side counts
    const double shortest = 1e-7 * (curve.end() - curve.start());
    std::vector<Stretch> found;
    double from = curve.start();
    const auto leaveOut = [&](double first, double last) {
        if (first - from > shortest) found.push_back({from, first});
        from = last;
    };
    for (size_t k = 0; k + 1 < curve.knots.size(); ++k) {
        const double start = curve.knots[k], end = curve.knots[k + 1];
        if (!(end > start) || start < curve.start() || end > curve.end()) continue;
        const auto place = [&](int i) {
            return std::lerp(start, end, std::clamp(static_cast<double>(i) / kSamples, kInside, 1 - kInside));
        };
        std::array<double, kSamples + 1> sines;
        for (int i = 0; i <= kSamples; ++i) sines[i] = leaving(curve, way, place(i));
        if (std::ranges::max(sines) < kAlong) {
            leaveOut(start, end);
            continue;
        }
        if (sines[0] < kAlong) leaveOut(start, start);
        for (int i = 1; i < kSamples; ++i) {
            if (sines[i] > sines[i - 1] || sines[i] > sines[i + 1]) continue;
            double low = place(i - 1), high = place(i + 1);
            while (high - low > 1e-13 * std::max({std::abs(low), std::abs(high), end - start})) {
                const double a = low + (high - low) / 3, b = high - (high - low) / 3;
                const bool isFirst = leaving(curve, way, a) < leaving(curve, way, b);
                (isFirst ? high : low) = isFirst ? b : a;
            }
            const double t = std::midpoint(low, high);
            if (leaving(curve, way, t) < kAlong) leaveOut(t, t);
        }
        if (sines[kSamples] < kAlong) leaveOut(end, end);
    }
    leaveOut(curve.end(), curve.end());
    return found;
}

/// The line from end to end of what a curve covers when one looks along the direction, if that is straight: every curve that lies in a plane
/// does that, seen edge-on. Null otherwise.
ZqOwned<zq_spline> straightShadow(const zq_spline& curve, const Vector& way,
                                  const std::vector<Stretch>& stretches, double tolerance) {
    const auto shadowOf = [&](const Point& place) { return place - way * dot(place - Point(), way); };
    const auto shadowAt = [&](double t) { return shadowOf(nurbs::pointAt(curve, t)); };
    const Point start = shadowAt(stretches.front().from);
    Vector along;
    for (const Stretch& stretch : stretches)
        if (const Vector other = shadowAt(stretch.to) - start; other.length2() > along.length2())
            along = other;
    if (!along.normalize()) return nullptr;
    for (int i = 0; i < curve.cvCount(); ++i) {
        const Vector aside = shadowOf(nurbs::controlPoint(curve, i)) - start;
        if (cross(aside, along).length() > 0.01 * tolerance) return nullptr;
    }
    double least = 0, most = 0;
    for (const Stretch& stretch : stretches)
        for (const double t : {stretch.from, stretch.to}) {
            const double way = dot(shadowAt(t) - start, along);
            least = std::min(least, way), most = std::max(most, way);
        }
    const Point from = start + along * least, to = start + along * most;
    return ZqOwned<zq_spline>(zq_bs_line_2pt(from.data(), to.data()));
}

/// A place so close behind one where the curve runs along the direction that nobody sees a gap between their shadows. Beside the stop it
/// is known where the shadow leads.
double besideStop(const zq_spline& curve, const Vector& way, double stop, double other, double tolerance) {
    const auto shadowAt = [&](double t) {
        double at[4];
        zq_eval1_0(t, &curve, at);
        return cross(Vector(at), way);
    };
    const Vector there = shadowAt(stop);
    double step = 0.01 * (other - stop);
    while (std::abs(step) > 1e-9 * std::abs(other - stop) &&
           (shadowAt(stop + step) - there).length() > 0.1 * tolerance)
        step /= 2;
    return stop + step;
}

/// A stretch whose sheet has normals up to its ends, too: what the curve covers comes to a stop where it runs along the direction.
ZqOwned<zq_spline> withoutStops(const zq_spline& curve, const Vector& way, const Stretch& stretch,
                                double tolerance) {
    const auto end = [&](double t, double other) {
        return leaving(curve, way, t) > kAlong ? t : besideStop(curve, way, t, other, tolerance);
    };
    return ZqOwned<zq_spline>(
        zq_bs_trim(end(stretch.from, stretch.to), end(stretch.to, stretch.from), &curve));
}

/// Where the sheet that a curve leaves behind meets the surface.
bool meetSheet(const zq_spline& curve, const zq_surface& surface, const Vector& way, double tolerance,
               UvCurves& all) {
    const double length = reach(curve, surface);
    const ZqOwned<zq_spline> start(zq_bs_copy(&curve));
    for (int i = 0; i < start->cvCount(); ++i)
        for (int axis = 0; axis < 3; ++axis) start->cv(i)[axis] -= way[axis] * length * start->weight(i);
    const ZqOwned<zq_surface> sheet(zq_srf_extr_bs(start.get(), way.data(), 2 * length, 0, 1));
    UvCurves found, onSheet;
    if (!sheet || !MO_intersect_surfaces(surface, *sheet, tolerance, found, onSheet)) return false;
    for (size_t i = 0; i < found.size(); ++i) {
        const zq_spline& along = *onSheet[i].spline;
        if (along.cv(0)[0] <= along.cv(along.cvCount() - 1)[0]) continue;
        zq_bs_rev_dir(found[i].spline.get());
        zq_bs_rev_dir(onSheet[i].spline.get());
    }
    std::ranges::move(inOrder(std::move(found), onSheet), std::back_inserter(all));
    return true;
}

}  // namespace

UvCurves MO_project_along(const zq_spline& curve, const zq_surface& surface, const Vector& direction,
                          double tolerance) {
    Vector way = direction;
    if (curve.spans < 1 || curve.dim != 3 || !way.normalize()) return {};
    const std::vector<Stretch> stretches = stretchesAcross(curve, way);
    if (stretches.empty()) return {};
    UvCurves found;
    if (const auto line = straightShadow(curve, way, stretches, tolerance))
        return meetSheet(*line, surface, way, tolerance, found) ? std::move(found) : UvCurves();
    for (const Stretch& stretch : stretches) {
        const bool isWhole = stretch.from == curve.start() && stretch.to == curve.end();
        const ZqOwned<zq_spline> part = isWhole ? nullptr : withoutStops(curve, way, stretch, tolerance);
        if (!isWhole && !part) return {};
        if (!meetSheet(isWhole ? curve : *part, surface, way, tolerance, found)) return {};
    }
    for (UvCurve& each : found) each.inside = MO_inside_of_curve(curve, way, surface, *each.spline);
    return found;
}

namespace {

/// By how much a way that has gone round in a closed direction has to come back: once for each time that it meets the domain.
std::vector<double> waysBack(const zq_surface::Direction& direction, bool closes, double least, double most) {
    const double start = direction.start(), period = direction.end() - start;
    if (!closes) return {0};
    std::vector<double> ways;
    const double last = std::floor((most - start) / period - ZQ_tol_knot);
    for (double k = std::floor((least - start) / period + ZQ_tol_knot); k <= last; ++k)
        ways.push_back(k * period);
    if (ways.empty()) ways.push_back(std::floor((least - start) / period) * period);
    return ways;
}

/// Feet lie on the surface, so what a way leaves it by along an edge, it does so only within the tolerance.
void keepWithinEdges(zq_spline& way, const zq_surface& surface, const int (&forms)[2], double tolerance) {
    for (int i = 0; i < way.cvCount(); ++i) {
        double* const uv = way.cv(i);
        for (const int c : {0, 1}) {
            const zq_surface::Direction& direction = c ? surface.v : surface.u;
            const double inside = std::clamp(uv[c], direction.start(), direction.end());
            if (forms[c] != ZQ_FORM_OPEN || inside == uv[c]) continue;
            const double nearest[] = {std::clamp(uv[0], surface.u.start(), surface.u.end()),
                                      std::clamp(uv[1], surface.v.start(), surface.v.end())};
            double P[3], Pu[3], Pv[3];
            if (zq_eval2_1(nearest[0], nearest[1], &surface, P, Pu, Pv) == 0 &&
                Vector(c ? Pv : Pu).length() * std::abs(uv[c] - inside) <= tolerance)
                uv[c] = inside;
        }
    }
    zq_boxdel(&way);
}

/// The parts of a way over the seams of a closed surface, each in the domain, and in order.
UvCurves partsBetweenSeams(ZqOwned<zq_spline> way, const zq_surface& surface, double tolerance) {
    int forms[2] = {};  // of its shape: it may say less of itself
    zq_q_srfp(&surface, ZQ_tol_knot, ZQ_tol_dist, &forms[0], &forms[1]);
    keepWithinEdges(*way, surface, forms, tolerance);
    const zq_mmbox* box = zq_box(way.get());
    const double length = way->end() - way->start();
    UvCurves parts;
    if (!box) return parts;
    const auto backU = waysBack(surface.u, forms[0] != ZQ_FORM_OPEN, box->min[0], box->max[0]);
    const auto backV = waysBack(surface.v, forms[1] != ZQ_FORM_OPEN, box->min[1], box->max[1]);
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

/// False for what stays in one place: the centre's side of a ball, or a line across a tube's axis.
bool leadsSomewhere(const zq_spline& uvCurve, const zq_surface& surface, double tolerance) {
    constexpr int kSamples = 16;
    Point first;
    for (int i = 0; i <= kSamples; ++i) {
        double uv[4], at[4];
        zq_eval1_0(std::lerp(uvCurve.start(), uvCurve.end(), static_cast<double>(i) / kSamples), &uvCurve,
                   uv);
        zq_eval_srf_0(uv[0], uv[1], &surface, at);
        if (i == 0) first = Point(at);
        if (distance(first, Point(at)) > tolerance) return true;
    }
    return false;
}

}  // namespace

namespace {

UvCurves projectNormal(const zq_spline& curve, const zq_surface& surface, double tolerance) {
    UvCurves found;
    if (curve.spans < 1 || curve.dim != 3) return found;
    Normals normals(curve, surface, tolerance);
    const int spans = curve.spans + surface.u.spans + surface.v.spans;
    // Far more than a way needs on which feet are sure
    const int mostSpans = 1000 + 8 * spans;
    const auto thrown = [&](double from, const double* uv, double to) {
        zq_spline* part = nullptr;
        rma_pullback(&surface, &curve, from, uv, nullptr, to, nullptr, nullptr, tolerance, mostSpans, &part);
        return ZqOwned<zq_spline>(part);
    };
    // Up to where the foot leaps unseen, or where many places are as near, and on from there
    const auto throwInParts = [&](Normals::Stretch part) {
        const double shortest = kLeap * (curve.end() - curve.start());
        // Where nothing can be thrown, as beside a centre, twice as much is left out each time.
        double gap = shortest;
        for (const double* uv = part.uv; part.to - part.from > shortest; uv = nullptr) {
            ZqOwned<zq_spline> longest = thrown(part.from, uv, part.to);
            double end = longest ? part.to : part.from, beyond = part.to;
            while (beyond - end > (longest ? shortest : gap)) {
                const double middle = std::midpoint(end, beyond);
                if (ZqOwned<zq_spline> longer = thrown(part.from, uv, middle))
                    longest = std::move(longer), end = middle;
                else
                    beyond = middle;
            }
            if (longest) found.push_back({std::move(longest)});
            gap = end - part.from > gap ? shortest : 2 * gap;
            part.from = beyond;
        }
    };
    constexpr int kMostSamples = 4096;
    const auto throwPart = [&](const auto& again, const Normals::Stretch& part, int samples) -> void {
        for (const Normals::Stretch& stretch : normals.stretches(part, samples)) {
            if (!(stretch.to > stretch.from && stretch.reach > tolerance)) continue;
            if (ZqOwned<zq_spline> whole = thrown(stretch.from, stretch.uv, stretch.to))
                found.push_back({std::move(whole)});
            else if (samples < kMostSamples)
                again(again, stretch, 4 * samples);  // there is a leap that wasn't seen
            else
                throwInParts(stretch);
        }
    };
    throwPart(throwPart, {curve.start(), curve.end(), {surface.u.start(), surface.v.start()}, {}, 0},
              std::clamp(16 * spans, 256, kMostSamples));
    const double least = 4 * tolerance;  // beside a centre feet are no better than that
    UvCurves parts;
    for (UvCurve& way : found)
        for (UvCurve& part : partsBetweenSeams(std::move(way.spline), surface, least))
            if (leadsSomewhere(*part.spline, surface, least)) parts.push_back(std::move(part));
    for (UvCurve& part : parts) part.inside = MO_inside_of_curve(curve, surface, *part.spline);
    return parts;
}

}  // namespace

UvCurves MO_project_normal(const zq_spline& curve, const zq_surface& surface, double tolerance) {
    const zq_mmbox *around = zq_box(&curve), *below = zq_box(&surface);
    const nurbs::Vector3 way = around && below ? nurbs::wayToFarShapes(*around, *below) : nurbs::Vector3{};
    if (way == nurbs::Vector3{}) return projectNormal(curve, surface, tolerance);
    const ZqOwned<zq_spline> nearCurve(zq_bs_copy(&curve));
    const ZqOwned<zq_surface> nearSurface(zq_srf_copy(&surface));
    const Vector back = Vector(way.data()) * -1;
    zq_translate(nearCurve.get(), back.data()), zq_translate(nearSurface.get(), back.data());
    return projectNormal(*nearCurve, *nearSurface, tolerance);
}

ZqOwned<zq_spline> MO_uv_curve_in_space(const zq_spline& uvCurve, const zq_surface& surface, double tolerance,
                                        nurbs::EvenSpans wanted) {
    const ZqOwned<zq_curve> fitted(zq_crv_fit_bs_uv(&uvCurve, &surface, tolerance));
    if (!fitted) return nullptr;
    ZqOwned<zq_spline> curve(zq_bs_copy(fitted->first));
    if (wanted.spans <= 0) return curve;
    ZqOwned<zq_spline> even(
        zq_bld_bs_kn(3, nullptr, nullptr, 0, wanted.degree, wanted.spans, 0, ZQ_FORM_OPEN, 1));
    return even && MC_bs_mvls_fit_crv(curve.get(), even.get(), 3) >= 0 ? std::move(even) : nullptr;
}

bool MO_intersect_surfaces(const zq_surface& a, const zq_surface& b, double tolerance, UvCurves& onA,
                           UvCurves& onB) {
    const auto meeting = zq_bld_ssxh(&a, &b, tolerance);
    if (!meeting || zq_x_srf_srf_eps(meeting.get()) != ZQ_SECTION_DONE) return false;
    for (const zq_xseg& segment : meeting->segments) {
        onA.push_back({ZqOwned<zq_spline>(MC_merge_to_single_bspline(segment.curve1))});
        onB.push_back({ZqOwned<zq_spline>(MC_merge_to_single_bspline(segment.curve2))});
        if (!onA.back().spline || !onB.back().spline) return false;
    }
    return true;
}
