/*
 * Keeps two indexes beside the sets: membersByNode tells which sets hold a node or its parts,
 * partsByItem tells where a part is held. ST_insertMember and ST_forgetMember keep them in step
 * with the members. When a node, curve vertex, curve on surface or camera is deleted, leave takes
 * its members out and files them in waiting under the deleted thing; comeBack restores them on
 * undelete, and forget drops them when the thing is freed. Listeners may delete sets meanwhile, so
 * removals work on copies, and SetThen checks a remembered set before it is used again.
 */
#include "scene/sets/members.h"

#include <algorithm>
#include <map>
#include <unordered_map>

#include "application/undo.h"
#include "events/deletions.h"
#include "events/events.h"
#include "nurbs/records.h"
#include "scene/node.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::Touched;
using qxHearthBase::TouchedAll;

namespace {

// A node gets a null owner whatever the caller passed, so that it has one key and lookups can't
// miss it. The place stays 0, which lookups ignore.
SetItem keyOf(int type, void* item, Dag_node* node) {
    return {type == ST_NODE ? nullptr : node, item, type};
}

bool isNodeInSet(const Set& set, Dag_node* node) {
    return set.items.contains({nullptr, node, ST_NODE});
}

/// Instances stand for each other.
bool isHeldByGroup(const Set& set, Dag_node* node) {
    // The walk begins with the node given: ST_canHold passes the parent of a node, but the owner
    // itself of a part.
    for (; node; node = DAG_get_parent(node))
        for (Dag_node* instance = DAG_get_first_instance(node); instance; instance = instance->nextInstance)
            if (isNodeInSet(set, instance)) return true;
    return false;
}

bool holdsSomethingBelow(const Set& set, Dag_node* top) {
    bool found = false;
    DAG_for_each_below(top, [&](Dag_node* node) {
        found = found || !set.items.partsOf(node).empty() || (node != top && isNodeInSet(set, node));
    });
    return found;
}

// Scenes may go after static objects: these two are never destroyed.

/// The sets of a node lie in the order of their names: whoever stands at one finds the next at once.
struct ByNodeAndName {
    using is_transparent = void;
    template <class A, class B>
    bool operator()(const A& a, const B& b) const {
        if (a.first != b.first) return std::less<const Dag_node*>()(a.first, b.first);
        const Set *const first = a.second, *const second = b.second;
        // A null set sorts before every set of the same node, so lower_bound({node, nullptr})
        // lands on the node's first set by name.
        if (!first || !second) return !first && second;
        const int order = first->name.compare(second->name);
        return order != 0 ? order < 0 : std::less<const Set*>()(first, second);  // scenes share names
    }
};

/// How many members of a set are the node, or belong to it.
auto& membersByNode = *new std::map<std::pair<const Dag_node*, Set*>, int, ByNodeAndName>;

/// The members that a thing is, which isn't a node itself: whoever hears of it doesn't always know whose it was.
auto& partsByItem = *new std::unordered_multimap<const void*, std::pair<Set*, Dag_node*>>;

/// A set that may be gone when somebody comes back to it, and another one be at its address.
class SetThen {
 public:
    // Left implicit, because placesOf turns pairs with plain Set pointers into pairs with these.
    // The set must be alive here, as its serial is read.
    SetThen(Set* set) : m_set(set), m_serial(set->serial) {}
    // ST_isSet comes first: it looks the address up before anything is read through it. The serial
    // then tells a new set at the same address from the old one.
    Set* now() const { return ST_isSet(m_set) && m_set->serial == m_serial ? m_set : nullptr; }

 private:
    Set* m_set;
    uint64_t m_serial;
};

/// Whoever hears that a member leaves one of them may delete others.
std::vector<SetThen> setsThen(const Dag_node* node) {
    const std::vector<Set*> sets = ST_setsWithNode(node);
    return {sets.begin(), sets.end()};
}

// While something that left waits for an undo, its places in the sets wait with it.
std::unordered_map<const void*, std::vector<std::pair<SetThen, std::vector<SetItem>>>> waiting;

}  // namespace

