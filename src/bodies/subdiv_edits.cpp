/*
 * Renumbers, moves, hands over, splits and cuts down subdivision cages while the face nodes made
 * for them are carried along. The edits of numbers and ownership work on a copy of the cage,
 * collect one SubdivContents for each body concerned plus a SubdivRemapping from old to new
 * numbers, and run both as a single ContentsCommand. The command swaps the contents with those in
 * the bodies and then sends the remapping; undo swaps again and sends the inverse. Whoever holds
 * numbers follows with CagePart::after or CageParts::follow. Deletion edits the cage alone first,
 * lets the surfaces catch up, and then splits and compresses.
 */
#include "bodies/subdiv_edits.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <set>
#include <utility>

#include "application/undo.h"
#include "base/in_order.h"
#include "base/linear/matrix.h"
#include "bodies/cage_parts.h"
#include "bodies/limit_surface.h"
#include "bodies/patchworks.h"
#include "events/events.h"
#include "modelling/cage_shapes.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/graph.h"
#include "scene/layers/assignment.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "system/nesting.h"
#include "universe/universe.h"

using qxGeom::kNone;
using qxHearthBase::TouchedAll;

namespace qxDMD {

// ---- New numbers

Dag_node* SubdivRemapping::findSingleTarget(std::span<const int32_t> v, std::span<const int32_t> e,
                                            std::span<const int32_t> f) const {
    // Null means either that the parts went to different bodies or that no numbers were given, so
    // callers must deal with an empty selection themselves. With targets A, A, B the flag is set
    // at B and stays set whatever follows.
    Dag_node* all = nullptr;
    bool haveParted = false;
    const auto look = [&](const Map& map, std::span<const int32_t> numbers) {
        for (const int32_t number : numbers) {
            Dag_node* target = find(map, number).body;
            haveParted |= all && all != target;
            all = target;
        }
    };
    look(vertices, v);
    look(edges, e);
    look(faces, f);
    return haveParted ? nullptr : all;
}

// Gives one remapping for each target body, since a remapping has a single source. If face 5 of
// this body went to face 0 of B, the result for B holds 0 -> {this body, 5}.
std::vector<SubdivRemapping> SubdivRemapping::inverse() const {
    MapInOrder<Dag_node*, SubdivRemapping> all;
    for (const auto kind : {&SubdivRemapping::vertices, &SubdivRemapping::edges, &SubdivRemapping::faces})
        for (const auto& [number, target] : this->*kind) {
            SubdivRemapping& back = all[target.body];
            back.body = target.body;
            (back.*kind)[target.number] = {body, number};
        }
    // A move has no entries in the maps, so the entry for the body is made here if need be.
    // Without it, undoing a pure move would tell nobody.
    if (moved) all[body].body = body, all[body].moved = moved->inverse();
    std::vector<SubdivRemapping> list;
    for (auto& [target, back] : all) list.push_back(std::move(back));
    return list;
}

// False as well when the node carries no body. Any kind other than vertex or edge is looked up
// among the faces.
bool CagePart::isThere() const {
    const Subdiv* subdiv = Subdiv::get(body);
    if (!subdiv) return false;
    const Subdiv::Cage& cage = subdiv->getControlCage();
    return kind == ITEM_SUBDIV_VERTEX ? cage.hasVertex(number)
           : kind == ITEM_SUBDIV_EDGE ? cage.hasEdge(number)
                                      : cage.hasFace(number);
}
CagePart CagePart::after(const SubdivRemapping& remapping) const {
    if (remapping.body != body) return *this;
    const SubdivRemapping::Map& map = kind == ITEM_SUBDIV_VERTEX ? remapping.vertices
                                      : kind == ITEM_SUBDIV_EDGE ? remapping.edges
                                                                 : remapping.faces;
    const SubdivRemapping::Target target = remapping.find(map, number);
    return {kind, target.body, target.number};
}

// False when the parts have gone to different bodies; nothing has been altered then. The common
// target is found first, because the numbers that it is found by are overwritten below.
bool CageParts::follow(const SubdivRemapping& remapping) {
    if (remapping.body != body) return true;
    // An empty selection has no target to find, and a null from findSingleTarget would look like
    // parts that have separated. It just stays with its body.
    const bool isEmpty = vertices.empty() && edges.empty() && faces.empty();
    Dag_node* target = isEmpty ? body : remapping.findSingleTarget(vertices, edges, faces);
    if (!target) return false;
    body = target;
    for (int32_t& v : vertices) v = remapping.find(remapping.vertices, v).number;
    for (int32_t& e : edges) e = remapping.find(remapping.edges, e).number;
    for (int32_t& f : faces) f = remapping.find(remapping.faces, f).number;
    return true;
}
const void* CageParts::cage() const {
    return Subdiv::get(body);
}

// One complete state of a body: its cage together with the faces listed by that cage's numbers.
// The two have to be exchanged together, as a face is found by its number alone.
struct SubdivContents {
    Dag_node* node;
    Subdiv::Cage cage;
    std::vector<SubdivFaceRef> faces;
    bool isReflected = false;  ///< from one of these states to the other
    uint64_t state = SubdivLimitSurface::nextNumber();
};
void eachRecord(const SubdivContents& contents, const auto& visit) {
    visit(contents.node);
    for (const SubdivFaceRef& face : contents.faces) eachRecord(face, visit);
}
// Just the source is visited here. The commands built below also list each target body among their
// contents, so those nodes are visited there.
void eachRecord(const SubdivRemapping& remapping, const auto& visit) {
    visit(remapping.body);
}

/// Instances have the same parts. Where one hands them over to another, those of others stay what they are.
static void tell(SubdivRemapping remapping) {
    // Taken before the loop at the end, which writes each instance in turn into the remapping.
    Dag_node* const body = remapping.body;
    MSG_send_subdiv_remapping(&remapping);
    const auto isInstance = [first = DAG_get_first_instance(body)](Dag_node* node) {
        return DAG_get_first_instance(node) == first;
    };
    const auto parts = {&remapping.vertices, &remapping.edges, &remapping.faces};
    // A target that is another instance means a handover within the family. Repeating that for the
    // remaining instances would take parts from them that they still have.
    for (const SubdivRemapping::Map* map : parts)
        for (const auto& [number, target] : *map)
            if (target.body != body && isInstance(target.body)) return;
    std::vector<Dag_node*> others;
    for (Dag_node* each = DAG_get_first_instance(body); each; each = each->nextInstance)
        if (each != body) others.push_back(each);
    for (Dag_node* each : others) {
        // Targets are compared with the instance told last, so the source may change only after
        // them. With instances A, B and C, targets on A become B and then the source does; in the
        // next round B becomes C. Targets on unrelated bodies stay.
        for (SubdivRemapping::Map* map : parts)
            for (auto& [number, target] : *map)
                if (target.body == remapping.body) target.body = each;
        remapping.body = each;
        MSG_send_subdiv_remapping(&remapping);
    }
}

/// Cages change their numbers or what they consist of, and the surfaces stay as they are.
class ContentsCommand final : public qxHearthBase::ModelCommand<ContentsCommand> {
 public:
    ContentsCommand(qxUndo::Group* group, std::vector<SubdivContents> all, SubdivRemapping remapping)
        : ModelCommand(group), m_all(this, std::move(all)), m_remapping(this, std::move(remapping)) {}
    // The same exchange serves both directions, since what it takes out of the bodies goes back
    // into the command. The message comes after it, so that receivers already find the new cage.
    bool apply() override {
        exchange();
        if (m_remapping->body) tell(*m_remapping);
        return true;
    }
    bool undo() override {
        exchange();
        for (const SubdivRemapping& back : m_remapping->inverse()) tell(back);
        return true;
    }
    // A cage counts with what it doesn't share with the one now in the body. The 32 bytes for each
    // remapped number are an estimate.
    size_t getNumBytesUsed() const override {
        size_t bytes = sizeof(*this);
        for (const SubdivContents& each : *m_all) {
            const Subdiv* body = Subdiv::get(each.node);
            bytes += each.faces.size() * sizeof(SubdivFaceRef);
            if (body) bytes += each.cage.bytesBeside(body->getControlCage());
        }
        return bytes +
               32 * (m_remapping->vertices.size() + m_remapping->edges.size() + m_remapping->faces.size());
    }

