/*
 * Ties a body's control cage to the surface patches made from it, and keeps them in step while the
 * scene changes. Cage and symmetry are changed by commands that swap values and notify the limit
 * surface, which update runs if it is stale. Instances of a body carry an attribute each, but one
 * of them, the keeper, holds the state that is changed and copied. Faces are shared between the
 * body and the nodes that show them, and point back to the body while it lives. Handlers for scene
 * events, connected by listen, pass deletions, edits and moves on to the limit surface.
 */
#include "bodies/subdiv.h"

#include <algorithm>
#include <utility>

#include "application/application.h"
#include "application/undo.h"
#include "base/in_order.h"
#include "base/linear/matrix.h"
#include "bodies/limit_surface.h"
#include "bodies/subdiv_edits.h"
#include "bodies/subdiv_patchwork.h"
#include "events/events.h"
#include "files/scenes/merge.h"
#include "modelling/limit_surface.h"
#include "scene/copies/clone_map.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/graph.h"
#include "scene/layers/layers.h"
#include "scene/look/display_modes.h"
#include "scene/node.h"
#include "scene/shapes/geometry.h"
#include "system/nesting.h"
#include "universe/universe.h"

using qxHearthBase::Touched;

namespace qxDMD {

// ---- Finding

SubdivFace* SubdivFace::get(const Dag_node* node) {
    if (!node || !node->object) return nullptr;
    // The node of a face and the nodes of its patches carry different attributes, but both lead to
    // the same face.
    if (const auto* face = node->object->findAttribute<SubdivFaceNode>()) return face->face.get();
    const SubdivPatch* patch = SubdivPatch::get(node);
    return patch ? patch->face.get() : nullptr;
}

SubdivPatch* SubdivPatch::get(const Dag_node* node) {
    return node && node->object ? node->object->findAttribute<SubdivPatch>() : nullptr;
}
MultiSurface* SubdivPatch::owner() const {
    // The body's destructor clears this pointer, so a patch that outlasts its body has no owner.
    return face->body ? MultiSurface::find(face->body->dagNode()) : nullptr;
}

SubdivDrawInfo* SubdivDrawInfo::get(const Dag_node* node) {
    return DAG_is_group_type(node) && node->object ? node->object->findAttribute<SubdivDrawInfo>() : nullptr;
}
SubdivDrawInfo* SubdivDrawInfo::clone(DagNode&) const {
    auto* copy = new SubdivDrawInfo;
    copy->setFlags(flags());
    return copy;
}

Subdiv* Subdiv::get(const Dag_node* node) {
    return node && node->object ? node->object->findAttribute<Subdiv>() : nullptr;
}
Subdiv* Subdiv::findOwner(const Dag_node* node) {
    if (Subdiv* body = get(node)) return body;
    const SubdivFace* face = SubdivFace::get(node);
    return face ? face->body : nullptr;
}

SubdivFace* Subdiv::getFace(int32_t id) const {
    // Null has two causes: a number out of range, or an empty slot for a face that isn't there.
    // Slots are never closed up, as the index is the face's number.
    return id >= 0 && size_t(id) < m_faces.size() ? m_faces[id].get() : nullptr;
}

// A layer of -1 stands for the one that the body lies on: that of the first patch of its first
// face, or of its own node while it has no faces. A face in the list must therefore have a patch.
int Subdiv::symmetryLayer() const {
    if (m_symmetry.layer != -1) return m_symmetry.layer;
    const auto first =
        std::find_if(m_faces.begin(), m_faces.end(), [](const auto& face) { return face != nullptr; });
    return DAG_get_layer_id(first == m_faces.end() ? dagNode() : (*first)->patches.front());
}

// ---- Changing

class CageCommand final : public qxHearthBase::ModelCommand<CageCommand> {
 public:
    // Holds the cage that isn't in use. Applying and undoing are the same swap, so each call
    // brings back what the last one put away.
    CageCommand(qxUndo::Group* group, Subdiv& body, Subdiv::Cage cage)
        : ModelCommand(group), m_node(this, body.dagNode()), m_other(std::move(cage)) {}
    bool apply() override { return exchange(); }
    bool undo() override { return exchange(); }
    size_t getNumBytesUsed() const override {
        const Subdiv* body = Subdiv::get(m_node);
        return sizeof(*this) + (body ? m_other.bytesBeside(body->getControlCage()) : 0);
    }

