/*
 * Reads and writes the homogeneous position of one control vertex, chosen by an untyped item
 * pointer and its kind. Reads go through `MO_get_cv_hpos`, writes through `place`, which hands on
 * to one writer for curves, surfaces or meshes. A vertex for which `geometryAsks` gives a second,
 * kept position can have that one read, set, applied or swapped apart from its present place.
 * Temporary moves stack earlier positions as hangers on the item itself, so they have to be popped
 * in reverse order. The kind must match the item, since the pointer is cast without a check.
 */
#include "geometry/control_vertices.h"

#include <algorithm>
#include <array>
#include <memory>

#include "application/undo.h"
#include "base/linear.h"
#include "geometry/asks.h"
#include "geometry/kernel_records.h"
#include "meshes/polyset.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "scene/hanging/hangers.h"
#include "scene/item_kinds.h"
#include "scene/shapes/spline_edits.h"
#include "scene/shapes/vertices.h"

namespace {

using Position = std::array<double, 4>;

// Null when the vertex has no polyset; readers then report failure and `place` writes nothing.
PS_Polyset::Vertex* meshVertex(void* item) {
    const auto* vertex = static_cast<PS_Vertex*>(item);
    return vertex->polyset ? vertex->polyset->getVertexPtr(vertex->index) : nullptr;
}

/// Puts as many numbers into a point as it has.
void write(double* point, int stride, const Position& position) {
    // With a stride of 3 the weight is left out, and x, y and z go in as they are, not divided by
    // it.
    std::copy_n(position.data(), std::min(stride, 4), point);
}

void writeCurve(const zq_cnode* node, const Position& position) {
    zq_spline* spline = node->spline;
    const int index = zq_cv_index(node);
    // A node without an index in its spline leaves the curve untouched.
    if (index < 0) return;
    for (const int i : DAG_same_curve_cvs(*spline, MO_get_item_dag_node(ITEM_CURVE_CV, node), index))
        write(spline->cv(i), spline->stride(), position);
    zq_boxdel(spline);
}

void writeSurface(const zq_snode* node, const Position& position) {
    zq_surface* surface = node->surface;
    int atU = 0, atV = 0;
    if (!zq_cv_place(node, atU, atV)) return;
    // The loops are nested so that every pairing is written: where two places in v and two in u
    // are the same point, four control vertices get the position.
    nurbs::forSamePoints(surface->v, atV, [&](int j) {
        nurbs::forSamePoints(surface->u, atU,
                             [&](int i) { write(surface->cv(i, j), surface->stride(), position); });
    });
    zq_boxdel(surface);
}

// Mesh vertices store no weight, so it is divided out: {2, 4, 6, 2} is stored as 1, 2, 3. A weight
// of 0 counts as 1, which avoids the division by zero.
void writeMesh(PS_Polyset::Vertex* vertex, const Position& position) {
    const double weight = position[3] != 0 ? position[3] : 1;
    for (const int i : {0, 1, 2}) vertex->position[i] = position[i] / weight;
}

void place(void* item, int kind, const Position& position) {
    if (kind == ITEM_CURVE_CV) writeCurve(static_cast<zq_cnode*>(item), position);
    if (kind == ITEM_SURFACE_CV) writeSurface(static_cast<zq_snode*>(item), position);
    if (kind == ITEM_MESH_VERTEX)
        if (PS_Polyset::Vertex* vertex = meshVertex(item)) writeMesh(vertex, position);
}

// Gives a pointer to the kept position itself, so callers change it by writing through it. It has
// to lead to four numbers, weight included. Null for a null item, for other kinds and where no
// such position is kept.
double* unclustered(void* item, int kind) {
    const bool isVertex = kind == ITEM_CURVE_CV || kind == ITEM_SURFACE_CV || kind == ITEM_MESH_VERTEX;
    return item && isVertex ? geometryAsks.unmovedPosition(kind, item) : nullptr;
}

/// Numbers alone change: what recorded steps point to stays.
void announceUnrecorded(const char* operation) {
    VO_undo_call_unsupported(operation, false);
}

}  // namespace

// Curve and surface nodes are read through their own `Pw`, whereas the writers go through the
// spline or surface by index. A node must have its spline or surface even if `Pw` is null, because
// `rational` is looked up before the point is tested.
bool MO_get_cv_hpos(void* item, int kind, double position[4]) {
    if (!item || !position) return false;
    const double* point = nullptr;
    bool hasWeight = false;
    if (kind == ITEM_CURVE_CV) {
        const auto* node = static_cast<zq_cnode*>(item);
        point = node->Pw, hasWeight = node->spline->rational;
    } else if (kind == ITEM_SURFACE_CV) {
        const auto* node = static_cast<zq_snode*>(item);
        point = node->Pw, hasWeight = node->surface->rational;
    } else if (kind == ITEM_MESH_VERTEX) {
        if (const PS_Polyset::Vertex* vertex = meshVertex(item)) point = vertex->position;
    }
    if (!point) return false;
    std::copy_n(point, 3, position);
    // The fourth number is read only from rational geometry; otherwise there may be just three to
    // read.
    position[3] = hasWeight ? point[3] : 1;
    return true;
}

bool MO_get_cv_pos(void* item, int kind, double position[3]) {
    Position all;
    if (!position || !MO_get_cv_hpos(item, kind, all.data())) return false;
    std::copy_n(all.data(), 3, position);
    return true;
}

