// Curves and surfaces that commands make keep the directions that users have given them: what was turned round, or had u and v exchanged,
// is so again after each run.
#pragma once
#include <functional>
#include <vector>

#include "base/linear/matrix.h"
#include "commands/places_over.h"
#include "shapes/regions/uv_curve.h"

struct Dag_node;
struct MO_CmdContact;
struct MO_Curve_on_Surface;
struct Spline_surface;
struct zq_face;
struct zq_spline;
struct zq_surface;

/// The node's curve or surface has been turned. Noted where a command made it. Undoable.
void MO_cmd_record_node_direction(Dag_node* node, UvChange change);
/// Turns what is going to take the place of the node's curve or surface.
void MO_cmd_restore_direction(const Dag_node* node, zq_spline* made);
void MO_cmd_restore_direction(const Dag_node* node, zq_surface* made);
/// The same with all that lies on the surface.
void MO_cmd_restore_direction(const Dag_node* node, Spline_surface* made);
/// Faces that are going to trim it, after that.
void MO_cmd_restore_direction(const Dag_node* node, zq_face* faces);
/// The same for whatever else lies in its parameters.
qxLinear::AffineMatrix MO_cmd_given_direction(const Dag_node* node);
bool MO_cmd_is_turned(const Dag_node* node);
/// A new result is turned as another one was, in whose place it stands. A node without a shape only notes it.
void MO_cmd_take_direction(const Dag_node* from, Dag_node* to);
/// Turns the node's surface with all that lies on it, and tells who reads it.
void MO_cmd_turn_ground(Dag_node* node, const Turns& turns);
/// What is going to take the place of the node's surface may be the same one, turned round, as when an input was. The node's is turned
/// first, so that who reads it keeps sides and places. Only for commands that have such an input: a square sheet that was moved may look
/// the same.
void MO_cmd_turn_like(Dag_node* node, const zq_surface& made);
void MO_cmd_turn_like(Dag_node* node, const zq_spline& made);
/// The same for what a user draws anew in the place of a surface, where something lies on that: curves and trims stay where they are.
void MO_cmd_turn_ground_like(Dag_node* node, const zq_surface& drawn);
/// A curve on a surface is about to get another shape. That may be the same one turned round, or run round what it encloses the other way:
/// what reads it runs on as it did.
void MO_cmd_follow_new_shape(MO_Curve_on_Surface* curve, const zq_spline& next, CosSides sides);
/// Calls `move` with each part of these curves that somebody reads, in shares of a curve's length: it may go over to another one of them.
void MO_cmd_move_parts(const std::vector<MO_Curve_on_Surface*>& curves,
                       const std::function<void(MO_CmdContact&)>& move);
/// For who has found that itself.
void MO_cmd_turn_readers(MO_Curve_on_Surface* curve, const zq_spline& next);
/// Some kinds have their normals outside, or run clockwise, in a mirror as well: `turns` makes the result run as what was made anew. That
/// runs on as the result does instead, now and after later runs, so nobody who reads it has to know. False where it stays.
bool MO_cmd_turn_back(Dag_node* result, const Turns& turns, zq_surface& made);
bool MO_cmd_turn_back(Dag_node* result, const Turns& turns, zq_spline& made);
