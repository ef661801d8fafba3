// What can be in selection sets.
#pragma once
#include "vorel/export.h"

class VOREL_API VoSettable {
 public:
    virtual ~VoSettable();

 protected:
    VoSettable() = default;

 private:
    friend class VoFriend;
    /// The kind number of picked items, the record and its parent; false for an object that there isn't any more.
    virtual bool extractType(int& kind, void*& record, void*& parent) const;
};
