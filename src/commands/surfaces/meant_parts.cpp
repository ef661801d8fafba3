#include "commands/surfaces/meant_parts.h"

#include <algorithm>
#include <set>

#include "commands/drawn_curves.h"
#include "commands/trim/further_faces.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

namespace {

/// Users have put both into a group of their own.
bool areOneBody(const Dag_node* a, const Dag_node* b) {
    const Dag_node* const group = a && b ? DAG_get_parent(a) : nullptr;
    if (!group || group == VO_getWorld() || group != DAG_get_parent(b)) return false;
    const Dag_node* const first = DAG_get_first_child(group);
    return (first == a || first == b) && DAG_get_next(first) && !DAG_get_next(DAG_get_next(first));
}

/// Of a face that lies in one of the other body users may leave anything: that tells which of the two they keep.
bool isCut(const MeetingBody& its) {
    return std::ranges::any_of(its.drawn, [&](const MO_Curve_on_Surface* line) {
        return line && MO_cos_is_trim_boundary(line) && !its.uncut.isFlush(line->surfaceNode);
    });
}

/// Known for good, or by what is left of it.
std::optional<CutPart> partMeant(const MeetingBody& its) {
    if (isCut(its)) return std::nullopt;
    if (its.uncut.isInsideGone) return CutPart{TrimSide::Discard, *its.uncut.isInsideGone};
    return its.uncut.partMeant(its.drawn);
}

/// Of two faces that lie in each other users have kept one: what they have cut off one body they mean for both. The other one may have lost
/// nothing but a face, and have the flush ones whole.
void tellByOtherBody(MeetingBody& its, const MeetingBody& other) {
    const auto isHidden = [&](const Dag_node* face) { return its.uncut.isHiddenSince(face); };
    if (std::ranges::none_of(its.uncut.inside, isHidden) && std::ranges::none_of(its.uncut.outside, isHidden))
        return;
    if (its.meant || isCut(its) || its.uncut.isCrossed(its.drawn)) return;
    if (const std::set<CutPart> parts = MO_parts_cut_off(other.uncut.telling(other.drawn)); parts.size() == 1)
        its.meant = CutPart{TrimSide::Discard, parts.begin()->isInsideGone()};
}

}  // namespace

void MO_tell_what_is_meant(MeetingBody target, MeetingBody first, FlushChoice& flush) {
    const std::optional<CutPart> ofTarget = partMeant(target), ofFirst = partMeant(first);
    const auto areToBeCut = [&] {
        return target.uncut.isCrossed(target.drawn) || first.uncut.isCrossed(first.drawn);
    };
    if (MO_are_trimmed_along(target.drawn) || MO_are_trimmed_along(first.drawn) ||
        target.uncut.isToldByHidden(target.drawn, first.uncut, first.drawn) ||
        (ofTarget && ofFirst && areOneBody(target.whole, first.whole) && !areToBeCut()))
        flush.settle(), target.meant = ofTarget, first.meant = ofFirst;
    if (flush.kept != FlushChoice::Kept::Unknown)
        tellByOtherBody(target, first), tellByOtherBody(first, target);
    for (MeetingBody* const its : {&target, &first})
        its->uncut.meetTouched(its->meant || isCut(*its), its->drawn);
}
