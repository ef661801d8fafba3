// The named values of the scene description. They belong to the process and stay for good: nodes refer to them.
#pragma once
#include <array>
#include <span>
#include <string>
#include <string_view>

#include "render/expressions/node.h"

struct AR_Symbol {
    std::string name;
    AR_ExpType type = AR_EXP_TYPE_SCALAR;
    bool locked = false;  ///< the library's own: expressions may count on it
    std::array<float, 4> value = {};
    RR_ExpPtr definition;  ///< of a declared variable
};

/// One of the library's own, a scalar, triple or control vertex. False where the name is taken or the type can't have one.
bool AR_create_symbol(std::string_view name, AR_ExpType type, std::span<const float> value);
/// A variable that a description declares. It has the value that its definition has now.
bool AR_create_variable(std::string_view name, AR_ExpType type, RR_ExpPtr definition);

const AR_Symbol* AR_find_symbol(std::string_view name);
/// False for a symbol of another type, or none.
bool AR_update_symbol(std::string_view name, AR_ExpType type, std::span<const float> value);
