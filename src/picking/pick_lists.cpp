/*
 * Keeps two selections, active and current, each a stack of pick lists beside a stack of lists of
 * what was unpicked. Picking makes an item, moves whatever overlaps it or may not be mixed with it
 * to the top unpicked list, and appends it to the top list of the mode in `state`. Meanwhile
 * `unmarked` gathers what has changed since the marks were last worked out, and `areChangesPlain`
 * turns false once that record no longer tells everything. Hooks set in PK_listen take out items
 * whose node or object goes away, and cursors on the active list are moved off items that leave.
 */
#include "picking/pick_lists.h"

#include <memory>
#include <set>
#include <tuple>
#include <unordered_set>
#include <utility>

#include "application/application.h"
#include "application/undo.h"
#include "base/report.h"
#include "events/asks.h"
#include "events/deletions.h"
#include "events/events.h"
#include "nurbs/records.h"
#include "picking/pick_flags.h"
#include "references/placements.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/reference_kinds.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"

namespace {

/// The items by what they name, each key with all of its items, those of one kind together: selections can hold many thousands.
class PickIndex {
 public:
    // The item's address is part of the entry, so several items with the same key and kind stand
    // side by side.
    void add(const void* key, Pick_item* item) { m_entries.emplace(key, item->kind(), item); }
    // The entry is found again by the item's kind and address, so this has to run while the item
    // still exists.
    void remove(const void* key, Pick_item* item) { m_entries.erase({key, item->kind(), item}); }

    /// The items of the key that pass the test.
    template <class Test>
    std::vector<Pick_item*> find(const void* key, Test test) const {
        // The answer is a separate vector, so callers can take items out of the index while they
        // go through it. Within a kind it is sorted by address, not by order of picking.
        std::vector<Pick_item*> found;
        for (auto at = m_entries.lower_bound({key, INT32_MIN, nullptr});
             at != m_entries.end() && std::get<0>(*at) == key; ++at)
            if (test(std::get<2>(*at))) found.push_back(std::get<2>(*at));
        return found;
    }
    std::vector<Pick_item*> ofKind(const void* key, int32_t kind) const {
        std::vector<Pick_item*> found;
        // Starting at the wanted kind skips the key's other items, so a node with thousands of
        // picked vertices costs nothing when another kind is asked for.
        for (auto at = m_entries.lower_bound({key, kind, nullptr});
             at != m_entries.end() && std::get<0>(*at) == key && std::get<1>(*at) == kind; ++at)
            found.push_back(std::get<2>(*at));
        return found;
    }

 private:
    std::set<std::tuple<const void*, int32_t, Pick_item*>> m_entries;
};

// What has happened since PK_note_marked. `first` is the earliest item picked since then; later
// picks are appended behind it, so the list from there to its end is new.
constinit PickChanges unmarked;
// Once false it stays false until PK_note_marked. PK_unpick_node may put it back, but only if it
// was true when that call began to remove things.
constinit bool areChangesPlain = true;  ///< `unmarked` tells all that has happened

bool isPart(const Pick_item* item) {
    return item->kind() != ITEM_NODE;
}
bool isAnything(const Pick_item*) {
    return true;
}

/// It owns its items.
struct PickList {
    // The links keep the order in which items were added. Both indexes hold the same items, so add
    // and take are the places to change any of the three.
    Pick_item* first = nullptr;
    Pick_item* last = nullptr;
    PickIndex byObject, byNode;

