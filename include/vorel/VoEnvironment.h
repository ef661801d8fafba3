// What surrounds the whole scene: its background, fog, ground, glow and reflections. A scene has at least one environment, and
// one of them is active.
//
// Values of parameters can be undone; all else can't. Operations answer kInvalidWrapper, null or false when the environment is
// gone.
#pragma once
#include "vorel/VoAnimatable.h"
#include "vorel/VoObject.h"
#include "vorel/VoShadingFields.h"

class VoIterator;
class VoList;

class VOREL_API VoEnvironment : public VoObject, public VoAnimatable {
 public:
    /// Stands for nothing yet.
    VoEnvironment();
    ~VoEnvironment() override;

    /// A new environment, which becomes the active one.
    VoStatusCode create();
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// In place of the active one the next becomes active, or a new one when it was the last.
    VoStatusCode deleteObject() override;

    const char* name() const override;
    /// kNameMadeUnique also when the name lost characters that no file can have in its name.
    VoStatusCode setName(const char* name) override;

    bool isActive() const;
    void setActive();

    // ---- Parameters and textures: see VoShader

    VoList* fields() const;
    VoStatusCode parameter(VoShadingFields field, double& value) const;
    VoStatusCode setParameter(VoShadingFields field, double value);

    VoList* mappedFields() const;
    VoStatusCode addTexture(const char* field, const char* kind, VoTexture** texture);
    VoStatusCode removeTexture(const char* field);
    VoTexture* firstTexture() const;
    VoTexture* nextTexture(const VoTexture* texture) const;
    VoStatusCode nextTextureD(VoTexture* texture) const;
    VoStatusCode applyIteratorToTextures(VoIterator* iterator, int& result) const;

 private:
    friend class VoFriend;
    bool extractType(int& kind, void*& record, void*& parent) const override;
};
