// Expressions of the scene description: trees of nodes that yield numbers, or something of the scene. Channels of the
// animation run on them, and so do the values that files describe.
//
// A tree can be as deep as its text is long: a sum of 100,000 terms is one. Nothing here walks a tree by recursion, and
// nobody else should: `AR_walk` does it.
#pragma once
#include <array>
#include <cstddef>
#include <memory>
#include <span>
#include <vector>

#include "render/expressions/types.h"

class IR_SdlWriter;
struct AR_Symbol;
struct RR_ExpNode;

using RR_ExpPtr = std::unique_ptr<RR_ExpNode>;

/// As many numbers as the type has: scalars use the first. What isn't numbers is told by the symbol that holds it.
struct RR_ExpValue {
    float& operator[](size_t place) { return numbers[place]; }
    float operator[](size_t place) const { return numbers[place]; }

    std::array<float, 4> numbers = {};
    const AR_Symbol* symbol = nullptr;
};

/// One node. Each kind is a class of the room that knows it: numbers and functions are in `scalars.h`, actions and fields
/// of other items in the animation.
struct RR_ExpNode {
    /// An evaluation takes `arity` arguments. Others may be there: texts can name more than a function needs.
    RR_ExpNode(AR_ExpType type, size_t arity, int32_t line) : type(type), arity(arity), line(line) {}
    virtual ~RR_ExpNode();
    RR_ExpNode(const RR_ExpNode&) = delete;
    RR_ExpNode& operator=(const RR_ExpNode&) = delete;

    static constexpr size_t kMostArguments = 5;

    /// The value, from those of the arguments. False where it has none; `result` doesn't count then.
    virtual bool compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const = 0;
    /// Who has none for some arguments, as reports call it; null for others.
    virtual const char* functionName() const { return nullptr; }
    /// The first argument has decided the value: the others aren't evaluated and count as 0.
    virtual bool isSettledBy(const RR_ExpValue& first) const { return false; }
    virtual AR_ExpType argumentType(size_t place) const { return AR_EXP_TYPE_SCALAR; }

    /// The text between the arguments: before the one at `place`, or behind the last. False when the argument at `place` is
    /// part of that text already.
    virtual bool write(IR_SdlWriter& out, size_t place) const = 0;
    /// A node of the same kind, without arguments.
    virtual RR_ExpPtr copyAlone() const = 0;

    const AR_ExpType type;  ///< of its value; nodes of the type ARRAY may yield a symbol of any type
    const size_t arity;
    int32_t line;  ///< where the description has it, for reports
    std::vector<RR_ExpPtr> arguments;
};

/// Why the last evaluation had no value.
enum class AR_ExpError : int32_t {
    None = 0,
    Argument = 12,  ///< too few, or of the wrong type
    Domain = 14,    ///< a function isn't defined there, or its value is too large
};

/// The value of a tree. Without one they answer false, report the line, unless `AR_scalar_set_quiet` is on, and leave
/// `result` alone.
bool AR_evaluate(const RR_ExpNode* root, float& result);
/// Of any type. A text does for something of the scene when a symbol of that name holds it. A number or a triple does for a
/// texture: without a symbol, `result` is a colour up to 255, and the number.
bool AR_evaluate(const RR_ExpNode* root, AR_ExpType type, RR_ExpValue& result);
AR_ExpError AR_scalar_error_code();
/// Answers what was set before.
bool AR_scalar_set_quiet(bool quiet);

/// Appends the expression as text, each operation in brackets. Reading that text gives the same tree.
void IR_sdlout_node(const RR_ExpNode& root, IR_SdlWriter& out);
/// A tree of the same nodes, with what they refer to.
RR_ExpPtr AR_copy(const RR_ExpNode& root);

/// Visits a tree from the root, each node before its arguments and these in their order.
template <class Visit>
void AR_walk(const RR_ExpNode& root, Visit visit) {
    std::vector<const RR_ExpNode*> left = {&root};
    while (!left.empty()) {
        const RR_ExpNode* node = left.back();
        left.pop_back();
        visit(*node);
        for (size_t i = node->arguments.size(); i-- > 0;) left.push_back(node->arguments[i].get());
    }
}
