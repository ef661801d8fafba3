/*
 * Makes closed sections run the same way round and begin at places that go together. Directions
 * are settled first, each against the section before it, since the starts are compared along the
 * way round. Then the rings are tidied, and either handed on as unlike or lined up one by one
 * outwards from a leader, each with its neighbour that is already done. Sections are changed in
 * place, so a SectionRing made before such a change no longer fits its curve and has to be made
 * again.
 */
#include "shapes/chains/turned_alike.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/transform.h"
#include "shapes/chains/arcs_beside.h"
#include "shapes/chains/chains.h"
#include "shapes/chains/corners_beside.h"
#include "shapes/chains/paired_corners.h"
#include "shapes/chains/section_ring.h"
#include "shapes/chains/unlike_rings.h"
#include "shapes/chains/whole_arcs.h"
#include "shapes/curves/seams.h"
#include "shapes/curves/segments.h"

using nurbs::pointAt;
using qxLinear::Point;
using qxLinear::Vector;

Vector MC_turned_along(const Vector& v, Vector from, Vector to) {
    if (!from.normalize() || !to.normalize()) return v;
    const Vector axis = cross(from, to);
    const double cosine = dot(from, to);
    // Parallel directions need no turn, and opposite ones name no axis and would divide by 0
    // below: both leave v as it is.
    if (!(axis.length() > 1e-12) || !(cosine > -1 + 1e-9)) return v;
    // Rodrigues' rotation without angles, as the length of `axis` is the sine. From x to y the
    // axis is z and the cosine 0, so x becomes z cross x, which is y.
    return v * cosine + cross(axis, v) + axis * (dot(axis, v) / (1 + cosine));
}

void MC_begin_at(zq_spline& ring, double t) {
    // Drawn in the same place, give or take what rounding and a search leave.
    constexpr double kSame = 1e-6;
    const double length = ring.end() - ring.start();
    // Leaves the ring alone at its ends and beyond them, so callers may pass a start that is
    // already right.
    if (!(t - ring.start() > kSame * length && ring.end() - t > kSame * length)) return;
    if (ring.form == ZQ_FORM_OPEN) zq_set_form_bs_value(&ring, ZQ_FORM_CLOSED);
    MO_bs_move_seam(&ring, t);
}

namespace {

/// A circle that is drawn in such arcs as the ring beside it, or in even ones: others would pass it at uneven speeds.
void takeArcsOf(zq_spline& section, const SectionRing::Circle& circle, const SectionRing& beside) {
    // Both lists begin at 0 and lack the 1, which is added below. The joints may come back empty
    // where there are too many, hence the test.
    std::vector<double> ends = beside.circle() ? beside.joints() : std::vector{0., 0.25, 0.5, 0.75};
    constexpr size_t kMost = 16;
    if (ends.empty() || ends.size() > kMost) return;
    ends.push_back(1);
    if (auto arcs = circle.inArcs(pointAt(section, section.start()), ends)) {
        zq_spline* made = arcs.release();
        // Puts the new curve into the caller's section, so pointers to that section still hold.
        zq_bs_transfer(&made, &section);
    }
}

/// The one before has corners, too, or neither has.
void beginLike(zq_spline& section, const zq_spline& last, RingPairs pairs) {
    const SectionRing before(last, pairs), ring(section, pairs);
    const Carry carried = MC_carry_between(before, ring);
    const RingBeside beside = MC_carried_beside(before, carried);
    if (const auto circle = ring.circle()) {
        takeArcsOf(section, *circle, before);
        // Measured on a new SectionRing, because `ring` still has the samples from before the arcs
        // were drawn.
        const double angle = SectionRing(section, pairs).turnLike(*circle, beside);
        // A circle is turned instead of getting another start: that would shift its joints away
        // from the shares they were just given.
        if (std::abs(angle) > 1e-9) zq_rotate(&section, circle->centre.data(), circle->axis.data(), angle);
        return;
    }
    if (!ring.corners().empty()) return MC_begin_at(section, ring.cornerBeside(before, carried));
    const double start = ring.startLike(beside);
    MC_begin_at(section, pairs == RingPairs::ByParameter
                             ? MC_knot_near(section, MC_start_beside_arcs(last, section, start))
                             : start);
}

/// Seen along the way from one to the other. Rings that are level with each other, or lie in one place, are compared directly.
bool runOpposite(const SectionRing& before, const SectionRing& section) {
    constexpr double kLevel = 0.1;
    const Vector way = section.middle() - before.middle();
    const auto along = [&](const SectionRing& ring) {
        const double size = ring.area().length() * way.length();
        return size > 0 ? dot(ring.area(), way) / size : 0;
    };
    const double a = along(before), b = along(section);
    // In a bend of 120 degrees both areas lean 60 degrees from the way, so a and b are 0.5 and the
    // rings agree, though their areas alone give cos 120 = -0.5 and would seem opposite.
    if (std::min(std::abs(a), std::abs(b)) > kLevel) return a * b < 0;
    return dot(before.area(), section.area()) < 0;
}

/// Neighbours of which one is turned against the other.
bool areTurned(const zq_spline* before, const zq_spline* section) {
    // By length, as seenCorners() needs the ways that only such rings have.
    const SectionRing beside(*before, RingPairs::ByLength), ring(*section, RingPairs::ByLength);
    return MC_are_turned(beside.seenCorners(MC_carry_between(beside, ring)),
                         ring.seenCorners(std::identity()));
}

bool isClosed(const zq_spline* curve) {
    return zq_q_bs_clsd(curve) != 0;
}

}  // namespace

