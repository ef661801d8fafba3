/*
 * Turns the active pick list into deletions in a fixed order. Picked vertices, edit points and
 * cage elements are first gathered per curve, surface or body and taken out of their shapes; whole
 * things follow, in one walk of the list for each entry of a step table. That table puts curves on
 * surfaces first and blend points last. Where a shape doesn't survive the loss of its parts, its
 * node goes too. A separate query counts picked blend points per curve and deletes nothing.
 */
#include "picking/delete_active.h"

#include <algorithm>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "application/undo.h"
#include "bodies/subdiv_edits.h"
#include "commands/history.h"
#include "construction/blends/blend_curves.h"
#include "display/entities/displayables.h"
#include "events/events.h"
#include "nurbs/curves/forms.h"
#include "picking/delete_parts.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/item_kinds.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "shading/shader_entries.h"
#include "system/user_messages.h"

namespace {

void deleteCurveOnSurface(const Pick_item& item) {
    DAG_delete_curve_on_surface(item.asCurveOnSurface());
}

void deleteDisplayable(const Pick_item& item) {
    DISP_delete(item.asKind72());
}

// The node's type is asked first, then whether a camera claims it; plain node deletion is left for
// what neither test catches.
void deleteNode(const Pick_item& item) {
    Dag_node* node = item.dagNode();
    if (DAG_get_type(node) == DAG_TEXTURE)
        Ir_delete_texture_by_placement_node(node);
    else if (AR_camera_info* camera = DAG_get_camera(node))
        CAM_delete(camera);
    else
        DAG_delete_node(node);
}

// ---- Parts of curves and surfaces. All are gathered first: each deletion moves the numbers of the others.

struct CurveParts {
    Dag_node* node;
    zq_spline* spline;
    // Highest first, so that taking one out doesn't renumber those still to go: of 2 and 5, vertex
    // 5 goes first and 2 keeps its number.
    std::set<int, std::greater<>> vertices;
    std::vector<double> places;  ///< of edit points
};
struct SurfaceParts {
    Dag_node* node;
    std::set<std::pair<int, int>> vertices;
};
struct PickedParts {
    std::vector<CurveParts> curves;
    std::vector<SurfaceParts> surfaces;
    std::vector<qxDMD::SubdivParts> cages;

    // Only reads the pick list. Nothing may be deleted before it is done, as it follows the items'
    // pointers into curves and surfaces.
    PickedParts() {
        for (const Pick_item* item = PK_active_list(); item; item = item->next) {
            Dag_node* const node = item->dagNode();
            const int32_t kind = item->kind();
            if (kind == ITEM_CURVE_CV || kind == ITEM_CURVE_EDIT_POINT || kind == ITEM_CURVE_ON_SURFACE_CV)
                add(node, kind, static_cast<const zq_cnode*>(item->object()));
            if (kind == ITEM_SURFACE_CV) add(node, static_cast<const zq_snode*>(item->object()));
            if (kind >= ITEM_SUBDIV_VERTEX && kind <= ITEM_SUBDIV_FACE) add(*item);
        }
    }

