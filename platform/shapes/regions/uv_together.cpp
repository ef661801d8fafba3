#include "shapes/regions/uv_together.h"

#include <algorithm>
#include <optional>

#include "base/linear/points.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "shapes/regions/uv_meetings.h"
#include "shapes/regions/uv_neighbours.h"

namespace uvnet {
namespace {

/// Parameters on both curves.
struct Place {
    double t, onOther;
};
struct Stretch {
    Place from, to;
};

class Beside {
 public:
    Beside(const UvCutter& curve, const UvCutter& other, const zq_surface& surface, double most)
        : m_curve(curve), m_other(other), m_surface(surface), m_most(most) {}

    /// They part at ends and corners: who crosses the other one, or touches it, isn't beside it for long.
    std::vector<Stretch> stretches() const {
        std::vector<Place> places;
        for (const double t : cornersOf(m_curve))
            if (const auto foot = footOf(*m_curve.curve, t, *m_other.curve)) places.push_back({t, *foot});
        for (const double t : cornersOf(m_other))
            if (const auto foot = footOf(*m_other.curve, t, *m_curve.curve)) places.push_back({*foot, t});
        std::ranges::sort(places, {}, &Place::t);
        std::vector<Stretch> all;
        for (size_t i = 1; i < places.size(); ++i)
            if (const auto its = between(places[i - 1], places[i])) all.push_back(*its);
        return all;
    }

 private:
    static std::vector<double> cornersOf(const UvCutter& cutter) {
        std::vector<double> all = cutter.meetings;
        all.push_back(cutter.curve->start()), all.push_back(cutter.curve->end());
        return all;
    }
    qxLinear::Point placeAt(const zq_spline& curve, double t) const {
        const Point uv = pointAt(curve, t);
        return nurbs::pointAt(m_surface, uv[0], uv[1]);
    }
    std::optional<double> footOf(const zq_spline& curve, double t, const zq_spline& on) const {
        const Point at = pointAt(curve, t);
        const double target[3] = {at[0], at[1], 0};
        double foot = 0;
        if (!zq_cls_pt_bs(&on, target, &foot)) return std::nullopt;
        return qxLinear::distance(placeAt(curve, t), placeAt(on, foot)) <= m_most ? std::optional(foot)
                                                                                  : std::nullopt;
    }
    std::optional<Stretch> between(const Place& from, const Place& to) const {
        constexpr int kLooks = 8;
        constexpr double kShort = 250;  // times the hair: curves that cross are as near for a while
        double feet[kLooks], length = 0;
        qxLinear::Point before = placeAt(*m_curve.curve, from.t);
        for (int i = 0; i < kLooks; ++i) {
            const double t = std::lerp(from.t, to.t, (i + 0.5) / kLooks);
            const auto foot = footOf(*m_curve.curve, t, *m_other.curve);
            if (!foot) return std::nullopt;
            feet[i] = *foot;
            const qxLinear::Point place = placeAt(*m_curve.curve, t);
            length += distance(before, place), before = place;
        }
        if (length < kShort * m_most) return std::nullopt;
        const bool isForwards = feet[kLooks / 2] > feet[kLooks / 2 - 1];
        const Stretch found{{from.t, onSideOf(feet[0], from.onOther, isForwards)},
                            {to.t, onSideOf(feet[kLooks - 1], to.onOther, !isForwards)}};
        return isForwards == (found.to.onOther > found.from.onOther) ? std::optional(found) : std::nullopt;
    }
    /// A closed one begins where it ends: the stretch comes there from one side.
    double onSideOf(double next, double end, bool isAtStart) const {
        const zq_spline& other = *m_other.curve;
        if (std::abs(end - next) <= (other.end() - other.start()) / 2) return end;
        return isAtStart ? other.start() : other.end();
    }