    bool holds(const void* object) const { return !byObject.find(object, isAnything).empty(); }
    void add(std::unique_ptr<Pick_item> owned) {
        Pick_item* item = owned.release();
        VO_ll_append(last ? last : first, item);
        last = item;
        byObject.add(item->object(), item);
        byNode.add(item->dagNode(), item);
    }
    // Ownership goes to the caller, and dropping the result destroys the item. Everything that
    // reads the item's neighbours comes before VO_ll_remove unlinks it.
    std::unique_ptr<Pick_item> take(Pick_item* item) {
        // The new part of the list now begins one further on. With A, B, C and `first` at B,
        // taking B moves it to C; taking C then leaves null, and the next pick sets it again.
        if (unmarked.first == item) unmarked.first = item->next;
        PickCursor::leave(item);
        byObject.remove(item->object(), item);
        byNode.remove(item->dagNode(), item);
        if (last == item) last = item->prev;
        VO_ll_remove(first, item);
        return std::unique_ptr<Pick_item>(item);
    }
    /// False when there are none.
    bool remove(const std::vector<Pick_item*>& items) {
        // The result of take is dropped, so the items are destroyed here, not kept as unpicked.
        for (Pick_item* item : items) take(item);
        return !items.empty();
    }
    // Items leave through take, so that cursors and `unmarked.first` don't keep pointing at them.
    void clear() {
        while (first) take(first);
    }
};

/// Tools put lists on top of the user's, and take them away when they are done.
struct Selection {
    // Both stacks start with one list and pop leaves the last one standing, so back() is valid at
    // any time.
    std::vector<PickList> picked = std::vector<PickList>(1);
    std::vector<PickList> unpicked = std::vector<PickList>(1);  ///< what was taken out of the selection last
};
// The user's own list counts too, so tools can put seven on top of it.
constexpr size_t kMostLists = 8;

Selection active, current;
PickState state;
// Rises at most once for a call, however many items that call moves.
constinit int changes = 0;
constinit uint64_t lastPick = 0, lastMarked = 0;  ///< picks are numbered as long as the program runs
constinit bool isMixingAllowed = false;

// Any mode other than Active works on the current selection.
Selection& selectionOfMode() {
    return state.mode == PickListMode::Active ? active : current;
}
PickList& listOfMode() {
    return selectionOfMode().picked.back();
}
PickList& unpickedOfMode() {
    return selectionOfMode().unpicked.back();
}

/// Curves on surface are worked on by other tools than anything else.
bool areOfOneClass(const Pick_item& a, const Pick_item& b) {
    const auto isOnSurface = [](const Pick_item& item) {
        return item.kind() == ITEM_CURVE_ON_SURFACE || item.kind() == ITEM_CURVE_ON_SURFACE_CV;
    };
    return isOnSurface(a) == isOnSurface(b);
}

// Comparing with the first item is enough while mixing is off, because the others had to pass the
// same test. An empty list takes anything.
bool mayJoin(const PickList& list, const Pick_item& item) {
    return isMixingAllowed || !list.first || areOfOneClass(*list.first, item);
}

void noteUnpicked(const Pick_item& item) {
    // The order of the cases matters. An item picked after the last marking has no marks to take
    // away: if PK_note_marked ran at pick 5, an item with order 6 goes unrecorded, while one with
    // order 4 is noted.
    if (!DAG_pick_has_marks(item.kind()))
        unmarked.isMore = true;
    else if (state.mode != PickListMode::Active)
        areChangesPlain = false;
    else if (item.order > lastMarked)
        return;
    else if (isPart(&item))
        unmarked.unpickedParts.push_back(item);
    else
        unmarked.unpicked.push_back(item.dagNode());
}

/// False when there are none.
bool unpick(PickList& list, const std::vector<Pick_item*>& items) {
    // Items change lists without being copied, so pointers to them stay good until the unpicked
    // list lets them go.
    PickList& unpicked = unpickedOfMode();
    for (Pick_item* item : items) {
        noteUnpicked(*item);
        // The unpicked list keeps to one class as well: an item that doesn't fit destroys what was
        // there before it.
        if (!mayJoin(unpicked, *item)) unpicked.clear();
        unpicked.add(list.take(item));
    }
    // While nothing is picked, nobody hears that nodes move. Marks that are left then go all together.
    if (PK_lists_empty()) areChangesPlain = false;
    return !items.empty();
}

}  // namespace

Pick_item* PK_active_list() {
    return active.picked.back().first;
}
Pick_item* PK_current_list() {
    return current.picked.back().first;
}
// Looks at the top lists only. Items in lists beneath a pushed one don't count.
bool PK_lists_empty() {
    return !PK_active_list() && !PK_current_list();
}

// A node is listed once for each of its items that qualifies; unlike PK_active_nodes, this doesn't
// filter out repeats.
std::vector<Dag_node*> PK_active_whole_nodes() {
    std::vector<Dag_node*> nodes;
    for (const Pick_item* item = PK_active_list(); item; item = item->next)
        if (item->kind() == ITEM_NODE || item->kind() == Pick_item::Curve) nodes.push_back(item->dagNode());
    return nodes;
}

