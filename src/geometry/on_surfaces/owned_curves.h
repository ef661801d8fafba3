// The curves on a surface that a command made. It finds them by its key, its own address; null is nobody's.
//
// A command that runs again lets its former curves live on in their new shape, for others are built on them: it gives them a
// key to wait under (`kWaitingCurves`), makes new ones, and hands the waiting ones over. Nothing here is recorded for undo.
#pragma once
#include <optional>
#include <vector>

#include "scene/node.h"

inline void* const kWaitingCurves = reinterpret_cast<void*>(1);

/// In the order of the surface's list.
std::vector<MO_Curve_on_Surface*> MO_cos_collect_by_owner(const Dag_node* surface, const void* owner);
/// The first one behind a curve, or of all for null. That curve may belong to somebody else by now.
MO_Curve_on_Surface* MO_cos_next_by_owner(const Dag_node* surface, const MO_Curve_on_Surface* after,
                                          const void* owner);
int MO_cos_count_by_owner(const Dag_node* surface, const void* owner);
int MO_cos_count_visible_by_owner(const Dag_node* surface, const void* owner);  ///< without internal ones

void MO_cos_rekey_owner(Dag_node* surface, const void* owner, void* newOwner);
/// The same aloud, and they become internal. Answers how many there were, as do the next ones.
int MO_cos_rekey_owner_notify(Dag_node* surface, const void* owner, void* newOwner);
/// They belong to this trim stage at the latest. Counts those that came later.
int MO_cos_cap_stage_by_owner(Dag_node* surface, const void* owner, uint32_t stage);
int MO_cos_delete_by_owner(Dag_node* surface, const void* owner);
/// Deletes an owner's internal curves. A trim stage that nothing bounds any more goes with them.
int MO_cos_release_internal_by_owner(Dag_node* surface, const void* owner);
/// The same; the other curves stay and are nobody's.
void MO_cos_release_owner(Dag_node* surface, const void* owner);

/// The owner's curves get the shapes of the new owner's, one after the other, and go to it. What they lack is added to their
/// trim stage, what is left over is deleted. Of an owner that made none this time, the old ones stay as internal curves;
/// where there were no old ones, the new ones belong to the stage at the latest. True when both had curves.
bool MO_cos_transfer_owner(Dag_node* surface, void* owner, void* newOwner,
                           std::optional<uint32_t> stage = {});
