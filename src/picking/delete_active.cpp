#include "picking/delete_active.h"

#include "application/undo.h"
#include "construction/blends/blend_curves.h"
#include "display/entities/displayables.h"
#include "events/events.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/item_kinds.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "shading/shader_entries.h"

namespace {

void deleteCurveOnSurface(const Pick_item& item) {
    DAG_delete_curve_on_surface(item.asCurveOnSurface());
}

void deleteDisplayable(const Pick_item& item) {
    VO_Displayable* displayable = item.asKind72();
    DISP_free(&displayable);
}

void deleteNode(const Pick_item& item) {
    Dag_node* node = item.dagNode();
    if (DAG_get_type(node) == DAG_TEXTURE)
        Ir_delete_texture_by_placement_node(node);
    else if (AR_camera_info* camera = DAG_get_camera(node))
        CAM_delete(camera);
    else
        DAG_delete_node(node);
}

struct Step {
    bool (*isMeant)(int32_t kind);
    void (*apply)(const Pick_item& item);
};
constexpr Step kSteps[] = {
    {[](int32_t kind) { return kind == ITEM_CURVE_ON_SURFACE; }, deleteCurveOnSurface},
    {[](int32_t kind) { return kind == ITEM_CAMERA; },
     [](const Pick_item& item) { CAM_delete(static_cast<AR_camera_info*>(item.object())); }},
    {[](int32_t kind) { return kind == ITEM_DISPLAYABLE; }, deleteDisplayable},
    // A node as such, and what it holds as a whole: that goes by the node's type.
    {[](int32_t kind) {
         return kind != ITEM_CAMERA && kind != ITEM_SHADER_ENTRY && kind > ITEM_NONE &&
                kind < ITEM_CURVE_EDIT_POINT;
     },
     deleteNode},
    {[](int32_t kind) { return kind == ITEM_BLEND_CURVE; },
     [](const Pick_item& item) { MO_blend_point_delete(static_cast<MO_Blend_Curve_Pt*>(item.object())); }},
};

}  // namespace

void DU_delete_active(bool undoable) {
    if (!PK_active_list()) return;
    if (undoable) qxUndo::getInstalledManager()->openGroup("Delete Active");
    {
        // What goes with something else leaves the list by itself.
        const qxHearthBase::RecordsStay stay;
        PickCursor cursor;
        for (const Step& step : kSteps)
            for (cursor.toFirst(); cursor.isPlaced(); cursor.next())
                if (const Pick_item* item = cursor.item(); item && step.isMeant(item->kind()))
                    step.apply(*item);
    }
    PK_clear_picks();
    if (undoable) qxUndo::getInstalledManager()->closeGroup();
    MSG_send_update();
}
