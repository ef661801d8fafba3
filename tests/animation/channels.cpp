// Channels: fields that follow curves and expressions, and what becomes of them when things go.
#include "../scene/scene.h"

#include <gmock/gmock.h>

#include <functional>
#include <random>

#include "animation/channels.h"
#include "animation/expressions/expressions.h"
#include "animation/frame.h"
#include "base/undo.h"
#include "events/events.h"
#include "scene/edits.h"
#include "scene/places/transform.h"

namespace {

class Channels : public scene_test::Scene {
 protected:
    void SetUp() override {
        AN_init();
        Scene::SetUp();
        // Texts that use `frame` count on this start: `-( frame + 1 )` is expected to give -1
        // further down.
        AN_set_current_frame(0);
    }
    static AI_Item itemOf(Dag_node* node) { return {ITEM_NODE, node}; }
    static double x(const Dag_node* node) { return DAG_transform_get(node).translation[0]; }
    // Moves the node as a user would. Both messages are needed: the tests look at dependent fields
    // right after this call, so the expressions that read the node must have run by then.
    static void moveTo(Dag_node* node, double x) {
        DagTransform transform = DAG_transform_get(node);
        transform.translation[0] = x;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    // The field mustn't have a channel yet, since Aa_channel_create answers null for a second one.
    // A refused text fails the test but still returns the channel.
    static Aa_Channel* expression(Dag_node* node, int field, const char* text) {
        Aa_Channel* channel = Aa_channel_create(itemOf(node), field);
        EXPECT_EQ(AX_channel_set_expression_string(channel, text), 0U) << text;
        return channel;
    }
};

TEST_F(Channels, AFieldFollowsItsKeysThroughWarps) {
    Dag_node* const car = make("car");
    Aa_Channel* const channel = Aa_channel_create(itemOf(car), 0);
    ASSERT_EQ(Aa_channel_add_key(channel, 0, 0), AA_Status::Ok);
    ASSERT_EQ(Aa_channel_add_key(channel, 10, 100), AA_Status::Ok);
    EXPECT_EQ(Aa_channel_create(itemOf(car), 0), nullptr) << "one channel a field";
    AN_view_frame(10);
    EXPECT_EQ(x(car), 100);
    moveTo(car, 3);
    AN_view_frame(10);
    EXPECT_EQ(x(car), 100) << "what the user moved comes back";

    // The warp maps frame 0 to time 10 and frame 10 to time 0, so viewing frame 10 reads the key
    // at 0, whose value is 0.
    Aa_channel_apply_warp(channel, AN_create_two_key_action(0, 10, 10, 0));
    AN_view_frame(10);
    EXPECT_EQ(x(car), 0) << "backwards";
    // Baking writes the warped values into keys, one for each frame from 0 to 10. Frame 0 then
    // still shows 100, now without a warp, and a single action is left on the channel.
    ASSERT_EQ(Aa_channel_bake(channel, 0, 10, 1), AA_Status::Ok);
    AN_view_frame(0);
    EXPECT_EQ(x(car), 100);
    EXPECT_EQ(Aa_channel_first_action(channel)->next, nullptr) << "the others went with their last use";
}

TEST_F(Channels, WhatGoesRoundDoesSoLater) {
    Aa_Channel* const channel = Aa_channel_create(itemOf(make("wheel")), 0);
    ASSERT_EQ(Aa_channel_add_key(channel, 0, 0), AA_Status::Ok);
    ASSERT_EQ(Aa_channel_add_key(channel, 10, 100), AA_Status::Ok);
    Aa_channel_first_action(channel)->after = AA_CYCLE;
    Aa_ParamCurve* const warp = AN_create_two_key_action(0, 0, 10, 10);
    warp->after = AA_IDENTITY;
    ASSERT_EQ(Aa_channel_apply_warp(channel, warp), AA_Status::Ok);
    ASSERT_EQ(Aa_channel_shift(channel, 5), AA_Status::Ok);
    // The shift takes 27 to 22. That is past the warp's last key at 10, where AA_IDENTITY passes
    // it on unchanged. The curve repeats every 10 frames, so 22 reads it at 2, which gives 20.
    AN_set_current_frame(27);
    ASSERT_TRUE(Aa_channel_evaluate(channel));
    EXPECT_NEAR(channel->value, 20, 1e-4);
}

TEST_F(Channels, ExpressionsFollowEachOtherInOnePass) {
    Dag_node* const a = make("a");
    Dag_node* const b = make("b");
    Dag_node* const c = make("c");
    // The last of the chain is set first.
    expression(c, 0, "b:X_Translate * 2 + frame");
    // b gets its expression after c, which reads it, so the order of evaluation can't be the order
    // of making. With a at 5, b becomes 5 + 1 = 6 and c becomes 6 * 2 + 0 = 12, both in the one
    // update that moveTo sends.
    Aa_Channel* const middle = expression(b, 0, "a:tx + 1");
    moveTo(a, 5);
    EXPECT_EQ(x(b), 6);
    EXPECT_EQ(x(c), 12);
    AN_view_frame(3);
    // The expression uses `frame` itself, so a new frame changes c although b stays: 6 * 2 + 3 =
    // 15.
    EXPECT_EQ(x(c), 15);

    Aa_Channel* const first = Aa_channel_create(itemOf(a), 0);
    // c reads b and b reads a, so a reading c would close the circle. Both refusals leave the
    // channel fit to take the next text.
    EXPECT_EQ(AX_channel_set_expression_string(first, "c:X_Translate"), 8U) << "a circle";
    EXPECT_EQ(AX_channel_set_expression_string(first, ".:X_Translate + 1"), 9U) << "its own field";
    EXPECT_EQ(AX_channel_set_expression_string(first, ".:Y_Translate"), 0U);
    EXPECT_EQ(AX_channel_expression_string(first), ".:Y_Translate");
    // What is printed isn't what was typed: the short `tx` comes back as the field's full name,
    // and the sum gets brackets. A `.` stays a `.`, as the line before shows.
    EXPECT_EQ(AX_channel_expression_string(middle), "( a:X_Translate + 1 )");
}

TEST_F(Channels, AnimationWaitsForADeletedNode) {
    Dag_node* const a = make("a");
    Dag_node* const b = make("b");
    Aa_Channel* const keyed = Aa_channel_create(itemOf(a), 0);
    Aa_channel_add_key(keyed, 0, 7);
    Aa_Channel* const reader = expression(b, 1, "a:X_Translate + frame");

    // Deleted within an edit, the node can come back by undo, so the channels that depend on it
    // are kept and rest instead of going with it.
    scene_test::edit([&] { DAG_delete_node(a); });
    AN_view_frame(2);
    EXPECT_TRUE(Aa_channel_is_resting(reader));
    // A resting channel still holds its field, so even the channel itself can't be attached there
    // a second time.
    EXPECT_EQ(Aa_channel_reattach(reader, itemOf(b), 1), AA_Status::Taken) << "by itself";
    EXPECT_EQ(DAG_transform_get(b).translation[1], 0);
    scene_test::undo();
    MSG_send_update();
    // The 2 is a's x, still 0, plus frame 2. The update runs the expression but not the key of a;
    // its 7 arrives with the next AN_view_frame.
    EXPECT_EQ(DAG_transform_get(b).translation[1], 2) << "it makes up for what it missed";
    AN_view_frame(0);
    EXPECT_EQ(x(a), 7);
    EXPECT_EQ(DAG_transform_get(b).translation[1], 7);

    DAG_delete_node(a);  // for good
    // The earlier edit is still in the undo history. After clearing it nothing can ask for the
    // node again, and no channel may be left.
    qxUndo::getInstalledManager()->clear();
    EXPECT_EQ(Aa_first_channel(), nullptr) << "and so did the expression that read it";
    // Nothing is expected of this view but that it gets through when the channels are gone.
    AN_view_frame(1);
}

TEST_F(Channels, CopiesTakeRelativeNamesAlong) {
    Dag_node* const a = make("a");
    Dag_node* const b = make("b");
    expression(a, 1, "2 * .:X_Translate");
    // The `.` stands for the node that has the channel, so the copy reads b and not a: 2 * 4 = 8,
    // while a, whose x is still 0, keeps its 0.
    ASSERT_TRUE(AI_anim_node_copy_channels(itemOf(a), itemOf(b), true));
    moveTo(b, 4);
    EXPECT_EQ(DAG_transform_get(b).translation[1], 8);
    EXPECT_EQ(DAG_transform_get(a).translation[1], 0);
}

TEST_F(Channels, TextsMeanWhatTheySay) {
    Dag_node* const a = make("a");
    moveTo(a, 5);
    // This channel belongs to no item. That is why `.:X_Translate` is refused with 6 below: there
    // is no node for the `.` to mean.
    Aa_Channel* const channel = Aa_channel_create({}, 0);
    // Depth is limited and length isn't: 300 nested brackets must be refused, while a sum of
    // 100000 terms must be read, evaluated and printed.
    const std::string deep = std::string(300, '(') + "1" + std::string(300, ')');
    std::string longSum = "1";
    for (int i = 1; i < 100000; ++i) longSum += " + 1";
    struct Case {
        std::string text;
        uint32_t status;
        // Stays 0 for texts that are refused; the loop goes on before it would compare it.
        double value = 0;
    };
    // A few rows pin down rules that are easy to break. `1 || 0 && 0` gives 1 because `&&` binds
    // tighter; the other way round it would give 0. `2 * -3` is taken but `2*-3` isn't. A syntax
    // error wins over an unknown name even when it comes later in the text, as in `animate( foo, 1
    // ) + sin`.
    for (const auto& [text, status, value] : std::initializer_list<Case>{
             {"2 + 3 * 4 - 1", 0, 13},
             {"2 * -3", 0, -6},
             {"-( frame + 1 )", 0, -1},
             {"! a:tx == 5", 0, 0},
             {"1 || 0 && 0", 0, 1},
             {"a:XT > 1 && a:t_x < 10", 0, 1},
             {"pow( 2, sqrt( 9 ) ) /* eight */", 0, 8},
             {".5 + 1e2", 0, 100.5},
             {longSum, 0, 100000},
             {"", AX_EMPTY},
             {"/* nothing */", AX_EMPTY},
             {"()", AX_EMPTY},
             {"Frame", AX_UNKNOWN_NAME},
             {"2*-3", AX_SYNTAX},
             {"- -3", AX_SYNTAX},
             {"1 < 2 < 3", AX_SYNTAX},
             {"frame = 2", AX_SYNTAX},
             {"1e", AX_SYNTAX},
             {"(1", AX_SYNTAX},
             {"1 +", AX_SYNTAX},
             {"foo +", AX_SYNTAX},
             {"foo( 1 )", AX_SYNTAX},
             {"animate( foo, 1 ) + sin", AX_SYNTAX},
             {"animate( foo, 1 ) + sin( 1 )", AX_UNKNOWN_NAME},
             {deep, AX_SYNTAX},
             {"sin()", 12},
             {"sqrt( -1 )", 14},
             {"b:X_Translate", 2},
             {"a:Width", 5},
             {".:X_Translate", 6},
         }) {
        // Cut short so that a failure doesn't print the longest texts in full.
        const std::string shown = text.substr(0, 40);
        ASSERT_EQ(AX_channel_set_expression_string(channel, text), status) << shown;
        if (status != 0) continue;
        ASSERT_TRUE(Aa_channel_evaluate(channel)) << shown;
        EXPECT_EQ(channel->value, value) << shown;
        const std::string printed = AX_channel_expression_string(channel);
        // What is printed must be accepted and then print the same again, so saving and loading a
        // text repeatedly can't change it.
        EXPECT_EQ(AX_channel_set_expression_string(channel, printed), 0U) << printed.substr(0, 40);
        // EXPECT_EQ would write both texts out on failure, and one of them has 100000 terms.
        EXPECT_TRUE(AX_channel_expression_string(channel) == printed) << printed.substr(0, 40);
    }
}

/// A text with brackets wherever they could matter.
std::string randomText(std::mt19937& random, int depth) {
    const auto pick = [&](std::initializer_list<const char*> texts) {
        return std::string(texts.begin()[random() % texts.size()]);
    };
    // The brackets keep a minus from directly following another one, as `- -3` is refused.
    const auto inner = [&] { return "( " + randomText(random, depth - 1) + " )"; };
    // Each call takes one off `depth` and the recursion ends here, so it mustn't start below 0.
    // The caller passes `i % 6`, which is 0 to 5.
    if (depth == 0) return pick({"frame", "a:tx", ".5", "1e3", "7", "-2", "-frame", "a:Z_Scale"});
    switch (random() % 4) {
        case 0:
            return pick({"sin", "cos", "fabs", "exp", "-"}) + inner();
        case 1:
            return "pow( " + randomText(random, depth - 1) + ", " + randomText(random, depth - 1) + " )";
        case 2:
            return "! " + inner();
        default:
            return inner() +
                   pick({" + ", " - ", " * ", " / ", " < ", " >= ", " == ", " != ", " && ", " || "}) +
                   inner();
    }
}

TEST_F(Channels, WhatIsPrintedMeansTheSame) {
    // The random texts name fields of this node, and would be refused without it.
    make("a");
    Aa_Channel* const channel = Aa_channel_create({}, 0);
    // A fixed seed, so that a failure comes back on the next run.
    std::mt19937 random(5);
    for (int i = 0; i < 500; ++i) {
        const std::string text = randomText(random, i % 6);
        const uint32_t status = AX_channel_set_expression_string(channel, text);
        if (status == 14) continue;  // a part that never has a value
        ASSERT_EQ(status, 0U) << text;
        // An accepted text can still have no value at this frame. The printed one must then have
        // none either, so the answer is kept and compared below.
        const bool hasValue = Aa_channel_evaluate(channel);
        // Read before the printed text goes into the same channel and overwrites it.
        const double value = channel->value;
        const std::string printed = AX_channel_expression_string(channel);
        ASSERT_EQ(AX_channel_set_expression_string(channel, printed), 0U) << printed;
        EXPECT_EQ(AX_channel_expression_string(channel), printed) << text;
        ASSERT_EQ(Aa_channel_evaluate(channel), hasValue) << text;
        // A NaN differs even from itself, so only finite results can be compared.
        if (hasValue && std::isfinite(value)) {
            EXPECT_EQ(channel->value, value) << text;
        }
    }
}

TEST_F(Channels, WhatIsReadOnceIsReadAgainHoweverDeep) {
    Aa_Channel* const channel = Aa_channel_create({}, 0);
    // Each pair is wrapped around the text again and again, for 249 levels. Printing can add
    // brackets, as in `( a:X_Translate + 1 )` for `a:tx + 1`, so the printed form may nest deeper
    // than what was typed and must still be readable.
    for (const auto& [opening, closing] :
         {std::pair("( 1 + 2 * ", " )"), std::pair("sin( 3 - !( 1 == ", " ) )"), std::pair("-( 1 && ", " )"),
          std::pair("! ", " + 1")}) {
        std::string text = "frame";
        for (int depth = 1; depth < 250; ++depth) {
            text = opening + text + closing;
            const bool isTaken = AX_channel_set_expression_string(channel, text) == 0;
            // Refusing for depth is allowed only beyond 30 levels; up to there each text has to be
            // taken.
            ASSERT_TRUE(isTaken || depth > 30) << text;
            // After a refusal the channel still has its last accepted expression, and it is that
            // one which is printed and read again.
            const std::string printed = AX_channel_expression_string(channel);
            ASSERT_EQ(AX_channel_set_expression_string(channel, printed), 0U) << depth << opening;
            ASSERT_EQ(AX_channel_expression_string(channel), printed);
        }
    }
}

TEST_F(Channels, NamesAreFoundWhateverBecomesOfTheirNodes) {
    const auto means = [](const char* text) { return AX_parse_expression(text, {}).status == 0; };
    Dag_node* const a = make("a");
    EXPECT_TRUE(means("a:X_Translate"));
    Dag_node* const group = make("group");
    Dag_node* const b = make("b", group);
    // The first look-up came before b was made, so this also shows that names added after a
    // look-up are found.
    EXPECT_TRUE(means("b:X_Translate"));
    scene_test::edit([&] { DAG_set_name(b, "c"); });
    EXPECT_TRUE(means("c:X_Translate"));
    EXPECT_FALSE(means("b:X_Translate"));
    scene_test::undo();
    EXPECT_TRUE(means("b:X_Translate"));
    // b goes with its parent without being named in the edit, and its name must be given up as
    // well, so that another node can take it.
    scene_test::edit([&] { DAG_delete_node(group); });
    EXPECT_FALSE(means("b:X_Translate"));
    Dag_node* const other = make("b");
    EXPECT_TRUE(means("b:X_Translate"));
    EXPECT_TRUE(means("a:X_Translate"));
    DAG_delete_node(a);
    EXPECT_FALSE(means("a:X_Translate"));
    DAG_delete_node(other);
}

TEST_F(Channels, ExpressionsStandBehindWhatTheyRead) {
    constexpr int kNodes = 30;
    std::mt19937 random(3);
    std::vector<Dag_node*> nodes;
    for (int i = 0; i < kNodes; ++i) nodes.push_back(make(nullptr));
    // The test's own record of which nodes each node's expression reads. It changes only when a
    // text is accepted.
    std::vector<std::vector<int>> sources(kNodes);
    // Follows the record from reader to reader. It comes to an end because the record never holds
    // a circle: a text that would close one isn't entered.
    const std::function<bool(int, int)> dependsOn = [&](int reader, int source) {
        return reader == source ||
               std::ranges::any_of(sources[reader], [&](int each) { return dependsOn(each, source); });
    };
    for (int i = 0; i < 3000; ++i) {
        const int reader = static_cast<int>(random() % kNodes);
        // None, one or two sources, which may be the same node twice or the reader itself; the
        // latter counts as a circle.
        std::vector<int> wanted(random() % 3);
        std::string text = "1";
        for (int& source : wanted) {
            source = static_cast<int>(random() % kNodes);
            text += " + " + nodes[source]->name + ":X_Translate";
        }
        Aa_Channel* channel = AI_find_channel_for_field(itemOf(nodes[reader]), 0);
        if (!channel) channel = Aa_channel_create(itemOf(nodes[reader]), 0);
        // The new text closes a circle when one of its sources already depends on the reader. The
        // reader's old sources don't disturb this, as the search stops on reaching the reader.
        const bool isCircle = std::ranges::any_of(wanted, [&](int each) { return dependsOn(each, reader); });
        ASSERT_EQ(AX_channel_set_expression_string(channel, text) != 0, isCircle) << i;
        if (!isCircle) sources[reader] = wanted;
        // All pairs are checked after every step, since making room for one expression may move
        // others.
        for (int each = 0; each < kNodes; ++each)
            for (const int source : sources[each]) {
                const Aa_Channel* before = AI_find_channel_for_field(itemOf(nodes[source]), 0);
                // A source without an expression has no place to keep: its channel is missing, or
                // was made for a text that was refused.
                if (!before || !before->expression) continue;
                // A lower order means an earlier turn, so whatever is read is ready when its
                // reader runs.
                ASSERT_LT(before->order, AI_find_channel_for_field(itemOf(nodes[each]), 0)->order) << i;
            }
    }
}

/// Each way of making them once took time for all that were there already.
TEST_F(Channels, ChainsOfExpressionsGrowFromBothEnds) {
    constexpr int kLinks = 50000;
    std::vector<Dag_node*> nodes;
    for (int i = 0; i <= kLinks; ++i) nodes.push_back(make(nullptr));
    // Node i reads node i + 1, so values travel from the last node to the first.
    const auto link = [&](int i, const std::string& also) {
        expression(nodes[i], 0, (nodes[i + 1]->name + ":X_Translate + 1" + also).c_str());
    };
    std::string sum = "0";
    for (int i = 0; i < kLinks; ++i) sum += " + " + nodes[i]->name + ":X_Translate";
    // This sum reads every link and has to stand behind them all, while the 3 is read by the first
    // half and has to stand before it. The links made next must fit in between.
    expression(nodes[0], 1, sum.c_str());
    expression(nodes[kLinks], 1, "3");
    // All of one half come between two that are there already.
    for (int i = 0; i < kLinks / 2; ++i) link(i, " + " + nodes[kLinks]->name + ":Y_Translate");
    // The other half grows from the far end, where each new link reads one that is there already.
    for (int i = kLinks - 1; i >= kLinks / 2; --i) link(i, "");
    MSG_send_update();
    EXPECT_EQ(x(nodes[kLinks / 2]), kLinks / 2);
    // The half near the end adds 1 a link and brings node 25000 to 25000. The other half adds 1 +
    // 3 a link, so node 0 gets 25000 + 4 * 25000 = 125000.
    EXPECT_EQ(x(nodes[0]), kLinks / 2 + 4 * (kLinks / 2));
}

TEST_F(Channels, AHundredThousandComeAndGo) {
    std::vector<Dag_node*> nodes;
    // One curve serves all 20000 * 5 channels, so at frame 50 each of them reads 50.
    Aa_ParamCurve* const shared = AN_create_two_key_action(0, 0, 100, 100);
    for (int i = 0; i < 20000; ++i) nodes.push_back(make(nullptr));
    for (Dag_node* each : nodes)
        for (int field = 0; field < 5; ++field)
            Aa_channel_link(Aa_channel_create(itemOf(each), field), shared);
    AN_view_frame(50);
    EXPECT_EQ(x(nodes.back()), 50);
    // Field 6 is the first scale, as the check below shows: 50 / 25 = 2.
    for (Dag_node* each : nodes) expression(each, 6, (each->name + ":X_Translate / 25").c_str());
    MSG_send_update();
    EXPECT_EQ(DAG_transform_get(nodes.back()).scale[0], 2);
    Aa_action_delete(shared);
    // The channels linked to the curve went with it. The expressions only read fields of nodes
    // that still exist, so they stay, and one of them now heads the list.
    EXPECT_EQ(Aa_first_channel()->field->id, 6);
}

}  // namespace
