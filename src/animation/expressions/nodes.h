// What expressions of the animation have beside numbers and functions: fields of items, and actions at a time of their own.
#pragma once
#include "animation/actions.h"
#include "animation/expressions/parameters.h"
#include "render/expressions/node.h"

struct AX_FieldNode final : RR_ExpNode {
    explicit AX_FieldNode(const AN_Param& param) : RR_ExpNode(AR_EXP_TYPE_SCALAR, 0, 0), param(param) {}
    bool compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const override;
    bool write(IR_SdlWriter& out, size_t place) const override;
    RR_ExpPtr copyAlone() const override { return std::make_unique<AX_FieldNode>(param); }

    AN_Param param;
};

template <class Visit>
void AX_for_each_field_read(const RR_ExpNode& tree, Visit visit) {
    AR_walk(tree, [&](const RR_ExpNode& node) {
        if (const auto* field = dynamic_cast<const AX_FieldNode*>(&node)) visit(field->param);
    });
}

/// A curve at the time that its argument says: "animate( wheel_turn, frame * 2 )". Of a path it is the place after so many of a
/// hundred parts of the way: "motion ( road, 50 )".
struct AX_ActionNode final : RR_ExpNode {
    explicit AX_ActionNode(Aa_Action* action);
    bool compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const override;
    bool write(IR_SdlWriter& out, size_t place) const override;
    RR_ExpPtr copyAlone() const override { return std::make_unique<AX_ActionNode>(action); }

    Aa_Action* const action;
};
