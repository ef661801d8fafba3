// What commands leave of a surface are stages of its trims, which come and go. Others count them.
#pragma once

struct Dag_node;
struct MO_Command;

/// The command that makes the surface has made its faces anew, and there were `before` stages until then. Its own always counts: who has
/// read all that there were reads all that there are now. See `CountsStages`.
void MO_faces_are_made_anew(Dag_node* surface, int before);

/// The command has got this stage, from 1 on, before others. Who counted these does so on, and younger ones count the new one.
void MO_stage_has_come_between(Dag_node* surface, int stage, const MO_Command& its);
