/*
 * Picks or unpicks an item together with the other vertices at the same point. The entry function
 * chooses one of two operations as a function pointer, and the helpers for curve and surface
 * vertices apply it to each repeated vertex.
 */
#include "picking/buddies.h"

#include "nurbs/curves/forms.h"
#include "picking/pick_lists.h"
#include "scene/item_kinds.h"
#include "scene/node.h"
#include "scene/shapes/spline_edits.h"

namespace {

using Change = bool (*)(int32_t kind, void* object, Dag_node* parent);

bool changeCurveVertex(Change change, zq_cnode* vertex, Dag_node* parent) {
    zq_spline* spline = vertex->spline;
    // Stays false if no index comes back.
    bool done = false;
    for (const int i : DAG_same_curve_cvs(*spline, parent, zq_cv_index(vertex)))
        done = change(ITEM_CURVE_CV, zq_cv_node(spline, i), parent);
    return done;
}

bool changeSurfaceVertex(Change change, zq_snode* vertex, Dag_node* parent) {
    zq_surface* surface = vertex->surface;
    int column = 0, row = 0;
    if (!zq_cv_place(vertex, column, row)) return false;
    bool done = false;
    // Repeats in both directions multiply: two equal rows and two equal columns make four changes,
    // and the last one gives the answer.
    nurbs::forSamePoints(surface->v, row, [&](int j) {
        nurbs::forSamePoints(surface->u, column, [&](int i) {
            done = change(ITEM_SURFACE_CV, zq_cv_node(surface, i, j), parent);
        });
    });
    return done;
}

}  // namespace

bool PK_buddy_item_pick(int32_t kind, void* object, Dag_node* parent, bool pick) {
    // The lambda calls PK_pick_item with exactly the three arguments of Change and, capturing
    // nothing, converts to a plain function pointer.
    const Change change =
        pick ? Change([](int32_t k, void* o, Dag_node* p) { return PK_pick_item(k, o, p); }) : PK_unpick_item;
    if (kind == ITEM_CURVE_CV) return changeCurveVertex(change, static_cast<zq_cnode*>(object), parent);
    if (kind == ITEM_SURFACE_CV) return changeSurfaceVertex(change, static_cast<zq_snode*>(object), parent);
    return change(kind, object, parent);
}
