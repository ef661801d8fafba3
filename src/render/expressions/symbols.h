// The named values of the scene description. They belong to the process and stay for good: nodes refer to them.
#pragma once
#include <array>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "render/expressions/node.h"

/// The symbols in a list, which can be lists themselves: even each other's.
using AR_List = std::vector<const AR_Symbol*>;
/// Of what lies in the scene, the text is the name: nodes and lights go, symbols stay.
using AR_TextOrList = std::variant<std::string, AR_List>;

struct AR_Symbol {
    /// Null for other values.
    const std::array<float, 4>* numbers() const { return std::get_if<std::array<float, 4>>(&value); }
    const AR_List* list() const { return std::get_if<AR_List>(&value); }
    /// Empty for other values.
    std::string_view text() const;
    /// As evaluations pass it on.
    RR_ExpValue asValue() const;

    std::string name;
    AR_ExpType type = AR_EXP_TYPE_SCALAR;
    bool locked = false;  ///< the library's own: expressions may count on it
    std::variant<std::array<float, 4>, std::string, AR_List> value;
    RR_ExpPtr definition;  ///< of a declared variable
};

/// Whether values of the type are found in the scene by their names.
bool AR_is_of_scene(AR_ExpType type);

/// One of the library's own. False where the name is taken, or the value isn't one of that type.
bool AR_create_symbol(std::string_view name, AR_ExpType type, std::span<const float> value);
bool AR_create_symbol(std::string_view name, AR_ExpType type, const AR_TextOrList& value);
/// A variable that a description declares. It has the value that its definition has now.
bool AR_create_variable(std::string_view name, AR_ExpType type, RR_ExpPtr definition);

const AR_Symbol* AR_find_symbol(std::string_view name);
/// False for a symbol of another type, or none.
bool AR_update_symbol(std::string_view name, AR_ExpType type, std::span<const float> value);
bool AR_update_symbol(std::string_view name, AR_ExpType type, const AR_TextOrList& value);
