#include "files/translation/units.h"

#include <iterator>

#include "display/views/units.h"
#include "files/translation/numbers.h"

namespace {

enum LinearUnit { kCentimetre, kFoot, kInch, kKilometre, kMetre, kMile, kMillimetre };

struct Unit {
    const char *longName, *shortName;
    LinearUnit base;
    double share;
};
constexpr Unit kUnits[] = {
    {"Microns", "UM", kMillimetre, 1e-3},
    {"Millimeters", "MM", kMillimetre, 1},
    {"Centimeters", "CM", kCentimetre, 1},
    {"Meters", "M", kMetre, 1},
    {"Kilometers", "KM", kKilometre, 1},
    {"Microinches", "UIN", kInch, 1e-6},
    {"Mils", "MIL", kInch, 1e-3},
    {"Inches", "IN", kInch, 1},
    {"Feet", "FT", kFoot, 1},
    {"Miles", "MI", kMile, 1},
};
constexpr int kInches = 8;

const Unit& unitOf(int number) {
    return kUnits[(number < 1 || number > int(std::size(kUnits)) ? kInches : number) - 1];
}

}  // namespace

double DT_unitLength(int unit) {
    return UNITS_linear_factor(unitOf(unit).base) * unitOf(unit).share;
}
double DT_getRetrieveScaleFactor(int unit, float value) {
    return GM_float_to_double_round(value) * DT_unitLength(unit);
}
double DT_getStoreScaleFactor(int unit, float value) {
    return GM_float_to_double_round(value) / DT_unitLength(unit);
}
const char* DT_getUnitsName(int unit, bool longName) {
    return longName ? unitOf(unit).longName : unitOf(unit).shortName;
}
