// A curve, surface, shell, mesh or group of a referenced file. VoReferenceObjectExt has its shape.
#pragma once
#include "vorel/VoObject.h"

class VoReferenceFile;
class VoShader;

class VOREL_API VoReferenceObject : public VoObject {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// Takes it away here. The file keeps it.
    VoStatusCode deleteObject() override;

    const char* name() const override;
    VoReferenceFile* getOwner() const;
    int getLayerID() const;  ///< -1 for an invalid wrapper
    /// kCurveType, kSurfaceType, kShellType or kMeshType; -1 for a group and for an invalid wrapper.
    int getReferenceType() const;
    bool isVisible() const;
    /// From its file's scene into the world. kFailure for an invalid wrapper.
    VoStatusCode getTransformationMatrix(double matrix[4][4]) const;

    /// What it wears, from the layer on top down.
    VoShader* getShader() const;
    VoShader* getNextShader(const VoShader* after) const;

 protected:
    VoReferenceObject();
    friend class VoFriend;
};