// The notice about undo comes before the vertex is looked up, so it is given even if nothing is
// written in the end.
void MO_setPW(void* item, int kind, const double position[4]) {
    if (!item || !position) return;
    announceUnrecorded("MO_setPW");
    place(item, kind, {position[0], position[1], position[2], position[3]});
}

void MO_setPos(void* item, int kind, const double position[3]) {
    if (!item || !position) return;
    announceUnrecorded("MO_setPos");
    Position all;
    if (!MO_get_cv_hpos(item, kind, all.data())) return;
    // The new x, y and z are taken as already multiplied by the weight that stays: with a weight
    // of 2, passing {2, 4, 6} puts the point at 1, 2, 3.
    std::copy_n(position, 3, all.data());
    place(item, kind, all);
}

// ---- Without clusters

bool MO_get_unclustered_hpos(void* item, int kind, double position[4]) {
    // Without a kept position the present one is the answer, and that call also turns down a null
    // `position`.
    const double* kept = unclustered(item, kind);
    if (!kept || !position) return MO_get_cv_hpos(item, kind, position);
    std::copy_n(kept, 4, position);
    return true;
}

void MO_setUnclusteredPW(void* item, int kind, const double position[4]) {
    if (!item || !position) return;
    announceUnrecorded("MO_setUnclusteredPW");
    // Where a position is kept, only that one changes; the vertex itself stays until `MO_passPWs`
    // or `MO_swapPWs` takes it there.
    if (double* kept = unclustered(item, kind))
        std::copy_n(position, 4, kept);
    else
        place(item, kind, {position[0], position[1], position[2], position[3]});
}

void MO_passPWs(void* item, int kind) {
    const double* kept = unclustered(item, kind);
    if (!kept) return;
    announceUnrecorded("MO_passPWs");
    place(item, kind, {kept[0], kept[1], kept[2], kept[3]});
}

void MO_swapPWs(void* item, int kind) {
    double* kept = unclustered(item, kind);
    Position present;
    // The present place has to be read before `place` overwrites it, for it becomes the kept one
    // below. If either is missing, neither changes.
    if (!kept || !MO_get_cv_hpos(item, kind, present.data())) return;
    announceUnrecorded("MO_swapPWs");
    place(item, kind, {kept[0], kept[1], kept[2], kept[3]});
    std::ranges::copy(present, kept);
}

// ---- A place for a while

namespace {

/// One of the types that belong to single operations, and to this one from its first use on.
int savedPlace() {
    // Asked for once, at the first use, so that pushing and popping look for the same hanger type
    // for as long as the program runs.
    static const int type = get_hanger_index();
    return type;
}

/// They are numbered in the order in which they came.
Hanger* lastSaved(Hanger* list) {
    // Walks to the end, since the newest has the highest index: after three pushes these are 0, 1
    // and 2, and 2 is returned. Null when nothing is saved.
    Hanger* last = nullptr;
    for (Hanger* each = MO_find_hanger(list, savedPlace()); each;
         each = MO_find_next_hanger(each, savedPlace()))
        last = each;
    return last;
}

}  // namespace

bool MO_cv_push_transformed(void* item, int kind, const double matrix[4][4]) {
    auto saved = std::make_unique<Position>();
    if (!matrix || !MO_get_cv_hpos(item, kind, saved->data())) return false;
    // Has to be worked out before `saved` is released below, as the pointer is null from then on.
    const auto moved = qxLinear::HPoint(saved->data()) * qxLinear::ProjMatrix(matrix);
    Hanger* list = MO_get_hanger_list(kind, item);
    const Hanger* last = lastSaved(list);
    // The hanger takes over the saved position through `release`, and `MO_cv_pop_saved` frees it.
    // An index one above the last keeps the order that `lastSaved` relies on, starting from 0.
    MO_set_hanger_list(insert_hanger(list, savedPlace(), last ? last->index + 1 : 0, saved.release()), item,
                       kind);
    MO_setPW(item, kind, moved.data());
    return true;
}

bool MO_cv_pop_saved(void* item, int kind) {
    Position unused;
    // The position read here is not used; the call only makes sure that there is a vertex to put
    // back before a hanger is taken away.
    if (!MO_get_cv_hpos(item, kind, unused.data())) return false;
    Hanger* list = MO_get_hanger_list(kind, item);
    Hanger* last = lastSaved(list);
    if (!last) return false;
    // Ownership goes back from the hanger to `saved`, and the hanger's pointer is cleared before
    // its removal, so that the position is still there for `MO_setPW` and is freed once, on
    // return.
    const std::unique_ptr<Position> saved(static_cast<Position*>(last->data));
    last->data = nullptr;
    MO_set_hanger_list(MO_remove_hanger(list, last), item, kind);
    // Puts back the stored place instead of inverting the matrix, so singular matrices can be
    // undone too. After pushes from A to B and from B to C, the first pop gives B and the second
    // A; other moves made in between are lost.
    MO_setPW(item, kind, saved->data());
    return true;
}

void* MO_cv_canonical_item(int kind, void* item, const Dag_node* node) {
    if (kind == ITEM_CURVE_CV) return MC_periodic_canonical_cv(static_cast<zq_cnode*>(item), node);
    if (kind == ITEM_SURFACE_CV) return MS_periodic_canonical_cv(static_cast<zq_snode*>(item), node);
    // A mesh vertex stands for itself, and `node` plays no part.
    return kind == ITEM_MESH_VERTEX ? item : nullptr;
}
