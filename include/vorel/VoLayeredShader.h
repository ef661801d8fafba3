// Shaders laid on each other. Nodes wear its members, each showing what those above it let through: those that it had when it was
// assigned.
//
// Nothing here can be undone. Operations answer kInvalidWrapper, null or false when the layered shader is gone.
#pragma once
#include "vorel/VoObject.h"

class VOREL_API VoLayeredShader : public VoObject {
 public:
    /// Stands for nothing yet.
    VoLayeredShader();
    ~VoLayeredShader() override;

    /// A new one without members.
    VoStatusCode create();
    /// A new one with the same members. The wrapper is the caller's.
    VoLayeredShader* copyObject() const;
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// Its members stay.
    VoStatusCode deleteObject() override;

    const char* name() const override;
    /// kNameMadeUnique also when the name lost characters that no file can have in its name.
    VoStatusCode setName(const char* name) override;
    bool isUsed() const;

    /// On top of the others. False for one that is a member.
    bool addShader(const VoShader* shader);
    /// False only for null and invalid wrappers.
    bool removeShader(const VoShader* shader);
    // From the top down. New wrappers, for the caller to delete; null at the end.
    VoShader* getFirstShader() const;
    VoShader* getNextShader(const VoShader* shader) const;

 private:
    friend class VoFriend;
};
