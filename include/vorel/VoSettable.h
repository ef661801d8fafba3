// What can be in selection sets. A thing is in a set once: neither beside a group that holds it, nor beside parts of its own.
// Who comes into a set and who leaves it can be undone. An object that is gone answers kFailure: it is in none.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoIterator;
class VoSet;
class VoSetMember;

class VOREL_API VoSettable {
 public:
    virtual ~VoSettable();

    /// A node comes and goes with all its instances. kInSet, kGroupInSet or kPartInSet when it, something around or below it is there. An
    /// exclusive set takes nothing that is in any set (kInSet), others nothing that is in an exclusive one (kInExclusiveSet).
    /// kInvalidArgument for vertices of what a command makes: they are others each time.
    VoStatusCode addToSet(VoSet* set);
    /// kNotInSet when it isn't there.
    VoStatusCode removeFromSet(VoSet* set);
    VoStatusCode removeFromAllSets();

    // ---- The sets that hold it. The wrappers are new ones, for the caller to delete; null when there is none.

    VoSetMember* isSetMember(const VoSet* set) const;
    VoSet* firstSet() const;
    VoSet* nextSet(const VoSet* set) const;
    VoSet* prevSet(const VoSet* set) const;
    /// Let the wrapper stand for the neighbour instead. kFailure when there is none.
    VoStatusCode nextSetD(VoSet* set) const;
    VoStatusCode prevSetD(VoSet* set) const;
    /// `result` is what the iterator answered last. kFailure when no set holds it.
    VoStatusCode applyIteratorToSets(VoIterator* iterator, int& result) const;

 protected:
    VoSettable() = default;

 private:
    friend class VoFriend;
    /// The kind number of picked items, the record and its parent; false for an object that there isn't any more.
    virtual bool extractType(int& kind, void*& record, void*& parent) const;
};
