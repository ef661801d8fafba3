#include "vorel/VoKeyframe.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "animation/actions.h"
#include "api/animation/keys.h"
#include "api/core/guards.h"
#include "base/linear/points.h"

namespace {

constexpr struct {
    VoTangentType type;
    uint32_t in, out;
} kTypes[] = {
    {kTangentSmooth, AN_TAN_SMOOTH, AN_TAN_SMOOTH},  {kTangentLinear, AN_TAN_LINEAR_IN, AN_TAN_LINEAR_OUT},
    {kTangentFlat, AN_TAN_FLAT, AN_TAN_FLAT},        {kTangentStep, AN_TAN_STEP, AN_TAN_STEP},
    {kTangentSlow, AN_TAN_SLOW_IN, AN_TAN_SLOW_OUT}, {kTangentInOut, AN_TAN_IN_OUT, AN_TAN_IN_OUT},
    {kTangentFast, AN_TAN_FAST_IN, AN_TAN_FAST_OUT}, {kTangentFixed, AN_TAN_FIXED, AN_TAN_FIXED},
};

/// The key that a wrapper stands for, and its curve.
struct Key {
    explicit Key(const VoKeyframe* wrapper)
        : curve(Aa_param_curve(recordOf<Aa_Action>(wrapper))),
          number(curve ? static_cast<uint32_t>(VoFriend::getHashKey(wrapper).getNum()) : AA_NO_KEY),
          record(Aa_keyframe_record(number)) {}
    explicit operator bool() const { return record != nullptr; }
    bool isLocked() const { return record->flags & AA_KEYFRAME_ANCHOR; }
    uint32_t neighbour(int step) const {
        const auto place = record ? curve->keys.findKey(number) : std::nullopt;
        return place ? curve->keys[*place + step] : AA_NO_KEY;
    }

    Aa_ParamCurve* const curve;
    const uint32_t number;
    const Aa_Keyframe* const record;
};

VoStatusCode moveTo(VoKeyframe* wrapper, int step) {
    const Key key(wrapper);
    if (!key) return kInvalidWrapper;
    const uint32_t neighbour = key.neighbour(step);
    if (neighbour == AA_NO_KEY) return kFailure;
    VoFriend::setHashKey(wrapper, VoHashKey(key.curve, static_cast<int>(neighbour)));
    return kSuccess;
}

/// A tangent that was told is fixed.
VoStatusCode setTangent(VoKeyframe* wrapper, double degrees, bool isIn, int lockedError) {
    const Key key(wrapper);
    if (!key) return kInvalidWrapper;
    if (key.isLocked()) return fail(lockedError);
    if (!std::isfinite(degrees)) return kInvalidArgument;
    const double angle = qxLinear::toRadians(std::clamp(degrees, -89.0, 89.0));
    const auto x = static_cast<float>(std::cos(angle));
    const auto y = static_cast<float>(std::sin(angle));
    const uint32_t in = isIn ? AN_TAN_FIXED : key.record->inType();
    const uint32_t out = isIn ? key.record->outType() : AN_TAN_FIXED;
    isIn ? Aa_keyframe_edit(key.number)->setIn(x, y) : Aa_keyframe_edit(key.number)->setOut(x, y);
    Aa_set_tangent_types_and_neighbours(key.curve, key.number, Aa_tangent_flags(in, out));
    return kSuccess;
}

double angleOf(float along, float up) {
    constexpr float kUpright = 0.001F;
    return std::abs(along) <= kUpright ? 90 : qxLinear::toDegrees(std::atan(up / along));
}

}  // namespace

VoKeyframe* keyframeOf(Aa_ParamCurve* curve, uint32_t key) {
    const int number = static_cast<int>(key);
    return VoFriend::constructKeyframe(curve, &number);
}

VoTangentType tangentTypeOf(uint32_t type) {
    const auto row =
        std::ranges::find_if(kTypes, [&](const auto& r) { return r.in == type || r.out == type; });
    return row == std::end(kTypes) ? kTangentUnchanged : row->type;
}

