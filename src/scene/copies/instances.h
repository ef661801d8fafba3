// Instances: nodes that share what they hold. A leaf becomes a group around its contents first, so that each instance
// has a transform, a name and looks of its own. All of it can be undone.
#pragma once

struct Dag_node;

/// Makes the node the group that instances share the child of; true also when it is one already. Groups become a group
/// in a group only with `force`. The child is a new node unless an unlinked, empty one is given. False, and nothing
/// changes, where the branch would get deeper than 99 levels.
bool DAG_make_instance_group(Dag_node* node, Dag_node* child = nullptr, bool force = true);

/// The node takes back what its only child holds, and the child goes. False for groups with instances or more children.
bool DAG_remove_instance_group(Dag_node* node);

/// A new last instance behind the node's others, and a copy of it in all that instances don't share. Null where no
/// instance group can be made.
struct MO_DupOptions;
Dag_node* DAG_instance_node(Dag_node* node, bool force, const MO_DupOptions* options = nullptr);

/// Ends the sharing below a group: each instance there, the group itself included, gets copies of its own of what it
/// shared. The first of a chain keeps the originals, and mirrored leaves stay so.
void MO_expand_instances(Dag_node* group);
