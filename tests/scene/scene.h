// What the scene's tests share: a scene of their own, its state as a text, and random edits with undo.
#pragma once
#include <gtest/gtest.h>

#include <functional>
#include <iosfwd>
#include <random>
#include <string>
#include <vector>

struct Dag_node;
struct VO_Universe;

namespace scene_test {

/// Everything that undo has to bring back: each node with its links, names, flags, transform and contents.
std::string dumpScene();

/// Writes what a leaf of one of your types holds into the dump.
void addContentsToDump(std::function<void(std::ostream&, const Dag_node*)> dump);

/// The links hold together both ways, and each name is taken once.
void checkScene();

/// A universe of its own, no history, and nothing left behind.
class Scene : public testing::Test {
 protected:
    void SetUp() override;
    void TearDown() override;

    /// Makes a node below the group, else below the world.
    static Dag_node* make(const char* name, Dag_node* group = nullptr);
    /// Names of a group's children, as "a b c"; groups with their own behind them: "a(b c)".
    static std::string children(Dag_node* group = nullptr);

    VO_Universe* m_universe = nullptr;

 private:
    long m_blocksBefore = 0;
};

/// Runs edits in one undo group.
void edit(const std::function<void()>& edits);
void undo();
void redo();

/// What a random edit works with.
struct RandomScene {
    std::mt19937 random;

    int below(int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); }
    double number() { return below(2000) / 100.0 - 10; }
    /// Null when the scene is empty.
    Dag_node* node();
    Dag_node* group();  ///< the world at least
};

/// One kind of edit for the random test. Add those of your own room while the program loads:
///     const bool added = addRandomEdit([](RandomScene& scene) { ... });
bool addRandomEdit(std::function<void(RandomScene&)> edit);

/// Random edits in undo groups: after each undo and redo the dump is what it was. With `only`, these edits alone.
void testRandomEdits(unsigned seed, int groups,
                     const std::vector<std::function<void(RandomScene&)>>& only = {});

}  // namespace scene_test
