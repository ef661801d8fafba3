#include "api/core/messages/messages.h"

#include <iterator>
#include <memory>
#include <type_traits>
#include <utility>

#include "api/core/classes.h"
#include "api/core/friend.h"
#include "api/core/kinds.h"
#include "api/core/messages/handlers.h"
#include "api/core/messages/notify.h"
#include "api/core/records/deleted_records.h"
#include "api/core/records/lent.h"
#include "application/undo.h"
#include "events/asks.h"
#include "events/events.h"
#include "references/placements.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "system/nesting.h"

namespace {

/// The functions of a message, and what they are told first.
struct Handlers {
    int type;
    HandlerList& list;

    template <class... Args>
    bool tell(Args... args) const {
        list.forEach([&](void* f) { reinterpret_cast<void (*)(int, Args...)>(f)(type, args...); });
        return true;
    }
};

// ---- Deliveries: what handlers get for the arguments of an event. False when there is nothing to tell.

struct Delivery {
    /// Some events tell of more than the message is about.
    template <class... Args>
    static bool concerns(Args&&...) {
        return true;
    }
};

struct Values : Delivery {
    template <class... Args>
    static bool send(const Handlers& handlers, Args... args) {
        return handlers.tell(args...);
    }
};

struct Nothing : Delivery {
    template <class... Args>
    static bool send(const Handlers& handlers, Args...) {
        return handlers.tell();
    }
};

/// What handlers change in the update cycle leads to another one within it.
struct Update : Delivery {
    static bool send(const Handlers& handlers, int serial) {
        handlers.list.forEachIdle(
            [&](void* f) { reinterpret_cast<void (*)(int, int)>(f)(handlers.type, serial); });
        return true;
    }
};

struct UpdatePass : Delivery {
    static bool send(const Handlers& handlers, int serial) {
        int passes = 0;
        handlers.list.forEachIdle(
            [&](void* f) { passes += reinterpret_cast<int (*)(int, int)>(f)(handlers.type, serial); });
        MSG_requestUpdatePass(passes);
        return true;
    }
};

/// A wrapper for the time of a message.
template <class Wrapper>
class Lent {
 public:
    explicit Lent(Wrapper* wrapper) : m_wrapper(wrapper), m_owner(api::lend<VoObject>(seen(wrapper))) {}
    explicit operator bool() const { return m_wrapper; }
    Wrapper* get() const { return m_wrapper; }

