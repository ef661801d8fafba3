/*
 * Holds the user's unit choices for lengths and angles and converts values between the model's
 * units and the main unit. All conversions go through `mainUnit`, which multiplies the unit's
 * factor by the scale of place 0 while the override is on. `UNITS_choose` is the one way to change
 * the two choices, and it repairs what it stores, so the conversions can rely on a factor above
 * zero.
 */
#include "display/views/units.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <iterator>
#include <numbers>

namespace {

// The factor is the size of one unit in centimetres or degrees, so values are divided by it for
// display and multiplied on the way back.
struct Unit {
    const char* label;
    double factor;
};
constexpr Unit kLinear[] = {{"cm", 1},  {"ft", 30.48},    {"in", 2.54}, {"km", 100000},
                            {"m", 100}, {"mi", 160934.4}, {"mm", 0.1},  {"yd", 91.44}};
constexpr Unit kAngular[] = {
    {"deg", 1}, {"min", 1.0 / 60}, {"rad", 180 / std::numbers::pi}, {"sec", 1.0 / 3600}};

// Any index outside the table gives the first entry, so callers get a valid unit even for -1.
template <int count>
const Unit& unitAt(const Unit (&units)[count], int index) {
    return units[index >= 0 && index < count ? index : 0];
}

constexpr int kPlaces = 3;
constexpr double kLeastScale = 0.0001;
// Starts with centimetres as the main unit and millimetres at the other two places.
UNITS_Choice linear{{0, 6, 6}};
// Starts with degrees, then minutes, then seconds.
UNITS_Choice angular{{0, 1, 3}};

int placeOf(int place) {
    return place >= 0 && place < kPlaces ? place : 0;
}

}  // namespace

double UNITS_linear_factor(int unit) {
    return unitAt(kLinear, unit).factor;
}
double UNITS_angular_factor(int unit) {
    return unitAt(kAngular, unit).factor;
}
const char* UNITS_linear_label(int unit) {
    return unitAt(kLinear, unit).label;
}
const char* UNITS_angular_label(int unit) {
    return unitAt(kAngular, unit).label;
}
int UNITS_linear_unit_index(int place) {
    return linear.units[placeOf(place)];
}
int UNITS_angular_unit_index(int place) {
    return angular.units[placeOf(place)];
}
double UNITS_linear_scale(int place) {
    return linear.scales[placeOf(place)];
}
double UNITS_angular_scale(int place) {
    return angular.scales[placeOf(place)];
}
double UNITS_neutral_scale(int) {
    return 1;
}
bool UNITS_linear_override() {
    return linear.scaled;
}
bool UNITS_angular_override() {
    return angular.scaled;
}

/// Of the user's main unit, in the model's.
static double mainUnit(int kind) {
    if (kind != 0 && kind != 1) return 1;
    const UNITS_Choice& choice = kind == 0 ? linear : angular;
    const double factor =
        kind == 0 ? UNITS_linear_factor(choice.units[0]) : UNITS_angular_factor(choice.units[0]);
    return choice.scaled ? factor * choice.scales[0] : factor;
}

// While the override is on, the displayed value counts scaled units, which a plain unit label
// would misstate.
const char* UNITS_main_label(int kind) {
    if (kind == 0 && !linear.scaled) return UNITS_linear_label(linear.units[0]);
    if (kind == 1 && !angular.scaled) return UNITS_angular_label(angular.units[0]);
    return "";
}

void UNITS_to_display(int kind, double* value) {
    *value /= mainUnit(kind);
}
void UNITS_from_display(int kind, double* value) {
    *value *= mainUnit(kind);
}

// Clamps first, because casting a double beyond the range of int is undefined. The cast then cuts
// towards zero, so a round trip can lose: 100 cm give 3 feet, and 3 feet give 91 cm.
static int whole(double value) {
    return static_cast<int>(std::clamp<double>(value, INT_MIN, INT_MAX));
}
void UNITS_to_display(int kind, int* value) {
    *value = whole(*value / mainUnit(kind));
}
void UNITS_from_display(int kind, int* value) {
    *value = whole(*value * mainUnit(kind));
}

void UNITS_triple_to_display(int kind, double (&values)[3]) {
    for (double& value : values) UNITS_to_display(kind, &value);
}
void UNITS_triple_from_display(int kind, double (&values)[3]) {
    for (double& value : values) UNITS_from_display(kind, &value);
}

const UNITS_Choice& UNITS_linear_choice() {
    return linear;
}
const UNITS_Choice& UNITS_angular_choice() {
    return angular;
}

bool UNITS_exist(const UNITS_Choice& someLinear, const UNITS_Choice& someAngular) {
    const auto exist = [](const UNITS_Choice& choice, int count) {
        return std::ranges::all_of(choice.units, [=](int unit) { return unit >= 0 && unit < count; });
    };
    return exist(someLinear, std::size(kLinear)) && exist(someAngular, std::size(kAngular));
}

// Stores first and repairs afterwards, so it also accepts choices that `UNITS_exist` would refuse.
void UNITS_choose(const UNITS_Choice& newLinear, const UNITS_Choice& newAngular) {
    const auto take = [](UNITS_Choice& choice, const UNITS_Choice& chosen, int count) {
        choice = chosen;
        for (int& unit : choice.units) unit = unit >= 0 && unit < count ? unit : 0;
        // NaN fails the comparison and infinity the second test, so both become 1. This keeps
        // `mainUnit` above zero, by which `UNITS_to_display` divides.
        for (double& scale : choice.scales) scale = scale > kLeastScale && std::isfinite(scale) ? scale : 1;
    };
    take(linear, newLinear, std::size(kLinear));
    take(angular, newAngular, std::size(kAngular));
}