// The indexes change only when the set took the member, so a duplicate doesn't raise the count.
// Three vertices of one node make a single entry of 3 in membersByNode.
bool ST_insertMember(Set& set, const SetItem& member) {
    if (!set.items.insert(member)) return false;
    ++membersByNode[{ST_nodeOf(member), &set}];
    if (member.node) partsByItem.emplace(member.item, std::pair(&set, member.node));
    return true;
}

// The member must have been counted by ST_insertMember, and the set must still bear the name it
// was filed under, because the search compares names.
void ST_forgetMember(Set& set, const SetItem& member) {
    const auto count = membersByNode.find({ST_nodeOf(member), &set});
    if (--count->second == 0) membersByNode.erase(count);
    if (!member.node) return;
    const auto [first, last] = partsByItem.equal_range(member.item);
    const auto place = std::find_if(
        first, last, [&](const auto& each) { return each.second == std::pair(&set, member.node); });
    if (place != last) partsByItem.erase(place);
}

// Names are part of the order of membersByNode, so the entries are lifted out before the name
// changes and filed again afterwards. Parts of one node share an entry: the first takes it with
// its count, the others get an empty handle. Until rename returns, the set isn't found by node.
void ST_renameWith(Set& set, const std::function<void()>& rename) {
    std::vector<decltype(membersByNode.extract(membersByNode.begin()))> places;
    for (const SetItem& member : set.items)
        if (auto place = membersByNode.extract({ST_nodeOf(member), &set})) places.push_back(std::move(place));
    rename();
    for (auto& place : places) membersByNode.insert(std::move(place));
}

void ST_notifyMemberDeleted(Set& set, const SetItem& member) {
    api_notify_set_member_deleted(&set, member.type, member.item, member.node);
}

int ST_memberCount(const Set* set) {
    return set ? int(set->items.size()) : 0;
}

// For a node this is its parent, for a part its owner. The indexes go by ST_nodeOf instead, which
// gives the node itself.
Dag_node* ST_memberNode(const SetItem& member) {
    return member.type == ST_NODE ? DAG_get_parent(static_cast<Dag_node*>(member.item)) : member.node;
}

Dag_node* ST_nodeOf(const SetItem& member) {
    return member.type == ST_NODE ? static_cast<Dag_node*>(member.item) : member.node;
}

bool ST_itemInSet(const Set* set, int type, void* item, Dag_node* node) {
    return set && set->items.contains(keyOf(type, item, node));
}

namespace {

/// Sets of the scene that hold the node or parts of it, in the order of their names, until one answers true.
template <class Wanted>
bool anySetWithNode(const Dag_node* node, Wanted wanted) {
    // The callback is asked before ST_isSet, so it also meets sets outside the current scene's
    // list and has to check for itself if that matters. It mustn't change memberships, as the loop
    // stands on an entry of the index.
    for (auto at = membersByNode.lower_bound({node, nullptr});
         at != membersByNode.end() && at->first.first == node; ++at)
        if (wanted(at->first.second) && ST_isSet(at->first.second)) return true;
    return false;
}

}  // namespace

std::vector<Set*> ST_setsWithNode(const Dag_node* node) {
    std::vector<Set*> sets;
    anySetWithNode(node, [&](Set* set) {
        if (ST_isSet(set)) sets.push_back(set);
        return false;
    });
    return sets;
}

