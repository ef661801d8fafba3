/*
 * Matches newly computed curves on a surface with the curve objects that stood there before, so
 * that whatever is built on an object goes on with the fitting new shape. The answer is given by
 * order: entry i of the outputs takes curves[i], an empty entry means that no former curve was
 * found for it, and what lies behind the last new curve is left over. MO_follow_inputs does this
 * input by input: it matches by place, moves the stretches that others use, then swaps in curves
 * that are read or trimmed along. Leftovers that must not go are noted in DrawnOfInputs::waiting,
 * and letWait puts them back into the list once the counts are those of the new curves.
 */
#include "commands/drawn_curves.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>
#include <unordered_map>
#include <unordered_set>

#include "commands/curve_courses.h"
#include "commands/directions.h"
#include "commands/fillets/parted_edges.h"
#include "commands/history.h"
#include "commands/places_on.h"
#include "commands/standing_results.h"
#include "commands/trim/divided_piece.h"
#include "commands/trim/trim_surface.h"
#include "construction/dependence.h"
#include "geometry/trims/selectors.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "universe/universe.h"

using qxLinear::Vector;

namespace {

using Ground = CurveGround;
using Course = CurveCourse;

/// What is drawn now may go on as what was there before. Who has closed a window knows insides that a projection onto upright walls can't
/// tell.
bool mayBe(const CosSides& now, const CosSides& before) {
    // The test runs one way: an unknown inside is forgiven for what is drawn now, while a known
    // one has to pass areOnWallOf.
    return now.areOnWallOf(before) || (now.wall == before.wall && now.inside == CosInside::Unknown);
}

/// What is enclosed lies on the same side of both lines, whichever way they run. Rings have none.
bool doFaceAlike(const Ground& ground, const Course& now, CosInside inside, const Course& before,
                 CosInside formerInside) {
    if (inside == CosInside::Unknown || formerInside == CosInside::Unknown) return true;
    // Two lines that run against each other and also have their insides on different hands enclose
    // the same side: a product of -1 times -1 gives 1, which passes.
    const double along = dot(now.way(), before.way()) * (inside == formerInside ? 1 : -1);
    // The limit is slightly below zero so that lines about square to each other pass, since the
    // sign of their product would be down to rounding.
    return along > -ground.slack() * ground.slack();
}

/// From the middle of these to the middle of as many others.
Vector commonStep(const std::vector<Course>& from, const std::vector<Course>& to) {
    // Both lists must be equally long and not empty, as the sum is divided by their size. Which
    // one is paired with which does not matter, because the sum of the differences is the same in
    // whatever order they stand.
    Vector sum;
    for (size_t i = 0; i < from.size(); ++i) sum += to[i].middle() - from[i].middle();
    return sum / double(from.size());
}

// Holds the former curves sorted by one number along a slanted direction, so that a search by
// place looks at a few neighbours instead of the whole list. A curve that is taken leaves the set,
// which is why no two new curves can get the same object. It keeps a reference to the ground,
// which has to outlive it.
class Standing {
 public:
    Standing(const Ground& ground, const CurveOutputs& outputs) : m_ground(ground) {
        for (MO_Curve_on_Surface* output : outputs) {
            if (!output) continue;
            const Course course(*output->spline, ground);
            m_all.emplace(course.alongAslant(), std::pair(course, output));
        }
    }
    /// Takes the one that lies where this curve does. Null when there is none.
    template <class Condition>
    MO_Curve_on_Surface* take(const Course& course, Condition mayBe) {
        return take(course, mayBe, m_ground.slack());
    }
    template <class Condition>
    MO_Curve_on_Surface* take(const Course& course, Condition mayBe, double slack) {
        const double place = course.alongAslant();
        auto nearest = m_all.end();
        double least = HUGE_VAL;
        // With a place of 10 and a slack of 0.5 the keys from 9.5 to 10.5 are looked at, both ends
        // included.
        const auto end = m_all.upper_bound(place + slack);
        for (auto at = m_all.lower_bound(place - slack); at != end; ++at) {
            const auto& [other, output] = at->second;
            // The ends decide whether a curve fits at all, while the middle ranks those that fit:
            // two arcs between the same ends are told apart by it. The condition comes last, so it
            // is asked just for a curve that would beat the best so far. On a tie the one with the
            // smaller key stays.
            if (course.endsFrom(other) > slack || course.middleFrom(other) >= least || !mayBe(*output))
                continue;
            least = course.middleFrom(other);
            nearest = at;
        }
        // Extracting takes the entry out of the set, so asking again for the same place gives
        // another curve or null.
        return nearest == m_all.end() ? nullptr : m_all.extract(nearest).mapped().second;
    }

