// Hangers: typed attachments. Nodes, geometry records, control nodes, lights, cameras and other items each carry one
// list of them, known by its head and sorted by type, within a type by index.
#pragma once
#include <cstdint>

struct Dag_node;
struct Spline_surface;
struct zq_cnode;
struct zq_snode;

/// What hangs there. Types up to 50 are taken for one operation each: see get_hanger_index.
enum HangerType : int32_t {
    HL_ATTRIBUTES = 51,  ///< what a curve or surface was built as: arcs, lines ... on its first control node
    HL_SELECTION_HANDLE = 53,
    HL_LOCAL_ROTATE = 80,
    HL_CONST_PLANE_TRANSFORM = 90,
    HL_ISOPARMS = 100,  ///< highlighted ones
    HL_JOINT = 130,
    HL_CONSTRAINTS = 135,
    HL_CONSTRAINT_USES = 140,
    HL_PRE_CLUSTER = 150,
    HL_CLUSTER_PERCENT = 160,
    HL_CLUSTER_MEMBER = 170,
    HL_ANIM_NODE = 200,
    HL_PARAM_RANGE = 218,
    HL_DYNAMICS = 220,
    HL_LCL_PARAM_CTRL = 250,
    HL_BOUNDING_BOX = 400,
    HL_DATA_BLOCK = 600,
    HL_PERSISTENT_ID = 701,
    HL_LIGHT_HANDLE = 1700,
    HL_ITERMAT_CACHE = 2100,
    HL_DEFORM_HANDLE = 2200,
    HL_DATA_BLOCK_2 = 2500,
    HL_SCALE_ROTATION = 2610,
    HL_DATA_BLOCK_3 = 2620,
    HL_REVERSED_SURFACE = 2640,
    HL_TAKEN_OVER = 2650,
    HL_TO_FIRST_INPUT = 2660,
    HL_FORMER_STAND = 2670,
    HL_AS_MADE = 2675,
    HL_MADE_IN_MIRROR = 2680,
    HL_CURVE_NUMBER = 2690,
    HL_PART_NUMBER = 2692,       ///< of a node in a group that is copied
    HL_PART_OF_ORIGINAL = 2694,  ///< the number of that which it is a copy of
    HL_BLIND_DATA = 50000,
};

struct Hanger {
    int32_t type = 0;
    int32_t index = -1;    ///< -1: none
    void* data = nullptr;  ///< released as the type says
    Hanger* next = nullptr;
    Hanger* prev = nullptr;
};

/// A run of bytes hung on an item. The bytes belong to whoever hung them there.
struct Data_block {
    int32_t kind = 0;  ///< the hanger's type
    int32_t size = 0;
    void* data = nullptr;
};

// ---- Lists. What can change the list answers its new head; null is an empty list. In searches index -1 is any.

Hanger* alloc_hanger();
/// Hangs data on a list.
Hanger* insert_hanger(Hanger* list, int32_t type, int32_t index, void* data);
/// Before existing hangers of the same type and index. Without an index: behind the first that has none either.
Hanger* MO_hanger_insert_sorted(Hanger* list, Hanger* hanger);

Hanger* MO_find_hanger(Hanger* list, int32_t type, int32_t index = -1);
/// The next match after a hanger: `for (h = MO_find_hanger(list, t); h; h = MO_find_next_hanger(h, t))`.
Hanger* MO_find_next_hanger(Hanger* hanger, int32_t type, int32_t index = -1);
Hanger* MO_find_hanger_by_data(Hanger* list, const void* data);

/// Takes the hanger out of the list; it stays the caller's.
Hanger* MO_unlink_hanger(Hanger* list, Hanger* hanger);
/// Takes it out and frees it with its data.
Hanger* MO_remove_hanger(Hanger* list, Hanger* hanger);
/// Removes the hangers that match, the first alone without `all`, and frees their data as plain memory whatever the
/// type.
Hanger* MO_delete_hangers(Hanger* list, int32_t type, int32_t index, bool all = true);

/// Frees a hanger and what it holds, as its type demands; data of types nobody has claimed stays.
void free_hanger(Hanger* hanger);
void free_hanger_list(Hanger* list);
/// Copies what follows from one list to another and answers that one's head.
Hanger* MO_copy_hangers(const Hanger* from, Hanger* to);

// ---- Items by the kind numbers of picked items: 1 and most others up to 32 are nodes, 69 and 70 control nodes

Hanger* MO_get_hanger_list(int kind, void* item);
void MO_set_hanger_list(Hanger* list, void* item, int kind);

// ---- Indices for callers that tag items for the length of one operation: 1 to 50, 0 when all are in use

int get_hanger_index();
void free_hanger_index(int index);

// ---- Bytes hung on an item

/// The block and its bytes in one piece of memory, which goes with the hanger that gets it.
Data_block* MO_copy_data_block(const Data_block& from);
/// The next match, beginning with `hanger` itself. The index of blind data is its user type: -1 is one like any other there.
Hanger* MO_find_data_block(Hanger* hanger, int32_t type, int32_t index);
/// Size 0 when there are none.
Data_block MO_get_item_int_hanger(int kind, void* item, int32_t type, int32_t index);
/// False when there were none.
bool MO_remove_item_int_hanger(int kind, void* item, int32_t type, int32_t index);
/// Replaces what hangs there; size 0 removes it.
bool MO_set_item_int_hanger(int kind, void* item, int32_t type, int32_t index, int32_t size, void* data);

// ---- Nodes and geometry records, undoably

void DAG_add_hanger(Dag_node* node, int32_t type, int32_t index, void* data);
void DAG_delete_hanger(Dag_node* node, Hanger* hanger);
Hanger* DAG_find_hanger(const Dag_node* node, int32_t type, int32_t index = -1);
void DAG_ss_add_hanger(Spline_surface* ss, int32_t type, int32_t index, void* data);
void DAG_ss_delete_hanger(Spline_surface* ss, Hanger* hanger);

// ---- Control nodes, without undo

/// While this is on, nobody hears of control nodes that are deleted: for geometry that is made and dropped on the way.
void MO_inhibit_db_cnode_snode_callback(bool on);
bool MO_inhibit_db_cnode_snode_callback_value();
/// Tells of one that is being deleted.
void MO_control_node_deleted(zq_cnode* cv);
void MO_control_node_deleted(zq_snode* cv);
/// Tells of one that is being freed, and takes back what hangs on it. Threads free those of their copies.
void MO_control_node_freed(zq_cnode* cv);
void MO_control_node_freed(zq_snode* cv);

void DAG_cv_add_hanger(zq_cnode* cv, int32_t type, int32_t index, void* data);
void DAG_scv_add_hanger(zq_snode* cv, int32_t type, int32_t index, void* data);
Hanger* DAG_cv_find_hanger(const zq_cnode* cv, int32_t type, int32_t index = -1);
Hanger* DAG_scv_find_hanger(const zq_snode* cv, int32_t type, int32_t index = -1);
void DAG_cv_remove_hanger(zq_cnode* cv, Hanger* hanger);
void DAG_scv_remove_hanger(zq_snode* cv, Hanger* hanger);

/// What the node's curve or surface was built as: the hanger of its first control node. Null when there is none.
Hanger* DAG_get_key_points_hanger(const Dag_node* node);