VoStatusCode setTangentTypes(Aa_ParamCurve* curve, uint32_t number, VoTangentType in, VoTangentType out) {
    const Aa_Keyframe& key = *Aa_keyframe_record(number);
    if (key.flags & AA_KEYFRAME_ANCHOR) return fail(30006);
    const auto rowOf = [](VoTangentType type, uint32_t current) {
        if (type == kTangentUnchanged) type = tangentTypeOf(current);
        return std::ranges::find(kTypes, type, [](const auto& row) { return row.type; });
    };
    const auto forIn = rowOf(in, key.inType());
    const auto forOut = rowOf(out, key.outType());
    if (forIn == std::end(kTypes) || forOut == std::end(kTypes)) return fail(30008);
    Aa_set_tangent_types_and_neighbours(curve, number, Aa_tangent_flags(forIn->in, forOut->out));
    return kSuccess;
}

VoKeyframe::VoKeyframe() = default;

VoObjectType VoKeyframe::type() const {
    return kKeyframeType;
}
VoObject* VoKeyframe::copyWrapper() const {
    const Key key(this);
    return key ? keyframeOf(key.curve, key.number) : nullptr;
}
VoStatusCode VoKeyframe::deleteObject() {
    const Key key(this);
    if (!key) return kInvalidWrapper;
    const bool isLast = key.curve->keys.count() == 1;
    Aa_delete_key(key.curve, key.number);
    if (!isLast) Aa_recompute_tangents(key.curve);
    return kSuccess;
}

double VoKeyframe::location() const {
    const Key key(this);
    return key ? key.record->time : 0;
}
double VoKeyframe::value() const {
    const Key key(this);
    return key ? key.record->value : 0;
}
double VoKeyframe::inTangent() const {
    const Key key(this);
    return key ? angleOf(-key.record->in[0], key.record->in[1]) : 0;
}
double VoKeyframe::outTangent() const {
    const Key key(this);
    return key ? angleOf(key.record->out[0], key.record->out[1]) : 0;
}
VoStatusCode VoKeyframe::tangentTypes(VoTangentType& in, VoTangentType& out) const {
    const Key key(this);
    if (!key) return kInvalidWrapper;
    in = tangentTypeOf(key.record->inType());
    out = tangentTypeOf(key.record->outType());
    return in == kTangentUnchanged || out == kTangentUnchanged ? kFailure : kSuccess;
}
bool VoKeyframe::isLocked() const {
    const Key key(this);
    return key && key.isLocked();
}

VoStatusCode VoKeyframe::setLocation(double time, bool recompute) {
    const Key key(this);
    if (!key) return kInvalidWrapper;
    if (key.isLocked()) return fail(30000);
    if (!std::isfinite(time)) return kInvalidArgument;
    if (!key.curve->keys.moveKey(key.number, static_cast<float>(time))) return fail(30001);
    if (recompute) Aa_recompute_tangents(key.curve);
    return kSuccess;
}
VoStatusCode VoKeyframe::setValue(double value, bool recompute) {
    const Key key(this);
    if (!key) return kInvalidWrapper;
    if (key.isLocked()) return kFailure;
    if (!std::isfinite(value)) return kInvalidArgument;
    Aa_keyframe_edit(key.number)->value = value;
    key.curve->keys.noteChange(key.record->time, key.record->time);
    if (recompute) Aa_recompute_tangents(key.curve);
    return kSuccess;
}
VoStatusCode VoKeyframe::setInTangent(double degrees) {
    return setTangent(this, degrees, true, 30002);
}
VoStatusCode VoKeyframe::setOutTangent(double degrees) {
    return setTangent(this, degrees, false, 30004);
}
VoStatusCode VoKeyframe::setTangentTypes(VoTangentType in, VoTangentType out, bool recompute) {
    const Key key(this);
    if (!key) return kInvalidWrapper;
    const VoStatusCode status = ::setTangentTypes(key.curve, key.number, in, out);
    if (recompute) Aa_recompute_tangents(key.curve);
    return status;
}
VoStatusCode VoKeyframe::setLock(bool locked) {
    const Key key(this);
    if (!key) return kInvalidWrapper;
    Aa_keyframe_edit(key.number)->flags =
        (key.record->flags & ~AA_KEYFRAME_ANCHOR) | (locked ? AA_KEYFRAME_ANCHOR : 0);
    return kSuccess;
}

VoKeyframe* VoKeyframe::next() const {
    const Key key(this);
    return keyframeOf(key.curve, key.neighbour(1));
}
VoKeyframe* VoKeyframe::prev() const {
    const Key key(this);
    return keyframeOf(key.curve, key.neighbour(-1));
}
VoStatusCode VoKeyframe::nextD() {
    return moveTo(this, 1);
}
VoStatusCode VoKeyframe::prevD() {
    return moveTo(this, -1);
}
