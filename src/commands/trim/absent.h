// Results that aren't there for a while, though others go on from them: as a patch while one of its curves is out of reach.
#pragma once

struct Dag_node;

/// It shows nothing then, and comes back with all that was done to it.
void MO_set_absent(Dag_node* surface, bool isAbsent);
bool MO_is_absent(const Dag_node* surface);
/// Somebody has gone on from it, or has trimmed it.
bool MO_is_built_on(const Dag_node* surface);
