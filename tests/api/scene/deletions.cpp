// Wrappers turn invalid with their records, whichever way these go.
#include <functional>
#include <thread>
#include <vector>

#include "../../scene/shapes.h"
#include "../wrappers.h"
#include "base/undo.h"
#include "events/deletions.h"
#include "events/events.h"
#include "nurbs/rings.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "vorel/VoPtrTable.h"

namespace {

using scene_test::newSpline;
using scene_test::newSurface;

void edit(const std::function<void()>& edits) {
    qxUndo::getInstalledManager()->openGroup("edit");
    edits();
    qxUndo::getInstalledManager()->closeGroup();
}
void undo() {
    ASSERT_TRUE(qxUndo::getInstalledManager()->undo());
}
void redo() {
    ASSERT_TRUE(qxUndo::getInstalledManager()->redo());
}

/// A wrapper for each record of a trimmed surface and of a curve.
struct Scene {
    Dag_node* group;
    Dag_node* surface;
    Dag_node* curve;
    std::vector<const void*> records;
    std::vector<std::unique_ptr<Thing>> things;

    void make() {
        group = DAG_new_node("group");
        DAG_insert_below(VO_getWorld(), group);
        surface = DAG_new_surface_node(newSurface());
        curve = DAG_new_spline_node(newSpline());
        DAG_insert_below(group, surface);
        DAG_insert_below(group, curve);
        MO_Curve_on_Surface* line = DAG_create_curve_on_surface(surface, newSpline(1, 1));

        auto* face = new zq_face;
        auto* boundary = new zq_boundary;
        auto* edge = new zq_tedge;
        edge->pedge = zq_crv_bs(newSpline(1, 1));
        zq_join_ring(boundary->first, edge);
        zq_join_ring(face->outer, boundary);
        edge->boundary = boundary;
        boundary->face = face;
        DAG_get_trim_face(surface, true)->face = face;
        EXPECT_NE(VoFriend::createSplineOnTEdge(edge), nullptr);

        records = {group,
                   surface,
                   curve,
                   line,
                   DAG_get_spline_surface(surface),
                   DAG_get_spline_surface(curve),
                   zq_cv_node(DAG_get_zq_spline(curve), 1),
                   zq_cv_node(DAG_get_zq_surface(surface), 1, 1),
                   face,
                   boundary,
                   edge};
        wrap();
    }
    void wrap() {
        things.clear();
        for (const void* record : records) things.push_back(std::make_unique<Thing>(record));
    }
    void expectInvalid(const char* way) const {
        for (size_t i = 0; i < things.size(); ++i)
            EXPECT_FALSE(things[i]->key()) << "record " << i << " is still wrapped after " << way;
        EXPECT_EQ(VoFriend::getVoUniverseTrimCurveTable()->used(), 0) << way;
    }
};

class Deletions : public Wrappers {
 protected:
    ~Deletions() override { qxUndo::getInstalledManager()->clear(); }
    Scene m_scene;
};

TEST_F(Deletions, Command) {
    m_scene.make();
    DAG_delete_node(m_scene.group);
    m_scene.expectInvalid("a deletion for good");
}

TEST_F(Deletions, CommandThatCanBeUndone) {
    m_scene.make();
    edit([&] { DAG_delete_node(m_scene.group); });
    m_scene.expectInvalid("a deletion");
    undo();
    m_scene.wrap();
    redo();
    m_scene.expectInvalid("a deletion that was redone");
}

/// Threads of a program may take turns.
TEST_F(Deletions, ByAnotherThread) {
    m_scene.make();
    std::thread([&] { DAG_delete_node(m_scene.group); }).join();
    m_scene.expectInvalid("a deletion by another thread");
}

TEST_F(Deletions, WithoutEvents) {
    m_scene.make();
    const bool before = MSG_setNodeMessagesEnabled(false);
    edit([&] { DAG_delete_node(m_scene.group); });
    MSG_setNodeMessagesEnabled(before);
    m_scene.expectInvalid("a silent deletion");
}

TEST_F(Deletions, UndoneCreation) {
    edit([&] { m_scene.make(); });
    undo();
    m_scene.expectInvalid("the undo of the creation");
}

TEST_F(Deletions, Universe) {
    for (const bool sendEvents : {true, false}) {
        VO_Universe* other = VO_createUniverse_nostage();
        m_scene.make();
        VO_setUniverse(universe);
        VO_freeUniverse(&other, sendEvents);
        m_scene.expectInvalid("the end of the universe");
    }
}

TEST_F(Deletions, OnlyWhatIsGone) {
    m_scene.make();
    DAG_delete_curves_on_surface(m_scene.surface);
    EXPECT_FALSE(m_scene.things[3]->key());
    zq_face* face = std::exchange(DAG_get_trim_face(m_scene.surface)->face, nullptr);
    zq_delete(&face);
    for (const size_t i : {8, 9, 10}) EXPECT_FALSE(m_scene.things[i]->key()) << i;
    for (const size_t i : {0, 1, 2, 4, 5, 6, 7}) EXPECT_TRUE(m_scene.things[i]->key()) << i;

    Thing joint(m_scene.group);
    joint.m_type = kJointType;
    api_notify_joint_deleted(m_scene.group);
    EXPECT_FALSE(joint.isValid());
    EXPECT_TRUE(m_scene.things[0]->isValid());

    // Another instance goes on showing the geometry.
    Dag_node* instance = DAG_new_node("instance");
    DAG_insert_instance(m_scene.curve, instance);
    Thing ofInstance(instance);
    DAG_delete_node(instance);
    EXPECT_FALSE(ofInstance.isValid());
    EXPECT_TRUE(m_scene.things[5]->isValid());
}

}  // namespace
