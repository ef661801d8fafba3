/*
 * Wraps a sketch canvas, most of whose work is done by the construction plane that carries it.
 * Name and deletion go straight to the plane's record, while picking goes through a short-lived
 * plane wrapper. Calls that would make a canvas or fetch its image report failure and leave their
 * arguments alone.
 */
#include "vorel/VoCanvas.h"

#include "api/core/guards.h"
#include "display/canvases/canvas.h"
#include "display/entities/planes.h"
#include "display/entities/shown.h"
#include "vorel/VoConstructionPlane.h"

namespace {

DISP_Plane* planeOf(const VoCanvas* wrapper) {
    const auto* canvas = recordOf<SID_Canvas>(wrapper);
    return canvas ? canvas->plane : nullptr;
}
std::unique_ptr<VoConstructionPlane> wrapped(const VoCanvas* wrapper) {
    // plane() makes a new wrapper at each call, so the unique_ptr is what frees it.
    return std::unique_ptr<VoConstructionPlane>(wrapper->plane());
}

}  // namespace

VoCanvas::VoCanvas() = default;

VoObjectType VoCanvas::type() const {
    return kCanvasType;
}
VoObject* VoCanvas::copyWrapper() const {
    return VoFriend::constructCanvas(recordOf<SID_Canvas>(this));
}
VoStatusCode VoCanvas::deleteObject() {
    if (!isValid()) return kInvalidWrapper;
    // What is deleted is the plane that carries the canvas, not the canvas record by itself.
    DISP_delete(planeOf(this));
    return kSuccess;
}

VoStatusCode VoCanvas::create(CanvasFileInfo&, CanvasLocation&) {
    return isValid() ? kAlreadyCreated : kFailure;
}
VoStatusCode VoCanvas::create(CanvasInfo&, CanvasLocation&) {
    return isValid() ? kAlreadyCreated : kFailure;
}
VoStatusCode VoCanvas::createInWindow(CanvasFileInfo&) {
    return kFailure;
}
VoStatusCode VoCanvas::createInWindow(CanvasInfo&) {
    return kFailure;
}
VoStatusCode VoCanvas::getImage(CanvasInfo&) {
    return kFailure;
}

const char* VoCanvas::name() const {
    const DISP_Plane* plane = planeOf(this);
    // Points into the plane's own string, so it is good until the plane is renamed or deleted.
    return plane ? plane->name.c_str() : nullptr;
}
VoStatusCode VoCanvas::setName(const char* name) {
    if (!isValid()) return kInvalidWrapper;
    if (!name) return kInvalidArgument;
    DISP_set_name(planeOf(this), name);
    return kSuccess;
}
VoConstructionPlane* VoCanvas::plane() const {
    DISP_Plane* plane = planeOf(this);
    return plane ? VoFriend::constructConstructionPlane(plane) : nullptr;
}
VoStatusCode VoCanvas::pick(bool on) {
    const auto plane = wrapped(this);
    if (!plane) return kInvalidWrapper;
    // The qualified name calls VoPickable's own pick(), passing by any override or overload in the
    // plane's class.
    return on ? plane->VoPickable::pick() : plane->unpick();
}
bool VoCanvas::isPicked() const {
    const auto plane = wrapped(this);
    return plane && plane->VoPickable::isPicked();
}
