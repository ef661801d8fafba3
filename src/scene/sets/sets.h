// Selection sets: named collections of whole nodes and of their parts (control vertices, curves on surface, mesh
// vertices, lights, cameras). A universe keeps its sets in the order of their names.
#pragma once
#include <array>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/linear/matrix.h"
#include "scene/sets/set_items.h"

struct AR_camera_info;
struct Dag_node;

struct Set {
    Set();
    ~Set();
    Set(const Set&) = delete;
    Set& operator=(const Set&) = delete;

    const uint64_t serial = ++s_lastSerial;  ///< no other set has had it, at whatever address
    std::string name;
    SetItems items;          ///< written by ST_insertMember and the operations below
    bool exclusive = false;  ///< its members belong to no other set
    /// Where its scene joins another one, its members join the set that has its name there.
    bool joinsNamesake = false;
    qxLinear::AffineMatrix pivot;

 private:
    static inline uint64_t s_lastSerial = 0;
};

/// What a universe keeps.
struct SetList {
    std::deque<std::unique_ptr<Set>> sets;
};

/// How adding a member ended.
enum SetStatus {
    ST_NO_SET = 2,
    ST_ANCESTOR_IS_MEMBER = 5,
    ST_DESCENDANT_IS_MEMBER = 6,
    ST_PRESENT = 8,
    ST_FAILED = 9,
    ST_ADDED = 10,
};

// ---- The sets of the current universe. Without one there are none.

Set* ST_firstSet();
Set* ST_nextSet(const Set* set);
Set* ST_prevSet(const Set* set);
int ST_setCount();
bool ST_isSet(const Set* set);
Set* ST_findSet(const char* name);
/// Without `always`, a standing set of that name is the answer. A new one may get another name: unique among all names
/// of the scene. Announces nothing.
Set* ST_findOrCreateSet(const char* name, bool always);
/// An empty set, named after the source.
Set* ST_createSet(const Set* source);
/// Null for an exclusive set: its members can't be in two.
Set* ST_duplicateSet(const Set* set);
void ST_renameSet(Set* set, const char* name);
bool ST_deleteSet(Set* set);
void ST_deleteAllSets();
int ST_deleteEmptySets();

/// Whether a set may become exclusive: none of its members is in another one.
bool ST_canBeExclusive(const Set* set);
void ST_setExclusive(Set* set, bool exclusive);

// ---- Members. The node of a part is the one it belongs to; for whole nodes it isn't looked at.

int ST_memberCount(const Set* set);
/// The node of a part, and the parent of a node.
Dag_node* ST_memberNode(const SetItem& member);
/// The node of a part, and a node itself.
Dag_node* ST_nodeOf(const SetItem& member);
bool ST_itemInSet(const Set* set, int type, void* item, Dag_node* node);
bool ST_itemInAnySet(int type, void* item, Dag_node* node);
bool ST_itemInExclusiveSet(int type, void* item, Dag_node* node);

/// In the order of their names, here and below. Those that hold the node or parts of it ...
std::vector<Set*> ST_setsWithNode(const Dag_node* node);
/// ... and those that hold this very item.
std::vector<Set*> ST_setsContainingItem(int type, void* item, Dag_node* node);
/// Of these the next behind another set, which needn't hold it, or before that.
Set* ST_nextSetContainingItem(const Set* from, bool isBehind, int type, void* item, Dag_node* node);

/// Whatever else is in the set, and without a word to anybody: for sets that are read. False when it was there.
bool ST_insertMember(Set& set, const SetItem& member);
/// A thing is in a set once: neither beside a group that holds it, nor beside parts of its own. ST_ADDED where it can come in.
SetStatus ST_canHold(const Set* set, int type, void* item, Dag_node* node);
SetStatus ST_addItem(Set* set, int type, void* item, Dag_node* node);
/// Takes out a member. A node that isn't one takes the parts of it that are, but for mesh vertices.
bool ST_removeItem(Set* set, int type, void* item, Dag_node* node);
/// Undoable.
bool ST_removeItemUndoable(Set* set, int type, void* item, Dag_node* node);
/// What it holds of a node: vertices, curves and other parts.
std::vector<SetItem> ST_partsInSet(const Set* set, Dag_node* node);
/// Undoable. For successors of things that were members: nothing else is asked.
void ST_addMembersUndoable(Set* set, std::vector<SetItem> members);
/// For parts that others know by another name from now on: who renames them back at an undo tells it again.
void ST_replaceMembers(Set* set, const std::vector<SetItem>& before, const std::vector<SetItem>& after);
bool ST_removeFromAllSets(int type, void* item, Dag_node* node);
/// The same for a part that is being deleted. Mesh vertices come without their node.
void ST_itemDeleted(int type, void* item, Dag_node* node);
/// A deleted camera waits for its return, until it is freed.
void ST_cameraReturned(AR_camera_info* camera);
void ST_cameraFreed(AR_camera_info* camera);
/// Ends with the first answer other than 0; true when the walk ran to the end.
bool ST_forEachMember(const Set* set, const std::function<int(const SetItem&)>& visit);

/// False when the set has no pivot of its own.
bool ST_getPivot(const Set* set, qxLinear::AffineMatrix* pivot);
void ST_setPivotUndoable(Set* set, const qxLinear::AffineMatrix& pivot);
