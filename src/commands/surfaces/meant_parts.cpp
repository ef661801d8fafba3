#include "commands/surfaces/meant_parts.h"

#include <algorithm>
#include <set>

#include "commands/drawn_curves.h"
#include "commands/trim/further_faces.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

namespace {

/// Users have hidden all of a body since it was met.
bool isAllHidden(const UncutFaces& faces) {
    const auto isHidden = [&](const Dag_node* face) { return faces.isHiddenSince(face); };
    return !(faces.inside.empty() && faces.outside.empty()) && std::ranges::all_of(faces.inside, isHidden) &&
           std::ranges::all_of(faces.outside, isHidden);
}

/// Users have put both into a group of their own.
bool areOneBody(const Dag_node* a, const Dag_node* b) {
    const Dag_node* const group = a && b ? DAG_get_parent(a) : nullptr;
    if (!group || group == VO_getWorld() || group != DAG_get_parent(b)) return false;
    const Dag_node* const first = DAG_get_first_child(group);
    return (first == a || first == b) && DAG_get_next(first) && !DAG_get_next(DAG_get_next(first));
}

/// One lies in the other, or beside it, and nothing is there to be cut. What users have hidden tells. Where they have hidden nothing, and
/// have made one body of both, that has what is seen: one of two that lie beside each other is united with the other, and one that lies in
/// the other is a hollow of that.
void tellByHiddenBody(MeetingBody& a, MeetingBody& b) {
    if (MO_are_trimmed_along(a.drawn) || MO_are_trimmed_along(b.drawn)) return;
    const auto isKnown = [](const MeetingBody& its) {
        return !its.uncut.inside.empty() || !its.uncut.outside.empty();
    };
    if (!isKnown(a) || !isKnown(b) || (!a.uncut.inside.empty() && !b.uncut.inside.empty())) return;
    const bool isAHidden = isAllHidden(a.uncut), isBHidden = isAllHidden(b.uncut);
    const bool areApart = a.uncut.inside.empty() && b.uncut.inside.empty();
    const bool isNothingDrawn = a.drawn.empty() && b.drawn.empty();
    if (!isAHidden && !isBHidden && !(isNothingDrawn && areOneBody(a.whole, b.whole))) return;
    const auto mean = [](MeetingBody& its, bool isInsideGone) {
        its.meant = {TrimSide::Discard, isInsideGone};
    };
    if (areApart) {  // all of a hidden one has gone, as it lay outside
        if (!a.uncut.touched.empty() || !b.uncut.touched.empty()) return;
        mean(a, !isAHidden), mean(b, !isBHidden);
        return;
    }
    if (isAHidden && isBHidden) return;
    MeetingBody &within = a.uncut.inside.empty() ? b : a, &around = a.uncut.inside.empty() ? a : b;
    UncutFaces& its = within.uncut;  // some may lie in faces of the other one
    its.inside.insert(its.inside.end(), its.outside.begin(), its.outside.end());
    its.outside.clear();
    const bool isWithinHidden = isAllHidden(its), isAroundHidden = isAllHidden(around.uncut);
    mean(within, isWithinHidden), mean(around, !isAroundHidden);
}

/// Of two faces that lie in each other users have kept one: what they have cut off one body they mean for both. The other one may have lost
/// nothing but a face, and have the flush ones whole.
void tellByOtherBody(MeetingBody& its, const MeetingBody& other) {
    const auto isHidden = [&](const Dag_node* face) { return its.uncut.isHiddenSince(face); };
    if (std::ranges::none_of(its.uncut.inside, isHidden) && std::ranges::none_of(its.uncut.outside, isHidden))
        return;
    if (its.meant || MO_are_trimmed_along(its.drawn)) return;
    if (const std::set<CutPart> parts = MO_parts_cut_off(other.drawn); parts.size() == 1)
        its.meant = CutPart{TrimSide::Discard, parts.begin()->isInsideGone()};
}

}  // namespace

void MO_tell_what_is_meant(MeetingBody target, MeetingBody first, FlushChoice& flush) {
    tellByHiddenBody(target, first);
    const bool isAnyCut = MO_are_trimmed_along(target.drawn) || MO_are_trimmed_along(first.drawn) ||
                          (target.uncut.isContactHidden() && first.uncut.isContactHidden());
    if (isAnyCut || target.meant) flush.settle();
    for (MeetingBody* const its : {&target, &first})
        if (isAnyCut && !its->meant) its->meant = its->uncut.partMeant(its->drawn);
    if (flush.kept != FlushChoice::Kept::Unknown)
        tellByOtherBody(target, first), tellByOtherBody(first, target);
    for (MeetingBody* const its : {&target, &first})
        its->uncut.meetTouched(its->meant || MO_are_trimmed_along(its->drawn), its->drawn);
}
