// The animation of one scene: its actions, and the channels of every item that is animated.
#pragma once
#include <list>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "animation/controls.h"

struct Aa_Action;
struct Aa_Channel;
struct Aa_MotionPath;
struct AnimationData;

/// The channels of one item, by the numbers of the fields that they drive.
struct AI_AnimNode {
    AI_AnimNode(const AI_Item& item, AnimationData* scene);
    ~AI_AnimNode();

    AI_Item item;
    AnimationData* const scene;
    std::vector<std::unique_ptr<Aa_Channel>> channels;
};

/// The expressions that read an item. They are marked when it changes.
struct AX_Readers {
    using Channels = std::map<uint64_t, Aa_Channel*>;  ///< by their serial numbers
    Channels channels;
    std::map<int32_t, Channels> byField;  ///< the same by what they read of it
};

/// Of one curve.
struct AI_Paths {
    std::map<uint64_t, Aa_MotionPath*> all;  ///< the oldest first
    int usedCount = 0;                       ///< of them, those that drive something
};

struct AnimationData {
    AnimationData();
    ~AnimationData();

    float frame;  ///< that the scene was last shown at: the session may have gone on with another one
    Aa_Action* firstAction = nullptr;
    std::unordered_map<std::string, Aa_Action*> actionsByName;
    std::unordered_map<const Dag_node*, AI_Paths> paths;  ///< by the curves that they follow
    std::list<AI_AnimNode> items;  ///< as they were first animated; never one without channels
    std::unordered_map<const void*, std::list<AI_AnimNode>::iterator> byItem;
    std::map<uint64_t, std::unique_ptr<Aa_Channel>>
        unattached;  ///< channels that drive nothing, by their serial numbers

    std::unordered_map<const void*, AI_Parm_ctrl> controls;  ///< of items that have one of their own

    std::map<int64_t, Aa_Channel*> expressions;  ///< in an order in which each comes behind what it reads
    std::unordered_map<const void*, AX_Readers> readers;  ///< by the item
    std::map<int64_t, Aa_Channel*> waiting;               ///< expressions to be evaluated, in the same order
    uint64_t lastSerial = 0;
};

/// Of the current scene, made when it is first asked for. Null before there is one.
AnimationData* AN_data();
