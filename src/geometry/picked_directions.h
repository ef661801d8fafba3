// What users have picked to turn round: curves, surfaces and shells at once, with the frames that are drawn to show which way
// they run.
#pragma once
#include <optional>
#include <span>

#include "base/linear/points.h"
#include "geometry/edits/uv_remap.h"

struct Dag_node;
struct MO_Curve_on_Surface;

struct PickedDirection {
    Dag_node* node = nullptr;
    MO_Curve_on_Surface* curve = nullptr;  ///< on that node, where it is what was picked
    bool isActive = true;
};

struct DirectionFrame {
    const PickedDirection* of = nullptr;
    bool isOtherSide = false;
    qxLinear::Vector alongU, alongV;
    std::optional<qxLinear::Vector> normal;
};

/// Nothing stands for the side alone, which surfaces and shells show without a change of their geometry.
using DirectionChange = std::optional<UvChange>;

/// The frames of one thing follow its change.
void MO_update_frame_records(const PickedDirection& of, std::span<DirectionFrame> frames,
                             DirectionChange change);

struct ReversedCounts {
    int shells = 0, surfaces = 0, curves = 0;
};
/// Undoably. Only those that are active, or `all`. Curves have but one direction. The option "mo_vn_change_with_gn" says which
/// side surfaces and shells show afterwards: at 2 the flag for it changes too, else it goes.
ReversedCounts MO_reverse_picked_objects(std::span<const PickedDirection> picked, bool all,
                                         DirectionChange change, std::span<DirectionFrame> frames = {});
