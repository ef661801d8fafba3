// What programs do with many things, one by one, through the interface: each row tells what it costs for one of them among
// 10,000 and among 100,000, and what it takes to undo and redo that and to clear the scene. All of these stay about the same, or
// something walks a list to find its neighbour. Rows with fewer things are those where each of them costs a look at the others.
#include <benchmark/benchmark.h>

#include <array>
#include <chrono>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "vorel/VoCategory.h"
#include "vorel/VoChannel.h"
#include "vorel/VoCluster.h"
#include "vorel/VoClusterMember.h"
#include "vorel/VoClusterNode.h"
#include "vorel/VoCommand.h"
#include "vorel/VoCommandRef.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoCurvePoint.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoFace.h"
#include "vorel/VoFaceNode.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoKeyframe.h"
#include "vorel/VoLayer.h"
#include "vorel/VoLayeredShader.h"
#include "vorel/VoParamAction.h"
#include "vorel/VoPickList.h"
#include "vorel/VoPointConstraint.h"
#include "vorel/VoPointLight.h"
#include "vorel/VoPolygon.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetNode.h"
#include "vorel/VoSet.h"
#include "vorel/VoSetMember.h"
#include "vorel/VoShader.h"
#include "vorel/VoShell.h"
#include "vorel/VoShellNode.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceCV.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"
#include "vorel/VoUserCommand.h"
#include "vorel/VoWindow.h"

