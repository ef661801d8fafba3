// One member of a selection set. The wrapper turns invalid when the object leaves the set.
#pragma once
#include "vorel/VoObject.h"

struct Set;

class VOREL_API VoSetMember : public VoObject {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    // New wrappers, for the caller to delete. Null when there is none.

    VoObject* object() const;
    VoSet* set() const;
    VoSetMember* nextSetMember() const;
    VoSetMember* prevSetMember() const;
    /// Let this wrapper stand for the neighbour instead. kFailure when there is none.
    VoStatusCode nextSetMemberD();
    VoStatusCode prevSetMemberD();

    /// Takes the object out of a set, this one or another. kNotInSet when it isn't there.
    VoStatusCode removeFromSet(VoSet* set);

 protected:
    explicit VoSetMember(Set* set);

 private:
    friend class VoFriend;
    template <class Step>
    VoStatusCode moveOn(Step step, int atTheEnd);

    Set* m_parent;
};
