#include "vorel/VoParamAction.h"

#include <cmath>

#include "animation/actions.h"
#include "api/animation/keys.h"
#include "api/core/records/dictionary.h"
#include "api/scene/walks.h"
#include "vorel/VoKeyframe.h"

namespace {

Aa_ParamCurve* curveOf(const VoParamAction* wrapper) {
    return Aa_param_curve(recordOf<Aa_Action>(wrapper));
}

/// The first key makes the action.
VoStatusCode addKey(VoParamAction* action, double time, double value, bool recompute, VoTangentType in,
                    VoTangentType out, int noActionError, uint32_t& key) {
    if (!std::isfinite(static_cast<float>(time)) || !std::isfinite(value)) return kInvalidArgument;
    Aa_ParamCurve* curve = curveOf(action);
    if (!curve) {
        if (ActionLife::isOver(*action)) return kInvalidWrapper;
        curve = Aa_action_create();
        if (!curve) return noActionError ? fail(noActionError) : kFailure;
        VoFriend::setDataOf(action, static_cast<Aa_Action*>(curve));
    }
    key = Aa_add_key(curve, static_cast<float>(time), value);
    setTangentTypes(curve, key, in, out);
    if (recompute) Aa_recompute_tangents(curve);
    return kSuccess;
}

}  // namespace

int ActionLife::end(Aa_Action* action) {
    struct Holders final : VoDictionaryIterator {
        int func(VoHashable* wrapper) override {
            if (auto* its = dynamic_cast<VoParamAction*>(wrapper)) its->m_isGone = true;
            return 0;
        }
    } holders;
    const VoHashKey key(action);
    VoFriend::applyToAll(key, holders);
    VoFriend::invalidateAll(key);
    return 0;
}
bool ActionLife::isOver(const VoParamAction& wrapper) {
    return wrapper.m_isGone;
}

VoParamAction::VoParamAction() = default;

VoObjectType VoParamAction::type() const {
    return kParamActionType;
}
VoObject* VoParamAction::copyWrapper() const {
    return VoFriend::constructParamAction(curveOf(this));
}

VoStatusCode VoParamAction::addKeyframe(double time, double value, bool recompute, VoTangentType in,
                                        VoTangentType out) {
    uint32_t key;
    return addKey(this, time, value, recompute, in, out, 0, key);
}
VoStatusCode VoParamAction::addKeyframe(double time, double value, VoKeyframe*& wrapper, bool recompute,
                                        VoTangentType in, VoTangentType out) {
    uint32_t key;
    const VoStatusCode status = addKey(this, time, value, recompute, in, out, 37002, key);
    if (status == kSuccess) wrapper = keyframeOf(curveOf(this), key);
    return status;
}
VoStatusCode VoParamAction::addKeyframe(double time, double value, VoKeyframe& wrapper, bool recompute,
                                        VoTangentType in, VoTangentType out) {
    uint32_t key;
    const VoStatusCode status = addKey(this, time, value, recompute, in, out, 37000, key);
    if (status == kSuccess)
        VoFriend::setHashKey(&wrapper, VoHashKey(recordOf<Aa_Action>(this), static_cast<int>(key)));
    return status;
}

VoStatusCode VoParamAction::addKeyframeRange(int count, const double* times, const double* values,
                                             bool recompute, const VoTangentType* in,
                                             const VoTangentType* out) {
    if (count < 1 || !times || !values) return fail(37007, kInvalidArgument);
    const Aa_ParamCurve* standing = curveOf(this);
    for (int i = 0; i < count; ++i) {
        const auto time = static_cast<float>(times[i]);
        if (!std::isfinite(time) || !std::isfinite(values[i])) return kInvalidArgument;
        if (standing && standing->keys.findKeyByTime(time)) return fail(37008, kInvalidArgument);
    }
    for (int i = 0; i < count; ++i) {
        const VoTangentType arrive = in ? in[i] : out ? kTangentUnchanged : kTangentFlat;
        const VoTangentType leave = out ? out[i] : in ? kTangentUnchanged : kTangentFlat;
        const VoStatusCode status = [&] {
            uint32_t key;
            return addKey(this, times[i], values[i], false, arrive, leave, 0, key);
        }();
        if (status != kSuccess) return status;
    }
    if (recompute) Aa_recompute_tangents(curveOf(this));
    return kSuccess;
}

VoStatusCode VoParamAction::deleteKeyframeRange(double from, double to) {
    Aa_ParamCurve* curve = curveOf(this);
    if (!curve) return kInvalidWrapper;
    if (std::isnan(from) || std::isnan(to)) return kInvalidArgument;
    Aa_delete_keys(curve, static_cast<float>(from), static_cast<float>(to));
    Aa_recompute_tangents(curve);
    return kSuccess;
}

VoKeyframe* VoParamAction::firstKeyframe() const {
    Aa_ParamCurve* curve = curveOf(this);
    return curve ? keyframeOf(curve, curve->keys[0]) : nullptr;
}
VoKeyframe* VoParamAction::lastKeyframe() const {
    Aa_ParamCurve* curve = curveOf(this);
    return curve ? keyframeOf(curve, curve->keys[curve->keys.count() - 1]) : nullptr;
}
int VoParamAction::numberOfKeyframes() const {
    const Aa_ParamCurve* curve = curveOf(this);
    return curve ? static_cast<int>(curve->keys.count()) : -1;
}
VoStatusCode VoParamAction::applyIteratorToKeyframes(VoIterator* iterator, int& result) {
    if (!curveOf(this)) return kInvalidWrapper;
    return api::walk(firstKeyframe(), iterator, result, [](const VoKeyframe& key) { return key.next(); });
}
