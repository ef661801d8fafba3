/*
 * Keeps three process-wide symbol tables and gives access by name to the options in them. The
 * `tuiSet` functions with an unused first argument meet in `setGlobal`, which creates a missing
 * symbol or checks the kind of a standing one, sets it and announces the change. The `tuiDefine`
 * functions take a similar path through `define`, but commit the value instead. Reads go to the
 * table's own getters or through `find`, which filters by kind so that the caller can fall back to
 * a default. New symbols enter the global table through `addNew`, which gives up ownership once
 * the table has accepted them.
 */
#include "options/global.h"

#include <string>
#include <unordered_map>

#include "options/references.h"
#include "options/table.h"
#include "options/values.h"

namespace {

/// Lives as long as the process: static objects may still ask for options while they are being destroyed.
template <int Which>
TuiSymbolTable& keptTable(const char* name) {
    // Each value of `Which` has a static of its own, which keeps the two unnamed tables apart.
    // `name` counts on the first call alone.
    static TuiSymbolTable* table = [name] {
        auto* made = new TuiSymbolTable(name);
        // This reference is not given back, so a counted reference that comes and goes elsewhere
        // cannot be the last one and delete the table.
        made->ref();
        return made;
    }();
    return *table;
}

// Keyed by the text of the name, not by the symbol: a number outlasts its symbol, and symbols of
// the same name in different tables share it.
std::unordered_map<std::string, unsigned>& symbolNumbers() {
    static auto* numbers = new std::unordered_map<std::string, unsigned>;
    return *numbers;
}

// The cast is unchecked and relies on the lookup's filter, so `type` must be the one that belongs
// to `Symbol`.
template <class Symbol>
Symbol* find(const char* name, TuiType type) {
    return name ? static_cast<Symbol*>(tuiGlobalSymbols().findSymbol(name, unsigned(type))) : nullptr;
}

TuiIntegerSymbol* findInteger(const char* name) {
    return find<TuiIntegerSymbol>(name, TUI_INTEGER);
}
TuiFloatSymbol* findFloat(const char* name) {
    return find<TuiFloatSymbol>(name, TUI_FLOAT);
}
TuiTripleSymbol* findTriple(const char* name) {
    return find<TuiTripleSymbol>(name, TUI_TRIPLE);
}
TuiDoubleArraySymbol* findArray(const char* name) {
    return find<TuiDoubleArraySymbol>(name, TUI_DOUBLE_ARRAY);
}

// A refused symbol is still held by the `unique_ptr` and is destroyed on return, so callers get
// null and have nothing to free.
template <class Symbol>
Symbol* addNew(std::unique_ptr<Symbol> symbol) {
    return tuiAddGlobalSymbol(symbol.get()) ? symbol.release() : nullptr;
}

// Answers 1 or 0. The lookup takes symbols of any kind, so a name held by another kind is a
// failure and does not lead to a second symbol of that name.
template <class Symbol, class... Values>
int setGlobal(const char* name, TuiType type, Values... values) {
    if (!name) return 0;
    TuiSymbol* symbol = tuiFindGlobalSymbol(name);
    if (!symbol) return addNew(std::make_unique<Symbol>(name, values...)) != nullptr;
    // The type test has to come first, since it is what makes the cast valid. A nonzero answer
    // from `set` ends in failure without an announcement.
    if (symbol->type() != type || static_cast<Symbol*>(symbol)->set(values...) != 0) return 0;
    symbol->valueChanged(false, false);
    return 1;
}

// The result of `set` is not looked at: for a standing symbol, a non-null answer says that the
// kind matches.
template <class Symbol, class... Values>
TuiSymbol* define(const char* name, TuiType type, Values... values) {
    if (!name) return nullptr;
    TuiSymbol* symbol = tuiFindGlobalSymbol(name);
    if (!symbol) return addNew(std::make_unique<Symbol>(name, values...));
    if (symbol->type() != type) return nullptr;
    static_cast<Symbol*>(symbol)->set(values...);
    symbol->commit();
    return symbol;
}

/// Where another kind holds the name, the symbol made by an earlier call stands in the list behind it.
template <class Symbol, class... Values>
Symbol* getOrCreate(const char* name, Values... values) {
    if (!name) return nullptr;
    if (TuiSymbol* found = tuiFindGlobalSymbol(name)) {
        if (auto* symbol = dynamic_cast<Symbol*>(found)) return symbol;
        // The lookup by name gives a single symbol, so one that shares its name with another kind
        // has to be searched for in the list. Without this walk, each call would add a further
        // duplicate.
        for (TuiSymbol* listed : tuiGlobalSymbols().symbols())
            if (listed->nameView() == name)
                if (auto* symbol = dynamic_cast<Symbol*>(listed)) return symbol;
    }
    return addNew(std::make_unique<Symbol>(name, values...));
}

}  // namespace

