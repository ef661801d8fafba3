// A body that others were cut out of meets the next one, whose lines part only what is left of its faces.
#include "bodies_on_a_grid.h"

namespace {

using namespace scene_test;

class WallsOfEarlierCuts : public BodiesOnAGrid {};

/// Of each face the wrong side goes first. Users see that, and take it back.
TEST_F(WallsOfEarlierCuts, StayAloneWhenAWrongCutIsTakenBack) {
    const Box block{{0, 0, 0}, {40, 40, 20}}, slot{{0, -30, 5}, {10, 5, 40}},
        boss{{-5, -10, -10}, {15, 15, 10}};
    Shape all = in(block);
    Dag_node* const whole = goOn(draw(block), all, Op::CutOut, draw(slot), in(slot));
    const std::vector<Dag_node*> ofBlock(faces.begin(), faces.begin() + 6);
    meet(draw(boss), whole);
    const Shape wrong = made(all, Op::Common, in(boss));
    int taken = 0;
    for (Dag_node* const face : ofBlock) {
        const double area = shownArea();
        const int stages = DAG_get_trim_face_list(face);
        cutTo(wrong, all, {face});
        MSG_send_update();
        if (DAG_get_trim_face_list(face) == stages) {
            DAG_set_disp_invisible(face, false), MSG_send_update();
            continue;
        }
        EXPECT_TRUE(mo_untrim_node(face));
        MSG_send_update();
        EXPECT_NEAR(shownArea(), area, 0.1);
        ++taken;
    }
    EXPECT_GT(taken, 0);
}

/// Some were hidden, as all that was left of them had to go. That isn't to leave them whole.
TEST_F(WallsOfEarlierCuts, StayGoneOnceTheyAreHidden) {
    struct Case {
        Op first, second;
        Box other, next;
    };
    const Box block{{0, 0, 0}, {40, 40, 20}};
    for (const Case& its :
         {Case{Op::CutOut, Op::Common, {{0, 10, 0}, {30, 25, 30}}, {{25, 10, 10}, {50, 30, 40}}},
          Case{Op::Unite, Op::Common, {{20, 5, 5}, {40, 25, 30}}, {{15, 5, 20}, {25, 20, 45}}}}) {
        Shape all = in(block);
        Dag_node* const whole = goOn(draw(block), all, its.first, draw(its.other), in(its.other));
        goOn(whole, all, its.second, draw(its.next), in(its.next));
        for (MO_Command* const command : MO_commands()) command->touch();
        MSG_send_update();
        expectShape(all);
        for (const MO_Command* const command : MO_commands()) EXPECT_EQ(command->status, 0);
        TearDown(), SetUp();
        faces.clear();
    }
}

}  // namespace
