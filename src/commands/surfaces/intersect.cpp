/*
 * Registers the command that draws where a target meets a first body or a plane, and keeps its
 * state in step with the scene. Inputs can be checked and exchanged, news about nodes is handed on
 * to the members that follow them, and questions about hidden or parted faces are answered from
 * the curves and the `UncutFaces` of both sides. A plane stands in for `first`, so several answers
 * depend on whether there is one.
 */
#include "commands/surfaces/intersect.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "commands/commands.h"
#include "commands/registry.h"
#include "commands/surfaces/left_open.h"
#include "commands/surfaces/met_surfaces.h"
#include "commands/surfaces/shapes_below.h"
#include "display/entities/displayables.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

const CommandRow row(Intersect::kNumber, kDrawsOnSurfaces | kReadsBranches, makeCommand<Intersect>);

}  // namespace

template class CommandOf<Intersect>;

void Intersect::read(ioReadContext& io) {
    WithHand::read(io);
    firstSheets.settle(first.place()), targetSheets.settle(target.place());
}

void Intersect::learn() {
    uncutTarget.learn(onTarget), uncutFirst.learn(onFirst);
}

// The answer is -1 where an input is missing and -2 where a body would meet itself. With a plane,
// `first` isn't looked at.
int Intersect::validate() const {
    if (!target || (!plane && !first)) return -1;
    if (plane && !plane->value) return -1;
    return !plane && first.value == target.value ? -2 : 0;
}

bool Intersect::replace(const CommandThing& input, const CommandThing& replacement) {
    if (plane && input.displayable == plane->value && replacement.node) {
        // The target can't take the plane's place as well, since `validate` would then answer -2.
        if (replacement.node == target.value) return false;
        first = replacement.node;
        plane.reset();
        return true;
    }
    if (input.node && replacement.displayable) {
        qxLinear::AffineMatrix place;
        const bool isTarget = input.node == target.value;
        if ((!isTarget && input.node != first.value) || !replacement.displayable->plane(place)) return false;
        // Where a plane is there already, no `first` is left to become the target, so the exchange
        // is refused.
        if (isTarget && !first) return false;
        if (isTarget) {
            // A plane can stand only in place of `first`, so the surface that stays has to become
            // the target.
            target = first;
            std::swap(onTarget, onFirst);
        }
        first = nullptr;
        plane = replacement.displayable;
        return true;
    }
    return LedByGroups::replace(input, replacement);
}

bool Intersect::onNewParameters(Dag_node* node, const NewParameters& now) {
    // Both are asked ahead of the `||` below, which would skip the later ones once one says yes.
    const bool hasFirst = firstSheets.follow(node, now), hasTarget = targetSheets.follow(node, now);
    return flushChoice.follow(node, now) || hasFirst || hasTarget;
}

void Intersect::forget(const void* record) {
    CommandOf::forget(record);
    for (EnclosingSheets* const its : {&firstSheets, &targetSheets}) its->forget(record);
    toolStages.forget(record);
    uncutTarget.forget(record), uncutFirst.forget(record);
    flushChoice.forget(record);
}

SourceOfCurve Intersect::sourcesOfCurves() const {
    SourceOfCurve found;
    // The counts share out the curves among the sources: with `targetCounts` of 2 and 1, two
    // curves come from the first of `cutTarget` and one from the second.
    MO_find_sources(onTarget, targetCounts, cutTarget, found);
    MO_find_sources(onFirst, firstCounts, cutFirst, found);
    return found;
}

bool Intersect::doesPartBoth(const Dag_node* surface, const Dag_node* other) const {
    // Climbs through the parents until it meets `whole` or runs out of them, so a node counts as
    // below itself.
    const auto isBelow = [](const Dag_node* node, const Dag_node* whole) {
        while (node && node != whole) node = DAG_get_parent(node);
        return node != nullptr;
    };
    const auto areBelow = [&](const Dag_node* whole) {
        return whole && isBelow(surface, whole) && isBelow(other, whole);
    };
    if (areBelow(target)) return plane || firstSheets.doOnlyPart(first.place());
    return isOnBoth && areBelow(first) && targetSheets.doOnlyPart(target.place());
}

bool Intersect::isBeyondSheet(const Dag_node* face) const {
    if (!doesPartBoth(face, face)) return false;
    const auto isBoundary = [=](const auto& line) {
        return line.value && line->surfaceNode == face && MO_cos_is_trim_boundary(line);
    };
    // A face trimmed away counts only if a line of this command on it is a trim boundary. For
    // others it matters whether users have hidden them.
    if (DAG_is_trimmed_away(face))
        return std::ranges::any_of(onTarget, isBoundary) || std::ranges::any_of(onFirst, isBoundary);
    return isHiddenThere(face);
}

bool Intersect::isHiddenThere(const Dag_node* face) const {
    return uncutTarget.isHiddenThere(face, onTarget) || uncutFirst.isHiddenThere(face, onFirst);
}

bool Intersect::isMeantHidden() const {
    return !plane && isOnBoth && uncutTarget.isToldByHidden(onTarget, uncutFirst, onFirst);
}

bool Intersect::isToldMore() const {
    // This comes before the other tests, so a command left open is told more even with a plane or
    // with nothing flush.
    if (command()->status == kLeftOpen) return true;
    if (uncutTarget.flush.empty() && uncutFirst.flush.empty()) return false;  // users cut all of it by hand
    if (!isOnBoth || plane) return false;
    // A sheet in a wall closes the body in place of that. Users who cut it off outside of the body mean to keep what closes.
    const auto isSheetToldMore = [](const UncutFaces& sheet, const DrawnCurves& drawn,
                                    const UncutFaces& body) {
        return body.isInsideGone && !sheet.isInsideGone &&
               MO_parts_cut_off(drawn).contains({TrimSide::Discard, false});
    };
    // A sheet on either side is judged against the other body. Only where neither is a sheet is
    // the answer of one side enough.
    if (firstSheets.doOnlyPart(first.place())) return isSheetToldMore(uncutFirst, onFirst, uncutTarget);
    if (targetSheets.doOnlyPart(target.place())) return isSheetToldMore(uncutTarget, onTarget, uncutFirst);
    return uncutTarget.isToldMore(onTarget) || uncutFirst.isToldMore(onFirst);
}

void Intersect::lookBack() {
    if (isToLookAt) MO_look_at_what_is_left(*this);
}

bool Intersect::turnSheet() {
    // Without a plane, `first` has to have a surface itself, or nothing is turned.
    if (!plane && !DAG_get_zq_surface(first)) return false;
    isFirstTurned = !isFirstTurned;
    return true;
}

/// The ways through them go along where all is moved as one.
void Intersect::followMoves() {
    std::vector<DagNodeInstance> all;
    for (const DagNodeInstance& whole : {target.place(), first.place()})
        if (whole.isValid()) std::ranges::move(MO_surface_nodes_below(whole), std::back_inserter(all));
    const auto move = groupMoves.followThrow(all);
    for (DrawnSources* const sources : {&cutTarget, &cutFirst})
        for (DrawnSource& its : *sources)
            if (move) its.through = its.through * *move;
}

// The matrix handed in isn't used, as `followMoves` gets the move from the nodes of both sides.
bool Intersect::goAlong(const qxLinear::AffineMatrix&) {
    followMoves();
    return true;
}
