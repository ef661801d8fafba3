// Cameras look where programs tell them to, and windows show what they see.
#include <cmath>
#include <numbers>

#include "../core/guarded.h"
#include "../wrappers.h"
#include "api/core/guards.h"
#include "display/views/views.h"
#include "picking/pick_lists.h"
#include "scene/viewing/cameras.h"
#include "vorel/VoCameraNode.h"
#include "vorel/VoCurve.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoOrthographicCamera.h"
#include "vorel/VoPerspectiveCamera.h"
#include "vorel/VoStatusHandler.h"
#include "vorel/VoSurface.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"
#include "vorel/VoViewFrame.h"
#include "vorel/VoWindow.h"

using qxLinear::Point;
using qxLinear::Vector;
using testing::DoubleNear;
using testing::ElementsAre;

namespace {

struct Cameras : Wrappers {
    Cameras() {
        VoUniverse::initialize();
        VO_setUniverse(universe);
        VO_assignWindowUniverse(universe);
    }
    ~Cameras() override { VO_assignWindowUniverse(nullptr); }
};

/// Where the picture has a point: -1 to 1 from the left, and upwards by the same measure.
std::vector<double> picture(const VoCamera& camera, const Point& point) {
    const auto& record = *recordOf<AR_camera_info>(&camera);
    const Vector way = point - Point(record.eye);
    const double ahead = dot(way, Vector(record.viewDirection));
    const double half = record.kind == AR_camera_info::Perspective
                            ? ahead * std::tan(record.angleOfView * std::numbers::pi / 360)
                            : 1;
    return {dot(way, Vector(record.rightDirection)) / half, dot(way, Vector(record.upDirection)) / half};
}
auto isAt(double x, double y) {
    return ElementsAre(DoubleNear(x, 1e-5), DoubleNear(y, 1e-5));
}

TEST_F(Cameras, LookWhereTheyAreTold) {
    VoPerspectiveCamera camera;
    ASSERT_EQ(camera.create(), kSuccess);
    EXPECT_STREQ(camera.name(), "Camera");
    camera.setAngleOfView(90);
    const Point right(10, 0, 0), above(0, 0, 5);
    EXPECT_EQ(camera.setWorldEyeViewUp(0, -10, 0, 0, 0, 0, 0, -10, 1), kSuccess);
    EXPECT_THAT(picture(camera, right), isAt(1, 0));
    EXPECT_THAT(picture(camera, above), isAt(0, 0.5));
    {
        const VoUndoStep step("Step back and roll");
        camera.setWorldEye(0, -20, 0);
        camera.setWorldUp(0, -20, 1);
        camera.setTwistAngle(90);
    }
    const auto expectRolled = [&] {
        EXPECT_THAT(picture(camera, right), isAt(0, -0.5));
        EXPECT_THAT(picture(camera, above), isAt(0.25, 0));
        EXPECT_NEAR(camera.twistAngle(), 90, 1e-9);
    };
    expectRolled();
    VoUndo::undo();
    EXPECT_THAT(picture(camera, right), isAt(1, 0));
    VoUndo::redo();
    expectRolled();
    EXPECT_EQ(camera.setWorldView(NAN, 0, 0), kInvalidArgument);
    expectRolled();
}

TEST_F(Cameras, KeepWhatTheUserHasMoved) {
    VoPerspectiveCamera camera;
    camera.create();
    const std::unique_ptr<VoCameraNode> eye(camera.eye()), view(camera.view());
    const std::unique_ptr<VoGroupNode> group(eye->parentNode());
    ASSERT_TRUE(group && view->isViewNode());
    group->setRotation(0, 0, 90);
    group->setScale(2, 2, 2);
    view->setTranslation(5, 6, 7);
    camera.setWorldEye(1, 2, 3);
    double at[9];
    camera.worldEyeViewUp(at[0], at[1], at[2], at[3], at[4], at[5], at[6], at[7], at[8]);
    const double expected[] = {1, 2, 3};
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(at[i], expected[i], 1e-12);
    double x, y, z;
    view->translation(x, y, z);
    EXPECT_EQ(Point(x, y, z), Point(5, 6, 7));

    const std::unique_ptr<VoCamera> same(view->camera());
    EXPECT_EQ(same->type(), kPerspectiveCameraType);
    EXPECT_EQ(view->deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(&camera) || VoIsValid(eye.get()) || VoIsValid(group.get()));
}

TEST_F(Cameras, TakeOnlyLensesThatThereAre) {
    VoPerspectiveCamera camera;
    camera.create();
    double near, far;
    camera.farClippingPlane(far);
    EXPECT_EQ(camera.setNearClippingPlane(far), kInvalidArgument);
    EXPECT_EQ(camera.setFarClippingPlane(0.05), kInvalidArgument);
    EXPECT_EQ(camera.setNearClippingPlane(1e-5), kSuccess);
    camera.nearClippingPlane(near);
    EXPECT_EQ(near, 1e-4);

    const struct {
        double angle;
        VoStatusCode status;
        double stored;
    } kAngles[] = {
        {40, kSuccess, 40}, {1.5, kInvalidArgument, 40}, {179, kSuccess, 179}, {NAN, kInvalidArgument, 179}};
    for (const auto& each : kAngles) {
        EXPECT_EQ(camera.setAngleOfView(each.angle), each.status) << each.angle;
        EXPECT_EQ(camera.angleOfView(), each.stored);
    }
    EXPECT_EQ(camera.setFocalLength(0), kInvalidArgument);
    EXPECT_EQ(camera.setFocalLength(0.5), kSuccess);
    EXPECT_EQ(camera.focalLength(), 1);
    camera.setAutoFocus(true);
    camera.setDepthOfField(true, 8, 250);
    bool isOn = true;
    camera.autoFocus(isOn);
    EXPECT_FALSE(isOn);

    // A new record's lens is that of its angle
    const AR_camera_info fresh;
    EXPECT_NEAR(fresh.focalLength[0], fresh.filmBack[0] * 25.4 / 2 / std::tan(22 * std::numbers::pi / 180),
                1e-5);
}

TEST_F(Cameras, FieldsHaveNames) {
    VoPerspectiveCamera camera;
    camera.create();
    camera.setFarClippingPlane(5000);
    camera.setAngleOfView(30);
    camera.setFilmOffset(0.25, 0.5);
    camera.setDepthOfField(true, 8, 250);
    const std::pair<VoCameraFields, double> values[] = {
        {kCameraFarClip, 5000},   {kCameraAngleOfView, 30}, {kCameraFilmOffsetY, 0.5},
        {kCameraDepthOfField, 1}, {kCameraFStop, 8},        {kCameraFocalDistance, 250}};
    for (const auto& [field, value] : values) EXPECT_NEAR(camera.sampleChannel(field), value, 1e-6) << field;
}

TEST_F(Cameras, HaveWindows) {
    VoWindow first, second;
    ASSERT_EQ(first.create(VoWindow::kWindowPerspective), kSuccess);
    ASSERT_EQ(second.create(VoWindow::kWindowPerspective), kSuccess);
    const std::unique_ptr<VoCamera> camera(first.camera());
    EXPECT_EQ(second.setCamera(dynamic_cast<VoPerspectiveCamera*>(camera.get())), kSuccess);
    std::unique_ptr<VoWindow> at(camera->firstWindow());
    EXPECT_TRUE(VoAreEqual(at.get(), &second)) << "new ones are in front";
    EXPECT_EQ(camera->nextWindowD(at.get()), kSuccess);
    EXPECT_TRUE(VoAreEqual(at.get(), &first));
    EXPECT_EQ(camera->nextWindowD(at.get()), kFailure);

    at.reset(VoUniverse::firstWindow());
    EXPECT_TRUE(VoAreEqual(at.get(), &second));
    WIN_set_shown(recordOf<VO_Window>(&first), false);
    EXPECT_EQ(at->nextD(), kFailure);
    EXPECT_EQ(second.deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(at.get()));
    EXPECT_TRUE(VoIsValid(camera.get()));
    int count = 0;
    for (std::unique_ptr<VoPerspectiveCamera> each(VoUniverse::firstCamera()); each; ++count)
        each.reset(VoUniverse::nextCamera(each.get()));
    EXPECT_EQ(count, 2) << "the second window's own one stays too";
}

TEST_F(Cameras, OfWindowsAlongAnAxisSeeTheirBounds) {
    for (int type = VoWindow::kWindowFront; type <= VoWindow::kWindowBottom; ++type) {
        VoWindow window;
        ASSERT_EQ(window.create(VoWindow::VoViewType(type)), kSuccess);
        EXPECT_EQ(window.setResolution(1200, 1600, VoWindow::kCornerLowerLeft, VoWindow::kAspectScale),
                  kSuccess);
        double x0, y0, z0, x1, y1, z1;
        ASSERT_EQ(window.worldSpaceBounds(x0, y0, z0, x1, y1, z1), kSuccess);
        const std::unique_ptr<VoCamera> camera(window.camera());
        EXPECT_EQ(camera->type(), kOrthographicCameraType);
        EXPECT_THAT(picture(*camera, {x0, y0, z0}), isAt(-300, -400)) << type;
        EXPECT_THAT(picture(*camera, {x1, y1, z1}), isAt(300, 400)) << type;
        EXPECT_EQ(window.deleteObject(), kSuccess);
        EXPECT_FALSE(VoIsValid(camera.get()));
    }
    EXPECT_FALSE(universe->world->next) << "no node is left";
}

TEST_F(Cameras, AreMetWhileTheyAreInTheScene) {
    const auto count = [] {
        int met = 0;
        for (std::unique_ptr<VoPerspectiveCamera> each(VoUniverse::firstCamera()); each;
             each.reset(VoUniverse::nextCamera(each.get())))
            ++met;
        return met;
    };
    VoPerspectiveCamera stays;
    ASSERT_EQ(stays.create(), kSuccess);
    const int before = count();
    {
        const VoUndoStep step("new camera");
        ASSERT_EQ(VoPerspectiveCamera().create(), kSuccess);
    }
    EXPECT_EQ(count(), before + 1);
    VoUndo::undo();
    EXPECT_EQ(count(), before);
    VoUndo::redo();
    EXPECT_EQ(count(), before + 1);
}

TEST_F(Cameras, GoWithoutAnErrorPickedOrNot) {
    for (const bool isPicked : {false, true}) {
        VoPerspectiveCamera camera;
        ASSERT_EQ(camera.create(), kSuccess);
        if (isPicked) camera.pick();
        VoStatusHandler::clear();
        EXPECT_EQ(camera.deleteObject(), kSuccess);
        EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 0);
        EXPECT_FALSE(PK_active_list());
    }
}

