// What is selected in the model: an active and a current list of picked things, each in the order they were picked. The
// list mode says which of the two picking works on.
//
//     for (const Pick_item* item = PK_active_list(); item; item = item->next) use(PK_item_dag_node(item));
//
// A thing leaves the lists when it leaves the scene, on undo as well; it comes back unpicked. Whoever has picked says so with
// the notices of pick_flags.h.
#pragma once
#include "application/lists.h"
#include "construction/contacts/pick_item.h"

struct Pick_item : VO_ll_links<Pick_item>, qxDMD::PickItem {
    using qxDMD::PickItem::PickItem;

    bool isBoundToPath = false;  ///< picked at one place of those where instances show it
    uint32_t serial = 0;         ///< the order of picking, over both lists
    uint64_t order = 0;          ///< the same, and never begun anew
};

enum class PickListMode : int32_t { Active = 1, Current = 2 };

// ---- The lists: their first items, null where nothing is picked

Pick_item* PK_active_list();
Pick_item* PK_current_list();
bool PK_lists_empty();
/// The number of what is picked next: one more than the last, and 1001 again while nothing is picked.
uint32_t MO_next_model_serial();

/// The picked node, or the one that the picked thing belongs to.
Dag_node* PK_item_dag_node(const Pick_item* item);
/// The nodes of the active list, each once.
std::vector<Dag_node*> PK_active_nodes();
/// Those that are picked as a whole, in their order.
std::vector<Dag_node*> PK_active_whole_nodes();
/// Each as itself, on the list of the mode. True for a node without children.
bool DU_children_all_picked(const Dag_node* group);

/// A place in the active list, for walks during which others may pick and unpick. From an item that was unpicked it goes on
/// to the neighbours. The place is lost when all is unpicked at once.
class PickCursor {
 public:
    PickCursor();
    ~PickCursor();
    PickCursor(const PickCursor&) = delete;
    PickCursor& operator=(const PickCursor&) = delete;

    void toFirst();
    void toLast();
    void next();
    void previous();
    void lose() { place(nullptr); }

    /// Null when it was unpicked, too.
    const Pick_item* item() const { return m_item; }
    /// False when it went past an end, and for a place that is lost.
    bool isPlaced() const { return m_isPlaced; }

    // The lists tell all places of it: that everything is unpicked, and that an item leaves.
    static void loseAll();
    static void leave(const Pick_item* item);

 private:
    void place(const Pick_item* item);

    const Pick_item* m_item = nullptr;
    const Pick_item *m_before = nullptr, *m_behind = nullptr;  ///< of an item that was unpicked
    bool m_isPlaced = false;
    PickCursor* m_nextCursor;
};

// ---- Picking, on the list of the mode. The object's kind is an ItemKind; the parent is the node it belongs to, for a node its
// group.

/// What holds the object or lies in it is unpicked. False for what is picked or isn't in the scene. With a path, it is picked only there.
bool PK_pick_item(int32_t kind, void* object, Dag_node* parent, const Dag_path* path = nullptr);
/// The object goes by itself: a vertex that was picked as an edit point is unpicked as a vertex too.
bool PK_unpick_item(int32_t kind, void* object, Dag_node* parent);
bool PK_is_picked(int32_t kind, const void* object, const Dag_node* parent);
/// Picked in any way, on either list.
bool PK_is_object_picked(const void* object);
/// False when nothing was picked.
bool PK_unpick_all();

/// The same with the notices, and nothing is kept of what was unpicked.
bool PK_clear_picks();
/// The node and all its parts on both lists, with the notices.
void PK_unpick_node(Dag_node* node);

// ---- What was unpicked stays at hand, in the order of unpicking, until somebody frees it or unpicks all

Pick_item* PK_active_unpick_list();
Pick_item* PK_current_unpick_list();
void PK_free_unpick_list();

// ---- A tool can work on a list of its own. The user's is there again when the tool has taken its list away, with all that is
// still in the scene.

enum class PickContents : int32_t { None = 1, Copied = 2 };
/// False when there are eight already, which is reported.
bool PK_push_pick_list(PickContents contents);
/// What the list held counts as unpicked. The last list is emptied, and stays.
void PK_pop_pick_list();
bool PK_push_unpick_list(PickContents contents);
void PK_pop_unpick_list();
/// Two lists of the stack change places, by their numbers: 1 is the one on top. False, and that is reported, for others than there are.
bool PK_swap_pick_lists(int a, int b);
bool PK_swap_unpick_lists(int a, int b);

// ---- What may be picked, and where to

/// Unless this is allowed, picking a curve on surface unpicks all that is none, and the other way round. Answers the setting
/// before.
bool PK_set_mixing_allowed(bool allowed);

struct PickState {
    uint32_t mask = 0x4000000;  ///< kinds of things, for whoever looks for them on a screen
    int32_t filter = 12;        ///< 10, 11 or 12
    PickListMode mode = PickListMode::Active;
};
const PickState& PK_get_pick_state();
/// Other filters than those three are ignored.
void PK_set_pick_state(const PickState& state);

/// What has happened to the active list since its marks were last worked out.
struct PickChanges {
    const Pick_item* first = nullptr;            ///< of those picked since
    std::vector<Dag_node*> unpicked;             ///< whole nodes that have marks
    std::vector<qxDMD::PickItem> unpickedParts;  ///< that have marks
    bool isMore = false;                         ///< something was unpicked that marks nothing
};
/// Null when more has happened than can be told so.
const PickChanges* PK_unmarked_changes();
void PK_note_marked();

/// How often the lists have changed since that was last announced.
int PK_get_change_count();
void PK_reset_change_count();
