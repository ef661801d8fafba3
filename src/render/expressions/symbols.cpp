/*
 * Keeps the named values in one table for the whole process. Creating and updating both pass the
 * raw value through a check against the type first, and an empty result there makes the call fail
 * with the table untouched. Entries are never erased, and a map doesn't move its elements, so
 * pointers to symbols stay valid while others are added.
 */
#include "render/expressions/symbols.h"

#include <algorithm>
#include <map>
#include <optional>

namespace {

using Table = std::map<std::string, AR_Symbol, std::less<>>;

Table& table() {
    static Table instance;
    return instance;
}

// How many numbers a type needs; 0 marks types that aren't made of numbers.
size_t lengthOf(AR_ExpType type) {
    switch (type) {
        case AR_EXP_TYPE_SCALAR:
            return 1;
        case AR_EXP_TYPE_TRIPLE:
            return 3;
        case AR_EXP_TYPE_CV:
            return 4;
        default:
            return 0;
    }
}

using Value = decltype(AR_Symbol::value);

// Too few numbers fail, surplus ones are ignored and unused places stay 0: a triple from 1, 2, 3,
// 4 is stored as 1, 2, 3, 0.
std::optional<Value> valueOf(AR_ExpType type, std::span<const float> value) {
    const size_t length = lengthOf(type);
    if (length == 0 || value.size() < length) return {};
    std::array<float, 4> numbers = {};
    std::copy_n(value.begin(), length, numbers.begin());
    return numbers;
}

std::optional<Value> valueOf(AR_ExpType type, const AR_TextOrList& value) {
    if (const auto* text = std::get_if<std::string>(&value))
        return type == AR_EXP_TYPE_FILENAME || AR_is_of_scene(type) ? std::optional<Value>(*text)
                                                                    : std::nullopt;
    const AR_List& list = std::get<AR_List>(value);
    // One null entry rejects the whole list, so stored lists can be followed without checking
    // their elements.
    const bool isWhole = std::ranges::find(list, nullptr) == list.end();
    return type == AR_EXP_TYPE_ARRAY && isWhole ? std::optional<Value>(list) : std::nullopt;
}

bool insert(std::string_view name, AR_ExpType type, std::optional<Value> value, bool locked,
            RR_ExpPtr definition) {
    if (!value) return false;
    // A taken name leaves the existing symbol as it was, whatever its type.
    const auto [entry, isNew] = table().try_emplace(std::string(name));
    if (!isNew) return false;
    entry->second = {entry->first, type, locked, std::move(*value), std::move(definition)};
    return true;
}

bool update(std::string_view name, AR_ExpType type, std::optional<Value> value) {
    const auto found = table().find(name);
    if (!value || found == table().end() || found->second.type != type) return false;
    // The value is replaced inside the existing entry, so nodes that refer to the symbol see the
    // new one at their next evaluation. Name, type and definition stay.
    found->second.value = std::move(*value);
    return true;
}

}  // namespace

std::string_view AR_Symbol::text() const {
    const auto* text = std::get_if<std::string>(&value);
    return text ? std::string_view(*text) : std::string_view();
}

RR_ExpValue AR_Symbol::asValue() const {
    if (numbers()) return {*numbers()};
    // Texts and lists aren't copied: the result points back to this symbol, which must outlive it.
    return {{}, this};
}

bool AR_is_of_scene(AR_ExpType type) {
    switch (type) {
        case AR_EXP_TYPE_TRANSFORM:
        case AR_EXP_TYPE_LIGHT:
        case AR_EXP_TYPE_PATCH:
        case AR_EXP_TYPE_FACE:
        case AR_EXP_TYPE_CAMERA:
        case AR_EXP_TYPE_SHADER:
        case AR_EXP_TYPE_TEXTURE:
        case AR_EXP_TYPE_CV_CURVE:
        case AR_EXP_TYPE_TRIM_CV_CURVE:
        case AR_EXP_TYPE_PARAM_CV_CURVE:
        case AR_EXP_TYPE_BOUNDARY_CURVE:
        case AR_EXP_TYPE_POLYSET:
            return true;
        default:
            return false;
    }
}

bool AR_create_symbol(std::string_view name, AR_ExpType type, std::span<const float> value) {
    return insert(name, type, valueOf(type, value), true, nullptr);
}

bool AR_create_symbol(std::string_view name, AR_ExpType type, const AR_TextOrList& value) {
    return insert(name, type, valueOf(type, value), true, nullptr);
}

bool AR_create_variable(std::string_view name, AR_ExpType type, RR_ExpPtr definition) {
    RR_ExpValue value;
    // The definition is evaluated before it is moved into the table, and only that one result is
    // stored. Types without numbers fail in the conversion, so variables are scalars, triples or
    // CVs. On failure the definition is destroyed with the parameter.
    return AR_evaluate(definition.get(), type, value) &&
           insert(name, type, valueOf(type, value.numbers), false, std::move(definition));
}

const AR_Symbol* AR_find_symbol(std::string_view name) {
    const auto found = table().find(name);
    return found == table().end() ? nullptr : &found->second;
}

bool AR_update_symbol(std::string_view name, AR_ExpType type, std::span<const float> value) {
    return update(name, type, valueOf(type, value));
}

bool AR_update_symbol(std::string_view name, AR_ExpType type, const AR_TextOrList& value) {
    return update(name, type, valueOf(type, value));
}
