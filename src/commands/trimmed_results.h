// Results that are trimmed as the surface that they were made from. Whoever goes along one of their edges goes along what bounds that
// surface there, wherever it is by now: for each such edge the result has a curve of its own, which nobody sees. So has a flat face along
// what its command has drawn it from (`bounded_results.h`).
#pragma once
#include <vector>

#include "commands/drawn_sources.h"
#include "nurbs/fwd.h"
#include "scene/shapes/trim_edits.h"

struct Dag_node;
struct MO_Command;
struct MO_Curve_on_Surface;
class MoContact;

/// The result gets a curve along this edge, where it lacks one and something tells what the edge was made from.
void MO_cmd_follow_edge_read(const MoContact& edge);
/// After a run of the command: the results that it reads get curves along the edges.
void MO_cmd_follow_edges_read(const MO_Command& reader);
/// For one whose trim edge is about to go: it goes on with what that runs along. Where that is nothing, the surface gets a curve there.
bool MO_cmd_leave_trim_edge(MoContact& contact);
/// As `MO_cos_course`, for curves that follow a drawn one. Its parts are those on the same result.
SourceCourse MO_cmd_course_followed(const MO_Curve_on_Surface* curve);

/// The result is about to be trimmed by these faces; null are none. Its curves go where those that they stand for are by now. Answers
/// what they do for the new trims.
std::vector<CurveRole> MO_cmd_follow_sources(const MO_Command& maker, Dag_node* result, const zq_face* faces);