 private:
    const Ground& m_ground;
    std::multimap<double, std::pair<Course, MO_Curve_on_Surface*>> m_all;
};

/// In the order of the new curves, where all have moved by the same: then one may lie where another one stood. Else empty.
CurveOutputs movedTogether(const Ground& ground, const std::vector<zq_spline*>& curves,
                           const std::vector<CosSides>& sides, const CurveOutputs& outputs) {
    const auto stands = [](const auto& output) { return output && !DAG_is_curve_waiting(output); };
    // One empty or waiting output is enough to give up, because the common step is the mean over
    // all of them and would be wrong with a curve that is not drawn.
    if (outputs.size() != curves.size() || !std::ranges::all_of(outputs, stands)) return {};
    std::vector<Course> now, before;
    for (const zq_spline* curve : curves) now.emplace_back(*curve, ground);
    for (const MO_Curve_on_Surface* output : outputs) before.emplace_back(*output->spline, ground);
    // The step leads from the new places back to the old ones, so that new courses are moved by it
    // and then looked up among the old.
    const Vector back = commonStep(now, before);
    // The slack grows with the way that was gone: after a step of 8 a curve may be off by 2,
    // unless the ground's own slack is larger.
    const double slack = std::max(ground.slack(), back.length() / 4);  // on bent ground they turn a little
    Standing standing(ground, outputs);
    CurveOutputs ordered;
    for (size_t i = 0; i < now.size(); ++i) {
        const auto isOnItsWall = [&](const auto& its) { return mayBe(sides[i], MO_cos_sides(&its)); };
        MO_Curve_on_Surface* const its = standing.take(now[i].moved(back), isOnItsWall, slack);
        // A single curve without a partner shows that they did not move as one, and then the whole
        // attempt is dropped rather than half used.
        if (!its) return {};
        ordered.emplace_back(its);
    }
    return ordered;
}

}  // namespace

bool MO_are_where_they_stood(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                             const std::vector<CosSides>& sides, CurveOutputs& outputs) {
    // The outputs are changed only when a former curve is found for each new one. After a false
    // they still have their old order, and the caller can go on to a looser match.
    if (outputs.size() != curves.size()) return false;
    // A single curve goes on as the single output without a look at its place, however far it has
    // moved.
    if (curves.size() < 2) return true;
    const Ground ground(surface);
    Standing standing(ground, outputs);
    CurveOutputs ordered;
    for (size_t i = 0; i < curves.size(); ++i) {
        const CosWall wall = sides[i].wall;
        const auto mayBeOnWall = [=](const MO_Curve_on_Surface& its) {
            // Curves are turned down here just for lying on the opposite wall. Where either wall
            // is unknown, the place alone decides.
            return wall == CosWall::Unknown || MO_cos_sides(&its).wall != MO_other_wall(wall);
        };
        MO_Curve_on_Surface* const its = standing.take(Course(*curves[i], ground), mayBeOnWall);
        if (!its) return false;
        ordered.emplace_back(its);
    }
    outputs = std::move(ordered);
    return true;
}

std::vector<CosSides> MO_sides_as_they_stood(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                                             std::vector<CosSides> sides, const CurveOutputs& outputs) {
    const auto isLineOnWall = [](const CosSides& its) {
        return its.inside == CosInside::Unknown && its.wall != CosWall::Unknown;
    };
    // One curve and one output make 2 and leave the sides as they are, as there is nothing to mix
    // up. The same goes where no open line has a known wall.
    if (outputs.size() + curves.size() < 3 || std::ranges::none_of(sides, isLineOnWall)) return sides;
    const Ground ground(surface);
    const auto doSomeStand = [&](bool onOtherWall) {
        Standing standing(ground, outputs);
        for (size_t i = 0; i < curves.size(); ++i) {
            if (!isLineOnWall(sides[i])) continue;
            const CosWall wall = onOtherWall ? MO_other_wall(sides[i].wall) : sides[i].wall;
            const Course course(*curves[i], ground);
            const auto isThere = [&](const MO_Curve_on_Surface& its) {
                // Standing::take measures the middle but sets no limit for it, so a bulging curve
                // between the same ends is turned down here. The sides have to be equal outright,
                // with the inside unknown on both.
                return MO_cos_sides(&its) == CosSides{sides[i].inside, wall} &&
                       course.middleFrom(Course(*its.spline, ground)) <= ground.slack();
            };
            if (standing.take(course, isThere)) return true;
        }
        return false;
    };
    // The given walls are tried first, and one line that still stands on its own wall is enough to
    // keep them. When none does, but one stands on the opposite wall, the walls of all curves are
    // switched together, so that they stay consistent with each other.
    if (!doSomeStand(false) && doSomeStand(true))
        for (CosSides& its : sides) its.wall = MO_other_wall(its.wall);
    return sides;
}

