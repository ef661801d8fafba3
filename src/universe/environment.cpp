/*
 * Restores, repairs and merges the settings of a scene's surroundings, changing nothing where a
 * universe has none.
 */
#include "universe/environment.h"

#include <algorithm>
#include <cmath>

#include "files/native/retrieve.h"
#include "files/scenes/merge.h"
#include "universe/universe.h"

void VO_resetEnvironmentSettings(VO_Universe* universe) {
    if (!universe || !universe->environmentSettings) return;
    // A default-constructed object supplies the starting values, count 1 and size 32; scale,
    // offset and the two fields for the value stay as they are.
    const EnvironmentSettings fresh;
    universe->environmentSettings->count = fresh.count;
    universe->environmentSettings->size = fresh.size;
}

bool SR_prepareEnvironment(SR_WireFileAttributes& file) {
    if (!file.read->environmentSettings) return true;
    EnvironmentSettings& settings = *file.read->environmentSettings;
    for (float* value : {&settings.scale, &settings.offset[0], &settings.offset[1], &settings.offset[2]})
        if (!std::isfinite(*value)) *value = 0;
    return true;
}

/// A default that the source does without is none in the target either.
void VO_mergeEnvironmentSettings(VO_Merge& merge) {
    if (!merge.source.environmentSettings || !merge.target.environmentSettings) return;
    const EnvironmentSettings& from = *merge.source.environmentSettings;
    EnvironmentSettings& to = *merge.target.environmentSettings;
    to.count = std::max(from.count, 1);
    to.scale = from.scale;
    to.size = std::max(from.size, 0.01);
    std::ranges::copy(from.offset, to.offset);
    // A value that the target has set itself wins: it takes the source's 0.5 only while it still
    // uses the default and the source doesn't.
    if (!to.useDefaultValue || from.useDefaultValue) return;
    to.useDefaultValue = false;
    to.value = from.value;
}
