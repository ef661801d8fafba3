// Local axes: a frame of a node's own, to turn it about and move it along. It starts as the node's axes; three more angles
// let the user choose another one without a change of the transform.
#pragma once
#include <array>
#include <optional>

#include "base/linear/matrix.h"

struct Dag_node;

struct MO_LocalAxes {
    double rotation[3] = {0, 0, 0};  ///< degrees about x, y and z, before the node's own rotation
    int32_t shown = 0;
};
/// The node's record, which a node may lack.
const MO_LocalAxes* mo_lcl_axes_get(const Dag_node* node);
/// Made when there is none. Null for null. Without undo.
MO_LocalAxes* mo_lcl_axes_get_or_create(Dag_node* node);
/// The node's own axes again. False where it had no others. Without undo.
bool mo_lcl_axes_remove(Dag_node* node);
/// Whether they are drawn, which others hear of. Nothing for a node without a record.
void mo_lcl_axes_set_display(Dag_node* node, bool shown);

/// The frame in the world: unit axes, right-handed, at the node's rotate pivot.
qxLinear::AffineMatrix mo_lcl_axes_compute(const Dag_node* node);
/// What users see and count along: the same, but for y below mirrored groups, where the node's own axes are left-handed.
std::array<qxLinear::Vector, 3> mo_lcl_axes_directions(const Dag_node* node);
/// Lets the x axis point along `x` and the y axis lie towards `y`. False, and nothing changes, when the two
/// don't span a plane. Without undo.
bool mo_lcl_axes_set_axes(Dag_node* node, const qxLinear::Vector& x, const qxLinear::Vector& y);
/// To those of the world; a joint's x axis leads along the bone that ends in it. Without undo.
void mo_lcl_axes_reset(Dag_node* node);

// Undoable. False, and nothing changes, below a group that is pressed flat. The new angles are those next to the old
// ones, so that full turns add up.
bool mo_lcl_axes_rotate_by(Dag_node* node, const qxLinear::Vector& degrees);
bool mo_lcl_axes_translate_by(Dag_node* node, const qxLinear::Vector& distances);
/// Turns the node so that its frame takes these axes of the world. Below mirrored and uneven groups it can't have all: x counts first, or
/// the node's own axis `aim`, and then `up`. False also where it stands so already.
struct MO_AimAxes {
    int aim = 0, up = 1;
    bool operator==(const MO_AimAxes&) const = default;
};
bool mo_lcl_axes_align(Dag_node* node, const qxLinear::AffineMatrix& axes,
                       const std::optional<MO_AimAxes>& first = {});
