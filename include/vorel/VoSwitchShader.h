// Shaders of which one shows: the active one. Objects that wear the switch shader follow it.
//
// Nothing here can be undone. Operations answer kInvalidWrapper, null or false when the switch shader is gone.
#pragma once
#include "vorel/VoObject.h"

class VOREL_API VoSwitchShader : public VoObject {
 public:
    /// Stands for nothing yet.
    VoSwitchShader();
    ~VoSwitchShader() override;

    /// A new one whose only member is the shader that new objects wear.
    VoStatusCode create();
    /// A new one with the same members. The wrapper is the caller's.
    VoSwitchShader* copyObject() const;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// Its members stay.
    VoStatusCode deleteObject() override;

    const char* name() const override;
    /// kNameMadeUnique also when the name lost characters that no file can have in its name.
    VoStatusCode setName(const char* name) override;
    bool isUsed() const;

    /// It becomes the active one. False for one that is a member.
    bool addShader(const VoShader* shader);
    /// False only for null and invalid wrappers.
    bool removeShader(const VoShader* shader);
    /// Nothing happens for one that is no member.
    void setActiveShader(const VoShader* shader);
    // New wrappers, for the caller to delete; null when there is none. The shader that was active last comes first.
    VoShader* getActiveShader() const;
    VoShader* getFirstInactiveShader() const;
    VoShader* getNextInactiveShader(const VoShader* shader) const;

    /// Four numbers that no other switch shader has.
    const unsigned int* uuid() const;

 private:
    friend class VoFriend;
};
