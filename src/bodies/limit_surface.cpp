/*
 * Keeps the surface nodes of a subdivision body in step with its control cage. run() compares the
 * cage that is shown with the current one, computes surfaces for the faces affected, and either
 * changes their patches or gives them other nodes. Surfaces that can be computed again stay out of
 * the history: ShownCommand swaps the cages and faces and reshapes the patches on undo and redo.
 * That works only while m_shown is the cage that the nodes stand for, so whatever changes one must
 * change the other.
 */
#include "bodies/limit_surface.h"

#include <algorithm>
#include <utility>

#include "application/undo.h"
#include "bodies/patch_heirs.h"
#include "bodies/subdiv_looks.h"
#include "bodies/subdiv_patchwork.h"
#include "commands/history.h"
#include "commands/subdiv/new_patches.h"
#include "events/events.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/transforms.h"
#include "modelling/limit_surface.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "shapes/nearly_same.h"

using qxHearthBase::Touched;
using qxHearthBase::TouchedAll;
using qxLinear::AffineMatrix;
using qxZQ::zqCompactSurface;

namespace qxDMD {

// ---- What has changed

CageChanges changesBetween(const Subdiv::Cage& before, const Subdiv::Cage& after) {
    // A vertex that only moves touches the faces around it and leaves isTopology false. That takes
    // an edge which comes, goes or is linked in another way. Faces that only the earlier cage has
    // go to removed, as nothing can be computed for them.
    CageChanges changes;
    const auto touch = [&](int32_t e) { changes.touched.push_back(after.faceOf(e)); };
    after.eachDifference(
        before,
        [&](int32_t v) {
            if (after.hasVertex(v)) after.eachFrom(v, touch);
        },
        [&](int32_t e) {
            const bool isThere = after.hasEdge(e), wasThere = before.hasEdge(e);
            if (isThere) touch(e);
            changes.isTopology |= isThere != wasThere || (isThere && (after.from(e) != before.from(e) ||
                                                                      after.next(e) != before.next(e) ||
                                                                      after.twin(e) != before.twin(e)));
        },
        [&](int32_t f) {
            if (after.hasFace(f))
                changes.touched.push_back(f);
            else if (before.hasFace(f))
                changes.removed.push_back(f);
        });
    // A face is named once for each of its edges that differ, and unique drops only neighbours: 7,
    // 3, 7 has to become 3, 7, 7 before it can become 3, 7.
    std::sort(changes.touched.begin(), changes.touched.end());
    changes.touched.erase(std::unique(changes.touched.begin(), changes.touched.end()), changes.touched.end());
    return changes;
}

// ---- Surfaces on nodes

namespace {

/// From a patch to its body. Users may have moved it, or its group, or taken it out.
AffineMatrix placeInBody(const Dag_node* patch, const Dag_node* body) {
    // Multiplies from the patch upwards, its own transform first.
    AffineMatrix place;
    for (const Dag_node* node = patch; node != body; node = DAG_get_parent(node)) {
        // The root was reached without meeting the body, so the way leads through the world
        // instead.
        if (!node) return MO_true_global_affine(patch, true) * MO_true_inverse_global_affine(body, true);
        // Nodes without a transform are passed over, which keeps the result exactly the identity.
        // Callers compare it with AffineMatrix() without a tolerance.
        if (*DAG_transform_ptr(node) != DagTransform() || MO_get_node_quaternion(node))
            place = place * MO_local_affine(node);
    }
    return place;
}
// The walk comes first because placeInBody() has an answer for patches outside the body, too. What
// counts is the whole way: a patch moved by 2 in a group moved by -2 is in place.
bool isInPlace(const Dag_node* patch, const Dag_node* body) {
    for (const Dag_node* node = patch; node != body; node = DAG_get_parent(node))
        if (!node) return false;
    return placeInBody(patch, body) == AffineMatrix();
}

/// As the patch has to hold it, so that it lies on the limit surface. Nodes hold rational surfaces.
ZqOwned<zq_surface> surfaceFor(const Dag_node* patch, const Dag_node* body, const zqCompactSurface& limit) {
    ZqOwned<zq_surface> surface(limit.toZQ());
    DAG_prepare_zq_surface(surface.get());
    const AffineMatrix place = placeInBody(patch, body);
    if (place == AffineMatrix()) return surface;
    // The node's transforms are applied on top of what it holds, so they are taken out beforehand.
    // With a patch moved by 5 along x, a limit point at x = 7 is held at x = 2. A transform
    // without an inverse, such as a scale of 0, leaves the surface as computed.
    if (const auto inverse = place.inverse()) {
        const qxLinear::ProjMatrix matrix(*inverse);
        MO_transform_zq_surface(matrix.array(), surface.get());
    }
    return surface;
}

// Exact, to the last digit: the same cage gives the same numbers again, and anything else has to
// be written.
bool isSame(const zq_surface& a, const zq_surface& b) {
    return a.u.knots == b.u.knots && a.v.knots == b.v.knots && a.cvs == b.cvs;
}
// Compares counts only. Knots may differ in value and the make is still the same.
bool haveSameMake(const zq_surface& a, const zq_surface& b) {
    return a.u.knots.size() == b.u.knots.size() && a.v.knots.size() == b.v.knots.size() &&
           a.cvs.size() == b.cvs.size();
}

bool isInScene(const Dag_node* node) {
    return node && !DAG_is_deleted(node);
}

constexpr const char* kFaceName = "SubdivFace";
constexpr const char* kPatchName = "SubdivPatch";

/// The nodes of a new face, below the body.
SubdivFaceRef makeFace(Subdiv& body, int32_t id, std::span<const zqCompactSurface> surfaces) {
    // A face with one surface has the patch itself as its node; with more, the patches hang below
    // a plain node. The body's list of faces isn't changed here. That is left to ShownCommand, so
    // that undo can take the face out again.
    Dag_node* bodyNode = body.dagNode();
    const int layer = DAG_get_layer_id(bodyNode);
    const auto onLayer = [&](Dag_node* node) { return DAG_set_layer_id(node, layer), node; };
    auto face = std::make_shared<SubdivFace>(SubdivFace{&body, id, nullptr, {}});
    if (surfaces.size() == 1) {
        face->node = onLayer(DAG_new_surface_node(surfaces[0].toZQ(), kFaceName));
        face->patches = {face->node};
    } else {
        face->node = onLayer(DAG_new_node(kFaceName));
        for (const zqCompactSurface& surface : surfaces)
            face->patches.push_back(onLayer(DAG_new_surface_node(surface.toZQ(), kPatchName)));
        for (Dag_node* patch : face->patches) DAG_insert_below(face->node, patch);
    }
    attachFace(face);
    DAG_insert_below(bodyNode, face->node);
    return face;
}

}  // namespace

// ---- Undo

/// A face in its place, or none.
struct FaceSlot {
    int32_t id;
    SubdivFaceRef face;
};
void eachRecord(const FaceSlot& slot, const auto& visit) {
    eachRecord(slot.face, visit);
}

/// The surfaces show another state of the cage. Neither state's surfaces are kept: they come out the same again. Faces that come
/// or go are nodes, which have commands of their own. Where all are made anew, each is recorded by itself: what they were made with, such
/// as where the body stood, may be undone after this.
class ShownCommand final : public qxHearthBase::ModelCommand<ShownCommand> {
 public:
    // m_other starts as the cage to show, with a new number for its state, and m_expected as the
    // state that is shown now. Each exchange turns both pairs round, so undo and redo are the same
    // step.
    ShownCommand(qxUndo::Group* group, Subdiv& body, Subdiv::Cage cage, std::vector<FaceSlot> slots,
                 bool areRecorded = false)
        : ModelCommand(group),
          m_areRecorded(areRecorded),
          m_node(this, body.dagNode()),
          m_other(std::move(cage)),
          m_slots(this, std::move(slots)),
          m_mirror(body.getLimitSurface().findMirror()),
          m_state(SubdivLimitSurface::nextNumber()),
          m_expected(body.getLimitSurface().m_state) {}
    bool apply() override { return exchange(); }
    bool undo() override { return exchange(); }
    size_t getNumBytesUsed() const override {
        const Subdiv* body = Subdiv::get(m_node);
        return sizeof(*this) + m_slots->size() * sizeof(FaceSlot) +
               (body ? m_other.bytesBeside(body->getControlCage()) : 0);
    }

