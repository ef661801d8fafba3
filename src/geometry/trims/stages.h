// Trims of a surface, stage by stage: the curves on it cut it into regions, and picked points say which of them stay. Everything that
// trims comes through here: users' tools, programs and commands. Stages are values (trim_records.h): whoever wants another puts it in
// the place of the first, and only what comes behind it is cut again. Their numbers stay.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "geometry/trims/trim_records.h"
#include "scene/shapes/trim_edits.h"

using UvPoints = std::span<const std::pair<double, double>>;

/// What a stage is asked for.
struct TrimWish {
    TrimSide side = TrimSide::Keep;
    std::vector<std::pair<double, double>> points;
    /// That it is cut along: no others, whenever it is cut again. Without any, a new stage takes all that lie on the surface by then,
    /// and one that was there its own.
    std::vector<MO_Curve_on_Surface*> curves = {};
    std::vector<MO_Curve_on_Surface*> further = {};  ///< beside those that a stage has already
    uint64_t owner = 0;
    /// It may go altogether, or stay whole, as a patch among others. Without points, Keep and Discard mean that. What an owner takes
    /// along curves is there again when these have gone.
    bool mayTakeAll = false;
    /// What lies on the same sides of the curves as the picked regions, but apart from them, is meant as well.
    bool meansIslands = false;
};

enum class TrimStatus : uint8_t {
    Done,
    NoSurface,
    NothingPicked,  ///< no point, or none that lies on what was left
    OnCut,          ///< a point lies on a curve, between two regions
    NothingCutOff,  ///< the curves don't part what was picked from the rest
    PartlyDone,     ///< later stages lost what their curves cut off, and wait for it
};

struct CutStage {
    TrimStatus status = TrimStatus::Done;
    TrimStage stage;               ///< knows its regions by the sides of the curves that they lie on
    ZqOwnedFaces left;             ///< null: nothing
    std::vector<CurveRole> roles;  ///< of the curves that bound something
};
/// Touches nothing: for tools under the user's hand. Without `before` all of the surface is cut.
CutStage cutStage(const Dag_node* surface, const TrimFaces* before, const TrimWish& wish, int number = 1);

/// What was left of the surface by a stage, with its curves where they are now. Touches nothing. Null is all of it.
std::shared_ptr<const TrimFaces> trimFacesAt(const Dag_node* surface, int stage);

/// Puts stages in the place of others: adds, edits or removes them. One that is taken out of the middle stays as an empty one, so that
/// whoever it belongs to can fill it again. One undo step, one event; the surface shows the last stage then. Nothing changes unless it
/// is done.
TrimStatus replaceTrimStages(Dag_node* surface, int first, int count, std::span<const TrimWish> by);
/// A further stage, as if somebody had picked all regions that lie on the sides of the curves which these tell.
TrimStatus trimBeside(Dag_node* surface, TrimSide side, std::span<const trim_selector> picks);
/// For whoever would add one: the number of the next, or of one that has lost all its curves, as have all behind it. An earlier one would
/// be cut out of more than was there.
int vacantTrimStage(Dag_node* surface);
/// Takes it back or goes on, without losing a stage. False when there is none of that number.
bool showTrimStage(Dag_node* surface, int stage);

// ---- For users and programs: the same with messages. False, and no change, for other nodes, without points, and where the curves don't
// cut regions off.

bool mo_trim_node_with_picks(Dag_node* surface, TrimSide side, UvPoints points);
/// Takes the last stage back, a divide whole, or all of them.
bool mo_untrim_node(Dag_node* surface, bool all = false);

/// The regions that hold a point become nodes of their own beside the surface, which keeps the rest. Where nothing is left of it, it
/// keeps the first of them. `pieces` (may be null) gets the new nodes.
bool mo_extract_regions(Dag_node* surface, UvPoints points, std::vector<Dag_node*>* pieces = nullptr);
