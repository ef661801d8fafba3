/*
 * Copies option values between symbols and the plain variables that a binding list names. Reading
 * looks the options up by name among the global ones; writing finds the symbols in a table and
 * passes them to the typed setters. The kind in a record alone decides how its untyped pointer is
 * cast, so it must match the variable's real type.
 */
#include "options/bindings.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "base/report.h"
#include "options/arrays.h"
#include "options/global.h"
#include "options/table.h"

namespace {

template <class T>
T& as(void* variable) {
    return *static_cast<T*>(variable);
}

// For the name "line" the calls get "lineR", "lineG" and "lineB" with three floats in a row. The
// text passed on lives only as long as the call.
template <class Use>
void forEachComponent(const char* name, float* colour, Use use) {
    for (const char* letter = "RGB"; *letter; ++letter, ++colour)
        use((std::string(name) + *letter).c_str(), *colour);
}

void readText(const char* name, char*& variable) {
    const char* text = tuiStringOption(name);
    // An empty option leaves the variable as it was, so reading can't clear a text.
    if (!*text) return;
    // The variable must hold null or memory from malloc, as it is freed here and replaced by a
    // copy of its own.
    std::free(variable);
    variable = strdup(text);
}

void readVector(const char* name, std::vector<double>* variable) {
    if (!variable) return qxUtilPrint("V is null!\n");
    // Starting from null and 0 gives an empty vector if the lookup sets neither.
    const double* values = nullptr;
    unsigned count = 0;
    tuiGetDoubleArray(name, &values, &count);
    variable->assign(values, values + count);
}

}  // namespace

int tuiReadBindings(const TuiOptionBinding* list) {
    for (; list && list->name; ++list) tuiReadBinding(*list);
    return 1;
}

int tuiReadBinding(const TuiOptionBinding& binding) {
    const char* name = binding.name;
    void* variable = binding.variable;
    switch (binding.kind) {
        case kBindInteger:
        case kBindIntegerOption:
            as<int>(variable) = tuiIntegerOption(name);
            break;
        case kBindFloat:
            tuiGetFloat(nullptr, name, &as<float>(variable));
            break;
        case kBindDouble:
            tuiGetDouble(nullptr, name, &as<double>(variable));
            break;
        case kBindColour:
            forEachComponent(name, &as<float>(variable), [](const char* component, float& value) {
                value = float(tuiIntegerOption(component));
            });
            break;
        case kBindString:
            readText(name, as<char*>(variable));
            break;
        case kBindTriple:
            // The variable's address is that of the first of three floats.
            std::copy_n(tuiTripleValue(name), 3, &as<float>(variable));
            break;
        case kBindDoubleVector:
            readVector(name, static_cast<std::vector<double>*>(variable));
            break;
        case kBindStringOut:
            break;
    }
    return 1;
}

void tuiWriteBindings(const TuiOptionBinding* list, TuiSymbolTable* table) {
    for (; list && list->name; ++list) tuiWriteBinding(*list, table ? *table : tuiGlobalSymbols());
}

void tuiWriteBinding(const TuiOptionBinding& binding, TuiSymbolTable& table) {
    void* variable = binding.variable;
    // Handled before the search below: a colour's values are kept under the three component names,
    // so a search for the plain name could end the function early. A missing component is passed
    // over, because the setter takes null.
    if (binding.kind == kBindColour) {
        forEachComponent(binding.name, &as<float>(variable), [&](const char* component, float& value) {
            // Fractions are cut off: 127.9 is stored as 127.
            setIntegerValue(table.findSymbol(component), int(value));
        });
        return;
    }
    TuiSymbol* symbol = table.findSymbol(binding.name);
    if (!symbol) return;
    switch (binding.kind) {
        case kBindInteger:
        case kBindIntegerOption:
            setIntegerValue(symbol, as<int>(variable));
            break;
        case kBindFloat:
            setFloatValue(symbol, as<float>(variable));
            break;
        case kBindDouble:
            setDoubleValue(symbol, as<double>(variable));
            break;
        case kBindString:
        case kBindStringOut:
            setStringValue(symbol, as<char*>(variable));
            break;
        case kBindTriple:
            setTripleValue(symbol, &as<float>(variable));
            break;
        case kBindDoubleVector: {
            auto& values = as<std::vector<double>>(variable);
            // The data pointer of an empty vector may be null, so the setter gets the address of
            // this value instead, with a count of 0.
            const double none = 0;
            setDoubleArrayValue(symbol, values.empty() ? &none : values.data(), unsigned(values.size()));
            break;
        }
        // Already dealt with above; listed so that the switch names every kind.
        case kBindColour:
            break;
    }
}

void tuiWriteBindingsInto(TuiSymbol* const* symbols, const TuiOptionBinding* list) {
    // A passing table makes the array searchable by name, so the same writing code serves it.
    // Bindings without a symbol in the array are skipped.
    const TuiTableReference table = new TuiSymbolTable;
    for (; symbols && *symbols; ++symbols) table->addSymbol(*symbols, false);
    tuiWriteBindings(list, table.get());
}

// Compares addresses, not names, and the first match wins. For a colour or a triple, that means
// the address of its first float.
const TuiOptionBinding* tuiFindBinding(const TuiOptionBinding* list, const void* variable) {
    for (; list && list->name; ++list)
        if (list->variable == variable) return list;
    return nullptr;
}

// For a single variable that has changed. One that isn't in the list is ignored.
void tuiWriteBoundVariable(const TuiOptionBinding* list, const void* variable) {
    if (auto* binding = tuiFindBinding(list, variable)) tuiWriteBinding(*binding, tuiGlobalSymbols());
}

void tuiStoreBoundInteger(const TuiOptionBinding* list, const void* variable) {
    auto* binding = tuiFindBinding(list, variable);
    if (binding && binding->kind == kBindIntegerOption)
        tuiSetIntegerOption(binding->name, as<int>(binding->variable));
}