 private:
    bool exchange() {
        Subdiv* body = Subdiv::get(m_node);
        // Without a body there is nothing to show, and the history can go on.
        if (!body) return true;
        SubdivLimitSurface& limit = *body->m_limit;
        // Has to come before the swap, while m_other is still the cage to come.
        const CageChanges changes = changesBetween(limit.m_shown, m_other);
        // The first time, run() has already reshaped the patches. Later it is done here, unless
        // the replacements were recorded and are undone by their own commands.
        if (hasBeenDone() && !m_areRecorded) reshape(limit, changes);
        std::swap(limit.m_shown, m_other);
        std::swap(limit.m_mirror, m_mirror);
        limit.m_number = SubdivLimitSurface::nextNumber();
        exchangeFaces(*body);
        // Say that the state was 4 and the new one is 9. Applying puts in 9 and finds 4, as
        // expected; undo puts in 4 and expects 9. Any other number means that the surfaces were
        // changed in between without this history, and then all of them are made again.
        if (std::exchange(limit.m_state, m_state) != m_expected)
            limit.startAfresh();  // changed past the history
        m_state = std::exchange(m_expected, limit.m_state);
        if (!isInScene(m_node)) return true;
        MSG_send_subdiv_modified(m_node);
        // Slots count as well: a face that the user deletes leaves the cage as it was, but not the
        // nodes.
        if (changes.isTopology || !m_slots->empty()) MSG_send_subdiv_topology_modified(m_node);
        return true;
    }
    void reshape(SubdivLimitSurface& limit, const CageChanges& changes) {
        // A limit surface depends on the cage around its face, so neighbours of what changed may
        // need new numbers, too.
        std::vector<int32_t> faces = qxDGA::facesThatFollow(m_other, changes.touched);
        std::erase_if(faces, [&](int32_t f) {
            // Faces in slots are exchanged as whole nodes and bring their own surfaces.
            const auto isIt = [f](const FaceSlot& slot) { return slot.id == f; };
            const SubdivFace* face = limit.m_body.getFace(f);
            return !face || !isInScene(face->node) || std::ranges::any_of(*m_slots, isIt);
        });
        // The command computes these again in either direction, so they mustn't become steps of
        // the history.
        const qxHearthBase::Unrecorded unrecorded;
        limit.reshape(faces, limit.surfacesOf(m_other, faces));
    }
    void exchangeFaces(Subdiv& body) {
        std::vector<FaceSlot> slots = *m_slots;
        for (FaceSlot& slot : slots) {
            // A new face may have a number past the end: 12 in a list of 10 makes it 13 long.
            if (size_t(slot.id) >= body.m_faces.size()) body.m_faces.resize(slot.id + 1);
            std::swap(body.m_faces[slot.id], slot.face);
            // A face that is out of the body must not point to it, since isPatchModified() tells
            // by this pointer whose face it is. The slot keeps it alive for the way back.
            if (slot.face) slot.face->body = nullptr;
            if (body.m_faces[slot.id]) body.m_faces[slot.id]->body = &body;
        }
        m_slots = {this, std::move(slots)};
    }