void MO_follow_drawn(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                     const std::vector<CosSides>& sides, CurveOutputs& outputs) {
    if (outputs.size() < 2 && curves.size() < 2) return;
    const Ground ground(surface);
    // The strictest guess comes first. Pieces that moved as one could each lie where a neighbour
    // stood, and the search by unmoved place below would then hand them on to the wrong ones.
    if (CurveOutputs together = movedTogether(ground, curves, sides, outputs); !together.empty()) {
        outputs = std::move(together);
        return;
    }
    Standing standing(ground, outputs);
    CurveOutputs ordered(curves.size());
    std::unordered_set<const MO_Curve_on_Surface*> found;
    for (size_t i = 0; i < curves.size(); ++i) {
        const Course now(*curves[i], ground);
        // A curve that finds nothing puts null into the set too. This does no harm, as the loop
        // over the former outputs skips null before it asks the set.
        found.insert(ordered[i].value = standing.take(now, [&](const MO_Curve_on_Surface& its) {
            const CosSides before = MO_cos_sides(&its);
            return mayBe(sides[i], before) &&
                   doFaceAlike(ground, now, sides[i].inside, Course(*its.spline, ground), before.inside);
        }));
    }
    std::vector<MO_Curve_on_Surface*> rest;
    std::vector<Course> restCourses, courses;
    for (MO_Curve_on_Surface* output : outputs)
        if (output && !found.contains(output)) {
            rest.push_back(output);
            restCourses.emplace_back(*output->spline, ground);
        }
    std::vector<size_t> open;
    for (size_t i = 0; i < curves.size(); ++i)
        if (!ordered[i]) {
            open.push_back(i);
            courses.emplace_back(*curves[i], ground);
        }
    // For each open curve the index of its partner in rest, or -1 for none. This list and isTaken
    // are carried through the passes below, which is why these run from the strict conditions to
    // the loose ones.
    std::vector<int> matches(open.size(), -1);
    std::vector<bool> isTaken(rest.size());
    // The pieces of a ring that has moved lie nearer to each other's places than to their own.
    const bool areAsMany = courses.size() == restCourses.size();
    // Pieces at 0, 10 and 20 that have moved by 9 lie at 9, 19 and 29. The first is now next to
    // the old second one, but moved back by 9 it falls on 0, its own place.
    const Vector back = areAsMany && !courses.empty() ? commonStep(courses, restCourses) : Vector();
    const auto far = [&](size_t now, size_t old) {
        const Course &its = courses[now], &other = restCourses[old];
        // The smaller of both distances counts, so that a curve which stayed while its neighbours
        // moved is recognized as well. With differing numbers there is no common step, and the
        // distance is measured on the ground instead.
        return areAsMany ? std::min(its.moved(back).from(other), its.from(other))
                         : its.fromOnGround(other, ground);
    };
    // A strip that has moved may have one side next to where the other one was. What waits comes back where there is more than what stands.
    for (const bool mayWait : {false, true})
        for (const bool mayFaceElsewhere : {false, true})
            MO_match_nearest(matches, isTaken, far, [&](size_t now, size_t old) {
                // Both indices count within the reduced lists: `open` leads back to the place
                // among the new curves, whereas `old` already belongs to rest.
                const CosSides &its = sides[open[now]], before = MO_cos_sides(rest[old]);
                return DAG_is_curve_waiting(rest[old]) == mayWait && mayBe(its, before) &&
                       (mayFaceElsewhere ||
                        doFaceAlike(ground, courses[now], its.inside, restCourses[old], before.inside));
            });
    // A sheet that is turned over shows its other side everywhere. Else nothing goes over to the other wall.
    MO_match_nearest(matches, isTaken, far, [&](size_t, size_t old) {
        const CosWall wall = MO_cos_sides(rest[old]).wall;
        // All new sides are searched here, not just those of the open curves: if one of them still
        // lies on the old curve's wall, the sheet was not turned over.
        return wall == CosWall::Unknown || std::ranges::find(sides, wall, &CosSides::wall) == sides.end();
    });
    for (size_t i = 0; i < open.size(); ++i)
        if (matches[i] >= 0) ordered[open[i]].value = rest[matches[i]];
    // What found no partner is kept behind the new curves instead of being dropped, so the list
    // can be longer than the curves. Callers tell the leftovers by their index.
    for (size_t i = 0; i < rest.size(); ++i)
        if (!isTaken[i]) ordered.emplace_back(rest[i]);
    outputs = std::move(ordered);
}

// ---- By their inputs

bool DrawnOfInputs::areKnown(const CurveOutputs& outputs) const {
    // The outputs can be divided among the inputs just when the counts add up to their number and
    // none is empty. Counts of 2 and 1 fit three outputs, of which the third belongs to the second
    // input.
    return counts.size() == inputCount && std::ranges::all_of(outputs, &CurveOutputs::value_type::value) &&
           std::accumulate(counts.begin(), counts.end(), size_t{0}) == outputs.size();
}

/// Those who make something from it. Who reads a trim edge along it reads the curve itself from then on. Trims know their curves again by
/// themselves, but for those of a piece that was divided off along this one alone.
static std::vector<Dependent*> readersOf(const MO_Curve_on_Surface* curve) {
    const Dependence* const graph = VO_getDependence();
    if (!graph || !curve) return {};
    // This is more than a question: it changes what the readers are linked to. It has to come
    // before the graph is asked, or those who read a trim edge along the curve would be missed.
    if (MO_cos_is_trim_boundary(curve)) MO_leave_trim_edges(curve->surfaceNode);
    std::vector<Dependent*> readers = graph->linkedWith(curve, DependenceLink::Reads);
    // Readers that are not commands stay in the list, as do history commands and those whose piece
    // is bounded by this curve.
    std::erase_if(readers, [=](Dependent* its) {
        const auto* command = dynamic_cast<const MO_Command*>(its);
        return command && !MO_cmd_is_history_type(command) && !MO_bounds_piece(*command, curve);
    });
    return readers;
}

