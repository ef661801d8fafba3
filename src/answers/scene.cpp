// Who answers what the scene asks.
#include "scene/asks.h"

#include "display/windows.h"
#include "geometry/trim_curves.h"
#include "scene/sets/sets.h"
#include "shading/render_info.h"

constinit const SceneAsks sceneAsks = {
    .freeRenderInfo = IR_deleteRenderInfo,
    .copyRenderInfo = IR_copyRenderInfo,
    .newRenderInfo = [](Dag_node*) { return IR_newRenderInfo(); },
    .orientationIn = [](AR_ObjectInfo* info) { return &info->turned; },
    .dropRenderBitmaps = notBuilt,      // render/
    .showLightInShaderList = notBuilt,  // shading/
    .emptyLight = notBuilt,             // shading/
    .copyLight = notBuilt,              // shading/

    .freeTessellation = notBuilt,     // display/
    .drawCurvesOnSurface = notBuilt,  // display/
    .showCamera = WIN_show_camera,
    .forgetCamera = WIN_forget_camera,

    .curvesFromTrimEdges = MO_cos_rebuild_from_trims,
    .isCurveInUse = notBuilt,  // commands/
    .hasHistory = notBuilt,    // commands/

    .membersOfCluster = notBuilt,  // animation/clusters/
    .followersOf = notBuilt,       // animation/skeletons/

    .itemDeleted = ST_itemDeleted,
    .animationDeleted = notBuilt,  // animation/
};
