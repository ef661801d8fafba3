// What one node of the scene becomes in a file. Nodes are only read: many can be at work at once.
#pragma once
#include <string>

#include "files/iges/names.h"
#include "files/iges/surfaces.h"

struct Dag_node;

namespace iges {

struct NodeJob {
    const Dag_node* node;
    Placement placement;
    EntityList* list;               ///< gets the entities
    const zq_face* face = nullptr;  ///< of a shell, the face that this job is about

    // Its outcome
    Thing thing = Thing::None;
    Missing missing = Missing::No;
    bool isFinite = true;  ///< false: it has numbers that are none
    int patches = 0;
    int trimmedPatches = 0;   ///< of the region that has most of them ...
    bool hasRegions = false;  ///< ... where there are several
};
void writeNode(NodeJob& job, const Options& options);

}  // namespace iges
