// How a window's camera looks at the scene, for what lies in the scene and is drawn flat: its planes and directions.
#pragma once
#include "base/linear/matrix.h"
#include "base/linear/shapes.h"
#include "scene/viewing/aim.h"

struct VO_Window;

/// As things were when it was made, in the scene's own space. Windows without perspective stand by the construction plane while one is
/// active: their cameras keep their numbers, and look at the plane's front, side or top.
class CameraView {
 public:
    explicit CameraView(const VO_Window* window);

    /// Without one, everything looks from the origin at the origin.
    bool hasCamera() const { return m_camera; }
    bool isPerspective() const;        ///< the camera
    bool isPerspectiveWindow() const;  ///< the window, whatever its camera does

    const qxLinear::Point& eyePoint() const { return m_places.eye; }
    const qxLinear::Point& viewPoint() const { return m_places.view; }
    const qxLinear::Point& upPoint() const { return m_places.up; }
    qxLinear::Vector direction() const { return viewPoint() - eyePoint(); }
    /// Across the direction, and as long as the way from the eye to the point above it.
    qxLinear::Vector upVector() const;

    double nearDistance() const;
    double farDistance() const;
    /// These two look at each other.
    qxLinear::Plane nearPlane() const;
    qxLinear::Plane farPlane() const;
    /// Where the user draws: on the ground in perspective, else across the view, through the origin.
    qxLinear::Plane viewPlane() const;
    const qxLinear::AffineMatrix& toPlaneMatrix() const { return m_toPlane; }

 private:
    qxLinear::Plane clippingPlane(double distance, double facing) const;

    const VO_Window* m_window;
    const AR_camera_info* m_camera;
    qxLinear::AffineMatrix m_toPlane;
    CameraPlaces m_places;
};
