// Programs walk through what is picked, and change it meanwhile.
#include "vorel/VoPickList.h"

#include <functional>

#include "../curve_fixture.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "shading/shader_entries.h"
#include "vorel/VoCurvePoint.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoIteratorWithParent.h"
#include "vorel/VoShader.h"
#include "vorel/VoUserPickItem.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Checks the pick list: walking through it with the shared position or with an iterator, changing
// it during the walk, picking by name, stacking lists, masks and error numbers. The tests pick
// objects through their wrappers, then read the result back through here(), which names the object
// at the shared position, or picked(), which names the active nodes. Position, picks, mask and
// picked shader are held by the library for the whole program, so each test has to start from a
// clear state, which the destructor restores.
class PickLists : public Curves {
 protected:
    ~PickLists() override {
        Ir_set_picked_shader(nullptr);
        PK_set_pick_state({});
        VoPickList::clearPickList();
    }

    // Without a parent the group stays at top level. The caller must keep the returned wrapper as
    // long as it uses the node through it.
    static std::unique_ptr<VoGroupNode> make(const char* name, VoGroupNode* parent = nullptr) {
        auto node = std::make_unique<VoGroupNode>();
        EXPECT_EQ(node->create(), kSuccess);
        node->setName(name);
        if (parent) parent->addChildNode(node.get());
        return node;
    }
    // A missing object or name becomes "", as a std::string must not be built from a null pointer.
    static std::string nameOf(const VoObject* object) {
        return object && object->name() ? object->name() : "";
    }
    // The caller owns what getObject() returns. The temporary wrapper lives until the end of the
    // expression, by which time the name has been copied.
    static std::string here() { return nameOf(std::unique_ptr<VoObject>(VoPickList::getObject()).get()); }
    static std::vector<std::string> picked() {
        std::vector<std::string> names;
        for (const Dag_node* node : PK_active_nodes()) names.push_back(node->name);
        return names;
    }
};

struct Visitor : VoIteratorWithParent {
    explicit Visitor(std::function<int(VoObject*)> visit) : visit(std::move(visit)) {}
    // Name and parent are noted before visit runs, because visit may unpick or clear what is being
    // walked through. Its result is handed back to the walk, where anything but 0 ends it.
    int func(VoObject* object, VoDagNode* parent) override {
        names.push_back(object->name());
        parents.push_back(parent ? parent->name() : "");
        return visit(object);
    }
    std::function<int(VoObject*)> visit;
    std::vector<std::string> names, parents;
};

TEST_F(PickLists, EndWithThePickedShader) {
    const auto a = make("a"), b = make("b");
    EXPECT_EQ(VoPickList::firstPickItem(), kFailure);
    // With nothing picked there is no current item to go on from, which is another status than
    // reaching the end.
    EXPECT_EQ(VoPickList::nextPickItem(), kInvalidWrapper);
    a->pick();
    b->pick();
    VoShader shader;
    ASSERT_EQ(shader.create(), kSuccess);
    shader.setName("red");
    // The picked shader is not in the list of nodes, but a walk visits it after the last one.
    Ir_set_picked_shader(VoFriend::recordOf<IR_ShaderEntry>(&shader));

    EXPECT_EQ(VoPickList::firstPickItem(), kSuccess);
    EXPECT_EQ(here(), "a");
    EXPECT_EQ(VoPickList::prevPickItem(), kFailure);
    // Stepping back from the first item fails, so the walk is started again.
    VoPickList::firstPickItem();
    EXPECT_EQ(VoPickList::nextPickItem(), kSuccess);
    EXPECT_EQ(here(), "b");
    EXPECT_EQ(VoPickList::nextPickItem(), kSuccess);
    EXPECT_EQ(here(), "red");
    EXPECT_EQ(VoPickList::getParentOfObject(), nullptr);
    EXPECT_EQ(VoPickList::prevPickItem(), kSuccess);
    EXPECT_EQ(here(), "b");
    VoPickList::nextPickItem();
    // Going past the shader fails with kFailure and leaves no current item; a further step then
    // gives kInvalidWrapper.
    EXPECT_EQ(VoPickList::nextPickItem(), kFailure);
    EXPECT_FALSE(VoPickList::isValid());
    EXPECT_EQ(VoPickList::nextPickItem(), kInvalidWrapper);

    // Starts at 7 so that the 0 of a complete walk must have been written.
    int result = 7;
    Visitor all([](VoObject*) { return 0; });
    EXPECT_EQ(VoPickList::applyIteratorToItems(&all, result), kSuccess);
    EXPECT_THAT(all.names, ElementsAre("a", "b", "red"));
    EXPECT_EQ(result, 0);
    // The 4 stops the walk after its first item and is passed on as the result.
    Visitor one([](VoObject*) { return 4; });
    VoPickList::applyIteratorToItems(&one, result);
    EXPECT_EQ(one.names.size(), 1);
    EXPECT_EQ(result, 4);
    // The cast chooses between overloads, which a bare nullptr could not do.
    EXPECT_EQ(VoPickList::applyIteratorToItems(static_cast<VoIterator*>(nullptr), result), kInvalidArgument);
}

