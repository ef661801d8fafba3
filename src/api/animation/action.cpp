#include "vorel/VoAction.h"

#include <algorithm>
#include <iterator>

#include "animation/actions.h"
#include "api/core/guards.h"
#include "vorel/VoChannel.h"

namespace {

constexpr struct {
    VoActionExtrapType type;
    Aa_OutOfRange range;
} kExtrapolations[] = {
    {kExtrapConstant, AA_CONSTANT}, {kExtrapCycle, AA_CYCLE},       {kExtrapOscillate, AA_OSCILLATE},
    {kExtrapLinear, AA_LINEAR},     {kExtrapIdentity, AA_IDENTITY},
};

VoActionExtrapType typeOf(const Aa_Action* action, Aa_OutOfRange Aa_Action::*side) {
    if (!action) return kExtrapInvalid;
    const auto row = std::ranges::find(kExtrapolations, action->*side, [](const auto& r) { return r.range; });
    return row == std::end(kExtrapolations) ? kExtrapInvalid : row->type;
}

VoStatusCode setType(Aa_Action* action, Aa_OutOfRange Aa_Action::*side, VoActionExtrapType type) {
    if (!action) return kInvalidWrapper;
    const auto row = std::ranges::find(kExtrapolations, type, [](const auto& r) { return r.type; });
    if (row == std::end(kExtrapolations)) return kInvalidArgument;
    action->*side = row->range;
    return kSuccess;
}

Aa_Action* copyOf(const Aa_Action* action) {
    Aa_Action* copy = action ? action->copy(false) : nullptr;
    if (copy) Aa_action_insert(copy);
    return copy;
}

}  // namespace

VoAction::VoAction() = default;

VoObjectType VoAction::type() const {
    return kActionType;
}
const char* VoAction::name() const {
    const auto* action = recordOf<Aa_Action>(this);
    return action ? action->name.c_str() : nullptr;
}
VoStatusCode VoAction::setName(const char* name) {
    auto* action = recordOf<Aa_Action>(this);
    if (!action) return kInvalidWrapper;
    if (!name) return kInvalidArgument;
    Aa_action_set_name(action, name);
    return action->name == name ? kSuccess : kNameMadeUnique;
}
const char* VoAction::comment() const {
    const auto* action = recordOf<Aa_Action>(this);
    return action ? action->comment.c_str() : nullptr;
}
VoStatusCode VoAction::setComment(const char* comment) {
    auto* action = recordOf<Aa_Action>(this);
    if (!action) return kInvalidWrapper;
    if (!comment) return kInvalidArgument;
    action->comment = comment;
    return kSuccess;
}

VoActionExtrapType VoAction::extrapTypePRE() const {
    return typeOf(recordOf<Aa_Action>(this), &Aa_Action::before);
}
VoActionExtrapType VoAction::extrapTypePOST() const {
    return typeOf(recordOf<Aa_Action>(this), &Aa_Action::after);
}
VoStatusCode VoAction::setExtrapTypePRE(VoActionExtrapType type) {
    return setType(recordOf<Aa_Action>(this), &Aa_Action::before, type);
}
VoStatusCode VoAction::setExtrapTypePOST(VoActionExtrapType type) {
    return setType(recordOf<Aa_Action>(this), &Aa_Action::after, type);
}

double VoAction::eval(double time, VoTripleComponent component) const {
    const auto* action = recordOf<Aa_Action>(this);
    double value = 0;
    if (action && component >= kTripleX && component <= kTripleZ)
        action->evaluate(static_cast<float>(time), component, value);
    return value;
}

VoAction* VoAction::copy() const {
    return VoFriend::constructAction(copyOf(recordOf<Aa_Action>(this)));
}
VoStatusCode VoAction::copyD() {
    const auto* action = recordOf<Aa_Action>(this);
    if (!action) return kInvalidWrapper;
    Aa_Action* copy = copyOf(action);
    if (!copy) return kFailure;
    setData(copy);
    return kSuccess;
}
VoStatusCode VoAction::deleteObject() {
    auto* action = recordOf<Aa_Action>(this);
    if (!action) return kInvalidWrapper;
    Aa_action_delete(action);
    return kSuccess;
}

int VoAction::numChannelReferences() const {
    const auto* action = recordOf<Aa_Action>(this);
    return action ? static_cast<int>(action->channels.size()) : -1;
}
VoChannel* VoAction::channelReference(int number) const {
    const auto* action = recordOf<Aa_Action>(this);
    if (!action || number < 1 || number > std::ssize(action->channels)) return nullptr;
    return VoFriend::constructChannel(action->channels[number - 1]);
}
