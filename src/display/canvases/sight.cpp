/*
 * Decides which canvases a window can paint on, where a line meets them, and how the world maps to
 * their pixels. SID_along joins the first two: it intersects each canvas of the scene, keeps those
 * hit inside their borders that SID_is_usable accepts, and sorts them by depth. Pixel coordinates
 * come from the inverse of the canvas's toWorld matrix, and where there is none, nothing is hit.
 */
#include "display/canvases/sight.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "display/canvases/painted.h"
#include "display/entities/planes.h"
#include "display/entities/shown.h"
#include "display/views/camera_view.h"
#include "display/views/windows.h"

using qxLinear::Point;
using qxLinear::ProjMatrix;
using qxLinear::Vector;

bool SID_is_usable(const SID_Canvas& canvas, const VO_Window* window, bool evenHidden) {
    constexpr int kHidesCanvases = 37;
    const CameraView view(window);
    if (!canvas.plane || !view.hasCamera() || WIN_draw_mode_test(window, kHidesCanvases)) return false;
    // evenHidden lifts these two conditions alone; the direction and the view point still have to
    // fit.
    if (!evenHidden && (DISP_is_hidden(canvas.plane) || !canvas.painting.activeModes[0])) return false;
    if (!canvas.isFacing(view.direction())) return false;
    const Point from = canvas.viewPoint * view.toPlaneMatrix();
    return !canvas.isOverlay || (canvas.isPerspective == view.isPerspective() &&
                                 equivalent(from, view.eyePoint(), qxLinear::epsilonTol));
}

std::optional<SID_Hit> SID_intersect(const SID_Canvas& canvas, const qxLinear::Line& line) {
    const qxLinear::AffineMatrix toWorld = canvas.toWorld();
    const auto toPixels = toWorld.inverse();
    const qxLinear::Normal normal(cross(toWorld.axis(0), toWorld.axis(1)));
    const double slope = dot(normal, line.direction());
    if (!toPixels || std::abs(slope) < qxLinear::perpendicular2Tol) return {};
    // From a start 5 above the plane, straight down against the normal, this is -5 / -1 = 5.
    // Nearly parallel lines have left already, so the slope isn't 0.
    const double depth = dot(toWorld.translation() - line.point(), normal) / slope;
    // Written this way, it also turns away what is no number.
    if (!(depth > 0)) return {};
    const Point hit = line.eval(depth) * *toPixels;
    const auto isWithin = [](double at, int size) { return at > 0 && at < size; };
    return SID_Hit{{hit[0], hit[1]},
                   depth,
                   isWithin(hit[0], canvas.painting.width) && isWithin(hit[1], canvas.painting.height)};
}

std::vector<SID_Canvas*> SID_along(const qxLinear::Line& line, const VO_Window* window) {
    std::vector<std::pair<double, SID_Canvas*>> met;
    for (SID_Canvas* canvas = SID_first(); canvas; canvas = SID_next(canvas)) {
        const auto hit = SID_intersect(*canvas, line);
        if (hit && hit->isInside && SID_is_usable(*canvas, window)) met.emplace_back(hit->depth, canvas);
    }
    std::ranges::stable_sort(met, {}, &std::pair<double, SID_Canvas*>::first);
    constexpr double kAsNear = 1e-6;
    const auto active = std::ranges::find(met, SID_active(window), &std::pair<double, SID_Canvas*>::second);
    // The active canvas moves to the front and the others keep their order: A, B, C with C active
    // become C, A, B. Testing for the end first keeps front() from being read on an empty list.
    if (active != met.end() && active->first - met.front().first <= kAsNear)
        std::rotate(met.begin(), active, active + 1);
    std::vector<SID_Canvas*> canvases;
    for (const auto& [depth, canvas] : met) canvases.push_back(canvas);
    return canvases;
}

ProjMatrix SID_projection(const SID_Canvas& canvas) {
    const auto toPixels = canvas.toWorld().inverse();
    if (!toPixels) return {};
    const ProjMatrix straight(*toPixels);
    const Point eye = canvas.viewPoint * *toPixels;
    if (!canvas.isOverlay || !canvas.isPerspective || std::abs(eye[2]) < qxLinear::epsilonTol)
        return straight;
    // With the eye in the origin, each point moves along its ray until it is as deep as the canvas
    qxLinear::AffineMatrix toEye;
    toEye.setTranslation(Point() - Vector(eye));
    ProjMatrix flat;
    // Depth z gets the weight -z / eye[2]. With the eye 10 above the canvas, a point halfway down
    // has z = -5 and weight 0.5, so x = 3 lands at 6 and z at -10, the depth of the canvas.
    flat[2][3] = -1 / eye[2];
    flat[3][3] = 0;
    return straight * ProjMatrix(toEye) * flat * ProjMatrix(*toEye.inverse());
}