 private:
    void exchange() {
        // Works on a copy and puts it back as a whole, because the faces that the command holds
        // afterwards are those the bodies had before.
        std::vector<SubdivContents> all = *m_all;
        for (SubdivContents& each : all)
            if (Subdiv* body = Subdiv::get(each.node)) {
                std::swap(body->m_cage, each.cage);
                std::swap(body->m_faces, each.faces);
                body->m_limit->takeOver(body->m_cage, each.state);
                for (Subdiv* instance : body->instances()) instance->cageChanged.send();
                // A face may have come from another body or another number, so whoever receives it
                // writes both anew. Empty places in the list are left alone.
                for (size_t i = 0; i < body->m_faces.size(); ++i)
                    if (SubdivFace* face = body->m_faces[i].get()) face->body = body, face->id = int32_t(i);
                if (each.isReflected) body->eachFace(turn);
            }
        m_all = {this, std::move(all)};
    }

    /// Corners follow each other the other way round. A reflected surface has got a mark for its outer side, but parameters that tell it
    /// as well.
    static void turn(SubdivFace& face) {
        // The first corner keeps its place: patches 0, 1, 2, 3 become 0, 3, 2, 1. Doing it twice
        // restores the order, which is why undo needs no turn of its own. A single patch has
        // nothing to reverse and is just flipped.
        std::reverse(face.patches.begin() + 1, face.patches.end());
        for (Dag_node* patch : face.patches) DAG_flip_surface_orientation(patch);
    }

