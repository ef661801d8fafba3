/*
 * Searches, compares, changes and frees null-ended arrays of option symbols. One array can be
 * current for the whole program; it is installed here and searched by name from its start. The
 * typed setters go through one helper that checks a symbol's kind before casting it.
 */
#include "options/arrays.h"

#include "base/os/memory.h"
#include "options/values.h"

namespace {

// Borrowed, not owned. freeSymbolArray doesn't reset it, so an installed array has to be replaced
// before it is freed.
TuiSymbol** currentArray = nullptr;

template <class Symbol, class... Values>
int setAs(TuiSymbol* symbol, TuiType type, Values... values) {
    // The kind is tested before the cast, which checks nothing itself. A null symbol gives -1 too,
    // so callers can pass on a failed search.
    return symbol && symbol->type() == type ? static_cast<Symbol*>(symbol)->set(values...) : -1;
}

template <class Use>
int forEachText(TuiSymbol* const* array, const char* name, Use use) {
    int result = -1;
    for (; array && name && *array; ++array)
        if ((*array)->type() == TUI_STRING && (*array)->nameView() == name)
            result = use(static_cast<TuiStringSymbol*>(*array));
    return result;
}

}  // namespace

// Installations can be nested if each user puts back the array that was answered.
TuiSymbol** setCurrentSymbolArray(TuiSymbol** array) {
    return std::exchange(currentArray, array);
}

TuiSymbol* findInCurrentArray(std::string_view name) {
    for (TuiSymbol** symbol = currentArray; symbol && *symbol; ++symbol)
        if ((*symbol)->nameView() == name) return *symbol;
    return nullptr;
}

int symbolArraysMatch(TuiSymbol* const* a, TuiSymbol* const* b) {
    if (!a || !b) return 0;
    for (; *a; ++a, ++b)
        if (!*b || (*a)->nameView() != (*b)->nameView()) return 0;
    return 1;
}

int getStringInArray(TuiSymbol* const* array, const char* name, const char** text) {
    return forEachText(array, name, [&](TuiStringSymbol* symbol) { return symbol->get(text); });
}

int setStringInArray(TuiSymbol* const* array, const char* name, const char* text) {
    return forEachText(array, name, [&](TuiStringSymbol* symbol) { return symbol->set(text); });
}

void freeSymbolArray(TuiSymbol** array) {
    for (TuiSymbol** symbol = array; symbol && *symbol; ++symbol) delete *symbol;
    MA_free(array);
}

// A switch is kept as an integer symbol, with 1 or 0.
int setBoolValue(TuiSymbol* s, bool value) {
    return setAs<TuiIntegerSymbol>(s, TUI_INTEGER, int(value));
}
int setIntegerValue(TuiSymbol* s, int value) {
    return setAs<TuiIntegerSymbol>(s, TUI_INTEGER, value);
}
// Floats and doubles share one kind of symbol, so either setter works on it.
int setFloatValue(TuiSymbol* s, float value) {
    return setAs<TuiFloatSymbol>(s, TUI_FLOAT, double(value));
}
int setDoubleValue(TuiSymbol* s, double value) {
    return setAs<TuiFloatSymbol>(s, TUI_FLOAT, value);
}
int setStringValue(TuiSymbol* s, const char* text) {
    return setAs<TuiStringSymbol>(s, TUI_STRING, text);
}
int setTripleValue(TuiSymbol* s, const float* values) {
    return setAs<TuiTripleSymbol>(s, TUI_TRIPLE, values);
}
int setDoubleArrayValue(TuiSymbol* s, const double* values, unsigned count) {
    return setAs<TuiDoubleArraySymbol>(s, TUI_DOUBLE_ARRAY, values, count);
}