uint32_t MO_next_model_serial() {
    constexpr uint32_t kFirst = 1001;
    static uint32_t last = kFirst - 1;
    // Under a pushed list the lists beneath may still hold items with serials, so an empty top
    // list doesn't start the count again. Otherwise picks into an empty selection get 1001, 1002
    // and so on, and 1001 again once all is unpicked.
    const bool isPushed = active.picked.size() > 1 || current.picked.size() > 1;
    return last = PK_lists_empty() && !isPushed ? kFirst : last + 1;
}

Dag_node* PK_item_dag_node(const Pick_item* item) {
    return item ? item->dagNode() : nullptr;
}

std::vector<Dag_node*> PK_active_nodes() {
    std::vector<Dag_node*> nodes;
    // A node with several picked parts comes once, at the place of its first item. Items without a
    // node are passed over.
    std::unordered_set<const Dag_node*> met;
    for (const Pick_item* item = PK_active_list(); item; item = item->next)
        if (Dag_node* node = item->dagNode(); node && met.insert(node).second) nodes.push_back(node);
    return nodes;
}

// ---- Places in the list

namespace {
// Head of a chain through all living cursors, which is how leave and loseAll reach them.
constinit PickCursor* firstCursor = nullptr;
}

PickCursor::PickCursor() : m_nextCursor(firstCursor) {
    firstCursor = this;
}
PickCursor::~PickCursor() {
    // Going from link to link lets the first cursor be taken out like any other.
    PickCursor** link = &firstCursor;
    while (*link != this) link = &(*link)->m_nextCursor;
    *link = m_nextCursor;
}

// A null item leaves the cursor unplaced. Neighbours remembered from an item that left earlier are
// forgotten.
void PickCursor::place(const Pick_item* item) {
    m_item = item;
    m_before = m_behind = nullptr;
    m_isPlaced = item;
}
// Cursors walk the active selection, whatever the mode is.
void PickCursor::toFirst() {
    place(active.picked.back().first);
}
void PickCursor::toLast() {
    place(active.picked.back().last);
}
// If the item under the cursor has left, the step goes to the neighbour that leave remembered, so
// a loop can unpick as it walks.
void PickCursor::next() {
    place(m_item ? m_item->next : m_behind);
}
void PickCursor::previous() {
    place(m_item ? m_item->prev : m_before);
}

void PickCursor::loseAll() {
    for (PickCursor* cursor = firstCursor; cursor; cursor = cursor->m_nextCursor) cursor->lose();
}
// Has to run while the item is still linked. With A, B, C and a cursor on B, B's leaving stores A
// as before and C as behind; if C leaves next, behind moves on to what follows C.
void PickCursor::leave(const Pick_item* item) {
    for (PickCursor* cursor = firstCursor; cursor; cursor = cursor->m_nextCursor) {
        // Kept in a variable because the next line clears m_item, and the two after it still need
        // the answer.
        const bool isHere = cursor->m_item == item;
        if (isHere) cursor->m_item = nullptr;
        if (isHere || cursor->m_before == item) cursor->m_before = item->prev;
        if (isHere || cursor->m_behind == item) cursor->m_behind = item->next;
    }
}

// ---- Picking

