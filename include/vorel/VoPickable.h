// What can be picked.
#pragma once
#include <cstddef>

#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

/// A part of what the user has selected, or something that could be. Picks end when their object leaves the scene; undo
/// doesn't bring them back.
class VOREL_API VoPickable {
 public:
    virtual ~VoPickable();

    /// Groups that hold the object are unpicked for it, and so is what lies in it. Fails for what is picked already, or gone.
    VoStatusCode pick();
    /// Fails for what isn't picked.
    VoStatusCode unpick();
    bool isPicked() const;

    // Many at once, which costs less than one by one. The first failure ends it: objects before that one stay picked, or
    // unpicked.
    static VoStatusCode pick(VoPickable** objects, size_t count);
    static VoStatusCode unpick(VoPickable** objects, size_t count);

 protected:
    VoPickable() = default;

 private:
    friend class VoFriend;
    /// The kind number of picked items, the record and its parent; false for an object that there isn't any more.
    virtual bool extractType(int& kind, void*& record, void*& parent) const;
};
