#include "display/windows.h"

#include "../scene/scene.h"
#include "application/undo.h"
#include "scene/cameras.h"
#include "scene/edits.h"
#include "universe/universe.h"

namespace {

using namespace scene_test;

using Windows = Scene;

TEST_F(Windows, GetTheirCamerasBack) {
    AR_camera_info* camera = DAG_new_camera_record();
    for (Dag_node* node :
         {DAG_new_camera_up(camera), DAG_new_camera_view(camera), DAG_new_camera_eye(camera)})
        DAG_insert_beside(VO_getWorld(), node);
    auto& windows = WIN_layer_create(WIN_MAIN_LAYER, m_universe, 800, 600)->windows;
    windows.push_back(std::make_unique<VO_Window>());
    VO_Window& window = *windows.front();
    window.camera = camera;
    EXPECT_FALSE(WIN_layer_create(WIN_MAIN_LAYER, m_universe, 800, 600)) << "there is one";

    edit([&] { DAG_delete_node(camera->viewNode); });
    EXPECT_FALSE(window.camera);
    undo();
    EXPECT_EQ(window.camera, camera);
    redo();
    EXPECT_FALSE(window.camera);
    undo();
    DAG_delete_camera(camera);
    EXPECT_FALSE(window.camera || window.absentCamera);
}

}  // namespace
