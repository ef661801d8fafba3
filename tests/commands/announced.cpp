// What the library announces and goes by nowhere itself: once for each change, and not again for what undo and redo bring back.
#include <functional>

#include "../meshes/bodies.h"
#include "base/signals.h"
#include "commands/editors/analyses.h"
#include "commands/meshes/intersect_mesh.h"
#include "commands/meshes/mesh_curves.h"
#include "commands/surfaces/curve_network.h"
#include "display/views/views.h"
#include "geometry/edits/node_transforms.h"
#include "geometry/edits/reversal.h"
#include "geometry/meshes/meshes.h"
#include "geometry/meshes/shown.h"
#include "images/image_planes.h"
#include "scene/shapes/polysets.h"
#include "scene/viewing/aim.h"
#include "scene/viewing/cameras.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

// Counts how often a signal arrives while one change is made, and checks that undoing and redoing
// that change stay silent. The first test walks a table: a row connects the shared counter to its
// signal, acts within one undo step and reads the count, which also sets it back to zero. After
// undo and redo the count must still be zero, and the connection is dropped before the next row
// listens. The second test writes down signs and group names instead, so that the order of the
// messages counts too.
class Announced : public WithCommands {
 protected:
    static Dag_node* ball(double x) {
        Dag_node* node = DAG_new_mesh(MO_meshCreate(ballMesh(6, 5, {x, 0, 0})));
        DAG_insert_below(VO_getWorld(), node);
        return node;
    }
    template <class Signal>
    void hear(Signal& signal) {
        signal.connect(&m_client, [this](auto&&...) { ++m_heard; });
    }
    // Reading takes the count away, so two checks in a row look at separate stretches of time.
    int heard() { return std::exchange(m_heard, 0); }
    void leave() { m_client.disconnectAll(); }

 private:
    qxRTB::SignalClient m_client;
    int m_heard = 0;
};

TEST_F(Announced, OnceForEachChange) {
    VO_Window* const window = WIN_create(WIN_find_by_view_type(WIN_MAIN_LAYER), WIN_PERSP, 0, 0, 800, 600);
    setVorelCurrentWindow(window);
    AR_camera_info* const camera = window->camera;
    Dag_node *const mesh = ball(0), *const floor = sheet({-50, -50, -12}, {100, 0, 0}, {0, 100, 0});
    auto map = std::make_unique<DeviationMap>();
    map->tested = DagNodeInstance(floor);
    map->references = {DagNodeInstance(mesh)};
    MO_Command* const deviation = install(std::move(map)).command();

    const struct {
        const char* name;
        std::function<void()> listen, act;
        int count = 1;
    } cases[] = {
        {"mesh turned", [&] { hear(MSG_signal_mesh_selection_modified()); },
         [&] { MO_reverse_node_normals(mesh, UvChange::Swap); }},
        {"mesh moved into its points", [&] { hear(MSG_signal_dag_modified_shading()); },
         [&] { MO_zero_node_transforms(mesh); }},
        {"deviations measured", [&] { hear(MSG_signal_dag_modified_shading()); },
         [&] { MO_cmd_execute(deviation); }},
        {"surface tessellated", [&] { hear(MSG_signal_dag_tessellated()); },
         [&] {
             // The surface is replaced by its own copy, so what was tessellated before no longer
             // serves. The shown mesh is then asked for twice, and the second request must be
             // answered without another message.
             DAG_replace_zq_surface(floor, zq_srf_copy(DAG_get_zq_surface(floor)));
             for (int i = 0; i < 2; ++i) MO_shown_mesh(DAG_get_spline_surface(floor));
         }},
        {"camera aimed", [&] { hear(MSG_signal_camera_set_clip()); },
         [&] {
             CAM_set_positions(camera, {{3, -7, 2}, {-1, 4, 5}, {3.5, -7, 3}});
         }},
        {"camera rolled", [&] { hear(MSG_signal_camera_set_clip()); }, [&] { CAM_rotate_twist(camera, 20); },
         0},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        each.listen();
        edit(each.act);
        EXPECT_EQ(heard(), each.count);
        // The count was emptied just before, so a single message from either of the two would
        // show.
        undo(), redo();
        EXPECT_EQ(heard(), 0);
        leave();
    }

    // These end no step
    VW_Image* const plane = IMG_create(camera, window, "");
    IMG_create(camera, window, "");
    hear(MSG_signal_image_plane_destroyed());
    IMG_delete(plane);
    EXPECT_EQ(heard(), 1);
    // The camera takes its second image plane along. The plane deleted before must not be told of
    // again, hence one and not two.
    DAG_delete_camera(camera);
    EXPECT_EQ(heard(), 1);

    hear(MSG_signal_cnet_deleted());
    // This command is allocated and freed without being installed, and that alone must be told
    // once.
    MO_Command* net = MO_cmd_allocate(CurveNet::kNumber);
    MO_cmd_free(&net);
    EXPECT_EQ(heard(), 1);
}

TEST_F(Announced, CurvesOnMeshes) {
    std::string told;
    qxRTB::SignalClient client;
    using Reference = qx::Reference<qxDMD::MeshCurve>;
    const auto note = [&](const char* what) {
        // Sign, group name and a blank are appended for each message, so comparing the whole text
        // checks number, kind and order at once.
        return [&told, what](int, const Reference& curve) { told += what + curve->group()->name + ' '; };
    };
    MSG_signal_mesh_curve_added().connect(&client, note("+"));
    MSG_signal_mesh_curve_modified().connect(&client, note("~"));
    MSG_signal_mesh_curve_deleted().connect(&client, note("-"));
    const auto heard = [&] { return std::exchange(told, {}); };

    Dag_node *const a = ball(0), *const b = ball(4);
    auto made = std::make_unique<IntersectMeshes>();
    made->meshes[0] = a, made->meshes[1] = b;
    MO_Command* command = install(std::move(made)).command();
    const auto groups = dynamic_cast<MakesMeshCurves&>(*command->object).groupsOfCurves();
    // The names are copied as text because they are still compared after the groups are deleted.
    const std::string first = groups[0]->name.c_str(), second = groups[1]->name.c_str();
    EXPECT_EQ(heard(), "+" + first + " +" + second + " ");
    lift(b, 1);
    EXPECT_EQ(heard(), "~" + first + " ~" + second + " ");
    // So far apart the meshes no longer meet. The groups stay, so the news is a change and not a
    // deletion.
    lift(b, 100);
    EXPECT_EQ(heard(), "~" + first + " ~" + second + " ") << "none are left";
    edit([&] { DAG_delete_node(groups[1]); });
    EXPECT_EQ(heard(), "-" + second + " -" + first + " ") << "and with it the command, which kept the other";
}

}  // namespace
