// A selection set: objects gathered under a name. Nodes, control vertices, vertices of polysets and cameras can be in sets;
// VoSettable puts them there. Sets come in the order of their names. They are made, renamed and deleted for good.
#pragma once
#include "vorel/VoObject.h"

class VoIterator;

class VOREL_API VoSet : public VoObject {
 public:
    /// Stands for nothing yet.
    VoSet();

    /// Makes a new, empty set, for which this wrapper stands from then on. Members of an exclusive set can be in no other
    /// one. kNotCreated without a scene.
    VoStatusCode create(bool exclusive = false);

    VoObjectType type() const override;
    const char* name() const override;
    /// The set gets a number behind its name when that is taken: read it back. kInvalidArgument for null. 120 characters
    /// count.
    VoStatusCode setName(const char* name) override;
    /// Deletes the set. Its members stay in the scene.
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    bool isExclusive() const;
    /// kInvalidArgument while a member is in another set too.
    VoStatusCode setExclusive(bool on);

    // ---- Members. The wrappers are new ones, for the caller to delete.

    bool isEmpty() const;
    /// -1 for an invalid wrapper.
    int numberOfMembers() const;
    VoSetMember* firstMember() const;  ///< members come by kinds, and then by who came first
    /// Calls the iterator for every member. `result` is what it answered last; 0 without members.
    VoStatusCode applyIteratorToMembers(VoIterator* iterator, int& result) const;

    // ---- The other sets

    VoSet* nextSet() const;
    VoSet* prevSet() const;
    /// Let this wrapper stand for the neighbour instead. kFailure when there is none.
    VoStatusCode nextSetD();
    VoStatusCode prevSetD();
};
