// VoPickable: wrappers pick and unpick what they stand for.
#include "api/core/guards.h"
#include "api/organisation/picks.h"
#include "nurbs/records.h"
#include "picking/buddies.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "scene/item_kinds.h"
#include "scene/shapes/surface_curves.h"
#include "vorel/VoPickable.h"

namespace {

/// A curve on surface takes its picked vertices along.
void unpickVerticesOf(const MO_Curve_on_Surface* curve, Dag_node* surfaceNode) {
    for (Pick_item* item = PK_active_list(); item;) {
        // Read before the unpicking, which may take the item out of the list that is being walked.
        Pick_item* next = item->next;
        const bool isVertex = item->kind() == ITEM_CURVE_ON_SURFACE_CV && item->owner() == surfaceNode;
        // The owner alone is not enough, since several curves can lie on one surface; comparing
        // splines leaves the vertices of the other curves picked.
        if (isVertex && static_cast<zq_cnode*>(item->object())->spline == curve->spline)
            PK_unpick_item(item->kind(), item->object(), surfaceNode);
        item = next;
    }
}

struct Item {
    int kind = 0;
    void* object = nullptr;
    void* parent = nullptr;
};

VoStatusCode pickOne(VoPickable* pickable) {
    Item item;
    if (!VoFriend::extractType(pickable, item.kind, item.object, item.parent)) return fail(38000);
    const bool picked = PK_buddy_item_pick(item.kind, item.object, static_cast<Dag_node*>(item.parent), true);
    return picked ? kSuccess : fail(38001);
}

VoStatusCode unpickOne(VoPickable* pickable) {
    Item item;
    if (!VoFriend::extractType(pickable, item.kind, item.object, item.parent)) return fail(38002);
    auto* parent = static_cast<Dag_node*>(item.parent);
    // The vertices go first, while the curve's spline is still at hand to recognise them by.
    if (item.kind == ITEM_CURVE_ON_SURFACE)
        unpickVerticesOf(static_cast<MO_Curve_on_Surface*>(item.object), parent);
    return PK_buddy_item_pick(item.kind, item.object, parent, false) ? kSuccess : fail(38003);
}

// Stops at the first failure and returns its status, but keeps what was done before it. If the
// second of three objects fails, the first stays changed and is announced, and the third is not
// tried. A count of 0 succeeds, even with a null array, and is announced as well.
VoStatusCode forAll(VoStatusCode (*change)(VoPickable*), VoPickable** objects, size_t count) {
    if (!objects && count > 0) return kInvalidArgument;
    VoStatusCode status = kSuccess;
    size_t done = 0;
    while (done < count && status == kSuccess)
        if ((status = change(objects[done])) == kSuccess) ++done;
    if (done > 0 || count == 0) api::announcePicks();
    return status;
}

}  // namespace

// The unpick list is freed last, after both notices about the changed picks have been sent.
void api::announcePicks() {
    dag_send_pick_flags_modified();
    DAG_flush_pick_list_modified();
    PK_free_unpick_list();
}

VoStatusCode VoPickable::pick() {
    VoPickable* object = this;
    return pick(&object, 1);
}
VoStatusCode VoPickable::unpick() {
    VoPickable* object = this;
    return unpick(&object, 1);
}
VoStatusCode VoPickable::pick(VoPickable** objects, size_t count) {
    return forAll(pickOne, objects, count);
}
VoStatusCode VoPickable::unpick(VoPickable** objects, size_t count) {
    return forAll(unpickOne, objects, count);
}

// Only the object is looked up; kind and parent are fetched because extractType() gives all three
// together. A wrapper with nothing behind it counts as not picked.
bool VoPickable::isPicked() const {
    Item item;
    return extractType(item.kind, item.object, item.parent) && PK_is_object_picked(item.object);
}
