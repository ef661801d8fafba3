// Nodes for tests, as programs make them.
#pragma once
#include <memory>
#include <string>

#include "../scene/shapes.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/viewing/cameras.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoStatusHandler.h"
#include "vorel/VoUniverse.h"
#include "wrappers.h"

using Node = std::unique_ptr<VoDagNode>;
using Group = std::unique_ptr<VoGroupNode>;

class Nodes : public Wrappers {
 protected:
    Nodes() {
        VoUniverse::initialize();
        VO_setUniverse(universe);
        VO_setWindowUniverse(universe);  // else cameras go to that of a former test
        VoStatusHandler::clear();
    }

    static Group make(const char* name, VoGroupNode* parent = nullptr) {
        auto group = std::make_unique<VoGroupNode>();
        EXPECT_EQ(group->create(), kSuccess);
        EXPECT_EQ(group->setName(name), kSuccess);
        if (parent) {
            EXPECT_EQ(parent->addChildNode(group.get()), kSuccess);
        }
        return group;
    }
    static Node wrap(Dag_node* node, VoGroupNode* parent) {
        DAG_insert_below(VoFriend::getDagNode(parent), node);
        return Node(VoFriend::constructNullDagNode(node));
    }
    /// A node, its later siblings, and what lies in them, as "a(b c) d".
    static std::string shown(Node node) {
        std::string text;
        for (; node; node.reset(node->nextNode())) {
            text += (text.empty() ? "" : " ") + std::string(node->name());
            if (VoGroupNode* group = node->asGroupNodePtr())
                if (Node child{group->childNode()}) text += "(" + shown(std::move(child)) + ")";
        }
        return text;
    }
    static std::string scene() { return shown(Node(VoUniverse::firstDagNode())); }

    static void expectError(int number, VoStatusCode status) {
        EXPECT_EQ(status, kFailure);
        EXPECT_EQ(VoStatusHandler::statusErrorNumber(), number);
    }
};

inline Dag_node* newCameraEye() {
    return DAG_new_camera_eye(DAG_new_camera_record());
}
