/*
 * Runs randomly drawn actions on the scene and checks that the scene, the wrappers that a program
 * holds and the shapes kept for drawing still agree. act() draws one entry from a list of actions
 * and travel() moves through the undo history, both from one seeded generator, so a seed stands
 * for a sequence of draws. check() compares the raw nodes with what a program finds through the
 * interface, drops wrappers that are no longer valid, and only then reads those that remain. It
 * ends by filling up m_nodes from its walk, so the next actions have something to work on. When
 * tracing is on, the scene is also checked after each outermost action.
 */
#include "program.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <set>

#include "../scene/scene.h"
#include "api/core/friend.h"
#include "base/os/files.h"
#include "base/uuid.h"
#include "display/views/drawable.h"
#include "geometry/meshes/shown.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/places/bounding_boxes.h"
#include "scene/shapes/geometry.h"
#include "scene/symmetry/check.h"
#include "universe/universe.h"
#include "vorel/VoBlendCurve.h"
#include "vorel/VoBlendPoint.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoPolygon.h"
#include "vorel/VoPolysetVertex.h"
#include "vorel/VoSet.h"
#include "vorel/VoSetMember.h"
#include "vorel/VoSurfaceCV.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoToolMetaData.h"
#include "vorel/VoTrimBoundary.h"
#include "vorel/VoTrimCurve.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"

// The folder gets a fresh identifier for a name, so programs that run side by side don't share
// files. The seed decides the draws but not this name.
Program::Program(unsigned seed)
    : m_random(seed),
      m_folder(qxOS::GetTemporaryDirectory() + "/vorel-" + qxOS::Uuid::generate().asString()) {
    std::filesystem::create_directory(m_folder);
}
Program::~Program() {
    std::filesystem::remove_all(m_folder);
}

