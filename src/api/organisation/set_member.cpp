/*
 * Stands for one item's membership in one set: the key holds item, node and type, and m_parent is
 * the set. No iterator is kept; each step looks the item up again among the set's items and takes
 * its neighbour, so stepping ends once the item has left the set.
 */
#include "vorel/VoSetMember.h"

#include "api/core/guards.h"
#include "scene/sets/sets.h"
#include "vorel/VoSet.h"

VoSetMember::VoSetMember(Set* set) : m_parent(set) {}

VoObjectType VoSetMember::type() const {
    return kSetMemberType;
}
VoObject* VoSetMember::copyWrapper() const {
    return VoFriend::construct<VoSetMember>(key(), m_parent);
}

namespace {

// The first pointer of the key is the item, the second its node, and the number its type. moveOn()
// must pass them to setData() in that same order.
SetItem itemOf(const VoHashKey& key) {
    return {static_cast<Dag_node*>(key.getPtr2()), key.getPtr1(), key.getNum()};
}

// For a set of A, B and C, B gives C and C gives null. An item that isn't in the set gives null as
// well, and is tested first because the end can't be advanced. The result points into the set.
const SetItem* itemAfter(const Set& set, const SetItem& item) {
    const auto found = set.items.find(item);
    return found == set.items.end() || std::next(found) == set.items.end() ? nullptr : &*std::next(found);
}
const SetItem* itemBefore(const Set& set, const SetItem& item) {
    const auto found = set.items.find(item);
    return found == set.items.end() || found == set.items.begin() ? nullptr : &*std::prev(found);
}

VoSetMember* wrap(Set* set, const SetItem* item) {
    return item ? VoFriend::constructSetMember(set, item->type, item->item, item->node) : nullptr;
}

}  // namespace

VoObject* VoSetMember::object() const {
    if (!isValid()) return nullptr;
    const SetItem item = itemOf(key());
    return VoFriend::constructVorelObjectParentDagNode(item.type, item.item, item.node);
}
VoSet* VoSetMember::set() const {
    return isValid() ? VoFriend::constructSet(m_parent) : nullptr;
}

VoSetMember* VoSetMember::nextSetMember() const {
    return isValid() ? wrap(m_parent, itemAfter(*m_parent, itemOf(key()))) : nullptr;
}
VoSetMember* VoSetMember::prevSetMember() const {
    return isValid() ? wrap(m_parent, itemBefore(*m_parent, itemOf(key()))) : nullptr;
}

// Takes itemAfter or itemBefore as the step, and the error number to report when there is no
// neighbour. In that case the wrapper stays on its present item.
template <class Step>
VoStatusCode VoSetMember::moveOn(Step step, int atTheEnd) {
    if (!isValid()) return kInvalidWrapper;
    const SetItem* other = step(*m_parent, itemOf(key()));
    if (!other) return fail(atTheEnd);
    setData(other->item, other->node, other->type);
    return kSuccess;
}
VoStatusCode VoSetMember::nextSetMemberD() {
    return moveOn(itemAfter, 43002);
}
VoStatusCode VoSetMember::prevSetMemberD() {
    return moveOn(itemBefore, 43005);
}

// Removes the item from the set passed in, which needn't be the one that this membership belongs
// to.
VoStatusCode VoSetMember::removeFromSet(VoSet* set) {
    if (!isValid()) return kInvalidWrapper;
    auto* record = recordOf<Set>(set);
    if (!record) return kInvalidArgument;
    const SetItem item = itemOf(key());
    if (!ST_itemInSet(record, item.type, item.item, item.node)) return kNotInSet;
    ST_removeItemUndoable(record, item.type, item.item, item.node);
    return kSuccess;
}
