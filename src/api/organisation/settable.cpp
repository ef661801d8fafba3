/*
 * Lets a scene item join and leave sets and find those that hold it. Every call starts by turning
 * the wrapper into a Member, whose type, item and node are what the ST_ functions work with;
 * without an item there is nothing to add or find. Adding checks all instances before it changes
 * the set. Walks over sets keep no position, but ask for the neighbour of the set they are given.
 */
#include "vorel/VoSettable.h"

#include "api/core/guards.h"
#include "api/scene/walks.h"
#include "construction/blends/blend_curves.h"
#include "geometry/control_vertices.h"
#include "scene/asks.h"
#include "scene/node.h"
#include "scene/sets/sets.h"
#include "vorel/VoSet.h"
#include "vorel/VoSetMember.h"

VoSettable::~VoSettable() = default;
// With this default a Member has no item, so adding fails and looking for sets finds none.
bool VoSettable::extractType(int&, void*&, void*&) const {
    return false;
}

namespace {

/// What a wrapper stands for, as sets know it.
struct Member {
    explicit Member(const VoSettable* settable) {
        void* parent = nullptr;
        // A node is an item in its own right, so its parent is ignored and node stays null. all()
        // builds its items in the same form, and the two must agree for lookups to match.
        if (VoFriend::extractType(settable, type, item, parent) && type != ST_NODE)
            node = static_cast<Dag_node*>(parent);
        // A periodic shape repeats vertices: they stand for the first of them.
        if (type == ST_CURVE_CV || type == ST_SURFACE_CV) item = MO_cv_canonical_item(type, item, node);
    }
    // Without an item the answer is false, and the set isn't asked.
    bool isIn(const Set* set) const { return item && ST_itemInSet(set, type, item, node); }
    /// Commands and blend curves replace their vertices each time that they run.
    bool isMadeAnew() const {
        // A set would be left holding a vertex that the next run replaces, so addToSet() turns
        // these away. Other types are never made anew in this sense.
        if (type != ST_CURVE_CV && type != ST_SURFACE_CV) return false;
        return sceneAsks.hasHistory(node) || MO_blend_curve_of_node(node);
    }

    /// A node belongs to a set with all its instances.
    std::vector<SetItem> all() const {
        // A node with three instances gives three items, whichever of them the wrapper stands for;
        // anything else gives exactly one.
        std::vector<SetItem> items;
        if (type != ST_NODE) return {{node, item, type}};
        for (Dag_node* each = DAG_get_first_instance(static_cast<Dag_node*>(item)); each;
             each = each->nextInstance)
            items.push_back({node, each, type});
        return items;
    }
    void leave(Set* set) const {
        // Loops over a list of its own, so removing items from the set doesn't disturb the loop.
        for (const SetItem& each : all()) ST_removeItemUndoable(set, each.type, each.item, each.node);
    }

    int type = 0;
    // Null marks a wrapper that sets can't hold, and is tested before the other two fields are
    // used.
    void* item = nullptr;
    Dag_node* node = nullptr;
};

/// Why it can't come into the set; kSuccess where it can.
VoStatusCode refusal(const Set* set, const SetItem& item) {
    // First comes what this set itself says, including members above or below the item; other sets
    // are looked at only after that.
    switch (ST_canHold(set, item.type, item.item, item.node)) {
        case ST_ADDED:
            break;
        case ST_PRESENT:
            return kInSet;
        case ST_ANCESTOR_IS_MEMBER:
            return kGroupInSet;
        case ST_DESCENDANT_IS_MEMBER:
            return kPartInSet;
        default:
            return kNotCreated;
    }
    // An exclusive set takes only what is in no set at all, while an ordinary one refuses only
    // what an exclusive set holds. An item in ordinary set S can thus join ordinary set T, but
    // gets kInSet from exclusive set E.
    if (set->exclusive && ST_itemInAnySet(item.type, item.item, item.node)) return kInSet;
    const bool isTaken = !set->exclusive && ST_itemInExclusiveSet(item.type, item.item, item.node);
    return isTaken ? kInExclusiveSet : kSuccess;
}

std::vector<Set*> setsOf(const Member& member) {
    return member.item ? ST_setsContainingItem(member.type, member.item, member.node) : std::vector<Set*>();
}

// True for isBehind looks for the next set that contains the item, false for the previous one.
Set* neighbour(const Member& member, const Set* set, bool isBehind) {
    if (!set || !member.item) return nullptr;
    return ST_nextSetContainingItem(set, isBehind, member.type, member.item, member.node);
}

}  // namespace