    TouchedAll<std::vector<SubdivContents>> m_all;
    TouchedAll<SubdivRemapping> m_remapping;
};

namespace {

std::vector<SubdivFaceRef> facesOf(const Subdiv& body) {
    // One place for each number up to the cage's end; gaps and faces without a surface are null.
    // Callers index it with cage numbers.
    std::vector<SubdivFaceRef> faces(size_t(body.getControlCage().faceEnd()));
    for (size_t f = 0; f < faces.size(); ++f) faces[f] = body.faceRef(int32_t(f));
    return faces;
}

/// Notes the numbers that have changed. False when none has. Those of removed parts come behind all others: whoever still holds one gets
/// hold of no other part, and an undo gives it back.
bool note(SubdivRemapping::Map& map, const std::vector<int32_t>& to, Dag_node* body) {
    // The first number behind the parts that remain. For {0, none, 1} it is 3 - 1 = 2, so part 1
    // becomes 2 and part 2 becomes 1. No number is given twice, and the inverse can tell them
    // apart.
    int32_t gone = int32_t(to.size()) - int32_t(std::ranges::count(to, kNone));
    bool hasChanged = false;
    for (size_t i = 0; i < to.size(); ++i) {
        const int32_t number = to[i] == kNone ? gone++ : to[i];
        // Compares with the raw entry rather than with the number given out. In {0, 1, none} the
        // removed part gets number 2, which it had already, so the map stays empty; yet the cage
        // has changed and the command must run.
        hasChanged |= to[i] != int32_t(i);
        if (number != int32_t(i)) map[int32_t(i)] = {body, number};
    }
    return hasChanged;
}

}  // namespace

void moveForeignNodesToWorld(Subdiv& body) {
    // Collected first and moved afterwards, since the loop below takes nodes out of the very
    // branch that is being walked here. Groups stay where they are.
    std::vector<Dag_node*> foreign;
    DAG_for_each_below(body.dagNode(), [&](Dag_node* node) {
        if (!DAG_is_group_type(node) && !SubdivPatch::get(node)) foreign.push_back(node);
    });
    DAG_allow_symmetry_layer_callback(false);
    for (Dag_node* node : foreign) {
        // The place in the world has to be read while the node still hangs below the body. It
        // becomes the node's own transform once it is out, so that it doesn't jump.
        const qxLinear::AffineMatrix place = MO_true_global_affine(node, true);
        DAG_allow_symmetry_at_leaf(node, false);
        DAG_prune_node(node);
        MO_set_transform_from_affine(place, node);
        DAG_insert_beside(VO_getWorld(), node);
        DAG_allow_symmetry_at_leaf(node, true);
    }
    DAG_allow_symmetry_layer_callback(true);
}

bool followSubdiv(const Dag_node* original, Dag_node* copy) {
    const Subdiv* from = Subdiv::get(original);
    Subdiv* to = Subdiv::get(copy);
    if (!from || !to) return false;
    // An equal cage isn't set again, which spares an undo step and a round of updates for nothing.
    if (!(from->getControlCage() == to->getControlCage())) to->setControlCage(from->getControlCage());
    to->setSymmetry(from->symmetry());
    return true;
}

void moveCage(Subdiv& instance, const qxLinear::AffineMatrix& matrix) {
    Subdiv& body = instance.keeper();
    const qxHearthBase::RecordsStay stay;
    SubdivContents moved{body.dagNode(), body.getControlCage(), facesOf(body)};
    moved.isReflected = qxDGD::placeCage(moved.cage, matrix);
    // Done before the command, while the body still has its former cage. The flag in the contents
    // makes the command turn the patches, on undo too.
    if (moved.isReflected) body.getLimitSurface().exchangeParameters();
    std::vector<SubdivContents> all;
    all.push_back(std::move(moved));
    SubdivRemapping remapping;
    // No numbers are noted, as a move keeps them; receivers get just the matrix, and its inverse
    // on undo.
    remapping.body = body.dagNode();
    remapping.moved = matrix;
    qxHearthBase::runCommand<ContentsCommand>(std::move(all), std::move(remapping));
}

/// One without surfaces of its own.
static Subdiv* heirOf(const Subdiv& body) {
    // Null for a node without a body, for a body that has faces already, and for one that is
    // deleted or about to be. Having faces also rules out the body that is looking for an heir.
    const auto bodyOn = [&](Dag_node* node) -> Subdiv* {
        Subdiv* const its = Subdiv::get(node);
        bool hasFaces = false;
        if (its) its->eachFace([&](const SubdivFace&) { hasFaces = true; });
        return hasFaces || DAG_test_state(node, DAG_STATE_DOOMED | DAG_STATE_DELETED) ? nullptr : its;
    };
    Subdiv* heir = nullptr;
    // The search starts from where the face nodes hang now, which needn't be below their body any
    // more. For each of them the parent and its instances are tried, and the first body that fits
    // ends it.
    body.eachFace([&](const SubdivFace& face) {
        Dag_node* const above = DAG_get_parent(face.node);
        if (heir || !above || DAG_test_state(face.node, DAG_STATE_DELETED)) return;
        for (Dag_node* each = DAG_get_first_instance(above); each && !heir; each = each->nextInstance)
            heir = bodyOn(each);
    });
    return heir;
}

void passSubdiv(Subdiv& body) {
    Subdiv* const heir = heirOf(body);
    // Faces are handed over by number, so the surfaces must match the cage before anything moves.
    // Without an heir nothing happens.
    if (!heir || !body.update()) return;
    const Subdiv::Cage& cage = body.getControlCage();
    Dag_node *const from = body.dagNode(), *const to = heir->dagNode();
    SubdivRemapping remapping;
    remapping.body = from;
    // Numbers stay the same and just the body changes. Gaps below the end get an entry too, which
    // does no harm as no part has that number.
    for (int32_t v = 0; v < cage.vertexEnd(); ++v) remapping.vertices[v] = {to, v};
    for (int32_t e = 0; e < cage.edgeEnd(); ++e) remapping.edges[e] = {to, e};
    for (int32_t f = 0; f < cage.faceEnd(); ++f) remapping.faces[f] = {to, f};
    std::vector<SubdivContents> all;
    // The former owner keeps its cage but gives up its faces, while the heir gets both. With faces
    // in two lists, two bodies would claim the same nodes.
    all.push_back({from, cage, {}});
    all.push_back({to, cage, facesOf(body)});
    // Symmetry and trims are copied before the faces change hands and set on the heir after it has
    // them.
    const SubdivSymmetry symmetry = body.symmetry();
    const MsfTrimInfo trims = MultiSurface::find(from)->getTrimInfo();
    qxHearthBase::runCommand<ContentsCommand>(std::move(all), std::move(remapping));
    heir->setSymmetry(symmetry);
    MultiSurface::find(to)->setTrimInfo(trims);
}

void compressSubdiv(Subdiv& instance) {
    Subdiv& body = instance.keeper();
    if (!body.update()) return;
    Subdiv::Cage cage = body.getControlCage();
    const auto to = cage.compact();
    SubdivRemapping remapping;
    Dag_node* const node = remapping.body = body.dagNode();
    // All three run before the test. Joined by || in one condition, the first that reports a
    // change would leave the other maps unfilled.
    const bool vertices = note(remapping.vertices, to.vertices, node);
    const bool edges = note(remapping.edges, to.edges, node), faces = note(remapping.faces, to.faces, node);
    if (!vertices && !edges && !faces) return;
    const std::vector<SubdivFaceRef> before = facesOf(body);
    // Removed faces have no new number and drop out of the list; the command keeps the old list
    // for undo.
    std::vector<SubdivFaceRef> after(size_t(cage.faceEnd()));
    for (size_t f = 0; f < before.size(); ++f)
        if (to.faces[f] != kNone) after[to.faces[f]] = before[f];
    std::vector<SubdivContents> all;
    all.push_back({node, std::move(cage), std::move(after)});
    qxHearthBase::runCommand<ContentsCommand>(std::move(all), std::move(remapping));
}

// Gives a copy the numbers that its original has received, by building the cage anew under them
// and keeping the surfaces.
void renumberCopy(Subdiv& instance, const SubdivRemapping& original) {
    Subdiv& copy = instance.keeper();
    if (!copy.update()) return;
    Dag_node* const node = copy.dagNode();
    const Subdiv::Cage& before = copy.getControlCage();
    SubdivRemapping remapping;
    remapping.body = node;
    // What has gone to other bodies keeps its number here.
    for (const auto kind : {&SubdivRemapping::vertices, &SubdivRemapping::edges, &SubdivRemapping::faces})
        for (const auto& [number, target] : original.*kind)
            if (target.body == original.body) (remapping.*kind)[number] = {node, target.number};
    if (remapping.vertices.empty() && remapping.edges.empty() && remapping.faces.empty()) return;

    // Sorted by new number, so that the cage is rebuilt in ascending order; the face list below
    // depends on that.
    std::map<int32_t, int32_t> vertices, faces;  // the old numbers by the new ones
    before.eachVertex([&](int32_t v) { vertices[remapping.find(remapping.vertices, v).number] = v; });
    before.eachFace([&](int32_t f) { faces[remapping.find(remapping.faces, f).number] = f; });
    Subdiv::Cage cage;
    for (const auto& [number, v] : vertices) cage.restoreVertex(number, before.vertex(v));
    std::vector<SubdivFaceRef> surfaces;
    for (const auto& [number, f] : faces) {
        std::vector<int32_t> corners, edges;
        // Corners and edges are gathered in step, one of each for every side, since restoreFace
        // takes them as two parallel lists.
        before.eachSide(f, [&](int32_t e) {
            corners.push_back(remapping.find(remapping.vertices, before.from(e)).number);
            edges.push_back(remapping.find(remapping.edges, e).number);
        });
        cage.restoreFace(number, corners, edges);
        size_t i = 0;
        before.eachSide(f, [&](int32_t e) { cage.editEdge(edges[i++]) = before.edge(e); });
        // Each number is greater than the last, so this just grows the list and cuts nothing off.
        // Skipped numbers stay null.
        surfaces.resize(size_t(number) + 1);
        surfaces[size_t(number)] = copy.faceRef(f);
    }
    std::vector<SubdivContents> all;
    all.push_back({node, std::move(cage), std::move(surfaces)});
    qxHearthBase::runCommand<ContentsCommand>(std::move(all), std::move(remapping));
}

// ---- Parts become bodies

namespace {

/// Some faces of a cage alone. The numbers count up from 0, or stay.
Subdiv::Cage cageOf(const Subdiv::Cage& from, const std::vector<int32_t>& faces, bool keepsNumbers,
                    Subdiv::Cage::Numbers& to) {
    // The tables in the last parameter must already reach to the ends of the source cage, as they
    // are written by old number. Faces 7 and 9 become 0 and 1, or stay 7 and 9 if numbers are
    // kept.
    Subdiv::Cage cage;
    std::vector<int32_t> vertices;
    for (const int32_t f : faces)
        for (const int32_t v : from.corners(f)) vertices.push_back(v);
    // Neighbouring faces name the same vertices. Without duplicates each is restored once and gets
    // one number.
    std::sort(vertices.begin(), vertices.end());
    vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
    for (const int32_t v : vertices) {
        to.vertices[v] = keepsNumbers ? v : cage.vertexEnd();
        cage.restoreVertex(to.vertices[v], from.vertex(v));
    }
    // Edges need a counter of their own: all those of a face get their numbers before the face
    // enters the cage, so the cage's end can't supply them.
    int32_t nextEdge = 0;
    for (const int32_t f : faces) {
        std::vector<int32_t> corners, edges;
        to.faces[f] = keepsNumbers ? f : cage.faceEnd();
        from.eachSide(f, [&](int32_t e) {
            corners.push_back(to.vertices[from.from(e)]);
            edges.push_back(to.edges[e] = keepsNumbers ? e : nextEdge++);
        });
        cage.restoreFace(to.faces[f], corners, edges);
        from.eachSide(f, [&](int32_t e) {
            if (!(from.edge(e) == qxDGD::CageEdge())) cage.editEdge(to.edges[e]) = from.edge(e);
        });
    }
    return cage;
}

/// An empty body that stands and looks as another.
Subdiv* newBodyLike(const Subdiv& other) {
    Dag_node* const node = other.dagNode();
    Dag_node* copy = nullptr;
    Subdiv* body = nullptr;
    {
        // Built without records and in silence, then recorded as one finished branch below, so
        // that the steps in between appear neither in undo nor to listeners.
        const qxHearthBase::Unrecorded unrecorded;
        const nesting::Silence silence;
        copy = DAG_new_node("Subdiv");
        body = Subdiv::putOn(copy);
        body->getLimitSurface().begin({});
        body->setSymmetry(other.symmetry());
        DAG_copy_transform(node, copy);
        DAG_set_layer_id(copy, DAG_get_layer_id(node));
        if (const SubdivDrawInfo* info = SubdivDrawInfo::get(node))
            SubdivDrawInfo::get(copy)->setFlags(info->flags());
    }
    DAG_record_new_branch({copy});
    DAG_insert_beside(node, copy);
    return body;
}

}  // namespace

/// Where these lie on several, the default one.
static void putOnLayerOfFaces(Subdiv& body) {
    std::set<int> layers;
    body.eachFace([&](const SubdivFace& face) { layers.insert(DAG_get_layer_id(face.node)); });
    if (layers.empty()) return;
    const int layer = layers.size() == 1 ? *layers.begin() : 0;
    // Faces on layers 2 and 2 put the body on 2, faces on 2 and 3 put it on 0. It must run after
    // the faces have been shared out, since it asks the body for them.
    if (DAG_get_layer_id(body.dagNode()) != layer) DAG_set_layer_id(body.dagNode(), layer);
}

/// Trims go with their patches. Where none has been trimmed there is nothing to take back.
static void divideTrims(const MsfTrimInfo& trims, const Subdiv& body) {
    MsfTrimInfo its = trims;
    bool hasAny = false;
    for (MsfTrimStage& stage : its.stages) {
        // Ownership is read from the face records, so the contents must have been exchanged
        // before. Stages that become empty stay in the list, which keeps the others at their
        // places.
        std::erase_if(stage.stageMap, [&](const auto& patch) {
            const SubdivFace* face = SubdivFace::get(patch.first);
            return !face || face->body != &body;
        });
        hasAny |= !stage.stageMap.empty();
    }
    MultiSurface::find(body.dagNode())->setTrimInfo(hasAny ? std::move(its) : MsfTrimInfo());
}

std::vector<Subdiv*> splitSubdiv(Subdiv& instance, int32_t keepsFace) {
    Subdiv& body = instance.keeper();
    const qxHearthBase::RecordsStay stay;
    std::vector<Subdiv*> made;
    if (!body.update()) return made;
    const Subdiv::Cage cage = body.getControlCage();
    std::vector<std::vector<int32_t>> parts = cage.parts();
    if (parts.size() < 2) return made;
    const auto kept = std::ranges::find_if(
        parts, [&](const auto& part) { return std::ranges::binary_search(part, keepsFace); });
    // Brings the chosen part to the front, where it stays with the body; the others keep their
    // order: P0, P1, P2 with P2 chosen becomes P2, P0, P1. If no part has the face, the first
    // stays.
    if (kept != parts.end()) std::rotate(parts.begin(), kept, kept + 1);

    Dag_node* const node = body.dagNode();
    const std::vector<SubdivFaceRef> faces = facesOf(body);
    Subdiv::Cage::Numbers to;
    to.vertices.assign(size_t(cage.vertexEnd()), kNone);
    to.edges.assign(size_t(cage.edgeEnd()), kNone);
    to.faces.assign(size_t(cage.faceEnd()), kNone);
    SubdivRemapping remapping;
    remapping.body = node;
    std::vector<SubdivContents> all;
    LiftedPairs pairs;
    pairs.lift(node);
    for (size_t i = 0; i < parts.size(); ++i) {
        Subdiv* owner = i == 0 ? &body : made.emplace_back(newBodyLike(body));
        SubdivContents& contents = all.emplace_back();
        contents.node = owner->dagNode();
        // The first part keeps its numbers, so nothing about it has to be noted and holders of its
        // parts aren't disturbed. The others count from 0.
        contents.cage = cageOf(cage, parts[i], i == 0, to);
        contents.faces.resize(size_t(contents.cage.faceEnd()));
        for (const int32_t f : parts[i]) {
            contents.faces[to.faces[f]] = faces[f];
            if (i == 0) continue;
            remapping.faces[f] = {contents.node, to.faces[f]};
            cage.eachSide(f, [&](int32_t e) {
                remapping.edges[e] = {contents.node, to.edges[e]};
                remapping.vertices[cage.from(e)] = {contents.node, to.vertices[cage.from(e)]};
            });
            // The nodes follow their faces to the new body; a face without a surface has none to
            // move.
            if (faces[f]) DAG_insert_below(contents.node, faces[f]->node);
        }
        if (i > 0) pairs.lift(contents.node);
    }
    qxHearthBase::runCommand<ContentsCommand>(std::move(all), std::move(remapping));
    // Dividing needs the new owners, so it comes after the command. It works from one copy, since
    // the first call already takes the others' trims off the body.
    if (const MsfTrimInfo trims = MultiSurface::find(node)->getTrimInfo(); !trims.stages.empty()) {
        divideTrims(trims, body);
        for (const Subdiv* each : made) divideTrims(trims, *each);
    }
    putOnLayerOfFaces(body);
    for (Subdiv* each : made) putOnLayerOfFaces(*each);
    return made;
}

// ---- Deleting

namespace {

/// The two edges there become one, which is as sharp as the smoother of them: a crease that ended there doesn't grow.
bool dissolveVertex(Subdiv::Cage& cage, int32_t v) {
    // The half-edge that ends at the vertex is looked up beforehand, as it stands for the joined
    // edge afterwards. The vertex must have an edge. Sharpness 3 and 0 give 0 on both halves.
    const int32_t side = cage.previous(cage.anyFrom(v));
    if (!cage.dissolveVertex(v)) return false;
    const int32_t other = cage.twin(side);
    const float sharpness = std::min<float>(cage.edge(side), cage.edge(other));
    cage.editEdge(side) = sharpness;
    cage.editEdge(other) = sharpness;
    return true;
}

}  // namespace

bool tidyCage(Subdiv::Cage& cage) {
    bool hasChanged = false;
    for (int32_t v = 0; v < cage.vertexEnd(); ++v) {
        if (!cage.hasVertex(v)) continue;
        const bool isLoose = cage.anyFrom(v) == kNone;
        if (isLoose) cage.removeVertex(v);
        // The order matters: a loose vertex has just been removed, and the short circuit keeps
        // dissolveVertex from asking for its edges.
        hasChanged |= isLoose || dissolveVertex(cage, v);
    }
    return hasChanged;
}

namespace {

/// On a border that runs straight on between two half-edges, so that a vertex there serves nobody once its edges into the body have gone.
bool runsOn(const Subdiv::Cage& cage, int32_t before, int32_t behind) {
    // An outline of eight equal sides turns by 45 degrees at each vertex and counts as running on;
    // one of six turns by 60 and keeps its corners.
    constexpr double kCorner = 50 * M_PI / 180;  // more than a coarse round one turns by
    const int32_t v = cage.from(behind);
    // If the second half-edge follows the first within one face, no edge ran into the body here,
    // so the vertex is a corner of that face and stays.
    return cage.twin(before) == kNone && cage.twin(behind) == kNone && cage.next(before) != behind &&
           angle(cage.vertex(v) - cage.vertex(cage.from(before)),
                 cage.vertex(cage.to(behind)) - cage.vertex(v)) < kCorner;
}

/// Makes one face of those that hang together over edges that go. False where they have no single outline.
bool mergeFaces(Subdiv::Cage& cage, std::vector<int32_t> faces, const std::vector<int32_t>& without) {
    // Sorted for the binary searches below. The list of vertices that go must come sorted already.
    std::sort(faces.begin(), faces.end());
    const auto isInside = [&](int32_t e) {
        return cage.twin(e) != kNone && std::ranges::binary_search(faces, cage.faceOf(cage.twin(e)));
    };
    std::map<int32_t, int32_t> outline;  // half-edges by where they start
    std::vector<int32_t> inner;
    for (const int32_t f : faces) {
        bool isWhole = true;
        cage.eachSide(f, [&](int32_t e) {
            inner.push_back(cage.from(e));
            // A vertex where two outline edges start means that the outline touches itself, and
            // the merge is refused. Vertices are noted for every side, for the clearing up at the
            // end.
            if (!isInside(e)) isWhole = outline.emplace(cage.from(e), e).second && isWhole;
        });
        if (!isWhole) return false;
    }
    // Empty when the faces close up among themselves, which leaves no border to span a face.
    if (outline.empty()) return false;
    std::vector<int32_t> sides;  // in their order
    int32_t v = outline.begin()->first;
    do {
        const auto e = outline.find(v);
        if (e == outline.end()) return false;
        sides.push_back(e->second);
        v = cage.to(e->second);
    } while (v != outline.begin()->first && sides.size() <= outline.size());
    // The walk closed early, so there is a second loop. Eight squares around a hole have 12 outer
    // and 4 inner edges; the walk ends after 12 or 4 of the 16.
    if (sides.size() != outline.size()) return false;
    const auto goes = [&](int32_t e) { return std::ranges::binary_search(without, cage.from(e)); };
    // The corners that would remain. Two squares in a strip that lose the edge between them have
    // six; both ends of that edge run on along the border and go, which leaves four.
    auto left = sides.size() - size_t(std::ranges::count_if(sides, goes));
    std::vector<int32_t> corners;
    std::vector<float> sharpness;
    for (size_t i = 0; i < sides.size(); ++i) {
        if (goes(sides[i])) continue;
        // Where a row of edges goes, squares stay squares.
        if (left > 4 && runsOn(cage, sides[i > 0 ? i - 1 : sides.size() - 1], sides[i])) {
            --left;
            continue;
        }
        corners.push_back(cage.from(sides[i]));
        // Belongs to the side that starts at this corner. Where the next corner is left out, this
        // value holds for the whole joined edge.
        sharpness.push_back(cage.edge(sides[i]));
    }
    if (corners.size() < 3) return false;

    // Up to here the cage is untouched, so the earlier refusals need no restoring. The old faces
    // must go before the new one can take over their outline, and the copy brings them back if it
    // isn't accepted.
    const Subdiv::Cage before = cage;
    for (const int32_t f : faces) cage.removeFace(f);
    const int32_t merged = cage.addFace(corners);
    if (merged == kNone) return cage = before, false;
    size_t i = 0;
    cage.eachSide(merged, [&](int32_t e) { cage.editEdge(e) = sharpness[i++]; });
    // A vertex is listed once for each face that it belonged to, so it may already be gone when it
    // comes up again.
    for (const int32_t each : inner)
        if (cage.hasVertex(each) && cage.anyFrom(each) == kNone) cage.removeVertex(each);
    return true;
}

/// False where something couldn't go; the rest has.
bool deleteFrom(Subdiv::Cage& cage, const SubdivParts& parts) {
    // Faces go first, as that can turn an edge into a border edge, which then takes its remaining
    // face along. Each test in the next loop sees what the removals before it have done.
    for (const int32_t f : parts.faces)
        if (cage.hasFace(f)) cage.removeFace(f);
    // A face that loses a border edge has nothing to become one with.
    for (const int32_t e : parts.edges)
        if (cage.hasEdge(e) && cage.twin(e) == kNone) cage.removeFace(cage.faceOf(e));
    std::vector<int32_t> edges, vertices;
    for (const int32_t e : parts.edges)
        if (cage.hasEdge(e)) edges.push_back(e);
    for (const int32_t v : parts.vertices)
        if (cage.hasVertex(v)) {
            vertices.push_back(v);
            // Each face around the vertex has one half-edge that starts there, so even a face
            // without a neighbour is registered. A lone square that loses a corner thus becomes a
            // triangle.
            cage.eachFrom(v, [&](int32_t e) { edges.push_back(e); });
        }
    // mergeFaces searches this list by halving.
    std::sort(vertices.begin(), vertices.end());

    // Faces on both sides of an edge that goes belong together.
    std::map<int32_t, int32_t> leader;
    const auto leaderOf = [&](int32_t f) {
        while (leader.try_emplace(f, f).first->second != f) f = leader[f];
        return f;
    };
    // Joins the groups on both sides of each edge. With edges between 3 and 5 and between 5 and 8,
    // 5 follows 3 and then 8 follows 3, so all three merge into one face.
    for (const int32_t e : edges) {
        const int32_t a = leaderOf(cage.faceOf(e));
        if (cage.twin(e) != kNone) leader[leaderOf(cage.faceOf(cage.twin(e)))] = a;
    }
    std::map<int32_t, std::vector<int32_t>> groups;
    for (const auto& [f, next] : std::map(leader)) groups[leaderOf(f)].push_back(f);
    bool isDone = true;
    // The merge stands before the flag, so that the remaining groups are still tried after one has
    // failed.
    for (const auto& [first, faces] : groups) isDone = mergeFaces(cage, faces, vertices) && isDone;
    tidyCage(cage);
    // Where faces hang together at a single point, each fan but one gets a vertex of its own.
    // Three fans take two splits.
    for (int32_t v = 0; v < cage.vertexEnd(); ++v)
        if (cage.hasVertex(v))
            for (auto fans = cage.fans(v); fans.size() > 1; fans.pop_back()) cage.splitFan(fans.back());
    return isDone;
}

}  // namespace

SubdivDeletion deleteSubdivParts(std::span<const SubdivParts> all) {
    const qxHearthBase::RecordsStay stay;
    SubdivDeletion result;
    int failed = 0, left = 0;
    for (const SubdivParts& parts : all) {
        Subdiv* body = Subdiv::get(parts.body);
        // Skips what is no body or has been deleted in the meantime.
        if (!body || DAG_is_deleted(parts.body)) continue;
        Subdiv::Cage cage = body->getControlCage();
        failed += !deleteFrom(cage, parts);
        // Without faces there is no surface to show, so the node goes as a whole and doesn't count
        // among the bodies left.
        if (!cage.faceCount()) {
            DAG_delete_node(parts.body);
            continue;
        }
        ++left;
        body->setControlCage(std::move(cage));
        // Splitting and compressing hand surfaces over by number, so these must have caught up
        // with the new cage. Compressing comes last, because the part that stays has kept its
        // numbers with gaps; the new bodies count from 0 already.
        body->update();
        for (Subdiv* made : splitSubdiv(*body)) result.newBodies.push_back(made);
        compressSubdiv(*body);
    }
    char text[100] = "";
    if (failed == 1) std::snprintf(text, sizeof text, "Non manifold topology rejected.");
    if (failed > 1)
        std::snprintf(text, sizeof text, "Deletion failed on %d of %d affected bodies.", failed, left);
    result.message = text;
    return result;
}

}  // namespace qxDMD
