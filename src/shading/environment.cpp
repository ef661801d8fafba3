/*
 * Announces changed environments and compares them, taking a freshly made record as the measure of
 * a default one, so the defaults have no second list to be kept in step.
 */
#include "shading/environment.h"

#include "shading/shader_entries.h"
#include "shading/shaders.h"

void announceChange(AR_EnvironmentInfo* environment) {
    Ir_announce_entry_modified(environment->entry);
}

bool Ir_compare_environment(const AR_EnvironmentInfo* a, const AR_EnvironmentInfo* b, bool exactNames) {
    return a && b && Ir_compare_shader_names(a->name, b->name, exactNames) && !qx::differingField(*a, *b);
}

bool Ir_is_default_environment(const AR_EnvironmentInfo* environment) {
    AR_EnvironmentInfo standard;
    // The name has to match but for its number, so an environment called "Environment#2" isn't
    // ruled out by its name.
    standard.name = "Environment";
    return Ir_compare_environment(environment, &standard, false);
}
