#include "animation/expressions/nodes.h"

#include "render/expressions/sdl_writer.h"

bool AX_FieldNode::compute(std::span<const RR_ExpValue>, RR_ExpValue& result) const {
    result[0] = static_cast<float>(AN_param_get_value(param));
    return true;
}

bool AX_FieldNode::write(IR_SdlWriter& out, size_t) const {
    out.write(AN_param_text(param, true));
    return true;
}

bool AX_ActionNode::compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const {
    double value;
    if (!action->evaluate(arguments[0][0], 1, value)) return false;
    result[0] = static_cast<float>(value);
    return true;
}

bool AX_ActionNode::write(IR_SdlWriter& out, size_t place) const {
    out.write(place == 0 ? "animate( " + Ir_sdl_clean_name(action->name) + ", " : " )");
    return true;
}
