// Bounding boxes of nodes, in each node's own space. A box is kept with its node as it was when last computed.
#pragma once
#include <cstdint>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/signals.h"
#include "scene/places/boxes.h"

struct Dag_node;

/// What counts besides geometry.
enum MO_BoxScope : uint32_t {
    MO_BOX_JOINTS_AND_TEXTURES = 1,  ///< lights and clusters as well
    MO_BOX_CAMERAS = 2,
    MO_BOX_HIDDEN = 4,     ///< what is invisible, by itself or by its layer
    MO_BOX_PICKABLE = 16,  ///< leaves out templates and what can't be picked
    MO_BOX_NO_TEXTURES = 128,
};

/// The node's box as it is; zeros when none was ever computed. Null for null.
MO_Box* MO_bbox_record(Dag_node* node);

/// Computes the boxes of the node and of all below it. False when there is nothing to put one around: a group then has
/// none any more, another node keeps its old one.
bool MO_bbox_compute(Dag_node* node, uint32_t scope);
/// The same with everything but cameras. Cameras and lights are refused, and so are groups that hold nothing else: the
/// user is told.
bool MO_bbox_update(Dag_node* node);

/// Boxes that are kept between questions: only what has changed since is looked at again.
class MO_KeptBoxes {
 public:
    /// Between questions, not with a scope that goes by what is visible or can be picked.
    explicit MO_KeptBoxes(uint32_t scope) : m_scope(scope) {}
    /// Hears of all changes from now on.
    void listen();

    struct Kept {
        MO_Box box;  ///< what has become empty keeps the one it had
        bool holdsNodes = false;
        bool hasBox = false;               ///< there is something to put one around
        uint64_t version = 0;              ///< another one whenever the box was computed; 0: it has to be
        const Dag_node* parent = nullptr;  ///< where the node was found
    };
    /// The answer stays where it is until the node is forgotten.
    const Kept& find(Dag_node* node);

    /// How many changes there have been that may concern a box.
    uint64_t changes() const { return m_changes; }

 private:
    void noteChange(const Dag_node* node, bool isGone = false);
    void clear();

    /// What a group holds, where that is much: a change of one thing then costs no look at the others.
    struct Children {
        MO_JoinedBoxes boxes;
        std::unordered_set<const Dag_node*> changed;  ///< since the group's box was computed; at first, all
    };
    Children* childrenOf(const Dag_node* group);
    std::vector<const Dag_node*> changedChildren(Dag_node* group);

    bool goesByOthers(const Dag_node* node) const;
    void lookAtOthersAgain();
    bool isLeftOut(const Dag_node* node) const;
    bool compute(Dag_node* node, MO_Box& box);
    bool boxOfEmptyGroup(const Dag_node* node, MO_Box& box) const;
    bool boxOfGroup(Dag_node* group, MO_Box& box);

    uint32_t m_scope;
    uint64_t m_version = 0, m_changes = 0;
    std::unordered_map<const Dag_node*, Kept> m_kept;
    std::unordered_map<const Dag_node*, Children> m_largeGroups;
    std::unordered_set<const Dag_node*> m_byOthers;  ///< clusters and lights
    uint64_t m_othersAsOf = 0;  ///< the changes up to which these have been looked at again
    qxRTB::SignalClient m_client;
};
