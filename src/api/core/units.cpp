/*
 * Translates between the units that programs name and the library's own unit indices, and answers
 * their factors, the current units and the scales. Each table is indexed by the program's unit and
 * holds the library's index, so indexOf() reads it directly while unitOf() searches it the other
 * way.
 */
#include <algorithm>
#include <iterator>

#include "display/views/units.h"
#include "vorel/VoUnits.h"

namespace {

// The library's index of each unit, in the order of the interface.
constexpr int kLinear[] = {5, 7, 1, 2, 3, 4, 0, 6};
constexpr int kAngular[] = {2, 0, 1, 3};

/// What isn't a unit counts as the fallback.
template <int count>
int indexOf(const int (&table)[count], int unit, int fallback) {
    // The fallback is a unit of the interface too and goes through the table: linear unit 9 is
    // read as kCentimeters.
    return table[unit >= 0 && unit < count ? unit : fallback];
}
int unitOf(const int* first, const int* last, int index) {
    // Index 1 stands at place 2 of kLinear and gives unit 2. An index that isn't in the table
    // gives the table's size, 8 for kLinear.
    return static_cast<int>(std::find(first, last, index) - first);
}

}  // namespace

double VoUnits::linearInCM(LinearUnit unit) {
    return UNITS_linear_factor(indexOf(kLinear, unit, kCentimeters));
}
double VoUnits::angularInDegrees(AngularUnit unit) {
    return UNITS_angular_factor(indexOf(kAngular, unit, kMinutes));
}

VoUnits::LinearUnit VoUnits::linearUnits(Type type) {
    return LinearUnit(unitOf(std::begin(kLinear), std::end(kLinear), UNITS_linear_unit_index(type)));
}
VoUnits::AngularUnit VoUnits::angularUnits(Type type) {
    return AngularUnit(unitOf(std::begin(kAngular), std::end(kAngular), UNITS_angular_unit_index(type)));
}

double VoUnits::linearScale(Type type) {
    // The scale that was set counts only while the override is on.
    return UNITS_linear_override() ? UNITS_linear_scale(type) : UNITS_neutral_scale(type);
}
double VoUnits::angularScale(Type type) {
    return UNITS_angular_override() ? UNITS_angular_scale(type) : UNITS_neutral_scale(type);
}

int VoUnits::parseStringLinear(const char*, char*&, const char*) {
    return 1;
}
int VoUnits::parseStringAngular(const char*, char*&, const char*) {
    return 1;
}
int VoUnits::parseStringNoUnits(const char*, char*&, const char*) {
    return 1;
}