TEST_F(Cameras, ReportWhatIsMissing) {
    VoWindow perspective;
    perspective.create(VoWindow::kWindowPerspective);
    const auto bounds = [&] {
        double n = 0;
        return perspective.worldSpaceBounds(n, n, n, n, n, n);
    };
    const auto create = [] { return VoWindow().create(VoWindow::kWindowTop); };
    const auto withoutLayer = [&](int number) {
        auto& layers = universe->windowLayers->layers;
        const auto layer = std::ranges::find(layers, number, &Winlayer::number);
        auto taken = std::move(*layer);
        layers.erase(layer);
        const VoStatusCode status = create();
        layers.push_back(std::move(taken));
        return status;
    };
    const auto withoutScene = [&](auto operation) {
        VO_setUniverse(nullptr);
        const VoStatusCode status = operation();
        VO_setUniverse(universe);
        return status;
    };
    const struct {
        int error;
        std::function<VoStatusCode()> operation;
    } kCases[] = {
        {56000, [&] { return withoutLayer(WIN_MAIN_LAYER); }},
        {56000, [&] { return withoutLayer(WIN_SUBDIV_LAYER); }},
        {56001, [&] { return withoutScene(create); }},
        {56003, bounds},
        {55001, [&] { return withoutScene([] { return VoViewFrame::viewFrame(1); }); }},
    };
    for (const auto& each : kCases) {
        VoStatusHandler::clear();
        EXPECT_EQ(each.operation(), kFailure) << each.error;
        EXPECT_EQ(VoStatusHandler::statusErrorNumber(), each.error);
    }
}

