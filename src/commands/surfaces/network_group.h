// The faces of a network that were made one by one, in the scene.
#pragma once

struct Dag_node;
struct NetworkFromSides;

/// A node "network" for each face that there is, which lie in the world, below a group "network_group". Null makes that at the top of the
/// scene. They look like another node, if one is given. Answers the group, or null where there are no faces.
Dag_node* MO_file_network(NetworkFromSides network, Dag_node* group = nullptr,
                          const Dag_node* looksLike = nullptr);
