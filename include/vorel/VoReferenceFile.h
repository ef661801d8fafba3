// Another scene that this one shows without taking it in. VoUniverse::importReferenceFile brings one, with those that it shows in its
// turn. Its shapes are read from a data file when somebody needs them; its layers and objects can be looked at, hidden and taken away,
// but not edited.
//
// Setters can be undone. Getters answer null, false or 0 for an invalid wrapper, and for what only a file that is there can tell.
#pragma once
#include "vorel/VoObject.h"

class VoReferenceFileSet;
class VoReferenceLayer;
class VoReferenceObject;
class VoShader;
class VoTM;

/// How a data file and the scene that it was made from are.
enum ReferenceFileStatus : int {
    kReferenceDataMissing = 0,
    kReferenceSceneModified = 1,  ///< since the data file was made
    kReferenceUpToDate = 2,
    kReferenceSceneMissing = 3,
    kReferenceStatusUnknown = 4  ///< also for an invalid wrapper
};

class VOREL_API VoReferenceFile : public VoObject {
 public:
    struct UUID {
        unsigned words[4];
    };

    /// One without objects, which is in no set yet: for a data file that will be there later. Null without a path.
    static VoReferenceFile* createEmptyReference(const char* path);

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// Takes it out of the scene, with what it shows and with its instances in alternatives.
    VoStatusCode deleteObject() override;

    /// That of its scene's file.
    const char* name() const override;
    const char* fileName() const;  ///< of the data file
    const char* sourceWirefile() const;
    UUID getUuid() const;
    /// Of the scene that it was made from; -1 when that isn't known.
    double curveTolerance() const;
    double surfaceTolerance() const;
    ReferenceFileStatus status() const;
    /// In an alternative, standing for a file of the main set.
    bool isInstance() const;

    // By itself, whatever holds it. kFailure for an invalid wrapper.
    bool isVisible() const;
    VoStatusCode setVisible(bool visible);
    bool hasColour() const;
    bool getColour(unsigned char rgba[4]) const;
    VoStatusCode setColour(unsigned char rgba[4]);

    // ---- The tree of files

    VoReferenceFileSet* getOwner() const;
    /// The file that shows this one.
    VoReferenceFile* getParentReference() const;
    VoReferenceFile* firstChildReference() const;
    /// Moves the wrapper on. kFailure at the end, kInvalidArgument for what isn't shown by this file.
    VoStatusCode nextChildReferenceD(VoReferenceFile* child) const;
    /// kInvalidArgument where a file would show itself, and in alternatives; kFailure for the file itself, and while this one
    /// is in no set.
    VoStatusCode addChildReference(VoReferenceFile* child);

    // ---- What is in it. Groups are objects, too.

    VoReferenceObject* firstObject() const;
    VoStatusCode nextObjectD(VoReferenceObject* object) const;
    /// Objects but for groups, with those of the files that it shows.
    int numComponents() const;
    int numLayers() const;
    /// By the layer's own number, which VoReferenceObject::getLayerID tells. Numbers have gaps where layers were deleted, in the other scene
    /// or here: null stands for such a gap, and there may be more behind it.
    VoReferenceLayer* getLayer(int number) const;
    VoShader* firstShader() const;
    VoStatusCode nextShaderD(VoShader* shader) const;

    // ---- Where it stands: as with VoDagNode. Pivots and world translations are points of the world.

    VoStatusCode translation(double& x, double& y, double& z) const;
    VoStatusCode rotation(double& x, double& y, double& z) const;
    VoStatusCode scale(double& x, double& y, double& z) const;
    VoStatusCode rotatePivot(double& x, double& y, double& z) const;
    VoStatusCode scalePivot(double& x, double& y, double& z) const;
    VoStatusCode setTranslation(double x, double y, double z);
    VoStatusCode setRotation(double x, double y, double z);
    /// kInvalidArgument for a factor of 0.
    VoStatusCode setScale(double x, double y, double z);
    VoStatusCode setRotatePivot(double x, double y, double z);
    VoStatusCode setScalePivot(double x, double y, double z);
    VoStatusCode setWorldTranslation(double x, double y, double z);
    VoStatusCode copyTransform(const VoReferenceFile* other);

    VoStatusCode localTransformationMatrix(VoTM& matrix) const;
    VoStatusCode localTransformationMatrix(double matrix[4][4]) const;
    VoStatusCode globalTransformationMatrix(VoTM& matrix) const;
    VoStatusCode globalTransformationMatrix(double matrix[4][4]) const;
    VoStatusCode inverseGlobalTransformationMatrix(VoTM& matrix) const;
    VoStatusCode inverseGlobalTransformationMatrix(double matrix[4][4]) const;

 protected:
    VoReferenceFile();
    friend class VoFriend;
};
