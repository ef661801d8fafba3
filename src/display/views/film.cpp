/*
 * Works out what part of a camera's film a picture shows, and the projections and viewports that
 * go with it. Film sizes and offsets are in inches and focal lengths in millimetres, so lengths
 * are converted where the two meet. Functions that take a camera check it and the sizes first, and
 * answer nothing, zero or a default matrix when these don't serve. Several also write to the
 * camera: its kind, clipping distances, focal length or screen window.
 */
#include "display/views/film.h"

#include <algorithm>
#include <cmath>

#include "application/change.h"
#include "display/views/windows.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lens.h"

using qxLinear::ProjMatrix;

namespace {

constexpr double kMillimetres = 25.4;

// Also turns down infinity and NaN, which divisions by an empty size produce.
bool isPositive(double value) {
    return value > 0 && std::isfinite(value);
}
bool hasFilm(const AR_camera_info* camera) {
    return camera && isPositive(camera->filmBack[0]) && isPositive(camera->filmBack[1]);
}

/// From the lens to the film, in inches, with which a picture of the aspect shows the angle from its bottom to its top.
double filmDistance(const AR_camera_info& camera, double degrees, double aspect) {
    const double width = camera.filmBack[0], height = camera.filmBack[1];
    // A film wider than the picture shows its whole height, any other its whole width. A film of
    // 1.5 by 1 gives 0.5 for an aspect of 1, and 1.5 / 4 = 0.375 for an aspect of 2.
    const double half = width / height > aspect ? height / 2 : width / (2 * aspect);
    return half / std::tan(qxLinear::toRadians(degrees) / 2);
}

/// Where a side of the film begins and ends: all of it, or the part of this length that its place chooses.
struct Side {
    // A shift of -1 puts the part at the film's start, 0 in its middle and 1 at its end; results
    // count from the film's centre. For a film of 2 that shows 1, without offset, shift 0 gives
    // -0.5 to 0.5 and shift 1 gives 0 to 1.
    Side(double film, double shown, double shift, double offset)
        : from((film - shown) * (shift + 1) / 2 + offset - film / 2), to(from + shown) {}
    // The order matters: the second is initialised from the first.
    double from, to;
};

// Depth runs from 0 at the near plane to 1 at the far one, after the division by z that the 1 in
// the last column brings about. With near 1 and far 3, z = 3 gives (3 * 1.5 - 1.5) / 3 = 1. The
// two distances must differ.
ProjMatrix perspective(const AR_camera_info& camera, double x, double y) {
    ProjMatrix result;
    result[0][0] = x;
    result[1][1] = y;
    result[2][2] = camera.farClip / (camera.farClip - camera.nearClip);
    result[2][3] = 1;
    result[3][2] = -camera.nearClip * result[2][2];
    result[3][3] = 0;
    return result;
}

/// A frustum about the axis that holds the wanted one, and the pixels of a side that it covers.
struct Widened {
    Widened(double from, double to, int pixels) {
        const double size = to - from;
        if (to > -from) {
            // From -1 to 3 on 400 pixels, the half becomes 3 and the covered pixels run from -200
            // to 400: 600 for a width of 6.
            half = to;
            first = std::trunc((-to - from) * pixels / size);
            last = pixels;
        } else {
            half = -from;
            first = 0;
            last = std::trunc(pixels * size / (2 * half));
        }
    }
    double half, first, last;
};

}  // namespace

// ---- The film in a rectangle

std::optional<CAM_Extent> CAM_fit_film(AR_camera_info* camera, const CAM_Extent& pixels, double widen,
                                       bool anyKind) {
    // The sign is kept, so a rectangle with one pair of sides swapped is refused like an empty
    // one.
    const double aspect = (pixels.right - pixels.left) / (pixels.top - pixels.bottom);
    if (!hasFilm(camera) || !isPositive(aspect) || !isPositive(camera->focalLength[0])) return {};
    if (!anyKind && camera->kind != AR_camera_info::Perspective) return {};
    enum { FillRectangle = 0, WholeHeight = 2 };
    const double width = camera->filmBack[0], height = camera->filmBack[1];
    const int fit = camera->placementFitCode;
    // Either way the part shown has the rectangle's aspect. With the whole height in a wide
    // rectangle, it can reach beyond the film's sides.
    const bool cutsWidth = fit == WholeHeight || (fit == FillRectangle && width / height > aspect);
    const double shift = camera->placementShift;
    const Side x(width, cutsWidth ? height * aspect : width, shift, camera->filmOffset[0]);
    const Side y(height, cutsWidth ? height : width / aspect, shift, camera->filmOffset[1]);

    // Carries inches on the film to the near plane by similar triangles: near 0.1 and a focal
    // length of 50.8 give 0.05 for each inch.
    const double scale = camera->nearClip * kMillimetres / camera->focalLength[0];
    // Widening acts about the middle of the part shown, and only sideways.
    const double middle = (x.from + x.to) / 2, half = (x.to - x.from) / 2 * widen;
    CAM_set_screen_window(camera, pixels);
    return CAM_Extent{(middle - half) * scale, (middle + half) * scale, y.from * scale, y.to * scale};
}

