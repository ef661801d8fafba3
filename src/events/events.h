// Model events: how the library announces what has changed. Every event is a row of events.def; for a row named X
//
//     MSG_send_X(arguments)      calls the connected handlers, in the order they connected
//     MSG_connect_X(handler)     connects a plain function: void handler(int code, arguments)
//     MSG_disconnect_X(handler)
//     MSG_signal_X()             the signal itself, to connect a member function or a lambda through a client
//                                (include "base/signals.h")
//     MSG_code_X                 the event's number
//
// Handlers of the rows called NOTICE get the arguments alone. The model is changed from one thread at a time, and so
// are events sent and connected.
#pragma once
#include <cstdint>
#include <vector>

struct AR_camera_info;
struct AR_LightInfo;
struct Attributes;
struct CD_Cloud;
struct CellEvent;
struct cn_network;
struct Dag_node;
struct IR_ShaderEntry;
struct MO_Blend_Curve;
struct MO_Blend_Curve_Pt;
struct MO_Category;
struct MO_CmdReference;
struct MO_Command;
struct MO_Curve_on_Surface;
struct MO_DrawInfo;
struct MO_Layer;
struct MO_Mesh;
struct Pick_item;
struct RampType;
struct RGB;
struct Set;
struct Spline_surface;
class TuiSymbol;
struct UI_Function;
class ViewBookMark;
class ViewBookMarkGroup;
struct VO_Displayable;
struct VO_Universe;
struct VO_Window;
class VW_Image;
struct Winlayer;

namespace qx {
template <class T>
class Reference;
}

namespace qxDMD {
class DagNodeMetadata;
class MeshCurve;
class RefFile;
class RefFileset;
class RefLayer;
class SubdivRemapping;
class XSectionVisualDataGroup;
struct RefDrawAttributesModification;
struct RefFileModification;
struct RefFilesetModification;
struct RefLayerModification;
}  // namespace qxDMD

namespace qxRTB {
class Connection;
template <class... Args>
class Signal;
}  // namespace qxRTB

/// A routine that a listener applies to the nodes it handles.
using MSG_NodeRoutine = long (*)(void* data, Dag_node* node);

/// What a row's arguments, written as a function type, make of its handlers and its signal.
template <class Arguments>
struct MSG_Types;
template <class... Args>
struct MSG_Types<void(Args...)> {
    using Handler = void (*)(int code, Args...);
    using Signal = qxRTB::Signal<int, Args...>;
    using NoticeHandler = void (*)(Args...);
    using NoticeSignal = qxRTB::Signal<Args...>;
};

enum MSG_Code : int {
#define EVENT(code, name, ...) MSG_code_##name = code,
#define CASCADE(code, name, ...) MSG_code_##name = code,
#define TWIN(code, name, ...) MSG_code_##name = code,
#define SIGNAL(code, name, ...) MSG_code_##name = code,
#include "events/events.def"
};

#define CASCADE(code, name, arguments, ...)                                            \
    MSG_Types<void arguments>::Signal& MSG_signal_##name();                            \
    qxRTB::Connection* MSG_connect_##name(MSG_Types<void arguments>::Handler handler); \
    void MSG_disconnect_##name(MSG_Types<void arguments>::Handler handler);
#define EVENT(code, name, arguments, ...) \
    CASCADE(code, name, arguments)        \
    void MSG_send_##name arguments;
#define TWIN(code, name, owner, arguments, ...) EVENT(code, name, arguments)
#define SIGNAL(code, name, arguments) MSG_Types<void arguments>::Signal& MSG_signal_##name();
#define NOTICE(name, arguments, ...)                                                         \
    MSG_Types<void arguments>::NoticeSignal& MSG_signal_##name();                            \
    qxRTB::Connection* MSG_connect_##name(MSG_Types<void arguments>::NoticeHandler handler); \
    void MSG_disconnect_##name(MSG_Types<void arguments>::NoticeHandler handler);            \
    void MSG_send_##name arguments;
#include "events/events.def"

// ---- Senders that do more than one send