/// Over the silhouette of a tube a curve lies on both walls.
static bool isAlsoOnWallOf(const CosSides& now, const CosSides& before) {
    return mayBe(now, before) || (now.wall == CosWall::Unknown && before.wall != CosWall::Unknown);
}

static bool areOverBothWalls(const std::vector<CosSides>& now, const CurveOutputs& before) {
    const auto isKnown = [](const CosSides& its) { return its.wall != CosWall::Unknown; };
    // At least one new curve has no known wall while a former one had. Without new curves the
    // answer is false.
    return !std::ranges::all_of(now, isKnown) && std::ranges::any_of(before, [=](const auto& its) {
        return its.value && isKnown(MO_cos_sides(its));
    });
}

/// A line that was thrown over the silhouette runs as its part on the wall that is met first, and goes on as that: on the other wall it
/// would change its direction. Parts on the first wall come first.
static void goOnAlongFirstWall(const std::vector<CosSides>& sides, CurveOutputs& outputs) {
    // There must be at least as many outputs as sides here, which the caller ensures by resizing.
    // Only an empty first place is filled, so no match that was already made there is undone.
    if (sides.size() < 2 || outputs[0].value || sides[0].wall == CosWall::Unknown) return;
    const auto isFromBoth = [&](const auto& its) {
        // The index is found from the element's address, so the lambda has to take a reference
        // into the list itself. With a copy the difference would be meaningless.
        const size_t i = &its - outputs.data();
        return its.value && i < sides.size() && MO_cos_sides(its) == CosSides() &&
               sides[i].wall == MO_other_wall(sides[0].wall);
    };
    const auto its = std::ranges::find_if(outputs, isFromBoth);
    // The swap leaves the place on the other wall empty, so the part there is the one that has no
    // former curve.
    if (its != outputs.end()) std::swap(outputs[0], *its);
}

/// There are sides for those that stay, and the ones behind them go. Who reads one of these, and none that stays, would lose its history:
/// it takes the place of one that nobody reads.
static void keepRead(const std::vector<CosSides>& sides, CurveOutputs& outputs) {
    const size_t count = sides.size();
    if (outputs.size() <= count) return;
    const auto end = outputs.begin() + static_cast<ptrdiff_t>(count);
    for (auto gone = end; gone != outputs.end(); ++gone) {
        const auto goesOnAlong = [&](const Dependent* reader) {
            return std::any_of(outputs.begin(), end, [=](const auto& its) {
                const std::vector<Dependent*> readers = readersOf(its);
                return std::ranges::find(readers, reader) != readers.end();
            });
        };
        // A curve without readers, or an empty entry, passes at once, as there is nobody to lose.
        // Otherwise each of its readers has to read one of the staying curves too.
        if (std::ranges::all_of(readersOf(*gone), goesOnAlong)) continue;
        const auto heir = std::find_if(outputs.begin(), end, [&](const auto& its) {
            return its.value && isAlsoOnWallOf(sides[&its - outputs.data()], MO_cos_sides(*gone)) &&
                   readersOf(its).empty();
        });
        // The heir moves behind the new curves and goes in its stead. That is acceptable because
        // nobody reads it. Without such an heir the order stays as it is.
        if (heir != end) std::swap(*heir, *gone);
    }
}

bool MO_comes_back_to_trim(const MO_Curve_on_Surface* curve) {
    return curve && DAG_is_curve_waiting(curve) && MO_has_left_trim(curve);
}