void CAM_set_screen_window(AR_camera_info* camera, const CAM_Extent& pixels) {
    const auto [left, right, bottom, top] = pixels;
    const double aspect = std::abs((right - left) / (top - bottom));
    if (!camera || !isPositive(aspect)) return;
    // Four edges, then half sizes and centres that count both edge pixels: 0 to 639 gives a half
    // width and a centre of 320.
    const double values[] = {left,
                             right,
                             bottom,
                             top,
                             (right - left + 1) / 2,
                             (top - bottom + 1) / 2,
                             (left + right + 1) / 2,
                             (bottom + top + 1) / 2};
    std::ranges::transform(values, camera->screenWindow,
                           [](double value) { return static_cast<float>(value); });
    camera->aspect = static_cast<float>(aspect);
}

// The angle of view goes from bottom to top. At 90 degrees, with a film height of 1 shown whole,
// the lens is half an inch away: 12.7 millimetres.
void CAM_fit_focal_length(AR_camera_info* camera, double aspect) {
    if (!hasFilm(camera) || !isPositive(aspect)) return;
    CAM_set_focal_length(camera, kMillimetres * filmDistance(*camera, camera->angleOfView, aspect));
}

double CAM_horizontal_angle(const AR_camera_info* camera, double angle, double aspect) {
    // Written so that NaN fails as well. At 180 degrees the film would have to touch the lens.
    if (!hasFilm(camera) || !isPositive(aspect) || !(angle > 0 && angle < 180)) return 0;
    return qxLinear::toDegrees(2 *
                               std::atan(camera->filmBack[0] / (2 * filmDistance(*camera, angle, aspect))));
}

// ---- Projections

ProjMatrix CAM_lens_projection(AR_camera_info* camera) {
    if (!hasFilm(camera)) return {};
    change(camera, &AR_camera_info::kind, AR_camera_info::Perspective);
    const double distance = camera->focalLength[0] / kMillimetres;
    // The offset is added on both sides, so the frustum stays centred on the axis and still holds
    // the shifted film. For a width of 1, an offset of 0.25 and a distance of 2, the factor is 2 /
    // 0.75.
    return perspective(*camera, distance / (camera->filmBack[0] / 2 + std::abs(camera->filmOffset[0])),
                       distance / (camera->filmBack[1] / 2 + std::abs(camera->filmOffset[1])));
}

ProjMatrix CAM_frustum_projection(AR_camera_info* camera, const CAM_Extent& near, int width, int height) {
    const bool showsAnything = isPositive(near.right - near.left) && isPositive(near.top - near.bottom);
    if (!camera || !showsAnything || width < 1 || height < 1) return {};
    change(camera, &AR_camera_info::kind, AR_camera_info::Perspective);
    const Widened x(near.left, near.right, width), y(near.bottom, near.top, height);
    CAM_set_screen_window(camera, {x.first, x.last, y.first, y.last});
    // The half size on the near plane lands on 1, the edge of the projection.
    return perspective(*camera, camera->nearClip / x.half, camera->nearClip / y.half);
}

void CAM_set_clip_projection(AR_camera_info* camera, double nearClip, double farClip,
                             ProjMatrix& projection) {
    if (!camera) return;
    CAM_set_clip(camera, nearClip, farClip);
    // Comes after the clipping distances are set, since it reads them from the camera. The two
    // ones are fillers: just the depth terms are copied, and the projection keeps its scale.
    const ProjMatrix clipped = perspective(*camera, 1, 1);
    projection[2][2] = clipped[2][2];
    projection[3][2] = clipped[3][2];
}

// The first factor is distance over half width, so its inverse is the tangent of half the
// horizontal angle: 1 gives 90 degrees.
double CAM_projected_angle(const ProjMatrix& projection) {
    return qxLinear::toDegrees(2 * std::atan(1 / projection[0][0]));
}

// ---- Pictures in windows

std::array<int, 4> CAM_viewport(const VO_Window* window, double zoom) {
    const double height = window ? window->size[1] : 486, width = window ? height * 4 / 3 : 645;
    // A zoom of 12 is full size. The 4 to 3 picture is centred in the window and grows about its
    // middle: 800 by 600 at zoom 24 gives 1601, 1201, -398, -298.
    const double left = window ? (window->size[0] - width) / 2 : 0, size = zoom / 12;
    const auto pixel = [](double value) {
        // Converting a double that an int can't hold is undefined, hence the clamp; it wouldn't
        // stop NaN, hence the test.
        return std::isfinite(value) ? static_cast<int>(std::clamp(value, -1e9, 1e9)) : 0;
    };
    return {pixel(size * width + 1), pixel(size * height + 1), pixel(left + 1.5 - (size - 1) * width / 2),
            pixel(1.5 - (size - 1) * height / 2)};
}

int CAM_zoom_for_height(int height, const VO_Window* window) {
    const int whole = window ? window->size[1] : 486;
    // Rounds to the nearest zoom step: 243 of 486 lines gives 6. A window without height gives 0.
    return whole > 0 ? static_cast<int>(height * 12.0 / whole + 0.5) : 0;
}
