// The trims of a surface made again, stage by stage, with its curves where they are now.
#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "nurbs/faces/faces.h"
#include "scene/shapes/trim_edits.h"

struct TrimsAgain {
    std::unique_ptr<Trim_info> record;
    std::vector<CurveRole> roles;
    ZqOwnedFaces faces;
    bool areWhole = true;  ///< no stage had to be left out
};

/// What they are by a stage; with `first`, that is what the first one has left.
TrimsAgain MO_trims_again(Dag_node* surface, int last, ZqOwnedFaces first = nullptr);

/// The curves that the surface is trimmed along, at one stage or at all.
std::vector<MO_Curve_on_Surface*> MO_trim_boundaries(const Dag_node* surface, std::optional<int> stage = {});