namespace {

/// Nodes and construction entities may come to lie elsewhere, or on nothing, and referenced things on no node: they are told by
/// themselves.
bool standsAlone(int32_t kind) {
    return kind == ITEM_NODE || kind == ITEM_DISPLAYABLE || isOfReferences(kind);
}
auto belongsTo(int32_t kind, const Dag_node* parent) {
    // Kind and parent are captured by value, since the test is used after this function has
    // returned.
    return [=](const Pick_item* item) { return standsAlone(kind) || item->owner() == parent; };
}

/// The nearest nodes picked as a whole that hold this. False when there are none.
bool unpickAround(PickList& list, Dag_node* node) {
    bool found = false;
    // Starts with the node itself and climbs, stopping at the first level where something was
    // picked. All instances on a level are tried, because what lies below one is shown below the
    // others too.
    for (; node && !found; node = node->parent)
        for (Dag_node* each = DAG_get_first_instance(node); each; each = each->nextInstance)
            found |= unpick(list, list.byObject.find(each, isAnything));
    return found;
}

void unpickWithin(PickList& list, Dag_node* top) {
    // Items are looked up by the node they lie on. Cameras are also looked up by their record, as
    // a camera's item need not be filed under the node met here.
    DAG_for_each_below(top, [&](const Dag_node* node) {
        unpick(list, list.byNode.find(node, isAnything));
        if (const AR_camera_info* camera = DAG_get_camera(node))
            unpick(list, list.byObject.ofKind(camera, ITEM_CAMERA));
    });
}

/// A camera is in the scene three times.
void unpickAroundCamera(PickList& list, const AR_camera_info& camera) {
    for (Dag_node* node : {camera.eyeNode, camera.viewNode, camera.upNode}) unpickAround(list, node);
}

/// Other parts of the node that are the same thing, or move it.
void unpickRivals(PickList& list, const Pick_item& item) {
    // Each row names the kind being picked, then the kind that makes way for it. The rows for
    // displayables work in that direction only.
    static constexpr std::pair<int32_t, int32_t> rivals[] = {
        {ITEM_CURVE_EDIT_POINT, ITEM_CURVE_CV},
        {ITEM_CURVE_CV, ITEM_CURVE_EDIT_POINT},
        {ITEM_SURFACE_EDIT_POINT, ITEM_SURFACE_CV},
        {ITEM_SURFACE_CV, ITEM_SURFACE_EDIT_POINT},
        {ITEM_DISPLAYABLE, ITEM_CURVE_CV},
        {ITEM_DISPLAYABLE, ITEM_CURVE_EDIT_POINT},
        {ITEM_DISPLAYABLE, ITEM_SURFACE_CV},
        {ITEM_DISPLAYABLE, ITEM_SURFACE_EDIT_POINT},
        {ITEM_CURVE_ON_SURFACE, ITEM_CURVE_ON_SURFACE_CV},
        {ITEM_CURVE_ON_SURFACE_CV, ITEM_CURVE_ON_SURFACE},
    };
    const Dag_node* const node = item.dagNode();
    // Brings a vertex and its curve to the same key: a vertex gives the curve it belongs to, a
    // curve gives itself.
    const auto curveOf = [node](const Pick_item& each) -> const void* {
        if (each.kind() != ITEM_CURVE_ON_SURFACE_CV) return each.object();
        return DAG_find_curve_on_surface(node, static_cast<const zq_cnode*>(each.object()));
    };
    for (const auto& [kind, rival] : rivals) {
        if (kind != item.kind()) continue;
        std::vector<Pick_item*> found = list.byNode.ofKind(node, rival);
        // One node can carry several curves on surface, and only the same curve is a rival.
        // Picking a vertex of curve A unpicks A as a whole, but leaves a picked curve B alone.
        if (rival == ITEM_CURVE_ON_SURFACE || rival == ITEM_CURVE_ON_SURFACE_CV)
            std::erase_if(found, [&](const Pick_item* each) { return curveOf(*each) != curveOf(item); });
        unpick(list, found);
    }
}

/// Nothing is picked twice, as itself and as a part of something: who works on all that is picked would meet it twice.
void makeRoomFor(PickList& list, const Pick_item& item) {
    if (!list.first) return;
    if (item.kind() == ITEM_CAMERA)
        return unpickAroundCamera(list, *static_cast<const AR_camera_info*>(item.object()));
    Dag_node* node = item.dagNode();
    const bool isNode = item.kind() == ITEM_NODE;
    // A node's own entry needs no look, as the caller has ruled out that it is picked, so the
    // search starts at its parent; a part starts at its node. If something around it was picked,
    // nothing inside that was picked as well, and the work is done.
    if (unpickAround(list, isNode ? node->parent : node)) return;
    isNode ? unpickWithin(list, node) : unpickRivals(list, item);
}

/// False when nothing was picked.
bool unpickAll() {
    PickList& list = listOfMode();
    if (!list.first) return false;
    // Sent while the items are still on the list.
    api_notify_pick_list_deleted();
    if (state.mode == PickListMode::Active) PickCursor::loseAll();
    // Emptied first, so that the swap leaves the picked list empty and makes its former items the
    // unpicked ones.
    PK_free_unpick_list();
    std::swap(list, unpickedOfMode());
    // The items moved in one go without passing through noteUnpicked, so `unmarked` knows nothing
    // of them.
    areChangesPlain = false;
    return true;
}

/// A camera can't be picked while one of its nodes is a template.
bool isTemplated(const Pick_item& item) {
    if (item.kind() != ITEM_CAMERA) return false;
    const auto* camera = static_cast<const AR_camera_info*>(item.object());
    return DAG_get_templated(camera->eyeNode) || DAG_get_templated(camera->viewNode) ||
           DAG_get_templated(camera->upNode);
}

}  // namespace

