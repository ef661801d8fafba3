// What is one curve in space, and comes in pieces where a seam cuts it.
#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <map>
#include <numeric>
#include <unordered_set>

#include "commands/curve_courses.h"
#include "commands/drawn_curves.h"
#include "commands/history.h"
#include "commands/standing_results.h"
#include "geometry/trims/loose_ends.h"
#include "geometry/trims/selectors.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

using qxLinear::Vector;

namespace {

/// For each curve the first one of its ring: what goes on as it, also behind a seam.
std::vector<size_t> ringsOf(const std::vector<const zq_spline*>& curves, const CurveGround& ground) {
    const auto isSame = [&](const nurbs::UvPoint& p, const nurbs::UvPoint& q) {
        const double across[] = {std::abs(p[0] - q[0]), std::abs(p[1] - q[1])};
        // Ends over half the ground apart in one direction are taken to lie on either side of a
        // seam.
        const auto isBehindSeam = [&](int c) { return across[c] > ground.size(c) / 2; };
        const bool goesOver = isBehindSeam(0) || isBehindSeam(1);  // each part was fitted by itself there
        // Across a seam the other direction gets ten times the tolerance. Ends that differ by
        // 0.005 of the size in v are the same if u jumps over the seam, but not if they lie side
        // by side, where 0.001 is the limit.
        for (const int c : {0, 1})
            if (ground.distance(p[c], q[c], c) >
                (goesOver && !isBehindSeam(c) ? 0.01 : 1e-3) * ground.size(c))
                return false;
        return true;
    };
    // Each curve starts as its own ring, and joined rings take the lowest number among them. If 2
    // meets both 0 and 1, it first becomes 0, and then 1 becomes 0 as well.
    std::vector<size_t> first(curves.size());
    std::iota(first.begin(), first.end(), size_t{0});
    std::vector<std::pair<size_t, UvEnds>> open;
    for (size_t i = 0; i < curves.size(); ++i) {
        const UvEnds ends = MO_uv_ends_of(*curves[i]);
        // A curve that closes in itself is a whole ring already and takes no part in the joining.
        if (ends[0] != ends[1]) open.emplace_back(i, ends);
    }
    for (const auto& [i, ends] : open)
        for (const auto& [j, others] : open) {
            if (j >= i || first[i] == first[j]) continue;
            const auto meets = [&, &its = others](const nurbs::UvPoint& end) {
                return isSame(end, its[0]) || isSame(end, its[1]);
            };
            if (!meets(ends[0]) && !meets(ends[1])) continue;
            const auto [low, high] = std::minmax(first[i], first[j]);
            // `minmax` gives references into `first`, which `replace` is about to overwrite: the
            // values have to be copied before.
            std::ranges::replace(first, size_t{high}, size_t{low});
        }
    return first;
}

/// How far two rings lie apart: where the parts of the first are, seen from the nearest ones of the other.
double farBetween(const std::vector<CurveCourse>& ring, const std::vector<CurveCourse>& other) {
    double sum = 0;
    for (const CurveCourse& part : ring) {
        double least = HUGE_VAL;
        for (const CurveCourse& its : other) least = std::min(least, part.middleFrom(its));
        sum += least;
    }
    // The mean over the parts of the first ring, so it isn't symmetric, and that ring must not be
    // empty.
    return sum / static_cast<double>(ring.size());
}

// Each part counts the same, however long it is.
Vector middleOf(const std::vector<CurveCourse>& ring) {
    Vector sum;
    for (const CurveCourse& part : ring) sum += Vector(part.centre());
    return sum / double(ring.size());
}

/// Rings move together, maybe to where another one of them was: they are compared without their common step.
void layOnto(const std::vector<std::vector<CurveCourse>>& before,
             std::vector<std::vector<CurveCourse>>& rings) {
    // Both lists must be equally long, though not in matching order, since only the mean step
    // counts. Rings at 0 and 10 that went to 10 and 20 are moved back by 10; otherwise the first
    // would be taken for the one that stood at 10.
    Vector back;
    for (size_t i = 0; i < rings.size(); ++i) back += middleOf(before[i]) - middleOf(rings[i]);
    back /= double(rings.size());
    for (std::vector<CurveCourse>& ring : rings)
        for (CurveCourse& part : ring) part = part.moved(back);
}

/// What waits lies where its ring has been, and maybe another one is there now. Its readers tell whose it is.
void joinWaiting(const CurveOutputs& outputs, std::vector<size_t>& rings) {
    std::vector<std::vector<MO_Command*>> readers;
    for (const MO_Curve_on_Surface* output : outputs) readers.push_back(MO_cmd_users(output, NodeUse::Read));
    for (size_t i = 0; i < outputs.size(); ++i) {
        // Only waiting curves change their ring, and they take it from drawn ones, so the order of
        // the loop doesn't matter. With one reader in common with one curve and two with another,
        // the latter's ring wins; without a common reader the ring stays as it was.
        if (!DAG_is_curve_waiting(outputs[i])) continue;
        const auto isShared = [&](const MO_Command* its) {
            return std::ranges::find(readers[i], its) != readers[i].end();
        };
        std::ptrdiff_t most = 0;
        for (size_t j = 0; j < outputs.size(); ++j) {
            if (DAG_is_curve_waiting(outputs[j])) continue;
            const std::ptrdiff_t count = std::ranges::count_if(readers[j], isShared);
            if (count > most) most = count, rings[i] = rings[j];
        }
    }
}

/// Over the silhouette of a tube two rings are one. Each is still what enclosed a region of its own when that was picked. Answers which
/// curves lie in such a ring.
std::vector<bool> partAsPicked(const CurveOutputs& outputs, std::vector<size_t>& rings) {
    // The grouping as it was is still asked for while `rings` is being rewritten.
    const std::vector<size_t> before = rings;
    std::vector<const trim_selector*> regions;
    for (const MO_Curve_on_Surface* output : outputs) regions.push_back(MO_trim_picked_within(output));
    // Answers the number of outputs if there is none.
    const auto firstOf = [&](auto isOne) {
        size_t i = 0;
        while (i < outputs.size() && !isOne(i)) ++i;
        return i;
    };
    std::vector<bool> areOne(outputs.size(), false);
    for (size_t i = 0; i < outputs.size(); ++i) {
        const bool isWaiting = DAG_is_curve_waiting(outputs[i]);
        // A drawn curve looks only at drawn ones of its ring, a waiting one also at those that
        // wait.
        const auto isBeside = [&](size_t j) {
            return before[j] == before[i] && regions[j] && (isWaiting || !DAG_is_curve_waiting(outputs[j]));
        };
        // A curve without a region of its own goes with the first one beside it that has one. If
        // there is none, its ring stays.
        const size_t known = regions[i] ? i : firstOf(isBeside);
        if (known == outputs.size()) continue;
        const auto isOfRegion = [&](size_t j) { return regions[j] == regions[known]; };
        const size_t standing = firstOf([&](size_t j) {
            return isOfRegion(j) && !DAG_is_curve_waiting(outputs[j]) && (isWaiting || isBeside(j));
        });
        // The ring is now named by the first drawn curve of that region. Two drawn curves in ring
        // 0 with different regions get the rings 0 and 1, and both are marked as lying in one.
        // Only a waiting curve can find no drawn one; it then takes the first of its region, which
        // is at least `known` itself.
        rings[i] = standing < outputs.size() ? standing : firstOf(isOfRegion);
        areOne[i] = firstOf([&](size_t j) { return isBeside(j) && !isOfRegion(j); }) < outputs.size();
    }
    return areOne;
}

/// Others of its ring may have come since.
bool isPickedBeside(const MO_Curve_on_Surface* curve) {
    return MO_cos_is_trim_boundary(curve) && MO_is_trim_picked_beside(curve);
}

}  // namespace

