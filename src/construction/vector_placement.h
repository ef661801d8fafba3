// A direction that users choose for a tool: an axis, a vector of their own, or that of something they have picked. Commands keep one
// beside what was picked:
//
//     MO_VectorPlacement pull;
//     std::optional<Input<VO_Displayable*>> pullPicked;
//     MO_vector_placement_direction(pull, pullPicked ? pullPicked->value : nullptr)
#pragma once
#include "base/fields.h"
#include "geometry/frames.h"

struct VO_Displayable;

struct MO_VectorPlacement {
    /// Programs know the numbers. Who offers those without a meaning here sets the vector.
    enum Preset : int32_t { X, Y, Z, View, Picked, Normal, Manipulator, Auto, Vector };

    Preset preset = Z;
    qxLinear::Vector vector{0, 0, 1};
    MO_Frame frame;  ///< whose axes are meant

    bool operator==(const MO_VectorPlacement&) const = default;
};

template <class Io>
void fields(Io& io, MO_VectorPlacement& placement) {
    io("preset", placement.preset, Range(MO_VectorPlacement::X, MO_VectorPlacement::Vector));
    io("vector", placement.vector);
    io("frame", placement.frame);
}

/// That of a picked construction vector, or the normal of a plane, comes first; null where nothing was picked.
qxLinear::Vector MO_vector_placement_direction(const MO_VectorPlacement& placement,
                                               const VO_Displayable* picked = nullptr);
/// "X", "Picked" ... Empty for other numbers.
const char* MO_vector_placement_preset_label(int preset);
