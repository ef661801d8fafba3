// An image or a pattern that stands in for a parameter of a shader, an environment, a light or another texture. It comes with
// VoShader::addTexture and its like, and goes with its owner.
//
// Values and the image can be undone; naming, adding and deleting textures can't, nor can the images of single objects.
// Operations answer kInvalidWrapper, null or false when the texture is gone.
#pragma once
#include "vorel/VoAnimatable.h"
#include "vorel/VoObject.h"
#include "vorel/VoPixel.h"
#include "vorel/VoShadingFields.h"

class VoIterator;
class VoList;

class VOREL_API VoTexture : public VoObject, public VoAnimatable {
 public:
    ~VoTexture() override;

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// The parameter has its own value again.
    VoStatusCode deleteObject() override;

    const char* name() const override;
    /// kNameMadeUnique also when the name lost characters that no file can have in its name.
    VoStatusCode setName(const char* name) override;

    /// What kind of texture it is: "file", "Checker" ...
    const char* textureType() const;
    /// The parameter that it stands in for: "color" ...
    const char* fieldType() const;
    /// It lies on surfaces by their parameters, and not in space.
    bool isParametric() const;
    /// The node that places it in space, for the caller to delete; null for others.
    VoTextureNode* textureNode() const;

    // ---- Parameters: see VoShader

    VoList* fields() const;
    VoStatusCode parameter(VoShadingFields field, double& value) const;
    VoStatusCode setParameter(VoShadingFields field, double value);

    // ---- Textures that stand in for parameters of this one: see VoShader

    VoList* mappedFields() const;
    VoStatusCode addTexture(const char* field, const char* kind, VoTexture** texture);
    VoStatusCode removeTexture(const char* field);
    VoTexture* firstTexture() const;
    /// Null also for one that belongs to another texture.
    VoTexture* nextTexture(const VoTexture* texture) const;
    VoStatusCode nextTextureD(VoTexture* texture) const;
    VoStatusCode applyIteratorToTextures(VoIterator* iterator, int& result) const;

    // ---- The image of a "file" texture. Textures of other kinds answer null and kFailure.

    const char* filename() const;
    /// Null for none. The image isn't looked at yet.
    VoStatusCode setFilename(const char* name);

    // Objects may have an image of their own. They go by their names.

    /// Takes the place of the one that the object has.
    VoStatusCode addPerObjectPixEntry(const char* objectName, const char* fileName);
    /// kFailure for an object without one.
    VoStatusCode setPerObjectPixFilename(const char* objectName, const char* fileName);
    /// kFailure when no object has one.
    VoStatusCode removePerObjectPixEntry(const char* objectName);
    const char* firstPerObjectPixEntry() const;
    const char* nextPerObjectPixEntry(const char* objectName) const;
    /// The texture's own image for objects without one.
    const char* getPerObjectPixFilename(const char* objectName) const;

    // ---- What it looks like

    /// An environment texture as a picture of `resolution` pixels each way, the lowest row first. It runs round the
    /// horizon from -y over -x, the other way than a "Sphere" texture lays its image. With `ofImage`, a "Ball" texture answers its
    /// image. kFailure for textures of other kinds.
    VoStatusCode environmentPixMap(VoPixel* pixels, int resolution, bool ofImage) const;
    /// The colour at a place: from 0 to 255, alpha to 1. What it holds before shows where the texture lets it through. `point` and
    /// `normal` are where textures in space are asked, and the normal is the way to look at those around the scene. The widths are
    /// how much of the surface counts; in space they are lengths. A "Curvature" texture shows what it does on flat surfaces, a
    /// "Directional" one what is seen from far away in the direction (1, 1, 1). What follows the colour has no effect.
    VoStatusCode eval(double u, double v, double pointX, double pointY, double pointZ, double normalX,
                      double normalY, double normalZ, double uWidth, double vWidth, double* red,
                      double* green, double* blue, double* alpha, bool resetPlacement, double, double,
                      char* context) const;
    /// Whether a polyset can have texture coordinates from it: with `check`, kInvalidArgument for all but spherical and
    /// cylindrical projections. The polyset stays as it is.
    VoStatusCode parameterize(VoPolyset* polyset, int, bool check, bool) const;

 protected:
    VoTexture();

 private:
    friend class VoFriend;
    bool extractType(int& kind, void*& record, void*& parent) const override;
};