TEST_F(PickLists, MayChangeDuringAWalk) {
    const auto group = make("group"), a = make("a", group.get()), b = make("b"), c = make("c"), d = make("d");
    const auto pickAll = [&] {
        VoPickable* all[] = {a.get(), b.get(), c.get(), d.get()};
        VoPickList::clearPickList();
        ASSERT_EQ(VoPickable::pick(all, 4), kSuccess);
    };
    int result = 0;
    pickAll();
    // Each visited item removes itself from the list, and the walk must still reach the one that
    // followed it.
    Visitor unpicks([](VoObject* object) { return object->asDagNodePtr()->unpick(); });
    VoPickList::applyIteratorToItems(&unpicks, result);
    EXPECT_THAT(unpicks.names, ElementsAre("a", "b", "c", "d"));
    EXPECT_THAT(unpicks.parents, ElementsAre("group", "", "", ""));
    EXPECT_TRUE(PK_lists_empty());

    pickAll();
    // The first visit, to a, takes b and c out ahead of the walk, so d is next. There both are
    // unpicked already and the calls fail; the comparison turns the sum of the status codes into
    // 0, so the walk is not stopped by them.
    Visitor unpicksNext([&](VoObject*) { return b->unpick() + c->unpick() > 10; });
    VoPickList::applyIteratorToItems(&unpicksNext, result);
    EXPECT_THAT(unpicksNext.names, ElementsAre("a", "d"));

    pickAll();
    VoShader shader;
    shader.create();
    Ir_set_picked_shader(VoFriend::recordOf<IR_ShaderEntry>(&shader));
    // Clearing the list on the first visit ends the walk, and the picked shader is not visited
    // either.
    Visitor clears([](VoObject*) { return int(VoPickList::clearPickList()); });
    VoPickList::applyIteratorToItems(&clears, result);
    EXPECT_THAT(clears.names, ElementsAre("a"));
    Ir_set_picked_shader(nullptr);

    // The same with the place that a program shares
    pickAll();
    std::vector<std::string> deleted;
    // Deleting the current object leaves the position invalid, but unlike after the end of the
    // list, nextPickItem() still finds the item that came next.
    for (auto status = VoPickList::firstPickItem(); status == kSuccess; status = VoPickList::nextPickItem()) {
        deleted.push_back(here());
        std::unique_ptr<VoObject>(VoPickList::getObject())->deleteObject();
        EXPECT_FALSE(VoPickList::isValid());
        EXPECT_EQ(VoPickList::getObject(), nullptr);
    }
    EXPECT_THAT(deleted, ElementsAre("a", "b", "c", "d"));
}

TEST_F(PickLists, TakeNamesWithWildcards) {
    const auto wheel = make("wheel"), hub = make("wheel_hub", wheel.get()), door = make("door"),
               doorknob = make("doorknob"), hidden = make("doors");
    hidden->setDisplayMode(kDisplayInvisible, true);
    EXPECT_EQ(VoPickList::pickByName("wheel*"), kSuccess);
    // Both names match, but wheel_hub lies below wheel and so is not listed by itself.
    EXPECT_THAT(picked(), ElementsAre("wheel")) << "and what it holds goes with it";
    EXPECT_TRUE(DAG_is_picked_bit30(VoFriend::getDagNode(wheel.get()))) << "those who draw know";
    EXPECT_EQ(VoPickList::pickByName("*_hub"), kSuccess);
    EXPECT_THAT(picked(), ElementsAre("wheel_hub"));
    EXPECT_EQ(VoPickList::pickByName("door*"), kSuccess);
    // Names are added to what is picked, so wheel_hub stays. The group doors matches as well but
    // is invisible and left out.
    EXPECT_THAT(picked(), testing::UnorderedElementsAre("wheel_hub", "door", "doorknob"));
    // The question mark stands for exactly one character, so door matches and doorknob does not.
    // As door was picked, it is now unpicked.
    EXPECT_EQ(VoPickList::pickByName("doo?"), kSuccess) << "picked things are unpicked";
    EXPECT_THAT(picked(), testing::UnorderedElementsAre("wheel_hub", "doorknob"));
    EXPECT_EQ(VoPickList::pickByName("Door"), kFailure);
    EXPECT_EQ(VoPickList::pickByName(""), kFailure);
    EXPECT_EQ(VoPickList::pickByName(nullptr), kInvalidArgument);

    // While only templates may be picked
    VoPickList::clearPickList();
    EXPECT_EQ(VoPickList::setPickMask(1), kSuccess);
    door->setDisplayMode(kDisplayTemplate, true);
    EXPECT_EQ(VoPickList::pickByName("door*"), kSuccess);
    EXPECT_THAT(picked(), ElementsAre("door"));
    PK_set_pick_state({});
    // With the default state back, door is a template and cannot be reached by name, not even to
    // unpick it.
    EXPECT_EQ(VoPickList::pickByName("door"), kFailure);

    VoCurve curve;
    VoCurveNode node;
    makeCubic(curve, 6, kOpen);
    show(curve, node);
    VoCurvePoint point;
    ASSERT_EQ(point.create(&curve, 0.5), kSuccess);
    point.setName("mark");
    VoPickList::clearPickList();
    // A curve point is found by name too and toggles like a node. It is asked directly, as
    // picked() lists nodes.
    EXPECT_EQ(VoPickList::pickByName("m?rk"), kSuccess);
    EXPECT_TRUE(point.isPicked());
    EXPECT_EQ(VoPickList::pickByName("m?rk"), kSuccess);
    EXPECT_FALSE(point.isPicked());
}