void MO_keep_trimmed_along(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                           const std::vector<CosSides>& sides, CurveOutputs& outputs) {
    if (outputs.size() <= sides.size()) return;
    const Ground ground(surface);
    // The first outputs, as many as there are sides, share their index with the curves and sides.
    // Views are used so that the swaps below work on the list itself.
    const std::span staying = std::span(outputs).first(std::min(sides.size(), outputs.size()));
    const auto isPickedBeside = [](const MO_Curve_on_Surface* curve) {
        return curve && MO_is_trimmed_along(curve->surfaceNode, curve) && MO_is_trim_picked_beside(curve);
    };
    const auto isOfTrim = [&](const auto& output) {
        return isPickedBeside(output) || MO_comes_back_to_trim(output);
    };
    for (auto& gone : std::span(outputs).subspan(staying.size())) {
        const auto isOfItsTrim = [&](const auto& output) {
            return isOfTrim(output) && output->trimStage == gone->trimStage;
        };
        // This is asked in this order because an empty entry has to be passed over before its
        // trimStage is read. One staying curve of the same stage is enough to hold the trim.
        if (!isPickedBeside(gone) || std::ranges::any_of(staying, isOfItsTrim)) continue;
        const bool comesBack = !MO_does_trim_mean_others(gone) && !readersOf(gone).empty();
        const auto isStillThere = [&](const auto& output) {
            constexpr double kClearly = 2;
            if (!comesBack || !output || DAG_is_curve_waiting(output)) return false;
            const Course now(*curves[&output - staying.data()], ground);
            // With a distance of 1 to the output's old place, a gone curve 3 away leaves the
            // output where it is, as 2 is less than 3. At 1.5 the case is not clear, and the
            // output may give way.
            return kClearly * now.from(Course(*output->spline, ground)) <
                   now.from(Course(*gone->spline, ground));
        };
        const auto mayGiveWay = [&](const auto& output) {
            // An empty place passes both tests and may be taken as well. The leftover entry is
            // then empty after the swap, which later loops have to expect.
            return !isOfTrim(output) && !isStillThere(output);
        };
        const auto isAlike = [&](const auto& output) {
            return mayGiveWay(output) && sides[&output - staying.data()].areOnWallOf(MO_cos_sides(gone));
        };
        auto heir = std::ranges::find_if(staying, isAlike);
        // A place on the same wall is preferred, but holding the trim matters more than the wall,
        // so another one that may give way is taken in need.
        if (heir == staying.end()) heir = std::ranges::find_if(staying, mayGiveWay);
        if (heir != staying.end()) std::swap(*heir, gone);
    }
}

namespace {

/// What an input makes now, and the standing curves that are going to have these shapes. Behind them stand those that are about to go.
struct StretchesOfInput {
    // The three views run side by side by index, though outputs may be longer. They own nothing,
    // so the lists behind them have to live until the stretches are laid.
    std::span<zq_spline* const> shapes;
    std::span<const CosSides> sides;
    std::span<const CurveOutputs::value_type> outputs;

    /// Over the silhouette of a tube a curve lies on both walls, and is still that of the one where it was.
    bool isOnWallOf(size_t i, const CosSides& before) const {
        // Reads the output at i without a check, so callers have to pass over empty ones first.
        const CosWall stood = MO_cos_sides(outputs[i]).wall;
        const bool isOverBoth = sides[i].wall == CosWall::Unknown && stood != CosWall::Unknown;
        return isOverBoth && before.wall != CosWall::Unknown ? stood == before.wall
                                                             : sides[i].areOnWallOf(before);
    }

    /// One that was thrown over the silhouette has been on neither wall alone, and belongs to the one that it comes to, unless another
    /// part of the source goes on as it there.
    CosSides wallOf(const MO_Curve_on_Surface* curve, double start, double end) const {
        const CosSides before = MO_cos_sides(curve);
        const size_t now = std::ranges::find(outputs, curve) - outputs.begin();
        // A curve with a known wall keeps it, and so does one that is not among those that get a
        // new shape, as there is nothing to take a wall from.
        if (before.wall != CosWall::Unknown || now >= sides.size()) return before;
        // Stretches that merely touch do not count: a shape from 0 to 1 is not there for a stretch
        // from 1 to 2.
        const bool isThere = shapes[now]->start() < end && shapes[now]->end() > start;
        const bool isElsewhere = std::ranges::find(sides, before.inside, &CosSides::inside) != sides.end();
        return !isThere && isElsewhere ? before : sides[now];
    }

