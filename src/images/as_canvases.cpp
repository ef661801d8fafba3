// Scenes that are read show pictures on canvases: where image planes lay, in front of their cameras.
#include <algorithm>

#include "display/canvases/canvas.h"
#include "display/entities/planes.h"
#include "display/entities/shown.h"
#include "files/native/messages.h"
#include "files/native/retrieve.h"
#include "images/image_planes.h"
#include "scene/viewing/aim.h"
#include "scene/viewing/cameras.h"
#include "universe/universe.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;

namespace {

/// As near to the eye as depths can still be told apart.
double distanceFrom(const AR_camera_info& camera) {
    constexpr double kLeast = 0.003, kSteps = 255;
    const double near = camera.nearClip, far = camera.farClip;
    return std::max(kLeast, near * far / (far - (far - near) / kSteps));
}

void replace(const VW_Image& plane) {
    PaintPicture picture = IMG_shown(plane);
    if (picture.isEmpty()) {
        if (!plane.picture.file.empty())
            postStoreRetrieveMessage(SR_IMAGE_PLANE_MISSING, SR_WARNING, plane.picture.file);
        picture = PaintPicture(std::max(plane.size[0], 1), std::max(plane.size[1], 1));
    }
    const bool isPerspective = plane.camera->kind == AR_camera_info::Perspective;
    const AffineMatrix frame = CAM_get_frame(plane.camera);
    const Point eye = frame.translation();
    // Without perspective it makes no difference how far away it is: it lies beside the origin.
    const double scale = isPerspective ? distanceFrom(*plane.camera) : 1;
    const double ahead = isPerspective ? scale : dot(eye - Point(), frame.axis(2));
    const IMG_Rectangle& place = plane.place;
    SID_Place there{eye - ahead * frame.axis(2) + scale * (place.x + place.width / 2) * frame.axis(0) +
                        scale * (place.y + place.height / 2) * frame.axis(1),
                    frame.axis(0),
                    frame.axis(1),
                    {scale * place.width / 2, scale * place.height / 2}};
    SID_Canvas* const canvas = SID_create(plane.name.c_str(), std::move(picture), there);
    if (!canvas) return;
    canvas->painting.layers.front().sourceFile = plane.picture.file;
    canvas->isPerspective = isPerspective;
    if (isPerspective) canvas->viewPoint = eye;
    if (plane.hidings > 0) DISP_hide(canvas->plane);
}

}  // namespace

bool SR_prepareImagePlanes(SR_WireFileAttributes& file) {
    const std::shared_ptr<ImagePlaneList> planes = std::exchange(file.read->imagePlanes, nullptr);
    if (!planes) return true;
    for (const auto& each : planes->all)
        if (each->camera && CAM_is_in_scene(each->camera)) replace(*each);
    return true;
}
