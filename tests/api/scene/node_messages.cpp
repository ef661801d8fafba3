// Messages that bring wrappers of nodes.
#include <string>
#include <vector>

#include "../wrappers.h"
#include "api/core/classes.h"
#include "events/events.h"
#include "scene/edits.h"
#include "vorel/VoUndo.h"

namespace {

using testing::ElementsAre;

std::vector<std::string> heard;
VoObject* kept;

void goes(int, VoDagNode* node) {
    VoObject* object = seen(node);
    heard.push_back(VoIsValid(object) ? object->name() : "invalid");
    kept = object->copyWrapper();
}
void moves(int, VoDagNode*, VoTM* matrix) {
    heard.push_back("by " + std::to_string(static_cast<int>((*matrix)[3][0])));
    *matrix = 0;
}
void movesToo(int type, VoDagNode* node, VoTM* matrix) {
    moves(type, node, matrix);
}
void joins(int, VoDagNode*, VoDagNode*) {
    heard.push_back("instanced");
}
void bends(int, VoDagNode* node) {
    heard.push_back(std::unique_ptr<VoJoint>(node->joint()) ? "joint" : "none");
}
void isListed(int, VoNotifyDagNode* notifier, VoObject* object) {
    EXPECT_EQ(notifier->notify(object->asDagNodePtr()), 0);
    EXPECT_EQ(notifier->notify(nullptr), 3);
}
Dag_node* newWheel() {
    Dag_node* node = DAG_new_node("wheel");
    DAG_insert_beside(VO_getWorld(), node);
    return node;
}
long count(void* data, Dag_node*) {
    return ++*static_cast<int*>(data);
}

class NodeMessages : public Wrappers {
 protected:
    void SetUp() override {
        heard.clear();
        add(kDagDeletedMessage, goes);
        add(kDagTransformAppliedMessage, moves);
        add(kDagTransformAppliedMessage, movesToo);
        add(kDagInstancedMessage, joins);
        add(kListModifiedNodesMessage, isListed);
        add(kJointModifiedMessage, bends);
    }
    void TearDown() override {
        for (const auto& [type, function] : m_added) VoMessage::removeMessageHandler(type, function);
    }

 private:
    template <class Function>
    void add(int type, Function* function) {
        m_added.push_back({type, reinterpret_cast<void*>(function)});
        EXPECT_EQ(VoMessage::addMessageHandler(type, m_added.back().second), kSuccess);
    }
    std::vector<std::pair<int, void*>> m_added;
};

TEST_F(NodeMessages, BringValidWrappersThatEndWithTheNode) {
    DAG_delete_node(newWheel());
    EXPECT_THAT(heard, ElementsAre("wheel"));
    const std::unique_ptr<VoObject> copy(kept);
    ASSERT_NE(copy, nullptr);
    EXPECT_FALSE(VoIsValid(copy.get()));
}

TEST_F(NodeMessages, TellOfNodesThatAnUndoTakesAway) {
    {
        const VoUndoStep step("wheel");
        newWheel();
    }
    ASSERT_TRUE(VoUndo::undo());
    EXPECT_THAT(heard, ElementsAre("wheel"));
    const std::unique_ptr<VoObject> copy(kept);
    EXPECT_FALSE(VoIsValid(copy.get())) << "it has gone since";
    VoUndo::clear();
}

TEST_F(NodeMessages, TellOfJointsWhoeverMakesThem) {
    const std::unique_ptr<VoDagNode> arm(VoFriend::constructDagNode(newWheel()));
    {
        const VoUndoStep step("joint");
        arm->addJoint();
    }
    VoUndo::undo();
    VoUndo::redo();
    EXPECT_THAT(heard, ElementsAre("joint", "none", "joint"));
    VoUndo::clear();
}

TEST_F(NodeMessages, GiveEachHandlerItsOwnMatrix) {
    double matrix[4][4] = {};
    matrix[3][0] = 5;
    MSG_send_dag_apply_transform(newWheel(), matrix);
    EXPECT_THAT(heard, ElementsAre("by 5", "by 5"));
}

TEST_F(NodeMessages, TellEventsOfOneSignalApart) {
    Dag_node* node = newWheel();
    MSG_send_dag_uninstanced(node, node);
    MSG_send_dag_instanced(node, node);
    EXPECT_THAT(heard, ElementsAre("instanced"));
}

TEST_F(NodeMessages, TakeFurtherNodesIn) {
    int counted = 0;
    MSG_send_list_modified_nodes(1, newWheel(), count, &counted);
    EXPECT_EQ(counted, 1);
}

}  // namespace
