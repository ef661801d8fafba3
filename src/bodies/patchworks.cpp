/*
 * Keeps the two records of a patchwork, its layout and its trims, and lets them follow what
 * happens to the patches. The layout is a mesh with a patch on each face, where twin edges make
 * neighbours. A new record is swapped in as a whole: by an undoable command once the patchwork
 * sits on a node, directly before that. Patches carry an attribute with a shared handle to their
 * patchwork, through which the event handlers at the end find the records to change when a patch
 * is deleted, modified or passed on to another node.
 */
#include "bodies/patchworks.h"

#include <algorithm>
#include <utility>

#include "application/undo.h"
#include "base/linear/points.h"
#include "events/events.h"
#include "geometry/trims/trim_records.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/copies/clone_map.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/overlap.h"

using qxHearthBase::Touched;
using qxHearthBase::TouchedAll;

namespace qxDMD {

// ---- Layouts

MultiSurfaceTopology::MultiSurfaceTopology(PatchMesh mesh) : m_mesh(std::move(mesh)) {
    // The list keeps the order of the faces, and the map leads back from a patch to its face.
    // Whoever changes the mesh has to keep both in step.
    m_mesh.eachFace([&](int32_t f) {
        m_patches.push_back(m_mesh.face(f));
        m_faces[m_mesh.face(f)] = f;
    });
}

void MultiSurfaceTopology::removePatch(const Dag_node* patch) {
    const auto found = m_faces.find(patch);
    if (found == m_faces.end()) return;
    // Asked before the face goes, since afterwards it can't name its corners.
    const std::vector<int32_t> corners = m_mesh.corners(found->second);
    m_mesh.removeFace(found->second);
    for (const int32_t v : corners) {
        // Those who only touch in a point aren't neighbours there.
        for (auto fans = m_mesh.fans(v); fans.size() > 1; fans.pop_back()) m_mesh.splitFan(fans.back());
        // A corner that no other patch uses would stay behind as a loose vertex.
        if (m_mesh.anyFrom(v) == qxGeom::kNone) m_mesh.removeVertex(v);
    }
    m_faces.erase(found);
    m_modified.erase(patch);
    std::erase(m_patches, patch);
}

// Patches outside the layout are passed over, so that the set holds no strangers.
void MultiSurfaceTopology::markPatchModified(const Dag_node* patch) {
    if (hasPatchNode(patch)) m_modified.insert(patch);
}

namespace {

/// Where a boundary of one surface runs along one of the other's: the longest stretch.
std::optional<MsfSideNeighbour> meeting(const zq_surface& surface, int boundary, Dag_node* other) {
    constexpr double kTogether = 1e-4;
    const ZqOwned<zq_surface> its = MO_copy_world_surface(other);
    const ZqOwned<zq_spline> edge(zq_bs_srf_e(&surface, boundary));
    std::optional<MsfSideNeighbour> found;
    // Begins at the tolerance, so that edges which merely touch in a point don't count as
    // neighbours.
    double longest = kTogether;
    // Without a copy of the other surface or without the edge there is nothing to compare, and the
    // answer stays empty.
    for (int i = 0; its && edge && i < 4; ++i) {
        const ZqOwned<zq_spline> itsEdge(zq_bs_srf_e(its.get(), i));
        const auto overlap = MC_curve_overlap_ranges(edge.get(), itsEdge.get(), {.tolerance = kTogether});
        if (!overlap) continue;
        const auto at = [](const zq_spline* spline, double t) {
            double point[3] = {};
            zq_eval_bs_1(t, spline, point, nullptr);
            return qxLinear::Point(point);
        };
        const qxLinear::Point start = at(edge.get(), overlap->onA.from);
        const qxLinear::Point first = at(itsEdge.get(), overlap->onB.from),
                              last = at(itsEdge.get(), overlap->onB.to);
        const double length = (last - first).length();
        if (length <= longest) continue;
        longest = length;
        MsfSideNeighbour stretch{float(overlap->onA.from), float(overlap->onA.to), other,
                                 float(overlap->onB.from), float(overlap->onB.to), i};
        // The two edges may run in opposite directions. If the far end of its stretch is nearer to
        // our start, the ends change places, so that itsStart always lies by our start: 0.2 to 0.8
        // becomes 0.8 to 0.2.
        if ((last - start).length() < (first - start).length()) std::swap(stretch.itsStart, stretch.itsEnd);
        found = stretch;
    }
    return found;
}

}  // namespace

// While both patches are as the layout knew them, the recorded ranges are the answer. As soon as
// one of them is modified, the ranges can't be relied on, and the edges are measured in the world
// instead. Empty for a patch that isn't in the layout.
std::vector<MsfSideNeighbour> MultiSurfaceTopology::sideNeighbours(const Dag_node* patch,
                                                                   int boundary) const {
    std::vector<MsfSideNeighbour> found;
    const auto face = m_faces.find(patch);
    if (face == m_faces.end()) return found;
    // Copied at the first neighbour that has to be measured, then used for the others.
    ZqOwned<zq_surface> surface;
    std::unordered_set<const Dag_node*> asked;
    m_mesh.eachSide(face->second, [&](int32_t e) {
        const int32_t twin = m_mesh.twin(e);
        if (twin == qxGeom::kNone) return;
        Dag_node* other = m_mesh.face(m_mesh.faceOf(twin));
        const PatchSide &side = m_mesh.edge(e), &its = m_mesh.edge(twin);
        // Twins run against each other, so the end of its side lies at the start of ours, and the
        // two are handed over crosswise.
        if (!isPatchModified(patch) && !isPatchModified(other)) {
            if (side.boundary == boundary)
                found.push_back({side.start, side.end, other, its.end, its.start, its.boundary});
            return;
        }
        // An unmodified patch still has its sides on the recorded boundaries, so others can be
        // skipped. For a modified one each neighbour is tried. This has to come before the
        // neighbour is noted as asked, or one that was first met on another boundary would be
        // lost.
        if (!isPatchModified(patch) && side.boundary != boundary) return;
        // A neighbour may share several sides, but measuring compares whole edges and would find
        // the same stretch again.
        if (!asked.insert(other).second) return;
        if (!surface) surface = MO_copy_world_surface(patch);
        if (!surface) return;
        if (const auto met = meeting(*surface, boundary, other)) found.push_back(*met);
    });
    return found;
}

// ---- Patches that keep their patchwork themselves

class LoosePatch final : public MultiSurfacePatch {
 public:
    explicit LoosePatch(std::shared_ptr<MultiSurface*> owner) : m_owner(std::move(owner)) {
        setDependent(true);
    }
    // Null once the patchwork has been destroyed, so callers have to check.
    MultiSurface* owner() const override { return *m_owner; }

