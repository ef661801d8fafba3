#include "vorel/VoSettable.h"

#include "api/core/guards.h"
#include "api/scene/walks.h"
#include "geometry/control_vertices.h"
#include "scene/sets/sets.h"
#include "vorel/VoSet.h"
#include "vorel/VoSetMember.h"

VoSettable::~VoSettable() = default;
bool VoSettable::extractType(int&, void*&, void*&) const {
    return false;
}

namespace {

/// What a wrapper stands for, as sets know it.
struct Member {
    explicit Member(const VoSettable* settable) {
        void* parent = nullptr;
        if (VoFriend::extractType(settable, type, item, parent) && type != ST_NODE)
            node = static_cast<Dag_node*>(parent);
        // A periodic shape repeats vertices: they stand for the first of them.
        if (type == ST_CURVE_CV || type == ST_SURFACE_CV) item = MO_cv_canonical_item(type, item, node);
    }
    bool isIn(const Set* set) const { return item && ST_itemInSet(set, type, item, node); }

    int type = 0;
    void* item = nullptr;
    Dag_node* node = nullptr;
};

/// From a set on, the first that holds the member.
Set* holding(const Member& member, Set* set, Set* (*step)(const Set*)) {
    while (set && !member.isIn(set)) set = step(set);
    return set;
}

}  // namespace

VoStatusCode VoSettable::addToSet(VoSet* wrapper) {
    auto* set = recordOf<Set>(wrapper);
    if (!set) return kInvalidArgument;
    const Member member(this);
    if (!member.item) return kFailure;
    if (member.isIn(set)) return kInSet;
    if (set->exclusive && ST_itemInAnySet(member.type, member.item, member.node)) return kInSet;
    if (!set->exclusive && ST_itemInExclusiveSet(member.type, member.item, member.node))
        return kInExclusiveSet;
    switch (ST_addItem(set, member.type, member.item, member.node)) {
        case ST_ADDED:
            return kSuccess;
        case ST_ANCESTOR_IS_MEMBER:
            return kGroupInSet;
        case ST_DESCENDANT_IS_MEMBER:
            return kPartInSet;
        default:
            return kNotCreated;
    }
}

VoStatusCode VoSettable::removeFromSet(VoSet* wrapper) {
    auto* set = recordOf<Set>(wrapper);
    if (!set) return kInvalidArgument;
    const Member member(this);
    if (!member.item) return kFailure;
    if (!member.isIn(set)) return kNotInSet;
    ST_removeItemUndoable(set, member.type, member.item, member.node);
    return kSuccess;
}

VoStatusCode VoSettable::removeFromAllSets() {
    const Member member(this);
    for (Set* set = holding(member, ST_firstSet(), ST_nextSet); set;
         set = holding(member, ST_nextSet(set), ST_nextSet))
        ST_removeItemUndoable(set, member.type, member.item, member.node);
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
    return VoFriend::constructSet(holding(Member(this), ST_firstSet(), ST_nextSet));
}
VoSet* VoSettable::nextSet(const VoSet* set) const {
    return VoFriend::constructSet(holding(Member(this), ST_nextSet(recordOf<Set>(set)), ST_nextSet));
}
VoSet* VoSettable::prevSet(const VoSet* set) const {
    return VoFriend::constructSet(holding(Member(this), ST_prevSet(recordOf<Set>(set)), ST_prevSet));
}

VoStatusCode VoSettable::nextSetD(VoSet* set) const {
    if (!VoFriend::isValid(set)) return kInvalidArgument;
    return api::moveOn(set, holding(Member(this), ST_nextSet(recordOf<Set>(set)), ST_nextSet));
}
VoStatusCode VoSettable::prevSetD(VoSet* set) const {
    if (!VoFriend::isValid(set)) return kInvalidArgument;
    return api::moveOn(set, holding(Member(this), ST_prevSet(recordOf<Set>(set)), ST_prevSet));
}

VoStatusCode VoSettable::applyIteratorToSets(VoIterator* iterator, int& result) const {
    if (!iterator) return kInvalidArgument;
    VoSet* first = firstSet();
    if (!first) return kFailure;
    return api::walk(first, iterator, result, [this](const VoSet& set) { return nextSet(&set); });
}