TuiSymbolTable& tuiGlobalSymbols() {
    return keptTable<0>("GlobalSymbols");
}
TuiSymbolTable& tuiAuxSymbols() {
    return keptTable<1>(nullptr);
}
TuiSymbolTable& hiddenSymbolTable() {
    return keptTable<2>(nullptr);
}

TuiSymbol* tuiFindGlobalSymbol(const char* name) {
    return name ? tuiGlobalSymbols().findSymbol(name) : nullptr;
}
int tuiAddGlobalSymbol(TuiSymbol* symbol) {
    return symbol ? tuiGlobalSymbols().addSymbol(symbol, true) : 0;
}
// Closing stops additions, not changes: `setGlobal` still sets a symbol that stands, but fails for
// a name that would have to be created.
void tuiSetGlobalSymbolsClosed(int closed) {
    tuiGlobalSymbols().setClosed(closed != 0);
}
void tuiSetSymbolLocked(const char* name, bool locked) {
    if (TuiSymbol* symbol = tuiFindGlobalSymbol(name)) symbol->setLocked(locked);
}

// The answer is 0 in every case, also for a null symbol, and so tells nothing about success.
int tuiSetSymbolLockWord(TuiSymbol* symbol, int word) {
    if (symbol) symbol->setLocked(word);
    return 0;
}

// ---- Get and set

int tuiGetDouble(void*, const char* name, double* value) {
    return tuiGlobalSymbols().getDouble(name, value) == 0;
}
int tuiGetFloat(void*, const char* name, float* value) {
    return tuiGlobalSymbols().getFloat(name, value) == 0;
}
int tuiGetInteger(void*, const char* name, int* value) {
    return tuiGlobalSymbols().getInteger(name, value) == 0;
}
int tuiGetString(void*, const char* name, const char** text) {
    return tuiGlobalSymbols().getString(name, text) == 0;
}

int tuiSetDouble(void*, const char* name, double value) {
    return setGlobal<TuiFloatSymbol>(name, TUI_FLOAT, value);
}
// Stored as a double in the same kind of symbol as `tuiSetDouble` uses. Widening keeps the float's
// rounding: 0.1f is stored as about 0.100000001.
int tuiSetFloat(void*, const char* name, float value) {
    return tuiSetDouble(nullptr, name, value);
}
int tuiSetInteger(void*, const char* name, int value) {
    return setGlobal<TuiIntegerSymbol>(name, TUI_INTEGER, value);
}
// Kept as 0 or 1 in an integer symbol, so the name must not be held by a `TuiBoolSymbol` or
// another kind.
int tuiSetBool(void*, const char* name, bool value) {
    return tuiSetInteger(nullptr, name, value);
}
int tuiSetString(void*, const char* name, const char* text) {
    return setGlobal<TuiStringSymbol>(name, TUI_STRING, text);
}
int tuiSetTriple(void*, const char* name, const float* values) {
    return values ? setGlobal<TuiTripleSymbol>(name, TUI_TRIPLE, values) : 0;
}
int tuiSetDoubleArray(void*, const char* name, const double* values, unsigned count) {
    return values ? setGlobal<TuiDoubleArraySymbol>(name, TUI_DOUBLE_ARRAY, values, count) : 0;
}

// ---- Values with a default

int tuiGetIntegerValue(const char* name) {
    auto* symbol = findInteger(name);
    return symbol ? symbol->value() : 0;
}
// A stored -1 looks the same as a missing option; where that matters, use `tuiGetInteger`.
int tuiIntegerOption(const char* name) {
    auto* symbol = findInteger(name);
    return symbol ? symbol->value() : -1;
}
// Any nonzero integer reads as true, -1 included. A missing name gives false, because
// `tuiGetIntegerValue` falls back to 0.
void tuiGetBool(void*, const char* name, bool* value) {
    if (value) *value = tuiGetIntegerValue(name) != 0;
}
float tuiFloatValue(const char* name) {
    auto* symbol = findFloat(name);
    return symbol ? float(symbol->value()) : 0;
}
const char* tuiStringOption(const char* name) {
    auto* symbol = find<TuiStringSymbol>(name, TUI_STRING);
    return symbol && symbol->value() ? symbol->value() : "";
}
void tuiSetStringOption(const char* name, const char* text) {
    tuiGlobalSymbols().setString(name, text);
}
int tuiSetIntegerOption(const char* name, int value) {
    return tuiSetInteger(nullptr, name, value);
}

