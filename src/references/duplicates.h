// What is shown of other scenes becomes a part of this one.
#pragma once
#include <vector>

struct Dag_node;
struct Pick_item;

namespace qxDMD {

struct RefDuplicateOptions {
    bool keepHierarchy = false;  ///< groups, files and filesets become groups
    bool keepLayers = false;     ///< else all is on the current layer
};

/// Nodes that lie where the picked objects are shown, and those of picked layers, files and filesets that aren't hidden. They wear the
/// same shaders, which join equal ones of the scene. Answers the top nodes.
std::vector<Dag_node*> REF_duplicate(const Pick_item* picked, const RefDuplicateOptions& options);

}  // namespace qxDMD
