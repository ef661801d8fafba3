// What all senders share: the rules that keep them silent, and the trace.
#pragma once
#include <type_traits>

#include "events/events.h"

namespace events {

using Rules = unsigned;
constexpr Rules Always = 0, Node = 1, Shader = 2, Universe = 4, PickList = 8, NonNull = 16, Numbered = 32;

/// The switches, as the rules they bring into force.
inline constinit Rules silenced = 0;
inline constinit bool traceOn = false;

struct Row {
    int code;
    Rules rules;
    const char* trace;
};

namespace rows {
#define EVENT(code, name, arguments, names, rules, trace) inline constexpr Row name{code, rules, trace};
#define CASCADE(code, name, arguments, rules, trace) inline constexpr Row name{code, rules, trace};
#define TWIN(code, name, owner, arguments, names, rules, trace) inline constexpr Row name{code, rules, trace};
#define NOTICE(name, arguments, names, rules, trace) inline constexpr Row name{0, rules, trace};
#include "events/events.def"
}  // namespace rows

/// An argument as the trace prints it.
struct TraceValue {
    enum Kind { Nothing, Pointer, Number, Text } kind = Nothing;
    const void* pointer = nullptr;
    long long number = 0;

    TraceValue() = default;
    template <class Value>
    explicit TraceValue(const Value& value) {
        if constexpr (std::is_same_v<Value, const char*>)
            kind = Text, pointer = value;
        else if constexpr (std::is_pointer_v<Value> && !std::is_function_v<std::remove_pointer_t<Value>>)
            kind = Pointer, pointer = value;
        else if constexpr (std::is_integral_v<Value>)
            kind = Number, number = static_cast<long long>(value);
    }
};
void printTrace(const char* text, const TraceValue* values, int count);

template <class... Args>
void trace(const Row& row, const Args&... args) {
    if (!traceOn || !*row.trace) return;
    const TraceValue values[] = {TraceValue(args)..., TraceValue()};
    printTrace(row.trace, values, sizeof...(args));
}

inline bool firstIsNull() {
    return false;
}
template <class First, class... Rest>
bool firstIsNull(const First& first, const Rest&...) {
    if constexpr (std::is_pointer_v<First>) return !first;
    return false;
}

/// Every sender begins here: false when the event's rules keep it silent, else the trace is printed.
template <class... Args>
bool begins(const Row& row, const Args&... args) {
    if (row.rules & silenced) return false;
    if ((row.rules & NonNull) && firstIsNull(args...)) return false;
    trace(row, args...);
    return true;
}

}  // namespace events