/// For the node and everything below it, children first. Handlers see `outermost` true for the node given
/// here only. A cluster announces modified geometry for its members as well.
void MSG_send_dag_modified(Dag_node* node);
void MSG_send_dag_modified_constraint(Dag_node* node);
void MSG_send_dag_group_modified_pre(Dag_node* node, bool keepWorldPosition);
void MSG_send_dag_group_modified(Dag_node* node, bool keepWorldPosition);

void MSG_send_dag_modified_geometry(Dag_node* node);
/// Control vertices that have moved, and nothing else.
struct MSG_MovedVertices {
    int kind;
    std::vector<void*> vertices;
};
/// "dag_modified_geometry" for a shape of which these alone have moved.
void MSG_send_dag_moved_vertices(Dag_node* node, const MSG_MovedVertices& moved);
/// For handlers that would look at all vertices, by the code that they got. Null when there may be more.
const MSG_MovedVertices* MSG_moved_vertices(int code);

/// For the node, and with `recurse` for everything below it first.
void MSG_send_dag_visible(Dag_node* node, int visible, int recurse);
void MSG_send_dag_templated(Dag_node* node, bool templated, int recurse);
void MSG_send_dag_disp_modified(Dag_node* node, int mask, bool value, int recurse);

/// For the node alone; a cluster announces modified geometry for its members before.
void MSG_send_dag_apply_transform(Dag_node* node, const double matrix[4][4]);

/// Only for nodes that hold a kernel surface.
void MSG_send_dag_trim_surface(Dag_node* node, int stage);
void MSG_send_dag_untrim_surface(Dag_node* node, int stage);

/// With kind 1 the item is a node, and everything below it and the members of a cluster are announced as
/// well.
void MSG_send_list_modified_nodes(int kind, void* item, MSG_NodeRoutine routine, void* data);

/// Followed by layer_assign for the layer.
void MSG_send_layer_assign_dag(Dag_node* node, int layer, int flag);
void MSG_send_layer_assign_disp(VO_Displayable* displayable, int layer);

/// The event that belongs to the entry's kind; none for lights.
void MSG_send_shader_entry_added(IR_ShaderEntry* entry);
void MSG_send_shader_entry_deleted(IR_ShaderEntry* entry);
void MSG_send_shader_entry_modified(IR_ShaderEntry* entry);

/// The event that belongs to the kind of a picked item: of the node, the curve on surface or the parent's
/// geometry.
void MSG_send_item_deleted(const Pick_item* item);
void MSG_send_item_modified(const Pick_item* item);
void MSG_send_item_event(int kind, void* object, Dag_node* parent);

// ---- The update cycle: what depends on the changed model brings itself up to date

/// Sends `update`, then `update_prepass` and `update_pass` for as long as handlers ask for another pass, and
/// `update_done`. Nothing in it is recorded for undo. Answers how many passes were asked for.
unsigned MSG_send_update();
/// The same when work is pending, else 0.
unsigned MSG_sendUpdateIfPending();

/// For handlers whose changes belong to the undo step of what started the cycle, those of programs among them: whether that is
/// recorded.
bool MSG_isCycleRecorded();
/// For handlers of a pass: what they did may have made others' work stale.
void MSG_requestUpdatePass(int count);
/// For handlers that leave work for a later cycle.
void MSG_keepUpdatePending();

/// While suspended no cycle runs. Suspensions don't nest; resuming runs a cycle at once.
void MSG_suspendUpdates();
void MSG_resumeUpdates();
bool MSG_isUpdateSuspended();

// ---- Switches; those that answer a value answer the previous one

bool MSG_setNodeMessagesEnabled(bool enabled);
bool MSG_setShaderMessagesEnabled(bool enabled);
bool MSG_setUniverseMessagesEnabled(bool enabled);
bool MSG_suspendPickListMessages();
bool MSG_resumePickListMessages();

/// Prints every event that is sent, through the report function.
void MSG_setTrace(int on);
/// Switches the trace on when debugging is enabled and VOREL_DEBUG_MESSAGES is set.
void MSG_initTrace();

// ---- By number

/// Any handler, cast. It has to take what the event's own handlers take.
using MSG_Handler = void (*)();

/// Codes that events.def doesn't mark as Numbered, and null handlers, do nothing.
void MSG_connectByType(int code, MSG_Handler handler);
void MSG_disconnectByType(int code, MSG_Handler handler);
