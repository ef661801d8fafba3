// What a command leaves of the surface that it makes is a stage of that surface's trims, which comes and goes.
#pragma once

struct Dag_node;

/// The command has made its faces anew, and there were `before` stages until then. Its own always counts: who has read all that there were
/// reads all that there are now. See `CountsStages`.
void MO_faces_are_made_anew(Dag_node* surface, int before);
