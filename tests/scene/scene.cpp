/*
 * Gives the scene's tests a fixture, a text form of the scene and a loop of random edits with
 * undo. dumpScene writes nodes and layers as text, and testRandomEdits keeps one such text per
 * undo group to compare with while it walks the history back and forth. Other files add dumps and
 * edits to two lists while the program loads. checkScene tests rules that hold in any state, and
 * the fixture's TearDown expects the number of live memory blocks to be what it was in SetUp.
 */
#include "scene.h"

#include <set>
#include <sstream>

#include "base/os/memory.h"
#include "base/undo.h"
#include "display/views/unit_options.h"
#include "options/global.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/layers.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

namespace scene_test {

namespace {

std::vector<std::function<void(std::ostream&, const Dag_node*)>>& contentDumps() {
    // Being local, the list is built on first use, so initializers in other files can add to it in
    // whatever order they run.
    static std::vector<std::function<void(std::ostream&, const Dag_node*)>> dumps;
    return dumps;
}
std::vector<std::function<void(RandomScene&)>>& randomEdits() {
    static std::vector<std::function<void(RandomScene&)>> edits;
    return edits;
}

std::string idOf(const Dag_node* node) {
    // A uuid shows whether undo brought back the same node, and not just one that looks like it.
    return node ? node->uuid.asString().substr(0, 8) : "-";
}

/// Matrices are computed when they are asked for; that they are stale is no change.
constexpr unsigned kMatrixFlags = 0xC;
/// Picks are no edits.
constexpr unsigned kEditedState = ~DAG_STATE_PICK_CHANGED;

void dumpNode(std::ostream& out, const Dag_node* node, int depth) {
    out << std::string(static_cast<size_t>(depth), ' ') << idOf(node) << " '" << node->name << "' type "
        << std::hex << node->typeWord << " shown " << node->displayFlags << " extra "
        << (node->extraFlags & ~kMatrixFlags) << " state " << (node->state & kEditedState) << std::dec
        << " layer " << node->layer << " links " << idOf(node->parent) << ' ' << idOf(node->prev) << ' '
        << idOf(node->next) << ' ' << idOf(node->prevInstance) << ' ' << idOf(node->nextInstance)
        << " transform";
    // The transform is read as a plain array of doubles, which holds as long as DagTransform
    // consists of nothing else.
    const auto* numbers = reinterpret_cast<const double*>(DAG_transform_ptr(node));
    for (size_t i = 0; i < sizeof(DagTransform) / sizeof(double); ++i) out << ' ' << numbers[i];
    if (const DagColourInfo* c = node->colour.get())
        out << " colour " << c->red << ' ' << c->green << ' ' << c->blue << ' ' << c->alpha << ' '
            << c->transparency << ' ' << c->specularity;
    if (!DAG_is_group_type(node))
        for (const auto& dump : contentDumps()) dump(out, node);
    out << '\n';
    // Instances aren't skipped here: children they share are written again below each of them.
    for (const Dag_node* child = DAG_get_first_child(node); child; child = child->next)
        dumpNode(out, child, depth + 1);
}

void checkNode(const Dag_node* node, std::set<std::string>& names) {
    EXPECT_FALSE(DAG_is_deleted(node)) << node->name;
    // The set is shared by the whole walk, so a name must be unique across all the trees and not
    // just among siblings.
    EXPECT_TRUE(names.insert(node->name).second) << node->name << " is there twice";
    EXPECT_TRUE(VO_lookupShaderName(node->name.c_str())) << node->name;
    // Instances of a node stand next to each other among their siblings, link back, have the same
    // type and share one list of children.
    if (node->nextInstance) {
        EXPECT_EQ(node->nextInstance, node->next) << node->name;
        EXPECT_EQ(node->nextInstance->prevInstance, node);
        EXPECT_EQ(node->nextInstance->down, node->down);
        EXPECT_EQ(DAG_get_type(node->nextInstance), DAG_get_type(node));
    }
    // A group has the type DAG_GROUP_EMPTY exactly when nothing is below it. Nodes that aren't
    // groups pass.
    EXPECT_TRUE(!DAG_is_group_type(node) || !node->down == (DAG_get_type(node) == DAG_GROUP_EMPTY))
        << node->name;
    // A second visit would also report their names as taken twice.
    if (node->prevInstance) return;  // its children were seen with the first instance

    const Dag_node* previous = nullptr;
    // previous trails child by one: for a, b, c it is null, a, b in turn, and ends as c, which
    // must be the last child. Without children both are null.
    for (const Dag_node* child = DAG_get_first_child(node); child; previous = child, child = child->next) {
        EXPECT_EQ(child->prev, previous) << child->name;
        EXPECT_EQ(child->parent, node) << child->name;
        checkNode(child, names);
    }
    EXPECT_EQ(DAG_get_last_child(node), previous) << node->name;
}

/// What is picked is there, and whoever asks the nodes learns the same as from the lists.
void checkPicks() {
    for (const Pick_item* list : {PK_active_list(), PK_current_list()})
        for (; list; list = list->next) EXPECT_FALSE(DAG_is_deleted(list->dagNode()));

    const auto marks = [] {
        std::vector<uint32_t> words;
        for (Dag_node* top = VO_getWorld(); top; top = top->next)
            DAG_for_each_below(top, [&](const Dag_node* node) { words.push_back(node->pickWord); });
        return words;
    };
    // Sending the flags again must change no pick word. This holds only if they were up to date
    // before, which is why testRandomEdits sends them after its edits.
    const auto before = marks();
    dag_send_pick_flags_modified();
    EXPECT_EQ(before, marks());
}

}  // namespace

std::string dumpScene() {
    std::ostringstream out;
    out.precision(17);
    // The world may have siblings, so the walk starts at the world and follows the top level to
    // its end.
    for (const Dag_node* top = VO_getWorld(); top; top = top->next) dumpNode(out, top, 0);
    for (LayerWalker walk(LY_first_layer(), true); walk.notAtEnd(); walk.next())
        out << std::string(static_cast<size_t>(walk.depth()), ' ') << "layer " << walk.currentNumber() << " '"
            << walk.current()->name << "'\n";
    return out.str();
}

void addContentsToDump(std::function<void(std::ostream&, const Dag_node*)> dump) {
    contentDumps().push_back(std::move(dump));
}

void checkScene() {
    std::set<std::string> names;
    for (const Dag_node* top = VO_getWorld(); top; top = top->next) checkNode(top, names);
}

// ---- The fixture

/// As programs begin, whatever the tests before have chosen or read.
static void startWithUsualOptions() {
    MO_publish_construction_options();
    for (const auto& [name, value] : MO_modellingOptions) tuiSetInteger(nullptr, name, value);
}

void Scene::SetUp() {
    startWithUsualOptions();
    m_universe = VO_createUniverse_nostage();
    // Counted after the universe is made; TearDown therefore compares before it frees the
    // universe.
    m_blocksBefore = qx::liveMemory().blocks;
}

void Scene::TearDown() {
    checkScene();
    const qxUndo::Manager* history = qxUndo::getInstalledManager();
    // The history goes first, since it keeps deleted things for undo and their blocks would count
    // as left behind.
    qxUndo::getInstalledManager()->clear();
    EXPECT_FALSE(history->canUndo() || history->canRedo());
    if (Dag_node* child = DAG_get_first_child(VO_getWorld())) DAG_delete_list(child);
    // The world itself stays, as it goes with the universe; what stands after it on the top level
    // is deleted here.
    if (Dag_node* top = DAG_get_next(VO_getWorld())) DAG_delete_list(top);
    EXPECT_EQ(qx::liveMemory().blocks, m_blocksBefore) << "something was not freed";
    VO_freeUniverse(&m_universe, false);
}

Dag_node* Scene::make(const char* name, Dag_node* group) {
    Dag_node* node = DAG_new_node(name);
    DAG_insert_below(group ? group : VO_getWorld(), node);
    return node;
}

std::string Scene::children(Dag_node* group) {
    std::string names;
    for (Dag_node* child = DAG_get_first_child(group ? group : VO_getWorld()); child; child = child->next) {
        if (!names.empty()) names += ' ';
        names += child->name;
        if (DAG_get_first_child(child)) names += '(' + children(child) + ')';
    }
    return names;
}

// ---- Undo

void edit(const std::function<void()>& edits) {
    qxUndo::getInstalledManager()->openGroup("test");
    edits();
    qxUndo::getInstalledManager()->closeGroup();
}
void undo() {
    EXPECT_TRUE(qxUndo::getInstalledManager()->undo());
}
void redo() {
    EXPECT_TRUE(qxUndo::getInstalledManager()->redo());
}

// ---- Random edits

Dag_node* RandomScene::node() {
    std::vector<Dag_node*> nodes;
    DAG_for_each_below(VO_getWorld(), [&](Dag_node* each) { nodes.push_back(each); });
    // The first entry is the world, which edits must not touch. With four entries the index is 1 +
    // 0 to 2, so 1 to 3.
    return nodes.size() < 2 ? nullptr : nodes[1 + random() % (nodes.size() - 1)];
}

Dag_node* RandomScene::group() {
    std::vector<Dag_node*> groups;
    DAG_for_each_below(VO_getWorld(), [&](Dag_node* each) {
        if (DAG_is_group_type(each)) groups.push_back(each);
    });
    // The world is a group, so the list has at least one entry and the remainder is defined.
    return groups[random() % groups.size()];
}

bool addRandomEdit(std::function<void(RandomScene&)> edit) {
    randomEdits().push_back(std::move(edit));
    return true;
}

void testRandomEdits(unsigned seed, int groups, const std::vector<std::function<void(RandomScene&)>>& only) {
    // An empty `only` means all the edits registered so far.
    const auto& edits = only.empty() ? randomEdits() : only;
    RandomScene scene{std::mt19937(seed)};
    std::vector<std::string> states = {dumpScene()};  // after each group that stands
    size_t now = 0;

    auto walkTo = [&](size_t target) {
        // ASSERT_EQ leaves just this lambda, so the loops here and below ask for failures
        // themselves.
        while (now != target && !testing::Test::HasFailure()) {
            const bool back = now > target;
            back ? undo() : redo();
            back ? --now : ++now;
            // now has already moved, so states[now] is what this step should have reached.
            ASSERT_EQ(dumpScene(), states[now])
                << (back ? "undo to " : "redo to ") << now << ", seed " << seed;
            checkScene();
            checkPicks();
        }
    };
    for (int i = 0; i < groups && !testing::Test::HasFailure(); ++i) {
        // New edits after an undo drop what could have been redone, and the texts have to follow.
        // With five states and now at 2, states 0 to 2 stay and the new one gets index 3.
        states.resize(now + 1);
        const uint64_t before = states.size();
        // Each text needs an undo step of its own, even if the random edits come to nothing. The
        // anchor provides it.
        edit([&] {
            DAG_new_node("anchor");  // no group is empty
            for (int n = 1 + scene.below(6); n; --n) edits[scene.random() % edits.size()](scene);
        });
        states.push_back(dumpScene());
        now = before;
        checkScene();
        dag_send_pick_flags_modified();
        // One round in four walks to a random state from 0 to now. Half of all rounds then go
        // forward to the end; otherwise the next edits start from the earlier state.
        if (scene.below(4) == 0) walkTo(static_cast<size_t>(scene.below(static_cast<int>(now) + 1)));
        if (scene.below(2) == 0) walkTo(states.size() - 1);
    }
    // Whatever the rounds skipped is covered here: everything back, everything forward and back
    // again, which also leaves the scene as it began.
    walkTo(0);
    walkTo(states.size() - 1);
    walkTo(0);
}

}  // namespace scene_test
