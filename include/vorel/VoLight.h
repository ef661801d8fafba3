// A light of any kind. In the scene it is a group of three nodes: one for the light itself, one at the point that it looks at
// and one above it. VoObject.h tells how wrappers live.
//
// Operations answer kInvalidWrapper, null or false when the light is gone. Wrappers that they answer are new ones, for the
// caller to delete. Changes can be undone unless it says otherwise.
#pragma once
#include "vorel/VoAnimatable.h"
#include "vorel/VoLightFields.h"
#include "vorel/VoObject.h"

class VoIterator;

class VOREL_API VoLight : public VoObject, public VoAnimatable {
 public:
    ~VoLight() override;

    VoObjectType type() const override;
    /// That of its node.
    const char* name() const override;
    /// See VoDagNode::setName.
    VoStatusCode setName(const char* name) override;
    /// Its nodes go with it, and their group, unless something else is in there.
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    // ---- Where it is

    VoLightNode* lightNode() const;
    virtual VoLightNode* lookAtNode() const;
    virtual VoLightNode* upNode() const;
    VoStatusCode worldPosition(double& x, double& y, double& z) const;

    // ---- How it shines

    /// Each part is 0 to 255: kInvalidArgument for others, and nothing changes.
    VoStatusCode color(double& red, double& green, double& blue) const;
    VoStatusCode setColor(double red, double green, double blue);
    /// kFailure for parameters that the light doesn't have. What lies beyond a parameter's range becomes its nearer end;
    /// colours have none here.
    VoStatusCode parameter(VoLightFields field, double& value) const;
    VoStatusCode setParameter(VoLightFields field, double value);

    // ---- Linked objects: surfaces, faces, shells and polysets. Linking can't be undone.

    /// It shines on linked objects alone.
    bool exclusivity() const;
    VoStatusCode setExclusivity(bool exclusive);
    /// kAlreadyCreated for one that is linked, kFailure for what can't be.
    VoStatusCode linkObjectToLight(VoObject* object);
    /// kNotFound for one that isn't linked.
    VoStatusCode unlinkObjectFromLight(VoObject* object);
    bool hasLinkedObjects() const;
    /// A polyset whose node has become one of a mesh, as in every scene that is read, is answered as a VoMesh.
    VoObject* firstLinkedObject() const;
    VoObject* nextLinkedObject(VoObject* last) const;
    /// `result` is the iterator's last answer. It may unlink what it gets.
    VoStatusCode applyIteratorToLinkedObjects(VoIterator* iterator, int& result);

 protected:
    VoLight();
    /// Makes a light of the wrapper's class, and lets the wrapper stand for it.
    VoStatusCode createLight();

 private:
    friend class VoFriend;
    bool extractType(int& kind, void*& record, void*& parent) const override;
};