TEST_F(Cameras, AnswerWhateverIsCalled) {
    const auto newCamera = [] {
        auto* camera = new VoPerspectiveCamera;
        camera->create();
        return camera;
    };
    using C = VoPerspectiveCamera;
    check("VoPerspectiveCamera", new C, newCamera(), &C::name, &C::setName, &C::nearClippingPlane,
          &C::farClippingPlane, &C::setNearClippingPlane, &C::setFarClippingPlane, &C::motionBlur,
          &C::setMotionBlur, &C::stereoView, &C::setStereoView, &C::firstWindow, &C::nextWindow,
          &C::nextWindowD, &C::eye, &C::view, &C::up, &C::worldEye, &C::worldView, &C::worldUp,
          &C::worldEyeViewUp, &C::setWorldEye, &C::setWorldView, &C::setWorldUp, &C::setWorldEyeViewUp,
          &C::twistAngle, &C::setTwistAngle, &C::changeTwistAngleBy, &C::angleOfView, &C::setAngleOfView,
          &C::focalLength, &C::setFocalLength, &C::filmBack, &C::setFilmBack, &C::filmOffset,
          &C::setFilmOffset, &C::placementFitCode, &C::setPlacementFitCode, &C::placementShift,
          &C::setPlacementShift, &C::depthOfField, &C::setDepthOfField, &C::autoFocus, &C::setAutoFocus,
          &C::deleteObject);
    const auto newOrthographic = [] {
        auto* camera = new VoOrthographicCamera;
        camera->create(VoWindow::kWindowTop);
        return camera;
    };
    using O = VoOrthographicCamera;
    check("VoOrthographicCamera", new O, newOrthographic(), &O::setName, &O::deleteObject);
    const std::unique_ptr<C> owner(newCamera());
    using N = VoCameraNode;
    check("VoCameraNode", VoFriend::allocate<N>(kCameraEyeType), owner->eye(), of<>(&N::camera),
          of<VoTM&>(&N::camera), &N::deleteObject);
    const auto newWindow = [] {
        auto* window = new VoWindow;
        window->create(VoWindow::kWindowSubdivision);
        return window;
    };
    using W = VoWindow;
    check("VoWindow", new W, newWindow(), &W::camera, &W::setCamera, &W::next, &W::prev, &W::nextD, &W::prevD,
          &W::windowType, &W::orthographic, &W::isVisible, &W::isZoom, &W::position, &W::setPosition,
          &W::resolution, &W::setResolution, &W::gridSize, &W::setGridSize, &W::priority, &W::setPriority,
          &W::worldSpaceBounds, &W::mapToWorldSpace, &W::setWindowToggle, &W::windowToggle, &W::deleteObject);
    EXPECT_EQ(VoViewFrame::viewFrame(static_cast<VoAnimatable*>(nullptr), 1, VoViewFrame::kAlone), kFailure);
    EXPECT_EQ(VoViewFrame::viewFrame(static_cast<VoCurve*>(nullptr), 1, VoViewFrame::kAlone), kFailure);
    EXPECT_EQ(VoViewFrame::viewFrame(static_cast<VoSurface*>(nullptr), 1, VoViewFrame::kAlone), kFailure);
}

}  // namespace
