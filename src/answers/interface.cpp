// Who answers what the interface asks of records: their kinds, and how a program walks them.
#include <algorithm>

#include "animation/channels.h"
#include "animation/clusters/clusters.h"
#include "animation/constraints/constraints.h"
#include "animation/data.h"
#include "animation/motion_path.h"
#include "api/core/kinds.h"
#include "api/core/records/scene_records.h"
#include "api/scene/clusters.h"
#include "clouds/clouds.h"
#include "construction/blends/blend_curves.h"
#include "display/canvases/canvas.h"
#include "display/entities/displayables.h"
#include "display/entities/shown.h"
#include "display/views/camera_list.h"
#include "display/views/views.h"
#include "references/placements.h"
#include "scene/layers/categories.h"
#include "shading/lights.h"
#include "shading/shader_entries.h"
#include "universe/universe.h"

constinit const RecordKinds recordKinds = {
    .ofDisplayable = [](const VO_Displayable* displayable) { return static_cast<int>(displayable->kind()); },
    .dependentOf =
        [](const VO_Displayable* displayable, int i) {
            return static_cast<size_t>(i) < displayable->dependents.size() ? displayable->dependents[i]
                                                                           : nullptr;
        },
    .ofAction = [](const Aa_Action* action) { return static_cast<int>(action->kind); },
    .ofConstraint = [](const MO_constraint_s* constraint) { return static_cast<int>(constraint->kind); },
    .constraintOf =
        [](const Dag_node* node) {
            const CN_Constraints& all = CN_node_constraints(node);
            return all.empty() ? nullptr : *all.begin();
        },
    .preTransformsOf = api::preTransformsOf,
    .ofLight =
        [](const AR_LightInfo* light) {
            return Ir_light_type_name(light->look ? light->look->type : AR_LightType::Point);
        },
    .ofVolumeLight = [](const AR_LightInfo* light) { return light->look ? light->look->volume.shape : -1; },
};

/// Paths and channels of deleted things wait with them.
static Aa_Action* fromThereOn(Aa_Action* action) {
    const auto isResting = [](Aa_Action* each) {
        const Aa_MotionPath* path = Aa_motion_path(each);
        return path && path->isResting();
    };
    while (action && isResting(action)) action = action->next;
    return action;
}
static Aa_Channel* fromThereOn(Aa_Channel* channel) {
    while (channel && Aa_channel_is_resting(channel)) channel = Aa_next_channel(channel);
    return channel;
}

constinit const SceneRecords sceneRecords = {
    .actions = {[] {
                    const AnimationData* data = VO_getAnimationData();
                    return fromThereOn(data ? data->firstAction : nullptr);
                },
                [](const Aa_Action* action) { return fromThereOn(action->next); }},
    .channels = {[] { return fromThereOn(Aa_first_channel()); },
                 [](const Aa_Channel* channel) { return fromThereOn(Aa_next_channel(channel)); }},
    .cameras = {[] { return CAM_next_listed(nullptr); }, CAM_next_listed},
    .clouds = {CD_first_cloud, CD_next_cloud},
    .clusters = {CL_first_cluster, CL_next_cluster},
    .shaderEntries = {[]() -> IR_ShaderEntry* {
                          Ir_get_default_shader();  // makes what every scene has
                          return VO_getShaderList();
                      },
                      [](const IR_ShaderEntry* entry) { return entry->next; }},
    .blendCurves = {MO_blend_curve_first, MO_blend_curve_next},
    .categories = {MO_first_category, MO_next_category},
    .referenceFileSets = {[]() -> qxDMD::RefFileset* {
                              qxDMD::RefUniverse* universe = qxDMD::RefUniverse::current();
                              return universe ? &universe->original() : nullptr;
                          },
                          [](const qxDMD::RefFileset* fileset) -> qxDMD::RefFileset* {
                              const auto& all = qxDMD::RefUniverse::current()->filesets;
                              const auto found = std::ranges::find(all, fileset);
                              return found == all.end() || found + 1 == all.end() ? nullptr : found[1];
                          }},
    .canvases = {SID_first, SID_next},
    .displayables = {DISP_first_shown, DISP_next_shown},
    .windows = {[] { return WIN_next_shown(nullptr); }, WIN_next_shown},
    .sbdWindow = WIN_subdivision_window,
};
