#include "picking/pick_lists.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <thread>
#include <unordered_map>
#include <unordered_set>

#include "application/undo.h"
#include "events/deletions.h"
#include "events/events.h"
#include "events/scene_access.h"
#include "nurbs/records.h"
#include "picking/pick_flags.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"

namespace {

using Items = std::unordered_multimap<const void*, Pick_item*>;

/// The items in order, and where to find them by what they name: selections can hold many thousands.
class PickList {
 public:
    Pick_item* first() const { return m_first; }

    bool holds(const void* object) const { return m_byObject.contains(object); }
    bool holds(int32_t kind, const void* object, const Dag_node* parent) const {
        const auto [begin, end] = m_byObject.equal_range(object);
        return std::any_of(begin, end, [=](const auto& entry) {
            const Pick_item* item = entry.second;
            return item->kind() == kind && (kind == ITEM_NODE || item->owner() == parent);
        });
    }

    void add(Pick_item* item) {
        VO_ll_append(m_last ? m_last : m_first, item);
        m_last = item;
        m_byObject.emplace(item->object(), item);
        m_byNode.emplace(item->dagNode(), item);
    }
    void remove(Pick_item* item) {
        takeOut(m_byObject, item->object(), item);
        takeOut(m_byNode, item->dagNode(), item);
        if (m_last == item) m_last = item->prev;
        VO_ll_remove(m_first, item);
        delete item;
    }

    /// Of the objects, or of the nodes they belong to. True when there was one that passes the test.
    template <class Test>
    bool removeByObject(const void* object, Test test) {
        return removeFrom(m_byObject, object, test);
    }
    template <class Test>
    bool removeByNode(const Dag_node* node, Test test) {
        return removeFrom(m_byNode, node, test);
    }

 private:
    template <class Test>
    bool removeFrom(Items& items, const void* key, Test test) {
        std::vector<Pick_item*> found;
        const auto [begin, end] = items.equal_range(key);
        for (auto at = begin; at != end; ++at)
            if (test(at->second)) found.push_back(at->second);
        for (Pick_item* item : found) remove(item);
        return !found.empty();
    }
    static void takeOut(Items& items, const void* key, const Pick_item* item) {
        const auto [begin, end] = items.equal_range(key);
        items.erase(std::find_if(begin, end, [=](const auto& entry) { return entry.second == item; }));
    }

    Pick_item* m_first = nullptr;
    Pick_item* m_last = nullptr;
    Items m_byObject, m_byNode;
};

PickList active, current;
PickState state;
constinit int changes = 0;

/// Faces and splines that other threads make for themselves also end there, and were never picked.
std::atomic<std::thread::id> pickingThread;

PickList& listOfMode() {
    return state.mode == PickListMode::Active ? active : current;
}

}  // namespace

Pick_item* PK_active_list() {
    return active.first();
}
Pick_item* PK_current_list() {
    return current.first();
}
bool PK_lists_empty() {
    return !active.first() && !current.first();
}

Dag_node* PK_item_dag_node(const Pick_item* item) {
    return item ? item->dagNode() : nullptr;
}

std::vector<Dag_node*> PK_active_nodes() {
    std::vector<Dag_node*> nodes;
    std::unordered_set<const Dag_node*> met;
    for (const Pick_item* item = active.first(); item; item = item->next)
        if (Dag_node* node = item->dagNode(); node && met.insert(node).second) nodes.push_back(node);
    return nodes;
}

// ---- Picking

bool PK_pick_item(int32_t kind, void* object, Dag_node* parent, const Dag_path* path) {
    if (kind == ITEM_NONE || !object || (kind != ITEM_NODE && !parent)) return false;
    if (PK_is_picked(kind, object, parent)) return false;
    auto item = std::make_unique<Pick_item>(kind, object, DagNodeInstance(parent, path));
    if (DAG_get_state_0040(item->dagNode())) return false;

    pickingThread = std::this_thread::get_id();
    item->isBoundToPath = path;
    listOfMode().add(item.release());
    ++changes;
    return true;
}

bool PK_unpick_item(int32_t kind, void* object, Dag_node* parent) {
    PickList& list = listOfMode();
    const bool isNode = kind == ITEM_NODE;
    const auto isIt = [=](const Pick_item* item) { return isNode || item->owner() == parent; };
    if (!list.removeByObject(object, isIt)) return false;
    ++changes;
    return true;
}

bool PK_is_picked(int32_t kind, const void* object, const Dag_node* parent) {
    return listOfMode().holds(kind, object, parent);
}

bool PK_is_object_picked(const void* object) {
    return active.holds(object) || current.holds(object);
}

bool PK_unpick_all() {
    PickList& list = listOfMode();
    if (!list.first()) return false;
    api_notify_pick_list_deleted();
    while (list.first()) list.remove(list.first());
    MSG_send_pick_list_modified();
    return true;
}

bool PK_clear_picks() {
    if (!PK_unpick_all()) return false;
    dag_send_pick_flags_modified();
    DAG_flush_pick_list_modified();
    return true;
}

// ---- What leaves the scene

namespace {

/// Listeners hear of it when all that leaves at once is gone.
int announceLater(bool wasPicked) {
    if (!wasPicked) return 0;
    ++changes;
    DAG_pick_flags_pending();
    return 0;
}

bool isPart(const Pick_item* item) {
    return item->kind() != ITEM_NODE;
}
bool isAnything(const Pick_item*) {
    return true;
}

int partsLeave(Dag_node* node) {
    return PK_lists_empty()
               ? 0
               : announceLater(active.removeByNode(node, isPart) | current.removeByNode(node, isPart));
}

int nodeLeaves(Dag_node* node) {
    DAG_forget_pick_flags(node);
    if (PK_lists_empty()) return 0;
    return announceLater(active.removeByNode(node, isAnything) | current.removeByNode(node, isAnything));
}

template <class Record>
int recordLeaves(Record* record) {
    if (pickingThread.load() != std::this_thread::get_id() || PK_lists_empty()) return 0;
    return announceLater(active.removeByObject(record, isPart) | current.removeByObject(record, isPart));
}

[[maybe_unused]] const bool listening = [] {
    MSG_sceneAccess.pickedItem = [](const Pick_item* item) {
        return MSG_PickedItem{item->kind(), item->object(), item->owner()};
    };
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
    const auto curveLeaves = [](int, MO_Curve_on_Surface* curve) { recordLeaves(curve); };
    MSG_connect_cos_deleted(curveLeaves);
    MSG_connect_cos_destroyed(curveLeaves);
    return true;
}();

}  // namespace

void PK_unpick_node(Dag_node* node) {
    if (PK_lists_empty()) return;
    if (!(active.removeByNode(node, isAnything) | current.removeByNode(node, isAnything))) return;
    ++changes;
    DAG_pick_flags_pending();
    if (VO_undo_is_active()) return;  // announced once, when all is undone or redone
    dag_send_pick_flags_modified();
    DAG_flush_pick_list_modified();
}

// ---- State

const PickState& PK_get_pick_state() {
    return state;
}
void PK_set_pick_state(const PickState& wanted) {
    const int32_t filter = wanted.filter >= 10 && wanted.filter <= 12 ? wanted.filter : state.filter;
    state = wanted;
    state.filter = filter;
}

int PK_get_change_count() {
    return changes;
}
void PK_reset_change_count() {
    changes = 0;
}
