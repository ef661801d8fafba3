// Who draws the curves that surfaces are trimmed along, also on the pieces of divided ones.
#pragma once
#include <optional>
#include <unordered_map>
#include <vector>

#include "commands/drawn_sources.h"

struct Dag_node;
struct MO_CmdReference;
struct MO_Command;
struct MO_Curve_on_Surface;

/// The command that draws the curve. On a piece of a divide it is a copy, and counts as drawn like its original. Null for curves that
/// nothing draws.
const MO_Command* MO_cos_drawer(const MO_Curve_on_Surface* curve);
/// It was thrown over the silhouette of a tube, and has never been on one of its walls alone.
bool MO_runs_over_both_walls(const MO_Curve_on_Surface* curve);
/// All that its source has drawn there with it. No parts where nothing tells.
SourceCourse MO_cos_course(const MO_Curve_on_Surface* curve);
/// What a command draws from one of its inputs, or from those that close a ring together.
struct CurveDrawing {
    const MO_Command* drawer = nullptr;
    const DrawnSource* source =
        nullptr;  ///< the ring's first. Null where there is only one, or nothing tells
    bool operator==(const CurveDrawing&) const = default;
};
/// For who asks often, as long as nobody draws anything.
class CurveDrawings {
 public:
    CurveDrawing of(const MO_Curve_on_Surface* curve);
    /// One of several inputs, where that is known, and those that close a ring with it. Or else the first thing that the command reads
    /// beside the ground.
    std::vector<Dag_node*> sourcesOf(const MO_Curve_on_Surface* curve);
    /// The first of these, or null.
    Dag_node* sourceOf(const MO_Curve_on_Surface* curve);

 private:
    using Rings = std::vector<std::vector<const DrawnSource*>>;
    struct Drawn {
        SourceOfCurve sources;
        Rings rings;
        std::unordered_map<const DrawnSource*, const std::vector<const DrawnSource*>*> ringOf;
    };
    std::unordered_map<const MO_Command*, Drawn> m_drawn;
};
/// The surface that the curve lies on, or what that is a part of: no source of the curve, though its command may read it.
bool MO_is_ground_of(const Dag_node* node, const MO_Curve_on_Surface* curve);
/// The command draws the curve from this input. What it reads with a group that it lies in, as the faces of a body, is none of its own.
bool MO_is_source_of(const MO_CmdReference& input, const MO_Curve_on_Surface* curve);
/// The command draws something that the patchwork is trimmed along, wherever its curves are now. Answers how many of the patch's own trims
/// were there before.
std::optional<int> MO_stages_before_trims_along(const MO_Command* drawer, const Dag_node* patch);
