/*
 * Manages the current scene's sets as a list sorted by name, so that finding, stepping and
 * checking are binary searches through placeOf. The list owns its sets; unlist takes one out and
 * putIn files it under a unique name. Beside it, alive holds the addresses of existing sets of all
 * scenes, so ST_isSet can refuse a stale pointer before reading it. Deletion tells listeners
 * first, and the destructor then clears the member indexes.
 */
#include "scene/sets/sets.h"

#include <algorithm>
#include <unordered_set>

#include "application/value_commands.h"
#include "events/deletions.h"
#include "events/events.h"
#include "scene/sets/members.h"
#include "universe/universe.h"

namespace {

using Sets = decltype(SetList::sets);

/// The sets of all scenes. Those may go after static objects: it is never destroyed.
auto& alive = *new std::unordered_set<const Set*>;

Sets& allSets() {
    static Sets none;
    const SetList* list = VO_getSetList();
    // The first use in a scene makes its list. Without a universe callers get the static empty
    // one, which mustn't be filled.
    if (!list && VO_getUniverse()) VO_setSetList(std::make_shared<SetList>());
    return VO_getSetList() ? VO_getSetList()->sets : none;
}

Sets::iterator placeOf(const std::string& name) {
    return std::lower_bound(
        allSets().begin(), allSets().end(), name,
        [](const std::unique_ptr<Set>& set, const std::string& n) { return set->name < n; });
}

// The set must be listed under its present name. The answer owns it, so dropping that destroys the
// set.
std::unique_ptr<Set> unlist(const Set* set) {
    const auto place = placeOf(set->name);
    std::unique_ptr<Set> taken = std::move(*place);
    allSets().erase(place);
    return taken;
}

/// The name is unique, so it finds one place.
Set* putIn(std::unique_ptr<Set> set, const char* name) {
    ST_renameWith(*set, [&] { VO_makeUniqueShaderName(name, &set->name); });
    // The move is a mere cast until insert runs, so placeOf can still read the name.
    return allSets().insert(placeOf(set->name), std::move(set))->get();
}

}  // namespace

Set::Set() {
    alive.insert(this);
}
Set::~Set() {
    alive.erase(this);
    for (const SetItem& member : items) ST_forgetMember(*this, member);
}

// ---- Sets

Set* ST_firstSet() {
    return allSets().empty() ? nullptr : allSets().front().get();
}

Set* ST_nextSet(const Set* set) {
    if (!ST_isSet(set)) return nullptr;
    const auto next = std::next(placeOf(set->name));
    return next == allSets().end() ? nullptr : next->get();
}

Set* ST_prevSet(const Set* set) {
    if (!ST_isSet(set)) return nullptr;
    const auto place = placeOf(set->name);
    return place == allSets().begin() ? nullptr : std::prev(place)->get();
}

int ST_setCount() {
    return int(allSets().size());
}

bool ST_isSet(const Set* set) {
    if (!alive.contains(set)) return false;
    const auto place = placeOf(set->name);
    // A living set may be missing from this list, as one of another scene is; hence the comparison
    // of addresses.
    return place != allSets().end() && place->get() == set;
}

Set* ST_findSet(const char* name) {
    if (!name) return nullptr;
    const auto place = placeOf(name);
    return place != allSets().end() && (*place)->name == name ? place->get() : nullptr;
}

Set* ST_findOrCreateSet(const char* name, bool always) {
    if (!name || !VO_getUniverse()) return nullptr;
    if (Set* standing = always ? nullptr : ST_findSet(name)) return standing;
    return putIn(std::make_unique<Set>(), name);
}

Set* ST_createSet(const Set* source) {
    Set* set = ST_findOrCreateSet(source ? source->name.c_str() : "set", true);
    if (set) MSG_send_sel_set_added(set);
    return set;
}

Set* ST_duplicateSet(const Set* set) {
    // A copy of an exclusive set would put its members into two sets.
    Set* copy = set && !set->exclusive ? ST_createSet(set) : nullptr;
    if (!copy) return nullptr;
    for (const SetItem& member : set->items) ST_insertMember(*copy, member);
    // Sent when all members are in, so listeners meet the complete copy.
    for (const SetItem& member : copy->items) MSG_send_set_member_added(copy, member.type, member.item);
    MSG_send_sel_set_modified_content(copy);
    return copy;
}

void ST_renameSet(Set* set, const char* name) {
    if (!ST_isSet(set) || !name || set->name == name) return;
    // The search goes by the old name, so the set leaves the list before it is renamed.
    std::unique_ptr<Set> moved = unlist(set);
    VO_removeShaderName(set->name.c_str());
    putIn(std::move(moved), name);
    MSG_send_sel_set_modified(set);
}

bool ST_deleteSet(Set* set) {
    if (!ST_isSet(set)) return false;
    MSG_send_sel_set_removed(set);
    api_notify_set_deleted(set);
    for (const SetItem& member : set->items) ST_notifyMemberDeleted(*set, member);
    // Holds the set until the function returns: the calls below still use it, though ST_isSet
    // already denies it.
    const std::unique_ptr<Set> deleted = unlist(set);
    qxHearthBase::undoForget(set);
    VO_removeShaderName(set->name.c_str());
    MSG_send_sel_set_destroyed(set);
    return true;
}

void ST_deleteAllSets() {
    while (Set* set = ST_firstSet()) ST_deleteSet(set);
}

int ST_deleteEmptySets() {
    // Gathered first, because ST_deleteSet erases from the list being walked.
    std::vector<Set*> empty;
    for (auto& set : allSets())
        if (set->items.empty()) empty.push_back(set.get());
    for (Set* set : empty) ST_deleteSet(set);
    return int(empty.size());
}

bool ST_canBeExclusive(const Set* set) {
    if (!set) return false;
    // Sharing a node is no obstacle, sharing a member is: two sets with different vertices of one
    // surface both pass. So does an empty set.
    return set->exclusive || std::all_of(set->items.begin(), set->items.end(), [set](const SetItem& member) {
               return std::ranges::none_of(ST_setsWithNode(ST_nodeOf(member)), [&](const Set* other) {
                   return other != set && other->items.contains(member);
               });
           });
}

void ST_setExclusive(Set* set, bool exclusive) {
    if (!set) return;
    set->exclusive = exclusive;
    MSG_send_sel_set_modified(set);
}

// ---- The pivot

bool ST_getPivot(const Set* set, qxLinear::AffineMatrix* pivot) {
    // A default pivot counts as none, and the caller's matrix then stays as it was.
    if (!set || set->pivot == qxLinear::AffineMatrix()) return false;
    *pivot = set->pivot;
    return true;
}

namespace {

void exchangePivot(qxLinear::AffineMatrix& other, Set* set) {
    // The swap leaves the former pivot with the command, so the same call also undoes and redoes.
    std::swap(set->pivot, other);
}
using SetPivotCommand = qxHearthBase::ExchangeCommand<exchangePivot>;

}  // namespace

void ST_setPivotUndoable(Set* set, const qxLinear::AffineMatrix& pivot) {
    if (set) qxHearthBase::runCommand<SetPivotCommand>(set, pivot);
}
