#include "animation/dynamics.h"

#include "scene/hanging/hangers.h"

namespace {

void releaseDynamics(Hanger* hanger) {
    if (hanger->index == DY_OBJECT_DATA) delete static_cast<DY_ObjectData*>(hanger->data);
    if (hanger->index >= DY_FIELD && hanger->index <= DY_PARTICLES)
        delete static_cast<DY_Thing*>(hanger->data);
}

void* copyDynamics(const Hanger* hanger) {
    if (hanger->index != DY_OBJECT_DATA || !hanger->data) return nullptr;
    return new DY_ObjectData(*static_cast<const DY_ObjectData*>(hanger->data));
}

[[maybe_unused]] const bool isKnown = [] {
    MO_set_hanger_release(HL_PARAM_RANGE,
                          [](Hanger* hanger) { delete static_cast<AX_ParmRanges*>(hanger->data); });
    MO_set_hanger_release(HL_DYNAMICS, releaseDynamics);
    MO_set_hanger_copy(HL_DYNAMICS, copyDynamics);
    return true;
}();

}  // namespace