 private:
    bool exchange() {
        Subdiv* body = Subdiv::get(m_node);
        // A body that is gone counts as done, with nothing swapped.
        if (!body) return true;
        std::swap(body->m_cage, m_other);
        // The swap happens in one instance, but each has a limit surface and listeners of its own.
        // The graph is told before the signal goes out, so whoever answers the signal finds the
        // input already marked.
        for (Subdiv* each : body->instances()) {
            each->m_limit->graph().inputChanged(each);
            each->cageChanged.send();
        }
        qxHearthBase_set_update_pending();
        return true;
    }

    Touched<Dag_node> m_node;
    Subdiv::Cage m_other;
};

void Subdiv::setControlCage(Cage cage) {
    qxHearthBase::runCommand<CageCommand>(keeper(), std::move(cage));
}

class SymmetryCommand final : public qxHearthBase::ModelCommand<SymmetryCommand> {
 public:
    SymmetryCommand(qxUndo::Group* group, Subdiv& body, const SubdivSymmetry& symmetry)
        : ModelCommand(group), m_node(this, body.dagNode()), m_other(symmetry) {}
    bool apply() override { return exchange(); }
    bool undo() override { return exchange(); }

 private:
    bool exchange() {
        Subdiv* body = Subdiv::get(m_node);
        if (!body) return true;
        std::swap(body->m_symmetry, m_other);
        body->m_limit->renew();
        return true;
    }

