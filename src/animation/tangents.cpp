// How the tangents of a key follow from their types and from the keys beside it.
#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "animation/actions.h"

namespace {

constexpr double kNear = 1e-4;                   // frames or units that don't count
constexpr double kSteepest = 89.9 * M_PI / 180;  // no straight piece leaves or arrives steeper
constexpr double kSteepestSlope = 1e5;           // evaluation takes 10 times that for upright
uint32_t defaultTypes = Aa_tangent_flags(AN_TAN_SMOOTH, AN_TAN_SMOOTH);

struct Direction {
    double x = 1;
    double y = 0;
};

Direction ofAngle(double angle) {
    return {std::cos(angle), std::sin(angle)};
}

Direction ofSlope(double slope) {
    return ofAngle(std::atan(std::clamp(slope, -kSteepestSlope, kSteepestSlope)));
}

/// Of the line between two keys, 0 where they are as good as one.
double chordSlope(const Aa_Keyframe& a, const Aa_Keyframe& b) {
    const double time = static_cast<double>(b.time) - a.time;
    return std::abs(time) <= kNear ? 0 : (b.value - a.value) / time;
}

double chordAngle(const Aa_Keyframe& a, const Aa_Keyframe& b) {
    return std::clamp(std::atan(chordSlope(a, b)), -kSteepest, kSteepest);
}

/// Steeper than the chord: twice its angle at first, and never upright.
double fastAngle(const Aa_Keyframe& a, const Aa_Keyframe& b) {
    const double angle = chordAngle(a, b);
    if (std::abs(b.value - a.value) < kNear) return 0;
    return std::abs(angle) <= M_PI / 6 ? 2 * angle : angle / 2 + std::copysign(M_PI / 4, angle);
}

/// The slopes of both chords, each weighted with the length of the other.
Direction smooth(const Aa_Keyframe* before, const Aa_Keyframe& key, const Aa_Keyframe* next) {
    if (!before && !next) return {};
    if (!before) return ofSlope(chordSlope(key, *next));
    if (!next) return ofSlope(chordSlope(*before, key));
    const auto length = [](const Aa_Keyframe& a, const Aa_Keyframe& b) {
        return std::hypot(static_cast<double>(b.time) - a.time, b.value - a.value);
    };
    const double first = length(*before, key);
    const double second = length(key, *next);
    return ofSlope((first * chordSlope(key, *next) + second * chordSlope(*before, key)) / (first + second));
}

/// The side's own tangent; none where it follows the other side or stays.
std::optional<Direction> ownTangent(uint32_t type, const Aa_Keyframe& key, const Aa_Keyframe* other,
                                    bool isIn) {
    const auto chord = [&](double (*angle)(const Aa_Keyframe&, const Aa_Keyframe&)) {
        return !other ? Direction() : ofAngle(isIn ? angle(*other, key) : angle(key, *other));
    };
    switch (type) {
        case AN_TAN_LINEAR_IN:
        case AN_TAN_LINEAR_OUT:
            return chord(chordAngle);
        case AN_TAN_FAST_IN:
        case AN_TAN_FAST_OUT:
            return chord(fastAngle);
        case AN_TAN_SLOW_IN:
        case AN_TAN_SLOW_OUT:
        case AN_TAN_FLAT:
        case AN_TAN_IN_OUT:
            return Direction();
        case AN_TAN_STEP:
            return Direction{0, 0};
        default:
            return std::nullopt;
    }
}

/// What a side understands of a request: types that belong to the other side mean smooth, no type means none of the two.
uint32_t typeFor(uint32_t requested, uint32_t current, bool isIn) {
    constexpr uint32_t kIn = AN_TAN_LINEAR_IN | AN_TAN_SLOW_IN | AN_TAN_FAST_IN;
    constexpr uint32_t kOut = AN_TAN_LINEAR_OUT | AN_TAN_SLOW_OUT | AN_TAN_FAST_OUT | AN_TAN_STEP;
    if ((requested & (requested - 1)) != 0 || requested == 0 || requested > AN_TAN_FIXED) return current;
    return requested & (isIn ? kOut : kIn) ? AN_TAN_SMOOTH : requested;
}

}  // namespace

uint32_t Aa_default_tangent_types() {
    return defaultTypes;
}

void Aa_set_default_tangent_types(uint32_t flags) {
    defaultTypes = flags;
}

void Aa_set_tangent_types(Aa_ParamCurve* curve, size_t place, uint32_t flags) {
    Aa_Keyframe* key = Aa_keyframe_edit(curve->keys[place]);
    if (!key) return;
    const Aa_Keyframe* before = place > 0 ? Aa_keyframe_record(curve->keys[place - 1]) : nullptr;
    const Aa_Keyframe* next = Aa_keyframe_record(curve->keys[place + 1]);
    const Aa_Keyframe requested{.flags = flags};
    const uint32_t in = typeFor(requested.inType(), key->inType(), true);
    const uint32_t out = typeFor(requested.outType(), key->outType(), false);
    key->flags = (key->flags & ~(AA_KEYFRAME_IN_TYPE | AA_KEYFRAME_OUT_TYPE)) | Aa_tangent_flags(in, out);

    if (in == AN_TAN_SMOOTH && out == AN_TAN_SMOOTH) {
        const Direction both = smooth(before, *key, next);
        key->setIn(both.x, -both.y);
        key->setOut(both.x, both.y);
        return;
    }
    if (const auto own = ownTangent(in, *key, before, true)) key->setIn(own->x, -own->y);
    if (const auto own = ownTangent(out, *key, next, false)) key->setOut(own->x, own->y);
    // A smooth side goes on as the other one comes.
    if (out == AN_TAN_SMOOTH) key->setOut(key->in[0], -key->in[1]);
    if (in == AN_TAN_SMOOTH && out == AN_TAN_STEP) {
        const Direction arrival = smooth(before, *key, nullptr);
        key->setIn(arrival.x, -arrival.y);
    } else if (in == AN_TAN_SMOOTH) {
        key->setIn(key->out[0], -key->out[1]);
    }
}

void Aa_set_tangent_types_and_neighbours(Aa_ParamCurve* curve, uint32_t key, uint32_t flags) {
    const std::optional<size_t> place = curve->keys.findKey(key);
    if (!place) return;
    const auto adapt = [&](size_t neighbour) {
        if (const Aa_Keyframe* record = Aa_keyframe_record(curve->keys[neighbour]))
            Aa_set_tangent_types(curve, neighbour, record->flags);
    };
    if (*place > 0) adapt(*place - 1);
    Aa_set_tangent_types(curve, *place, flags);
    adapt(*place + 1);
}

void Aa_recompute_tangents(Aa_ParamCurve* curve, float from, float to) {
    if (from > to) std::swap(from, to);
    for (size_t i = curve->keys.firstFrom(from); i < curve->keys.count(); ++i) {
        const Aa_Keyframe& record = *Aa_keyframe_record(curve->keys[i]);
        if (record.time > to) return;
        Aa_set_tangent_types(curve, i, record.flags);
    }
}

/// A tangent depends on its own key and on the two beside it.
void Aa_recompute_tangents(Aa_ParamCurve* curve) {
    for (const auto [from, to] : curve->keys.takeChanged()) {
        const size_t first = curve->keys.firstFrom(from);
        for (size_t i = first > 0 ? first - 1 : 0; i < curve->keys.count(); ++i) {
            const Aa_Keyframe& record = *Aa_keyframe_record(curve->keys[i]);
            Aa_set_tangent_types(curve, i, record.flags);
            if (record.time > to) break;
        }
    }
}