bool PK_pick_item(int32_t kind, void* object, Dag_node* parent, const Dag_path* path) {
    if (kind == ITEM_NONE || !object || (!standsAlone(kind) && !parent)) return false;
    // Picking a symmetric pair picks its first child instead. A pair without children picks
    // nothing.
    if (kind == ITEM_NODE && DAG_get_symmetric(static_cast<Dag_node*>(object))) {
        parent = static_cast<Dag_node*>(object);  // the pair isn't the user's, the leaf is
        object = DAG_get_first_child(parent);
        if (!object) return false;
        parent = static_cast<Dag_node*>(object)->parent;
    }
    if (PK_is_picked(kind, object, parent)) return false;
    auto item = std::make_unique<Pick_item>(kind, object, DagNodeInstance(parent, path));
    // These refusals come before any list is touched, so the selection stays as it was.
    if (DAG_is_deleted(item->dagNode()) || isTemplated(*item)) return false;

    item->isBoundToPath = path;
    // Drawn before unpickAll can empty the list, so an item that replaces the whole selection
    // continues the count and doesn't go back to 1001.
    item->serial = MO_next_model_serial();
    const bool isAlone = !mayJoin(listOfMode(), *item) && unpickAll();
    makeRoomFor(listOfMode(), *item);
    item->order = ++lastPick;
    if (state.mode != PickListMode::Active) areChangesPlain = false;
    // The address stays the same when ownership moves into the list on the next line.
    if (!unmarked.first) unmarked.first = item.get();
    listOfMode().add(std::move(item));
    ++changes;
    // Who hears of it may delete the object: it has to be on the list by then, to leave it.
    if (isAlone) MSG_send_pick_list_modified();
    // A listener may have taken the item off again, so after the notice the list is asked afresh.
    return !isAlone || PK_is_picked(kind, object, parent);
}

bool PK_unpick_item(int32_t kind, void* object, Dag_node* parent) {
    PickList& list = listOfMode();
    // Here the kind only decides whether the parent has to match; PK_is_picked compares the kind
    // itself too.
    if (!unpick(list, list.byObject.find(object, belongsTo(kind, parent)))) return false;
    ++changes;
    return true;
}

bool PK_is_picked(int32_t kind, const void* object, const Dag_node* parent) {
    const auto belongs = belongsTo(kind, parent);
    const auto isIt = [&](const Pick_item* item) { return item->kind() == kind && belongs(item); };
    return !listOfMode().byObject.find(object, isIt).empty();
}

bool DU_children_all_picked(const Dag_node* group) {
    // Stops at the first child that isn't picked. A group without children counts as all picked.
    Dag_node* child = DAG_get_first_child(group);
    while (child && PK_is_picked(ITEM_NODE, child, child->parent)) child = child->next;
    return !child;
}

bool PK_is_object_picked(const void* object) {
    // Asks both selections, whatever the mode.
    return active.picked.back().holds(object) || current.picked.back().holds(object);
}

bool PK_unpick_all() {
    if (!unpickAll()) return false;
    MSG_send_pick_list_modified();
    return true;
}

bool PK_clear_picks() {
    if (!PK_unpick_all()) return false;
    dag_send_pick_flags_modified();
    DAG_flush_pick_list_modified();
    // Freed last, so that whoever hears the notices can still read what was unpicked.
    PK_free_unpick_list();
    return true;
}

// ---- What was unpicked, and lists on top of others

Pick_item* PK_active_unpick_list() {
    return active.unpicked.back().first;
}
Pick_item* PK_current_unpick_list() {
    return current.unpicked.back().first;
}
void PK_free_unpick_list() {
    unpickedOfMode().clear();
}