    /// `toSource` tells the source's parameter for a share of a curve.
    template <class ToSource>
    void lay(const std::vector<MO_Curve_on_Surface*>& from, ToSource toSource) const {
        // Outputs behind the shapes get no new shape, so their stretches can be moved away from
        // them but none can be moved onto them.
        const size_t count = std::min(shapes.size(), outputs.size());
        MO_cmd_move_parts(from, [&](MO_CmdContact& place) {
            // Shares of different curves cannot be compared, so both ends are turned into
            // parameters of the source, which the new shapes also run by.
            const double start = toSource(place.curve, place.min), end = toSource(place.curve, place.max);
            const CosSides wall = wallOf(place.curve, start, end);
            constexpr double kRounding = 1e-9;
            std::optional<size_t> now;
            double most = 0;
            for (size_t i = 0; i < count; ++i) {
                if (!outputs[i].value || !isOnWallOf(i, wall)) continue;
                // The length that stretch and shape have in common. It is negative when they are
                // apart: then it is minus the gap, and the larger value still means the nearer
                // shape.
                const double along = std::min(end, shapes[i]->end()) - std::max(start, shapes[i]->start());
                // Others may hold as much of it as its own curve does, or as one on its own wall.
                const auto isBetter = [&](size_t other) {
                    const bool isOnWall = sides[i].wall == wall.wall;
                    return isOnWall == (sides[other].wall == wall.wall) ? outputs[i].value == place.curve
                                                                        : isOnWall;
                };
                // Lengths that differ by no more than a billionth of the stretch count as equal,
                // so that rounding does not send a stretch to a neighbour.
                const bool isAsMuch = now && std::abs(along - most) <= kRounding * (end - start);
                // As long as nothing found so far overlaps the stretch, the curve it was on
                // replaces that find, even if it is farther off.
                if (!now || (isAsMuch ? isBetter(*now) : along > most) ||
                    (most <= 0 && outputs[i].value == place.curve))
                    now = i, most = along;
            }
            // Without a fitting wall the place stays untouched, on its former curve.
            if (!now) return;
            const zq_spline& its = *shapes[*now];
            const double length = its.end() - its.start();
            // A stretch from 2 to 5 beside shapes from 0 to 3 and from 3 to 10 shares 1 with the
            // first and 2 with the second. It goes to the second with a value of 3.5, a min of
            // -1/7 and a max of 2/7: shares may lie outside 0 to 1. The value stays a parameter of
            // the source, unlike the other two.
            place.curve = outputs[*now], place.value = std::midpoint(start, end);
            place.min = (start - its.start()) / length, place.max = (end - its.start()) / length;
        });
    }
};

/// The source's parameter now, for a share of a curve that was drawn before the step.
auto along(const SourceStep& step) {
    // The lambda refers to the step, which has to live as long as it is used. It reads the curve's
    // own spline, so it must run while that still has its former shape.
    return [&](const MO_Curve_on_Surface* curve, double share) {
        const double t = std::lerp(curve->spline->start(), curve->spline->end(), share);
        // If the source ran from 0 to 10 and now runs from 0 to 20, the middle of a curve from 2
        // to 6 lies at 4 before and at 8 now.
        return std::lerp(step.start, step.end, (t - step.formerStart) / (step.formerEnd - step.formerStart));
    };
}

}  // namespace

void MO_follow_stretches(const SourceStep& step, const std::vector<zq_spline*>& shapes,
                         const std::vector<CosSides>& sides, const CurveOutputs& outputs) {
    if (!step.isKnown() || shapes.empty()) return;
    std::vector<MO_Curve_on_Surface*> curves;
    for (size_t i = 0; i < outputs.size(); ++i) {
        const bool isTurned = i < shapes.size() && outputs[i].value &&
                              MO_turns_in_place(*outputs[i]->spline, *shapes[i]).value_or(Turns()).reverseU;
        // A curve whose new shape is its old one run backwards is left out, and what lies on it is
        // not moved. Those behind the new shapes are included, since their stretches need a new
        // home.
        if (outputs[i].value && !isTurned) curves.push_back(outputs[i]);
    }
    StretchesOfInput{shapes, sides, outputs}.lay(curves, along(step));
}

/// The same for what the input's command draws.
static void followStretches(DrawnOfInputs& ofInputs, size_t input, const StretchesOfInput& its) {
    if (input >= ofInputs.courses.size() || its.shapes.empty()) return;
    const SourceStep& step = ofInputs.courses[input];
    if (!step.isKnown()) return;
    std::vector<MO_Curve_on_Surface*> curves;
    for (size_t i = 0; i < its.outputs.size(); ++i) {
        MO_Curve_on_Surface* const curve = its.outputs[i];
        if (!curve) continue;
        curves.push_back(curve);
        // The shape for which the stretches were laid is remembered, so that keepStretches can
        // tell later whether the curve has been given another one.
        if (i < its.shapes.size()) ofInputs.shapes[curve] = its.shapes[i];
    }
    its.lay(curves, along(step));
}

void DrawnOfInputs::keepStretches(const std::vector<zq_spline*>& curves, const std::vector<CosSides>& sides,
                                  const CurveOutputs& outputs) {
    // Goes through runs of neighbouring curves with the same input, so the inputs have to be
    // grouped and the outputs must begin in the order of the curves.
    for (size_t first = 0, end = 0; first < curves.size(); first = end) {
        while (end < curves.size() && inputs[end] == inputs[first]) ++end;
        std::vector<MO_Curve_on_Surface*> moved;
        for (size_t i = first; i < end; ++i)
            if (const auto its = shapes.find(outputs[i]); its != shapes.end() && its->second != curves[i])
                moved.push_back(outputs[i]);
        if (moved.empty()) continue;
        const StretchesOfInput its{std::span(curves).subspan(first, end - first),
                                   std::span(sides).subspan(first, end - first),
                                   std::span(outputs).subspan(first, end - first)};
        // The shares count along the shape remembered for the curve, not along its spline. The
        // remembered shapes therefore have to exist still, and are replaced only after the
        // stretches are laid.
        its.lay(moved, [&](const MO_Curve_on_Surface* curve, double share) {
            return std::lerp(shapes[curve]->start(), shapes[curve]->end(), share);
        });
        for (size_t i = first; i < end; ++i)
            if (const auto known = shapes.find(outputs[i]); known != shapes.end()) known->second = curves[i];
    }
}

