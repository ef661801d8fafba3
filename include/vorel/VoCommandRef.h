// One of the things that a command reads or makes. Null, kInvalidWrapper when the command doesn't name it any more.
#pragma once
#include "vorel/VoObject.h"

class VOREL_API VoCommandRef : public VoObject {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    // What it names, as new wrappers. Null for a thing of another kind.
    VoDagNode* dagNode() const;
    VoCurveOnSurface* curveOnSurface() const;
    VoContact* contact() const;

    // The command's others, of the same list: the next one was named before this one. Null at the end.
    VoCommandRef* nextRef() const;
    VoCommandRef* prevRef() const;
    /// Let this wrapper stand for the neighbour instead. kFailure, and no change, at the end.
    VoStatusCode nextRefD();
    VoStatusCode prevRefD();

 protected:
    VoCommandRef();
    friend class VoFriend;
};
