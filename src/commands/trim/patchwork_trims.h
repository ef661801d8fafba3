// Patchworks (bodies/patchworks.h) are trimmed stage by stage, like a surface: each stage is one on those patches that it cuts or takes
// away. Others hear of it as of any trim. Points are given in the space of the node that carries the patchwork.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "base/linear/points.h"
#include "bodies/patchwork_pieces.h"
#include "geometry/trims/trim_records.h"

struct Dag_node;
struct MO_Command;
namespace qxDMD {
class MultiSurface;
struct MsfTrimInfo;
}  // namespace qxDMD

using PatchworkPicks = std::vector<qxLinear::Point>;

/// Keeps or discards the pieces under the points. False, with nothing changed, for other nodes and sides, where the points pick nothing,
/// and where they pick all that there is.
bool MO_msf_trim(Dag_node* whole, TrimSide side, const PatchworkPicks& picks);

/// What tells the pieces when the curves have moved.
enum class PiecesKnownBy : uint8_t {
    Picks,
    Sides,   ///< of the curves that they lay on, as long as one of these is left
    Cells,   ///< in which they lie
    Nothing  ///< none are drawn for now, and nothing is cut
};
/// Makes a stage again, with the curves where they are now: these alone cut. False, with nothing changed, where it would do nothing, or
/// leave nothing. `lastPlaces` has one in each piece, as it was left last: the picks stay where they were, and these tell the pieces where
/// no side is known any more.
bool MO_msf_trim_again(Dag_node* whole, int stage, TrimSide side, const PatchworkPicks& picks,
                       std::span<MO_Curve_on_Surface* const> curves, PiecesKnownBy known,
                       PatchworkPicks& lastPlaces, const MsfPaintRegions::AtPlace& isPicked = {});
/// Whether all was picked that the curves enclose.
bool MO_msf_is_all_inside_picked(const Dag_node* whole, int stage,
                                 std::span<MO_Curve_on_Surface* const> curves);

/// Takes stages back or goes on, without losing any. False when there is none of that number.
bool MO_msf_trim_set_stage(Dag_node* whole, int stage);
/// The stages behind this one go, with their commands. False when there are none.
bool MO_msf_trim_truncate(Dag_node* whole, int keep);
bool MO_msf_trim_drop_last_stage(Dag_node* whole);
bool MO_msf_has_trim_stages(const Dag_node* whole);

/// How many of the patch's own stages come before one of the whole. Each of these has a place there, also where it left the patch alone:
/// there may be something to do for it later.
int MO_msf_own_stages_before(const qxDMD::MsfTrimInfo& trims, Dag_node* patch, int stage);

/// The patches as they are before a stage that is cut along these.
MsfBefore MO_msf_before_stage(const qxDMD::MultiSurface& whole, int stage,
                              std::span<MO_Curve_on_Surface* const> curves);

/// Those that a stage was cut along.
std::vector<MO_Curve_on_Surface*> MO_msf_stage_curves(const Dag_node* whole, int stage);