VoStatusCode VoSettable::addToSet(VoSet* wrapper) {
    auto* set = recordOf<Set>(wrapper);
    if (!set) return kInvalidArgument;
    const Member member(this);
    if (!member.item) return kFailure;
    if (member.isMadeAnew()) return kInvalidArgument;
    // Of older scenes, some instances may be there already.
    if (member.isIn(set)) return kInSet;
    std::vector<SetItem> coming = member.all();
    // Instances that are there already would make refusal() answer kInSet and stop the rest. If B
    // of A, B and C is a member, only A and C go on.
    std::erase_if(coming,
                  [=](const SetItem& item) { return ST_itemInSet(set, item.type, item.item, item.node); });
    // All are checked before the first is added, so a refusal leaves the set as it was.
    for (const SetItem& item : coming)
        if (const VoStatusCode why = refusal(set, item); why != kSuccess) return why;
    ST_addMembersUndoable(set, std::move(coming));
    // Success is read from the set itself, not assumed from the call.
    return member.isIn(set) ? kSuccess : kNotCreated;
}

VoStatusCode VoSettable::removeFromSet(VoSet* wrapper) {
    auto* set = recordOf<Set>(wrapper);
    if (!set) return kInvalidArgument;
    const Member member(this);
    if (!member.item) return kFailure;
    if (!member.isIn(set)) return kNotInSet;
    member.leave(set);
    return kSuccess;
}

VoStatusCode VoSettable::removeFromAllSets() {
    const Member member(this);
    // The list was gathered before the first removal, so each set is checked to exist still before
    // it is touched. An item in no set gives kSuccess.
    for (Set* set : setsOf(member))
        if (ST_isSet(set)) member.leave(set);
    return kSuccess;
}

// ---- The sets that hold it

VoSetMember* VoSettable::isSetMember(const VoSet* wrapper) const {
    auto* set = recordOf<Set>(wrapper);
    const Member member(this);
    return member.isIn(set) ? VoFriend::constructSetMember(set, member.type, member.item, member.node)
                            : nullptr;
}

VoSet* VoSettable::firstSet() const {
    const std::vector<Set*> sets = setsOf(Member(this));
    return VoFriend::constructSet(sets.empty() ? nullptr : sets.front());
}
VoSet* VoSettable::nextSet(const VoSet* set) const {
    return VoFriend::constructSet(neighbour(Member(this), recordOf<Set>(set), true));
}
VoSet* VoSettable::prevSet(const VoSet* set) const {
    return VoFriend::constructSet(neighbour(Member(this), recordOf<Set>(set), false));
}

VoStatusCode VoSettable::nextSetD(VoSet* set) const {
    // Tested apart, so that a bad wrapper isn't mistaken for a set with no neighbour.
    if (!VoFriend::isValid(set)) return kInvalidArgument;
    return api::moveOn(set, neighbour(Member(this), recordOf<Set>(set), true));
}
VoStatusCode VoSettable::prevSetD(VoSet* set) const {
    if (!VoFriend::isValid(set)) return kInvalidArgument;
    return api::moveOn(set, neighbour(Member(this), recordOf<Set>(set), false));
}

VoStatusCode VoSettable::applyIteratorToSets(VoIterator* iterator, int& result) const {
    if (!iterator) return kInvalidArgument;
    VoSet* first = firstSet();
    if (!first) return kFailure;
    // Each step goes to the next set that contains this item, not to the next set of the scene.
    // The early returns above leave result untouched.
    return api::walk(first, iterator, result, [this](const VoSet& set) { return nextSet(&set); });
}
