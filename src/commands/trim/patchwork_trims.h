// Patchworks (bodies/patchworks.h) are trimmed stage by stage, like a surface: each stage is one on those patches that it cuts or takes away.
// Others hear of it as of any trim. Points are given in the space of the node that carries the patchwork.
#pragma once
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "geometry/trims/trim_records.h"

struct Dag_node;
struct MO_Command;

using PatchworkPicks = std::vector<qxLinear::Point>;

/// Keeps or discards the pieces under the points. False, with nothing changed, for other nodes and sides, where the points pick nothing, and
/// where they pick all that there is.
bool MO_msf_trim(Dag_node* whole, TrimSide side, const PatchworkPicks& picks);

/// Makes a stage again, with the curves where they are now: these alone cut. Unless the picks are others than before, it goes by the sides of
/// the curves that the pieces lay on, as long as one of these is left. False, with nothing changed, where it would do nothing, or leave
/// nothing.
enum class PickedAnew : bool { No, Yes };
bool MO_msf_trim_again(Dag_node* whole, int stage, TrimSide side, const PatchworkPicks& picks,
                       std::span<MO_Curve_on_Surface* const> curves, PickedAnew isPickedAnew);

/// Takes stages back or goes on, without losing any. False when there is none of that number.
bool MO_msf_trim_set_stage(Dag_node* whole, int stage);
/// The stages behind this one go, with their commands. False when there are none.
bool MO_msf_trim_truncate(Dag_node* whole, int keep);
bool MO_msf_trim_drop_last_stage(Dag_node* whole);
bool MO_msf_has_trim_stages(const Dag_node* whole);

/// Those that a stage was cut along. What runs along a joint parts the patches there, and counts.
std::vector<MO_Curve_on_Surface*> MO_msf_stage_curves(const Dag_node* whole, int stage);
