// Fewer keys for the same curve: keys at its ends and turning points, and more of them only where those don't suffice.
#include <algorithm>
#include <cmath>

#include "animation/actions.h"

namespace {

double valueAt(const Aa_ParamCurve& curve, double time) {
    double value = 0;
    curve.evaluate(static_cast<float>(time), 1, value);
    return value;
}

/// A key that lies on the curve, with its slopes.
uint32_t sampleKey(const Aa_ParamCurve& curve, double time, float step) {
    const uint32_t key = Aa_keyframe_alloc();
    Aa_Keyframe& record = *Aa_keyframe_edit(key);
    record.time = static_cast<float>(time);
    record.value = valueAt(curve, time);
    const Aa_Slopes slopes = Aa_slopes_at(curve, record.time, step);
    const auto unit = [](double slope) { return 1 / std::hypot(1, slope); };
    record.setIn(static_cast<float>(unit(slopes.left)), static_cast<float>(-slopes.left * unit(slopes.left)));
    record.setOut(static_cast<float>(unit(slopes.right)),
                  static_cast<float>(slopes.right * unit(slopes.right)));

    const size_t behind = curve.keys.firstBehind(record.time);
    const Aa_Keyframe* before = behind > 0 ? Aa_keyframe_record(curve.keys[behind - 1]) : nullptr;
    if (before && before->outType() == AN_TAN_STEP) {
        record.flags = Aa_tangent_flags(AN_TAN_FIXED, AN_TAN_STEP);
        record.setOut(0, 0);
    }
    return key;
}

}  // namespace

bool Aa_reduce_keys(Aa_ParamCurve* curve, float from, float to, float step, double tolerance) {
    Aa_Action::Range range;
    if (!(step > 0) || !(tolerance > 0) || !curve->limits(range)) return false;
    from = std::max(from, range.from);
    to = std::min(to, range.to);
    const double steps = std::floor((static_cast<double>(to) - from) / step);
    if (!(steps >= 1) || steps > 1e7) return false;

    Aa_Keys reduced;
    reduced.addKey(sampleKey(*curve, from, step));
    int way = 0;
    double before = valueAt(*curve, from);
    for (int i = 1; i <= static_cast<int>(steps); ++i) {
        const double value = valueAt(*curve, from + static_cast<double>(i) * step);
        const int newWay = (value > before) - (value < before);
        if (i > 1 && newWay != way) reduced.addKey(sampleKey(*curve, from + (i - 1.0) * step, step));
        way = newWay;
        before = value;
    }
    reduced.addKey(sampleKey(*curve, to, step));

    // Halve what is off until it isn't, or is as short as a step.
    Aa_ParamCurve trial;
    trial.keys.swap(reduced);
    for (size_t i = 0; i + 1 < trial.keys.count();) {
        const double a = Aa_keyframe_time(trial.keys[i]);
        const double b = Aa_keyframe_time(trial.keys[i + 1]);
        double worst = 0;
        for (double t = a + step; t < b; t += step)
            worst = std::max(worst, std::abs(valueAt(trial, t) - valueAt(*curve, t)));
        if (worst >= tolerance && b - a > step)
            trial.keys.addKey(sampleKey(*curve, (a + b) / 2, step));
        else
            ++i;
    }

    const size_t first = curve->keys.firstFrom(from);
    const size_t replaced = curve->keys.firstBehind(to) - first;
    if (trial.keys.count() >= replaced) return false;
    curve->keys.removeKeyRange(from, to);
    curve->keys.addKeys(trial.keys.release());
    return true;
}
