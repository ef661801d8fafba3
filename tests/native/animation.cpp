// Animation survives a file, and joins a scene that has some.
#include "animation/channels.h"
#include "animation/expressions/expressions.h"
#include "animation/frame.h"
#include "files/native/retrieve.h"
#include "fixture.h"
#include "scene/places/transform.h"

namespace {

class StoredMotion : public SceneFiles {
 protected:
    static Dag_node* node(const char* name) {
        Dag_node* made = DAG_new_node(name);
        DAG_insert_beside(VO_getWorld(), made);
        return made;
    }
    static Dag_node* find(const std::string& name) {
        Dag_node* found = nullptr;
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
            if (node->name == name) found = node;
        });
        return found;
    }
    static void animate() {
        Dag_node* wheel = node("wheel");
        Dag_node* car = node("car");
        Aa_Channel* turn = Aa_channel_create({ITEM_NODE, wheel}, 3);
        Aa_channel_add_key(turn, 0, 0);
        Aa_channel_add_key(turn, 10, 90);
        Aa_channel_apply_warp(turn, AN_create_two_key_action(0, 10, 10, 0));
        Aa_channel_first_action(turn)->after = AA_CYCLE;
        EXPECT_EQ(AX_channel_set_expression_string(Aa_channel_create({ITEM_NODE, car}, 0),
                                                   "wheel:X_Rotate * 2 + sin( frame ) * 0 + 1"),
                  0U);
    }
};

TEST_F(StoredMotion, FollowsItsKeysAndExpressions) {
    animate();
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, true));

    VO_Universe* target = VO_createUniverse_nostage();
    animate();
    for (int joins = 0; joins < 2; ++joins) {
        hearthPacketFile in;
        retrieveAndMerge(in, path.c_str(), target, false);
        ASSERT_TRUE(in.isOk());
    }
    int channels = 0;
    for (Aa_Channel* each = Aa_first_channel(); each; each = Aa_next_channel(each)) ++channels;
    EXPECT_EQ(channels, 6);
    AN_view_frame(10);
    AN_view_frame(0);
    for (const char* name : {"wheel", "wheel#2", "wheel#3"}) {
        ASSERT_TRUE(find(name)) << name;
        EXPECT_EQ(DAG_transform_get(find(name)).rotation[0], 90) << "backwards in time";
    }
    EXPECT_EQ(DAG_transform_get(find("car#3")).translation[0], 181);
    VO_freeUniverse(&target, false);
    VO_setUniverse(scene);
}

}  // namespace
