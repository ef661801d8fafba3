/*
 * Checks the object that goes with a node: the view it gets from the node's type, the attributes
 * it owns, and when they are freed. Note attributes write the calls they get into heard under
 * their own names, so the tests can compare the exact order. SetUp() clears heard last, after the
 * node is made.
 */
#include "scene/node_object.h"

#include <gmock/gmock.h>

#include "scene.h"
#include "scene/edits.h"
#include "scene/node.h"

using namespace qxDMD;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

std::vector<std::string> heard;

class Note final : public DagNodeAttribute {
 public:
    explicit Note(std::string name, bool dependent = false) : m_name(std::move(name)) {
        setDependent(dependent);
    }
    ~Note() override { hear("freed"); }
    void nodeDeleted() override { hear("node deleted"); }
    void notify(void* value) override { hear(static_cast<const char*>(value)); }
    // Tells whether the node can still be reached at this moment; "too late" would mean that the
    // link was cleared before the call.
    void aboutToDetach() override { hear(dagNode() ? "detached" : "too late"); }
    DagNodeAttribute* clone(DagNode&) const override {
        return isDependent() ? nullptr : new Note(m_name + "'");
    }

 private:
    void hear(const std::string& what) const { heard.push_back(m_name + ' ' + what); }
    std::string m_name;
};

class NodeObject : public scene_test::Scene {
 protected:
    void SetUp() override {
        Scene::SetUp();
        node = make("node");
        object = DAG_get_DagNode(node);
        heard.clear();
    }
    static Note* add(DagNode* to, const char* name, bool dependent = false) {
        auto* note = new Note(name, dependent);
        to->addAttribute(Owned<DagNodeAttribute>(note));
        return note;
    }
    Dag_node* node;
    DagNode* object;
};

TEST_F(NodeObject, HasAViewThatFitsTheNode) {
    const struct {
        uint32_t type;
        const char* view;
    } cases[] = {{DAG_GROUP, "group"},      {DAG_CURVE, "curve"}, {DAG_SURFACE, "surface"},
                 {DAG_CAMERA_UP, "camera"}, {DAG_CURVE_2, ""},    {DAG_SURFACE_WITH_CURVES, ""}};
    for (const auto& c : cases) {
        Dag_node record;
        record.typeWord = c.type;
        const DagNode made(record);
        const std::string views = std::string(made.groupView() ? "group" : "") +
                                  (made.curveView() ? "curve" : "") + (made.surfaceView() ? "surface" : "") +
                                  (made.cameraView() ? "camera" : "");
        EXPECT_EQ(views, c.view) << c.type;
        EXPECT_EQ(made.view() != nullptr, *c.view != 0);
        // The view is there from the making of the object, but surfaceView() goes by the node's
        // present type: it still answers for a trimmed surface and gives null for a face.
        if (c.type != DAG_SURFACE) continue;
        record.typeWord = DAG_SURFACE_TRIMMED;
        EXPECT_EQ(made.surfaceView(), made.view());
        record.typeWord = DAG_FACE;
        EXPECT_EQ(made.surfaceView(), nullptr);
        EXPECT_NE(made.view(), nullptr);
    }
}

TEST_F(NodeObject, GoesWithTheNodeAndNotBefore) {
    qxRTB::SignalClient client;
    object->destroyed.connect(&client,
                              [](const DagNode* gone) { heard.push_back(gone->dagNode()->name + " gone"); });
    // Capitals come before 'a' in ASCII, so B and D are dependent and a and c aren't.
    for (const char* name : {"a", "B", "c", "D"}) add(object, name, *name < 'a');

    scene_test::edit([&] { DAG_delete_node(node); });
    EXPECT_THAT(heard, IsEmpty());
    scene_test::undo();
    EXPECT_EQ(DAG_get_DagNode(node), object);

    // Outside of an edit the node really goes. The attributes hear of it first, in the order they
    // were added; then the signal goes out while the name can still be read; then the dependent
    // ones are detached and freed before the others.
    DAG_delete_node(node);
    EXPECT_THAT(heard, ElementsAre("a node deleted", "B node deleted", "c node deleted", "D node deleted",
                                   "node gone", "B detached", "B freed", "D detached", "D freed",
                                   "a detached", "a freed", "c detached", "c freed"));
}

TEST_F(NodeObject, PassesMessagesToTheOthers) {
    Note* a = add(object, "a");
    add(object, "b");
    char hello[] = "hello";
    a->notifyOthers(hello);
    // A sender is left out of its own message, but the view isn't an attribute, so here both notes
    // hear it.
    object->view()->notifyOthers(hello);
    EXPECT_THAT(heard, ElementsAre("b hello", "a hello", "b hello"));

    heard.clear();
    auto alone = object->removeAttribute(a);
    alone->notifyOthers(hello);
    EXPECT_THAT(heard, ElementsAre("a detached"));
    EXPECT_EQ(alone->dagNode(), nullptr);
    EXPECT_EQ(object->removeAttribute(a), nullptr);
    // destroy() frees the attribute itself, so the owner has to let go of it first.
    alone.release()->destroy();
    EXPECT_THAT(heard, ElementsAre("a detached", "a freed"));
}

TEST_F(NodeObject, CopiesTheAttributesThatFollow) {
    DagNode* other = DAG_get_DagNode(make("other"));
    add(object, "a");
    add(object, "B", true);
    add(object, "c");
    object->copyAttributesTo(*other);
    // Two of three: clone() gives null for the dependent B.
    EXPECT_EQ(other->attributes().size(), 2u);

    object->attributes().front()->destroy();
    EXPECT_EQ(children(), "other") << "an attached attribute takes its node with it";
}

}  // namespace
