/*
 * Holds the switches that silence groups of events, and writes out the trace line of an event. The
 * MSG_ functions change bits in the shared silenced mask or set traceOn, and begins() and trace()
 * in the header read them. When tracing is on, trace() hands the event's text and its arguments to
 * printTrace(), which fills in the placeholders.
 */
#include "events/sending.h"

#include <cstdio>
#include <string>
#include <string_view>

#include "application/application.h"
#include "base/os/system.h"
#include "base/report.h"

namespace events {
namespace {

// Returns the state from before the change, so that a caller can restore it. With silenced at 5,
// clearing Node leaves 4 and returns true.
bool setSilenced(Rules rule, bool silent) {
    const bool wasSilent = silenced & rule;
    silenced = silent ? silenced | rule : silenced & ~rule;
    return wasSilent;
}

}  // namespace

void printTrace(const char* text, const TraceValue* values, int count) {
    std::string line;
    const TraceValue* value = values;
    const TraceValue* const end = values + count;
    // Walks the values once, forwards, and drops those of other kinds for good. After the last one
    // it yields a blank value, so %d prints 0 and %s prints nothing.
    auto next = [&](auto... kinds) {
        while (value != end && ((value->kind != kinds) && ...)) ++value;
        return value != end ? *value++ : TraceValue();
    };
    auto take = [&](std::string_view placeholder) {
        const bool found = std::string_view(text).starts_with(placeholder);
        if (found) text += placeholder.size();
        return found;
    };

    while (*text) {
        if (take("0x%p")) {
            char digits[2 * sizeof(void*) + 1];
            snprintf(digits, sizeof digits, "%llx",
                     reinterpret_cast<unsigned long long>(next(TraceValue::Pointer).pointer));
            // The placeholder took the 0x of the text with it, so it is put back here.
            line.append("0x").append(digits);
        } else if (take("%d") || take("%llu")) {
            line += std::to_string(next(TraceValue::Number).number);
        } else if (take("%s")) {
            // A flag arrives as a Number, which %s shows as ON or OFF; a null text adds nothing.
            const TraceValue shown = next(TraceValue::Text, TraceValue::Number);
            if (shown.kind == TraceValue::Number) line += shown.number ? "ON" : "OFF";
            if (shown.kind == TraceValue::Text && shown.pointer)
                line += static_cast<const char*>(shown.pointer);
        } else {
            line += *text++;
        }
    }
    rptError("#MESSAGE#:  Sending '%s'\n", line.c_str());
}

}  // namespace events

using namespace events;

// The mask stores silence, so both the argument and the returned former state are negated.
bool MSG_setNodeMessagesEnabled(bool enabled) {
    return !setSilenced(Node, !enabled);
}
bool MSG_setShaderMessagesEnabled(bool enabled) {
    return !setSilenced(Shader, !enabled);
}
bool MSG_setUniverseMessagesEnabled(bool enabled) {
    return !setSilenced(Universe, !enabled);
}
bool MSG_suspendPickListMessages() {
    return setSilenced(PickList, true);
}
bool MSG_resumePickListMessages() {
    return setSilenced(PickList, false);
}

void MSG_setTrace(int on) {
    traceOn = on;
}

void MSG_initTrace() {
    if (VorelDebugEnabled() && qxOS::GetEnv("VOREL_DEBUG_MESSAGES")) MSG_setTrace(1);
}
