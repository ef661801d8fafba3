#include "render/expressions/symbols.h"

#include <algorithm>
#include <map>

namespace {

using Table = std::map<std::string, AR_Symbol, std::less<>>;

Table& table() {
    static Table instance;
    return instance;
}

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

bool insert(std::string_view name, AR_ExpType type, std::span<const float> value, bool locked,
            RR_ExpPtr definition) {
    if (lengthOf(type) == 0 || value.size() < lengthOf(type)) return false;
    const auto [entry, isNew] = table().try_emplace(std::string(name));
    if (!isNew) return false;
    entry->second = {entry->first, type, locked, {}, std::move(definition)};
    std::copy_n(value.begin(), lengthOf(type), entry->second.value.begin());
    return true;
}

}  // namespace

bool AR_create_symbol(std::string_view name, AR_ExpType type, std::span<const float> value) {
    return insert(name, type, value, true, nullptr);
}

bool AR_create_variable(std::string_view name, AR_ExpType type, RR_ExpPtr definition) {
    RR_ExpValue value = {};
    const bool hasValue = type == AR_EXP_TYPE_SCALAR
                              ? AR_evaluate(definition.get(), value[0])
                              : type == AR_EXP_TYPE_TRIPLE && AR_evaluate(definition.get(), value);
    return hasValue && insert(name, type, value, false, std::move(definition));
}

const AR_Symbol* AR_find_symbol(std::string_view name) {
    const auto found = table().find(name);
    return found == table().end() ? nullptr : &found->second;
}

bool AR_update_symbol(std::string_view name, AR_ExpType type, std::span<const float> value) {
    const auto found = table().find(name);
    if (found == table().end() || found->second.type != type || value.size() < lengthOf(type)) return false;
    std::copy_n(value.begin(), lengthOf(type), found->second.value.begin());
    return true;
}
