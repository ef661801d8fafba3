#include "construction/vector_placement.h"

#include <iterator>

#include "display/entities/displayables.h"

qxLinear::Vector MO_vector_placement_direction(const MO_VectorPlacement& placement,
                                               const VO_Displayable* picked) {
    qxLinear::Vector direction;
    if (picked && picked->direction(direction)) return direction;
    const MO_Frame& frame = placement.frame;
    switch (placement.preset) {
        case MO_VectorPlacement::X:
            return frame.x;
        case MO_VectorPlacement::Y:
            return frame.y;
        case MO_VectorPlacement::Z:
            return frame.z;
        default:
            return placement.vector;
    }
}

const char* MO_vector_placement_preset_label(int preset) {
    constexpr const char* kLabels[] = {"X",      "Y",           "Z",    "View",  "Picked",
                                       "Normal", "Manipulator", "Auto", "Vector"};
    return preset >= 0 && preset < std::ssize(kLabels) ? kLabels[preset] : "";
}