std::vector<DrawnRing> MO_rings_over_seams(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                                           const std::vector<CosSides>& sides, const CurveOutputs& outputs) {
    // The outputs are dereferenced from here on, so a single null one means no answer.
    if (curves.size() + outputs.size() < 4 || !std::ranges::all_of(outputs, &CurveOutputs::value_type::value))
        return {};
    const CurveGround ground(surface);
    if (!ground.closesAnywhere()) return {};
    std::vector<const zq_spline*> standing;
    for (const MO_Curve_on_Surface* output : outputs) standing.push_back(output->spline);
    const std::vector<size_t> now = ringsOf({curves.begin(), curves.end()}, ground);
    std::vector<size_t> before = ringsOf(standing, ground);
    joinWaiting(outputs, before);
    const std::vector<bool> areOne = partAsPicked(outputs, before);
    // Ordered by the lowest number in each ring. The two maps count in different lists, new curves
    // and outputs, so equal keys don't mean the same ring.
    std::map<size_t, DrawnRing> rings, former;
    for (size_t i = 0; i < now.size(); ++i) rings[now[i]].parts.push_back(i);
    for (size_t i = 0; i < before.size(); ++i) former[before[i]].standing.push_back(outputs[i]);
    const bool haveMet = std::ranges::find(areOne, true) != areOne.end();
    // Fewer rings than curves means that one comes in several parts. Three new curves in two
    // rings, where two outputs stood as two, are cut and go on; two in two rings, before and
    // after, are left to the plain comparison.
    const bool areCut = haveMet || rings.size() < curves.size() || former.size() < outputs.size();
    if (!areCut || std::max(rings.size(), former.size()) < 2) return {};

    std::vector<DrawnRing> all;
    std::vector<std::vector<MO_Curve_on_Surface*>> old;
    std::vector<std::vector<CurveCourse>> courses, oldCourses;
    for (auto& [first, ring] : rings) {
        courses.emplace_back();
        for (const size_t part : ring.parts) courses.back().emplace_back(*curves[part], ground);
        all.push_back(std::move(ring));
    }
    for (auto& [first, ring] : former) {
        oldCourses.emplace_back();
        // Drawn curves come first, as the ring is measured by them. A waiting one is measured only
        // where nothing else is there, so that no former ring is without a course.
        std::ranges::stable_partition(ring.standing, std::not_fn(DAG_is_curve_waiting));
        for (const MO_Curve_on_Surface* its : ring.standing)
            if (!DAG_is_curve_waiting(its) || oldCourses.back().empty())
                oldCourses.back().emplace_back(*its->spline, ground);
        // Both partitions are stable, and the later one decides: first come boundaries picked
        // beside, then other boundaries, then the rest. Below, the first one speaks for the whole
        // ring, in its wall and in where it was picked.
        std::ranges::stable_partition(ring.standing, MO_cos_is_trim_boundary);
        std::ranges::stable_partition(ring.standing, isPickedBeside);
        old.push_back(std::move(ring.standing));
    }
    std::vector<int> matches(all.size(), -1);
    std::vector<bool> isTaken(old.size());
    // Only equal numbers of rings can be laid onto each other. Where rings have met, distances are
    // also taken from the place of picking, and moved courses wouldn't fit those.
    if (courses.size() == oldCourses.size() && !haveMet) layOnto(oldCourses, courses);
    const auto far = [&](size_t i, size_t j) {
        // Where rings have met, one with a picked region is sought from where it was picked, by
        // the nearest of the new parts. Otherwise the courses are compared.
        if (!haveMet || !MO_trim_picked_within(old[j][0])) return farBetween(courses[i], oldCourses[j]);
        double least = HUGE_VAL;
        for (const size_t part : all[i].parts)
            least = std::min(least, MO_trim_picked_from(old[j][0], *curves[part]));
        return least;
    };
    // Pairs on the same wall come first. The second round goes on with the same `matches` and
    // `isTaken`, and lets the wall go.
    MO_match_nearest(matches, isTaken, far, [&](size_t i, size_t j) {
        return MO_cos_sides(old[j][0]).areOnWallOf(sides[all[i].parts[0]]);
    });
    MO_match_nearest(matches, isTaken, far, [](size_t, size_t) { return true; });
    for (size_t i = 0; i < all.size(); ++i)
        if (matches[i] >= 0) all[i].standing = std::move(old[matches[i]]);
    // A former ring that found no match is put behind what the nearest new one has already, so the
    // match keeps its place in front.
    for (size_t j = 0; j < old.size(); ++j) {  // two that have become one
        if (isTaken[j]) continue;
        size_t nearest = 0;
        for (size_t i = 1; i < all.size(); ++i)
            if (far(i, j) < far(nearest, j)) nearest = i;
        all[nearest].standing.insert(all[nearest].standing.end(), old[j].begin(), old[j].end());
    }
    // A ring with too few curves takes the first surplus one of a ring with too many. With two
    // parts and one standing it takes one from a ring with one part and three standing, unless
    // somebody has built on that one. A ring with nothing at all takes it even then.
    for (DrawnRing& ring : all)  // one that has become two
        for (DrawnRing& other : all)
            while (ring.standing.size() < ring.parts.size() && other.standing.size() > other.parts.size() &&
                   (ring.standing.empty() || !MO_are_built_on({other.standing[other.parts.size()]}))) {
                ring.standing.push_back(other.standing[other.parts.size()]);
                other.standing.erase(other.standing.begin() + std::ptrdiff_t(other.parts.size()));
            }
    return all;
}