void MO_follow_inputs(const zq_surface& surface, const std::vector<zq_spline*>& curves,
                      const std::vector<CosSides>& sides, DrawnOfInputs& ofInputs, CurveOutputs& outputs) {
    CurveOutputs ordered, left;
    auto standing = outputs.begin();
    size_t next = 0;
    for (size_t input = 0; input < ofInputs.inputCount; ++input) {
        // Cuts this input's part out of the list by its count. The counts must add up to no more
        // than the outputs, which areKnown can tell beforehand.
        CurveOutputs own(standing, standing + ofInputs.counts[input]);
        standing += ofInputs.counts[input];
        std::vector<zq_spline*> its;
        std::vector<CosSides> itsSides;
        for (; next < curves.size() && ofInputs.inputs[next] == input; ++next)
            its.push_back(curves[next]), itsSides.push_back(sides[next]);
        // Those that stand come first, and then those that a trim waits for.
        CurveOutputs resting;
        std::ranges::stable_partition(own, MO_has_left_trim);
        // The later partition weighs more: standing curves come first, then waiting ones that have
        // left a trim, then other waiting ones. As the loop below takes from the back, the ones
        // for a trim are the last to be set aside.
        std::ranges::stable_partition(own, std::not_fn(DAG_is_curve_waiting));
        for (; own.size() > its.size() && DAG_is_curve_waiting(own.back()); own.pop_back())
            resting.push_back(own.back());
        // When there are still too many, those that bound a trim come first, so that ties in the
        // matching by place tend to be settled for them.
        if (own.size() > its.size()) std::ranges::stable_partition(own, MO_cos_is_trim_boundary);
        if (own.size() > 1 || its.size() > 1)
            if (!MO_are_where_they_stood(surface, its, itsSides, own))
                MO_follow_drawn(surface, its, itsSides, own);
        // A first curve for an input that had none gets here with an empty list, as the matching
        // is skipped for it. Empty entries fill the list up to one for each new curve.
        if (own.size() < its.size()) own.resize(its.size());
        goOnAlongFirstWall(itsSides, own);
        // Where a line now runs over both walls, a curve that is read gets its place before the
        // stretches are laid, so that they go to that curve. The same is asked again after it, as
        // moving stretches can change who reads what.
        if (areOverBothWalls(itsSides, own)) keepRead(itsSides, own);
        CurveOutputs all = own;
        // Those set aside take part too, so that stretches on a waiting curve can go over to one
        // that is drawn.
        all.insert(all.end(), resting.begin(), resting.end());
        followStretches(ofInputs, input, {its, itsSides, all});
        keepRead(itsSides, own);
        own.insert(own.end(), resting.begin(), resting.end());
        MO_keep_trimmed_along(surface, its, itsSides, own);
        // Taken only now, because the insertion above may have moved the list in memory and made
        // earlier iterators invalid.
        const auto end = own.begin() + static_cast<ptrdiff_t>(its.size());
        for (auto gone = end; gone != own.end(); ++gone)
            for (auto whole = own.begin(); whole != end && *gone && !DAG_is_curve_waiting(*gone); ++whole)
                if (whole->value && MO_cos_sides(*whole).areOnWallOf(MO_cos_sides(*gone))) {
                    // What is drawn but about to go hands over to the first staying curve on its
                    // wall. Waiting ones are passed over.
                    MO_go_on_along_whole(*gone, *whole);
                    break;
                }
        ordered.insert(ordered.end(), own.begin(), end);
        for (const auto& output : std::span(end, own.end())) {
            if (!output) continue;  // one that waited has taken its place
            const bool isCutOrSpared =
                MO_cos_is_trim_boundary(output) || MO_has_left_trim(output) || ofInputs.isSpared(output);
            // A curve that is read waits in either case. One that bounds or has left a trim, or is
            // spared, waits just when its input makes nothing at all now. The others go behind the
            // new curves of all inputs.
            if ((its.empty() && isCutOrSpared) || !readersOf(output).empty()) {
                ofInputs.waiting.emplace_back(input, output.value);
                continue;
            }
            left.push_back(output);
        }
    }
    ordered.insert(ordered.end(), left.begin(), left.end());
    outputs = std::move(ordered);
}

bool DrawnOfInputs::areEdgesPicked(size_t input, const MO_Command& reader,
                                   const MO_Curve_on_Surface* curve) const {
    return input < courses.size() && courses[input].isKnown() && MO_goes_along_edges(reader, curve);
}

void DrawnOfInputs::letWait(CurveOutputs& outputs) {
    for (const auto& [input, curve] : waiting) {
        ++counts[input];
        // With counts of 2 and 1 and a curve waiting for the first input, the counts become 3 and
        // 1, and the curve goes to index 2, right behind the two of its input. The outputs have to
        // be in the order of the counts for this.
        const auto behind = std::accumulate(counts.begin(), counts.begin() + ptrdiff_t(input) + 1, 0);
        outputs.insert(outputs.begin() + behind - 1, curve);
    }
}