TEST_F(PickLists, LieOnTopOfEachOther) {
    const auto a = make("a"), b = make("b");
    a->pick();
    // With true the new list starts with the old picks, with false it starts empty. The lists here
    // go from a to a, b, then to nothing, and the two pops lead back to a, b and to a.
    EXPECT_EQ(VoPickList::pushPickList(true), kSuccess);
    b->pick();
    EXPECT_THAT(picked(), ElementsAre("a", "b"));
    EXPECT_EQ(VoPickList::pushPickList(false), kSuccess);
    EXPECT_THAT(picked(), IsEmpty());
    EXPECT_EQ(VoPickList::popPickList(), kSuccess);
    EXPECT_EQ(VoPickList::popPickList(), kSuccess);
    EXPECT_THAT(picked(), ElementsAre("a"));
    EXPECT_FALSE(b->isPicked());

    VoPickList::firstPickItem();
    int pushed = 0;
    while (VoPickList::pushPickList(false) == kSuccess) ++pushed, VoPickList::firstPickItem();
    // Seven lists fit on top of the first one. As many pops must follow, or a would stay hidden
    // below.
    EXPECT_EQ(pushed, 7);
    for (; pushed; --pushed) VoPickList::popPickList();
    EXPECT_THAT(picked(), ElementsAre("a"));
}

TEST_F(PickLists, HaveAMaskOfKinds) {
    int mask = 0;
    // Setting bit 17 brings bit 16 with it, so what is read back is more than what was set.
    EXPECT_EQ(VoPickList::setPickMask(1 << 17), kSuccess);
    VoPickList::getPickMask(mask);
    EXPECT_EQ(mask, 1 << 16 | 1 << 17) << "the kinds of one are among those of the other";
    // A mask of 0 is not taken over: the kinds chosen before remain.
    VoPickList::setPickMask(0);
    VoPickList::getPickMask(mask);
    EXPECT_EQ(mask, 1 << 16 | 1 << 17);
    EXPECT_EQ(PK_get_pick_state().filter, 12);
}

TEST_F(PickLists, SayWhatWentWrong) {
    const auto node = make("node");
    VoGroupNode nothing;
    const struct {
        int error;
        std::function<VoStatusCode()> call;
    } cases[] = {
        {38000, [&] { return nothing.pick(); }},
        {38001, [&] { return node->pick(), node->pick(); }},
        {38002, [&] { return nothing.unpick(); }},
        {38003, [&] { return node->unpick(), node->unpick(); }},
    };
    for (const auto& [error, call] : cases) {
        VoStatusHandler::clear();
        EXPECT_EQ(call(), kFailure);
        EXPECT_EQ(VoStatusHandler::statusErrorNumber(), error);
    }

    int kind;
    void* record;
    Dag_node* parent;
    const VoUserPickItem item(*node), empty(nothing);
    EXPECT_TRUE(VoFriend::userPickData(&item, kind, record, parent));
    EXPECT_EQ(record, VoFriend::getDagNode(node.get()));
    // The record still points to the node from the call before, so the check shows that an item
    // made from an uncreated group overwrites it with null.
    VoFriend::userPickData(&empty, kind, record, parent);
    EXPECT_TRUE(!kind && !record && !parent);
}

}  // namespace
