// A sketch canvas: a picture that lies on a construction plane, and goes where the plane goes. VoSidCanvasExt makes them.
#pragma once
#include "vorel/VoObject.h"

class VoConstructionPlane;

class VOREL_API VoCanvas : public VoObject {
 public:
    // What the functions below would need, had the library windows to paint in.
    struct CanvasFileInfo {};
    struct CanvasInfo {};
    struct CanvasLocation {};

    /// Stands for nothing yet.
    VoCanvas();

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// With its plane. Undoable.
    VoStatusCode deleteObject() override;

    // kFailure, and kAlreadyCreated for a wrapper that stands for a canvas.
    VoStatusCode create(CanvasFileInfo& file, CanvasLocation& location);
    VoStatusCode create(CanvasInfo& picture, CanvasLocation& location);
    // kFailure
    VoStatusCode createInWindow(CanvasFileInfo& file);
    VoStatusCode createInWindow(CanvasInfo& picture);
    VoStatusCode getImage(CanvasInfo& picture);

    // The plane's

    const char* name() const override;
    /// kInvalidArgument for null. The plane gets a similar name when another object has this one.
    VoStatusCode setName(const char* name) override;
    VoConstructionPlane* plane() const;
    VoStatusCode pick(bool on);
    bool isPicked() const;
};