namespace {

// A failed ASSERT returns from this function only: the first number that isn't finite ends the
// loop, and the caller goes on.
template <class Numbers>
void expectFinite(const Numbers& numbers, const char* what) {
    for (const double number : numbers) ASSERT_TRUE(std::isfinite(number)) << what;
}

// Gathers a node, its later siblings and everything below them. A node left out as a reflection
// still has its children visited.
void collect(const Dag_node* first, std::set<const Dag_node*>& nodes) {
    for (const Dag_node* node = first; node; node = node->next) {
        if (!DAG_get_symmetric(node)) nodes.insert(node);  // pairs are seen as what they reflect
        if (const Dag_node* child = DAG_get_first_child(node)) collect(child, nodes);
    }
}

/// What a program finds on its way through the scene.
void walk(std::unique_ptr<VoDagNode> node, std::vector<std::unique_ptr<VoDagNode>>& found) {
    while (node) {
        // The next node is fetched before this one is moved away, as node is empty afterwards.
        // Children are put in before their group: a group G of A and B, followed by C, gives A, B,
        // G, C.
        std::unique_ptr<VoDagNode> next(node->nextNode());
        if (const VoGroupNode* group = node->asGroupNodePtr())
            walk(std::unique_ptr<VoDagNode>(group->childNode()), found);
        found.push_back(std::move(node));
        node = std::move(next);
    }
}

/// Reads what it can. Whoever kept a record that is gone is found by the sanitizers here.
void read(VoObject& part) {
    part.name();
    // Starts as zeros, so the check at the end also passes for kinds of parts that write no
    // position. The names below are references into this array, so whatever is written to x, y, z
    // or w is checked there.
    std::array<double, 4> point{};
    auto& [x, y, z, w] = point;
    if (const VoCurve* curve = part.asCurvePtr()) {
        const std::unique_ptr<VoCurveNode> node(curve->curveNode());
        // A negative count would turn into a huge size, so it is raised to 0 and gives an empty
        // buffer.
        std::vector<std::array<double, 4>> points(std::max(curve->numberOfCVsInclMultiples(), 0));
        curve->CVsUnaffectedPositionInclMultiples(reinterpret_cast<double(*)[4]>(points.data()));
        for (const auto& row : points) expectFinite(row, "vertex of a curve");
    } else if (const VoSurface* surface = part.asSurfacePtr()) {
        const std::unique_ptr<VoSurfaceNode> node(surface->surfaceNode());
        // Each count is limited by itself and not their product, since two negative counts would
        // multiply to a positive size: -1 times -1 is 1.
        std::vector<std::array<double, 4>> points(std::max(surface->uNumberOfCVsInclMultiples(), 0) *
                                                  std::max(surface->vNumberOfCVsInclMultiples(), 0));
        surface->CVsUnaffectedPositionInclMultiples(reinterpret_cast<double(*)[4]>(points.data()));
        for (const auto& row : points) expectFinite(row, "vertex of a surface");
    } else if (const VoCurveCV* vertex = part.asCurveCVPtr()) {
        vertex->index();
        vertex->worldPosition(x, y, z, w);
    } else if (const VoSurfaceCV* vertex = part.asSurfaceCVPtr()) {
        vertex->uIndex();
        vertex->worldPosition(x, y, z, w);
    } else if (const VoTrimRegion* region = part.asTrimRegionPtr()) {
        const std::unique_ptr<VoDagNode> node(region->parentDagNode());
        const std::unique_ptr<VoTrimRegion> next(region->nextRegion());
    } else if (const VoTrimBoundary* boundary = part.asTrimBoundaryPtr()) {
        const std::unique_ptr<VoTrimRegion> region(boundary->parentRegion());
    } else if (const VoTrimCurve* edge = part.asTrimCurvePtr()) {
        const std::unique_ptr<VoTrimBoundary> boundary(edge->parentBoundary());
        const std::unique_ptr<VoTrimCurve> next(edge->nextCurve());
        edge->numberOfCVs();
    } else if (const VoPolysetVertex* vertex = part.asPolysetVertexPtr()) {
        vertex->index();
        vertex->worldPosition(x, y, z);
    } else if (const VoPolygon* polygon = part.asPolygonPtr()) {
        polygon->index();
        polygon->normal(x, y, z);
    } else if (const VoSetMember* member = part.asSetMemberPtr()) {
        const std::unique_ptr<VoObject> object(member->object());
        const std::unique_ptr<VoSet> set(member->set());
        const std::unique_ptr<VoSetMember> next(member->nextSetMember());
        EXPECT_TRUE(VoIsValid(object.get()) && VoIsValid(set.get())) << "a member of nothing";
    } else if (const VoBlendCurve* blend = part.asBlendCurvePtr()) {
        const std::unique_ptr<VoCurveNode> node(blend->curveNode());
        for (int i = 0; i < blend->numberOfPoints(); ++i) {
            const std::unique_ptr<VoBlendPoint> each(blend->getPoint(i));
            // The object comes back through the reference and belongs to the caller, hence the
            // delete below. Null is allowed and means that the point is attached to nothing.
            VoObject* ground = nullptr;
            each->attachedTo(ground, x, y);
            EXPECT_TRUE(!ground || VoIsValid(ground)) << "a blend point on nothing";
            delete ground;
            each->tangent(x, y, z);
            // Asked last, because attachedTo() and tangent() write to the same variables; the
            // check that follows sees the point's own position.
            each->point(x, y, z);
            expectFinite(point, "blend point");
        }
    } else if (const VoToolMetaData* notes = part.asToolMetaDataPtr()) {
        // Asks for the last label; notes without items are asked for label -1.
        notes->itemLabel(notes->numItems() - 1);
    }
    expectFinite(point, "position of a part");
}

}  // namespace

// Checks who holds what: no two nodes share a record or a surface, each record points back to its
// node, and a wrapper that calls itself valid stands for a node in the scene. A failure ends this
// function but not check(), which goes on.
void Program::checkNodes() {
    scene_test::checkScene();
    std::set<const Dag_node*> there;
    collect(VO_getWorld(), there);
    std::map<const void*, const Dag_node*> holders;
    for (const Dag_node* node : there)
        if (DAG_get_spline_surface(node)) {
            // emplace() leaves an earlier entry alone and returns it, so if two nodes share a
            // record, the second one fails here and the message can name both.
            const auto [at, isNew] = holders.emplace(node->down, node);
            ASSERT_TRUE(isNew) << at->second->name << " and " << node->name << " hold the same";
            ASSERT_EQ(DAG_get_spline_surface(node)->node, node);
            if (const zq_surface* surface = DAG_get_zq_surface(node)) {
                // Surfaces go into the same map as records, by address. Nodes with records of
                // their own could still share a surface, and then an edit of one would alter the
                // other.
                const auto [other, isOwn] = holders.emplace(surface, node);
                ASSERT_TRUE(isOwn) << other->second->name << " and " << node->name << " change together";
            }
        }
    for (const auto& node : m_nodes) {
        // collect() leaves out reflections, so a valid wrapper of one would fail here too.
        const bool isThere = there.contains(VoFriend::getDagNode(node.get()));
        ASSERT_TRUE(isThere || !VoIsValid(node.get()))
            << "a wrapper of a node that is gone: " << node->name();
    }
}