std::vector<Set*> ST_setsContainingItem(int type, void* item, Dag_node* node) {
    std::vector<Set*> sets = ST_setsWithNode(ST_nodeOf(keyOf(type, item, node)));
    // A set found by the node may hold just another part of it, so each is asked for the very
    // item.
    std::erase_if(sets, [&](const Set* set) { return !ST_itemInSet(set, type, item, node); });
    return sets;
}
Set* ST_nextSetContainingItem(const Set* from, bool isBehind, int type, void* item, Dag_node* node) {
    const SetItem member = keyOf(type, item, node);
    // A null set sorts first: going forward then starts at the node's first set, and going back
    // finds none. Otherwise the set must be alive, since its name is read.
    const std::pair here(static_cast<const Dag_node*>(ST_nodeOf(member)), from);
    const auto isWanted = [&](const Set* set) { return set->items.contains(member) && ST_isSet(set); };
    if (isBehind) {
        for (auto at = membersByNode.upper_bound(here);
             at != membersByNode.end() && at->first.first == here.first; ++at)
            if (isWanted(at->first.second)) return at->first.second;
        return nullptr;
    }
    for (auto at = membersByNode.lower_bound(here);
         at != membersByNode.begin() && (--at)->first.first == here.first;)
        if (isWanted(at->first.second)) return at->first.second;
    return nullptr;
}
bool ST_itemInAnySet(int type, void* item, Dag_node* node) {
    const SetItem member = keyOf(type, item, node);
    return anySetWithNode(ST_nodeOf(member), [&](const Set* set) { return set->items.contains(member); });
}
bool ST_itemInExclusiveSet(int type, void* item, Dag_node* node) {
    const SetItem member = keyOf(type, item, node);
    bool isExclusive = false;
    anySetWithNode(ST_nodeOf(member), [&](const Set* set) {
        if (!set->items.contains(member) || !ST_isSet(set)) return false;
        isExclusive = set->exclusive;
        return true;  // what is in an exclusive one is in no other
    });
    return isExclusive;
}

// What is already there is reported before its relatives are looked at. A member node shuts out
// its own parts and all below it: a set with a group answers ST_ANCESTOR_IS_MEMBER for a vertex of
// a surface in that group. Exclusive sets aren't considered.
SetStatus ST_canHold(const Set* set, int type, void* item, Dag_node* node) {
    if (!set) return ST_NO_SET;
    if (!item || (type != ST_NODE && !node)) return ST_FAILED;
    if (ST_itemInSet(set, type, item, node)) return ST_PRESENT;
    auto* self = static_cast<Dag_node*>(item);
    if (isHeldByGroup(*set, type == ST_NODE ? DAG_get_parent(self) : node)) return ST_ANCESTOR_IS_MEMBER;
    if (type == ST_NODE && holdsSomethingBelow(*set, self)) return ST_DESCENDANT_IS_MEMBER;
    return ST_ADDED;
}

SetStatus ST_addItem(Set* set, int type, void* item, Dag_node* node) {
    const SetStatus status = ST_canHold(set, type, item, node);
    if (status != ST_ADDED) return status;
    ST_insertMember(*set, keyOf(type, item, node));
    MSG_send_set_member_added(set, type, item);
    MSG_send_sel_set_modified_content(set);
    return ST_ADDED;
}

namespace {

// Forgetting hangs on the erase, or a member already gone would be discounted twice. The member
// has to be a copy, because it is read again after its record is erased.
void eraseMember(Set& set, const SetItem& member) {
    if (set.items.erase(member)) ST_forgetMember(set, member);
}

/// What goes with an item that is taken out of a set: itself or, of a node that is no member, its parts.
std::vector<SetItem> membersOf(const Set& set, int type, void* item, Dag_node* node) {
    const auto member = set.items.find(keyOf(type, item, node));
    // The copy carries its place in the set, which lets putBack restore the old order.
    if (member != set.items.end()) return {*member};
    return type == ST_NODE ? set.items.partsOf(static_cast<Dag_node*>(item)) : std::vector<SetItem>();
}

/// The same where the node lives on: its mesh vertices are members in their own right.
std::vector<SetItem> membersToRemove(const Set& set, int type, void* item, Dag_node* node) {
    std::vector<SetItem> members = membersOf(set, type, item, node);
    if (type == ST_NODE) std::erase_if(members, [](const SetItem& m) { return m.type == ST_MESH_VERTEX; });
    return members;
}

// Programs are told while the member is still in the set, message listeners after it has left.
bool takeOut(Set& set, const std::vector<SetItem>& members) {
    for (const SetItem& member : members) {
        ST_notifyMemberDeleted(set, member);
        eraseMember(set, member);
        MSG_send_set_member_removed(&set, member.type, member.item);
    }
    if (!members.empty()) MSG_send_sel_set_modified_content(&set);
    return !members.empty();
}

// What is present already is passed over without a message of its own. A member with place 7
// returns between 4 and 9 of its kind; one with place 0 goes to the end of its kind.
void putBack(Set& set, const std::vector<SetItem>& members) {
    for (const SetItem& member : members)
        if (ST_insertMember(set, member)) MSG_send_set_member_added(&set, member.type, member.item);
    if (!members.empty()) MSG_send_sel_set_modified_content(&set);
}

}  // namespace

