#include "universe/environment.h"

#include "universe/universe.h"

void VO_resetEnvironmentSettings(VO_Universe* universe) {
    if (!universe || !universe->environmentSettings) return;
    const EnvironmentSettings fresh;
    universe->environmentSettings->count = fresh.count;
    universe->environmentSettings->size = fresh.size;
}
