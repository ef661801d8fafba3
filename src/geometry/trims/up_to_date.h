// Whether trims have to be cut again: somebody has moved what they were cut along, or all is back that they were picked among.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "geometry/trims/trim_records.h"
#include "scene/shapes/trim_edits.h"

/// The surface shows what its curves cut out of it where they are now.
bool MO_are_trims_up_to_date(const Dag_node* surface);
/// The same for whoever knows that those before the last stage are, and the curves that this may be cut along, in their order.
bool MO_is_last_trim_up_to_date(const Dag_node* surface, const std::vector<MO_Curve_on_Surface*>& curves);

/// Null where the surface shows something else than its stage has left.
const TrimStage* MO_shown_trim_stage(const Dag_node* surface);

// ---- What stages are cut along

bool MO_bounds_trim(uint32_t flags);
/// What `TrimStage::cutAlong` is for faces that are cut now.
uint64_t MO_trim_courses(const Dag_node* surface, int stage);
/// The same for each stage, from 0 on. With `roles`, once these hold. Those that are `known` stay.
std::vector<uint64_t> MO_trim_courses_by_stage(const Dag_node* surface, size_t stages,
                                               const std::vector<CurveRole>& roles = {},
                                               std::vector<uint64_t> known = {});
/// The same for one more stage, along these curves in the order of the surface's.
uint64_t MO_trim_courses_with(std::span<const MO_Curve_on_Surface* const> curves, uint64_t before);

/// Which stages were cut along their curves as these run now, from the first one on.
std::vector<bool> MO_trim_stages_as_cut(const Dag_node* surface);
/// These still are: the surface has another range of parameters, and all that lies on it has come along. So nothing is cut again, and
/// programs keep their regions. Call it after `MO_trims_get_new_parameters`.
void MO_let_trims_stay_cut(Dag_node* surface, const std::vector<bool>& stages);

// ---- What they were picked among

/// What was picked lies beside curves that run as they did by then. Another one may have come to run where one of them did, and enclose what
/// lies on its other side.
bool MO_are_trim_insides_as_picked(const Dag_node* surface, const TrimStage& its, size_t stages);
/// The first stage that was cut while something it was picked among lay elsewhere, and all of that is back. Behind all where there is none.
int MO_first_trim_to_pick_again(const Dag_node* surface,
                                const std::vector<std::shared_ptr<const TrimStage>>& stages);
