// Which entries of commands name a place on a surface. Some have thousands, and each surface that changes asks for its own.
#pragma once
#include <vector>

struct Dag_node;
struct MO_CmdReference;

void MO_note_place(const MO_CmdReference& entry);
void MO_forget_place(const MO_CmdReference& entry);
/// Until one comes or goes.
const std::vector<const MO_CmdReference*>& MO_places_on(const Dag_node* surface);
/// Trim edges are about to go: who reads one goes on with the curve along it. That has to lie there still.
void MO_leave_trim_edges(Dag_node* surface);
/// The same for edges along which a curve follows what the surface was made from.
void MO_leave_followed_edges(Dag_node* surface);
