// Expressions of the scene description: values, texts and trees as deep as texts are long.
#include <gmock/gmock.h>

#include <cmath>

#include "base/report.h"
#include "render/expressions/scalars.h"
#include "render/expressions/sdl_writer.h"
#include "render/expressions/symbols.h"

namespace {

// Each number becomes a float literal in the order given, so 5e-7 and 1 / 3.0 lose their double
// precision before the tree exists. That is why a third is written as 0.33333334 later.
template <class... Numbers>
RR_ExpPtr call(int32_t code, Numbers... numbers) {
    std::vector<RR_ExpPtr> arguments;
    (arguments.push_back(std::make_unique<AR_Literal>(static_cast<float>(numbers))), ...);
    return AR_scalar_build_function(code, std::move(arguments));
}

// A failed evaluation comes back as NAN, so one float can stand for both outcomes in a table. The
// capture lives only for this call and keeps expected failures out of the output. Getting -77 back
// would mean that success was claimed without a value being written.
float valueOf(const RR_ExpPtr& node) {
    const qx::ReportCapture silence;
    float value = -77;
    return AR_evaluate(node.get(), value) ? value : NAN;
}

std::string textOf(const RR_ExpNode& node) {
    IR_SdlWriter out;
    IR_sdlout_node(node, out);
    return out.text();
}

// A value of NAN in a row means that evaluating the node has to fail.
struct Case {
    const char* text;
    RR_ExpPtr node;
    float value;
};

TEST(Expressions, FunctionsHaveTheirValuesAndTexts) {
    const float frame = 5;
    AR_create_symbol("frame", AR_EXP_TYPE_SCALAR, {&frame, 1});
    // Creation is refused when the name is taken, and its result is not looked at here, so the
    // update makes sure that the frame is 5 either way. The ease rows depend on it: frame 5 is
    // half of the way from 0 to 10.
    AR_update_symbol("frame", AR_EXP_TYPE_SCALAR, {&frame, 1});
    // Several rows differ from plain C++. Logic works on whole numbers, so 0.5 counts as 0 and 5.7
    // as 5. Dividing by 5e-07 gives 0, and equality forgives 0.0005 but not 0.002. With unlike
    // signs fmod gives -2 and 2 where std::fmod gives -1 and 1. For constrain, 7.5 goes down to 6
    // in steps of 2 from 0, and 12 is held at 10. Overflow fails while underflow is 0, and sin
    // prints a surplus argument but ignores it.
    Case cases[] = {
        {"( 1 + 2 )", call(AR_ADD, 1, 2), 3},
        {"( 1 / 5e-07 )", call(AR_DIVIDE, 1, 5e-7), 0},
        {"( 1 && 5.7 )", call(AR_AND, 1, 5.7), 5},
        {"( 0.5 || 0 )", call(AR_OR, 0.5, 0), 0},
        {"( 1.0005 == 1 )", call(AR_EQUAL, 1.0005, 1), 1},
        {"( 1.002 == 1 )", call(AR_EQUAL, 1.002, 1), 0},
        {"!( 0.3 )", call(AR_NOT, 0.3), 1},
        {"fmod ( -1, 3 )", call(524, -1, 3), -2},
        {"fmod ( 7, -3 )", call(524, 7, -3), 2},
        {"fmod ( 7, 0 )", call(524, 7, 0), 7},
        {"constrain( 0, 7.5, 2, 10 )", call(AR_CONSTRAIN, 0, 7.5, 2, 10), 6},
        {"constrain( 0, 12, 2, 10 )", call(AR_CONSTRAIN, 0, 12, 2, 10), 10},
        {"constrain( 5, 1, 0, 9 )", call(AR_CONSTRAIN, 5, 1, 0, 9), 5},
        {"sind ( 30 )", call(532, 30), 0.5F},
        {"gamma ( 5 )", call(529, 5), 24},
        {"sqrt ( -1 )", call(508, -1), NAN},
        {"exp ( 1000 )", call(511, 1000), NAN},
        {"exp ( -1000 )", call(511, -1000), 0},
        {"besseljn ( 1e+09, 1 )", call(517, 1e9, 1), NAN},
        {"ease ( 0, 10, INOUT, 0, 10 )", call(AR_EASE, 0, 10, 4, 0, 10), 5},
        {"ease ( 0, 10, EXPIN, 0, 10 )", call(AR_EASE, 0, 10, 5, 0, 10), 2.7649F},
        {"ease ( 3, 10, LINEAR, 7, 7 )", call(AR_EASE, 3, 10, 1, 7, 7), 3},
        {"sin ( 1, 2 )", call(501, 1, 2), 0.841471F},
        {"( 1 + 0.33333334 )", call(AR_ADD, 1, 1 / 3.0), 1.333333F},
    };
    for (const Case& each : cases) {
        EXPECT_EQ(textOf(*each.node), each.text);
        // Two NANs count as equal for this matcher. An ordinary comparison would fail on each row
        // that expects a failure.
        EXPECT_THAT(valueOf(each.node), testing::NanSensitiveFloatNear(each.value, 1e-4F)) << each.text;
    }
}

TEST(Expressions, WhatCannotMatterIsNotEvaluated) {
    for (const auto& [code, first, settled] :
         {std::tuple(AR_MULTIPLY, 0.0F, true), std::tuple(AR_AND, 0.0F, true),
          std::tuple(AR_MULTIPLY, 2.0F, false), std::tuple(AR_ADD, 0.0F, false)}) {
        std::vector<RR_ExpPtr> arguments;
        arguments.push_back(std::make_unique<AR_Literal>(first));
        // The square root of -1 fails whenever it is evaluated, which turns the whole value into
        // NAN. A result of 0 therefore proves that the second argument was left alone.
        arguments.push_back(call(508, -1));
        // NAN == 0 is false, so the rows that must look at both arguments give false here: 2 times
        // a failure, and 0 plus a failure.
        EXPECT_EQ(valueOf(AR_scalar_build_function(code, std::move(arguments))) == 0, settled) << code;
    }
}

TEST(Expressions, FailuresAreToldOrKept) {
    // One capture spans the whole test and its text grows, so later checks see the earlier reports
    // as well.
    const qx::ReportCapture reports;
    float value = 7;
    // An addition with one argument can be built; the lack is only found when it is evaluated.
    EXPECT_FALSE(AR_evaluate(call(AR_ADD, 1).get(), value));
    EXPECT_EQ(AR_scalar_error_code(), AR_ExpError::Argument);
    EXPECT_EQ(reports.text(), "Cannot evaluate SCALAR on line 0\n");

    // Quiet holds back the report but not the error code, which is why the text below is still the
    // one from before. The setting outlives the expression, so it has to be switched off again
    // before the next failure is expected to be told.
    AR_scalar_set_quiet(true);
    EXPECT_FALSE(AR_evaluate(call(508, -1).get(), value));
    AR_scalar_set_quiet(false);
    EXPECT_EQ(AR_scalar_error_code(), AR_ExpError::Domain);
    EXPECT_EQ(reports.text(), "Cannot evaluate SCALAR on line 0\n");
    // Neither failure has touched the caller's value.
    EXPECT_EQ(value, 7);
    EXPECT_FALSE(AR_evaluate(call(523, 1, -1).get(), value));
    EXPECT_THAT(reports.text(), testing::EndsWith("yn function called with invalid argument\n"
                                                  "Cannot evaluate SCALAR on line 0\n"));
    // Only the texts are compared, as the values of random functions are not fixed.
    EXPECT_EQ(textOf(*call(AR_SRAND, 3)) + textOf(*call(AR_RAND)) + textOf(*call(AR_GAUSS)),
              "srand( 3 )rand()gauss()");
    // Here the lack of arguments is found while building and gives null, unlike the addition
    // above.
    EXPECT_EQ(AR_scalar_build_function(509, {}), nullptr);
}

TEST(Expressions, TriplesGiveTheirComponents) {
    const float place[] = {4, 5, 6};
    ASSERT_TRUE(AR_create_symbol("place", AR_EXP_TYPE_TRIPLE, place));
    // The name alone decides: another type does not make room for a second symbol.
    EXPECT_FALSE(AR_create_symbol("place", AR_EXP_TYPE_SCALAR, place)) << "the name is taken";
    const auto component = [](int which) {
        return AR_extract(which, std::make_unique<AR_Variable>(*AR_find_symbol("place")));
    };
    // Components count from 1, so 2 is the 5 in the middle, and 4 is out of range and fails.
    EXPECT_EQ(valueOf(component(2)), 5);
    EXPECT_TRUE(std::isnan(valueOf(component(4))));
    EXPECT_EQ(textOf(*component(3)), "extract ( 3, place )");
}

TEST(Expressions, DeepTreesNeedNoDeepStack) {
    // Each round puts the sum so far in as the first argument, which gives a tree 199999 additions
    // deep. Copying, evaluating, writing and finally destroying it must all do without one stack
    // frame per level.
    RR_ExpPtr sum = std::make_unique<AR_Literal>(1.0F);
    for (int i = 1; i < 200000; ++i) {
        std::vector<RR_ExpPtr> arguments;
        arguments.push_back(std::move(sum));
        arguments.push_back(std::make_unique<AR_Literal>(1.0F));
        sum = AR_scalar_build_function(AR_ADD, std::move(arguments));
    }
    const RR_ExpPtr copy = AR_copy(*sum);
    // Floats hold whole numbers exactly up to 2^24, so adding ones up to 200000 loses nothing.
    EXPECT_EQ(valueOf(copy), 200000);
    EXPECT_EQ(textOf(*copy), textOf(*sum));
}

TEST(Expressions, NamesAndNumbersAsDescriptionsHaveThem) {
    EXPECT_EQ(Ir_sdl_clean_name("front view:left-1"), "front_view.left.1");
    // Whole numbers keep a ".0", and 0.1 is written short, not with all digits of its float. 1e40
    // is beyond what a float holds and becomes the largest float, written out without an exponent.
    for (const auto& [number, text] :
         {std::pair(0.1, "0.1"), std::pair(100.0, "100.0"), std::pair(-1.5, "-1.5"),
          std::pair(1e40, "340282346638528859811704183484516925440.0")})
        EXPECT_EQ(Ir_sdl_number_text(number), text);
}

}  // namespace
