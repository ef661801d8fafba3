// What has left a surface altogether: all of that lies within it or beside it. So it is with a line, and with a window that several
// commands draw.
#pragma once
#include <unordered_map>
#include <vector>

#include "base/in_order.h"

struct Dag_node;
struct MO_Command;
struct MO_Curve_on_Surface;
struct TrimStage;
template <class T>
struct Output;

/// Of curves that have left the surface: whether all of it lies within what they enclose, or to the left of lines.
using GroundBeside = std::unordered_map<const MO_Curve_on_Surface*, bool>;
/// What was picked in these stages goes on without the curves, or is gone with them.
void MO_let_leave_picks(const SetInOrder<const TrimStage*>& stages, const GroundBeside& beside);

/// The command finds nowhere to draw anything. Once the last piece has gone, so has the window.
void MO_let_windows_leave(const MO_Command& drawer);
/// It has drawn these, and the others of their windows merely stay behind again.
void MO_let_windows_come_back(Dag_node* surface, const std::vector<Output<MO_Curve_on_Surface*>>& drawn);
