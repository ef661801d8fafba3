// Nodes named after what they hold. Scenes whose nodes have lost their names can be compared after that: comparisons pair by names.
#pragma once
#include <cstdint>

struct Dag_node;

/// Of its transform, and its curve or surface. Coordinates count with five digits.
uint64_t MO_content_hash(const Dag_node* node);

/// This one, its later siblings, and all that lies in them. Undoable.
void MO_name_by_content(Dag_node* first);
