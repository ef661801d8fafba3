// A curve over time, which channels take their values from. One can drive any number of fields.
#pragma once
#include "vorel/VoObject.h"

class VoChannel;

/// What an action does before its first and behind its last key.
enum VoActionExtrapType : int {
    kExtrapInvalid = 0,
    kExtrapConstant = 1,
    kExtrapCycle = 2,
    kExtrapOscillate = 3,  ///< every other time backwards
    kExtrapLinear = 4,     ///< on along the tangent
    kExtrapIdentity = 5,   ///< a frame more, one more
};

/// Of places, which coordinate counts. Actions of one value have only the first.
enum VoTripleComponent : int { kTripleX = 1, kTripleY = 2, kTripleZ = 3 };

class VOREL_API VoAction : public VoObject {
 public:
    VoObjectType type() const override;
    const char* name() const override;
    /// kNameMadeUnique when the action has got another one: read it back.
    VoStatusCode setName(const char* name) override;
    const char* comment() const;
    VoStatusCode setComment(const char* comment);

    VoActionExtrapType extrapTypePRE() const;
    VoActionExtrapType extrapTypePOST() const;
    VoStatusCode setExtrapTypePRE(VoActionExtrapType type);
    VoStatusCode setExtrapTypePOST(VoActionExtrapType type);

    /// 0 without keys.
    double eval(double time, VoTripleComponent component = kTripleX) const;

    /// A new action with the same curve. Null when there is none.
    VoAction* copy() const;
    /// This wrapper stands for the copy from then on.
    VoStatusCode copyD();
    /// The channels that take their value from it go too. It can't be undone.
    VoStatusCode deleteObject() override;

    /// The channels that use it, counted from 1. -1 for an invalid wrapper.
    int numChannelReferences() const;
    VoChannel* channelReference(int number) const;

 protected:
    VoAction();
};
