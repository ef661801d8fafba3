/*
 * Frees and copies the untyped data of hangers, which the function or the hanger's index tells how
 * to cast.
 */
#include "animation/dynamics.h"

#include "scene/hanging/hangers.h"

void AN_release_ranges(Hanger* hanger) {
    delete static_cast<AX_ParmRanges*>(hanger->data);
}

void AN_release_dynamics(Hanger* hanger) {
    if (hanger->index == DY_OBJECT_DATA) delete static_cast<DY_ObjectData*>(hanger->data);
    if (hanger->index >= DY_FIELD && hanger->index <= DY_PARTICLES)
        delete static_cast<DY_Thing*>(hanger->data);
}

void* AN_copy_dynamics(const Hanger* hanger) {
    // Other indices answer null: only object data is copied.
    if (hanger->index != DY_OBJECT_DATA || !hanger->data) return nullptr;
    return new DY_ObjectData(*static_cast<const DY_ObjectData*>(hanger->data));
}
