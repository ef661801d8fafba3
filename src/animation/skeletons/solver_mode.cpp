/*
 * Registers the debug command that switches the solver mode while statics are initialized; a null
 * or unknown word leaves the mode alone.
 */
#include "animation/skeletons/solver_mode.h"

#include <string_view>

#include "application/application.h"

namespace {

[[maybe_unused]] const bool isRegistered = [] {
    TdbgCbRegister("scMode", [](const char* text) {
        const std::string_view mode = text ? text : "";
        if (mode == "pointForce") scMode = SOLVER_POINT_FORCE;
        if (mode == "radialForce") scMode = SOLVER_RADIAL_FORCE;
    });
    return true;
}();

}  // namespace