    Touched<Dag_node> m_node;
    SubdivSymmetry m_other;
};

void Subdiv::setSymmetry(const SubdivSymmetry& symmetry) {
    // An equal value runs no command and so leaves nothing to undo.
    if (symmetry != this->symmetry()) qxHearthBase::runCommand<SymmetryCommand>(keeper(), symmetry);
}

// Computes at once if something has changed since the last run. A failure of an earlier run is
// reported again as long as nothing has made the surface stale.
bool Subdiv::update() {
    SubdivLimitSurface& limit = *keeper().m_limit;
    if (limit.isStale()) limit.runNow();
    return !limit.hasFailed();
}

// ---- Life

namespace {
// Every body from constructor to destructor, including those whose limit surface is gone already.
SetInOrder<Subdiv*> allBodies;
}

Subdiv::Subdiv() : m_limit(std::make_unique<SubdivLimitSurface>(*this)) {
    allBodies.insert(this);
}

Subdiv::~Subdiv() {
    allBodies.erase(this);
    // Attributes of other nodes share these faces and may outlast the body, so they must not keep
    // a pointer to it.
    for (const SubdivFaceRef& face : m_faces)
        if (face) face->body = nullptr;
}

void Subdiv::aboutToDetach() {
    // The limit surface goes before the attribute leaves its node. From here on m_limit is null
    // while the body is still in allBodies, which is why moveAll tests it.
    m_limit.reset();
}

// The node owns the new attributes; the pointer returned is only for use. The limit surface hasn't
// begun yet: restore and createSubdiv see to that.
Subdiv* Subdiv::putOn(Dag_node* node) {
    auto* body = new Subdiv;
    DagNode* object = DAG_get_DagNode(node);
    object->addAttribute(Owned<DagNodeAttribute>(body));
    if (!SubdivDrawInfo::get(node)) object->addAttribute(Owned<DagNodeAttribute>(new SubdivDrawInfo));
    if (!MultiSurface::find(node)) object->addAttribute(Owned<DagNodeAttribute>(new SubdivPatchwork));
    return body;
}

// Builds a body on surfaces that exist already instead of computing them. An entry that doesn't
// fit is left out and its slot stays null; the others are still taken.
Subdiv* Subdiv::restore(Dag_node* node, Cage cage, const SubdivSymmetry& symmetry,
                        std::vector<Standing> faces) {
    Subdiv* body = putOn(node);
    body->m_faces.resize(cage.faceEnd());
    const auto isFree = [&](const Dag_node* part) {
        return part && !SubdivFace::get(part) && !get(part) && part != node;
    };
    for (Standing& each : faces) {
        // The order matters: hasFace comes first, so that m_faces, which is sized by the cage's
        // faceEnd, is indexed only for a face that the cage has.
        const bool fits = cage.hasFace(each.face) && !body->m_faces[each.face] && isFree(each.node) &&
                          int(each.patches.size()) == qxDGA::limitSurfaceCount(cage, each.face) &&
                          std::ranges::all_of(each.patches, isFree) &&
                          std::ranges::all_of(each.patches, DAG_get_zq_surface);
        if (!fits) continue;
        auto face =
            std::make_shared<SubdivFace>(SubdivFace{body, each.face, each.node, std::move(each.patches)});
        attachFace(face);
        body->m_faces[each.face] = std::move(face);
    }
    // Moved only now, because the tests above read the cage. The limit surface begins last, when
    // faces, cage and symmetry are in place.
    body->m_cage = std::move(cage);
    body->m_symmetry = symmetry;
    body->m_limit->begin(body->m_cage);
    return body;
}

void Subdiv::moveAll(const VO_Merge& merge) {
    const Dependence* const from = merge.source.dependence.get();
    for (Subdiv* body : allBodies) {
        // Only bodies that hang on the graph of the merged scene are moved; without such a graph
        // nothing happens.
        if (!from || !body->m_limit || &body->m_limit->graph() != from) continue;
        body->m_limit->moveTo(*VO_getDependence());
        // Layers are numbered anew by the merge. The -1 names no layer and stays.
        if (int32_t& layer = body->m_symmetry.layer; layer != -1) layer = merge.layerOf(layer);
    }
}

// Makes the node, sets everything up without records, then records the finished branch as one
// step. Returns null, with the node deleted again, for a cage without faces or one whose surfaces
// can't be computed.
Subdiv* createSubdiv(const Subdiv::Cage& cage, const SubdivSymmetry& symmetry) {
    const qxHearthBase::RecordsStay stay;
    std::vector<Dag_node*> nodes;
    Subdiv* body = nullptr;
    {
        const qxHearthBase::Unrecorded unrecorded;
        const nesting::Silence silence;
        Dag_node* node = DAG_new_node("Subdiv");
        body = Subdiv::putOn(node);
        body->getLimitSurface().begin({});
        pk_reset_display_toggles(node);
        // Symmetry and cage are both set before update, so that one run takes account of both.
        body->setSymmetry(symmetry);
        body->setControlCage(cage);
        if (!cage.faceCount() || !body->update()) {
            DAG_delete_node(node);
            return nullptr;
        }
        // Collected after update, since the nodes of the patches come into being there and must be
        // part of the record.
        DAG_for_each_below(node, [&](Dag_node* each) { nodes.push_back(each); });
    }
    DAG_record_new_branch(std::move(nodes));
    return body;
}

std::vector<Subdiv*> Subdiv::instances() const {
    std::vector<Subdiv*> all;
    for (Dag_node* node = DAG_get_first_instance(dagNode()); node; node = node->nextInstance)
        if (Subdiv* body = get(node)) all.push_back(body);
    return all;
}

// The instance that holds the faces, or the first one if none does. Changes go through it, so
// whichever instance is asked, the same cage and symmetry are changed.
Subdiv& Subdiv::keeper() const {
    if (!DAG_is_instanced(dagNode())) return *const_cast<Subdiv*>(this);
    const std::vector<Subdiv*> all = instances();
    for (Subdiv* each : all)
        if (std::ranges::any_of(each->m_faces, [](const auto& face) { return face != nullptr; }))
            return *each;
    return *all.front();
}

Subdiv* Subdiv::clone(DagNode& to) const {
    AttributeCloneMap* copies = getAttributeCloneMap();
    // Without a clone map the copies of the patches couldn't be found, so no body is copied.
    if (!copies) return nullptr;
    const Subdiv& original = keeper();
    auto* copy = new Subdiv;
    copy->m_cage = original.m_cage;
    copy->m_symmetry = original.m_symmetry;
    copy->m_limit->takeMirrorOf(*original.m_limit);
    // Its faces are copied behind it. Those that the original lacks the copy lacks as well.
    copies->defer([copies, copy, faces = original.m_faces, shown = original.m_limit->shown()] {
        copy->m_faces.resize(faces.size());
        for (size_t i = 0; i < faces.size(); ++i) {
            Dag_node* node = faces[i] ? copies->find(faces[i]->node) : nullptr;
            if (!node) continue;
            auto face = std::make_shared<SubdivFace>(SubdivFace{copy, int32_t(i), node, {}});
            for (const Dag_node* patch : faces[i]->patches)
                if (Dag_node* found = copies->find(patch)) face->patches.push_back(found);
            // A face needs all its patches: if 3 of 4 have a copy, it is dropped and its slot
            // stays null.
            if (face->patches.size() != faces[i]->patches.size()) continue;
            // Comes before the loop, which writes to the attribute of each copied patch without
            // testing for null.
            attachFace(face);
            // What users have made of them by hand is theirs here as well.
            for (size_t k = 0; k < face->patches.size(); ++k)
                if (const SubdivPatch* patch = SubdivPatch::get(faces[i]->patches[k]))
                    SubdivPatch::get(face->patches[k])->mayBeEdited = patch->mayBeEdited;
            copy->m_faces[i] = std::move(face);
        }
        // Starts from what the original's surfaces showed when it was cloned, not from the copied
        // cage as restore does.
        copy->m_limit->begin(shown);
    });
    return copy;
}

// ---- What happens to bodies and patches

namespace {

/// Whose body is there and doesn't change it itself.
SubdivFace* faceOfOthers(const Dag_node* node) {
    // Null while the limit surface is at work, so that its own changes to patches aren't taken for
    // edits by others, and null for a body that is itself being deleted.
    SubdivFace* face = SubdivFace::get(node);
    if (!face || !face->body || face->body->getLimitSurface().isAtWork()) return nullptr;
    return DAG_test_state(face->body->dagNode(), DAG_STATE_DOOMED | DAG_STATE_DELETED) ? nullptr : face;
}

void partDeleted(int, Dag_node* node) {
    // Undo puts back nodes and bodies by its own records; reacting as well would change them a
    // second time.
    if (VO_undo_is_active()) return;
    if (const SubdivFace* face = faceOfOthers(node)) face->body->getLimitSurface().dropFace(face->id);
    if (Subdiv* body = Subdiv::get(node)) passSubdiv(*body);
}

void patchChanged(int, Dag_node* node) {
    SubdivPatch* patch = SubdivPatch::get(node);
    const SubdivFace* face = patch ? faceOfOthers(node) : nullptr;
    if (!face) return;
    // Stays with the patch, and clone hands it on to the copy.
    patch->mayBeEdited = true;
    face->body->getLimitSurface().noteEdit();
}

/// Where the plane of symmetry lies in a body's own space.
void nodeModified(int, Dag_node* node, bool) {
    Subdiv* body = VO_undo_is_active() ? nullptr : Subdiv::get(node);
    if (!body || body->getLimitSurface().isAtWork()) return;
    body->getLimitSurface().graph().inputChanged(body);  // others see the cage in the world
    // The plane is fixed outside the body, so moving the node shifts it in the body's space.
    // Without symmetry the surfaces simply move along.
    if (body->symmetry().isOn) body->getLimitSurface().renew();
}
void nodeGrouped(int code, Dag_node* node, bool keepsWorldPosition) {
    // Regrouping that keeps the world position leaves cage and plane where they were to each
    // other.
    if (!keepsWorldPosition) nodeModified(code, node, true);
}
/// A copy may stand elsewhere than what it was made from.
void branchInserted(int, Dag_node* top) {
    // The first test spares scenes without bodies a walk through each new branch.
    if (allBodies.empty() || VO_undo_is_active()) return;
    DAG_for_each_below(top, [](Dag_node* node) {
        const Subdiv* body = Subdiv::get(node);
        if (body && body->symmetry().isOn) body->getLimitSurface().renewIfMirrorMoved();
    });
}
/// A body goes by the plane of the layer that it lies on, unless it was told another one.
void layerAssigned(int, Dag_node* node, int, int) {
    if (VO_undo_is_active()) return;
    const SubdivFace* face = faceOfOthers(node);
    // The node may be a patch, a face or the body itself. Patches matter because symmetryLayer
    // reads the layer from the first of them.
    Subdiv* body = face ? face->body : Subdiv::get(node);
    if (body && body->symmetry().isOn && body->symmetry().layer == -1) body->getLimitSurface().renew();
}
/// What lies in the node has moved there: the surfaces have, and their cage goes with them.
void contentsMoved(int, Dag_node* node, const double matrix[4][4]) {
    Subdiv* body = VO_undo_is_active() ? nullptr : Subdiv::get(node);
    if (body) moveCage(*body, qxLinear::AffineMatrix(matrix));
}
void symmetryModified(int, int layer) {
    if (VO_undo_is_active()) return;
    DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
        Subdiv* body = Subdiv::get(node);
        // Comparing with symmetryLayer covers both cases: a layer that was named, and -1, which
        // resolves to the layer the body lies on.
        if (body && body->symmetry().isOn && body->symmetryLayer() == layer) body->getLimitSurface().renew();
    });
}

}  // namespace

// To be called once, as each call connects the handlers.
void Subdiv::listen() {
    MSG_connect_dag_deleted(partDeleted);
    MSG_connect_dag_modified_geometry(patchChanged);
    MSG_connect_dag_replace_geometry(patchChanged);
    MSG_connect_dag_modified(nodeModified);
    MSG_connect_dag_group_modified(nodeGrouped);
    MSG_connect_dag_inserted(branchInserted);
    MSG_connect_layer_assign_dag(layerAssigned);
    MSG_connect_dag_apply_transform(contentsMoved);
    MSG_connect_layer_symmetry_modified(symmetryModified);
}

}  // namespace qxDMD

void VO_mergeSubdivs(VO_Merge& merge) {
    qxDMD::Subdiv::moveAll(merge);
}
