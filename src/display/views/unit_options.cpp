/*
 * Carries units, scales and the override between named options and the unit choices. Taking starts
 * from the present choice, overlays what the options say, and applies it only if all units exist;
 * publishing writes the present choice out. In the options a unit is a code, in the program an
 * index, and the code tables translate by position. Tolerances follow the units in both
 * directions.
 */
#include "display/views/unit_options.h"

#include <algorithm>
#include <iterator>

#include "display/views/units.h"
#include "geometry/tolerance_record.h"
#include "options/global.h"

namespace {

// The codes of units in options, by their index.
constexpr int kLinearCodes[] = {666, 662, 663, 664, 665, 660, 667, 661};
// The position is what counts, not the size of the code: index 2 has 653 and index 3 has 652.
constexpr int kAngularCodes[] = {650, 651, 653, 652};

struct Names {
    const char *units[3], *scales[3], *scaled;
};
constexpr Names kLinear = {{"mo_lmu_distance", "mo_lsu_distance", "mo_lpu_distance"},
                           {"mo_scaling_lmu", "mo_scaling_lsu", "mo_scaling_lpu"},
                           "mo_ldimen_defined_state"};
constexpr Names kAngular = {{"mo_amu_angle", "mo_asu_angle", "mo_apu_angle"},
                            {"mo_scaling_amu", "mo_scaling_asu", "mo_scaling_apu"},
                            "mo_adimen_defined_state"};

// The choice comes in by value, so the present one is untouched until the caller has checked the
// result.
template <int count>
UNITS_Choice taken(UNITS_Choice choice, const Names& names, const int (&codes)[count]) {
    for (int place = 0; place < 3; ++place) {
        int code = 0;
        if (tuiGetInteger(nullptr, names.units[place], &code)) {
            const auto* known = std::ranges::find(codes, code);
            // An unknown code becomes -1, which `UNITS_exist` refuses later. Linear code 662 is
            // found at position 1 and gives index 1, feet.
            choice.units[place] = known == std::end(codes) ? -1 : static_cast<int>(known - codes);
        }
        tuiGetDouble(nullptr, names.scales[place], &choice.scales[place]);
    }
    int isScaled = choice.scaled;
    tuiGetInteger(nullptr, names.scaled, &isScaled);
    choice.scaled = isScaled;
    return choice;
}

// The index goes into the table unchecked. That holds because `UNITS_choose` stores only indices
// of existing units, and each code table is as long as its unit table.
template <int count>
void publish(const UNITS_Choice& choice, const Names& names, const int (&codes)[count]) {
    for (int place = 0; place < 3; ++place) {
        tuiSetInteger(nullptr, names.units[place], codes[choice.units[place]]);
        tuiSetDouble(nullptr, names.scales[place], choice.scales[place]);
    }
    tuiSetInteger(nullptr, names.scaled, choice.scaled);
}

}  // namespace

void MO_take_construction_options() {
    const UNITS_Choice linear = taken(UNITS_linear_choice(), kLinear, kLinearCodes);
    const UNITS_Choice angular = taken(UNITS_angular_choice(), kAngular, kAngularCodes);
    // One unknown unit in either kind leaves both kinds as they were, scales and overrides
    // included. Without this test `UNITS_choose` would turn the -1 into the first unit.
    if (UNITS_exist(linear, angular)) UNITS_choose(linear, angular);
    const bool hasFits = tuiFindGlobalSymbol("mo_tol_crv_fit") && tuiFindGlobalSymbol("mo_tol_trim_crv_fit");
    if (hasFits) MO_reset_small_fit_tolerances();
    MO_apply_tolerance_options();
}

static void addMissingOptions() {
    // Only absent options are set, so values that users have chosen survive each publishing.
    for (auto [name, value] : MO_modellingOptions)
        if (!tuiFindGlobalSymbol(name)) tuiSetInteger(nullptr, name, value);
    if (!tuiFindGlobalSymbol(MO_textScaleOption)) tuiSetDouble(nullptr, MO_textScaleOption, 1);
    if (!tuiFindGlobalSymbol(MO_presetNameOption)) tuiSetString(nullptr, MO_presetNameOption, "");
}

void MO_publish_construction_options() {
    addMissingOptions();
    publish(UNITS_linear_choice(), kLinear, kLinearCodes);
    publish(UNITS_angular_choice(), kAngular, kAngularCodes);
    MO_publish_tolerance_options();
}
