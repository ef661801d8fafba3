/*
 * Sends events when groups of mesh curves are added, modified or deleted. A run reports its groups
 * through MO_tell_of_mesh_curves, while two listeners watch for deleted nodes and deleted
 * commands, and both ask the command's object which groups it has. Both stay silent during undo.
 */
#include "commands/meshes/mesh_curves.h"

#include <algorithm>

#include "application/undo.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "events/mesh_curves.h"
#include "scene/flags.h"
#include "universe/universe.h"

namespace {

using MeshCurveReference = qx::Reference<qxDMD::MeshCurve>;

std::vector<Dag_node*> groupsOf(const MO_Command& command) {
    const auto* const its = dynamic_cast<const MakesMeshCurves*>(command.object.get());
    return its ? its->groupsOfCurves() : std::vector<Dag_node*>();
}

void tellOfEnd(Dag_node* group) {
    MeshCurveReference curve = new qxDMD::MeshCurve(group);
    MSG_send_mesh_curve_deleted(curve);
}

}  // namespace

void MO_tell_of_mesh_curves(const Dag_node* before, Dag_node* group) {
    if (!group) return;
    MeshCurveReference curve = new qxDMD::MeshCurve(group);
    group == before ? MSG_send_mesh_curve_modified(curve) : MSG_send_mesh_curve_added(curve);
}

/// Curves go with their group, or else nobody keeps them up to date once their command is gone.
void MO_mesh_curves_listen() {
    MSG_connect_dag_deleted([](int, Dag_node* node) {
        if (!node || !VO_getDependence() || VO_undo_is_active()) return;
        // Returns at the first command that made the group, so its end is told once.
        for (const MO_Command* maker : MO_cmd_users(node, NodeUse::Made))
            if (std::ranges::count(groupsOf(*maker), node)) return tellOfEnd(node);
    });
    MSG_connect_cmd_deleted([](int, MO_Command* command) {
        if (VO_undo_is_active()) return;
        // Entries are null where no curve was made yet, and groups already being deleted are
        // passed over.
        for (Dag_node* group : groupsOf(*command))
            if (group && !DAG_test_state(group, DAG_STATE_DOOMED | DAG_STATE_DELETED)) tellOfEnd(group);
    });
}
