/*
 * Tests the record of the construction tolerances: that it shows any change, that options reach
 * the settings behind it and that fit tolerances too small for doubles are raised. The settings
 * are global, so tests put back what they change.
 */
#include "geometry/tolerance_record.h"

#include <gtest/gtest.h>

#include "base/linear/points.h"
#include "options/global.h"

TEST(Tolerances, ARecordTellsAnyChangeOfTheSettings) {
    const MO_tolerance_record before = MO_get_construction_tolerances();
    EXPECT_EQ(before, MO_get_construction_tolerances());
    // A relative change of 1e-15 is only a few steps in the last place of a double, so records
    // have to be compared exactly.
    set_arc_stepsize_tolerance(before.arcStepSize * (1 + 1e-15));
    EXPECT_NE(before, MO_get_construction_tolerances());
    set_arc_stepsize_tolerance(before.arcStepSize);
}

TEST(Tolerances, AnglesAreOptionsInDegrees) {
    const MO_tolerance_record before = MO_get_construction_tolerances();
    // The option is in degrees, the setting in radians: 5 becomes about 0.0873.
    tuiSetDouble(nullptr, "mo_tol_continuity_angle", 5);
    tuiSetInteger(nullptr, "mo_tol_maxsurfspans", before.maxSurfaceSpans + 3);
    MO_apply_tolerance_options();
    MO_tolerance_record expected = before;
    expected.continuityAngle = qxLinear::toRadians(5);
    expected.maxSurfaceSpans += 3;
    EXPECT_EQ(MO_get_construction_tolerances(), expected) << "missing options change nothing";
    set_continuity_angle_tolerance(before.continuityAngle);
    set_max_surf_spans(before.maxSurfaceSpans);
}

TEST(Tolerances, FitsThatNumbersCantKeepAreRaised) {
    // Half the machine tolerance is too small and is raised to the minimum, while 0.5 is large
    // enough and stays.
    tuiSetDouble(nullptr, "mo_tol_crv_fit", get_machine_tolerance() / 2);
    tuiSetDouble(nullptr, "mo_tol_trim_crv_fit", 0.5);
    MO_reset_small_fit_tolerances();
    double fit = 0, trimFit = 0;
    tuiGetDouble(nullptr, "mo_tol_crv_fit", &fit);
    tuiGetDouble(nullptr, "mo_tol_trim_crv_fit", &trimFit);
    EXPECT_EQ(fit, get_crv_fit_minimum_tolerance());
    EXPECT_EQ(trimFit, 0.5);
}
