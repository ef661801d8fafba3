// Pairs of items whose deformation frames belong together: a vertex or a node, and the node of a cluster that bends it. Each knows the
// other. A pair ends when one of the two is freed, or leaves the cluster for good.
#pragma once
#include <cstdint>
#include <vector>

struct DF_Frame {
    int32_t kind;  ///< of picked items: 1 for nodes
    void* item;
    bool operator==(const DF_Frame&) const = default;
};

void DF_link_frames(const DF_Frame& a, const DF_Frame& b);
/// False when they aren't linked.
bool DF_unlink_frames(const DF_Frame& a, const DF_Frame& b);
std::vector<DF_Frame> DF_linked_frames(const DF_Frame& frame);
