#include "vorel/VoSettable.h"

#include "api/core/guards.h"
#include "api/scene/walks.h"
#include "construction/blends/blend_curves.h"
#include "geometry/control_vertices.h"
#include "scene/asks.h"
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
    /// Commands and blend curves replace their vertices each time that they run.
    bool isMadeAnew() const {
        if (type != ST_CURVE_CV && type != ST_SURFACE_CV) return false;
        return sceneAsks.hasHistory(node) || MO_blend_curve_of_node(node);
    }

    int type = 0;
    void* item = nullptr;
    Dag_node* node = nullptr;
};

std::vector<Set*> setsOf(const Member& member) {
    return member.item ? ST_setsContainingItem(member.type, member.item, member.node) : std::vector<Set*>();
}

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
    switch (ST_canHold(set, member.type, member.item, member.node)) {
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
    if (set->exclusive && ST_itemInAnySet(member.type, member.item, member.node)) return kInSet;
    if (!set->exclusive && ST_itemInExclusiveSet(member.type, member.item, member.node))
        return kInExclusiveSet;
    ST_addMembersUndoable(set, {{member.node, member.item, member.type}});
    return member.isIn(set) ? kSuccess : kNotCreated;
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
    for (Set* set : setsOf(member))
        if (ST_isSet(set)) ST_removeItemUndoable(set, member.type, member.item, member.node);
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
    return api::walk(first, iterator, result, [this](const VoSet& set) { return nextSet(&set); });
}
