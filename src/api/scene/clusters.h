// What clusters tell programs of nodes.
#pragma once

struct Dag_node;
class VoList;

namespace api {

/// A list of VoClusterPreTMItem, for the caller to delete. Null for nodes that no cluster moves.
VoList* preTransformsOf(const Dag_node* node);

}  // namespace api
