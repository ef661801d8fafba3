/*
 * Checks services that keep state for the whole process: pending redraws, tolerances, debug
 * commands and warnings. Tests that change such state put it back or neutralise it before they
 * end.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "application/application.h"
#include "application/redraw.h"
#include "application/tolerances.h"
#include "base/report.h"

namespace {

TEST(Redraw, RequestsWaitAndEndInOnePicture) {
    int pictures = 0;
    // Uses up requests left from earlier, before the hook starts to count.
    redraw_any_pending();
    redraw_set_hook([&] { ++pictures; });
    redraw_any_pending();
    EXPECT_EQ(pictures, 0);
    redraw_disable();
    redraw_disable();
    redraw_all();
    redraw_all();
    // Two calls to disable need two to enable, so the pictures still wait after this one.
    redraw_enable();
    redraw_any_pending();
    EXPECT_EQ(pictures, 0);
    redraw_enable();
    redraw_any_pending();
    redraw_any_pending();
    EXPECT_EQ(pictures, 1);
    redraw_set_hook(nullptr);
}

TEST(Tolerances, RefuseWhatMakesNoSense) {
    const double before = get_crv_fit_tolerance();
    // Negative, not a number and infinite: each must leave the old value alone.
    for (const double nonsense : {-0.1, std::nan(""), HUGE_VAL}) set_crv_fit_tolerance(nonsense);
    EXPECT_EQ(get_crv_fit_tolerance(), before);
    set_crv_fit_tolerance(0.5);
    EXPECT_EQ(get_cfit_tolerance(), 0.5);
    set_crv_fit_tolerance(before);
}

TEST(Application, DebugCommandsRunByName) {
    std::string heard;
    TdbgCbRegister("echo", [&](const char* text) { heard = text; });
    EXPECT_TRUE(TdbgCbRun("echo", "hello"));
    EXPECT_FALSE(TdbgCbRun("ech", "no"));
    EXPECT_EQ(heard, "hello");
    // The first callback refers to a local variable, so it is replaced before that goes away.
    TdbgCbRegister("echo", [](const char*) {});
}

TEST(Application, WarningsAnswerTheDefaultButton) {
    const qx::ReportCapture report;
    // The last member is the index of the default button, here "No".
    EXPECT_EQ(VO_warning({{"first line", "second line"}, {"Yes", "No"}, 1}), 1);
    EXPECT_EQ(report.text(), "first line\nsecond line\n");
}

}  // namespace
