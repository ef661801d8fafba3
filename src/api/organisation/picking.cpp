// VoPickable: wrappers pick and unpick what they stand for.
#include "api/core/guards.h"
#include "api/organisation/picks.h"
#include "nurbs/records.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "scene/item_kinds.h"
#include "scene/shapes/surface_curves.h"
#include "vorel/VoPickable.h"

namespace {

using Change = bool (*)(int32_t kind, void* object, Dag_node* parent);

bool pickItem(int32_t kind, void* object, Dag_node* parent) {
    return PK_pick_item(kind, object, parent);
}
bool unpickItem(int32_t kind, void* object, Dag_node* parent) {
    return PK_unpick_item(kind, object, parent);
}

/// How far apart vertices lie that are one and the same point: periodic directions repeat their first ones at the end.
int period(ZqForm form, int spans, int count) {
    return form == ZQ_FORM_PERIODIC ? spans : count;
}

/// All of them go together; the answer is that of the last.
bool changeCurveVertex(Change change, zq_cnode* vertex, Dag_node* parent) {
    zq_spline* spline = vertex->spline;
    const int count = spline->cvCount();
    int apart = period(spline->form, spline->spans, count);
    if (apart == count && DAG_get_type(parent) == DAG_FACE) --apart;  // boundaries end where they begin
    bool done = false;
    for (int i = zq_cv_index(vertex) % apart; i < count; i += apart)
        done = change(ITEM_CURVE_CV, zq_cv_node(spline, i), parent);
    return done;
}

bool changeSurfaceVertex(Change change, zq_snode* vertex, Dag_node* parent) {
    zq_surface* surface = vertex->surface;
    const zq_surface::Direction &u = surface->u, &v = surface->v;
    const int apartU = period(u.form, u.spans, u.cvCount()), apartV = period(v.form, v.spans, v.cvCount());
    int column = 0, row = 0;
    if (!zq_cv_place(vertex, column, row)) return false;
    bool done = false;
    for (int j = row % apartV; j < v.cvCount(); j += apartV)
        for (int i = column % apartU; i < u.cvCount(); i += apartU)
            done = change(ITEM_SURFACE_CV, zq_cv_node(surface, i, j), parent);
    return done;
}

bool changeItem(Change change, int32_t kind, void* object, Dag_node* parent) {
    if (kind == ITEM_CURVE_CV) return changeCurveVertex(change, static_cast<zq_cnode*>(object), parent);
    if (kind == ITEM_SURFACE_CV) return changeSurfaceVertex(change, static_cast<zq_snode*>(object), parent);
    return change(kind, object, parent);
}

/// A curve on surface takes its picked vertices along.
void unpickVerticesOf(const MO_Curve_on_Surface* curve, Dag_node* surfaceNode) {
    for (Pick_item* item = PK_active_list(); item;) {
        Pick_item* next = item->next;
        const bool isVertex = item->kind() == ITEM_CURVE_ON_SURFACE_CV && item->owner() == surfaceNode;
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
    const bool picked = changeItem(pickItem, item.kind, item.object, static_cast<Dag_node*>(item.parent));
    return picked ? kSuccess : fail(38001);
}

VoStatusCode unpickOne(VoPickable* pickable) {
    Item item;
    if (!VoFriend::extractType(pickable, item.kind, item.object, item.parent)) return fail(38002);
    auto* parent = static_cast<Dag_node*>(item.parent);
    if (item.kind == ITEM_CURVE_ON_SURFACE)
        unpickVerticesOf(static_cast<MO_Curve_on_Surface*>(item.object), parent);
    return changeItem(unpickItem, item.kind, item.object, parent) ? kSuccess : fail(38003);
}

VoStatusCode forAll(VoStatusCode (*change)(VoPickable*), VoPickable** objects, size_t count) {
    for (size_t i = 0; i < count; ++i)
        if (const VoStatusCode status = change(objects[i])) return status;
    api::announcePicks();
    return kSuccess;
}

}  // namespace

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

bool VoPickable::isPicked() const {
    Item item;
    return extractType(item.kind, item.object, item.parent) && PK_is_object_picked(item.object);
}