    const UvCutter &m_curve, &m_other;
    const zq_surface& m_surface;
    const double m_most;
};

UvCutter partOf(const UvCutter& cutter, ZqOwned<zq_spline> curve) {
    UvCutter part{std::move(curve), false, {}, cutter.number, cutter.tolerance};
    std::ranges::copy_if(cutter.meetings, std::back_inserter(part.meetings),
                         [&](double t) { return t > part.curve->start() && t < part.curve->end(); });
    return part;
}

/// With the parameters of the one that runs beside it.
ZqOwned<zq_spline> copyOf(const zq_spline& other, const Stretch& stretch) {
    const auto [low, high] = std::minmax(stretch.from.onOther, stretch.to.onOther);
    ZqOwned<zq_spline> copy(zq_bs_trim(low, high, &other));
    if (!copy) return nullptr;
    if (stretch.from.onOther > stretch.to.onOther) zq_bs_dir_rev(copy.get());
    const double start = copy->start(), size = copy->end() - start;
    for (double& knot : copy->knots) knot = std::lerp(stretch.from.t, stretch.to.t, (knot - start) / size);
    return copy;
}

/// The next control point goes along, so it keeps its direction there.
void moveEnd(zq_spline& curve, bool isLast, const Point& to) {
    const int last = curve.cvCount() - 1;
    const Point from = pointAt(curve, isLast ? curve.end() : curve.start());
    for (int i = 0; i < (last > 2 ? 2 : 1); ++i) {
        double* const cv = curve.cv(isLast ? last - i : i);
        for (const int c : {0, 1}) cv[c] += (to[c] - from[c]) * curve.weightOf(cv);
    }
    zq_boxdel(&curve);
}

/// No longer than that, in space.
bool isCrumb(const zq_spline& curve, const zq_surface& surface, double most) {
    qxLinear::Point places[3];
    for (const int i : {0, 1, 2}) {
        const Point uv = pointAt(curve, std::lerp(curve.start(), curve.end(), i / 2.));
        places[i] = nurbs::pointAt(surface, uv[0], uv[1]);
    }
    return qxLinear::distance(places[0], places[1]) + qxLinear::distance(places[1], places[2]) <= most;
}

/// What runs beside the other one is laid, the rest is left.
void divide(const UvCutter& cutter, const std::vector<Stretch>& stretches, const UvCutter& other,
            const zq_surface& surface, double most, std::vector<UvCutter>& laid,
            std::vector<UvCutter>& left) {
    const zq_spline& whole = *cutter.curve;
    const Stretch* before = nullptr;
    const auto leave = [&](double from, double to, const Stretch* next) {
        ZqOwned<zq_spline> rest(to > from ? zq_bs_trim(from, to, &whole) : nullptr);
        if (!rest || isCrumb(*rest, surface, most)) return;
        if (before) moveEnd(*rest, false, pointAt(*other.curve, before->to.onOther));
        if (next) moveEnd(*rest, true, pointAt(*other.curve, next->from.onOther));
        left.push_back(partOf(cutter, std::move(rest)));
    };
    for (const Stretch& its : stretches) {
        leave(before ? before->to.t : whole.start(), its.from.t, &its);
        if (auto copy = copyOf(*other.curve, its))
            laid.push_back({std::move(copy), false, {}, cutter.number, cutter.tolerance});
        before = &its;
    }
    leave(before->to.t, whole.end(), nullptr);
}

}  // namespace

void runTogether(std::vector<UvCutter>& cutters, const zq_surface& surface, double most) {
    std::vector<std::vector<size_t>> neighbours(cutters.size());
    forNeighbours(cutters, reachAmong(cutters, &surface, most), [&](size_t i, size_t j) {
        const auto [first, second] = std::minmax(i, j);
        if (!cutters[second].isBoundary && cutters[first].number != cutters[second].number)
            neighbours[second].push_back(first);
    });
    std::vector<UvCutter> all;
    std::vector<size_t> firstOf;  // a cutter's parts among all
    for (size_t i = 0; i < cutters.size(); ++i) {
        firstOf.push_back(all.size());
        std::vector<UvCutter> rest, laid;
        rest.push_back(std::move(cutters[i]));
        std::ranges::sort(neighbours[i]);
        for (const size_t neighbour : neighbours[i])
            for (size_t other = firstOf[neighbour]; other < firstOf[neighbour + 1]; ++other) {
                std::vector<UvCutter> left;
                for (UvCutter& its : rest) {
                    const auto stretches = Beside(its, all[other], surface, most).stretches();
                    if (stretches.empty())
                        left.push_back(std::move(its));
                    else
                        divide(its, stretches, all[other], surface, most, laid, left);
                }
                rest = std::move(left);
            }
        std::ranges::move(rest, std::back_inserter(all));
        std::ranges::move(laid, std::back_inserter(all));
    }
    cutters = std::move(all);
}

}  // namespace uvnet