    const bool m_areRecorded;
    Touched<Dag_node> m_node;
    Subdiv::Cage m_other;
    TouchedAll<std::vector<FaceSlot>> m_slots;
    std::optional<SubdivLimitSurface::Mirror> m_mirror;
    uint64_t m_state, m_expected;  ///< of the other cage, and of the one that is shown
};

// ---- Following the cage

uint64_t SubdivLimitSurface::nextNumber() {
    // One count for all bodies, from 1 upwards, so no two states or shown cages share a number.
    static uint64_t last = 0;
    return ++last;
}

// The cage given is the one that the body's nodes already show. If it equals the control cage and
// no renewal is due, the surfaces are left as they are.
void SubdivLimitSurface::begin(const Subdiv::Cage& shown) {
    m_shown = shown;
    m_number = nextNumber();
    m_links.push_back(
        std::make_unique<DependenceLink>(*this, DependenceLink::Reads, static_cast<const void*>(&m_body)));
    m_links.push_back(std::make_unique<DependenceLink>(*this, DependenceLink::Makes, m_body.dagNode()));
    settle();
    if (m_mustRenew || !(m_shown == m_body.getControlCage())) touch();
}

bool SubdivLimitSurface::isThere() const {
    return isInScene(m_body.dagNode());
}

// Only for nodes that already show this cage, as no surface is computed. The caller's state is
// swapped for the present one, which can be handed back to return.
void SubdivLimitSurface::takeOver(const Subdiv::Cage& cage, uint64_t& state) {
    m_shown = cage;
    m_number = nextNumber();
    std::swap(m_state, state);
}

// The flag makes the next run() treat every surface as wrong, even if the cage is the same.
void SubdivLimitSurface::renew() {
    m_mustRenew = true;
    touch();
}

// Emptying m_shown does more than renew(): run() leaves out faces that the shown cage has and the
// body lacks, as deleted by the user. With an empty cage those are made again.
void SubdivLimitSurface::startAfresh() {
    m_shown = {};
    renew();
}

// Shows the same cage with an empty slot. The cage still has the face while the body doesn't, and
// by that run() knows to leave it out.
void SubdivLimitSurface::dropFace(int32_t id) {
    qxHearthBase::runCommand<ShownCommand>(m_body, m_shown, std::vector{FaceSlot{id, nullptr}});
}

void SubdivLimitSurface::exchangeParameters() {
    // The old value goes back at the end, so a call made during other work doesn't end that work's
    // mark.
    const bool wasAtWork = std::exchange(m_isAtWork, true);
    std::vector<Dag_node*> patches;
    m_body.eachFace([&](const SubdivFace& face) {
        patches.insert(patches.end(), face.patches.begin(), face.patches.end());
    });
    for (Dag_node* patch : patches)
        if (isInScene(patch)) mo_srf_node_reverse_dir(patch, UvChange::Swap);
    m_isAtWork = wasAtWork;
}

// The direction of the normal counts: (0, 1, 0) and (0, -1, 0) differ by a length of 2, so a
// flipped plane is another mirror.
bool SubdivLimitSurface::Mirror::isNear(const Mirror& other) const {
    constexpr double kSame = 1e-9;
    return (plane.normal() - other.plane.normal()).length() < kSame &&
           std::abs(plane.eval(other.plane.point())) < kSame && std::abs(tolerance - other.tolerance) < kSame;
}

// Answers in the body's own space, where the cage is. None when symmetry is off.
std::optional<SubdivLimitSurface::Mirror> SubdivLimitSurface::findMirror() const {
    const Subdiv& body = m_body.keeper();
    const SubdivSymmetry& symmetry = body.symmetry();
    if (!symmetry.isOn) return std::nullopt;
    double origin[3] = {}, normal[3] = {0, 1, 0};
    LY_get_symmetry_plane(body.symmetryLayer(), origin, normal);
    const AffineMatrix toBody = MO_true_inverse_global_affine(body.dagNode(), true);
    // The distance is given in the world and shrinks or grows with the body. For a body scaled by
    // 2, a unit normal comes out 0.5 long, and a distance of 0.1 becomes 0.05.
    const qxLinear::Vector across = qxLinear::Vector(normal) * toBody;
    return Mirror{qxLinear::Plane(qxLinear::Point(origin), qxLinear::Normal(normal)) * toBody,
                  symmetry.distance * across.length()};
}

/// Surfaces that were stored are believed.
void SubdivLimitSurface::renewIfMirrorMoved() {
    const auto now = findMirror();
    // Only a move from one plane to another renews. m_mirror keeps the old plane then, because the
    // next ShownCommand finds the new one and swaps them, so that undo has the old one back.
    if (now && m_mirror && !m_mirror->isNear(*now)) return renew();
    m_mirror = now;
}

// One flat list: all surfaces of the first face, then those of the next. Callers take an empty
// list for a failure if they asked for any face.
SubdivLimitSurface::Surfaces SubdivLimitSurface::surfacesOf(const Subdiv::Cage& cage,
                                                            const std::vector<int32_t>& faces) const {
    const auto its = findMirror();
    if (!its) return qxDGA::limitSurfaces(cage, faces);
    const qxDGA::CageMirror mirror{its->plane, its->tolerance};
    return qxDGA::limitSurfaces(cage, faces, &mirror);
}

bool SubdivLimitSurface::isPatchModified(const Dag_node* patch) const {
    const SubdivFace* face = SubdivFace::get(patch);
    const zq_surface* current = DAG_get_zq_surface(patch);
    // What can't be compared counts as modified.
    if (!face || face->body != &m_body || !m_shown.hasFace(face->id) || !current) return true;
    // Patches stand in the order of their face's surfaces, so the position of one finds the other.
    const auto place = size_t(std::ranges::find(face->patches, patch) - face->patches.begin());
    const Surfaces surfaces = surfacesOf(m_shown, {face->id});
    return place >= surfaces.size() ||
           !MS_is_nearly_same(*surfaceFor(patch, m_body.dagNode(), surfaces[place]), *current);
}

/// Surfaces of the same make lend their numbers to those that are there. What users have moved may stand elsewhere at another time, and is
/// recorded.
void SubdivLimitSurface::reshape(const std::vector<int32_t>& faces, const Surfaces& surfaces) {
    const bool wasAtWork = std::exchange(m_isAtWork, true);
    auto surface = surfaces.begin();
    for (const int32_t f : faces) {
        // A copy, as the face's own list might change while surfaces are replaced.
        const std::vector<Dag_node*> patches = m_body.getFace(f)->patches;
        for (Dag_node* patch : patches) {
            if (surface == surfaces.end()) break;
            // Moves on before any patch is skipped; otherwise each later patch would get its
            // neighbour's surface.
            const zqCompactSurface& limit = *surface++;
            const zq_surface* current = DAG_get_zq_surface(patch);
            if (!current || !isInScene(patch) || !isInPlace(patch, m_body.dagNode())) continue;
            ZqOwned<zq_surface> wanted = surfaceFor(patch, m_body.dagNode(), limit);
            // Another make is left to replaceRecorded(), since undo couldn't bring it back from
            // here.
            if (haveSameMake(*wanted, *current) && !isSame(*wanted, *current))
                DAG_replace_zq_surface(patch, wanted.release());
        }
    }
    m_isAtWork = wasAtWork;
}

/// What users have made of patches by hand stays as templates, beside the body.
void SubdivLimitSurface::keepEdited(const std::vector<Dag_node*>& patches) {
    if (patches.empty()) return;
    Dag_node* const bodyNode = m_body.dagNode();
    Dag_node* group = DAG_new_node(DAG_get_name(bodyNode));
    // The group stands where the body does, and each copy gets its whole way to the body as one
    // transform. So the copies stay where the patches were, however deep those hung.
    DAG_copy_transform(bodyNode, group);
    DAG_insert_beside(bodyNode, group);
    for (Dag_node* patch : patches) {
        Dag_node* copy = DAG_copy_node(patch);
        MO_set_transform_from_affine(placeInBody(patch, bodyNode), copy);
        DAG_insert_below(group, copy);
        DAG_set_templated(copy, true);
    }
}

/// Surfaces that ShownCommand can't make anew are recorded one by one: others have changed or moved them, or they get another make.
void SubdivLimitSurface::replaceRecorded(const std::vector<int32_t>& faces, const Surfaces& surfaces,
                                         bool all) {
    struct Replacement {
        Dag_node* patch;
        ZqOwned<zq_surface> surface;
    };
    // Collected first and written last: keepEdited() has to copy the patches while they still hold
    // what the user made.
    std::vector<Replacement> replacements;
    std::vector<Dag_node*> edited;
    auto surface = surfaces.begin();
    for (const int32_t f : faces)
        for (Dag_node* patch : m_body.getFace(f)->patches) {
            // Taken without a check for the end. makeFaces() lets only faces stand whose number of
            // patches equals their number of surfaces.
            const zqCompactSurface& limit = *surface++;
            const zq_surface* current = DAG_get_zq_surface(patch);
            if (!current) continue;
            const bool isEdited =
                std::exchange(SubdivPatch::get(patch)->mayBeEdited, false) && isPatchModified(patch);
            const bool isOfSameMake = int(current->u.knots.size()) == limit.getNumUKnots() &&
                                      int(current->v.knots.size()) == limit.getNumVKnots();
            // These are for reshape(), which needs no record.
            if (!isEdited && !all && isOfSameMake && isInPlace(patch, m_body.dagNode())) continue;
            ZqOwned<zq_surface> wanted = surfaceFor(patch, m_body.dagNode(), limit);
            if (isSame(*wanted, *current)) continue;
            // A patch that something else in the graph makes gets no copy, as its shape isn't the
            // user's handiwork.
            if (isEdited && graph().linkedWith(patch, DependenceLink::Makes).empty()) edited.push_back(patch);
            replacements.push_back({patch, std::move(wanted)});
        }
    keepEdited(edited);
    for (Replacement& each : replacements)
        if (isInScene(each.patch)) DAG_replace_zq_surface(each.patch, each.surface.release());
}

/// Who reads what leaves the body goes on with what comes in its place. Where no face has stayed, this wears its look, too.
static void letGiveWay(const Subdiv::Cage& before, const std::vector<SubdivFaceRef>& leaving,
                       const Subdiv::Cage& after, const std::vector<FaceSlot>& slots, bool areAllNew) {
    const auto isRead = [](const SubdivFaceRef& face) {
        return std::ranges::any_of(
            face->patches, [](const Dag_node* patch) { return !MO_cmd_users(patch, NodeUse::Read).empty(); });
    };
    // Looking for heirs is worth it only if somebody reads a patch that leaves, or if the look has
    // to be handed on.
    if (leaving.empty() || (!areAllNew && std::ranges::none_of(leaving, isRead))) return;
    std::vector<SubdivFaceRef> coming;
    for (const FaceSlot& slot : slots)
        if (slot.face) coming.push_back(slot.face);
    for (const PatchHeirs& its : findPatchHeirs(before, leaving, after, coming)) {
        if (areAllNew)
            for (const PatchInCage& heir : its.heirs) FaceLooks::dress(heir.node, its.patch.node);
        MO_patch_gives_way(its);
    }
}

/// Those of the whole know its patches. One that is deleted later, without a body, couldn't tell them.
static void leaveTrims(const SubdivFace& face) {
    MultiSurface* const whole = MultiSurfacePatch::find(face.patches.front())->owner();
    if (!whole || whole->getTrimInfo().stages.empty()) return;
    // Changed as a copy and set as a whole.
    MsfTrimInfo trims = whole->getTrimInfo();
    for (Dag_node* patch : face.patches) trims.removePatch(patch);
    whole->setTrimInfo(std::move(trims));
}

/// As if no surface were right.
CageChanges SubdivLimitSurface::allOf(const Subdiv::Cage& cage) const {
    // Removed faces are found by the nodes that the body has, not by m_shown, which may be wrong
    // or empty here.
    CageChanges all;
    cage.eachFace([&](int32_t f) { all.touched.push_back(f); });
    m_body.eachFace([&](const SubdivFace& face) {
        if (!cage.hasFace(face.id)) all.removed.push_back(face.id);
    });
    return all;
}

struct SubdivLimitSurface::Turnover {
    std::vector<int32_t> standing;  ///< faces that keep their nodes
    // In the order of standing, one after another, as reshape() and replaceRecorded() read them.
    Surfaces theirs;
    std::vector<FaceSlot> slots;  ///< of all others
    // Held here as well, because the body's list lets go of them only when ShownCommand runs.
    std::vector<SubdivFaceRef> leaving;
};

/// Faces with another number of surfaces than before get other nodes.
SubdivLimitSurface::Turnover SubdivLimitSurface::makeFaces(const Subdiv::Cage& cage,
                                                           const std::vector<int32_t>& faces,
                                                           const Surfaces& surfaces,
                                                           const std::vector<int32_t>& removed,
                                                           FaceLooks& looks) {
    Turnover made;
    const auto leave = [&](int32_t f) {
        // The check also guards the index: a new face may be past the end of m_faces.
        if (m_body.getFace(f)) made.leaving.push_back(m_body.m_faces[f]);
    };
    size_t next = 0;
    for (const int32_t f : faces) {
        // Each face takes its share of the flat list. A face with four corners has one surface and
        // one with five has five, so counts of 1, 5 and 1 take places 0, 1 to 5, and 6. A face
        // that goes from four corners to five can't keep its single node.
        const std::span all(&surfaces[next], qxDGA::limitSurfaceCount(cage, f));
        next += all.size();
        const SubdivFace* face = m_body.getFace(f);
        if (face && face->patches.size() == all.size()) {
            made.standing.push_back(f);
            made.theirs.insert(made.theirs.end(), all.begin(), all.end());
            continue;
        }
        made.slots.push_back({f, makeFace(m_body, f, all)});
        looks.add(*made.slots.back().face, face);
        leave(f);
    }
    for (const int32_t f : removed) {
        leave(f);
        // One that the user had deleted before has no node to take out and needs no slot.
        if (m_body.getFace(f)) made.slots.push_back({f, nullptr});
    }
    return made;
}

/// Answers those that somebody follows: they have to be there until the others show.
static std::vector<SubdivFaceRef> deleteUnfollowed(std::vector<SubdivFaceRef> leaving) {
    std::vector<const Dag_node*> gone;
    for (const SubdivFaceRef& face : leaving)
        gone.insert(gone.end(), face->patches.begin(), face->patches.end());
    // Puts those that nobody follows in front, to be deleted at once, and gives back the range of
    // the others.
    const auto followed = std::ranges::stable_partition(leaving, [&](const SubdivFaceRef& face) {
        return std::ranges::none_of(
            face->patches, [&](const Dag_node* patch) { return MO_is_followed_on_patch(patch, gone); });
    });
    for (const SubdivFaceRef& face : std::span(leaving.begin(), followed.begin()))
        DAG_delete_node(face->node);
    return {followed.begin(), followed.end()};
}

void SubdivLimitSurface::run() {
    if (&m_body.keeper() != &m_body) return;  // it has no surfaces of its own
    const qxHearthBase::RecordsStay stay;
    // A copy, so that all steps below work on one cage, whatever handlers do to the body's.
    const Subdiv::Cage cage = m_body.getControlCage();
    const bool renewsAll = std::exchange(m_mustRenew, false);
    const CageChanges changes = renewsAll ? allOf(cage) : changesBetween(m_shown, cage);
    m_hasFailed = false;
    if (changes.isNone()) return;

    std::vector<int32_t> faces = qxDGA::facesThatFollow(cage, changes.touched);
    // The shown cage has such a face but the body has no node for it. Computing it would bring
    // back what the user took away.
    const auto wasDeletedByUser = [&](int32_t f) { return m_shown.hasFace(f) && !m_body.getFace(f); };
    std::erase_if(faces, wasDeletedByUser);
    const Surfaces surfaces = surfacesOf(cage, faces);
    // Nothing has been changed yet, and m_shown stays, so the next run compares with the same cage
    // again.
    if (surfaces.empty() && !faces.empty()) {
        m_hasFailed = true;
        return;
    }

    m_isAtWork = true;
    FaceLooks looks(m_body);
    Turnover made = makeFaces(cage, faces, surfaces, changes.removed, looks);
    looks.apply(cage);
    // Readers are led to the new patches while the old ones still exist; only then may any be
    // deleted.
    letGiveWay(m_shown, made.leaving, cage, made.slots, looks.areAllNew(cage));
    const std::vector<SubdivFaceRef> followed = deleteUnfollowed(std::move(made.leaving));

    // Has to come before reshape(), which would overwrite edited patches without a copy or a
    // record. What is written here is the same as wanted by then, and reshape() passes over it.
    replaceRecorded(made.standing, made.theirs, renewsAll);
    {
        const qxHearthBase::Unrecorded unrecorded;
        reshape(made.standing, made.theirs);
    }
    for (const SubdivFaceRef& face : followed) leaveTrims(*face);
    // From here on the body has the new faces, and m_shown is this cage.
    qxHearthBase::runCommand<ShownCommand>(m_body, cage, std::move(made.slots), renewsAll);
    for (const SubdivFaceRef& face : followed) std::ranges::for_each(face->patches, MO_draw_beside_patch);
    // Last, since followers needed the old patches until the new ones were in place.
    for (const SubdivFaceRef& face : followed) DAG_delete_node(face->node);
    m_isAtWork = false;
    dropBroken(faces);
}

/// Message handlers may have deleted some of what they heard of.
void SubdivLimitSurface::dropBroken(const std::vector<int32_t>& faces) {
    const auto isWhole = [](const SubdivFace& face) {
        return isInScene(face.node) && std::ranges::all_of(face.patches, isInScene);
    };
    // A handler may have deleted the body itself, and then there is nothing left to put right.
    if (!isInScene(m_body.dagNode())) return;
    for (const int32_t f : faces)
        if (const SubdivFace* face = m_body.getFace(f); face && !isWhole(*face)) dropFace(f);
}

std::vector<qxLinear::Point> SubdivLimitSurface::limitPoints(const Subdiv::Cage& cage,
                                                             std::span<const int32_t> vertices) const {
    const auto its = findMirror();
    if (!its) return qxDGA::limitPoints(cage, vertices);
    const qxDGA::CageMirror mirror{its->plane, its->tolerance};
    return qxDGA::limitPoints(cage, vertices, &mirror);
}

// Changes the cage that is handed in, not the body's. It uses the same mirror as surfacesOf(), so
// the points agree with the surfaces made from that cage.
bool SubdivLimitSurface::moveLimitPoints(Subdiv::Cage& cage, std::span<const int32_t> vertices,
                                         std::span<const qxLinear::Point> places) const {
    const auto its = findMirror();
    if (!its) return qxDGA::moveLimitPoints(cage, vertices, places);
    const qxDGA::CageMirror mirror{its->plane, its->tolerance};
    return qxDGA::moveLimitPoints(cage, vertices, places, &mirror);
}

// Goes by the control cage rather than m_shown, so the answer holds even before run() has caught
// up. None for a vertex without edges, or if the surface can't be made or evaluated.
std::optional<SubdivLimitSurface::Place> SubdivLimitSurface::limitPlace(int32_t vertex) const {
    const Subdiv::Cage& cage = m_body.getControlCage();
    const int32_t e = cage.hasVertex(vertex) ? cage.anyFrom(vertex) : qxGeom::kNone;
    if (e == qxGeom::kNone) return std::nullopt;
    // A face with four corners has one surface, which runs from the first; of others each corner starts one.
    const int32_t faces[] = {cage.faceOf(e)};
    size_t corner = 0;
    // Counts the steps from the face's first edge to the one that starts at the vertex.
    for (int32_t side = cage.firstEdge(faces[0]); side != e; side = cage.next(side)) ++corner;
    const auto surfaces = surfacesOf(cage, {faces[0]});
    if (surfaces.empty()) return std::nullopt;
    const bool isWhole = surfaces.size() == 1;
    const ZqOwned<zq_surface> surface(surfaces[isWhole ? 0 : corner].toZQ());
    double domain[4], point[3], normal[3];
    if (zq_domain(surface.get(), domain) != 0) return std::nullopt;
    // With one surface, corners 0 to 3 lie at least u and v, greatest u, greatest u and v, and
    // greatest v. With several, the vertex is at the start of the surface of its corner.
    const double u = domain[isWhole && (corner == 1 || corner == 2) ? 2 : 0];
    const double v = domain[isWhole && corner >= 2 ? 3 : 1];
    if (zq_eval_srf_0_n(u, v, surface.get(), point, normal) != 0) return std::nullopt;
    const auto toWorld = MO_true_global_affine(m_body.dagNode(), true);
    // Normals need a matrix of their own, or an uneven scale would tilt them off the surface.
    return Place{qxLinear::Point(point) * toWorld, qxLinear::Normal(normal) * toWorld.normalMatrix()};
}

}  // namespace qxDMD
