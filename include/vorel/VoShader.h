// What a surface looks like: a shading model, its parameters, and textures that stand in for some of them. Nodes wear
// shaders: see VoSurface::assignShader and its like. The scene's first shader is what objects without one wear.
//
// Values of parameters can be undone; making, naming, assigning and deleting shaders and textures can't. Operations answer
// kInvalidWrapper, null or false when the shader is gone.
#pragma once
#include "vorel/VoAnimatable.h"
#include "vorel/VoObject.h"
#include "vorel/VoPixFile.h"
#include "vorel/VoShadingFields.h"

class VoIterator;
class VoList;

class VOREL_API VoShader : public VoObject, public VoAnimatable {
 public:
    /// Stands for nothing yet.
    VoShader();
    ~VoShader() override;

    /// A new shader, like those of a new scene.
    VoStatusCode create();
    /// A new shader with this one's looks, and copies of its textures. The wrapper is the caller's.
    VoShader* copyObject() const;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// What wore it wears the scene's first shader, which alone can't be deleted: kFailure.
    VoStatusCode deleteObject() override;

    const char* name() const override;
    /// kNameMadeUnique also when the name lost characters that no file can have in its name.
    VoStatusCode setName(const char* name) override;
    /// Some object wears it.
    bool isUsed() const;

    // ---- Parameters

    /// "BLINN", "PHONG", "LAMBERT" or "LIGHTSOURCE".
    const char* shadingModel() const;
    /// Keeps what the models have in common, with its textures and animation. kInvalidArgument for other names.
    VoStatusCode setShadingModel(const char* model);

    /// VoShadingFieldItems for the parameters that it has with its shading model. The list is the caller's.
    VoList* fields() const;
    /// kInvalidArgument for one that it doesn't have.
    VoStatusCode parameter(VoShadingFields field, double& value) const;
    /// Numbers are stored as they come; toggles and choices take the nearest value that they have.
    VoStatusCode setParameter(VoShadingFields field, double value);

    // ---- Textures. New wrappers are the caller's.

    /// VoMappedFieldItems for the parameters that can have a texture. The list is the caller's.
    VoList* mappedFields() const;
    /// Deletes the texture that is there. The kind is one such as "file", "Checker" or "sMarble". kInvalidArgument for
    /// names of no parameter or kind, kNotDeleted when the old texture can't go. `texture` may be null.
    VoStatusCode addTexture(const char* field, const char* kind, VoTexture** texture);
    /// kFailure when there is none.
    VoStatusCode removeTexture(const char* field);

    VoTexture* firstTexture() const;
    /// The first one for null, null at the end.
    VoTexture* nextTexture(const VoTexture* texture) const;
    /// Lets the wrapper stand for the next one. kFailure at the end.
    VoStatusCode nextTextureD(VoTexture* texture) const;
    /// Until the iterator answers something else than 0, which is then the result.
    VoStatusCode applyIteratorToTextures(VoIterator* iterator, int& result) const;

    // ---- Textures as images

    /// A new shader whose colour is an image: what this one's environment texture shows, written to that file with
    /// `resolution` pixels each way. See VoTexture::environmentPixMap. Null on failure.
    VoShader* convertEnvironmentToFileTexture(int resolution, const char* fileName, VoPixFile::Format format,
                                              bool ofImage);
    /// A copy whose solid textures are images of what they show on that node: files of that name with "_" and the parameter's.
    /// The resolution is 8 to 1024 pixels each way. Null on failure.
    VoShader* convertSolidToFileTexture(VoDagNode* node, int resolution, bool smooth, const char* fileName);

    // ---- Bytes of the program's own, by a number of its choice. VoBlindData has more to say about them.

    /// kFailure when there are none.
    VoStatusCode blindData(int userType, long& size, const char*& data) const;
    /// The bytes stay the caller's; a size below 1 removes them.
    VoStatusCode setBlindData(int userType, long size, const char* data);
    VoStatusCode removeBlindData(int userType);

 private:
    friend class VoFriend;
    bool extractType(int& kind, void*& record, void*& parent) const override;
};
