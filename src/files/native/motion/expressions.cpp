#include "files/native/motion/expressions.h"

#include "animation/expressions/nodes.h"
#include "files/native/interfaces.h"
#include "files/native/model/items.h"
#include "render/expressions/scalars.h"
#include "render/expressions/symbols.h"
#include "render/expressions/triples.h"

namespace {

/// The numbers stand in files.
enum class NodeKind : uint8_t {
    Literal = 1,
    Variable = 2,
    Function = 3,
    Print = 4,
    Field = 5,
    Action = 6,
    PrintTriple = 7,
    Triple = 8,
    Color = 9,
    Element = 10,
    Position = 11,
};

void writeNode(hpfWriteInterface& out, const RR_ExpNode& node) {
    if (const auto* literal = dynamic_cast<const AR_Literal*>(&node)) {
        out.io(NodeKind::Literal, literal->value);
    } else if (const auto* variable = dynamic_cast<const AR_Variable*>(&node)) {
        out.io(NodeKind::Variable, variable->symbol.name);
    } else if (const auto* function = dynamic_cast<const AR_FunctionNode*>(&node)) {
        out.io(NodeKind::Function, function->code());
    } else if (const auto* print = dynamic_cast<const AR_PrintNode*>(&node)) {
        const bool isTriple = print->type == AR_EXP_TYPE_TRIPLE;
        out.io(isTriple ? NodeKind::PrintTriple : NodeKind::Print, print->text,
               static_cast<int32_t>(print->arity));
    } else if (const auto* field = dynamic_cast<const AX_FieldNode*>(&node)) {
        out.io(NodeKind::Field, field->param.field, field->param.level);
        const AI_Item& item = field->param.item;
        writeItem(out, {item.kind == ITEM_NODE ? nullptr : AI_node_of(item), item.record, item.kind});
    } else if (const auto* action = dynamic_cast<const AX_ActionNode*>(&node)) {
        out.io(NodeKind::Action);
        out.io.writeReference(action->action);
    } else if (dynamic_cast<const AR_TripleNode*>(&node)) {
        out.io(node.type == AR_EXP_TYPE_COLOR ? NodeKind::Color : NodeKind::Triple);
    } else if (dynamic_cast<const AR_ElementNode*>(&node)) {
        out.io(NodeKind::Element);
    } else if (dynamic_cast<const AR_PositionNode*>(&node)) {
        out.io(NodeKind::Position);
    }
}

RR_ExpPtr readNode(hpfReadInterface& read) {
    auto kind = NodeKind();
    read.io(kind);
    switch (kind) {
        case NodeKind::Literal:
            return std::make_unique<AR_Literal>(read.io.getFloat());
        case NodeKind::Variable: {
            const AR_Symbol* symbol = AR_find_symbol(read.io.getString());
            return symbol ? std::make_unique<AR_Variable>(*symbol) : nullptr;
        }
        case NodeKind::Function:
            return AR_scalar_build_function(read.io.getInt(), {});
        case NodeKind::Print:
        case NodeKind::PrintTriple: {
            std::string text;
            int32_t arity = 0;
            read.io(text, arity);
            return std::make_unique<AR_PrintNode>(
                text, arity != 0, 0, kind == NodeKind::PrintTriple ? AR_EXP_TYPE_TRIPLE : AR_EXP_TYPE_SCALAR);
        }
        case NodeKind::Field: {
            AN_Param param;
            read.io(param.field, param.level);
            const SetItem item = readItem(read);
            param.item = {item.type, item.item};
            return item.item && AI_kind(item.type) ? std::make_unique<AX_FieldNode>(param) : nullptr;
        }
        case NodeKind::Action: {
            auto* action = read.io.lookAtReference<Aa_Action>();
            return action ? std::make_unique<AX_ActionNode>(action) : nullptr;
        }
        case NodeKind::Triple:
            return std::make_unique<AR_TripleNode>(AR_EXP_TYPE_TRIPLE);
        case NodeKind::Color:
            return std::make_unique<AR_TripleNode>(AR_EXP_TYPE_COLOR);
        case NodeKind::Element:
            return std::make_unique<AR_ElementNode>();
        case NodeKind::Position:
            return std::make_unique<AR_PositionNode>();
    }
    return nullptr;
}

}  // namespace

/// Each node before its arguments, with how many it has.
void writeExpression(hpfWriteInterface& out, const RR_ExpNode& root) {
    AR_walk(root, [&](const RR_ExpNode& node) {
        out.io(static_cast<uint32_t>(node.arguments.size()));
        writeNode(out, node);
    });
}

RR_ExpPtr readExpression(hpfReadInterface& read) {
    struct Open {
        RR_ExpNode* node;
        size_t missing;
    };
    RR_ExpPtr root;
    std::vector<Open> open;
    do {
        const size_t count = read.io.getCount();
        RR_ExpPtr node = readNode(read);
        if (!node) return nullptr;
        RR_ExpNode* const added = node.get();
        if (!root) {
            root = std::move(node);
        } else {
            open.back().node->arguments.push_back(std::move(node));
            --open.back().missing;
        }
        open.push_back({added, count});
        while (!open.empty() && open.back().missing == 0) open.pop_back();
    } while (!open.empty());
    return root;
}