bool ST_removeItem(Set* set, int type, void* item, Dag_node* node) {
    return set && takeOut(*set, membersToRemove(*set, type, item, node));
}

bool ST_removeFromAllSets(int type, void* item, Dag_node* node) {
    bool changed = false;
    // The sets are listed beforehand because each removal changes the index. A set deleted
    // meanwhile comes out of now() as null, which ST_removeItem answers with false.
    for (const SetThen then : setsThen(ST_nodeOf(keyOf(type, item, node))))
        changed |= ST_removeItem(then.now(), type, item, node);
    return changed;
}

bool ST_forEachMember(const Set* set, const std::function<int(const SetItem&)>& visit) {
    if (!set) return false;
    // The iterator moves on before the visit, so the visitor may remove the member it is given,
    // but not the one after it.
    for (auto member = set->items.begin(); member != set->items.end();)
        if (visit(*member++)) return false;
    return true;
}

// ---- Undo

namespace {

// One list serves both directions: apply follows m_adds, undo does the opposite. A list made for a
// removal holds the places, so undo restores the order too.
class MembersCommand final : public ModelCommand<MembersCommand> {
 public:
    MembersCommand(qxUndo::Group* group, Set* set, std::vector<SetItem> members, bool adds)
        : ModelCommand(group), m_set(this, set), m_members(this, std::move(members)), m_adds(adds) {}
    bool apply() override { return change(m_adds); }
    bool undo() override { return change(!m_adds); }
    size_t getNumBytesUsed() const override {
        return sizeof(*this) + m_members->capacity() * sizeof(SetItem);
    }

 private:
    bool change(bool add) {
        add ? putBack(*m_set, *m_members) : void(takeOut(*m_set, *m_members));
        return true;
    }

    Touched<Set> m_set;
    TouchedAll<std::vector<SetItem>> m_members;
    bool m_adds;
};

// Unlike ST_removeItem this takes mesh vertices along when their node goes. If a set holds three
// vertices of the node, one entry with three members waits under the node.
void leave(SetThen then, int type, void* item, Dag_node* node) {
    Set* const set = then.now();
    if (!set) return;
    std::vector<SetItem> members = membersOf(*set, type, item, node);
    if (takeOut(*set, members)) waiting[item].emplace_back(then, std::move(members));
}

void comeBack(int, void* item) {
    // The entry leaves waiting before anything is put back, so a second return of the same thing
    // adds nothing.
    const auto places = waiting.extract(item);
    if (!places) return;
    for (const auto& [then, members] : places.mapped())
        if (Set* set = then.now()) putBack(*set, members);
}

// A freed address may be given to something new, which mustn't inherit the memberships stored
// under it.
void forget(int, void* item) {
    waiting.erase(item);
}

void nodeDeleted(int, Dag_node* node) {
    for (const SetThen then : setsThen(node)) leave(then, ST_NODE, node, nullptr);
}

// Answers with copies, because the callers' removals erase from the very range that is read here.
std::vector<std::pair<SetThen, Dag_node*>> placesOf(const void* part) {
    const auto [first, last] = partsByItem.equal_range(part);
    std::vector<std::pair<SetThen, Dag_node*>> places;
    for (auto each = first; each != last; ++each) places.push_back(each->second);
    return places;
}

// Nothing is filed in waiting here, so a mesh vertex deleted by itself leaves its sets without a
// way back through comeBack.
void meshVertexDeleted(void* vertex) {
    for (const auto& [then, node] : placesOf(vertex))
        if (Set* set = then.now()) ST_removeItem(set, ST_MESH_VERTEX, vertex, node);
}

void partLeft(int kind, void* part) {
    for (const auto& [then, node] : placesOf(part)) leave(then, kind, part, node);
}

/// A curve on surface comes and goes with its vertices.
template <void (*move)(int kind, void* part)>
void withVertices(int, MO_Curve_on_Surface* curve) {
    // With no parts in sets and none waiting, the walk over the vertices is spared.
    if (partsByItem.empty() && waiting.empty()) return;
    move(ST_CURVE_ON_SURFACE, curve);
    std::vector<zq_cnode*> vertices;
    const bool hasVertices = curve->spline && curve->spline->nodes;
    for (zq_cnode* cv = hasVertices ? startt_node(curve->spline) : nullptr; cv; cv = cv->next)
        vertices.push_back(cv);
    for (zq_cnode* cv : vertices) move(ST_CURVE_CV, cv);
}

// The first call may have just filed the curve in waiting, so forget has to follow it; otherwise
// the entry would outlive the curve.
void curveFreed(int, MO_Curve_on_Surface* curve) {
    partLeft(ST_CURVE_ON_SURFACE, curve);  // if nobody deleted it before
    forget(ST_CURVE_ON_SURFACE, curve);
}

/// What a node holds has moved to another, and its parts with it.
void passParts(Dag_node* from, Dag_node* to) {
    for (Set* set : ST_setsWithNode(from)) {
        for (SetItem part : set->items.partsOf(from)) {
            ST_notifyMemberDeleted(*set, part);
            // The owner is part of the key, so the member is erased before its node changes. Its
            // place goes with it and keeps the order.
            eraseMember(*set, part);
            part.node = to;
            ST_insertMember(*set, part);
        }
    }
}

}  // namespace

