#include "display/views/windows.h"

#include "../scene/scene.h"
#include "application/undo.h"
#include "scene/edits.h"
#include "scene/viewing/cameras.h"
#include "universe/universe.h"

namespace {

using namespace scene_test;

using Windows = Scene;

TEST_F(Windows, GetTheirCamerasBack) {
    AR_camera_info* camera = DAG_new_camera_record();
    for (Dag_node* node :
         {DAG_new_camera_up(camera), DAG_new_camera_view(camera), DAG_new_camera_eye(camera)})
        DAG_insert_beside(VO_getWorld(), node);
    auto& windows = WIN_find_layer(m_universe, WIN_MAIN_LAYER)->windows;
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

TEST_F(Windows, GoOnWithAnotherCamera) {
    AR_camera_info* cameras[3];
    for (AR_camera_info*& camera : cameras) {
        camera = DAG_new_camera_record();
        DAG_insert_beside(VO_getWorld(), DAG_new_camera_eye(camera));
    }
    VO_Window& window =
        *WIN_find_layer(m_universe, WIN_MAIN_LAYER)->windows.emplace_back(std::make_unique<VO_Window>());
    window.flags = WIN_SHOWN | WIN_PERSPECTIVE;
    AR_camera_info* const first = window.camera = cameras[0];
    edit([&] { DAG_delete_node(first->eyeNode); });
    AR_camera_info* const second = window.camera;
    EXPECT_TRUE(second && second != first);
    edit([&] { DAG_delete_node(second->eyeNode); });
    EXPECT_TRUE(window.camera && window.camera != first && window.camera != second);
    undo();
    EXPECT_EQ(window.camera, second);
    undo();
    EXPECT_EQ(window.camera, first);

    AR_camera_info* const above = DAG_new_camera_record();
    above->kind = AR_camera_info::Orthographic;
    DAG_insert_beside(VO_getWorld(), DAG_new_camera_eye(above));
    edit([&] {
        for (const AR_camera_info* camera : cameras) DAG_delete_node(camera->eyeNode);
    });
    EXPECT_FALSE(window.camera) << "the one that is left has no perspective";
}

TEST_F(Windows, AreWalkedWhereTheirLayerIsShown) {
    constexpr uint32_t kFlags[] = {WIN_SHOWN, 0, WIN_SHOWN | WIN_NOT_YET_SHOWN, WIN_SHOWN | WIN_PERSPECTIVE};
    for (const int number : {WIN_FIRST_FLOATING_LAYER, WIN_MAIN_LAYER, WIN_FIRST_FLOATING_LAYER + 1}) {
        WIN_layer_create(number, m_universe, 800, 600);
        Winlayer* layer = WIN_find_layer(m_universe, number);
        if (number == WIN_MAIN_LAYER) layer->flags = 0;
        for (const uint32_t flags : kFlags)
            layer->windows.emplace_back(std::make_unique<VO_Window>())->flags = flags;
    }
    VO_assignWindowUniverse(m_universe);
    for (const bool visibleOnly : {true, false}) {
        int met = 0;
        for (WindowIterator at(visibleOnly); at.notAtEnd(); at.next(), ++met) {
            EXPECT_NE(at.currentGroup()->number, WIN_MAIN_LAYER);
            EXPECT_TRUE(!visibleOnly || (at.currentWindow()->flags & ~WIN_PERSPECTIVE) == WIN_SHOWN);
        }
        EXPECT_EQ(met, visibleOnly ? 4 : 8);
    }
    VO_assignWindowUniverse(nullptr);
    EXPECT_FALSE(WindowIterator(false).currentWindow());
}

TEST_F(Windows, TellTheirPointInPixels) {
    VO_Window window;
    window.size[0] = 801, window.size[1] = 600;
    window.pixelScale[1] = -0.25;
    EXPECT_EQ(window_pixel_point(&window), 0xFF6A0190) << "-150 and 400";
    EXPECT_EQ(window_pixel_point(nullptr), 0u);
}

}  // namespace
