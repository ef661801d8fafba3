/*
 * Makes wrappers invalid when the records they stand for are deleted, and hands them to the
 * successor when a record is exchanged. installDeletionHooks sets the hooks and event listeners,
 * removeDeletionHooks takes them away, and the usual handler ends in invalidate. Nodes and
 * geometry work from the inside out: what hangs on them is dropped before their own key. Where a
 * key is shared with wrappers that must survive, as with joints and set members, an iterator picks
 * out those to drop.
 */
#include "api/core/records/deleted_records.h"

#include <cstddef>

#include "animation/actions.h"
#include "api/animation/keys.h"
#include "api/core/friend.h"
#include "api/core/records/dictionary.h"
#include "application/application.h"
#include "bodies/subdiv.h"
#include "events/deletions.h"
#include "events/events.h"
#include "meshes/polyset.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"
#include "references/placements.h"
#include "scene/described/curve_attributes.h"
#include "scene/hanging/metadata.h"
#include "scene/node.h"
#include "scene/shapes/surface_curves.h"
#include "vorel/VoSetMember.h"

namespace {

// Answers 0 whether or not anything was done, so that hooks can return it directly. Off the model
// thread the wrappers keep their keys.
int invalidate(const VoHashKey& key) {
    if (VO_isModelThread()) VoFriend::invalidateAll(key);
    return 0;
}

// ---- A node's contents take along what wrappers can stand for within them

void invalidateCurvePoints(zq_spline* spline) {
    if (!spline || !spline->nodes) return;  // nobody has asked for one
    for (zq_cnode* cv = startt_node(spline); cv; cv = cv->next) api_notify_curve_cv_deleted(cv);
}

void invalidateSurfacePoints(zq_surface* surface) {
    if (!surface || !surface->nodes) return;
    for (zq_snode* row = zq_corner_node(surface); row; row = row->nextv)
        for (zq_snode* cv = row; cv; cv = cv->nextu) api_notify_surface_cv_deleted(cv);
}

// deleteSplineOnTEdge is called directly and not through invalidate, so it needs its own test for
// the model thread.
void invalidateEdge(zq_tedge* edge) {
    if (VO_isModelThread()) VoFriend::deleteSplineOnTEdge(edge);
    invalidate(VoHashKey(edge));
}

// Goes through the rings of faces, boundaries and edges and drops the innermost first. Trim
// regions of a surface and the faces of a shell both come through here.
void invalidateTrims(zq_face* faces) {
    zq_for_ring(faces, [](zq_face* face) {
        zq_for_ring(face->outer, [](zq_boundary* boundary) {
            zq_for_ring(boundary->first, invalidateEdge);
            invalidate(VoHashKey(boundary));
        });
        invalidate(VoHashKey(face));
    });
}

/// What a curve or surface was built as
void invalidateAttributes(const Attributes* first) {
    for (; first; first = first->next) invalidate(VoHashKey(first));
}

// Trim regions and curves on the surface hang on the geometry record itself and go whatever the
// kind, even without an object. The getters for spline, surface and shell are called only once the
// kind is known.
int geometryDeleted(Spline_surface* geometry) {
    invalidateTrims(DAG_ss_get_first_trim_region(geometry));
    for (const MO_Curve_on_Surface* curve = geometry->curvesOnSurface; curve; curve = curve->next)
        invalidate(VoHashKey(curve));
    if (const zq_ob* object = geometry->geometry) {
        if (object->kind == ZqKind::Spline) {
            zq_spline* const spline = DAG_ss_get_zq_spline(geometry);
            invalidateCurvePoints(spline);
            invalidateAttributes(MO_spline_first_attribute(spline));
        }
        if (object->kind == ZqKind::Surface) {
            zq_surface* const surface = DAG_ss_get_zq_surface(geometry);
            invalidateSurfacePoints(surface);
            invalidateAttributes(MO_surface_first_attribute(surface));
        }
        if (object->kind == ZqKind::Shell) invalidateTrims(DAG_ss_get_zq_shell(geometry)->first);
    }
    return invalidate(VoHashKey(geometry));
}

/// Whoever holds a record holds the one that takes its place.
template <class Record>
int recordExchanged(Record* record, Record* successor) {
    struct Holders final : VoDictionaryIterator {
        explicit Holders(Record* s) : key(s) {}
        // The answer 0 lets the walk go on, so that each holder of the old record gets the new
        // key.
        int func(VoHashable* wrapper) override { return VoFriend::setHashKey(wrapper, key), 0; }
        VoHashKey key;
    } holders(successor);
    VoFriend::applyToAll(VoHashKey(record), holders);
    return 0;
}

// A group answers 0 before any shape is looked up, so nothing beneath it is dropped here. For
// other nodes the parts of a shape go before the shape, and what DAG_get_down gives comes last.
int contentsDeleted(Dag_node* node) {
    if (DAG_is_group_type(node)) return 0;
    for (Spline_surface* each = DAG_get_spline_surface(node); each; each = each->next)
        api_notify_spline_surface_deleted(each);
    if (const PS_Polyset* polyset = DAG_get_polyset(node)) {
        polyset->vertexRecords().forEach([](const void* vertex) { invalidate(VoHashKey(vertex)); });
        polyset->polygonRecords().forEach([](const void* polygon) { invalidate(VoHashKey(polygon)); });
        invalidate(VoHashKey(polyset));
    }
    if (const MO_Mesh* mesh = DAG_get_mesh(node)) invalidate(VoHashKey(mesh));
    return invalidate(VoHashKey(DAG_get_down(node)));
}

void metadataDeleted(qxDMD::DagNodeMetadata* metadata) {
    invalidate(VoHashKey(metadata));
}

// An instanced node loses its metadata, its body and its own wrappers, but not those of its
// contents.
int nodeDeleted(Dag_node* node) {
    if (auto* metadata = qxDMD::DagNodeMetadata::find(node)) metadataDeleted(metadata);
    if (auto* body = qxDMD::Subdiv::get(node)) invalidate(VoHashKey(body));
    if (!DAG_is_instanced(node)) contentsDeleted(node);  // else other instances go on showing them
    return invalidate(VoHashKey(node));
}

/// Every universe has layers of the same numbers.
int layerDeleted(int layer) {
    struct : VoDictionaryIterator {
        // The dictionary files nothing under an empty key, so the wrapper no longer stands for the
        // layer.
        int func(VoHashable* wrapper) override { return VoFriend::setHashKey(wrapper, VoHashKey()), 0; }
    } wrappers;
    // The key has a null record; the number alone tells the layer.
    VoFriend::applyToAll(VoHashKey(nullptr, VoFriend::createLayerIDForSetData(layer)), wrappers);
    return 0;
}

/// A joint is filed under its node, which goes on without it.
int jointDeleted(Dag_node* node) {
    struct : VoDictionaryIterator {
        int func(VoHashable* wrapper) override {
            const auto* object = dynamic_cast<const VoObject*>(wrapper);
            // Whatever else is filed under the node, of another type or no VoObject at all, keeps
            // its key.
            if (object && object->type() == kJointType) VoFriend::setHashKey(wrapper, VoHashKey());
            return 0;
        }
    } joints;
    VoFriend::applyToAll(VoHashKey(node), joints);
    return 0;
}

/// The item may be in other sets too, and is filed under the same key there.
int setMemberDeleted(Set* set, int itemKind, void* item, Dag_node* node) {
    struct Members final : VoDictionaryIterator {
        explicit Members(Set* s) : set(s) {}
        int func(VoHashable* wrapper) override {
            const auto* member = dynamic_cast<VoSetMember*>(wrapper);
            // The key names item, node and kind but not the set, so the parent has to tell this
            // set's members from those of others.
            if (member && VoFriend::parentOf(member) == set) VoFriend::setHashKey(wrapper, VoHashKey());
            return 0;
        }
        Set* set;
    } members(set);
    VoFriend::applyToAll(VoHashKey(item, node, itemKind), members);
    return 0;
}

// Listens to both cos_deleted and cos_destroyed. A curve that was given back keeps its wrappers.
void curveOnSurfaceDeleted(int, MO_Curve_on_Surface* curve) {
    if (!MO_cos_was_given_back(curve)) invalidate(VoHashKey(curve));
}
void meshDeleted(int, MO_Mesh* mesh) {
    invalidate(VoHashKey(mesh));
}
void attributesDeleted(int, Attributes* attributes) {
    invalidate(VoHashKey(attributes));
}

// The file's own wrappers go in any case. Layers and objects are asked for only when the file has
// parts, and each loop ends at the first null.
void referenceFileDeleted(int, qxDMD::RefFile& file) {
    invalidate(VoHashKey(&file));
    if (!file.hasParts()) return;
    for (size_t i = 0; const auto* layer = file.layer(i); ++i) invalidate(VoHashKey(layer));
    for (size_t i = 0; const auto* object = file.object(i); ++i) invalidate(VoHashKey(object));
}
void referenceFileSetDeleted(int, qxDMD::RefFileset& fileset) {
    invalidate(VoHashKey(&fileset));
}

// An edge is told by its kind and needs invalidateEdge for its spline; for other kinds the key is
// enough.
int trimDeleted(zq_ob* trim) {
    if (trim->kind == ZqKind::TrimEdge) return invalidateEdge(static_cast<zq_tedge*>(trim)), 0;
    return invalidate(VoHashKey(trim));
}

// ---- Handlers

/// Nearly all wrappers are filed under the record alone.
template <class Record, class... Rest>
int recordDeleted(Record* record, Rest...) {
    return invalidate(VoHashKey(record));
}
// Only the type of the argument counts. `int (*)(MO_Category*)` fits both overloads and takes this
// one, the more specialised; `int (*)(int)` fits just the second and gets null, since there is no
// record to make a key of.
template <class Record, class... Rest>
auto usualHandler(int (*)(Record*, Rest...)) {
    return recordDeleted<Record, Rest...>;
}
template <class... Args>
std::nullptr_t usualHandler(int (*)(Args...)) {
    return nullptr;
}

struct Listener {
    int event;
    void (*listen)(bool on);
};
// The lambda captures nothing and so becomes a plain function pointer, which lets kListeners be
// constexpr. The casts to void give both arms of the condition the same type.
#define LISTENER(event, handler)                                                                             \
    {                                                                                                        \
        MSG_code_##event,                                                                                    \
            [](bool on) { on ? void(MSG_connect_##event(handler)) : void(MSG_disconnect_##event(handler)); } \
    }
constexpr Listener kListeners[] = {
    LISTENER(cos_deleted, curveOnSurfaceDeleted),     LISTENER(cos_destroyed, curveOnSurfaceDeleted),
    LISTENER(attributes_deleted, attributesDeleted),  LISTENER(mesh_deleted, meshDeleted),
    LISTENER(ref_file_removed, referenceFileDeleted), LISTENER(ref_fileset_removed, referenceFileSetDeleted),
};
// Has its value before constructors of static objects run, so invalidateBehindPrograms may read it
// at any time.
constinit bool areInstalled = false;

}  // namespace

bool api::isWrapped(const void* record) {
    struct : VoDictionaryIterator {
        // The answer 1 ends the walk at the first VoObject. Other things filed under the record
        // don't count, such as the entries of a VoObjectTable.
        int func(VoHashable* filed) override { return dynamic_cast<VoObject*>(filed) != nullptr; }
    } first;
    return VoFriend::applyToAll(VoHashKey(record), first) == 1;
}

void invalidateBehindPrograms(int event) {
    // Disconnecting and connecting again puts the listener behind those of programs. Before
    // installation this must not connect anything, as installDeletionHooks does so itself.
    for (const Listener& listener : kListeners)
        if (areInstalled && listener.event == event) listener.listen(false), listener.listen(true);
}

void installDeletionHooks() {
// Gives each kind in the list its usual handler or null. The special handlers below replace these,
// so they must be set afterwards.
#define DELETION(kind, arguments, names) api_set_##kind##_deleted_hook(usualHandler(deletions::kind));
#include "events/deletions.def"

    api_set_node_deleted_hook(nodeDeleted);
    api_set_contents_deleted_hook(contentsDeleted);
    api_set_spline_surface_deleted_hook(geometryDeleted);
    api_set_exchanged_surface_deleted_hook(recordExchanged<Spline_surface>);
    api_set_exchanged_category_deleted_hook(recordExchanged<MO_Category>);
    api_set_trim_deleted_hook(trimDeleted);
    for (const Listener& listener : kListeners) listener.listen(true);
    MSG_connect_metadata_pre_delete(metadataDeleted);
    areInstalled = true;
    api_set_joint_deleted_hook(jointDeleted);
    api_set_layer_deleted_hook(layerDeleted);
    api_set_action_deleted_hook(ActionLife::end);
    // The hash key of a keyframe is made of its action's address and its handle.
    api_set_keyframe_deleted_hook(
        [](Aa_Action* action, int handle) { return invalidate(VoHashKey(action, handle)); });
    // Keys that go together are passed on one at a time, each with its action.
    api_set_keyframes_deleted_hook([](Aa_Action* action, Aa_Keys* keys) {
        for (size_t i = 0; i < keys->count(); ++i)
            api_notify_keyframe_deleted(action, static_cast<int>((*keys)[i]));
        return 0;
    });
    api_set_set_member_deleted_hook(setMemberDeleted);
}

void removeDeletionHooks() {
    for (const Listener& listener : kListeners) listener.listen(false);
    MSG_disconnect_metadata_pre_delete(metadataDeleted);
    // From here on invalidateBehindPrograms does nothing; otherwise it would connect the listeners
    // again.
    areInstalled = false;
#define DELETION(kind, arguments, names) api_set_##kind##_deleted_hook(nullptr);
#include "events/deletions.def"
}
