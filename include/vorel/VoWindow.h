// A modelling window: a view onto the scene, with a camera and a rectangle of pixels. This library has no screen, but programs
// that have one show the windows of a scene, and files keep them. New ones come to the stage that VoUniverse::setStageWindowSource
// names, whichever is current.
//
// Operations answer kInvalidWrapper or null when the window is gone. Wrappers that they answer are new ones, for the caller to
// delete. Nothing here can be undone but what happens to cameras.
#pragma once
#include "vorel/VoAnimatable.h"
#include "vorel/VoObject.h"

class VOREL_API VoWindow : public VoObject, public VoAnimatable {
 public:
    enum VoViewType : int {
        kWindowInvalid = 0,
        kWindowOther = 1,
        kWindowFront = 2,
        kWindowBack = 3,
        kWindowRight = 4,
        kWindowLeft = 5,
        kWindowTop = 6,
        kWindowBottom = 7,
        kWindowSubdivision = 8,
        kWindowPerspective = 9,
    };
    /// Corners and rules for a change of the resolution.
    enum VoCornerType : int {
        kCornerLowerLeft = 0,
        kCornerUpperLeft = 1,
        kCornerUpperRight = 2,
        kCornerLowerRight = 3
    };
    enum VoAspectType : int {
        kAspectScale = 0,   ///< a pixel stays as large in the scene
        kAspectWidth = 1,   ///< the width that is shown stays
        kAspectHeight = 2,  ///< the height does
    };
    enum VoWindowToggle : int;

    /// Stands for nothing yet.
    VoWindow();
    ~VoWindow() override;

    /// Makes a window with a camera of its own, in front of the others. kInvalidArgument for kWindowInvalid and kWindowOther.
    VoStatusCode create(VoViewType type);
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// Its camera stays when it has perspective, and goes otherwise.
    VoStatusCode deleteObject() override;

    VoCamera* camera() const;
    /// kInvalidArgument for an invalid wrapper.
    VoStatusCode setCamera(const VoPerspectiveCamera* camera);

    // Its neighbours among the windows that aren't hidden. The D forms let this wrapper stand for the neighbour: kFailure when
    // there is none.
    VoWindow* next() const;
    VoWindow* prev() const;
    VoStatusCode nextD();
    VoStatusCode prevD();

    VoStatusCode windowType(VoViewType& type) const;
    /// kInvalidWrapper for windows that don't show the scene.
    VoStatusCode orthographic(bool& isOrthographic) const;
    VoStatusCode isVisible(bool& isVisible) const;
    /// It magnifies a part of another one.
    VoStatusCode isZoom(bool& isZoom) const;

    // In pixels
    VoStatusCode position(short& x, short& y) const;
    VoStatusCode setPosition(short x, short y);
    VoStatusCode resolution(short& width, short& height) const;
    /// The view stays about its middle, whatever the corner. kFailure for values that there aren't, and for sizes below 1.
    VoStatusCode setResolution(short width, short height, VoCornerType corner, VoAspectType aspect);

    double gridSize() const;
    VoStatusCode setGridSize(double size);
    /// All windows have the same: 3.
    VoStatusCode priority(int& priority) const;
    /// kFailure.
    VoStatusCode setPriority(int priority);

    /// Two opposite corners of what the window shows, in the plane through the origin. kFailure for windows that don't look
    /// along an axis.
    VoStatusCode worldSpaceBounds(double& x0, double& y0, double& z0, double& x1, double& y1,
                                  double& z1) const;

    // These would need a screen: kFailure, and nothing changes.
    static VoStatusCode vorelWindowPosition(int& x, int& y);
    static VoStatusCode vorelWindowSize(int& width, int& height);
    VoStatusCode mapToWorldSpace(short x, short y, double& x0, double& y0, double& z0, double& x1, double& y1,
                                 double& z1) const;
    VoStatusCode setWindowToggle(VoWindowToggle toggle, bool on);
    VoStatusCode windowToggle(VoWindowToggle toggle, bool& on) const;

 private:
    friend class VoFriend;
    bool extractType(int& kind, void*& record, void*& parent) const override;
};