// With three elements, indices 0 to 2 are read, while -1 and 3 give 0. The sign is tested before
// the conversion to unsigned.
double tuiDoubleArrayElement(const char* name, int index) {
    auto* symbol = findArray(name);
    return symbol && index >= 0 && unsigned(index) < symbol->count() ? symbol->element(unsigned(index)) : 0;
}
// Changes an element that exists and neither creates nor grows an array. The write goes straight
// into the symbol's storage, so the change has to be announced separately.
bool tuiSetDoubleArrayElement(const char* name, int index, double value) {
    auto* symbol = findArray(name);
    if (!symbol || index < 0 || unsigned(index) >= symbol->count()) return false;
    symbol->elementRef(unsigned(index)) = value;
    symbol->valueChanged(false, false);
    return true;
}
// A null name clears both outputs. A name that finds no array leaves them as the caller set them.
void tuiGetDoubleArray(const char* name, const double** values, unsigned* count) {
    if (auto* symbol = findArray(name))
        symbol->get(values, count);
    else if (!name)
        *values = nullptr, *count = 0;
}

// A write through the pointer is a plain memory write and announces nothing; whoever needs
// listeners or linked symbols to follow must call `valueChanged` on the symbol.
int* tuiIntegerRef(const char* name) {
    auto* symbol = findInteger(name);
    return symbol ? &symbol->valueRef() : nullptr;
}
float* tuiTripleRef(const char* name) {
    auto* symbol = findTriple(name);
    return symbol ? symbol->valueRef() : nullptr;
}
// All names share the one buffer, so copy the three floats before asking for a second triple.
// Until a first triple is found it holds zeros.
const float* tuiTripleValue(const char* name) {
    static float buffer[3] = {0, 0, 0};
    if (auto* symbol = findTriple(name)) symbol->get(buffer);
    return buffer;
}

// Copies from the global symbol into the given one; `tuiSaveSymbol` goes the other way. Both
// answer 0 whether or not there was a namesake.
int tuiLoadSymbol(TuiSymbol* symbol) {
    if (symbol) symbol->assign(tuiFindGlobalSymbol(symbol->name()));
    return 0;
}
int tuiSaveSymbol(TuiSymbol* symbol) {
    if (TuiSymbol* global = symbol ? tuiFindGlobalSymbol(symbol->name()) : nullptr) global->assign(symbol);
    return 0;
}

int tuiAuxSetString(const char* name, const char* text) {
    return tuiAuxSymbols().setString(name, text);
}
// Passes on the table's own answer, where 0 is success, the reverse of `tuiGetString`.
int tuiAuxGetString(const char* name, const char** text) {
    return tuiAuxSymbols().getString(name, text);
}

unsigned tuiSymbolNumber(const TuiSymbol* symbol) {
    if (!symbol || !symbol->name()) return 0;
    // Looks up with `find` because `operator[]` would add an entry for each name merely asked
    // about.
    const auto entry = symbolNumbers().find(symbol->name());
    return entry == symbolNumbers().end() ? 0 : entry->second;
}
void tuiSetSymbolNumber(const TuiSymbol* symbol, unsigned number) {
    if (symbol && symbol->name()) symbolNumbers()[symbol->name()] = number;
}

// ---- Defaults on first use

TuiSymbol* tuiDefineFloat(const char* name, double value) {
    return define<TuiFloatSymbol>(name, TUI_FLOAT, value);
}
TuiSymbol* tuiDefineInteger(const char* name, int value) {
    return define<TuiIntegerSymbol>(name, TUI_INTEGER, value);
}
TuiSymbol* tuiDefineString(const char* name, const char* text) {
    return define<TuiStringSymbol>(name, TUI_STRING, text);
}
TuiSymbol* tuiDefineTriple(const char* name, const float* values) {
    return define<TuiTripleSymbol>(name, TUI_TRIPLE, values);
}
TuiSymbol* tuiDefineDoubleArray(const char* name, const double* values, unsigned count) {
    return define<TuiDoubleArraySymbol>(name, TUI_DOUBLE_ARRAY, values, count);
}

TuiBoolSymbol* tuiGlobalBoolSymbol(const char* name) {
    return getOrCreate<TuiBoolSymbol>(name);
}
TuiFloatSymbol* tuiGlobalFloatSymbol(const char* name) {
    return getOrCreate<TuiFloatSymbol>(name, 0.0);
}
TuiIntegerSymbol* tuiGlobalIntegerSymbol(const char* name) {
    return getOrCreate<TuiIntegerSymbol>(name);
}
TuiTripleSymbol* tuiGlobalTripleSymbol(const char* name) {
    return getOrCreate<TuiTripleSymbol>(name);
}

// ---- The hidden table

TuiSymbol* findHiddenSymbol(const char* name) {
    return name ? hiddenSymbolTable().findSymbol(name) : nullptr;
}
// The -1 set beforehand is the answer when the table has no integer to deliver.
int hiddenIntegerOption(const char* name) {
    int value = -1;
    hiddenSymbolTable().getInteger(name, &value);
    return value;
}
// Unlike the global setters, this creates nothing and makes no announcement: a missing name or
// another kind gives false.
bool setHiddenIntegerOption(const char* name, int value) {
    TuiSymbol* symbol = findHiddenSymbol(name);
    return symbol && symbol->type() == TUI_INTEGER && static_cast<TuiIntegerSymbol*>(symbol)->set(value) == 0;
}