void MO_follow_rings(const zq_surface& surface, const std::vector<DrawnRing>& rings,
                     const std::vector<zq_spline*>& curves, const std::vector<CosSides>& sides,
                     CurveOutputs& outputs) {
    // One place for each new curve, null until a ring fills it.
    CurveOutputs ordered(curves.size());
    std::unordered_set<const MO_Curve_on_Surface*> found;
    for (const DrawnRing& ring : rings) {
        std::vector<zq_spline*> its;
        std::vector<CosSides> itsSides;
        for (const size_t part : ring.parts) its.push_back(curves[part]), itsSides.push_back(sides[part]);
        // With three parts and five standing, the first three are compared, and the last two end
        // up behind the new curves. This is why the order within `standing` matters.
        const size_t count = std::min(ring.parts.size(), ring.standing.size());
        CurveOutputs own(ring.standing.begin(), ring.standing.begin() + std::ptrdiff_t(count));
        MO_follow_drawn(surface, its, itsSides, own);
        for (size_t i = 0; i < std::min(ring.parts.size(), own.size()); ++i)
            found.insert(ordered[ring.parts[i]].value = own[i].value);
    }
    // What no ring has placed follows in its former order, so no standing output is lost.
    std::ranges::copy_if(outputs, std::back_inserter(ordered),
                         [&](MO_Curve_on_Surface* output) { return !found.contains(output); });
    outputs = std::move(ordered);
}