void ST_listen() {
    MSG_connect_dag_deleted(nodeDeleted);
    MSG_connect_dag_undeleted([](int kind, Dag_node* node) { comeBack(kind, node); });
    MSG_connect_dag_destroyed([](int kind, Dag_node* node) { forget(kind, node); });
    MSG_connect_vertex_left(partLeft);
    MSG_connect_vertex_returned(comeBack);
    MSG_connect_vertex_freed(forget);
    MSG_connect_cos_deleted(withVertices<partLeft>);
    MSG_connect_cos_undeleted(withVertices<comeBack>);
    MSG_connect_cos_destroyed(curveFreed);
    MSG_connect_dag_instanced([](int, Dag_node* node, Dag_node* child) { passParts(node, child); });
    MSG_connect_dag_uninstanced([](int, Dag_node* child, Dag_node* node) { passParts(child, node); });
}

// Mesh vertices and cameras are found by address alone, and cameras wait for ST_cameraReturned.
// Other items leave their sets without waiting.
void ST_itemDeleted(int type, void* item, Dag_node* node) {
    if (type == ST_MESH_VERTEX) return meshVertexDeleted(item);
    if (type == ST_CAMERA) return partLeft(type, item);
    ST_removeFromAllSets(type, item, node);
}

void ST_cameraReturned(AR_camera_info* camera) {
    comeBack(ST_CAMERA, camera);
}
void ST_cameraFreed(AR_camera_info* camera) {
    forget(ST_CAMERA, camera);
}

bool ST_removeItemUndoable(Set* set, int type, void* item, Dag_node* node) {
    if (!set) return false;
    std::vector<SetItem> members = membersToRemove(*set, type, item, node);
    if (members.empty()) return false;
    return qxHearthBase::runCommand<MembersCommand>(set, std::move(members), false);
}

std::vector<SetItem> ST_partsInSet(const Set* set, Dag_node* node) {
    // A null node must stop here: member nodes are stored with a null owner, so partsOf would list
    // all of them as parts.
    if (!set || !node) return {};
    return set->items.partsOf(node);
}

void ST_addMembersUndoable(Set* set, std::vector<SetItem> members) {
    if (!set) return;
    // Undo takes out whatever the command lists, so members already there are dropped: adding A
    // and B to a set with A records B alone, and undo leaves A.
    std::erase_if(members, [&](const SetItem& member) { return set->items.contains(member); });
    if (!members.empty()) qxHearthBase::runCommand<MembersCommand>(set, std::move(members), true);
}

void ST_replaceMembers(Set* set, const std::vector<SetItem>& before, const std::vector<SetItem>& after) {
    // The old ones go first: a thing in both lists would otherwise be refused as present and then
    // taken out. Nothing is recorded for undo, and the set mustn't be null.
    takeOut(*set, before);
    putBack(*set, after);
}
