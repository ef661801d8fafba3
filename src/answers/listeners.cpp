// Who hears events, in this order. Each room defines its own function; they are declared where they are listed.
#include "events/listeners.h"

#include "bodies/patchworks.h"
#include "bodies/subdiv.h"
#include "construction/dependence.h"
#include "scene/node.h"
#include "scene/walks/named_nodes.h"

void AN_joints_listen();
void AN_listen();
void CD_listen();
void CL_listen();
void CN_listen();
void DAG_pick_flags_listen();
void DISP_clouds_listen();
void DISP_listen();
void IK_listen();
void Ir_listen();
void LY_listen();
void MO_blend_listen();
void MO_blend_listen_to_replays();
void MO_cage_users_listen();
void MO_cmd_listen();
void MO_cmd_listen_for_highlights();
void MO_cmd_listen_to_replays();
void MO_mesh_curves_listen();
void MO_networks_listen();
void MO_patchworks_listen();
void MO_planes_listen();
void MO_playback_listen();
void MO_points_listen();
void MO_rigs_listen();
void MO_sections_listen();
void MO_soft_modifications_listen();
void MO_symm_listen();
void PK_cages_listen();
void PK_listen();
void REF_listen();
void ST_cages_listen();
void ST_listen();
void VO_listenToRetrieves();

static constinit const Question<void()> listeners[] = {
    LY_listen,
    MO_planes_listen,
    AN_joints_listen,  // before those that tell joints among the copies
    DAG_listen_for_names,
    AN_listen,
    CL_listen,
    IK_listen,
    CN_listen,
    Ir_listen,
    MO_blend_listen_to_replays,  // while they know who was built from what came back
    MO_mesh_curves_listen,       // while they know who has made what goes
    Dependent::listen,
    MO_cmd_listen,
    MO_cmd_listen_to_replays,
    MO_cmd_listen_for_highlights,
    MO_cage_users_listen,
    MO_networks_listen,
    MO_blend_listen,
    DISP_listen,
    DISP_clouds_listen,
    MO_sections_listen,  // before the points that lie on their curves
    MO_points_listen,
    MO_playback_listen,
    VO_listenToRetrieves,
    DAG_version_install_handlers,
    MO_symm_listen,
    qxDMD::MultiSurface::listen,
    qxDMD::Subdiv::listen,
    MO_patchworks_listen,
    MO_soft_modifications_listen,
    MO_rigs_listen,
    ST_listen,
    ST_cages_listen,
    PK_listen,
    PK_cages_listen,
    DAG_pick_flags_listen,
    REF_listen,
    CD_listen,
};
constinit const std::span<const Question<void()>> MSG_listeners = listeners;