bool MC_sections_run_opposite(const zq_spline& before, const zq_spline& section) {
    if (isClosed(&before) && isClosed(&section))
        return runOpposite(SectionRing(before), SectionRing(section));
    return MC_curves_run_opposite(&before, &section);
}

void MC_turn_alike(std::span<zq_spline* const> sections) {
    // Each is compared with one that may just have been reversed, so the direction of the first
    // passes down the whole row.
    for (size_t i = 1; i < sections.size(); ++i)
        if (MC_sections_run_opposite(*sections[i - 1], *sections[i])) zq_bs_dir_rev(sections[i]);
    if (std::ranges::all_of(sections, isClosed)) MC_begin_alike(sections);
}

void MC_begin_alike(std::span<zq_spline* const> rings, RingPairs pairs) {
    std::vector<zq_spline*> sized;
    std::ranges::copy_if(rings, std::back_inserter(sized),
                         [](const zq_spline* ring) { return !SectionRing(*ring).isPoint(); });
    if (sized.empty()) return;
    // Kept before the tidying below, which may move the start of the first ring.
    const Point start = pointAt(*sized[0], sized[0]->start());
    for (zq_spline* ring : sized) {
        zq_spline* moving = MC_without_rests(*ring);  // a side of no length would take no parameters
        zq_bs_transfer(&moving, ring);
        MC_join_arcs(*ring), MC_begin_at_joint(*ring);
    }
    MC_pass_evenly(sized);
    std::vector<size_t> counts;  // of corners
    for (const zq_spline* ring : sized) counts.push_back(SectionRing(*ring).corners().size());
    // Rings can be paired corner by corner only if all have the same number and no neighbours are
    // turned against each other. beginLike() counts on both.
    if (std::ranges::count(counts, counts[0]) < std::ssize(counts) ||
        (counts[0] > 0 && std::ranges::adjacent_find(sized, areTurned) != sized.end()))
        return MC_bring_unlike_together(sized);

    size_t leader = 0;
    if (counts[0] > 0) {
        const auto first =
            std::ranges::find_if(sized, [](const zq_spline* ring) { return MC_begins_at_corner(*ring); });
        if (first != sized.end())
            leader = first - sized.begin();
        else
            MC_begin_at(*sized[0], SectionRing(*sized[0]).corners()[0]);
        pairs = RingPairs::ByParameter;  // these have their ways in them
    } else if (double t = 0; distance(start, pointAt(*sized[0], sized[0]->start())) > ZQ_tol_dist &&
                             zq_cls_pt_bs(sized[0], start.data(), &t) == 1) {
        MC_begin_at(*sized[0], t);
    }
    // With leader 2 of five rings this does 3 and 4, then 1 and 0. `i - step` is the neighbour
    // nearer to the leader, which is already in place.
    for (const int step : {1, -1})
        for (size_t i = leader + step; i < sized.size(); i += step)  // below 0 it wraps round
            beginLike(*sized[i], *sized[i - step], pairs);
}

// Needs at least one ring, and all must run the same way round, as nothing is reversed here.
void MC_begin_evenly(std::span<zq_spline* const> rings) {
    if (const std::vector<double> corners = SectionRing(*rings[0]).corners(); !corners.empty())
        MC_begin_at(*rings[0], corners[0]);
    for (size_t i = 1; i < rings.size(); ++i) {
        // Made anew on each pass, since the ring before has just been given another start.
        const SectionRing before(*rings[i - 1], RingPairs::ByLength), ring(*rings[i], RingPairs::ByLength);
        MC_begin_at(*rings[i], ring.startLike(MC_carried_beside(before, MC_carry_between(before, ring))));
    }
}
