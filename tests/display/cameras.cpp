#include "scene/viewing/cameras.h"
#include "../scene/scene.h"
#include "display/views/camera_view.h"
#include "display/views/film.h"
#include "display/views/views.h"
#include "display/views/window_cameras.h"
#include "options/global.h"
#include "scene/places/construction_plane.h"
#include "scene/viewing/lens.h"

namespace {

using namespace scene_test;
using qxLinear::Plane;
using qxLinear::Point;
using qxLinear::ProjMatrix;
using qxLinear::Vector;

class Cameras : public Scene {
 protected:
    static VO_Window* window(int32_t kind) {
        return WIN_create(WIN_find_by_view_type(WIN_MAIN_LAYER), kind, 0, 0, 800, 600);
    }
    /// Where a point of the scene lies in the picture.
    static Point shown(const AR_camera_info* camera, const ProjMatrix& projection, const Point& there) {
        const Point seen = there * *CAM_get_frame(camera).inverse();
        return Point(seen[0], seen[1], -seen[2]) * projection;
    }
    static void expectNear(const qxLinear::Tuple<double, 3>& a, const qxLinear::Tuple<double, 3>& b,
                           double tolerance = 1e-5) {
        EXPECT_TRUE(equivalent(a, b, tolerance))
            << a[0] << ' ' << a[1] << ' ' << a[2] << " instead of " << b[0] << ' ' << b[1] << ' ' << b[2];
    }
};

TEST_F(Cameras, FramesShowWhatPointsProjectTo) {
    AR_camera_info* const camera = window(WIN_PERSP)->camera;
    ASSERT_TRUE(CAM_set_positions(camera, {{3, -7, 2}, {-1, 4, 5}, {3.5, -7, 3}}));
    struct Film {
        float width, height, x, y;
    };
    for (const Film& film : {Film{0.4F, 0.3F, 0, 0},
                             {2, 0.1F, 0, 0},
                             {0.1F, 2, 0, 0},
                             {0.4F, 0.3F, 0.1F, -0.3F},
                             {1, 1, -2, 0.2F}}) {
        SCOPED_TRACE(testing::Message() << film.width << " x " << film.height << " at " << film.x);
        camera->filmBack[0] = film.width, camera->filmBack[1] = film.height;
        camera->filmOffset[0] = film.x, camera->filmOffset[1] = film.y;
        const double aspect = film.width / film.height;
        const auto near = CAM_fit_film(camera, {0, 300 * aspect, 0, 300});
        ASSERT_TRUE(near);
        EXPECT_NEAR(camera->aspect, aspect, 1e-5);
        const ProjMatrix lens = CAM_lens_projection(camera);
        const ProjMatrix frustum = CAM_frustum_projection(camera, *near, 4000, 3000);
        EXPECT_NEAR(CAM_projected_angle(lens), CAM_projected_angle(frustum), 1e-4);
        // The film's farther sides are the picture's: there the corner lies, in front and behind
        const double x = film.x < 0 ? near->left : near->right, y = film.y < 0 ? near->bottom : near->top;
        const Point corner = Point(x, y, -camera->nearClip) * CAM_get_frame(camera);
        const Point eye = CAM_get_positions(camera).eye;
        const Point behind = eye + (corner - eye) * (camera->farClip / camera->nearClip);
        for (const ProjMatrix& projection : {lens, frustum}) {
            expectNear(shown(camera, projection, corner), Point(film.x < 0 ? -1 : 1, film.y < 0 ? -1 : 1, 0),
                       1e-4);
            expectNear(shown(camera, projection, behind), Point(film.x < 0 ? -1 : 1, film.y < 0 ? -1 : 1, 1),
                       1e-4);
        }
    }
}

TEST_F(Cameras, FilmsFillRectangles) {
    AR_camera_info* const camera = window(WIN_PERSP)->camera;
    camera->filmBack[0] = 0.4F, camera->filmBack[1] = 0.2F;
    CAM_set_focal_length(camera, 25.4);
    CAM_set_clip(camera, 1, 100);
    struct Case {
        int code;
        float shift;
        double width, height;
        CAM_Extent seen;
    };
    constexpr Case kCases[] = {
        {0, 0, 400, 100, {-0.2, 0.2, -0.05, 0.05}},  // wide: the film's width stays
        {0, 0, 100, 100, {-0.1, 0.1, -0.1, 0.1}},    // high: its height
        {0, 1, 100, 100, {0, 0.2, -0.1, 0.1}},       // from the far side
        {1, 0, 100, 100, {-0.2, 0.2, -0.2, 0.2}},   {2, 0, 400, 100, {-0.4, 0.4, -0.1, 0.1}},
    };
    for (const Case& each : kCases) {
        camera->placementFitCode = each.code;
        camera->placementShift = each.shift;
        const auto seen = CAM_fit_film(camera, {10, 10 + each.width, 20, 20 + each.height});
        ASSERT_TRUE(seen);
        EXPECT_NEAR(seen->left, each.seen.left, 1e-6);
        EXPECT_NEAR(seen->right, each.seen.right, 1e-6);
        EXPECT_NEAR(seen->bottom, each.seen.bottom, 1e-6);
        EXPECT_NEAR(seen->top, each.seen.top, 1e-6);
    }
    const CAM_Extent square{0, 10, 0, 10};
    EXPECT_FALSE(CAM_fit_film(nullptr, square));
    EXPECT_FALSE(CAM_fit_film(camera, {0, 10, 5, 5}));
    EXPECT_FALSE(CAM_fit_film(camera, {0, std::nan(""), 0, 5}));
    camera->kind = AR_camera_info::Orthographic;
    EXPECT_FALSE(CAM_fit_film(camera, square));
    EXPECT_TRUE(CAM_fit_film(camera, square, 1, true));
    camera->filmBack[0] = 0;
    EXPECT_FALSE(CAM_fit_film(camera, square, 1, true));
}

TEST_F(Cameras, LensAndAngleFollowEachOther) {
    AR_camera_info* const camera = window(WIN_PERSP)->camera;
    for (const double aspect : {0.5, 1.0, 1.4, 3.0}) {
        CAM_set_angle_of_view(camera, 40);
        const double across = CAM_horizontal_angle(camera, 40, aspect);
        CAM_fit_focal_length(camera, aspect);
        EXPECT_NEAR(camera->angleOfView, across, 1e-4) << aspect;
    }
    EXPECT_EQ(CAM_horizontal_angle(nullptr, 40, 1), 0);
    EXPECT_EQ(CAM_horizontal_angle(camera, 40, 0), 0);
}

TEST_F(Cameras, ViewsHavePlanes) {
    VO_Window* const front = window(WIN_FRONT);
    VO_Window* const perspective = window(WIN_PERSP);
    const CameraView view(front);
    const Plane near = view.nearPlane(), far = view.farPlane();
    EXPECT_NEAR(far.eval(near.point()), view.farDistance() - view.nearDistance(), 1e-9);
    EXPECT_NEAR(dot(near.normal(), far.normal()), -1, 1e-12);
    expectNear(view.viewPlane().normal(), Vector(view.eyePoint() - view.viewPoint()) / 100.0);
    EXPECT_NEAR(dot(view.upVector(), view.direction()), 0, 1e-9);

    // Parallel views go with the construction plane, others look at it
    MO_cplane_place({10, 0, 0}, {0, 0, 90});
    MO_cplane_set_active(true);
    const CameraView turned(front);
    expectNear(turned.viewPoint(), MO_cplane_to_local_point(view.viewPoint()));
    expectNear(turned.viewPlane().point(), Point(10, 0, 0));
    expectNear(CameraView(perspective).eyePoint(), CAM_get_positions(perspective->camera).eye);
    expectNear(CameraView(perspective).viewPlane().point(), Point(10, 0, 0));
    MO_cplane_reset();

    EXPECT_FALSE(CameraView(nullptr).hasCamera());
    EXPECT_EQ(CameraView(nullptr).upVector(), Vector());
    VO_Window blind;
    EXPECT_FALSE(CameraView(&blind).hasCamera());
}

TEST_F(Cameras, AreSetAtTheirWindows) {
    VO_Window* const parent = window(WIN_PERSP);
    VO_Window* const child = window(WIN_PERSP);
    AR_camera_info* const spare = std::exchange(child->camera, nullptr);
    child->flags |= WIN_CHILD;
    child->parent = parent;
    parent->camera->flags |= 2;
    EXPECT_TRUE(WIN_camera_flag1(parent) && WIN_camera_flag1(nullptr));
    EXPECT_FALSE(WIN_camera_flag1(child));

    // Past the old planes, and back
    for (const auto& [near, far] : {std::pair(500.0, 1000.0), std::pair(0.5, 2.0)}) {
        WIN_set_clip(child, near, far);
        EXPECT_EQ(parent->camera->nearClip, near);
        EXPECT_EQ(parent->camera->farClip, far);
    }
    EXPECT_TRUE(WIN_set_camera_positions(child, {{1, 2, 3}, {4, 5, 6}, {1, 2, 4}}));
    expectNear(CAM_get_positions(parent->camera).eye, Point(1, 2, 3));
    WIN_set_perspective_gain(child, 3);
    WIN_set_perspective_gain(child, 0);
    EXPECT_EQ(parent->camera->perspectiveGain, 3);
    EXPECT_FALSE(WIN_set_camera_positions(nullptr, {}));

    VO_Window* const top = window(4);
    EXPECT_TRUE(WIN_is_orthographic_camera(top));
    EXPECT_EQ(WIN_windows_to_redraw(top->camera), std::vector{top}) << "new windows hide cameras";
    setVorelCurrentWindow(parent);
    EXPECT_TRUE(WIN_shares_camera_view());
    WIN_delete(child);
    EXPECT_FALSE(WIN_shares_camera_view());
    top->drawModes = 0;
    EXPECT_TRUE(WIN_shares_camera_view());
    CAM_delete(spare);
}

TEST_F(Cameras, PicturesLieInTheMiddleOfWindows) {
    EXPECT_EQ(CAM_viewport(nullptr, 12), (std::array{646, 487, 1, 1}));
    VO_Window wide;
    wide.size[0] = 1000, wide.size[1] = 600;
    EXPECT_EQ(CAM_viewport(&wide, 12), (std::array{801, 601, 101, 1}));
    EXPECT_EQ(CAM_viewport(&wide, 6), (std::array{401, 301, 301, 151}));
    EXPECT_EQ(CAM_zoom_for_height(300, &wide), 6);
    wide.size[1] = 0;
    EXPECT_EQ(CAM_zoom_for_height(300, &wide), 0);
}

TEST_F(Cameras, RollAboutPoints) {
    for (const int32_t kind : {int32_t{WIN_PERSP}, int32_t{WIN_FRONT}}) {
        AR_camera_info* const camera = window(kind)->camera;
        ASSERT_TRUE(CAM_set_positions(camera, {{3, -7, 2}, {-1, 4, 5}, {3.5, -7, 3}}));
        const CameraPlaces before = CAM_get_positions(camera);
        const Point pivot(1, 2, 3);
        const auto inPicture = [&] {
            const Point seen = pivot * *CAM_get_frame(camera).inverse();
            return kind == WIN_PERSP ? Point(seen[0] / seen[2], seen[1] / seen[2], 0)
                                     : Point(seen[0], seen[1], 0);
        };
        const Point seen = inPicture();
        const double twist = CAM_get_twist(camera);
        CAM_rotate_twist(camera, 30, pivot);
        if (kind != WIN_PERSP) {
            EXPECT_NEAR(CAM_get_twist(camera) - twist, 30, 1e-6);
        }
        expectNear(inPicture(), seen);
        for (int i = 0; i < 11; ++i) CAM_rotate_twist(camera, 30, pivot);
        expectNear(CAM_get_positions(camera).eye, before.eye);
        expectNear(CAM_get_positions(camera).view, before.view);
        expectNear(CAM_get_positions(camera).up, before.up);
        CAM_rotate_twist(camera, 90, before.eye);
        EXPECT_NEAR(std::remainder(CAM_get_twist(camera) - twist - 90, 360), 0, 1e-6)
            << "no line to the pivot";
    }
}

TEST_F(Cameras, WaysOfShadingExcludeEachOther) {
    VO_Window* const parent = window(WIN_PERSP);
    VO_Window* const child = window(WIN_PERSP);
    child->flags |= WIN_CHILD;
    child->parent = parent;
    const auto modes = [&] {
        std::string set;
        for (const int mode : {10, 12, 15, 34})
            if (WIN_draw_mode_test(parent, mode)) set += std::to_string(mode) + ' ';
        for (const int mode : {10, 12, 15, 34})
            EXPECT_EQ(WIN_draw_mode_test(child, mode), WIN_draw_mode_test(parent, mode));
        return set;
    };
    WIN_draw_mode_set(parent, 10, true);
    WIN_draw_mode_set(parent, 12, true);
    EXPECT_EQ(modes(), "10 12 ");
    WIN_draw_mode_set(parent, 34, true);
    EXPECT_EQ(modes(), "34 ");
    WIN_draw_mode_set(parent, 15, true);
    WIN_draw_mode_set(parent, 10, true);
    EXPECT_EQ(modes(), "10 15 ");
    WIN_draw_mode_set(parent, 10, false);
    EXPECT_EQ(modes(), "15 ");
    WIN_draw_mode_set(nullptr, 10, true);
    WIN_draw_mode_set(parent, 64, true);
}

}  // namespace
