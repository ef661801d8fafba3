/*
 * Evaluates and writes the leaves that animation adds to expressions: a field gives its current
 * value, an action its value at the time in its argument. Motion paths give three numbers, other
 * actions one.
 */
#include "animation/expressions/nodes.h"

#include <algorithm>
#include <cmath>

#include "animation/motion_path.h"
#include "render/expressions/sdl_writer.h"

bool AX_FieldNode::compute(std::span<const RR_ExpValue>, RR_ExpValue& result) const {
    result[0] = static_cast<float>(AN_param_get_value(param));
    return true;
}

bool AX_FieldNode::write(IR_SdlWriter& out, size_t) const {
    out.write(AN_param_text(param, true));
    return true;
}

AX_ActionNode::AX_ActionNode(Aa_Action* action)
    : RR_ExpNode(Aa_motion_path(action) ? AR_EXP_TYPE_TRIPLE : AR_EXP_TYPE_SCALAR, 1, 0), action(action) {}

bool AX_ActionNode::compute(std::span<const RR_ExpValue> arguments, RR_ExpValue& result) const {
    if (const Aa_MotionPath* path = Aa_motion_path(action)) {
        double place[3];
        if (!path->placeAt(arguments[0][0], place) || !path->hasLength()) return false;
        for (size_t i = 0; i < 3; ++i) result[i] = static_cast<float>(place[i]);
        // A place that is finite as a double can overflow as a float, so the narrowed value is
        // what gets tested.
        return std::ranges::all_of(place, [](double x) { return std::isfinite(static_cast<float>(x)); });
    }
    double value;
    if (!action->evaluate(arguments[0][0], 1, value)) return false;
    result[0] = static_cast<float>(value);
    return true;
}

bool AX_ActionNode::write(IR_SdlWriter& out, size_t place) const {
    const char* function = type == AR_EXP_TYPE_TRIPLE ? "motion ( " : "animate( ";
    // Called around the argument: place 0 writes "animate( wheel_turn, " and the next place closes
    // with " )".
    out.write(place == 0 ? function + Ir_sdl_clean_name(action->name) + ", " : " )");
    return true;
}