 private:
    Wrapper* m_wrapper;
    api::Lent<VoObject> m_owner;
};

template <auto construct>
struct Wrapped : Delivery {
    template <class Record, class... Rest>
    static bool send(const Handlers& handlers, Record* record, Rest...) {
        const Lent wrapper(construct(record));
        return wrapper && handlers.tell(wrapper.get());
    }
};

template <auto construct>
struct WrappedReference : Delivery {
    template <class Record>
    static bool send(const Handlers& handlers, Record& record) {
        return Wrapped<construct>::send(handlers, &record);
    }
};

/// Tells what has changed as well, by the bits of the notice.
template <auto construct>
struct WrappedChange : Delivery {
    template <class Record, class Notice>
    static bool send(const Handlers& handlers, Record& record, const Notice& notice) {
        const Lent wrapper(construct(&record));
        if constexpr (requires { int{notice.changes}; })
            return wrapper && handlers.tell(wrapper.get(), int{notice.changes});
        return false;
    }
};

template <auto construct, int kind>
struct WrappedEntry : Wrapped<construct> {
    template <class... Rest>
    static bool concerns(IR_ShaderEntry* entry, Rest...) {
        return entry && eventAsks.shaderEntryKind(entry) == kind;
    }
};

VoSurface* surfaceOf(Dag_node* node) {
    return VoFriend::constructSurface(DAG_get_spline_surface(node));
}

/// Other displayables stand for their locator: the first that depends on them.
VoLocator* locatorOf(VO_Displayable* displayable) {
    VoLocator* locator = VoFriend::constructLocator(displayable);
    for (int i = 0; displayable && !locator; ++i) {
        VO_Displayable* dependent = recordKinds.dependentOf(displayable, i);
        if (!dependent) break;
        locator = VoFriend::constructLocator(dependent);
    }
    return locator;
}

/// Nobody knows any more which geometry they belonged to.
template <class Wrapper = VoAttributes>
Wrapper* attributesAlone(Attributes* attributes) {
    constexpr Spline_surface* kNoParent = nullptr;
    if constexpr (Complete<Wrapper>) return VoFriend::construct<Wrapper>(VoHashKey(attributes), kNoParent);
    return nullptr;
}

using Node = Wrapped<VoFriend::constructDagNode>;
using SurfaceOfNode = Wrapped<surfaceOf>;
using CurveOnSurface = Wrapped<VoFriend::constructCurveOnSurface>;
using AttributesAlone = Wrapped<attributesAlone<>>;
using Cloud = Wrapped<VoFriend::constructCloud>;
using Locator = Wrapped<locatorOf>;
using Shader = WrappedEntry<VoFriend::constructShader, 1>;
using Texture = WrappedEntry<VoFriend::constructTexture, 2>;
using Light = Wrapped<VoFriend::constructLight>;
using Camera = Wrapped<VoFriend::constructCamera>;
using ReferenceFile = WrappedReference<VoFriend::constructReferenceFile>;
using ReferenceFileSet = WrappedReference<VoFriend::constructReferenceFileSet>;
using ReferenceFileChange = WrappedChange<VoFriend::constructReferenceFile>;
using ReferenceFileSetChange = WrappedChange<VoFriend::constructReferenceFileSet>;
using ReferenceLayerChange = WrappedChange<VoFriend::constructReferenceLayer>;

struct TwoNodes : Delivery {
    static bool send(const Handlers& handlers, Dag_node* node, Dag_node* group) {
        const Lent first(VoFriend::constructDagNode(node)), second(VoFriend::constructDagNode(group));
        return first && second && handlers.tell(first.get(), second.get());
    }
};

struct NodeAndMatrix : Delivery {
    static bool send(const Handlers& handlers, Dag_node* record, const double (*matrix)[4]) {
        const Lent node(VoFriend::constructDagNode(record));
        if (!node) return false;
        handlers.list.forEach([&](void* f) {
            VoTM own(matrix);  // handlers may change theirs
            reinterpret_cast<void (*)(int, VoDagNode*, VoTM*)>(f)(handlers.type, node.get(), &own);
        });
        return true;
    }
};

struct ModifiedNodes : Delivery {
    static bool send(const Handlers& handlers, int kind, void* item, MSG_NodeRoutine routine, void* data) {
        const Lent object(VoFriend::constructVorelObject(kind, item, nullptr));
        const VoNotifyDagNode_UserFunc notifier(routine, data);
        return object && handlers.tell(static_cast<const VoNotifyDagNode*>(&notifier), object.get());
    }
};

// ---- The messages

struct Message {
    HandlerList handlers;
    void* post = nullptr;
    bool listens = false;
};
Message messagesByType[kFirstUserMessage];

/// What tells of a node, a curve on surface, a shader, a texture, a layer, the picks or a scene after the fact. Who hears that it goes, or
/// gets other geometry, has to see it before.
template <int event, class First = void, class... Rest>
constexpr bool canWait() {
    for (const int before : {MSG_code_dag_deleted, MSG_code_dag_replace_geometry_pre, MSG_code_cos_deleted,
                             MSG_code_shader_deleted, MSG_code_texture_deleted})
        if (event == before) return false;
    for (const int told :
         {MSG_code_dag_instanced, MSG_code_layer_assign, MSG_code_layer_symmetry_modified,
          MSG_code_layer_state_modified, MSG_code_layer_visibility_modified, MSG_code_layer_added,
          MSG_code_layer_minor_attribute_modified, MSG_code_pick_list_modified, MSG_code_universe_created,
          MSG_code_universe_active, MSG_code_universe_merged, MSG_code_universe_deleted})
        if (event == told) return true;
    constexpr bool isKnown = std::is_same_v<First, Dag_node*> || std::is_same_v<First, IR_ShaderEntry*> ||
                             std::is_same_v<First, MO_Curve_on_Surface*>;
    return isKnown && (std::is_arithmetic_v<Rest> && ...);
}

/// Whether what a message tells of is still there when its turn comes. Nodes stay until then.
struct StillThere {
    template <class... Rest>
    explicit StillThere(Rest...) {}
    template <class... Rest>
    explicit StillThere(IR_ShaderEntry* entry, Rest...)
        : wrapper(api::lend<VoObject>(VoFriend::construct<VoShader>(VoHashKey(entry)))) {}
    template <class... Rest>
    explicit StillThere(MO_Curve_on_Surface* curve, Rest...)
        : wrapper(api::lend<VoObject>(seen(VoFriend::constructCurveOnSurface(curve)))) {}
    explicit operator bool() const { return !wrapper || VoIsValid(wrapper.get()); }
    std::shared_ptr<VoObject> wrapper;
};

/// The groups that show a reflected leaf twice aren't there for programs.
template <class Arg>
bool isOfReflection([[maybe_unused]] const Arg& arg) {
    if constexpr (std::is_same_v<Arg, Dag_node*>) return DAG_get_symmetric(arg);
    return false;
}

template <class How, int type, int event, class... Args>
void forward(int code, Args... args) {
    Message& message = messagesByType[type];
    if (code != event || !How::concerns(args...)) return;  // two events can share a signal
    if (nesting::Silence::now() || (isOfReflection(args) || ...)) return;
    if (qxUndo::getInstalledManager()->isDropping()) return;  // for programs that has been gone for long
    if constexpr (canWait<event, Args...>())
        if (nesting::Postponed::now())
            return nesting::Postponed::add([=, there = StillThere(args...)] {
                if (there) forward<How, type, event, Args...>(code, args...);
            });
    const nesting::ProgramAtWork atWork;
    if (!message.handlers.isEmpty() && !How::send({type, message.handlers}, args...)) return;
    if (message.post) reinterpret_cast<void (*)(Args...)>(message.post)(args...);
}

template <class How, int type, int event, class... Args>
void listen(bool on, qxRTB::Connection* (*connect)(void (*)(int, Args...)),
            void (*disconnect)(void (*)(int, Args...))) {
    if (!on) return disconnect(forward<How, type, event, Args...>);
    connect(forward<How, type, event, Args...>);
    invalidateBehindPrograms(event);
}

struct Route {
    int type;
    void (*listen)(bool on);
};
constexpr Route kRoutes[] = {
    {kSilentMessage, [](bool) {}},
#define MESSAGE(type, event, how)                                                                          \
    {k##type##Message, [](bool on) {                                                                       \
         listen<how, k##type##Message, MSG_code_##event>(on, MSG_connect_##event, MSG_disconnect_##event); \
     }},
#include "api/core/messages/messages.def"
};

const Route* findRoute(int type) {
    for (const Route& route : kRoutes)
        if (route.type == type) return &route;
    return nullptr;
}

/// A message listens to its event while somebody wants to hear of it.
void update(const Route& route) {
    Message& message = messagesByType[route.type];
    const bool isWanted = message.post || !message.handlers.isEmpty();
    if (std::exchange(message.listens, isWanted) != isWanted) route.listen(isWanted);
}

}  // namespace

bool messages::isBuiltIn(int type) {
    return findRoute(type);
}

bool messages::addHandler(int type, void* function) {
    const Route* route = findRoute(type);
    if (!route || !messagesByType[type].handlers.add(function)) return false;
    update(*route);
    return true;
}

bool messages::removeHandler(int type, void* function) {
    const Route* route = findRoute(type);
    if (!route || !messagesByType[type].handlers.remove(function)) return false;
    update(*route);
    return true;
}

void* messages::setPostFunction(int type, void* function) {
    if (type < 0 || type >= kFirstUserMessage) return nullptr;
    return std::exchange(messagesByType[type].post, function);
}

void messages::startPostFunctions() {
    for (const Route& route : kRoutes) update(route);
}