namespace {

/// Whatever has been done, and whoever asks in the middle of it: boxes are those that would be computed anew.
void expectBoxOfNow(VoDagNode& node) {
    if (!MO_bbox_update(VoFriend::getDagNode(&node))) return;  // cameras and lights have none
    double box[6];
    // This is the box that programs are given, minimum first and maximum from index 3. The one it
    // is compared with comes from an MO_KeptBoxes made on the spot, which can't hold anything from
    // before. They have to match exactly, without tolerance.
    ASSERT_EQ(VoDagNodeExt::getBoundingBox(&node, box), kSuccess);
    const auto now =
        MO_KeptBoxes(MO_BOX_JOINTS_AND_TEXTURES | MO_BOX_HIDDEN).find(VoFriend::getDagNode(&node));
    if (!now.hasBox || !MO_bbox_update(VoFriend::getDagNode(&node))) return;  // those of lights aren't told
    EXPECT_TRUE(std::equal(box, box + 3, now.box.min) && std::equal(box + 3, box + 6, now.box.max))
        << "the box of a former shape";
}

/// The same for lines, which stay with a shape until it changes.
void expectLinesOfNow(const Dag_node* node) {
    const auto same = [](const qxTess::Lines& a, const qxTess::Lines& b) {
        return a.points == b.points && a.ends == b.ends && a.faceEnds == b.faceEnds;
    };
    for (Spline_surface* record = DAG_get_spline_surface(node); record; record = record->next) {
        // The lines have to be fetched before drawCache is reset: the other way round both would
        // be new, and an outdated one would go unnoticed. The curves are held by shared pointers
        // and so outlive the reset.
        const auto lines = MO_shown_lines(record);
        std::vector<std::shared_ptr<const MO_CurveLines>> curves;
        for (auto* cos = record->curvesOnSurface; cos; cos = cos->next) curves.push_back(MO_shown_curve(cos));
        record->drawCache.reset();
        const auto now = MO_shown_lines(record);
        // Both have to be missing or both present; contents are compared only in the second case,
        // so null is never dereferenced.
        EXPECT_TRUE(!lines == !now && (!now || same(*lines, *now)))
            << "lines of a former shape: " << node->name;
        size_t i = 0;
        // Goes through the list in the same order as above, so that i finds the earlier version of
        // the same curve.
        for (auto* cos = record->curvesOnSurface; cos; cos = cos->next, ++i) {
            const auto curve = MO_shown_curve(cos);
            EXPECT_TRUE(!curves[i] == !curve && (!curve || (same(curves[i]->lines, curve->lines) &&
                                                            curves[i]->editPoints == curve->editPoints)))
                << "a former curve on " << node->name;
        }
    }
}

}  // namespace

