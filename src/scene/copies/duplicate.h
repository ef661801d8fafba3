// Duplicates: numbered copies of nodes, each a step further than the one before. Copy k stands k times the translation
// and rotation away from its original, and is scaled by the factors to the power of k. All of it can be undone.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

struct Dag_node;

struct MO_DupOptions {
    bool fromInterface = false;  ///< set by programs' options
    bool instanceCopy = false;
    int32_t numCopies = 1;
    int32_t copyNumber = 1;  ///< of the copy under way, from 1
    float translation[3] = {0, 0, 0};
    float rotation[3] = {0, 0, 0};  ///< degrees about x, y and z
    float scale[3] = {1, 1, 1};

    // For the room that copies animation
    bool copyAnimation = false;
    int32_t parameterControl = 0;
    int32_t hierarchy = 3;
    float timeOffset = 0;

    bool copyClusters = true;  ///< for the room that keeps clusters
    bool copyBlindData = false;
    /// 0: the selection's nodes and construction entities are duplicated; else its curves on surface, and the entities along what
    /// they rest on: by this step, or evenly up to the end where that is 0.
    int32_t curveOnSurfaceMode = 0;
    double stepAlong = 0;
    int32_t wayAlong = 0;  ///< 0: to the farther end; 1: along the curve; 2: against it
};
bool MO_init_dup_options(MO_DupOptions* options);

/// Sets the steps from one copy to the next; null for none. They hold until the next call.
void MO_set_dup_transform(const MO_DupOptions* options);
bool MO_dup_transform_is_identity();

/// One copy, or instance, beside the node. Null, with status 1, when it can't be made.
Dag_node* MO_duplicate_dag(Dag_node* node, bool instance, int copyNumber, MO_DupOptions* options,
                           int* status);

/// All copies of several nodes, number by number. Nodes that belong together, such as a camera's, do so in each copy.
/// Nothing is made when instances are asked for of something that can't have any: lights, cameras, clusters, textures
/// and handles. Where one can't be made the others after it aren't either, and the status is 1.
std::vector<Dag_node*> MO_duplicate_nodes(std::span<Dag_node* const> nodes, bool instance,
                                          MO_DupOptions* options, int* status = nullptr);

/// The copies of one node in a new group beside it. Null, with nothing made, where there are none.
Dag_node* MO_duplicate_into_group(Dag_node* node, MO_DupOptions* options);

/// One more curve like this on the same surface, at the same place.
struct MO_Curve_on_Surface;
MO_Curve_on_Surface* MO_cos_copy_in_place(const MO_Curve_on_Surface* cos);