CurveOutputs MO_take_read(size_t count, CurveOutputs& outputs) {
    if (outputs.size() <= count) return {};
    // Unread leftovers keep their order behind the first ones, while the read ones are taken out
    // of the list and handed to the caller.
    const auto read = std::stable_partition(outputs.begin() + static_cast<ptrdiff_t>(count), outputs.end(),
                                            [](const auto& output) { return readersOf(output).empty(); });
    CurveOutputs taken(read, outputs.end());
    outputs.erase(read, outputs.end());
    return taken;
}

size_t MO_let_wait(size_t count, CurveOutputs& outputs) {
    const CurveOutputs waiting = MO_take_read(count, outputs);
    for (const auto& curve : waiting) DAG_let_curve_leave_trims(curve);
    count = std::min(count, outputs.size());
    outputs.insert(outputs.begin() + static_cast<ptrdiff_t>(count), waiting.begin(), waiting.end());
    // Of five outputs with a count of 2, where one of the last three is read, that one moves to
    // index 2 and the result is 3. The two unread ones follow behind it.
    return count + waiting.size();
}

bool MO_are_trimmed_along(const CurveOutputs& outputs) {
    return std::ranges::any_of(
        outputs, [](const auto& output) { return output.value && MO_cos_is_trim_boundary(output); });
}

bool MO_are_built_on(const CurveOutputs& outputs) {
    return std::ranges::any_of(outputs, [](const auto& output) {
        return output.value && (MO_cos_is_trim_boundary(output) || MO_has_left_trim(output) ||
                                !MO_cmd_users(output.value, NodeUse::Read).empty());
    });
}

size_t MO_let_all_wait(CurveOutputs& outputs, std::vector<int32_t>& counts, const SparedCurves& spared) {
    const DrawnOfInputs drawn{{}, counts, counts.size()};
    std::unordered_map<const MO_Curve_on_Surface*, size_t> inputs;
    if (drawn.areKnown(outputs))
        for (size_t input = 0, i = 0; input < counts.size(); ++input)
            for (int32_t k = 0; k < counts[input]; ++k) inputs.emplace(outputs[i++], input);
    std::ranges::fill(counts, 0);
    const auto others = std::ranges::stable_partition(
        outputs, [&](const auto& output) { return MO_are_built_on({output}) || spared.contains(output); });
    for (auto output = outputs.begin(); output != others.begin(); ++output) {
        DAG_let_curve_wait(*output, true);
        if (const auto its = inputs.find(*output); its != inputs.end()) ++counts[its->second];
    }
    // With counts of 2 and 1 and the second of three outputs not built on, the first and third
    // come to the front and wait, the counts become 1 and 1, and the result is 2. What lies behind
    // is still in the list.
    return static_cast<size_t>(others.begin() - outputs.begin());
}

size_t MO_take_off(CurveOutputs& outputs, std::vector<int32_t>& counts) {
    for (const auto& output : outputs)
        if (output.value && MO_cos_is_trim_boundary(output)) DAG_let_curve_leave_trims(output);
    return MO_let_all_wait(outputs, counts);
}

/// In space, whichever way both run.
static bool liesAlong(const zq_spline& line, const zq_spline& other, const zq_surface& ground, double near) {
    // The fit may be off by half of the distance allowed. Where no curve can be fitted, the lines
    // count as different, so neither is dropped.
    const ZqOwned<zq_curve> drawn(zq_crv_fit_bs_uv(&other, &ground, near / 2));
    if (!drawn) return false;
    const nurbs::CurveSearch search(drawn->first);
    constexpr int kPlaces = 5;
    for (int i = 0; i < kPlaces; ++i) {
        double uv[3], P[4];
        nurbs::CurvePoint found;
        // Five places at 0, 1/4, 1/2, 3/4 and 1 of the line are looked up on the other one. This
        // holds one way only: a short piece lies along a longer line, but not the longer line
        // along the piece.
        if (zq_eval_bs_0(std::lerp(line.start(), line.end(), double(i) / (kPlaces - 1)), &line, uv) != 0 ||
            zq_eval_srf_0(uv[0], uv[1], &ground, P) != 0 || !search.closest(P, found, near))
            return false;
    }
    return true;
}

SurfaceEnds MO_without_doubles(const SurfaceEnds& first, SurfaceEnds second, double near) {
    SurfaceEnds left;
    for (auto& [surface, end] : second) {
        const auto same = first.find(surface);
        const zq_surface* const ground = DAG_get_zq_surface(surface);
        if (same != first.end() && ground)
            std::erase_if(end.curves, [&](const UvCurve& line) {
                // Lines of the second set are tested against those of the first, so a part of a
                // line already there goes, while a longer one that covers it stays.
                return std::ranges::any_of(same->second.curves, [&](const UvCurve& other) {
                    return liesAlong(*line.spline, *other.spline, *ground, near);
                });
            });
        // A surface is dropped when it is in both sets and has no lines left. One that the first
        // set does not have is kept even without lines. Moving the end out is fine, as the second
        // set is a copy of its own.
        if (same == first.end() || !end.curves.empty()) left.try_emplace(surface, std::move(end));
    }
    return left;
}