namespace {

// Measures how the cost of one operation grows with the number of things in the scene. A row of
// the table names an operation and has two functions: one prepares a Things, the other does the
// work that is timed. At start-up each row is registered with two counts, and measure runs it in a
// stage of its own, then times undo, redo and clearing. Things carries the wrappers from
// preparation to work, so the two functions of a row must agree on which of its members they fill
// and read. Wrappers are owned through Own; objects leave the scene by deleteObject and the like.
template <class Wrapper>
using Own = std::unique_ptr<Wrapper>;

/// What rows work with: `count` of something.
struct Things {
    int count = 0;
    // Wrappers, not the objects themselves: makeEqualShaders lets its wrappers go at once and
    // still counts on the shaders being there.
    std::vector<Own<VoObject>> all;
    std::vector<Own<VoDagNode>> nodes;
    // The parent of `nodes` in most preparations, or the one thing that many others are joined to.
    Own<VoGroupNode> group;
    Own<VoObject> one;  ///< that has them, or is had by them
};

// ---- Things to begin with

Own<VoGroupNode> newGroup() {
    auto group = std::make_unique<VoGroupNode>();
    group->create();
    return group;
}

// Leaves `count` empty groups side by side below t.group, with their wrappers in t.nodes in the
// order in which they were added.
void makeNodes(Things& t) {
    t.group = newGroup();
    for (int i = 0; i < t.count; ++i) {
        t.nodes.push_back(newGroup());
        t.group->addChildNode(t.nodes.back().get());
    }
}

/// Through `count` points.
Own<VoCurveNode> newCurve(int count) {
    std::vector<double> knots(count);
    std::vector<std::array<double, 4>> points(count);
    // Knots 0, 1, 2 and so on, one for each point, as this interface wants for degree 1. The
    // remainder by 7 makes a zigzag, so the points don't lie on one line.
    for (int i = 0; i < count; ++i) knots[i] = i, points[i] = {double(i), double(i % 7), 0, 1};
    VoCurve curve;
    // The cast takes an array of std::array<double, 4> for rows of four doubles, which lie in
    // memory the same way.
    curve.create(1, kOpen, count, knots.data(), count, reinterpret_cast<const double(*)[4]>(points.data()));
    auto node = std::make_unique<VoCurveNode>();
    node->create(&curve);
    return node;
}

/// In a group.
void makeCurves(Things& t) {
    t.group = newGroup();
    for (int i = 0; i < t.count; ++i) {
        t.nodes.push_back(newCurve(2));
        t.group->addChildNode(t.nodes.back().get());
    }
}

void makeCurve(Things& t) {
    t.nodes.push_back(newCurve(t.count));
    // A second wrapper, for the curve below the node, which the rows about vertices work with.
    t.one.reset(t.nodes[0]->asCurveNodePtr()->curve());
}

void makeInstances(Things& t) {
    t.group = newGroup();
    // The original gets a child, so that its instances have something to share.
    const Own<VoGroupNode> original = newGroup(), inside = newGroup();
    t.group->addChildNode(original.get());
    original->addChildNode(inside.get());
    VoDagNode::VoCopyOptions options;
    options.setInstanceCopy(true);
    options.setNumCopies(t.count);
    // One call makes all the copies. The wrapper that it returns isn't needed, since the loop
    // below collects the nodes from the group.
    delete original->copyObject(&options);
    // Walks the group's children, so the original is collected together with its instances.
    for (Own<VoDagNode> each(t.group->childNode()); each;) {
        // The next node has to be asked for before the wrapper is moved away, because `each` is
        // empty after that.
        VoDagNode* next = each->nextNode();
        t.nodes.push_back(std::move(each));
        each.reset(next);
    }
}

template <class Wrapper>
void makeAll(Things& t) {
    for (int i = 0; i < t.count; ++i) {
        auto made = std::make_unique<Wrapper>();
        made->create();
        t.all.push_back(std::move(made));
    }
}

// Hands the new thing to t.one and returns a plain pointer for convenience. The pointer holds
// until t.one gets something else.
template <class Wrapper>
Wrapper* makeOne(Things& t) {
    auto made = std::make_unique<Wrapper>();
    made->create();
    Wrapper* result = made.get();
    t.one = std::move(made);
    return result;
}

// Goes from the first to the last. The wrappers stay in t.all, and measure drops them later,
// outside the timed part.
void deleteAll(Things& t) {
    for (const auto& each : t.all) each->deleteObject();
}
void deleteNodes(Things& t) {
    for (const auto& node : t.nodes) node->deleteObject();
}
void deleteOne(Things& t) {
    t.one->deleteObject();
}

/// Along a list of wrappers: each from the one before.
template <class First, class Next>
void walk(First first, Next next) {
    // Owns the wrapper that it is given and frees it, so callers must pass one that nobody else
    // owns. The next wrapper is made from the old one before reset frees that, and null ends the
    // walk. Making and freeing a wrapper for each step is part of what is measured.
    for (Own<std::remove_pointer_t<decltype(first)>> each(first); each;) each.reset(next(*each));
}

// ---- Rows

struct Row {
    const char* what;
    // What it does is also kept out of the undo step, since measure clears the history after it.
    void (*prepare)(Things&);  ///< not measured
    void (*work)(Things&);
    // The larger of the two counts; the smaller is a tenth of it. Rows whose work grows faster
    // than the number of things set it lower to end in reasonable time.
    int most = 100'000;
};

// Stands in as the preparation of rows whose work begins with an empty scene.
void nothing(Things&) {}

void makeSetMembers(Things& t) {
    makeNodes(t);
    // The set is made once, in the loop's initializer, and stays in t.one for the rows that ask
    // it, empty it or delete it.
    for (auto* set = makeOne<VoSet>(t); const auto& node : t.nodes) node->addToSet(set);
}
void makeClusterMembers(Things& t) {
    makeNodes(t);
    for (auto* cluster = makeOne<VoCluster>(t); const auto& node : t.nodes) node->addToCluster(cluster, 50);
}
/// Two keys that all move by.
VoParamAction* newAction(Things& t) {
    // The action goes to t.one and whatever was there is dropped. Its keys at 0 and 10 matter to
    // the rows that add more keys.
    auto action = std::make_unique<VoParamAction>();
    action->addKeyframe(0, 0), action->addKeyframe(10, 5);
    VoParamAction* result = action.get();
    t.one = std::move(action);
    return result;
}
void makeChannels(Things& t) {
    makeNodes(t);
    // All channels share the one action in t.one, so deleting it concerns every animated node.
    for (auto* action = newAction(t); const auto& node : t.nodes) {
        auto channel = std::make_unique<VoChannel>();
        channel->create(node.get(), 0, action);
        t.all.push_back(std::move(channel));
    }
}

void makeKeys(Things& t) {
    // The size of t.all is both the counter and the time: keys land at 100, 101, 102 and so on,
    // clear of the action's own at 0 and 10. cmp_less compares the unsigned size with the signed
    // count correctly.
    for (VoParamAction* action = newAction(t); std::cmp_less(t.all.size(), t.count);) {
        VoKeyframe* key = nullptr;
        action->addKeyframe(100.0 + t.all.size(), 1, key);
        t.all.emplace_back(key);
    }
}

/// As many in each of two stages.
void makeEqualShaders(Things& t) {
    const char* name = VoUniverse::currentStage();
    // Keeps a copy of the text, because `name` is passed to createNewStage below and may not tell
    // the first stage any more.
    const std::string first = name ? name : "";
    // The first round fills the current stage, the second a new one, so there are twice `count`
    // shaders, all given one name.
    for (const bool isOther : {false, true}) {
        if (isOther) VoUniverse::createNewStage("other", name);
        for (int i = 0; i < t.count; ++i) {
            VoShader shader;
            shader.create();
            shader.setName("paint");
        }
    }
    // Goes back to the first stage, so that the row's mergeStage brings the other one into it.
    VoUniverse::setCurrentStage(first.c_str());
}

void makePoints(Things& t) {
    t.nodes.push_back(newCurve(10));
    const Own<VoCurve> curve(t.nodes[0]->asCurveNodePtr()->curve());
    for (int i = 0; i < t.count; ++i) {
        auto point = std::make_unique<VoCurvePoint>();
        // The curve has ten points and so knots from 0 to 9. The parameters spread evenly below 9:
        // point 50,000 of 100,000 sits at 4.5.
        point->create(curve.get(), 9.0 * i / t.count);
        t.all.push_back(std::move(point));
    }
}

// A command that computes nothing. It just declares that it depends on `from` and stands for `to`,
// so its rows measure the bookkeeping around commands and not their work. Both pointers are
// borrowed from the wrappers in Things.
class Follow : public VoUserCommand {
 public:
    VoDagNode *from = nullptr, *to = nullptr;
    int declareReferences() override {
        addConstructorRef(from), addTargetRef(to);
        return 0;
    }
    int execute() override { return 0; }
    int isValid() override { return 1; }
    int type() override { return 1; }
};

/// Each makes one node from the same.
void makeCommands(Things& t) {
    // A static is initialized once, so the command is registered a single time although several
    // rows and counts come through here.
    static const bool isAdded [[maybe_unused]] =
        VoCommand::add([]() -> VoUserCommand* { return new Follow; }, "follow") == kSuccess;
    makeNodes(t);
    for (const auto& node : t.nodes) {
        auto command = std::make_unique<VoCommand>();
        command->create("follow");
        // Both ends are set before install, so that declareReferences has them when it is asked.
        // The cast gives null if the command couldn't be created.
        if (auto* follow = dynamic_cast<Follow*>(command->userCommand()))
            follow->from = t.group.get(), follow->to = node.get();
        command->install();
        t.all.push_back(std::move(command));
    }
}

Own<VoFace> newFace(int i) {
    // Faces stand in a grid 300 wide, by integer division: number 301 is at x = 1, y = 1. Being
    // half a unit in size, they don't touch each other.
    const double x = i % 300, y = i / 300, knots[] = {0, 1, 2, 3};
    // A triangle whose first corner is repeated at the end, as the closed curve of degree 1 has
    // four points.
    const double corners[][4] = {{x, y, 0, 1}, {x + 0.5, y, 0, 1}, {x, y + 0.5, 0, 1}, {x, y, 0, 1}};
    auto face = std::make_unique<VoFace>();
    face->create(1, kClosed, 4, knots, 4, corners);
    return face;
}
void makeFaces(Things& t) {
    auto node = std::make_unique<VoFaceNode>();
    for (int i = 0; i < t.count; ++i) {
        Own<VoFace> face = newFace(i);
        // A face node is created from its first face, and the others are added to it.
        i ? node->addFace(face.get()) : node->create(face.get());
        t.all.push_back(std::move(face));
    }
    t.nodes.push_back(std::move(node));
}

/// The outline of a long sheet, and of the holes that it is to have.
void drawHoles(Things& t) {
    const double ends[] = {0, t.count + 1.0}, across[] = {0, 1};
    // The corners run across the sheet first and then along it. It is count + 1 long and 1 wide.
    const double corners[][4] = {{0, 0, 0, 1}, {0, 1, 0, 1}, {ends[1], 0, 0, 1}, {ends[1], 1, 0, 1}};
    VoSurface sheet;
    sheet.create(1, 1, kOpen, kOpen, 2, 2, ends, across, 2, 2, corners);
    auto node = std::make_unique<VoSurfaceNode>();
    node->create(&sheet);
    // The work trims this surface, while the node that carries it stays in t.nodes.
    t.one.reset(node->surface());
    t.nodes.push_back(std::move(node));
    // A closed rectangle in the sheet's parameters, drawn as five points with the first one
    // repeated. The curve is added to the surface and its wrapper kept for trim.
    const auto drawBox = [&](double u1, double u2, double v1, double v2) {
        const double knots[] = {0, 1, 2, 3, 4};
        const double box[][4] = {
            {u1, v1, 0, 1}, {u2, v1, 0, 1}, {u2, v2, 0, 1}, {u1, v2, 0, 1}, {u1, v1, 0, 1}};
        auto curve = std::make_unique<VoCurveOnSurface>();
        curve->create(1, kClosed, 5, knots, 5, box);
        t.one->asSurfacePtr()->addCurveOnSurface(curve.get());
        t.all.push_back(std::move(curve));
    };
    // The outline comes first, just inside the sheet's border, followed by count - 1 holes.
    // Together that makes the `count` curves that the row passes to trim. With 10,000, the last
    // hole ends at 9999.5 and the outline at 10,000.9.
    drawBox(0.1, t.count + 0.9, 0.1, 0.9);
    for (int i = 1; i < t.count; ++i) drawBox(i, i + 0.5, 0.2, 0.8);
}

/// A region for shells to be made of.
void makeRegion(Things& t) {
    VoFaceNode flat;
    flat.create(newFace(0).get());
    // The face becomes a trimmed surface, because shells are made of trim regions.
    const Own<VoSurface> trimmed(flat.convertToTrimmedSurface(false));
    t.one.reset(trimmed->firstTrimRegion());
}
void growShell(Things& t) {
    // Borrowed from t.one, so t.one may get the shell only after the last use of the region. The
    // shell takes the same region `count` times: once on creation and then once for each turn.
    const VoTrimRegion* region = t.one->asTrimRegionPtr();
    auto shell = std::make_unique<VoShell>();
    shell->create(region);
    for (int i = 1; i < t.count; ++i) shell->addToShell(region);
    t.one = std::move(shell);
}

// Functions without captures turn into plain pointers, so what a row needs has to travel in
// Things. Related rows often do the same thing from the front and from the back, or one by one and
// at once, to show whether the place in a list matters.
const Row rows[] = {
    // ---- Nodes
    {"put nodes into a group", nothing, makeNodes},
    {"delete nodes of a group", makeNodes, deleteNodes},
    {"delete nodes from the last", makeNodes,
     [](Things& t) {
         // Against the order in which they were added, so a list that is searched from its start
         // would have the longest way for each.
         for (auto node = t.nodes.rbegin(); node != t.nodes.rend(); ++node) (*node)->deleteObject();
     }},
    {"move nodes", makeNodes,
     [](Things& t) {
         for (const auto& node : t.nodes) node->setTranslation(1, 2, 3);
     }},
    {"give nodes the same name", makeNodes,
     [](Things& t) {
         for (const auto& node : t.nodes) node->setName("door");
     }},
    {"find nodes by their names", makeNodes,
     [](Things& t) {
         // The names are those the nodes got when they were made. The search returns a new
         // wrapper, which is freed at once.
         for (const auto& node : t.nodes) delete t.group->searchBelow(node->name());
     }},
    {"walk nodes backwards", makeNodes,
     [](Things& t) {
         // The walk frees the wrapper that it starts from, and the one in t.nodes belongs to
         // Things, so it gets a copy.
         walk(t.nodes.back()->copyWrapper()->asDagNodePtr(), [](auto& n) { return n.prevNode(); });
     }},
    {"box of a group, after each change", makeCurves,
     [](Things& t) {
         double box[6];
         // Asks for the box after every move, so the work can't be put off and done once at the
         // end. Adding up all children each time would show as a cost that grows with their
         // number.
         for (const auto& node : t.nodes) {
             node->setTranslation(1, 2, 3);
             VoDagNodeExt::getBoundingBox(t.group.get(), box);
         }
     }},
    {"copy a group", makeNodes, [](Things& t) { t.nodes.emplace_back(t.group->copyObject()); }},
    {"nodes into each other", nothing,
     [](Things& t) {
         for (int i = 0; i < t.count; ++i) {
             t.nodes.push_back(newGroup());
             // Each group goes into the one before, so the tree gets as deep as there are nodes,
             // and whatever descends by recursion is tried as well.
             if (i) t.nodes[i - 1]->asGroupNodePtr()->addChildNode(t.nodes[i].get());
         }
     }},

    // ---- Instances
    {"instance a node", nothing, makeInstances},
    {"instance a node, one by one", makeInstances,
     [](Things& t) {
         VoDagNode::VoCopyOptions options;
         options.setInstanceCopy(true);
         // One call for each instance, added to those that makeInstances made with a single call.
         for (int i = 0; i < t.count; ++i) t.nodes.emplace_back(t.nodes[0]->copyObject(&options));
     }},
    {"move instances", makeInstances,
     [](Things& t) {
         for (const auto& node : t.nodes) node->setTranslation(1, 2, 3);
     }},
    {"delete instances", makeInstances, deleteNodes},
    {"delete instances from the last", makeInstances,
     [](Things& t) {
         for (auto node = t.nodes.rbegin(); node != t.nodes.rend(); ++node) (*node)->deleteObject();
     }},
    {"walk instances", makeInstances,
     [](Things& t) {
         for (const auto& node : t.nodes)
             if (const VoGroupNode* group = node->asGroupNodePtr()) delete group->nextInstance();
     }},
    {"expand instances", makeInstances, [](Things& t) { VoDagNodeExt::expandInstances(t.group.get()); }},
    {"fill a group with instances", makeInstances,
     [](Things& t) {
         // The children go below one instance, whose contents the others share, so each of them
         // may have to hear of the change.
         for (int i = 0; i < t.count; ++i) {
             const Own<VoGroupNode> child = newGroup();
             t.nodes[0]->asGroupNodePtr()->addChildNode(child.get());
         }
     }},
    {"empty a group with instances",
     [](Things& t) {
         makeInstances(t);
         // The children are kept in t.all and the instances in t.nodes, so deleteAll empties the
         // group and leaves the instances alone.
         for (int i = 0; i < t.count; ++i) {
             t.all.push_back(newGroup());
             t.nodes[0]->asGroupNodePtr()->addChildNode(t.all.back()->asDagNodePtr());
         }
     },
     deleteAll},

    // ---- Layers and categories
    {"make layers", nothing, makeAll<VoLayer>, 60'000},
    {"delete layers", makeAll<VoLayer>, deleteAll, 60'000},
    {"walk layers", makeAll<VoLayer>,
     [](Things&) { walk(VoUniverse::firstLayer(), [](auto& l) { return VoUniverse::nextLayer(&l); }); },
     60'000},
    {"nodes to a layer each",
     [](Things& t) {
         makeNodes(t);
         makeAll<VoLayer>(t);
     },
     [](Things& t) {
         // Node and layer are paired by their place, which works because the preparation makes
         // equally many of both.
         for (int i = 0; i < t.count; ++i) t.nodes[i]->setLayer(t.all[i]->asLayerPtr());
     },
     60'000},
    {"delete layers with a node each",
     [](Things& t) {
         makeNodes(t);
         makeAll<VoLayer>(t);
         for (int i = 0; i < t.count; ++i) t.nodes[i]->setLayer(t.all[i]->asLayerPtr());
     },
     deleteAll, 60'000},
    {"delete a layer's nodes",
     [](Things& t) {
         makeNodes(t);
         // Here one layer holds every node, the opposite of the row before.
         for (auto* layer = makeOne<VoLayer>(t); const auto& node : t.nodes) node->setLayer(layer);
     },
     deleteNodes},
    {"make categories", nothing, makeAll<VoCategory>},
    {"delete categories", makeAll<VoCategory>, deleteAll},
    {"walk categories", makeAll<VoCategory>,
     [](Things&) {
         walk(VoUniverse::firstCategory(), [](auto& c) { return VoUniverse::nextCategory(&c); });
     }},
    {"layers into a category", makeAll<VoLayer>,
     [](Things& t) {
         // Members are named by the layer's number and not by its wrapper.
         for (auto* category = makeOne<VoCategory>(t); const auto& layer : t.all)
             category->addMember(layer->asLayerPtr()->number());
     },
     60'000},

    // ---- Sets
    {"make sets", nothing, makeAll<VoSet>},
    {"delete sets", makeAll<VoSet>, deleteAll},
    {"walk sets", makeAll<VoSet>,
     [](Things&) { walk(VoUniverse::firstSet(), [](auto& s) { return s.nextSet(); }); }},
    {"nodes into a set", makeNodes,
     [](Things& t) {
         for (auto* set = makeOne<VoSet>(t); const auto& node : t.nodes) node->addToSet(set);
     }},
    {"walk members of a set", makeSetMembers,
     [](Things& t) { walk(t.one->asSetPtr()->firstMember(), [](auto& m) { return m.nextSetMember(); }); }},
    {"ask members of a set", makeSetMembers,
     [](Things& t) {
         // The answer is a wrapper for the membership, or null; deleting either is fine.
         for (const auto& node : t.nodes) delete node->isSetMember(t.one->asSetPtr());
     }},
    {"nodes out of a set", makeSetMembers,
     [](Things& t) {
         for (const auto& node : t.nodes) node->removeFromSet(t.one->asSetPtr());
     }},
    {"delete members of a set", makeSetMembers, deleteNodes},
    {"delete a set", makeSetMembers, deleteOne},
    {"a node into sets",
     [](Things& t) {
         // The other way round from the rows above: one node that is in many sets.
         makeAll<VoSet>(t);
         t.group = newGroup();
     },
     [](Things& t) {
         for (const auto& set : t.all) t.group->addToSet(set->asSetPtr());
     }},

    // ---- Clusters
    {"make clusters", nothing, makeAll<VoCluster>},
    {"delete clusters", makeAll<VoCluster>, deleteAll},
    {"nodes into a cluster", makeNodes,
     [](Things& t) {
         for (auto* cluster = makeOne<VoCluster>(t); const auto& node : t.nodes)
             node->addToCluster(cluster, 50);
     }},
    {"walk members of a cluster", makeClusterMembers,
     [](Things& t) {
         walk(t.one->asClusterPtr()->firstMember(), [](auto& m) { return m.nextClusterMember(); });
     }},
    {"nodes out of a cluster", makeClusterMembers,
     [](Things& t) {
         for (const auto& node : t.nodes) node->removeFromCluster(t.one->asClusterPtr());
     }},
    {"move a cluster", makeClusterMembers,
     [](Things& t) { Own<VoClusterNode>(t.one->asClusterPtr()->clusterNode())->setTranslation(1, 2, 3); }},
    {"delete a cluster", makeClusterMembers, deleteOne},
    {"a node into clusters",
     [](Things& t) {
         makeAll<VoCluster>(t);
         t.group = newGroup();
     },
     [](Things& t) {
         for (const auto& cluster : t.all) t.group->addToCluster(cluster->asClusterPtr(), 50);
     },
     2'000},

    // ---- Looks
    {"make shaders", nothing, makeAll<VoShader>},
    {"delete shaders", makeAll<VoShader>, deleteAll},
    {"give shaders the same name", makeAll<VoShader>,
     [](Things& t) {
         for (const auto& shader : t.all) shader->setName("paint");
     }},
    {"walk shaders", makeAll<VoShader>,
     [](Things&) { walk(VoUniverse::firstShader(), [](auto& s) { return VoUniverse::nextShader(&s); }); }},
    {"shaders into a layered one", makeAll<VoShader>,
     [](Things& t) {
         for (auto* layered = makeOne<VoLayeredShader>(t); const auto& shader : t.all)
             layered->addShader(shader->asShaderPtr());
     }},
    {"equal shaders of two stages", makeEqualShaders, [](Things&) { VoUniverse::mergeStage("other"); },
     10'000},
    {"make lights", nothing, makeAll<VoPointLight>},
    {"delete lights", makeAll<VoPointLight>, deleteAll},
    {"link nodes to a light", makeNodes,
     [](Things& t) {
         for (auto* light = makeOne<VoPointLight>(t); const auto& node : t.nodes)
             light->linkObjectToLight(node.get());
     }},

    // ---- Animation
    {"animate nodes by one action", nothing, makeChannels},
    {"delete channels", makeChannels, deleteAll},
    {"walk channels", makeChannels,
     [](Things&) { walk(VoUniverse::firstChannel(), [](auto& c) { return VoUniverse::nextChannel(&c); }); }},
    {"channels of an action", makeChannels,
     [](Things& t) {
         // References are counted from 1, so the last is number t.count.
         for (int i = 1; i <= t.count; ++i) delete t.one->asActionPtr()->channelReference(i);
     }},
    {"delete animated nodes", makeChannels, deleteNodes},
    {"delete an action", makeChannels, deleteOne},
    {"make keys", [](Things& t) { newAction(t); },
     [](Things& t) {
         // Times go up, so keys are added at the end once they are past 10. At 0 and 10 they meet
         // the two keys that newAction has already made.
         for (int i = 0; i < t.count; ++i) t.one->asActionPtr()->asParamActionPtr()->addKeyframe(i, i % 5);
     }},
    {"make keys from the last", [](Things& t) { newAction(t); },
     [](Things& t) {
         // The same times downwards, so a new key goes in front of those added before it.
         for (int i = t.count; i; --i) t.one->asActionPtr()->asParamActionPtr()->addKeyframe(i, i % 5);
     }},
    {"delete keys", makeKeys, deleteAll},
    {"move keys past the others", makeKeys,
     [](Things& t) {
         // The key at 100 goes to -100, then the one at 101 to -101, so each lands in front of
         // every other key, those already moved included.
         for (const auto& key : t.all) key->asKeyframePtr()->setLocation(-key->asKeyframePtr()->location());
     }},
    {"make actions", nothing,
     [](Things& t) {
         for (int i = 0; i < t.count; ++i) {
             newAction(t);
             // Empties t.one for the next turn. Without the move, newAction would drop the wrapper
             // of the action before.
             t.all.push_back(std::move(t.one));
         }
     }},
    {"hold a node at others", makeNodes,
     [](Things& t) {
         for (const auto& node : t.nodes) {
             auto held = std::make_unique<VoPointConstraint>();
             held->create(node.get(), t.group.get());
             t.all.push_back(std::move(held));
         }
     }},

    // ---- Commands, points and windows
    {"make nodes from one by commands", nothing, makeCommands},
    {"delete commands", makeCommands, deleteAll},
    {"move what commands follow", makeCommands, [](Things& t) { t.group->setTranslation(1, 2, 3); }},
    {"delete what commands made", makeCommands, deleteNodes},
    {"make points on a curve", nothing, makePoints},
    {"delete points", makePoints, deleteAll},
    {"walk points", makePoints,
     [](Things&) {
         walk(VoUniverse::firstConstructionEntity(),
              [](auto& e) { return VoUniverse::nextConstructionEntity(&e); });
     }},
    {"delete a curve with points", makePoints, deleteNodes},
    {"make windows", nothing,
     [](Things& t) {
         for (int i = 0; i < t.count; ++i) {
             auto window = std::make_unique<VoWindow>();
             window->create(VoWindow::kWindowTop);
             t.all.push_back(std::move(window));
         }
     },
     2'000},
    {"walk windows",
     [](Things& t) {
         // The wrapper is gone at the end of the statement, but the windows stay and are what the
         // work walks over.
         for (int i = 0; i < t.count; ++i) VoWindow().create(VoWindow::kWindowTop);
     },
     [](Things&) { walk(VoUniverse::firstWindow(), [](auto& w) { return w.next(); }); }, 2'000},

    // ---- Vertices
    {"vertices of a curve by number", makeCurve,
     [](Things& t) {
         for (int i = 0; i < t.count; ++i) delete t.one->asCurvePtr()->getCV(i);
     }},
    {"move vertices", makeCurve,
     [](Things& t) {
         // The condition does the whole work, so the body is empty. A single wrapper is moved on
         // from vertex to vertex, and the loop ends when nextD finds no further one or when a step
         // fails.
         for (Own<VoCurveCV> each(t.one->asCurvePtr()->firstCV());
              each->setUnaffectedPosition(1, 2, 3, 1) == kSuccess && each->nextD() == kSuccess;) {
         }
     },
     10'000},
    {"vertices into a set", makeCurve,
     [](Things& t) {
         VoSet set;
         set.create();
         for (Own<VoCurveCV> each(t.one->asCurvePtr()->firstCV());
              each->addToSet(&set) == kSuccess && each->nextD() == kSuccess;) {
         }
     }},
    {"pick vertices", makeCurve,
     [](Things& t) {
         for (Own<VoCurveCV> each(t.one->asCurvePtr()->firstCV());
              each->pick() == kSuccess && each->nextD() == kSuccess;) {
         }
     }},
    {"insert knots", makeCurve,
     [](Things& t) {
         // The knots lie at 0, 1, 2 and so on, so this halves each span once, with count - 1
         // insertions.
         for (int i = 0; i + 1 < t.count; ++i) t.one->asCurvePtr()->insert(i + 0.5);
     },
     1'000},
    {"draw a curve point by point",
     [](Things& t) {
         // Appending needs a curve to begin with, and two points are the fewest for degree 1.
         t.nodes.push_back(newCurve(2));
         t.one.reset(t.nodes[0]->asCurveNodePtr()->curve());
     },
     [](Things& t) {
         for (int i = 0; i < t.count; ++i) {
             const double point[] = {double(i), double(i % 7), 0, 1};
             t.one->asCurvePtr()->append(point, kEditPoint);
         }
     },
     1'000},
    {"vertices of polygons, one by one", nothing,
     [](Things& t) {
         VoPolyset polyset;
         polyset.create();
         for (int i = 0; i < t.count; ++i) {
             polyset.newVertex(i, i % 7, 0);
             // A strip in which each vertex from the third on closes a triangle with the two
             // before it. The vertex has to be added first, because the triangle names it by
             // number.
             const int triangle[] = {i, i - 1, i - 2};
             if (i >= 2) Own<VoPolygon>(polyset.polygon(polyset.newPolygon()))->addVertices(3, triangle);
         }
     }},

    // ---- Faces and shells
    {"faces onto a node", nothing, makeFaces},
    {"faces off a node", makeFaces,
     [](Things& t) {
         for (const auto& face : t.all) t.nodes[0]->asFaceNodePtr()->removeFace(face->asFacePtr());
     }},
    {"walk faces of a node", makeFaces,
     [](Things& t) { walk(t.nodes[0]->asFaceNodePtr()->firstFace(), [](auto& f) { return f.nextFace(); }); }},
    {"cut holes into a sheet", drawHoles,
     [](Things& t) {
         // Gathers plain pointers for trim, which takes an array. The wrappers stay in t.all, and
         // there are exactly t.count of them.
         std::vector<const VoCurveOnSurface*> curves;
         for (const auto& curve : t.all) curves.push_back(curve->asCurveOnSurfacePtr());
         t.one->asSurfacePtr()->trim(t.count, curves.data());
     },
     10'000},
    {"regions into a shell", makeRegion, growShell},
    {"walk regions of a shell",
     [](Things& t) {
         makeRegion(t);
         growShell(t);
     },
     [](Things& t) { walk(t.one->asShellPtr()->firstTrimRegion(), [](auto& r) { return r.nextRegion(); }); }},

    // ---- Picks
    {"pick nodes", makeNodes,
     [](Things& t) {
         for (const auto& node : t.nodes) node->pick();
     }},
    {"unpick nodes",
     [](Things& t) {
         makeNodes(t);
         // Done in the preparation, so the time covers the unpicking alone.
         for (const auto& node : t.nodes) node->pick();
     },
     [](Things& t) {
         for (const auto& node : t.nodes) node->unpick();
     }},
};

// ---- Measuring

/// A scene of its own for each row.
class Stage {
 public:
    // The library has to be initialized before a stage can be made.
    Stage() {
        const char* name = nullptr;
        VoUniverse::initialize();
        VoUniverse::createNewStage("growth", name);
    }
    ~Stage() { VoUniverse::deleteStage(nullptr); }
};

void measure(benchmark::State& state, const Row& row) {
    const auto count = static_cast<int>(state.range(0));
    // Uses the steady clock, because the clock of the day can be set back in between.
    const auto secondsOf = [](auto work) {
        const auto start = std::chrono::steady_clock::now();
        work();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    const auto note = [&](const char* what, auto work) {
        // Microseconds for one thing: 0.05 seconds for 100,000 things are 0.5.
        state.counters[what] = 1e6 * secondsOf(work) / count;
    };
    for (auto _ : state) {
        // Declared before the things, so it is destroyed after them and no wrapper outlives its
        // stage.
        const Stage stage;
        Things things;
        things.count = count;
        row.prepare(things);
        // Forgets the preparation, so that the undo below takes back the row's work and nothing
        // more.
        VoUndo::clear();
        state.SetIterationTime(secondsOf([&] {
            // Gathers everything the work does into one step, so a single undo takes it all back.
            // It closes at the end of the lambda, so closing it counts as part of the time.
            const VoUndoStep step(row.what);
            row.work(things);
        }));
        // Undo, redo and clearing have to stay in this order: redo needs something undone, and it
        // brings back the full scene that the clearing is to be measured on.
        note("us to undo", [] { VoUndo::undo(); });
        note("us to redo", [] { VoUndo::redo(); });
        VoUndo::clear();
        // Frees the wrappers before the scene is cleared, so that this isn't counted in the time
        // to clear. The history is emptied just before for the same reason.
        things = Things();
        note("us to clear", [] { VoUniverse::deleteAll(); });
    }
    // Together with the manual time this gives the rate of single things, and there is one
    // iteration, so `count` is the total.
    state.SetItemsProcessed(count);
}

// Registers the rows before main, after `rows` above has been set up. The lambda keeps a reference
// to its row, which is fine because the table lives as long as the program. One iteration is
// enough, as its work already repeats many times, and manual time makes the library use what
// SetIterationTime gets.
[[maybe_unused]] const bool areRegistered = [] {
    for (const Row& row : rows)
        benchmark::RegisterBenchmark(row.what, [&row](benchmark::State& state) { measure(state, row); })
            ->Arg(row.most / 10)
            ->Arg(row.most)
            ->Iterations(1)
            ->UseManualTime();
    return true;
}();

}  // namespace