// Meant to be called between actions. It alters what the program holds: invalid wrappers are
// dropped from both lists, and nodes found on the way may be added.
void Program::check() {
    checkNodes();

    std::set<const Dag_node*> there, seen;
    collect(VO_getWorld(), there);
    for (const Dag_node* node : there) EXPECT_EQ(MO_symm_check_node(node), 0) << "half a reflection";
    // The root isn't among the nodes that a program meets on its walk, so it must go before the
    // two sets are compared. The check for reflections above still includes it.
    there.erase(VO_getWorld());
    std::erase_if(
        there, [](const Dag_node* node) { return !DI_is_node_drawable(node); });  // stored scenes have some
    for (const Dag_node* node : there) expectLinesOfNow(node);
    std::vector<std::unique_ptr<VoDagNode>> found;
    walk(std::unique_ptr<VoDagNode>(VoUniverse::firstDagNode()), found);
    for (const auto& node : found) seen.insert(VoFriend::getDagNode(node.get()));
    EXPECT_EQ(seen, there) << "programs see other nodes than there are";

    // Comes before the loops below, which expect success from every wrapper that is left.
    std::erase_if(m_nodes, [](const auto& node) { return !VoIsValid(node.get()); });
    std::erase_if(m_parts, [](const auto& part) { return !VoIsValid(part.get()); });
    for (const auto& node : m_nodes) {
        double matrix[4][4];
        ASSERT_EQ(node->globalTransformationMatrix(matrix), kSuccess);
        for (const auto& row : matrix) expectFinite(row, "matrix");
        expectBoxOfNow(*node);
    }
    for (const auto& part : m_parts) read(*part);

    // Undo and redo leave few of the wrappers that the program was given: it goes on with what it finds.
    while (m_nodes.size() < 20 && !found.empty()) {
        // The drawn wrapper is swapped to the end and taken from there, so none is taken twice and
        // nothing else moves. With 17 nodes left and 40 found, three are added. One of them may be
        // a second wrapper of a node that is already held.
        std::swap(found[below(found.size())], found.back());
        m_nodes.push_back(std::move(found.back()));
        found.pop_back();
    }
}

std::vector<std::array<double, 4>> Program::points(int count) {
    std::vector<std::array<double, 4>> points(count);
    // The fourth number is the weight; with 1 the other three are plain coordinates.
    for (auto& row : points) row = {number(), number(), number(), 1};
    return points;
}

void Program::show(VoCurve& curve) {
    auto node = std::make_unique<VoCurveNode>();
    // Once the node is created, the program keeps the node and reaches the curve through it. If
    // that fails, nothing would hold the curve any longer, so it is deleted here.
    if (node->create(&curve) == kSuccess)
        keep(node.release());
    else
        curve.deleteObject();
}

void Program::show(VoSurface& surface) {
    auto node = std::make_unique<VoSurfaceNode>();
    if (node->create(&surface) == kSuccess)
        keep(node.release());
    else
        surface.deleteObject();
}

// The node stays with the program, while the curve's wrapper is the caller's. Null if the program
// has no curve node.
std::unique_ptr<VoCurve> Program::anyCurve() {
    const auto* node = any(&VoObject::asCurveNodePtr);
    return std::unique_ptr<VoCurve>(node ? node->curve() : nullptr);
}

std::unique_ptr<VoSurface> Program::anySurface() {
    const auto* node = any(&VoObject::asSurfaceNodePtr);
    return std::unique_ptr<VoSurface>(node ? node->surface() : nullptr);
}

// Read once at startup. Only the presence of the variable counts, so an empty value turns tracing
// on as well.
static const bool traces = std::getenv("VOREL_RANDOM_TRACE");

void Program::travel() {
    // Of the draws 0, 1 and 2 only 0 redoes, so programs go back about twice as often as forward.
    const bool back = below(3);
    if (traces) std::fprintf(stderr, back ? "undo\n" : "redo\n");
    back ? VoUndo::undo() : VoUndo::redo();
    if (traces) checkNodes();
}

void Program::act(const std::vector<Action>& actions) {
    const size_t number = below(actions.size());
    if (traces) {
        // The lists are told apart by address, so callers must pass one of these and not a copy. A
        // new list needs an entry here, or its actions run without a line in the trace. The line
        // is printed before the action runs, so after a crash the last one names the action.
        const std::pair<const std::vector<Action>*, const char*> names[] = {{&edits, "edit"},
                                                                            {&lookEdits, "look edit"},
                                                                            {&builtEdits, "built edit"},
                                                                            {&finalActions, "final"},
                                                                            {&finalLooks, "look final"},
                                                                            {&walks, "walk"},
                                                                            {&besides, "beside"},
                                                                            {&cuts, "cut"},
                                                                            {&rebuilds, "rebuild"}};
        for (const auto& [list, name] : names)
            if (list == &actions) std::fprintf(stderr, "%s %zu\n", name, number);
    }
    static int depth = 0;  // in the middle of an action, another stage may be the current one
    ++depth;
    actions[number](*this);
    // Handlers may call act() again while an action runs. The inner call brings depth from 2 back
    // to 1 and checks nothing; the outer one reaches 0 and checks.
    if (--depth == 0 && traces) checkNodes();
}
