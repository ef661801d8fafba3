// Constraints: how much they count, and where on a shape the goal lies. Their fields can be read and set, but nothing drives them.
#include "animation/constraints/constraints.h"

#include <algorithm>
#include <cmath>

#include "animation/kinds/kinds.h"
#include "scene/node.h"

namespace {

enum : int32_t { kWeight, kUse, kU, kV };
constexpr AI_Field kFields[] = {
    {kWeight, "Weight", "", AI_Type::Float},
    {kUse, "Use", "", AI_Type::Float},
    {kU, "U", "UV", AI_Type::Float, 1},
    {kV, "V", "", AI_Type::Float, 2},
};

MO_constraint_s* constraintOf(const AI_Item& item) {
    return static_cast<MO_constraint_s*>(item.record);
}

bool read(const AI_Item& item, int32_t field, double& value) {
    const MO_constraint_s& constraint = *constraintOf(item);
    // The order of the enum matters: what is neither weight nor use becomes an index into uv, and
    // V gives 3 - 2 = 1.
    value = field == kWeight ? constraint.weight
            : field == kUse  ? double(constraint.isOn)
                             : constraint.uv[field - kU];
    return true;
}

void write(const AI_Item& item, std::span<AI_Value> values) {
    MO_constraint_s* const constraint = constraintOf(item);
    // Nothing is read back into the values, so the caller isn't told that a weight of -2 became 0,
    // or that U and V were passed over for want of parameters.
    for (const AI_Value& each : values) {
        if (each.field == kWeight) {
            change(constraint, &MO_constraint_s::weight, std::max(each.value, 0.0));
        } else if (each.field == kUse) {
            // On from 1 in either direction: 0.9 is off, -1 is on.
            change(constraint, &MO_constraint_s::isOn, std::abs(each.value) >= 1);
        } else if (constraint->parameters) {
            // change() takes both, so the other one goes along as it was.
            double uv[2] = {constraint->uv[0], constraint->uv[1]};
            uv[each.field - kU] = each.value;
            change(constraint, &MO_constraint_s::uv, uv);
        }
    }
}

}  // namespace

// setName, shown and walk aren't given and keep the defaults of AI_Kind.
constinit const AI_Kind AI_constraints = {
    .kind = ITEM_CONSTRAINT,
    .name = "Constraint",
    .fields = kFields,
    .read = read,
    .write = write,
    .nodeOf = [](const AI_Item& item) { return constraintOf(item)->source; },
    .nameOf =
        [](const AI_Item& item) {
            // Without a goal the name ends with the colon.
            const MO_constraint_s* constraint = constraintOf(item);
            const Dag_node* goal = constraint->destination;
            return CN_constraint_name(constraint) + ":" + (goal ? goal->name : "");
        },
    .canBeAnimated = [](const AI_Item&) { return false; },
};
