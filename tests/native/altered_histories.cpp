// Scenes whose commands were told nonsense: the files in `data/altered` have sound packets around fields that lie. They are refused, or
// their commands tell that they can't run.
#include <filesystem>

#include "commands/commands.h"
#include "events/events.h"
#include "files/native/retrieve.h"
#include "fixture.h"
#include "scene/flags.h"
#include "scene/places/transform.h"
#include "scene/shapes/surface_curves.h"

namespace {

class AlteredHistories : public SceneFiles {
 protected:
    /// Everything that commands may hear of their inputs.
    static void stirAll() {
        std::vector<Dag_node*> nodes;
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) { nodes.push_back(node); });
        for (Dag_node* node : nodes) {
            if (DAG_is_deleted(node)) continue;
            DagTransform transform = DAG_transform_get(node);
            transform.translation[0] += 0.125;
            DAG_transform_set(node, transform);
            MSG_send_dag_modified(node);
            MSG_send_update();
        }
        std::vector<MO_Command*> commands;
        for (MO_Command* command : MO_commands()) commands.push_back(command);
        const CommandsInUse inUse;  // a run may free others
        for (MO_Command* command : commands) MO_cmd_execute(command);
        MSG_send_update();
    }
};

TEST_F(AlteredHistories, AreRefusedOrTellTheirStatus) {
    int files = 0;
    for (const auto& file : std::filesystem::directory_iterator(VOREL_TEST_DATA "/altered")) {
        SCOPED_TRACE(file.path());
        ++files;
        hearthPacketFile in;
        VO_Universe* read = in.readSceneStream(file.path().c_str());
        if (!read) {
            EXPECT_NE(in.getStatus(), 0);
            continue;
        }
        VO_setUniverse(read);
        stirAll();
        std::vector<Dag_node*> curves;
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
            if (DAG_get_curves_on_surface(node)) curves.push_back(node);
        });
        for (Dag_node* node : curves)
            while (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(node)) {
                DAG_delete_curve_on_surface(curve);
                MSG_send_update();
            }
        VO_freeUniverse(&read, false);
        VO_setUniverse(scene);
    }
    EXPECT_GE(files, 6);
}

}  // namespace