    /// Only together with the patchwork, which then sees to it.
    LoosePatch* clone(DagNode&) const override { return nullptr; }

    // May be repeated for the same patch: an attribute that is there gets the new owner. Patches
    // with another kind of MultiSurfacePatch are left as they are.
    static void put(Dag_node* node, const std::shared_ptr<MultiSurface*>& owner) {
        DagNode* object = DAG_get_DagNode(node);
        if (auto* there = object->findAttribute<LoosePatch>())
            there->m_owner = owner;
        else if (!MultiSurfacePatch::find(node))
            object->addAttribute(Owned<DagNodeAttribute>(new LoosePatch(owner)));
    }

 private:
    std::shared_ptr<MultiSurface*> m_owner;
};

MultiSurfacePatch* MultiSurfacePatch::find(const Dag_node* node) {
    return node && node->object ? node->object->findAttribute<MultiSurfacePatch>() : nullptr;
}

// ---- Patchworks

MultiSurface::MultiSurface() : m_handle(std::make_shared<MultiSurface*>(this)) {}
// Patches and deferred copies may hold the handle for longer than the patchwork lives; emptied, it
// tells them so.
MultiSurface::~MultiSurface() {
    *m_handle = nullptr;
}

MultiSurface* MultiSurface::find(const Dag_node* node) {
    return node && node->object ? node->object->findAttribute<MultiSurface>() : nullptr;
}

// A node that is no patchwork is visited itself, so callers needn't tell the two apart.
void MultiSurface::forEachPatchNode(Dag_node* node, const std::function<void(Dag_node*)>& visit) {
    const MultiSurface* whole = find(node);
    if (!whole) return visit(node);
    // Goes through a copy of the list, as the visit may change the layout, for instance by
    // deleting the patch.
    for (Dag_node* patch : std::vector(whole->getPatchNodes())) visit(patch);
}

void eachRecord(const MultiSurfaceTopology& topology, const auto& visit) {
    for (Dag_node* patch : topology.getPatchNodes()) visit(patch);
}

// A patch that several stages name is visited once for each of them.
void eachRecord(const MsfTrimInfo& trims, const auto& visit) {
    for (const MsfTrimStage& stage : trims.stages)
        for (const auto& [patch, number] : stage.stageMap) visit(patch);
}
size_t bytesOf(const MultiSurfaceTopology& topology) {
    return topology.mesh().bytesBeside(PatchMesh()) + 64 * topology.getPatchNodes().size();
}
size_t bytesOf(const MsfTrimInfo& trims) {
    size_t bytes = 0;
    for (const MsfTrimStage& stage : trims.stages) bytes += sizeof stage + 32 * stage.stageMap.size();
    return bytes;
}

/// The layout, or the trims.
template <class Part>
class PatchworkCommand final : public qxHearthBase::ModelCommand<PatchworkCommand<Part>> {
 public:
    PatchworkCommand(qxUndo::Group* group, MultiSurface& whole, Part part)
        : qxHearthBase::ModelCommand<PatchworkCommand>(group),
          m_node(this, whole.dagNode()),
          m_other(this, std::move(part)) {}
    bool apply() override { return exchange(); }
    bool undo() override { return exchange(); }
    size_t getNumBytesUsed() const override { return sizeof(*this) + bytesOf(*m_other); }

