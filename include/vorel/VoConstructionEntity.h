// What users put onto a scene to measure and build by: points, vectors and planes. Construction entities aren't nodes; they rest
// on nodes or on each other, follow these and go with them.
//
// Operations answer kInvalidWrapper, null or false when the entity is gone. That it is deleted, and its layer, can be undone; nothing
// else can.
#pragma once
#include "vorel/VoObject.h"
#include "vorel/VoPickable.h"

class VOREL_API VoConstructionEntity : public VoObject, public VoPickable {
 public:
    ~VoConstructionEntity() override;

    const char* name() const override;
    /// kNameMadeUnique when another object of the scene has the name: this one gets a similar one. kFailure for null, and for
    /// the name that it has already.
    VoStatusCode setName(const char* name) override;
    /// With those that can't do without it. The wrapper stands for nothing afterwards.
    VoStatusCode deleteObject() override;

    /// By itself, with its layer, or with something that it rests on. Points on a hidden layer hide nothing but themselves.
    bool invisible() const;
    VoStatusCode setInvisible(bool on);
    VoLayer* layer() const;
    VoStatusCode setLayer(const VoLayer* layer);
    /// Whether a node that it rests on can't be picked: as a template, or with its layer.
    VoStatusCode templated(bool& templated) const;

 protected:
    VoConstructionEntity();

 private:
    friend class VoFriend;
    bool extractType(int& kind, void*& record, void*& parent) const override;
};
