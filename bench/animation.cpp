// Keyframed channels, beside a loop that does nothing but find the keys and evaluate the cubics; frames in which ten nodes move,
// beside a scene that has no others; and what it costs to make and delete channels, at two sizes.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "animation/channels.h"
#include "animation/expressions/expressions.h"
#include "animation/frame.h"
#include "events/events.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "universe/universe.h"

namespace {

// Times keyframed channels as they are evaluated, shown by a player, made and deleted, and driven
// by expressions. A scene with a universe of its own makes nodes and gives their fields channels
// of twenty keys; a bare loop over as many cubics, with the same key spacing, stands beside the
// evaluation. The frame loops step by 1.25 up to 90 and start again at 0, so the frame never
// reaches the last key at 95. Setup comes before the timed loop, and the scene's destructor frees
// the universe after it.
constexpr int kKeys = 20;
constexpr int kFields = 5;

struct Scene {
    Scene() { AN_init(); }
    ~Scene() { VO_freeUniverse(&universe, false); }

    Dag_node* node() {
        Dag_node* made = DAG_new_node(nullptr);
        DAG_insert_beside(VO_getWorld(), made);
        return made;
    }
    // With moves false the channel still has its twenty keys, but they are all 0, so it is
    // animated without going anywhere. Otherwise the values run 0, 1, 4, 2, 2, 4, 1, 0 and so on,
    // the squares modulo 7.
    void animate(Dag_node* node, int field, bool moves) {
        Aa_Channel* channel = Aa_channel_create({ITEM_NODE, node}, field);
        for (int key = 0; key < kKeys; ++key)
            Aa_channel_add_key(channel, static_cast<float>(key * 5), moves ? key * key % 7 : 0);
        channels.push_back(channel);
    }