 private:
    // Apply and undo are the same swap. With A in the patchwork and B in the command, applying
    // puts B in and keeps A, and undoing turns that round. It holds only while the two take turns.
    bool exchange() {
        MultiSurface* whole = MultiSurface::find(m_node);
        // Nothing to swap with, which doesn't count as a failure.
        if (!whole) return true;
        Part part = *m_other;
        whole->exchange(part);
        m_other = {this, std::move(part)};
        return true;
    }

    Touched<Dag_node> m_node;
    TouchedAll<Part> m_other;
};

void MultiSurface::setTopology(MultiSurfaceTopology topology) {
    if (dagNode())
        qxHearthBase::runCommand<PatchworkCommand<MultiSurfaceTopology>>(*this, std::move(topology));
    else
        exchange(topology);
}
void MultiSurface::setTrimInfo(MsfTrimInfo trims) {
    // The number of stages is itself allowed, so with three stages 7 becomes 3, and -1 becomes 0.
    trims.currentStage = std::clamp(trims.currentStage, 0, int32_t(trims.stages.size()));
    if (dagNode())
        qxHearthBase::runCommand<PatchworkCommand<MsfTrimInfo>>(*this, std::move(trims));
    else
        exchange(trims);
}

// Leaves the former layout in `other`, where the command keeps it for the way back. Patches that
// only the former one names keep their attribute, which is why keeperOf() also asks the layout.
void MultiSurface::exchange(MultiSurfaceTopology& other) {
    std::swap(m_topology, other);
    for (Dag_node* patch : m_topology.getPatchNodes()) LoosePatch::put(patch, m_handle);
}

MultiSurface* MultiSurface::clone(DagNode&) const {
    AttributeCloneMap* copies = getAttributeCloneMap();
    // Without a map of copies the patches of the new patchwork couldn't be found, so none is made.
    if (!copies) return nullptr;
    auto* copy = new MultiSurface;
    // Put off, because copies of the patches may not exist yet. The layout is captured by value
    // and the new patchwork by its handle, since either could change or go before this runs.
    copies->defer([copies, from = m_topology, handle = copy->m_handle] {
        if (!*handle) return;
        MultiSurfaceTopology topology = from;
        // Runs over the captured layout, as removePatch() shortens the list of the other one.
        for (Dag_node* patch : from.getPatchNodes())
            if (!copies->find(patch)) topology.removePatch(patch);
        // Patches without a copy are out by now, so the remapping finds a counterpart for each and
        // there is a value to take.
        topology = *MSF_remap_topology(topology, copies->nodeMap());
        (*handle)->exchange(topology);
    });
    copyTrimsTo(*copy);
    return copy;
}

void MultiSurface::copyTrimsTo(MultiSurface& copy) const {
    AttributeCloneMap* copies = getAttributeCloneMap();
    if (!copies || m_trims.stages.empty()) return;
    copies->defer([copies, from = m_trims, handle = copy.m_handle] {
        if (!*handle) return;
        MsfTrimInfo trims = from;
        // Remapping gives up on a single patch without a counterpart, so these have to go first.
        for (MsfTrimStage& stage : trims.stages)
            std::erase_if(stage.stageMap, [=](const auto& patch) { return !copies->find(patch.first); });
        trims = *MSF_remap_trim_info(trims, copies->nodeMap());
        (*handle)->exchange(trims);
    });
}

// ---- Trims

void MsfTrimInfo::removePatch(Dag_node* patch) {
    // Stages stay even when this empties them, so that currentStage goes on pointing at the same
    // one.
    for (MsfTrimStage& stage : stages) stage.stageMap.erase(patch);
}

// False for nodes that belong to no patchwork, even if their trims leave nothing.
bool MultiSurfacePatch::isTrimmedAway(const Dag_node* node) {
    return find(node) && DAG_is_trimmed_away(node);
}
bool MultiSurfacePatch::isTrimmedAwayAtStage(const Dag_node* node, int stage) {
    return find(node) && MO_trims_leave_nothing(DAG_get_trim_face(node), stage);
}

// ---- For other patches

std::optional<MsfTrimInfo> MSF_remap_trim_info(const MsfTrimInfo& trims, const MsfNodeMap& counterparts) {
    MsfTrimInfo others = trims;
    // The old entries are moved out before new ones go in. Otherwise, with A and B as each other's
    // counterparts, the entry written for one could overwrite or be mistaken for that of the
    // other.
    for (MsfTrimStage& stage : others.stages)
        for (const auto& [patch, number] : std::exchange(stage.stageMap, {})) {
            const auto its = counterparts.find(patch);
            if (its == counterparts.end()) return std::nullopt;
            stage.stageMap[its->second] = number;
        }
    return others;
}

std::optional<MultiSurfaceTopology> MSF_remap_topology(const MultiSurfaceTopology& topology,
                                                       const MsfNodeMap& counterparts) {
    // Checked beforehand for all patches, so that the lookups with at() below can't throw.
    for (const Dag_node* patch : topology.getPatchNodes())
        if (!counterparts.contains(patch)) return std::nullopt;
    PatchMesh mesh = topology.mesh();
    mesh.eachFace([&](int32_t f) { mesh.editFace(f) = counterparts.at(mesh.face(f)); });
    MultiSurfaceTopology others(std::move(mesh));
    // The layout was built anew from the mesh, which knows nothing of these marks.
    for (const Dag_node* patch : topology.getPatchNodes())
        if (topology.isPatchModified(patch)) others.markPatchModified(counterparts.at(patch));
    return others;
}

namespace {

/// The patchwork that keeps this patch in its own layout.
MultiSurface* keeperOf(const Dag_node* node) {
    // Undo brings the records back with its own commands; handlers that added more meanwhile would
    // disturb that.
    if (VO_undo_is_active() || !node->object) return nullptr;
    const auto* patch = node->object->findAttribute<LoosePatch>();
    MultiSurface* whole = patch ? patch->owner() : nullptr;
    const bool isGoing = whole && DAG_test_state(whole->dagNode(), DAG_STATE_DOOMED | DAG_STATE_DELETED);
    // The attribute may be left from a former layout, so only the present one decides.
    return whole && !isGoing && whole->getTopology().hasPatchNode(node) ? whole : nullptr;
}

/// Of bodies, too.
void leaveTrims(Dag_node* node) {
    // Asks for any kind of MultiSurfacePatch, while keeperOf() wants those whose layout is kept
    // here.
    const MultiSurfacePatch* patch = VO_undo_is_active() ? nullptr : MultiSurfacePatch::find(node);
    MultiSurface* whole = patch ? patch->owner() : nullptr;
    // Without stages there is nothing to take out, and no command is spent on it.
    if (!whole || whole->getTrimInfo().stages.empty()) return;
    if (DAG_test_state(whole->dagNode(), DAG_STATE_DOOMED | DAG_STATE_DELETED)) return;
    MsfTrimInfo trims = whole->getTrimInfo();
    trims.removePatch(node);
    whole->setTrimInfo(std::move(trims));
}

void patchDeleted(int, Dag_node* node) {
    leaveTrims(node);
    MultiSurface* whole = keeperOf(node);
    if (!whole) return;
    // Changed in a copy and handed over whole, because only the setter makes the step undoable.
    MultiSurfaceTopology topology = whole->getTopology();
    topology.removePatch(node);
    whole->setTopology(std::move(topology));
}

void patchChanged(int, Dag_node* node) {
    MultiSurface* whole = keeperOf(node);
    // The first change marks the patch; further ones return here and add no commands.
    if (!whole || whole->getTopology().isPatchModified(node)) return;
    MultiSurfaceTopology topology = whole->getTopology();
    topology.markPatchModified(node);
    whole->setTopology(std::move(topology));
}

/// What it holds goes on in another node: a group of instances shares it, or has ended.
void patchPassed(int, Dag_node* from, Dag_node* to) {
    MultiSurface* whole = keeperOf(from);
    if (!whole) return;
    MsfNodeMap heirs;
    // Every patch needs an entry, as remapping fails on a missing one. All stand for themselves
    // except the one that passes on.
    for (Dag_node* patch : whole->getPatchNodes()) heirs[patch] = patch == from ? to : patch;
    whole->setTopology(*MSF_remap_topology(whole->getTopology(), heirs));
    // Trims are a record of their own and need the same exchange. If a stage names a patch outside
    // the layout, there is no counterpart, and they stay as they were.
    if (const auto trims = MSF_remap_trim_info(whole->getTrimInfo(), heirs)) whole->setTrimInfo(*trims);
}

}  // namespace

// Instancing and its end both hand over an old and a new node, so one handler does for both.
// Replaced geometry counts as modified, too.
void MultiSurface::listen() {
    MSG_connect_dag_instanced(patchPassed);
    MSG_connect_dag_uninstanced(patchPassed);
    MSG_connect_dag_deleted(patchDeleted);
    MSG_connect_dag_modified_geometry(patchChanged);
    MSG_connect_dag_replace_geometry(patchChanged);
}

}  // namespace qxDMD