namespace {

bool push(std::vector<PickList>& stack, PickContents contents, const char* fullMessage) {
    if (stack.size() == kMostLists) {
        rptError("%s", fullMessage);
        return false;
    }
    PickList list;
    for (const Pick_item* item = contents == PickContents::Copied ? stack.back().first : nullptr; item;
         item = item->next) {
        auto copy = std::make_unique<Pick_item>(*item);
        // The copy brought along the links of its original, which lead into the other list.
        copy->next = copy->prev = nullptr;
        list.add(std::move(copy));
    }
    // PickList has no destructor, so the local one going out of scope doesn't free the items that
    // now belong to the stack.
    stack.push_back(std::move(list));
    areChangesPlain = false;
    return true;
}

/// The user's own list stays, empty.
void pop(std::vector<PickList>& stack) {
    areChangesPlain = false;
    // Dropping a PickList frees nothing by itself, so its items have to be destroyed first.
    stack.back().clear();
    if (stack.size() > 1) stack.pop_back();
}

bool swapLists(std::vector<PickList>& stack, int a, int b) {
    const int count = static_cast<int>(stack.size());
    for (const int place : {a, b}) {
        if (place >= 1 && place <= count) continue;
        rptError("Invalid pick list stack index: %d.\nTop of pick stack = %d\n", place, count - 1);
        return false;
    }
    if (a == b) return true;
    // Places count from the top, beginning with 1. With three lists, places 1 and 3 swap the
    // entries 2 and 0.
    std::swap(stack[static_cast<size_t>(count - a)], stack[static_cast<size_t>(count - b)]);
    areChangesPlain = false;
    // A cursor would otherwise go on walking a list that may no longer be the top one.
    PickCursor::loseAll();
    return true;
}

}  // namespace

bool PK_push_pick_list(PickContents contents) {
    return push(selectionOfMode().picked, contents, "Pick list stack blown\n");
}
void PK_pop_pick_list() {
    // What the top list held becomes the unpicked items, and listeners hear of it, before the list
    // beneath comes up again.
    PK_unpick_all();
    pop(selectionOfMode().picked);
    ++changes;
}
bool PK_push_unpick_list(PickContents contents) {
    return push(selectionOfMode().unpicked, contents, "Unpick list stack blown\n");
}
void PK_pop_unpick_list() {
    pop(selectionOfMode().unpicked);
}

bool PK_swap_pick_lists(int a, int b) {
    return swapLists(selectionOfMode().picked, a, b);
}
bool PK_swap_unpick_lists(int a, int b) {
    return swapLists(selectionOfMode().unpicked, a, b);
}

// Returns the former setting, for the caller to put back. Switching it off doesn't sort out a list
// that is already mixed.
bool PK_set_mixing_allowed(bool allowed) {
    return std::exchange(isMixingAllowed, allowed);
}

// ---- What leaves the scene

namespace {

/// Takes items out of all lists. False when nothing was picked.
template <class Test>
bool forget(PickIndex PickList::*index, const void* key, Test test) {
    // Pushed-over lists are searched too. Items found only among the unpicked are destroyed as
    // well, but don't count as found, since nobody sees them as picked.
    bool found = false;
    for (Selection* selection : {&active, &current}) {
        const auto removeFrom = [&](PickList& list) {
            return list.first && list.remove((list.*index).find(key, test));
        };
        for (PickList& list : selection->picked) found |= removeFrom(list);
        for (PickList& list : selection->unpicked) removeFrom(list);
    }
    // The recorded parts may name the very thing that is leaving, so the record is given up even
    // when nothing was picked.
    if (found || !unmarked.unpickedParts.empty()) areChangesPlain = false;
    return found;
}

/// Listeners hear of it when all that leaves at once is gone.
int announceLater(bool wasPicked) {
    if (!wasPicked) return 0;
    ++changes;
    DAG_pick_flags_pending();
    return 0;
}

int partsLeave(Dag_node* node) {
    // The node itself stays picked; only its parts go.
    return announceLater(forget(&PickList::byNode, node, isPart));
}

int nodeLeaves(Dag_node* node) {
    // Done even if the node isn't picked, because it can carry marks for something picked above or
    // below it.
    DAG_forget_pick_flags(node);
    return announceLater(forget(&PickList::byNode, node, isAnything));
}

template <class Record>
int recordLeaves(Record* record) {
    // The lists have no lock, so they are touched on the model thread only.
    if (!VO_isModelThread()) return 0;
    return announceLater(forget(&PickList::byObject, record, isPart));
}

}  // namespace