    // Member initialisers run before the constructor's body, so the universe is there when AN_init
    // is called.
    VO_Universe* universe = VO_createUniverse_nostage();
    std::vector<Aa_Channel*> channels;
};

void evaluateChannels(benchmark::State& state) {
    Scene scene;
    const int count = static_cast<int>(state.range(0));
    // 100,000 channels are five fields on each of 20,000 nodes. The count should be a multiple of
    // kFields: the division drops a remainder, but the items reported below would still include
    // it.
    for (int i = 0; i < count / kFields; ++i) {
        Dag_node* node = scene.node();
        for (int field = 0; field < kFields; ++field) scene.animate(node, field, true);
    }
    float frame = 0;
    for (auto _ : state) {
        AN_set_current_frame(frame = frame < 90 ? frame + 1.25F : 0);
        double sum = 0;
        // The value is read from the channel after the call, and only if the call returned true;
        // otherwise the channel adds 0.
        for (Aa_Channel* channel : scene.channels) sum += Aa_channel_evaluate(channel) ? channel->value : 0;
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(state.iterations() * count);
}

/// As plain as it gets: each curve has its times and its cubics in a row.
void evaluateCubics(benchmark::State& state) {
    struct Curve {
        std::vector<float> times;
        std::vector<double> cubics;
    };
    const int count = static_cast<int>(state.range(0));
    std::vector<Curve> curves(static_cast<size_t>(count));
    for (Curve& curve : curves)
        for (int key = 0; key < kKeys; ++key) {
            curve.times.push_back(static_cast<float>(key * 5));
            for (int i = 0; i < 4; ++i) curve.cubics.push_back(key * i % 7);
        }
    float frame = 0;
    for (auto _ : state) {
        frame = frame < 90 ? frame + 1.25F : 0;
        double sum = 0;
        for (const Curve& curve : curves) {
            // The first key after the frame; the one before it starts the segment. As the first
            // time is 0 and the frame is never negative, there is such a key, and the subtraction
            // below can't wrap around.
            const auto next = std::ranges::upper_bound(curve.times, frame);
            const auto place = static_cast<size_t>(next - curve.times.begin()) - 1;
            const double u = (frame - curve.times[place]) / 5;
            const double* c = &curve.cubics[4 * place];
            // Horner's scheme. At frame 7.5 the place is 1 and u is 0.5; the coefficients there
            // are 0, 1, 2, 3, which gives 0.5 * (1 + 0.5 * (2 + 0.5 * 3)) = 1.375.
            sum += c[0] + u * (c[1] + u * (c[2] + u * c[3]));
        }
        benchmark::DoNotOptimize(sum);
    }
    state.SetItemsProcessed(state.iterations() * count);
}

// The still nodes have keyed channels too, so the difference between many and few is what the
// player spends on channels whose values don't change.
void showFrames(benchmark::State& state, int still) {
    Scene scene;
    for (int i = 0; i < still; ++i) scene.animate(scene.node(), 0, false);
    for (int i = 0; i < 10; ++i) scene.animate(scene.node(), 0, true);
    AN_Player player;
    float frame = 0;
    for (auto _ : state) player.viewFrame(frame = frame < 90 ? frame + 1.25F : 0);
}

// The nodes are made once and stay; a round makes five channels on each and then deletes them node
// by node, so that the next round starts from the same state.
void makeAndDelete(benchmark::State& state) {
    Scene scene;
    const int count = static_cast<int>(state.range(0));
    std::vector<Dag_node*> nodes;
    for (int i = 0; i < count / kFields; ++i) nodes.push_back(scene.node());
    for (auto _ : state) {
        for (Dag_node* node : nodes)
            for (int field = 0; field < kFields; ++field)
                Aa_channel_add_key(Aa_channel_create({ITEM_NODE, node}, field), 0, 1);
        for (Dag_node* node : nodes) AI_anim_node_delete_channels({ITEM_NODE, node});
    }
    state.SetItemsProcessed(state.iterations() * count);
}

/// Each link reads the next one, which is made after it or before it, and an action by its name.
void chainExpressions(benchmark::State& state, bool fromTheEnd) {
    const int count = static_cast<int>(state.range(0));
    Scene scene;
    std::vector<Dag_node*> nodes;
    std::vector<std::string> texts;
    // One node more than there are links, because the link on node i reads node i + 1 and the last
    // one needs something to read.
    for (int i = 0; i <= count; ++i) {
        nodes.push_back(scene.node());
        Aa_ParamCurve* curve = Aa_action_create();
        Aa_add_key(curve, 0, 1);
        texts.push_back(nodes[i]->name + ":X_Translate + animate( " + curve->name + ", frame )");
    }
    for (auto _ : state) {
        for (int i = 0; i < count; ++i) {
            // From the end, node 0 gets its expression first and reads node 1, which has none yet.
            // The other way, the first reader is node count - 1, and each later one reads a node
            // whose expression is already set.
            const int reader = fromTheEnd ? i : count - 1 - i;
            Aa_Channel* channel = Aa_channel_create({ITEM_NODE, nodes[reader]}, 0);
            AX_channel_set_expression_string(channel, texts[reader + 1]);
        }
        MSG_send_update();
    }
    // Not multiplied by the iterations, since there is exactly one: the channels stay on their
    // nodes, and a second pass would find them there.
    state.SetItemsProcessed(count);
}

BENCHMARK(evaluateChannels)->Name("keyframed channels")->Arg(100'000);
BENCHMARK(evaluateCubics)->Name("keyframed channels | bare cubics")->Arg(100'000);
BENCHMARK_CAPTURE(showFrames, many, 100'000)->Name("a frame in which 10 of 100,000 nodes move");
BENCHMARK_CAPTURE(showFrames, few, 0)->Name("a frame in which 10 of 100,000 nodes move | the 10 alone");
BENCHMARK(makeAndDelete)->Name("making and deleting channels")->Arg(1'000)->Arg(100'000);
BENCHMARK_CAPTURE(chainExpressions, last, true)
    ->Name("expressions in a chain")
    ->Arg(1'000)
    ->Arg(100'000)
    ->Iterations(1);
BENCHMARK_CAPTURE(chainExpressions, first, false)
    ->Name("expressions in a chain | each behind what it reads")
    ->Arg(1'000)
    ->Arg(100'000)
    ->Iterations(1);

}  // namespace
