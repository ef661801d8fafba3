/*
 * Takes a window's camera positions once, in the constructor, and derives directions and planes
 * from them on request. In a window without perspective the positions are first carried over by
 * the active construction plane's inverse matrix, which is kept for viewPlane.
 */
#include "display/views/camera_view.h"

#include "display/views/views.h"
#include "scene/places/construction_plane.h"
#include "scene/viewing/cameras.h"

using qxLinear::Normal;
using qxLinear::Plane;
using qxLinear::Point;
using qxLinear::Vector;

CameraView::CameraView(const VO_Window* window)
    : m_window(window), m_camera(WIN_get_camera(window)), m_places(CAM_get_positions(m_camera)) {
    if (!m_camera || isPerspectiveWindow() || !MO_cplane_is_active()) return;
    m_toPlane = MO_get_cplane_inverse_matrix();
    for (Point* point : {&m_places.eye, &m_places.view, &m_places.up}) *point = *point * m_toPlane;
}

bool CameraView::isPerspective() const {
    return m_camera && m_camera->kind == AR_camera_info::Perspective;
}
bool CameraView::isPerspectiveWindow() const {
    return window_get_flags(m_window) & WIN_PERSPECTIVE;
}

// The double cross product leaves the part of the way up that is square to the direction; only its
// length is then replaced. Looking along (0, 0, -1) with the up point at (0, 3, 4) from the eye
// gives (0, 5, 0).
Vector CameraView::upVector() const {
    const Vector ahead = direction(), above = upPoint() - eyePoint();
    return Normal(cross(cross(ahead, above), ahead)) * above.length();
}

double CameraView::nearDistance() const {
    return m_camera ? m_camera->nearClip : 0;
}
double CameraView::farDistance() const {
    return m_camera ? m_camera->farClip : 0;
}

Plane CameraView::clippingPlane(double distance, double facing) const {
    const Normal ahead(direction());
    return {eyePoint() + ahead * distance, Normal(ahead * facing)};
}
Plane CameraView::nearPlane() const {
    return clippingPlane(nearDistance(), 1);
}
Plane CameraView::farPlane() const {
    return clippingPlane(farDistance(), -1);
}

Plane CameraView::viewPlane() const {
    if (!isPerspectiveWindow()) return {Point() * m_toPlane, Normal(-direction())};
    const Plane ground(Point(), Normal::axis(2));
    if (!MO_cplane_is_active()) return ground;
    // The constructor doesn't fill m_toPlane for perspective windows, so the matrix is fetched
    // here.
    const qxLinear::AffineMatrix toPlane = MO_get_cplane_inverse_matrix();
    return {ground.point() * toPlane, ground.normal() * toPlane};
}
