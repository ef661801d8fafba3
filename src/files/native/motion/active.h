// What nodes need to move as they do.
#pragma once
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "animation/items.h"

class hpfWriteInterface;
struct Cl_Cluster;
struct DF_Attachment;
struct Dag_node;
struct VO_Window;

/// For one store: `out.with<hpfMotionNeeds>()`.
class hpfMotionNeeds {
 public:
    explicit hpfMotionNeeds(hpfWriteInterface&);

    /// Nodes that have to travel with it, each with what lies below: joints and their handles, what it is constrained to, its
    /// clusters and their members, and what its animation reads. Some may be null.
    std::vector<Dag_node*> of(const Dag_node* node);

 private:
    std::unordered_multimap<const Cl_Cluster*, const DF_Attachment*> m_skins;
    std::unordered_set<const DF_Attachment*> m_taken;  ///< their clusters were named before
};

/// What the expressions of an item read, and the curves that it moves along.
std::vector<AI_Item> hpfAnimationNeeds(const AI_Item& item);

/// The nodes of the cameras that an animated window looks through. None for a window that isn't, and for null.
std::vector<Dag_node*> hpfCamerasOverTime(VO_Window* window);
