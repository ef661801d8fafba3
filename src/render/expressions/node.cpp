#include "render/expressions/node.h"

#include <algorithm>
#include <utility>

#include "base/report.h"
#include "render/expressions/sdl_writer.h"
#include "render/expressions/symbols.h"

namespace {

bool quiet = false;
AR_ExpError lastError = AR_ExpError::None;

bool fail(const RR_ExpNode& node, AR_ExpError error) {
    if (lastError == AR_ExpError::None) lastError = error;
    const char* function = error == AR_ExpError::Domain ? node.functionName() : nullptr;
    if (!quiet && function) rptError("%s function called with invalid argument\n", function);
    if (!quiet) rptError("Cannot evaluate %s on line %d\n", AR_data_type_name(node.type), node.line);
    return false;
}

/// Makes a value what was asked for, where one type does for another.
bool fit(AR_ExpType type, AR_ExpType wanted, RR_ExpValue& value) {
    if (type == AR_EXP_TYPE_ARRAY) {
        type = value.symbol->type;
        value = value.symbol->asValue();
    }
    if (type == wanted) return true;
    if (type == AR_EXP_TYPE_FILENAME && AR_is_of_scene(wanted)) {
        value.symbol = AR_find_symbol(value.symbol->text());
        return value.symbol && value.symbol->type == wanted;
    }
    if (wanted != AR_EXP_TYPE_TEXTURE) return false;
    if (type == AR_EXP_TYPE_SCALAR) {
        const float number = value[0], color = number * 255;
        value = {{color, color, color, number}};
    }
    return type == AR_EXP_TYPE_SCALAR || type == AR_EXP_TYPE_TRIPLE;
}

/// The nodes that wait for their arguments, and the arguments that are there. An evaluation may start another one from
/// within (a node that reads an action), which works above it on the same stacks.
class Evaluation {
 public:
    Evaluation() : m_waitingBefore(s_waiting.size()), m_valuesBefore(s_values.size()) {}
    ~Evaluation() {
        s_waiting.resize(m_waitingBefore);
        s_values.resize(m_valuesBefore);
    }

    bool run(const RR_ExpNode& root, AR_ExpType type, RR_ExpValue& result) {
        push(root, type);
        while (s_waiting.size() > m_waitingBefore) {
            const auto [node, wanted, firstValue] = s_waiting.back();
            const size_t known = s_values.size() - firstValue;
            if (known < node->arity && !(known == 1 && node->isSettledBy(s_values.back()))) {
                if (known >= node->arguments.size()) return fail(*node, AR_ExpError::Argument);
                push(*node->arguments[known], node->argumentType(known));
                continue;
            }
            std::array<RR_ExpValue, RR_ExpNode::kMostArguments> arguments = {};
            std::copy(s_values.begin() + firstValue, s_values.end(), arguments.begin());
            RR_ExpValue value = {};
            if (!node->compute(std::span(arguments).first(node->arity), value))
                return fail(*node, AR_ExpError::Domain);
            if (!fit(node->type, wanted, value)) return fail(*node, AR_ExpError::Argument);
            s_values.resize(firstValue);
            s_values.push_back(value);
            s_waiting.pop_back();
        }
        result = s_values.back();
        return true;
    }

 private:
    struct Waiting {
        const RR_ExpNode* node;
        AR_ExpType wanted;
        size_t firstValue;
    };
    static void push(const RR_ExpNode& node, AR_ExpType wanted) {
        s_waiting.push_back({&node, wanted, s_values.size()});
    }

    static inline std::vector<Waiting> s_waiting;
    static inline std::vector<RR_ExpValue> s_values;
    const size_t m_waitingBefore;
    const size_t m_valuesBefore;
};

}  // namespace

/// Frees what hangs on the node level by level: freed one within the other, a deep tree would exhaust the stack.
RR_ExpNode::~RR_ExpNode() {
    std::vector<RR_ExpPtr> left = std::move(arguments);
    while (!left.empty()) {
        const RR_ExpPtr node = std::move(left.back());
        left.pop_back();
        std::ranges::move(node->arguments, std::back_inserter(left));
        node->arguments.clear();
    }
}

bool AR_evaluate(const RR_ExpNode* root, float& result) {
    RR_ExpValue value;
    if (!AR_evaluate(root, AR_EXP_TYPE_SCALAR, value)) return false;
    result = value[0];
    return true;
}

bool AR_evaluate(const RR_ExpNode* root, AR_ExpType type, RR_ExpValue& result) {
    lastError = AR_ExpError::None;
    return root && Evaluation().run(*root, type, result);
}

AR_ExpError AR_scalar_error_code() {
    return lastError;
}

bool AR_scalar_set_quiet(bool on) {
    return std::exchange(quiet, on);
}

void IR_sdlout_node(const RR_ExpNode& root, IR_SdlWriter& out) {
    struct Open {
        const RR_ExpNode* node;
        size_t place;
    };
    std::vector<Open> open = {{&root, 0}};
    while (!open.empty()) {
        Open& top = open.back();
        const RR_ExpNode& node = *top.node;
        const size_t place = top.place++;
        if (place == node.arguments.size()) open.pop_back();
        if (node.write(out, place) && place < node.arguments.size())
            open.push_back({node.arguments[place].get(), 0});
    }
}

RR_ExpPtr AR_copy(const RR_ExpNode& root) {
    RR_ExpPtr copy = root.copyAlone();
    std::vector<std::pair<const RR_ExpNode*, RR_ExpNode*>> left = {{&root, copy.get()}};
    while (!left.empty()) {
        const auto [from, to] = left.back();
        left.pop_back();
        for (const RR_ExpPtr& argument : from->arguments) {
            to->arguments.push_back(argument->copyAlone());
            left.emplace_back(argument.get(), to->arguments.back().get());
        }
    }
    return copy;
}
