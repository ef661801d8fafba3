// Who answers what the scene asks.
#include "scene/asks.h"

#include <algorithm>
#include <array>

#include "animation/clusters/clusters.h"
#include "animation/clusters/rest_shape.h"
#include "animation/item_life.h"
#include "animation/skeletons/solving.h"
#include "api/core/records/deleted_records.h"
#include "application/redraw.h"
#include "commands/copied_inputs.h"
#include "commands/fillets/fillet.h"
#include "commands/history.h"
#include "commands/moved_results.h"
#include "construction/dependence.h"
#include "construction/node_history.h"
#include "construction/points/points_on_nodes.h"
#include "display/entities/displayables.h"
#include "display/entities/shape_points.h"
#include "display/entities/shown.h"
#include "display/measures/contact_measures.h"
#include "display/views/camera_list.h"
#include "display/views/windows.h"
#include "geometry/edits/node_transforms.h"
#include "geometry/trims/trim_curves.h"
#include "images/image_planes.h"
#include "scene/copies/copied_places.h"
#include "scene/layers/categories.h"
#include "scene/sets/sets.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "shading/lights.h"
#include "shading/render_info.h"
#include "universe/universe.h"

DAG_NodeKind kindOfNode(DagType type);  // nodes.cpp

namespace {

bool isReadByAny(const Dag_node* node) {
    using enum DependenceLink::Role;
    const Dependence* graph = VO_getDependence();
    return graph && std::ranges::any_of(std::array{Reads, ComesBehind}, [=](DependenceLink::Role role) {
               return !graph->linkedWith(node, role, Dependence::WithAbsent).empty();
           });
}

}  // namespace

constinit const SceneAsks sceneAsks = {
    .kindOf = kindOfNode,

    .freeRenderInfo = IR_deleteRenderInfo,
    .copyRenderInfo = IR_copyRenderInfo,
    .newRenderInfo = IR_newRenderInfo,
    .renderInfoBelongsTo = IR_set_render_owner,
    .orientationIn = [](AR_ObjectInfo* info) { return &info->turned; },
    .showLightInShaderList = Ir_show_light,
    .emptyLight = Ir_free_light_look,
    .copyLight = Ir_copy_light_look,

    .drawCurvesOnSurface = [](Dag_node* node) { create_itermats(node); },
    .showCamera =
        [](AR_camera_info* camera, bool on) {
            WIN_show_camera(camera, on);
            if (on) ST_cameraReturned(camera);
        },
    .forgetCamera =
        [](AR_camera_info* camera) {
            WIN_forget_camera(camera);
            CAM_unlist(camera);
            IMG_forget_camera(camera);
            ST_cameraFreed(camera);
        },

    .keepWorldPlacement = MO_reparent_keep_world_placement,
    .isHeldByProgram = api::isWrapped,

    .curvesFromTrimEdges = MO_cos_rebuild_from_trims,
    .isCurveInUse = MO_cmd_cos_in_use,
    .hasHistory = mo_history_exists,
    .goOverToCopies =
        [](const Dag_node* group, const std::unordered_map<const Dag_node*, Dag_node*>& copies) {
            const CopiedPlaces copied{group, copies};
            DISP_go_over_to_copies(copied);
            DISP_measures_go_over_to_copies(copied);
            MO_points_go_over_to_copies(copied);
            MO_cmd_go_over_to_copies(copied);
        },
    .keepAsMade = MO_cmd_keep_as_made,
    .setFilletRadius = MO_arc_set_history_radius,

    .membersOfCluster = CL_members_of_node,
    .followersOf = IK_followers_of,
    .geometryChanges = CL_note_rest_shape,

    .isHiddenByCategories = [](int layer) { return !MO_layer_visible_by_categories(layer); },
    .displayablesOn = DISP_kinds_on_layer,
    .layerGone = DISP_leave_layer,
    .makeMirroredCopies = MO_symm_allow_all,
    .removeMirroredCopies = MO_symm_remove_all,
    .isReflectionRead =
        [](const Dag_node* leaf, const Dag_node* right) {
            return isReadByAny(right) || !DISP_resting_on(leaf).empty();
        },

    .itemDeleted = ST_itemDeleted,
    // Vertices may come back until they are freed: animation hears of that.
    .animationDeleted =
        [](int kind, void* item, Dag_node*) {
            if (kind == ITEM_CAMERA || kind == ITEM_WINDOW) AI_item_gone({kind, item});
        },
};
