// The nodes of every expression: numbers, named values, operators and functions.
#pragma once
#include <string>

#include "render/expressions/node.h"

struct AR_Symbol;

/// Operators and functions, by the numbers that files keep.
enum AR_Function : int32_t {
    AR_ADD = 100,
    AR_SUBTRACT = 101,
    AR_MULTIPLY = 102,
    AR_DIVIDE = 103,
    AR_EQUAL = 108,
    AR_UNEQUAL = 109,
    AR_LESS = 110,
    AR_LESS_OR_EQUAL = 111,
    AR_GREATER = 112,
    AR_GREATER_OR_EQUAL = 113,
    AR_NEGATE = 395,
    AR_AND = 401,
    AR_OR = 402,
    AR_NOT = 403,
    AR_RAND = 541,
    AR_SRAND = 542,
    AR_EASE = 543,
    AR_GAUSS = 544,
    AR_CONSTRAIN = 604,
    AR_EXTRACT = 605,
};

struct AR_Literal final : RR_ExpNode {
    explicit AR_Literal(float value, int32_t line = 0)
        : RR_ExpNode(AR_EXP_TYPE_SCALAR, 0, line), value(value) {}
    bool compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const override;
    bool write(IR_SdlWriter& out, size_t place) const override;
    RR_ExpPtr copyAlone() const override { return std::make_unique<AR_Literal>(value, line); }

    const float value;
};

/// A symbol's value, whatever it is by then: `frame` is the current frame.
struct AR_Variable final : RR_ExpNode {
    explicit AR_Variable(const AR_Symbol& symbol, int32_t line = 0);
    bool compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const override;
    bool write(IR_SdlWriter& out, size_t place) const override;
    RR_ExpPtr copyAlone() const override { return std::make_unique<AR_Variable>(symbol, line); }

    const AR_Symbol& symbol;
};

/// What a function computes, and how it is written. There is one for each number.
struct AR_FunctionRow;

struct AR_FunctionNode final : RR_ExpNode {
    AR_FunctionNode(const AR_FunctionRow& row, int32_t line);
    bool compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const override;
    bool isSettledBy(const RR_ExpValue& first) const override;
    const char* functionName() const override;
    AR_ExpType argumentType(size_t place) const override;
    bool write(IR_SdlWriter& out, size_t place) const override;
    RR_ExpPtr copyAlone() const override { return std::make_unique<AR_FunctionNode>(row, line); }

    int32_t code() const;
    bool isOperator() const;  ///< stands between its two arguments
    const AR_FunctionRow& row;
};

/// Writes a text, and the value of its argument if it has one, a number or a triple, to the standard output when it is evaluated.
struct AR_PrintNode final : RR_ExpNode {
    AR_PrintNode(std::string text, size_t arity, int32_t line, AR_ExpType type = AR_EXP_TYPE_SCALAR);
    bool compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const override;
    bool write(IR_SdlWriter& out, size_t place) const override;
    RR_ExpPtr copyAlone() const override { return std::make_unique<AR_PrintNode>(text, arity, line, type); }
    AR_ExpType argumentType(size_t) const override { return type; }

    const std::string text;
};

/// Null for a number that no function has. `ease` takes start and end value, the way between them (1 linear, 2 in, 3 out,
/// 4 both, 5 and 6 the same steeper), start and end frame.
RR_ExpPtr AR_scalar_build_function(int32_t code, std::vector<RR_ExpPtr> arguments, int32_t line = 0);
/// The component 1, 2 or 3 of a triple.
RR_ExpPtr AR_extract(int component, RR_ExpPtr triple);

/// A literal, a symbol that can't be declared anew, or nothing.
bool AR_scalar_is_constant(const RR_ExpNode* node);

/// The function of that name in expression texts, 0 when there is none. "+" and its like have no names.
int32_t AR_function_named(std::string_view name);
