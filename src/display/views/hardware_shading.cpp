/*
 * Holds the numbers of the hardware shade options to fixed ranges, and lets a merged file replace
 * the scene's options. The record's arrays and the range tables are matched by index, so both need
 * the same order. `validate` passes each number through `repair` and adds up the replacements; the
 * switches are not checked.
 */
#include "display/views/hardware_shading.h"

#include <iterator>
#include <limits>

#include "base/report.h"
#include "files/native/retrieve.h"
#include "files/scenes/merge.h"
#include "universe/universe.h"

namespace {

struct Allowed {
    double least, most, otherwise;
};
constexpr Allowed kModes[] = {{1, 1, 1}, {11, 12, 11}, {0, 3, 0}, {52, 57, 52}, {46, 58, 46}};
// As the least size this shuts out zero and negative numbers, and the greatest finite double shuts
// out infinity.
constexpr double kLeastSize = std::numeric_limits<double>::epsilon(),
                 kAny = std::numeric_limits<double>::max();
constexpr Allowed kSizes[] = {{kLeastSize, kAny, 0.1}, {kLeastSize, kAny, 10}};
constexpr Allowed kFraction = {0.1, 1, 0.45};

template <class Number>
int repair(Number& value, const Allowed& allowed) {
    if (value >= allowed.least && value <= allowed.most) return 0;
    value = static_cast<Number>(allowed.otherwise);
    return 1;
}

}  // namespace

int HardwareShadeOptions::validate() {
    int count = repair(fraction, kFraction);
    for (size_t i = 0; i < std::size(modes); ++i) count += repair(modes[i], kModes[i]);
    for (size_t i = 0; i < std::size(sizes); ++i) count += repair(sizes[i], kSizes[i]);
    if (count > 0)
        qxUtilPrint("ERROR: %d invalid %s found in hardware shade options\n", count,
                    count == 1 ? "parameter" : "parameters");
    return count;
}

bool SR_validateHardwareShading(SR_WireFileAttributes&) {
    const VO_Universe* universe = VO_getUniverse();
    if (universe && universe->hardwareShading) universe->hardwareShading->validate();
    return true;
}

/// Those of a file take the place of the scene's own; those of a stage go with it.
void VO_mergeHardwareShading(VO_Merge& merge) {
    if (!merge.source.hardwareShading || merge.joinsStages) return;
    qx::copyFields(*merge.source.hardwareShading, *VO_getHardwareShadeOptions());
}
