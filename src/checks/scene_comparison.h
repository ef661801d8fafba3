// How two scenes differ, node by node, in words.
#pragma once
#include <string>
#include <vector>

struct Dag_node;

/// The nodes from this one on: its later siblings, and all that lies in them.
struct ComparedScene {
    const Dag_node* first;
    std::string name;
};

struct ComparisonOptions {
    double knotTolerance = 1e-6, distanceTolerance = 1e-7, weightTolerance = 1e-7;  ///< of trimmed faces
    double edgeTolerance = 1e-5;  ///< edges that are drawn otherwise may lie so far apart
    bool withTrims = true;        ///< and with curves on surfaces
    bool withCameras = true;
    bool withMaterials = false;
};

/// One line for each difference, none for scenes that are the same. Nodes are the same by their names: where two of a scene share one,
/// that is the only line.
std::vector<std::string> MO_compare_scenes(const ComparedScene& a, const ComparedScene& b,
                                           const ComparisonOptions& options = {});
