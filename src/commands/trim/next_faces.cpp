/*
 * Hands curves that stand on a surface from an input that no longer draws there to one that has
 * newly come. The caller holds the curves grouped by input, with `counts` telling how many belong
 * to which. This is unfolded to one input number per curve, successors are sought, claims that
 * clash are dropped, and then curves and counts are folded back together. Neither list is written
 * before that last step, so the early returns leave both as they were.
 */
#include "commands/trim/next_faces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <utility>

#include "commands/command.h"
#include "commands/directions.h"
#include "commands/drawn_sources.h"
#include "commands/surfaces/drawn_on_each.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

constexpr double kNear = 1e-4;  ///< of the domain

nurbs::UvPoint placeOn(const zq_spline& curve, double share) {
    double uv[4] = {};
    zq_eval_bs_0(std::lerp(curve.start(), curve.end(), share), &curve, uv);
    return {uv[0], uv[1]};
}

/// From border to border, or round what closes.
bool runsAcross(const zq_spline& curve, const nurbs::UvDomain& domain) {
    const nurbs::UvPoint from = placeOn(curve, 0), to = placeOn(curve, 1);
    const auto isOnBorder = [&](const nurbs::UvPoint& at) {
        // A direction that closes has no border. With a domain from 0 to 10 `near` is 0.001, so
        // 9.9995 is on the border and 9.99 isn't.
        const auto isOn = [&](int d) {
            const double near = kNear * domain.size(d);
            return !domain.closes(d) && (at[d] < domain.start(d) + near || at[d] > domain.end(d) - near);
        };
        return isOn(0) || isOn(1);
    };
    const auto goesRound = [&](int d) {
        return domain.closes(d) &&
               std::abs(std::abs(to[d] - from[d]) - domain.size(d)) < kNear * domain.size(d);
    };
    return goesRound(0) || goesRound(1) || (isOnBorder(from) && isOnBorder(to));
}

/// In the middle of the curve, across it. 0 where it encloses nothing.
nurbs::UvPoint wayInside(const zq_spline& curve, CosInside inside) {
    if (inside == CosInside::Unknown) return {0, 0};
    // A short chord round the middle, turned by a quarter: a curve along +u gives a way towards
    // greater v for Left, and the opposite for the other side.
    const nurbs::UvPoint from = placeOn(curve, 0.49), to = placeOn(curve, 0.51);
    const double side = inside == CosInside::Left ? 1 : -1;
    return {side * (from[1] - to[1]), side * (to[0] - from[0])};
}

/// Parts are shares of the curve, which still runs as its former input did.
void passParts(MO_Curve_on_Surface* curve, const SourceStep& from, const SourceStep& to) {
    if (!from.isKnown() || !to.isKnown()) return;
    const double start = curve->spline->start(), length = curve->spline->end() - start;
    const auto passed = [&](double share) {
        // From share to parameter, to share of the former input, and back by way of the next one.
        // On a curve from 0 to 10, with 0 to 4 before and 4 to 10 now, 0.2 is at 2, half of the
        // former input, so it goes to 7, which is 0.7.
        const double ofInput =
            (start + share * length - from.formerStart) / (from.formerEnd - from.formerStart);
        return (std::lerp(to.formerStart, to.formerEnd, ofInput) - start) / length;
    };
    MO_cmd_move_parts({curve}, [&](MO_CmdContact& place) {
        place.min = passed(place.min), place.max = passed(place.max);
        place.value = start + std::midpoint(place.min, place.max) * length;
    });
}

}  // namespace

void MO_pass_to_next_faces(const zq_surface& ground, const UvCurves& now, const std::vector<size_t>& inputs,
                           const std::vector<size_t>& windows, const std::vector<SourceStep>& courses,
                           std::vector<Output<MO_Curve_on_Surface*>>& standing,
                           std::vector<int32_t>& counts) {
    const size_t known = std::accumulate(counts.begin(), counts.end(), size_t{0});
    if (windows.size() != counts.size() || known != standing.size() || known == 0) return;
    // Counts of 2, 0, 1 unfold to 0, 0, 2.
    std::vector<size_t> inputOf;  // of each that stands
    for (size_t input = 0; input < counts.size(); ++input)
        inputOf.insert(inputOf.end(), counts[input], input);
    const auto isDrawn = [&](size_t input) { return std::ranges::find(inputs, input) != inputs.end(); };
    // `i` counts along `now` and `inputs`, whereas `counts` and `windows` go by input number.
    const auto hasComeTo = [&](size_t i) {
        return counts[inputs[i]] == 0 && windows[inputs[i]] != DrawnOnEach::kNoWindow;
    };
    std::vector<size_t> come;
    for (size_t i = 0; i < now.size(); ++i)
        if (hasComeTo(i)) come.push_back(i);
    if (come.empty()) return;

    const nurbs::UvDomain domain(ground);
    std::vector<std::optional<size_t>> nextOf(standing.size());
    const auto isTaken = [&](size_t next) { return std::ranges::find(nextOf, next) != nextOf.end(); };
    for (size_t i = 0; i < standing.size(); ++i) {
        const MO_Curve_on_Surface* const its = standing[i];
        if (!isDrawn(inputOf[i]) && MO_cos_is_trim_boundary(its) && DAG_is_ground_inside(its)) {
            // All of the ground lay beside the tool: whatever of that comes first goes on as it.
            const auto next = std::ranges::find_if(come, [&](size_t next) {
                // Without `isTaken` two curves could claim the same one, and the check for a
                // single claim below would then drop both.
                return windows[inputs[next]] == windows[inputOf[i]] && !isTaken(next);
            });
            if (next != come.end()) nextOf[i] = *next;
            continue;
        }
        if (isDrawn(inputOf[i]) || !MO_cos_is_trim_boundary(its) || DAG_is_curve_waiting(its) ||
            !runsAcross(*its->spline, domain))
            continue;
        const nurbs::UvPoint way = wayInside(*its->spline, MO_cos_inside(its));
        const auto goesOnAs = [&](size_t next) {
            const nurbs::UvPoint other = wayInside(*now[next].spline, now[next].sides.inside);
            // A positive product means that both enclose the same side. An unknown side gives 0, 0
            // and so fits nothing.
            return windows[inputs[next]] == windows[inputOf[i]] &&
                   way[0] * other[0] + way[1] * other[1] > 0 && runsAcross(*now[next].spline, domain);
        };
        // Where two fit, nothing tells which is meant, and the curve stays with its input.
        if (std::ranges::count_if(come, goesOnAs) == 1) nextOf[i] = *std::ranges::find_if(come, goesOnAs);
    }
    for (size_t i = 0; i < standing.size(); ++i) {
        if (!nextOf[i] || std::ranges::count(nextOf, nextOf[i]) != 1) continue;
        const size_t former = std::exchange(inputOf[i], inputs[*nextOf[i]]);
        if (courses.size() == counts.size()) passParts(standing[i], courses[former], courses[inputOf[i]]);
    }
    std::vector<size_t> order(standing.size());
    std::iota(order.begin(), order.end(), size_t{0});
    // Brings the curves of an input together again, in their former order: if the first of 0, 0, 2
    // has gone to 1, the second now comes before it, and the counts are 1, 1, 1.
    std::ranges::stable_sort(order, {}, [&](size_t i) { return inputOf[i]; });
    const std::vector<Output<MO_Curve_on_Surface*>> before = standing;
    std::ranges::transform(order, standing.begin(), [&](size_t i) { return before[i]; });
    std::ranges::fill(counts, 0);
    for (const size_t input : inputOf) ++counts[input];
}
