// What the table makes: signals, senders, connectors and the way from a number to its event.
#include "events/events.h"

#include "application/undo.h"
#include "base/signals.h"
#include "base/undo.h"
#include "events/sending.h"

namespace events {
namespace {

// ---- The signals

struct Signals {
#define EVENT(code, name, arguments, ...) MSG_Types<void arguments>::Signal name;
#define CASCADE(code, name, arguments, ...) MSG_Types<void arguments>::Signal name;
#define SIGNAL(code, name, arguments) MSG_Types<void arguments>::Signal name;
#define NOTICE(name, arguments, ...) MSG_Types<void arguments>::NoticeSignal name;
#include "events/events.def"
};

/// There before the first static object is made and after the last one is gone: both connect, and both send.
union Lasting {
    constexpr Lasting() : signals() {}
    ~Lasting() {}
    Signals signals;
};
constinit Lasting lasting;

template <class... Args>
auto sender(const Row& row, qxRTB::Signal<int, Args...>& signal) {
    return [&](Args... args) {
        if (begins(row, args...)) signal.send(row.code, args...);
    };
}

template <class... Args>
auto noticeSender(const Row& row, qxRTB::Signal<Args...>& signal) {
    return [&](Args... args) {
        if (begins(row, args...)) signal.send(args...);
    };
}

// Undo and redo report to the bus for as long as the process runs.
[[maybe_unused]] const bool undoIsHeard = [] {
    qxUndo::Manager* manager = qxUndo::getInstalledManager();
    manager->undoCalled.connect(MSG_send_undo_called);
    manager->redoCalled.connect(MSG_send_redo_called);
    return true;
}();

// ---- By number

struct Route {
    int code;
    void (*connect)(MSG_Handler handler);
    void (*disconnect)(MSG_Handler handler);
};

template <class Result, class Handler>
void callWith(Result (*connector)(Handler), MSG_Handler handler) {
    connector(reinterpret_cast<Handler>(handler));
}

/// Null when no event answers to the code.
const Route* findRoute(int code) {
    static constexpr Route routes[] = {
#define CASCADE(code, name, arguments, rules, trace)                                        \
    {Numbered & (rules) ? code : 0, [](MSG_Handler h) { callWith(MSG_connect_##name, h); }, \
     [](MSG_Handler h) { callWith(MSG_disconnect_##name, h); }},
#define EVENT(code, name, arguments, names, rules, trace) CASCADE(code, name, arguments, rules, trace)
#include "events/events.def"
    };
    constexpr int kFormerlyPruned = 49;  // programs still ask for dag_pruned by its old number
    if (code == kFormerlyPruned) code = MSG_code_dag_pruned;
    if (code == 0) return nullptr;
    for (const Route& route : routes)
        if (route.code == code) return &route;
    return nullptr;
}

}  // namespace

}  // namespace events

using namespace events;

// ---- What every row has

#define SIGNAL(code, name, arguments)                        \
    MSG_Types<void arguments>::Signal& MSG_signal_##name() { \
        return lasting.signals.name;                         \
    }
#define CONNECTORS(name, HandlerType)                            \
    qxRTB::Connection* MSG_connect_##name(HandlerType handler) { \
        return MSG_signal_##name().connect(handler);             \
    }                                                            \
    void MSG_disconnect_##name(HandlerType handler) {            \
        MSG_signal_##name().disconnect(handler);                 \
    }
// A handler may delete what it is told of. The next ones still find the record.
#define SENDER(name, arguments, names, makeSender)         \
    void MSG_send_##name arguments {                       \
        const qxHearthBase::RecordsStay stay;              \
        makeSender(rows::name, MSG_signal_##name()) names; \
    }

#define CASCADE(code, name, arguments, ...) \
    SIGNAL(code, name, arguments)           \
    CONNECTORS(name, MSG_Types<void arguments>::Handler)
#define EVENT(code, name, arguments, names, ...) \
    CASCADE(code, name, arguments)               \
    SENDER(name, arguments, names, sender)
#define TWIN(code, name, owner, arguments, names, ...)       \
    MSG_Types<void arguments>::Signal& MSG_signal_##name() { \
        return MSG_signal_##owner();                         \
    }                                                        \
    CONNECTORS(name, MSG_Types<void arguments>::Handler)     \
    SENDER(name, arguments, names, sender)
#define NOTICE(name, arguments, names, ...)                        \
    MSG_Types<void arguments>::NoticeSignal& MSG_signal_##name() { \
        return lasting.signals.name;                               \
    }                                                              \
    CONNECTORS(name, MSG_Types<void arguments>::NoticeHandler)     \
    SENDER(name, arguments, names, noticeSender)
#include "events/events.def"

void MSG_connectByType(int code, MSG_Handler handler) {
    const Route* route = handler ? findRoute(code) : nullptr;
    if (route) route->connect(handler);
}

void MSG_disconnectByType(int code, MSG_Handler handler) {
    const Route* route = handler ? findRoute(code) : nullptr;
    if (route) route->disconnect(handler);
}
