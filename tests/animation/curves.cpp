// Curves through keyframes: values, tangents, and what lies outside the keys.
#include "../scene/scene.h"

#include <gmock/gmock.h>

#include <cmath>

#include "animation/actions.h"
#include "animation/frame.h"

namespace {

// Builds small parameter curves and checks the values and tangent slopes they give, before and
// after edits. The curve helper adds keys and sets their tangent types, valueAt evaluates at a
// time, and outSlope reads the stored tangent of one key. Keys are addressed in two ways: by place
// in time order, which shifts when keys are added, moved or removed, and by a number that stays
// with the key.
class Curves : public scene_test::Scene {
 protected:
    static Aa_ParamCurve* curve(std::initializer_list<std::pair<float, double>> keys, uint32_t in,
                                uint32_t out) {
        Aa_ParamCurve* made = Aa_action_create();
        for (const auto& [time, value] : keys) Aa_add_key(made, time, value);
        // Tangent types are set by place, so this waits until all keys are in and sorted; callers
        // may list them in any order.
        for (size_t i = 0; i < made->keys.count(); ++i)
            Aa_set_tangent_types(made, i, Aa_tangent_flags(in, out));
        return made;
    }
    static double valueAt(const Aa_ParamCurve* curve, float time) {
        double value = NAN;
        // NaN stands for "no value", which keeps an empty curve apart from one that evaluates to
        // 0.
        return curve->evaluate(time, 1, value) ? value : NAN;
    }
    static double outSlope(const Aa_ParamCurve* curve, size_t place) {
        const Aa_Keyframe& key = *Aa_keyframe_record(curve->keys[place]);
        return key.out[1] / key.out[0];
    }
};

TEST_F(Curves, OutsideTheKeysTheyGoOnAsTold) {
    Aa_ParamCurve* const ramp = curve({{0, 0}, {10, 10}}, AN_TAN_FLAT, AN_TAN_FLAT);
    // The ease between (0, 0) and (10, 10) with flat ends: 10 * (3t² - 2t³) with t = x / 10. It
    // gives 5 at 5, 7.84 at 7 and 2.16 at 3. A cycle maps -3 to 7; an oscillation mirrors 13 to 7
    // and -3 to 3.
    const auto eased = [](double x) { return 0.3 * x * x - 0.02 * x * x * x; };
    struct Case {
        Aa_OutOfRange how;
        float time;
        double value;
    };
    for (const auto& [how, time, value] : std::initializer_list<Case>{
             {AA_CONSTANT, 5, 5},
             {AA_CONSTANT, 13, 10},
             {AA_CONSTANT, -3, 0},
             {AA_CYCLE, 15, 5},
             {AA_CYCLE, -3, eased(7)},
             {AA_CYCLE_WITH_OFFSET, 15, 15},
             {AA_CYCLE_WITH_OFFSET, -3, eased(7) - 10},
             {AA_OSCILLATE, 13, eased(7)},
             {AA_OSCILLATE, -13, eased(7)},
             {AA_OSCILLATE, -3, eased(3)},
             {AA_IDENTITY, 13, 13},
             {AA_IDENTITY, -3, -3},
             {AA_LINEAR, 13, 10},
         }) {
        ramp->before = ramp->after = how;
        EXPECT_NEAR(valueAt(ramp, time), value, 1e-6) << how << " at " << time;
    }
    // A single key spans no time to swing over, so its value holds everywhere.
    Aa_ParamCurve* const single = curve({{3, 4}}, AN_TAN_FLAT, AN_TAN_FLAT);
    single->after = AA_OSCILLATE;
    EXPECT_EQ(valueAt(single, 99), 4);
    EXPECT_TRUE(std::isnan(valueAt(Aa_action_create(), 1)));
}

TEST_F(Curves, TangentsFollowFromTheirTypes) {
    const Aa_ParamCurve* const bump = curve({{0, 0}, {10, 10}, {30, 10}}, AN_TAN_SMOOTH, AN_TAN_SMOOTH);
    // The slopes beside the key are 1 and 0, over lengths √200 and 20. The expected slope weights
    // each by the other side's length: (1 * 20 + 0 * √200) / (√200 + 20), about 0.586.
    EXPECT_NEAR(outSlope(bump, 1), 20 / (std::sqrt(200) + 20), 1e-5);

    Aa_ParamCurve* const ramp = curve({{0, 0}, {10, 10}, {20, 20}}, AN_TAN_LINEAR_IN, AN_TAN_LINEAR_OUT);
    EXPECT_NEAR(outSlope(ramp, 0), 1, 1e-5);
    EXPECT_NEAR(valueAt(ramp, 3), 3, 1e-5);
    Aa_set_tangent_types(ramp, 0, Aa_tangent_flags(AN_TAN_FLAT, AN_TAN_FAST_OUT));
    // Halfway between the 45 degrees of the linear tangent and the vertical.
    EXPECT_NEAR(std::atan(outSlope(ramp, 0)) * 180 / M_PI, 67.5, 1e-3);

    Aa_set_tangent_types(ramp, 1, Aa_tangent_flags(AN_TAN_SMOOTH, AN_TAN_STEP));
    EXPECT_EQ(valueAt(ramp, 19.9F), 10) << "a step holds until the next key";
    EXPECT_LE(valueAt(ramp, 9.9F), 10.1) << "and the way up to it stays smooth";
}

TEST_F(Curves, TangentsCatchUpWithWhateverChanged) {
    Aa_ParamCurve* const made = Aa_action_create();
    for (int i = 0; i < 40; ++i) Aa_add_key(made, static_cast<float>(i), i * 7 % 11);
    Aa_recompute_tangents(made);
    Aa_keyframe_edit(made->keys[20])->value = 50;
    // The value was written straight into the record, so the place is reported by hand; the move
    // and the removal below go through the key list itself.
    made->keys.noteChange(20, 20);
    ASSERT_TRUE(made->keys.moveKey(made->keys[5], 7.5F));
    made->keys.removeKeyRange(30, 32);
    Aa_recompute_tangents(made);
    for (size_t i = 0; i < made->keys.count(); ++i) {
        const double slope = outSlope(made, i);
        // Setting a key's own flags again serves as the reference: if the recompute had missed a
        // key, its slope would change here.
        Aa_set_tangent_types(made, i, made->keys.at(i).flags);
        EXPECT_EQ(outSlope(made, i), slope) << i;
    }
}

TEST_F(Curves, ShowEveryEditAtOnce) {
    Aa_ParamCurve* const made = curve({{0, 0}, {10, 10}, {20, 0}}, AN_TAN_FLAT, AN_TAN_FLAT);
    const auto value = [&] { return valueAt(made, 5); };
    EXPECT_EQ(value(), 5);
    Aa_keyframe_edit(made->keys[1])->value = 20;
    EXPECT_EQ(value(), 10);
    Aa_set_tangent_types(made, 0, Aa_tangent_flags(AN_TAN_FLAT, AN_TAN_STEP));
    EXPECT_EQ(value(), 0);
    Aa_offset_keys(made, 0, 1);
    EXPECT_EQ(value(), 1);
    Aa_add_key(made, 4, 7);
    // The keys around 5 are now (4, 7) and (10, 21), the latter being 20 raised by 1.
    EXPECT_GT(value(), 7);
    Aa_delete_keys(made, 0, 15);
    // Only the key at 20 is left, with 0 raised by 1, and it holds backwards in time.
    EXPECT_EQ(value(), 1);
}

TEST_F(Curves, KeysKeepTheirOrderAndTheirNumbers) {
    Aa_ParamCurve* const made = curve({{30, 3}, {10, 1}, {20, 2}}, AN_TAN_FLAT, AN_TAN_FLAT);
    EXPECT_EQ(valueAt(made, 20), 2);
    const uint32_t middle = made->keys[1];
    EXPECT_FALSE(made->keys.moveKey(middle, 30)) << "another key stands there";
    EXPECT_TRUE(made->keys.moveKey(middle, 40));
    // The order is now 10, 30, 40: the key went from place 1 to place 2 and kept its number.
    EXPECT_EQ(made->keys[2], middle);
    Aa_add_key(made, 10, 7);
    EXPECT_EQ(made->keys.count(), 3U);
    EXPECT_EQ(valueAt(made, 10), 7);

    Aa_ParamCurve* const ramp = curve({{0, 0}, {10, 10}}, AN_TAN_LINEAR_IN, AN_TAN_LINEAR_OUT);
    // Times go by -2 and values by 3 around zero, so the key (10, 10) lands at (-20, 30) and comes
    // before the other one. At -5 the line gives 30 * 5 / 20 = 7.5.
    ASSERT_TRUE(Aa_scale_keys(ramp, -2, 3, 0, 0));
    EXPECT_NEAR(valueAt(ramp, -20), 30, 1e-5);
    EXPECT_NEAR(valueAt(ramp, -5), 7.5, 1e-4) << "tangents are scaled too";
}

TEST_F(Curves, FewerKeysStayWithinTheTolerance) {
    Aa_ParamCurve* const wave = Aa_action_create();
    for (int i = 0; i <= 400; ++i) Aa_add_key(wave, static_cast<float>(i), std::sin(i * 0.05));
    const size_t before = wave->keys.count();
    ASSERT_TRUE(Aa_reduce_keys(wave, 0, 400, 1, 0.01));
    // At most 79 of the 401 keys may remain.
    EXPECT_LT(wave->keys.count(), before / 5);
    for (int i = 0; i <= 400; ++i)
        EXPECT_NEAR(valueAt(wave, static_cast<float>(i)), std::sin(i * 0.05), 0.0101) << i;
    // With only the two end keys there is nothing between them to take out, and the call returns
    // false.
    EXPECT_FALSE(
        Aa_reduce_keys(curve({{0, 0}, {10, 10}}, AN_TAN_LINEAR_IN, AN_TAN_LINEAR_OUT), 0, 10, 1, 0.01));
}

}  // namespace
