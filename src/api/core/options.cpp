// Options by name.
#include "options/global.h"
#include "vorel/VoOptions.h"

namespace {

// Turns the getter's true or false into a status. A null name is told apart from a failed lookup:
// it gives kInvalidArgument, and the getter isn't called.
template <class Value, class Get>
VoStatusCode get(Get getter, const char* name, Value* value) {
    if (!name) return kInvalidArgument;
    return getter(nullptr, name, value) ? kSuccess : kFailure;
}
// Here a null name gives kFailure, the same as a value that the setter turns down; && keeps the
// setter from being called with it.
template <class Value, class Set>
VoStatusCode set(Set setter, const char* name, Value value) {
    return name && setter(nullptr, name, value) ? kSuccess : kFailure;
}

}  // namespace

VoStatusCode VoGetDouble(const char* name, double& value) {
    return get(tuiGetDouble, name, &value);
}
VoStatusCode VoGetInteger(const char* name, int& value) {
    return get(tuiGetInteger, name, &value);
}
VoStatusCode VoGetString(const char* name, const char*& text) {
    return get(tuiGetString, name, &text);
}

VoStatusCode VoSetDouble(const char* name, double value) {
    return set(tuiSetDouble, name, value);
}
VoStatusCode VoSetInteger(const char* name, int value) {
    return set(tuiSetInteger, name, value);
}
VoStatusCode VoSetString(const char* name, const char* text) {
    return set(tuiSetString, name, text);
}
