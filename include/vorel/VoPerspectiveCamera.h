// A camera that sees the scene as an eye does. It has three nodes: one for the eye, one for the point that it looks at, and one
// above the eye, which says where up is.
//
//     VoPerspectiveCamera camera;
//     camera.create();
//     camera.setWorldEyeViewUp(400, -900, 250, 0, 0, 80, 400, -900, 300);
//     camera.setFocalLength(35);
#pragma once
#include "vorel/VoAnimatable.h"
#include "vorel/VoCamera.h"
#include "vorel/VoCameraFields.h"
#include "vorel/VoPickable.h"
#include "vorel/VoSettable.h"

struct Dag_node;

/// How a picture behind the scene fits the window. Kept for renderers.
enum VoCameraWindowFitType : int;

class VOREL_API VoPerspectiveCamera : public VoCamera,
                                      public VoSettable,
                                      public VoPickable,
                                      public VoAnimatable {
 public:
    /// Stands for nothing yet.
    VoPerspectiveCamera();
    ~VoPerspectiveCamera() override;

    /// Makes a camera, with a window that shows what it sees. kNotCreated without a scene. Both belong to the stage that supplies the
    /// windows, and are stored with it. That is the first one until VoUniverse::setStageWindowSource names another.
    VoStatusCode create();
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// Its nodes go with it. Windows that showed it go on with another one that has perspective, or with none.
    VoStatusCode deleteObject() override;

    // ---- Where it is and what it looks at: places in the world

    VoCameraNode* eye() const;
    VoCameraNode* view() const;
    VoCameraNode* up() const;

    VoStatusCode worldEye(double& x, double& y, double& z) const;
    VoStatusCode worldView(double& x, double& y, double& z) const;
    VoStatusCode worldUp(double& x, double& y, double& z) const;
    VoStatusCode worldEyeViewUp(double& eyeX, double& eyeY, double& eyeZ, double& viewX, double& viewY,
                                double& viewZ, double& upX, double& upY, double& upZ) const;
    // The other two places stay. kInvalidArgument for what is no number.
    VoStatusCode setWorldEye(double x, double y, double z);
    VoStatusCode setWorldView(double x, double y, double z);
    VoStatusCode setWorldUp(double x, double y, double z);
    VoStatusCode setWorldEyeViewUp(double eyeX, double eyeY, double eyeZ, double viewX, double viewY,
                                   double viewZ, double upX, double upY, double upZ);

    /// Degrees by which the picture is rolled; 0 while the world's z axis points up in it.
    double twistAngle() const;
    VoStatusCode setTwistAngle(double degrees);
    VoStatusCode changeTwistAngleBy(double degrees);

    // ---- The lens and the film. Angle and focal length follow each other.

    /// Across the picture, in degrees; -1 for an invalid wrapper.
    double angleOfView() const;
    /// 2 to 179; kInvalidArgument for others.
    VoStatusCode setAngleOfView(double degrees);
    /// In millimetres; -1 for an invalid wrapper.
    double focalLength() const;
    /// At least 1. kInvalidArgument for 0 and less.
    VoStatusCode setFocalLength(double millimetres);

    // In inches. Angle and focal length stay as they are, and go together again once either gets another value.
    VoStatusCode filmBack(double& width, double& height) const;
    VoStatusCode setFilmBack(double width, double height);
    VoStatusCode filmOffset(double& x, double& y) const;
    VoStatusCode setFilmOffset(double x, double y);

    /// -1 for an invalid wrapper.
    int placementFitCode() const;
    VoStatusCode setPlacementFitCode(VoCameraWindowFitType code);
    double placementShift() const;
    VoStatusCode setPlacementShift(double shift);

    /// What lies at the focus distance is sharp, the rest as the f-stop has it.
    VoStatusCode depthOfField(bool& on, double& fStop, double& focusDistance) const;
    /// Another focus distance switches auto focus off.
    VoStatusCode setDepthOfField(bool on, double fStop, double focusDistance);
    VoStatusCode autoFocus(bool& on) const;
    VoStatusCode setAutoFocus(bool on);

 protected:
    Dag_node* eyeDagNode() const;
    Dag_node* viewDagNode() const;
    Dag_node* upDagNode() const;

 private:
    friend class VoFriend;
    bool extractType(int& kind, void*& record, void*& parent) const override;
};
