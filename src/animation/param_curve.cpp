// Curves through keyframes. Between two keys runs the cubic that has their values, the slope with which the first is left and
// that with which the second is reached; the lengths of the tangents don't count.
#include <algorithm>
#include <cmath>
#include <utility>

#include "animation/actions.h"
#include "events/deletions.h"

namespace {

constexpr float kFlat = 1e-6F;
const float kSteepest = std::tan(89.9F * static_cast<float>(M_PI) / 180);  // stands for a tangent straight up

const Aa_Keyframe& record(const Aa_ParamCurve& curve, size_t place) {
    return curve.keys.at(place);
}

double slopeOf(const float (&tangent)[2]) {
    return std::abs(tangent[0]) <= kFlat ? kSteepest : tangent[1] / tangent[0];
}

Aa_Piece between(const Aa_Keyframe& a, const Aa_Keyframe& b) {
    if (std::abs(a.out[0]) <= kFlat && std::abs(a.out[1]) <= kFlat)  // a step
        return {a.time, b.time, {a.value}, Aa_keyframe_edits};
    const double length = static_cast<double>(b.time) - a.time;
    const double leave = slopeOf(a.out) * length;
    const double arrive = slopeOf(b.in) * length;
    const double rise = b.value - a.value;
    return {a.time,
            b.time,
            {a.value, leave, 3 * rise - 2 * leave - arrive, leave + arrive - 2 * rise},
            Aa_keyframe_edits};
}

/// Brings a time outside the keys back among them. `offset` is what the value is higher there.
double outside(const Aa_ParamCurve& curve, double time, double& offset, bool& isValue) {
    const Aa_Keyframe& first = record(curve, 0);
    const Aa_Keyframe& last = record(curve, curve.keys.count() - 1);
    const bool isBefore = time < first.time;
    const Aa_Keyframe& end = isBefore ? first : last;
    const double span = static_cast<double>(last.time) - first.time;
    const double beyond = time - end.time;
    const Aa_OutOfRange how = isBefore ? curve.before : curve.after;

    isValue = true;
    switch (how) {
        case AA_IDENTITY:
            return end.value + beyond;
        case AA_LINEAR: {
            const auto& tangent = isBefore ? first.out : last.in;
            return std::abs(tangent[0]) <= kFlat ? end.value : end.value + beyond * tangent[1] / tangent[0];
        }
        case AA_OSCILLATE:
        case AA_CYCLE:
        case AA_CYCLE_WITH_OFFSET:
            break;
        case AA_CONSTANT:
        default:
            return end.value;
    }
    if (span <= kFlat) return end.value;

    isValue = false;
    const double rounds = std::floor((time - first.time) / span);
    const double within = time - first.time - rounds * span;
    if (how == AA_CYCLE && isBefore && within == 0)
        return last.time;  // a round ends there, and the next one is shown
    if (how == AA_CYCLE_WITH_OFFSET) offset = rounds * (last.value - first.value);
    const bool isBackwards = how == AA_OSCILLATE && std::fmod(rounds, 2) != 0;
    return isBackwards ? last.time - within : first.time + within;
}

}  // namespace

bool Aa_ParamCurve::find(float time, int, double& value) const {
    if (!std::isfinite(time) || keys.isEmpty()) return false;
    double at = time;
    double offset = 0;
    size_t next = keys.firstBehind(time);
    const auto isInside = [&] { return next > 0 && next < keys.count(); };
    if (!isInside() && (next == 0 || time != record(*this, next - 1).time)) {
        bool isValue;
        at = outside(*this, time, offset, isValue);
        if (isValue) {
            value = at;
            return true;
        }
        next = keys.firstBehind(static_cast<float>(at));
    }
    if (!isInside()) {  // at the last key, or rounding put it before the first
        value = offset + record(*this, next == 0 ? 0 : next - 1).value;
        return true;
    }
    m_lastPiece = between(record(*this, next - 1), record(*this, next));
    value = offset + m_lastPiece.at(at);
    return true;
}

bool Aa_ParamCurve::limits(Range& range) const {
    if (keys.isEmpty()) return false;
    range = {record(*this, 0).time, record(*this, keys.count() - 1).time, record(*this, 0).value,
             record(*this, 0).value};
    for (const uint32_t key : keys.keys()) {
        range.lowest = std::min(range.lowest, Aa_keyframe_value(key));
        range.highest = std::max(range.highest, Aa_keyframe_value(key));
    }
    return true;
}

Aa_Action* Aa_ParamCurve::copy(bool) const {
    auto* copy = new Aa_ParamCurve;
    copy->name = name;
    copy->comment = comment;
    copy->before = before;
    copy->after = after;
    Aa_Keys keysOfCopy(keys);
    copy->keys.swap(keysOfCopy);
    return copy;
}

// ---- Keys

namespace {

bool keepsReplaced = false;

}  // namespace

bool Aa_set_keep_replaced_tangents(bool keep) {
    return std::exchange(keepsReplaced, keep);
}

