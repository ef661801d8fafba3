// A layer of a referenced file.
#pragma once
#include "vorel/VoObject.h"

class VoReferenceFile;

class VOREL_API VoReferenceLayer : public VoObject {
 public:
    enum SymmetryState : int {
        kNotSymmetric = 1,  ///< also for an invalid wrapper
        kReflection = 2,    ///< in place of the objects themselves
        kBothSides = 3
    };

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// Takes it away here, with what lies on it. The file keeps it.
    VoStatusCode deleteObject() override;

    VoReferenceFile* getOwner() const;
    bool isVisible() const;  ///< with all above it
    // kFailure for an invalid wrapper, and for a layer without a colour
    VoStatusCode getColour(unsigned char rgba[4]) const;
    SymmetryState symmetryState() const;
    VoStatusCode symmetricOrigin(double& x, double& y, double& z) const;
    VoStatusCode symmetricNormal(double& x, double& y, double& z) const;

 protected:
    VoReferenceLayer();
    friend class VoFriend;
};