void PK_listen() {
    // The type of each slot selects the matching instance of recordLeaves.
    deletions::picks::node = nodeLeaves;
    deletions::picks::contents = partsLeave;
    deletions::picks::curve_cv = recordLeaves;
    deletions::picks::surface_cv = recordLeaves;
    deletions::picks::trim = recordLeaves;
    deletions::picks::polyset = recordLeaves;
    deletions::picks::polygon = recordLeaves;
    deletions::picks::polyset_vertex = recordLeaves;
    deletions::picks::camera = recordLeaves;
    deletions::picks::light = recordLeaves;
    deletions::picks::reference = recordLeaves;
    const auto curveLeaves = [](int, MO_Curve_on_Surface* curve) { recordLeaves(curve); };
    MSG_connect_cos_deleted(curveLeaves);
    MSG_connect_cos_destroyed(curveLeaves);
    MSG_connect_image_plane_destroyed([](int, VW_Image* image) { recordLeaves(image); });
    MSG_connect_displayable_deleted([](int, VO_Displayable* displayable) { recordLeaves(displayable); });
    MSG_connect_ref_file_removed([](int, qxDMD::RefFile& file) {
        recordLeaves(&file);
        if (!file.hasParts()) return;
        // Layers and objects of a file can be picked by themselves, so they go with it. The first
        // index that gives null ends the loop.
        for (size_t i = 0; auto* layer = file.layer(i); ++i) recordLeaves(layer);
        for (size_t i = 0; auto* object = file.object(i); ++i) recordLeaves(object);
    });
    MSG_connect_ref_fileset_removed([](int, qxDMD::RefFileset& fileset) { recordLeaves(&fileset); });
}

void PK_unpick_node(Dag_node* node) {
    const std::vector<Pick_item*> items = active.picked.back().byNode.find(node, isAnything);
    // Plain means that the whole node is the only item lying on it and the current list is empty,
    // so noting that one node tells everything.
    const bool isPlain = items.size() == 1 && !isPart(items[0]) && !current.picked.back().first;
    // Noted now, because forget destroys the item.
    if (isPlain) noteUnpicked(*items[0]);
    // Read after noteUnpicked, which may clear it for good reason, and before forget, which clears
    // it whenever it finds something.
    const bool werePlain = areChangesPlain;
    if (!forget(&PickList::byNode, node, isAnything)) return;
    ++changes;
    if (VO_undo_is_active()) return DAG_pick_flags_pending();  // announced once, when all is undone or redone
    // One node after the other may be deleted: its marks go, and those of the others stay.
    areChangesPlain = isPlain && werePlain && !PK_lists_empty();
    if (!areChangesPlain) DAG_pick_flags_pending();
    dag_send_pick_flags_modified();
    DAG_flush_pick_list_modified();
}

// ---- State

const PickState& PK_get_pick_state() {
    return state;
}
void PK_set_pick_state(const PickState& wanted) {
    // Worked out before `state` is overwritten. Only 10 to 12 are accepted: if 11 is set and 9 is
    // wanted, 11 stays while the other settings are taken over.
    const int32_t filter = wanted.filter >= 10 && wanted.filter <= 12 ? wanted.filter : state.filter;
    state = wanted;
    state.filter = filter;
}

const PickChanges* PK_unmarked_changes() {
    // Null tells the caller to work the marks out from the lists. Otherwise this is the live
    // record, which PK_note_marked empties.
    return areChangesPlain ? &unmarked : nullptr;
}
// Belongs right after the marks have been brought in line with the lists: from here on, all items
// picked so far count as marked.
void PK_note_marked() {
    unmarked = {};
    areChangesPlain = true;
    lastMarked = lastPick;
}

int PK_get_change_count() {
    return changes;
}
void PK_reset_change_count() {
    changes = 0;
}