void Aa_add_key(Aa_ParamCurve* curve, uint32_t key) {
    Aa_Keyframe* record = Aa_keyframe_edit(key);
    uint32_t types = Aa_default_tangent_types();
    const std::optional<size_t> replaced = curve->keys.findKeyByTime(record->time);
    if (replaced && curve->keys[*replaced] == key) return;
    if (replaced) {
        const uint32_t old = curve->keys[*replaced];
        api_notify_keyframe_deleted(curve, static_cast<int>(old));
        if (keepsReplaced) {
            const Aa_Keyframe& before = *Aa_keyframe_record(old);
            record->setIn(before.in[0], before.in[1]);
            record->setOut(before.out[0], before.out[1]);
            types = before.flags;
        }
    }
    curve->keys.addKey(key);
    Aa_set_tangent_types_and_neighbours(curve, key, types);
}

uint32_t Aa_add_key(Aa_ParamCurve* curve, float time, double value) {
    if (!std::isfinite(time) || !std::isfinite(value)) return AA_NO_KEY;
    const uint32_t key = Aa_keyframe_alloc();
    Aa_keyframe_edit(key)->time = time;
    Aa_keyframe_edit(key)->value = value;
    Aa_add_key(curve, key);
    return key;
}

void Aa_delete_key(Aa_ParamCurve* curve, uint32_t key) {
    if (!curve->keys.findKey(key)) return;
    api_notify_keyframe_deleted(curve, static_cast<int>(key));
    if (curve->keys.detach(key)) Aa_keyframe_free(key);
    if (curve->keys.isEmpty()) Aa_action_delete(curve);
}

void Aa_delete_keys(Aa_ParamCurve* curve, float from, float to) {
    for (size_t i = curve->keys.firstFrom(from);
         i < curve->keys.count() && Aa_keyframe_time(curve->keys[i]) <= to; ++i)
        api_notify_keyframe_deleted(curve, static_cast<int>(curve->keys[i]));
    curve->keys.removeKeyRange(from, to);
}

void Aa_offset_keys(Aa_ParamCurve* curve, float time, double value) {
    for (const uint32_t key : curve->keys.keys()) Aa_keyframe_edit(key)->value += value;
    curve->keys.mapTimes([&](float t) { return t + time; });
}

bool Aa_scale_keys(Aa_ParamCurve* curve, float timeFactor, double valueFactor, float timePivot,
                   double valuePivot) {
    if (timeFactor == 0 || !std::isfinite(timeFactor * timePivot) || !std::isfinite(valueFactor * valuePivot))
        return false;
    const auto scaled = [&](const float(&tangent)[2]) {
        const double x = std::abs(tangent[0] * timeFactor);
        const double y = tangent[1] * valueFactor;
        const double length = std::hypot(x, y);
        return length > 0 ? std::pair(static_cast<float>(x / length), static_cast<float>(y / length))
                          : std::pair(0.0F, 0.0F);
    };
    for (const uint32_t key : curve->keys.keys()) {
        Aa_Keyframe& record = *Aa_keyframe_edit(key);
        record.value = (record.value - valuePivot) * valueFactor + valuePivot;
        auto in = scaled(record.in);
        auto out = scaled(record.out);
        if (timeFactor < 0) {  // what was the way out is the way in
            std::swap(in, out);
            record.flags = (record.flags & ~(AA_KEYFRAME_IN_TYPE | AA_KEYFRAME_OUT_TYPE)) |
                           Aa_tangent_flags(record.outType(), record.inType());
        }
        record.setIn(in.first, in.second);
        record.setOut(out.first, out.second);
    }
    curve->keys.mapTimes([&](float t) { return (t - timePivot) * timeFactor + timePivot; });
    return true;
}

// ---- Questions

Aa_Slopes Aa_slopes_at(const Aa_ParamCurve& curve, float time, float step) {
    if (const std::optional<size_t> place = curve.keys.findKeyByTime(time))
        return {slopeOf(record(curve, *place).in), slopeOf(record(curve, *place).out)};
    double before = 0;
    double here = 0;
    double behind = 0;
    curve.evaluate(time - step, 1, before);
    curve.evaluate(time, 1, here);
    curve.evaluate(time + step, 1, behind);
    return {(here - before) / step, (behind - here) / step};
}

Aa_Constancy Aa_action_constancy(const Aa_ParamCurve& curve) {
    if (curve.keys.isEmpty()) return Aa_Constancy::Constant;
    const size_t last = curve.keys.count() - 1;
    const auto isLevel = [](const float(&tangent)[2]) { return std::abs(tangent[1]) <= kFlat; };
    for (size_t i = 0; i < last; ++i) {
        const Aa_Keyframe& a = record(curve, i);
        const Aa_Keyframe& b = record(curve, i + 1);
        if (std::abs(b.value - a.value) > 1e-5 || !isLevel(a.out) || !isLevel(b.in))
            return Aa_Constancy::Varies;
    }
    const auto goesOn = [&](Aa_OutOfRange how, const float(&tangent)[2]) {
        return how == AA_IDENTITY || (how == AA_LINEAR && !isLevel(tangent));
    };
    return goesOn(curve.before, record(curve, 0).out) || goesOn(curve.after, record(curve, last).in)
               ? Aa_Constancy::ConstantBetweenKeys
               : Aa_Constancy::Constant;
}