 private:
    void add(Dag_node* node, int32_t kind, const zq_cnode* cv) {
        auto its = std::ranges::find(curves, cv->spline, &CurveParts::spline);
        if (its == curves.end()) its = curves.insert(its, {node, cv->spline, {}, {}});
        // Edit points and vertices of curves on surfaces both end up here and are kept by
        // parameter. Equal parameters are kept once, and a vertex without a knot adds nothing.
        if (kind != ITEM_CURVE_CV) {
            if (cv->knot && std::ranges::find(its->places, *cv->knot) == its->places.end())
                its->places.push_back(*cv->knot);
            return;
        }
        // Vertices beyond the curve's own ones count as those they repeat: with 5 own points,
        // number 6 becomes 1, and picking both deletes one.
        int vertex = zq_cv_index(cv) % nurbs::ownPoints(*cv->spline);
        // On a face the last vertex stands for the first, so with 5 vertices a pick of number 4 is
        // kept as 0.
        if (DAG_get_type(node) == DAG_FACE && vertex == cv->spline->cvCount() - 1) vertex = 0;
        its->vertices.insert(vertex);
    }
    void add(Dag_node* node, const zq_snode* cv) {
        auto its = std::ranges::find(surfaces, node, &SurfaceParts::node);
        if (its == surfaces.end()) its = surfaces.insert(its, {node, {}});
        int i = 0, j = 0;
        // A vertex that has no place in the net isn't counted towards any row.
        if (!zq_cv_place(cv, i, j)) return;
        its->vertices.emplace(i % nurbs::ownPoints(cv->surface->u), j % nurbs::ownPoints(cv->surface->v));
    }
    void add(const Pick_item& item) {
        auto its = std::ranges::find(cages, item.owner(), &qxDMD::SubdivParts::body);
        if (its == cages.end()) its = cages.insert(its, {item.owner(), {}, {}, {}});
        auto& parts = item.kind() == ITEM_SUBDIV_VERTEX ? its->vertices
                      : item.kind() == ITEM_SUBDIV_EDGE ? its->edges
                                                        : its->faces;
        // The object here is a number and not an address, kept one higher than the element's: 1
        // means element 0.
        parts.push_back(static_cast<int32_t>(reinterpret_cast<intptr_t>(item.object())) - 1);
    }
};

// Counts down from the last curve and answers 0 when the node doesn't have this spline, which is
// why numbers start at 1.
int numberOf(const Dag_node* node, const zq_spline* spline) {
    int n = DAG_count_splines(node);
    while (n > 0 && DAG_get_spline_n(node, n) != spline) --n;
    return n;
}

void deleteParts(const CurveParts& curve) {
    if (MO_Curve_on_Surface* cos = DAG_find_curve_on_surface(curve.node, curve.spline)) {
        DU_delete_edit_points(cos, curve.places);
        return;
    }
    // Looked up only now, because an earlier deletion may have taken a curve off the same node and
    // moved the numbers.
    const int n = numberOf(curve.node, curve.spline);
    if (n == 0) return;
    // Without the test for emptiness, a curve with only vertices picked would go through an edit
    // that changes nothing. Once a call answers false, number n may name another curve or none, so
    // the remaining vertices are left alone.
    bool isThere = curve.places.empty() || DU_delete_edit_points(curve.node, n, curve.places);
    for (const int vertex : curve.vertices) isThere = isThere && DU_delete_curve_cv(curve.node, n, vertex);
    // A node that still shows other curves stays when one of them is lost.
    if (!isThere && DAG_count_splines(curve.node) == 0) DAG_delete_node(curve.node);
}

/// Nobody can be asked which of the rows through a vertex is meant: those go that are picked as a whole.
void deleteParts(const SurfaceParts& picked) {
    const zq_surface* surface = DAG_get_zq_surface(picked.node);
    if (!surface) return;
    // A column goes when all its vertices are picked: in a net of 4 columns and 3 rows, column 1
    // needs a count of 3. Both counts are taken before the first deletion and compared with the
    // sizes from then, so columns that go don't spoil the test for the rows.
    const int columns = nurbs::ownPoints(surface->u), rows = nurbs::ownPoints(surface->v);
    std::vector<int> inColumn(columns), inRow(rows);
    for (const auto& [i, j] : picked.vertices) ++inColumn[i], ++inRow[j];
    bool isThere = true;
    // Downwards, so that the numbers of the columns still to be tested hold. After the surface is
    // lost, neither loop deletes any more.
    for (int i = columns; i-- > 0;)
        if (isThere && inColumn[i] == rows) isThere = DU_delete_cv_row(picked.node, false, i);
    for (int j = rows; j-- > 0;)
        if (isThere && inRow[j] == columns) isThere = DU_delete_cv_row(picked.node, true, j);
    if (!isThere) DAG_delete_node(picked.node);
}

struct Step {
    bool (*isMeant)(int32_t kind);
    void (*apply)(const Pick_item& item);
};
// The order counts: each step is done with the whole list before the next one starts.
constexpr Step kSteps[] = {
    {[](int32_t kind) { return kind == ITEM_CURVE_ON_SURFACE; }, deleteCurveOnSurface},
    {[](int32_t kind) { return kind == ITEM_CAMERA; },
     [](const Pick_item& item) { CAM_delete(static_cast<AR_camera_info*>(item.object())); }},
    {[](int32_t kind) { return kind == ITEM_DISPLAYABLE; }, deleteDisplayable},
    // A node as such, and what it holds as a whole: that goes by the node's type.
    {[](int32_t kind) {
         // Cameras had their own step above. Shader entries have none in this table, so they are
         // passed over.
         return kind != ITEM_CAMERA && kind != ITEM_SHADER_ENTRY && kind > ITEM_NONE &&
                kind < ITEM_CURVE_EDIT_POINT;
     },
     deleteNode},
    {[](int32_t kind) { return kind == ITEM_BLEND_CURVE; },
     [](const Pick_item& item) { MO_blend_point_delete(static_cast<MO_Blend_Curve_Pt*>(item.object())); }},
};

}  // namespace

// An empty list returns before the group opens, so no empty step gets into the history.
void DU_delete_active(bool undoable) {
    if (!PK_active_list()) return;
    if (undoable) qxUndo::getInstalledManager()->openGroup("Delete Active");
    {
        // What goes with something else leaves the list by itself.
        const qxHearthBase::RecordsStay stay;
        const PickedParts parts;
        for (const CurveParts& curve : parts.curves) deleteParts(curve);
        for (const SurfaceParts& surface : parts.surfaces) deleteParts(surface);
        if (const std::string message = qxDMD::deleteSubdivParts(parts.cages).message; !message.empty())
            api_error_printf("%s\n", message.c_str());
        // A deletion can take further items off the list, so a cursor walks it instead of a
        // pointer to the next item, and it may stand where there is no item.
        PickCursor cursor;
        for (const Step& step : kSteps)
            for (cursor.toFirst(); cursor.isPlaced(); cursor.next())
                if (const Pick_item* item = cursor.item(); item && step.isMeant(item->kind()))
                    step.apply(*item);
    }
    // Also drops picks of things that stayed, and does so before the group closes.
    PK_clear_picks();
    if (undoable) qxUndo::getInstalledManager()->closeGroup();
    MSG_send_update();
}

// A curve needs two points to remain: with 3 points, picking 2 gives 3 < 4 and counts, picking 1
// gives 3 < 3 and doesn't. The count is added on the right because an unsigned subtraction could
// wrap.
bool DU_delete_would_end_history() {
    std::map<const MO_Blend_Curve*, size_t> picked;
    for (const Pick_item* item = PK_active_list(); item; item = item->next)
        if (item->kind() == ITEM_BLEND_CURVE)
            ++picked[static_cast<const MO_Blend_Curve_Pt*>(item->object())->curve];
    return std::ranges::any_of(picked, [](const auto& each) {
        const auto& [curve, count] = each;
        return curve && curve->points.size() < count + 2 && MO_cmd_user_below(curve->node, NodeUse::Read);
    });
}
