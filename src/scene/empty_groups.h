// Groups that nothing lies in any more.
#pragma once

struct Dag_node;

/// Deletes them at and below a node and behind it, and then the groups that this leaves empty. Those that others need stay: joints,
/// construction planes, what is animated, and both ends of constraints. Answers how many nodes went.
int DU_delete_empty_groups(Dag_node* first);
